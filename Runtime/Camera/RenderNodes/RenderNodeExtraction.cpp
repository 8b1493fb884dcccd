/*
 * Turns the renderers that a cull found visible into the nodes of a render queue. Begin reserves
 * room for them, splits them into blocks and schedules jobs that write into separate ranges of the
 * one node array. End waits for the jobs, closes the gaps they left, and builds the deferred
 * renderers on its own thread. It then appends the nodes of custom outputs, batch renderer groups
 * and projectors, in this order. Begin and End must be paired, since End deletes the context that
 * carries everything between them.
 */
#include "Runtime/Camera/RenderNodes/RenderNodeExtraction.h"

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Graphics/BatchRendererGroup/BatchRendererCulling.h"
#include "Runtime/Graphics/Renderers/RendererTypeRecord.h"
#include "Runtime/Jobs/JobBatchDispatcher.h"
#include "Runtime/Lighting/Projectors/ProjectorNodes.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeAnchorManager.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>

static ProfilerMarker s_PrepareRenderNodes("RenderLoop.PrepareRenderNodes", kProfilerRender);
static ProfilerMarker s_AddProjectorNodes("RenderLoop.PrepareRenderNodes.AddProjectorNodes", kProfilerRender);

// --- The types ---

static void DeferToMainThread(RenderNodeQueuePrepareContext& context)
{
    context.ForEachInRun<BaseRenderer>([&](const BaseRenderer&, const SceneNode&) { context.Defer(); });
}

static void AskEachRenderer(RenderNodeQueuePrepareContext& context)
{
    context.ForEachInRun<BaseRenderer>(
        [&](BaseRenderer& renderer, const SceneNode& sceneNode)
        {
            const int32_t node =
                renderer.AddAsRenderNode(context.owner->queue, {context.GetLODFade(sceneNode), context.outputIndex,
                                                                context.memory, context.GetLightProbes()});
            // The returned index is that of a node just written, so the next one goes behind it:
            // 10 makes the output index 11. A renderer without a node leaves the index alone, and
            // its place is used by the next.
            if (node != BaseRenderer::kNoNode)
                context.outputIndex = uint32_t(node) + 1;
        });
}

uint32_t RenderNodeQueuePrepareContext::GetLODFade(const SceneNode& sceneNode) const
{
    const dynamic_array<LODDataArray>& lods = owner->source.lodData;
    // A fade of 0 is given to nodes outside of any LOD group, and also when the manager's index
    // has no entry in this cull's data.
    if (sceneNode.lodGroup == 0 || sceneNode.lodMask == 0 || sceneNode.lodManager >= lods.size())
        return 0;
    const LODDataArray& manager = lods[sceneNode.lodManager];
    return EncodeLODFade(sceneNode.lodMask, manager.GetMask(sceneNode.lodGroup), manager.GetFade(sceneNode.lodGroup));
}

const LightProbeContext& RenderNodeQueuePrepareContext::GetLightProbes() const
{
    return owner->lightProbes;
}

// --- The jobs ---

static void EnterList(RenderNodeQueuePrepareContext& context, uint32_t list)
{
    const RenderQueueSource& source = context.owner->source;
    context.listIndex = list;
    context.visibleIndices = source.visibleLists[list].indices;
    context.nodeList = source.nodeLists[list];
}

static void ExecuteRenderQueueJob(void* userData, uint32_t index)
{
    const ProfilerMarker::AutoSample sample(s_PrepareRenderNodes);
    auto& extraction = *static_cast<RenderQueueExtractionContext*>(userData);
    RenderNodeQueuePrepareContext& context = extraction.jobs[index];
    RendererTypeRecord::NodeBuilder builders[kRendererTypeCount];
    // Looked up once per job, so that the loop below can pick a builder by type without a test for
    // null.
    for (uint32_t type = 0; type < kRendererTypeCount; ++type)
    {
        const auto builder = GetRendererTypeRecord(RendererType(type)).buildOnJob;
        builders[type] = builder ? builder : &DeferToMainThread;
    }

    const ObjectRegistryLock lock(ObjectRegistryLock::kRead);
    const uint64_t first = extraction.blocks[index].first;
    const uint64_t end = first + extraction.blocks[index].count;
    uint64_t listBegin = 0; // the blocks count through all lists
    for (uint32_t list = 0; list < extraction.source.visibleLists.size() && listBegin < end; ++list)
    {
        // Skipped without moving listBegin, because Begin leaves this list out of the count that
        // it splits into blocks. Both places must agree, or the blocks would point at the wrong
        // renderers.
        if (list == kTerrainNodes)
            continue;
        const uint64_t listEnd = listBegin + extraction.source.visibleLists[list].size;
        if (listEnd > first)
        {
            EnterList(context, list);
            // Cuts the block to the part inside this list. With lists of 100 and 60, a block that
            // begins at 96 and counts 64 takes positions 96 to 99 of the first list and 0 to 59 of
            // the second.
            context.position = uint32_t(std::max(first, listBegin) - listBegin);
            context.endPosition = uint32_t(std::min(end, listEnd) - listBegin);
            // A builder handles a run of renderers and must move the position on, or this loop
            // would not end. It may write no more nodes than it passes renderers, since the next
            // job's range begins right behind the block.
            while (context.position < context.endPosition)
                builders[context.GetSceneNode().type](context);
        }
        listBegin = listEnd;
    }
}

/// Closes the gaps behind the blocks with nodes from the end, and returns how many nodes there are.
static uint32_t CloseGaps(RenderQueueExtractionContext& extraction)
{
    // A job's outputIndex is one past its last node. Say blocks begin at 0, 4 and 8, and the jobs
    // stopped at 2, 8 and 10: nodes 9 and 8 move to places 2 and 3, and the result is 8. The order
    // of the nodes is not kept.
    const auto firstOf = [&](uint32_t job) { return uint32_t(extraction.blocks[job].first); };
    uint32_t last = extraction.jobCount - 1;
    for (uint32_t job = 0; job < extraction.jobCount; ++job)
    {
        uint32_t& end = extraction.jobs[job].outputIndex;
        const uint32_t nextBlock = job + 1 < extraction.jobCount ? firstOf(job + 1) : end;
        while (end < nextBlock)
        {
            // Jobs at the end that have no nodes left, or never wrote any, have nothing to give.
            while (last > job && extraction.jobs[last].outputIndex == firstOf(last))
                --last;
            // Nothing is left behind this job, so its own end is the end of all nodes.
            if (last == job)
                return end;
            RenderNode* nodes = extraction.jobs[job].nodes;
            nodes[end++] = nodes[--extraction.jobs[last].outputIndex];
        }
    }
    return extraction.jobs[last].outputIndex;
}

// --- Beginning and end ---

/// Sets the queue's size and counts while nodes come from all sides.
class RenderNodeExtraction
{
public:
    static RenderNode* Reserve(RenderNodeQueue& queue, size_t count)
    {
        // Growing may move the array, so pointers from an earlier call must not be used
        // afterwards.
        queue.m_Nodes.resize_uninitialized(count);
        return queue.m_Nodes.data();
    }
    static RenderNode* ReserveMore(RenderNodeQueue& queue, size_t count)
    {
        return Reserve(queue, queue.m_Nodes.size() + count);
    }
    static void SetCounts(RenderNodeQueue& queue, uint32_t rendererNodes, uint32_t projectorNodes)
    {
        queue.m_RendererNodeCount = rendererNodes;
        queue.m_ProjectorNodeCount = projectorNodes;
    }
};

RenderQueueExtractionContext* BeginRenderQueueExtraction(RenderNodeQueue& queue, const RenderQueueSource& source,
                                                         uint32_t flags, JobBatchDispatcher& dispatcher)
{
    ReflectionProbeAnchorManager::Update();
    size_t visibleCount = 0;
    for (size_t list = 0; list < source.visibleLists.size(); ++list)
        visibleCount += list != kTerrainNodes ? source.visibleLists[list].size : 0;
    // From here on, room is reserved for nodes that don't come from the visible lists. It is an
    // upper limit, and End cuts off what wasn't used.
    size_t otherCount = GetBatchRendererGroupSlotCount();
    if (source.customOutputs)
        for (const CustomCullingOutput* output : *source.customOutputs)
            otherCount += output->nodeCount;
    // Projectors are counted only after this test, so they alone do not start an extraction. End
    // accepts the null.
    if (visibleCount + otherCount == 0)
        return nullptr;
    if (flags & kExtractProjectors)
        otherCount += GetProjectorCount();

    auto* extraction = NewWithLabel<RenderQueueExtractionContext>(kMemTempJobAlloc, queue, source, flags);
    // Noted before the queue is changed, so that End can tell whether the number of nodes differs.
    extraction->baseNodeCount = queue.GetNodeCount();
    if (flags & kExtractWithLightProbes)
        extraction->lightProbes.Init();
    if (visibleCount > 0)
        extraction->jobCount = uint32_t(SplitIntoJobBlocks(extraction->blocks, visibleCount, 128));
    RenderNode* nodes = RenderNodeExtraction::Reserve(queue, visibleCount + otherCount);
    extraction->jobs.reserve(kMaximumJobBlocks);
    // There is one context even without jobs, because End takes its memory from the first one for
    // the nodes it adds itself.
    for (uint32_t job = 0; job < std::max(extraction->jobCount, 1U); ++job)
    {
        RenderNodeQueuePrepareContext& context = extraction->jobs.emplace_back(queue, *extraction);
        context.nodes = nodes;
        // Each job writes from the index at which its block begins, so the jobs share the array
        // without a lock.
        context.outputIndex = extraction->jobCount > 0 ? uint32_t(extraction->blocks[job].first) : 0;
    }
    // Has to come before the dependencies are read below, so that whatever a type adds to them
    // here is waited for. The returned value goes back to the same type in End.
    for (uint32_t type = 0; type < kRendererTypeCount; ++type)
        if (const auto begin = GetRendererTypeRecord(RendererType(type)).beginExtraction)
            extraction->typeValues[type] = begin(*extraction);

    // Joins all dependencies into one fence that the jobs wait for. Without jobs it becomes the
    // extraction's own fence, so End still waits for the dependencies.
    JobFence ready;
    dispatcher.ScheduleJobMultipleDependencies(ready, nullptr, nullptr, extraction->dependencies.data(),
                                               extraction->dependencies.size());
    if (extraction->jobCount > 0)
        dispatcher.ScheduleJobForEachDepends(extraction->fence, &ExecuteRenderQueueJob, extraction,
                                             extraction->jobCount, ready);
    else
        extraction->fence = ready;
    return extraction;
}

/// Calls the function with each context that has deferred renderers, and with the records of their types.
template <class Function>
static void ForEachDeferred(RenderQueueExtractionContext& extraction, Function function)
{
    for (RenderNodeQueuePrepareContext& context : extraction.jobs)
        for (const auto& [position, listIndex] : context.deferred)
        {
            EnterList(context, listIndex);
            context.position = position;
            // Makes the run exactly one renderer long, so that a builder doesn't go on to
            // neighbours that a job has already handled.
            context.endPosition = position + 1;
            function(context, GetRendererTypeRecord(RendererType(context.GetSceneNode().type)));
        }
}

/// Returns the number of the queue's nodes.
static uint32_t BuildDeferredNodes(RenderQueueExtractionContext& extraction, uint32_t nodeCount)
{
    // Each visible renderer already has one place in the queue, so only the surplus is added:
    // renderers with 3 and 1 nodes need 2 more. One without nodes subtracts 1; the unsigned sum
    // may wrap on the way, but comes out right when it is added to the size.
    size_t moreNodes = 0; // than there are renderers
    ForEachDeferred(extraction,
                    [&](const RenderNodeQueuePrepareContext& context, const RendererTypeRecord& type)
                    {
                        moreNodes +=
                            type.countNodes ? type.countNodes(*context.GetSceneNode().renderer) : type.nodesPerRenderer;
                        --moreNodes;
                    });
    // All nodes are counted before any is built, so the array is resized once and this pointer
    // holds for the whole second pass.
    RenderNode* const nodes = RenderNodeExtraction::ReserveMore(extraction.queue, moreNodes);
    ForEachDeferred(extraction,
                    [&](RenderNodeQueuePrepareContext& context, const RendererTypeRecord& type)
                    {
                        context.nodes = nodes;
                        // The contexts take turns with one running count, so deferred nodes follow
                        // each other without gaps, whichever job deferred them.
                        context.outputIndex = nodeCount;
                        (type.buildOnMainThread ? type.buildOnMainThread : &AskEachRenderer)(context);
                        nodeCount = context.outputIndex;
                    });
    return nodeCount;
}

bool EndRenderQueueExtraction(RenderQueueExtractionContext* extraction, JobBatchDispatcher& dispatcher)
{
    if (!extraction)
        return false;
    dispatcher.KickJobs();
    // The jobs' output indices and lists of deferred renderers may be read only after this.
    SyncFence(extraction->fence);
    RenderNodeQueue& queue = extraction->queue;
    const RenderQueueSource& source = extraction->source;
    RenderNodeMemory& memory = extraction->jobs[0].memory;

    uint32_t count = extraction->jobCount > 0 ? CloseGaps(*extraction) : 0;
    // Has to follow CloseGaps, since it writes from the count on and would otherwise overwrite
    // nodes of later blocks.
    count = BuildDeferredNodes(*extraction, count);
    if (source.customOutputs)
        for (CustomCullingOutput* output : *source.customOutputs)
            count = output->AddRenderNodes(
                queue, count, source.lodData,
                extraction->flags & kExtractWithLightProbes ? &extraction->lightProbes : nullptr, memory);
    if (source.batchRendererGroups)
        count += AddBatchRendererGroupRenderNodes(queue, count, *source.batchRendererGroups, memory);
    // The renderers' nodes are complete now, and the queue learns their number before projector
    // nodes are put behind them.
    RenderNodeExtraction::SetCounts(queue, count, 0);

    uint32_t projectorCount = 0;
    if (extraction->flags & kExtractProjectors)
    {
        const ProfilerMarker::AutoSample sample(s_AddProjectorNodes);
        projectorCount = AddProjectorNodes(queue, count, memory);
    }
    RenderNodeExtraction::SetCounts(queue, count, projectorCount);
    // Drops the reserved places that were not filled, whose contents were never initialized.
    RenderNodeExtraction::Reserve(queue, queue.GetNodeCount());

    for (uint32_t type = 0; type < kRendererTypeCount; ++type)
        if (const auto end = GetRendererTypeRecord(RendererType(type)).endExtraction)
            end(extraction->typeValues[type]);
    // Worked out before the context that holds the old count is deleted.
    const bool isNew = queue.GetNodeCount() != extraction->baseNodeCount;
    DeleteWithLabel(extraction, kMemTempJobAlloc);
    return isNew;
}

// Runs both halves in one go, so the caller waits for the jobs here. The source and the dispatcher
// live on the stack until End has returned. Returns false when the cull gave nothing to extract.
bool ExtractRenderNodesFromCullResults(const CullResults& cull, uint32_t flags, RenderNodeQueue& queue)
{
    JobBatchDispatcher dispatcher;
    const RenderQueueSource source = {cull.visibleLists.lists, cull.parameters.sceneNodeLists, cull.lodData,
                                      cull.visibleLists.batchRendererGroups, &cull.customCullingOutputs};
    return EndRenderQueueExtraction(BeginRenderQueueExtraction(queue, source, flags, dispatcher), dispatcher);
}
