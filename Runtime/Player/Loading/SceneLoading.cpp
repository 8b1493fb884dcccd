#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/AssetBundleModuleInterface.h"
#include "Runtime/Player/Loading/LoadSceneOperation.h"
#include "Runtime/Player/Loading/PreloadManager.h"
#include "Runtime/Player/Loading/UnloadOperations.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Serialize/PersistentManager.h"

// The scene manager's side of loading: from a name to the operation that loads the scene.

// --- Where scenes lie ---

bool CanLoadSceneFromAssetBundle(core::string_ref nameOrPath, SceneBuildLocation& location)
{
    const AssetBundleModuleInterface* bundles = GetAssetBundleModuleInterface();
    SceneFilePaths paths;
    if (!bundles || !bundles->FindScene(nameOrPath, paths) ||
        !GetPersistentManager()->IsStreamLoaded(paths.levelFile) ||
        !GetPersistentManager()->IsStreamLoaded(paths.sharedAssetsFile))
        return false;
    location = {paths.scenePath, paths.levelFile, paths.sharedAssetsFile, -1};
    return true;
}

bool ResolveSceneBuildPath(core::string_ref nameOrPath, int32_t buildIndex, SceneBuildLocation& location)
{
    location = {};
    if (buildIndex == -1 && CanLoadSceneFromAssetBundle(nameOrPath, location))
        return true;

    const BuildSettings& settings = GetBuildSettings();
    location.buildIndex = buildIndex == -1 ? settings.GetSceneBuildIndex(nameOrPath) : buildIndex;
    if (size_t(location.buildIndex) >= settings.scenes.size())
        return false;
    location.scenePath = settings.scenes[location.buildIndex];
    location.levelFile = settings.m_LevelNames[location.buildIndex];
    location.sharedAssetsFile = core::Format("sharedassets%d.assets", location.buildIndex);
    return true;
}

static void LogSceneNotFound(core::string_ref name, int32_t buildIndex)
{
    constexpr char kAdvice[] = "To add a scene to the build settings use the menu File->Build Settings...";
    if (buildIndex >= 0)
        LogError("Scene with build index: %d couldn't be loaded because it has not been added to the build "
                 "settings.\n%s",
                 buildIndex, kAdvice);
    else if (!name.empty())
        LogError("Scene '%s' couldn't be loaded because it has not been added to the build settings or the AssetBundle "
                 "has not been loaded.\n%s",
                 core::string(name).c_str(), kAdvice);
    else
        LogError("Cannot load scene: Invalid scene name (empty string) and invalid build index %d", buildIndex);
}

// --- Loading ---

LoadSceneOperation* PlayerSceneManager::LoadSceneAsyncByNameOrIndex(core::string_ref name, int32_t buildIndex,
                                                                    SceneLoadParameters parameters)
{
    SceneBuildLocation location;
    if (!ResolveSceneBuildPath(name, buildIndex, location))
    {
        LogSceneNotFound(name, buildIndex);
        return nullptr;
    }
    if (IsStartupSceneFirst())
        parameters.loadMode = kLoadSceneFirst;
    else if (parameters.loadMode != kLoadSceneAdditive)
        parameters.loadMode = kLoadSceneSingle;
    return LoadScene(location, parameters);
}

LoadSceneOperation* PlayerSceneManager::LoadScene(const SceneBuildLocation& location,
                                                  const SceneLoadParameters& parameters, RuntimeScene** result)
{
    RuntimeScene* scene = NewWithLabel<RuntimeScene>(kMemSceneLoad, kMemSceneLoad, location.scenePath,
                                                     location.sharedAssetsFile, GUID(), location.buildIndex);
    if (result)
        *result = scene;
    m_Scenes.push_back(scene);
    scene->CreateLocalPhysicsScenes(parameters.localPhysicsScenes);

    auto* operation = NewWithLabel<LoadSceneOperation>(
        kMemFile, kMemFile, *scene, location.levelFile,
        LoadSceneOperation::Options{.mode = parameters.loadMode, .mustComplete = parameters.mustComplete});
    scene->SetLoadingState(kSceneLoading);
    scene->Retain();
    m_PendingLoads.push_back(scene);
    GetPreloadManager().AddToQueue(*operation);
    if (parameters.loadMode == kLoadSceneSingle)
        QueueUnloadUnusedAssetsOperation()->Release();
    return operation;
}

RuntimeScene* PlayerSceneManager::LoadSceneImmediate(const SceneBuildLocation& location, SceneLoadParameters parameters)
{
    parameters.mustComplete = true;
    RuntimeScene* scene = nullptr;
    LoadSceneOperation* operation = LoadScene(location, parameters, &scene);
    GetPreloadManager().WaitForAllOfThisFrame();
    operation->Release();
    return scene;
}

// --- Unloading ---

PreloadManagerOperation* PlayerSceneManager::UnloadSceneAsync(RuntimeScene* scene, bool destroySceneObjects)
{
    if (!CanUnloadScene(scene) || (scene == m_ActiveScene && !SwitchActiveScene()))
        return nullptr;
    scene->SetLoadingState(kSceneUnloading);
    auto* operation =
        NewWithLabel<UnloadSceneOperation>(kMemDefault, kMemDefault, scene->GetHandle(), destroySceneObjects);
    GetPreloadManager().AddToQueue(*operation);
    return operation;
}

static SceneUnloadCheck s_UnloadCheck;
static void* s_UnloadCheckUserData;

void SetSceneUnloadCheck(SceneUnloadCheck check, void* userData)
{
    s_UnloadCheck = check;
    s_UnloadCheckUserData = userData;
}

bool CheckSceneUnloadAllowed(const RuntimeScene& scene, core::string& reason)
{
    return !s_UnloadCheck || s_UnloadCheck(scene, reason, s_UnloadCheckUserData);
}

// --- Content files ---

RuntimeScene* PlayerSceneManager::CreateSceneForContentFile(core::string_ref path)
{
    RuntimeScene* scene = NewWithLabel<RuntimeScene>(kMemSceneLoad, kMemSceneLoad, path, "", GUID(), -1);
    m_Scenes.push_back(scene);
    scene->SetLoadingState(kSceneLoading);
    scene->Retain();
    m_PendingLoads.push_back(scene);
    return scene;
}

bool PlayerSceneManager::BeginContentSceneUnload(RuntimeScene* scene)
{
    if (!CanUnloadScene(scene) || (scene == m_ActiveScene && !SwitchActiveScene()))
        return false;
    scene->SetLoadingState(kSceneUnloading);
    return true;
}

void PlayerSceneManager::RemoveContentScene(RuntimeScene& scene)
{
    if (erase(m_PendingLoads, &scene))
        scene.Release();
    RemoveScene(scene);
}
