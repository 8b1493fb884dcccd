#include "Modules/TextRendering/Fonts/FontFaces.h"

#include "Modules/TextRendering/FontImpl.h"
#include "Modules/TextRendering/Fonts/FreeTypeLibrary.h"
#include "Modules/TextRendering/Fonts/SystemFonts.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

#include FT_BITMAP_H

static constexpr const char* kDefaultFamilies[] = {
    "Arial",           "Arial Unicode MS", "Helvetica Neue", "Microsoft Sans Serif",
    "Microsoft YaHei", "Malgun Gothic",    "Gulim",          "MS Gothic",
    "Nirmala UI",      "LastResort"};

FontFaceHandle FindFontFace(FontImpl& font, const FontFaceKey& key)
{
    if (const FontFaceHandle* face = font.GetFaceCache().Find(key))
        return *face;
    for (const PPtr<Font>& reference : font.GetFallbackFonts())
        if (Font* fallback = reference)
            if (const FontFaceHandle* face = fallback->GetImpl().GetFaceCache().Find(key))
                return *face;
    return font.GetFaceCache().OpenSystemFont(key);
}

static FontFaceHandle FindFaceWithCharacter(FontImpl& font, const core::string& name, int32_t style, uint32_t character)
{
    const FontFaceHandle face = FindFontFace(font, {name, style});
    if (face && FT_Get_Char_Index(face, character) != 0)
        return face;
    return style != kFontStyleNormal ? FindFaceWithCharacter(font, name, kFontStyleNormal, character) : nullptr;
}

/// Takes a word such as " Bold" out of a family's name.
static void MoveWordToStyle(core::string& name, core::string_ref word, FontStyle bit, int32_t& style)
{
    const size_t position = name.find(word);
    if (position == core::string::npos)
        return;
    name.erase(position, word.size());
    style |= bit;
}

FontFaceHandle SelectFontFace(FontImpl& font, int32_t style, uint32_t character)
{
    for (const core::string& name : font.GetFontNames())
    {
        if (const FontFaceHandle face = FindFaceWithCharacter(font, name, style, character))
            return face;
        core::string family = name;
        int32_t familyStyle = style;
        MoveWordToStyle(family, " Bold", kFontStyleBold, familyStyle);
        MoveWordToStyle(family, " Italic", kFontStyleItalic, familyStyle);
        if (family.size() == name.size())
            continue;
        if (const FontFaceHandle face = FindFaceWithCharacter(font, family, familyStyle, character))
            return face;
    }
    for (const char* name : kDefaultFamilies)
        if (const FontFaceHandle face = FindFaceWithCharacter(font, name, style, character))
            return face;
    // The last of these has something for every character, but not every machine has it.
    const FontFaceKey* other = FindSystemFontWithCharacter(character);
    return other ? FindFontFace(font, *other) : nullptr;
}

static bool GetMetricsOfFamily(FontImpl& font, const core::string& name, FontMetrics& metrics)
{
    const FontFaceHandle face = FindFontFace(font, {name, kFontStyleNormal});
    if (!face || !FT_IS_SCALABLE(face) || face->units_per_EM == 0)
        return false;
    FT_Set_Char_Size(face, 0, font.GetOwner().GetFontSize() * 64, 0, 72);
    const float pixelsPerUnit = float(face->size->metrics.y_ppem) / float(face->units_per_EM);
    metrics = {float(face->ascender) * pixelsPerUnit, float(face->height) * pixelsPerUnit};
    return true;
}

bool GetFontMetrics(FontImpl& font, FontMetrics& metrics)
{
    const auto hasMetrics = [&](const auto& name) { return GetMetricsOfFamily(font, name, metrics); };
    return std::any_of(font.GetFontNames().begin(), font.GetFontNames().end(), hasMetrics) ||
           std::any_of(std::begin(kDefaultFamilies), std::end(kDefaultFamilies), hasMetrics);
}

/// The numbers are those of stored fonts.
static FT_Int32 GetLoadFlags(int32_t renderingMode, FT_F26Dot6 charSize)
{
    constexpr FT_F26Dot6 kAntiAliasingThreshold = 4;
    switch (renderingMode)
    {
    case 0: // smooth
        return FT_LOAD_NO_HINTING;
    case 1: // smooth, but its edges lie on pixels
        return FT_LOAD_DEFAULT;
    case 2: // black and white
        return FT_LOAD_TARGET_MONO;
    case 3: // as the system does it
        return charSize > kAntiAliasingThreshold ? FT_LOAD_NO_HINTING : FT_LOAD_TARGET_MONO;
    }
    LogError("Unknown font rendering mode.");
    return FT_LOAD_NO_HINTING;
}

static FontFaceHandle SelectFaceOrBuiltin(FontImpl& font, int32_t style, uint32_t character)
{
    if (const FontFaceHandle face = SelectFontFace(font, style, character))
        return face;
    Font* builtin = GetBuiltinFont();
    return builtin ? SelectFontFace(builtin->GetImpl(), style, character) : nullptr;
}

bool RenderGlyph(FontImpl& font, uint32_t character, int32_t size, int32_t style, float scale, RenderedGlyph& glyph)
{
    const FontFaceHandle face = SelectFaceOrBuiltin(font, style, character);
    if (!face)
        return false;

    // What the face lacks is made up.
    const bool slants = style & kFontStyleItalic && !(face->style_flags & FT_STYLE_FLAG_ITALIC);
    const bool emboldens = style & kFontStyleBold && !(face->style_flags & FT_STYLE_FLAG_BOLD);
    FT_Matrix slant = {0x10000, slants ? 0x4000 : 0, 0, 0x10000};
    FT_Set_Transform(face, &slant, nullptr); // also takes back the last one

    const float scaledSize = float(size != 0 ? size : font.GetOwner().GetFontSize()) * scale;
    const FT_F26Dot6 charSize = FT_F26Dot6(64.0F * scaledSize);
    if (FT_Set_Char_Size(face, 0, charSize, 0, 72) != 0)
        return false;
    const FT_Int32 flags = GetLoadFlags(font.GetRenderingMode(), charSize);
    if (FT_Load_Glyph(face, FT_Get_Char_Index(face, character), flags) != 0)
        return false;
    const FT_GlyphSlot slot = face->glyph;
    if (slot->format != FT_GLYPH_FORMAT_BITMAP && FT_Render_Glyph(slot, FT_LOAD_TARGET_MODE(flags)) != 0)
        return false;

    float strength = 0.0F;
    if (emboldens)
    {
        strength = std::max(scaledSize / 55.0F, 1.0F);
        const FT_Pos width = FT_Pos(64.0F * strength);
        FT_GlyphSlot_Own_Bitmap(slot);
        FT_Bitmap_Embolden(GetFontLibrary(), &slot->bitmap, width, width);
    }

    const FT_Bitmap& bitmap = ConvertToGray(slot->bitmap);
    const float unscale = 1.0F / scale;
    glyph.width = int32_t(bitmap.width);
    glyph.height = int32_t(bitmap.rows);
    glyph.pitch = bitmap.pitch;
    glyph.pixels = glyph.width != 0 && glyph.height != 0 ? bitmap.buffer : nullptr;
    glyph.rect = Rectf(float(slot->bitmap_left) * unscale, (float(slot->bitmap_top) + strength) * unscale,
                       float(glyph.width) * unscale, -float(glyph.height) * unscale);
    glyph.advance = float(slot->metrics.horiAdvance) / 64.0F * unscale;
    return true;
}
