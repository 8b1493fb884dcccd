/*
 * Turns positioning subtables into records for single glyphs, pairs and marks. An overload of
 * ReadRecords takes the subtable's header apart, and RecordRequest::ForEach then hands it covered
 * glyphs with their place in the coverage, which is the index into the subtable's arrays. Pairs of
 * classes and marks go a second way when everything is wanted, led by the class or the mark.
 * Counts are limited to what the table holds, and the request's byte budget is drawn on with Take
 * before a record is added.
 */
#include "Modules/FontEngine/OpenType/SubtableRecords.h"

#include <bit>

using GlyphSpan = std::span<const uint32_t>;

// The span points into the array and must not outlive it.
static GlyphSpan ToSpan(const dynamic_array<uint32_t>& glyphs)
{
    return glyphs;
}

namespace
{
/// The values that follow each other in a record. Offsets to adjustments for single sizes lie behind them, and are
/// passed over.
class ValueFormat
{
public:
    // The high byte is dropped, so a record has at most eight words, or 16 bytes.
    explicit ValueFormat(uint32_t bits) : m_Bits(bits & 0xFF) {}

    // Counts all eight bits although Read uses four, because the offsets behind the values take up
    // room too. Bits 0x44 give 4 bytes, of which Read takes the first 2.
    uint32_t GetSize() const { return 2 * std::popcount(m_Bits); }
    GlyphValueRecord Read(const TableView& table, size_t place) const
    {
        float values[4] = {};
        for (uint32_t i = 0; i < 4; ++i)
            if (m_Bits & 1 << i)
            {
                // Absent values take no room, so the place moves on for present ones only. With
                // bits 0x5, values[0] comes from the first word and values[2] from the second,
                // while the other two stay 0.
                values[i] = table.GetS16(place);
                place += 2;
            }
        return {values[0], values[1], values[2], values[3]};
    }

private:
    const uint32_t m_Bits;
};

// Comparing floats exactly works here, as they come from 16-bit integers.
bool IsZero(const GlyphValueRecord& value)
{
    return value.xPlacement == 0 && value.yPlacement == 0 && value.xAdvance == 0 && value.yAdvance == 0;
}
} // namespace

void ReadRecords(const TableView& subtable, RecordRequest& request, dynamic_array<GlyphAdjustmentRecord>& records)
{
    const Coverage coverage(subtable.Follow(2));
    const uint32_t format = subtable.GetU16(0);
    const ValueFormat values(subtable.GetU16(4));
    const uint32_t size = values.GetSize();
    // A size of 0 must not reach GetCount, which divides by it. Such records are still added, with
    // zeros as values.
    const uint32_t count = size != 0 ? subtable.GetCount(6, 8, size) : subtable.GetU16(6);
    request.ForEach(coverage,
                    [&](uint32_t place, uint32_t glyph)
                    {
                        if (!request.Take(sizeof(GlyphAdjustmentRecord)))
                            return;
                        // Format 1 has one value for all covered glyphs, right at place 6. Format
                        // 2 has a count there and a value for each place in the coverage from 8
                        // on: with a size of 4, place 3 is read at 20.
                        if (format == 1)
                            records.push_back({glyph, values.Read(subtable, 6)});
                        else if (format == 2 && place < count)
                            records.push_back({glyph, values.Read(subtable, 8 + place * size)});
                    });
}

// --- Pairs ---

/// Each first glyph has a list of second ones.
static void ReadPairSets(const TableView& subtable, RecordRequest& request,
                         dynamic_array<GlyphPairAdjustmentRecord>& records)
{
    const ValueFormat first(subtable.GetU16(4)), second(subtable.GetU16(6));
    // A pair begins with its second glyph, so pairSize is at least 2 and can't divide by 0. If
    // only the first format has one bit set, it is 4.
    const uint32_t count = subtable.GetCount(8, 10, 2), pairSize = 2 + first.GetSize() + second.GetSize();
    request.ForEach(Coverage(subtable.Follow(2)),
                    [&](uint32_t place, uint32_t glyph)
                    {
                        // A glyph without a set gets an empty view, whose count of 0 ends the loop
                        // at once.
                        const TableView set = place < count ? subtable.Follow(10 + 2 * place) : TableView();
                        for (uint32_t i = 0; i < set.GetCount(0, 2, pairSize); ++i)
                        {
                            const uint32_t pair = 2 + i * pairSize;
                            // Wants comes first, so that pairs which are passed over use up none
                            // of the budget.
                            if (request.Wants(set.GetU16(pair)) && request.Take(sizeof(GlyphPairAdjustmentRecord)))
                                records.push_back({{glyph, first.Read(set, pair + 2)},
                                                   {set.GetU16(pair), second.Read(set, pair + 2 + first.GetSize())},
                                                   0});
                        }
                    });
}

/// Each class of first glyphs has values for each class of second ones.
static void ReadPairsOfClasses(const TableView& subtable, RecordRequest& request,
                               dynamic_array<GlyphPairAdjustmentRecord>& records)
{
    const ValueFormat first(subtable.GetU16(4)), second(subtable.GetU16(6));
    const uint32_t pairSize = first.GetSize() + second.GetSize();
    const uint32_t secondCount = subtable.GetU16(14);
    // Either of these being 0 would make the row size below 0, and GetCount divides by it.
    if (pairSize == 0 || secondCount == 0)
        return;
    // Counts the complete rows. With a pairSize of 2 and 3 second classes a row has 6 bytes, so 20
    // bytes behind the header hold 3 rows, whatever the font claims.
    const uint32_t firstCount = subtable.GetCount(12, 16, size_t(pairSize) * secondCount);
    const GlyphClasses firstClasses(subtable.Follow(8)), secondClasses(subtable.Follow(10));

    const auto addPairs =
        [&](uint32_t firstClass, uint32_t secondClass, GlyphSpan firstGlyphs, const GlyphSpan& secondGlyphs)
    {
        // The values form a matrix with a row for each first class. First class 2 and second class
        // 1 of 3, with a pairSize of 2, lie at 16 + (2 * 3 + 1) * 2 = 30.
        const size_t place = 16 + (size_t(firstClass) * secondCount + secondClass) * pairSize;
        const GlyphValueRecord firstValue = first.Read(subtable, place);
        const GlyphValueRecord secondValue = second.Read(subtable, place + first.GetSize());
        // Two classes can stand for a great many pairs, so those that move nothing are left out,
        // unlike in ReadPairSets. The test of the budget spares the loops below once it is used
        // up.
        if ((IsZero(firstValue) && IsZero(secondValue)) || request.bytesLeft == 0)
            return;
        for (const uint32_t firstGlyph : firstGlyphs)
            for (const uint32_t secondGlyph : secondGlyphs)
                if (request.Take(sizeof(GlyphPairAdjustmentRecord)))
                    records.push_back({{firstGlyph, firstValue}, {secondGlyph, secondValue}, 0});
    };
    // If one second glyph is wanted, its class is looked up and that glyph alone is paired, not
    // the rest of its class.
    const auto addAllPairs = [&](uint32_t firstClass, GlyphSpan firstGlyphs)
    {
        if (request.second == RecordRequest::kAnyGlyph)
            for (uint32_t i = 0; i < secondCount; ++i)
                addPairs(firstClass, i, firstGlyphs, ToSpan(secondClasses.GetGlyphs(i)));
        else if (const uint32_t secondClass = secondClasses.Find(request.second); secondClass < secondCount)
            addPairs(firstClass, secondClass, firstGlyphs, {&request.second, 1});
    };

    // Only what is covered counts; class 0 has all of it that is in no other.
    const Coverage coverage(subtable.Follow(2));
    if (!request.isForAll)
    {
        request.ForEach(coverage,
                        [&](uint32_t, uint32_t glyph)
                        {
                            // Find is negative for a glyph that no class lists, and such a glyph
                            // belongs to class 0.
                            const uint32_t firstClass = std::max(firstClasses.Find(glyph), 0);
                            if (firstClass < firstCount)
                                addAllPairs(firstClass, {&glyph, 1});
                        });
        return;
    }
    for (uint32_t i = 0; i < firstCount; ++i)
    {
        dynamic_array<uint32_t> glyphs(kMemTempAlloc);
        for (const uint32_t glyph : firstClasses.GetGlyphs(i))
            if (coverage.Find(glyph) >= 0)
                glyphs.push_back(glyph);
        // Runs for class 0 only, and adds the covered glyphs that no class lists. If 5, 6 and 7
        // are covered and class 1 lists 6, class 0 gets 5 and 7. Glyphs that are listed under
        // class 0 came from the loop above, so none is added twice.
        for (size_t j = 0; i == 0 && j < coverage.GetGlyphs().size(); ++j)
            if (firstClasses.Find(coverage.GetGlyphs()[j]) < 0)
                glyphs.push_back(coverage.GetGlyphs()[j]);
        addAllPairs(i, ToSpan(glyphs));
    }
}

void ReadRecords(const TableView& subtable, RecordRequest& request, dynamic_array<GlyphPairAdjustmentRecord>& records)
{
    const uint32_t format = subtable.GetU16(0);
    if (format == 1)
        ReadPairSets(subtable, request, records);
    else if (format == 2)
        ReadPairsOfClasses(subtable, request, records);
}

// --- Marks ---

/// Marks have classes, and each base has a place for each class, or none.
template <class Record>
static void ReadMarks(const TableView& subtable, RecordRequest& request, dynamic_array<Record>& records)
{
    const Coverage marks(subtable.Follow(2)), bases(subtable.Follow(4));
    const uint32_t classCount = subtable.GetU16(6);
    const TableView markArray = subtable.Follow(8), baseArray = subtable.Follow(10);
    // A class count of 0 would be a divisor in the next count.
    if (classCount == 0)
        return;
    const uint32_t baseCount = baseArray.GetCount(0, 2, 2 * size_t(classCount));
    uint32_t firstMark = 0, endMark = markArray.GetCount(0, 2, 4);
    if (request.second != RecordRequest::kAnyGlyph)
    {
        // An uncovered mark gives a negative place, which becomes a huge unsigned number. It isn't
        // below endMark then, so the loops visit no mark. A mark at place 3 gives the range from 3
        // to 4.
        firstMark = marks.Find(request.second);
        endMark = std::min(firstMark + 1, endMark);
    }
    else
        endMark = std::min(endMark, uint32_t(marks.GetGlyphs().size()));

    const auto addRecord = [&](uint32_t mark, uint32_t base, uint32_t baseGlyph)
    {
        const uint32_t markClass = markArray.GetU16(2 + 4 * mark);
        // A class that is too high would read the row of the next base: with 2 classes, class 2 of
        // base 0 is class 0 of base 1.
        if (markClass >= classCount || base >= baseCount)
            return;
        const TableView markAnchor = markArray.Follow(4 + 4 * mark);
        // A base has an offset for each class. Base 2 with class 1 of 3 has its own at 2 + 2 * (2
        // * 3 + 1) = 16; an offset of 0 gives an empty view, and no record.
        const TableView baseAnchor = baseArray.Follow(2 + 2 * (size_t(base) * classCount + markClass));
        if (markAnchor && baseAnchor && request.Take(sizeof(Record)))
            records.push_back({baseGlyph,
                               {baseAnchor.GetS16(2), baseAnchor.GetS16(4)},
                               request.second == RecordRequest::kAnyGlyph ? marks.GetGlyphs()[mark] : request.second,
                               {markAnchor.GetS16(2), markAnchor.GetS16(4)}});
    };
    if (request.isForAll)
    {
        // Marks lead here, so the records of one mark stand together.
        for (uint32_t mark = firstMark; mark < endMark && request.bytesLeft != 0; ++mark)
            request.ForEach(bases, [&](uint32_t base, uint32_t glyph) { addRecord(mark, base, glyph); });
        return;
    }
    // The requested glyphs are bases and must lead the order, so the marks are the inner loop.
    request.ForEach(bases,
                    [&](uint32_t base, uint32_t glyph)
                    {
                        for (uint32_t mark = firstMark; mark < endMark; ++mark)
                            addRecord(mark, base, glyph);
                    });
}
void ReadRecords(const TableView& subtable, RecordRequest& request, dynamic_array<MarkToBaseAdjustmentRecord>& records)
{
    ReadMarks(subtable, request, records);
}
// The base is a mark itself here, but the subtable is laid out alike.
void ReadRecords(const TableView& subtable, RecordRequest& request, dynamic_array<MarkToMarkAdjustmentRecord>& records)
{
    ReadMarks(subtable, request, records);
}
