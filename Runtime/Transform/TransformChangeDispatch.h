#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Transform/ComponentTypeInterests.h"
#include "Runtime/Transform/TransformAccess.h"

#include <memory>

/// The changes that a system can watch transforms for.
enum TransformChangeInterest : uint32_t
{
    kInterestGlobalPosition = 1, ///< it may have moved in the world, by itself or with an ancestor
    kInterestGlobalRotation = 2,
    kInterestGlobalScale = 4,
    kInterestRendererUpdate = 8, ///< set by the renderer manager alone
    kInterestParent = 16,        ///< it or an ancestor has another parent
    kInterestSiblingOrder = 32,
    kInterestAnimation = 64, ///< the change was written by an animation
    kInterestLocalPosition = 128,
    kInterestLocalRotation = 256,
    kInterestLocalScale = 512,
    kInterestPhysicsUpdate = 1024, ///< set by the physics module alone

    kInterestGlobalTRS = kInterestGlobalPosition | kInterestGlobalRotation | kInterestGlobalScale,
    kInterestLocalTRS = kInterestLocalPosition | kInterestLocalRotation | kInterestLocalScale,
};

/// The number of a system, and of its bit in every mask; -1 means none.
using TransformChangeSystemHandle = int32_t;
constexpr int32_t kMaxTransformChangeSystems = 64;
constexpr uint64_t GetSystemBit(TransformChangeSystemHandle handle)
{
    return handle < 0 ? 0 : uint64_t(1) << handle;
}

/// A transform that changed, and for whom.
struct TransformChangeRecord
{
    TransformHierarchy* hierarchy;
    uint32_t index;
    uint64_t changedSystems;
};

/// Runs on job threads, several at once: what belongs together by `jobIndex` is never in use twice. Where few
/// transforms have changed, it runs at once, on the calling thread. The changes last as long as the call.
using TransformChangeCallback = void (*)(void* userData, uint32_t jobIndex, const TransformChangeRecord* changes,
                                         uint32_t count);

/// Several systems that look at the same changes together: see TransformChangeDispatch::ProcessChangesMultiple.
struct TransformChangeRequestList
{
    struct Request
    {
        uint64_t systems;
        TransformChangeCallback callback;
        JobFunction completion; ///< or null
        void* userData;
    };

    dynamic_array<Request> requests;
    uint64_t systems = 0; ///< of all requests
};

/// Tells the systems of the engine which transforms have changed, so that none has to look at all of them each frame.
///
/// A system registers once, says which transforms it watches, and collects the changed ones when it needs them:
///
///     static TransformChangeSystemHandle s_Moved;
///     s_Moved = dispatch.RegisterSystem("LightManager", kInterestGlobalPosition);
///     dispatch.SetSystemInterested(access, s_Moved, true);
///     ...
///     dynamic_array<TransformAccess> moved;
///     dispatch.GetChangedTransforms(s_Moved, moved);        // each once; they count as unchanged from here on
///
/// After writing transforms, mark the changes in their hierarchy, then call QueueHierarchy. Main thread only; where a
/// TransformAccess is passed, its jobs are complete.
class TransformChangeDispatch
{
public:
    static void InitializeClass();
    static void CleanupClass();
    static TransformChangeDispatch& Get() { return *s_Instance; }

    // --- Systems ---

    /// Returns the lowest free handle. -1, and an error in the log, when all are taken.
    TransformChangeSystemHandle RegisterSystem(core::string_ref name, uint32_t interests);
    /// Watches the transforms of all game objects that have a component of the class, now and later.
    TransformChangeSystemHandle RegisterSystemForType(core::string_ref name, const NativeTypeRecord& type,
                                                      uint32_t interests);
    /// The handle becomes -1; one that is -1 already does nothing.
    void UnregisterSystem(TransformChangeSystemHandle& handle);

    /// Jobs may ask, too: nobody registers while they run.
    uint64_t GetSystemMaskForInterests(uint32_t interests) const
    {
        uint64_t mask = 0;
#pragma GCC unroll 11
        for (uint32_t i = 0; i < kInterestCount; ++i) // folds to a few loads where the interests are constant
            if (interests >> i & 1)
                mask |= m_InterestSystems[i];
        return mask;
    }
    uint64_t GetTypeSystemsMask() const
    {
        return m_TypeInterests.GetSystems();
    }
    /// Systems that look at the bits of single transforms, and never collect. If only they watch a transform, its
    /// changes queue no hierarchy.
    uint64_t GetUnlistedSystemsMask() const
    {
        return m_UnlistedSystems;
    }
    void SetUnlistedSystems(uint64_t systems)
    {
        m_UnlistedSystems = systems;
    }

    // --- Watching ---

    /// A system that stops watching forgets the change that it has not collected yet.
    void SetSystemInterested(TransformAccess transform, TransformChangeSystemHandle handle, bool interested);
    bool IsSystemInterested(TransformAccess transform, TransformChangeSystemHandle handle) const;

    /// Works the interests out from the classes of the game object's components.
    void UpdateTransformInterests(TransformAccess transform);
    // These tell the TransformHierarchyChangeDispatch, too.
    void OnComponentAdded(Transform& transform, const Component& component);
    void OnComponentRemoved(Transform& transform, const Component& component);
    void OnTransformInterestsChanged(Transform& transform);

    // --- Changed hierarchies ---

    /// Call it after changes were marked in the hierarchy.
    void QueueHierarchy(TransformHierarchy& hierarchy);
    /// Call it for hierarchies that the job behind the fence writes. Whatever is watched in them counts as changed.
    void QueueHierarchiesWithFence(TransformHierarchy* const* hierarchies, size_t count, const JobFence& fence);
    void RemoveHierarchy(TransformHierarchy& hierarchy); ///< call it before the hierarchy is destroyed
    void RefreshHierarchyCount(TransformHierarchy& hierarchy);
    bool HasChanges(uint64_t systems) const
    {
        return (m_PendingSystems & systems) && !m_ChangedHierarchies.empty();
    }

    // --- Collecting. Each transform is reported once, in no particular order, and then counts as unchanged. ---

    size_t GetChangedTransforms(TransformChangeSystemHandle handle, dynamic_array<TransformAccess>& changed);
    size_t GetChangedTransformsWithMasks(uint64_t systems, dynamic_array<TransformChangeRecord>& changed);
    /// Forgets the changes. Returns before that is done.
    void ClearChanges(uint64_t systems);

    /// Hands the changed transforms to the callback, on at most `maximumJobCount` job threads and in batches of at most
    /// 1024; then calls `completion`, if any, once. The fence stands for all that.
    JobFence ProcessChanges(uint64_t systems, TransformChangeCallback callback, JobFunction completion, void* userData,
                            uint32_t maximumJobCount = ~0u);
    /// Does the same, and waits for it.
    void ProcessChangesNow(uint64_t systems, TransformChangeCallback callback, JobFunction completion, void* userData);

    static void AddChangeRequest(TransformChangeRequestList& list, uint64_t systems, TransformChangeCallback callback,
                                 JobFunction completion, void* userData);
    /// All requests see the changes, which are forgotten afterwards. Returns when all that is done.
    void ProcessChangesMultiple(TransformChangeRequestList& list);

private:
    static constexpr uint32_t kInterestCount = 11;

    struct ChangedHierarchyEntry
    {
        TransformHierarchy* hierarchy;
        uint64_t pendingSystems; // may have changes to collect
        uint32_t capacity;       // as in the hierarchy: planning reads nothing but this list
        uint32_t transformCount;
        JobFence fence; // the last job that wrote or collected
    };
    struct Work;
    struct Collection;

    TransformChangeDispatch();

    void CompleteListedHierarchies();
    ChangedHierarchyEntry* FindEntry(const TransformHierarchy& hierarchy);
    void AddInterests(TransformAccess transform, uint64_t systems);
    ChangedHierarchyEntry& GetOrAddEntry(TransformHierarchy& hierarchy);
    void RemoveEntry(size_t index);

    std::shared_ptr<Work> PlanWork(uint64_t systems) const;
    /// The job behind the fence collects for these systems. With an empty fence, the caller waits for the job before
    /// anybody else comes to the hierarchies, so that they are left to it.
    void ForgetPendingSystems(uint64_t systems, const JobFence& fence);
    template <class Record, class Function>
    size_t CollectNow(uint64_t systems, dynamic_array<Record>& changed, Function function);
    JobFence CollectLater(Collection* collection, JobForEachFunction function, const JobFence& dependsOn);
    JobFence HandToCallback(uint64_t systems, TransformChangeCallback callback, JobFunction completion, void* userData,
                            uint32_t maximumJobCount = ~0u);

    static TransformChangeDispatch* s_Instance;

    uint64_t m_PendingSystems = 0; // in any entry
    dynamic_array<ChangedHierarchyEntry> m_ChangedHierarchies;
    uint64_t m_InterestSystems[kInterestCount] = {};
    uint64_t m_RegisteredSystems = 0;
    core::string m_SystemNames[kMaxTransformChangeSystems];
    ComponentTypeInterests<uint64_t> m_TypeInterests;
    uint64_t m_UnlistedSystems = 0;
};
