/*
 * Keeps a fixed set of slots through which tile requests pass from the kit to scripts and back.
 * QueueRequest takes a slot from the free list, PopRequests hands it to a script as a handle,
 * UpdateRequestState ends the request, and ReleaseRequest puts the slot back on the list.
 * Completed tiles of the graphics device take a detour through a TextureStackCompletions, whose
 * Complete ends them later. A handle is good while its generation equals that of its slot. The
 * static calls lock the living pools first and the pool second.
 */
#include "Modules/VirtualTexturing/Procedural/ProceduralRequestPool.h"

#include "Modules/VirtualTexturing/Gpu/GraphineGfxDevice.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/HashSet.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

using namespace TileKit;

namespace
{
constexpr char kInvalidSlot[] = "TexturStackHandle has invalid state. Internal error.";
constexpr char kExpiredUpdate[] =
    "Trying to update a request handle but it has an expired lifetime (already completed?)";

/// Scripts may come with handles of pools that have gone. Nobody frees one while the lock is held.
struct LivingPools
{
    Mutex mutex;
    core::hash_set<ProceduralRequestPool*> pools{kMemVirtualTexturing};
};
LivingPools& GetLivingPools()
{
    static LivingPools s_Pools;
    return s_Pools;
}

void Raise(ScriptingExceptionPtr* exception, const char* message)
{
    *exception = CreateInvalidOperationException(message);
}
} // namespace

ProceduralRequestPool::ProceduralRequestPool(uint32_t slotCount, bool isMadeOnGpu) : m_IsMadeOnGpu(isMadeOnGpu)
{
    m_Slots.resize(slotCount);
    // Chains the free slots by index: with 3 slots the states are 1, 2 and 3, and 3, being no
    // valid index, ends the list. There must be fewer than 0x10000 slots, or a link could look
    // like a request state.
    for (uint32_t i = 0; i < slotCount; ++i)
        m_Slots[i].state = i + 1;
    LivingPools& living = GetLivingPools();
    const Mutex::AutoLock lock(living.mutex);
    living.pools.insert(this);
}

ProceduralRequestPool::~ProceduralRequestPool()
{
    GetLivingPools().pools.erase(this);
}

void ProceduralRequestPool::MarkDeleted()
{
    const Mutex::AutoLock lock(m_Mutex);
    m_IsDeleted = true;
    // Ends all open requests, so that ReleaseRequest can take them back. The references of handles
    // that scripts still have are not dropped.
    for (Slot& slot : m_Slots)
        if (slot.state == kRequestRequested || slot.state == kRequestProcessing)
            slot.state = kRequestComplete;
}

void ProceduralRequestPool::Release()
{
    // Keeps the static calls from finding this pool while it is being freed.
    const Mutex::AutoLock living(GetLivingPools().mutex);
    m_Mutex.Lock();
    const bool isLast = --m_References == 0;
    // The mutex is part of the pool, so it has to be unlocked before the destructor runs.
    m_Mutex.Unlock();
    if (isLast)
    {
        this->~ProceduralRequestPool();
        FreeWithLabel(this, kMemVirtualTexturing);
    }
    else
        LogError("Procedural TextureStack is beeing destroyed with outstanding references! All request must have been "
                 "completed before destroying the object. Leaking callbacks...");
}

// --- Scripts ---

int32_t ProceduralRequestPool::PopRequests(RequestHandlePayload* handles, int32_t maxCount,
                                           ScriptingExceptionPtr* exception)
{
    const Mutex::AutoLock lock(m_Mutex);
    if (m_IsDeleted)
    {
        Raise(exception, "Trying to pop requests on a deleted TextureStack");
        return 0;
    }
    int32_t count = 0;
    // Requests go out in the order of their slots, not of their arrival. Those beyond maxCount
    // stay requested for the next call.
    for (uint32_t i = 0; i < m_Slots.size() && count < maxCount; ++i)
    {
        Slot& slot = m_Slots[i];
        if (slot.state != kRequestRequested)
            continue;
        slot.state = kRequestProcessing;
        // CanAbandonRequest compares this with the count of retired invalidations.
        slot.invalidations = uint32_t(m_IssuedInvalidations.load());
        ++m_References;
        handles[count++] = {int32_t(i), slot.generation, this};
    }
    return count;
}

/// Returns null with an error when no script has the request any more.
ProceduralRequestPool::Slot* ProceduralRequestPool::FindProcessing(int32_t index, uint32_t generation,
                                                                   const char*& error, const char* expired)
{
    // A negative index turns into a huge one, -1 into 4294967295, so one comparison covers both
    // ends.
    error = uint32_t(index) >= m_Slots.size() ? kInvalidSlot : nullptr;
    if (error)
        return nullptr;
    Slot& slot = m_Slots[uint32_t(index)];
    if (slot.generation == generation && slot.state == kRequestProcessing)
        return &slot;
    error = expired;
    return nullptr;
}

void ProceduralRequestPool::GetRequestParameters(const RequestHandlePayload& handle, void* parameters, int32_t index,
                                                 ScriptingExceptionPtr* exception)
{
    const Mutex::AutoLock living(GetLivingPools().mutex);
    // The handle's pointer may be stale, so it is only compared with the living pools here, and
    // not followed unless it is among them.
    ProceduralRequestPool* const pool = GetLivingPools().pools.contains(handle.pool) ? handle.pool : nullptr;
    const Mutex::AutoLock lock(pool ? pool->m_Mutex : GetLivingPools().mutex);
    if (!pool || pool->m_IsDeleted)
        return Raise(exception, "Trying to get a request on a deleted TextureStack");
    const char* error = nullptr;
    const Slot* const slot =
        pool->FindProcessing(handle.slot, handle.generation, error,
                             "Trying to get a request but the handle has an expired lifetime (already completed?)");
    if (!slot)
        return Raise(exception, error);
    if (pool->m_IsMadeOnGpu)
        pool->Fill(slot->request, static_cast<GPUTextureStackRequestParameters*>(parameters)[index]);
    else
        pool->Fill(slot->request, static_cast<CPUTextureStackRequestParameters*>(parameters)[index]);
}

static void FillHead(const TileRequest& request, TextureStackRequestParameters& parameters)
{
    parameters = {int32_t(request.level),     request.x, request.y, int32_t(request.width), int32_t(request.height),
                  int32_t(request.layerCount)};
}

void ProceduralRequestPool::Fill(const TileRequest& request, CPUTextureStackRequestParameters& parameters) const
{
    // Cleared first, so that layers past layerCount and buffers without data reach the script as
    // zeros.
    parameters = {};
    FillHead(request, parameters);
    const auto fill = [](const TileRequest::Buffer& from, CPUTextureStackRequestParameters::Buffer& to)
    {
        if (from.data)
            to = {from.rowBytes, from.size, from.data};
    };
    for (uint32_t i = 0; i < request.layerCount; ++i)
    {
        fill(request.layers[i].tile, parameters.layers[i].tile);
        fill(request.layers[i].nextMip, parameters.layers[i].nextMip);
    }
}

void ProceduralRequestPool::Fill(const TileRequest& request, GPUTextureStackRequestParameters& parameters) const
{
    constexpr int32_t kTexture = -2, kNone = -1;
    parameters = {};
    FillHead(request, parameters);
    // A layer without a texture stays zero, and so has the instanceID 0, which stands for no
    // object.
    for (uint32_t i = 0; i < request.layerCount; ++i)
        if (const TileRequest::Layer& layer = request.layers[i]; layer.texture)
            parameters.layers[i] = {.x = int32_t(layer.x),
                                    .y = int32_t(layer.y),
                                    .type = kTexture,
                                    .nameID = kNone,
                                    .instanceID = layer.texture->renderTexture,
                                    .face = kNone};
}

void ProceduralRequestPool::UpdateRequestState(const RequestHandlePayload& handle, uint32_t status,
                                               std::shared_ptr<TextureStackCompletions>* completions,
                                               ScriptingExceptionPtr* exception)
{
    const Mutex::AutoLock living(GetLivingPools().mutex);
    ProceduralRequestPool* const pool = GetLivingPools().pools.contains(handle.pool) ? handle.pool : nullptr;
    const Mutex::AutoLock lock(pool ? pool->m_Mutex : GetLivingPools().mutex);
    if (!pool || pool->m_IsDeleted)
        return Raise(exception, "Trying to update a request status on a deleted TextureStack");
    if (status != kRequestComplete && status != kRequestDropped)
    {
        *exception = CreateArgumentException("Invalid request state, you can only mark requests complete or dropped.");
        return;
    }
    const char* error = nullptr;
    Slot* const slot = pool->FindProcessing(handle.slot, handle.generation, error, kExpiredUpdate);
    if (!slot)
        return Raise(exception, error);
    if (status == kRequestComplete && pool->m_IsMadeOnGpu)
    {
        if (!completions)
        {
            *exception = CreateArgumentException(
                "The passed in commandbuffer cannot be null when completing GPU generation requests.");
            return;
        }
        // The slot stays in kRequestProcessing, but under a generation that the list gets and the
        // script doesn't. If the script's handle has 5, slot and list have 6: the handle has
        // expired, while Complete still finds the request, and then makes it 7. The script's
        // reference remains until Complete drops it, and Add takes another for the list.
        ++slot->generation;
        if (!*completions)
            *completions = std::make_shared<TextureStackCompletions>();
        (*completions)->Add({handle.slot, slot->generation, pool});
        return;
    }
    // Dropped requests end here at once even if the graphics device makes the tiles, since there
    // are no commands to wait for.
    slot->state = status;
    --pool->m_References;
    ++slot->generation;
}

// --- The kit ---

Result ProceduralRequestPool::QueueRequest(const TileRequest& request, void*& out)
{
    const Mutex::AutoLock lock(m_Mutex);
    if (m_FreeHead >= m_Slots.size())
        return kNotAvailable;
    Slot& slot = m_Slots[m_FreeHead];
    // The link to the next free slot has to be read before the request's state overwrites it.
    m_FreeHead = slot.state;
    slot = {kRequestRequested, slot.generation + 1, 0, request};
    if (m_IsDeleted)
        slot.state = kRequestDropped; // nobody will make it
    // The kit hands this address back in later calls. It stays valid because m_Slots gets its size
    // in the constructor and keeps it.
    out = &slot;
    return kOk;
}

bool ProceduralRequestPool::ReleaseRequest(void* pointer, bool& isValid)
{
    const Mutex::AutoLock lock(m_Mutex);
    Slot& slot = *static_cast<Slot*>(pointer);
    if (slot.state != kRequestComplete && slot.state != kRequestDropped)
        return false;
    if (slot.state == kRequestDropped)
        isValid = false;
    // The slot becomes the head of the free list and links to the old one: with head 4, freeing
    // slot 1 stores 4 in it and makes the head 1.
    slot.state = std::exchange(m_FreeHead, uint32_t(&slot - m_Slots.data()));
    return true;
}

bool ProceduralRequestPool::CanAbandonRequest(void* pointer)
{
    const Mutex::AutoLock lock(m_Mutex);
    const Slot& slot = *static_cast<const Slot*>(pointer);
    // Say 2 invalidations had been issued when a script took the request. Once 3 are retired, one
    // issued later has reached the render thread, and the tile needn't be waited for; with 2
    // retired it still counts.
    if (slot.state == kRequestProcessing)
        return int32_t(slot.invalidations) < m_RetiredInvalidations;
    return slot.state != kRequestRequested;
}

// --- Tiles that command buffers make ---

TextureStackCompletions::TextureStackCompletions(const TextureStackCompletions& other)
{
    // Add takes a reference for each request, so that the copy can drop its own in Clear without
    // touching those of the other list.
    for (const RequestHandlePayload& request : other.m_Requests)
        Add(request);
}

void TextureStackCompletions::Add(const RequestHandlePayload& request)
{
    const Mutex::AutoLock lock(request.pool->m_Mutex);
    ++request.pool->m_References;
    m_Requests.push_back(request);
}

void TextureStackCompletions::Clear()
{
    // Drops only the references of the list. A count that reaches zero here frees nothing, as just
    // Release does that.
    for (const RequestHandlePayload& request : m_Requests)
    {
        const Mutex::AutoLock lock(request.pool->m_Mutex);
        --request.pool->m_References;
    }
    m_Requests.clear();
}

void TextureStackCompletions::Complete()
{
    // The requests stay in the list and hold their pools until Clear. If a copy of the list has
    // completed a request before, or its stack was marked as deleted meanwhile, the slot no longer
    // matches, and the error is logged.
    for (const RequestHandlePayload& request : m_Requests)
    {
        ProceduralRequestPool& pool = *request.pool;
        const Mutex::AutoLock lock(pool.m_Mutex);
        const char* error = nullptr;
        ProceduralRequestPool::Slot* const slot =
            pool.FindProcessing(request.slot, request.generation, error, kExpiredUpdate);
        if (!slot)
        {
            LogErrorObject(-1, "%s", error); // others' tiles are complete all the same
            continue;
        }
        slot->state = kRequestComplete;
        // This is the reference that PopRequests took for the script, not the one of the list.
        --pool.m_References;
        ++slot->generation;
    }
}
