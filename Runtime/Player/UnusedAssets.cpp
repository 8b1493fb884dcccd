#include "Runtime/Player/UnusedAssets.h"

#include "Runtime/BaseClasses/AssetReference.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/WeakReferencesAttribute.h"
#include "Runtime/Core/HashSet.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Director/DirectorManager.h"
#include "Runtime/GameCode/BatchDelete.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Modules/AssetBundleModuleInterface.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Serialize/PPtrRemapTransfer.h"
#include "Runtime/Transform/Transform.h"
#include "Stavlex/Memory.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>

static const TypeAttributeSet s_WeakReferenceTypes(WeakReferencesAttribute::GetKind());
static Mutex s_CollectionMutex;
static Mutex s_RootMutex; // guards s_Roots
static core::hash_set<int32_t> s_Roots(kMemUtility);
static InitializeCleanupRecord s_RootsCleanup(nullptr, [](void*) { s_Roots.clear_dealloc(); });
static CallbackArray<dynamic_array<int32_t>&> s_RootCallbacks;

Mutex& GetAssetGCMutex()
{
    return s_CollectionMutex;
}

CallbackArray<dynamic_array<int32_t>&>& GetGCRootCallbacks()
{
    return s_RootCallbacks;
}

void AddAssetGCRoot(int32_t instanceID)
{
    Mutex::AutoLock lock(s_RootMutex);
    s_Roots.insert(instanceID);
}

void RemoveAssetGCRoot(int32_t instanceID)
{
    Mutex::AutoLock lock(s_RootMutex);
    s_Roots.erase(instanceID);
}

namespace
{
using Sample = ProfilerMarker::AutoSample;
ProfilerMarker s_Collect("GarbageCollectAssetsProfile", kProfilerLoading);
ProfilerMarker s_FindObjects("GC.FindLiveObjects", kProfilerLoading);
ProfilerMarker s_MarkRoots("GC.MarkSceneRootsAndReduceLiveObjects", kProfilerLoading);
ProfilerMarker s_MarkAll("GC.MarkDependencies", kProfilerLoading);
ProfilerMarker s_FollowNative("GC.MarkNormalDependencies", kProfilerLoading);
ProfilerMarker s_FollowScripts("GC.MarkStaticDependencies", kProfilerLoading);
ProfilerMarker s_FollowReferences("GarbageCollectWorker", kProfilerLoading);
ProfilerMarker s_DeleteUnused("GC.DeleteUnusedAssets", kProfilerLoading);
ProfilerMarker s_OnDestroy("ScriptableObject.OnDestroy", kProfilerLoading);
/// Tools look for them by name, and must find them. They have no samples.
[[maybe_unused]] ProfilerMarker s_FurtherMarkers[] = {
    {"GC.MarkExternalDependencies", kProfilerLoading},
    {"GC.BuildLiveObjectMaps", kProfilerLoading},
    {"MarkBehavior", kProfilerLoading},
    {"MarkObjectDependencies", kProfilerLoading},
};

/// Calls work(begin, end) for parts of a range, on all job workers.
template <class Work>
void RunInParallel(size_t count, Work work)
{
    constexpr size_t kItemsPerJob = 64;
    struct Range
    {
        Work& work;
        size_t count;
    } range = {work, count};
    const uint32_t jobCount = uint32_t(DivideUp(count, kItemsPerJob));
    if (jobCount <= 1)
        return work(0, count);
    JobFence fence;
    ScheduleJobForEach(
        fence,
        [](void* data, uint32_t job)
        {
            const Range& range = *static_cast<Range*>(data);
            range.work(job * kItemsPerJob, std::min((job + 1) * kItemsPerJob, range.count));
        },
        &range, jobCount);
    SyncFence(fence);
}

/// Leads from instance IDs to indices. Many threads may fill it at once, each ID once.
class InstanceIDTable
{
public:
    void SetCapacity(size_t count)
    {
        m_Entries.resize_uninitialized(std::bit_ceil(count + count / 2 + 1));
        RunInParallel(m_Entries.size(), [this](size_t begin, size_t end)
                      { std::fill(m_Entries.begin() + begin, m_Entries.begin() + end, 0); });
    }

    void Insert(int32_t instanceID, uint32_t index)
    {
        const uint64_t entry = uint64_t(index + 1) << 32 | uint32_t(instanceID);
        for (size_t place = GetPlace(instanceID);; ++place)
        {
            uint64_t empty = 0;
            std::atomic_ref slot(m_Entries[place & (m_Entries.size() - 1)]);
            if (slot.compare_exchange_strong(empty, entry, std::memory_order_relaxed))
                return;
        }
    }

    static constexpr uint32_t kNone = ~0u;
    uint32_t Find(int32_t instanceID) const
    {
        for (size_t place = GetPlace(instanceID);; ++place)
        {
            const uint64_t entry = m_Entries[place & (m_Entries.size() - 1)];
            if (entry == 0 || uint32_t(entry) == uint32_t(instanceID))
                return uint32_t(entry >> 32) - 1;
        }
    }

private:
    /// Instance IDs are even, and mostly follow one another: eight neighbours share a cache line, and the lines lie
    /// scattered, so that one who is missing is missed soon.
    static size_t GetPlace(int32_t instanceID)
    {
        const uint32_t number = uint32_t(instanceID) / 2;
        return size_t(number / 8 * 0x9E3779B1u) * 8 + number % 8;
    }

    dynamic_array<uint64_t> m_Entries{kMemUtility}; // the index, from 1, and the ID; 0 is free
};

/// One collection: finds out which objects are live, starting from those that nobody may take away.
///
/// Native references are followed in waves, each on all job workers. Scripts are asked in between: which native objects
/// do the script objects of all live ones reach? While the scripting runtime answers, its threads stand still, with who
/// knows which locks held, so nothing is allocated. They are asked again when there are further live ones.
class AssetMarker
{
public:
    void FindObjects();
    void MarkRoots();
    void MarkAll();
    void CollectUnused(dynamic_array<int32_t>& instanceIDs) const;

private:
    enum Role
    {
        kUnusedUnlessReached,
        kRoot,
        kUntouched, ///< neither destroyed nor followed: scenes own it
    };
    static Role GetRole(Object& object);

    /// What one job has found for the next wave. All of it joins the wave at once: jobs that counted up a common
    /// number for each object would mostly wait for each other.
    class Finds final : public InstanceIDRemapper
    {
    public:
        explicit Finds(AssetMarker& marker) : m_Marker(marker) {}
        ~Finds() { JoinWave(); }

        /// References lead here. Who is reached first becomes live, and is followed.
        int32_t Remap(int32_t instanceID, uint32_t metaFlags) override;
        void FollowLater(uint32_t index);

    private:
        void JoinWave();

        AssetMarker& m_Marker;
        std::array<uint32_t, 64> m_Indices;
        uint32_t m_Count = 0;
    };

    void BeginNextWave()
    {
        m_Wave.assign(m_NextWave.begin(), m_NextWave.begin() + m_NextWaveSize);
        m_NextWaveSize = 0;
    }

    void FollowNativeReferences();
    void FollowReferences(size_t begin, size_t end);
    void FollowScriptReferences();
    void ReachFromScript(int32_t instanceID);

    dynamic_array<Object*> m_Objects{kMemUtility};
    dynamic_array<uint8_t> m_IsLive{kMemUtility};           // by the same index
    dynamic_array<uint8_t> m_IsKnownToScripts{kMemUtility}; // what its script object reaches is live, too
    bool m_HasAskedScripts = false;
    InstanceIDTable m_Indices;
    dynamic_array<MonoBehaviour*> m_Scripts{kMemUtility}; // components and assets
    dynamic_array<uint32_t> m_Wave{kMemUtility};          // live, and to be followed now
    dynamic_array<uint32_t> m_NextWave{kMemUtility};
    std::atomic<uint32_t> m_NextWaveSize{0};
};

void AssetMarker::FindObjects()
{
    const Sample sample(s_FindObjects);
    m_Objects.reserve(Object::CountObjectsOfType(Object::GetClassType()));
    Object::FindObjectsOfType(Object::GetClassType(), m_Objects, false);
    m_Indices.SetCapacity(m_Objects.size());
    m_IsLive.resize_uninitialized(m_Objects.size());
    m_IsKnownToScripts.resize(m_Objects.size(), 0);
    m_NextWave.resize_uninitialized(m_Objects.size()); // each object is reached first once
    RunInParallel(m_Objects.size(),
                  [this](size_t begin, size_t end)
                  {
                      Finds roots(*this);
                      for (size_t i = begin; i < end; ++i)
                      {
                          const Role role = GetRole(*m_Objects[i]);
                          m_IsLive[i] = role != kUnusedUnlessReached;
                          m_Indices.Insert(m_Objects[i]->GetInstanceID(), uint32_t(i));
                          if (role == kRoot)
                              roots.FollowLater(uint32_t(i));
                      }
                  });

    for (MonoBehaviour* script : FindAllObjects<MonoBehaviour>())
        m_Scripts.push_back(script);
}

AssetMarker::Role AssetMarker::GetRole(Object& object)
{
    const AssetBundleModuleInterface* bundles = GetAssetBundleModuleInterface();
    if (bundles && bundles->IsAssetBundle(object.GetType()))
        return kUntouched;
    if (object.HasHideFlag(kHideFlagDontUnload) || object.HasHideFlag(kHideFlagIsResetting))
        return kRoot;
    if (object.IsPersistent())
        return kUnusedUnlessReached;
    if (object.Is<GameObject>() || object.Is<Transform>())
        return kUntouched;
    const Component* component = dynamic_object_cast<Component>(&object);
    if (!component || (component->Is<MonoBehaviour>() && !component->GetGameObjectPtr()))
        return kUnusedUnlessReached;
    return component->GetGameObjectPtr() && component->GetGameObject().IsPersistent() ? kUnusedUnlessReached : kRoot;
}

void AssetMarker::MarkRoots()
{
    const Sample sample(s_MarkRoots);
    dynamic_array<int32_t> roots(kMemTempAlloc);
    for (int32_t slot = 0; slot < kGlobalManagerCount; ++slot)
        if (const Object* manager = GetManagerFromContext(ManagerSlot(slot)))
            roots.push_back(manager->GetInstanceID());
    GetSceneManager().CollectLevelManagers(roots);
    for (const auto& [instanceID, count] : AssetReferenceStorage::Get().GetCounts())
        roots.push_back(instanceID);
    {
        Mutex::AutoLock lock(s_RootMutex);
        for (const int32_t instanceID : s_Roots)
            roots.push_back(instanceID);
    }
    s_RootCallbacks.Invoke(roots);
    Finds finds(*this);
    for (const int32_t instanceID : roots)
        finds.Remap(instanceID, 0);
}

void AssetMarker::MarkAll()
{
    const Sample sample(s_MarkAll);
    do
    {
        FollowNativeReferences();
        FollowScriptReferences();
    } while (m_NextWaveSize != 0);
}

void AssetMarker::FollowNativeReferences()
{
    const Sample sample(s_FollowNative);
    while (m_NextWaveSize != 0)
    {
        BeginNextWave();
        RunInParallel(m_Wave.size(), [this](size_t begin, size_t end) { FollowReferences(begin, end); });
    }
}

void AssetMarker::FollowReferences(size_t begin, size_t end)
{
    const Sample sample(s_FollowReferences);
    Finds finds(*this);
    PPtrRemapTransfer transfer(kTransferForUnusedAssets, finds, false);
    for (size_t i = begin; i < end; ++i)
    {
        Object& object = *m_Objects[m_Wave[i]];
        if (s_WeakReferenceTypes.Contains(object.GetRuntimeTypeIndex()))
            continue;
        if (MonoBehaviour* behaviour = dynamic_object_cast<MonoBehaviour>(&object))
        {
            finds.Remap(behaviour->GetScriptHost().GetScriptID(), 0);
            behaviour->Behaviour::VirtualTransferRemapPPtrs(transfer); // its script's fields come later
        }
        else
        {
            object.VirtualTransferRemapPPtrs(transfer);
        }
    }
}

int32_t AssetMarker::Finds::Remap(int32_t instanceID, uint32_t)
{
    const uint32_t index = m_Marker.m_Indices.Find(instanceID);
    if (index == InstanceIDTable::kNone)
        return instanceID;
    const std::atomic_ref isLive(m_Marker.m_IsLive[index]);
    if (!isLive.load(std::memory_order_relaxed) && !isLive.exchange(1, std::memory_order_relaxed))
        FollowLater(index);
    return instanceID;
}

void AssetMarker::Finds::FollowLater(uint32_t index)
{
    if (m_Count == m_Indices.size())
        JoinWave();
    m_Indices[m_Count++] = index;
}

void AssetMarker::Finds::JoinWave()
{
    const uint32_t place = m_Marker.m_NextWaveSize.fetch_add(m_Count, std::memory_order_relaxed);
    std::copy_n(m_Indices.begin(), m_Count, m_Marker.m_NextWave.begin() + place);
    m_Count = 0;
}

void AssetMarker::ReachFromScript(int32_t instanceID)
{
    Finds(*this).Remap(instanceID, 0);
    if (const uint32_t index = m_Indices.Find(instanceID); index != InstanceIDTable::kNone)
        m_IsKnownToScripts[index] = 1;
}

/// Gets memory straight from the system: a script that stands still may hold a lock of the allocator.
void* ReallocatePages(void* block, size_t size, void*)
{
    struct alignas(16) Header
    {
        Stavlex_PageAllocation pages;
        size_t size;
    };
    Stavlex_PageSizeInfo info;
    Stavlex_Memory_GetPageSizeInfo(&info);
    const uint64_t pageSize = info.defaultPageSize;
    Header* old = block ? static_cast<Header*>(block) - 1 : nullptr;
    Header* header = nullptr;
    Stavlex_ErrorState error = {};
    if (size != 0)
    {
        const uint64_t pageCount = DivideUp(size + sizeof(Header), pageSize);
        const Stavlex_PageAllocation pages =
            Stavlex_Memory_AllocatePages(pageSize, pageCount, 1, kStavlex_PageState_ReadWrite, &error);
        header = static_cast<Header*>(pages.address);
        *header = {pages, size};
        if (old)
            __builtin_memcpy(header + 1, block, std::min(size, old->size));
    }
    if (old)
        Stavlex_Memory_ReleasePages(old->pages, &error);
    return header ? header + 1 : nullptr;
}

void AssetMarker::FollowScriptReferences()
{
    if (!IsScriptingRuntimeRunning())
        return;
    const Sample sample(s_FollowScripts);

    dynamic_array<ScriptingObjectPtr> roots(kMemTempAlloc);
    bool hasOthers = !std::exchange(m_HasAskedScripts, true);
    for (MonoBehaviour* script : m_Scripts)
    {
        const uint32_t index = m_Indices.Find(script->GetInstanceID());
        if (index == InstanceIDTable::kNone || !m_IsLive[index])
            continue;
        hasOthers |= !std::exchange(m_IsKnownToScripts[index], 1);
        if (const ScriptingObjectPtr instance = script->GetScriptHost().GetInstance())
            roots.push_back(instance);
        for (const Coroutine& coroutine : script->GetCoroutines())
            roots.push_back(coroutine.GetEnumerator());
    }
    if (!hasOthers)
        return;
    GetDirectorManager().AppendScriptInstances(roots);

    const auto markReached = [](ScriptingObjectPtr* objects, int count, void* self)
    {
        for (int i = 0; i < count; ++i)
            if (const Object* object = GetCachedPtrFromScriptingWrapper(objects[i]))
                static_cast<AssetMarker*>(self)->ReachFromScript(object->GetInstanceID());
    };
    void* state = scripting_quarn_liveness_allocate_struct(GetCoreScriptingClasses().Object, uint32_t(m_Objects.size()),
                                                           markReached, this, &ReallocatePages);
    scripting_stop_gc_world();
    for (const ScriptingObjectPtr root : roots)
        scripting_quarn_liveness_calculation_from_root(root, state);
    scripting_quarn_liveness_calculation_from_statics(state);
    scripting_quarn_liveness_finalize(state);
    scripting_start_gc_world();
    scripting_quarn_liveness_free_struct(state);
}

void AssetMarker::CollectUnused(dynamic_array<int32_t>& instanceIDs) const
{
    for (size_t i = 0; i < m_Objects.size(); ++i)
        if (!m_IsLive[i])
            instanceIDs.push_back(m_Objects[i]->GetInstanceID());
}

/// Scripts of assets hear of their end. They may destroy others, and wait for loading: no lock is held meanwhile.
void DeleteUnused(const dynamic_array<int32_t>& instanceIDs)
{
    const Sample sample(s_DeleteUnused);
    for (const int32_t instanceID : instanceIDs)
        if (MonoBehaviour* asset = dynamic_object_cast<MonoBehaviour>(Object::FindLoaded(instanceID)))
        {
            const Sample sampleOfScript(s_OnDestroy);
            asset->WillDestroyComponent();
        }
    Mutex::AutoLock lock(s_CollectionMutex);
    DeleteObjectsByInstanceID(instanceIDs.data(), instanceIDs.size());
}

size_t CountObjects()
{
    return Object::CountObjectsOfType(Object::GetClassType());
}
} // namespace

void UnloadUnusedAssets()
{
    const Sample sample(s_Collect);
    const size_t countBefore = CountObjects();
    double times[5] = {GetTimeSinceStartup()};
    dynamic_array<int32_t> unused(kMemDynamicArray);
    {
        Mutex::AutoLock lock(s_CollectionMutex);
        AssetMarker marker;
        marker.FindObjects();
        times[1] = GetTimeSinceStartup();
        marker.MarkRoots();
        times[2] = GetTimeSinceStartup();
        marker.MarkAll();
        times[3] = GetTimeSinceStartup();
        marker.CollectUnused(unused);
    }
    if (CountObjects() != countBefore)
        LogError(
            "UnloadUnusedAssets incorrect caused some assets to load. This can easily cause deadlocks or crashes.");
    DeleteUnused(unused);
    times[4] = GetTimeSinceStartup();

    const size_t countNow = CountObjects();
    PrintfConsole("Unloading %d unused Assets to reduce memory usage. Loaded Objects now: %d.\n",
                  int(countBefore - countNow), int(countNow));
    const auto milliseconds = [&](int begin, int end) { return (times[end] - times[begin]) * 1000; };
    PrintfConsole("Total: %f ms (FindLiveObjects: %f ms CreateObjectMapping: %f ms MarkObjects: %f ms  DeleteObjects: "
                  "%f ms)\n\n",
                  milliseconds(0, 4), milliseconds(0, 1), milliseconds(1, 2), milliseconds(2, 3), milliseconds(3, 4));
}
