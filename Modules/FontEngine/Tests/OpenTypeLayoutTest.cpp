/*
 * Checks the reading of OpenType layout tables, first on tables written by hand and then on those
 * of a real font. The small tables are lists of 16-bit words that become bytes, are wrapped in a
 * TableView and are turned into records by ReadRecords, or by LayoutTable for the script, feature
 * and lookup lists. The font tests go through the engine, which needs a loaded face and collects
 * gathered records until they are fetched. The last test damages the font's tables at random and
 * reads whatever is left.
 */
#include "Modules/FontEngine/OpenType/LayoutTable.h"
#include "Modules/FontEngine/OpenType/SubtableRecords.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"

#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <random>
#include <utility>
#include <vector>

using Bytes = std::vector<uint8_t>;
using Glyphs = std::vector<uint32_t>;

static constexpr char kSans[] = "/usr/share/fonts/truetype/liberation2/LiberationSans-Regular.ttf";

// OpenType stores words with the high byte first. Only the low 16 bits count, so a negative number
// becomes its two's complement: -20 gives the bytes FF EC.
static Bytes Words(const std::vector<int>& words)
{
    Bytes bytes;
    for (const int word : words)
    {
        bytes.push_back(uint8_t(word >> 8));
        bytes.push_back(uint8_t(word));
    }
    return bytes;
}

/// Makes a table from its parts. The names are only for those who read the test.
static Bytes Table(const std::vector<std::pair<const char*, std::vector<int>>>& parts)
{
    // Parts are joined without gaps, so a part starts at twice the number of words before it.
    // Adding a word moves everything behind it, and the offsets in the tests have to follow.
    std::vector<int> words;
    for (const auto& [name, part] : parts)
        words.insert(words.end(), part.begin(), part.end());
    return Words(words);
}

template <class Record>
static dynamic_array<Record> Read(const Bytes& subtable, RecordRequest request = {})
{
    // Callers often pass temporary bytes and use the records after those are gone, so records must
    // hold their own glyph lists.
    dynamic_array<Record> records;
    ReadRecords(TableView(subtable.data(), subtable.size()), request, records);
    return records;
}

static Glyphs ToVector(const dynamic_array<uint32_t>& list)
{
    return Glyphs(list.begin(), list.end());
}

// --- Subtables, word by word ---

TEST(OpenTypeLayoutTest, ReadsSubstitutions)
{
    // One less than each. The coverage goes from 10 to 12, then 20.
    auto singles = Read<SingleSubstitutionRecord>(Words({1, 6, -1, 2, 2, 10, 12, 0, 20, 20, 3}));
    // The two ranges cover 10, 11, 12 and 20, which makes four records. The last is 20 - 1 = 19.
    ASSERT_EQ(singles.size(), 4);
    EXPECT_EQ(singles[3].substituteGlyph, 19);
    // The sum is taken modulo 65536, so glyph 0 minus 1 wraps to 65535.
    EXPECT_EQ(Read<SingleSubstitutionRecord>(Words({1, 6, -1, 1, 1, 0}))[0].substituteGlyph, 65535);
    // More glyphs than substitutes
    EXPECT_EQ(Read<SingleSubstitutionRecord>(Words({2, 8, 1, 50, 1, 2, 7, 8})).size(), 1);

    const auto lists = Read<MultipleSubstitutionRecord>(Words({1, 10, 2, 18, 20, 1, 2, 3, 4, 0, 2, 30, 31}));
    // Glyph 3 is replaced by an empty list, which removes it from the text. That is a valid rule
    // and must not be dropped as if it were damage.
    ASSERT_EQ(lists.size(), 2);
    EXPECT_TRUE(lists[0].substituteGlyphs.empty());
    EXPECT_EQ(ToVector(lists[1].substituteGlyphs), (Glyphs{30, 31}));

    // Class 2 (glyphs 10 and 11), then class 1 (5 and 7). Class 0 has no rules.
    const auto context = Read<ContextualSubstitutionRecord>(Table({{"head", {2, 0, 14, 3, 0, 0, 40}},
                                                                   {"classes", {1, 5, 7, 1, 0, 1, 0, 0, 2, 2}},
                                                                   {"sets, from 34 on", {0, 0, 0}},
                                                                   {"set", {1, 4}},
                                                                   {"rule", {2, 1, 1, 1, 9}}}));
    // The class list starts at glyph 5: 5 and 7 get class 1, 10 and 11 class 2, the rest class 0.
    // Only the third set has an offset, 40, so the first glyph is of class 2. Its rule at 40 + 4 =
    // 44 asks for class 1 next and applies lookup 9 there.
    ASSERT_EQ(context.size(), 1);
    ASSERT_EQ(context[0].inputSequence.size(), 2);
    EXPECT_EQ(ToVector(context[0].inputSequence[0].glyphs), (Glyphs{10, 11}));
    EXPECT_EQ(ToVector(context[0].inputSequence[1].glyphs), (Glyphs{5, 7}));
    ASSERT_EQ(context[0].sequenceLookups.size(), 1);
    EXPECT_EQ(context[0].sequenceLookups[0].lookupListIndex, 9);
}

/// Each of many positions takes all glyphs that there may be.
TEST(OpenTypeLayoutTest, EndsRulesThatNeverEnd)
{
    // The header's three words and 20000 offsets take 40006 bytes, and each offset points just
    // behind them, to one coverage of glyphs 0 to 65535. Read in full, that would be over 5
    // billion bytes of glyph indices.
    std::vector<int> words = {3, 20000, 0};
    words.resize(20003, 40006);
    words.insert(words.end(), {2, 1, 0, 0xFFFF, 0});
    const Bytes bytes = Words(words);
    RecordRequest request = {.bytesLeft = 1 << 24};
    dynamic_array<ContextualSubstitutionRecord> records;
    ReadRecords(TableView(bytes.data(), bytes.size()), request, records);
    // A position takes 65536 x 4 = 2^18 bytes, and the budget is 2^24, so reading stops after 2^24
    // / 2^18 = 64 positions.
    EXPECT_EQ(records[0].inputSequence.size(), 64);
}

TEST(OpenTypeLayoutTest, ReadsPositions)
{
    // Two values, and two offsets that are passed over
    const auto adjustments = Read<GlyphAdjustmentRecord>(
        Table({{"head", {2, 24, 0x55, 2, 10, -20, 900, 900, 30, -40, 900, 900}}, {"coverage", {1, 2, 7, 8}}}));
    // Format 0x55 sets bits 0, 2, 4 and 6: placement and advance in x, and a device offset for
    // each. A value is thus four words long, and the second begins at 30. Skipping the 900s
    // wrongly would shift it.
    ASSERT_EQ(adjustments.size(), 2);
    EXPECT_EQ(adjustments[1].value.xPlacement, 30);
    EXPECT_EQ(adjustments[1].value.xAdvance, -40);

    // Glyph 5 is in no class, so in class 0; 9 is not covered. Second class 1: 20 and 21.
    const Bytes pairs = Table({{"head", {2, 24, 4, 0, 30, 42, 2, 2}},
                               {"values", {0, 50, 60, 0}},
                               {"coverage", {1, 1, 5}},
                               {"first classes", {2, 1, 9, 9, 1, 0}},
                               {"second classes", {2, 1, 20, 21, 1}}});
    const auto all = Read<GlyphPairAdjustmentRecord>(pairs);
    // The values form a grid of first class by second class. Class 0 with class 1 holds 50, which
    // gives the pairs 5-20 and 5-21. The 60 belongs to glyph 9, which is not covered, and the
    // zeros give no records.
    ASSERT_EQ(all.size(), 2);
    EXPECT_EQ(all[1].first.glyph, 5);
    EXPECT_EQ(all[1].second.glyph, 21);
    EXPECT_EQ(all[1].first.value.xAdvance, 50);
    const uint32_t five = 5;
    // Asks for first glyph 5 and second glyph 21 only, which leaves one of the two pairs.
    EXPECT_EQ(Read<GlyphPairAdjustmentRecord>(pairs, RecordRequest{false, {&five, 1}, 21}).size(), 1);

    // Of three marks one has a class that there isn't. Of two bases one has no place for them.
    const auto marks = Read<MarkToBaseAdjustmentRecord>(Table({{"head", {1, 12, 22, 1, 30, 50}},
                                                               {"marks", {1, 3, 40, 41, 42}},
                                                               {"bases", {1, 2, 7, 8}},
                                                               {"mark array", {3, 0, 14, 60000, 14, 0, 14}},
                                                               {"anchor", {1, 3, 4}},
                                                               {"base array", {2, 6, 0}},
                                                               {"anchor", {1, 300, -600}}}));
    // Mark 41 has class 60000 where only class 0 exists, and base 8 has a zero offset instead of
    // an anchor. That leaves marks 40 and 42 on base 7.
    ASSERT_EQ(marks.size(), 2);
    EXPECT_EQ(marks[1].markGlyph, 42);
    EXPECT_EQ(marks[1].baseGlyph, 7);
    EXPECT_EQ(marks[1].baseAnchor.y, -600);
    EXPECT_EQ(marks[1].markAnchor.x, 3);
}

TEST(OpenTypeLayoutTest, ReadsLists)
{
    // An extension that wraps a single adjustment, and a lookup of a kind that there isn't
    const Bytes bytes = Table({{"head", {1, 1, 10, 12, 14}},
                               {"no scripts", {0}},
                               {"no features", {0}},
                               {"lookups", {2, 6, 22}},
                               {"lookup at 20", {9, 8, 1, 8}},
                               {"extension", {1, 1, 0, 8}},
                               {"lookup at 36", {10, 0, 1, 8, 1, 2, 3}}});
    LayoutTable table;
    table.Read(kPositioningTable, bytes.data(), bytes.size());
    ASSERT_EQ(table.lookups.size(), 2);
    // The lookup takes the type that its extension wraps, but keeps the flag of the outer lookup.
    EXPECT_EQ(table.lookups[0].lookup.type, kSingleAdjustment);
    EXPECT_EQ(table.lookups[0].lookup.flag, 8);
    // An unknown type is marked with 0x4000, so 10 becomes 0x400A. The lookup still holds its
    // place in the list, because features refer to lookups by index.
    EXPECT_EQ(table.lookups[1].lookup.type, 0x400A);

    Bytes newer = bytes;
    // Byte 1 is the low half of the major version. A table of version 2 is refused as a whole,
    // since its layout can't be known.
    newer[1] = 2;
    LayoutTable nothing;
    nothing.Read(kPositioningTable, newer.data(), newer.size());
    EXPECT_TRUE(nothing.lookups.empty());
}

// --- A font ---

namespace
{
struct FontLayoutTest : testing::Test, ObjectSystem
{
    FontLayoutTest()
    {
        // The size is chosen for easy numbers: at 32 points and 2048 units to the em, one design
        // unit is exactly 1/64 of a pixel.
        EXPECT_EQ(FontEngine::LoadFontFace(kSans, 32), 0);
        a = FontEngine::GetGlyphIndex('A');
        v = FontEngine::GetGlyphIndex('V');
    }
    ~FontLayoutTest() { FontEngine::DestroyFontEngine(); }

    uint32_t a, v, count = 0;
};
} // namespace

TEST_F(FontLayoutTest, TellsKerning)
{
    // The font says -152 units, which is -2.375 pixels at this size.
    EXPECT_EQ(FontEngine::GetPairAdjustmentRecord(a, v).first.value.xAdvance, -152 / 64.0F);
    EXPECT_EQ(FontEngine::GetPairAdjustmentRecord(a, a).first.value.xAdvance, 0);
    EXPECT_EQ(FontEngine::GetKerning(a, v).first.value.xAdvance, -152 / 64.0F);

    EXPECT_EQ(FontEngine::GatherKerning(Glyphs{a, v, 0, 5}, count), 0);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(FontEngine::GatherKerningOfNewGlyphs(Glyphs{v}, Glyphs{a, v}, count), 0);
    // Gathering adds to what is already waiting, even when the pairs are the same: 2 + 2 = 4.
    // Fetching hands over all four and starts the count anew, as the next gathering shows.
    EXPECT_EQ(count, 4) << "those before have not been fetched";
    EXPECT_EQ(FontEngine::FetchRecords<GlyphPairAdjustmentRecord>().size(), 4);
    EXPECT_EQ(FontEngine::GatherRecords<GlyphPairAdjustmentRecord>(Glyphs{a}, count), 0);
    EXPECT_EQ(count, FontEngine::GetRecordsOfGlyph<GlyphPairAdjustmentRecord>(a).size());
}

TEST_F(FontLayoutTest, TellsSubstitutionsAndMarks)
{
    FontEngine::GetOpenTypeLayoutLookups();
    Glyph missing;
    EXPECT_FALSE(FontEngine::TryGetGlyphWithIndexValue(60000, 0, missing)); // which says nothing of the rest
    const OTL_Table table = FontEngine::GetOpenTypeLayoutTable(kSubstitutionTable);
    ASSERT_EQ(table.features.size(), 5);
    EXPECT_EQ(table.features[4].tag, "sups");
    EXPECT_EQ(table.scripts[3].languages[1].tag, "MKD ");
    // Taken from the feature instead of being written as a number, since the engine wants a lookup
    // by its index in the table.
    const int32_t superscripts = int32_t(table.features[4].lookupIndexes[0]);

    const uint32_t four = FontEngine::GetGlyphIndex('4');
    EXPECT_EQ(FontEngine::GatherRecordsOfLookup<SingleSubstitutionRecord>(Glyphs{four, a, four}, superscripts, count),
              0);
    const auto singles = FontEngine::FetchRecords<SingleSubstitutionRecord>();
    // The glyph that was asked for twice gives two records, and A gives none, as it has no
    // superscript.
    ASSERT_EQ(singles.size(), 2);
    EXPECT_EQ(singles[0].substituteGlyph, FontEngine::GetGlyphIndex(0x2074));
    for (const int32_t wrong : {0, -1, 99})
        EXPECT_EQ(FontEngine::GatherRecordsOfLookup<SingleSubstitutionRecord>(Glyphs{four}, wrong, count), 116);

    // Each rule once, whichever of the glyphs begins it
    const auto rules = FontEngine::GetAllRecords<ChainingContextualSubstitutionRecord>();
    ASSERT_EQ(rules.size(), 1);
    const dynamic_array<uint32_t>& first = rules[0].inputSequence[0].glyphs;
    // With a single first glyph, the count below would be 1 even if rules were repeated for each
    // glyph.
    ASSERT_GT(first.size(), 1);
    EXPECT_EQ(FontEngine::GatherRecordsOfLookup<ChainingContextualSubstitutionRecord>(first, 2, count), 0);
    EXPECT_EQ(count, 1);

    const MarkToBaseAdjustmentRecord mark = FontEngine::GetAllRecords<MarkToBaseAdjustmentRecord>()[0];
    // All records come in design units, while a single one is scaled to the face, hence the
    // division by 64.
    EXPECT_EQ(FontEngine::GetMarkRecord<MarkToBaseAdjustmentRecord>(mark.baseGlyph, mark.markGlyph).baseAnchor.x,
              mark.baseAnchor.x / 64);

    FontEngine::UnloadFontFace();
    EXPECT_TRUE(FontEngine::GetOpenTypeLayoutLookups().empty());
    // Without a face, gathering has to return an error code, not 0 with an empty result.
    EXPECT_EQ(FontEngine::GatherRecords<LigatureSubstitutionRecord>(Glyphs{a}, count), 1);
}

// --- Damage ---

/// Whoever runs this with the address sanitizer sees each read beside the table.
TEST_F(FontLayoutTest, StaysInsideDamagedTables)
{
    std::ifstream file(kSans, std::ios::binary);
    const Bytes font{std::istreambuf_iterator<char>(file), {}};
    const TableView view(font.data(), font.size());
    // The fixed seed repeats the same damage on each run, so a failure can be reproduced.
    std::mt19937 random(3);
    for (uint32_t i = 0; i < view.GetU16(4); ++i)
    {
        // A font file has a header of 12 bytes, then 16 bytes for each table: tag, checksum,
        // offset and length. The offset is therefore at entry + 8 and the length at entry + 12.
        const uint32_t entry = 12 + 16 * i;
        const std::string tag(font.begin() + entry, font.begin() + entry + 4);
        if (tag != "GSUB" && tag != "GPOS")
            continue;
        const Bytes sound(font.begin() + view.GetU32(entry + 8),
                          font.begin() + view.GetU32(entry + 8) + view.GetU32(entry + 12));
        for (int run = 0; run < 30; ++run)
        {
            // Each run starts from the sound table, so damage does not pile up.
            Bytes damaged = sound;
            // Ten of the twenty hits fall in the first 2000 bytes, where a changed offset or count
            // misleads everything behind it. The other ten fall anywhere.
            for (int j = 0; j < 20; ++j)
                damaged[random() % (j % 2 ? damaged.size() : 2000)] = uint8_t(random());
            // Every third run also cuts the table short, possibly to nothing, so that offsets
            // point past its end.
            if (run % 3 == 0)
                damaged.resize(random() % damaged.size());
            LayoutTable table;
            table.Read(tag == "GSUB" ? kSubstitutionTable : kPositioningTable, damaged.data(), damaged.size());
            // One budget serves all subtables of a run. Damaged counts can ask for huge lists, and
            // the run stops reading once the budget is spent.
            RecordRequest request = {.bytesLeft = 1 << 24};
            for (const LayoutTable::Lookup& lookup : table.lookups)
                for (const LayoutTable::Subtable& subtable : lookup.subtables)
                {
                    const TableView part = table.GetView().From(subtable.offset);
                    // The argument gives the lambda its record type and takes the results, which
                    // nobody looks at: the test is only about where the reader reads.
                    const auto read = [&]<class Record>(dynamic_array<Record> records)
                    {
                        if (subtable.kind == Record::kKind && request.bytesLeft != 0)
                            ReadRecords(part, request, records);
                    };
                    read(dynamic_array<SingleSubstitutionRecord>());
                    read(dynamic_array<AlternateSubstitutionRecord>());
                    read(dynamic_array<LigatureSubstitutionRecord>());
                    read(dynamic_array<GlyphAdjustmentRecord>());
                    read(dynamic_array<GlyphPairAdjustmentRecord>());
                    read(dynamic_array<MarkToBaseAdjustmentRecord>());
                    dynamic_array<ChainingContextualSubstitutionRecord> chains;
                    if (subtable.kind == kChainingContextualSubstitution && request.bytesLeft != 0)
                        ReadRecords(part, request, chains);
                }
        }
    }
}
