/*
 * Keeps textures on sparse heaps and maps, fills and unmaps their tiles one at a time. Creation
 * makes a heap and a texture, maps the tile shared by the small levels and leaves a
 * SparseTextureMetal in the texture's record, which later updates find by the id. mappedTiles must
 * change together with the mapping commands, since GrowSparseHeap replays it to rebuild the
 * texture in a larger heap. Mappings go through the state encoder and pixels through the upload
 * encoder, so state changes are committed before the copies that rely on them.
 */
#include "Platform/Metal/Resources/SparseTextureMetal.h"

#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Platform/Metal/Resources/MetalFormats.h"
#include "Platform/Metal/Resources/MetalTextureCopies.h"
#include "Platform/Metal/Resources/MetalTextureTable.h"
#include "Platform/Metal/Resources/MetalTextureUpload.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"

#include <algorithm>

namespace
{
// In tiles, without the shared one. GrowSparseHeap doubles it when it is used up.
constexpr uint64_t kFirstHeapCapacity = 32;
using Tile = SparseTextureMetal::Tile;

/// The heap has room for the tiles, and for one more that the small levels share.
Gpu::Ref<Gpu::Heap> NewSparseHeap(uint64_t tileCount)
{
    // For 32 tiles the heap is 33 tiles large, so the tail needs no place in heapCapacity.
    const uint64_t size = (tileCount + 1) * GetMetalDevice()->GetSparseTileSizeInBytes();
    return GetMetalDevice()->NewHeap({Gpu::HeapType::Sparse, size, Gpu::kStorageModePrivate});
}

/// Maps the tile that the small levels share. The first of these levels stands for all of them.
void MapTail(MetalContext& context, Gpu::Texture* texture)
{
    const uint32_t tail = texture->GetFirstMipmapInTail();
    if (tail < texture->GetMipmapLevelCount())
        context.GetStateEncoder()->UpdateTextureMapping(texture, Gpu::SparseTextureMappingMode::Map, {}, tail, 0);
}

// Rounds each level up to whole tiles and adds one for the tail, if there is one. With tiles of
// 128 x 128, a level of 300 x 200 counts 3 * 2 = 6.
uint64_t CountTiles(const Gpu::Texture& texture, const Gpu::Extent& tileSize)
{
    const uint32_t tail = texture.GetFirstMipmapInTail();
    uint64_t count = tail < texture.GetMipmapLevelCount() ? 1 : 0;
    // The tail may begin past the last level, so the loop is bounded by both.
    for (uint32_t level = 0; level < std::min(tail, texture.GetMipmapLevelCount()); ++level)
    {
        const Gpu::Extent size = GetLevelSize(texture, level);
        count += uint64_t((size.width + tileSize.width - 1) / tileSize.width) *
                 ((size.height + tileSize.height - 1) / tileSize.height);
    }
    return count;
}

/// Tiles at the edges are cut. Empty for tiles outside of their level.
Gpu::Region GetTileRegion(const SparseTextureMetal& sparse, const Gpu::Texture& texture, const Tile& tile)
{
    if (tile.level >= texture.GetMipmapLevelCount())
        return {{}, {0, 0, 0}};
    const Gpu::Extent level = GetLevelSize(texture, tile.level);
    // In 64 bits, so that a large tile index can't wrap around and seem to lie inside the level.
    const uint64_t x = uint64_t(tile.x) * sparse.tileSize.width;
    const uint64_t y = uint64_t(tile.y) * sparse.tileSize.height;
    if (x >= level.width || y >= level.height)
        return {{}, {0, 0, 0}};
    // With tiles 128 wide in a level 300 wide, tile 2 starts at 256 and is 44 wide.
    return {{uint32_t(x), uint32_t(y)},
            {std::min(sparse.tileSize.width, level.width - uint32_t(x)),
             std::min(sparse.tileSize.height, level.height - uint32_t(y))}};
}

/// Moves the texture into a heap that is twice as large. Returns false when there is no memory.
bool GrowSparseHeap(MetalContext& context, TextureID id, Gpu::Ref<Gpu::Texture>& texture, SparseTextureMetal& sparse)
{
    // A texture of 100 tiles goes from 32 to 64 and then to 100. The caller grows a full heap only
    // for a tile that isn't mapped yet, so the result is larger than before.
    const uint64_t capacity = std::min(sparse.tileCount, 2 * sparse.heapCapacity);
    const Gpu::Ref<Gpu::Heap> heap = NewSparseHeap(capacity);
    // Nothing of the old texture is touched until both objects exist, so a failure leaves it
    // usable.
    const Gpu::Ref<Gpu::Texture> larger = heap ? heap->NewTexture(texture->GetDescriptor()) : nullptr;
    if (!larger)
        return false;
    heap->label = texture->GetHeap()->label;
    larger->label = texture->label;

    std::vector<Gpu::Region> regions;
    std::vector<uint32_t> levels;
    for (const Tile& tile : sparse.mappedTiles)
    {
        // Mappings count in tiles, while the copies below count in pixels.
        regions.push_back({{tile.x, tile.y}, {}});
        levels.push_back(tile.level);
    }
    const std::vector<uint32_t> slices(levels.size());
    context.GetStateEncoder()->UpdateTextureMappings(larger, Gpu::SparseTextureMappingMode::Map, regions, levels.data(),
                                                     slices.data());
    MapTail(context, larger);
    // The copies need the tiles' memory in place; what is written to unmapped tiles is lost.
    context.CommitStateChangeWork();

    Gpu::BlitCommandEncoder* const encoder = context.GetUploadEncoder();
    for (const Tile& tile : sparse.mappedTiles)
    {
        const Gpu::Region region = GetTileRegion(sparse, *texture, tile);
        encoder->Copy(texture, 0, tile.level, region.origin, region.size, larger, 0, tile.level, region.origin);
    }
    // The tail isn't in mappedTiles, so its levels are copied here, whole.
    for (uint32_t level = larger->GetFirstMipmapInTail(); level < larger->GetMipmapLevelCount(); ++level)
        encoder->Copy(texture, 0, level, {}, GetLevelSize(*texture, level), larger, 0, level, {});
    SwapTextureObject(id, texture, larger);
    // This is the caller's reference too, so the tile that made the heap grow is then mapped and
    // filled in the larger texture.
    texture = larger;
    sparse.heapCapacity = capacity;
    return true;
}
} // namespace

// The answer is also 1 x 1 when the heap or the texture can't be made, or when the id has no
// record.
Gpu::Extent CreateSparseTexture(GfxDeviceMetalBase& device, TextureID id, uint32_t width, uint32_t height,
                                GraphicsFormat format, uint32_t mipCount)
{
    constexpr Gpu::Extent kNone = {1, 1, 1};
    if (GetGraphicsCaps().m_SparseTextureSupport == 0 || GetMetalCaps().systemVersionLevel < kMetalSystem11)
        return kNone;
    MetalTextureSize size;
    size.width = width;
    size.height = height;
    size.mipCount = mipCount;
    const Gpu::PixelFormat metalFormat = GetMetalPixelFormat(format);
    const Gpu::Ref<Gpu::Heap> heap = NewSparseHeap(kFirstHeapCapacity);
    const Gpu::Ref<Gpu::Texture> texture =
        heap ? heap->NewTexture(
                   MakeTextureDescriptor(size, metalFormat, Gpu::kTextureUsageShaderRead, Gpu::kStorageModePrivate))
             : nullptr;
    if (!texture)
        return kNone;
    heap->label = core::Format("SparseHeap[%d]", id).c_str();
    texture->label = core::Format("SparseTexture_%dx%d[%d]", width, height, id).c_str();
    // Mapped from the start and never unmapped here, so updates of the small levels go straight to
    // the upload.
    MapTail(device.GetContext(), texture);
    device.GetContext().CommitStateChangeWork();

    SetTexture(id, texture);
    MetalTextureRecord* const record = GetTextureRecord(id);
    if (!record)
        return kNone;
    record->sparse = std::make_shared<SparseTextureMetal>();
    record->sparse->format = format;
    record->sparse->tileSize = GetMetalDevice()->GetSparseTileSize(Gpu::TextureType::Type2D, metalFormat, 1);
    record->sparse->tileCount = CountTiles(*texture, record->sparse->tileSize);
    record->sparse->heapCapacity = kFirstHeapCapacity;
    return record->sparse->tileSize;
}

void UpdateSparseTextureTile(GfxDeviceMetalBase& device, TextureID id, const Tile& tile, const void* data, size_t size,
                             size_t rowBytes)
{
    MetalTextureRecord* const record = GetTextureRecord(id);
    if (!record || !record->sparse)
        return;
    SparseTextureMetal& sparse = *record->sparse;
    // A reference of its own, which GrowSparseHeap can exchange while the record changes too.
    Gpu::Ref<Gpu::Texture> texture = record->texture;
    const Gpu::Region region = GetTileRegion(sparse, *texture, tile);
    if (region.size.width == 0)
        return;

    MetalContext& context = device.GetContext();
    const bool isMapped = sparse.mappedTiles.contains(tile);
    // True when an unmapped tile gets data or a mapped one gets null. New data for a mapped tile
    // only need the upload, and null for an unmapped one does nothing.
    if (tile.level < texture->GetFirstMipmapInTail() && isMapped != (data != nullptr))
    {
        // Without memory for a larger heap the tile stays unmapped and its data are dropped.
        if (data && sparse.mappedTiles.size() >= sparse.heapCapacity && !GrowSparseHeap(context, id, texture, sparse))
            return;
        if (!data)
            context.CommitUploadCommandBuffer(); // it may fill the tile
        context.GetStateEncoder()->UpdateTextureMapping(
            texture, data ? Gpu::SparseTextureMappingMode::Map : Gpu::SparseTextureMappingMode::Unmap,
            {{tile.x, tile.y}, {}}, tile.level, 0);
        context.CommitStateChangeWork(); // before the tile is filled
        if (data)
            sparse.mappedTiles.insert(tile);
        else
            sparse.mappedTiles.erase(tile);
    }
    if (!data)
        return;
    UploadTextureRegion(*context.GetUploadEncoder(), texture, tile.level, region,
                        {data, size, rowBytes, sparse.format});
    context.CountUpload();
}
