/*
 * Makes a vertex and a fragment program current and tells whether their draws can run.
 * SetShaderPrograms registers the constant buffers of both with the binder, writes the given
 * parameter values, and notes where each per-draw matrix belongs. CheckRequiredBuffers relies on
 * the binder's record of buffers that programs need.
 */
#include "Platform/Metal/Draws/ProgramValues.h"
#include "Platform/Metal/GfxDeviceMetal.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/Logging/LogStringOnce.h"

#include <algorithm>
#include <iterator>

void MetalContext::SetShaderPrograms(Programs programs, Parameters parameters, const uint8_t* const* data)
{
    constexpr ShaderType kStages[] = {kShaderVertex, kShaderFragment};
    binder.ResetConstantBufferEntries();
    // Both stages must be registered before any values are written. A buffer added later would
    // make its block start a new, empty region.
    for (const ShaderType stage : kStages)
    {
        state.programs[stage] = programs[stage];
        state.parameters[stage] = parameters[stage];
        if (!programs[stage] || !parameters[stage])
            continue;
        for (const GpuProgramParameters::ConstantBufferParameter& buffer : parameters[stage]->m_ConstantBuffers)
            binder.AddConstantBuffer(MetalConstantBufferBinder::MakeKey(buffer.name.index, buffer.size),
                                     buffer.kind == GpuProgramParameters::kConstantBufferPerInstance, Gpu::Stage(stage),
                                     buffer.bindIndex);
    }

    for (const ShaderType stage : kStages)
    {
        const GpuProgramMetal* const program = GetMetalProgram(programs[stage]);
        // Without data the buffers are still registered, but get no values here.
        if (data && data[stage] && program && parameters[stage])
            ApplyGpuProgramParameters(*m_Device, *program, *parameters[stage], data[stage]);
        for (uint32_t i = 0; i < std::size(state.matrices); ++i)
        {
            State::MatrixPlace& place = state.matrices[i][stage - kShaderVertex];
            // Clears the place first, so that nothing remains from the programs before.
            place = {};
            if (!parameters[stage] || parameters[stage]->m_PerDrawMatrices[i].index < 0)
                continue;
            const GpuProgramParameters::PerDrawMatrixBinding& matrix = parameters[stage]->m_PerDrawMatrices[i];
            place.offset = uint32_t(matrix.index);
            // The key must have the same name and size as at registration, or the result is -1.
            // The index holds until the entries are next reset.
            place.entry = binder.FindConstantBuffer(
                MetalConstantBufferBinder::MakeKey(matrix.constantBuffer.index, matrix.constantBufferSize));
        }
    }
}

bool MetalContext::CheckRequiredBuffers(const core::string& programName)
{
    const int32_t index = binder.FindMissingRequiredBuffer(Gpu::Stage::Vertex, Gpu::Stage::Fragment);
    if (index < 0)
        return false;
    LogStringOnce(core::Format("Metal: Vertex or Fragment Shader \"%s\" requires a ComputeBuffer at index %d to be "
                               "bound, but none provided. Skipping draw calls to avoid crashing.",
                               programName.c_str(), index),
                  kWarning);
    // True means that the draw must be skipped.
    return true;
}
