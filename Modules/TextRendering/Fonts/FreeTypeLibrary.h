#pragma once

#include "Runtime/Allocator/MemLabelId.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_SYSTEM_H

/// An instance of FreeType that takes its memory from the engine. Only one thread at a time may use it, or anything
/// made by it.
class FreeTypeLibrary
{
public:
    constexpr explicit FreeTypeLibrary(MemLabelId label) : m_Label(label) {}
    FreeTypeLibrary(const FreeTypeLibrary&) = delete;

    /// Returns 0, or FreeType's error.
    int Open();
    /// Closes the library. Its faces must be closed already.
    void Close();
    FT_Library Get() const { return m_Library; } ///< null if it isn't open

private:
    MemLabelId m_Label;
    FT_MemoryRec_ m_Memory = {}; // FreeType keeps its address
    FT_Library m_Library = nullptr;
};

/// Returns the instance that draws the characters of fonts. It lives from the engine's start to its end.
FT_Library GetFontLibrary();

/// Converts a bitmap to values from 0 to 255. Returns the same bitmap, or a copy that is valid until the next call.
const FT_Bitmap& ConvertToGray(const FT_Bitmap& bitmap);
