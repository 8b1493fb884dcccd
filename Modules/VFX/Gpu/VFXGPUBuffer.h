#pragma once

#include "Modules/VFX/Data/VisualEffectInfo.h"
#include "Runtime/Graphics/GraphicsBuffer.h"

#include <memory>

/// Drops a reference, and gives the device its buffer back though scripts or commands may still know it.
struct GraphicsBufferDeleter
{
    void operator()(GraphicsBuffer* buffer) const
    {
        buffer->ReleaseDeviceBuffer();
        buffer->Release();
    }
};
using OwnedGraphicsBuffer = std::unique_ptr<GraphicsBuffer, GraphicsBufferDeleter>;

/// Makes a buffer. Returns null for no elements and, with an error in the log, for more than the device can have.
/// `target` are GfxBufferTarget bits.
OwnedGraphicsBuffer CreateVFXGraphicsBuffer(uint64_t count, uint32_t stride, uint32_t target);

/// A buffer on the graphics device as the asset describes it, for all effects of a batch. Main thread only.
class VFXGPUBuffer
{
public:
    /// Makes room for so many effects.
    void Initialize(const VFXGPUBufferDesc& desc, uint32_t effectCount);
    /// Makes a new buffer, without the old contents. There is none for 0 elements, nor for more than the device can
    /// have.
    void Resize(uint64_t count);
    void Release() { m_Buffer.reset(); }

    GraphicsBuffer* GetBuffer() const { return m_Buffer.get(); }
    GfxBufferID GetBufferID() const { return m_Buffer ? m_Buffer->GetBufferID() : kNoGfxBufferID; }
    uint32_t GetStride() const { return m_Stride; }
    uint64_t GetSizeInBytes() const { return m_Buffer ? m_Buffer->GetCount() * m_Buffer->GetStride() : 0; }

private:
    uint32_t m_Target = 0;
    uint32_t m_Stride = 0;
    OwnedGraphicsBuffer m_Buffer;
};
