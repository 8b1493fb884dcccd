#pragma once

#include "Modules/FontEngine/FontEngine.h"

/// Finds places in an atlas. The free rectangles overlap: each is as large as it can be without touching what is taken.
///
///     AtlasPacker packer(space, rendering, packing, width, height);
///     if (packer.Pack(glyph)) ...
class AtlasPacker
{
public:
    AtlasPacker(GlyphAtlasSpace& space, const GlyphRendering& rendering, GlyphPackingMode packing, int32_t atlasWidth,
                int32_t atlasHeight);

    /// Writes the glyph's x and y. When it doesn't fit, nothing changes.
    bool Pack(GlyphMarshallingStruct& glyph);
    /// Places the best glyph first, then the best of the rest. Placed glyphs go from one list to the other. Stops when
    /// LongOperation is cancelled.
    void PackMany(dynamic_array<GlyphMarshallingStruct>& glyphsToAdd,
                  dynamic_array<GlyphMarshallingStruct>& glyphsAdded);

private:
    /// Less is better. Of equal ones, the first counts.
    struct Score
    {
        int32_t primary = INT32_MAX;
        int32_t secondary = INT32_MAX;
        auto operator<=>(const Score&) const = default;
    };
    static constexpr uint32_t kNoGlyph = ~0U;
    struct Size
    {
        int32_t width, height;
    };
    struct Place
    {
        Score score;
        uint32_t number; ///< the number of the free rectangle
    };
    /// Glyphs that need equal places, and the best places for them.
    struct SizeClass
    {
        void Add(const Score& score, uint32_t number);
        bool IsCertain() const { return placeCount != 0 || others == Score(); }
        /// The best place may have a worse score if it isn't certain.
        const Score& GetBestScore() const { return placeCount != 0 ? places[placeCount - 1].score : others; }

        Size size;
        uint32_t first = kNoGlyph; ///< the first of the glyphs to add; each knows the next one
        uint32_t last = kNoGlyph;
        Place places[4]; ///< the best one last
        uint32_t placeCount = 0;
        Score others;                                   ///< no other place is better than this
        dynamic_array<int32_t> contacts{kMemTempAlloc}; ///< for each free rectangle, how much a place in it touches
    };

    Size GetNeededSize(const GlyphMarshallingStruct& glyph) const;
    Score ScorePlace(const GlyphRect& free, const Size& size) const;
    int32_t GetContactWithBorder(const GlyphRect& place) const;
    const GlyphRect& GetBestPlace(const SizeClass& sizeClass) const;
    void PutGlyph(GlyphMarshallingStruct& glyph, const GlyphRect& place) const;
    void Take(const GlyphRect& place);
    void RemoveContained(const dynamic_array<uint32_t>& suspects);

    void LookAtPlaces(SizeClass& sizeClass, size_t first) const;
    void LookAtAllPlaces(SizeClass& sizeClass) const;
    void FindNeighbours(size_t firstNew);
    void FindPlaceWithMostContact(SizeClass& sizeClass) const;
    SizeClass* ChooseBest(dynamic_array<SizeClass>& sizeClasses, uint32_t end);
    dynamic_array<SizeClass> SortBySize(const dynamic_array<GlyphMarshallingStruct>& glyphs,
                                        dynamic_array<uint32_t>& nextOfSize) const;

    GlyphAtlasSpace& m_Space;
    const GlyphPackingMode m_Packing;
    const int32_t m_Padding;
    const int32_t m_Gutter; ///< empty pixels before a glyph
    const int32_t m_Width;
    const int32_t m_Height;

    // Free rectangles are numbered as they appear, and keep their order: so a known number tells whether its rectangle
    // is still there.
    dynamic_array<uint32_t> m_FreeNumbers{kMemTempAlloc};
    dynamic_array<uint32_t> m_LastFreeNumbers{kMemTempAlloc}; ///< before the last place was taken
    dynamic_array<uint8_t> m_IsGone{kMemTempAlloc};           ///< by number
    size_t m_FirstNew = 0;                                    ///< rectangles from here on were not free before that
    bool m_IsTidy = false;                                    ///< no free rectangle lies in another

    // These are for the search for the place with the most contact.
    static constexpr uint32_t kNew = ~0U;
    struct FreeContact
    {
        uint32_t last;         ///< the rectangle's index before the last place was taken, or kNew
        uint32_t neighbourEnd; ///< where its neighbours end; they begin where those of the rectangle before end
    };
    dynamic_array<FreeContact> m_FreeContacts{kMemTempAlloc};
    dynamic_array<GlyphRect> m_Neighbours{kMemTempAlloc};
};
