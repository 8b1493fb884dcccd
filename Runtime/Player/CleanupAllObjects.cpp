#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Modules/TextRenderingModuleInterface.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Player/InitializeEngine.h"
#include "Runtime/Serialize/AwakeOrderTable.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Shaders/GrabPass.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace
{
/// Visits the objects of the type that are in memory. Each may take others along.
template <class Visit>
void ForEachObject(const NativeTypeRecord& type, Visit visit)
{
    dynamic_array<int32_t> instanceIDs(kMemTempAlloc);
    Object::FindAllDerivedObjectIDs(type, instanceIDs, false);
    for (const int32_t instanceID : instanceIDs)
        if (Object* object = Object::FindLoaded(instanceID))
            visit(*object);
}

void DestroyRootGameObjects(bool evenThoseThatSurviveScenes)
{
    ForEachObject(GameObject::GetClassType(),
                  [=](Object& object)
                  {
                      const Transform* transform = static_cast<GameObject&>(object).GetTransform();
                      const bool isRoot = transform ? !transform->GetParent() : !evenThoseThatSurviveScenes;
                      const bool isMeant = evenThoseThatSurviveScenes || !object.HasHideFlag(kHideFlagSurvivesScenes);
                      if (isRoot && isMeant && !object.IsPersistent())
                          DestroyObjectImmediate(&object);
                  });
}

/// Tells scripts that they end. Scriptable objects, above all, learn it only here.
void EndScripts()
{
    std::vector<std::pair<int32_t, int32_t>> order; // by execution order; then the ID
    for (MonoBehaviour* script : FindAllObjects<MonoBehaviour>())
        order.emplace_back(AwakeOrderTable::GetExecutionOrder(*script), script->GetInstanceID());
    std::stable_sort(order.begin(), order.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
    for (const auto& [executionOrder, instanceID] : order) // a script may destroy others
        if (auto* script = static_cast<MonoBehaviour*>(Object::FindLoaded(instanceID));
            script && !script->IsDestroying())
            script->WillDestroyComponent();
}

template <class Test>
void DestroyObjects(Test test)
{
    ForEachObject(Object::GetClassType(),
                  [&](Object& object)
                  {
                      if (test(object))
                          DeleteObjectNoLock(&object);
                  });
}

/// Destroys all but the player settings, which others may ask to the last.
void DestroyManagers()
{
    for (int32_t slot = kManagerCount - 1; slot > kPlayerSettings; --slot)
    {
        Object* manager = GetManagerFromContext(ManagerSlot(slot));
        if (!manager)
            continue;
        GetPersistentManager()->MakeObjectUnpersistent(manager->GetInstanceID(), kForgetObject);
        DeleteObjectNoLock(manager);
        SetManagerPtrInContext(ManagerSlot(slot), nullptr);
    }
}
} // namespace

void CleanupAllObjects()
{
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.objectsTeardown.Invoke();
    DestroyRootGameObjects(false);
    DestroyRootGameObjects(true);
    EndScripts();
    {
        ObjectRegistryLock lock(ObjectRegistryLock::kWrite);
        if (TextRenderingModuleInterface* text = GetTextRenderingModuleInterface())
            text->ClearCachedTexts();
        DestroyObjects([](const Object& object)
                       { return !object.Is<GameManager>() && !object.HasHideFlag(kHideFlagSurvivesScenes); });
        if (RenderBufferManager* buffers = RenderBufferManager::Get())
            buffers->Cleanup();
        ForgetGrabTextures();
        Shader::ClearDefaultShaders();
        callbacks.sceneObjectsDestroyed.Invoke();
        DestroyObjects([](const Object& object) { return !object.Is<GameManager>(); });
        DestroyManagers();
        DestroyObjects([](const Object&) { return true; });
    }
    callbacks.allObjectsDestroyed.Invoke();
}
