/*
 * Handles the render states and programs of the Metal device. Setting a state stores its pointer
 * in the context and, except for blending, marks it dirty if the pointer differs; nothing is sent
 * to an encoder here. Pipelines are identified by a key made from programs and current state, and
 * warm-up records are turned into such keys and queued. The context and the queued keys refer to
 * programs by plain pointers, so a program must be taken out of both before it is destroyed.
 */
#include "Platform/Metal/Draws/MetalDrawCaches.h"
#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/Programs/MetalStateObjects.h"
#include "Platform/Metal/Programs/RenderPipelines.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/GfxDevice/GpuProgramWarmupRecord.h"
#include "Runtime/GfxDevice/SharedObject.h"

#include <algorithm>
#include <utility>

const DeviceBlendState* GfxDeviceMetalBase::CreateBlendState(const GfxBlendState& state)
{
    return m_StateObjects->Get(state);
}

const DeviceDepthState* GfxDeviceMetalBase::CreateDepthState(const GfxDepthState& state)
{
    return m_StateObjects->Get(state);
}

const DeviceStencilState* GfxDeviceMetalBase::CreateStencilState(const GfxStencilState& state)
{
    return m_StateObjects->Get(state);
}

const DeviceRasterState* GfxDeviceMetalBase::CreateRasterState(const GfxRasterState& state)
{
    return m_StateObjects->Get(state);
}

void GfxDeviceMetalBase::SetBlendState(const DeviceBlendState* state)
{
    m_Context.state.blendState = state; // a part of the pipeline's key
}

void GfxDeviceMetalBase::SetRasterState(const DeviceRasterState* state)
{
    // The exchange stores the new state and returns the old one. The flag is only ever raised
    // here, so setting the same state again doesn't cancel a change that is still waiting.
    if (std::exchange(m_Context.state.rasterState, state) != state)
        m_Context.state.isRasterStateDirty = true;
}

void GfxDeviceMetalBase::SetDepthState(const DeviceDepthState* state)
{
    if (std::exchange(m_Context.state.depthState, state) != state)
        m_Context.state.isDepthStencilDirty = true;
}

void GfxDeviceMetalBase::SetStencilState(const DeviceStencilState* state, int32_t stencilRef)
{
    const bool isOther = std::exchange(m_Context.state.stencilState, state) != state;
    // The exchange must stand before `isOther`: with the order reversed, a new state would end the
    // test early and the new reference would not be stored. Depth and stencil share a flag because
    // Metal joins them in one state object.
    if (std::exchange(m_Context.state.stencilReference, uint32_t(stencilRef)) != uint32_t(stencilRef) || isOther)
        m_Context.state.isDepthStencilDirty = true;
}

// --- Programs ---

MetalPipelineKey GfxDeviceMetalBase::MakePipelineKey(GpuProgramMetal& vertexProgram, GpuProgramMetal& fragmentProgram,
                                                     const GpuProgramParameters& vertexParameters,
                                                     GfxPrimitiveType topology) const
{
    const MetalContext::State& state = m_Context.state;
    // The vertex declaration and the strides aren't filled in here, so the caller has to add them.
    MetalPipelineKey key;
    key.vertexProgram = &vertexProgram;
    key.fragmentProgram = &fragmentProgram;
    key.fragmentProgramNumber = fragmentProgram.GetNumber();
    key.blendState = state.blendState;
    key.fragmentRemapKey = state.fragmentRemapKey;
    key.attachmentFormats = uint16_t(state.attachmentFormats);
    // Counts the vertex program's constant buffers and other buffers together: 2 and 3 give a base
    // of 5.
    key.vertexBufferBase = uint16_t(vertexParameters.m_ConstantBuffers.size() + vertexParameters.m_BufferParams.size());
    key.isTessellated = vertexProgram.IsTessellated();
    key.topologyClass = uint8_t(GetTopologyClass(topology));
    key.isRasterizationDisabled = vertexProgram.HasFlag(kProgramFlagNoRasterization);
    return key;
}

void GfxDeviceMetalBase::CreateGpuProgramParams(const GpuProgramWarmupRecord& record)
{
    GpuProgramMetal* const vertexProgram = GetMetalProgram(record.vertexProgram);
    GpuProgramMetal* const fragmentProgram = GetMetalProgram(record.fragmentProgram);
    // A record whose programs or vertex parameters are missing is skipped without a message, and
    // no pipeline is queued for it.
    if (!vertexProgram || !fragmentProgram || !vertexProgram->GetParameters())
        return;
    // The topology is fixed to triangles, so the key can match draws of that topology class alone.
    // Blend state and attachment formats start as the context's current ones and are replaced
    // where the record has its own.
    MetalPipelineKey key =
        MakePipelineKey(*vertexProgram, *fragmentProgram, *vertexProgram->GetParameters(), kPrimitiveTriangles);
    key.declaration = record.declaration;
    if (record.blendState)
        key.blendState = record.blendState;
    if (record.hasTargets)
        key.attachmentFormats = GetMainMetalDevice()->GetDrawCaches().attachmentFormats.RegisterAttachmentFormat(
            BuildAttachmentFormatKey(record.targets));
    // Writes each place of the array, so that keys compare alike: with two streams, places 0 and 1
    // get their strides and the others kNoStream. The cast keeps strides up to 255.
    for (uint32_t i = 0; i < std::size(key.strides); ++i)
        key.strides[i] = i < record.streamCount ? uint8_t(record.strides[i]) : MetalPipelineKey::kNoStream;
    m_PipelineQueue->Enqueue(key, record.dependsOn);
}

bool GfxDeviceMetalBase::IsShaderActive(ShaderType type)
{
    // Hull and domain stages belong to the vertex program in Metal, so that program is asked
    // whether it has them. Without a vertex program they are inactive.
    const bool isTessellation = type == kShaderHull || type == kShaderDomain;
    const GpuProgram* const program = m_Context.state.programs[isTessellation ? kShaderVertex : type];
    return program && (!isTessellation || program->HasStage(type));
}

void GfxDeviceMetalBase::DestroySubProgram(SharedObject* subProgram)
{
    subProgram->Release();
}

void GfxDeviceMetalBase::DestroyGpuProgram(GpuProgram* program)
{
    // Comes before the program is destroyed, because queued keys may still point to it.
    if (GpuProgramMetal* const metal = GetMetalProgram(program))
        m_PipelineQueue->Forget(metal);
    MetalContext::State& state = m_Context.state;
    // Goes through every stage without stopping at the first match, since the same program may be
    // set for several. The parameters are cleared along with it, so that the two stay paired.
    for (uint32_t stage = 0; stage < kShaderTypeCount; ++stage)
        if (state.programs[stage] == program)
        {
            state.programs[stage] = nullptr;
            state.parameters[stage] = nullptr;
        }
    GfxDevice::DestroyGpuProgram(program);
}

void GfxDeviceMetal::SetGpuProgramName(GpuProgram* program, const char* name)
{
    if (GpuProgramMetal* const metal = GetMetalProgram(program))
        metal->SetName(name);
}
