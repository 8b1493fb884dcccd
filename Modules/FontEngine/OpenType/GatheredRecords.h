#pragma once

#include "Modules/FontEngine/OpenTypeLayout.h"

#include <algorithm>

/// Keeps records until scripts have fetched them.
template <class Record>
dynamic_array<Record>& GetGatheredRecords();

/// Returns the part of the list that counts, which ends before the first 0.
inline std::span<const uint32_t> EndAtZero(std::span<const uint32_t> glyphs)
{
    return glyphs.first(std::find(glyphs.begin(), glyphs.end(), 0U) - glyphs.begin());
}

/// Adds each pair of the chosen face's kerning table that one of the glyphs is part of. The table may be missing.
/// Distances are in units of the font's design.
void AppendKerningInDesignUnits(std::span<const uint32_t> glyphs, dynamic_array<GlyphPairAdjustmentRecord>& records);
