#pragma once

#include "Host/Gpu/Raster/AttributeFetcher.h"
#include "Host/Gpu/Raster/Rasterizer.h"

#include <unordered_map>

namespace Host::Gpu
{
/// The results of a vertex function.
struct ShadedVertex
{
    Float4 position; ///< before the division by w
    std::array<Float4, kMaxVaryings> varyings;
    float pointSize;
    uint32_t layer;
};

/// Runs the vertex function, once for each vertex that a draw names.
class VertexStage
{
public:
    VertexStage(GpuState& gpu, const DrawCall& call);

    /// The vertex with this number in the draw: 0, 1, ... Vertices stay until the next instance begins.
    const ShadedVertex& Get(uint32_t number);
    void BeginInstance(uint32_t instance);

private:
    uint32_t FindVertex(uint32_t number) const;

    const DrawCall& m_Call;
    const RenderPipelineDescriptor& m_Pipeline;
    const CompiledFunction& m_Function;
    AttributeFetcher m_Attributes;
    ElementNumbers m_Elements;
    Invocation m_Invocation;
    std::unordered_map<uint32_t, ShadedVertex> m_Shaded; // of this instance, by vertex
};
} // namespace Host::Gpu
