#pragma once

#include "Host/Gpu/Heap.h"

#include <map>
#include <mutex>

namespace Host::Gpu
{
class SoftwareDevice;
class SoftwareHeap;

/// Some memory, full of zeros at first: a piece of a heap, or a block of its own. It lives as long as this object, but
/// a heap may give it to others before.
class Memory
{
public:
    Memory() = default;
    explicit Memory(uint64_t size);
    Memory(SoftwareHeap& heap, uint64_t offset);
    Memory(Memory&& other) noexcept;
    Memory& operator=(Memory other) noexcept;
    ~Memory();

    char* Get() const { return m_Data; }
    void GiveBackToHeap();

private:
    char* m_Data = nullptr;
    SoftwareHeap* m_Heap = nullptr; // whose the data are; the resource holds it
    uint64_t m_Offset = 0;
    bool m_IsGivenBack = false;
};

/// One block of memory. Resources take the first place that is large enough. A sparse one only counts tiles: its
/// textures have memory of their own.
class SoftwareHeap final : public Heap
{
public:
    SoftwareHeap(SoftwareDevice& device, const HeapDescriptor& descriptor);

    uint64_t GetUsedSize() const override;
    uint64_t GetMaxAvailableSize(uint64_t alignment) const override;
    Ref<Buffer> NewBuffer(uint64_t length, ResourceOptions options) override;
    Ref<Texture> NewTexture(const TextureDescriptor& descriptor) override;

    char* GetData() const { return m_Memory.Get(); }
    void Free(uint64_t offset);

    /// Takes so many tiles for sparse textures, or gives them back. Returns false when there are not enough left.
    bool TakeTiles(int64_t count);

private:
    /// Takes a piece. It is empty when there is no room.
    Memory Allocate(SizeAndAlign need);

    const Ref<SoftwareDevice> m_Device;
    const Memory m_Memory;
    mutable std::mutex m_Mutex;          // guards what follows
    std::map<uint64_t, uint64_t> m_Used; // offset → size
    int64_t m_UsedTiles = 0;
};
} // namespace Host::Gpu
