#include "GameData/Text.h"
#include "Modules/TextRendering/Fonts/FontFaces.h"
#include "Modules/TextRendering/Tests/TextSystem.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/ShowTexture.h"
#include "Tests/Support/StoredObjects.h"

#include <fstream>
#include <gtest/gtest.h>

namespace
{
struct FontTest : testing::Test, TextSystem
{
    FontTest() : TextSystem(256, 256) {}

    Font& font = *MakeObject<Font>();
    FontImpl& impl = font.GetImpl();
};
} // namespace

TEST_F(FontTest, IsStored)
{
    ExpectStoredAs(font, GameData::Font({.fontSize = 0}));

    // A dynamic font keeps its letters to itself.
    GameData::FontDescription description = {
        .name = "Sheet", .characters = {{.index = 3, .uv = {0, 0, 0.5F, 1}, .vert = {0, 8, 6, -8}, .advance = 7}}};
    ReadStored(font, GameData::Font(description));
    EXPECT_EQ(impl.GetCharacterRects().size(), 1);
    description.data = "a font file";
    Font& dynamic = *MakeObject<Font>();
    ReadStored(dynamic, GameData::Font(description));
    EXPECT_TRUE(dynamic.IsDynamic());
    EXPECT_TRUE(dynamic.GetImpl().GetCharacterRects().empty());
    description.characters.clear();
    EXPECT_TRUE(WriteStored(dynamic) == StoredBytes(GameData::Font(description)));
}

TEST_F(FontTest, ReadsOldSheetsOfEqualCells)
{
    GameData::StoredObject stored = GameData::Font({.lineSpacing = 2, .ascent = 1, .asciiStartOffset = 32});
    stored.version = 3;
    const auto describe = [](const std::pair<int32_t, float>& pair)
    {
        return GameData::Struct("data", "pair",
                                {GameData::Int("first", pair.first), GameData::Float("second", pair.second)});
    };
    const std::vector<std::pair<int32_t, float>> advances = {{65, 0.5F}, {65, 0.75F}, {9, 3}, {100000, 3}};
    stored.fields.push_back(GameData::Bool("m_GridFont", true).Align());
    stored.fields.push_back(GameData::Int("m_FontCountX", 16));
    stored.fields.push_back(GameData::Int("m_FontCountY", 8));
    stored.fields.push_back(GameData::Vector("m_PerCharacterKerning", advances, describe));
    ReadStoredWithTypeTree(font, stored);
    EXPECT_EQ(impl.GetDescent(), -1);
    ASSERT_EQ(impl.GetCharacterRects().size(), 128);
    EXPECT_EQ(impl.GetCharacterRects()[17].uv, Rectf(0.0625F, 0.75F, 0.0625F, 0.125F));

    Texture2D& texture = *CreateEngineObject<Texture2D>();
    texture.InitTexture(256, 128, kTextureFormatAlpha8);
    font.SetTexture(&texture);
    font.AwakeFromLoad(kAwakeFromFile);
    EXPECT_EQ(font.GetLineSpacing(), 32);
    const CharacterInfo* letter = impl.FindCharacter('A', 0, 0);
    ASSERT_TRUE(letter);
    EXPECT_EQ(letter->advance, 12);
    EXPECT_EQ(letter->vert, Rectf(0, 0, 16, -16));
    EXPECT_EQ(impl.GetCharacterAdvance('B', 0, 0), 16);
}

TEST_F(FontTest, SheetsHaveOneSize)
{
    GameData::StoredObject stored = GameData::Font(
        {.characters = {{.index = 'A', .advance = 10}, {.index = 'A', .advance = 99}, {.index = ~0U, .advance = 4}},
         .kerning = {{{'A', 'V'}, -2.0F}, {{'V', 'A'}, -1.5F}}});
    ReadStored(font, stored);
    font.AwakeFromLoad(kAwakeFromFile);
    uint32_t flags = 0;
    EXPECT_EQ(impl.GetCharacterAdvance('A', 0, 0), 10) << "the first of two counts";
    EXPECT_TRUE(impl.FindCharacter('A', 16, kFontStyleBold, 2, &flags));
    EXPECT_EQ(flags, kFontStyleIgnored);
    EXPECT_TRUE(impl.FindCharacter('A', 12, 0, 1, &flags));
    EXPECT_EQ(flags, kFontStyleIgnored | kFontSizeIgnored);
    EXPECT_EQ(impl.GetCharacterAdvance(2, 0, 0), 4) << "its place is its number";
    EXPECT_TRUE(font.HasCharacter('A'));
    EXPECT_FALSE(font.HasCharacter('B'));
    EXPECT_EQ(impl.GetKerning('A', 'V'), -2);
    EXPECT_EQ(impl.GetKerning('V', 'V'), 0);

    stored["m_ConvertCase"] = 1;
    ReadStored(font, stored);
    font.AwakeFromLoad(kAwakeFromFile);
    EXPECT_TRUE(font.HasCharacter('a'));
    EXPECT_TRUE(font.HasCharacter(0x141)) << "only the low byte counts";
}

TEST_F(FontTest, LettersComeWhenTheyAreNeeded)
{
    Font& sans = MakeFont();
    FontImpl& letters = sans.GetImpl();
    EXPECT_NEAR(sans.GetAscent(), 14.48F, 0.01F);
    EXPECT_NEAR(sans.GetLineSpacing(), 18.4F, 0.01F);
    EXPECT_FALSE(letters.HasCharacterInTexture('P', 16, 0));
    EXPECT_TRUE(Cache(sans, "Play"));
    float width = 0;
    for (const char letter : {'P', 'l', 'a', 'y'})
        width += letters.GetCharacterAdvance(letter, 16, 0);
    EXPECT_EQ(width, 32);

    EXPECT_TRUE(Cache(sans, "—The quick brown fox jumps.", 24));
    EXPECT_TRUE(Cache(sans, "Bold", 24, kFontStyleBold));
    EXPECT_TRUE(Cache(sans, "Slanted", 24, kFontStyleItalic));
    EXPECT_TRUE(letters.FindCharacter(0x2014, 24, 0)->flipped);
    ShowTexture(*sans.GetTexture(), "sampler2D", "vec4(vec3(texture(_MainTex, vec2(uv.x, 1 - uv.y)).a), 1)");
    EXPECT_TRUE(window.Shows("FontTexture"));
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(FontTest, TheirOwnFileCountsAlsoWhenTextsWereFirst)
{
    std::ifstream file("/usr/share/fonts/truetype/liberation2/LiberationSerif-Bold.ttf", std::ios::binary);
    ReadStored(font, GameData::Font({.data = {std::istreambuf_iterator(file), {}}, .names = {"Signs"}}));
    EXPECT_TRUE(SelectFontFace(impl, kFontStyleNormal, 'A')) << "of an installed font";
    font.AwakeFromLoad(kAwakeFromFile);
    EXPECT_EQ(impl.GetFontNames()[0], "Liberation Serif");
}

TEST_F(FontTest, InstalledFontsHelpOut)
{
    const auto expectFonts = []
    {
        const FontFaceKey* key = FindSystemFontWithCharacter('A');
        ASSERT_TRUE(key);
        EXPECT_TRUE(FindSystemFont(*key));
        EXPECT_FALSE(FindSystemFontWithCharacter(0xFFFE)) << "which is none";
    };
    expectFonts();
    for (int i = 0; i < 2; ++i) // jobs look for them in the background
    {
        ForgetSystemFonts();
        PrepareSystemFonts();
    }
    expectFonts();
    ForgetSystemFonts();
}

TEST_F(FontTest, LargeLettersMakeTheTextureGrow)
{
    Font& sans = MakeFont();
    EXPECT_TRUE(Cache(sans, "Score: 0"));
    EXPECT_TRUE(Cache(sans, "VICTORY", 300));
    EXPECT_LE(sans.GetTexture()->GetDataWidth(), 1024);
    EXPECT_LE(sans.GetTexture()->GetDataHeight(), 1024);
    EXPECT_TRUE(sans.GetImpl().HasCharacterInTexture('S', 0, 0)) << "it was used in the same frame";
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(FontTest, ClonesLeaveTheOriginalItsLetters)
{
    Font& sans = MakeFont();
    EXPECT_TRUE(Cache(sans, "abc"));
    Font& clone = *CloneObject(sans);
    EXPECT_TRUE(Cache(clone, "xyz"));
    EXPECT_NE(clone.GetTexture(), sans.GetTexture());
    const Material* material = clone.GetDefaultMaterial();
    EXPECT_EQ(material->GetTexture(FastPropertyName("_MainTex")), clone.GetTexture());
}

TEST_F(FontTest, FullTexturesGoOn)
{
    const uint32_t largest = std::exchange(GetGraphicsCaps().m_MaxTextureSize, 256);
    Font& sans = MakeFont();
    EXPECT_TRUE(Cache(sans, "abc"));
    EXPECT_FALSE(Cache(sans, "VICTORY", 300));
    EXPECT_EQ(
        log.TakeText(),
        "Failed to update dynamic font (Sans) texture; all the needed characters do not fit onto a single texture "
        "(max size 256). Try using less text or a smaller font size.\n");
    EXPECT_TRUE(Cache(sans, "0123456789"));
    EXPECT_EQ(sans.GetTexture()->GetDataWidth(), 256);
    EXPECT_FALSE(Cache(sans, "VICTORY", 300));
    EXPECT_TRUE(sans.GetImpl().FindCharacter('0', 0, 0)) << "nothing begins anew for it in the same frame";
    EXPECT_EQ(log.TakeText(), "");
    GetGraphicsCaps().m_MaxTextureSize = largest;
}
