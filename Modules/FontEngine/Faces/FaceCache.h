#pragma once

#include "Modules/FontEngine/FontEngine.h"
#include "Modules/FontEngine/OpenType/LayoutTable.h"
#include "Modules/TextRendering/Fonts/FontData.h"
#include "Modules/TextRendering/Fonts/FreeTypeLibrary.h"
#include "Runtime/Core/HashMap.h"

/// An open face, and where it comes from: a file, or bytes that it reads as long as it lives.
struct OpenFace
{
    FT_Face face = nullptr;
    core::string path;
    FontDataRef data;
    FaceLayout layout;
};

/// The state that the operations of the font engine share.
struct FontEngineState
{
    FreeTypeLibrary library{kMemFontEngine};
    int32_t lastError = 0; ///< that of FreeType

    FT_Face face = nullptr; ///< the chosen face. It is one of `faces`, or null if there are none.
    int32_t pointSize = 0;  ///< the chosen face's size
    uint64_t faceKey = 0;

    core::hash_map<uint64_t, OpenFace> faces{kMemFontEngine};
    core::hash_map<uint64_t, FontReference> systemFonts{kMemFontEngine}; ///< by family and style; see FontNameHash
};
extern FontEngineState g_FontEngine;

/// Opens any face of the same file. Returns FreeType's error.
int32_t OpenFaceOfSource(const OpenFace& source, int32_t faceIndex, FT_Face& face);

/// Returns a hash of a font's name, which ignores case. Control characters, quotes and backslashes count as hyphens.
uint32_t FontNameHash(core::string_ref name);

/// Sets the size of a face; 0 is the font's own design. A font without outlines takes the nearest size that it has, and
/// of two the later one. Returns FreeType's error; without one, `effectiveSize` is the new size.
int32_t SetSizeOfFace(FT_Face face, int32_t size, int32_t& effectiveSize);

/// Returns the metrics of a glyph that was drawn larger by a whole factor.
GlyphMetrics GetMetricsOfSlot(const FT_GlyphSlotRec& slot, int32_t enlargement);
