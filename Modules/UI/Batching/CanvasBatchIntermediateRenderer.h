#pragma once

#include "Modules/UI/CanvasBatchData.h"
#include "Runtime/Graphics/IntermediateRenderer.h"

class Canvas;
class GfxDevice;
class Material;

/// Draws a batch of a canvas in the cameras, for a frame. Others may have it draw their own geometry: then there is no
/// canvas.
///
///     auto* renderer = new CanvasBatchIntermediateRenderer(params, canvas, output, order, matrix, bounds);
///     renderer->AddSubBatch(subBatch.range, *subBatch.properties);
///     AddIntermediateRenderer(renderer, cameraID);
///
/// When the canvas goes before the frame is drawn, the batch is not drawn, either.
class CanvasBatchIntermediateRenderer final : public IntermediateRenderer
{
public:
    /// Makes a renderer. `order` is its place among all batches that a camera draws at the same place.
    CanvasBatchIntermediateRenderer(const RenderParams& params, const Canvas* canvas, const CanvasBatchOutput& output,
                                    uint16_t order, const Matrix4x4f& matrix, const AABB& localBounds);
    ~CanvasBatchIntermediateRenderer() override;

    static void* operator new(size_t size);
    static void operator delete(void* memory);

    void AddSubBatch(const DrawBuffersRange& range, ShaderPropertySheet& properties);
    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override;

private:
    const int32_t m_CanvasID; // 0: none
    const uint16_t m_Order;
    bool m_IsClipped = false;
    const SharedObjectRef<CanvasGeometryBuffers> m_Buffers;
    const VertexChannelLayout m_Layout;
    dynamic_array<CanvasSubBatch> m_SubBatches;
};

/// Whether the draw's properties cut it off at a rectangle.
bool IsClipped(const ShaderPropertySheet& properties);

/// Has a material draw with or without clipping, as long as this lives.
class CanvasClipKeyword
{
public:
    CanvasClipKeyword(Material& material, bool isClipped);
    CanvasClipKeyword(const CanvasClipKeyword&) = delete;
    ~CanvasClipKeyword();

private:
    static void Set(Material& material, bool isEnabled);

    Material& m_Material;
    const bool m_WasEnabled;
    const bool m_IsClipped;
};

/// Draws with the present pass, which reads these channels.
void DrawCanvasSubBatch(GfxDevice& device, const CanvasBuffers& buffers, const VertexChannelLayout& layout,
                        const CanvasSubBatch& subBatch, uint32_t channels);
