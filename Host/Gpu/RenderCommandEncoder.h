#pragma once

#include "Host/Gpu/CommandEncoder.h"
#include "Host/Gpu/RenderPassDescriptor.h"

namespace Host::Gpu
{
enum class PrimitiveType : uint8_t
{
    Point,
    Line,
    LineStrip,
    Triangle,
    TriangleStrip
};

enum class CullMode : uint8_t
{
    None,
    Front,
    Back
};

enum class Winding : uint8_t
{
    Clockwise,
    CounterClockwise
};

enum class DepthClipMode : uint8_t
{
    Clip,
    Clamp
};

enum class TriangleFillMode : uint8_t
{
    Fill,
    Lines
};

enum RenderStages : uint8_t
{
    kRenderStageVertex = 1,
    kRenderStageFragment = 2,
    kRenderStagesAll = 3
};

struct Viewport
{
    double originX = 0;
    double originY = 0;
    double width = 0;
    double height = 0;
    double znear = 0;
    double zfar = 1;

    bool operator==(const Viewport&) const = default;
};

struct ScissorRect
{
    uint64_t x = 0;
    uint64_t y = 0;
    uint64_t width = 0;
    uint64_t height = 0;

    bool operator==(const ScissorRect&) const = default;
};

/// Draws into the targets of one render pass.
///
///     encoder->SetRenderPipelineState(pipeline);
///     encoder->SetBuffer(Stage::Vertex, vertices, 0, 0);
///     encoder->DrawPrimitives(PrimitiveType::Triangle, 0, 3);
///     encoder->EndEncoding();
///
/// It begins with the whole target as viewport and scissor rectangle, clockwise front faces and no culling.
class RenderCommandEncoder : public ShaderCommandEncoder
{
public:
    virtual void SetRenderPipelineState(RenderPipelineState* state) = 0;
    virtual void SetDepthStencilState(DepthStencilState* state) = 0;
    virtual void SetStencilReferenceValue(uint32_t value) = 0;

    virtual void SetViewport(const Viewport& viewport) = 0;
    virtual void SetScissorRect(const ScissorRect& rect) = 0; ///< inside of the targets
    virtual void SetCullMode(CullMode mode) = 0;
    virtual void SetFrontFacingWinding(Winding winding) = 0;
    virtual void SetDepthBias(float depthBias, float slopeScale, float clamp) = 0;
    virtual void SetDepthClipMode(DepthClipMode mode) = 0;
    virtual void SetTriangleFillMode(TriangleFillMode mode) = 0;

    /// Chooses the store action of an attachment for which the pass left it Unknown.
    virtual void SetColorStoreAction(StoreAction action, uint32_t index) = 0;
    virtual void SetDepthStoreAction(StoreAction action) = 0;
    virtual void SetStencilStoreAction(StoreAction action) = 0;

    virtual void DrawPrimitives(PrimitiveType type, uint32_t vertexStart, uint32_t vertexCount,
                                uint32_t instanceCount = 1) = 0;
    virtual void DrawIndexedPrimitives(PrimitiveType type, uint32_t indexCount, IndexType indexType,
                                       Buffer* indexBuffer, uint64_t indexBufferOffset, uint32_t instanceCount = 1) = 0;

    /// The buffer has four words: vertices, instances, first vertex, first instance.
    virtual void DrawPrimitivesIndirect(PrimitiveType type, Buffer* indirectBuffer, uint64_t indirectBufferOffset) = 0;
    /// Five words: indices, instances, first index, what is added to each index, first instance.
    virtual void DrawIndexedPrimitivesIndirect(PrimitiveType type, IndexType indexType, Buffer* indexBuffer,
                                               uint64_t indexBufferOffset, Buffer* indirectBuffer,
                                               uint64_t indirectBufferOffset) = 0;

    virtual void SetTessellationFactorBuffer(Buffer* buffer, uint64_t offset, uint64_t instanceStride) = 0;
    virtual void SetTessellationFactorScale(float scale) = 0;
    virtual void DrawPatches(uint32_t controlPointCount, uint32_t patchStart, uint32_t patchCount,
                             uint32_t instanceCount = 1, uint32_t baseInstance = 0) = 0;

    virtual void WaitForFence(Fence* fence, RenderStages beforeStages) = 0;
    virtual void UpdateFence(Fence* fence, RenderStages afterStages) = 0;
};

/// One render pass that several threads draw, each with an encoder of its own. The GPU runs those in the order in which
/// they were made. All of them must end before this one does.
class ParallelRenderCommandEncoder : public CommandEncoder
{
public:
    virtual Ref<RenderCommandEncoder> NewRenderCommandEncoder() = 0;

    virtual void SetColorStoreAction(StoreAction action, uint32_t index) = 0;
    virtual void SetDepthStoreAction(StoreAction action) = 0;
    virtual void SetStencilStoreAction(StoreAction action) = 0;
};
} // namespace Host::Gpu
