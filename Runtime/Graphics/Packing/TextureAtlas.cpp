/*
 * Packs rectangles into as many pages as they need, or textures into a single atlas of limited
 * size. For an atlas, PackTextureAtlas reduces its input to distinct textures, and
 * PackDistinctTextures settles a common format, lets FindLayout find the size and the places,
 * initializes the atlas and copies either blocks or pixels. The list of PackedTexture carries the
 * state between these steps: sizes may shrink and places are filled in before anything is copied.
 * As the atlas can be one of its own sources, whatever is needed from the textures is noted before
 * the atlas is initialized.
 */
#include "Runtime/Graphics/Packing/TextureAtlas.h"

#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Packing/AtlasPage.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <numeric>

// Gives each size to the first page that still has room and opens a new page when none has.
// Positions and pages come out in the order of sizes, whose entries may be scaled down on the way.
// If it returns false, sizes is unchanged and out is empty, since all input is checked before the
// first insertion.
bool PackRectsIntoPages(dynamic_array<Vector2f>& sizes, int pageWidth, int pageHeight, float padding, PackedRects& out)
{
    out = PackedRects();
    // NaN fails both comparisons, so it is refused along with negative and infinite values.
    const auto isSize = [](float size) { return size >= 0 && size < INFINITY; };
    const bool areSizes =
        std::all_of(sizes.begin(), sizes.end(), [=](const Vector2f& size) { return isSize(size.x) && isSize(size.y); });
    if (!areSizes || !isSize(padding) || pageWidth < 0 || pageHeight < 0)
        return false;
    dynamic_array<AtlasPage> pages(kMemTempAlloc);
    for (Vector2f& size : sizes)
    {
        Rectf place;
        size_t page = 0;
        while (page < pages.size() && !pages[page].Insert(size, {.padding = padding, .scaleToFit = true}, place))
            ++page;
        if (page == pages.size())
        {
            pages.emplace_back(float(pageWidth), float(pageHeight));
            pages.back().Insert(size, {.padding = padding, .scaleToFit = true}, place); // which takes everything
        }
        out.positions.push_back(place.GetPosition());
        out.pages.push_back(int(page));
    }
    out.pageCount = int(pages.size());
    return true;
}

namespace
{
// A distinct source texture and where it goes. The fields with initializers read the texture when
// the entry is made, which must be before InitTexture: if the texture is the atlas itself, it
// would describe the new contents afterwards. The entry doesn't own data.
struct PackedTexture
{
    const Texture2D* texture;
    // At first the size of the texture's data, later perhaps smaller. The copying and the final
    // coordinates both go by these.
    int width, height; ///< in the atlas
    const SharedTextureData* data = texture->GetSharedTextureData();
    bool hasMips = texture->HasMipMap();
    Rectf place = Rectf(0, 0, 0, 0);
};
using PackedTextures = dynamic_array<PackedTexture>;

// --- The format ---

bool IsCompressed(TextureFormat format)
{
    return IsCompressedTextureFormat(format) || IsCrunchedTextureFormat(format);
}

TextureFormat GetFormatOf(const Texture2D& texture)
{
    const SharedTextureData* data = texture.GetSharedTextureData();
    return GetTextureFormat(texture.GetGraphicsFormat(), data && data->IsCrunched());
}

/// The least format that can take what both can without losing anything. RGBA32 when there is no other.
TextureFormat CombineFormats(TextureFormat atlas, TextureFormat texture)
{
    const auto isAnyOf = [](TextureFormat format, std::initializer_list<TextureFormat> formats)
    { return contains(formats, format); };
    // In each family, a format can hold whatever those before it hold.
    for (const std::initializer_list<TextureFormat> family :
         {std::initializer_list<TextureFormat>{kTextureFormatDXT1, kTextureFormatDXT5},
          {kTextureFormatETC_RGB4, kTextureFormatETC2_RGB, kTextureFormatETC2_RGBA8},
          {kTextureFormatBC7},
          {kTextureFormatASTC_4x4}})
        if (isAnyOf(atlas, family) && isAnyOf(texture, family))
            return std::max(atlas, texture);
    const bool haveBoth4Bits = isAnyOf(atlas, {kTextureFormatARGB4444, kTextureFormatRGBA4444}) &&
                               isAnyOf(texture, {kTextureFormatARGB4444, kTextureFormatRGBA4444});
    return haveBoth4Bits ? atlas : kTextureFormatRGBA32;
}

/// 4 bits a channel come in two orders, of which a device may know one.
TextureFormat GetFormatForDevice(TextureFormat format)
{
    if (format != kTextureFormatARGB4444 && format != kTextureFormatRGBA4444)
        return format;
    if (GetGraphicsCaps().IsFormatSupported(kFormatBGRA4_UNorm, kUsageSample))
        return kTextureFormatARGB4444;
    return GetGraphicsCaps().IsFormatSupported(kFormatRGBA4_UNorm, kUsageSample) ? kTextureFormatRGBA4444
                                                                                 : kTextureFormatRGBA32;
}

// --- The places ---

/// Tries three orders, until they all fit: by area, by width and by height, the largest first.
bool PlaceAll(PackedTextures& textures, int width, int height, const AtlasPage::Options& options)
{
    // Only pointers are sorted, so the list keeps its order while the places are written into its
    // entries.
    dynamic_array<PackedTexture*> order(kMemTempAlloc);
    for (PackedTexture& texture : textures)
        order.push_back(&texture);
    using Key = std::pair<int, int>;
    Key (*const keys[])(const PackedTexture&) = {[](const PackedTexture& t) { return Key(t.width * t.height, 0); },
                                                 [](const PackedTexture& t) { return Key(t.width, t.height); },
                                                 [](const PackedTexture& t) { return Key(t.height, t.width); }};
    for (const auto getKey : keys)
    {
        // Being stable, each sort leaves equal textures in the order of the pass before.
        std::stable_sort(order.begin(), order.end(),
                         [=](const PackedTexture* a, const PackedTexture* b) { return getKey(*a) > getKey(*b); });
        // Every order starts with an empty page. Places left by a failed one are overwritten by
        // the next, and mean nothing if this returns false.
        AtlasPage page(width, height);
        if (std::all_of(order.begin(), order.end(),
                        [&](PackedTexture* texture)
                        {
                            // Insert takes the size by reference, so it gets a copy and the
                            // texture keeps its own.
                            Vector2f size(texture->width, texture->height);
                            return page.Insert(size, options, texture->place);
                        }))
            return true;
    }
    return false;
}

struct AtlasLayout
{
    int width, height;
    TextureFormat format;
};

/// The atlas grows as far as it may; then the textures shrink.
bool FindLayout(PackedTextures& textures, int largest, int padding, AtlasLayout& layout)
{
    constexpr int kMostAttempts = 100;
    uint64_t area = 0;
    int maxWidth = 0, maxHeight = 0;
    for (const PackedTexture& texture : textures)
    {
        area += uint64_t(texture.width) * texture.height;
        maxWidth = std::max(maxWidth, texture.width);
        maxHeight = std::max(maxHeight, texture.height);
    }
    const auto getSize = [largest](uint64_t size) { return int(std::min<uint64_t>(std::bit_ceil(size), largest)); };
    // Starts near a square: three textures of 64 x 64 have an area of 12288 with a root of 110, so
    // the width is 128, and 12288 / 128 = 96 rows make the height 128 too. For an area of 0,
    // bit_ceil still gives 1, which keeps the division below valid.
    layout.width = getSize(std::max<uint64_t>(maxWidth, uint64_t(std::sqrt(double(area)))));
    layout.height = getSize(std::max<uint64_t>(maxHeight, area / layout.width));
    for (int shrinkings = 0; shrinkings < kMostAttempts;)
    {
        if (PlaceAll(textures, layout.width, layout.height,
                     {.padding = float(padding), .alignToBlocks = IsCompressed(layout.format)}))
            return true;
        if (layout.width < largest || layout.height < largest)
        {
            // The shorter side grows, or the height if both are equal, so the atlas never strays
            // far from a square by growing.
            int& grown = layout.width < layout.height ? layout.width : layout.height;
            grown *= 2;
            // Growing isn't counted as an attempt; it ends by itself once both sides reach
            // largest.
            continue;
        }
        for (PackedTexture& texture : textures)
            if (texture.width >= 5 && texture.height >= 5)
            {
                texture.width = texture.width * 3 / 4;
                texture.height = texture.height * 3 / 4;
            }
        // Shrunk textures have to be resampled, which CopyPixels can do and CopyBlocks can't.
        if (IsCompressed(layout.format))
            layout.format = kTextureFormatRGBA32;
        ++shrinkings;
    }
    return false;
}

// --- The pixels ---

constexpr int kBlockWidth = 4;

// Copies a texture level by level without decoding it. The sizes are still the original ones here,
// because every step that reduces a texture also gives up the compressed format.
void CopyBlocks(const PackedTexture& from, SharedTextureData& atlas)
{
    const SharedTextureData* data = from.data;
    if (!data || !data->GetImageData())
    {
        LogErrorObject(from.texture->GetInstanceID(),
                       "Could not read texture data for texture '%s'. Make sure that Read/Write access is enabled in "
                       "the texture importer advanced settings\n",
                       from.texture->GetName());
        return;
    }
    const GraphicsFormat format = atlas.GetFormat(), sourceFormat = data->GetFormat();
    int x = int(from.place.x), y = int(from.place.y);
    int roomX = int(from.place.width), roomY = int(from.place.height);
    const int mipCount = std::min(data->GetMipCount(), atlas.GetMipCount());
    // Place and room are in pixels of the current level, so they halve with it. A place 16 wide
    // has room for levels 0 to 2 (16, 8 and 4); at 2 the copy ends, and the rest of the levels
    // stay zero.
    for (int mip = 0; mip < mipCount; ++mip, x /= 2, y /= 2, roomX /= 2, roomY /= 2)
    {
        // Small levels begin within blocks that other textures have, too.
        if (mip > 0 && (x % kBlockWidth != 0 || y % kBlockWidth != 0 || roomX < kBlockWidth || roomY < kBlockWidth))
            return;
        // A level smaller than a block still occupies a whole one.
        const auto getSize = [mip](int size) { return std::max(size >> mip, kBlockWidth); };
        const int width = getSize(from.width), height = getSize(from.height);
        const int atlasWidth = getSize(atlas.GetWidth()), atlasHeight = getSize(atlas.GetHeight());
        const uint8_t* source = data->GetImageData() + data->GetLevelOffset(0, mip);
        uint8_t* destination =
            atlas.GetImageData() + atlas.GetLevelOffset(0, mip) +
            (size_t(y / kBlockWidth) * (atlasWidth / kBlockWidth) + x / kBlockWidth) * GetBlockSize(format);
        if (GetBlockSize(format) == GetBlockSize(sourceFormat)) // also ETC, which is ETC2
            CopyImageBlocksPadded(format, source, width, height, destination, atlasWidth, atlasHeight, false);
        else // an opaque half looks alike in both families
            ConvertDXT1ToDXT5Blocks(source, width, height, destination, atlasWidth);
    }
}

// Writes a texture into an uncompressed atlas, scaled to its place. A level that can be referenced
// directly is used as it is; otherwise the pixels are unpacked to RGBA8 first, from the data or,
// without any, through the texture itself. Textures without mips fill level 0 only.
void CopyPixels(const PackedTexture& from, Texture2D& atlas)
{
    const SharedTextureData* data = from.data;
    const int mipCount = from.hasMips ? atlas.GetMipmapCount() : 1;
    for (int mip = 0; mip < mipCount; ++mip)
    {
        ImageReference level, source;
        atlas.GetWritableImageReference(level, 0, mip);
        const ImageReference place =
            level.ClipImage(int(from.place.x) >> mip, int(from.place.y) >> mip, from.width >> mip, from.height >> mip);
        // An atlas of 32 x 16 has 6 levels, but a texture of 16 x 16 is down to nothing at level
        // 5, as 16 >> 5 is 0.
        if (place.GetWidth() == 0 || place.GetHeight() == 0)
            return;
        if (data && mip < data->GetMipCount() && data->GetImageReference(source, 0, mip))
        {
            place.SetImage(source, kBlitScaleBilinear);
            continue;
        }
        Image unpacked(place.GetWidth(), place.GetHeight(), kFormatRGBA8_UNorm, kMemTempAlloc);
        if (!(data ? ExtractSharedTextureImage(*data, unpacked, kBlitScaleBilinear, true, 0)
                   : from.texture->ExtractImage(unpacked)))
            return;
        place.SetImage(unpacked);
    }
}

// Needs at least one texture, as the first one provides the initial format. When no layout is
// found, it returns before the atlas is touched.
bool PackDistinctTextures(Texture2D& atlas, int maximumSize, PackedTextures& textures, int padding)
{
    // Rounded up to the power of two that FindLayout relies on, and at least 8: 100 becomes 128.
    const int largest = int(std::bit_ceil(uint32_t(std::max(maximumSize, 8))));
    AtlasLayout layout = {.format = GetFormatOf(*textures[0].texture)};
    size_t withMips = 0;
    bool isAnyTooLarge = false;
    for (PackedTexture& texture : textures)
    {
        layout.format = CombineFormats(layout.format, GetFormatOf(*texture.texture));
        withMips += texture.hasMips;
        // Each side is halved on its own, so 4096 x 512 becomes 2048 x 512 when 2048 is the
        // largest.
        for (int* size : {&texture.width, &texture.height})
            for (; *size > largest; *size /= 2)
                isAnyTooLarge = true;
    }
    // Blocks can be copied, but not scaled; and smaller levels would have theirs between the padding.
    const bool isMixed = withMips != 0 && withMips != textures.size();
    if (isAnyTooLarge || (IsCompressed(layout.format) && (isMixed || (withMips != 0 && padding > 0))))
        layout.format = kTextureFormatRGBA32;
    if (!FindLayout(textures, largest, padding, layout))
        return false;

    layout.format = GetFormatForDevice(layout.format);
    if (!atlas.InitTexture(layout.width, layout.height, layout.format,
                           {.flags = withMips != 0 ? kTextureCreateMipChain : 0U}))
    {
        LogError("Unable to init atlas texture");
        return false;
    }
    atlas.UnshareTextureData();
    SharedTextureData* data = atlas.AcquireSharedTextureData();
    // Padding, unused space and levels that the copying leaves out stay zero.
    memset(data->GetImageData(), 0, data->GetImageSize());
    if (data->IsBlockEncoded())
        for (const PackedTexture& texture : textures)
            CopyBlocks(texture, *data);
    data->Release();
    if (!IsCompressed(layout.format))
        for (const PackedTexture& texture : textures)
            CopyPixels(texture, atlas);
    return true;
}

/// The texture's borders in the atlas.
Rectf GetTextureCoordinates(const PackedTexture& texture, const Texture2D& atlas)
{
    const float width = float(atlas.GetDataWidth()), height = float(atlas.GetDataHeight());
    const float x = texture.place.x / width, y = texture.place.y / height;
    // Size is the distance between two borders in atlas units, so 48 pixels of 64 give 0.75. It
    // comes from the texture's final size, not from the place's.
    return Rectf(x, y, (texture.place.x + float(texture.width)) / width - x,
                 (texture.place.y + float(texture.height)) / height - y);
}
} // namespace

// Fills one rectangle for each entry of textures, so rects needs room for count of them. On
// failure, entries for null become empty and the others keep what they held.
bool PackTextureAtlas(Texture2D& atlas, int maximumSize, int count, Texture2D* const* textures, Rectf* rects,
                      int padding)
{
    PackedTextures distinct(kMemTempAlloc);
    const auto find = [&](const Texture2D* texture)
    {
        return std::find_if(distinct.begin(), distinct.end(),
                            [=](const PackedTexture& packed) { return packed.texture == texture; });
    };
    for (int i = 0; i < count; ++i)
        if (textures[i] && find(textures[i]) == distinct.end())
            distinct.push_back({textures[i], textures[i]->GetDataWidth(), textures[i]->GetDataHeight()});
    maximumSize = std::min(maximumSize, int(GetGraphicsCaps().m_MaxTextureSize));
    // Without this reference, InitTexture could free the pixels that PackedTexture::data points
    // to.
    const SharedTextureData* before = atlas.AcquireSharedTextureData(); // the atlas may be one of the textures
    // With nothing to pack, this succeeds and the atlas stays as it is. Negative padding counts as
    // 0.
    const bool isPacked = distinct.empty() || PackDistinctTextures(atlas, maximumSize, distinct, std::max(padding, 0));
    if (before)
        before->Release();
    for (int i = 0; i < count; ++i)
        if (!textures[i])
            rects[i] = Rectf(0, 0, 0, 0);
        else if (isPacked)
            rects[i] = GetTextureCoordinates(*find(textures[i]), atlas);
    return isPacked;
}
