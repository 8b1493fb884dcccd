/*
 * Turns glyphs of the chosen face into pixels with FreeType, and copies them into an atlas.
 * SamplingSize sets the size of the face first, RenderGlyphBitmap then loads a glyph and copies it
 * out of FreeType's slot, and DrawGlyph brings it to its place, as a distance field if the mode
 * asks for one. The first two work on the face in g_FontEngine, so they must not run at the same
 * time as other uses of it. Drawing needs just its arguments. Pictures begin with the top row and
 * atlases with the bottom one, and DrawRowsFromTop turns them over.
 */
#include "Modules/FontEngine/Atlas/GlyphRasterizer.h"

#include "Runtime/GfxDevice/MipChain.h"

#include <algorithm>
#include <cstring>

#include FT_BITMAP_H

// Multiplies the pixel size by the factor, so that each pixel of the field can be computed from
// `factor` by `factor` pixels. A size of 32 with factor 8 loads glyphs at 256. Other modes leave
// the face alone, with factor 1 and no error.
SamplingSize::SamplingSize(GlyphRenderMode mode)
{
    switch (mode)
    {
    case kGlyphRenderDistanceField8:
        m_Factor = 8;
        break;
    case kGlyphRenderDistanceField16:
        m_Factor = 16;
        break;
    case kGlyphRenderDistanceField32:
        m_Factor = 32;
        break;
    default:
        return;
    }
    FontEngineState& state = g_FontEngine;
    m_Error = state.lastError = FT_Set_Pixel_Sizes(state.face, 0, state.pointSize * m_Factor);
}

// The size goes back even if setting it had failed. The face must still be the one that the
// constructor enlarged.
SamplingSize::~SamplingSize()
{
    if (m_Factor != 1)
        FT_Set_Pixel_Sizes(g_FontEngine.face, 0, g_FontEngine.pointSize);
}

static int32_t GetLoadFlags(GlyphRenderMode mode)
{
    switch (mode)
    {
    case kGlyphRenderAntiAliased:
    case kGlyphRenderDistanceFieldAA:
        return FT_LOAD_RENDER | FT_LOAD_NO_HINTING;
    case kGlyphRenderAntiAliasedHinted:
    case kGlyphRenderDistanceFieldAAHinted:
        return FT_LOAD_RENDER;
    case kGlyphRenderMono:
    case kGlyphRenderDistanceField:
    case kGlyphRenderDistanceField8:
    case kGlyphRenderDistanceField16:
    case kGlyphRenderDistanceField32:
        return FT_LOAD_RENDER | FT_LOAD_MONOCHROME | FT_LOAD_NO_HINTING;
    case kGlyphRenderMonoHinted:
        return FT_LOAD_RENDER | FT_LOAD_MONOCHROME;
    case kGlyphRenderColor:
        return FT_LOAD_RENDER | FT_LOAD_COLOR | FT_LOAD_NO_HINTING;
    case kGlyphRenderColorHinted:
        return FT_LOAD_RENDER | FT_LOAD_COLOR;
    // 0 can mark an unknown mode because the known ones all contain FT_LOAD_RENDER.
    default:
        return 0;
    }
}

static void CopyColors(const FT_Bitmap& source, GrayPicture& picture)
{
    for (int32_t y = 0; y < picture.height; ++y)
    {
        // The pitch leads one row down whatever its sign, and it may be more than the pixels of a
        // row take.
        const uint8_t* pixel = source.buffer + ptrdiff_t(y) * source.pitch;
        for (int32_t x = 0; x < picture.width; ++x, pixel += 4)
            for (const int32_t channel : {2, 1, 0, 3}) // it has blue first
                picture.pixels.push_back(pixel[channel]);
    }
}

/// Copies a picture with any number of gray levels. Black and white count as two.
static void CopyGray(const FT_Bitmap& source, int32_t copies, GrayPicture& picture)
{
    FT_Bitmap gray;
    FT_Bitmap_Init(&gray);
    // A glyph that can't be converted becomes 0 by 0, so that the size still agrees with the
    // number of pixels. The caller doesn't see it as a failure.
    if (FT_Bitmap_Convert(g_FontEngine.library.Get(), &source, &gray, 1) == 0)
    {
        // Stretches the levels to the range up to 255: the factor is 255 for 2 levels, 85 for 4,
        // 17 for 16 and 1 for 256.
        const uint32_t scale = gray.num_grays > 1 ? 255 / (gray.num_grays - 1) : 1;
        for (int32_t y = 0; y < picture.height; ++y)
            for (int32_t x = 0; x < picture.width; ++x)
                picture.pixels.insert(picture.pixels.end(), copies,
                                      uint8_t(gray.buffer[ptrdiff_t(y) * gray.pitch + x] * scale));
    }
    else
        picture.width = picture.height = 0;
    FT_Bitmap_Done(g_FontEngine.library.Get(), &gray);
}

bool RenderGlyphBitmap(GlyphRenderMode mode, uint32_t index, int32_t samplingFactor, GlyphBitmap& bitmap)
{
    const int32_t flags = GetLoadFlags(mode);
    if (flags == 0)
        return true;
    const FT_Face face = g_FontEngine.face;
    g_FontEngine.lastError = FT_Load_Glyph(face, index, flags);
    if (g_FontEngine.lastError != 0)
        return false;

    // This is memory of the face's slot, which the next load overwrites. That is why the pixels
    // are copied.
    const FT_Bitmap& source = face->glyph->bitmap;
    GrayPicture& picture = bitmap.picture;
    picture.width = int32_t(source.width);
    picture.height = int32_t(source.rows);
    bitmap.isColored = mode & kGlyphRenderColorBit;
    bitmap.factor = samplingFactor;
    picture.pixels.reserve(size_t(picture.width) * picture.height * (bitmap.isColored ? 4 : 1));
    // Fonts may have plain glyphs even in a coloured mode. Their gray then goes into all four
    // channels, so 128 becomes 128, 128, 128, 128.
    if (bitmap.isColored && source.pixel_mode == FT_PIXEL_MODE_BGRA)
        CopyColors(source, picture);
    else
        CopyGray(source, bitmap.isColored ? 4 : 1, picture);
    return true;
}

// --- Drawing ---

static int32_t GetPixelSize(const ImageReference& image)
{
    return image.GetPixels() ? ComputeTextureRowBytes(1, image.GetFormat()) : 0;
}

bool IsGlyphAtlas(const ImageReference& image, GlyphRenderMode mode)
{
    // An image without pixels has size 0, which matches neither case, so this check also covers a
    // missing texture.
    return GetPixelSize(image) == (mode & kGlyphRenderColorBit ? 4 : 1);
}

void DrawRowsFromTop(const uint8_t* pixels, int32_t width, int32_t height, const GlyphRect& place,
                     const ImageReference& atlas)
{
    const int64_t pixelSize = GetPixelSize(atlas);
    // What is cut off at the left or bottom is skipped in the picture too: with x = -3, column 0
    // of the atlas gets column 3.
    const int64_t left = std::max(place.x, 0), bottom = std::max(place.y, 0);
    const int64_t right = std::min<int64_t>(int64_t(place.x) + std::min(place.width, width), atlas.GetWidth());
    const int64_t top = std::min<int64_t>(int64_t(place.y) + std::min(place.height, height), atlas.GetHeight());
    // A negative width would turn into a huge size in memcpy.
    if (left >= right)
        return;
    for (int64_t y = bottom; y < top; ++y)
    {
        // With height 10 and y = 5, atlas row 5 gets the last row, 9, and atlas row 14 gets row 0.
        // If the place is lower than the picture, the top rows are lost.
        const int64_t row = height - 1 - (y - place.y);
        memcpy(atlas.GetRowPtr(int32_t(y)) + left * pixelSize, pixels + (row * width + left - place.x) * pixelSize,
               (right - left) * pixelSize);
    }
}

void DrawGlyph(const GlyphBitmap& bitmap, const GlyphRect& place, const GlyphRendering& rendering,
               const ImageReference& atlas)
{
    if (!IsGlyphAtlas(atlas, rendering.mode))
        return;
    const GrayPicture& picture = bitmap.picture;
    if (!(rendering.mode & (kGlyphRenderSampledFieldBit | kGlyphRenderSmoothFieldBit)))
    {
        DrawRowsFromTop(picture.pixels.data(), picture.width, picture.height, place, atlas);
        return;
    }
    const int32_t padding = std::max(rendering.padding, 0);
    const GrayPicture field = rendering.mode & kGlyphRenderSampledFieldBit
                                  ? ComputeSampledDistanceField(picture, bitmap.factor, padding)
                                  : ComputeAntiAliasedDistanceField(picture, padding);
    // The field is larger by the padding on each side, so its place grows alike and the glyph
    // itself stays put. With padding 5, {20, 20, 10, 12} becomes {15, 15, 20, 22}.
    DrawRowsFromTop(field.pixels.data(), field.width, field.height,
                    {place.x - padding, place.y - padding, place.width + 2 * padding, place.height + 2 * padding},
                    atlas);
}
