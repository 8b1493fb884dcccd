/*
 * Looks up and loads glyphs of the chosen face. Characters are first turned into glyph indices,
 * where FreeType's 0 stands for a missing glyph; loading then fills the face's slot, from which
 * the metrics are converted to pixels. Without a chosen face, each of the lookups and loads
 * reports failure in its own way.
 */
#include "Modules/FontEngine/Faces/FaceCache.h"

uint32_t FontEngine::GetGlyphIndex(uint32_t unicode)
{
    const FT_Face face = g_FontEngine.face;
    // Callers must tell two failures apart: 0 is a character that the font lacks, while the error
    // code, cast to unsigned, means that no face is chosen.
    return face ? FT_Get_Char_Index(face, unicode) : uint32_t(kNoFace);
}

uint32_t FontEngine::GetVariantGlyphIndex(uint32_t unicode, uint32_t variationSelector)
{
    const FT_Face face = g_FontEngine.face;
    return face ? FT_Face_GetCharVariantIndex(face, unicode, variationSelector) : uint32_t(kNoFace);
}

bool FontEngine::TryGetGlyphIndex(uint32_t unicode, uint32_t& index)
{
    const FT_Face face = g_FontEngine.face;
    if (face)
        index = FT_Get_Char_Index(face, unicode);
    // Without a face, `index` isn't read and keeps the caller's value. For a missing character it
    // has become 0.
    return face && index != 0;
}

int32_t FontEngine::LoadGlyph(uint32_t unicode, int32_t loadFlags)
{
    FontEngineState& state = g_FontEngine;
    if (!state.face)
        return kNoFace;
    const uint32_t index = FT_Get_Char_Index(state.face, unicode);
    // The last error changes only if FreeType is asked to load; a missing character returns
    // kNoSuchGlyph and leaves it alone.
    return index != 0 ? state.lastError = FT_Load_Glyph(state.face, index, loadFlags) : kNoSuchGlyph;
}

bool FontEngine::TryGetGlyphWithIndexValue(uint32_t index, int32_t loadFlags, Glyph& glyph)
{
    FontEngineState& state = g_FontEngine;
    if (!state.face)
        return false;
    state.lastError = FT_Load_Glyph(state.face, index, loadFlags);
    if (state.lastError != 0)
        return false;
    const FT_GlyphSlot slot = state.face->glyph;
    glyph.index = index;
    glyph.metrics = GetMetricsOfSlot(*slot, 1);
    const bool isDrawn = slot->format == FT_GLYPH_FORMAT_BITMAP; // else the bitmap only tells what it would be
    // Only the size is meaningful, as the glyph has no place in a texture yet.
    glyph.glyphRect = {0, 0, isDrawn ? int32_t(slot->bitmap.width) : 0, isDrawn ? int32_t(slot->bitmap.rows) : 0};
    glyph.scale = 1.0F;
    return true;
}

bool FontEngine::TryGetGlyphWithUnicodeValue(uint32_t unicode, int32_t loadFlags, Glyph& glyph)
{
    constexpr uint32_t kWhiteSquare = 0x25A1;
    const FT_Face face = g_FontEngine.face;
    const uint32_t index = face ? FT_Get_Char_Index(face, unicode) : 0;
    // For a missing character this still loads glyph 0 and fills in `glyph`, but returns false.
    // The white square is excepted, so a request for it succeeds with glyph 0 as its picture.
    return TryGetGlyphWithIndexValue(index, loadFlags, glyph) && (index != 0 || unicode == kWhiteSquare);
}

GlyphMetrics GetMetricsOfSlot(const FT_GlyphSlotRec& slot, int32_t enlargement)
{
    const FT_Glyph_Metrics& metrics = slot.metrics;
    // Undoes both the 64ths and the enlargement: a width of 2560 drawn 4 times larger is 2560 /
    // 256 = 10 pixels. The factor must not be 0.
    const float scale = 1.0F / float(64 * enlargement);
    return {float(metrics.width) * scale, float(metrics.height) * scale, float(metrics.horiBearingX) * scale,
            float(metrics.horiBearingY) * scale, float(metrics.horiAdvance) * scale};
}
