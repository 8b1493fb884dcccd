#include "Modules/TextRendering/Tests/TextSystem.h"
#include "Modules/TextRendering/TextMesh.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/ToldStory.h"

namespace
{
constexpr const char* kTexts[] = {
    "Harbour", "Way\tout\nthis side", "a <b>bold</b> <i>move</i>", "<size=30>Big</size> and <color=red>red</color>",
    "",        "0123456789 €ß"};
constexpr int kSizes[] = {0, 9, 16, 40, 90};

/// Texts share fonts, whose textures begin anew when they are full. In the end they look as if they had always been
/// there: in their clones, and with fonts that have drawn nothing else.
struct TextStoriesTest : testing::Test, TextSystem
{
    TextStoriesTest() : TextSystem(256, 128)
    {
        Camera& camera = Add<Camera>(MakeGameObject("Eye", {0, 0, -10}));
        camera.SetOrthographic(true);
        camera.SetOrthographicSize(64);
        camera.SetBackgroundColor({0.2F, 0.3F, 0.5F, 1});
        camera.SetClearFlags(kCameraClearSolidColor);
        GetGraphicsCaps().m_MaxTextureSize = 1024; // which is soon full
    }
    ~TextStoriesTest() override { GetGraphicsCaps().m_MaxTextureSize = maxTextureSize; }

    static void SetFont(TextMesh& text, Font& font)
    {
        text.SetFont(&font);
        text.GetGameObject().GetComponent<MeshRenderer>()->SetMaterial(font.GetDefaultMaterial().GetInstanceID(), 0);
    }
    void Begin()
    {
        for (int i = 0; i < 3; ++i)
        {
            GameObject& gameObject = MakeGameObject("text", {-120, 50 - 40 * float(i), 0});
            Add<MeshRenderer>(gameObject).SetSortingOrder(int16_t(i)); // they may overlap
            texts[i] = &Add<TextMesh>(gameObject);
            texts[i]->SetCharacterSize(10);
            texts[i]->SetText(kTexts[i]);
            SetFont(*texts[i], *fonts[0]);
        }
    }
    void End()
    {
        for (TextMesh* text : texts)
            DestroyObjectHighLevel(&text->GetGameObject());
    }

    void Change(ToldStory& story);

    Picture Look()
    {
        GetTimeManager().Update(time += 0.02);
        RenderFrame();
        return window.GetPicture();
    }
    std::string FindDifference()
    {
        constexpr size_t kRounded = 30; // letters lie elsewhere in the texture
        const Picture seen = Look();
        const auto isSame = [&] { return seen.CountDifferences(Look()) <= kRounded; };
        for (TextMesh*& text : texts)
        {
            GameObject& original = text->GetGameObject();
            text = static_cast<GameObject&>(*CloneObject(original)).GetComponent<TextMesh>();
            DestroyObjectHighLevel(&original);
        }
        if (!isSame())
            return "the clones look different";
        for (Font* font : fonts)
            font->GetImpl().ResetCachedTexture();
        RebuildTextsOfFonts();
        return isSame() ? "" : "they look different when the fonts begin anew";
    }

    const uint32_t maxTextureSize = GetGraphicsCaps().m_MaxTextureSize;
    Font* fonts[2] = {&MakeFont(), &MakeFont("LiberationSerif-Bold.ttf", 20)};
    TextMesh* texts[3];
    double time = 0;
};

void TextStoriesTest::Change(ToldStory& story)
{
    const int index = story.Pick(3), value = story.Pick(6);
    TextMesh& text = *texts[index];
    static constexpr const char* kKinds[] = {
        "text", "text",   "size",   "style", "anchor", "alignment", "character size", "line spacing",
        "tab",  "colour", "markup", "font",  "depth",  "active",    "frame",          "letters asked for",
        "on"};
    const int kind = story.Pick(int(std::size(kKinds)));
    story.Tell("%s of %d: %d", kKinds[kind], index, value);
    switch (kind)
    {
    case 0:
    case 1:
        return text.SetText(kTexts[value]);
    case 2:
        return text.SetFontSize(kSizes[value % 5]);
    case 3:
        return text.SetFontStyle(value % 4);
    case 4:
        return text.SetAnchor(value + 3 * story.Pick(2));
    case 5:
        return text.SetAlignment(value % 3);
    case 6:
        return text.SetCharacterSize(5.0F * float(value));
    case 7:
        return text.SetLineSpacing(0.5F * float(value));
    case 8:
        return text.SetTabSize(float(value));
    case 9:
        return text.SetColor({uint8_t(value * 50), 255, 0, 255});
    case 10:
        return text.SetRichText(!text.GetRichText());
    case 11:
        return SetFont(text, *fonts[value % 2]);
    case 12:
        return text.SetOffsetZ(float(value));
    case 13:
        return text.GetGameObject().SetActive(!text.GetGameObject().IsSelfActive());
    case 14:
        Look();
        return;
    case 15:
        Cache(*fonts[value % 2], "The quick brown fox jumps over the lazy dog", 30 * value, story.Pick(4));
        return;
    default:
        auto& renderer = *text.GetGameObject().GetComponent<MeshRenderer>();
        return renderer.SetEnabled(!renderer.GetEnabled());
    }
}

TEST_F(TextStoriesTest, LookAsIfBuiltAnew)
{
    TellStories({.count = 100, .length = 15},
                [this](ToldStory& story)
                {
                    Begin();
                    while (story.NextStep())
                        Change(story);
                    const std::string difference = FindDifference();
                    End();
                    return difference;
                });
}
} // namespace
