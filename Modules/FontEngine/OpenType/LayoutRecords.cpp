/*
 * Turns the substitution and positioning lookups of the chosen face into records, for all glyphs,
 * some of them, or a pair. The record type leads the way: its kKind picks the table and the
 * lookups in it, and ReadRecords reads each subtable that fits. Results are returned at once, or
 * gathered in a static list for each type until FetchRecords hands them over. The list of pairs is
 * shared with the kerning functions, and no lock guards these lists.
 */
#include "Modules/FontEngine/Faces/FaceCache.h"
#include "Modules/FontEngine/OpenType/GatheredRecords.h"
#include "Modules/FontEngine/OpenType/SubtableRecords.h"

#include <algorithm>

using namespace FontEngine;

// A record either belongs to its first glyph, or applies where its first position takes the glyph.
template <class Record>
static constexpr bool kHasContext = requires(Record record)
{
    record.inputSequence;
};

template <class Record>
static const LayoutTable& GetTable(const FaceLayout& layout)
{
    // A kind is the number of its table plus the lookup's type, as ReadLookups adds them up, so
    // the kind alone tells which table to read.
    return Record::kKind & kSubstitutionTable ? layout.substitutions : layout.positions;
}

/// Selects the records whose first position takes one of the glyphs. They come once each, in the order of the glyphs.
template <class Record>
static void SelectByContext(dynamic_array<Record>&& all, std::span<const uint32_t> glyphs,
                            dynamic_array<Record>& records)
{
    for (const uint32_t glyph : glyphs)
        for (Record& record : all)
        {
            if (record.inputSequence.empty()) // none, or taken
                continue;
            // Taking a record leaves an empty one behind, which the check above skips for later
            // glyphs. Say the glyphs are 7 and 4, record A begins with 4, and record B with 4 or
            // 7: then B comes first, followed by A, and B isn't added again for 4.
            const dynamic_array<uint32_t>& first = record.inputSequence[0].glyphs;
            if (contains(first, glyph))
                records.push_back(std::exchange(record, {}));
        }
}

template <class Record>
static void ReadLookup(const LayoutTable& table, const LayoutTable::Lookup& lookup, RecordRequest& request,
                       dynamic_array<Record>& records)
{
    // ReadLookups has replaced the type of an extension by the kind of its last subtable, so
    // extensions pass this test too. Kinds may still differ within a lookup, which is why each
    // subtable is checked again below.
    if (lookup.lookup.type != Record::kKind)
        return;
    for (const LayoutTable::Subtable& subtable : lookup.subtables)
    {
        const TableView view = table.GetView().From(subtable.offset);
        // One request serves all subtables and lookups of a call. Once its bytesLeft is 0, the
        // remaining subtables are skipped.
        if (subtable.kind != Record::kKind || request.bytesLeft == 0)
            continue;
        if constexpr (!kHasContext<Record>)
            ReadRecords(view, request, records);
        else if (request.isForAll)
            ReadRecords(view, request, records);
        else
        {
            // A list of their own keeps these records apart from those of earlier subtables, which
            // have already been selected and must stay.
            dynamic_array<Record> all;
            ReadRecords(view, request, all);
            SelectByContext(std::move(all), request.glyphs, records);
        }
    }
}

/// Reads the records of all lookups. Returns an error when there are none.
template <class Record>
static int32_t ReadAllLookups(RecordRequest request, dynamic_array<Record>& records)
{
    // GetFaceLayout sets this whether or not it returns a layout. Finding no matching records
    // isn't an error here: the result is then 0 and the list stays as it was.
    int32_t error;
    if (const FaceLayout* layout = GetFaceLayout(error))
    {
        const LayoutTable& table = GetTable<Record>(*layout);
        for (const LayoutTable::Lookup& lookup : table.lookups)
            ReadLookup(table, lookup, request, records);
    }
    return error;
}

template <class Record>
dynamic_array<Record> FontEngine::GetAllRecords()
{
    dynamic_array<Record> records;
    // The error is dropped, so a face without a readable layout gives an empty list, as does one
    // without such records.
    ReadAllLookups({}, records);
    return records;
}

template <class Record>
dynamic_array<Record> FontEngine::GetRecordsOfGlyph(uint32_t glyph)
{
    dynamic_array<Record> records;
    // The span points at the parameter, which outlives the call. Nothing is cut off at 0 here, so
    // glyph 0 can be asked for as well.
    ReadAllLookups({false, {&glyph, 1}}, records);
    return records;
}

// --- Gathering ---

/// Fonts without pairs among their positions may have them in a table for kerning.
template <class Record>
static int32_t FinishGathering(std::span<const uint32_t> glyphs, uint32_t& count)
{
    // The count is that of the whole list, including records from earlier calls that weren't
    // fetched. For pairs, the kerning table is read only while that whole list is empty.
    dynamic_array<Record>& records = GetGatheredRecords<Record>();
    if constexpr (std::is_same_v<Record, GlyphPairAdjustmentRecord>)
        if (records.empty())
            AppendKerningInDesignUnits(glyphs, records);
    count = uint32_t(records.size());
    return 0;
}

template <class Record>
int32_t FontEngine::GatherRecords(std::span<const uint32_t> glyphs, uint32_t& count)
{
    // The list is cut before it is used twice: for reading the lookups, and for the kerning table
    // if they have no pairs.
    glyphs = EndAtZero(glyphs);
    const int32_t error = ReadAllLookups({false, glyphs}, GetGatheredRecords<Record>());
    return error != 0 ? error : FinishGathering<Record>(glyphs, count);
}

template <class Record>
int32_t FontEngine::GatherRecordsOfLookup(std::span<const uint32_t> glyphs, int32_t lookupIndex, uint32_t& count)
{
    int32_t error;
    const FaceLayout* layout = GetFaceLayout(error);
    if (!layout)
        return error;
    const LayoutTable& table = GetTable<Record>(*layout);
    // As an unsigned number, -1 is larger than any size, so negative indexes fail the first test
    // before the lookup is touched. An index beyond the end gives the same error as a lookup of
    // another kind.
    if (uint32_t(lookupIndex) >= table.lookups.size() || table.lookups[lookupIndex].lookup.type != Record::kKind)
        return kOtherLookupKind;
    glyphs = EndAtZero(glyphs);
    RecordRequest request = {false, glyphs};
    ReadLookup(table, table.lookups[lookupIndex], request, GetGatheredRecords<Record>());
    return FinishGathering<Record>(glyphs, count);
}

template <class Record>
dynamic_array<Record> FontEngine::FetchRecords()
{
    // Hands the list over and puts an empty one in its place, so a second fetch returns nothing
    // and the next gathering starts anew.
    return std::exchange(GetGatheredRecords<Record>(), dynamic_array<Record>(kMemFontEngine));
}

// --- Single pairs ---

template <class Record>
static Record FindRecord(uint32_t first, uint32_t second)
{
    dynamic_array<Record> records(kMemTempAlloc);
    // The third value narrows the request to the second glyph. Lookups are read in the table's
    // order, and the first record found wins; if there is none, the caller gets a blank one.
    ReadAllLookups({false, {&first, 1}, second}, records);
    return records.empty() ? Record() : records[0];
}

/// Pixels for a unit of the font's design.
static float GetScale()
{
    // With a size of 32 and 2048 units per EM, a unit is 0.015625 pixels, so an advance of -128
    // units becomes -2 pixels. Without a face the scale is 0, which also avoids reading through a
    // null pointer.
    return g_FontEngine.face ? float(g_FontEngine.pointSize) / float(g_FontEngine.face->units_per_EM) : 0.0F;
}

GlyphPairAdjustmentRecord FontEngine::GetPairAdjustmentRecord(uint32_t first, uint32_t second)
{
    GlyphPairAdjustmentRecord record = FindRecord<GlyphPairAdjustmentRecord>(first, second);
    // This is the one value that is scaled; the others stay as they were read.
    record.first.value.xAdvance *= GetScale();
    return record;
}

template <class Record>
Record FontEngine::GetMarkRecord(uint32_t base, uint32_t mark)
{
    Record record = FindRecord<Record>(base, mark);
    // The loop goes over pointers so that it changes the record itself. Both anchors need the same
    // scale, as a mark is placed by the difference between them.
    for (float* length : {&record.baseAnchor.x, &record.baseAnchor.y, &record.markAnchor.x, &record.markAnchor.y})
        *length *= GetScale();
    return record;
}

// --- The types that there are ---

template <class Record>
dynamic_array<Record>& GetGatheredRecords()
{
    // Each record type has its own list, made at the first call. References to it stay valid,
    // because fetching and forgetting change the content, not the object.
    static dynamic_array<Record> s_Records(kMemFontEngine);
    return s_Records;
}

// A new record type is entered here once; its instantiations and its part in ForgetGatheredRecords
// follow from that.
#define RECORD_TYPES(DO)                                                                                               \
    DO(SingleSubstitutionRecord)                                                                                       \
    DO(MultipleSubstitutionRecord)                                                                                     \
    DO(AlternateSubstitutionRecord)                                                                                    \
    DO(LigatureSubstitutionRecord)                                                                                     \
    DO(ContextualSubstitutionRecord)                                                                                   \
    DO(ChainingContextualSubstitutionRecord)                                                                           \
    DO(GlyphAdjustmentRecord)                                                                                          \
    DO(GlyphPairAdjustmentRecord)                                                                                      \
    DO(MarkToBaseAdjustmentRecord)                                                                                     \
    DO(MarkToMarkAdjustmentRecord)

// The bodies of these templates are in this source file, so other files can link only to the types
// instantiated here.
#define INSTANTIATE(Record)                                                                                            \
    template dynamic_array<Record>& GetGatheredRecords();                                                              \
    template dynamic_array<Record> FontEngine::GetAllRecords();                                                        \
    template int32_t FontEngine::GatherRecords<Record>(std::span<const uint32_t>, uint32_t&);                          \
    template int32_t FontEngine::GatherRecordsOfLookup<Record>(std::span<const uint32_t>, int32_t, uint32_t&);         \
    template dynamic_array<Record> FontEngine::FetchRecords();
RECORD_TYPES(INSTANTIATE)
template dynamic_array<GlyphPairAdjustmentRecord> FontEngine::GetRecordsOfGlyph(uint32_t);
template dynamic_array<MarkToBaseAdjustmentRecord> FontEngine::GetRecordsOfGlyph(uint32_t);
template dynamic_array<MarkToMarkAdjustmentRecord> FontEngine::GetRecordsOfGlyph(uint32_t);
// GetMarkRecord scales a base anchor and a mark anchor, so only record types that have both can be
// used with it.
template MarkToBaseAdjustmentRecord FontEngine::GetMarkRecord(uint32_t, uint32_t);
template MarkToMarkAdjustmentRecord FontEngine::GetMarkRecord(uint32_t, uint32_t);

// Frees the memory of every type's list. Records that weren't fetched are lost, and the lists can
// be filled again afterwards.
void FontEngine::ForgetGatheredRecords()
{
#define FORGET(Record) GetGatheredRecords<Record>().clear_dealloc();
    RECORD_TYPES(FORGET)
}
