/*
 * Reads the distances between pairs of glyphs from the chosen face through FreeType, and keeps the
 * pairs whose distance isn't zero. The gathering functions differ in the pairs they try, while
 * Gather checks the face, lends them the shared list of pair records and reports its size.
 * FetchRecords empties that same list, so a caller gathers first, learns the count, and then
 * fetches. GetKerning answers for one pair without touching the list.
 */
#include "Modules/FontEngine/Faces/FaceCache.h"
#include "Modules/FontEngine/OpenType/GatheredRecords.h"
#include "Runtime/Core/HashSet.h"

#include <algorithm>

using Pairs = dynamic_array<GlyphPairAdjustmentRecord>;

/// Returns false when the two stand as all others do.
static bool ReadPair(uint32_t first, uint32_t second, FT_Kerning_Mode mode, GlyphPairAdjustmentRecord& record)
{
    FT_Vector kerning = {};
    FT_Get_Kerning(g_FontEngine.face, first, second, mode, &kerning);
    // FreeType gives scaled distances in 64ths of a pixel, so -96 becomes -1.5 pixels. Unscaled
    // ones are already units of the design.
    const float unit = mode == FT_KERNING_UNSCALED ? 1.0F : 1.0F / 64.0F;
    // The record is filled in even if the result is false, so callers must look at the result
    // first. The distance belongs to the first glyph; the second one's values stay 0.
    record = {{first, {0.0F, 0.0F, float(kerning.x) * unit, float(kerning.y) * unit}}, {second, {}}, 0};
    return kerning.x != 0 || kerning.y != 0;
}

static void AppendPair(uint32_t first, uint32_t second, FT_Kerning_Mode mode, Pairs& pairs)
{
    if (GlyphPairAdjustmentRecord record; ReadPair(first, second, mode, record))
        pairs.push_back(record);
}

void AppendKerningInDesignUnits(std::span<const uint32_t> glyphs, Pairs& pairs)
{
    const FT_Face face = g_FontEngine.face;
    for (uint32_t i = 0; FT_HAS_KERNING(face) && i < uint32_t(face->num_glyphs); ++i)
        for (const uint32_t glyph : glyphs)
        {
            // The glyph may stand on either side, and the two orders can have different distances,
            // so both are tried.
            AppendPair(i, glyph, FT_KERNING_UNSCALED, pairs);
            AppendPair(glyph, i, FT_KERNING_UNSCALED, pairs);
        }
}

/// `append(pairs)` adds the records.
template <class Append>
static int32_t Gather(uint32_t& count, Append append)
{
    const FT_Face face = g_FontEngine.face;
    if (!face)
        return FontEngine::kNoFace;
    if (!FT_HAS_KERNING(face))
        return FontEngine::kNoKerning;
    // New records join those that haven't been fetched yet, and the count covers them all. The
    // errors above leave the count as it was.
    Pairs& pairs = GetGatheredRecords<GlyphPairAdjustmentRecord>();
    append(pairs);
    count = uint32_t(pairs.size());
    return 0;
}

int32_t FontEngine::GatherKerning(std::span<const uint32_t> glyphs, uint32_t& count)
{
    glyphs = EndAtZero(glyphs);
    return Gather(count,
                  [&](Pairs& pairs)
                  {
                      // Three glyphs make nine pairs, since both orders count and a glyph may also
                      // follow itself.
                      for (const uint32_t first : glyphs)
                          for (const uint32_t second : glyphs)
                              AppendPair(first, second, FT_KERNING_UNFITTED, pairs);
                  });
}

int32_t FontEngine::GatherKerningOfGlyph(uint32_t glyph, uint32_t& count)
{
    return Gather(count,
                  [&](Pairs& pairs)
                  {
                      for (uint32_t i = 0; i < uint32_t(g_FontEngine.face->num_glyphs); ++i)
                      {
                          AppendPair(glyph, i, FT_KERNING_UNFITTED, pairs);
                          AppendPair(i, glyph, FT_KERNING_UNFITTED, pairs);
                      }
                  });
}

int32_t FontEngine::GatherKerningOfNewGlyphs(std::span<const uint32_t> newGlyphs, std::span<const uint32_t> allGlyphs,
                                             uint32_t& count)
{
    core::hash_set<uint64_t> known(kMemTempAlloc);
    return Gather(count,
                  [&](Pairs& pairs)
                  {
                      const auto append = [&](uint32_t first, uint32_t second)
                      {
                          GlyphPairAdjustmentRecord record;
                          // New glyphs may also be among all glyphs, so a pair can come up again.
                          // The key has the second glyph in its upper half, which keeps (3, 5)
                          // apart from (5, 3). With 3 as the new glyph and 3 and 5 as all glyphs,
                          // (3, 3) is tried twice but added once at most.
                          if (ReadPair(first, second, FT_KERNING_UNFITTED, record) &&
                              known.insert(uint64_t(second) << 32 | first).second)
                              pairs.push_back(record);
                      };
                      for (const uint32_t newGlyph : EndAtZero(newGlyphs))
                          for (const uint32_t other : EndAtZero(allGlyphs))
                          {
                              append(newGlyph, other);
                              append(other, newGlyph);
                          }
                  });
}

GlyphPairAdjustmentRecord FontEngine::GetKerning(uint32_t first, uint32_t second)
{
    GlyphPairAdjustmentRecord record = {};
    const FT_Face face = g_FontEngine.face;
    const bool isKerned = face && FT_HAS_KERNING(face) && ReadPair(first, second, FT_KERNING_UNFITTED, record);
    // ReadPair has written the glyph numbers even if there is no kerning, so a blank record is
    // returned in its place.
    return isKerned ? record : GlyphPairAdjustmentRecord();
}
