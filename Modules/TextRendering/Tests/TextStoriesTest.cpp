#include "GameData/Material.h"
#include "GameData/ShaderSource.h"
#include "GameData/Text.h"
#include "GameData/Texture.h"
#include "Modules/TextRendering/Tests/TextSystem.h"
#include "Modules/TextRendering/TextMesh.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/PipelinePictures.h"
#include "Tests/Support/QuarterViews.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/SeenFrame.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/ToldStory.h"

#include <fstream>
#include <functional>
#include <iterator>

namespace
{
constexpr const char* kTexts[] = {"Harbour",
                                  "Way\tout\nthis side",
                                  "a <b>bold</b> <i>move</i>",
                                  "<size=30>Big</size> and <color=red>red</color>",
                                  "",
                                  "0123456789 €ß",
                                  "two <material=1>inks</material> <b>in <i>one</b></i> <size=12>row",
                                  "e\u0301 and \U0001F600\t<color=#00f8>half</color>"};
constexpr int kSizes[] = {0, 9, 16, 40, 90};

/// The objects in the file of assets.
enum : int32_t
{
    kStoredShader = 1,
    kStoredTexture,
    kStoredMaterial,
    kStoredFont
};
constexpr const char* kStoredNames[] = {"", "shader", "texture", "material", "font"};

/// Texts share fonts, whose textures begin anew when they are full. In the end they look as if they had always been
/// there: in their clones, and with fonts that have drawn nothing else.
struct TextStoriesTest : testing::Test, TextSystem, TestScripts
{
    TextStoriesTest() : TextSystem(256, 128)
    {
        Camera& camera = Add<Camera>(MakeGameObject("Eye", {0, 0, -10}));
        camera.SetOrthographic(true);
        camera.SetOrthographicSize(64);
        camera.SetBackgroundColor({0.2F, 0.3F, 0.5F, 1});
        camera.SetClearFlags(kCameraClearSolidColor);
        GetGraphicsCaps().m_MaxTextureSize = 1024; // which is soon full
        scripting_add_internal_call("Game.Typesetter::Answer", &AnswerOnce);
        RunScript("Game.Typesetter", "Listen");

        std::ifstream serif("/usr/share/fonts/truetype/liberation2/LiberationSerif-Bold.ttf", std::ios::binary);
        GameData::SerializedFile file;
        const auto shader = file.Add(GameData::Shader(ReadEngineShader("Font")));
        const auto texture = file.Add(
            GameData::Texture2D({.name = "Letters", .width = 1, .height = 1, .pixels = {"\0", 1}, .format = 1}));
        const auto material =
            file.Add(GameData::Material({.name = "Serif", .shader = shader, .textures = {{"_MainTex", {texture}}}}));
        file.Add(GameData::Font({.name = "Serif",
                                 .texture = texture,
                                 .material = material,
                                 .fontSize = 20,
                                 .data = {std::istreambuf_iterator(serif), {}},
                                 .names = {"Liberation Serif"}}));
        folder.Write("assets", file.Bytes());
        fonts[1] = GetStoredAsset<Font>("assets", kStoredFont);
    }
    ~TextStoriesTest() override { GetGraphicsCaps().m_MaxTextureSize = maxTextureSize; }

    /// The answer of a script when it hears that a font's letters lie elsewhere.
    static inline std::function<void()> s_Answer;
    static void AnswerOnce()
    {
        if (const auto answer = std::exchange(s_Answer, nullptr))
            answer();
    }

    static void SetFont(TextMesh& text, Font& font)
    {
        text.GetGameObject().GetComponent<MeshRenderer>()->SetMaterial(font.GetDefaultMaterial().GetInstanceID(), 0);
        text.SetFont(&font); // scripts may hear of its letters, and set another one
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
        RestoreLostTexts(); // as each frame does
        RenderFrame();
        return window.GetPicture();
    }
    std::string FindDifference()
    {
        s_Answer = nullptr;
        constexpr size_t kRounded = 30; // letters lie elsewhere in the texture
        const Picture seen = Look();
        const auto isSame = [&] { return seen.CountDifferences(Look()) <= kRounded; };
        if (std::string fault =
                FindWhatVanishes(*FindGameObject("Eye").GetComponent<Camera>(), seen, [&] { return Look(); });
            !fault.empty())
            return fault;
        if (std::string fault = FindPipelineDifference(seen, window); !fault.empty())
            return fault;
        for (TextMesh*& text : texts)
        {
            GameObject& original = text->GetGameObject();
            text = CloneObject(original)->GetComponent<TextMesh>();
            DestroyObjectHighLevel(&original);
        }
        if (!isSame())
            return "the clones look different";
        for (const PPtr<Font>& font : fonts)
            font->GetImpl().ResetCachedTexture();
        RebuildTextsOfFonts();
        return isSame() ? "" : "they look different when the fonts begin anew";
    }

    const uint32_t maxTextureSize = GetGraphicsCaps().m_MaxTextureSize;
    PPtr<Font> fonts[2] = {&MakeFont()};
    TextMesh* texts[3];
    double time = 0;
};

/// A setting that scripts may change. Its values go up to 8.
struct TextChange
{
    const char* name;
    void (*apply)(TextMesh& text, int value);
};
constexpr TextChange kChanges[] = {
    {"text", [](TextMesh& text, int value) { text.SetText(kTexts[value % std::size(kTexts)]); }},
    {"size", [](TextMesh& text, int value) { text.SetFontSize(kSizes[value % std::size(kSizes)]); }},
    {"style", [](TextMesh& text, int value) { text.SetFontStyle(value % 4); }},
    {"anchor", [](TextMesh& text, int value) { text.SetAnchor(value); }},
    {"alignment", [](TextMesh& text, int value) { text.SetAlignment(value % 3); }},
    {"character size", [](TextMesh& text, int value) { text.SetCharacterSize(5.0F * float(value % 6)); }},
    // Not 0: these fonts don't tell how deep their letters go, so that the last line has no room for other lines'
    // tails.
    {"line spacing", [](TextMesh& text, int value) { text.SetLineSpacing(0.5F * float(value % 5 + 1)); }},
    {"tab", [](TextMesh& text, int value) { text.SetTabSize(float(value)); }},
    {"colour",
     [](TextMesh& text, int value) {
         text.SetColor({uint8_t(value * 30), 255, 0, 255});
     }},
    {"markup", [](TextMesh& text, int value) { text.SetRichText(value % 2 == 0); }},
    {"depth", [](TextMesh& text, int value) { text.SetOffsetZ(float(value)); }},
    {"width",
     [](TextMesh& text, int value) {
         text.GetTransform().SetLocalScale({float(value % 4 - 1), 1, 1});
     }},
    {"object's switch", [](TextMesh& text, int value) { text.GetGameObject().SetActive(value % 2 == 0); }},
    {"renderer's switch",
     [](TextMesh& text, int value) { text.GetGameObject().GetComponent<MeshRenderer>()->SetEnabled(value % 2 == 0); }}};

void TextStoriesTest::Change(ToldStory& story)
{
    const int index = story.Pick(3), value = story.Pick(9);
    TextMesh& text = *texts[index];
    Font& font = *(Font*)fonts[value % 2];
    switch (story.Pick(11))
    {
    case 0:
        return SeeFrame(
            story, [this] { Look(); }, [&] { Change(story); });
    case 1:
        story.Tell("a script asks font %d for letters of size %d", value % 2, 20 * value);
        Cache(font, "The quick brown fox jumps over the lazy dog", 20 * value, story.Pick(4));
        return;
    case 2:
        story.Tell("font of %d: %d", index, value % 2);
        return SetFont(text, font);
    case 3:
    {
        const int32_t id = kStoredTexture + story.Pick(3);
        story.Tell("the stored %s is unloaded", kStoredNames[id]);
        return UnloadAsset(GetStoredAsset("assets", id));
    }
    case 4:
        story.Tell("a script waits for the next new texture of a font");
        s_Answer = [this, &story]
        {
            story.Tell("it comes:");
            Change(story);
        };
        return;
    default:
        const TextChange& change = story.Pick(kChanges);
        story.Tell("%s of %d: %d", change.name, index, value);
        change.apply(text, value);
    }
}

TEST_F(TextStoriesTest, LookAsIfBuiltAnew)
{
    TellStoriesOf(*this, {.count = 100, .length = 15});
}
} // namespace
