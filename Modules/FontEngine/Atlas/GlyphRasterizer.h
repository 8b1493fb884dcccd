#pragma once

#include "Modules/FontEngine/Atlas/DistanceFields.h"
#include "Modules/FontEngine/Faces/FaceCache.h"
#include "Runtime/Graphics/Image.h"

/// Some distance fields need a larger face. The chosen face is so large as long as this lives.
class SamplingSize
{
public:
    explicit SamplingSize(GlyphRenderMode mode);
    SamplingSize(const SamplingSize&) = delete;
    ~SamplingSize();

    /// 0, or FreeType's error: then nothing can be drawn.
    int32_t GetError() const { return m_Error; }
    int32_t GetFactor() const { return m_Factor; }

private:
    int32_t m_Factor = 1;
    int32_t m_Error = 0;
};

/// A glyph as FreeType draws it. It doesn't need the face any more: any thread may go on with it.
struct GlyphBitmap
{
    GrayPicture picture;    ///< of coloured ones, four bytes a pixel
    bool isColored = false; ///< RGBA
    int32_t factor = 1;     ///< how much larger it is than in the atlas

    int32_t GetWidth() const { return (picture.width + factor - 1) / factor; }
    int32_t GetHeight() const { return (picture.height + factor - 1) / factor; }
};

/// False when the chosen face can't load it. In modes that there aren't, it has no size.
bool RenderGlyphBitmap(GlyphRenderMode mode, uint32_t index, int32_t samplingFactor, GlyphBitmap& bitmap);

/// Whether glyphs can be drawn into it: a byte a pixel, or four for coloured ones.
bool IsGlyphAtlas(const ImageReference& image, GlyphRenderMode mode);

/// Draws it into its place; a distance field also into the padding around it.
void DrawGlyph(const GlyphBitmap& bitmap, const GlyphRect& place, const GlyphRendering& rendering,
               const ImageReference& atlas);

/// Rows from the top, whose lower left corner comes to the place's. What lies outside of it, or of the atlas, is left
/// out.
void DrawRowsFromTop(const uint8_t* pixels, int32_t width, int32_t height, const GlyphRect& place,
                     const ImageReference& atlas);
