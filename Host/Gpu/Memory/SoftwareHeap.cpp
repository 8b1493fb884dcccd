/*
 * Hands out blocks of memory and pieces of heaps, and builds buffers and textures in them. A heap
 * keeps a map of the pieces in use, sorted by offset. Allocate enters a piece there, and the
 * Memory that it returns takes it out again when it dies or is given back early. Sparse heaps have
 * no room for resources and only count tiles. One mutex guards both the map and the count.
 */
#include "Host/Gpu/Memory/SoftwareHeap.h"

#include "Host/Gpu/Commands/CallLog.h"
#include "Host/Gpu/Memory/SoftwareBuffer.h"
#include "Host/Gpu/Memory/SoftwareTexture.h"
#include "Host/Gpu/SoftwareDevice.h"

#include <cstdlib>

namespace Host::Gpu
{
// At least 1 byte is asked for, so that an empty block can have a pointer, too: callers use Get to
// test whether there is memory.
Memory::Memory(uint64_t size) : m_Data(static_cast<char*>(calloc(std::max<uint64_t>(size, 1), 1))) {}

Memory::Memory(SoftwareHeap& heap, uint64_t offset) : m_Data(heap.GetData() + offset), m_Heap(&heap), m_Offset(offset)
{
}

// The other one keeps neither data nor heap, so its destructor releases nothing.
Memory::Memory(Memory&& other) noexcept
    : m_Data(std::exchange(other.m_Data, nullptr))
    , m_Heap(std::exchange(other.m_Heap, nullptr))
    , m_Offset(other.m_Offset)
    , m_IsGivenBack(other.m_IsGivenBack)
{
}

// The old memory ends up in the parameter, whose destructor releases it.
Memory& Memory::operator=(Memory other) noexcept
{
    std::swap(m_Data, other.m_Data);
    std::swap(m_Heap, other.m_Heap);
    std::swap(m_Offset, other.m_Offset);
    std::swap(m_IsGivenBack, other.m_IsGivenBack);
    return *this;
}

Memory::~Memory()
{
    if (m_Heap)
        GiveBackToHeap();
    else
        free(m_Data);
}

void Memory::GiveBackToHeap()
{
    // Only the first call frees. Afterwards the offset may belong to another resource, whose piece
    // a second Free would release.
    if (m_Heap && !std::exchange(m_IsGivenBack, true))
        m_Heap->Free(m_Offset);
}

static uint64_t AlignUp(uint64_t value, uint64_t alignment)
{
    return (value + alignment - 1) / alignment * alignment;
}

SoftwareHeap::SoftwareHeap(SoftwareDevice& device, const HeapDescriptor& descriptor)
    : Heap(descriptor), m_Device(&device), m_Memory(descriptor.type == HeapType::Sparse ? 0 : descriptor.size)
{
}

uint64_t SoftwareHeap::GetUsedSize() const
{
    const std::lock_guard lock(m_Mutex);
    uint64_t size = m_UsedTiles * m_Device->GetSparseTileSizeInBytes();
    for (const auto& [offset, length] : m_Used)
        size += length;
    return size;
}

uint64_t SoftwareHeap::GetMaxAvailableSize(uint64_t alignment) const
{
    const std::lock_guard lock(m_Mutex);
    uint64_t largest = 0;
    uint64_t begin = 0;
    const auto look = [&](uint64_t end)
    {
        // Alignment can eat up a gap, wholly or in part. With bytes 0 to 99 used in a heap of 256
        // and an alignment of 64, the last gap begins at 128 and has 128 bytes.
        const uint64_t aligned = AlignUp(begin, std::max<uint64_t>(alignment, 1));
        if (aligned < end)
            largest = std::max(largest, end - aligned);
    };
    for (const auto& [offset, length] : m_Used)
    {
        look(offset);
        begin = offset + length;
    }
    look(GetSize());
    return largest;
}

Memory SoftwareHeap::Allocate(SizeAndAlign need)
{
    const std::lock_guard lock(m_Mutex);
    uint64_t place = 0;
    for (const auto& [offset, length] : m_Used)
    {
        // The map goes up by offset, so this stops at the lowest gap that fits. If there is none,
        // place ends up behind the last piece.
        if (place + need.size <= offset)
            break;
        place = AlignUp(offset + length, need.align);
    }
    if (place + need.size > GetSize())
        return {};
    m_Used[place] = need.size;
    return Memory(*this, place);
}

void SoftwareHeap::Free(uint64_t offset)
{
    const std::lock_guard lock(m_Mutex);
    m_Used.erase(offset);
}

bool SoftwareHeap::TakeTiles(int64_t count)
{
    const std::lock_guard lock(m_Mutex);
    // Checking and counting under one lock keeps two threads from both taking the last tile.
    if ((m_UsedTiles + count) * m_Device->GetSparseTileSizeInBytes() > GetSize())
        return false;
    m_UsedTiles += count;
    return true;
}

Ref<Buffer> SoftwareHeap::NewBuffer(uint64_t length, ResourceOptions options)
{
    if (GetDescriptor().type == HeapType::Sparse ||
        GetStorageMode(options) != GetStorageMode(m_Descriptor.resourceOptions))
    {
        Fault("NewBuffer: the heap \"%s\" has another storage mode, or is sparse", label.c_str());
        return {};
    }
    Memory memory = Allocate(m_Device->GetHeapBufferSizeAndAlign(length, options));
    return memory.Get() ? new SoftwareBuffer(std::move(memory), length, options, this, false) : nullptr;
}

Ref<Texture> SoftwareHeap::NewTexture(const TextureDescriptor& descriptor)
{
    if (!SoftwareTexture::Check(*m_Device, descriptor))
        return {};
    if (GetStorageMode(descriptor.resourceOptions) != GetStorageMode(m_Descriptor.resourceOptions))
    {
        Fault("NewTexture: the heap \"%s\" has another storage mode", label.c_str());
        return {};
    }
    // The texture gets its full memory outside the heap; MapTiles takes the tiles later.
    if (m_Descriptor.type == HeapType::Sparse)
        return new SoftwareTexture(*m_Device, descriptor, Memory(SoftwareTexture::ComputeSize(descriptor)), this);
    Memory memory = Allocate(m_Device->GetHeapTextureSizeAndAlign(descriptor));
    return memory.Get() ? new SoftwareTexture(*m_Device, descriptor, std::move(memory), this) : nullptr;
}
} // namespace Host::Gpu
