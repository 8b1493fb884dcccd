#pragma once

#include "Modules/FontEngine/Atlas/DistanceFields.h"
#include "Modules/FontEngine/Faces/FaceCache.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Math/Rounding.h"

/// Enlarges the chosen face while it lives. Some distance fields need that.
class SamplingSize
{
public:
    explicit SamplingSize(GlyphRenderMode mode);
    SamplingSize(const SamplingSize&) = delete;
    ~SamplingSize();

    /// Returns 0, or FreeType's error. After an error, nothing can be drawn.
    int32_t GetError() const { return m_Error; }
    int32_t GetFactor() const { return m_Factor; }

private:
    int32_t m_Factor = 1;
    int32_t m_Error = 0;
};

/// A glyph as FreeType draws it. It no longer needs the face, so any thread may go on with it.
struct GlyphBitmap
{
    GrayPicture picture;    ///< coloured ones have four bytes a pixel
    bool isColored = false; ///< the pixels are RGBA
    int32_t factor = 1;     ///< how much larger the picture is than in the atlas

    int32_t GetWidth() const { return DivideUp(picture.width, factor); }
    int32_t GetHeight() const { return DivideUp(picture.height, factor); }
};

/// Returns false if the chosen face can't load the glyph. In unknown modes, the glyph has no size.
bool RenderGlyphBitmap(GlyphRenderMode mode, uint32_t index, int32_t samplingFactor, GlyphBitmap& bitmap);

/// Returns whether glyphs can be drawn into the image. It needs one byte a pixel, or four for coloured ones.
bool IsGlyphAtlas(const ImageReference& image, GlyphRenderMode mode);

/// Draws a glyph into its place. A distance field also fills the padding around it.
void DrawGlyph(const GlyphBitmap& bitmap, const GlyphRect& place, const GlyphRendering& rendering,
               const ImageReference& atlas);

/// Draws rows that begin with the top one. Their lower left corner comes to that of the place. What lies outside of the
/// place or the atlas is left out.
void DrawRowsFromTop(const uint8_t* pixels, int32_t width, int32_t height, const GlyphRect& place,
                     const ImageReference& atlas);
