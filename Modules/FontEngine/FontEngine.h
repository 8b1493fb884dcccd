#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

#include <span>

class Font;
class Texture2D;

/// The measures of a glyph, in pixels from the pen.
struct GlyphMetrics
{
    float width;
    float height;
    float bearingX; ///< where the left edge lies
    float bearingY; ///< where the upper edge lies
    float advanceX;
};

/// A rectangle in pixels. In an atlas, y begins at the first row, which is the lowest.
struct GlyphRect
{
    int32_t x, y, width, height;

    bool operator==(const GlyphRect&) const = default;
};

/// A picture of a character. Fonts number their glyphs. 0 stands for all characters that are missing.
struct Glyph
{
    uint32_t index;
    GlyphMetrics metrics;
    GlyphRect glyphRect;
    float scale;
    int32_t userValue;
};
/// A glyph as scripts pass it. Two values that only scripts know stay as they are.
struct GlyphMarshallingStruct : Glyph
{
    int32_t userValue2;
};
static_assert(sizeof(GlyphMarshallingStruct) == 52);

/// One face of an installed font file.
struct FontReference
{
    core::string familyName;
    core::string styleName;
    int32_t faceIndex = 0;
    core::string filePath;
};

/// The measures of a face, in pixels at its size, from the base line upwards.
struct FaceMeasures
{
    int32_t pointSize = 0;
    float scale = 0.0F;
    int32_t unitsPerEM = 0; ///< the size of the font's own design
    float lineHeight = 0.0F;
    float ascender = 0.0F;
    float capHeight = 0.0F; ///< the height of an H
    float xHeight = 0.0F;
    float baseline = 0.0F;
    float descender = 0.0F;
    float superscriptOffset = 0.0F;
    float superscriptScale = 0.0F;
    float subscriptOffset = 0.0F;
    float subscriptScale = 0.0F;
    float underlinePosition = 0.0F;
    float underlineThickness = 0.0F;
    float strikethroughOffset = 0.0F;
    float strikethroughThickness = 0.0F;
    float spaceAdvance = 0.0F;
};
struct FaceInfo : FaceMeasures
{
    int32_t faceIndex = 0;
    core::string familyName;
    core::string styleName;
};

/// The rule by which a glyph gets its place in an atlas.
enum GlyphPackingMode : int32_t
{
    kGlyphPackBestShortSideFit,
    kGlyphPackBestLongSideFit,
    kGlyphPackBestAreaFit,
    kGlyphPackBottomLeft,
    kGlyphPackContactPoint
};

/// The ways to draw a glyph into an atlas. Each is a sum of the bits below it.
enum GlyphRenderMode : int32_t
{
    kGlyphRenderAntiAliased = 0x1015,
    kGlyphRenderMono = 0x1016, ///< black and white pixels
    kGlyphRenderAntiAliasedHinted = 0x1019,
    kGlyphRenderMonoHinted = 0x101A,

    // In a distance field, 127.5 is the outline, 255 is a depth of padding + 1 pixels inside, and 0 the same outside.
    kGlyphRenderDistanceField = 0x1026,   ///< made from a black and white picture
    kGlyphRenderDistanceField8 = 0x2026,  ///< made from a picture that is 8 times as large
    kGlyphRenderDistanceField16 = 0x4026, ///< made from one that is 16 times as large
    kGlyphRenderDistanceField32 = 0x8026,
    kGlyphRenderDistanceFieldAA = 0x1045, ///< made from a smooth picture
    kGlyphRenderDistanceFieldAAHinted = 0x1049,

    // This one needs an atlas of 8-bit RGBA. All others need one byte a pixel.
    kGlyphRenderColor = 0x11014,
    kGlyphRenderColorHinted = 0x11018,

    kGlyphRenderBitmapBit = 0x10,
    kGlyphRenderSampledFieldBit = 0x20,
    kGlyphRenderSmoothFieldBit = 0x40,
    kGlyphRenderColorBit = 0x10000
};

struct GlyphRendering
{
    int32_t padding; ///< on each side of a glyph; how far its distance field reaches
    GlyphRenderMode mode;
};

/// The free and the taken places of an atlas. It begins with one free rectangle. Bitmaps keep a distance of one pixel
/// to each other and to the atlas's last row and column, so these aren't free.
struct GlyphAtlasSpace
{
    dynamic_array<GlyphRect> free;
    dynamic_array<GlyphRect> used;
};

/// Fonts for scripts that lay out text themselves. They choose a face; from then on, all else is about that face:
///
///     if (FontEngine::LoadFontFace("/usr/share/fonts/Sans.ttf", 32) == FontEngine::kSuccess)
///         FontEngine::TryAddGlyphToTexture(FontEngine::GetGlyphIndex('A'), ...);
///
/// Operations tell by a number how they went: one of these, or FreeType's own. One thread at a time, but while glyphs
/// are packed or drawn: then others may ask how far it has come, cancel it, and end the engine.
namespace FontEngine
{
enum Result : int32_t
{
    kSuccess = 0,
    kNoFontData = 4,
    kNoSuchGlyph = 16,
    kGlyphNotLoaded = 19,
    kNoLibrary = 33,
    kNoSuchFace = 35,
    kNoFace = 41, ///< no face was chosen
    kCancelled = 100,
    kNoTexture = 101, ///< there is no texture, or glyphs can't be drawn into it
};

// --- The engine starts when it is needed, and ends with the player ---

int32_t InitializeFontEngine();
/// Closes all faces. If glyphs are being packed or drawn, it cancels that, and the faces are closed when it has ended.
int32_t DestroyFontEngine();

// --- Choosing a face. It stays open, and is the same one the next time. A size of 0 is the font's own design. ---

int32_t LoadFontFace(const char* path, int32_t pointSize = 0, int32_t faceIndex = 0);
int32_t LoadFontFaceFromMemory(std::span<const uint8_t> file, int32_t pointSize = 0, int32_t faceIndex = 0);
int32_t LoadFontFaceFromFont(const Font* font, int32_t pointSize = 0, int32_t faceIndex = 0);
/// Loads an installed font. Without a style, it takes the regular one, or else any.
int32_t LoadFontFaceByName(const core::string* family, const core::string* style, int32_t pointSize = 0);
int32_t UnloadFontFace();
int32_t UnloadAllFontFaces();

// --- Installed fonts. Those that come while the engine runs are not seen. ---

/// Returns names such as "Family - Style", in alphabetical order.
dynamic_array<core::string> GetSystemFontNames();
dynamic_array<FontReference> GetSystemFontReferences();
/// Finds the font that LoadFontFaceByName would load.
bool TryGetSystemFontReference(const core::string* family, const core::string* style, FontReference& reference);

// --- The face ---

int32_t SetFaceSize(int32_t pointSize);
/// Gets the measures of the chosen face. Values that the face doesn't tell stay as they are.
int32_t GetFaceInfo(FaceInfo& info);
/// Returns how many faces the file of the chosen one has. Returns kNoFace if none was chosen.
int32_t GetFaceCount();
/// Returns a name such as "Family - Style" for each face of the file.
dynamic_array<core::string> GetFontFaces();

// --- Its glyphs. The flags are FreeType's. ---

/// Returns the glyph of a character. Without a face it returns kNoFace, which is also the number of a glyph.
uint32_t GetGlyphIndex(uint32_t unicode);
uint32_t GetVariantGlyphIndex(uint32_t unicode, uint32_t variationSelector);
bool TryGetGlyphIndex(uint32_t unicode, uint32_t& index);
int32_t LoadGlyph(uint32_t unicode, int32_t loadFlags);
/// If the face lacks the character, this returns false and the glyph for missing ones. For a white square, that glyph
/// is the right one.
bool TryGetGlyphWithUnicodeValue(uint32_t unicode, int32_t loadFlags, Glyph& glyph);
bool TryGetGlyphWithIndexValue(uint32_t index, int32_t loadFlags, Glyph& glyph);

// --- How far packing or drawing has come ---

/// Cancels the task that runs. If none is running, the last one counts as "not done" until the next begins.
void SendCancellationRequest();
bool IsProcessingDone();
float GetGenerationProgress(); ///< from 0 to 1

// --- Places in an atlas ---

/// Finds a place for the glyph, and writes it as the glyph's x and y. If there is none, everything stays as it is.
bool TryPackGlyphInAtlas(GlyphMarshallingStruct& glyph, const GlyphRendering& rendering, GlyphPackingMode packing,
                         int32_t atlasWidth, int32_t atlasHeight, GlyphAtlasSpace& space);
/// Finds places for as many glyphs as fit, the best first. They move from the first list to the other one. Returns true
/// if all fit. After a cancellation, all lists are empty.
bool TryPackGlyphsInAtlas(dynamic_array<GlyphMarshallingStruct>& glyphsToAdd,
                          dynamic_array<GlyphMarshallingStruct>& glyphsAdded, const GlyphRendering& rendering,
                          GlyphPackingMode packing, int32_t atlasWidth, int32_t atlasHeight, GlyphAtlasSpace& space);

// --- Drawing glyphs that have a place. What lies outside of it, or of the atlas, is left out. ---

/// Draws the glyph into the texture's pixels. They aren't sent to the device yet.
int32_t RenderGlyphToTexture(const GlyphMarshallingStruct& glyph, const GlyphRendering& rendering, Texture2D* texture);
int32_t RenderGlyphsToTexture(std::span<const GlyphMarshallingStruct> glyphs, const GlyphRendering& rendering,
                              Texture2D* texture);
/// Chooses the texture for the next RenderGlyphsToSharedTexture, which may run on any thread. The caller applies the
/// texture.
void SetSharedTexture(Texture2D* texture);
int32_t RenderGlyphsToSharedTexture(std::span<const GlyphMarshallingStruct> glyphs, const GlyphRendering& rendering);
/// Draws the glyphs with the help of jobs.
int32_t RenderGlyphsToTextureBuffer(std::span<const GlyphMarshallingStruct> glyphs, const GlyphRendering& rendering,
                                    std::span<uint8_t> buffer, int32_t bufferWidth);

// --- Measuring glyphs, finding them a place and drawing them ---

/// Sets whether TryAddGlyphToTexture applies the texture, as it does at first.
void SetTextureUploadMode(bool uploadsAtOnce);
bool TryAddGlyphToTexture(uint32_t index, const GlyphRendering& rendering, GlyphPackingMode packing,
                          GlyphAtlasSpace& space, Texture2D* texture, GlyphMarshallingStruct& glyph);
/// Adds glyphs with the help of jobs, as the next function does. Returns false if some didn't fit.
bool TryAddGlyphsToTexture(std::span<const uint32_t> indices, const GlyphRendering& rendering, GlyphPackingMode packing,
                           GlyphAtlasSpace& space, Texture2D* texture, dynamic_array<GlyphMarshallingStruct>& glyphs);
/// Glyphs that don't fit stay in the first list.
bool TryAddGlyphsToTextureMultiThread(dynamic_array<GlyphMarshallingStruct>& glyphsToAdd,
                                      dynamic_array<GlyphMarshallingStruct>& glyphsAdded,
                                      const GlyphRendering& rendering, GlyphPackingMode packing, GlyphAtlasSpace& space,
                                      Texture2D* texture);

// --- Whole atlases ---

/// Sets all pixels to 0. They aren't sent to the device yet.
void ResetAtlasTexture(Texture2D* texture);
/// Puts a picture into the middle of another, or its distance field, which comes out upside down. Both need one byte a
/// pixel.
void RenderBufferToTexture(const Texture2D* source, const GlyphRendering& rendering, Texture2D* destination);
} // namespace FontEngine
