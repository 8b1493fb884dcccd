/*
 * Lays out a texture's levels and slices in one run of memory and moves pixels in and out of it.
 * Regions come in pixels and are turned into blocks before anything is copied, so compressed
 * formats take the same path as others. Views share the TextureMemory of their source and add an
 * offset in levels and slices. The CPU may have a copy of its own, which ReplaceRegion writes
 * along with the GPU's and GetBytes reads. Textures in sparse heaps have all their memory from the
 * start and only record which tiles count as mapped.
 */
#include "Host/Gpu/Memory/SoftwareTexture.h"

#include "Host/Gpu/Commands/CallLog.h"
#include "Host/Gpu/SoftwareDevice.h"

#include <bit>
#include <cstring>

namespace Host::Gpu
{
// The size is in blocks, not pixels. Rows are copied one by one, since the two images may differ
// in the distance between rows.
void CopyBlocks(const Image& from, const Image& to, const Extent& size, uint64_t bytesPerBlock)
{
    for (uint32_t z = 0; z < size.depth; ++z)
        for (uint32_t y = 0; y < size.height; ++y)
            memmove(to.At(0, 0, y, z), from.At(0, 0, y, z), size.width * bytesPerBlock);
}

static uint32_t CountBlocks(uint32_t pixels, uint32_t blockSize)
{
    // Rounds up: 5 pixels in blocks of 4 need 2 blocks.
    return (pixels + blockSize - 1) / blockSize;
}

static Extent CountBlocks(const PixelCodec& codec, const Extent& size)
{
    return {CountBlocks(size.width, codec.blockWidth), CountBlocks(size.height, codec.blockHeight), size.depth};
}

static Extent GetLevelSize(const TextureDescriptor& descriptor, uint32_t level)
{
    // A side stops shrinking at 1: 8 x 2 pixels have the levels 8 x 2, 4 x 1, 2 x 1 and 1 x 1.
    return {std::max(descriptor.width >> level, 1u), std::max(descriptor.height >> level, 1u),
            std::max(descriptor.depth >> level, 1u)};
}

static bool IsMultisample(TextureType type)
{
    return type == TextureType::Type2DMultisample || type == TextureType::Type2DMultisampleArray;
}

static uint32_t CountSlices(const TextureDescriptor& descriptor)
{
    // arrayLength counts whole cubes, and each of the six faces is a slice: 2 cubes are 12 slices.
    const bool isCube = descriptor.type == TextureType::Cube || descriptor.type == TextureType::CubeArray;
    return descriptor.arrayLength * (isCube ? 6 : 1);
}

/// Adds the levels; returns a slice's size.
static uint64_t LayOutLevels(const TextureDescriptor& descriptor, std::vector<TextureMemory::Level>* levels)
{
    const PixelCodec& codec = PixelCodec::Get(descriptor.pixelFormat);
    uint64_t offset = 0;
    for (uint32_t i = 0; i < descriptor.mipmapLevelCount; ++i)
    {
        const Extent blocks = CountBlocks(codec, GetLevelSize(descriptor, i));
        // The samples of a pixel widen its row; they do not add slices.
        const uint64_t bytesPerRow = uint64_t(blocks.width) * codec.bytes * descriptor.sampleCount;
        const uint64_t bytesPerImage = bytesPerRow * blocks.height;
        if (levels)
            levels->push_back({offset, bytesPerRow, bytesPerImage});
        // Each level's size is rounded up to 16 bytes, so the next one starts at a multiple of 16.
        // With 4 x 4 pixels of RGBA8Unorm, the levels lie at 0, 64 and 80, and the slice has 96
        // bytes, because the last 4 take up 16.
        offset += (bytesPerImage * blocks.depth + 15) & ~15ull;
    }
    return offset;
}

uint64_t SoftwareTexture::ComputeSize(const TextureDescriptor& descriptor)
{
    // This uses the same layout as the constructor, so that memory of this size holds what
    // GetImage points to.
    return LayOutLevels(descriptor, nullptr) * CountSlices(descriptor);
}

// Returns the first mistake as the end of a message, or null if there is none.
static const char* FindMistake(const SoftwareDevice& device, const TextureDescriptor& d)
{
    const PixelCodec& codec = PixelCodec::Get(d.pixelFormat);
    const uint32_t largest = d.type == TextureType::Type3D ? 2048 : 16384;
    const StorageMode storage = GetStorageMode(d.resourceOptions);
    const bool isCube = d.type == TextureType::Cube || d.type == TextureType::CubeArray;
    const bool isOnlyTheGpus = storage == StorageMode::Private || storage == StorageMode::Memoryless;
    if (codec.kind == PixelCodec::kNone || (codec.IsAppleOnly() && !device.GetDescriptor().appleFamily))
        return "the card does not know the format";
    if (!d.width || !d.height || !d.depth || !d.arrayLength || !d.mipmapLevelCount)
        return "it is empty";
    if (d.width > largest || d.height > largest || d.depth > 2048 || d.arrayLength > 2048)
        return "it is too large";
    // bit_width counts the halvings down to 1 along the longest side: 16 allows 5 levels, namely
    // 16, 8, 4, 2 and 1.
    if (d.mipmapLevelCount > uint32_t(std::bit_width(std::max({d.width, d.height, d.depth}))))
        return "it has too many levels";
    if (d.depth > 1 && d.type != TextureType::Type3D)
        return "only volumes have depth";
    if (isCube && d.width != d.height)
        return "a cube's faces are squares";
    // Multisample types need more than one sample, and the other types must not have more than
    // one.
    if (IsMultisample(d.type) != (d.sampleCount > 1) || !device.SupportsTextureSampleCount(d.sampleCount))
        return "the sample count does not fit";
    if ((d.sampleCount > 1 || codec.HasDepth() || codec.HasStencil()) && !isOnlyTheGpus)
        return "depths and samples must be private";
    if (codec.IsCompressed() && d.usage & (kTextureUsageRenderTarget | kTextureUsageShaderWrite))
        return "nobody can draw into compressed ones";
    if (storage == StorageMode::Memoryless &&
        (!device.GetDescriptor().appleFamily || !(d.usage & kTextureUsageRenderTarget)))
        return "only render targets of Apple's cards are memoryless";
    return nullptr;
}

bool SoftwareTexture::Check(const SoftwareDevice& device, const TextureDescriptor& descriptor)
{
    const char* mistake = FindMistake(device, descriptor);
    if (mistake)
        Fault("NewTexture: %u x %u x %u of format %u: %s", descriptor.width, descriptor.height, descriptor.depth,
              uint32_t(descriptor.pixelFormat), mistake);
    return !mistake;
}

// For textures in a buffer: NewLinear has already filled in the memory, and there is no heap.
SoftwareTexture::SoftwareTexture(const TextureDescriptor& descriptor, Ref<TextureMemory> memory)
    : Texture(descriptor, nullptr), m_Codec(PixelCodec::Get(descriptor.pixelFormat)), m_Memory(std::move(memory))
{
}

SoftwareTexture::SoftwareTexture(const SoftwareDevice& device, const TextureDescriptor& descriptor, Memory memory,
                                 Heap* heap)
    : Texture(descriptor, heap), m_Codec(PixelCodec::Get(descriptor.pixelFormat)), m_Memory(new TextureMemory)
{
    TextureMemory& own = *m_Memory;
    own.memory = std::move(memory);
    own.data = own.memory.Get();
    own.sliceSize = LayOutLevels(descriptor, &own.levels);
    // Without unified memory, a managed texture has a second copy, so the CPU sees the GPU's
    // changes only after ShowToCpu.
    if (GetStorageMode() == StorageMode::Managed && !device.HasUnifiedMemory())
        own.cpuCopy = Memory(ComputeSize(descriptor));
    // Private and memoryless textures are given no cpuData here, and CheckAccess turns away those
    // without it.
    if (GetStorageMode() == StorageMode::Shared || GetStorageMode() == StorageMode::Managed)
        own.cpuData = own.cpuCopy.Get() ? own.cpuCopy.Get() : own.data;
    if (heap && heap->GetDescriptor().type == HeapType::Sparse)
    {
        const Extent tile = device.GetSparseTileSize(GetType(), GetPixelFormat(), GetSampleCount());
        uint32_t level = 0;
        // The tail begins at the first level that is narrower or lower than a tile. 1024 x 1024
        // pixels with tiles of 128 x 128 have levels 0 to 3 in tiles and the tail from level 4 on.
        while (level < GetMipmapLevelCount() && GetLevelSize(level).width >= tile.width &&
               GetLevelSize(level).height >= tile.height)
            ++level;
        own.tiles = std::make_unique<SparseTiles>(tile, level);
    }
}

// No pixels are copied. The offsets add up, so views of views work: level 1 of a view that begins
// at level 2 is level 3 of the memory.
SoftwareTexture::SoftwareTexture(const SoftwareTexture& source, const TextureDescriptor& descriptor, Range levels,
                                 Range slices)
    : Texture(descriptor, source.GetHeap())
    , m_Codec(PixelCodec::Get(descriptor.pixelFormat))
    , m_Memory(source.m_Memory)
    , m_FirstLevel(source.m_FirstLevel + levels.first)
    , m_FirstSlice(source.m_FirstSlice + slices.first)
{
    // Otherwise a view would open to the CPU what its source keeps closed.
    m_IsFramebufferOnly = source.m_IsFramebufferOnly;
}

Ref<Texture> SoftwareTexture::NewLinear(SoftwareBuffer& buffer, const TextureDescriptor& descriptor, uint64_t offset,
                                        uint64_t bytesPerRow)
{
    const PixelCodec& codec = PixelCodec::Get(descriptor.pixelFormat);
    const Extent blocks = CountBlocks(codec, {descriptor.width, descriptor.height});
    // Rows may be longer than their pixels need, but not shorter, or they would overlap. The last
    // row, too, must have its full bytesPerRow within the buffer.
    if (descriptor.type != TextureType::Type2D || descriptor.mipmapLevelCount != 1 || codec.kind == PixelCodec::kNone ||
        bytesPerRow < uint64_t(blocks.width) * codec.bytes || !buffer.Contains(offset, bytesPerRow * blocks.height))
    {
        Fault("NewTexture: the buffer \"%s\" has no room for %u x %u pixels at %lu", buffer.label.c_str(),
              descriptor.width, descriptor.height, offset);
        return {};
    }
    const Ref<TextureMemory> memory = new TextureMemory;
    memory->buffer = &buffer;
    memory->data = buffer.GetGpuData() + offset;
    // If the buffer has two copies, this points into the CPU's, and ReplaceRegion writes to both.
    // The texture has no cpuCopy then, so its own ShowToCpu does nothing; the buffer's brings the
    // changes back.
    memory->cpuData = buffer.GetContents() ? static_cast<char*>(buffer.GetContents()) + offset : nullptr;
    memory->sliceSize = bytesPerRow * blocks.height;
    memory->levels = {{0, bytesPerRow, memory->sliceSize}};
    TextureDescriptor own = descriptor;
    // The pixels lie in the buffer, so its storage mode counts, not the descriptor's.
    own.resourceOptions = buffer.GetOptions();
    return new SoftwareTexture(own, memory);
}

uint32_t SoftwareTexture::GetSliceCount() const
{
    return CountSlices(m_Descriptor);
}

Extent SoftwareTexture::GetLevelSize(uint32_t level) const
{
    return Gpu::GetLevelSize(m_Descriptor, level);
}

Extent SoftwareTexture::GetBlocks(const Extent& size) const
{
    return CountBlocks(m_Codec, size);
}

bool SoftwareTexture::Contains(const Region& region, uint32_t level, uint32_t slice) const
{
    if (level >= GetMipmapLevelCount() || slice >= GetSliceCount())
        return false;
    // A small level of a compressed texture has whole blocks all the same.
    const Extent blocks = GetBlocks(GetLevelSize(level));
    // The origin must be the corner of a block, while the size is rounded up to whole blocks. A
    // level 10 pixels wide has 3 blocks of 4: from 8 on, 2 or 4 pixels fit, but 5 do not. Empty
    // regions are refused. The size has 64 bits here, so that the sum cannot wrap around.
    const auto fits = [](uint32_t origin, uint64_t size, uint32_t blockSize, uint32_t count)
    { return origin % blockSize == 0 && size && (origin + size + blockSize - 1) / blockSize <= count; };
    return fits(region.origin.x, region.size.width, m_Codec.blockWidth, blocks.width) &&
           fits(region.origin.y, region.size.height, m_Codec.blockHeight, blocks.height) &&
           fits(region.origin.z, region.size.depth, 1, blocks.depth);
}

Image SoftwareTexture::GetImage(char* data, uint32_t level, uint32_t slice) const
{
    const TextureMemory::Level& place = m_Memory->levels[m_FirstLevel + level];
    // Each slice has all its levels together, so slices are sliceSize apart. Level and slice are
    // those of this view; the first ones turn them into those of the memory.
    return {data + (m_FirstSlice + slice) * m_Memory->sliceSize + place.offset, place.bytesPerRow, place.bytesPerImage};
}

static Image MoveTo(Image image, const PixelCodec& codec, uint32_t bytesPerBlock, const Origin& origin)
{
    // The origin is in pixels. It divides evenly if Contains has accepted it.
    image.data = image.At(bytesPerBlock, origin.x / codec.blockWidth, origin.y / codec.blockHeight, origin.z);
    return image;
}

Image SoftwareTexture::GetImage(uint32_t level, uint32_t slice, const Origin& origin) const
{
    return MoveTo(GetImage(level, slice), m_Codec, GetBytesPerBlock(), origin);
}

void SoftwareTexture::ShowToCpu()
{
    // With a single copy, the CPU already sees what the GPU has written.
    if (m_Memory->cpuCopy.Get())
        memcpy(m_Memory->cpuData, m_Memory->data, m_Memory->sliceSize * CountSlices(m_Descriptor));
}

bool SoftwareTexture::CheckAccess(const char* call, const Region& region, uint32_t level, uint32_t slice) const
{
    // The region matters only if the CPU can see the texture at all, so a failed call gives one
    // message.
    const bool isSeen = m_Memory->cpuData && !m_IsFramebufferOnly;
    if (!isSeen)
        Fault("%s: the CPU cannot see the texture \"%s\"", call, label.c_str());
    else if (!Contains(region, level, slice))
        Fault("%s: %u x %u x %u pixels at (%u, %u, %u) are not in level %u, slice %u of the texture \"%s\"", call,
              region.size.width, region.size.height, region.size.depth, region.origin.x, region.origin.y,
              region.origin.z, level, slice, label.c_str());
    return isSeen && Contains(region, level, slice);
}

void SoftwareTexture::ReplaceRegion(const Region& region, uint32_t level, uint32_t slice, const void* bytes,
                                    uint64_t bytesPerRow, uint64_t bytesPerImage)
{
    if (!CheckAccess("ReplaceRegion", region, level, slice))
        return;
    const Extent blocks = GetBlocks(region.size);
    // PVRTC data are one piece: they have no rows to name.
    if (!bytesPerRow)
        bytesPerRow = uint64_t(blocks.width) * GetBytesPerBlock();
    // 0 stands for images that follow each other without gaps.
    if (!bytesPerImage)
        bytesPerImage = bytesPerRow * blocks.height;
    // The cast is only there to fill an Image; nothing is written through it.
    const Image source = {const_cast<char*>(static_cast<const char*>(bytes)), bytesPerRow, bytesPerImage};
    CopyBlocks(source, GetImage(level, slice, region.origin), blocks, GetBytesPerBlock());
    // The GPU's copy is up to date at once. The CPU's must follow, or GetBytes would return the
    // old pixels.
    if (m_Memory->cpuData != m_Memory->data)
        CopyBlocks(source, GetCpuImage(region, level, slice), blocks, GetBytesPerBlock());
}

Image SoftwareTexture::GetCpuImage(const Region& region, uint32_t level, uint32_t slice) const
{
    return MoveTo(GetImage(m_Memory->cpuData, level, slice), m_Codec, GetBytesPerBlock(), region.origin);
}

void SoftwareTexture::GetBytes(void* bytes, uint64_t bytesPerRow, const Region& region, uint32_t level)
{
    if (!CheckAccess("GetBytes", region, level, 0))
        return;
    const Extent blocks = GetBlocks(region.size);
    const Image destination = {static_cast<char*>(bytes), bytesPerRow, bytesPerRow * blocks.height};
    // This reads the CPU's copy. If there are two, what the GPU has drawn shows only after
    // ShowToCpu.
    CopyBlocks(GetCpuImage(region, level, 0), destination, blocks, GetBytesPerBlock());
}

Ref<Texture> SoftwareTexture::NewTextureView(PixelFormat format)
{
    return NewTextureView(format, GetType(), {0, GetMipmapLevelCount()}, {0, GetSliceCount()});
}

Ref<Texture> SoftwareTexture::NewTextureView(PixelFormat format, TextureType type, Range levels, Range slices)
{
    const PixelCodec& codec = PixelCodec::Get(format);
    const bool isCube = type == TextureType::Cube || type == TextureType::CubeArray;
    const char* mistake = nullptr;
    // A view reads the same bytes in another way, so the blocks must match in size and shape:
    // RGBA8Unorm can be seen as R32Uint, but not as RG32Uint. Textures with stencil are excused
    // from the usage flag further down, so Depth32Float_Stencil8 can be seen as X32_Stencil8
    // without it.
    if (codec.bytes != m_Codec.bytes || codec.blockWidth != m_Codec.blockWidth ||
        codec.blockHeight != m_Codec.blockHeight || codec.IsCompressed() != m_Codec.IsCompressed())
        mistake = "its format has other blocks";
    else if (format != GetPixelFormat() && !(GetUsage() & kTextureUsagePixelFormatView) && !m_Codec.HasStencil())
        mistake = "the texture does not allow views of other formats";
    else if (!levels.count || levels.first + levels.count > GetMipmapLevelCount() || !slices.count ||
             slices.first + slices.count > GetSliceCount())
        mistake = "it has levels or slices that there are not";
    else if ((isCube && slices.count % 6) || IsMultisample(type) != IsMultisample(GetType()) ||
             (type == TextureType::Type3D) != (GetType() == TextureType::Type3D))
        mistake = "its type does not fit";
    if (mistake)
    {
        Fault("NewTextureView: of the texture \"%s\": %s", label.c_str(), mistake);
        return {};
    }
    // The view's level 0 is levels.first of this texture, so it needs that level's size: from a
    // width of 64, a view that begins at level 2 is 16 wide. Its later levels follow by halving.
    const Extent size = GetLevelSize(levels.first);
    TextureDescriptor view = m_Descriptor;
    view.type = type;
    view.pixelFormat = format;
    view.width = size.width;
    view.height = size.height;
    view.depth = size.depth;
    view.mipmapLevelCount = levels.count;
    view.arrayLength = slices.count / (isCube ? 6 : 1);
    return new SoftwareTexture(*this, view, levels, slices);
}

uint32_t SoftwareTexture::GetFirstMipmapInTail() const
{
    // Without tiles there is no tail, and the answer is one past the last level.
    return m_Memory->tiles ? m_Memory->tiles->firstMipmapInTail : GetMipmapLevelCount();
}

bool SoftwareTexture::HasTileRegion(const Region& region, uint32_t level, uint32_t slice) const
{
    const SparseTiles* tiles = m_Memory->tiles.get();
    if (!tiles || level >= GetMipmapLevelCount() || slice >= GetSliceCount())
        return false;
    const Extent size = GetLevelSize(level);
    // The region counts tiles here, not pixels: a level 300 pixels wide has 3 tiles of 128. In the
    // tail any region will do, because MapTiles ignores it there. The sums have 64 bits, so they
    // cannot wrap around.
    return level >= tiles->firstMipmapInTail ||
           (uint64_t(region.origin.x) + region.size.width <= CountBlocks(size.width, tiles->tileSize.width) &&
            uint64_t(region.origin.y) + region.size.height <= CountBlocks(size.height, tiles->tileSize.height));
}

bool SoftwareTexture::MapTiles(bool isMapped, const Region& region, uint32_t level, uint32_t slice)
{
    // The texture must be in a sparse heap, and the region must have passed HasTileRegion: neither
    // is checked here.
    SparseTiles& tiles = *m_Memory->tiles;
    auto* heap = static_cast<SoftwareHeap*>(GetHeap());
    const bool isTail = level >= tiles.firstMipmapInTail;
    // The tail is mapped as one piece. It is filed at 0, 0 under its first level, where HasTiles
    // looks for it.
    const Region all = isTail ? Region{} : region;
    for (uint32_t y = all.origin.y; y < all.origin.y + all.size.height; ++y)
        for (uint32_t x = all.origin.x; x < all.origin.x + all.size.width; ++x)
        {
            const auto tile = std::tuple(x, y, isTail ? tiles.firstMipmapInTail : level, slice);
            // A tile that is already in the wanted state is skipped, or the heap would count it
            // twice.
            if (tiles.mapped.contains(tile) == isMapped)
                continue;
            // When the heap runs out of tiles, those mapped before this one stay mapped.
            if (!heap->TakeTiles(isMapped ? 1 : -1))
                return false;
            if (isMapped)
            {
                tiles.mapped.insert(tile);
                continue;
            }
            tiles.mapped.erase(tile);
            const Extent size = GetLevelSize(level);
            const Origin origin = {x * tiles.tileSize.width, y * tiles.tileSize.height, 0};
            // Tiles at the edge are cut to the level: with 300 pixels and tiles of 128, tile 2
            // begins at 256 and has 44 pixels. Without this, the clearing would run into the next
            // row.
            const Extent blocks = GetBlocks({std::min(tiles.tileSize.width, size.width - origin.x),
                                             std::min(tiles.tileSize.height, size.height - origin.y), 1});
            const Image image = GetImage(level, slice, origin);
            // The memory stays with the texture, so a tile that is mapped again would show its old
            // pixels if they were not cleared.
            for (uint32_t row = 0; row < blocks.height; ++row)
                memset(image.At(0, 0, row, 0), 0, uint64_t(blocks.width) * GetBytesPerBlock());
        }
    return true;
}

bool SoftwareTexture::HasTiles(const Region& region, uint32_t level, uint32_t slice) const
{
    const SparseTiles* tiles = m_Memory->tiles.get();
    // Textures without tiles have memory everywhere.
    if (!tiles)
        return true;
    if (level >= tiles->firstMipmapInTail)
        return tiles->mapped.contains({0, 0, tiles->firstMipmapInTail, slice});
    const Extent& tile = tiles->tileSize;
    // Both ends are turned from pixels into tiles, the last one included: 100 pixels from 100 on
    // end at 199, so they touch tiles 0 and 1 of 128. The region must not be empty, since its last
    // pixel would then lie before its origin.
    for (uint32_t y = region.origin.y / tile.height; y <= (region.origin.y + region.size.height - 1) / tile.height; ++y)
        for (uint32_t x = region.origin.x / tile.width; x <= (region.origin.x + region.size.width - 1) / tile.width;
             ++x)
            if (!tiles->mapped.contains({x, y, level, slice}))
                return false;
    return true;
}
} // namespace Host::Gpu
