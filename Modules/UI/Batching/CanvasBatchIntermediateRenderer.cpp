/*
 * Draws one batch of a canvas as a render node. The renderer takes references to the buffers and,
 * through AddSubBatch, to the property sheets of its sub-batches. AddAsRenderNode then copies what
 * a draw needs into the queue's memory, and DrawBatchNode works from that copy alone, with one
 * draw call for each sub-batch. Clipping is a keyword of the material, so it holds for a whole
 * batch, and it is switched only while the node is filled.
 */
#include "Modules/UI/Batching/CanvasBatchIntermediateRenderer.h"

#include "Modules/UI/Canvas.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Core/MemoryPool.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/Material.h"

#include <new>

static ProfilerMarker s_RenderSubBatch("Canvas.RenderSubBatch", kProfilerRender);

// --- What both ways of drawing share ---

bool IsClipped(const ShaderPropertySheet& properties)
{
    // A sheet without the property counts as not clipped, just like one where it is 0.
    static const FastPropertyName s_UseClipRect("_UseClipRect");
    const ShaderProperty property = properties.FindProperty(s_UseClipRect, kShaderPropFloat);
    return property && property.GetFloat() != 0;
}

// Changes the material only when its keyword differs from what is wanted, and remembers what it
// found for the destructor.
CanvasClipKeyword::CanvasClipKeyword(Material& material, bool isClipped)
    : m_Material(material), m_WasEnabled(material.IsKeywordEnabled("QUARN_UI_CLIP_RECT")), m_IsClipped(isClipped)
{
    if (m_IsClipped != m_WasEnabled)
        Set(m_Material, m_IsClipped);
}

// Undoes the change, if there was one. Where these objects nest on one material, the inner one
// must go first, or the outer state is lost.
CanvasClipKeyword::~CanvasClipKeyword()
{
    if (m_IsClipped != m_WasEnabled)
        Set(m_Material, m_WasEnabled);
}

void CanvasClipKeyword::Set(Material& material, bool isEnabled)
{
    if (isEnabled)
        material.EnableKeyword("QUARN_UI_CLIP_RECT");
    else
        material.DisableKeyword("QUARN_UI_CLIP_RECT");
}

void DrawCanvasSubBatch(GfxDevice& device, const CanvasBuffers& buffers, const VertexChannelLayout& layout,
                        const CanvasSubBatch& subBatch, uint32_t channels)
{
    const ProfilerMarker::AutoSample sample(s_RenderSubBatch);
    device.SetShaderPropertiesShared(*subBatch.properties);
    // The declaration depends on the channels that the pass reads. When it uses the default
    // stream, the device's default buffer is bound as the second one; otherwise a single stream is
    // passed.
    bool usesDefaultStream;
    VertexDeclaration* const declaration =
        device.GetVertexDeclaration(BuildChannelLayout(layout, channels, 1, usesDefaultStream), kSpriteVertices);
    GfxBuffer* const defaults = usesDefaultStream ? device.GetDefaultVertexBuffer(0) : nullptr;
    GfxBuffer* const streams[] = {buffers.vertices, defaults};
    device.DrawBuffersWithArgs(buffers.indices, sizeof(uint16_t), streams, nullptr, defaults ? 2 : 1, &subBatch.range,
                               1, declaration);
}

// --- The renderer ---

namespace
{
struct RendererPool : MemoryPool
{
    explicit RendererPool(MemLabelId label)
        : MemoryPool(label, sizeof(CanvasBatchIntermediateRenderer), 64 * sizeof(CanvasBatchIntermediateRenderer), 16)
    {
    }
};
LazyStaticObject<RendererPool> s_Pool(kMemRenderer, "Rendering", "CanvasBatchIntermediateRenderer");

/// The draw data of a node, in the memory of its queue.
struct BatchDraw
{
    CanvasBuffers buffers; // graphics jobs may draw when the renderer has gone
    VertexChannelLayout layout;
    uint32_t subBatchCount;
    CanvasSubBatch* subBatches;
};

void DrawBatchNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels)
{
    const auto& draw = *static_cast<const BatchDraw*>(queue.GetNode(item.node).drawData);
    for (uint32_t i = 0; i < draw.subBatchCount; ++i)
        DrawCanvasSubBatch(*GetGfxDevice(), draw.buffers, draw.layout, draw.subBatches[i], channels);
}
} // namespace

void* CanvasBatchIntermediateRenderer::operator new(size_t size)
{
    return s_Pool->Allocate(size);
}

void CanvasBatchIntermediateRenderer::operator delete(void* memory)
{
    s_Pool->Deallocate(memory);
}

// Keeps the canvas's ID rather than its pointer, so that AddAsRenderNode can look up whether it is
// still there.
CanvasBatchIntermediateRenderer::CanvasBatchIntermediateRenderer(const RenderParams& params, const Canvas* canvas,
                                                                 const CanvasBatchOutput& output, uint16_t order,
                                                                 const Matrix4x4f& matrix, const AABB& localBounds)
    : IntermediateRenderer(params, matrix, localBounds, TransformAABB(localBounds, matrix))
    , m_CanvasID(Object::PointerToID(canvas))
    , m_Order(order)
    , m_Buffers(output.buffers)
    , m_Layout(output.layout)
{
}

CanvasBatchIntermediateRenderer::~CanvasBatchIntermediateRenderer()
{
    for (const CanvasSubBatch& subBatch : m_SubBatches)
        subBatch.properties->Release();
}

// One clipped sub-batch turns on the keyword for all of them, as they share the node's material.
// The reference taken here is given back in the destructor.
void CanvasBatchIntermediateRenderer::AddSubBatch(const DrawBuffersRange& range, ShaderPropertySheet& properties)
{
    properties.AddRef();
    m_IsClipped |= IsClipped(properties);
    m_SubBatches.push_back({&properties, range});
}

int32_t CanvasBatchIntermediateRenderer::AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    Material* const material = FindMaterial(0);
    const bool isCanvasGone = m_CanvasID != 0 && !Object::FindLoaded(m_CanvasID);
    if (m_SubBatches.empty() || !m_Buffers || !material || isCanvasGone)
        return kNoNode;
    // Both allocations come before the base class fills the node, so that a failure leaves no
    // half-made one behind.
    void* const block = args.memory.Allocate(sizeof(BatchDraw));
    void* const subBatches = args.memory.Allocate(uint32_t(m_SubBatches.size() * sizeof(CanvasSubBatch)));
    if (!block || !subBatches)
        return kNoNode;
    {
        const CanvasClipKeyword keyword(*material, m_IsClipped);
        IntermediateRenderer::AddAsRenderNode(queue, args);
    }
    // The copies carry plain pointers to the sheets and take no references, so each sheet is also
    // handed to Hold.
    auto* const copies = static_cast<CanvasSubBatch*>(subBatches);
    std::uninitialized_copy(m_SubBatches.begin(), m_SubBatches.end(), copies);
    for (const CanvasSubBatch& subBatch : m_SubBatches)
        args.memory.Hold(*subBatch.properties);
    RenderNode& node = queue.GetNode(args.nodeIndex);
    node.drawData = new (block) BatchDraw{*m_Buffers, m_Layout, uint32_t(m_SubBatches.size()), copies};
    node.draw = &DrawBatchNode;
    // The key below differs from node to node and is never 0: node 0 has 2, node 1 has 4.
    node.order = m_Order;
    // Textures of the sub-batches mustn't stay for the next batch, which may have none: its pass is applied again.
    node.propertiesKey = (args.nodeIndex + 1) << 1;
    return int32_t(args.nodeIndex);
}
