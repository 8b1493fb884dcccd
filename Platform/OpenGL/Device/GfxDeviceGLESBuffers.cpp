/*
 * Carries out the device's calls for constant buffers and for general buffers. Constant buffers
 * are passed on to ConstantBuffersGLES, which knows them by 64-bit keys. General buffers are made
 * by CreateBuffer, but can be found by ID only after UpdateBuffer has given them their storage and
 * entered them in m_Buffers. Calls that take an ID do nothing when it isn't there. Where a shader
 * may have written a buffer, the write sequence kept with it tells the barriers whether the GPU
 * has to finish that write before the next access.
 */
#include "Platform/OpenGL/Device/BufferGLES.h"
#include "Platform/OpenGL/Device/ConstantBuffersGLES.h"
#include "Platform/OpenGL/GfxDeviceGLES.h"
#include "Platform/OpenGL/Programs/GlslGpuProgramGLES.h"
#include "Platform/OpenGL/State/RenderStateCacheGLES.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"

#include <cstring>

// --- Constant buffers ---

void GfxDeviceGLES::UpdateConstantBuffer(ConstantBuffer* buffer, const void* data, size_t size)
{
    // The value of the pointer is the key, and SetConstantBuffers forms the same one to find the
    // buffer again.
    m_ConstantBuffers->CreateConstantBuffer(uint64_t(uintptr_t(buffer)), data, size);
}

// The replacements take over the places of the buffers.
void GfxDeviceGLES::SetConstantBuffers(size_t count, ConstantBuffer* const* buffers, const uint64_t* replacements,
                                       uint32_t instancingKey)
{
    for (size_t i = 0; i < count; ++i)
        m_ConstantBuffers->MoveBinding(uint64_t(uintptr_t(buffers[i])), replacements[i]);
    m_InstancingKey = instancingKey;
}

// Binds the buffers that the current program declares under these keys, which combine name and
// size as MakeKey does. A key that the program doesn't declare is passed over. Forcing the binding
// also ends an override of it, and a key without a buffer gives the index -1, which is ignored.
void GfxDeviceGLES::SetConstantBufferRanges(size_t count, const uint64_t* keys)
{
    if (!m_State->program)
        return;
    const auto& declared = m_State->program->GetParameters()->m_ConstantBuffers;
    for (size_t i = 0; i < count; ++i)
        for (const GpuProgramParameters::ConstantBufferParameter& buffer : declared)
            if (ConstantBuffersGLES::MakeKey(buffer.name.index, buffer.size) == keys[i])
                m_ConstantBuffers->SetConstantBufferBinding(m_ConstantBuffers->GetConstantBufferIndex(keys[i]),
                                                            buffer.bindIndex, true);
}

void GfxDeviceGLES::SetStereoConstantBuffers(uint32_t left, uint32_t right, uint32_t mono, uint64_t size)
{
    m_ConstantBuffers->LinkConstantBufferVariants(left, right, mono, uint32_t(size));
}

void GfxDeviceGLES::SetUniformBufferRangeById(uint32_t index, GfxBufferID buffer, size_t offset, size_t size)
{
    const BufferGLES* const found = FindBuffer(buffer);
    if (!found || !found->GetData())
        return;
    // A compute shader may have filled the buffer, and the uniforms must show what it wrote.
    m_State->barriers.Require(kGLBarrierUniform, found->compute.writeSequence);
    m_Api.BindUniformBufferRange(index, found->GetName(), offset, size);
}

// --- Buffers ---

BufferGLES* GfxDeviceGLES::FindBuffer(GfxBufferID id) const
{
    // Returns null for an unknown ID, which includes a buffer that was created but not yet
    // updated.
    const auto found = m_Buffers.find(id);
    return found == m_Buffers.end() ? nullptr : found->second;
}

// The storage, the statistics and the entry in m_Buffers follow in UpdateBuffer.
GfxBuffer* GfxDeviceGLES::CreateBuffer(const GfxBufferDesc& desc)
{
    return NewWithLabel<BufferGLES>(kMemGfxDevice, desc);
}

// The first update of a buffer. Without data it still gets initialized and registered, but no
// upload is counted.
void GfxDeviceGLES::UpdateBuffer(GfxBuffer* buffer, const void* data, uint32_t flags)
{
    RegisterBufferStats(*buffer);
    GetGLES(buffer)->Initialize(data);
    // A buffer without an ID can be reached by its pointer alone.
    if (buffer->GetDesc().id != kNoGfxBufferID)
        m_Buffers[buffer->GetDesc().id] = GetGLES(buffer);
    if (data)
        g_GfxDeviceStats.CountBufferUpload(buffer->GetDesc(), buffer->GetDesc().size);
}

void GfxDeviceGLES::UpdateBufferImmediate(GfxBuffer* buffer, const void* data, uint32_t flags)
{
    GetGLES(buffer)->Upload(data, buffer->GetDesc().size, 0);
    g_GfxDeviceStats.CountBufferUpload(buffer->GetDesc(), buffer->GetDesc().size);
}

// Must be paired with EndBufferWrite, which is told how much was really written and counts just
// that as an upload.
void* GfxDeviceGLES::BeginBufferWrite(GfxBuffer* buffer, size_t offset, size_t size)
{
    return GetGLES(buffer)->BeginWrite(offset, size);
}

void GfxDeviceGLES::EndBufferWrite(GfxBuffer* buffer, size_t bytesWritten)
{
    GetGLES(buffer)->EndWrite(bytesWritten);
    g_GfxDeviceStats.CountBufferUpload(buffer->GetDesc(), bytesWritten);
}

void GfxDeviceGLES::DeleteBuffer(GfxBuffer* buffer)
{
    if (!buffer)
        return;
    UnregisterBufferStats(*buffer);
    // Another buffer may have been entered under the same ID since, and its entry must survive.
    const auto found = m_Buffers.find(buffer->GetDesc().id);
    if (found != m_Buffers.end() && found->second == buffer)
        m_Buffers.erase(found);
    // Must happen before the deletion, as the table of counter owners can still point to this
    // buffer.
    ForgetComputeState(*GetGLES(buffer));
    DeleteWithLabel(GetGLES(buffer), kMemGfxDevice);
}

void GfxDeviceGLES::UpdateBufferData(GfxBufferID id, const void* source, size_t size, uint32_t offset)
{
    BufferGLES* const buffer = FindBuffer(id);
    if (!buffer)
        return;
    // A shader's write must be finished before the upload, or it could land on top of the new
    // data. The upload then counts as a write itself, so that later accesses wait for it.
    GLBarriers& barriers = m_State->barriers;
    if (buffer->IsCompute())
        barriers.IssueIfNeeded(m_Api, kGLBarrierBufferUpdate, buffer->compute.writeSequence);
    buffer->Upload(source, size, offset);
    if (buffer->IsCompute())
    {
        buffer->compute.writeSequence = barriers.GetSequence();
        barriers.Require(kGLBarrierBufferUpdate, buffer->compute.writeSequence);
    }
}

void GfxDeviceGLES::ReadBufferData(GfxBufferID id, void* destination, size_t size, uint32_t offset)
{
    const BufferGLES* const buffer = FindBuffer(id);
    // The size is compared with what is left behind the offset, because a sum of both could
    // overflow. In a buffer of 100 bytes, 60 can be read from offset 40, and 61 are refused. The
    // destination stays untouched then.
    if (!buffer || !buffer->GetData() || offset > buffer->GetDesc().size || size > buffer->GetDesc().size - offset)
        return;
    if (buffer->IsCompute())
        m_State->barriers.IssueIfNeeded(m_Api, kGLBarrierBufferUpdate, buffer->compute.writeSequence);
    // Mapping for reading waits until the GPU has finished the commands that write the buffer.
    if (const void* const data = buffer->GetData()->Map(offset, size, GL_MAP_READ_BIT))
    {
        memcpy(destination, data, size);
        buffer->GetData()->Unmap();
    }
}

void GfxDeviceGLES::CopyBuffer(GfxBufferID sourceID, GfxBufferID destinationID)
{
    // Copies whole buffers only, so both need storage of the same size.
    const BufferGLES* const source = FindBuffer(sourceID);
    BufferGLES* const destination = FindBuffer(destinationID);
    if (!source || !destination || !source->GetData() || !destination->GetData() ||
        source->GetDesc().size != destination->GetDesc().size)
        return;
    // Shader writes to either buffer must come before the copy: those to the source so that they
    // are copied, those to the destination so that they don't overwrite it.
    for (const BufferGLES* buffer : {source, static_cast<const BufferGLES*>(destination)})
        if (buffer->IsCompute())
            m_State->barriers.IssueIfNeeded(m_Api, kGLBarrierBufferUpdate, buffer->compute.writeSequence);
    destination->GetData()->CopyFrom(*source->GetData(), 0, 0, source->GetDesc().size);
}

void GfxDeviceGLES::SetBufferName(GfxBuffer* buffer, const char* name)
{
    // A label belongs to an object of OpenGL's, and the name 0 means that there is none.
    if (buffer && GetGLES(buffer)->GetName() != 0)
        m_Api.SetObjectLabel(kGLObjectBuffer, GetGLES(buffer)->GetName(), name);
}

// The pointer carries the OpenGL name as a number and must not be dereferenced.
void* GfxDeviceGLES::GetNativeBufferPointer(GfxBuffer* buffer)
{
    return buffer ? reinterpret_cast<void*>(uintptr_t(GetGLES(buffer)->GetName())) : nullptr;
}
