#pragma once

#include "Host/Gpu/Raster/Tessellator.h"
#include "Host/Gpu/Raster/VertexStage.h"

namespace Host::Gpu
{
/// Runs the vertex function behind the tessellator, for all points that a patch is cut into.
class PatchStage
{
public:
    PatchStage(GpuState& gpu, const PatchCall& call);

    struct ShadedPatch
    {
        std::vector<ShadedVertex> vertices;
        std::vector<std::array<uint32_t, 3>> triangles;
    };
    ShadedPatch Shade(uint32_t patch, uint32_t instance);

private:
    TessellationFactors ReadFactors(uint32_t patch, uint32_t instance) const;

    const GpuState& m_Gpu;
    const PatchCall& m_Call;
    const RenderPipelineDescriptor& m_Pipeline;
    const CompiledFunction& m_Function;
    AttributeFetcher m_Attributes;
    Invocation m_Invocation;
};
} // namespace Host::Gpu
