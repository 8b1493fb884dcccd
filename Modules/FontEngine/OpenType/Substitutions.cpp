/*
 * Turns substitution subtables into records. The kinds that replace given glyphs go through
 * RecordRequest::ForEach, so they follow the request's choice of glyphs. Contextual rules are read
 * whole: ReadRuleSets walks the sets and ReadRule takes each rule apart with a RuleReader, while
 * ToItself, ToClass or ToCoverage turns a word into the glyphs that a position takes. A RuleReader
 * only moves forward, so its reads have to follow the order of the font's words. All of them draw
 * on the request's one byte budget.
 */
#include "Modules/FontEngine/OpenType/SubtableRecords.h"

using Glyphs = dynamic_array<uint32_t>;

// The count is limited to the words that are there, so a damaged one adds no zeros. In a table of
// 10 bytes, a count of 9 from place 4 on gives 3 glyphs.
static void AppendGlyphs(const TableView& table, uint32_t count, size_t first, Glyphs& glyphs)
{
    for (uint32_t i = 0; i < table.LimitCount(count, first, 2); ++i)
        glyphs.push_back(table.GetU16(first + 2 * i));
}

// --- One glyph, or several one after another ---

void ReadRecords(const TableView& subtable, RecordRequest& request, dynamic_array<SingleSubstitutionRecord>& records)
{
    const Coverage coverage(subtable.Follow(2));
    // The word at 4 has two meanings: a difference in format 1, and in format 2 the count, which
    // is read below.
    const uint32_t format = subtable.GetU16(0), difference = subtable.GetU16(4);
    const uint32_t count = subtable.GetCount(4, 6, 2);
    request.ForEach(coverage,
                    [&](uint32_t place, uint32_t glyph)
                    {
                        if (!request.Take(sizeof(SingleSubstitutionRecord)))
                            return;
                        // The sum wraps at 16 bits, which lets an unsigned difference lead
                        // backwards: glyph 10 with 0xFFFD gives 65543, and 7 after the mask.
                        if (format == 1)
                            records.push_back({glyph, (glyph + difference) & 0xFFFF});
                        else if (format == 2 && place < count)
                            records.push_back({glyph, subtable.GetU16(6 + 2 * place)});
                    });
}

// Serves multiple and alternate substitutions, whose subtables are laid out alike; they differ in
// what the list means to the record's user.
template <class Record>
static void ReadGlyphLists(const TableView& subtable, RecordRequest& request, dynamic_array<Record>& records)
{
    if (subtable.GetU16(0) != 1)
        return;
    const uint32_t count = subtable.GetCount(4, 6, 2);
    request.ForEach(Coverage(subtable.Follow(2)),
                    [&](uint32_t place, uint32_t glyph)
                    {
                        if (place >= count)
                            return;
                        const TableView list = subtable.Follow(6 + 2 * place);
                        Glyphs glyphs;
                        AppendGlyphs(list, list.GetU16(0), 2, glyphs);
                        // The list's own memory counts too, so it is read before the budget is
                        // asked, and its size is taken before it is moved away. An empty list
                        // still makes a record.
                        if (request.Take(sizeof(Record) + glyphs.size() * sizeof(uint32_t)))
                            records.push_back({glyph, std::move(glyphs)});
                    });
}
void ReadRecords(const TableView& subtable, RecordRequest& request, dynamic_array<MultipleSubstitutionRecord>& records)
{
    ReadGlyphLists(subtable, request, records);
}
void ReadRecords(const TableView& subtable, RecordRequest& request, dynamic_array<AlternateSubstitutionRecord>& records)
{
    ReadGlyphLists(subtable, request, records);
}

void ReadRecords(const TableView& subtable, RecordRequest& request, dynamic_array<LigatureSubstitutionRecord>& records)
{
    if (subtable.GetU16(0) != 1)
        return;
    const uint32_t count = subtable.GetCount(4, 6, 2);
    request.ForEach(
        Coverage(subtable.Follow(2)),
        [&](uint32_t place, uint32_t glyph)
        {
            // Ligatures are grouped by first glyph. A place without a set gets an empty view and
            // so no ligatures.
            const TableView set = place < count ? subtable.Follow(6 + 2 * place) : TableView();
            for (uint32_t i = 0; i < set.GetCount(0, 2, 2); ++i)
            {
                // This offset counts from the set, not from the subtable.
                const TableView ligature = set.Follow(2 + 2 * i);
                // The font leaves out the first component, as the coverage tells it, so it is put
                // in here.
                Glyphs components = {glyph};
                // The count includes the first glyph: 3 components mean 2 words from place 4 on.
                // Raising 0 to 1 keeps the subtraction from wrapping to 4294967295.
                AppendGlyphs(ligature, std::max(ligature.GetU16(2), 1U) - 1, 4, components);
                if (!request.Take(sizeof(LigatureSubstitutionRecord) + components.size() * sizeof(uint32_t)))
                    return;
                records.push_back({std::move(components), ligature.GetU16(0)});
            }
        });
}

// --- Rules for glyphs in a row ---

namespace
{
using Sequence = dynamic_array<GlyphIDSequence>;

/// Reads a rule from its first word to its last. What a word stands for is up to the caller.
class RuleReader
{
public:
    RuleReader(const TableView& table, size_t place, RecordRequest& request)
        : m_Table(table), m_Place(place), m_Request(request)
    {
    }

    // The place moves on even behind the end, where numbers read as 0, so counts found there are 0
    // as well.
    uint32_t ReadNumber()
    {
        m_Place += 2;
        return m_Table.GetU16(m_Place - 2);
    }
    template <class ToGlyphs>
    void ReadSequence(uint32_t count, ToGlyphs toGlyphs, Sequence& sequence)
    {
        // Positions that would be read from behind the end are cut off here, and the loop stops
        // once the budget is used up.
        for (count = m_Table.LimitCount(count, m_Place, 2); count > 0 && m_Request.bytesLeft != 0; --count)
            AddPosition(toGlyphs(ReadNumber()), sequence);
    }
    // The position is added even if it takes the last of the budget; ReadSequence notices that
    // before its next word.
    void AddPosition(Glyphs&& glyphs, Sequence& sequence)
    {
        // The size has to be taken before the glyphs are moved.
        m_Request.Take(sizeof(GlyphIDSequence) + glyphs.size() * sizeof(uint32_t));
        sequence.push_back({std::move(glyphs)});
    }
    void ReadLookups(uint32_t count, dynamic_array<SequenceLookupRecord>& lookups)
    {
        for (count = m_Table.LimitCount(count, m_Place, 4); count > 0; --count)
        {
            // A pair of words: the position in the input, then the lookup to apply there. The
            // first is read in a statement of its own, which fixes the order.
            const uint32_t index = ReadNumber();
            lookups.push_back({index, ReadNumber()});
        }
    }

private:
    const TableView m_Table;
    size_t m_Place;
    // A reference, so that what one rule takes is missing for the next.
    RecordRequest& m_Request;
};

struct ToItself
{
    Glyphs operator()(uint32_t glyph) const { return {glyph}; }
};
// A position takes every glyph of the class. The classes are held by reference and have to outlive
// this.
struct ToClass
{
    Glyphs operator()(uint32_t classIndex) const { return Glyphs(classes.GetGlyphs(classIndex), kMemDynamicArray); }
    const GlyphClasses& classes;
};
struct ToCoverage
{
    Glyphs operator()(uint32_t offset) const
    {
        // From(0) would return the subtable itself and have it read as a coverage, so an offset of
        // 0 gets an empty view.
        return Glyphs(Coverage(offset != 0 ? subtable.From(offset) : TableView()).GetGlyphs(), kMemDynamicArray);
    }
    const TableView& subtable;
};

uint32_t GetRestOfInput(uint32_t count)
{
    return std::max(count, 1U) - 1; // the first glyph isn't written
}

// Takes three mappings so that ReadRuleSets can call both overloads alike; a rule without
// surroundings needs just the first.
template <class ToGlyphs>
void ReadRule(const TableView& rule, Glyphs&& first, const ToGlyphs& toGlyphs, const ToGlyphs&, const ToGlyphs&,
              RecordRequest& request, ContextualSubstitutionRecord& record)
{
    RuleReader reader(rule, 0, request);
    // Both counts stand before the glyphs here, unlike in chaining rules.
    const uint32_t glyphCount = reader.ReadNumber(), lookupCount = reader.ReadNumber();
    reader.AddPosition(std::move(first), record.inputSequence);
    reader.ReadSequence(GetRestOfInput(glyphCount), toGlyphs, record.inputSequence);
    reader.ReadLookups(lookupCount, record.sequenceLookups);
}

// Each list has its count right before it. ReadNumber is an argument, so it has moved past the
// count before ReadSequence begins. The backtrack glyphs keep the font's order, which starts next
// to the input and goes backwards.
template <class ToGlyphs>
void ReadRule(const TableView& rule, Glyphs&& first, const ToGlyphs& toInput, const ToGlyphs& toBacktrack,
              const ToGlyphs& toLookahead, RecordRequest& request, ChainingContextualSubstitutionRecord& record)
{
    RuleReader reader(rule, 0, request);
    reader.ReadSequence(reader.ReadNumber(), toBacktrack, record.backtrackSequence);
    reader.AddPosition(std::move(first), record.inputSequence);
    reader.ReadSequence(GetRestOfInput(reader.ReadNumber()), toInput, record.inputSequence);
    reader.ReadSequence(reader.ReadNumber(), toLookahead, record.lookaheadSequence);
    reader.ReadLookups(reader.ReadNumber(), record.sequenceLookups);
}

/// A set of rules for each first glyph, or for each of its classes.
template <class Record, class ToFirst, class ToGlyphs>
void ReadRuleSets(const TableView& subtable, size_t countPlace, uint32_t maxCount, ToFirst toFirst,
                  const ToGlyphs& toInput, const ToGlyphs& toBacktrack, const ToGlyphs& toLookahead,
                  RecordRequest& request, dynamic_array<Record>& records)
{
    // The sets belong to the values of i that toFirst takes. maxCount keeps i within the coverage
    // when toFirst indexes it.
    const uint32_t count = std::min(maxCount, subtable.GetCount(countPlace, countPlace + 2, 2));
    for (uint32_t i = 0; i < count; ++i)
    {
        const TableView set = subtable.Follow(countPlace + 2 + 2 * i);
        for (uint32_t j = 0; j < set.GetCount(0, 2, 2); ++j)
        {
            // Pays for the record alone; its positions are paid for as they are read. Once the
            // budget is gone, the remaining sets are given up too.
            if (!request.Take(sizeof(Record)))
                return;
            // The reference from emplace_back stays valid during the call, as ReadRule adds
            // nothing to `records`.
            ReadRule(set.Follow(2 + 2 * j), toFirst(i), toInput, toBacktrack, toLookahead, request,
                     records.emplace_back());
        }
    }
}

// Set i belongs to the glyph at place i of the coverage, and sets beyond the coverage are left
// out.
template <class Record>
void ReadRulesOfGlyphs(const TableView& subtable, RecordRequest& request, dynamic_array<Record>& records)
{
    const Coverage coverage(subtable.Follow(2));
    ReadRuleSets(
        subtable, 4, uint32_t(coverage.GetGlyphs().size()), [&](uint32_t i) { return Glyphs{coverage.GetGlyphs()[i]}; },
        ToItself(), ToItself(), ToItself(), request, records);
}
} // namespace

void ReadRecords(const TableView& subtable, RecordRequest& request,
                 dynamic_array<ContextualSubstitutionRecord>& records)
{
    switch (subtable.GetU16(0))
    {
    case 1:
        ReadRulesOfGlyphs(subtable, request, records);
        break;
    case 2:
    {
        // Needs a name of its own, as ToClass keeps a reference to it.
        const GlyphClasses classes(subtable.Follow(4));
        const ToClass toClass = {classes};
        ReadRuleSets(subtable, 6, UINT32_MAX, toClass, toClass, toClass, toClass, request, records);
        break;
    }
    case 3:
    {
        // The subtable is a single rule here. Its first position is written like the others, so
        // the count is used as it is: with 3 positions, coverage offsets stand at 6, 8 and 10, and
        // lookups follow from 12.
        ContextualSubstitutionRecord& record = records.emplace_back();
        RuleReader reader(subtable, 2, request);
        const uint32_t glyphCount = reader.ReadNumber(), lookupCount = reader.ReadNumber();
        reader.ReadSequence(glyphCount, ToCoverage{subtable}, record.inputSequence);
        reader.ReadLookups(lookupCount, record.sequenceLookups);
        break;
    }
    }
}

void ReadRecords(const TableView& subtable, RecordRequest& request,
                 dynamic_array<ChainingContextualSubstitutionRecord>& records)
{
    switch (subtable.GetU16(0))
    {
    case 1:
        ReadRulesOfGlyphs(subtable, request, records);
        break;
    case 2:
    {
        const GlyphClasses backtrack(subtable.Follow(4)), input(subtable.Follow(6)), lookahead(subtable.Follow(8));
        const ToClass toInput = {input};
        // The sets are numbered by input class, so the first position uses these classes too.
        ReadRuleSets(subtable, 10, UINT32_MAX, toInput, toInput, ToClass{backtrack}, ToClass{lookahead}, request,
                     records);
        break;
    }
    case 3:
    {
        ChainingContextualSubstitutionRecord& record = records.emplace_back();
        RuleReader reader(subtable, 2, request);
        // This order is that of the font and must stay, since the reader finds each count where
        // the list before it ended.
        for (Sequence* sequence : {&record.backtrackSequence, &record.inputSequence, &record.lookaheadSequence})
            reader.ReadSequence(reader.ReadNumber(), ToCoverage{subtable}, *sequence);
        reader.ReadLookups(reader.ReadNumber(), record.sequenceLookups);
        break;
    }
    }
}
