/*
 * Gives procedural renderers their memory from a shared pool and turns each into a render node
 * that carries its own copy of the draw. The node then draws through the function named in the
 * template arguments.
 */
#include "Runtime/Graphics/ProceduralIntermediateRenderers.h"

#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Core/MemoryPool.h"

#include <algorithm>

namespace
{
// One pool serves both kinds, so its blocks must fit the larger. A further kind has to be added
// here too.
constexpr uint32_t kLargestRenderer =
    std::max(sizeof(ProceduralIntermediateRenderer), sizeof(ProceduralIndirectIntermediateRenderer));

/// A frame may make thousands.
struct RendererPool : MemoryPool
{
    explicit RendererPool(MemLabelId label) : MemoryPool(label, kLargestRenderer, 64 * kLargestRenderer, 16) {}
};
LazyStaticObject<RendererPool> s_Pool(kMemPoolAlloc, "Rendering", "ProceduralIntermediateRenderers");
} // namespace

template <class Draw, RenderNode::DrawFunction kDrawNode>
void* ProceduralRendererOf<Draw, kDrawNode>::operator new(size_t size)
{
    return s_Pool->Allocate(size);
}

template <class Draw, RenderNode::DrawFunction kDrawNode>
void ProceduralRendererOf<Draw, kDrawNode>::operator delete(void* memory)
{
    s_Pool->Deallocate(memory);
}

template <class Draw, RenderNode::DrawFunction kDrawNode>
int32_t ProceduralRendererOf<Draw, kDrawNode>::AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    // Memory comes before the node, so that a failure leaves no node without data in the queue.
    void* data = args.memory.Allocate(sizeof(Draw));
    if (!data)
        return kNoNode;
    const int32_t index = IntermediateRenderer::AddAsRenderNode(queue, args);
    RenderNode& node = queue.GetNode(uint32_t(index));
    // A copy, so the node doesn't point into this renderer.
    node.drawData = new (data) Draw(m_Draw);
    node.draw = kDrawNode;
    return index;
}

// The members are defined only here, so each kind must be instantiated here to link elsewhere.
template class ProceduralRendererOf<ProceduralDraw, &DrawProceduralNode>;
template class ProceduralRendererOf<ProceduralIndirectDraw, &DrawProceduralIndirectNode>;
