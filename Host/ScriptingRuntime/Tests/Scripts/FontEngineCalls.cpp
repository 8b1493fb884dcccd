/*
 * Checks font loading, glyph packing and rendering, and OpenType layout data against the
 * Liberation fonts, which must be installed for the expected numbers to hold. FontEngine keeps a
 * current face between its static calls, and glyph and layout queries work on it, so a load has to
 * come first. Each check ends by unloading, because CheckFaces and CheckLayout both begin by
 * expecting that no face is loaded.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/FontEngine.h"

using namespace QuarnEngine;
using namespace QuarnEngine::TextCore;
using namespace QuarnEngine::TextCore::LowLevel;

namespace
{
void CheckFaces()
{
    FaceInfo info = FontEngine::GetFaceInfo();
    Expect(info.pointSize == 0 && info.familyName->Utf8().empty());
    Expect(FontEngine::LoadFontFace("Liberation Sans", "", 16) == 0);
    info = FontEngine::GetFaceInfo();
    Expect(info.familyName->Utf8() == "Liberation Sans" && info.styleName->Utf8() == "Regular");
    Expect(info.pointSize == 16 && info.unitsPerEM == 2048 && info.tabWidth == 4);

    Expect(FontEngine::GetSystemFontNames()->Length() == FontEngine::GetSystemFontReferences()->Length());
    FontReference reference;
    // 7 is a marker: the failed lookup must leave it, and the successful one must replace it with
    // 0.
    reference.faceIndex = 7;
    Expect(!FontEngine::TryGetSystemFontReference("No such font", "Regular", reference));
    Expect(reference.faceIndex == 7 && reference.familyName->Utf8().empty());
    Expect(FontEngine::TryGetSystemFontReference("Liberation Serif", "Bold", reference));
    Expect(reference.faceIndex == 0 && reference.filePath->Utf8().ends_with("LiberationSerif-Bold.ttf"));

    // The bytes are the engine's own: the array may go.
    Font* none = nullptr;
    Expect(FontEngine::LoadFontFace(none, 16) == 4);
    Expect(FontEngine::LoadFontFace(Array<uint8_t>::New({1, 2, 3}), 16) != 0);
    // The two failed loads have left the earlier face in place, so the first unload succeeds. The
    // second finds nothing to unload and gives 41.
    Expect(FontEngine::UnloadFontFace() == 0 && FontEngine::UnloadFontFace() == 41);
}

constexpr auto kFormatR8 = GraphicsFormat(5);

void CheckAtlas()
{
    Expect(FontEngine::LoadFontFace("Liberation Sans", "Regular", 32) == 0);
    GlyphMarshallingStruct glyph;
    // 5 and 6 are markers in fields that neither the glyph lookup nor the packing may change.
    glyph.atlasIndex = 5;
    glyph.classDefinitionType = 6;
    Expect(FontEngine::TryGetGlyphWithUnicodeValue('A', 0, glyph) && glyph.metrics.width > 15 && glyph.scale == 1);
    glyph.glyphRect = {0, 0, 10, 12};
    GlyphAtlasSpace space(255, 255);
    Expect(FontEngine::TryPackGlyphInAtlas(glyph, 2, GlyphPackingMode::BestShortSideFit, GlyphRenderMode::SMOOTH, 256,
                                           256, space));
    // The rect starts at the padding of 2 plus 1, so at 3. The used area for a glyph 12 high is 12
    // + 2 * 2 + 1 = 17.
    Expect(glyph.glyphRect.x == 3 && glyph.glyphRect.y == 3 && glyph.atlasIndex == 5 && glyph.classDefinitionType == 6);
    Expect(space.freeCount == 2 && space.usedCount == 1 && (*space.usedRects)[0].height == 17);

    auto* buffer = Array<uint8_t>::New(64 * 64);
    glyph.glyphRect = {10, 20, 30, 30};
    auto* glyphs = Array<GlyphMarshallingStruct>::New({glyph});
    Expect(FontEngine::RenderGlyphsToTextureBuffer(glyphs, 0, GlyphRenderMode::RASTER, buffer, 64, 64) == 0);
    // A pixel lies at y * 64 + x, here column 11 of rows 20 and 19. An A has ink at its bottom
    // left and none at its top left, so row 20 holds the glyph's foot. Row 19 is outside the rect
    // and stays 0.
    Expect((*buffer)[20 * 64 + 11] == 255 && (*buffer)[19 * 64 + 11] == 0);

    Texture2D* texture = New<Texture2D>(128, 128, kFormatR8, false);
    FontEngine::ResetAtlasTexture(texture);
    space = GlyphAtlasSpace(127, 127);
    auto* indices = Array<uint32_t>::New({glyph.index, FontEngine::GetGlyphIndex(' '), FontEngine::GetGlyphIndex('B')});
    glyphs = Array<GlyphMarshallingStruct>::New(3);
    Expect(FontEngine::TryAddGlyphsToTexture(indices, 1, GlyphPackingMode::ContactPointRule, space,
                                             GlyphRenderMode::SMOOTH, texture, glyphs) == 3);
    // Results keep the order of indices, so 1 is the blank. It counts as added and has an advance
    // but takes no room: three glyphs, two used rects.
    Expect((*glyphs)[1].glyphRect.width == 0 && (*glyphs)[1].metrics.horizontalAdvance > 8 && space.usedCount == 2);
    Expect(FontEngine::RenderGlyphsToTexture(glyphs, 1, GlyphRenderMode::SMOOTH, texture) == 0);
    FontEngine::UnloadAllFontFaces();
}

void CheckLayout()
{
    Expect(FontEngine::GetOpenTypeLayoutTable(0x8000).scripts->Length() == 0);
    Expect(FontEngine::LoadFontFace("Liberation Sans", "Regular", 32) == 0);
    const OTL_Table table = FontEngine::GetOpenTypeLayoutTable(0x8000);
    // Tags have four characters, hence the blank at the end of "MKD ". The positions are those of
    // this font's own table.
    Expect((*table.scripts)[3].tag->Utf8() == "cyrl" && (*(*table.scripts)[3].languages)[1].tag->Utf8() == "MKD ");
    // 0x8006 is the table's 0x8000 plus lookup type 6, the chaining contextual substitution that
    // is read next.
    Expect((*(*table.features)[4].lookupIndices)[0] == 5 && (*table.lookups)[2].lookupType == 0x8006);

    auto* rules = FontEngine::GetAllChainingContextualSubstitutionRecords();
    Expect(rules->Length() == 1 && (*(*rules)[0].inputGlyphSequences)[0].glyphIDs->Length() > 1);

    const uint32_t component = (*(*FontEngine::GetLigatures(Array<uint32_t>::New({1280})))[0].componentGlyphIDs)[0];
    Expect(component == 1280 && FontEngine::GetLigatures(Array<uint32_t>::New({1280}), 5)->Length() == 0);
    const uint32_t a = FontEngine::GetGlyphIndex('A'), v = FontEngine::GetGlyphIndex('V');
    const GlyphPairAdjustmentRecord pair = FontEngine::GetPairAdjustmentRecord(a, v);
    // The kerning sits on the first glyph: its negative advance draws the V closer to the A.
    Expect(pair.secondAdjustmentRecord.glyphIndex == v && pair.firstAdjustmentRecord.glyphValueRecord.xAdvance < -2);
    Expect((*FontEngine::GetMarkToBaseAdjustmentRecords(a))[0].baseGlyphID == a);
    FontEngine::UnloadAllFontFaces();
}

const auto s_FontEngineCalls = Class<void>("Game.FontEngineCalls")
                                   .StaticMethod("CheckFaces", &CheckFaces)
                                   .StaticMethod("CheckAtlas", &CheckAtlas)
                                   .StaticMethod("CheckLayout", &CheckLayout);
} // namespace
