/*
 * Brings the tiles of one set into the GPU caches and keeps the table that tells shaders where
 * they lie. SetWishes and RequestRegion note which tiles are wanted. Stream moves them one step
 * on, from being read or made to lying ready in the CPU cache, and lists the ready ones. Upload
 * then takes pages for them in the GPU caches, and UpdateTable turns the changes of those caches
 * into table entries. A tile needs several rounds of this.
 */
#include "Modules/VirtualTexturing/Gpu/TileSet.h"

#include "Modules/VirtualTexturing/Gpu/TileContext.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/Format.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace TileKit
{
TileSet::TileSet(TileContext& context, uint32_t id) : m_Context(context), m_Id(id) {}

TileSet::~TileSet()
{
    // This comes before the maker is deleted, as it calls the maker once more, and ends the reads,
    // which were given a reference to this set.
    BindCpuCache(nullptr);
    for (uint32_t layer = 0; layer < kMaxLayers; ++layer)
        if (GpuCache* const cache = m_GpuCaches[layer])
        {
            cache->ForgetAll(m_Id);
            cache->TakeChanges(m_Id);
        }
    DeleteWithLabel(m_Maker, kMemVirtualTexturing);
    if (m_Generator)
        m_Context.GetGeneratorFactory()->DestroyGenerator(m_Generator);
    else
        m_Context.GetDevice().DestroyTexture(m_TableTexture);
}

Result TileSet::Open(const char* path)
{
    const Result result = TileFile::Open(path, m_Context.GetReadCallbacks());
    return result == kOk ? CreateTable() : result;
}

Result TileSet::OpenProcedural(const ProceduralParams& params)
{
    Result result = SetProcedural(params);
    if (result != kOk)
        return result;
    m_Maker = NewWithLabel<TileMaker>(kMemVirtualTexturing, *this, params, m_Context.GetDevice(), m_Id);
    result = m_Maker->Initialize();
    return result == kOk ? CreateTable() : result;
}

void TileSet::WriteConstants(void* constants) const
{
    const TableDesc& table = GetTable();
    // Ten values are given, and the other 22 of the 32 floats become zero. All 128 bytes are
    // written.
    const float values[kConstantsSize / sizeof(float)] = {
        float(table.tileWidth), float(table.tileHeight), float(table.borderWidth),  float(table.levelCount),
        float(table.width[0]),  float(table.height[0]),  float(table.channelCount), float(m_FeedbackNumber),
        float(table.usedWidth), float(table.usedHeight)};
    memcpy(constants, values, sizeof(values));
}

// --- Caches ---

Result TileSet::BindCpuCache(CpuCache* cache)
{
    if (cache && !cache->IsCompatible(*this))
        return kInvalid;
    if (m_CpuCache)
    {
        if (m_Maker)
            m_Maker->Update(m_CpuCache); // takes in what the game has done so far
        // Reads have to end before their pages are forgotten. Binding the same cache again comes
        // through here too, and so drops its tiles.
        m_CpuCache->FinishReading();
        m_CpuCache->ForgetAll(m_Id);
    }
    m_CpuCache = cache;
    return kOk;
}

Result TileSet::BindGpuCache(uint32_t layer, GpuCache* cache)
{
    if (layer >= GetLayerCount() || (cache && !cache->GetParams().IsCompatible(*this, layer)))
        return kInvalid;
    if (GpuCache* const old = m_GpuCaches[layer]; old && old != cache)
    {
        // Other layers may lie there, too: they are uploaded again.
        old->ForgetAll(m_Id);
        // The table is updated while the old cache is still bound. Later its changes would no
        // longer be taken, and entries would still point to its pages.
        UpdateTable();
    }
    m_GpuCaches[layer] = cache;
    return kOk;
}

void TileSet::Flush()
{
    if (m_CpuCache)
    {
        m_CpuCache->FinishReading();
        m_CpuCache->ForgetAll(m_Id);
    }
    for (GpuCache* const cache : m_GpuCaches)
        if (cache)
            cache->ForgetAll(m_Id);
    m_HasReportedError = false;
}

// --- Regions ---

template <class Function>
Result TileSet::ForEachTile(const Stack& stack, const Region& region, uint32_t firstLevel, uint32_t levelCount,
                            const Function& function) const
{
    const TableDesc& table = GetTable();
    if (firstLevel >= table.levelCount || levelCount == 0 || !(region.width > 0) || !(region.height > 0))
        return kInvalid;
    // Cuts off levels past the last one: of 5 levels, a first level of 2 and a count of 5 give 2
    // to 4.
    const uint32_t endLevel = firstLevel + std::min(levelCount, table.levelCount - firstLevel);
    const auto inner = float(table.tileWidth - 2 * table.borderWidth);
    // The first and the last tile of a row or column, within the stack
    const auto getRange = [&](uint32_t level, uint32_t begin, uint32_t size, float from, float length)
    {
        const float texels = float(size), start = std::clamp(from, 0.0F, 1.0F) * texels;
        // Half a texel is taken off so that a region ending on a tile's edge leaves out the next
        // tile. With 1024 texels, 128 per tile, a region from 0.25 of length 0.25 goes from 256 to
        // 511.5, so tiles 2 and 3.
        const float end = std::max(std::clamp(from + length, 0.0F, 1.0F) * texels - 0.5F, start);
        // The limit keeps a start at 1.0 in the last tile. The stack's first tile is added before
        // the shift, as a stack may begin inside a coarser tile: from 3 on, tile 1 is 4, which
        // lies in tile 2 of level 1.
        const auto getTile = [&](float texel)
        { return (begin + uint32_t(std::min(texel, texels - 0.5F) / inner)) >> level; };
        return std::pair(getTile(start), getTile(end));
    };
    for (uint32_t level = endLevel; level-- > firstLevel;)
    {
        const auto [left, right] = getRange(level, stack.tileX, stack.width, region.x, region.width);
        const auto [bottom, top] = getRange(level, stack.tileY, stack.height, region.y, region.height);
        // The tile has plane 0, so callers get a layer's entry with tile | layer.
        for (uint32_t y = bottom; y <= top; ++y)
            for (uint32_t x = left; x <= right; ++x)
                function(PackEntry(0, level, x, y));
    }
    return kOk;
}

Result TileSet::RequestRegion(const Stack& stack, const Region& region, uint32_t firstLevel, uint32_t levelCount)
{
    dynamic_array<uint32_t> tiles(kMemTempAlloc);
    const Result result = ForEachTile(stack, region, firstLevel, levelCount,
                                      [&](uint32_t tile)
                                      {
                                          if (m_Requested.insert(tile).second)
                                              tiles.push_back(tile);
                                      });
    // The last request is met first, from its coarsest level on.
    while (!tiles.empty())
    {
        // ForEachTile gives coarse tiles first, and Stream starts at the end of m_Requests. So A,
        // B, C are appended as C, B, A, and A is next.
        m_Requests.push_back(tiles.back());
        tiles.pop_back();
    }
    return result;
}

Result TileSet::EvictRegion(const Stack& stack, const Region& region, uint32_t firstLevel, uint32_t levelCount)
{
    // Wishes and requests are left alone, so a tile that is still wanted can come back with a
    // later Stream.
    return ForEachTile(stack, region, firstLevel, levelCount,
                       [&](uint32_t tile)
                       {
                           if (m_CpuCache)
                               m_CpuCache->Forget(m_Id, tile);
                           for (uint32_t layer = 0; layer < GetLayerCount(); ++layer)
                               if (m_GpuCaches[layer])
                                   m_GpuCaches[layer]->Forget(m_Id, tile | layer);
                       });
}

Result TileSet::InvalidateRegion(const Stack& stack, const Region& region, uint32_t firstLevel, uint32_t levelCount)
{
    return ForEachTile(stack, region, firstLevel, levelCount,
                       [&](uint32_t tile)
                       {
                           if (m_Maker)
                               m_Maker->Invalidate(tile, m_CpuCache);
                           else if (m_CpuCache)
                               m_CpuCache->Forget(m_Id, tile);
                           for (uint32_t layer = 0; layer < GetLayerCount(); ++layer)
                               if (m_GpuCaches[layer])
                                   m_GpuCaches[layer]->MarkDirty(m_Id, tile | layer);
                       });
}

void TileSet::PreloadLevels(const Stack& stack, uint32_t firstLevel)
{
    RequestRegion(stack, {0, 0, 1, 1}, firstLevel, GetTable().levelCount);
}

bool TileSet::HasTile(uint32_t tile) const
{
    const TableDesc& table = GetTable();
    const uint32_t level = GetEntryLevel(tile), x = GetEntryX(tile) << level, y = GetEntryY(tile) << level;
    const uint32_t inner = table.tileWidth - 2 * table.borderWidth;
    return level < table.levelCount &&
           std::any_of(GetStacks().begin(), GetStacks().end(),
                       [&](const Stack& stack)
                       {
                           // Checks whether two ranges of level 0 tiles overlap. A stack of 300
                           // texels, 128 per tile, has 299 / 128 + 1 = 3 tiles. From 4 on these
                           // are 4 to 6, so tile 1 of level 2, which covers 4 to 7, belongs to it.
                           const auto contains = [&](uint32_t at, uint32_t begin, uint32_t size)
                           { return at + (1U << level) > begin && at < begin + (size - 1) / inner + 1; };
                           return contains(x, stack.tileX, stack.width) && contains(y, stack.tileY, stack.height);
                       });
}

// --- Streaming ---

void TileSet::SetWishes(const dynamic_array<Wish>& wishes)
{
    // A wish also counts for the coarser tiles above it: weights 5 and 3 for tiles 0, 0 and 1, 0
    // of level 0 give 8 to tile 0, 0 of level 1.
    core::hash_map<uint32_t, uint32_t> weights(kMemTempAlloc);
    const uint32_t levelCount = GetTable().levelCount;
    for (const Wish& wish : wishes)
        for (uint32_t level = GetEntryLevel(wish.tile), x = GetEntryX(wish.tile), y = GetEntryY(wish.tile);
             level < levelCount; ++level, x >>= 1, y >>= 1)
            weights[PackEntry(0, level, x, y)] += wish.weight;
    dynamic_array<Wish> all(kMemTempAlloc);
    for (const auto& [tile, weight] : weights)
        if (HasTile(tile))
            all.push_back({tile, weight});
    // Coarse tiles go first, as the table falls back on them where finer ones are missing. The
    // tile number settles ties, so the hash map's order doesn't matter.
    std::sort(
        all.begin(), all.end(),
        [](const Wish& a, const Wish& b)
        {
            const uint32_t levelA = GetEntryLevel(a.tile), levelB = GetEntryLevel(b.tile);
            return levelA != levelB ? levelA > levelB : a.weight != b.weight ? a.weight > b.weight : a.tile < b.tile;
        });
    m_Wishes.clear();
    for (const Wish& wish : all)
        m_Wishes.push_back(wish.tile);
}

bool TileSet::IsLayerMissing(uint32_t tile, uint32_t layer)
{
    // A layer without a cache doesn't count as missing, so no tile waits for it.
    return m_GpuCaches[layer] && !m_GpuCaches[layer]->Use(m_Id, tile | layer);
}

/// Has the tile brought one step nearer.
TileSet::Presence TileSet::Want(uint32_t tile)
{
    bool isMissing = false;
    // The |= doesn't stop at the first missing layer, so Use reaches the cache of each one.
    for (uint32_t layer = 0; layer < GetLayerCount(); ++layer)
        isMissing |= IsLayerMissing(tile, layer);
    if (!isMissing)
        return Presence::There;
    // Without a CPU cache the state is empty, which still lets a maker draw the tile.
    const uint32_t page = m_CpuCache ? m_CpuCache->Find(m_Id, tile) : kNoPage;
    const CpuCache::State state = page == kNoPage ? CpuCache::kEmpty : m_CpuCache->GetState(page);
    switch (state)
    {
    case CpuCache::kEmpty:
        if (m_Maker)
            m_Maker->Request(tile, m_CpuCache);
        else if (m_CpuCache)
            m_CpuCache->Read(m_Id, tile, *this, m_Context.GetTranscoder());
        else
            return Presence::Nowhere;
        break;
    case CpuCache::kReady:
        m_Uploads.push_back(tile);
        break;
    case CpuCache::kFailed:
        // Only the first failure is logged until Flush resets the flag, as a wish can bring the
        // same tile up again in each frame.
        if (!std::exchange(m_HasReportedError, true))
            TILE_KIT_ERROR(core::Format("Tile %u, %u of level %u can't be read from %s", GetEntryX(tile),
                                        GetEntryY(tile), GetEntryLevel(tile), GetPath().c_str())
                               .c_str());
        return Presence::Nowhere;
    case CpuCache::kBusy:
        break;
    }
    return Presence::Coming;
}

void TileSet::Stream()
{
    constexpr size_t kMostRequests = 256; // looked at in one frame
    m_Uploads.clear();
    if (m_Maker)
        m_Maker->Update(m_CpuCache);
    const auto hasRoom = [&]
    {
        return std::all_of(m_GpuCaches, m_GpuCaches + GetLayerCount(),
                           [](const GpuCache* cache) { return !cache || cache->HasRoom(); });
    };
    // Wishes have the first claim on the room, and requests get what is left.
    for (const uint32_t tile : m_Wishes)
    {
        if (!hasRoom())
            break;
        Want(tile);
    }
    // Looks at the last 256 at most: of 1000 requests, those from 744 to 999.
    const size_t end = m_Requests.size() - std::min(m_Requests.size(), kMostRequests);
    // Going backwards, an erase moves only entries already looked at. A request stays while its
    // tile is coming, even if it is ready for upload. Once it leaves m_Requested, the tile can be
    // requested again.
    for (size_t i = m_Requests.size(); i-- > end && hasRoom();)
        if (Want(m_Requests[i]) != Presence::Coming)
        {
            m_Requested.erase(m_Requests[i]);
            m_Requests.erase(m_Requests.begin() + ptrdiff_t(i));
        }
}

void TileSet::AddUploadRequest(UploadRequest& request) const
{
    request.formatCount = GetLayerCount();
    // This is an upper bound: the next mip counts as a full tile though it is half as wide, and
    // Upload may do less.
    const auto count = uint32_t(m_Uploads.size()) * (HasNextMip() ? 2 : 1);
    for (uint32_t layer = 0; layer < GetLayerCount(); ++layer)
        request.tiles[layer] = {GetLayer(layer).GetPixelFormat(), GetTable().tileWidth, GetTable().tileHeight, count};
}

void TileSet::Upload(uint32_t allowance, TileUploads& uploads)
{
    const uint32_t partCount = GetLayerCount() * (HasNextMip() ? 2 : 1);
    // The allowance counts parts, not tiles. Two layers with a next mip make 4 parts, so 10 allows
    // 2 tiles. An allowance of 3 still gets one tile, so that streaming goes on, and 0 gets none.
    const size_t count = std::min<size_t>(m_Uploads.size(), std::max(allowance / partCount, std::min(allowance, 1U)));
    // Stream listed only the tile's number, so its page is looked up again. If it is gone by now,
    // the tile is skipped and Want has to fetch it anew.
    for (size_t i = 0; i < count; ++i)
        if (const uint32_t page = m_CpuCache->Find(m_Id, m_Uploads[i]); page != kNoPage)
            UploadTile(m_Uploads[i], m_CpuCache->GetData(page), uploads);
    // Tiles that the graphics device drew don't count against the allowance. Going from the end
    // keeps lower indices valid while ForgetMade takes entries out.
    if (m_Maker)
        for (size_t i = m_Maker->GetMade().size(); i-- > 0;)
        {
            CopyTile(m_Maker->GetMade()[i], uploads);
            m_Maker->ForgetMade(i);
        }
}

/// A frame around the tile, in the colour of its level.
static void MarkTile(uint8_t* pixels, uint32_t size, uint32_t rowBytes, uint32_t level)
{
    constexpr uint8_t kColors[][3] = {{255, 0, 0}, {255, 160, 0}, {255, 255, 0},
                                      {0, 200, 0}, {0, 200, 255}, {0, 0, 255}};
    // The six colours repeat, so level 7 looks like level 1.
    const uint8_t* const color = kColors[level % std::size(kColors)];
    const uint32_t width = std::max(size / 16, 1U);
    for (uint32_t y = 0; y < size; ++y)
        for (uint32_t x = 0; x < size; ++x)
            if (std::min({x, y, size - 1 - x, size - 1 - y}) < width)
                memcpy(pixels + size_t(y) * rowBytes + size_t(x) * 4, color, 3);
}

void TileSet::UploadTile(uint32_t tile, const uint8_t* data, TileUploads& uploads)
{
    const uint32_t edge = GetTable().tileWidth, level = GetEntryLevel(tile);
    for (uint32_t layer = 0; layer < GetLayerCount(); ++layer)
    {
        // Want lists a tile if just one layer is missing, and may list it both as a wish and as a
        // request. So each layer is checked again.
        if (!IsLayerMissing(tile, layer))
            continue;
        GpuCache& cache = *m_GpuCaches[layer];
        const uint32_t page = cache.TakePage(m_Id, tile | layer);
        // The remaining layers are left for later. Those already added stay, and Want finds the
        // tile incomplete next time.
        if (page == kNoPage)
            return;
        const GpuCache::Place place = cache.GetPlace(page);
        const auto add = [&](const LayerData& part, uint32_t mip)
        {
            // Size and position shrink together: place 3 of 128 texels starts at 384 in mip 0 and
            // at 192 in mip 1.
            const uint32_t size = edge >> mip;
            const uint8_t* pixels = data + part.offset;
            if (m_MarksTiles && GetLayer(layer).tileFormat == kTileRGBA8)
            {
                // The frame goes into a copy to keep the page in the CPU cache unmarked. The copy
                // lies in uploads because the upload only points to its pixels.
                auto& copy = uploads.markedTiles.emplace_back(kMemTempAlloc);
                copy.assign(pixels, pixels + part.size);
                MarkTile(copy.data(), size, part.rowBytes, level);
                pixels = copy.data();
            }
            uploads.tiles.push_back({cache.GetTexture(), size, size, pixels, part.rowBytes, place.slice, mip,
                                     place.x * size, place.y * size});
        };
        add(GetTileData(layer), 0);
        if (HasNextMip())
            add(GetNextMipData(layer), 1);
    }
    if (m_Context.TellsOfTiles())
        GetLogger().Info(core::Format("tile %u, %u of level %u", GetEntryX(tile), GetEntryY(tile), level).c_str());
}

void TileSet::CopyTile(const TileMaker::Made& made, TileUploads& uploads)
{
    // Unlike in UploadTile, a layer that gets no page is skipped alone, and the others are still
    // copied.
    const uint32_t edge = GetTable().tileWidth;
    for (uint32_t layer = 0; layer < GetLayerCount(); ++layer)
    {
        GpuCache* const cache = m_GpuCaches[layer];
        const uint32_t page = cache ? cache->TakePage(m_Id, made.tile | layer) : kNoPage;
        if (page == kNoPage)
            continue;
        const GpuCache::Place place = cache->GetPlace(page);
        uploads.copies.push_back({cache->GetTexture(), place.slice, place.x * edge, place.y * edge, edge, edge, 0,
                                  m_Maker->GetCopyCache(layer), 0, made.x, made.y});
    }
}

// --- The translation table ---

Result TileSet::CreateTable()
{
    if (GeneratorFactory* const factory = m_Context.GetGeneratorFactory())
    {
        const Result result = factory->CreateGenerator(m_Generator);
        return result == kOk ? m_Generator->Initialize(*this) : result;
    }
    const TableDesc& table = GetTable();
    m_Table.resize(size_t(table.entryCount) * table.channelCount, kEmptyEntry);
    if (!m_Context.GetDevice().CreateTexture(GetTableTexture(), m_TableTexture))
        return kGpuError;
    // Without any changes, this fills all levels of the texture with empty entries before the
    // first tile comes.
    UpdateTableOnProcessor({});
    return kOk;
}

TileTexture* TileSet::GetTranslationTexture() const
{
    return m_Generator ? m_Generator->GetTranslationTexture() : m_TableTexture;
}

void TileSet::UpdateTable()
{
    if (std::none_of(m_GpuCaches, std::end(m_GpuCaches),
                     [&](const GpuCache* cache) { return cache && cache->HasChanges(m_Id); }))
        return;
    if (m_Generator)
    {
        m_Generator->Update(m_GpuCaches, GetLayerCount(), m_Id);
        return;
    }
    GpuCache::Changes changes[kMaxLayers];
    for (uint32_t layer = 0; layer < GetLayerCount(); ++layer)
        if (m_GpuCaches[layer])
            changes[layer] = m_GpuCaches[layer]->TakeChanges(m_Id);
    UpdateTableOnProcessor(changes);
}

/// Updates each level from the one above it: a tile that isn't there shows as a part of the coarser one.
void TileSet::UpdateTableOnProcessor(const GpuCache::Changes (&changes)[kMaxLayers])
{
    const TableDesc& table = GetTable();
    const uint32_t planeCount = table.channelCount;
    // Says where each level begins in m_Table, which holds a level plane by plane and each plane
    // row by row. Levels of 4 x 4, 2 x 2 and 1 x 1 with 2 planes begin at 0, 32 and 40.
    uint32_t begins[kMaxLevels + 1] = {};
    for (uint32_t level = 0; level < table.levelCount; ++level)
        begins[level + 1] = begins[level] + table.width[level] * table.height[level] * planeCount;
    const auto find = [&](uint32_t level, uint32_t plane, uint32_t x, uint32_t y) -> uint32_t&
    { return m_Table[begins[level] + (plane * table.height[level] + y) * table.width[level] + x]; };

    for (uint32_t layer = 0; layer < kMaxLayers; ++layer)
        for (const auto& [entry, page] : changes[layer])
        {
            const uint32_t level = GetEntryLevel(entry);
            // The plane comes from the entry, not from the loop, as one cache may serve several
            // layers and changes are taken for the whole set. The last argument is a logarithm: 3
            // for a width of 8.
            find(level, GetEntryPlane(entry), GetEntryX(entry), GetEntryY(entry)) =
                page == kNoPage
                    ? kEmptyEntry
                    : kOwnEntry |
                          m_GpuCaches[layer]->GetLocation(page, uint32_t(std::bit_width(table.width[level])) - 1);
        }
    dynamic_array<float> texels(kMemTempAlloc);
    const uint32_t texelSize = planeCount == 3 ? 4 : planeCount;
    // The coarsest level goes first, so that level + 1 is complete when a finer one borrows from
    // it.
    for (uint32_t level = table.levelCount; level-- > 0;)
    {
        const uint32_t width = table.width[level], height = table.height[level];
        texels.resize(0);
        texels.resize(size_t(width) * height * texelSize);
        for (uint32_t y = 0; y < height; ++y)
            for (uint32_t x = 0; x < width; ++x)
                for (uint32_t plane = 0; plane < planeCount; ++plane)
                {
                    uint32_t& entry = find(level, plane, x, y);
                    // Borrowed entries are looked up again each time, as the coarser tile may have
                    // come or gone. Only entries with the own flag stay.
                    if (entry == kEmptyEntry || !(entry & kOwnEntry))
                    {
                        // Tile 5, 3 borrows from tile 2, 1 of the next coarser level. The copy
                        // loses the own flag, or the next update would take it for a tile that is
                        // there itself. The coarsest level has nothing to borrow from.
                        entry = level + 1 == table.levelCount ? kEmptyEntry : find(level + 1, plane, x / 2, y / 2);
                        if (entry != kEmptyEntry)
                            entry &= ~kOwnEntry;
                    }
                    texels[(size_t(y) * width + x) * texelSize + plane] = GetTableTexel(entry);
                }
        const LevelUpload upload = {level, width, height, uint32_t(texels.size() * sizeof(float)), texels.data()};
        // The whole level is sent even if one entry changed. The buffer is refilled for the next
        // level, so the call must be done with it on return.
        m_Context.GetDevice().UploadDiscardRectangles(m_TableTexture, &upload, 1);
    }
}
} // namespace TileKit
