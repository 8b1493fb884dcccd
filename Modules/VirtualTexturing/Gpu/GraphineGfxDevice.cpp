/*
 * Carries out the tile kit's texture and upload calls on the engine's graphics device.
 * CreateTexture either takes a waiting render texture or makes a new one, under the pending ID if
 * one was set beforehand. Tiles from memory go through UploadTiledRectangles: Reserve sees to it
 * that the strips of each format are large enough, AddToBatch writes the tiles into mapped
 * surfaces, and Flush sends one copy command per surface. GetUploadBudget uses the same Reserve
 * earlier, so that the kit learns how much it may send. The strips live in m_Strips from call to
 * call, while m_Batch is empty again after each one.
 */
#include "Modules/VirtualTexturing/Gpu/GraphineGfxDevice.h"

#include "Modules/VirtualTexturing/Gpu/PixelFormats.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/GfxDevice/TextureSamplerDesc.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <cstring>

using namespace TileKit;

static LazyStaticObject<GraphineGfxDevice> s_Device(kMemVirtualTexturing, "VirtualTexturing", "GraphineGfxDevice");

GraphineGfxDevice& GetGraphineGfxDevice()
{
    return *s_Device;
}

bool GraphineGfxDevice::GetCapabilities(GpuCapabilities& capabilities)
{
    // The first may be sampled in any way, the others also between their pixels.
    static constexpr GraphicsFormat kFormats[std::size(GpuCapabilities().formats)][5] = {
        {kFormatBC1_SRGB, kFormatBC1_UNorm},
        {kFormatBC3_SRGB, kFormatBC3_UNorm},
        {kFormatBC4_UNorm, kFormatBC4_SNorm},
        {kFormatBC5_UNorm, kFormatBC5_SNorm},
        {kFormatBC6H_UFloat, kFormatBC6H_SFloat},
        {kFormatBC7_SRGB, kFormatBC7_UNorm},
        {kFormatASTC4X4_SRGB, kFormatASTC4X4_UNorm},
        {kFormatASTC8X8_SRGB, kFormatASTC8X8_UNorm},
        {kFormatR8_SRGB, kFormatR8_UNorm, kFormatR8_SInt, kFormatR8_SNorm, kFormatR8_UInt},
        {kFormatRG8_SRGB, kFormatRG8_UNorm, kFormatRG8_SInt, kFormatRG8_SNorm, kFormatRG8_UInt},
        {kFormatRGB8_SRGB, kFormatRGB8_UNorm, kFormatRGB8_SInt, kFormatRGB8_SNorm, kFormatRGB8_UInt},
        {kFormatR16_UNorm, kFormatR16_SFloat, kFormatR16_SInt, kFormatR16_SNorm, kFormatR16_UInt},
        {kFormatRG16_UNorm, kFormatRG16_SFloat, kFormatRG16_SInt, kFormatRG16_SNorm, kFormatRG16_UInt},
        {kFormatRGB16_UNorm, kFormatRGB16_SFloat, kFormatRGB16_SInt, kFormatRGB16_SNorm, kFormatRGB16_UInt},
        {kFormatR32_UInt, kFormatR32_SFloat, kFormatR32_SInt},
        {kFormatRG32_UInt, kFormatRG32_SFloat, kFormatRG32_SInt},
        {kFormatRGB32_UInt, kFormatRGB32_SFloat},
        {kFormatRGB10A2_UNorm},
    };
    // Index of the first row, that of R16, in which the first format must support linear filtering
    // too.
    constexpr size_t kFirstLinear = 11;
    const GraphicsCaps& caps = GetGraphicsCaps();
    capabilities = {.maxTextureSize = caps.m_MaxTextureSize,
                    .maxAnisotropy = caps.m_HasAnisoFiltering ? uint32_t(caps.m_MaxAnisoLevel) : 0,
                    .formats = {},
                    .maxTextureSlices = caps.m_MaxTextureArraySlices};
    // Row i of the table answers for capabilities.formats[i], so both must keep the same order.
    // One supported format is enough for the whole row. The inner loop takes references because
    // the address tells whether a format is the first of its row.
    for (size_t i = 0; i < std::size(kFormats); ++i)
        for (const GraphicsFormat& format : kFormats[i])
        {
            const FormatUsage usage = i < kFirstLinear && &format == kFormats[i] ? kUsageSample : kUsageLinear;
            capabilities.formats[i] |= format != kFormatNone && caps.IsFormatSupported(format, usage, true);
        }
    return true;
}

bool GraphineGfxDevice::IsFormatSupported(const PixelFormat& format)
{
    return GetGraphicsFormat(format) != kFormatNone;
}

// Returns 0 for a format without a counterpart in the engine, which GpuCache::Create takes as a
// reason to refuse the parameters.
uint64_t GraphineGfxDevice::GetTextureSize(const TextureDesc& desc)
{
    const GraphicsFormat format = GetGraphicsFormat(desc.format);
    return format == kFormatNone
               ? 0
               : desc.slices * ComputeMipChainSize2D(int(desc.width), int(desc.height), format, int(desc.mipCount));
}

uint64_t GraphineGfxDevice::GetMipSize(const TextureDesc& desc, uint32_t mip)
{
    const GraphicsFormat format = GetGraphicsFormat(desc.format);
    return format == kFormatNone ? 0 : ComputeMipLevelSize(int(desc.width), int(desc.height), format, int(mip));
}

// --- Textures ---

bool GraphineGfxDevice::TakePreparedTexture(const TextureDesc& desc, TileTexture& texture)
{
    // The format is compared with that of the texture, not of the description, so the caller must
    // have converted it already.
    const auto fits = [&](const PreparedTexture& candidate)
    {
        return candidate.width == desc.width && candidate.height == desc.height &&
               candidate.mipCount == desc.mipCount && candidate.format == texture.format;
    };
    PreparedTexture* const found = std::find_if(m_PreparedTextures.begin(), m_PreparedTextures.end(), fits);
    if (found == m_PreparedTextures.end())
        return false;
    texture.textureID = found->textureID;
    // Marks the texture as one that belongs to a render texture, so that DestroyTexture leaves the
    // device's texture and its ID alone.
    texture.renderTexture = found->instanceID;
    // Each waiting texture is handed out once. Two equal requests need two prepared textures, and
    // get them in the order in which they were added.
    m_PreparedTextures.erase(found);
    return true;
}

/// Data may be null: then the texture has any contents.
static void UploadTexture(const TextureDesc& desc, const void* data, const TileTexture& texture)
{
    const int width = int(desc.width), height = int(desc.height), mipCount = int(desc.mipCount);
    const size_t size = data ? ComputeMipChainSize2D(width, height, texture.format, mipCount) : 0;
    const uint32_t flags = data ? 0U : kUploadWithoutData;
    if (texture.dimension == kTexDim2DArray)
        GetGfxDevice()->UploadTexture2DArray(texture.textureID, data, size, width, height, int(desc.slices),
                                             texture.format, mipCount, flags);
    else
        GetGfxDevice()->UploadTexture2D(texture.textureID, texture.dimension, data, size, width, height, texture.format,
                                        mipCount, flags);
}

bool GraphineGfxDevice::CreateTexture(const TextureDesc& desc, bool isPrepared, const void* data, TileTexture*& texture)
{
    GfxDevice& device = *GetGfxDevice();
    // Textures for pages are arrays even if they have a single slice, so a small cache has the
    // same dimension as a large one.
    TileTexture made = {.format = GetGraphicsFormat(desc.format),
                        .mipCount = desc.mipCount,
                        .dimension = desc.slices > 1 || desc.usage == kUsagePages ? kTexDim2DArray : kTexDim2D};
    // Has to be worked out before the exchange below, which clears the pending ID. A prepared
    // texture doesn't use up that ID.
    const bool isOwnID = m_PendingTextureID == kNoTextureID; // else it stays the manager's until there is a texture
    if (isPrepared)
    {
        if (!TakePreparedTexture(desc, made))
            return false;
    }
    else
    {
        made.textureID = isOwnID ? device.CreateTextureID() : std::exchange(m_PendingTextureID, kNoTextureID);
        UploadTexture(desc, data, made);
    }
    // The native pointer decides whether there is a texture, for new and for prepared ones alike.
    // The caller's pointer is left as it was on this path.
    if (!device.GetNativeTexturePointer(made.textureID))
    {
        if (!isPrepared && isOwnID)
            device.FreeTextureID(made.textureID);
        return false;
    }
    // Indexed by desc.filter: the cache asks for 2, trilinear, if its pages have a second level,
    // and for 1, bilinear, otherwise. Numbers past the end give point filtering.
    constexpr TextureFilterMode kFilters[] = {kTexFilterPoint, kTexFilterBilinear, kTexFilterTrilinear,
                                              kTexFilterTrilinear};
    device.SetTextureParams(made.textureID,
                            {.dimension = made.dimension,
                             .filterMode = desc.filter < std::size(kFilters) ? kFilters[desc.filter] : kTexFilterPoint,
                             .wrapU = kTexWrapClamp,
                             .wrapV = kTexWrapClamp,
                             .wrapW = kTexWrapClamp,
                             .anisoLevel = int32_t(desc.anisotropy),
                             .hasMipMaps = desc.mipCount > 1,
                             .isSRGB = desc.format.dataType == kSRGB});
    texture = NewWithLabel<TileTexture>(kMemVirtualTexturing, made);
    return texture != nullptr;
}

void GraphineGfxDevice::DestroyTexture(TileTexture* texture)
{
    if (!texture)
        return;
    // Of a render texture, only the record made by CreateTexture is deleted.
    if (!texture->renderTexture)
    {
        GetGfxDevice()->DeleteTexture(texture->textureID);
        // The request to keep an ID holds for one texture and is used up here. Destroying a render
        // texture in between doesn't use it up.
        if (!std::exchange(m_KeepsTextureID, false))
            GetGfxDevice()->FreeTextureID(texture->textureID);
    }
    DeleteWithLabel(texture, kMemVirtualTexturing);
}

// --- Uploads ---

void GraphineGfxDevice::SetShuttingDown(bool isShuttingDown)
{
    m_IsShuttingDown = isShuttingDown;
    // Tiles that still wait are dropped. From now on the upload methods do nothing but report
    // success, until the flag is taken back.
    m_Batch.clear();
}

bool GraphineGfxDevice::UploadDiscardRectangles(TileTexture* texture, const LevelUpload* levels, uint32_t count)
{
    if (m_IsShuttingDown)
        return true;
    // Each upload replaces a level from its upper left corner on, straight from memory and without
    // the upload surfaces.
    for (const LevelUpload* level = levels; level != levels + count; ++level)
        GetGfxDevice()->UploadTextureSubData2D(texture->textureID, level->data, level->size, int(level->mip), 0, 0,
                                               int(level->width), int(level->height), texture->format, 0);
    return true;
}

bool GraphineGfxDevice::UploadGPURectangles(const TileCopy* tiles, uint32_t count)
{
    if (m_IsShuttingDown)
        return true;
    for (const TileCopy* tile = tiles; tile != tiles + count; ++tile)
    {
        // Tiles are read from level 0 of the source, whatever level they go to.
        const TextureSlice from = {tile->source->textureID, int(tile->sourceElement), 0, int(tile->source->mipCount)};
        const TextureSlice to = {tile->destination->textureID, int(tile->element), int(tile->mip),
                                 int(tile->destination->mipCount)};
        GetGfxDevice()->CopyTextureRegion(
            {{from, int(tile->sourceX), int(tile->sourceY)}, int(tile->width), int(tile->height)},
            {to, int(tile->x), int(tile->y)});
    }
    return true;
}

bool GraphineGfxDevice::UploadTiledRectangles(const TileUpload* tiles, uint32_t count)
{
    if (m_IsShuttingDown)
        return true;
    Needs needs;
    for (const TileUpload* tile = tiles; tile != tiles + count; ++tile)
    {
        const GraphicsFormat format = tile->texture->format;
        // Sizes are rounded up to whole blocks, as AddToBatch does when it places the tiles. With
        // blocks of 4 by 4 pixels, a height of 134 counts as 136.
        needs[format].Add(1, RoundUp(tile->width, uint32_t(GetBlockWidth(format))),
                          RoundUp(tile->height, uint32_t(GetBlockHeight(format))));
    }
    // Must come before the first AddToBatch: Resize may destroy surfaces, and batched tiles refer
    // to surfaces by number.
    Reserve(needs); // mostly, the kit has asked before
    for (const TileUpload* tile = tiles; tile != tiles + count; ++tile)
        AddToBatch(*tile);
    Flush();
    // The next tiles begin on other surfaces.
    for (auto& [format, strips] : m_Strips)
        if (std::exchange(strips.isOpen, false))
            strips.GoOn();
    return true;
}

void GraphineGfxDevice::AddToBatch(const TileUpload& tile)
{
    const TileTexture& texture = *tile.texture;
    const auto blockWidth = uint32_t(GetBlockWidth(texture.format));
    const auto blockHeight = uint32_t(GetBlockHeight(texture.format));
    const uint32_t width = RoundUp(tile.width, blockWidth), height = RoundUp(tile.height, blockHeight);
    UploadStrips& strips = m_Strips[texture.format];
    // Resize leaves no surfaces if a tile is larger than the device allows or if a surface
    // couldn't be made.
    if (strips.surfaceCount == 0)
        return;
    strips.isOpen = true;
    // A tile is never split between surfaces. GoOn also resets the mapping, so the next surface is
    // mapped before it is written.
    if (strips.fillHeight + height > strips.height)
        strips.GoOn();
    // A surface is mapped when its first tile arrives, and later tiles on it use the same mapping.
    if (strips.mapped != int32_t(strips.current))
    {
        strips.mapping = GetGfxDevice()->MapUploadSurface(strips.surfaces[strips.current]);
        strips.mapped = int32_t(strips.current);
    }
    if (!strips.mapping.data)
        return;

    const uint32_t y = strips.fillHeight;
    strips.fillHeight += height;
    // Positions count pixels, but the rows in memory are rows of blocks. With blocks 4 pixels
    // high, y = 136 is row 34. The division leaves no remainder, because fillHeight grows by whole
    // blocks only.
    auto* const target = static_cast<uint8_t*>(strips.mapping.data) + size_t(y / blockHeight) * strips.mapping.rowBytes;
    if (strips.mapping.format == texture.format)
    {
        const auto rowBytes = size_t(ComputeBlockRowBytes(int(tile.width), texture.format));
        // Copied row by row, since the tile and the surface may have different distances between
        // their rows.
        for (uint32_t row = 0; row < height / blockHeight; ++row)
            memcpy(target + size_t(row) * strips.mapping.rowBytes,
                   static_cast<const uint8_t*>(tile.data) + size_t(row) * tile.rowBytes, rowBytes);
    }
    else
    {
        // The surface may have another format than the one asked for. Both images are only views
        // of the memory, so the converted pixels land directly in the mapped surface.
        const ImageReference source(int(tile.width), int(tile.height), int(tile.rowBytes), texture.format,
                                    const_cast<void*>(tile.data));
        ImageReference converted(int(tile.width), int(tile.height), int(strips.mapping.rowBytes), strips.mapping.format,
                                 target);
        converted.SetImage(source);
    }
    // Tiles lie one below the other at the left edge, so y alone tells where the source is.
    m_Batch.push_back({strips.surfaces[strips.current],
                       {.sourceX = 0,
                        .sourceY = y,
                        .width = width,
                        .height = height,
                        .texture = texture.textureID,
                        .element = tile.element,
                        .mip = tile.mip,
                        .x = tile.x,
                        .y = tile.y,
                        .mipCount = texture.mipCount}});
    // Keeps a batch within kMaxBatch. Of 1200 tiles, 1024 leave in two batches here, and the last
    // 176 with the Flush at the end of UploadTiledRectangles.
    if (m_Batch.size() == kMaxBatch)
        Flush();
}

void GraphineGfxDevice::Flush()
{
    // Brings the tiles of each surface together, so that surfaces 7, 9, 7 need two commands
    // instead of three. The sort is stable, so tiles on the same surface are copied in the order
    // in which they came.
    std::stable_sort(m_Batch.begin(), m_Batch.end(),
                     [](const BatchedTile& a, const BatchedTile& b) { return a.surface < b.surface; });
    for (size_t i = 0; i < m_Batch.size();)
    {
        const uint32_t surface = m_Batch[i].surface;
        m_Regions.clear();
        // The inner loop moves i past the whole group, which is why the outer one has no step of
        // its own.
        for (; i < m_Batch.size() && m_Batch[i].surface == surface; ++i)
            m_Regions.push_back(m_Batch[i].region);
        GetGfxDevice()->UploadFromSurface(surface, m_Regions.data(), int32_t(m_Regions.size()));
    }
    m_Batch.clear();
}

// --- Upload surfaces ---

void GraphineGfxDevice::GetUploadBudget(uint32_t count, const UploadRequest* requests, uint32_t* allowances)
{
    // Without requests there is nothing to fill in, and the division below would be by zero.
    if (count == 0)
        return;
    Needs needs;
    for (const UploadRequest* request = requests; request != requests + count; ++request)
        for (uint32_t i = 0; i < request->formatCount; ++i)
        {
            const UploadRequest::Tiles& tiles = request->tiles[i];
            needs[GetGraphicsFormat(tiles.format)].Add(tiles.count, tiles.width, tiles.height);
        }
    // No more than kMaxBatch tiles are allowed anyway, so surfaces for more would be wasted.
    for (auto& [format, need] : needs)
        need.count = std::min(need.count, kMaxBatch);
    // All requests get the same allowance. With 3 of them it is at most 512 / 3 = 170 tiles, or
    // less if the surfaces hold fewer.
    std::fill_n(allowances, count, std::min(kMaxBatch / count, Reserve(needs)));
}

/// Returns how many tiles of each format a frame may upload.
uint32_t GraphineGfxDevice::Reserve(const Needs& needs)
{
    uint32_t capacity = needs.empty() ? 0 : kMaxBatch;
    // The scarcest format sets the result: if one can't get surfaces, it is 0. The loop still goes
    // through the rest, so their strips are prepared as well.
    for (const auto& [format, need] : needs)
        capacity = std::min(capacity, Resize(m_Strips[format], format, need.count, need.width, need.height));
    return capacity;
}

// Returns how many tiles of the given size the strips hold per frame, after replacing the surfaces
// if they hold fewer than count. The result may still be below count when kMaxSurfaces is reached.
uint32_t GraphineGfxDevice::Resize(UploadStrips& strips, GraphicsFormat format, uint32_t count, uint32_t width,
                                   uint32_t height)
{
    const uint32_t largest = GetGraphicsCaps().m_MaxTextureSize;
    if (count == 0 || width == 0 || height == 0)
        return 0;
    // A tile more than wide enough has a surface's rows to itself.
    const auto getCapacity = [&]
    { return strips.width < width ? 0U : strips.surfacesPerFrame * (strips.height / height); };
    if (strips.surfaceCount && getCapacity() >= count)
        return getCapacity();
    // Also sets surfaceCount back to 0, where the loop that makes the new surfaces must start.
    DestroySurfaces(strips);
    // The halving below relies on this: a single tile that is too high would keep it going
    // forever, as 1 is rounded up to 1 again.
    if (width > largest || height > largest)
        return 0;
    uint32_t tilesPerSurface = count, factor = 1;
    // Halves the tiles per surface until they fit, rounding up so that none is lost. For 512 tiles
    // of height 136 and a limit of 16384, it ends at 64 tiles, 8704 pixels high, with a factor of
    // 8. That makes 24 surfaces, 8 of them for each frame.
    while (height * tilesPerSurface > largest)
    {
        tilesPerSurface = (tilesPerSurface + 1) / 2;
        factor *= 2;
    }
    const uint32_t surfaceCount = std::min(3 * factor, kMaxSurfaces);
    strips.width = width;
    strips.height = height * tilesPerSurface;
    // When kMaxSurfaces cuts the number, a frame gets a third of what is left: 64 surfaces give 21
    // per frame, however large the factor is.
    strips.surfacesPerFrame = std::min(factor, surfaceCount / 3);
    for (; strips.surfaceCount < surfaceCount; ++strips.surfaceCount)
    {
        const uint32_t surface = GetGfxDevice()->CreateUploadSurface(int(strips.width), int(strips.height), format);
        if (!surface)
        {
            // surfaceCount grows only after a surface was made, so exactly those that exist are
            // destroyed.
            DestroySurfaces(strips);
            return 0;
        }
        strips.surfaces[strips.surfaceCount] = surface;
    }
    return getCapacity();
}

void GraphineGfxDevice::DestroySurfaces(UploadStrips& strips)
{
    for (uint32_t i = 0; i < strips.surfaceCount; ++i)
        GetGfxDevice()->DestroyUploadSurface(strips.surfaces[i]);
    // Clears the mapping and the fill position along with the numbers, so nothing points into a
    // destroyed surface.
    strips = UploadStrips();
}

void GraphineGfxDevice::ReleaseUploadSurfaces()
{
    for (auto& [format, strips] : m_Strips)
        DestroySurfaces(strips);
    // Later uploads start with empty strips, for which Reserve makes surfaces again.
    m_Strips.clear();
}
