#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

#include <compare>

// These find the fonts that the machine has. Main thread only.

/// A family in one of its styles, which are bits of FontStyle. Keys are sorted by the bytes of the name, then by style.
struct FontFaceKey
{
    core::string name;
    int32_t style;

    std::strong_ordering operator<=>(const FontFaceKey& other) const
    {
        const int order = name.compare(other.name);
        return order != 0 ? order <=> 0 : style <=> other.style;
    }
};

struct SystemFont
{
    /// A range of characters. Both ends belong to it.
    struct CharacterRange
    {
        uint16_t first;
        uint16_t last;
    };
    bool HasCharacter(uint32_t character) const;

    core::string path;
    int32_t faceIndex; ///< a file may hold several
    int32_t glyphCount;
    bool exactStyleName; ///< the style has its usual name, not one such as "Book" or "Condensed"
    dynamic_array<CharacterRange> characters;
};

/// Finds the files, folder by folder, in the order of their names. It searches again each time.
void FindSystemFontFiles(dynamic_array<core::string>& paths);
/// Begins to look into every font file, in the background: that may take seconds. What follows waits for it. Fonts that
/// are installed later are not seen.
void PrepareSystemFonts();
/// Returns null if there is no such font.
const SystemFont* FindSystemFont(const FontFaceKey& key);
/// Returns the first family that has the character, or null.
const FontFaceKey* FindSystemFontWithCharacter(uint32_t character);
/// Lists "Family", "Family Bold", "Family Italic" and "Family Bold Italic", as far as they exist.
void ListSystemFontNames(dynamic_array<core::string>& names);
void ForgetSystemFonts();
