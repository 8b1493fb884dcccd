/*
 * Turns one patch of a tessellated draw call into shaded vertices and triangles. Shade reads the
 * patch's factors, lets Tessellate cut it up, fetches the attributes of the patch and of its
 * control points, and runs the vertex function once per resulting point. The single m_Invocation
 * is reused between points and between patches, so whatever may differ has to be set again before
 * each run.
 */
#include "Host/Gpu/Raster/PatchStage.h"

#include "Host/Gpu/Commands/CallLog.h"
#include "Host/Gpu/Memory/Half.h"

#include <cstring>

namespace Host::Gpu
{
// Keeps references to the state, the call and the pipeline's descriptor, so these must outlive the
// stage.
PatchStage::PatchStage(GpuState& gpu, const PatchCall& call)
    : m_Gpu(gpu)
    , m_Call(call)
    , m_Pipeline(gpu.renderPipeline->GetDescriptor())
    , m_Function(static_cast<const SoftwareFunction&>(*m_Pipeline.vertexFunction).compiled)
    , m_Attributes(m_Pipeline.vertexDescriptor, m_Function, gpu.bindings[size_t(Stage::Vertex)])
{
    m_Invocation.bindings = &gpu.bindings[size_t(Stage::Vertex)];
    m_Invocation.baseInstance = call.firstInstance;
}

/// The factors are halves: those of the edges come first, then the inside's.
TessellationFactors PatchStage::ReadFactors(uint32_t patch, uint32_t instance) const
{
    using enum TessellationFactorStepFunction;
    const TessellationDescriptor& state = m_Pipeline.tessellation;
    // A quad has 4 edge and 2 inside factors, 12 bytes in all; a triangle has 3 and 1, 8 bytes.
    const size_t edgeCount = m_Function.patchType == PatchType::Quad ? 4 : 3;
    const size_t count = edgeCount + (edgeCount == 4 ? 2 : 1);
    const bool isEachPatchs =
        state.factorStepFunction == PerPatch || state.factorStepFunction == PerPatchAndPerInstance;
    const bool isEachInstances =
        state.factorStepFunction == PerInstance || state.factorStepFunction == PerPatchAndPerInstance;
    const Bindings::BufferPlace& place = m_Gpu.tessellationFactors;
    // If the factors step per patch, patch 5 of a triangle draw starts 5 * 4 * 2 = 40 bytes behind
    // the buffer's place. If they step neither per patch nor per instance, all patches read the
    // same ones.
    const uint64_t offset = place.offset + (isEachPatchs ? patch * count * 2 : 0) +
                            (isEachInstances ? instance * m_Gpu.tessellationInstanceStride : 0);
    TessellationFactors factors = {};
    // If the range isn't wholly inside the buffer, nothing is read and all factors are 0.
    if (!place.buffer || !place.buffer->Contains(offset, count * 2))
    {
        Fault("DrawPatches: the buffer \"%s\" has no tessellation factors at %lu", Describe(place.buffer).c_str(),
              offset);
        return factors;
    }
    uint16_t halves[6];
    memcpy(halves, place.buffer->GetGpuData() + offset, count * 2);
    const float scale = state.isFactorScaleEnabled ? m_Gpu.tessellationFactorScale : 1;
    for (size_t i = 0; i < count; ++i)
        (i < edgeCount ? factors.edges[i] : factors.inside[i - edgeCount]) = HalfToFloat(halves[i]) * scale;
    return factors;
}

// The patch counts from the call's first and the instance from 0. Factors and attributes are
// looked up with the absolute patch number, but with the instance as given; the call's first
// instance is passed on beside it.
PatchStage::ShadedPatch PatchStage::Shade(uint32_t patch, uint32_t instance)
{
    const uint32_t number = m_Call.first + patch;
    TessellatedPatch parts =
        Tessellate(m_Function.patchType, ReadFactors(number, instance), float(m_Pipeline.tessellation.maxFactor));

    ElementNumbers elements;
    elements.baseInstance = m_Call.firstInstance;
    elements[StepFunction::PerInstance] = instance;
    elements[StepFunction::PerPatch] = number;
    m_Attributes.Fetch(elements, false, m_Invocation.attributes);
    std::vector<AttributeValues> controlPoints(m_Function.controlPointCount);
    for (uint32_t i = 0; i < controlPoints.size(); ++i)
    {
        // With 16 control points, patch 2 reads elements 32 to 47.
        elements[StepFunction::PerPatchControlPoint] = number * m_Function.controlPointCount + i;
        m_Attributes.Fetch(elements, true, controlPoints[i]);
    }
    // Points into a local vector, so it holds only during this call; each call sets it anew.
    m_Invocation.controlPoints = controlPoints.data();
    m_Invocation.patchID = number;
    m_Invocation.instanceID = m_Call.firstInstance + instance;

    ShadedPatch shaded = {{}, std::move(parts.triangles)};
    Invocation::t_Current = &m_Invocation;
    // The vertices keep the order of the points, because the triangles refer to them by number.
    for (const Float4& point : parts.points)
    {
        m_Invocation.positionInPatch = point;
        // A function that sets no layer would otherwise inherit the one of the point before.
        m_Invocation.layer = 0;
        m_Function.run(m_Invocation);
        shaded.vertices.push_back({m_Invocation.position, m_Invocation.varyings, 1, m_Invocation.layer});
    }
    return shaded;
}
} // namespace Host::Gpu
