#pragma once

#include "Platform/Metal/Resources/MetalBufferSlice.h"
#include "Runtime/Core/String.h"
#include "Runtime/GfxDevice/FrameVersionedList.h"
#include "Runtime/GfxDevice/GfxBuffer.h"

#include <memory>
#include <optional>

/// A buffer as the engine knows it. Its bytes have versions, so that commands keep those that they were given with:
///
///     encoder->SetBuffer(Gpu::Stage::Vertex, buffer.GetSlice().buffer, buffer.GetSlice().offset, 0);
///     buffer.Write(data, size, offset); // a new version. What was not written is copied.
///
/// The GPU's own memory is filled by copies on the upload encoder, which run before the frame.
class GfxBufferMetal final : public GfxBuffer
{
public:
    explicit GfxBufferMetal(const GfxBufferDesc& desc);
    ~GfxBufferMetal() override;

    /// Gives the buffer memory. It can't be used before. Without data, its contents are undefined.
    void Initialize(const void* data);
    /// Names the buffer for debugging tools.
    void SetName(const char* name);

    bool IsBusy(bool& isCompleted) override;

    /// The memory for commands that are recorded now. It can change: ask for it each time.
    const MetalBufferSlice& GetSlice();
    /// Call it when the commands that were given the slice write into it.
    void MarkWrittenByGpu();

    // A word with the number of elements, which shaders count up and down
    Gpu::Buffer* GetCounter() const { return m_Counter; }
    /// Gives the buffer a counter, unless it has one.
    Gpu::Buffer* SetBufferCounterBuffer();
    void SetCounterValue(uint32_t value);
    void CopyCounterTo(GfxBufferMetal& destination, uint64_t offset) const;

    // For the CPU. A range that reaches beyond the end is refused.

    /// A size of 0 reaches up to the end.
    void* BeginWrite(uint64_t offset, uint64_t size);
    void EndWrite(uint64_t bytesWritten);
    void Write(const void* data, uint64_t size, uint64_t offset);
    /// Waits for the GPU, if it has written there. Leaves out what lies beyond the end.
    void Read(void* destination, uint64_t size, uint64_t offset);
    /// Copies the whole buffer.
    void CopyTo(GfxBufferMetal& destination);

    // Any thread may call these, for buffers that are written in place. They give null or false for others, and before
    // Initialize.
    void* BeginWriteInPlace(uint64_t offset, uint64_t size);
    bool EndWriteInPlace(uint64_t bytesWritten);

private:
    class SpareMemory;
    class Version;

    struct PendingWrite
    {
        MetalBufferSlice target;
        uint64_t offset;
        uint64_t size;
        bool isWholeDirty = false;      ///< the CPU has written outside of this range, too
        MetalBufferSlice staging;       ///< set if the CPU can't write into the target: the GPU copies from here
        MetalBufferSlice previous;      ///< the version before, from which the GPU must copy all other bytes
        bool isPreviousOfFrame = false; ///< the version before is written by commands of the same frame
    };

    Version* GetVersion() const;
    Version* AddVersion(const void* data);
    Gpu::Ref<Gpu::Buffer> NewStorage(uint64_t length) const;
    void Label(const MetalBufferSlice& storage) const;

    FrameVersionedList& m_Versions;
    Gpu::ResourceOptions m_Options = 0;
    std::shared_ptr<SpareMemory> m_SpareMemory; // of buffers that are written often
    Gpu::Ref<Gpu::Buffer> m_Counter;
    core::string m_Name;
    std::optional<PendingWrite> m_Write;
    uint64_t m_InPlaceOffset = 0;
};

/// All buffers of the device are of this class.
inline GfxBufferMetal* GetMetal(GfxBuffer* buffer)
{
    return static_cast<GfxBufferMetal*>(buffer);
}

/// Returns null when there is no such buffer.
GfxBufferMetal* FindMetalBuffer(GfxBufferID id);

/// Makes a plain buffer. Without bytes its contents are 0.
Gpu::Ref<Gpu::Buffer> NewMetalBuffer(const void* bytes, uint64_t length, Gpu::ResourceOptions options);
