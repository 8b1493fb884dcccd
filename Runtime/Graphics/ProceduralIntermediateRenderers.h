#pragma once

#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/Graphics/IntermediateRenderer.h"
#include "Runtime/Graphics/ProceduralDraws.h"

/// Draws vertices that exist only in a shader, for a frame. The bounds of the parameters are all that culling knows of
/// them.
///
///     const ProceduralDraw draw = {kPrimitivePoints, kNoGfxBufferID, pointCount};
///     AddIntermediateRenderer(new ProceduralIntermediateRenderer(params, draw), params.camera);
template <class Draw, RenderNode::DrawFunction kDrawNode>
class ProceduralRendererOf final : public IntermediateRenderer
{
public:
    ProceduralRendererOf(const RenderParams& params, const Draw& draw)
        : IntermediateRenderer(params, Matrix4x4f::identity, params.worldBounds, params.worldBounds), m_Draw(draw)
    {
        m_Data.flags.reflectionProbeUsage = kReflectionProbesOff;
    }

    static void* operator new(size_t size);
    static void operator delete(void* memory);

    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override;

private:
    const Draw m_Draw;
};

using ProceduralIntermediateRenderer = ProceduralRendererOf<ProceduralDraw, &DrawProceduralNode>;
using ProceduralIndirectIntermediateRenderer =
    ProceduralRendererOf<ProceduralIndirectDraw, &DrawProceduralIndirectNode>;
