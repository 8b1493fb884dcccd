// How systems collect the transforms that have changed for them: jobs look through the changed hierarchies, each
// through slots of its own.

#include "Runtime/Core/Prefetch.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Transform/TransformChangeDispatch.h"
#include "Runtime/Transform/TransformHierarchy.h"

#include <algorithm>
#include <atomic>
#include <span>

// Finds the transforms whose changed bits belong to given systems, then copies them to an array,
// hands them to a callback in batches, or merely clears the bits. PlanWork cuts the listed
// hierarchies into work items, a Collection spreads these over jobs, and its Finish settles what
// must wait for the last job. ForgetPendingSystems takes the systems off the list and has to
// follow PlanWork, which reads the pending bits that it clears. The changes themselves lie in the
// hierarchies: a mask for each slot, and a combined one that lets a job pass over a whole
// hierarchy.
static ProfilerMarker s_Collect("TransformChangeSystem", kProfilerOther);

namespace
{
// Also decides who clears a hierarchy's combined mask: up to this capacity the one job that has
// it, above it Finish.
constexpr uint32_t kSlotsPerItem = 8192;
constexpr uint32_t kBatchSize = 1024;
constexpr size_t kTransformsWorthAJob = 256; // fewer take less time than another thread to wake

/// Up to kSlotsPerItem neighbouring slots.
struct WorkItem
{
    TransformHierarchy* hierarchy;
    uint32_t firstSlot;
};
} // namespace

/// Where some systems may find changes.
struct TransformChangeDispatch::Work
{
    dynamic_array<WorkItem> items;
    dynamic_array<TransformHierarchy*> splitHierarchies; // those with several items
    size_t transformCount = 0;                           // in all hierarchies: no more can have changed
    JobFence dependency;                                 // those who still write them
    bool isWrittenByJobs = false;
};

/// One pass over the changes. Its jobs share it.
struct TransformChangeDispatch::Collection
{
    // The bits of unlisted systems are settled along with the others: these systems never collect,
    // so no pass of their own would take their bits out of the combined masks.
    Collection(std::shared_ptr<Work> work, uint64_t systems, uint32_t maximumJobCount = ~0u)
        : work(std::move(work)), systems(systems), settledSystems(systems | Get().m_UnlistedSystems)
    {
        // For 1000 transforms, 1 + 1000 / 256 = 4 jobs are enough, however many items there are.
        // No term of the minimum is 0, since PlanWork returns no empty item list, so GetShare can
        // divide by jobCount.
        const size_t enough = 1 + this->work->transformCount / kTransformsWorthAJob;
        jobCount = uint32_t(std::min({this->work->items.size(), enough, size_t(GetJobQueueWorkerCount()) + 1,
                                      size_t(std::max(maximumJobCount, 1u))}));
    }

    /// Whether the calling thread does it all at once.
    bool NeedsNoJob() const { return work->transformCount < kTransformsWorthAJob && !work->isWrittenByJobs; }

    std::span<const WorkItem> GetShare(uint32_t job) const
    {
        // Multiplying before dividing leaves no gap between shares: 10 items over 3 jobs give 0 to
        // 3, 3 to 6 and 6 to 10.
        const size_t count = work->items.size();
        const size_t first = count * job / jobCount;
        return {work->items.data() + first, count * (job + 1) / jobCount - first};
    }

    /// Calls `visit(hierarchy, firstSlot, endSlot)` for the job's share. With `forget` the changes count as collected.
    template <class Visit>
    void ForEachChangedBlock(uint32_t job, bool forget, Visit visit)
    {
        // Most hierarchies are small, and lie all over the memory.
        constexpr size_t kPrefetchDistance = 8, kSmallHierarchy = 256;
        const std::span<const WorkItem> share = GetShare(job);
        for (size_t i = 0; i < share.size(); ++i)
        {
            if (i + kPrefetchDistance < share.size())
                Prefetch<kSmallHierarchy>(share[i + kPrefetchDistance].hierarchy);
            const WorkItem& item = share[i];
            TransformHierarchy& hierarchy = *item.hierarchy;
            // The combined mask can hold bits that no slot has any more, as SetChangedBits clears
            // only the slot's. A hit therefore means that the slots must be looked at, while a
            // miss spares reading them.
            if (!(hierarchy.combinedChangedMask & systems))
                continue;
            // Such a hierarchy is a single item, so no other job of this pass needs its mask. With
            // several items, clearing it here would make the jobs that come later skip their
            // blocks.
            if (forget && hierarchy.capacity <= kSlotsPerItem)
                hierarchy.combinedChangedMask &= ~settledSystems;
            visit(hierarchy, item.firstSlot, std::min(item.firstSlot + kSlotsPerItem, hierarchy.capacity));
        }
    }

    /// The jobs that share a hierarchy must all have seen its combined mask.
    void Finish()
    {
        if (forgets)
            for (TransformHierarchy* hierarchy : work->splitHierarchies)
                hierarchy->combinedChangedMask &= ~settledSystems;
        if (completion)
            completion(userData);
    }

    std::shared_ptr<Work> work;
    uint64_t systems;
    uint64_t settledSystems; // their bits leave the hierarchies' combined masks
    uint32_t jobCount;
    // Has to agree with the kForget of the job function: clearing the combined masks while the
    // slots keep their bits would hide those changes from later passes.
    bool forgets = true;

    TransformChangeCallback callback = nullptr;
    JobFunction completion = nullptr;
    void* userData = nullptr;

    void* output = nullptr;
    std::atomic<size_t> outputCount{0};
};

// Reads the list and changes nothing in it. Returns null when no listed hierarchy is pending for
// these systems, so that callers can leave early and a Work has at least one item.
std::shared_ptr<TransformChangeDispatch::Work> TransformChangeDispatch::PlanWork(uint64_t systems) const
{
    if (!HasChanges(systems))
        return nullptr;
    auto work = std::make_shared<Work>();
    work->items.reserve(m_ChangedHierarchies.size());
    dynamic_array<JobFence> fences(kMemTempAlloc);
    for (const ChangedHierarchyEntry& entry : m_ChangedHierarchies)
    {
        if (!(entry.pendingSystems & systems))
            continue;
        work->transformCount += entry.transformCount;
        // A capacity of 20000 gives three items, starting at slots 0, 8192 and 16384; one of 8192
        // gives a single item and is not split.
        for (uint32_t slot = 0; slot < entry.capacity; slot += kSlotsPerItem)
            work->items.push_back({entry.hierarchy, slot});
        if (entry.capacity > kSlotsPerItem)
            work->splitHierarchies.push_back(entry.hierarchy);
        work->isWrittenByJobs |= !entry.fence.IsEmpty();
        // Neighbours were mostly written by the same job.
        if (!entry.fence.IsEmpty() && (fences.empty() || fences.back().group != entry.fence.group) &&
            !IsFenceDone(entry.fence))
            fences.push_back(entry.fence);
    }
    if (!fences.empty())
        CombineDependencies(work->dependency, fences.data(), fences.size());
    return work->items.empty() ? nullptr : work;
}

void TransformChangeDispatch::ForgetPendingSystems(uint64_t systems, const JobFence& fence)
{
    if (!HasChanges(systems))
        return;
    // Unlisted systems never collect, so their bits alone must not keep a hierarchy in the list.
    const uint64_t others = ~(systems | m_UnlistedSystems);
    for (size_t i = m_ChangedHierarchies.size(); i-- != 0;)
    {
        ChangedHierarchyEntry& entry = m_ChangedHierarchies[i];
        if (!(entry.pendingSystems & systems))
            continue;
        // With both fences empty there is nothing to store, and the hierarchy's own memory stays
        // untouched. An older fence may be replaced because the new jobs were made to depend on
        // it, unless it was done already.
        if (!fence.IsEmpty() || !entry.fence.IsEmpty())
            entry.hierarchy->fence = entry.fence = fence;
        entry.pendingSystems &= others;
        if (entry.pendingSystems == 0)
            RemoveEntry(i);
    }
    m_PendingSystems &= others;
}

// --- The jobs ---

static void SetRecord(TransformAccess& record, TransformHierarchy& hierarchy, uint32_t slot, uint64_t)
{
    record = {&hierarchy, slot};
}

static void SetRecord(TransformChangeRecord& record, TransformHierarchy& hierarchy, uint32_t slot, uint64_t changed)
{
    record = {&hierarchy, slot, changed};
}

constexpr uint32_t kStride = 8;

/// Passes over slots without changes, as most are in large hierarchies, several at a time.
static uint32_t SkipUnchanged(const uint64_t* changedMask, uint32_t slot, uint32_t endSlot, uint64_t systems)
{
    // Stops at the start of a stride that has a change, not at the changed slot itself. A shorter
    // tail is left to the caller unread: from slot 0 to 20 without changes, it returns 16.
    for (; endSlot - slot >= kStride; slot += kStride)
    {
        uint64_t changed = 0;
        for (uint32_t i = 0; i < kStride; ++i)
            changed |= changedMask[slot + i];
        if (changed & systems)
            break;
    }
    return slot;
}

/// Hands the changed transforms of a job's share on, in batches.
template <bool kForget, class Record, class Collection, class HandOn>
static void CollectShare(Collection& collection, uint32_t job, Record* batch, HandOn handOn)
{
    // Carries over from one hierarchy to the next, so a batch can mix them, and only the last one
    // of a share is handed on partly filled.
    uint32_t count = 0;
    const auto collectBlock = [&](TransformHierarchy& hierarchy, uint32_t slot, uint32_t endSlot)
    {
        const uint64_t systems = collection.systems;
        uint64_t* changedMask = hierarchy.changedMask;
        while (slot != endSlot)
        {
            slot = SkipUnchanged(changedMask, slot, endSlot, systems);
            // As many as surely fit, without a branch for each.
            const uint32_t most = std::min(kStride, kBatchSize - count);
            // Each slot is written to batch[count], but count moves on only for a changed one, so
            // the next record overwrites an unchanged one. At count 1020 no more than 4 slots are
            // taken, which keeps the writes inside the batch.
            for (const uint32_t end = slot + std::min(most, endSlot - slot); slot != end; ++slot)
            {
                const uint64_t changed = changedMask[slot] & systems;
                SetRecord(batch[count], hierarchy, slot, changed);
                count += changed != 0;
                if (kForget)
                    changedMask[slot] &= ~systems;
            }
            if (count == kBatchSize)
            {
                handOn(batch, count);
                count = 0;
            }
        }
    };
    collection.ForEachChangedBlock(job, kForget, collectBlock);
    if (count != 0)
        handOn(batch, count);
}

/// Returns at once when there is nothing to do, else when all jobs are done.
template <class Record, class Function>
size_t TransformChangeDispatch::CollectNow(uint64_t systems, dynamic_array<Record>& changed, Function function)
{
    ProfilerMarker::AutoSample sample(s_Collect);
    changed.clear();
    const std::shared_ptr<Work> work = PlanWork(systems);
    if (!work)
        return 0;
    changed.resize_uninitialized(work->transformCount);
    Collection collection(work, systems);
    collection.output = changed.data();
    JobFence fence;
    if (collection.NeedsNoJob())
        function(&collection, 0); // there is one job
    else
        ScheduleJobForEachDepends(fence, function, &collection, collection.jobCount, work->dependency);
    // The jobs go by the Work, not by the list, so entries can leave it while they run. The empty
    // fence relies on the SyncFence that follows.
    ForgetPendingSystems(systems, JobFence());
    // Has to come before outputCount is read, and before `collection`, which lives on this stack,
    // goes out of scope.
    SyncFence(fence);
    collection.Finish();
    changed.resize_uninitialized(collection.outputCount);
    return changed.size();
}

// Collection is a template parameter because the real type is private to the dispatcher, whose
// members can name it and pass it in.
template <class Record, class Collection>
static void CollectIntoOutput(void* userData, uint32_t job)
{
    Collection& collection = *static_cast<Collection*>(userData);
    Record batch[kBatchSize];
    CollectShare<true>(collection, job, batch,
                       [&](const Record* records, uint32_t count)
                       {
                           // Reserves a range that no other job gets: with 300 records already
                           // out, a batch of 100 takes 300 to 399. Relaxed order is enough, as the
                           // jobs are synced before anybody reads the result.
                           const size_t first = collection.outputCount.fetch_add(count, std::memory_order_relaxed);
                           std::copy_n(records, count, static_cast<Record*>(collection.output) + first);
                       });
}

size_t TransformChangeDispatch::GetChangedTransforms(TransformChangeSystemHandle handle,
                                                     dynamic_array<TransformAccess>& changed)
{
    // A handle of -1 gives an empty mask, and so an empty list.
    return CollectNow(GetSystemBit(handle), changed, &CollectIntoOutput<TransformAccess, Collection>);
}

size_t TransformChangeDispatch::GetChangedTransformsWithMasks(uint64_t systems,
                                                              dynamic_array<TransformChangeRecord>& changed)
{
    return CollectNow(systems, changed, &CollectIntoOutput<TransformChangeRecord, Collection>);
}

/// Takes over the collection.
JobFence TransformChangeDispatch::CollectLater(Collection* collection, JobForEachFunction function,
                                               const JobFence& dependsOn)
{
    // Deletes the collection, maybe before CollectLater returns, so the caller must not use it
    // afterwards. The caller also keeps its own reference to the Work, since `dependsOn` may lie
    // inside it.
    const auto finish = [](void* userData)
    {
        Collection* finished = static_cast<Collection*>(userData);
        finished->Finish();
        delete finished;
    };
    JobFence fence;
    if (collection->NeedsNoJob() && dependsOn.IsEmpty())
    {
        function(collection, 0);
        finish(collection);
    }
    else
        ScheduleJobForEachDepends(fence, function, collection, collection->jobCount, dependsOn, finish);
    return fence;
}

template <class Collection>
static void ClearShare(void* userData, uint32_t job)
{
    Collection& collection = *static_cast<Collection*>(userData);
    const auto clearBlock = [&](TransformHierarchy& hierarchy, uint32_t slot, uint32_t endSlot)
    {
        uint64_t* const changedMask = hierarchy.changedMask;
        while (slot != endSlot)
        {
            slot = SkipUnchanged(changedMask, slot, endSlot, collection.systems);
            for (const uint32_t end = slot + std::min(kStride, endSlot - slot); slot != end; ++slot)
                changedMask[slot] &= ~collection.systems;
        }
    };
    collection.ForEachChangedBlock(job, true, clearBlock);
}

void TransformChangeDispatch::ClearChanges(uint64_t systems)
{
    // The pass is started first, as an argument of the other call. Its fence then goes into the
    // hierarchies, so that whoever needs them next can wait for the clearing.
    if (const std::shared_ptr<Work> work = PlanWork(systems))
        ForgetPendingSystems(systems,
                             CollectLater(new Collection(work, systems), &ClearShare<Collection>, work->dependency));
}

// With kForget false the jobs only read the masks, so several such passes can share the
// hierarchies at the same time.
template <bool kForget, class Collection>
static void HandShareToCallback(void* userData, uint32_t job)
{
    Collection& collection = *static_cast<Collection*>(userData);
    TransformChangeRecord batch[kBatchSize];
    CollectShare<kForget>(collection, job, batch,
                          [&](const TransformChangeRecord* records, uint32_t count)
                          { collection.callback(collection.userData, job, records, count); });
}

JobFence TransformChangeDispatch::HandToCallback(uint64_t systems, TransformChangeCallback callback,
                                                 JobFunction completion, void* userData, uint32_t maximumJobCount)
{
    const std::shared_ptr<Work> work = PlanWork(systems);
    if (!work)
    {
        // Without changes the callback is never called, but the completion still is, at once.
        if (completion)
            completion(userData);
        return JobFence();
    }
    Collection* collection = new Collection(work, systems, maximumJobCount);
    collection->callback = callback;
    collection->completion = completion;
    collection->userData = userData;
    return CollectLater(collection, &HandShareToCallback<true, Collection>, work->dependency);
}

JobFence TransformChangeDispatch::ProcessChanges(uint64_t systems, TransformChangeCallback callback,
                                                 JobFunction completion, void* userData, uint32_t maximumJobCount)
{
    const JobFence fence = HandToCallback(systems, callback, completion, userData, maximumJobCount);
    ForgetPendingSystems(systems, fence);
    return fence;
}

void TransformChangeDispatch::ProcessChangesNow(uint64_t systems, TransformChangeCallback callback,
                                                JobFunction completion, void* userData)
{
    JobFence fence = HandToCallback(systems, callback, completion, userData);
    ForgetPendingSystems(systems, JobFence());
    SyncFence(fence);
}

// --- Several systems over the same changes ---

void TransformChangeDispatch::AddChangeRequest(TransformChangeRequestList& list, uint64_t systems,
                                               TransformChangeCallback callback, JobFunction completion, void* userData)
{
    list.requests.push_back({systems, callback, completion, userData});
    list.systems |= systems;
}

// Runs a reading pass for each request that has changes, then one clearing pass for all their
// systems. If one request asks for bits 0 and 1 and another for bit 1, clearing in the first pass
// would hide changes from the second.
void TransformChangeDispatch::ProcessChangesMultiple(TransformChangeRequestList& list)
{
    if (list.requests.size() == 1) // nobody else has yet to see the changes: one pass is enough
    {
        const TransformChangeRequestList::Request& only = list.requests[0];
        return ProcessChangesNow(only.systems, only.callback, only.completion, only.userData);
    }
    const std::shared_ptr<Work> work = PlanWork(list.systems);
    dynamic_array<JobFence> fences(kMemTempAlloc);
    for (const TransformChangeRequestList::Request& request : list.requests)
    {
        if (!work || !HasChanges(request.systems))
        {
            if (request.completion)
                request.completion(request.userData);
            continue;
        }
        Collection* collection = new Collection(work, request.systems);
        collection->forgets = false; // others have yet to see the changes
        collection->callback = request.callback;
        collection->completion = request.completion;
        collection->userData = request.userData;
        fences.push_back(CollectLater(collection, &HandShareToCallback<false, Collection>, work->dependency));
    }
    if (!work)
        return;
    JobFence fence;
    CombineDependencies(fence, fences.data(), fences.size());
    // Depends on the reading passes, as clearing beside them would remove changes before they are
    // seen.
    fence = CollectLater(new Collection(work, list.systems), &ClearShare<Collection>, fence);
    ForgetPendingSystems(list.systems, JobFence());
    SyncFence(fence);
}
