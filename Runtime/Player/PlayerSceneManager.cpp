/*
 * Keeps the player's scenes, decides which one is active, and takes scenes out again when they are
 * unloaded, merged or replaced. The loading state steers what may happen to a scene: only a loaded
 * one becomes active, and UnloadScene refuses one that is halfway through loading or unloading.
 * Callbacks run in the middle of these operations and may change the scenes, hence the extra
 * references, the lists moved aside and the repeated checks. To replace the loaded scenes,
 * MarkLoadedScenesAsUnloading has to run before UnloadAllScenesForSingleLoad;
 * FinishSceneIntegration then makes the new scene active.
 */
#include "Runtime/Player/PlayerSceneManager.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/FormatIndexed.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Core/StaticObject.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

/// Marks the scene of CreateStartupScene.
static constexpr GUID kStartupSceneGUID = {{1, 2, 3, 4}};

static StaticObject<PlayerSceneManager> s_SceneManager(kMemSceneManager);

PlayerSceneManager& GetSceneManager()
{
    return *s_SceneManager;
}

// --- Scripts listen, too ---

static void TellScriptsSceneUnloaded(int32_t handle)
{
    if (!IsScriptingRuntimeRunning())
        return;
    ScriptingInvocation invocation(GetCoreScriptingClasses().SceneManager_Internal_SceneUnloaded);
    invocation.AddStruct(&handle);
    invocation.InvokeChecked();
}

static void TellScriptsActiveSceneChanged(RuntimeScene* previous, RuntimeScene* current)
{
    if (!IsScriptingRuntimeRunning())
        return;
    // Scripts get handle 0 for a missing previous scene, as happens when a scene becomes active
    // after UnloadAllScenesForSingleLoad has cleared the old one.
    int32_t handles[] = {previous ? previous->GetHandle() : 0, current->GetHandle()};
    ScriptingInvocation invocation(GetCoreScriptingClasses().SceneManager_Internal_ActiveSceneChanged);
    invocation.AddStruct(&handles[0]);
    invocation.AddStruct(&handles[1]);
    invocation.InvokeChecked();
}

// Not registered as a callback like the two above: FinishSceneIntegration calls it directly, once
// the scene's state and the active scene are settled, so scripts see both.
static void TellScriptsSceneLoaded(const RuntimeScene& scene, LoadSceneMode loadMode)
{
    if (!IsScriptingRuntimeRunning())
        return;
    int32_t handle = scene.GetHandle();
    ScriptingInvocation invocation(GetCoreScriptingClasses().SceneManager_Internal_SceneLoaded);
    invocation.AddStruct(&handle);
    invocation.AddEnum(loadMode);
    invocation.InvokeChecked();
}

PlayerSceneManager::PlayerSceneManager() : m_DontDestroyOnLoadScene(kMemSceneManager, "DontDestroyOnLoad", "", {}, -1)
{
    GlobalCallbacks::Get().sceneUnloaded.Register(&TellScriptsSceneUnloaded);
    GlobalCallbacks::Get().activeSceneChanged.Register(&TellScriptsActiveSceneChanged);
    m_DontDestroyOnLoadScene.SetLoadingState(kSceneLoaded);
}

PlayerSceneManager::~PlayerSceneManager()
{
    GlobalCallbacks::Get().sceneUnloaded.Unregister(&TellScriptsSceneUnloaded);
    GlobalCallbacks::Get().activeSceneChanged.Unregister(&TellScriptsActiveSceneChanged);
    // A queued scene can be in both lists and then holds two references, so each list releases its
    // own.
    for (RuntimeScene* scene : m_PendingLoads)
        scene->Release();
    for (RuntimeScene* scene : m_Scenes)
        scene->Release();
}

// --- Finding scenes ---

template <class Predicate>
RuntimeScene* PlayerSceneManager::FindScene(Predicate predicate) const
{
    // The first match in list order wins when several scenes fit. The scene for objects that
    // outlive the others is not in this list and cannot be found here.
    const auto found =
        std::find_if(m_Scenes.begin(), m_Scenes.end(), [&](const RuntimeScene* scene) { return predicate(*scene); });
    return found != m_Scenes.end() ? *found : nullptr;
}

RuntimeScene* PlayerSceneManager::GetSceneByHandle(int32_t handle)
{
    // Unlike the other lookups this one also knows the DontDestroyOnLoad scene; MergeScenes relies
    // on that to accept it as a destination.
    if (handle == m_DontDestroyOnLoadScene.GetHandle())
        return &m_DontDestroyOnLoadScene;
    return FindScene([&](const RuntimeScene& scene) { return scene.GetHandle() == handle; });
}

RuntimeScene* PlayerSceneManager::GetSceneByPath(core::string_ref path) const
{
    return FindScene([&](const RuntimeScene& scene) { return core::EqualsIgnoringCase(scene.GetPath(), path); });
}

RuntimeScene* PlayerSceneManager::GetSceneByName(core::string_ref nameOrPath) const
{
    if (nameOrPath.find('/') == core::string_ref::npos)
        return FindScene([&](const RuntimeScene& scene)
                         { return core::EqualsIgnoringCase(GetLastPathNameComponent(scene.GetName()), nameOrPath); });

    // With the extension cut, a path such as "Assets/Levels/Forest" has its first slash at 6, so
    // the part from 7 on is "Levels/Forest". Both forms match; "Forest" alone has no slash and is
    // handled above by name.
    return FindScene(
        [&](const RuntimeScene& scene)
        {
            const core::string_ref path = DeletePathNameExtension(scene.GetPath());
            const size_t firstFolder = path.find('/');
            return core::EqualsIgnoringCase(path, nameOrPath) ||
                   (firstFolder != core::string_ref::npos &&
                    core::EqualsIgnoringCase(path.substr(firstFolder + 1), nameOrPath));
        });
}

RuntimeScene* PlayerSceneManager::GetSceneByBuildIndex(int32_t buildIndex) const
{
    return FindScene([&](const RuntimeScene& scene) { return scene.GetBuildIndex() == buildIndex; });
}

uint32_t PlayerSceneManager::GetLoadedSceneCount() const
{
    return uint32_t(std::ranges::count_if(m_Scenes, &RuntimeScene::IsLoaded));
}

void PlayerSceneManager::CollectScenesInUse(dynamic_array<RuntimeScene*>& scenes) const
{
    // Wider than GetLoadedSceneCount: scenes that are still loading or already unloading are
    // included.
    for (RuntimeScene* scene : m_Scenes)
        if (scene->GetLoadingState() != kSceneNotLoaded)
            scenes.push_back(scene);
}

void PlayerSceneManager::CollectLevelManagers(dynamic_array<int32_t>& instanceIDs) const
{
    for (const RuntimeScene* scene : m_Scenes)
        for (int32_t i = 0; i < RuntimeScene::kLevelManagerCount; ++i)
            instanceIDs.push_back(scene->GetLevelManagerIDs()[i]);
}

// --- The active scene ---

RuntimeScene* PlayerSceneManager::GetActiveScene() const
{
    return m_ActiveScene ? m_ActiveScene : GetIntegratingScene();
}

// False has two meanings: the scene is refused, or it is active already. Only a refusal writes to
// the error string, so pass an empty one to tell them apart. The null test comes first because the
// later ones read the scene.
bool PlayerSceneManager::CanSetAsActiveScene(const RuntimeScene* scene, core::string* error) const
{
    core::string reason(kMemTempAlloc);
    if (!scene)
        reason = "SceneManager.SetActiveScene failed; invalid scene";
    else if (scene == &m_DontDestroyOnLoadScene)
        reason = "SceneManager.SetActiveScene failed; the internal DontDestroyOnLoad scene cannot be set active.";
    else if (!scene->IsLoaded())
        reason = core::FormatIndexed("SceneManager.SetActiveScene failed; scene '{0}' is not loaded and therefore "
                                     "cannot be set active",
                                     scene->GetName());
    else
        return scene != m_ActiveScene;
    if (error)
        *error = reason;
    return false;
}

bool PlayerSceneManager::SetActiveScene(RuntimeScene* scene)
{
    if (!CanSetAsActiveScene(scene, nullptr))
        return false;
    MakeActive(scene);
    return true;
}

void PlayerSceneManager::MakeActive(RuntimeScene* scene)
{
    RuntimeScene* previous = m_ActiveScene;
    // Listeners may unload either scene while they are told about the change; these references
    // keep both objects valid until the callback has returned.
    const RuntimeScene::AutoReference keptPrevious(previous), kept(scene);
    // Set before the callback, so that a listener that asks for the active scene already gets the
    // new one.
    m_ActiveScene = scene;
    scene->ApplyLevelManagersToContext();
    GlobalCallbacks::Get().activeSceneChanged.Invoke(previous, scene);
}

bool PlayerSceneManager::SwitchActiveScene()
{
    // Takes the first loaded scene in list order. The active one is excluded by address as well,
    // since it may still count as loaded when this is called directly.
    RuntimeScene* scene =
        FindScene([&](const RuntimeScene& candidate) { return candidate.IsLoaded() && &candidate != m_ActiveScene; });
    if (!scene)
    {
        LogError("SwitchActiveScene: Could not find a loaded scene to set as new active scene. Current active scene: "
                 "'%s'. Please report a bug.",
                 m_ActiveScene ? m_ActiveScene->GetName().c_str() : "");
        return false;
    }
    MakeActive(scene);
    return true;
}

// --- Making scenes ---

RuntimeScene* PlayerSceneManager::CreateScene(uint32_t localPhysicsScenes)
{
    RuntimeScene* scene = NewWithLabel<RuntimeScene>(kMemSceneManager, kMemSceneManager, "", "", GUID(), -1);
    // There is no Retain here: the list takes over the reference that the scene was created with,
    // and RemoveScene gives it back.
    m_Scenes.push_back(scene);
    scene->CreateLocalPhysicsScenes(localPhysicsScenes);
    // No file was read for this scene, so the level managers are set up with an empty queue.
    AwakeFromLoadQueue nothingLoaded;
    scene->SetupLevelManagers(nothingLoaded);
    scene->SetLoadingState(kSceneLoaded);
    return scene;
}

void PlayerSceneManager::CreateStartupScene()
{
    // The GUID set below is the only mark of this scene. IsStartupSceneFirst compares it with the
    // first entry, so it answers true only while this scene heads the list.
    RuntimeScene* scene = CreateScene(0);
    scene->SetPathAndGUID("", kStartupSceneGUID);
    MakeActive(scene);
}

bool PlayerSceneManager::IsStartupSceneFirst() const
{
    return !m_Scenes.empty() && m_Scenes.front()->GetGUID() == kStartupSceneGUID;
}

void PlayerSceneManager::MoveRootToScene(Transform& root, RuntimeScene& scene)
{
    RuntimeScene* previous = root.GetScene();
    if (previous == &scene)
        return;
    // Detach before attaching, and notify last, so that listeners find the root in its new scene.
    // Moving to the same scene has returned already and notifies nobody.
    DetachTransformFromScene(root);
    scene.AttachRootTransform(root);
    if (GameObject* gameObject = root.GetGameObjectPtr())
        NotifyGameObjectSceneChanged(*gameObject, &scene, previous);
}

void PlayerSceneManager::MergeScenes(RuntimeScene& source, RuntimeScene& destination)
{
    if (&source == &destination)
        return;
    const RuntimeScene::AutoReference keptSource(&source), keptDestination(&destination);
    // The count is taken once, because listeners may add roots to the source while others move.
    // With 3 roots at the start at most 3 are moved, and fewer if a callback empties the source
    // earlier.
    for (uint32_t left = source.GetRootCount(); left > 0 && !source.GetRoots().IsEmpty(); --left)
    {
        // A listener may have unloaded the destination since the last move. The reference above
        // keeps its memory but not its place in the list, so look it up again each time.
        if (!GetSceneByHandle(destination.GetHandle()))
            return;
        MoveRootToScene(*source.GetRoots().GetFirst(), destination);
    }
    // Listeners are told while the source is still in place, before it is unloaded.
    GlobalCallbacks::Get().scenesMerged.Invoke(&source, &destination);
    UnloadScene(&source);
}

// --- Game objects that outlive scenes ---

bool PlayerSceneManager::DontDestroyOnLoad(Object& object)
{
    // A component stands for its game object. Objects that have none are refused silently, while a
    // child is refused with a warning, since it would have to leave its parent.
    const Component* component = dynamic_object_cast<Component>(&object);
    GameObject* gameObject = component ? component->GetGameObjectPtr() : dynamic_object_cast<GameObject>(&object);
    if (!gameObject)
        return false;
    Transform* transform = gameObject->GetTransform();
    if (!transform || transform->GetParent())
    {
        LogWarning("DontDestroyOnLoad only works for root GameObjects or components on root GameObjects.");
        return false;
    }
    MoveRootToScene(*transform, m_DontDestroyOnLoadScene);
    return true;
}

// --- Loading and unloading ---

void PlayerSceneManager::FinishSceneIntegration(RuntimeScene& scene, LoadSceneMode loadMode)
{
    // The state comes first, since a scene has to be loaded before it is made active. An additive
    // load keeps the active scene; after a single load there is none, and this scene takes its
    // place.
    scene.SetLoadingState(kSceneLoaded);
    erase(m_IntegratingScenes, &scene);
    if (!m_ActiveScene && &scene != &m_DontDestroyOnLoadScene)
        MakeActive(&scene);
    TellScriptsSceneLoaded(scene, loadMode);
    // The pending reference is given back last, as it keeps the scene alive through the callbacks
    // above. Do not use the scene after this: it may have been the last one.
    if (erase(m_PendingLoads, &scene))
        scene.Release();
}

bool PlayerSceneManager::CanUnloadScene(const RuntimeScene* scene) const
{
    if (!scene || !contains(m_Scenes, scene))
        return false;
    // A scene that is loading or unloading is refused; one that is not loaded at all can simply be
    // dropped from the list.
    if (!scene->IsLoaded())
        return scene->GetLoadingState() == kSceneNotLoaded;
    // With Forest and Cave loaded the count is 2 and Forest may go. Then the count is 1, and Cave
    // is refused with the warning.
    if (GetLoadedSceneCount() > 1)
        return true;
    LogWarning("Unloading the last loaded scene %s(build index: %d), is not supported. Please use "
               "SceneManager.LoadScene()/EditorSceneManager.OpenScene() to switch to another scene.",
               scene->GetPath().c_str(), scene->GetBuildIndex());
    return false;
}

bool PlayerSceneManager::UnloadScene(RuntimeScene* scene, bool destroySceneObjects)
{
    if (!CanUnloadScene(scene))
        return false;
    // Marked before anything is destroyed: a callback that tries to unload the same scene again is
    // then refused by CanUnloadScene.
    scene->SetLoadingState(kSceneUnloading);
    UnloadSceneContents(*scene, destroySceneObjects);
    RemoveScene(*scene);
    return true;
}

/// Keeps the scene while a game object below the root is just being deactivated: it must leave the scene's physics
/// before that goes.
static void KeepWhileBusy(RuntimeScene& scene, const GameObject& root)
{
    if (std::ranges::none_of(GetSubtree(root), &GameObject::IsActivating))
        return;
    scene.Retain();
    // The reference taken above travels as the call's user data, and the cleanup function releases
    // it. The delayed call itself does nothing.
    GetDelayedCallManager().CallDelayed([](Object*, void*) { return 1; }, root.GetInstanceID(), &scene,
                                        [](void* kept) { static_cast<RuntimeScene*>(kept)->Release(); },
                                        kRunFixedFrameRate | kRunDynamicFrameRate, 0);
}

void PlayerSceneManager::DestroyRootGameObjects(RuntimeScene& scene)
{
    // Each pass must take the first root out of the scene, or the loop would not end. Roots that
    // callbacks add meanwhile are destroyed as well.
    while (Transform* root = scene.GetRoots().GetFirst())
    {
        DestroyObjectImmediate(root->GetGameObjectPtr());
        // Only the address is compared, because a root that was destroyed must not be read any
        // more.
        if (scene.GetRoots().GetFirst() != root)
            continue;
        DestroyObjectDelayed(root->GetGameObjectPtr(), 0); // it is busy: one of its callbacks unloads the scene
        if (GameObject* gameObject = root->GetGameObjectPtr())
        {
            KeepWhileBusy(scene, *gameObject);
            gameObject->Deactivate(); // before the scene's physics goes
        }
        // Deactivating runs callbacks that may have removed the root already, so look again before
        // detaching it. Detaching is what lets the loop move on while the object waits for its
        // delayed destruction.
        if (scene.GetRoots().GetFirst() == root)
            DetachTransformFromScene(*root);
    }
}

void PlayerSceneManager::UnloadSceneContents(RuntimeScene& scene, bool destroySceneObjects)
{
    const RuntimeScene::AutoReference kept(&scene);
    // Another scene takes over before the objects go, so that callbacks during their destruction
    // do not find the dying scene active.
    if (&scene == m_ActiveScene && !SwitchActiveScene())
        return;
    DestroyRootGameObjects(scene);
    if (destroySceneObjects)
        scene.DestroyLoadedObjects();
    // Sent before the scene leaves the list, so listeners can still look it up by this handle.
    GlobalCallbacks::Get().sceneUnloaded.Invoke(scene.GetHandle());
    scene.DestroyLevelManagers();
    scene.SetLoadingState(kSceneNotLoaded);
}

bool PlayerSceneManager::RemoveScene(RuntimeScene& scene)
{
    // Only a scene found in the list is released, so a second call for it does not give back a
    // reference twice.
    if (!erase(m_Scenes, &scene))
        return false;
    scene.Release();
    return true;
}

// First half of a single load. Scenes that finish loading after this are not marked, and that is
// how UnloadAllScenesForSingleLoad knows which to keep.
void PlayerSceneManager::MarkLoadedScenesAsUnloading()
{
    for (RuntimeScene* scene : m_Scenes)
        if (scene->IsLoaded())
            scene->SetLoadingState(kSceneUnloading);
}

void PlayerSceneManager::UnloadAllScenesForSingleLoad()
{
    ++m_ReplacementCount;
    // Go by index and read the size anew each time: a listener that creates a scene makes the list
    // grow, which would invalidate iterators.
    for (size_t i = 0; i < m_Scenes.size(); ++i) // scripts listen
    {
        const RuntimeScene& scene = *m_Scenes[i];
        if (scene.GetLoadingState() == kSceneUnloading)
            GlobalCallbacks::Get().sceneUnloaded.Invoke(scene.GetHandle());
    }
    // Cleared before the scenes are released, so it cannot point to a freed one. GetActiveScene
    // falls back to the integrating scene meanwhile.
    m_ActiveScene = nullptr;

    // The list is moved aside and refilled with the survivors, whose references move along. From a
    // startup scene that is unloading and a Forest that is loading, only Forest returns.
    const dynamic_array<RuntimeScene*> scenes = std::move(m_Scenes);
    m_Scenes.clear();
    for (RuntimeScene* scene : scenes)
    {
        if (scene->GetLoadingState() == kSceneLoading || scene->IsLoaded()) // a callback has made it
        {
            m_Scenes.push_back(scene);
            continue;
        }
        if (scene->GetLoadingState() == kSceneUnloading)
        {
            scene->DestroyLevelManagers();
            // The release below may be the last, so roots that are still attached must let go of
            // the scene first.
            scene->DetachAllRoots();
        }
        scene->Release();
    }
}

void PlayerSceneManager::CancelPendingSceneLoads()
{
    // Emptied first, so that a callback that comes back here or to FinishSceneIntegration finds no
    // entry and cannot release the same reference again.
    const dynamic_array<RuntimeScene*> pending = std::move(m_PendingLoads);
    m_PendingLoads.clear();
    for (RuntimeScene* scene : pending)
    {
        UnloadSceneContents(*scene, false);
        RemoveScene(*scene);
        // This was the queue's reference. RemoveScene has released only the one of the scene list,
        // so the scene stayed valid until here.
        scene->Release();
    }
}
