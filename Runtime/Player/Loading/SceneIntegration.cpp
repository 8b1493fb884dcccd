#include "Runtime/Player/Loading/SceneIntegration.h"

#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Camera/UpdateAllRenderers.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Input/LegacyInput.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Modules/AudioModuleInterface.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Player/Loading/LoadSceneOperation.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/Serialize/PPtrRemapTransfer.h"
#include "Runtime/Serialize/TransferFlags.h"

void ReplaceLoadedScenes()
{
    GlobalCallbacks::Get().loadingInProgress.Invoke(true);
    if (AudioModuleInterface* audio = GetAudioModuleInterface())
        audio->ScenesAreReplaced();
    DestroySceneRootObjects();
    ResetLegacyInputState();
}

static void AwakePhysicsManager()
{
    if (Object* physics = GetManagerFromContext(kPhysicsManager))
        physics->AwakeFromLoad(kAwakeDefault);
}

static void CleanUpAfterLoad()
{
    GlobalCallbacks::Get().sceneLoadCleanup.Invoke();
    if (RenderBufferManager* buffers = RenderBufferManager::Get())
        buffers->GarbageCollect(0);
    if (GfxDevice* device = GetUncheckedGfxDevice())
        device->InvalidateState();
    ClearLogStringOnceSet();
    if (IsScriptingRuntimeRunning())
        scripting_gc_collect(0);
    UpdateAllRenderers();
    AwakePhysicsManager();
    GetDelayedCallManager().Update(kAfterSceneLoad);
    if (QualitySettings* quality = GetQualitySettingsPtr())
        quality->ApplySettings();
}

/// Called once the objects of a scene that replaced the others are awake: the engine lets go of what belonged to them,
/// and everybody hears of the new one.
static void NotifySceneLoaded(RuntimeScene& scene, LoadSceneMode mode)
{
    CleanUpAfterLoad();
    GlobalCallbacks::Get().loadingInProgress.Invoke(true);
    if (mode != kLoadSceneFirst)
        BroadcastMessageToAllGameObjects(kOnLevelWasLoaded, MessageArgument(scene.GetBuildIndex()));
    GlobalCallbacks::Get().sceneLoaded.Invoke(scene);
    GetTimeManager().DidLoadLevel();
}

static void AwakeScene(RuntimeScene& scene, AwakeFromLoadQueue& loadedObjects, LoadSceneMode mode, uint8_t awakeFlag)
{
    scene.SetupLevelManagers(loadedObjects);
    if (mode != kLoadSceneAdditive)
        scene.ApplyLevelManagersToContext();
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.sceneAwake.Invoke(scene.GetHandle(), loadedObjects, mode, awakeFlag);
    loadedObjects.PersistentManagerAwakeFromLoad();
    callbacks.sceneAwoken.Invoke(scene.GetHandle(), loadedObjects, mode);
}

/// Scriptable objects are components by their class, but go with the scene like the other assets in its file.
static void ListScriptableObjects(RuntimeScene& scene, AwakeFromLoadQueue& loadedObjects)
{
    loadedObjects.ForEach(
        [&](Object& object)
        {
            MonoBehaviour* script = dynamic_object_cast<MonoBehaviour>(&object);
            if (script && script->GetScriptHost().IsScriptableObject())
                scene.GetLoadedObjectIDs().push_back(object.GetInstanceID());
        });
}

namespace
{
/// Keeps the assets that the new objects refer to. Scripts of the old scenes may still wait for a load, which unloads
/// unused assets, while the new objects can't be found yet.
class NewReferences : InstanceIDRemapper
{
public:
    explicit NewReferences(AwakeFromLoadQueue& loadedObjects) : m_LoadedObjects(loadedObjects)
    {
        GetGCRootCallbacks().Register(&Append, this);
    }
    NewReferences(const NewReferences&) = delete;
    ~NewReferences() override { GetGCRootCallbacks().Unregister(&Append, this); }

private:
    static void Append(void* userData, dynamic_array<int32_t>& instanceIDs)
    {
        auto& self = *static_cast<NewReferences*>(userData);
        PPtrRemapTransfer transfer(kTransferForUnusedAssets, self, false);
        self.m_InstanceIDs = &instanceIDs;
        self.m_LoadedObjects.ForEach([&](Object& object) { object.VirtualTransferRemapPPtrs(transfer); });
    }
    int32_t Remap(int32_t instanceID, uint32_t) override
    {
        m_InstanceIDs->push_back(instanceID);
        return instanceID;
    }

    AwakeFromLoadQueue& m_LoadedObjects;
    dynamic_array<int32_t>* m_InstanceIDs = nullptr;
};
} // namespace

void IntegrateScene(RuntimeScene& scene, AwakeFromLoadQueue& loadedObjects, LoadSceneMode mode, uint8_t awakeFlag)
{
    PlayerSceneManager& manager = GetSceneManager();
    manager.PushIntegratingScene(scene);
    GlobalCallbacks::Get().loadingInProgress.Invoke(true);
    bool isReplacedAlready = false;
    if (mode != kLoadSceneAdditive)
    {
        const NewReferences keptMeanwhile(loadedObjects);
        const uint32_t replacements = manager.GetReplacementCount();
        ReplaceLoadedScenes();
        isReplacedAlready = manager.GetReplacementCount() != replacements;
        if (isReplacedAlready) // by a later scene, for which a script of the old one has waited
            mode = kLoadSceneAdditive;
        else
            manager.UnloadAllScenesForSingleLoad();
    }
    ListScriptableObjects(scene, loadedObjects);
    loadedObjects.RegisterLoadedObjects();
    AwakeScene(scene, loadedObjects, mode, awakeFlag);
    if (mode != kLoadSceneAdditive)
        NotifySceneLoaded(scene, mode);
    GlobalCallbacks::Get().loadingInProgress.Invoke(true);
    if (mode == kLoadSceneFirst || mode == kLoadSceneRestart)
        AwakePhysicsManager();
    manager.FinishSceneIntegration(scene, mode);
    if (isReplacedAlready)
        manager.UnloadScene(&scene);
}
