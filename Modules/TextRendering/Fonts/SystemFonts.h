#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

#include <compare>

// The fonts that the machine has. Main thread only.

/// A family in one of its styles, which are bits of FontStyle. Ordered by the bytes of the name, then by style.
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
    /// A range of characters, with both ends.
    struct CharacterRange
    {
        uint16_t first;
        uint16_t last;
    };
    bool HasCharacter(uint32_t character) const;

    core::string path;
    int32_t faceIndex; ///< a file may hold several
    int32_t glyphCount;
    bool exactStyleName; ///< it calls its style as one would expect, not "Book" or "Condensed"
    dynamic_array<CharacterRange> characters;
};

/// The files, folder by folder, in the order of their names. Looks anew each time.
void FindSystemFontFiles(dynamic_array<core::string>& paths);
/// Null when there is none. The first question opens every font file once; fonts that come later are not seen.
const SystemFont* FindSystemFont(const FontFaceKey& key);
/// The first family that has it, or null.
const FontFaceKey* FindSystemFontWithCharacter(uint32_t character);
/// "Family", "Family Bold", "Family Italic" and "Family Bold Italic", as far as they are there.
void ListSystemFontNames(dynamic_array<core::string>& names);
void ForgetSystemFonts();
