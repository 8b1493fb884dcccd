#pragma once

#include "Modules/FontEngine/OpenType/GlyphGroups.h"
#include "Modules/FontEngine/OpenTypeLayout.h"

/// Chooses the records: all of them, in the font's order, or those that begin with certain glyphs, in the order of
/// these.
struct RecordRequest
{
    static constexpr uint32_t kAnyGlyph = ~0U;

    /// Calls `visit(place, glyph)` for the glyphs that are covered.
    template <class Visit>
    void ForEach(const Coverage& coverage, Visit visit) const
    {
        if (isForAll)
            for (uint32_t i = 0; i < coverage.GetGlyphs().size(); ++i)
                visit(i, coverage.GetGlyphs()[i]);
        else
            for (const uint32_t glyph : glyphs)
                if (const int32_t place = coverage.Find(glyph); place >= 0)
                    visit(uint32_t(place), glyph);
    }
    bool Wants(uint32_t secondGlyph) const { return second == kAnyGlyph || second == secondGlyph; }

    /// Call this before a record is added. Returns false if there is no more room.
    bool Take(size_t size)
    {
        bytesLeft -= std::min(bytesLeft, size);
        return bytesLeft != 0;
    }

    bool isForAll = true;
    std::span<const uint32_t> glyphs = {};
    uint32_t second = kAnyGlyph; ///< of pairs, and marks
    /// Damaged fonts may repeat the same records any number of times. Large sound fonts need a tenth of this.
    size_t bytesLeft = 1 << 28;
};

// Each of these appends the records of a subtable, which has to be of their kind. Subtables of unknown formats have
// none. If a subtable lists more glyphs than it covers, the rest is left out.

void ReadRecords(const TableView& subtable, RecordRequest&, dynamic_array<SingleSubstitutionRecord>&);
void ReadRecords(const TableView& subtable, RecordRequest&, dynamic_array<MultipleSubstitutionRecord>&);
void ReadRecords(const TableView& subtable, RecordRequest&, dynamic_array<AlternateSubstitutionRecord>&);
void ReadRecords(const TableView& subtable, RecordRequest&, dynamic_array<LigatureSubstitutionRecord>&);
void ReadRecords(const TableView& subtable, RecordRequest&, dynamic_array<GlyphAdjustmentRecord>&);
void ReadRecords(const TableView& subtable, RecordRequest&, dynamic_array<GlyphPairAdjustmentRecord>&);
void ReadRecords(const TableView& subtable, RecordRequest&, dynamic_array<MarkToBaseAdjustmentRecord>&);
void ReadRecords(const TableView& subtable, RecordRequest&, dynamic_array<MarkToMarkAdjustmentRecord>&);

/// Reads all records, as each begins with any glyph that its first position takes.
void ReadRecords(const TableView& subtable, RecordRequest&, dynamic_array<ContextualSubstitutionRecord>&);
void ReadRecords(const TableView& subtable, RecordRequest&, dynamic_array<ChainingContextualSubstitutionRecord>&);
