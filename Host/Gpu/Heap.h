#pragma once

#include "Host/Gpu/Buffer.h"
#include "Host/Gpu/Texture.h"

namespace Host::Gpu
{
enum class HeapType : uint8_t
{
    Automatic,
    Sparse ///< for textures of which only some tiles have memory
};

struct HeapDescriptor
{
    HeapType type = HeapType::Automatic;
    uint64_t size = 0;
    ResourceOptions resourceOptions = kStorageModePrivate; ///< of all that it holds
};

struct SizeAndAlign
{
    uint64_t size;
    uint64_t align;
};

/// Memory that several buffers and textures are cut from. Any thread may ask.
class Heap : public Object
{
public:
    const HeapDescriptor& GetDescriptor() const { return m_Descriptor; }
    uint64_t GetSize() const { return m_Descriptor.size; }
    virtual uint64_t GetUsedSize() const = 0;
    /// The largest resource that it has room for.
    virtual uint64_t GetMaxAvailableSize(uint64_t alignment) const = 0;

    /// Returns null when there is no room, or when the options are not the heap's.
    virtual Ref<Buffer> NewBuffer(uint64_t length, ResourceOptions options) = 0;
    virtual Ref<Texture> NewTexture(const TextureDescriptor& descriptor) = 0;

protected:
    explicit Heap(const HeapDescriptor& descriptor) : m_Descriptor(descriptor) {}

    HeapDescriptor m_Descriptor;
};
} // namespace Host::Gpu
