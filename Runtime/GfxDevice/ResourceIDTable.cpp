#include "Runtime/GfxDevice/ResourceIDTable.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Core/SlotAllocator.h"
#include "Runtime/Logging/LogEntry.h"

#include <cstring>
#include <optional>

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
    if (id == 0 || !CheckRange("GetResource", id))
        return 0;
    const std::atomic<uint64_t>* page = m_Pages[id / kPageSize].load(std::memory_order_acquire);
    return page ? page[id % kPageSize].load(std::memory_order_acquire) : 0;
}

void ResourceIDTable::ForgetResource(uint32_t id, uint64_t value)
{
    if (GetResource(id) == value)
        m_Pages[id / kPageSize].load(std::memory_order_acquire)[id % kPageSize].compare_exchange_strong(value, 0);
}

std::atomic<uint64_t>* ResourceIDTable::GetOrCreatePage(uint32_t index)
{
    std::atomic<uint64_t>* page = m_Pages[index].load(std::memory_order_acquire);
    if (page)
        return page;
    void* memory = AllocateWithLabel(kPageSize * sizeof(uint64_t), 64, kMemGfxDevice);
    auto* created = static_cast<std::atomic<uint64_t>*>(memset(memory, 0, kPageSize * sizeof(uint64_t)));
    if (m_Pages[index].compare_exchange_strong(page, created, std::memory_order_acq_rel))
        return created;
    FreeWithLabel(memory, kMemGfxDevice); // another thread was quicker
    return page;
}

void ResourceIDTable::Clear()
{
    for (std::atomic<std::atomic<uint64_t>*>& page : m_Pages)
        FreeWithLabel(page.exchange(nullptr), kMemGfxDevice);
}

void SwapTextureResources(TextureID a, TextureID b)
{
    const uint64_t resource = s_TextureResources.GetResource(a);
    s_TextureResources.SetResource(a, s_TextureResources.GetResource(b));
    s_TextureResources.SetResource(b, resource);
}

namespace
{
class GfxResourceIDPool
{
public:
    explicit GfxResourceIDPool(uint32_t base) : m_Base(base) {}

    uint32_t Allocate()
    {
        Mutex::AutoLock lock(m_Mutex);
        return m_Base + m_Slots->Allocate();
    }
    void Free(uint32_t id)
    {
        if (id == 0)
            return;
        Mutex::AutoLock lock(m_Mutex);
        m_Slots->Free(id - m_Base);
    }
    /// Gives back the memory, unless somebody still has a number.
    void Cleanup()
    {
        Mutex::AutoLock lock(m_Mutex);
        if (m_Slots->GetLiveCount() == 0)
            m_Slots.emplace();
    }

private:
    Mutex m_Mutex;
    std::optional<SlotAllocator> m_Slots{std::in_place};
    const uint32_t m_Base;
};

// The first ten textures belong to the devices.
GfxResourceIDPool& GetTextureIDs()
{
    static GfxResourceIDPool pool(11);
    return pool;
}

GfxResourceIDPool& GetBufferIDs()
{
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

GfxBufferID AllocateGfxResourceID()
{
    return GfxBufferID(GetBufferIDs().Allocate());
}

void FreeGfxResourceID(GfxBufferID id)
{
    GetBufferIDs().Free(id);
}
