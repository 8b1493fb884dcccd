/*
 * Maps texture and buffer numbers to 64-bit values, and hands out those numbers. The tables are
 * paged and accessed through atomics without a lock, while each pool guards its lists with a
 * mutex. A freed number does not return as it was: Free moves the count above its place on by one,
 * keeps the result in m_NextIDs and queues it for Allocate, so IsFreed can tell an old number from
 * its successor at the same place.
 */
#include "Runtime/GfxDevice/ResourceIDTable.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/Assert.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Logging/LogEntry.h"

#include <cstring>

ResourceIDTable s_TextureResources;
ResourceIDTable s_BufferResources;

bool ResourceIDTable::CheckRange(const char* operation, uint32_t id)
{
    if (id <= kMaxGfxResourceID)
        return true;
    LogError("Resource ID out of range in %s: %u (max is %u)", operation, id, kMaxGfxResourceID);
    return false;
}

void ResourceIDTable::SetResource(uint32_t id, uint64_t value)
{
    if (id != 0 && CheckRange("SetResource", id))
        GetOrCreatePage(id / kPageSize)[id % kPageSize].store(value, std::memory_order_release);
}

uint64_t ResourceIDTable::GetResource(uint32_t id) const
{
    // Zero stands for no resource, and a page that was never written to gives the same answer
    // without being created.
    if (id == 0 || !CheckRange("GetResource", id))
        return 0;
    const std::atomic<uint64_t>* page = m_Pages[id / kPageSize].load(std::memory_order_acquire);
    return page ? page[id % kPageSize].load(std::memory_order_acquire) : 0;
}

void ResourceIDTable::ForgetResource(uint32_t id, uint64_t value)
{
    // The exchange clears the entry only while it still holds value, so a newer one set by another
    // thread after the check survives. A match on a non-zero value also means that the page
    // exists.
    if (GetResource(id) == value)
        m_Pages[id / kPageSize].load(std::memory_order_acquire)[id % kPageSize].compare_exchange_strong(value, 0);
}

std::atomic<uint64_t>* ResourceIDTable::GetOrCreatePage(uint32_t index)
{
    std::atomic<uint64_t>* page = m_Pages[index].load(std::memory_order_acquire);
    if (page)
        return page;
    void* memory = AllocateWithLabel(kPageSize * sizeof(uint64_t), 64, kMemGfxDevice);
    // Zeroed before it is published, since readers take zero as no resource.
    auto* created = static_cast<std::atomic<uint64_t>*>(memset(memory, 0, kPageSize * sizeof(uint64_t)));
    // On failure the exchange loads the other thread's page into page, which the last line
    // returns.
    if (m_Pages[index].compare_exchange_strong(page, created, std::memory_order_acq_rel))
        return created;
    FreeWithLabel(memory, kMemGfxDevice); // another thread was quicker
    return page;
}

void ResourceIDTable::Clear()
{
    // Other threads must be done with the table, as they could still hold a pointer to a page.
    for (std::atomic<std::atomic<uint64_t>*>& page : m_Pages)
        FreeWithLabel(page.exchange(nullptr), kMemGfxDevice);
}

void SwapTextureResources(TextureID a, TextureID b)
{
    const uint64_t resource = s_TextureResources.GetResource(GetResourcePlace(a));
    s_TextureResources.SetResource(GetResourcePlace(a), s_TextureResources.GetResource(GetResourcePlace(b)));
    s_TextureResources.SetResource(GetResourcePlace(b), resource);
}

namespace
{
/// Gives each number to a single resource: see ResourceIDTable.h.
class GfxResourceIDPool
{
public:
    explicit GfxResourceIDPool(uint32_t firstPlace) : m_FirstPlace(firstPlace), m_NextPlace(firstPlace) {}

    uint32_t Allocate()
    {
        Mutex::AutoLock lock(m_Mutex);
        if (m_Free.empty() && m_NextPlace > kMaxGfxResourceID)
            m_Free.swap(m_WornOut);
        // With both lists empty and no fresh place left, this gives kMaxGfxResourceID + 1 without
        // advancing, a number that CheckRange refuses.
        if (m_Free.empty())
            return m_NextPlace > kMaxGfxResourceID ? m_NextPlace : m_NextPlace++;
        const uint32_t id = m_Free.back();
        m_Free.pop_back();
        return id;
    }
    void Free(uint32_t id)
    {
        const uint32_t place = GetResourcePlace(id);
        if (place == 0 || place > kMaxGfxResourceID)
            return;
        Mutex::AutoLock lock(m_Mutex);
        Assert(!IsFreed(id), "each resource number is freed once");
        // If kMaxGfxResourceID were 0xFFFFF, 5 would become 0x100005, and 0x7FF00005 would come
        // round to 5, which equals its place and so goes to m_WornOut.
        const uint32_t next = (id + kMaxGfxResourceID + 1) & kLastID;
        m_NextIDs.SetResource(place, next);
        (next == place ? m_WornOut : m_Free).push_back(next);
    }
    bool IsFreed(uint32_t id) const
    {
        // Zero means that nothing at this place has been freed yet; equality means that id is the
        // current number there.
        const uint64_t next = m_NextIDs.GetResource(GetResourcePlace(id));
        return next != 0 && next != id;
    }
    /// Gives back the memory, unless somebody still has a number.
    void Cleanup()
    {
        Mutex::AutoLock lock(m_Mutex);
        // Every place handed out must be back: with m_FirstPlace 11 and m_NextPlace 14, three
        // numbers have to be waiting.
        if (m_Free.size() + m_WornOut.size() != m_NextPlace - m_FirstPlace)
            return;
        m_Free.clear_dealloc();
        m_WornOut.clear_dealloc();
        m_NextIDs.Clear();
        m_NextPlace = m_FirstPlace;
    }

private:
    static constexpr uint32_t kLastID = 0x7FFFFFFF;

    const uint32_t m_FirstPlace;
    Mutex m_Mutex;
    dynamic_array<uint32_t> m_Free{kMemGfxDevice};
    /// Their count has come round. They wait until all other places have been used as often.
    dynamic_array<uint32_t> m_WornOut{kMemGfxDevice};
    ResourceIDTable m_NextIDs; ///< by the place, once a resource there has gone: the number of the one after it
    uint32_t m_NextPlace;
};

// The first ten textures belong to the devices.
GfxResourceIDPool& GetTextureIDs()
{
    static GfxResourceIDPool pool(11);
    return pool;
}

GfxResourceIDPool& GetBufferIDs()
{
    // Starts at 1 because the tables take 0 as no resource.
    static GfxResourceIDPool pool(1);
    return pool;
}

InitializeCleanupRecord s_CleanupPools(nullptr,
                                       [](void*)
                                       {
                                           GetTextureIDs().Cleanup();
                                           GetBufferIDs().Cleanup();
                                       });
} // namespace

TextureID CreateTextureID()
{
    return TextureID(GetTextureIDs().Allocate());
}

void FreeTextureID(TextureID id)
{
    GetTextureIDs().Free(id);
}

bool IsFreedTextureID(TextureID id)
{
    return GetTextureIDs().IsFreed(id);
}

GfxBufferID AllocateGfxResourceID()
{
    return GfxBufferID(GetBufferIDs().Allocate());
}

void FreeGfxResourceID(GfxBufferID id)
{
    GetBufferIDs().Free(id);
}

bool IsFreedGfxResourceID(GfxBufferID id)
{
    return GetBufferIDs().IsFreed(id);
}
