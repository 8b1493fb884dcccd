#include "Platform/OpenGL/Device/BufferGLES.h"
#include "Platform/OpenGL/Device/ConstantBuffersGLES.h"
#include "Platform/OpenGL/Device/DrawArgumentsGLES.h"
#include "Platform/OpenGL/GfxDeviceGLES.h"
#include "Platform/OpenGL/Programs/GlslGpuProgramGLES.h"
#include "Platform/OpenGL/State/RenderStateCacheGLES.h"
#include "Platform/OpenGL/State/VertexAttributesGLES.h"
#include "Platform/OpenGL/Targets/FramebufferGLES.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/FlatMatrix.h"

#include <algorithm>

namespace
{
void CheckGeometryInput(const GlslGpuProgramGLES* program, GfxPrimitiveType topology)
{
    if (program && program->HasStage(kShaderGeometry) && program->GetGeometryInput() != topology)
        LogError("The given primitive topology does not match with the topology expected by the geometry shader");
}

uint32_t GetIndexSize(const GfxBuffer* indexBuffer, uint8_t indexFormat)
{
    return indexFormat != 0 ? indexFormat : indexBuffer ? indexBuffer->GetDesc().stride : 0;
}
} // namespace

VertexDeclaration* GfxDeviceGLES::GetVertexDeclarationForLayout(const VertexChannelLayout& layout)
{
    return m_Declarations.Get(layout);
}

// --- Before each draw ---

void GfxDeviceGLES::BeforeDrawCall()
{
    GetFramebuffers().PrepareForDraw();
    if (GlslGpuProgramGLES* const program = m_State->program)
    {
        program->SelectInstancedVariant(m_InstancingKey);
        ApplyMatrices();
        program->FlushUniforms();
    }
    m_StereoState.BeginDraw();
    if (GetGraphicsCaps().m_MaxRandomWriteTargets > 0)
    {
        FlushRandomWriteTargets();
        m_State->barriers.Flush(m_Api);
    }
}

/// The object's matrices are new for most draws, the camera's for few.
void GfxDeviceGLES::ApplyMatrices()
{
    GlslGpuProgramGLES& program = *m_State->program;
    const auto& matrices = m_BuiltinParams.matrices;
    if (std::exchange(m_WorldMatrixDirty, false))
    {
        program.SetPerDrawMatrix(kShaderPerDrawObjectToWorld, m_WorldMatrix);
        if (program.ReadsPerDrawMatrix(kShaderPerDrawWorldToObject))
            program.SetPerDrawMatrix(kShaderPerDrawWorldToObject, GetWorldToObject(m_WorldMatrix));
    }
    const uint32_t changed = std::exchange(m_TransformChangedFlags, 0);
    if (changed & kViewChanged)
    {
        program.SetPerDrawMatrix(kShaderPerDrawMatrixV, matrices[kShaderMatMatrixV]);
        program.SetPerDrawMatrix(kShaderPerDrawMatrixInvV, matrices[kShaderMatMatrixInvV]);
    }
    if (changed & kProjectionChanged)
        program.SetPerDrawMatrix(kShaderPerDrawMatrixProjection, GetDeviceProjectionMatrix());
    if (changed != 0)
        program.SetPerDrawMatrix(kShaderPerDrawMatrixVP, matrices[kShaderMatMatrixVP]);
}

// --- Draws from vertex buffers ---

void GfxDeviceGLES::DrawBuffersWithArgs(GfxBuffer* indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                                        const uint32_t* strides, uint16_t streamCount, const DrawBuffersRange* ranges,
                                        uint32_t rangeCount, VertexDeclaration* declaration)
{
    if (!declaration || !m_State->program)
        return;
    BeforeDrawCall();
    const DrawArgumentsGLES arguments = {streams,     strides,     streamCount,
                                         declaration, indexBuffer, GetIndexSize(indexBuffer, indexFormat),
                                         ranges,      rangeCount};
    if (GetGLCaps().hasDrawBaseVertex)
        SetupStreams(arguments, 0);
    DrawForEyes([&](uint32_t instanceMultiplier) { DrawRanges(arguments, instanceMultiplier); });
    RecordUse(indexBuffer);
    m_ConstantBuffers->RecordUse();
    std::for_each(streams, streams + streamCount, &RecordUse);
    m_StereoState.EndDraw();
}

void GfxDeviceGLES::DrawBuffersWithArgsByID(GfxBufferID indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                                            const uint32_t* strides, uint16_t streamCount,
                                            const DrawBuffersRange* ranges, uint32_t rangeCount,
                                            VertexDeclaration* declaration)
{
    if (BufferGLES* const buffer = FindBuffer(indexBuffer))
        DrawBuffersWithArgs(buffer, indexFormat, streams, strides, streamCount, ranges, rangeCount, declaration);
}

void GfxDeviceGLES::SetupStreams(const DrawArgumentsGLES& draw, uint32_t firstVertex)
{
    constexpr uint32_t kMostStreams = 8;
    VertexStreamGLES streams[kMostStreams] = {};
    const uint32_t count = std::min<uint32_t>(draw.streamCount, kMostStreams);
    for (uint32_t i = 0; i < count; ++i)
        if (BufferGLES* const buffer = GetGLES(draw.streams[i]))
        {
            if (buffer->IsCompute())
                m_State->barriers.IssueIfNeeded(m_Api, kGLBarrierVertexAttribArray, buffer->compute.writeSequence);
            if (const GLuint name = buffer->GetName()) // 0: nobody has written into it yet
                streams[i] = {name, draw.strides ? draw.strides[i] : buffer->GetDesc().stride};
        }
    constexpr VertexStreamGLES kMissingChannels = {}; // OpenGL needs no buffer for values that never change
    SetupVertexAttributes(m_Api, m_State->program->GetVertexInputs().channels, draw.declaration->GetLayout().channels,
                          streams, count, &kMissingChannels, firstVertex);
}

/// Returns false for one that nobody has written into yet: OpenGL would look for the indices in the program's own
/// memory.
static bool BindIndexBuffer(RenderStateCacheGLES& state, GfxBuffer* buffer)
{
    const GLuint name = GetGLES(buffer)->GetName();
    state.barriers.IssueIfNeeded(state.GetApi(), kGLBarrierElementArray, GetGLES(buffer)->compute.writeSequence);
    if (name)
        state.GetApi().BindElementArrayBuffer(name);
    return name != 0;
}

void GfxDeviceGLES::DrawRanges(const DrawArgumentsGLES& draw, uint32_t instanceMultiplier)
{
    const bool hasBaseVertex = GetGLCaps().hasDrawBaseVertex;
    const bool isIndexed = draw.indexBuffer != nullptr;
    if (isIndexed && !BindIndexBuffer(*m_State, draw.indexBuffer))
        return;
    for (uint32_t i = 0; i < draw.rangeCount; ++i)
    {
        const DrawBuffersRange& range = draw.ranges[i];
        if (!hasBaseVertex && (i == 0 || range.baseVertex != draw.ranges[i - 1].baseVertex))
            SetupStreams(draw, range.baseVertex);
        CheckGeometryInput(m_State->program, range.topology);
        const uint32_t instances = std::max(range.instanceCount, 1U) * instanceMultiplier;
        if (isIndexed)
            m_Api.DrawElements(range.topology, range.firstIndexByte, range.indexCount,
                               hasBaseVertex ? range.baseVertex : 0, instances, draw.indexSize);
        else
            m_Api.DrawArrays(range.topology, range.firstVertex, range.vertexCount, instances);
        g_GfxDeviceStats.CountDraw(range.topology, isIndexed ? range.indexCount : range.vertexCount, range.vertexCount,
                                   instances, i == 0);
    }
}

// --- Draws whose arguments are in a buffer ---

void GfxDeviceGLES::DrawBuffersIndirect(GfxBuffer* indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                                        const uint32_t* strides, uint16_t streamCount, VertexDeclaration* declaration,
                                        GfxPrimitiveType topology, GfxBufferID argumentsID, uint32_t argumentsOffset)
{
    BufferGLES* const arguments = FindBuffer(argumentsID);
    if (!declaration || !m_State->program || !arguments)
        return;
    m_State->barriers.SetMask(GLBarriers::kIndirectDrawMask);
    BeforeDrawCall();
    const uint32_t indexSize = GetIndexSize(indexBuffer, indexFormat);
    SetupStreams({streams, strides, streamCount, declaration, indexBuffer, indexSize, nullptr, 0}, 0);
    CheckGeometryInput(m_State->program, topology);
    DrawIndirect(topology, indexBuffer, indexSize, *arguments, argumentsOffset);
    std::for_each(streams, streams + streamCount, &RecordUse);
    m_StereoState.EndDraw();
}

void GfxDeviceGLES::DrawBuffersIndirectByID(GfxBufferID indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                                            const uint32_t* strides, uint16_t streamCount,
                                            VertexDeclaration* declaration, GfxPrimitiveType topology,
                                            GfxBufferID arguments, uint32_t argumentsOffset)
{
    if (BufferGLES* const buffer = FindBuffer(indexBuffer))
        DrawBuffersIndirect(buffer, indexFormat, streams, strides, streamCount, declaration, topology, arguments,
                            argumentsOffset);
}

void GfxDeviceGLES::DrawIndirect(GfxPrimitiveType topology, GfxBuffer* indexBuffer, uint32_t indexSize,
                                 BufferGLES& arguments, uint32_t offset)
{
    if (!arguments.GetName() || (indexBuffer && !BindIndexBuffer(*m_State, indexBuffer)))
        return;
    m_State->barriers.IssueIfNeeded(m_Api, kGLBarrierCommand, arguments.compute.writeSequence);
    DrawForEyes(
        [&](uint32_t)
        {
            if (indexBuffer)
                m_Api.DrawElementsIndirect(topology, arguments.GetName(), offset, indexSize);
            else
                m_Api.DrawArraysIndirect(topology, arguments.GetName(), offset);
        });
    RecordUse(indexBuffer);
    RecordUse(&arguments);
    m_ConstantBuffers->RecordUse();
}

// --- Draws without vertex buffers ---

void GfxDeviceGLES::DrawProcedural(GfxPrimitiveType topology, uint32_t vertexCount, uint32_t instanceCount)
{
    BeforeDrawCall();
    DrawForEyes([&](uint32_t instanceMultiplier)
                { m_Api.DrawArrays(topology, 0, vertexCount, instanceCount * instanceMultiplier); });
    m_ConstantBuffers->RecordUse();
    g_GfxDeviceStats.CountDraw(topology, vertexCount, vertexCount, instanceCount, true);
    m_StereoState.EndDraw();
}

void GfxDeviceGLES::DrawProceduralIndexed(GfxPrimitiveType topology, GfxBufferID indexBufferID, uint32_t indexCount,
                                          uint32_t instanceCount, uint32_t firstIndex)
{
    BufferGLES* const indexBuffer = FindBuffer(indexBufferID);
    if (!indexBuffer)
        return;
    BeforeDrawCall();
    const uint32_t indexSize = indexBuffer->GetDesc().stride == 4 ? 4 : 2;
    if (BindIndexBuffer(*m_State, indexBuffer))
        DrawForEyes(
            [&](uint32_t instanceMultiplier)
            {
                m_Api.DrawElements(topology, size_t(firstIndex) * indexSize, indexCount, 0,
                                   instanceCount * instanceMultiplier, indexSize);
            });
    RecordUse(indexBuffer);
    m_ConstantBuffers->RecordUse();
    g_GfxDeviceStats.CountDraw(topology, indexCount, indexCount, instanceCount, true);
    m_StereoState.EndDraw();
}

void GfxDeviceGLES::DrawProceduralIndirect(GfxPrimitiveType topology, GfxBufferID arguments, uint32_t offset)
{
    DrawProceduralIndirect(topology, nullptr, arguments, offset);
}

void GfxDeviceGLES::DrawProceduralIndexedIndirect(GfxPrimitiveType topology, GfxBufferID indexBuffer,
                                                  GfxBufferID arguments, uint32_t offset)
{
    if (BufferGLES* const buffer = FindBuffer(indexBuffer))
        DrawProceduralIndirect(topology, buffer, arguments, offset);
}

void GfxDeviceGLES::DrawProceduralIndirect(GfxPrimitiveType topology, BufferGLES* indexBuffer, GfxBufferID argumentsID,
                                           uint32_t offset)
{
    BufferGLES* const arguments = FindBuffer(argumentsID);
    if (!arguments)
        return;
    m_State->barriers.SetMask(GLBarriers::kIndirectDrawMask);
    BeforeDrawCall();
    DrawIndirect(topology, indexBuffer, GetIndexSize(indexBuffer, 0), *arguments, offset);
    ++g_GfxDeviceStats.m_Counters.drawCalls;
    ++g_GfxDeviceStats.m_Counters.batches;
    m_StereoState.EndDraw();
}
