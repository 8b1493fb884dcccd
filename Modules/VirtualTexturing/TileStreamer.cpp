/*
 * Drives the tile kit on the render thread: opens tile sets, gives them the CPU and GPU caches
 * that their tiles go into, and moves streaming on with each UpdateRT. The caller's id leads
 * through m_TileSets to the kit's object. A load that fails leaves no entry, so later calls with
 * that id must cope with finding nothing. CPU caches are made on demand and counted by their
 * users, whereas GPU caches come and go on request and are matched to layers. Textures and their
 * numbers are handed to m_Device before the kit call that needs them.
 */
#include "Modules/VirtualTexturing/TileStreamer.h"

#include "Modules/VirtualTexturing/Kit/VTKitCallbacks.h"
#include "Modules/VirtualTexturing/Procedural/ProceduralRequestPool.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <bit>

using namespace TileKit;

// As a 64-bit constant it widens the products it is used in: 4096 MiB would already overflow 32
// bits.
constexpr uint64_t kMegabyte = 1024 * 1024;

// The initializers rely on the order of the members: m_Device is bound before the kernels and the
// context that take it. m_Context is declared after m_Kernels and so is destroyed first, which
// keeps the registered factory alive as long as the context.
TileStreamer::TileStreamer(const Transcoder* transcoder, const ComputeShader* replaceShader,
                           const ComputeShader* upsampleShader)
    : m_Kernels(m_Device, replaceShader, upsampleShader), m_Context(m_Device, GetVTKitReadCallbacks())
{
    // The device is shared and outlives this object, so a flag left set by an earlier destructor
    // has to be cleared before anything is made.
    m_Device.SetShuttingDown(false);
    if (transcoder)
        m_Context.RegisterTranscoder(*transcoder);
    if (m_Kernels.IsLoaded())
        m_Context.RegisterGeneratorFactory(m_Kernels);
}

TileStreamer::~TileStreamer()
{
    // Set before the first object goes, so that the device knows of it during all the destruction
    // below. Tile sets go before the caches they are bound to.
    m_Device.SetShuttingDown(true);
    for (auto& [id, tileSet] : m_TileSets)
        m_Context.DestroyTileSet(tileSet.tileSet);
    for (const GpuCacheRecord& record : m_GpuCaches)
        m_Context.DestroyGpuCache(record.cache);
    for (const CpuCacheRecord& record : m_CpuCaches)
        m_Context.DestroyCpuCache(record.cache);
    m_Device.ForgetPreparedTextures();
    m_Device.ReleaseUploadSurfaces();
}

// --- Tile sets ---

TileStreamer::RenderTileSet* TileStreamer::FindTileSet(uint32_t id)
{
    // Null is a normal answer, for instance after a failed load. The pointer leads into the map,
    // so don't keep it across an insertion or removal.
    const auto found = m_TileSets.find(id);
    return found == m_TileSets.end() ? nullptr : &found->second;
}

void TileStreamer::AnnounceTable(const TranslationTable& table)
{
    // An instance ID of zero means that there is no render texture, and the table goes by its
    // plain texture number instead.
    if (table.renderTexture.instanceID)
        m_Device.AddPreparedTexture(table.renderTexture);
    else
        m_Device.SetPendingTextureID(table.texture);
}

void TileStreamer::PostLoadTileSetRT(uint32_t id, const core::string& path, uint32_t slot,
                                     const TranslationTable& table)
{
    // Has to come before LoadTileSet, during which the table is made.
    AnnounceTable(table);
    TileSet* tileSet = nullptr;
    if (const Result result = m_Context.LoadTileSet(path.c_str(), tileSet); result != kOk)
    {
        LogError("Failed to load tileset %s RT : %s", path.c_str(), GetResultText(result));
        // What was announced but not used must not be left for the next tile set to pick up.
        m_Device.ForgetPreparedTextures();
        return;
    }
    RegisterRenderTileSet(id, {tileSet, path, slot, kTileCacheStreamed, 0, false});
}

void TileStreamer::LoadProceduralTileSetRT(uint32_t id, const core::string& name, uint32_t slot,
                                           const TranslationTable& table, const ProceduralTileSet& description)
{
    // Only tile sets made on the GPU have copy caches, one per layer. layerCount must not exceed
    // kMaxLayers, the length of the array.
    for (uint32_t layer = 0; description.params.isMadeOnGpu && layer < description.params.layerCount; ++layer)
        m_Device.AddPreparedTexture(description.copyCaches[layer]);
    AnnounceTable(table);
    TileSet* tileSet = nullptr;
    if (const Result result = m_Context.CreateProceduralTileSet(description.params, tileSet); result != kOk)
    {
        LogError("Failed to load procedural tileset RT : %s", GetResultText(result));
        m_Device.ForgetPreparedTextures();
        return;
    }
    // Room for two tiles per request slot: with 65536 bytes a tile and 16 slots that is 2 MiB. The
    // cast comes first so that the whole product is in 64 bits.
    const uint64_t ownSize = uint64_t(tileSet->GetTileDataSize()) * description.params.requestSlots * 2;
    RegisterRenderTileSet(id, {tileSet, name, slot, description.hasOwnCpuCache ? kTileCacheOwn : kTileCacheProcedural,
                               description.hasOwnCpuCache ? ownSize : 0, description.params.isMadeOnGpu});
}

void TileStreamer::RegisterRenderTileSet(uint32_t id, const RenderTileSet& tileSet)
{
    // Takes over the current debug setting, as SetDebugTiles reaches only the tile sets that are
    // in the map already.
    tileSet.tileSet->SetMarksTiles(m_MarksTiles);
    // The slot is both the number in the feedback and the index of the constants block in
    // UpdateRT, so open tile sets must not share one.
    tileSet.tileSet->SetFeedbackNumber(tileSet.slot);
    if (!tileSet.isMadeOnGpu)
        BindCpuCache(tileSet); // without one it stays empty
    BindGpuCaches(tileSet);
    m_TileSets.insert(id, tileSet);
}

void TileStreamer::DestroyTileSetRT(uint32_t id, TextureID table, ProceduralRequestPool* pool)
{
    if (const RenderTileSet* const tileSet = FindTileSet(id))
    {
        // Entries left behind would use up turns in UpdateRT, and would apply to another tile set
        // if the id were used again.
        erase_if(m_MipPreloads, [=](const MipPreload& preload) { return preload.tileSet == id; });
        // Needs the living tile set, since it asks it for its cache. The entry in the map goes
        // last because tileSet points into it.
        ReleaseCpuCache(*tileSet);
        m_Context.DestroyTileSet(tileSet->tileSet);
        m_TileSets.erase(id);
    }
    else
        GetGfxDevice()->FreeTextureID(table); // it never had a texture
    // Done even if the load had failed, as the pool's user was counted regardless of the outcome
    // here.
    if (pool)
        pool->Release();
}

void TileStreamer::RequestRegionRT(const RegionRequest& request)
{
    RenderTileSet* const found = FindTileSet(request.tileSet);
    const Stack* const stack = found ? found->tileSet->FindStack(request.stack) : nullptr;
    // An unknown tile set or stack is passed over silently; a failed load has been logged before.
    if (!stack)
        return;
    TileSet& tileSet = *found->tileSet;
    // Indexed by RegionOperation, so keep the order of the two the same.
    constexpr const char* kVerbs[] = {"stream", "evict", "invalidate"};
    const Result result =
        request.operation == kRegionStream
            ? tileSet.RequestRegion(*stack, request.region, request.firstLevel, request.levelCount)
        : request.operation == kRegionEvict
            ? tileSet.EvictRegion(*stack, request.region, request.firstLevel, request.levelCount)
            : tileSet.InvalidateRegion(*stack, request.region, request.firstLevel, request.levelCount);
    if (result != kOk)
        LogError("Failed to %s region in tileset %s (Error: %s)", kVerbs[request.operation], found->name.c_str(),
                 GetResultText(result));
}

// --- Preloading ---

void TileStreamer::RegisterMipPreloadRT(uint32_t tileSet, core::string_ref stackName, uint32_t levelCount)
{
    const RenderTileSet* const found = FindTileSet(tileSet);
    const Stack* const stack = found ? found->tileSet->FindStack(stackName) : nullptr;
    if (!stack)
        return;
    const TableDesc& table = found->tileSet->GetTable();
    // The part of a tile that holds its own texels, without the border on either side. It must not
    // be zero, as it is a divisor below.
    const uint32_t inner = table.tileWidth - 2 * table.borderWidth;
    // From the level on at which the stack fits on one tile, or some before the last one
    const uint32_t tiles = std::min(stack->width, stack->height) / inner;
    // Rounds the base-2 logarithm down: a stack of 4096 x 2048 with 120 inner texels gives 2048 /
    // 120 = 17 tiles, bit width 5, level 4. Zero tiles means that the short side is below one
    // tile, hence level 0.
    const uint32_t singleTile = tiles ? uint32_t(std::bit_width(tiles)) - 1 : 0;
    const uint32_t last = table.levelCount - 1;
    // The lower number wins, which is the finer level. With last = 9 and levelCount = 3 the second
    // candidate is 6, so level 4 from above is kept. The inner min stops the subtraction from
    // wrapping: a levelCount of 20 gives level 0. Registering a stack twice adds two entries.
    m_MipPreloads.push_back(
        {tileSet, core::string(stackName), std::min(singleTile, last - std::min(levelCount, last))});
}

void TileStreamer::RemoveMipPreloadRT(uint32_t tileSet, core::string_ref stack)
{
    // Others may have the stack open, too.
    MipPreload* const found =
        std::find_if(m_MipPreloads.begin(), m_MipPreloads.end(),
                     [&](const MipPreload& preload) { return preload.tileSet == tileSet && preload.stack == stack; });
    // Takes out one entry per call, so each registration needs a removal of its own.
    if (found != m_MipPreloads.end())
        m_MipPreloads.erase(found);
}

// --- CPU caches ---

static void TellOfMissingCache(const char* kind, uint64_t size, Result result)
{
    // Stays null for other results, which are then logged with the kit's own text.
    const char* const reason = result == kInvalid
                                   ? " because it is incompatible with the CPU cache creation parameters."
                               : result == kOutOfMemory ? " because there isn't enough memory available."
                                                        : nullptr;
    // The casts match %llu on platforms where uint64_t is a different type from unsigned long
    // long.
    if (reason)
        LogError("Couldn't create a %s cache (%llu bytes)%s", kind, static_cast<unsigned long long>(size), reason);
    else
        LogError("Couldn't create a %s cache (%llu bytes). (Error: %s)", kind, static_cast<unsigned long long>(size),
                 GetResultText(result));
}

bool TileStreamer::BindCpuCache(const RenderTileSet& tileSet)
{
    // Tile sets of one kind share a cache if it suits them. kTileCacheOwn never matches, so such a
    // tile set always gets a new one.
    const auto fits = [&](const CpuCacheRecord& candidate)
    {
        return candidate.kind == tileSet.kind && tileSet.kind != kTileCacheOwn &&
               candidate.cache->IsCompatible(*tileSet.tileSet);
    };
    CpuCacheRecord* record = std::find_if(m_CpuCaches.begin(), m_CpuCaches.end(), fits);
    if (record == m_CpuCaches.end())
    {
        CpuCache* cache = nullptr;
        if (!CreateCpuCache(tileSet, cache))
            return false;
        // Starts with no users, because the increment below counts new and shared caches alike.
        // Adding may move the array, so record is taken from the result.
        record = &m_CpuCaches.emplace_back(CpuCacheRecord{cache, tileSet.kind, 0});
    }
    ++record->users;
    tileSet.tileSet->BindCpuCache(record->cache); // can't fail: they fit
    return true;
}

bool TileStreamer::CreateCpuCache(const RenderTileSet& tileSet, CpuCache*& cache)
{
    // Kinds 1 and 2 map to entries 0 and 1 of the sizes. Kind 3 would be past the end and brings
    // its own size. The default of 256 gives 268435456 bytes.
    const uint64_t size =
        tileSet.kind == kTileCacheOwn ? tileSet.ownCacheSize : m_CpuCacheSizes[tileSet.kind - 1] * kMegabyte;
    CpuCacheParams params;
    Result result = FillCpuCacheParams(*tileSet.tileSet, size, params);
    if (result != kOk)
    {
        LogError("Failed to initialize CPU cache parameters. (Error: %s)", GetResultText(result));
        return false;
    }
    result = m_Context.CreateCpuCache(params, cache);
    if (result != kOk)
        TellOfMissingCache("CPU", params.size, result);
    return result == kOk;
}

void TileStreamer::ReleaseCpuCache(const RenderTileSet& tileSet)
{
    // Read before unbinding, after which the tile set no longer knows it.
    CpuCache* const cache = tileSet.tileSet->GetCpuCache();
    CpuCacheRecord* const record =
        std::find_if(m_CpuCaches.begin(), m_CpuCaches.end(),
                     [=](const CpuCacheRecord& candidate) { return candidate.cache == cache; });
    // Also the way out for tile sets without a CPU cache, such as those made on the GPU.
    if (record == m_CpuCaches.end())
        return;
    tileSet.tileSet->BindCpuCache(nullptr);
    if (--record->users > 0)
        return;
    // record is invalid from here on, which is why the cache is destroyed through the local
    // pointer.
    m_CpuCaches.erase(record);
    m_Context.DestroyCpuCache(cache);
}

void TileStreamer::SetCpuCacheSizeRT(TileCacheKind kind, uint32_t megabytes)
{
    // Stores the new size first, since CreateCpuCache reads it when the tile sets are bound again.
    // An unchanged size keeps the caches and their tiles. Only the first two kinds are allowed
    // here.
    if (std::exchange(m_CpuCacheSizes[kind - 1], megabytes) == megabytes)
        return;
    // Two passes are needed: every user has to let go before the first one binds again. Otherwise
    // BindCpuCache could find the cache of the old size, still held by another tile set, and share
    // it.
    dynamic_array<RenderTileSet*> users(kMemTempAlloc);
    for (auto& [id, tileSet] : m_TileSets)
        if (tileSet.kind == kind && !tileSet.isMadeOnGpu)
        {
            ReleaseCpuCache(tileSet);
            users.push_back(&tileSet);
        }
    for (RenderTileSet* const tileSet : users)
        if (!BindCpuCache(*tileSet))
            LogError("Failed to find and bind new cpu cache for tileset: %s", tileSet->name.c_str());
}

void TileStreamer::GetCpuCaches(dynamic_array<CpuCacheInfo>& caches) const
{
    // Appends without clearing, with one entry per cache however many tile sets share it.
    for (const CpuCacheRecord& record : m_CpuCaches)
        caches.push_back({record.cache->GetSize(), record.cache->GetPageSize()});
}

// --- GPU caches ---

TileStreamer::GpuCacheRecord* TileStreamer::FindGpuCache(TextureID texture)
{
    GpuCacheRecord* const found = std::find_if(m_GpuCaches.begin(), m_GpuCaches.end(),
                                               [=](const GpuCacheRecord& record) { return record.texture == texture; });
    return found == m_GpuCaches.end() ? nullptr : found;
}

GpuCache* TileStreamer::CreateGpuCache(const GpuCacheParams& params, TextureID texture)
{
    constexpr float kClaimRatio = 0.66F;
    // The number is pending only during the creation, and is taken back even on failure so that no
    // later texture gets it.
    m_Device.SetPendingTextureID(texture);
    GpuCache* cache = nullptr;
    const Result result = m_Context.CreateGpuCache(params, cache);
    m_Device.SetPendingTextureID(kNoTextureID);
    if (result == kOk)
        cache->SetClaimRatio(kClaimRatio);
    else
        TellOfMissingCache("GPU", params.size, result);
    // Callers tell failure by null, so this counts on a failed creation leaving the pointer
    // untouched.
    return cache;
}

void TileStreamer::CreateGpuCacheRT(const GpuCacheParams& params, TileCacheKind kind, TextureID texture)
{
    // A cache that couldn't be made gets no record, which the destroying and resizing functions
    // take into account.
    if (GpuCache* const cache = CreateGpuCache(params, texture))
        m_GpuCaches.push_back({cache, kind, texture});
}

void TileStreamer::DestroyGpuCacheRT(TextureID texture)
{
    GpuCacheRecord* const record = FindGpuCache(texture);
    if (!record) // it couldn't be made, which was logged
    {
        GetGfxDevice()->FreeTextureID(texture);
        return;
    }
    // The format has to be read while the cache still exists.
    PrintfConsole("Virtual texturing: Deleting GPU cache %s RT\n", GetFormatName(record->cache->GetParams().format));
    m_Context.DestroyGpuCache(record->cache);
    m_GpuCaches.erase(record);
}

void TileStreamer::ResizeGpuCacheRT(const GpuCacheParams& params, TileCacheKind kind, TextureID texture)
{
    if (GpuCacheRecord* const record = FindGpuCache(texture)) // else there was no memory for it before
    {
        // Must come before the destruction, as the new cache is created under the same number.
        m_Device.KeepNextTextureID();
        m_Context.DestroyGpuCache(record->cache);
        m_GpuCaches.erase(record);
    }
    CreateGpuCacheRT(params, kind, texture);
    // Any layer may have used the old cache. If the new one couldn't be made, this binds another
    // that fits, or none.
    for (auto& [id, tileSet] : m_TileSets)
        BindGpuCaches(tileSet);
}

/// Binds the caches of the layers. The tile set does without those that are missing.
void TileStreamer::BindGpuCaches(const RenderTileSet& tileSet)
{
    const TileCacheKind kind = tileSet.kind == kTileCacheProcedural ? kTileCacheProcedural : kTileCacheStreamed;
    for (uint32_t layer = 0; layer < tileSet.tileSet->GetLayerCount(); ++layer)
    {
        // Each layer searches for itself, and the first record that fits wins, so layers may share
        // a cache.
        const GpuCacheRecord* const found = std::find_if(
            m_GpuCaches.begin(), m_GpuCaches.end(),
            [&](const GpuCacheRecord& record)
            { return record.kind == kind && record.cache->GetParams().IsCompatible(*tileSet.tileSet, layer); });
        const Result result = tileSet.tileSet->BindGpuCache(layer, found == m_GpuCaches.end() ? nullptr : found->cache);
        // A failure concerns this layer alone; the others are still bound.
        if (result != kOk)
            LogError("Failed to bind GPU cache on layer %i. (Error: %s)", int(layer), GetResultText(result));
    }
}

void TileStreamer::FlushGpuCaches()
{
    for (const GpuCacheRecord& record : m_GpuCaches)
        record.cache->Flush();
}

// --- Frames ---

void TileStreamer::SetDebugTiles(bool marksTiles)
{
    // Kept for tile sets that are opened later.
    m_MarksTiles = marksTiles;
    for (auto& [id, tileSet] : m_TileSets)
        tileSet.tileSet->SetMarksTiles(marksTiles);
    // Tiles already in the caches were made under the old setting, and have to be brought in anew
    // to show the change.
    FlushGpuCaches();
}

void TileStreamer::UpdateRT(GfxBufferID tilesetConstants)
{
    // Turns go round over the frames: with 5 entries and 2 per frame these are 0 and 1, then 2 and
    // 3, then 4 and 0. The limit to the size also keeps the loop from running, and from dividing
    // by zero, when there are no entries.
    for (size_t i = std::min<size_t>(m_MipPreloads.size(), m_TexturesPerFrame); i > 0; --i)
    {
        const MipPreload& preload = m_MipPreloads[m_NextMipPreload++ % m_MipPreloads.size()];
        const RenderTileSet* const found = FindTileSet(preload.tileSet);
        if (const Stack* const stack = found ? found->tileSet->FindStack(preload.stack) : nullptr)
            found->tileSet->PreloadLevels(*stack, preload.firstLevel);
    }
    // Runs even without tile sets or a constants buffer, and after the preloads so that it comes
    // after this frame's requests.
    m_Context.Tick();
    if (m_TileSets.empty() || tilesetConstants == kNoGfxBufferID)
        return;
    // One block per possible slot, zero where no tile set is open. The whole buffer is replaced
    // each time, so the block of a closed tile set doesn't linger. Slots must be below
    // kMaxTileSets.
    dynamic_array<uint8_t> blocks(kMaxTileSets * TileSet::kConstantsSize, 0, kMemTempAlloc);
    for (const auto& [id, tileSet] : m_TileSets)
        tileSet.tileSet->WriteConstants(&blocks[size_t(tileSet.slot) * TileSet::kConstantsSize]);
    GetGfxDevice()->UpdateBufferData(tilesetConstants, blocks.data(), blocks.size(), 0);
}
