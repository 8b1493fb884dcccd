#include "GameData/Text.h"

#include "GameData/EngineValues.h"

namespace GameData
{

StoredObject TextAsset(std::string name, std::string text)
{
    return {.classID = 49,
            .className = "TextAsset",
            .fields = {String("m_Name", std::move(name), 0x80001), String("m_Script", std::move(text))}};
}

static Field Characters(const std::vector<FontCharacter>& characters)
{
    const auto describe = [](const FontCharacter& character)
    {
        return Struct("data", "CharacterInfo",
                      {UInt("index", character.index), Rect("uv", character.uv), Rect("vert", character.vert),
                       Float("advance", character.advance), Bool("flipped", false).Align()})
            .Version(2);
    };
    return Vector("m_CharacterRects", characters, describe);
}

/// A vector of characters, which most bytes are not.
static Field FontData(std::string bytes)
{
    Field data = String("m_FontData", std::move(bytes), 1);
    data.type = "vector";
    data.children[0].metaFlags = 0;
    return data;
}

StoredObject Font(const FontDescription& font)
{
    constexpr int32_t kDynamic = -2;
    const bool isDynamic = !font.data.empty() || !font.names.empty();
    std::vector<std::string> names = font.names;
    if (isDynamic && names.empty())
        names = {font.name};
    const auto pair = [](const std::array<uint16_t, 2>& letters) {
        return Struct("first", "pair", {UInt16("first", letters[0]), UInt16("second", letters[1])});
    };
    return {
        .classID = 128,
        .className = "Font",
        .fields = {String("m_Name", font.name, 0x80001),
                   Float("m_LineSpacing", font.lineSpacing),
                   Reference("m_DefaultMaterial", "Material", font.material),
                   Float("m_FontSize", font.fontSize, 1),
                   Reference("m_Texture", "Texture", font.texture, 1).Align(),
                   Int("m_AsciiStartOffset", font.asciiStartOffset),
                   Float("m_Tracking", 1),
                   Int("m_CharacterSpacing", 0),
                   Int("m_CharacterPadding", 1),
                   Int("m_ConvertCase", isDynamic ? kDynamic : 0),
                   Characters(font.characters),
                   Map(
                       "m_KerningValues", font.kerning, pair, [](float value) { return Float("second", value); }, 1),
                   Float("m_PixelScale", 0.1F, 1).Align(),
                   FontData(font.data).Align(),
                   Float("m_Ascent", font.ascent, 1),
                   Float("m_Descent", font.descent, 1),
                   UInt("m_DefaultStyle", 0, 1),
                   Strings("m_FontNames", names, 1),
                   References("m_FallbackFonts", "Font", font.fallbacks, 1).Align(),
                   Int("m_FontRenderingMode", font.renderingMode),
                   Bool("m_UseLegacyBoundsCalculation", false, 1),
                   Bool("m_ShouldRoundAdvanceValue", true, 1)},
        .version = 5};
}

StoredObject TextMesh(std::string text, ObjectRef font)
{
    return {.classID = 102,
            .className = "TextMesh",
            .fields = {String("m_Text", std::move(text)).Align(), Float("m_OffsetZ", 0), Float("m_CharacterSize", 1),
                       Float("m_LineSpacing", 1), SInt16("m_Anchor", 0), SInt16("m_Alignment", 0),
                       Float("m_TabSize", 4), Int("m_FontSize", 0), Int("m_FontStyle", 0, 0x800000),
                       Bool("m_RichText", true).Align(), Reference("m_Font", "Font", font), Color32("m_Color", ~0U)},
            .version = 3};
}

} // namespace GameData
