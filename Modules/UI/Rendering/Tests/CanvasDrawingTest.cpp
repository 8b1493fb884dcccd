#include "GameData/Canvas.h"
#include "GameData/Scene.h"
#include "Modules/UI/Tests/CanvasScene.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/PlayerLoop/FrameRendering.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Sprites/Sprite.h"
#include "Tests/Support/FakeModules.h"

#include <random>

namespace
{
constexpr ColorRGBAf kRed(1, 0.2F, 0.2F, 1), kGreen(0.2F, 0.8F, 0.2F, 1), kBlue(0.3F, 0.4F, 1, 1), kWhite(1, 1, 1, 1);

struct CanvasDrawingTest : testing::Test, CanvasScene
{
    static Texture2D& MakeTexture(ColorRGBA32 a, ColorRGBA32 b)
    {
        Texture2D& texture = *Texture2D::Create();
        const ColorRGBA32 pixels[] = {a, b, b, a};
        texture.InitTexture(2, 2, kTextureFormatRGBA32);
        texture.SetFilterMode(kTexFilterPoint);
        texture.SetAllPixels32(0, pixels, 4);
        texture.Apply();
        return texture;
    }
    static Canvas& MakeOverlay(const char* name)
    {
        Canvas& canvas = MakeCanvas(name);
        canvas.SetRenderMode(Canvas::kScreenSpaceOverlay);
        return canvas;
    }

    /// Makes a camera that sees a canvas in the world, which lets half of the light through.
    Camera& MakeCameraBeforePane()
    {
        Camera& camera = *Make("camera", {"Transform", "Camera"}).GetComponent<Camera>();
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor(ColorRGBAf(0, 0.5F, 0, 1));
        Canvas& canvas = MakeCanvas("canvas");
        canvas.SetRenderMode(Canvas::kWorldSpace);
        canvas.GetTransform().SetPosition(Vector3f(0, 0, 10));
        MakeImage(canvas, {0, 0}, {50, 50}, ColorRGBAf(1, 1, 1, 0.5F));
        return camera;
    }
};
} // namespace

TEST_F(CanvasDrawingTest, BatchesLookLikeSingleDraws)
{
    std::mt19937 random(3);
    const auto pick = [&](float from, float to) { return std::uniform_real_distribution<float>(from, to)(random); };
    Texture2D* const textures[] = {nullptr, &MakeTexture(ColorRGBA32(255, 255, 255, 255), ColorRGBA32(90, 90, 90, 255)),
                                   &MakeTexture(ColorRGBA32(255, 160, 40, 255), ColorRGBA32(0, 0, 0, 0))};
    Canvas& root = MakeOverlay("root");
    Canvas* canvas = &root;
    std::vector<CanvasRenderer*> images;
    for (int i = 0; i < 90; ++i)
    {
        if (i == 30 || i == 60) // within the root, and within that one
            canvas = &MakeCanvas("nested", canvas);
        images.push_back(&MakeImage(i % 7 == 0 ? root : *canvas, {pick(-95, 95), pick(-45, 45)},
                                    {pick(5, 40), pick(5, 40)}, ColorRGBAf(pick(0, 1), pick(0, 1), pick(0, 1), 1),
                                    textures[random() % 3]));
    }
    RenderAll();
    EXPECT_TRUE(window.Shows("Images"));
    const size_t drawCount = root.GetBatchData().output.usedSubBatchCount;

    // What leaves the plane of its canvas is drawn by itself, where it stands.
    for (CanvasRenderer* image : images)
    {
        const Vector3f place = image->GetTransform().GetLocalPosition();
        image->GetTransform().SetLocalPosition(Vector3f(place.x, place.y, 1));
    }
    RenderAll();
    EXPECT_TRUE(window.Shows("Images"));
    EXPECT_LT(drawCount, root.GetBatchData().output.usedSubBatchCount);
}

/// There are so many that several threads put them together.
TEST_F(CanvasDrawingTest, ThousandsOfImagesKeepTheirPlaces)
{
    const ColorRGBA32 white(255, 255, 255, 255);
    Texture2D* const textures[] = {&MakeTexture(white, white), &MakeTexture(white, white)};
    constexpr int kColumns = 50, kRows = 50, kWidth = 200 / kColumns, kHeight = 100 / kRows;
    const Canvas& canvas = MakeOverlay("mosaic");
    std::vector<CanvasRenderer*> images;
    for (int i = 0; i < kColumns * kRows; ++i)
    {
        const int x = i % kColumns, y = i / kColumns;
        const Vector2f place(float(x * kWidth) - 98, float(y * kHeight) - 49);
        images.push_back(&MakeImage(canvas, place, Vector2f(kWidth, kHeight), ColorRGBAf(ColorRGBA32(5 * x, 5 * y, 99)),
                                    textures[i % 2]));
    }
    const auto expectImage = [&](int place, int image)
    {
        ASSERT_EQ(window.GetPixel(place % kColumns * kWidth + 1, place / kColumns * kHeight),
                  (OffscreenDevice::Pixel{5 * (image % kColumns), 5 * (image / kColumns), 99, 255}))
            << image;
    };
    RenderAll();
    for (int i = 0; i < kColumns * kRows; ++i)
        expectImage(i, i);

    // Two change places. All others stay, and are not put together again.
    constexpr int kFirst = 123, kSecond = 2345;
    const auto getTransform = [&](int image) { return images[size_t(image)]->GetGameObject().GetTransform(); };
    const Vector3f place = getTransform(kFirst)->GetLocalPosition();
    getTransform(kFirst)->SetLocalPosition(getTransform(kSecond)->GetLocalPosition());
    getTransform(kSecond)->SetLocalPosition(place);
    RenderAll();
    for (int i = 0; i < kColumns * kRows; ++i)
        expectImage(i, i == kFirst ? kSecond : i == kSecond ? kFirst : i);
}

TEST_F(CanvasDrawingTest, ThingsMoveFromOneCanvasToAnother)
{
    using Pixel = OffscreenDevice::Pixel;
    Canvas& to = MakeOverlay("to"); // which collects its renderers first
    Canvas& from = MakeOverlay("from");
    Canvas& holder = MakeCanvas("holder", &to);
    MakeImage(to, {-80, 0}, {10, 10}, ColorRGBAf(1, 1, 1, 1));
    Canvas& panel = MakeCanvas("panel", &from);
    CanvasRenderer& image = MakeImage(panel, {0, 0}, {10, 10}, ColorRGBAf(1, 0, 0, 1));
    const auto move = [&](const Component& what, Canvas& where)
    {
        what.GetTransform().SetParent(&where.GetTransform(), Transform::kKeepLocalPose);
        RenderAll();
    };
    RenderAll();
    move(panel, holder); // where nothing was
    EXPECT_EQ(window.GetPixel(100, 50), (Pixel{255, 0, 0, 255}));
    move(image, to);
    image.SetColor(ColorRGBAf(0, 1, 0, 1));
    RenderAll();
    EXPECT_EQ(window.GetPixel(100, 50), (Pixel{0, 255, 0, 255}));

    move(image, panel);
    panel.SetEnabled(false);
    RenderAll();
    EXPECT_EQ(window.GetPixel(100, 50), (Pixel{0, 0, 0, 255}));
    DestroyObjectImmediate(&panel); // the holder draws it now
    RenderAll();
    EXPECT_EQ(window.GetPixel(100, 50), (Pixel{0, 255, 0, 255}));

    // It gets a canvas of its own while it is off, and that is off when it comes back.
    image.GetGameObject().SetActive(false);
    RenderAll();
    static_cast<Canvas*>(AddComponentByName(image.GetGameObject(), "Canvas"))->SetEnabled(false);
    image.GetGameObject().SetActive(true);
    RenderAll();
    EXPECT_EQ(window.GetPixel(100, 50), (Pixel{0, 0, 0, 255}));
}

TEST_F(CanvasDrawingTest, DrawsOverlaysInTheirOrder)
{
    Canvas& front = MakeOverlay("front");
    Canvas& back = MakeOverlay("back");
    front.SetSortingOrder(1);
    MakeImage(front, {-60, 20}, {50, 40}, kRed);
    CanvasRenderer& clipped = MakeImage(back, {-40, 0}, {50, 40}, kGreen);
    clipped.EnableRectClipping(Rectf(-60, -15, 35, 30)); // in the canvas
    MakeImage(back, {-40, -35}, {50, 20}, kGreen);

    // A mask that ends behind what is below it
    CanvasRenderer& mask = MakeImage(back, {40, 0}, {60, 60}, kBlue);
    mask.SetHasPopInstruction(true);
    mask.SetMaterialCount(1, CanvasRenderer::kPopMaterials);
    mask.SetMaterial(Canvas::GetDefaultMaterial(), 0, CanvasRenderer::kPopMaterials);
    mask.SetColor(ColorRGBAf(0.3F, 0.4F, 1, 0.5F));
    CanvasRenderer& inside = MakeImage(mask, {0, 0}, {30, 30}, kWhite);

    // Groups fade, and hide
    GameObject& group = Make("group", {"RectTransform", "CanvasGroup"}, &back);
    MakeImage(*group.GetTransform(), {85, 30}, {20, 20}, kWhite);
    group.GetComponent<CanvasGroup>()->SetAlpha(0.5F);
    RenderAll();
    EXPECT_TRUE(window.Shows("Overlays"));
    EXPECT_EQ(mask.GetAbsoluteDepth(), 2);
    EXPECT_EQ(inside.GetAbsoluteDepth(), 3);

    // What changes is seen in the next frame; what is switched off or destroyed no more.
    front.SetEnabled(false);
    inside.GetGameObject().SetActive(false);
    clipped.DisableRectClipping();
    mask.SetCull(true);
    group.GetComponent<CanvasGroup>()->SetAlpha(0);
    RenderAll();
    EXPECT_TRUE(window.Shows("OverlaysChanged"));
}

TEST_F(CanvasDrawingTest, WithoutCameraNothingOfTheLastFrameIsSeen)
{
    CanvasRenderer& image = MakeImage(MakeOverlay("menu"), {-60, 0}, {40, 40}, kRed);
    const auto draw = [&]
    {
        GetCanvasManager()->UpdateCanvasesForRendering(false);
        window.Activate();
        PresentAfterDraw(); // the last frame
        RenderDisplay(0);
        return std::pair(window.GetPixel(40, 50)[0], window.GetPixel(160, 50)[0]);
    };
    draw(); // with the first and last frame of the splash screen
    EXPECT_EQ(draw(), std::pair(255, 0));
    image.GetTransform().SetLocalPosition(Vector3f(60, 0, 0));
    EXPECT_EQ(draw(), std::pair(0, 255));

    // Nor beside one
    Camera& camera = *CreateActiveGameObjectWithComponents("eye", {"Transform", "Camera"})->GetComponent<Camera>();
    camera.SetClearFlags(kCameraClearSolidColor);
    camera.SetBackgroundColor(ColorRGBAf(0, 1, 0, 1));
    camera.SetNormalizedViewportRect(Rectf(0, 0, 0.5F, 1));
    draw();
    image.GetGameObject().SetActive(false);
    EXPECT_EQ(draw(), std::pair(0, 0));

    // Also in the frame in which one gets smaller
    camera.SetBackgroundColor(kRed);
    camera.SetNormalizedViewportRect(Rectf(0, 0, 1, 1));
    EXPECT_EQ(draw(), std::pair(255, 255));
    camera.SetNormalizedViewportRect(Rectf(0, 0, 0.5F, 1));
    EXPECT_EQ(draw(), std::pair(255, 0));
}

TEST_F(CanvasDrawingTest, MasksCutWhatIsInThem)
{
    constexpr float kEqual = 3, kReplace = 2;
    const auto makeMaterial = [](float stencil, float comparison, float operation)
    {
        Material& material = *Material::CreateMaterial(*Canvas::GetDefaultMaterial()->GetShader(), 0);
        material.SetFloat(FastPropertyName("_Stencil"), stencil);
        material.SetFloat(FastPropertyName("_StencilComp"), comparison);
        material.SetFloat(FastPropertyName("_StencilOp"), operation);
        return PPtr<Material>(&material);
    };
    constexpr float kAlways = 8, kKeep = 0;
    Canvas& canvas = MakeOverlay("canvas");
    CanvasRenderer& mask = MakeImage(canvas, {0, 0}, {40, 40}, kBlue);
    mask.SetMaterial(makeMaterial(1, kAlways, kReplace), 0);
    mask.SetHasPopInstruction(true);
    mask.SetMaterialCount(1, CanvasRenderer::kPopMaterials);
    mask.SetMaterial(makeMaterial(0, kAlways, kReplace), 0, CanvasRenderer::kPopMaterials);
    mask.SetColor(ColorRGBAf(0.3F, 0.4F, 1, 0.01F)); // hardly seen, but there
    for (const Component* parent : {static_cast<Component*>(&mask), static_cast<Component*>(&canvas)})
        MakeImage(*parent, {parent == &mask ? 20.0F : -20.0F, 0}, {40, 20}, kGreen)
            .SetMaterial(makeMaterial(1, kEqual, kKeep), 0);
    RenderAll();
    EXPECT_GT(window.GetPixel(110, 50)[1], 200);
    EXPECT_EQ(window.GetPixel(130, 50)[1], 0); // beside the mask
    EXPECT_LT(window.GetPixel(90, 50)[1], 10); // behind its end
}

TEST_F(CanvasDrawingTest, TheSpaceOfVertexColorsMakesNoDifference)
{
    GetPlayerSettings().m_ActiveColorSpace = kLinearColorSpace;
    Material& material = *Material::CreateMaterial(AddEngineShader("UIDefault"), 0); // which has linear colours now
    Canvas& canvas = MakeOverlay("canvas");
    MakeImage(canvas, {0, 0}, {20, 20}, ColorRGBAf(0.5F, 0.2F, 1, 1)).SetMaterial(PPtr<Material>(&material), 0);
    RenderAll();
    const OffscreenDevice::Pixel pixel = window.GetPixel(100, 50);
    EXPECT_EQ(pixel[0], 55);
    canvas.SetVertexColorAlwaysGammaSpace(true);
    RenderAll();
    EXPECT_EQ(window.GetPixel(100, 50), pixel);
}

TEST_F(CanvasDrawingTest, StandsAmongOtherThings)
{
    Camera& camera = *Make("camera", {"Transform", "Camera"}).GetComponent<Camera>();
    camera.SetOrthographic(true);
    camera.SetOrthographicSize(5); // a unit is ten pixels
    camera.SetClearFlags(kCameraClearSolidColor);
    camera.SetBackgroundColor(ColorRGBAf(0.2F, 0.2F, 0.2F, 1));

    Canvas& hud = MakeCanvas("hud");
    hud.SetRenderMode(Canvas::kScreenSpaceCamera);
    hud.SetPlaneDistance(10);
    hud.SetWorldCamera(&camera);
    MakeImage(hud, {-50, 0}, {60, 40}, kGreen); // in pixels
    MakeImage(hud, {-40, 10}, {60, 40}, kBlue);

    Canvas& sign = MakeCanvas("sign"); // in the world, behind it
    sign.GetTransform().SetPosition(Vector3f(0, 0, 20));
    MakeImage(sign, {-2, 2}, {8, 4}, kRed);
    Canvas& label = MakeCanvas("label", &sign);
    MakeImage(label, {2, 2}, {4, 2}, kWhite);
    RenderAll();
    EXPECT_TRUE(window.Shows("Cameras"));

    sign.SetSortingOrder(1); // counts more than the distance
    RenderAll();
    EXPECT_TRUE(window.Shows("CamerasSorted"));
}

/// Before a camera, batches that follow each other share a pass.
TEST_F(CanvasDrawingTest, ImagesWithoutTextureStayWhiteBehindOthers)
{
    Camera& camera = *Make("camera", {"Transform", "Camera"}).GetComponent<Camera>();
    camera.SetOrthographic(true);
    camera.SetOrthographicSize(50);
    camera.SetClearFlags(kCameraClearSolidColor);
    for (const float x : {-50.0F, 50.0F})
    {
        Canvas& bubble = MakeCanvas("bubble");
        bubble.GetTransform().SetPosition(Vector3f(x, 0, 10));
        MakeImage(bubble, {0, 0}, {80, 80}, kWhite);
        MakeImage(bubble, {0, 0}, {60, 60}, kWhite, &MakeTexture({255, 0, 0, 255}, {255, 0, 0, 255}));
        MakeImage(bubble, {0, 0}, {20, 20}, kWhite);
    }
    RenderAll();
    const OffscreenDevice::Pixel white = {255, 255, 255, 255}, red = {255, 0, 0, 255};
    for (const int x : {50, 150})
        EXPECT_EQ((std::array{window.GetPixel(x, 15), window.GetPixel(x, 30), window.GetPixel(x, 50)}),
                  (std::array{white, red, white}));
}

/// This also holds on a canvas that nothing else changes.
/// A draw has room for some 16,000 letters.
TEST_F(CanvasDrawingTest, LongTextsAreSeenToTheirEnd)
{
    constexpr uint32_t kWidth = 200, kHeight = 100, kCount = kWidth * kHeight;
    std::vector<Vector3f> corners;
    std::vector<ColorRGBA32> colors;
    std::vector<uint32_t> indices;
    for (uint32_t i = 0; i < kCount; ++i) // each letter is a pixel
    {
        const float x = float(i % kWidth) - kWidth / 2.0F, y = float(i / kWidth) - kHeight / 2.0F;
        corners.insert(corners.end(), {{x, y, 0}, {x, y + 1, 0}, {x + 1, y + 1, 0}, {x + 1, y, 0}});
        colors.insert(colors.end(), 4, ColorRGBA32(uint8_t(i % kWidth), uint8_t(i / kWidth), 99, 255));
        for (const uint32_t corner : {0, 1, 2, 0, 2, 3})
            indices.push_back(i * 4 + corner);
    }
    CanvasRenderer& text = MakeImage(MakeOverlay("credits"), {0, 0}, {1, 1}, kWhite);
    Mesh& mesh = *Mesh::Create();
    mesh.SetIndexFormat(kMeshIndices32);
    mesh.SetVertices(corners.data(), corners.size());
    mesh.SetColors32(colors.data(), colors.size());
    mesh.SetIndices(indices.data(), indices.size(), 0, kPrimitiveTriangles);
    text.SetMesh(&mesh);
    RenderAll();
    for (uint32_t i = 0; i < kCount; ++i)
        ASSERT_EQ(window.GetPixel(int(i % kWidth), int(i / kWidth)),
                  (OffscreenDevice::Pixel{int(i % kWidth), int(i / kWidth), 99, 255}))
            << i;

    indices.back() = 0; // connects the last letter with the first
    mesh.SetIndices(indices.data(), indices.size(), 0, kPrimitiveTriangles);
    text.SetMesh(&mesh);
    EXPECT_THAT(log.TakeText(), testing::HasSubstr("has triangles that connect more than 65535 vertices"));
}

TEST_F(CanvasDrawingTest, ImagesAreWhiteOnceTheirTextureIsDestroyed)
{
    Canvas& canvas = MakeOverlay("album");
    Texture2D& blue = MakeTexture({0, 0, 255, 255}, {0, 0, 255, 255});
    MakeImage(canvas, {-50, 0}, {80, 80}, kWhite, &MakeTexture({255, 0, 0, 255}, {255, 0, 0, 255}));
    MakeImage(canvas, {50, 0}, {80, 80}, kWhite, &blue);
    RenderAll();
    EXPECT_EQ(window.GetPixel(150, 50), (OffscreenDevice::Pixel{0, 0, 255, 255}));
    DestroyObjectHighLevel(&blue);
    RenderAll();
    EXPECT_EQ(window.GetPixel(50, 50), (OffscreenDevice::Pixel{255, 0, 0, 255}));
    EXPECT_EQ(window.GetPixel(150, 50), (OffscreenDevice::Pixel{255, 255, 255, 255}));
}

/// Also where its edges lie in the middle of pixels, as they often do on scaled canvases.
TEST_F(CanvasDrawingTest, NothingShowsOfWhatLiesBesideAnIconInItsTexture)
{
    constexpr int kIcon = 8, kSide = 5 * kIcon;
    Texture2D& sheet = *Texture2D::Create();
    sheet.InitTexture(kSide, kSide, kTextureFormatRGBA32);
    sheet.SetFilterMode(kTexFilterPoint);
    dynamic_array<ColorRGBA32> pixels;
    for (int i = 0; i < kSide * kSide; ++i)
        pixels.push_back((i % kSide / kIcon + i / kSide / kIcon) % 2 != 0 ? ColorRGBA32(255, 0, 0, 255)
                                                                          : ColorRGBA32(255, 255, 255, 255));
    sheet.SetAllPixels32(0, pixels.data(), pixels.size());
    sheet.Apply();

    Canvas& canvas = MakeOverlay("bag");
    for (int i = 0; i < 25; i += 2) // the white ones
    {
        Sprite& icon = *CreateEngineObject<Sprite>();
        const Vector2f corner(float(i % 5 * kIcon), float(i / 5 * kIcon));
        icon.Initialize({.texture = &sheet, .rect = Rectf(corner.x, corner.y, kIcon, kIcon)});
        const Vector2f place(corner.x * 2 - 32 + float(i % 4), corner.y * 1.25F - 20);
        for (const Vector4f& uvs : {icon.GetOuterUVs(), icon.GetInnerUVs()})
            Paint(MakeImage(canvas, place, {kIcon, kIcon}, kWhite), {kIcon, kIcon}, kWhite, &sheet, uvs);
    }
    for (const float scale : {1.0F, 1.25F, 4.0F / 3, 1.5F})
    {
        canvas.SetScaleFactor(scale);
        RenderAll();
        const Picture seen = window.GetPicture();
        size_t redCount = 0;
        for (size_t pixel = 0; pixel < seen.rows.size(); pixel += 4)
            redCount += seen.rows[pixel] != 0 && seen.rows[pixel + 1] == 0;
        EXPECT_EQ(redCount, 0U) << scale;
    }
}

/// Also where they lie in the middle of pixels.
TEST_F(CanvasDrawingTest, TheEdgesOfAListStayWhereTheyAreWhileItScrolls)
{
    Canvas& canvas = MakeOverlay("list");
    std::vector<CanvasRenderer*> lines;
    for (int i = 0; i < 8; ++i)
    {
        lines.push_back(&MakeImage(canvas, {0, 0}, {60, 14}, kWhite));
        lines.back()->EnableRectClipping({-20.5F, -19.5F, 40, 40});
    }
    Picture first;
    for (int step = 0; step < 12; ++step)
    {
        for (size_t i = 0; i < lines.size(); ++i)
            lines[i]->GetTransform().SetLocalPosition(
                {0.21F * float(step) - 2, 14 * (float(i) - 4) + 0.37F * float(step), 0});
        RenderAll();
        const Picture seen = window.GetPicture();
        if (step == 0)
            first = seen;
        EXPECT_TRUE(seen.rows == first.rows) << step;
    }
}

/// 100 is the usual distance of canvases, and as usual for the end of what cameras see.
TEST_F(CanvasDrawingTest, IsSeenExactlyWhereItsCamerasViewEnds)
{
    Camera& camera = *Make("camera", {"Transform", "Camera"}).GetComponent<Camera>();
    camera.SetClearFlags(kCameraClearSolidColor);
    camera.SetFar(100);
    Canvas& canvas = MakeCanvas("canvas");
    canvas.SetRenderMode(Canvas::kScreenSpaceCamera);
    canvas.SetWorldCamera(&camera);
    MakeImage(canvas, {0, 0}, {198, 98}, kWhite);
    for (int i = 0; i < 12; ++i)
    {
        const float step = float(i);
        camera.SetOrthographic(i % 2 != 0);
        camera.GetTransform().SetPosition({step * 7.3F, step * 1.7F, step * -3.1F});
        camera.GetTransform().SetRotation(EulerToQuaternion({step * 0.13F, step * 0.7F, 0}));
        RenderAll();
        for (const int x : {3, 100, 196})
            for (const int y : {3, 96})
                EXPECT_EQ(window.GetPixel(x, y)[0], 255) << i << " " << x << " " << y;
    }
}

/// Games hide their menus so.
TEST_F(CanvasDrawingTest, ACanvasThatHasFadedOutTakesAllWithIt)
{
    Canvas& canvas = MakeOverlay("menu");
    auto& all = *static_cast<CanvasGroup*>(AddComponentByName(canvas.GetGameObject(), "CanvasGroup"));
    CanvasGroup& back = *Make("back", {"RectTransform", "CanvasGroup"}, &canvas).GetComponent<CanvasGroup>();
    MakeImage(canvas, {-50, 0}, {50, 50}, ColorRGBAf(1, 0, 0, 1));
    MakeImage(back, {50, 0}, {50, 50}, ColorRGBAf(0, 1, 0, 1));
    back.SetIgnoreParentGroups(true);
    for (const float alpha : {0.0F, 0.2F, 0.0F, 1.0F})
    {
        all.SetAlpha(alpha);
        RenderAll();
        EXPECT_NEAR(window.GetPixel(50, 50)[0], alpha * 255, 1);
        EXPECT_EQ(window.GetPixel(150, 50)[1], alpha > 0 ? 255 : 0) << "it ignores the group while that fades";
    }
}

/// The textures of fonts grow, and outlines count in texels. Texts make their meshes anew only then.
TEST_F(CanvasDrawingTest, ShadersKnowHowFarATextureHasGrown)
{
    Texture2D& letters = MakeTexture({255, 0, 0, 255}, {255, 0, 0, 255});
    CanvasRenderer& text = MakeImage(MakeOverlay("sign"), {0, 0}, {80, 80}, kWhite, &letters);
    Material* const outline =
        Material::CreateMaterial(AddShaderFile("Modules/UI/Rendering/Tests/TextureWidth.shader"), 0);
    text.SetMaterial(outline, 0);
    for (const int width : {64, 128})
    {
        letters.InitTexture(width, 32, kTextureFormatARGB32);
        letters.Apply();
        text.SetMesh(text.GetMesh());
        RenderAll();
        EXPECT_EQ(window.GetPixel(100, 50)[0], width);
    }

    text.SetTexture(nullptr);
    for (const int width : {32, 16})
    {
        Texture2D& shine = *Texture2D::Create();
        shine.InitTexture(width, 16, kTextureFormatARGB32);
        shine.Apply();
        outline->SetTexture(FastPropertyName("_MainTex"), &shine);
        RenderAll();
        EXPECT_EQ(window.GetPixel(100, 50)[0], width) << "of the material's texture";
    }
}

TEST_F(CanvasDrawingTest, LensesOverTheScreenSeeAllOfIt)
{
    const auto addCamera = [](const Rectf& part, float depth, const ColorRGBAf& background)
    {
        Camera& camera = *Make("camera", {"Transform", "Camera"}).GetComponent<Camera>();
        camera.SetNormalizedViewportRect(part);
        camera.SetDepth(depth);
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor(background);
    };
    addCamera({0, 0, 1, 1}, 0, kGreen);
    addCamera({0.75F, 0.75F, 0.25F, 0.25F}, 1, kRed); // a map
    CanvasRenderer& lens = MakeImage(MakeOverlay("menu"), {0, 0}, {80, 80}, kWhite);
    lens.SetMaterial(Material::CreateMaterial(AddShaderFile("Modules/UI/Rendering/Tests/Lens.shader"), 0), 0);
    RenderAll();
    EXPECT_EQ(window.GetPixel(100, 50), (OffscreenDevice::Pixel{51, 204, 51, 255}));
}

TEST_F(CanvasDrawingTest, SurvivesWhatGamesDo)
{
    std::mt19937 random(7);
    Canvas& root = MakeOverlay("root");
    std::vector<PPtr<CanvasRenderer>> images;
    std::vector<PPtr<Canvas>> canvases = {&root};
    const float kStrange[] = {NAN, INFINITY, -INFINITY, 1e30F, 0, 3};
    for (int step = 0; step < 600; ++step)
    {
        Canvas* const canvas = canvases[random() % canvases.size()];
        CanvasRenderer* const image = images.empty() ? nullptr : images[random() % images.size()];
        if (!image || !canvas || random() % 4 == 0)
        {
            images.push_back(&MakeImage(canvas ? *canvas : root, {0, 0}, {20, 20}, kWhite));
            continue;
        }
        switch (random() % 11)
        {
        case 0:
            DestroyObjectImmediate(&image->GetGameObject());
            break;
        case 1:
            image->GetGameObject().SetActive(random() % 2);
            break;
        case 2:
            image->GetTransform().SetParent(&canvas->GetTransform());
            break;
        case 3:
            image->GetTransform().SetLocalPosition(Vector3f(kStrange[random() % 6], kStrange[random() % 6], 0));
            break;
        case 4:
            image->SetMesh(random() % 2 ? image->GetMesh() : nullptr);
            break;
        case 5:
            image->SetHasPopInstruction(random() % 2);
            image->SetCull(random() % 2);
            break;
        case 6:
            canvases.push_back(&MakeCanvas("nested", canvas));
            break;
        case 7:
            canvas->SetOverrideSorting(random() % 2);
            canvas->SetEnabled(canvas == &root || random() % 3 != 0);
            break;
        case 8:
            if (canvas != &root)
                DestroyObjectImmediate(canvas);
            break;
        case 9:
            image->EnableRectClipping(Rectf(-9, kStrange[random() % 6], 20, 20));
            image->SetClippingSoftness({kStrange[random() % 6], 0});
            break;
        default:
            RenderAll();
        }
    }
    RenderAll();
}

TEST_F(CanvasDrawingTest, ComesWithItsSceneAndAsAClone)
{
    using namespace GameData;
    SerializedFile scene;
    const auto addCanvas = [&](const GameObjectRef& parent, int16_t order)
    {
        const GameObjectRef owner = AddGameObject(scene, "canvas", {.parent = parent, .rect = RectPlacement()});
        StoredObject canvas = GameData::Canvas();
        canvas["m_RenderMode"] = int32_t(::Canvas::kScreenSpaceOverlay);
        canvas["m_SortingOrder"] = order;
        canvas["m_OverrideSorting"] = order != 0;
        AddBehaviour(scene, owner, std::move(canvas));
        return owner;
    };
    const GameObjectRef menu = addCanvas({}, 0);
    StoredObject group = GameData::CanvasGroup();
    group["m_Alpha"] = 0.5F;
    AddBehaviour(scene, menu, std::move(group));
    const auto addImage = [&](const GameObjectRef& parent, float x)
    {
        const GameObjectRef image =
            AddGameObject(scene, "image", {.parent = parent, .rect = RectPlacement{.anchoredPosition = {x, 0}}});
        AddComponent(scene, image, GameData::CanvasRenderer());
    };
    addImage(addCanvas(menu, 1), 0); // in front of its parent's
    addImage(menu, 20);
    LoadScene(scene);

    const auto find = [](const NativeTypeRecord& type)
    {
        dynamic_array<Object*> found;
        Object::FindObjectsOfType(type, found, true);
        return found;
    };
    const auto paintAll = [&]
    {
        RenderAll(); // here they find their canvas
        for (Object* object : find(::CanvasRenderer::GetClassType()))
        {
            auto& renderer = static_cast<::CanvasRenderer&>(*object);
            Paint(renderer, {40, 40}, renderer.GetCanvas()->GetSortingOrder() == 1 ? kRed : kGreen);
        }
        RenderAll();
    };
    paintAll();
    EXPECT_TRUE(window.Shows("Loaded"));

    for (Object* object : find(::Canvas::GetClassType()))
        if (auto& canvas = static_cast<::Canvas&>(*object); !canvas.GetParentCanvas())
        {
            CloneObject(canvas);
            DestroyObjectImmediate(&canvas.GetGameObject());
            break;
        }
    paintAll();
    EXPECT_TRUE(window.Shows("Loaded"));
}

TEST_F(CanvasDrawingTest, IsThereOnceWhenScriptsHaveTheCameraRender)
{
    Camera& camera = *Make("camera", {"Transform", "Camera"}).GetComponent<Camera>();
    camera.SetClearFlags(kCameraClearSolidColor);
    camera.SetBackgroundColor(ColorRGBAf(0, 0.5F, 0, 1));
    Canvas& canvas = MakeCanvas("canvas");
    canvas.SetRenderMode(Canvas::kScreenSpaceCamera);
    canvas.SetWorldCamera(&camera);
    MakeImage(canvas, {0, 0}, {50, 50}, ColorRGBAf(1, 1, 1, 0.5F));
    window.Activate();
    for (int i = 0; i < 2; ++i)
        camera.StandaloneRender(kRenderFlagSetRenderTarget, nullptr, "");
    EXPECT_NEAR(window.GetPixel(100, 50)[0], 128, 1);

    // Also between the moment when the frame's cameras get their canvases and the camera's own turn
    GetCanvasManager()->EmitCanvasGeometry();
    camera.StandaloneRender(kRenderFlagSetRenderTarget, nullptr, "");
    EXPECT_NEAR(window.GetPixel(100, 50)[0], 128, 1);
    GetRenderManager().RenderCameras(0);
    EXPECT_NEAR(window.GetPixel(100, 50)[0], 128, 1);
    RenderAll();
    EXPECT_NEAR(window.GetPixel(100, 50)[0], 128, 1);
}

TEST_F(CanvasDrawingTest, IsThereOnceOnEachSideOfACubeForAnEye)
{
    Camera& camera = MakeCameraBeforePane();
    RenderTexture& cube = *MakeObject<RenderTexture>();
    cube.SetWidth(8);
    cube.SetHeight(8);
    cube.SetDimension(kTexDimCube);
    constexpr int32_t kForward = 4;
    Image image(8, 8, kFormatRGBA8_UNorm);
    for (int i = 0; i < 2; ++i)
    {
        EXPECT_TRUE(camera.RenderToCubemap(&cube, 1 << kForward, kStereoEyeLeft));
        RenderTexture::SetActive(&cube, 0, kForward);
        ASSERT_TRUE(GetGfxDevice()->ReadbackImage(0, 0, 8, 8, image));
        EXPECT_NEAR(image.GetRowPtr(4)[16], 128, 1);
    }
    RenderTexture::SetActive(nullptr);
    RenderAll();
    EXPECT_NEAR(window.GetPixel(100, 50)[0], 128, 1);
}

TEST_F(CanvasDrawingTest, IsThereOnceInEachPassOfADisplay)
{
    struct TwoPasses : FakeVRDevice
    {
        bool IsDeviceActive() override { return true; }
        int32_t GetRenderPassCount() override { return 2; }
    } display;
    MakeCameraBeforePane();
    for (int frame = 0; frame < 2; ++frame)
    {
        RenderAll();
        EXPECT_NEAR(window.GetPixel(100, 50)[0], 128, 1);
    }
}
