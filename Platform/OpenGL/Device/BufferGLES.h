#pragma once

#include "Platform/OpenGL/State/DataBufferGLES.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GfxBuffer.h"

/// A buffer as the engine knows it. Its bytes lie in a buffer out of the pool, and move to another one when they change
/// while the GPU still reads them.
class BufferGLES final : public GfxBuffer
{
public:
    explicit BufferGLES(const GfxBufferDesc& desc);
    ~BufferGLES() override;

    bool IsBusy(bool& isCompleted) override;

    /// Returns null until something was written.
    DataBufferGLES* GetData() const { return m_Data; }
    GLuint GetName() const { return m_Data ? m_Data->GetName() : 0; }
    bool IsCompute() const { return (m_Desc.target & kGfxBufferComputeMask) != 0; }

    /// Makes the storage, with zeros where there are no data and shaders may read it.
    void Initialize(const void* data);
    /// Uploads a range. Bytes outside of it stay as they are.
    void Upload(const void* data, size_t size, size_t offset);

    // Returns null when the buffer cannot be written like this. A size of 0 reaches up to the end.
    void* BeginWrite(size_t offset, size_t size);
    void EndWrite(size_t bytesWritten);

    /// The ways in which shaders have used it. Only compute buffers have this.
    struct ComputeState
    {
        uint64_t writeSequence = 0; ///< see GLBarriers
        uint64_t counterWriteSequence = 0;
        int32_t counterSlot = -1; ///< in the device's buffer of counters, as long as it owns it
        int32_t counterBinding = -1;
        int32_t counterOffset = -1;
        TextureID textureView = kNoTextureID; ///< how typed reads see it
        GLuint viewedName = 0;                ///< what the view shows: the buffer's data may have moved since
    };
    ComputeState compute;
    DataBufferGLES* counter = nullptr; ///< how many elements a growing buffer has

private:
    /// A buffer that the GPU does not read. What was in it is lost.
    DataBufferGLES& AcquireIdleData(size_t size);

    const DataBufferUsage m_Usage;
    DataBufferGLES* m_Data = nullptr;
    dynamic_array<uint8_t> m_Staging{kMemGfxDevice}; ///< where GPUs without mapping are written to
    size_t m_WriteOffset = 0;
    bool m_IsMapped = false;
};

// All buffers of the device are of this class. They may be null.
inline BufferGLES* GetGLES(GfxBuffer* buffer)
{
    return static_cast<BufferGLES*>(buffer);
}
inline const BufferGLES* GetGLES(const GfxBuffer* buffer)
{
    return static_cast<const BufferGLES*>(buffer);
}

/// Notes that commands read the buffer, if there is one.
inline void RecordUse(const GfxBuffer* buffer)
{
    if (DataBufferGLES* const data = buffer ? GetGLES(buffer)->GetData() : nullptr)
        data->RecordUse();
}
