/*
 * Schedules the jobs that find a view's visible scene nodes, in three stages: a query of the baked
 * occlusion data, the culling of each node list in blocks, and a search of the visible nodes for
 * renderers that want to be told or prepared. Each stage waits for the fence of the one before, so
 * they must be scheduled in this order. A stage keeps its state in a temporary allocation, which
 * its last function deletes after handing the results to the CullResults. Jobs hold a pointer to
 * that cull, so it must stay in place until their fences are done.
 */
#include "Runtime/Camera/Culling/SceneObjectCulling.h"

#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/Culling/OcclusionCullingInterface.h"
#include "Runtime/Camera/Culling/SceneNodeFilters.h"
#include "Runtime/Graphics/Renderers/RendererTypeRecord.h"
#include "Runtime/Jobs/JobBlocks.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>

static ProfilerMarker s_CullSceneObjects("CullSceneObjects", kProfilerRender);
static ProfilerMarker s_CullWithOcclusion("CullDynamicObjectsWithUmbra", kProfilerRender);
static ProfilerMarker s_CullWithoutOcclusion("CullObjectsWithoutUmbra", kProfilerRender);
static ProfilerMarker s_PrepareSceneNodesJob("PrepareSceneNodesJob", kProfilerRender);
static ProfilerMarker s_PrepareSceneNodesCombineJob("PrepareSceneNodesCombineJob", kProfilerRender);

// --- What baked occlusion data hide ---

namespace
{
struct OcclusionQuery
{
    CullResults* cull;
    uint32_t jobCount;
    OcclusionVisibility* visibilities[kMaximumJobBlocks]; // the first is the cull's own
    // Each job writes only its own entry, so no lock is needed.
    bool hasFailed[kMaximumJobBlocks];
};
} // namespace

static void RunOcclusionQuery(void* userData, uint32_t job)
{
    OcclusionQuery& query = *static_cast<OcclusionQuery*>(userData);
    query.hasFailed[job] = !GetOcclusionCullingInterface()->QueryCameraVisibility(
        *query.visibilities[job], query.cull->parameters, job, query.jobCount);
}

static void FinishOcclusionQuery(void* userData)
{
    OcclusionQuery& query = *static_cast<OcclusionQuery*>(userData);
    OcclusionCullingInterface& occlusion = *GetOcclusionCullingInterface();
    // A single failed share makes the union incomplete, and objects missing from it would vanish
    // from the picture. The whole query is given up instead, and the culling jobs, which wait for
    // this function, test against planes.
    if (std::any_of(query.hasFailed, query.hasFailed + query.jobCount, [](bool failed) { return failed; }))
        query.cull->visibleLists.usesOcclusionCulling = false;
    else
        occlusion.MergeVisibility({query.visibilities, query.jobCount});
    // Leaves out the first, which the cull still refers to and which the culling jobs go on
    // asking.
    for (uint32_t i = 1; i < query.jobCount; ++i)
        occlusion.DestroyVisibility(query.visibilities[i]);
    DeleteWithLabel(&query, kMemTempJobAlloc);
}

void ScheduleOcclusionVisibilityQuery(CullResults& cull)
{
    const SceneCullingParameters& parameters = cull.parameters;
    OcclusionCullingInterface* occlusion = GetOcclusionCullingInterface();
    // Leaves usesOcclusionCulling false, so that all lists are tested against planes.
    if (!occlusion || !parameters.occlusionData)
        return;
    constexpr int32_t kFewWorkers = 3;
    const bool isShared =
        int32_t(GetJobQueueWorkerCount()) >= kFewWorkers && parameters.limitsOcclusionQueryToOneJob == 0;

    auto* query = NewWithLabel<OcclusionQuery>(kMemTempJobAlloc);
    query->cull = &cull;
    // A count of 0 becomes 1, and larger ones are cut to the room in the arrays. With fewer than
    // three workers, or when the parameters ask for it, one job does everything.
    query->jobCount = isShared ? std::clamp(parameters.occlusionJobCount, 1U, uint32_t(kMaximumJobBlocks)) : 1;
    for (uint32_t i = 0; i < query->jobCount; ++i)
        query->visibilities[i] = occlusion->CreateVisibility(*parameters.occlusionData);
    cull.visibleLists.occlusionVisibility = query->visibilities[0];
    // Must be set before the jobs are scheduled: FinishOcclusionQuery may clear it at once, and
    // setting it later would undo that.
    cull.visibleLists.usesOcclusionCulling = true;
    ScheduleJobForEach(cull.occlusionQueryFence, &RunOcclusionQuery, query, query->jobCount, &FinishOcclusionQuery);
}

// --- Node lists ---

namespace
{
// The state of one node list's culling, shared by the jobs for its blocks.
struct ObjectCulling
{
    SceneNodeFilter GetFilter() const
    {
        return {cull->parameters, cull->lodData, cull->parameters.sceneNodeLists[listIndex]};
    }
    // One list for all blocks: each job writes from its block's first index on, and
    // CombineVisibleNodes closes the gaps.
    IndexList& GetOutput() const { return cull->visibleLists.lists[listIndex]; }
    /// The query has found the visible static objects already. Known once it is done.
    bool IsFoundByQuery() const { return listIndex == kStaticNodes && cull->visibleLists.usesOcclusionCulling; }

    CullResults* cull;
    uint32_t listIndex;
    JobBlock blocks[kMaximumJobBlocks]; // each count becomes that of the nodes that are left
};
} // namespace

/// Nodes of the scene that the baked data can't hide are tested as if there were none.
static void FilterHiddenNodes(const ObjectCulling& culling, const SceneNodeFilter& filter, IndexSlice& nodes)
{
    const ProfilerMarker::AutoSample sample(s_CullWithOcclusion);
    OcclusionCullingInterface& occlusion = *GetOcclusionCullingInterface();
    const OcclusionVisibility& visibility = *culling.cull->visibleLists.occlusionVisibility;
    // Only the dynamic list mixes both kinds of nodes. The static list doesn't come here, as the
    // query has answered for it; any other list is put to the occlusion data whole.
    if (culling.listIndex != kDynamicNodes)
        return occlusion.FilterVisibleBoxes(visibility, filter.list.bounds, nodes);

    dynamic_array<uint32_t> memory(kMemTempAlloc);
    memory.resize_uninitialized(nodes.size);
    IndexSlice others = {memory.data(), 0};
    SplitDynamicOccludees(filter, nodes, others);
    occlusion.FilterVisibleBoxes(visibility, filter.list.bounds, nodes);
    if (others.size == 0)
        return;
    // These boxes haven't been tested at all yet: GatherCullableNodes looks only at nodes, and the
    // occlusion data weren't asked about them.
    FilterBoxesByPlanes(filter, others);
    // The room suffices, since both parts come from this same slice. Merging restores the rising
    // order: from 3 4 7 9, with 4 and 9 occludees and 9 hidden, nodes holds 4 and others 3 7; the
    // copy makes 4 3 7, and the merge 3 4 7.
    uint32_t* const end = std::copy_n(others.indices, others.size, nodes.indices + nodes.size);
    std::inplace_merge(nodes.indices, nodes.indices + nodes.size, end);
    nodes.size += others.size;
}

static void CullSceneDynamicObjects(void* userData, uint32_t index)
{
    const ProfilerMarker::AutoSample sample(s_CullSceneObjects);
    ObjectCulling& culling = *static_cast<ObjectCulling*>(userData);
    // The block keeps its count, but CombineVisibleNodes doesn't look at the blocks in this case.
    if (culling.IsFoundByQuery())
        return;
    const SceneNodeFilter filter = culling.GetFilter();
    JobBlock& block = culling.blocks[index];
    const uint32_t first = uint32_t(block.first), end = uint32_t(block.first + block.count);
    // Nodes and output use the same offsets, so blocks never write over one another: one that
    // begins at node 512 writes from slot 512 on. The list needs room for all its nodes, visible
    // or not.
    uint32_t* const output = culling.GetOutput().indices + first;
    IndexSlice nodes;
    if (culling.cull->visibleLists.usesOcclusionCulling)
    {
        nodes = GatherCullableNodes(filter, first, end, output);
        FilterHiddenNodes(culling, filter, nodes);
        FilterByLayerCullDistance(filter, nodes);
    }
    else
    {
        // Most boxes are outside: their nodes are never read.
        const ProfilerMarker::AutoSample plainSample(s_CullWithoutOcclusion);
        nodes = GatherBoxesInPlanes(filter, first, end, output);
        FilterVisibleSceneNodes(filter, nodes);
    }
    // Runs in several jobs at once, each time with the indices of one block. It has to shrink the
    // slice in place, because only the size is carried on from here.
    if (filter.parameters.cullCallback)
        filter.parameters.cullCallback(filter.list.nodes, filter.list.bounds, nodes, filter.parameters);
    block.count = nodes.size;
}

static void CombineVisibleNodes(void* userData)
{
    ObjectCulling& culling = *static_cast<ObjectCulling*>(userData);
    IndexList& visible = culling.GetOutput();
    if (culling.IsFoundByQuery())
    {
        // An object's index in the occlusion data serves as its node's index, so the static nodes
        // must be in the order of the baked objects. The assignment swaps, so the list's old
        // memory goes to the visibility, which frees it.
        visible = std::move(culling.cull->visibleLists.occlusionVisibility->visibleObjects);
        // The query knows nothing of layers, levels of detail or layer distances, so these are
        // tested here, for the whole list at once.
        FilterVisibleSceneNodes(culling.GetFilter(), visible);
    }
    else
    {
        visible.size = uint32_t(CompactJobBlocks(visible.indices, culling.blocks));
    }
    DeleteWithLabel(&culling, kMemTempJobAlloc);
}

void ScheduleSceneObjectCulling(CullResults& cull)
{
    const dynamic_array<SceneNodeList>& lists = cull.parameters.sceneNodeLists;
    dynamic_array<JobFence> fences(kMemTempAlloc);
    for (uint32_t i = 0; i < lists.size(); ++i)
    {
        if (lists[i].count == 0)
            continue;
        auto* culling = NewWithLabel<ObjectCulling>(kMemTempJobAlloc);
        culling->cull = &cull;
        culling->listIndex = i;
        const size_t blockCount = SplitIntoJobBlocks(culling->blocks, lists[i].count, 256);
        // Even lists that never ask the occlusion data must wait for the query, since only its end
        // settles usesOcclusionCulling.
        ScheduleJobForEachDepends(fences.emplace_back(), &CullSceneDynamicObjects, culling, uint32_t(blockCount),
                                  cull.occlusionQueryFence, &CombineVisibleNodes);
    }
    CombineDependencies(cull.sceneObjectCullingFence, fences.data(), fences.size());
}

// --- Renderers that hear of it ---

namespace
{
struct NodePreparation
{
    struct Found
    {
        BaseRenderer* renderer;
        RendererType type;
        bool wantsMessage;
        bool isPrepared;
    };

    CullResults* cull;
    uint32_t jobCount;
    bool isTypePrepared[kRendererTypeCount];
    dynamic_array<Found> found[kMaximumJobBlocks]; // by job, so that the order doesn't depend on them
};
} // namespace

static void FindNodesToPrepare(void* userData, uint32_t job)
{
    const ProfilerMarker::AutoSample sample(s_PrepareSceneNodesJob);
    NodePreparation& preparation = *static_cast<NodePreparation*>(userData);
    const CullResults& cull = *preparation.cull;
    const dynamic_array<IndexList>& lists = cull.visibleLists.lists;
    const bool isAnyTypePrepared = std::find(preparation.isTypePrepared, std::end(preparation.isTypePrepared), true) !=
                                   std::end(preparation.isTypePrepared);

    // How many are visible is known only now.
    size_t total = 0;
    for (const IndexList& list : lists)
        total += list.size;
    // Rounded up, so that the shares cover everything. jobCount was chosen before culling and may
    // be too high: with 4 jobs and 1200 visible nodes, a share is 500, job 2 gets 1000 to 1200,
    // and job 3 would begin at 1500, beyond its end, and does nothing.
    const size_t share = std::max<size_t>((total + preparation.jobCount - 1) / preparation.jobCount, 500);
    size_t first = share * job, end = std::min(first + share, total);
    // The share counts through all lists as if they were one. With 300 and 900 visible nodes, job
    // 0 has 0 to 500: it takes the whole first list, then goes on with 0 to 200 in the second. Job
    // 1 skips the first list and takes 200 to 700 of the second.
    for (size_t i = 0; i < lists.size() && first < end; ++i)
    {
        const IndexSlice& visible = lists[i];
        const SceneNode* nodes = cull.parameters.sceneNodeLists[i].nodes;
        for (; first < std::min<size_t>(end, visible.size); ++first)
        {
            const SceneNode& node = nodes[visible.indices[first]];
            // If no type is prepared, the node's type doesn't matter: the entry of
            // kRendererUnknown is false like all the others.
            const RendererType type = isAnyTypePrepared ? RendererType(node.type) : kRendererUnknown;
            const bool isPrepared = preparation.isTypePrepared[type];
            if (node.wantsWillRenderObject || isPrepared)
                preparation.found[job].push_back({node.renderer, type, node.wantsWillRenderObject != 0, isPrepared});
        }
        // From here on, positions count from the next list.
        first -= std::min<size_t>(first, visible.size);
        end -= std::min<size_t>(end, visible.size);
    }
}

static void CombineNodesToPrepare(void* userData)
{
    const ProfilerMarker::AutoSample sample(s_PrepareSceneNodesCombineJob);
    NodePreparation& preparation = *static_cast<NodePreparation*>(userData);
    CullResults& cull = *preparation.cull;
    // Runs after all searching jobs, so it can append to the cull's arrays without a lock. Going
    // by job number gives the order of the node lists. A renderer is added once for each of its
    // visible nodes found, and may go into both arrays.
    for (const dynamic_array<NodePreparation::Found>& found : preparation.found)
        for (const auto& [renderer, type, wantsMessage, isPrepared] : found)
        {
            if (wantsMessage)
                cull.willRenderObjectRenderers.push_back(renderer);
            if (isPrepared)
                cull.visibleRenderersByType[type].push_back(renderer);
        }
    DeleteWithLabel(&preparation, kMemTempJobAlloc);
}

void PrepareSceneNodes(CullResults& cull)
{
    size_t nodeCount = 0;
    for (const SceneNodeList& list : cull.parameters.sceneNodeLists)
        nodeCount += list.count;
    if (nodeCount == 0)
        return;
    auto* preparation = NewWithLabel<NodePreparation>(kMemTempJobAlloc);
    preparation->cull = &cull;
    // Only the number of nodes before culling is known here. It sets how many jobs there are, and
    // FindNodesToPrepare divides the visible ones among them.
    preparation->jobCount = uint32_t(CalculateJobBlockCount(nodeCount, 500));
    // Looked up once for each type, so that the jobs need only read a flag for each node.
    for (uint32_t type = 0; type < kRendererTypeCount; ++type)
        preparation->isTypePrepared[type] = GetRendererTypeRecord(RendererType(type)).willRender != nullptr;
    ScheduleJobForEachDepends(cull.prepareSceneNodesFence, &FindNodesToPrepare, preparation, preparation->jobCount,
                              cull.sceneObjectCullingFence, &CombineNodesToPrepare);
}
