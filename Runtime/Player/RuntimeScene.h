#pragma once

#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/GUID.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Core/String.h"

#include <atomic>

class AwakeFromLoadQueue;
class GameObject;
class Transform;

enum SceneLoadingState : uint32_t
{
    kSceneNotLoaded,
    kSceneLoading,
    kSceneLoaded,
    kSceneUnloading,
};

enum LocalPhysicsScenes : uint32_t
{
    kLocalPhysics2D = 1,
    kLocalPhysics3D = 2,
};

/// One scene: the root transforms of its game objects, and the managers that hold its settings. Scripts know it by its
/// handle. See PlayerSceneManager, which has all of them.
///
/// Main thread only, except for the references, which loads in the background hold too. The last one frees the scene.
class RuntimeScene
{
public:
    static constexpr uint64_t kDefaultCullingMask = 0xE000000000000000;
    static constexpr uint32_t kNoPhysicsScene = 0xFFFFFFFF;
    static constexpr int32_t kLevelManagerCount = kManagerCount - kGlobalManagerCount;

    /// `label` is the one that the scene itself is allocated under.
    RuntimeScene(MemLabelId label, core::string_ref path, core::string_ref sharedAssetsPath, const GUID& guid,
                 int32_t buildIndex);
    RuntimeScene(const RuntimeScene&) = delete;
    ~RuntimeScene();

    void Retain() { m_RefCount.fetch_add(1, std::memory_order_relaxed); }
    void Release();
    /// A reference for the length of a block in which scripts run: they may unload the scene.
    class AutoReference
    {
    public:
        explicit AutoReference(RuntimeScene* scene) : m_Scene(scene) ///< null for none
        {
            if (scene)
                scene->Retain();
        }
        AutoReference(const AutoReference&) = delete;
        ~AutoReference()
        {
            if (m_Scene)
                m_Scene->Release();
        }

    private:
        RuntimeScene* const m_Scene;
    };

    int32_t GetHandle() const { return m_Handle; }
    const core::string& GetPath() const { return m_Path; }
    const core::string& GetName() const { return m_Name; }
    void SetName(core::string_ref name) { m_Name = name; }
    void SetPathAndGUID(core::string_ref path, const GUID& guid); ///< names it after its file
    const GUID& GetGUID() const { return m_GUID; }
    const core::string& GetSharedAssetsPath() const { return m_SharedAssetsPath; }
    int32_t GetBuildIndex() const { return m_BuildIndex; } ///< -1 when the build does not list the scene

    SceneLoadingState GetLoadingState() const { return m_LoadingState; }
    void SetLoadingState(SceneLoadingState state) { m_LoadingState = state; }
    bool IsLoaded() const { return m_LoadingState == kSceneLoaded; }

    bool IsSubScene() const { return m_IsSubScene; }
    void SetIsSubScene(bool isSubScene) { m_IsSubScene = isSubScene; }
    uint64_t GetCullingMask() const { return m_CullingMask; }
    uint32_t GetPhysicsScene() const { return m_PhysicsScene; }
    uint32_t GetPhysicsScene2D() const { return m_PhysicsScene2D; }
    void CreateLocalPhysicsScenes(uint32_t localPhysicsScenes);

    // --- Root transforms, in the order in which they came ---

    const IntrusiveList<Transform>& GetRoots() const { return m_Roots; }
    uint32_t GetRootCount() const { return uint32_t(m_Roots.Count()); }
    /// Does nothing when the transform is in a scene already.
    void AttachRootTransform(Transform& transform);
    /// The replacement takes the other's place in the order.
    void ReplaceRootTransform(Transform& replaced, Transform& replacement);
    void DetachAllRoots(); ///< without destroying them

    // --- Occlusion, render, lightmap and navigation settings ---

    Object* GetLevelManager(ManagerSlot slot) const;
    const int32_t* GetLevelManagerIDs() const { return m_LevelManagers; } ///< kLevelManagerCount; 0 for none
    /// Takes the scene's managers from the objects that were loaded, and makes those that are missing.
    void SetupLevelManagers(AwakeFromLoadQueue& loadedObjects);
    void ApplyLevelManagersToContext() const;
    void DestroyLevelManagers();

    /// The instance IDs of the objects that were read from the scene's file.
    dynamic_array<int32_t>& GetLoadedObjectIDs() { return m_LoadedObjectIDs; }
    void DestroyLoadedObjects();

private:
    MemLabelId m_MemLabel;
    std::atomic<int32_t> m_RefCount{1};
    int32_t m_Handle;
    core::string m_Path;
    core::string m_Name;
    core::string m_SharedAssetsPath;
    GUID m_GUID;
    int32_t m_BuildIndex;
    SceneLoadingState m_LoadingState = kSceneNotLoaded;
    int32_t m_LevelManagers[kLevelManagerCount] = {};
    uint64_t m_CullingMask = kDefaultCullingMask;
    uint32_t m_PhysicsScene = 0;
    uint32_t m_PhysicsScene2D = 0;
    bool m_IsSubScene = false;
    dynamic_array<int32_t> m_LoadedObjectIDs;
    IntrusiveList<Transform> m_Roots;
};

void DetachTransformFromScene(Transform& transform);

/// Call it after a root game object went from one scene to another; either may be null.
void NotifyGameObjectSceneChanged(GameObject& gameObject, RuntimeScene* newScene, RuntimeScene* oldScene);
