#pragma once

#include "Modules/FontEngine/FontEngine.h"

// What a font says about its glyphs in company: which ones take the place of others, and where they move. A face has it
// in lookups, each of one kind; features, such as "liga" or "kern", name the lookups that do their work.

// --- The lists of a font's tables. Tags are OpenType's. ---

struct OTL_Language
{
    core::string tag; ///< "DFLT" stands for all without an entry of their own, and comes first
    dynamic_array<uint32_t> featureIndexes;
};
struct OTL_Script
{
    core::string tag;
    dynamic_array<OTL_Language> languages;
};
struct OTL_Feature
{
    core::string tag;
    dynamic_array<uint32_t> lookupIndexes;
};
struct OTL_Lookup
{
    uint32_t type; ///< a LookupKind
    uint32_t flag;
    uint32_t reserved; ///< 0
};
struct OTL_Table
{
    dynamic_array<OTL_Script> scripts;
    dynamic_array<OTL_Feature> features;
    dynamic_array<OTL_Lookup> lookups;
};

/// A table, and the number that OpenType gives it.
enum LookupKind : uint32_t
{
    kSubstitutionTable = 0x8000,
    kPositioningTable = 0x4000,

    kSingleSubstitution = 0x8001,
    kMultipleSubstitution = 0x8002,
    kAlternateSubstitution = 0x8003,
    kLigatureSubstitution = 0x8004,
    kContextualSubstitution = 0x8005,
    kChainingContextualSubstitution = 0x8006,
    kExtensionSubstitution = 0x8007, ///< only for an extension that leads nowhere
    kSingleAdjustment = 0x4001,
    kPairAdjustment = 0x4002,
    kMarkToBaseAttachment = 0x4004,
    kMarkToMarkAttachment = 0x4006,
    kContextualPositioning = 0x4007,
    kExtensionPositioning = 0x4009,
};

// --- Records. Glyphs are numbers of the face, lengths are in units of the font's design unless said otherwise. ---

struct SingleSubstitutionRecord
{
    static constexpr LookupKind kKind = kSingleSubstitution;
    uint32_t targetGlyph;
    uint32_t substituteGlyph;
};
struct MultipleSubstitutionRecord
{
    static constexpr LookupKind kKind = kMultipleSubstitution;
    uint32_t targetGlyph;
    dynamic_array<uint32_t> substituteGlyphs;
};
struct AlternateSubstitutionRecord
{
    static constexpr LookupKind kKind = kAlternateSubstitution;
    uint32_t targetGlyph;
    dynamic_array<uint32_t> alternateGlyphs;
};
struct LigatureSubstitutionRecord
{
    static constexpr LookupKind kKind = kLigatureSubstitution;
    dynamic_array<uint32_t> componentGlyphs;
    uint32_t ligatureGlyph;
};

/// The glyphs that may stand at one position.
struct GlyphIDSequence
{
    dynamic_array<uint32_t> glyphs;
};
/// Applies another lookup at a place of the input.
struct SequenceLookupRecord
{
    uint32_t sequenceIndex;
    uint32_t lookupListIndex;
};
struct ContextualSubstitutionRecord
{
    static constexpr LookupKind kKind = kContextualSubstitution;
    dynamic_array<GlyphIDSequence> inputSequence;
    dynamic_array<SequenceLookupRecord> sequenceLookups;
};
struct ChainingContextualSubstitutionRecord
{
    static constexpr LookupKind kKind = kChainingContextualSubstitution;
    dynamic_array<GlyphIDSequence> backtrackSequence; ///< begins with the nearest one
    dynamic_array<GlyphIDSequence> inputSequence;
    dynamic_array<GlyphIDSequence> lookaheadSequence;
    dynamic_array<SequenceLookupRecord> sequenceLookups;
};

struct GlyphValueRecord
{
    float xPlacement;
    float yPlacement;
    float xAdvance;
    float yAdvance;
};
struct GlyphAdjustmentRecord
{
    static constexpr LookupKind kKind = kSingleAdjustment;
    uint32_t glyph;
    GlyphValueRecord value;
};
struct GlyphPairAdjustmentRecord
{
    static constexpr LookupKind kKind = kPairAdjustment;
    GlyphAdjustmentRecord first;
    GlyphAdjustmentRecord second;
    uint32_t flags; ///< kept for scripts, and always 0
};
struct GlyphAnchorPoint
{
    float x;
    float y;
};
/// Moves a mark so that its anchor lies on that of the base.
struct MarkToBaseAdjustmentRecord
{
    static constexpr LookupKind kKind = kMarkToBaseAttachment;
    uint32_t baseGlyph;
    GlyphAnchorPoint baseAnchor;
    uint32_t markGlyph;
    GlyphAnchorPoint markAnchor;
};
struct MarkToMarkAdjustmentRecord
{
    static constexpr LookupKind kKind = kMarkToMarkAttachment;
    uint32_t baseGlyph; ///< the mark below it
    GlyphAnchorPoint baseAnchor;
    uint32_t markGlyph;
    GlyphAnchorPoint markAnchor;
};

/// Asks the chosen face, whose tables are checked and read at the first question. A face that fails the check has no
/// layout, and tells FreeType's error.
///
/// Lists of any length reach scripts in two steps: records are gathered, which tells how many there are by now, then
/// fetched into an array of that size. Each type of record is gathered for itself:
///
///     uint32_t count;
///     FontEngine::GatherRecords<LigatureSubstitutionRecord>(glyphs, count);
///     FontEngine::FetchRecords<LigatureSubstitutionRecord>();
///
/// Lists of glyphs end at the first 0. A glyph's records are those that begin with it.
namespace FontEngine
{
enum LayoutResult : int32_t
{
    kNoLayoutFace = 1,
    kNoKerning = 8,
    kOtherLookupKind = 116
};

/// Returns the table of substitutions, or that of positions.
OTL_Table GetOpenTypeLayoutTable(uint32_t table);
/// Returns the lookups of both tables. Those of positions come last.
dynamic_array<OTL_Lookup> GetOpenTypeLayoutLookups();

/// Returns the records of any type above.
template <class Record>
dynamic_array<Record> GetAllRecords();
template <class Record>
int32_t GatherRecords(std::span<const uint32_t> glyphs, uint32_t& count);
/// The index is that of a lookup in the table's own list.
template <class Record>
int32_t GatherRecordsOfLookup(std::span<const uint32_t> glyphs, int32_t lookupIndex, uint32_t& count);
template <class Record>
dynamic_array<Record> FetchRecords();

/// Returns the records of pairs and marks.
template <class Record>
dynamic_array<Record> GetRecordsOfGlyph(uint32_t glyph);

// --- One pair. Zeros when there is none. ---

/// Finds how a pair of glyphs moves. Only the first glyph's advance is in pixels.
GlyphPairAdjustmentRecord GetPairAdjustmentRecord(uint32_t first, uint32_t second);
/// Returns the records, with their values in pixels.
template <class Record>
Record GetMarkRecord(uint32_t base, uint32_t mark);

// --- Old fonts have their pairs in a table for kerning. In pixels; gathered with the other pairs. ---

int32_t GatherKerning(std::span<const uint32_t> glyphs, uint32_t& count);
/// Finds the kerning between this glyph and each other glyph of the font.
int32_t GatherKerningOfGlyph(uint32_t glyph, uint32_t& count);
/// Finds each pair that a new glyph is part of. Each pair comes once.
int32_t GatherKerningOfNewGlyphs(std::span<const uint32_t> newGlyphs, std::span<const uint32_t> allGlyphs,
                                 uint32_t& count);
GlyphPairAdjustmentRecord GetKerning(uint32_t first, uint32_t second);

/// Called when the engine ends.
void ForgetGatheredRecords();
} // namespace FontEngine
