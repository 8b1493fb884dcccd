/*
 * Binds the font engine's functions to the internal calls that scripts make, under names that
 * begin with the ENGINE class. Functions whose arguments need no reshaping are bound directly, and
 * small lambdas serve the script overloads that pass fewer arguments. Font references and face
 * information go through wrappers: these build the engine's own struct from the script's, call the
 * engine, and store the result back field by field.
 */
#include "Modules/FontEngine/FontEngine.h"
#include "Modules/FontEngine/FontEngineCalls.h"
#include "Modules/TextRendering/Font.h"
#include "Runtime/Export/InternalCalls.h"

#define ENGINE "QuarnEngine.TextCore.LowLevel.FontEngine"

using namespace FontEngine;

namespace
{
// As scripts have them.

struct ScriptFontReference
{
    ScriptingStringPtr familyName;
    ScriptingStringPtr styleName;
    int32_t faceIndex;
    ScriptingStringPtr filePath;
};
// The layout has to stay equal to the one in scripts, so neither order nor types may change on one
// side alone. With pointers of 8 bytes, the two names take 16, the index 4 and its padding 4, and
// the path 8, which makes 32.
static_assert(sizeof(ScriptFontReference) == 32);

struct ScriptFaceInfo
{
    int32_t faceIndex;
    ScriptingStringPtr familyName;
    ScriptingStringPtr styleName;
    // Starts at byte 24, after the index (4 bytes), its padding (4) and the two strings (16),
    // which leaves 72 of the 96 bytes.
    FaceMeasures measures;
};
static_assert(sizeof(ScriptFaceInfo) == 96);
} // namespace

FONT_ENGINE_CLASS(ScriptFontReference, "FontReference")

static void StoreText(ScriptingStringPtr& field, const core::string& text)
{
    // The field may lie inside a script array, as it does for GetReferences, so the new string is
    // stored through the scripting runtime's helper and not by plain assignment.
    StoreScriptingReference(&field, scripting_string_new(text));
}

static void StoreReference(ScriptFontReference& result, const FontReference& font)
{
    StoreText(result.familyName, font.familyName);
    StoreText(result.styleName, font.styleName);
    result.faceIndex = font.faceIndex;
    StoreText(result.filePath, font.filePath);
}

static ScriptingArrayPtr GetReferences()
{
    const dynamic_array<FontReference> fonts = GetSystemFontReferences();
    const ScriptingArrayPtr array = scripting_array_new(GetScriptingClassOf<ScriptFontReference>(), fonts.size());
    // The array holds the structs themselves, not references to objects, so each element is filled
    // in place. Without fonts the result is an array of length 0.
    for (size_t i = 0; i < fonts.size(); ++i)
        StoreReference(GetScriptingArrayElements<ScriptFontReference>(array)[i], fonts[i]);
    return array;
}

/// Finds a reference to the font. If there is none, the script's strings are written back without nulls.
static bool TryGetReference(const core::string* family, const core::string* style, ScriptFontReference& result)
{
    // The engine writes to `font` only when it finds a match. Starting from the script's values
    // means that the unconditional store below gives them back after a failure.
    FontReference font = {ScriptingStringToCppString(result.familyName), ScriptingStringToCppString(result.styleName),
                          result.faceIndex, ScriptingStringToCppString(result.filePath)};
    const bool isFound = TryGetSystemFontReference(family, style, font);
    StoreReference(result, font);
    return isFound;
}

static int32_t GetInfo(ScriptFaceInfo& result)
{
    // Filled from the script first because GetFaceInfo leaves some fields alone: all of them
    // without a chosen face, and the underline and superscript measures, for example, when the
    // font has only bitmaps.
    FaceInfo info = {result.measures, result.faceIndex, ScriptingStringToCppString(result.familyName),
                     ScriptingStringToCppString(result.styleName)};
    const int32_t error = GetFaceInfo(info);
    // Copies just the FaceMeasures part of the FaceInfo; the index and the names follow separately
    // because scripts hold strings differently.
    result.measures = info;
    result.faceIndex = info.faceIndex;
    StoreText(result.familyName, info.familyName);
    StoreText(result.styleName, info.styleName);
    return error;
}

void BindFaceCalls()
{
    BindInternalCall<&InitializeFontEngine>(ENGINE "::InitializeFontEngine_Internal");
    BindInternalCall<&DestroyFontEngine>(ENGINE "::DestroyFontEngine_Internal");
    BindInternalCall<&SendCancellationRequest>(ENGINE "::SendCancellationRequest_Internal");
    BindInternalCall<&IsProcessingDone>(ENGINE "::get_isProcessingDone");
    BindInternalCall<&GetGenerationProgress>(ENGINE "::get_generationProgress");

    // A pointer to a function doesn't carry its default arguments. The lambdas here and below make
    // an ordinary call instead, so that the defaults fill in the size or face index that the
    // script overload lacks.
    BindInternalCall(ENGINE "::LoadFontFace_Internal", [](const char* path) { return LoadFontFace(path); });
    BindInternalCall(ENGINE "::LoadFontFace_With_Size_Internal",
                     [](const char* path, int32_t pointSize) { return LoadFontFace(path, pointSize); });
    BindInternalCall<&LoadFontFace>(ENGINE "::LoadFontFace_With_Size_And_FaceIndex_Internal");

    using Bytes = std::span<const uint8_t>;
    BindInternalCall(ENGINE "::LoadFontFace_FromSourceFontFile_Internal",
                     [](Bytes file) { return LoadFontFaceFromMemory(file); });
    BindInternalCall(ENGINE "::LoadFontFace_With_Size_FromSourceFontFile_Internal",
                     [](Bytes file, int32_t pointSize) { return LoadFontFaceFromMemory(file, pointSize); });
    BindInternalCall<&LoadFontFaceFromMemory>(ENGINE
                                              "::LoadFontFace_With_Size_And_FaceIndex_FromSourceFontFile_Internal");

    BindInternalCall(ENGINE "::LoadFontFace_FromFont_Internal",
                     [](const Font* font) { return LoadFontFaceFromFont(font); });
    BindInternalCall(ENGINE "::LoadFontFace_With_Size_FromFont_Internal",
                     [](const Font* font, int32_t pointSize) { return LoadFontFaceFromFont(font, pointSize); });
    BindInternalCall<&LoadFontFaceFromFont>(ENGINE "::LoadFontFace_With_Size_and_FaceIndex_FromFont_Internal");

    BindInternalCall(ENGINE "::LoadFontFace_by_FamilyName_and_StyleName_Internal",
                     [](const core::string* family, const core::string* style)
                     { return LoadFontFaceByName(family, style); });
    BindInternalCall<&LoadFontFaceByName>(ENGINE "::LoadFontFace_With_Size_by_FamilyName_and_StyleName_Internal");

    BindInternalCall<&UnloadFontFace>(ENGINE "::UnloadFontFace_Internal");
    BindInternalCall<&UnloadAllFontFaces>(ENGINE "::UnloadAllFontFaces_Internal");
    BindInternalCall<&GetSystemFontNames>(ENGINE "::GetSystemFontNames_Internal");
    // Bound to the wrapper and not to the engine's function, since the elements must have the
    // script's layout. The same goes for TryGetReference and GetInfo below.
    BindInternalCall<&GetReferences>(ENGINE "::GetSystemFontReferences");
    BindInternalCall<&TryGetReference>(ENGINE "::TryGetSystemFontReference_Internal");
    BindInternalCall<&SetFaceSize>(ENGINE "::SetFaceSize_Internal");
    BindInternalCall<&GetInfo>(ENGINE "::GetFaceInfo_Internal");
    BindInternalCall<&GetFaceCount>(ENGINE "::GetFaceCount");
    BindInternalCall<&GetFontFaces>(ENGINE "::GetFontFaces_Internal");

    BindInternalCall<&GetVariantGlyphIndex>(ENGINE "::GetVariantGlyphIndex");
    BindInternalCall<&GetGlyphIndex>(ENGINE "::GetGlyphIndex");
    BindInternalCall<&TryGetGlyphIndex>(ENGINE "::TryGetGlyphIndex");
    BindInternalCall<&LoadGlyph>(ENGINE "::LoadGlyph_Internal");
    BindInternalCall<&TryGetGlyphWithUnicodeValue>(ENGINE "::TryGetGlyphWithUnicodeValue_Internal");
    BindInternalCall<&TryGetGlyphWithIndexValue>(ENGINE "::TryGetGlyphWithIndexValue_Internal");
}
