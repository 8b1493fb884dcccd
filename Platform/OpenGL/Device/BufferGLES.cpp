/*
 * Gives an engine buffer its storage out of the data buffer pool and can swap it for an idle one
 * when the GPU still uses it. Data come in through Upload, or through a pair of BeginWrite and
 * EndWrite. That pair works on mapped memory or, where mapping isn't available, on a staging copy
 * that EndWrite passes to Upload.
 */
#include "Platform/OpenGL/Device/BufferGLES.h"

#include "Runtime/GfxDevice/GraphicsCaps.h"

namespace
{
DataBufferUsage GetUsage(const GfxBufferDesc& desc)
{
    const auto choose = [&desc](DataBufferUsage forStatic, DataBufferUsage dynamic, DataBufferUsage stream) {
        return desc.mode == kGfxBufferModeImmutable ? forStatic : desc.mode == kGfxBufferModeAppend ? stream : dynamic;
    };
    // Compute comes before the other targets, so a buffer that also holds vertices or indices
    // becomes a structured one. Without compute shaders it falls through to them.
    if (desc.target & kGfxBufferComputeMask && GetGraphicsCaps().HasShaderCapabilities(kShaderCapsCompute))
        return kDataBufferStructured;
    if (desc.target & kGfxBufferIndex)
        return choose(kDataBufferIndexStatic, kDataBufferIndexDynamic, kDataBufferIndexStream);
    if (desc.target & kGfxBufferVertex)
        return choose(kDataBufferVertexStatic, kDataBufferVertexDynamic, kDataBufferVertexStream);
    if (desc.target & kGfxBufferConstant)
        return choose(kDataBufferConstantStatic, kDataBufferConstantDynamic, kDataBufferConstantDynamic);
    return kDataBufferVertexStatic;
}

void ReleaseAndForget(DataBufferGLES*& buffer)
{
    if (buffer)
        std::exchange(buffer, nullptr)->Release();
}
} // namespace

BufferGLES::BufferGLES(const GfxBufferDesc& desc) : GfxBuffer(desc), m_Usage(GetUsage(desc)) {}

BufferGLES::~BufferGLES()
{
    ReleaseAndForget(m_Data);
    ReleaseAndForget(counter);
}

bool BufferGLES::IsBusy(bool& isCompleted)
{
    isCompleted = !m_Data || m_Data->IsIdle();
    return !isCompleted;
}

DataBufferGLES& BufferGLES::AcquireIdleData(size_t size)
{
    if (m_Data && (m_Data->IsInUse() || m_Data->GetSize() < size))
        ReleaseAndForget(m_Data);
    if (!m_Data)
        m_Data = GetDataBufferPool().AcquireDataBuffer(size, m_Usage, IsCompute());
    return *m_Data;
}

void BufferGLES::Initialize(const void* data)
{
    AcquireIdleData(m_Desc.size);
    if (m_Desc.target & (kGfxBufferAppend | kGfxBufferCounter) && !counter)
        counter = GetDataBufferPool().AcquireDataBuffer(sizeof(uint32_t), kDataBufferStructured, true);
    if (data)
        m_Data->Upload(0, m_Desc.size, data);
}

void BufferGLES::Upload(const void* data, size_t size, size_t offset)
{
    if (offset > m_Desc.size || size > m_Desc.size - offset || size == 0)
        return;
    if (size == m_Desc.size || !m_Data)
        AcquireIdleData(m_Desc.size);
    else if (m_Data->IsInUse() && GetGLCaps().hasCopyBuffer)
    {
        // The old buffer is taken out first, or AcquireIdleData would release it before it is
        // copied. Writing 100 bytes at offset 200 of 1000 copies all 1000 and then replaces 200 to
        // 299.
        DataBufferGLES* const old = std::exchange(m_Data, nullptr);
        AcquireIdleData(m_Desc.size).CopyFrom(*old, 0, 0, m_Desc.size);
        old->Release();
    }
    m_Data->Upload(offset, size, data);
}

void* BufferGLES::BeginWrite(size_t offset, size_t size)
{
    if (offset > m_Desc.size)
        return nullptr;
    // Too large a size is cut down as well: of 256 bytes, offset 200 leaves 56.
    if (size == 0 || size > m_Desc.size - offset)
        size = m_Desc.size - offset;
    m_WriteOffset = offset;
    m_IsMapped = GetGLCaps().hasMapBufferRange;
    if (!m_IsMapped)
    {
        if (m_Staging.size() < m_Desc.size)
            m_Staging.resize_uninitialized(m_Desc.size);
        return m_Staging.data() + offset;
    }

    // Only what is written is flushed, and nobody waits: the GPU never reads there yet.
    GLbitfield access = GL_MAP_WRITE_BIT | GL_MAP_FLUSH_EXPLICIT_BIT | GL_MAP_UNSYNCHRONIZED_BIT;
    switch (m_Desc.mode)
    {
    case kGfxBufferModeDiscard:
        AcquireIdleData(m_Desc.size);
        access |= GL_MAP_INVALIDATE_RANGE_BIT;
        break;
    case kGfxBufferModeAppend:
        // Offset 0 begins a new round in idle storage. Later writes stay in the same buffer, so
        // the caller must go on behind the bytes already written.
        if (offset == 0 || !m_Data)
            AcquireIdleData(m_Desc.size);
        if (GetGLCaps().isIntel)
            access |= GL_MAP_INVALIDATE_RANGE_BIT;
        break;
    // This stays in the same buffer even while it is in use, so the caller has to keep away from
    // what the GPU reads.
    case kGfxBufferModeInPlace:
        if (!m_Data)
            AcquireIdleData(m_Desc.size);
        break;
    default:
        m_IsMapped = false;
        return nullptr;
    }
    void* const place = m_Data->Map(offset, size, access);
    m_IsMapped = place != nullptr;
    return place;
}

void BufferGLES::EndWrite(size_t bytesWritten)
{
    if (std::exchange(m_IsMapped, false))
    {
        // The range counts from the start of the mapping: after BeginWrite at offset 200, 40
        // written bytes flush 200 to 239.
        m_Data->FlushMappedRange(0, bytesWritten);
        m_Data->Unmap();
        return;
    }
    if (m_Staging.empty())
        return;
    Upload(m_Staging.data() + m_WriteOffset, bytesWritten, m_WriteOffset);
    // The other modes keep the staging memory for their next write.
    if (m_Desc.mode == kGfxBufferModeImmutable)
        m_Staging.clear_dealloc();
}
