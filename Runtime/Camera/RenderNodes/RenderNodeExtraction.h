#pragma once

#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/LightProbeContext.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueuePrepareContext.h"
#include "Runtime/Jobs/JobBlocks.h"

class JobBatchDispatcher;

// Makes render nodes of what a cull has found:
//
//     ExtractRenderNodesFromCullResults(cull, kExtractProjectors, queue);
//
// or in two steps, with something else to do in between:
//
//     JobBatchDispatcher dispatcher;
//     RenderQueueExtractionContext* extraction = BeginRenderQueueExtraction(queue, visible, 0, dispatcher);
//     ...
//     EndRenderQueueExtraction(extraction, dispatcher);
//
// Jobs build the nodes. The main thread does what they may not, and adds what belongs to no node list. The order of the
// nodes depends on the number of workers.

enum RenderQueueExtractionFlags : uint32_t
{
    kExtractProjectors = 1,
    kExtractWithLightProbes = 2 ///< nodes know the probes around them. What throws a shadow needs none
};

/// The objects to extract nodes from. Everything must stay until the end of the extraction.
struct RenderQueueSource
{
    const dynamic_array<IndexList>& visibleLists;
    const dynamic_array<SceneNodeList>& nodeLists; ///< one for each of the visible lists
    const dynamic_array<LODDataArray>& lodData;
    BatchRendererCullingOutputs* batchRendererGroups = nullptr;
    const dynamic_array<CustomCullingOutput*>* customOutputs = nullptr;
};

/// An extraction under way.
struct RenderQueueExtractionContext
{
    RenderQueueExtractionContext(RenderNodeQueue& inQueue, const RenderQueueSource& inSource, uint32_t inFlags)
        : queue(inQueue), source(inSource), flags(inFlags)
    {
    }

    RenderNodeQueue& queue;
    const RenderQueueSource source;
    const uint32_t flags;
    uint32_t baseNodeCount = 0; ///< how many nodes the queue had before
    uint32_t jobCount = 0;
    JobBlock blocks[kMaximumJobBlocks];                                  ///< each writes its nodes to its own place
    dynamic_array<RenderNodeQueuePrepareContext> jobs{kMemTempJobAlloc}; ///< at least one
    dynamic_array<JobFence> dependencies{kMemTempJobAlloc};              ///< begin callbacks may add to them
    JobFence fence;
    void* typeValues[kRendererTypeCount] = {};
    LightProbeContext lightProbes;
};

/// Returns null when there is nothing to draw. The queue must be empty.
RenderQueueExtractionContext* BeginRenderQueueExtraction(RenderNodeQueue& queue, const RenderQueueSource& source,
                                                         uint32_t flags, JobBatchDispatcher& dispatcher);
/// Call it on the same thread. Returns false when the queue has got no nodes.
bool EndRenderQueueExtraction(RenderQueueExtractionContext* extraction, JobBatchDispatcher& dispatcher);

bool ExtractRenderNodesFromCullResults(const CullResults& cull, uint32_t flags, RenderNodeQueue& queue);
