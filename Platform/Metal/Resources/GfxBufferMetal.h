#pragma once

#include "Platform/Metal/Resources/MetalBufferSlice.h"
#include "Runtime/GfxDevice/GfxBuffer.h"

/// A buffer as the engine knows it. While the GPU still reads its bytes, writes go into a new version.
// Provisional: it has no memory yet.
class GfxBufferMetal final : public GfxBuffer
{
public:
    using GfxBuffer::GfxBuffer;

    /// One state of the bytes.
    struct Version
    {
        MetalBufferSlice storage;
        Gpu::Ref<Gpu::Buffer> counter; ///< a word with the number of elements, if it has one
        bool isWrittenByGpu = false;
    };
    /// What commands of the current sequence see. There is always one; its storage may be empty.
    Version& GetCurrentVersion() { return m_Version; }
    const MetalBufferSlice& GetSlice() { return GetCurrentVersion().storage; }

    /// Gives it a counter, unless it has one.
    void SetBufferCounterBuffer() {}

private:
    Version m_Version;
};

/// Null for none.
GfxBufferMetal* FindMetalBuffer(GfxBufferID id);

/// A plain one. Without bytes its contents are 0.
Gpu::Ref<Gpu::Buffer> NewMetalBuffer(const void* bytes, uint64_t length, Gpu::ResourceOptions options);
