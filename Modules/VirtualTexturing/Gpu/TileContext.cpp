/*
 * Owns the tile sets and caches of the kit and drives them once a frame. ProcessFeedback turns a
 * feedback picture into wishes for each tile set. Tick then updates the caches, lets the tile sets
 * stream, hands finished tiles to the graphics device and brings the tables up to date. Objects
 * are made and destroyed only through the context, which unbinds a cache from its tile sets before
 * deleting it.
 */
#include "Modules/VirtualTexturing/Gpu/TileContext.h"

#include "Runtime/Allocator/Allocate.h"

#include <algorithm>

namespace TileKit
{
// Both are kept by reference and must outlive the context.
TileContext::TileContext(GpuDevice& device, ReadCallbacks& callbacks) : m_Device(device), m_ReadCallbacks(callbacks) {}

// Tile sets go first, as they are what the caches are bound to. Each call takes its object off the
// list, which ends the loops.
TileContext::~TileContext()
{
    while (!m_TileSets.empty())
        DestroyTileSet(m_TileSets.back());
    while (!m_CpuCaches.empty())
        DestroyCpuCache(m_CpuCaches.back());
    while (!m_GpuCaches.empty())
        DestroyGpuCache(m_GpuCaches.back());
}

Result TileContext::RegisterTranscoder(const Transcoder& transcoder)
{
    // Only the pointer is kept, so the transcoder must live as long as it is registered. A later
    // call replaces it.
    m_Transcoder = &transcoder;
    return kOk;
}

Result TileContext::RegisterGeneratorFactory(GeneratorFactory& factory)
{
    m_GeneratorFactory = &factory;
    return kOk;
}

void TileContext::SetDebugFlag(const FlagId& flag, bool value)
{
    if (flag == kDebugFlag)
        m_TellsOfTiles = value;
}

// --- Objects ---

template <class T>
static bool Remove(dynamic_array<T*>& objects, T* object)
{
    // The pointer is looked up before it is used, so one that isn't in the list is reported and
    // not deleted.
    if (!erase(objects, object))
        return false;
    DeleteWithLabel(object, kMemVirtualTexturing);
    return true;
}

// Takes over a tile set that has already been opened. If that failed, the tile set is deleted and
// the caller's pointer stays as it was.
Result TileContext::Add(TileSet* created, Result result, TileSet*& tileSet)
{
    m_TileSets.push_back(created);
    if (result == kOk)
        tileSet = created;
    else
        Remove(m_TileSets, created);
    return result;
}

Result TileContext::LoadTileSet(const char* path, TileSet*& tileSet)
{
    // A load that fails uses up its number, too, so the next tile set gets another.
    auto* const created = NewWithLabel<TileSet>(kMemVirtualTexturing, *this, m_NextId++);
    return Add(created, created->Open(path), tileSet);
}

Result TileContext::CreateProceduralTileSet(const ProceduralParams& params, TileSet*& tileSet)
{
    auto* const created = NewWithLabel<TileSet>(kMemVirtualTexturing, *this, m_NextId++);
    return Add(created, created->OpenProcedural(params), tileSet);
}

Result TileContext::DestroyTileSet(TileSet* tileSet)
{
    return Remove(m_TileSets, tileSet) ? kOk : kInvalid;
}

Result TileContext::CreateCpuCache(const CpuCacheParams& params, CpuCache*& cache)
{
    // Also keeps the division below from dividing by zero.
    if (params.pageSize == 0 || params.size < params.pageSize)
        return kInvalid;
    constexpr uint64_t kMostPages = 1 << 20; // no machine has memory for more
    if (params.size / params.pageSize > kMostPages)
        return kOutOfMemory;
    cache = m_CpuCaches.emplace_back(NewWithLabel<CpuCache>(kMemVirtualTexturing, params, m_ReadCallbacks));
    return kOk;
}

Result TileContext::DestroyCpuCache(CpuCache* cache)
{
    // Tile sets keep a pointer to their cache, so it has to be taken from them before the cache is
    // deleted.
    for (TileSet* const tileSet : m_TileSets)
        if (tileSet->GetCpuCache() == cache)
            tileSet->BindCpuCache(nullptr);
    return Remove(m_CpuCaches, cache) ? kOk : kInvalid;
}

Result TileContext::CreateGpuCache(const GpuCacheParams& params, GpuCache*& cache)
{
    const Result result = GpuCache::Create(params, m_Device, cache);
    if (result == kOk)
        m_GpuCaches.push_back(cache);
    return result;
}

Result TileContext::DestroyGpuCache(GpuCache* cache)
{
    // One cache can serve several layers and several tile sets, so all of them are looked at.
    for (TileSet* const tileSet : m_TileSets)
        for (uint32_t layer = 0; layer < tileSet->GetLayerCount(); ++layer)
            if (tileSet->GetGpuCache(layer) == cache)
                tileSet->BindGpuCache(layer, nullptr);
    return Remove(m_GpuCaches, cache) ? kOk : kInvalid;
}

// --- Streaming ---

void TileContext::ProcessFeedback(const Feedback& feedback)
{
    // Counts by the whole texel, which holds tile, level and tile set at once.
    core::hash_map<uint32_t, uint32_t> counts(kMemTempAlloc);
    for (uint32_t y = 0; y < feedback.height; ++y)
    {
        const auto* const row = reinterpret_cast<const uint32_t*>(static_cast<const uint8_t*>(feedback.data) +
                                                                  size_t(y) * feedback.rowBytes);
        for (uint32_t x = 0; x < feedback.width;)
        {
            // Neighbouring texels often show the same tile, so a run of equal ones costs a single
            // lookup: 7, 7, 7, 9 adds 3 and then 1.
            const uint32_t begin = x;
            while (x < feedback.width && row[x] == row[begin])
                ++x;
            // Dropping level 0 here is what allows the subtraction of one below.
            if (feedback.level.Get(row[begin]) != 0)
                counts[row[begin]] += x - begin;
        }
    }
    dynamic_array<TileSet::Wish> wishes(kMemTempAlloc);
    for (TileSet* const tileSet : m_TileSets)
    {
        wishes.clear();
        for (const auto& [texel, count] : counts)
            if (feedback.tileSet.Get(texel) == tileSet->GetFeedbackNumber())
                wishes.push_back(
                    {PackEntry(0, feedback.level.Get(texel) - 1, feedback.x.Get(texel), feedback.y.Get(texel)), count});
        // Also called when nothing matched, so a tile set that is out of sight gets an empty list.
        tileSet->SetWishes(wishes);
    }
}

// The order matters: the caches are updated before the tile sets stream from them, and the tables
// come last, after this frame's tiles have been handed to the device.
void TileContext::Tick()
{
    for (CpuCache* const cache : m_CpuCaches)
        cache->Update();
    for (GpuCache* const cache : m_GpuCaches)
        cache->BeginFrame();
    for (TileSet* const tileSet : m_TileSets)
        tileSet->Stream();
    Upload();
    for (TileSet* const tileSet : m_TileSets)
        tileSet->UpdateTable();
}

void TileContext::Upload()
{
    dynamic_array<TileSet*> waiting(kMemTempAlloc);
    // Begins with another tile set each frame. With three of them and m_FirstUpload at 4, the
    // order is 1, 2, 0. Without tile sets the loop doesn't run, so there is no division by zero.
    for (size_t i = 0; i < m_TileSets.size(); ++i)
        if (TileSet* const tileSet = m_TileSets[(i + m_FirstUpload) % m_TileSets.size()]; tileSet->HasUploads())
            waiting.push_back(tileSet);
    ++m_FirstUpload;
    if (waiting.empty())
        return;
    constexpr size_t kMostTileSets = 64;
    // Those beyond 64 wait for a later frame, when the changed order brings them forward.
    waiting.resize(std::min(waiting.size(), kMostTileSets));
    dynamic_array<UploadRequest> requests(waiting.size(), kMemTempAlloc);
    dynamic_array<uint32_t> allowances(waiting.size(), kMemTempAlloc);
    for (size_t i = 0; i < waiting.size(); ++i)
        waiting[i]->AddUploadRequest(requests[i]);
    // Requests and allowances share their indices with the waiting tile sets, so the lists must
    // stay in step.
    m_Device.GetUploadBudget(uint32_t(waiting.size()), requests.data(), allowances.data());
    // Collects the tiles of all tile sets, so that the device gets one call for tiles from memory
    // and one for copies.
    TileUploads uploads;
    for (size_t i = 0; i < waiting.size(); ++i)
        waiting[i]->Upload(allowances[i], uploads);
    if (!uploads.tiles.empty())
        m_Device.UploadTiledRectangles(uploads.tiles.data(), uint32_t(uploads.tiles.size()));
    if (!uploads.copies.empty())
        m_Device.UploadGPURectangles(uploads.copies.data(), uint32_t(uploads.copies.size()));
}
} // namespace TileKit
