#pragma once

#include "Host/Gpu/Resource.h"

namespace Host::Gpu
{
class Texture;
struct TextureDescriptor;

/// Bytes for vertices, indices, constants and whatever else shaders read and write.
///
///     memcpy(static_cast<char*>(buffer->GetContents()) + 64, values, 16);
///     if (buffer->GetStorageMode() == StorageMode::Managed)
///         buffer->DidModifyRange(64, 16);
///
/// What the GPU wrote into a managed buffer is seen after a BlitCommandEncoder's Synchronize has run.
class Buffer : public Resource
{
public:
    /// The bytes that the CPU reads and writes. Null for private buffers.
    void* GetContents() const { return m_Contents; }
    uint64_t GetLength() const { return m_Length; }

    /// Tells that the CPU has written there. Only managed buffers need it.
    virtual void DidModifyRange(uint64_t offset, uint64_t length) = 0;

    /// Makes a picture whose rows lie in this buffer. Both share the memory.
    virtual Ref<Texture> NewTexture(const TextureDescriptor& descriptor, uint64_t offset, uint64_t bytesPerRow) = 0;

protected:
    using Resource::Resource;

    void* m_Contents = nullptr;
    uint64_t m_Length = 0;
};
} // namespace Host::Gpu
