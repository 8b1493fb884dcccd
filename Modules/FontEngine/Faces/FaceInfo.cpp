/*
 * Reports the names and measures of the chosen face, and lists the faces in its file. GetFaceInfo
 * reads the general fields first, measures sample characters by loading their glyphs, and then
 * converts either the design units of an outline font or the metrics of a bitmap strike to pixels.
 * Loading glyphs overwrites the face's glyph slot and may change the shared last error.
 */
#include "Modules/FontEngine/Faces/FaceCache.h"

static const char* GetNameOrUnknown(const char* name)
{
    return name ? name : "Unknown";
}

/// Returns false when the face has no such character.
static bool LoadCharacter(FT_Face face, uint32_t character)
{
    const uint32_t index = FT_Get_Char_Index(face, character);
    if (index == 0)
        return false;
    // The result lands in the face's only glyph slot, so callers must read it before they load
    // another character.
    g_FontEngine.lastError = FT_Load_Glyph(face, index, FT_LOAD_COMPUTE_METRICS);
    return g_FontEngine.lastError == 0;
}

static void GetHeightOf(FT_Face face, uint32_t character, float& height)
{
    // Glyph metrics are in 64ths of a pixel: a bearing of 704 gives a height of 11. If the
    // character is missing, `height` keeps the value it came with.
    if (LoadCharacter(face, character))
        height = float(face->glyph->metrics.horiBearingY) / 64.0F;
}

static void GetMeasuresOfOutlines(FT_Face face, FaceInfo& info)
{
    // With 2048 units per EM and a size of 32, a pixel is 64 units, so an ascender of 1920 becomes
    // 30. Both fields must be set before this call.
    const float unitsPerPixel = float(info.unitsPerEM) / float(info.pointSize);
    info.lineHeight = float(face->height) / unitsPerPixel;
    info.ascender = float(face->ascender) / unitsPerPixel;
    info.baseline = 0.0F;
    info.descender = float(face->descender) / unitsPerPixel;
    info.underlinePosition = float(face->underline_position) / unitsPerPixel;
    info.underlineThickness = float(face->underline_thickness) / unitsPerPixel;
    info.superscriptOffset = info.ascender;
    info.superscriptScale = 0.5F;
    info.subscriptOffset = info.descender;
    info.subscriptScale = 0.5F;
    // Needs the height of 'x', which GetFaceInfo therefore reads beforehand; a height of 16 puts
    // the line at 6.4.
    info.strikethroughOffset = info.xHeight / 2.5F;
    info.strikethroughThickness = info.underlineThickness;
}

static void GetMeasuresOfBitmaps(FT_Face face, FaceInfo& info)
{
    const FT_Size_Metrics& metrics = face->size->metrics;
    // Works the units back from the scale, which is 16.16 fixed point and leads from font units to
    // 64ths of a pixel. For a scale of 1.0 (65536) the inner division gives 1024, and a size of 20
    // then gives 20 * 65536 / 1024 = 1280.
    info.unitsPerEM = int32_t(FT_DivFix(metrics.x_ppem, FT_DivFix(metrics.x_scale, 64 << 16)));
    info.lineHeight = float(metrics.height) / 64.0F;
    info.ascender = float(metrics.ascender) / 64.0F;
    info.descender = float(metrics.descender) / 64.0F;
    info.baseline = 0.0F;
}

int32_t FontEngine::GetFaceInfo(FaceInfo& info)
{
    const FT_Face face = g_FontEngine.face;
    if (!face)
        return kNoFace;
    info.faceIndex = int32_t(face->face_index);
    info.familyName = GetNameOrUnknown(face->family_name);
    info.styleName = GetNameOrUnknown(face->style_name);
    info.pointSize = face->size->metrics.x_ppem;
    info.scale = 1.0F;
    info.unitsPerEM = face->units_per_EM;
    GetHeightOf(face, 'H', info.capHeight);
    GetHeightOf(face, 'x', info.xHeight);
    if (FT_IS_SCALABLE(face))
        GetMeasuresOfOutlines(face, info);
    else
        GetMeasuresOfBitmaps(face, info);
    if (LoadCharacter(face, ' '))
        info.spaceAdvance = float(face->glyph->metrics.horiAdvance) / 64.0F;
    return 0;
}

int32_t FontEngine::GetFaceCount()
{
    const FT_Face face = g_FontEngine.face;
    return face ? int32_t(face->num_faces) : kNoFace;
}

dynamic_array<core::string> FontEngine::GetFontFaces()
{
    dynamic_array<core::string> names;
    const FontEngineState& state = g_FontEngine;
    if (!state.face)
        return names;
    // The chosen face is in the map whenever it isn't null, so the result of find needs no check.
    const OpenFace& source = state.faces.find(state.faceKey)->second;
    for (int32_t i = 0; i < state.face->num_faces; ++i)
    {
        FT_Face face;
        // A face that can't be opened is left out, so a position in the list needn't equal the
        // face index.
        if (OpenFaceOfSource(source, i, face) != 0)
            continue;
        names.push_back(core::string(GetNameOrUnknown(face->family_name)) + " - " + GetNameOrUnknown(face->style_name));
        FT_Done_Face(face);
    }
    return names;
}
