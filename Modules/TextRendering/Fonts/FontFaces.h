#pragma once

#include "Modules/TextRendering/Fonts/FontFaceCache.h"
#include "Runtime/Math/Rectf.h"

class FontImpl;

// These choose the face from which a font takes a character: its own, that of a family that it names, that of a
// fallback font, or that of a family that most machines have.

FontFaceHandle FindFontFace(FontImpl& font, const FontFaceKey& key);
/// Finds a face that has the character. Returns null if there is none.
FontFaceHandle SelectFontFace(FontImpl& font, int32_t style, uint32_t character);

struct FontMetrics
{
    float ascent;
    float lineHeight;
};
/// Gets the measures of the first family that exists, at the font's own size. Returns false if none exists.
bool GetFontMetrics(FontImpl& font, FontMetrics& metrics);

/// A character as it is drawn. Its pixels are coverage and begin with the top row. They are valid until the next one is
/// drawn.
struct RenderedGlyph
{
    const uint8_t* pixels = nullptr; ///< null if there is nothing to see
    int32_t width = 0;
    int32_t height = 0;
    int32_t pitch = 0;
    Rectf rect = {0.0F, 0.0F, 0.0F, 0.0F}; ///< where it lies from the pen. y goes up, so the height is negative.
    float advance = 0.0F;
};
/// Draws a character. Returns false if no face has it. With a scale it is drawn larger, but measured as before.
bool RenderGlyph(FontImpl& font, uint32_t character, int32_t size, int32_t style, float scale, RenderedGlyph& glyph);

// These are called when the engine starts and ends.
void InitializeDynamicFonts();
void CleanupDynamicFonts();
