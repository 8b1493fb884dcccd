#pragma once

#include "Modules/FontEngine/OpenTypeLayout.h"

#include <algorithm>

/// Keeps records until scripts have fetched them.
template <class Record>
dynamic_array<Record>& GetGatheredRecords();

/// The list as it counts: up to the first 0.
inline std::span<const uint32_t> EndAtZero(std::span<const uint32_t> glyphs)
{
    return glyphs.first(std::find(glyphs.begin(), glyphs.end(), 0U) - glyphs.begin());
}

/// The chosen face's table for kerning, which may be missing: each pair that one of the glyphs is part of, in units of
/// the font's design.
void AppendKerningInDesignUnits(std::span<const uint32_t> glyphs, dynamic_array<GlyphPairAdjustmentRecord>& records);
