#include "Modules/TextRendering/TextMesh.h"

#include "GameData/SceneComponents.h"
#include "GameData/Text.h"
#include "Modules/TextRendering/CachedText.h"
#include "Modules/TextRendering/Tests/TextSystem.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/SharedMeshRenderingData.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/ShowTexture.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

namespace
{
struct TextMeshTest : testing::Test, TextSystem
{
    TextMeshTest() : TextSystem(256, 128)
    {
        Camera& camera = Add<Camera>(MakeGameObject("Eye", {0, 0, -10}));
        camera.SetOrthographic(true);
        camera.SetOrthographicSize(32);
        camera.SetBackgroundColor({0.2F, 0.3F, 0.5F, 1});
        camera.SetClearFlags(kCameraClearSolidColor);
    }

    TextMesh& MakeText(const char* text, const Vector3f& place)
    {
        GameObject& gameObject = MakeGameObject(text, place);
        TextMesh& mesh = Add<TextMesh>(gameObject);
        mesh.SetFont(&font);
        mesh.SetCharacterSize(10);
        mesh.SetText(text);
        Add<MeshRenderer>(gameObject);
        return mesh;
    }

    Font& font = MakeFont();
};
} // namespace

TEST_F(TextMeshTest, StandsInTheScene)
{
    ExpectStoredAs(*MakeObject<TextMesh>(), GameData::AsComponent(GameData::TextMesh("", {})));

    TextMesh& sign = MakeText("The sign\n<i>can</i> be <color=#ffa028>read</color>", {-60, 28, 0});
    TextMesh& centered = MakeText("middle <b>center</b>", {0, -16, 0});
    centered.SetAnchor(4);
    centered.SetAlignment(kTextAlignCenter);
    centered.SetColor(ColorRGBA32(120, 255, 160, 255));
    RenderFrame();
    EXPECT_TRUE(window.Shows("TextMesh"));

    // The texture begins anew, and the letters lie elsewhere.
    EXPECT_TRUE(Cache(font, "HUGE", 200));
    RenderFrame();
    EXPECT_TRUE(window.Shows("TextMesh"));

    for (TextMesh* original : {&sign, &centered})
    {
        CloneObject(original->GetGameObject());
        DestroyObjectHighLevel(&original->GetGameObject());
    }
    RenderFrame();
    EXPECT_TRUE(window.Shows("TextMesh"));
}

TEST_F(TextMeshTest, SmoothedEdgesShowNothingOfOtherLetters)
{
    RenderTexture& smooth = *CreateEngineObject<RenderTexture>();
    smooth.SetRenderTextureDesc({.width = window.width, .height = window.height, .antiAliasing = 4});
    smooth.SetFilterMode(kTexFilterPoint);
    FindGameObject("Eye").GetComponent<Camera>()->SetTargetTexture(&smooth);
    const auto draw = [&](const char* lettersBefore)
    {
        constexpr int32_t kSize = 160; // ten texels for each pixel
        Font& ownFont = MakeFont();
        EXPECT_TRUE(Cache(ownFont, lettersBefore, kSize));
        TextMesh& sign = MakeText("HILL", {0, 0, 0});
        sign.SetFont(&ownFont);
        sign.SetFontSize(kSize);
        sign.SetCharacterSize(0.5F);
        sign.GetGameObject().GetComponent<MeshRenderer>()->SetMaterial(ownFont.GetDefaultMaterial().GetInstanceID(), 0);
        RenderFrame();
        DestroyObjectHighLevel(&sign.GetGameObject());
        RenderTexture::SetActive(nullptr);
        window.Activate();
        ShowTexture(smooth);
        return window.GetPicture();
    };
    EXPECT_EQ(draw("HIL").CountDifferences(draw("EFTHIL")), 0U);
}

TEST_F(TextMeshTest, ColorsAreThoseOfTheScreenInLinearGames)
{
    GetPlayerSettings().m_ActiveColorSpace = kLinearColorSpace;
    Font& linearFont = MakeFont(); // its material has linear colours
    TextMesh& block = MakeText("\u2588", {0, 0, 0});
    block.SetFont(&linearFont);
    block.GetGameObject().GetComponent<MeshRenderer>()->SetMaterial(linearFont.GetDefaultMaterial().GetInstanceID(), 0);
    block.SetAnchor(4);
    block.SetColor(ColorRGBA32(128, 128, 128, 255));
    RenderFrame();
    EXPECT_NEAR(window.GetPixel(128, 64)[0], 55, 1);
}

TEST_F(TextMeshTest, PicturesStayOpaqueBelowFaintLetters)
{
    TextMesh& block = MakeText("\u2588", {0, 0, 0});
    block.SetAnchor(4);
    block.SetColor(ColorRGBA32(255, 255, 255, 128));
    RenderFrame();
    const auto [red, green, blue, alpha] = window.GetPixel(128, 64);
    EXPECT_NEAR(red, 153, 2);
    EXPECT_EQ(alpha, 255);
}

TEST_F(TextMeshTest, TextsThatChangeHaveBuffersForIt)
{
    TextMesh& score = MakeText("Score 1", {-60, 0, 0});
    RenderFrame();
    score.SetText("Score 2");
    RenderFrame();
    const Mesh& mesh = *score.GetGameObject().GetComponent<MeshRenderer>()->GetSharedMesh();
    EXPECT_EQ(mesh.GetSharedMeshRenderingData().vertexBuffers[0]->GetDesc().mode, kGfxBufferModeDiscard);
}

TEST_F(TextMeshTest, TextsAreKeptWhileSomebodyAsks)
{
    const UTF16String text("Go <b>there</b>");
    TextRequest request = {
        .text = text.GetText(), .length = text.GetLength(), .font = &font, .richText = true, .keepFrames = 0};
    const CachedText* kept = GetCachedText(request);
    EXPECT_EQ(GetCachedText(request), kept);
    EXPECT_EQ(kept->GetVisibleText(0, 100), "Go there");
    EXPECT_EQ(kept->GetVisibleText(8, 2), " th");

    const Rectf rect(10, 20, 100, 100);
    const Vector2f place = kept->GetCursorPosition(rect, 6);
    EXPECT_EQ(kept->GetCursorIndex(rect, place + Vector2f(1, 3)), 6);
    EXPECT_EQ(kept->GetCursorPosition(rect, -3), kept->GetCursorPosition(rect, 0));
    EXPECT_EQ(kept->GetCursorIndex(rect, {500, 25}), int32_t(text.GetLength()));

    request.color = ColorRGBA32(255, 0, 0, 255);
    EXPECT_NE(GetCachedText(request), kept);
    request.anchor = 8;
    const CachedText* other = GetCachedText(request);
    request.anchor = TextRequest::kAnyAnchor;
    EXPECT_NE(GetCachedText(request), other) << "the older one will do";
    ExpireCachedTexts();
    EXPECT_EQ(GetCachedText(request)->GetRequest().anchor, 0) << "nothing goes within the frame";
    ClearCachedTexts();
}

TEST_F(TextMeshTest, TextsFollowTheLettersOfTheirSheet)
{
    Font& sheet = *MakeObject<Font>();
    ReadStored(sheet, GameData::Font({.characters = {{.index = 'A', .advance = 10}}}));
    sheet.AwakeFromLoad(kAwakeFromFile);
    TextMesh& sign = MakeText("AA", {0, 0, 0});
    sign.SetFont(&sheet);
    const auto getWidth = [&] { return sign.GetGameObject().GetComponent<MeshRenderer>()->GetLocalAABB().m_Extent.x; };
    const float width = getWidth();
    EXPECT_GT(width, 0);
    dynamic_array<CharacterInfo> letters = sheet.GetImpl().GetCharacterRects();
    letters[0].advance = 30;
    sheet.GetImpl().SetCharacterRects(letters);
    EXPECT_FLOAT_EQ(getWidth(), 3 * width);
}

struct NewTextMeshTest : testing::Test, ScriptingSystem
{
};

TEST_F(NewTextMeshTest, BringsItsRenderer)
{
    EXPECT_TRUE(CreateActiveGameObjectWithComponents("sign", {"TextMesh"})->GetComponent<MeshRenderer>());
}
