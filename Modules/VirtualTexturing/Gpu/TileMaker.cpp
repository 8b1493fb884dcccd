/*
 * Has the game make tiles through callbacks, either in pages of the processor's cache or in
 * textures on the graphics device. Request finds room for a tile and queues it, Update collects
 * what is done, and Finish keeps the result or frees its room. Invalidate drops a tile in whatever
 * state it is. Each request holds its room until the game releases it, even when it has been
 * abandoned in the meantime.
 */
#include "Modules/VirtualTexturing/Gpu/TileMaker.h"

#include <algorithm>

namespace TileKit
{
TileMaker::TileMaker(const TileSetInfo& info, const ProceduralParams& params, GpuDevice& device, uint32_t tileSet)
    : m_Info(info), m_Params(params), m_Device(device), m_TileSet(tileSet)
{
    // There are as many places as request slots, and tiles that are made but not yet forgotten
    // hold theirs, too.
    if (params.isMadeOnGpu)
        m_IsPlaceTaken.resize(params.requestSlots);
}

TileMaker::~TileMaker()
{
    for (TileTexture* const texture : m_CopyCaches)
        m_Device.DestroyTexture(texture);
}

// Textures made before a failure stay in m_CopyCaches, where the destructor finds them.
Result TileMaker::Initialize()
{
    if (m_Params.isMadeOnGpu)
        for (uint32_t layer = 0; layer < m_Info.GetLayerCount(); ++layer)
            if (!m_Device.CreateTexture(m_Info.GetCopyCache(layer), m_CopyCaches[layer]))
                return kGpuError;
    return kOk;
}

// Places run row by row through the texture. If it is 96 wide and tiles are 24, there are 4
// columns, and place 6 lies at 48, 24. The width of layer 0 counts for all layers.
TileMaker::Made TileMaker::GetPlace(uint32_t tile, uint32_t place) const
{
    const TableDesc& table = m_Info.GetTable();
    const uint32_t columns = m_Info.GetCopyCache(0).width / table.tileWidth;
    return {tile, place, place % columns * table.tileWidth, place / columns * table.tileHeight};
}

TileRequest::Layer TileMaker::GetLayerOnGpu(uint32_t index, uint32_t tile, uint32_t place) const
{
    const Made made = GetPlace(tile, place);
    TileRequest::Layer layer = {};
    layer.format = m_Info.GetLayer(index).tileFormat;
    layer.texture = m_CopyCaches[index];
    layer.x = made.x;
    layer.y = made.y;
    return layer;
}

TileRequest::Layer TileMaker::GetLayerInMemory(uint32_t index, CpuCache& cache, uint32_t page) const
{
    // Points straight into the cache's page, so the game writes there without another copy, and
    // the page must stay reserved until Finish.
    const auto getBuffer = [&](const TileSetInfo::LayerData& data) -> TileRequest::Buffer {
        return {cache.GetData(page) + data.offset, data.size, data.rowBytes};
    };
    TileRequest::Layer layer = {};
    layer.format = m_Info.GetLayer(index).tileFormat;
    layer.tile = getBuffer(m_Info.GetTileData(index));
    if (m_Info.HasNextMip())
        layer.nextMip = getBuffer(m_Info.GetNextMipData(index));
    return layer;
}

void TileMaker::Request(uint32_t tile, CpuCache* cache)
{
    // An abandoned request doesn't count as known, so its tile can be asked for again at once. It
    // does still count against the slots.
    const bool isKnown =
        std::any_of(m_Requests.begin(), m_Requests.end(),
                    [=](const Making& making) { return making.tile == tile && !making.isAbandoned; }) ||
        std::any_of(m_Made.begin(), m_Made.end(), [=](const Made& made) { return made.tile == tile; });
    if (isKnown || m_Requests.size() >= m_Params.requestSlots || !m_Params.callbacks->AcceptsRequests())
        return;

    const TableDesc& table = m_Info.GetTable();
    // Tiles overlap by their borders. With 24 texels and a border of 4, the inner part is 16, so
    // column 3 starts at 44 and column 0 at -4, which is why the numbers are signed.
    const auto inner = int32_t(table.tileWidth - 2 * table.borderWidth), border = int32_t(table.borderWidth);
    TileRequest request = {.x = int32_t(GetEntryX(tile)) * inner - border,
                           .y = int32_t(GetEntryY(tile)) * inner - border,
                           .width = table.tileWidth,
                           .height = table.tileHeight,
                           .level = GetEntryLevel(tile),
                           .layerCount = m_Info.GetLayerCount(),
                           .reserved = 0,
                           .layers = {}};
    uint32_t page;
    if (m_Params.isMadeOnGpu)
    {
        // Takes the first free place; an index equal to the size means that there is none.
        page = uint32_t(std::find(m_IsPlaceTaken.begin(), m_IsPlaceTaken.end(), false) - m_IsPlaceTaken.begin());
        if (page == m_IsPlaceTaken.size())
            return;
    }
    else if (!cache || (page = cache->TakePage(m_TileSet, tile)) == kNoPage)
        return;
    for (uint32_t i = 0; i < request.layerCount; ++i)
        request.layers[i] = m_Params.isMadeOnGpu ? GetLayerOnGpu(i, tile, page) : GetLayerInMemory(i, *cache, page);

    Making making = {tile, nullptr, page, false};
    // Only a request that was accepted is noted down and marks its place as taken.
    if (m_Params.callbacks->QueueRequest(request, making.slot) == kOk)
    {
        m_Requests.push_back(making);
        if (m_Params.isMadeOnGpu)
            m_IsPlaceTaken[page] = true;
    }
    else if (!m_Params.isMadeOnGpu)
    {
        // The page was already taken for this tile, so it is given back. Otherwise the tile would
        // seem to be on its way forever.
        cache->Forget(m_TileSet, tile);
        cache->FinishPage(page, false);
    }
}

void TileMaker::Update(CpuCache* cache)
{
    for (size_t i = 0; i < m_Requests.size();)
    {
        bool isValid = true;
        // False means that the game isn't done, so the request stays for the next update. After an
        // erase the index stays, as the next request has moved there.
        if (!m_Params.callbacks->ReleaseRequest(m_Requests[i].slot, isValid))
        {
            ++i;
            continue;
        }
        Finish(m_Requests[i], isValid, cache);
        m_Requests.erase(m_Requests.begin() + ptrdiff_t(i));
    }
}

void TileMaker::Finish(const Making& making, bool isValid, CpuCache* cache)
{
    if (m_Params.isMadeOnGpu)
    {
        // The place stays taken only while it holds a tile that is still wanted.
        m_IsPlaceTaken[making.page] = isValid && !making.isAbandoned;
        if (m_IsPlaceTaken[making.page])
            m_Made.push_back(GetPlace(making.tile, making.page));
        return;
    }
    if (!cache)
        return;
    // What was dropped may be asked for again. An abandoned page belongs to no tile any more.
    if (!isValid && !making.isAbandoned)
        cache->Forget(m_TileSet, making.tile);
    // Needed for abandoned pages as well, since they were reserved all the same. Their tile isn't
    // forgotten again: it may have a newer page by now, which would be lost.
    cache->FinishPage(making.page, isValid);
}

void TileMaker::ForgetMade(size_t index)
{
    // Frees the place while the entry still tells which one it is.
    m_IsPlaceTaken[m_Made[index].place] = false;
    m_Made.erase(m_Made.begin() + ptrdiff_t(index));
}

void TileMaker::Invalidate(uint32_t tile, CpuCache* cache)
{
    // A request that the game has not looked at yet can be abandoned: the next one will be up to date.
    bool isBeingMade = false;
    for (Making& making : m_Requests)
        if (making.tile == tile && !making.isAbandoned)
        {
            // An abandoned request stays in the list, because its room can't be reused until the
            // game has released it.
            making.isAbandoned = m_Params.callbacks->CanAbandonRequest(making.slot);
            if (making.isAbandoned)
                m_Params.callbacks->AbandonRequest(making.slot);
            else
                isBeingMade = true;
        }
    // If a request goes on, its page is still being written for this tile, so the cache has to
    // remember it.
    if (cache && !isBeingMade)
        cache->Forget(m_TileSet, tile);
    // Runs backwards, so that removing an entry doesn't move those still to be looked at.
    for (size_t i = m_Made.size(); i-- > 0;)
        if (m_Made[i].tile == tile)
            ForgetMade(i);
}
} // namespace TileKit
