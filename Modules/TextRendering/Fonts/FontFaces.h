#pragma once

#include "Modules/TextRendering/Fonts/FontFaceCache.h"
#include "Runtime/Math/Rectf.h"

class FontImpl;

// From which face a font takes its characters: its own, that of a family that it names, of one of its fallback fonts,
// or of the families that most machines have.

FontFaceHandle FindFontFace(FontImpl& font, const FontFaceKey& key);
/// Finds a face that has the character. Returns null when there is none.
FontFaceHandle SelectFontFace(FontImpl& font, int32_t style, uint32_t character);

struct FontMetrics
{
    float ascent;
    float lineHeight;
};
/// The measures of the first family that there is, at the font's own size. Returns false when there is none.
bool GetFontMetrics(FontImpl& font, FontMetrics& metrics);

/// A character as it is drawn. The pixels are coverage, from the top row, and last until the next one is drawn.
struct RenderedGlyph
{
    const uint8_t* pixels = nullptr; ///< null: there is nothing to see
    int32_t width = 0;
    int32_t height = 0;
    int32_t pitch = 0;
    Rectf rect = {0.0F, 0.0F, 0.0F, 0.0F}; ///< from the pen, y upwards: the height is negative
    float advance = 0.0F;
};
/// False when no face has it. With a scale it is drawn larger, but measured as before.
bool RenderGlyph(FontImpl& font, uint32_t character, int32_t size, int32_t style, float scale, RenderedGlyph& glyph);

// When the engine starts and ends.
void InitializeDynamicFonts();
void CleanupDynamicFonts();
