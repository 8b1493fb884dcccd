#pragma once

#include "ScriptClasses/TextRendering.h"
#include "ScriptClasses/Textures.h"

namespace QuarnEngine::TextCore
{

using System::Array;
using System::String;

/// A rectangle. In an atlas, y is that of the lowest row.
struct GlyphRect
{
    int32_t x = 0;
    int32_t y = 0;
    int32_t width = 0;
    int32_t height = 0;
};

struct GlyphMetrics
{
    float width = 0;
    float height = 0;
    float horizontalBearingX = 0;
    float horizontalBearingY = 0;
    float horizontalAdvance = 0;
};

struct FaceInfo
{
    int32_t faceIndex = 0;
    String* familyName = nullptr;
    String* styleName = nullptr;
    int32_t pointSize = 0;
    float scale = 0;
    int32_t unitsPerEM = 0;
    float lineHeight = 0;
    float ascentLine = 0;
    float capLine = 0;
    float meanLine = 0;
    float baseline = 0;
    float descentLine = 0;
    float superscriptOffset = 0;
    float superscriptSize = 0;
    float subscriptOffset = 0;
    float subscriptSize = 0;
    float underlineOffset = 0;
    float underlineThickness = 0;
    float strikethroughOffset = 0;
    float strikethroughThickness = 0;
    float tabWidth = 0;
};

namespace LowLevel
{

struct FontReference
{
    String* familyName = nullptr;
    String* styleName = nullptr;
    int32_t faceIndex = 0;
    String* filePath = nullptr;
};

/// A glyph on its way to the engine and back.
struct GlyphMarshallingStruct
{
    uint32_t index = 0;
    GlyphMetrics metrics;
    GlyphRect glyphRect;
    float scale = 0;
    int32_t atlasIndex = 0;
    int32_t classDefinitionType = 0;
};

enum class GlyphPackingMode : int32_t
{
    BestShortSideFit,
    BestLongSideFit,
    BestAreaFit,
    BottomLeftRule,
    ContactPointRule
};

enum class GlyphRenderMode : int32_t
{
    SMOOTH_HINTED = 4121,
    SMOOTH = 4117,
    RASTER_HINTED = 4122,
    RASTER = 4118,
    SDF = 4134,
    SDF8 = 8230,
    SDF16 = 16422,
    SDF32 = 32806,
    SDFAA_HINTED = 4169,
    SDFAA = 4165,
    COLOR_HINTED = 69656,
    COLOR = 69652
};

// These tell what a font says about its glyphs in company. Tags are OpenType's.

struct OTL_Language
{
    String* tag = nullptr;
    Array<uint32_t>* featureIndices = nullptr;
};
struct OTL_Script
{
    String* tag = nullptr;
    Array<OTL_Language>* languages = nullptr;
};
struct OTL_Feature
{
    String* tag = nullptr;
    Array<uint32_t>* lookupIndices = nullptr;
};
struct OTL_Lookup
{
    uint32_t lookupType = 0;
    uint32_t lookupFlag = 0;
    uint32_t markFilteringSet = 0;
};
struct OTL_Table
{
    Array<OTL_Script>* scripts = nullptr;
    Array<OTL_Feature>* features = nullptr;
    Array<OTL_Lookup>* lookups = nullptr;
};

struct SingleSubstitutionRecord
{
    uint32_t targetGlyphID = 0;
    uint32_t substituteGlyphID = 0;
};
struct MultipleSubstitutionRecord
{
    uint32_t targetGlyphID = 0;
    Array<uint32_t>* substituteGlyphIDs = nullptr;
};
struct AlternateSubstitutionRecord
{
    uint32_t targetGlyphID = 0;
    Array<uint32_t>* alternateGlyphIDs = nullptr;
};
struct LigatureSubstitutionRecord
{
    Array<uint32_t>* componentGlyphIDs = nullptr;
    uint32_t ligatureGlyphID = 0;
};
struct GlyphIDSequence
{
    Array<uint32_t>* glyphIDs = nullptr;
};
struct SequenceLookupRecord
{
    uint32_t glyphSequenceIndex = 0;
    uint32_t lookupListIndex = 0;
};
struct ContextualSubstitutionRecord
{
    Array<GlyphIDSequence>* inputSequences = nullptr;
    Array<SequenceLookupRecord>* sequenceLookupRecords = nullptr;
};
struct ChainingContextualSubstitutionRecord
{
    Array<GlyphIDSequence>* backtrackGlyphSequences = nullptr;
    Array<GlyphIDSequence>* inputGlyphSequences = nullptr;
    Array<GlyphIDSequence>* lookaheadGlyphSequences = nullptr;
    Array<SequenceLookupRecord>* sequenceLookupRecords = nullptr;
};

struct GlyphValueRecord
{
    float xPlacement = 0;
    float yPlacement = 0;
    float xAdvance = 0;
    float yAdvance = 0;
};
struct GlyphAdjustmentRecord
{
    uint32_t glyphIndex = 0;
    GlyphValueRecord glyphValueRecord;
};
struct GlyphPairAdjustmentRecord
{
    GlyphAdjustmentRecord firstAdjustmentRecord;
    GlyphAdjustmentRecord secondAdjustmentRecord;
    uint32_t featureLookupFlags = 0;
};
struct GlyphAnchorPoint
{
    float xCoordinate = 0;
    float yCoordinate = 0;
};
struct MarkToBaseAdjustmentRecord
{
    uint32_t baseGlyphID = 0;
    GlyphAnchorPoint baseGlyphAnchorPoint;
    uint32_t markGlyphID = 0;
    GlyphAnchorPoint markPositionAdjustment;
};
struct MarkToMarkAdjustmentRecord
{
    uint32_t baseMarkGlyphID = 0;
    GlyphAnchorPoint baseMarkGlyphAnchorPoint;
    uint32_t combiningMarkGlyphID = 0;
    GlyphAnchorPoint combiningMarkPositionAdjustment;
};

/// The free and the taken places of an atlas.
struct GlyphAtlasSpace
{
    GlyphAtlasSpace(int32_t width, int32_t height, int32_t capacity = 1024)
        : freeRects(Array<GlyphRect>::New(capacity)), usedRects(Array<GlyphRect>::New(capacity))
    {
        (*freeRects)[0] = {0, 0, width, height};
    }

    Array<GlyphRect>* freeRects;
    Array<GlyphRect>* usedRects;
    int32_t freeCount = 1;
    int32_t usedCount = 0;
};

/// Faces of font files, and atlases of their glyphs. Errors are numbers; 0 is none.
#define CALL "QuarnEngine.TextCore.LowLevel.FontEngine::"
struct FontEngine
{
    static int32_t LoadFontFace(std::string_view path, int32_t pointSize, int32_t faceIndex = 0)
    {
        return CallEngine<CALL "LoadFontFace_With_Size_And_FaceIndex_Internal", int32_t>(path, pointSize, faceIndex);
    }
    static int32_t LoadFontFace(Array<uint8_t>* file, int32_t pointSize, int32_t faceIndex = 0)
    {
        return CallEngine<CALL "LoadFontFace_With_Size_And_FaceIndex_FromSourceFontFile_Internal", int32_t>(
            file, pointSize, faceIndex);
    }
    static int32_t LoadFontFace(Font* font, int32_t pointSize, int32_t faceIndex = 0)
    {
        return CallEngine<CALL "LoadFontFace_With_Size_and_FaceIndex_FromFont_Internal", int32_t>(font, pointSize,
                                                                                                  faceIndex);
    }
    static int32_t LoadFontFace(std::string_view family, std::string_view style, int32_t pointSize)
    {
        return CallEngine<CALL "LoadFontFace_With_Size_by_FamilyName_and_StyleName_Internal", int32_t>(family, style,
                                                                                                       pointSize);
    }
    static int32_t UnloadFontFace() { return CallEngine<CALL "UnloadFontFace_Internal", int32_t>(); }
    static int32_t UnloadAllFontFaces() { return CallEngine<CALL "UnloadAllFontFaces_Internal", int32_t>(); }

    static Array<String*>* GetSystemFontNames()
    {
        return CallEngine<CALL "GetSystemFontNames_Internal", Array<String*>*>();
    }
    static Array<FontReference>* GetSystemFontReferences()
    {
        return CallEngine<CALL "GetSystemFontReferences", Array<FontReference>*>();
    }
    static bool TryGetSystemFontReference(std::string_view family, std::string_view style, FontReference& reference)
    {
        return CallEngine<CALL "TryGetSystemFontReference_Internal", bool>(family, style, &reference);
    }

    static int32_t SetFaceSize(int32_t pointSize)
    {
        return CallEngine<CALL "SetFaceSize_Internal", int32_t>(pointSize);
    }
    static FaceInfo GetFaceInfo()
    {
        FaceInfo info;
        CallEngine<CALL "GetFaceInfo_Internal", int32_t>(&info);
        return info;
    }
    static Array<String*>* GetFontFaces() { return CallEngine<CALL "GetFontFaces_Internal", Array<String*>*>(); }

    static uint32_t GetGlyphIndex(uint32_t unicode) { return CallEngine<CALL "GetGlyphIndex", uint32_t>(unicode); }
    static bool TryGetGlyphWithUnicodeValue(uint32_t unicode, int32_t loadFlags, GlyphMarshallingStruct& glyph)
    {
        return CallEngine<CALL "TryGetGlyphWithUnicodeValue_Internal", bool>(unicode, loadFlags, &glyph);
    }

    static bool TryPackGlyphInAtlas(GlyphMarshallingStruct& glyph, int32_t padding, GlyphPackingMode packing,
                                    GlyphRenderMode mode, int32_t width, int32_t height, GlyphAtlasSpace& space)
    {
        return CallEngine<CALL "TryPackGlyphInAtlas_Internal", bool>(&glyph, padding, packing, mode, width, height,
                                                                     space.freeRects, &space.freeCount, space.usedRects,
                                                                     &space.usedCount);
    }
    static int32_t RenderGlyphsToTexture(Array<GlyphMarshallingStruct>* glyphs, int32_t padding, GlyphRenderMode mode,
                                         Texture2D* texture)
    {
        return CallEngine<CALL "RenderGlyphsToTexture_Internal", int32_t>(glyphs, int32_t(glyphs->Length()), padding,
                                                                          mode, texture);
    }
    static int32_t RenderGlyphsToTextureBuffer(Array<GlyphMarshallingStruct>* glyphs, int32_t padding,
                                               GlyphRenderMode mode, Array<uint8_t>* buffer, int32_t width,
                                               int32_t height)
    {
        return CallEngine<CALL "RenderGlyphsToTextureBuffer_Internal", int32_t>(glyphs, int32_t(glyphs->Length()),
                                                                                padding, mode, buffer, width, height);
    }
    static bool TryAddGlyphToTexture(uint32_t index, int32_t padding, GlyphPackingMode packing, GlyphAtlasSpace& space,
                                     GlyphRenderMode mode, Texture2D* texture, GlyphMarshallingStruct& glyph)
    {
        return CallEngine<CALL "TryAddGlyphToTexture_Internal", bool>(index, padding, packing, space.freeRects,
                                                                      &space.freeCount, space.usedRects,
                                                                      &space.usedCount, mode, texture, &glyph);
    }
    /// Writes the glyphs into the array, and returns their number.
    static int32_t TryAddGlyphsToTexture(Array<uint32_t>* indices, int32_t padding, GlyphPackingMode packing,
                                         GlyphAtlasSpace& space, GlyphRenderMode mode, Texture2D* texture,
                                         Array<GlyphMarshallingStruct>* glyphs)
    {
        int32_t count = int32_t(indices->Length());
        CallEngine<CALL "TryAddGlyphsToTexture_Internal", bool>(indices, padding, packing, space.freeRects,
                                                                &space.freeCount, space.usedRects, &space.usedCount,
                                                                mode, texture, glyphs, &count);
        return count;
    }
    /// With 0x8000, this is the table of substitutions, or else that of positions.
    static OTL_Table GetOpenTypeLayoutTable(uint32_t table)
    {
        OTL_Table layout;
        CallEngine<CALL "GetOpenTypeLayoutTable_Injected">(table, &layout);
        return layout;
    }
    static Array<ChainingContextualSubstitutionRecord>* GetAllChainingContextualSubstitutionRecords()
    {
        return CallEngine<CALL "GetAllChainingContextualSubstitutionRecords",
                          Array<ChainingContextualSubstitutionRecord>*>();
    }
    static Array<LigatureSubstitutionRecord>* GetLigatures(Array<uint32_t>* glyphs, int32_t lookupIndex = -1)
    {
        uint32_t count = 0;
        CallEngine<CALL "PopulateLigatureSubstitutionRecordMarshallingArray_for_LookupIndex", int32_t>(
            glyphs, lookupIndex, &count);
        auto* records = Array<LigatureSubstitutionRecord>::New(count);
        CallEngine<CALL "GetLigatureSubstitutionRecordsFromMarshallingArray", int32_t>(records);
        return records;
    }
    static GlyphPairAdjustmentRecord GetPairAdjustmentRecord(uint32_t first, uint32_t second)
    {
        return CallEngine<CALL "GetPairAdjustmentRecord_Injected", GlyphPairAdjustmentRecord>(first, second);
    }
    static Array<MarkToBaseAdjustmentRecord>* GetMarkToBaseAdjustmentRecords(uint32_t glyph)
    {
        return CallEngine<CALL "GetMarkToBaseAdjustmentRecords", Array<MarkToBaseAdjustmentRecord>*>(glyph);
    }

    static void ResetAtlasTexture(Texture2D* texture) { CallEngine<CALL "ResetAtlasTexture">(texture); }
};
#undef CALL

} // namespace LowLevel
} // namespace QuarnEngine::TextCore
