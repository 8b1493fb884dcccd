#pragma once

#include "Runtime/GfxDevice/GfxResourceID.h"

#include <cstddef>

/// The uses of a buffer, as bits.
enum GfxBufferTarget : uint32_t
{
    kGfxBufferVertex = 1 << 0,
    kGfxBufferIndex = 1 << 1,
    kGfxBufferSurface = 1 << 2,    ///< holds positions, normals or tangents, on devices that want to know
    kGfxBufferCopyTarget = 1 << 3, ///< other buffers are copied into it
    kGfxBufferStructured = 1 << 4,
    kGfxBufferRaw = 1 << 5,
    kGfxBufferAppend = 1 << 6,  ///< with a hidden counter
    kGfxBufferCounter = 1 << 7, ///< with a hidden counter
    kGfxBufferIndirectArguments = 1 << 8,
    kGfxBufferConstant = 1 << 9,

    kGfxBufferComputeMask = 0x5F0
};

/// How a buffer is written.
enum GfxBufferMode : uint32_t
{
    kGfxBufferModeImmutable, ///< rarely, if ever
    kGfxBufferModeDiscard,   ///< whole, again and again
    kGfxBufferModeAppend,    ///< bit by bit, where the device does not read yet
    kGfxBufferModeInPlace = 4
};

struct GfxBufferDesc
{
    size_t size = 0;     ///< in bytes
    uint32_t stride = 0; ///< from one element to the next
    uint32_t target = 0; ///< GfxBufferTarget bits
    GfxBufferMode mode = kGfxBufferModeImmutable;
    bool isNotCounted = false; ///< left out of the buffer statistics
    GfxBufferID id = kNoGfxBufferID;
};

/// A buffer of the device: made by GfxDevice::CreateBuffer, and gone with DeleteBuffer.
class GfxBuffer
{
public:
    explicit GfxBuffer(const GfxBufferDesc& desc) : m_Desc(desc) {}
    GfxBuffer(const GfxBuffer&) = delete;
    virtual ~GfxBuffer() = default;

    const GfxBufferDesc& GetDesc() const { return m_Desc; }

    /// Whether the device may still read it. `isCompleted` tells whether it is done with the last use.
    virtual bool IsBusy(bool& isCompleted)
    {
        isCompleted = true;
        return false;
    }

    /// A write that has begun on the client device, and that the render thread finishes.
    struct StagedWrite
    {
        void* data = nullptr;
        size_t offset = 0;
        size_t size = 0;
        bool isMapped = false; ///< the data is the device's own memory
    };
    StagedWrite stagedWrite;

protected:
    GfxBufferDesc m_Desc;
};

/// Returns kNoGfxBufferID for null.
inline GfxBufferID GetBufferID(const GfxBuffer* buffer)
{
    return buffer ? buffer->GetDesc().id : kNoGfxBufferID;
}

/// A piece of data and where it goes in a buffer.
struct GfxBufferRange
{
    uint32_t offset;
    uint32_t size;
    const void* data;
};
