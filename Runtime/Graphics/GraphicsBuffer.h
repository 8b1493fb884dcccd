#pragma once

#include "Runtime/GfxDevice/GfxBuffer.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Mono/ScriptingException.h"

class SharedMeshRenderingData;

/// A buffer of the graphics device as scripts hold it: a number of elements of one size.
///
///     GraphicsBuffer buffer(particleCount, sizeof(Particle), kGfxBufferStructured, kGfxBufferModeImmutable);
///     buffer.SetData(particles, particleCount * sizeof(Particle), 0);
///
/// On a device that can't have such a buffer the object is there, but not valid: it ignores all data.
///
/// A script's object holds one reference, and so does each visual effect that has the buffer as a value. When the
/// script destroys its buffer, the others are left with one that is not valid. Main thread only, except for the
/// references.
class GraphicsBuffer final : public SharedObject
{
public:
    GraphicsBuffer(uint64_t count, uint64_t stride, uint32_t target, GfxBufferMode mode,
                   MemLabelId label = kMemUtility);
    ~GraphicsBuffer() override { ReleaseDeviceBuffer(); }
    /// Gives the device its buffer back now, even if there are still references.
    void ReleaseDeviceBuffer();

    /// Wraps one of a mesh's vertex buffers, or its index buffer for -1. Takes over the caller's reference; becomes
    /// invalid once nobody else has one.
    static GraphicsBuffer WrapMeshBuffer(SharedMeshRenderingData& mesh, int32_t stream);
    /// Wraps a buffer that stays its owner's.
    static GraphicsBuffer WrapExternalBuffer(GfxBuffer& buffer) { return GraphicsBuffer(buffer, nullptr); }

    bool IsValid() const;
    uint64_t GetCount() const { return m_Count; }
    uint64_t GetStride() const { return m_Stride; }
    uint32_t GetTarget() const { return m_Target; }
    GfxBufferMode GetMode() const { return m_Mode; }
    GfxBufferID GetBufferID() const { return m_BufferID; }

    // Sizes and offsets are in bytes, and lie within the buffer: see ValidateDataRange.

    void SetData(const void* source, size_t size, size_t offset);
    void GetData(void* destination, size_t size, size_t offset) const;
    /// Where to write, or null when the device has nothing to write into.
    void* BeginWrite(size_t offset, size_t size);
    void EndWrite(size_t bytesWritten);

    /// Append and counter buffers have a hidden counter.
    bool HasCounter() const { return (m_Target & (kGfxBufferAppend | kGfxBufferCounter)) != 0; }
    void SetCounterValue(uint32_t value);
    /// Writes the source's counter into the destination.
    static void CopyCount(const GraphicsBuffer& source, const GraphicsBuffer& destination, uint32_t offset);

    /// Names the buffer for tools that show the device's buffers.
    void SetName(const char* name);
    void* GetNativeBufferPtr() const;

    /// The size of the elements that a script wants to copy from or to the place of `firstElement`, in elements of its
    /// own size. 0, with an exception, when they don't fit the buffer and its elements. `operation` begins the message.
    size_t ValidateDataRange(uint64_t firstElement, uint64_t elementCount, uint64_t elementSize, const char* operation,
                             ScriptingExceptionPtr* exception) const;

private:
    GraphicsBuffer(GfxBuffer& buffer, SharedMeshRenderingData* mesh);

    const uint64_t m_Count;
    const uint64_t m_Stride;
    const uint32_t m_Target;
    const GfxBufferMode m_Mode;
    GfxBufferID m_BufferID = kNoGfxBufferID;
    GfxBuffer* m_Buffer = nullptr;
    SharedMeshRenderingData* m_SharedMeshBuffers = nullptr;
    bool m_IsExternal = false;
};

/// Returns kNoGfxBufferID for null.
inline GfxBufferID GetBufferID(const GraphicsBuffer* buffer)
{
    return buffer ? buffer->GetBufferID() : kNoGfxBufferID;
}

/// Some kinds of buffers need compute shaders.
bool IsGraphicsBufferTargetSupported(uint32_t target);
/// Translates the bits by which scripts tell the kinds of their older buffer class.
uint32_t ComputeBufferTypeToTarget(uint32_t type);
