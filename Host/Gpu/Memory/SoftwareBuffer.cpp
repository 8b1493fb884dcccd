/*
 * Keeps a buffer's bytes in host memory, in one copy or in two. With two, the CPU writes to its
 * own, DidModifyRange carries the named bytes to the GPU's, and ShowToCpu brings the whole buffer
 * back. With one, both sides share the memory and nothing is copied.
 */
#include "Host/Gpu/Memory/SoftwareBuffer.h"

#include "Host/Gpu/Commands/CallLog.h"
#include "Host/Gpu/Memory/SoftwareTexture.h"

#include <cstring>

namespace Host::Gpu
{
SoftwareBuffer::SoftwareBuffer(Memory memory, uint64_t length, ResourceOptions options, Heap* heap, bool hasTwoCopies)
    : Buffer(options, heap), m_Memory(std::move(memory)), m_CpuCopy(hasTwoCopies ? Memory(length) : Memory())
{
    m_Length = length;
    // Private buffers are given no pointer for the CPU here.
    if (GetStorageMode() != StorageMode::Private)
        m_Contents = hasTwoCopies ? m_CpuCopy.Get() : m_Memory.Get();
}

void SoftwareBuffer::DidModifyRange(uint64_t offset, uint64_t length)
{
    if (GetStorageMode() != StorageMode::Managed)
        return Fault("DidModifyRange: the buffer \"%s\" is not managed", label.c_str());
    if (!Contains(offset, length))
        return Fault("DidModifyRange: %lu bytes at %lu are not in the buffer \"%s\" of %lu", length, offset,
                     label.c_str(), m_Length);
    if (m_CpuCopy.Get())
        memcpy(m_Memory.Get() + offset, m_CpuCopy.Get() + offset, length);
}

void SoftwareBuffer::ShowToCpu()
{
    // Changes by the CPU that DidModifyRange was not told of are overwritten.
    if (m_CpuCopy.Get())
        memcpy(m_CpuCopy.Get(), m_Memory.Get(), m_Length);
}

Ref<Texture> SoftwareBuffer::NewTexture(const TextureDescriptor& descriptor, uint64_t offset, uint64_t bytesPerRow)
{
    return SoftwareTexture::NewLinear(*this, descriptor, offset, bytesPerRow);
}
} // namespace Host::Gpu
