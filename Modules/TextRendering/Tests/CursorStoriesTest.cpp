#include "Modules/TextRendering/CachedText.h"
#include "Modules/TextRendering/Tests/TextSystem.h"
#include "Modules/TextRendering/TextGenerator.h"
#include "Tests/Support/ToldStory.h"

#include <cmath>

namespace
{
constexpr const char* kPieces[] = {"a", "W",  " ",  "  ", "boat ", "Ill",
                                   ".", "\n", "\t", "é",  "Ж",     "longerwordthanlines"};

/// Somebody types into a field and clicks into it. The cursor comes to stand beside the letter that was clicked, in
/// fields of every kind.
struct CursorStoriesTest : testing::Test, TextSystem
{
    struct Field
    {
        core::string text;
        int anchor = 0;
        float width = 0; ///< 0: doesn't wrap
        int size = 16;
        int style = 0;
        float density = 1;
    };
    static void Change(Field& field, ToldStory& story);
    std::string FindFault(const Field& field);
    std::string FindFaultOnCanvas(const Field& field);

    Font& font = MakeFont();
};

void CursorStoriesTest::Change(Field& field, ToldStory& story)
{
    constexpr float kWidths[] = {0, 60, 100, 33.3F, 200};
    constexpr int kSizes[] = {9, 16, 17, 40};
    constexpr float kDensities[] = {1, 2, 1.5F};
    const char* const piece = story.Pick(kPieces);
    switch (story.Pick(12))
    {
    case 0:
        field.anchor = story.Pick(9);
        return story.Tell("anchor %d", field.anchor);
    case 1:
        field.width = story.Pick(kWidths);
        return story.Tell("width %g", field.width);
    case 2:
        field.size = story.Pick(kSizes);
        return story.Tell("size %d", field.size);
    case 3:
        field.style = story.Pick(4);
        return story.Tell("style %d", field.style);
    case 4:
        field.density = story.Pick(kDensities);
        return story.Tell("density %g", field.density);
    default:
        story.Tell("\"%s\" is typed", piece);
        field.text += piece;
    }
}

std::string CursorStoriesTest::FindFault(const Field& field)
{
    const UTF16String units(field.text);
    const Rectf rect(10, 20, 150, 70);
    CachedText* const text = GetCachedText({.text = units.GetText(),
                                            .length = units.GetLength(),
                                            .font = &font,
                                            .anchor = field.anchor,
                                            .snapToPixels = true,
                                            .fontSize = field.size,
                                            .fontStyle = field.style,
                                            .width = field.width,
                                            .tabSize = 4,
                                            .pixelDensity = field.density});
    const float lineHeight = font.GetImpl().ScaleToSize(font.GetLineSpacing(), field.size);
    const auto describe = [&](const char* what, int32_t i) { return std::string(what) + " " + std::to_string(i); };
    // Tabs take their line along, and one letter may stick out.
    const bool wraps = field.width > 0 && field.anchor % 3 == 0 && field.text.find("\t") == core::string::npos;
    for (int32_t i = 0; i <= int32_t(units.GetLength()); ++i)
    {
        const Vector2f place = text->GetCursorPosition(rect, i);
        const int32_t found = text->GetCursorIndex(rect, place + Vector2f(0.01F, lineHeight / 2));
        const Vector2f there = text->GetCursorPosition(rect, found);
        if (std::abs(there.x - place.x) > 0.02F || std::abs(there.y - place.y) > 0.02F)
            return describe("a click at the cursor before", i) + describe(" finds", found);
        const bool isFirst = i == 0 || text->GetCursorPosition(rect, i - 1).y != place.y;
        const bool isLetter = i < int32_t(units.GetLength()) && units.GetText()[i] > ' ';
        if (wraps && isLetter && !isFirst && place.x > rect.x + field.width)
            return describe("outside of the field is", i);
    }
    return "";
}

/// Canvases look for the letter line by line.
std::string CursorStoriesTest::FindFaultOnCanvas(const Field& field)
{
    const UTF16String units(field.text);
    TextGenerator generator;
    generator.Populate(field.text, &font.GetImpl(),
                       {.fontSize = field.size,
                        .fontStyle = field.style,
                        .overflowsVertically = true,
                        .overflowsHorizontally = field.width == 0,
                        .anchor = field.anchor,
                        .extents = {field.width, 70},
                        .scale = field.density,
                        .lineSpacing = 1});
    const auto& characters = generator.GetCharacters();
    const auto& lines = generator.GetLines();
    if (characters.size() != units.GetLength() + 1)
        return "the text has " + std::to_string(characters.size()) + " places on a canvas";
    for (size_t line = 0; line < lines.size(); ++line)
    {
        const size_t end = line + 1 < lines.size() ? size_t(lines[line + 1].firstCharacter) : characters.size();
        for (size_t i = size_t(lines[line].firstCharacter); i < end; ++i)
            if (characters[i].cursorPosition.y != lines[line].top ||
                (i + 1 < end && characters[i + 1].cursorPosition.x < characters[i].cursorPosition.x))
                return "on a canvas, " + std::to_string(i) + " doesn't stand in its line";
    }
    return "";
}

TEST_F(CursorStoriesTest, ClicksFindTheLetter)
{
    TellStories({.count = 500, .length = 25},
                [this](ToldStory& story)
                {
                    Field field;
                    while (story.NextStep())
                        Change(field, story);
                    const std::string fault = FindFault(field);
                    return fault.empty() ? FindFaultOnCanvas(field) : fault;
                });
}
} // namespace
