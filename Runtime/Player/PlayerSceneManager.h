#pragma once

#include "Runtime/Player/LoadSceneMode.h"
#include "Runtime/Player/RuntimeScene.h"

class LoadSceneOperation;
class PreloadManagerOperation;

/// Where a scene's data lies.
struct SceneBuildLocation
{
    core::string scenePath;
    core::string levelFile;
    core::string sharedAssetsFile;
    int32_t buildIndex = -1; ///< -1 for a scene of an asset bundle
};
/// Finds a scene by its name or path, or by its build index when the name is empty.
bool ResolveSceneBuildPath(core::string_ref nameOrPath, int32_t buildIndex, SceneBuildLocation& location);
bool CanLoadSceneFromAssetBundle(core::string_ref nameOrPath, SceneBuildLocation& location);

struct SceneLoadParameters
{
    LoadSceneMode loadMode = kLoadSceneSingle;
    uint32_t localPhysicsScenes = 0;
    bool mustComplete = false; ///< in the next frame
};

/// Says whether scripts may unload a scene, and why not. There is one such function at most; null takes it away.
using SceneUnloadCheck = bool (*)(const RuntimeScene& scene, core::string& reason, void* userData);
void SetSceneUnloadCheck(SceneUnloadCheck check, void* userData);
bool CheckSceneUnloadAllowed(const RuntimeScene& scene, core::string& reason);

/// Has all scenes: those that are loaded, are being loaded or were made by scripts, an empty one to begin with, and one
/// for game objects that outlive scenes. Main thread only.
///
///     if (RuntimeScene* scene = GetSceneManager().GetSceneByName("Forest"))
///         GetSceneManager().SetActiveScene(scene);
///
/// New game objects join the active scene, and the engine uses its settings.
class PlayerSceneManager
{
public:
    PlayerSceneManager();
    PlayerSceneManager(const PlayerSceneManager&) = delete;
    virtual ~PlayerSceneManager();

    // The order of the virtual operations is part of the engine's interface.
    virtual RuntimeScene* GetSceneByHandle(int32_t handle);
    /// Moves all root game objects of the source, and unloads it.
    virtual void MergeScenes(RuntimeScene& source, RuntimeScene& destination);

    // Returns null when there is none. Letters match in any case.
    RuntimeScene* GetSceneByPath(core::string_ref path) const;
    /// Finds a scene by its name, or by its path with or without the first folder; never with the extension.
    RuntimeScene* GetSceneByName(core::string_ref nameOrPath) const;
    RuntimeScene* GetSceneByBuildIndex(int32_t buildIndex) const;

    uint32_t GetSceneCount() const { return uint32_t(m_Scenes.size()); } ///< in any state
    RuntimeScene* GetSceneAt(uint32_t index) const { return m_Scenes[index]; }
    uint32_t GetLoadedSceneCount() const;
    void CollectScenesInUse(dynamic_array<RuntimeScene*>& scenes) const;

    /// Appends the settings of all scenes, by instance ID.
    void CollectLevelManagers(dynamic_array<int32_t>& instanceIDs) const;

    /// The active scene. While none is active, the scene whose objects are being integrated, or null.
    RuntimeScene* GetActiveScene() const;
    bool CanSetAsActiveScene(const RuntimeScene* scene, core::string* error) const;
    bool SetActiveScene(RuntimeScene* scene);
    /// Makes any other loaded scene active, since the active one is about to go. Returns false when there is none.
    bool SwitchActiveScene();

    RuntimeScene* CreateScene(uint32_t localPhysicsScenes);
    /// Makes a scene that stands in until the first one is loaded, and goes with it.
    void CreateStartupScene();
    bool IsStartupSceneFirst() const;

    /// Moves the game object and all its descendants.
    static void MoveRootToScene(Transform& root, RuntimeScene& scene);
    /// Takes a root game object, or a component of one.
    bool DontDestroyOnLoad(Object& object);
    RuntimeScene& GetDontDestroyOnLoadScene() { return m_DontDestroyOnLoadScene; }

    // --- Loading. The operations belong to the caller: release them. ---

    /// Loads a scene in the build or in a loaded asset bundle by its name or path, or with an empty name by its build
    /// index. Returns null, with a line in the log, when there is no such scene.
    LoadSceneOperation* LoadSceneAsyncByNameOrIndex(core::string_ref name, int32_t buildIndex,
                                                    SceneLoadParameters parameters);
    LoadSceneOperation* LoadScene(const SceneBuildLocation& location, const SceneLoadParameters& parameters,
                                  RuntimeScene** scene = nullptr);
    /// Finishes all loading before it returns.
    RuntimeScene* LoadSceneImmediate(const SceneBuildLocation& location, SceneLoadParameters parameters);

    // For the code that integrates a scene's objects
    void PushIntegratingScene(RuntimeScene& scene) { m_IntegratingScenes.push_back(&scene); }
    /// The scene that awaking objects belong to. Null outside of loads.
    RuntimeScene* GetIntegratingScene() const
    {
        return m_IntegratingScenes.empty() ? nullptr : m_IntegratingScenes.back();
    }
    /// Called when the objects of the scene pushed last are awake.
    void FinishSceneIntegration(RuntimeScene& scene, LoadSceneMode loadMode);

    // --- Unloading ---

    /// Returns false for the last one: one scene must remain loaded.
    bool CanUnloadScene(const RuntimeScene* scene) const;
    /// Unloads the scene at once. With `destroySceneObjects`, also what else was read from its file.
    bool UnloadScene(RuntimeScene* scene, bool destroySceneObjects = false);
    /// Unloads the scene when the loading that is queued already is done. Returns null when it cannot be unloaded.
    PreloadManagerOperation* UnloadSceneAsync(RuntimeScene* scene, bool destroySceneObjects = false);
    void UnloadSceneContents(RuntimeScene& scene, bool destroySceneObjects);
    bool RemoveScene(RuntimeScene& scene);
    void MarkLoadedScenesAsUnloading();
    /// Drops the scenes that a new one replaces, once their game objects are gone. Those that have come since stay.
    void UnloadAllScenesForSingleLoad();
    uint32_t GetReplacementCount() const { return m_ReplacementCount; }
    void CancelPendingSceneLoads(); ///< call it when the player quits

    // --- Scenes in content files, whose loader integrates them itself ---

    RuntimeScene* CreateSceneForContentFile(core::string_ref path);
    bool BeginContentSceneUnload(RuntimeScene* scene);
    void RemoveContentScene(RuntimeScene& scene);

private:
    void DestroyRootGameObjects(RuntimeScene& scene);
    void MakeActive(RuntimeScene* scene);
    template <class Predicate>
    RuntimeScene* FindScene(Predicate predicate) const;

    dynamic_array<RuntimeScene*> m_Scenes;            // each entry holds a reference
    dynamic_array<RuntimeScene*> m_PendingLoads;      // queued and not integrated; each entry holds a reference
    dynamic_array<RuntimeScene*> m_IntegratingScenes; // a stack
    RuntimeScene* m_ActiveScene = nullptr;
    uint32_t m_ReplacementCount = 0;
    RuntimeScene m_DontDestroyOnLoadScene; // never among m_Scenes
};

PlayerSceneManager& GetSceneManager();
