#include "Modules/TextRendering/TextFormatter.h"

#include "GameData/Text.h"
#include "Modules/TextRendering/CachedText.h"
#include "Modules/TextRendering/Tests/TextSystem.h"
#include "Modules/TextRendering/TextGenerator.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>
#include <optional>
#include <string>

namespace
{
/// All of its letters are 10 wide, spaces 5; its lines are 20 high, with 15 above the base line.
struct TextFormatterTest : testing::Test, TextSystem
{
    TextFormatterTest()
    {
        GameData::FontDescription description = {.fontSize = 16, .lineSpacing = 20, .ascent = 15, .descent = -5};
        for (uint32_t letter = ' '; letter < 127; ++letter)
            description.characters.push_back({.index = letter,
                                              .uv = {0, 0, 1, 1},
                                              .vert = {0, 10, 10, -10},
                                              .advance = letter == ' ' ? 5.0F : 10.0F});
        ReadStored(font, GameData::Font(description));
        font.AwakeFromLoad(kAwakeFromFile);
    }

    TextFormatter& Format(const char* text, const TextSettings& settings)
    {
        units.CopyFromUTF8(text);
        formatter.emplace(units.GetText(), units.GetLength(), font.GetImpl(), settings, vertices);
        formatter->Prepare();
        formatter->Format();
        return *formatter;
    }

    /// Tells where each line begins, with "-" for places that markup hides.
    std::string Describe(const char* text, const TextSettings& settings)
    {
        Format(text, settings);
        std::string result;
        size_t line = 0;
        const dynamic_array<uint32_t>& hidden = formatter->GetHiddenCharacters();
        for (uint32_t i = 0; i < units.GetLength(); ++i)
        {
            const dynamic_array<UILineInfo>& lines = formatter->GetLines();
            for (; line < lines.size() && uint32_t(lines[line].firstCharacter) == i; ++line)
                if (i != 0)
                    result += '|';
            const bool isHidden = contains(hidden, i);
            result += isHidden ? '-' : units.GetText()[i] < 128 ? char(units.GetText()[i]) : '?';
        }
        return result + " " + std::to_string(int(formatter->GetBounds().width)) + "x" +
               std::to_string(int(formatter->GetBounds().height));
    }

    Font& font = *MakeObject<Font>();
    UTF16String units;
    dynamic_array<TextMeshVertex> vertices;
    std::optional<TextFormatter> formatter;
};
} // namespace

TEST_F(TextFormatterTest, LinesAndMarkup)
{
    constexpr struct
    {
        const char* text;
        float width;
        const char* result;
    } kCases[] = {{"", 0, " 0x20"},
                  {"ab cd", 0, "ab cd 45x20"},
                  {"ab cd", 30, "ab |cd 25x40"},
                  {"abcd", 25, "ab|cd 20x40"},
                  {"ab\ncd\n", 0, "ab\n|cd\n 20x60"},
                  {"a\tb", 0, "a\tb 30x20"},
                  {"<b>a</b>", 0, "---a---- 10x20"},
                  {"<B>a<I>b</I></B>c", 0, "---a---b--------c 30x20"},
                  {"<b>a</i>", 0, "<b>a</i> 80x20"},
                  {"1 < 2", 0, "1 < 2 40x20"},
                  {"<size=32>a</size>", 0, "---------a------- 10x40"}, // the font has only letters of one size
                  {"<b>a</b><\u6162>", 0, "---a----<?> 30x20"},        // ends in the same eight bits as "b"
                  {"\xF0\x9F\x98\x80"
                   "a",
                   0, "??a 10x20"}};
    for (const auto& [text, width, result] : kCases)
        EXPECT_EQ(Describe(text, {.widthLimit = width, .richText = true}), result) << text;
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(TextFormatterTest, PicturesAndMaterials)
{
    Format("a<quad material=1 size=20 x=0.1 y=0.1 width=0.5 height=0.25><material=9>b</material>", {.richText = true});
    EXPECT_EQ(log.TakeText(), "Only 8 materials are allowed per TextMesh.\n");
    dynamic_array<uint32_t> counts;
    formatter->GetQuadCounts(counts);
    EXPECT_EQ(counts, (dynamic_array<uint32_t>{2, 1}));
    formatter->GroupByMaterial();
    ASSERT_EQ(vertices.size(), 12);
    EXPECT_EQ(vertices[9].position, Vector3f(50, -1.25F, 0)) << "40 wide, and stands on the line";
    EXPECT_EQ(vertices[8].uv, Vector2f(0.1F, 0.35F));

    Format("a\n<quad material=1>b", {.heightLimit = 30, .richText = true});
    formatter->GetQuadCounts(counts);
    EXPECT_EQ(counts, (dynamic_array<uint32_t>{1, 0})) << "what lies below the limit isn't drawn";
    formatter->GroupByMaterial();
    EXPECT_EQ(vertices.size(), 4);

    Format("<a href=x>go there</a>", {.widthLimit = 60, .richText = true});
    dynamic_array<Rectf> links;
    formatter->GetLinkRects(links);
    EXPECT_EQ(links, (dynamic_array<Rectf>{Rectf(0, 0, 25, 20), Rectf(0, 20, 50, 20)}));
}

TEST_F(TextFormatterTest, GeneratorPlacesTexts)
{
    TextGenerator generator;
    TextGenerationSettings settings = {
        .anchor = 4, .extents = {100, 60}, .pivot = {0.5F, 0.5F}, .scale = 1, .lineSpacing = 1};
    EXPECT_EQ(generator.Populate("ab", &font.GetImpl(), settings), 0);
    ASSERT_EQ(generator.GetVertices().size(), 8);
    EXPECT_EQ(generator.GetVertices()[0].position, Vector3f(-10, 5, 0));
    EXPECT_EQ(generator.GetCharacters()[0].cursorPosition, Vector2f(-10, 10));
    ASSERT_EQ(generator.GetCharacters().size(), 3);
    EXPECT_EQ(generator.GetLines()[0].top, 10);

    // Too high: only what fits is left.
    settings.extents = {100, 30};
    generator.Populate("a\nb", &font.GetImpl(), settings);
    EXPECT_EQ(generator.GetCharacters().size(), 2);
    settings.keepOverflowingLines = true;
    generator.Populate("a\nb", &font.GetImpl(), settings);
    EXPECT_EQ(generator.GetCharacters().size(), 4);

    EXPECT_EQ(generator.Populate("ab", nullptr, settings), kFontMissing);
    EXPECT_FALSE(generator.IsValid());
    EXPECT_EQ(generator.GetCharacters().size(), 4) << "what was there stays";
}

TEST_F(TextFormatterTest, TextsFitIntoTheirOwnWidth)
{
    Font& sans = MakeFont();
    units.CopyFromUTF8("Wave to the avatar");
    for (const float pixelDensity : {1.25F, 1.5F, 1.7F, 2.2F})
        for (int32_t size = 8; size < 30; ++size)
        {
            TextRequest request = {.text = units.GetText(),
                                   .length = units.GetLength(),
                                   .font = &sans,
                                   .snapToPixels = true,
                                   .fontSize = size,
                                   .pixelDensity = pixelDensity};
            const Rectf bounds = GetCachedText(request)->GetBounds();
            request.width = bounds.width;
            EXPECT_EQ(GetCachedText(request)->GetBounds(), bounds) << size << " at " << pixelDensity;
        }
    ClearCachedTexts();
}

/// As on a panel that grows out of nothing.
TEST_F(TextFormatterTest, TextsThatAreScaledToNothingStaySmall)
{
    Font& sans = MakeFont();
    TextGenerator generator;
    for (const char* text : {"Play", "<size=20>Play</size>"})
    {
        generator.Populate(
            text, &sans.GetImpl(),
            {.fontSize = 14, .richText = true, .extents = {5000, 5000}, .scale = 0.01F, .lineSpacing = 1});
        ASSERT_EQ(generator.GetLines().size(), 1);
        EXPECT_LE(generator.GetLines()[0].height, 2) << text;
    }
}

TEST_F(TextFormatterTest, TitlesAreAsLargeOnFineScreens)
{
    Font& sans = MakeFont();
    TextGenerator generator;
    for (const bool bestFit : {false, true})
    {
        const auto getSize = [&](float scale)
        {
            generator.Populate("Play", &sans.GetImpl(),
                               {.fontSize = 200,
                                .bestFit = bestFit,
                                .bestFitMaxSize = 300,
                                .extents = {2000, 300},
                                .scale = scale,
                                .lineSpacing = 1});
            const UICharInfo& end = generator.GetCharacters().back();
            return Vector2f(end.cursorPosition.x, float(generator.GetLines()[0].height)) / scale;
        };
        const Vector2f usual = getSize(1);
        EXPECT_LE(Magnitude(getSize(4) - usual), 0.02F * Magnitude(usual)) << bestFit;
    }
}

TEST_F(TextFormatterTest, BestFitFindsTheLargestSize)
{
    Font& sans = MakeFont();
    TextGenerator generator;
    const TextGenerationSettings settings = {.fontSize = 14,
                                             .bestFit = true,
                                             .bestFitMinSize = 10,
                                             .bestFitMaxSize = 40,
                                             .extents = {500, 27},
                                             .scale = 1,
                                             .lineSpacing = 1};
    EXPECT_EQ(generator.Populate("Play", &sans.GetImpl(), settings), 0);
    EXPECT_EQ(generator.GetFontSizeUsedForBestFit(), 30);
}

TEST_F(TextFormatterTest, TagsMayNameTheTextsOwnSize)
{
    Font& sans = MakeFont();
    TextGenerator generator;
    for (float height = 10; height < 40; height += 0.5F)
    {
        const auto getEnd = [&](const char* text)
        {
            generator.Populate(text, &sans.GetImpl(),
                               {.fontSize = 22,
                                .richText = true,
                                .bestFit = true,
                                .bestFitMinSize = 5,
                                .bestFitMaxSize = 40,
                                .extents = {500, height},
                                .scale = 2,
                                .lineSpacing = 1});
            return generator.GetCharacters().back().cursorPosition;
        };
        const Vector2f end = getEnd("Play");
        EXPECT_EQ(getEnd("<size=22>Play</size>"), end) << height;
        EXPECT_EQ(getEnd("<size=0>Play</size>"), end) << height;
    }
}
