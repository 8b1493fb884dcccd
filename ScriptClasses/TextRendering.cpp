#include "ScriptClasses/TextRendering.h"

namespace QuarnEngine
{

static constexpr char kAssembly[] = "QuarnEngine.TextRenderingModule.dll";

Font* Font::CreateDynamic(std::string_view familyName, int32_t size)
{
    Font* font = New<Font>();
    CallEngine<"QuarnEngine.Font::Internal_CreateDynamicFont">(font, Array<String*>::New({String::New(familyName)}),
                                                               size);
    return font;
}

bool TextGenerator::Populate(std::string_view text, const TextGenerationSettings& s)
{
    return CallEngine<"QuarnEngine.TextGenerator::Populate_Internal_Injected", bool>(
        this, text, s.font, s.color, s.fontSize, s.scaleFactor, s.lineSpacing, s.fontStyle, s.richText,
        s.resizeTextForBestFit, s.resizeTextMinSize, s.resizeTextMaxSize, int32_t(s.overflowsVertically),
        int32_t(s.overflowsHorizontally), s.updateBounds, s.textAnchor, s.generationExtents.x, s.generationExtents.y,
        s.pivot.x, s.pivot.y, s.generateOutOfBounds, s.alignByGeometry, &errors);
}

float TextGenerator::GetPreferredWidth(std::string_view text, TextGenerationSettings settings)
{
    settings.overflowsHorizontally = settings.overflowsVertically = settings.updateBounds = true;
    Populate(text, settings);
    return GetRectExtents().width;
}

float TextGenerator::GetPreferredHeight(std::string_view text, TextGenerationSettings settings)
{
    settings.overflowsVertically = settings.updateBounds = true;
    Populate(text, settings);
    return GetRectExtents().height;
}

static const auto s_CharacterInfo = Class<CharacterInfo>("QuarnEngine.CharacterInfo", kAssembly);
static const auto s_UIVertex = Class<UIVertex>("QuarnEngine.UIVertex", kAssembly);
static const auto s_UICharInfo = Class<UICharInfo>("QuarnEngine.UICharInfo", kAssembly);
static const auto s_UILineInfo = Class<UILineInfo>("QuarnEngine.UILineInfo", kAssembly);
static const auto s_Font = Class<Font, Object>("QuarnEngine.Font", kAssembly)
                               .StaticMethod("InvokeTextureRebuilt_Internal",
                                             [](Font* font)
                                             {
                                                 if (Font::textureRebuilt)
                                                     Font::textureRebuilt(font);
                                             })
                               .ConstructedAtBirth();
static const auto s_TextMesh = Class<TextMesh, Component>("QuarnEngine.TextMesh", kAssembly).ConstructedAtBirth();
static const auto s_TextGenerator = Class<TextGenerator, System::Object>("QuarnEngine.TextGenerator", kAssembly);

} // namespace QuarnEngine
