/*
 * Carries scene calls from scripts to the scene manager and its scenes. Scripts hold an integer
 * handle instead of a pointer, so a call that takes one first turns it into a RuntimeScene through
 * FindScene and has to cope with null. Getters and setters of a single scene answer a missing one
 * with a fallback value or do nothing, while unloading, merging and moving raise an exception
 * through the ScriptingExceptionPtr out parameter. The lambda given to s_Calls binds the functions
 * to their managed names, with BindScene doing this for the members of one scene.
 */
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Player/AsyncOperationWrapper.h"
#include "Runtime/Player/Loading/LoadSceneOperation.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Transform/Transform.h"

namespace
{
/// Scripts hold a scene by its handle; 0 is none.
struct Scene
{
    int32_t handle = 0;

    Scene() = default;
    // Implicit, so that functions returning a Scene can return the manager's RuntimeScene pointer
    // directly. A null pointer becomes handle 0, the same value that the failing paths give back
    // with an empty initializer.
    Scene(const RuntimeScene* scene) : handle(scene ? scene->GetHandle() : 0) {}
};

// Plain integers as scripts pass them; LoadSceneAsync casts loadMode to LoadSceneMode when it
// hands the values on.
struct LoadParameters
{
    int32_t loadMode;
    uint32_t localPhysicsScenes;
};

// Bit flags. The unload functions test the one bit they know, so other bits in the options have no
// effect here.
enum UnloadOptions : uint32_t
{
    kDestroySceneObjects = 1,
};

// Handle 0 is answered here without asking the manager. Callers take null as the one sign of a
// missing scene, whether it comes from handle 0 or from the manager.
RuntimeScene* FindScene(int32_t handle)
{
    return handle != 0 ? GetSceneManager().GetSceneByHandle(handle) : nullptr;
}

// --- One scene ---

void SetSceneName(int32_t handle, const core::string& name, ScriptingExceptionPtr* exception)
{
    RuntimeScene* scene = FindScene(handle);
    // A missing scene is passed over without an exception; the one error raised here is for a
    // scene that has a path.
    if (!scene)
        return;
    if (scene->GetPath().empty())
        scene->SetName(name);
    else
        *exception = CreateInvalidOperationException(
            "Setting a name on a saved scene is not allowed (the filename is used as name). Scene: '%s'",
            scene->GetPath().c_str());
}

void GetRootGameObjects(int32_t handle, ListResults<GameObject, ""> list)
{
    dynamic_array<GameObject*> found(kMemTempAlloc);
    // Roots without a game object are left out, so the list can be shorter than the count from
    // GetRootCountInternal.
    if (const RuntimeScene* scene = FindScene(handle))
        for (const Transform& root : scene->GetRoots())
            if (root.GetGameObjectPtr())
                found.push_back(root.GetGameObjectPtr());
    // Runs for a missing scene as well, then with no objects, so the script gets a result either
    // way.
    list.Fill(found);
}

// Binds a getter whose answer is computed from the scene, or from null when the handle finds none.
// The second parameter has no name because just its type is used: the bound lambda captures
// nothing and makes a new Answer for each call. This needs a default-constructible type, which a
// C++20 lambda is only without captures, so a getter that captures something does not compile.
template <class Answer>
void BindSceneGetter(const char* name, Answer)
{
    BindInternalCall(name, [](int32_t handle) { return Answer()(FindScene(handle)); });
}

// The GUID arrives as text and is parsed once the scene is found. A missing scene changes nothing
// and raises nothing.
void SetPathAndGUID(int32_t handle, const core::string& path, const core::string& guid)
{
    if (RuntimeScene* scene = FindScene(handle))
        scene->SetPathAndGUID(path, StringToGUID(guid));
}

void SetIsSubScene(int32_t handle, bool isSubScene)
{
    if (RuntimeScene* scene = FindScene(handle))
        scene->SetIsSubScene(isSubScene);
}

// The lambdas given to BindSceneGetter must accept null. A new getter needs an answer for that
// case too, as no exception can be raised on this path.
void BindScene()
{
    BindSceneGetter("QuarnEngine.SceneManagement.Scene::IsValidInternal",
                    [](const RuntimeScene* scene) { return scene != nullptr; });
    // A missing scene gives null, while a scene without a path gives an empty text, so the two
    // cases differ at this point.
    BindSceneGetter("QuarnEngine.SceneManagement.Scene::GetPathInternal",
                    [](const RuntimeScene* scene) { return scene ? scene->GetPath().c_str() : nullptr; });
    BindSceneGetter("QuarnEngine.SceneManagement.Scene::GetNameInternal",
                    [](const RuntimeScene* scene) { return scene ? scene->GetName().c_str() : nullptr; });
    // A missing scene is answered with the text of a default GUID, not with null.
    BindSceneGetter("QuarnEngine.SceneManagement.Scene::GetGUIDInternal",
                    [](const RuntimeScene* scene) { return GUIDToString(scene ? scene->GetGUID() : GUID()); });
    BindSceneGetter("QuarnEngine.SceneManagement.Scene::IsSubScene",
                    [](const RuntimeScene* scene) { return !scene || scene->IsSubScene(); });
    BindSceneGetter("QuarnEngine.SceneManagement.Scene::GetIsLoadedInternal",
                    [](const RuntimeScene* scene) { return scene && scene->IsLoaded(); });
    BindSceneGetter("QuarnEngine.SceneManagement.Scene::GetLoadingStateInternal",
                    [](const RuntimeScene* scene) { return scene ? scene->GetLoadingState() : kSceneNotLoaded; });
    // Constant answers that ignore the scene, so valid and invalid handles get the same: not
    // dirty, and ID 0.
    BindSceneGetter("QuarnEngine.SceneManagement.Scene::GetIsDirtyInternal", [](const RuntimeScene*) { return false; });
    BindSceneGetter("QuarnEngine.SceneManagement.Scene::GetDirtyID", [](const RuntimeScene*) { return 0; });
    // The answer for a missing scene, -1, is also the value that FindSceneByNameOrIndex reads as
    // "no index, use the name".
    BindSceneGetter("QuarnEngine.SceneManagement.Scene::GetBuildIndexInternal",
                    [](const RuntimeScene* scene) { return scene ? scene->GetBuildIndex() : -1; });
    BindSceneGetter("QuarnEngine.SceneManagement.Scene::GetRootCountInternal",
                    [](const RuntimeScene* scene) { return scene ? scene->GetRootCount() : 0; });
    BindInternalCall<&GetRootGameObjects>("QuarnEngine.SceneManagement.Scene::GetRootGameObjectsInternal");

    BindInternalCall<&SetSceneName>("QuarnEngine.SceneManagement.Scene::SetNameInternal");
    BindInternalCall<&SetPathAndGUID>("QuarnEngine.SceneManagement.Scene::SetPathAndGUIDInternal");
    BindInternalCall<&SetIsSubScene>("QuarnEngine.SceneManagement.Scene::SetIsSubScene");
}

// --- Finding scenes ---

Scene GetSceneAt(int32_t index, ScriptingExceptionPtr* exception)
{
    // The cast lets one comparison reject both ends: -1 turns into 4294967295, which is above any
    // real count.
    if (uint32_t(index) < GetSceneManager().GetSceneCount())
        return GetSceneManager().GetSceneAt(uint32_t(index));
    *exception = CreateIndexOutOfRangeException("Scene index \"%d\" is out of range.", index);
    return {};
}

Scene GetSceneByBuildIndex(int32_t buildIndex, ScriptingExceptionPtr* exception)
{
    // The bound is the number of scenes in the build, not of those the manager holds. An index can
    // therefore pass and still give handle 0, without an exception, when the manager returns null.
    // A negative index becomes a huge size_t and is refused.
    if (size_t(buildIndex) < GetBuildSettings().scenes.size())
        return GetSceneManager().GetSceneByBuildIndex(buildIndex);
    *exception = CreateArgumentException("GetSceneByBuildIndex: Invalid build index: %d\nTo add a scene to the build "
                                         "settings use the menu File->Build Settings...",
                                         buildIndex);
    return {};
}

core::string GetScenePathByBuildIndex(int32_t buildIndex)
{
    SceneBuildLocation location;
    // Looks up by index, whereas GetBuildIndexByScenePath passes a path and -1 as the index.
    ResolveSceneBuildPath("", buildIndex, location);
    return location.scenePath;
}

int32_t GetBuildIndexByScenePath(const core::string& path)
{
    SceneBuildLocation location;
    // The index is taken from the location only when the path was resolved; otherwise the script
    // gets -1.
    return ResolveSceneBuildPath(path, -1, location) ? location.buildIndex : -1;
}

// --- Making, loading and unloading scenes ---

bool SetActiveScene(const Scene& scene, ScriptingExceptionPtr* exception)
{
    core::string error(kMemTempAlloc);
    RuntimeScene* found = FindScene(scene.handle);
    // The scene may be null here, and CanSetAsActiveScene judges that case along with the others.
    // It writes the reason for a refusal into the text, which decides below whether the script
    // gets an exception or just false.
    if (GetSceneManager().CanSetAsActiveScene(found, &error))
        return GetSceneManager().SetActiveScene(found);
    if (!error.empty()) // it is active already
        *exception = CreateArgumentException("%s", error.c_str());
    return false;
}

Scene CreateScene(const core::string* name, const uint32_t& localPhysicsScenes, ScriptingExceptionPtr* exception)
{
    // The null test has to come first, since the later tests read the name through the pointer.
    if (!name)
        *exception = CreateArgumentNullException("sceneName");
    else if (name->empty())
        *exception = CreateArgumentException("The input scene name cannot be empty");
    else if (GetSceneManager().GetSceneByName(*name))
        *exception = CreateArgumentException("Scene with name \"%s\" already exists", name->c_str());
    // The exception doubles as the sign of failure, so it must be null when the call begins. A
    // value left in it would make the function return handle 0 without creating anything.
    if (*exception)
        return {};
    // The scene is created after the name has passed every test, so a refused name leaves no
    // unnamed scene behind.
    RuntimeScene* scene = GetSceneManager().CreateScene(localPhysicsScenes);
    scene->SetName(*name);
    return scene;
}

// Name, index and parameters go to the manager without being judged here. Even with
// mustCompleteNextFrame the asynchronous path is taken and an operation is returned; the flag is
// just passed on.
ScriptingObjectPtr LoadSceneAsync(const core::string& name, int32_t buildIndex, const LoadParameters& parameters,
                                  bool mustCompleteNextFrame)
{
    return CreateAsyncOperationWrapper(
        GetSceneManager().LoadSceneAsyncByNameOrIndex(name, buildIndex,
                                                      {.loadMode = LoadSceneMode(parameters.loadMode),
                                                       .localPhysicsScenes = parameters.localPhysicsScenes,
                                                       .mustComplete = mustCompleteNextFrame}));
}

// Shared by UnloadSceneAsync and UnloadSceneByNameOrIndex. Null is tested first because
// CheckSceneUnloadAllowed takes a reference.
bool CheckSceneToUnload(const RuntimeScene* scene, ScriptingExceptionPtr* exception)
{
    core::string reason(kMemTempAlloc);
    if (!scene)
        *exception = CreateArgumentException("Scene to unload is invalid");
    else if (!CheckSceneUnloadAllowed(*scene, reason))
        *exception = CreateInvalidOperationException("%s", reason.c_str());
    // Success is read from the exception, so callers must pass one that is still null.
    return !*exception;
}

bool UnloadScene(const Scene& handle, uint32_t options, ScriptingExceptionPtr* exception)
{
    RuntimeScene* scene = FindScene(handle.handle);
    // An invalid handle raises an exception; for a valid one the manager's own answer is returned.
    if (scene)
        return GetSceneManager().UnloadScene(scene, options & kDestroySceneObjects);
    *exception = CreateArgumentException("Scene to unload is invalid");
    return false;
}

ScriptingObjectPtr UnloadSceneAsync(const Scene& handle, uint32_t options, ScriptingExceptionPtr* exception)
{
    RuntimeScene* scene = FindScene(handle.handle);
    // The manager is asked only after the check has passed, so it never gets a null scene from
    // here. On failure the script receives null together with the exception.
    return CheckSceneToUnload(scene, exception)
               ? CreateAsyncOperationWrapper(GetSceneManager().UnloadSceneAsync(scene, options & kDestroySceneObjects))
               : nullptr;
}

RuntimeScene* FindSceneByNameOrIndex(const core::string& name, int32_t buildIndex)
{
    // An index goes before the name. Only -1 means that none was given; another negative number is
    // still looked up as an index.
    if (buildIndex != -1)
        return GetSceneManager().GetSceneByBuildIndex(buildIndex);
    // A slash marks a path: "Levels/Forest" is completed to "Assets/Levels/Forest.quarn" before
    // the lookup, while "Forest" is looked up as a scene name.
    return name.find('/') != core::string::npos
               ? GetSceneManager().GetSceneByPath(BuildSettings::ToSceneAssetPath(name))
               : GetSceneManager().GetSceneByName(name);
}

ScriptingObjectPtr UnloadSceneByNameOrIndex(const core::string& name, int32_t buildIndex, bool immediately,
                                            uint32_t options, uint8_t& succeeded, ScriptingExceptionPtr* exception)
{
    // Cleared first, so the early returns below leave it false.
    succeeded = false;
    // Concerns the immediate unload alone. It comes before the lookup, so under this restriction
    // the script gets this error even when the name fits no scene.
    if (immediately && (GetExecutionRestrictions() & kNoDestruction))
    {
        *exception = CreateInvalidOperationException(
            "Scene cannot be unloaded synchronous during physics callbacks, use UnloadSceneAsync(...)");
        return nullptr;
    }
    RuntimeScene* scene = FindSceneByNameOrIndex(name, buildIndex);
    if (!CheckSceneToUnload(scene, exception))
        return nullptr;
    // An immediate unload has no operation to return, so null comes back even on success and the
    // script has to read the flag.
    if (immediately)
    {
        succeeded = GetSceneManager().UnloadScene(scene, options & kDestroySceneObjects);
        return nullptr;
    }
    const ScriptingObjectPtr operation =
        CreateAsyncOperationWrapper(GetSceneManager().UnloadSceneAsync(scene, options & kDestroySceneObjects));
    // Says that an operation was made, not that the unload has finished.
    succeeded = operation != nullptr;
    return operation;
}

// --- Moving game objects between scenes ---

void MergeScenes(const Scene& sourceHandle, const Scene& destinationHandle, ScriptingExceptionPtr* exception)
{
    RuntimeScene* source = FindScene(sourceHandle.handle);
    RuntimeScene* destination = FindScene(destinationHandle.handle);
    // The first test that fails gives the message, and the destination is tested before the
    // source: with two invalid handles the script reads "DestinationScene is invalid". Each null
    // test precedes the IsLoaded call on the same scene.
    const char* error = !destination               ? "DestinationScene is invalid"
                        : !destination->IsLoaded() ? "Destination scene is not loaded"
                        : !source                  ? "Source scene is invalid"
                        : !source->IsLoaded()      ? "Source scene is not loaded"
                                                   : nullptr;
    if (error)
        *exception = CreateArgumentException("%s", error);
    else
        GetSceneManager().MergeScenes(*source, *destination);
}

void MoveGameObjectToScene(GameObject* gameObject, const Scene& handle, ScriptingExceptionPtr* exception)
{
    if (!gameObject)
    {
        *exception = CreateArgumentNullException("go");
        return;
    }
    RuntimeScene* scene = FindScene(handle.handle);
    Transform* transform = gameObject->GetTransform();
    // Two loading states are refused by name instead of asking IsLoaded as MergeScenes does, so a
    // scene in another state is accepted. The object must be a root, because MoveRootToScene takes
    // a root transform; a child has to be detached from its parent first.
    const char* error = !scene                                            ? "Destination scene is not valid"
                        : scene->GetLoadingState() == kSceneUnloading     ? "Destination scene is being unloaded"
                        : scene->GetLoadingState() == kSceneNotLoaded     ? "Destination scene is not loaded"
                        : !transform || transform->GetParent() != nullptr ? "Gameobject is not a root in a scene"
                                                                          : nullptr;
    if (error)
        *exception = CreateArgumentException("%s", error);
    else
        PlayerSceneManager::MoveRootToScene(*transform, *scene);
}

// Binding just registers functions; the scene manager and the build settings are asked when a
// script makes a call. The names must match the managed declarations. Those ending in "_Injected"
// belong to functions that take or return a struct, such as Scene or LoadParameters.
const CoreInternalCalls s_Calls(
    []
    {
        BindScene();

        BindInternalCall("QuarnEngine.SceneManagement.SceneManagerAPIInternal::GetNumScenesInBuildSettings",
                         [] { return int32_t(GetBuildSettings().scenes.size()); });
        BindInternalCall<&GetSceneByBuildIndex>(
            "QuarnEngine.SceneManagement.SceneManagerAPIInternal::GetSceneByBuildIndex_Injected");
        BindInternalCall<&LoadSceneAsync>(
            "QuarnEngine.SceneManagement.SceneManagerAPIInternal::LoadSceneAsyncNameIndexInternal_Injected");
        BindInternalCall<&UnloadSceneByNameOrIndex>(
            "QuarnEngine.SceneManagement.SceneManagerAPIInternal::UnloadSceneNameIndexInternal");

        BindInternalCall("QuarnEngine.SceneManagement.SceneManager::get_sceneCount",
                         [] { return GetSceneManager().GetSceneCount(); });
        BindInternalCall("QuarnEngine.SceneManagement.SceneManager::get_loadedSceneCount",
                         [] { return GetSceneManager().GetLoadedSceneCount(); });
        // Passes null for the text because the script wants the yes or no alone; SetActiveScene
        // asks the same question with a text to report.
        BindInternalCall("QuarnEngine.SceneManagement.SceneManager::CanSetAsActiveScene_Injected",
                         [](const Scene& scene)
                         { return GetSceneManager().CanSetAsActiveScene(FindScene(scene.handle), nullptr); });
        // The conversion must be written out: without it the lambda's return type would be a
        // RuntimeScene pointer instead of a Scene. The same holds for the lookups by path and by
        // name below.
        BindInternalCall("QuarnEngine.SceneManagement.SceneManager::GetActiveScene_Injected",
                         [] { return Scene(GetSceneManager().GetActiveScene()); });
        BindInternalCall<&SetActiveScene>("QuarnEngine.SceneManagement.SceneManager::SetActiveScene_Injected");
        BindInternalCall("QuarnEngine.SceneManagement.SceneManager::GetSceneByPath_Injected",
                         [](const core::string& path) { return Scene(GetSceneManager().GetSceneByPath(path)); });
        BindInternalCall("QuarnEngine.SceneManagement.SceneManager::GetSceneByName_Injected",
                         [](const core::string& name) { return Scene(GetSceneManager().GetSceneByName(name)); });
        BindInternalCall<&GetSceneAt>("QuarnEngine.SceneManagement.SceneManager::GetSceneAt_Injected");
        BindInternalCall<&CreateScene>("QuarnEngine.SceneManagement.SceneManager::CreateScene_Injected");
        BindInternalCall<&UnloadScene>("QuarnEngine.SceneManagement.SceneManager::UnloadSceneInternal_Injected");
        BindInternalCall<&UnloadSceneAsync>(
            "QuarnEngine.SceneManagement.SceneManager::UnloadSceneAsyncInternal_Injected");
        BindInternalCall<&MergeScenes>("QuarnEngine.SceneManagement.SceneManager::MergeScenes_Injected");
        BindInternalCall<&MoveGameObjectToScene>(
            "QuarnEngine.SceneManagement.SceneManager::MoveGameObjectToScene_Injected");

        BindInternalCall<&GetScenePathByBuildIndex>(
            "QuarnEngine.SceneManagement.SceneUtility::GetScenePathByBuildIndex");
        BindInternalCall<&GetBuildIndexByScenePath>(
            "QuarnEngine.SceneManagement.SceneUtility::GetBuildIndexByScenePath");
    });
} // namespace
