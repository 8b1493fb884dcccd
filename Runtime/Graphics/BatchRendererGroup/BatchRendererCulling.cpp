/*
 * Asks each batch renderer group that takes part in a view what it draws, keeps the answers by
 * slot, and later turns them into render nodes. The constructor makes a context for every slot,
 * copies the view into those of the groups it asks, and runs their callbacks. Jobs may go on
 * writing an output after that, so its contents may be read only once its fence is done. A null
 * output marks a slot that was not asked. The slot index ties context, node and group together.
 */
#include "Runtime/Graphics/BatchRendererGroup/BatchRendererCulling.h"

#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/Graphics/BatchRendererGroup/BatchRendererGroup.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/IsFinite.h"

#include <algorithm>

BatchRendererCullingOutputs* CullBatchRendererGroups(const BatchCullingView& view)
{
    return IsAnyBatchRendererGroupAlive() ? NewWithLabel<BatchRendererCullingOutputs>(kMemTempJobAlloc, view) : nullptr;
}

BatchRendererCullingOutputs::BatchRendererCullingOutputs(const BatchCullingView& view) : SharedObject(kMemTempJobAlloc)
{
    const uint32_t count = GetBatchRendererGroupSlotCount();
    // Value-initialised contexts have a null output, the mark of a group that was not asked. All
    // of them are made before the first callback, because scripts get a pointer to an element and
    // growth could move it.
    m_Contexts.resize(count, BatchCullingContext());
    // The count from the start stays a limit too: with 2 slots, a third group that a callback
    // appends has no context here and is not asked for this view.
    for (uint32_t i = 0; i < count && i < GetBatchRendererGroupSlotCount(); ++i) // scripts may remove some
    {
        const BatchRendererGroup* const group = BatchRendererGroup::GetSlots()[i];
        if (!group || !group->IsEnabledFor(view.viewType))
            continue;
        FillContext(m_Contexts[i], view);
        m_Contexts[i].group = i;
        BatchRendererGroup::OnPerformCulling(i, m_Contexts[i], view.lodParameters);
    }
}

// The copies carry the label with which the destructor frees them. As scripts work on copies, the
// view's own arrays need not outlive the constructor.
template <class T>
static T* CopyForScripts(std::span<const T> source)
{
    constexpr size_t kAlignment = 16;
    auto* const copy = static_cast<T*>(AllocateWithLabel(source.size_bytes(), kAlignment, kMemTempJobAlloc));
    std::ranges::copy(source, copy);
    return copy;
}

void BatchRendererCullingOutputs::FillContext(BatchCullingContext& context, const BatchCullingView& view)
{
    static constexpr BatchCullingOutput kNothing = {};
    context.localToWorld = view.localToWorld;
    context.planes = CopyForScripts(view.planes);
    context.planeCount = int32_t(view.planes.size());
    context.firstReceiverPlane = view.firstReceiverPlane;
    context.receiverPlaneCount = view.receiverPlaneCount;
    context.splits = CopyForScripts(view.splits);
    context.splitCount = int32_t(view.splits.size());
    context.viewType = view.viewType;
    context.projection = view.projection;
    context.flags = view.flags;
    context.viewID = view.viewID;
    context.layerMask = view.layerMask;
    context.sceneCullingMask = view.sceneCullingMask;
    // The output starts zeroed, so a script that writes nothing has answered with 0 commands.
    context.output = CopyForScripts(std::span(&kNothing, 1));
}

BatchRendererCullingOutputs::~BatchRendererCullingOutputs()
{
    // Jobs may still be writing to the arrays, so nothing can be freed before they end.
    SyncFences();
    for (const BatchCullingContext& context : m_Contexts)
    {
        const BatchCullingOutput* const output = context.output;
        if (!output)
            continue;
        // The list reads all pointers before the first one is freed. This matters because five of
        // them are stored in the output, which is freed here as well.
        for (void* memory : {static_cast<void*>(context.planes), static_cast<void*>(context.splits),
                             static_cast<void*>(output->commands), static_cast<void*>(output->visibleInstances),
                             static_cast<void*>(output->ranges), static_cast<void*>(output->sortingPositions),
                             static_cast<void*>(output->pickingIDs), static_cast<void*>(context.output)})
            FreeWithLabel(memory, kMemTempJobAlloc);
    }
}

const BatchCullingOutput& BatchRendererCullingOutputs::GetOutput(uint32_t group) const
{
    static constexpr BatchCullingOutput kNothing = {};
    if (group >= m_Contexts.size() || !m_Contexts[group].output)
        return kNothing;
    // Waits on a copy, so that threads that ask at the same time do not change the context.
    JobFence fence = m_Contexts[group].fence;
    SyncFence(fence);
    return *m_Contexts[group].output;
}

void BatchRendererCullingOutputs::SyncFences() const
{
    for (const BatchCullingContext& context : m_Contexts)
    {
        JobFence fence = context.fence;
        SyncFence(fence);
    }
}

// Does not wait: a single unfinished fence makes the whole result 0, not the sum so far. With
// outputs of 3 and 5 commands and one null output between them, the result is 8.
uint32_t BatchRendererCullingOutputs::ComputeDrawCommandCount() const
{
    uint32_t count = 0;
    for (const BatchCullingContext& context : m_Contexts)
    {
        if (!IsFenceDone(context.fence))
        {
            LogError("Internal error: Fences must be explicitly synced before calling "
                     "BatchRendererCullingOutputs::ComputeDrawCommandCount");
            return 0;
        }
        count += context.output ? context.output->commandCount : 0;
    }
    return count;
}

// --- All groups ---

uint32_t GetBatchRendererGroupSlotCount()
{
    return uint32_t(BatchRendererGroup::GetSlots().size());
}

// The number of slots is not enough to tell, as destroyed groups leave null entries.
bool IsAnyBatchRendererGroupAlive()
{
    return std::ranges::any_of(BatchRendererGroup::GetSlots(),
                               [](const BatchRendererGroup* group) { return group != nullptr; });
}

MinMaxAABB GetBatchRendererGroupsBounds()
{
    MinMaxAABB all;
    for (const BatchRendererGroup* group : BatchRendererGroup::GetSlots())
    {
        if (!group)
            continue;
        const AABB& bounds = group->GetGlobalBounds();
        // One infinite or NaN box would spoil the union for all other groups, so it is left out.
        if (!IsFinite(bounds.m_Center) || !IsFinite(bounds.m_Extent))
            continue;
        all.Encapsulate(bounds.GetMin());
        all.Encapsulate(bounds.GetMax());
    }
    return all;
}

// Nodes are written without gaps even where slots are empty: with living groups in slots 0 and 2
// and a node index of 10, they become nodes 10 and 11. A group made after the culling has no
// context or a null output, and gets no node.
uint32_t AddBatchRendererGroupRenderNodes(RenderNodeQueue& queue, uint32_t nodeIndex,
                                          const BatchRendererCullingOutputs& outputs, RenderNodeMemory& memory)
{
    uint32_t count = 0;
    const std::span<BatchRendererGroup* const> groups = BatchRendererGroup::GetSlots();
    for (uint32_t i = 0; i < groups.size(); ++i)
    {
        if (!groups[i] || i >= outputs.GetContexts().size() || !outputs.GetContexts()[i].output)
            continue;
        void* const block = memory.Allocate(sizeof(BatchRendererGroupNode));
        // Without memory the loop ends early, and the count covers just the nodes written so far.
        if (!block)
            break;
        // The node has only a bare pointer to the outputs, so the node memory is told to hold
        // them.
        memory.Hold(outputs);
        RenderNode& node = queue.GetNode(nodeIndex + count++) = RenderNode();
        node.flags = {};
        node.flags.type = kRendererBatchRendererGroup;
        // The serial number lets ReadScope::Find notice that the slot has passed to another group
        // since.
        node.drawData = new (block) BatchRendererGroupNode{&outputs, i, groups[i]->GetSerialNumber()};
        node.draw = [](const RenderNodeQueue&, const RenderItem&, uint32_t) {};
    }
    return count;
}
