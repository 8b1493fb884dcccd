/*
 * Shares out the pages of one array texture among tiles and records which tile lies where. A
 * tile's key holds its tile set in the upper 32 bits and its entry in the lower ones, and m_Lookup
 * leads from there to the page. BeginFrame opens a frame; then Use keeps pages that are already
 * filled, and TakePage claims others in the order that m_Order gives. Whenever an entry gains or
 * loses a page, this is noted in m_Changes until TakeChanges fetches it for the tile set.
 */
#include "Modules/VirtualTexturing/Gpu/GpuCache.h"

#include "Runtime/Allocator/Allocate.h"

#include <algorithm>
#include <cmath>

namespace TileKit
{
// Translation tables have no bits for more.
constexpr uint32_t kMaxColumns = 64, kMaxSlices = 127;

bool GpuCacheParams::IsCompatible(const TileSetInfo& info, uint32_t layer) const
{
    // The size is passed on only to fill the struct and isn't compared. If the layer doesn't
    // exist, the fields of other are never read.
    GpuCacheParams other;
    return FillGpuCacheParams(info, layer, size, other) == kOk && format == other.format &&
           tileSize == other.tileSize && hasNextMip == other.hasNextMip && isProcedural == other.isProcedural;
}

Result FillGpuCacheParams(const TileSetInfo& info, uint32_t layer, uint64_t size, GpuCacheParams& params)
{
    if (layer >= info.GetLayerCount())
        return kInvalid;
    params = {.size = size,
              .format = info.GetLayer(layer).GetPixelFormat(),
              .tileSize = info.GetTable().tileWidth,
              .hasNextMip = info.HasNextMip(),
              .isProcedural = info.IsProcedural()};
    return kOk;
}

Result GpuCache::Create(const GpuCacheParams& params, GpuDevice& device, GpuCache*& out)
{
    constexpr uint32_t kUsualColumns = 8; // small slices, so that the size is met well
    GpuCapabilities capabilities;
    device.GetCapabilities(capabilities);
    TextureDesc desc = {.width = params.tileSize,
                        .height = params.tileSize,
                        .mipCount = params.hasNextMip ? 2U : 1U,
                        .format = params.format,
                        .filter = params.hasNextMip ? 2U : 1U,
                        .usage = kUsagePages};
    // Measured for a single page, before width and height grow to those of a slice. A size of 0
    // means that the format is unknown, and must not reach the division.
    const uint64_t pageSize = device.GetTextureSize(desc);
    if (pageSize == 0 || params.tileSize > capabilities.maxTextureSize)
        return kInvalid;
    const uint64_t pageCount = std::max<uint64_t>(params.size / pageSize, 1);
    const uint32_t mostSlices = std::min(capabilities.maxTextureSlices, kMaxSlices);
    const uint32_t mostColumns = std::min(capabilities.maxTextureSize / params.tileSize, kMaxColumns);
    const auto getEdge = [](uint64_t count) { return uint32_t(std::sqrt(double(count))); };
    // Keeps the slices within mostSlices. For 20000 pages and 127 slices, 20000 / 127 is 157 with
    // a root of 12, so 13 columns are needed, and 20000 / 169 gives 118 slices. For 1000 pages the
    // usual 8 columns suffice, with 15 slices and thus 960 pages.
    const uint32_t leastColumns = getEdge(pageCount / mostSlices) + 1;
    const uint32_t columns = std::min(std::max(std::min(kUsualColumns, getEdge(pageCount)), leastColumns), mostColumns);
    desc.width = desc.height = columns * params.tileSize;
    desc.slices = uint32_t(std::clamp<uint64_t>(pageCount / (columns * columns), 1, mostSlices));

    auto* const cache = NewWithLabel<GpuCache>(kMemVirtualTexturing, params, device);
    if (!device.CreateTexture(desc, cache->m_Texture))
    {
        DeleteWithLabel(cache, kMemVirtualTexturing);
        return kOutOfMemory;
    }
    cache->m_Columns = columns;
    cache->m_Pages.resize(size_t(columns) * columns * desc.slices);
    cache->m_Order.Resize(uint32_t(cache->m_Pages.size()));
    out = cache;
    return kOk;
}

GpuCache::Place GpuCache::GetPlace(uint32_t page) const
{
    const uint32_t pagesInSlice = m_Columns * m_Columns;
    return {page / pagesInSlice, page % m_Columns, page % pagesInSlice / m_Columns};
}

uint32_t GpuCache::GetLocation(uint32_t page, uint32_t widthLog2) const
{
    const Place place = GetPlace(page);
    // From the lowest bit: 4 bits of width, then y, x from bit 14 and the slice from bit 24. With
    // 8 columns, page 75 is slice 1, x 3, y 1, and a widthLog2 of 5 makes it 0x100C015.
    return (place.x << 10 | place.slice << 20 | place.y) << 4 | widthLog2;
}

// --- Pages ---

void GpuCache::BeginFrame()
{
    ++m_Frame;
    m_UsedPages = 0;
}

bool GpuCache::HasRoom() const
{
    return float(m_UsedPages) < float(m_Pages.size()) * m_ClaimRatio;
}

void GpuCache::MarkUsed(uint32_t page)
{
    // Counts a page once per frame, so the test must come before lastFrame is set.
    m_UsedPages += m_Pages[page].lastFrame != m_Frame;
    m_Pages[page].lastFrame = m_Frame;
    m_Order.MarkUsed(page);
}

bool GpuCache::Use(uint32_t tileSet, uint32_t entry)
{
    const auto found = m_Lookup.find(MakeKey(tileSet, entry));
    if (found == m_Lookup.end())
        return false;
    // Dirty tiles are marked too: their old contents are still shown, so no other tile may take
    // the page in this frame.
    MarkUsed(found->second);
    return !m_Pages[found->second].isDirty;
}

uint32_t GpuCache::TakePage(uint32_t tileSet, uint32_t entry)
{
    const uint64_t key = MakeKey(tileSet, entry);
    const auto found = m_Lookup.find(key);
    const uint32_t page = found == m_Lookup.end() ? m_Order.GetOldest() : found->second;
    if (found == m_Lookup.end())
    {
        // If even the oldest page belongs to this frame, all of them do. A page forgotten during
        // this frame keeps its lastFrame, so isUsed must be tested as well.
        if (m_Pages[page].isUsed && m_Pages[page].lastFrame == m_Frame)
            return kNoPage;
        Forget(page);
        m_Lookup.insert(key, page);
        Note(key, page);
    }
    // Must come before the page is filled in, or the new lastFrame would keep it from being
    // counted for HasRoom.
    MarkUsed(page);
    m_Pages[page] = {key, m_Frame, true, false};
    return page;
}

void GpuCache::MarkDirty(uint32_t tileSet, uint32_t entry)
{
    if (const auto found = m_Lookup.find(MakeKey(tileSet, entry)); found != m_Lookup.end())
        m_Pages[found->second].isDirty = true;
}

void GpuCache::Forget(uint32_t page)
{
    if (!m_Pages[page].isUsed)
        return;
    m_Pages[page].isUsed = false;
    m_Lookup.erase(m_Pages[page].key);
    Note(m_Pages[page].key, kNoPage);
    m_Order.MarkUnused(page);
}

void GpuCache::Forget(uint32_t tileSet, uint32_t entry)
{
    if (const auto found = m_Lookup.find(MakeKey(tileSet, entry)); found != m_Lookup.end())
        Forget(found->second);
}

void GpuCache::ForgetAll(uint32_t tileSet)
{
    // Unused pages keep their last key and may match as well; Forget passes over them.
    for (uint32_t page = 0; page < m_Pages.size(); ++page)
        if (uint32_t(m_Pages[page].key >> 32) == tileSet)
            Forget(page);
}

void GpuCache::Flush()
{
    for (uint32_t page = 0; page < m_Pages.size(); ++page)
        Forget(page);
}

bool GpuCache::HasChanges(uint32_t tileSet) const
{
    return m_Changes.contains(tileSet);
}

GpuCache::Changes GpuCache::TakeChanges(uint32_t tileSet)
{
    const auto found = m_Changes.find(tileSet);
    if (found == m_Changes.end())
        return {};
    // Notes for the same entry replace each other, so an entry that moved twice appears once, with
    // its latest page.
    Changes changes = std::move(found->second);
    m_Changes.erase(found);
    return changes;
}
} // namespace TileKit
