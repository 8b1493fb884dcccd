#include "Runtime/Sprites/Tests/SpriteScene.h"

#include "GameData/Sprite.h"
#include "GameData/Texture.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/Graphics/Lines/LineRenderer.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Sprites/PixelSnapSpacing.h"
#include "Runtime/Sprites/SpriteDataAccess.h"
#include "Runtime/Sprites/SpriteRendererGroup.h"
#include "Tests/Support/PipelinePictures.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/StoredObjects.h"

#include <algorithm>

namespace
{
struct SpritePicturesTest : testing::Test, SpriteScene
{
    /// An F on glass, with a red foot.
    Texture2D& letter = AddTexture(8, "        "
                                      " wwwwww "
                                      " ww     "
                                      " wwwww  "
                                      " ww     "
                                      " ww     "
                                      " rr     "
                                      "        ");
    /// Corners, edges and a chequered middle.
    Texture2D& frame = AddTexture(8, "rrggggrr"
                                     "rrggggrr"
                                     "bbwkwkbb"
                                     "bbkwkwbb"
                                     "bbwkwkbb"
                                     "bbkwkwbb"
                                     "rrggggrr"
                                     "rrggggrr");
};

TEST_F(SpritePicturesTest, FlippedTurnedColoredAndInOtherSizes)
{
    Sprite& sprite = AddSprite({.texture = &letter, .rect = Rectf(0, 0, 8, 8), .pixelsToUnits = 10});
    Show(sprite, {-1.5F, 1});
    Show(sprite, {-0.5F, 1}).SetFlipX(true);
    SpriteRenderer& mirrored = Show(sprite, {0.5F, 1});
    mirrored.SetFlipY(true);
    mirrored.GetTransform().SetLocalScale({-1, 1, 1});
    SpriteRenderer& turned = Show(sprite, {1.5F, 1});
    turned.GetTransform().SetRotation(EulerToQuaternion({0, 0, 0.5F}));
    turned.SetColor({1, 0.8F, 0, 0.6F});

    Sprite& bordered = AddSprite({.texture = &frame,
                                  .rect = Rectf(0, 0, 8, 8),
                                  .pivot = Vector2f(0, 0),
                                  .pixelsToUnits = 20,
                                  .border = Vector4f(2, 2, 2, 2)});
    const auto showSized = [&](const Vector2f& position, SpriteDrawMode mode, const Vector2f& size)
    {
        SpriteRenderer& renderer = Show(bordered, position);
        renderer.SetDrawMode(mode);
        renderer.GetTransform().SetLocalScale(Vector3f::kOne);
        renderer.SetSize(size);
        return &renderer;
    };
    Show(bordered, {-1.9F, 0});
    showSized({-1.3F, -0.1F}, kSpriteDrawSliced, {1, 0.6F});
    showSized({-0.1F, -0.1F}, kSpriteDrawTiled, {0.9F, 0.6F});
    showSized({1, -0.1F}, kSpriteDrawTiled, {0.9F, 0.6F})->SetTileMode(kSpriteTileAdaptive);
    showSized({-1.9F, -1.2F}, kSpriteDrawSliced, {0.1F, 0.8F}); // narrower than its borders
    showSized({-0.1F, -1.2F}, kSpriteDrawSliced, {-1, 0.5F});   // on the other side

    RenderFrame();
    EXPECT_TRUE(window.Shows("SpritesInAllSizes"));
    SeparateSprites();
    RenderFrame();
    EXPECT_TRUE(window.Shows("SpritesInAllSizes"));
    EXPECT_EQ(log.GetText(), "");
}

/// Also where edges lie in the middle of pixels, as in windows of an odd height.
TEST_F(SpritePicturesTest, NothingShowsOfWhatLiesBesideThemInTheTexture)
{
    Texture2D& page = AddTexture(4, "rrrr"
                                    "rwwr"
                                    "rwwr"
                                    "rrrr");
    Sprite& block = AddSprite({.texture = &page, .rect = Rectf(1, 1, 2, 2), .pixelsToUnits = 2});
    for (const float x : {-1.5F, -0.5F, 0.5F, 1.5F})
        Show(block, {x, 0.5F});
    SpriteRenderer& wall = Show(block, {0, -1});
    wall.SetDrawMode(kSpriteDrawTiled);
    wall.SetSize({4, 2});

    // From afar, a pixel has many texels.
    constexpr int kBrick = 64, kPage = kBrick + 2;
    std::string pixels(kPage * kPage, 'r');
    for (int row = 1; row <= kBrick; ++row)
        pixels.replace(size_t(row * kPage + 1), kBrick, kBrick, 'w');
    Sprite& brick = AddSprite(
        {.texture = &AddTexture(kPage, pixels), .rect = Rectf(1, 1, kBrick, kBrick), .pixelsToUnits = 5 * kBrick});
    SpriteRenderer& farWall = Show(brick, {0, 1.2F});
    farWall.SetDrawMode(kSpriteDrawTiled);
    farWall.SetSize({4, 0.4F});
    for (int i = 0; i < 16; ++i)
    {
        constexpr float kHalfPixel = 0.01F, kUnseen = kHalfPixel / 300; // devices take it for the middle
        camera->GetTransform().SetPosition(
            {float(2 * (i % 4) + 1) * kHalfPixel + kUnseen, float(2 * (i / 4) + 1) * kHalfPixel - kUnseen, -5});
        RenderFrame();
        const Picture seen = window.GetPicture();
        size_t redCount = 0;
        for (size_t pixel = 0; pixel < seen.rows.size(); pixel += 4)
            redCount += seen.rows[pixel + 1] == 0;
        EXPECT_EQ(redCount, 0U) << i;
    }
}

/// From so near, each rounding error is a gap.
TEST_F(SpritePicturesTest, FloorsOfSpritesHaveNoGaps)
{
    constexpr float kWidth = 0.48F;
    Sprite* planks[2]; // of two textures: they aren't drawn together
    for (Sprite*& plank : planks)
        plank = &AddSprite(
            {.texture = &AddTexture(48, std::string(48, 'w')), .rect = Rectf(0, 0, 48, 1), .pixelsToUnits = 100});
    camera->SetOrthographicSize(0.0003F);
    for (const SpriteDrawMode mode : {kSpriteDrawSimple, kSpriteDrawTiled})
        for (int i = 0; i < 20; ++i)
        {
            const float x = 300 + kWidth * float(i), y = float(mode);
            SpriteRenderer& renderer = Show(*planks[i / 3 % 2], {x, y});
            renderer.SetDrawMode(mode);
            if (mode == kSpriteDrawTiled)
                renderer.SetSize({kWidth, 0.01F});
            if (i == 0)
                continue;
            camera->GetTransform().SetPosition({x - kWidth / 2, y, -5});
            RenderFrame();
            const Picture seen = window.GetPicture();
            EXPECT_EQ(std::ranges::count(seen.rows, 255), seen.rows.size()) << mode << ' ' << i;
        }
}

/// Their corners often lie between two pixels, when a side has an odd number of them.
TEST_F(SpritePicturesTest, SpritesKeepTheirSizeWhenTheyAreMovedToWholePixels)
{
    constexpr int kSide = 13;
    constexpr float kPixel = 0.02F;
    Texture2D& white = AddTexture(kSide, std::string(kSide * kSide, 'w'));
    Sprite& tile = AddSprite({.texture = &white, .rect = Rectf(0, 0, kSide, kSide), .pixelsToUnits = 50});
    Material& snapping = *Material::CreateMaterial(*GetShaderNameRegistry().FindShader("Sprites/Default"), 0);
    snapping.EnableKeyword("PIXELSNAP_ON");
    for (int i = 0; i < 4; ++i)
        Show(tile, {(float(i) + 0.5F) * kSide * kPixel, 0.1F}).SetMaterial(snapping.GetInstanceID(), 0);
    const auto expectOneRow = [&](int step)
    {
        const Picture seen = window.GetPicture();
        size_t whiteCount = 0;
        for (size_t pixel = 0; pixel < seen.rows.size(); pixel += 4)
            whiteCount += uint8_t(seen.rows[pixel]) == 255;
        EXPECT_EQ(whiteCount, size_t(4 * kSide * kSide)) << step;
    };
    for (int i = 0; i < 12; ++i)
    {
        camera->GetTransform().SetPosition({float(i) * 7 * kPixel, float(i) * 3 * kPixel, -5});
        RenderFrame();
        expectOneRow(i);
    }

    // The same by the sprites' places
    SeparateSprites();
    camera->GetTransform().SetPosition({kAside, kAside, -5});
    SetPixelSnapSpacing(kPixel);
    RenderFrame();
    SetPixelSnapSpacing(0);
    expectOneRow(-1);
}

/// By rounding, the middle of this one is some millionths of a texel wide.
TEST_F(SpritePicturesTest, WhatLiesBetweenBordersThatMeetIsOfOneColor)
{
    Texture2D& page = AddTexture(5, "rrrrg");
    Sprite& sprite = AddSprite({.texture = &page, .rect = Rectf(0, 0, 5, 1), .border = Vector4f(4, 0, 1, 0)});
    SpriteRenderer& renderer = Show(sprite, {0, 0});
    renderer.SetDrawMode(kSpriteDrawSliced);
    renderer.SetSize({4, 3});
    RenderFrame();
    EXPECT_EQ(window.GetPixel(50, 75), window.GetPixel(150, 75));
}

/// What lies behind a long wall would else flash through it as the camera moves.
TEST_F(SpritePicturesTest, TilesOfAnySizeTouch)
{
    constexpr float kTile = 0.48F;
    constexpr int kCount = 4000;
    SpriteRenderer& wall = Show(
        AddSprite({.texture = &AddTexture(1, "w"), .rect = Rectf(0, 0, 1, 1), .pixelsToUnits = 1 / kTile}), {0, 0});
    wall.SetDrawMode(kSpriteDrawTiled);
    wall.SetSize({kTile * kCount, kTile});
    camera->SetOrthographicSize(0.002F); // a gap is some pixels wide
    for (int i = 1; i < 20; ++i)
    {
        camera->GetTransform().SetPosition({(float(i) - float(kCount) / 2) * kTile, 0, -5});
        RenderFrame();
        const Picture seen = window.GetPicture();
        EXPECT_EQ(std::ranges::count(seen.rows, 255), seen.rows.size()) << i;
    }
}

/// Red: seen from its front. Green: its picture goes up. Blue: its normal is upright.
TEST_F(SpritePicturesTest, LampsShineOnTheSameSideHoweverAFigureIsTurned)
{
    // Its instances know nothing of sprites, which must do without.
    Shader& shader = AddShader(GameData::ReadShaderSource(R"(#pragma shader Sides
#pragma keywords _ INSTANCING_ON
#pragma pass
#pragma state culling Off
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_WorldToObject, quarn_MatrixVP;
uniform vec4 quarn_WorldTransformParams;
in vec3 in_POSITION0, in_NORMAL0;
in vec4 in_TANGENT0;
out vec3 place, normal, up;
void main()
{
    place = (quarn_ObjectToWorld * vec4(in_POSITION0, 1)).xyz;
    gl_Position = quarn_MatrixVP * vec4(place, 1);
    normal = normalize(in_NORMAL0 * mat3(quarn_WorldToObject));
    up = cross(normal, mat3(quarn_ObjectToWorld) * in_TANGENT0.xyz) * in_TANGENT0.w * quarn_WorldTransformParams.w;
}
#pragma fragment
in vec3 place, normal, up;
out vec4 color;
void main()
{
    color = vec4(gl_FrontFacing, up.y > 0.0, abs(dot(normal, normalize(dFdx(place)))) < 0.01, 1);
#ifdef INSTANCING_ON
    color = vec4(0);
#endif
}
)"));
    struct
    {
        Vector3f scale;
        float degrees;
        bool flipX, flipY;
        uint8_t front = 255, up = 255;
    } const cases[] = {
        {{1, 1, 1}, 0, false, false},          {{1, 1, 1}, 0, true, false},   {{1, 1, 1}, 0, false, true, 255, 0},
        {{-1, 1, 1}, 0, false, false},         {{-1, 1, 1}, 0, true, false},  {{1, -1, 1}, 0, false, true},
        {{1, 1, 2}, 40, false, false},         {{1, 1, 2}, -40, true, false}, {{1, 1, 1}, 180, false, false, 0, 255},
        {{1, 1, 1}, 180, true, false, 0, 255}, {{1, 1, 0}, 0, false, false},  {{-1, 1, 0}, 0, false, false}};
    Sprite& sprite = AddSprite({.texture = &letter, .rect = Rectf(0, 0, 8, 8), .pixelsToUnits = 20});
    dynamic_array<SpriteRenderer*> figures;
    const auto getPlace = [](size_t i) { return Vector2f(float(i % 6) * 0.6F - 1.5F, float(i / 6) - 0.5F); };
    for (const auto& figure : cases)
    {
        SpriteRenderer& renderer = *figures.emplace_back(&Show(sprite, getPlace(figures.size())));
        renderer.SetFlipX(figure.flipX);
        renderer.SetFlipY(figure.flipY);
        Transform& place = renderer.GetTransform();
        place.SetParent(MakeGameObject("squeezed", place.GetPosition()).GetTransform());
        place.SetLocalRotation(EulerToQuaternion({0, figure.degrees * kPi / 180, 0}));
        place.GetParent()->SetLocalScale(figure.scale);
    }
    for (const bool isAlone : {false, true})
    {
        Material* material = nullptr;
        for (SpriteRenderer* figure : figures)
        {
            if (!material || isAlone)
                material = Material::CreateMaterial(shader, 0);
            material->SetEnableInstancingVariants(true);
            figure->SetMaterial(material->GetInstanceID(), 0);
        }
        RenderFrame();
        for (size_t i = 0; i < std::size(cases); ++i)
        {
            const Vector2f place = getPlace(i) * 50.0F;
            EXPECT_EQ(window.GetPixel(100 + int(place.x), 75 + int(place.y)),
                      (OffscreenDevice::Pixel{cases[i].front, cases[i].up, 255, 255}))
                << i << (isAlone ? " alone" : " among others");
        }
    }
}

TEST_F(SpritePicturesTest, OfTwoInOnePlaceTheNewerOneStaysOnTop)
{
    Texture2D& atlas = AddTexture(2, "rb");
    const auto addSprite = [&](float x) -> Sprite&
    { return AddSprite({.texture = &atlas, .rect = Rectf(x, 0, 1, 1), .pixelsToUnits = 1}); };
    SpriteRenderer& older = Show(addSprite(0), {0, 0});
    Show(addSprite(1), {0, 0});
    for (int i = 0; i < 8; ++i)
    {
        RenderFrame();
        EXPECT_EQ(window.GetPixel(100, 75), (OffscreenDevice::Pixel{0, 0, 255, 255})) << i;
        older.SetSprite(&addSprite(0)); // nobody has seen it yet
        ShaderPropertySheet flash(kMemRenderer);
        flash.SetFloat(FastPropertyName("_Flash"), float(i));
        flash.ComputeHashes();
        older.SetPropertyBlock(&flash);
    }
}

/// Texts on signs and sparks over heroes often have nothing but their shader that tells them apart.
TEST_F(SpritePicturesTest, OfTwoShadersInOnePlaceOneStaysOnTop)
{
    Material* materials[2];
    for (int i = 0; i < 2; ++i)
        materials[i] = Material::CreateMaterial(AddShader(GameData::ReadShaderSource(R"(#pragma shader Plain
#pragma tag QUEUE Transparent
#pragma pass
#pragma state zWrite Off
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
void main() { gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1)); }
#pragma fragment
out vec4 color;
void main() { color = vec4(1, )" + std::to_string(i) + R"(, 0, 1); }
)")),
                                                0);
    Sprite& sprite = AddSprite({.texture = &letter, .rect = Rectf(0, 0, 8, 8), .pixelsToUnits = 20});
    std::vector<SpriteRenderer*> shown[2]; // by their materials
    for (const int first : {0, 1})
        for (const int i : {first, 1 - first})
            shown[i].push_back(&Show(sprite, {first ? 1.0F : -1.0F, 0}));
    for (int i = 0; i < 2; ++i)
        for (SpriteRenderer* renderer : shown[i])
            renderer->SetMaterial(materials[i]->GetInstanceID(), 0);
    RenderFrame();
    EXPECT_EQ(window.GetPixel(50, 75), window.GetPixel(150, 75));

    // What has baked light lies below.
    for (const int lit : {0, 1})
    {
        for (int i = 0; i < 2; ++i)
            for (SpriteRenderer* renderer : shown[i])
                renderer->SetLightmapIndex(i == lit ? 0 : -1, kStaticLightmap);
        RenderFrame();
        for (const int x : {50, 150})
            EXPECT_EQ(window.GetPixel(x, 75)[1], lit ? 0 : 255);
    }
}

/// Whichever of them is newer.
TEST_F(SpritePicturesTest, PipelinesOfGamesDrawLinesOverSprites)
{
    auto& line = Add<LineRenderer>(MakeGameObject("line", {0, 0, 0}));
    line.SetPosition(0, {-1, 0, 0});
    line.SetPosition(1, {1, 0, 0});
    line.SetMaterialCount(1);
    line.SetMaterial(GetGraphicsSettings().m_SpritesDefaultMaterial.GetInstanceID(), 0);
    line.ChangeParameters().SetStartColor({0, 1, 0, 1});
    line.ChangeParameters().SetEndColor({0, 1, 0, 1});
    Show(AddSprite({.texture = &AddTexture(1, "r"), .rect = Rectf(0, 0, 1, 1), .pixelsToUnits = 1}), {0, 0});
    window.Activate();
    RenderAsAPipeline();
    EXPECT_EQ(window.GetPixel(100, 75), (OffscreenDevice::Pixel{0, 255, 0, 255}));
}

/// Also where it is long, or a script has given it larger bounds, and neither ends nor centre are near its pivot.
TEST_F(SpritePicturesTest, WhatIsSortedByItsPivotLiesOnWhatIsOlder)
{
    const auto addSprite = [](const char* color) -> Sprite& {
        return AddSprite({.texture = &AddTexture(1, color), .rect = {0, 0, 1, 1}, .pixelsToUnits = 2});
    };
    SpriteRenderer& older = Show(addSprite("r"), {1.5F, 0});
    SpriteRenderer& newer = Show(addSprite("g"), {0, 0});
    newer.SetDrawMode(kSpriteDrawSliced);
    newer.SetSize({3.4F, 0.5F});
    newer.SetSpriteSortPoint(kSpriteSortsByPivot);
    const auto expectNewer = [&]
    {
        // One of them has its turn before the other, unless they overlap.
        for (SpriteRenderer* renderer : {&older, &newer})
        {
            renderer->GetAndAssignInstantiatedMaterial(0, true);
            RenderFrame();
            EXPECT_EQ(window.GetPixel(170, 75), (OffscreenDevice::Pixel{0, 255, 0, 255}));
        }
    };
    expectNewer();
    newer.SetLocalBounds(AABB({0, 0, 1}, {2, 2, 2}));
    expectNewer();
}

TEST_F(SpritePicturesTest, WhatASkeletonStretchesIsSeenWhereverItIsFlippedTo)
{
    // Its pivot lies right of the window, and its arm reaches one unit and more away from there.
    SpriteRenderer& hero =
        Show(AddSprite({.texture = &AddTexture(1, "w"), .rect = {0, 0, 1, 1}, .pixelsToUnits = 1}), {2.5F, 0});
    const VertexData& vertices = hero.GetSprite()->GetRenderData().GetMeshData().vertices;
    const auto positions = vertices.GetChannelData<Vector3f>(kChannelPosition);
    dynamic_array<Vector3f> arm;
    for (uint32_t i = 0; i < vertices.GetVertexCount(); ++i)
        arm.push_back(positions[i] + Vector3f(2, 0, 0));
    const auto isSeen = [&]
    {
        RenderFrame();
        return window.GetPixel(125, 75)[0] == 255;
    };
    const AABB bounds({2, 0, 0}, {0.5F, 0.5F, 0});
    const auto bend = [&] { DeformSprite({&hero, arm.data(), int32_t(arm.size() * sizeof(Vector3f)), bounds}); };
    bend();
    EXPECT_FALSE(isSeen());
    hero.SetFlipX(true);
    EXPECT_TRUE(isSeen()) << "its skeleton rests while nobody sees it";
    bend();
    EXPECT_TRUE(isSeen());
    hero.DeactivateDeformableBuffer();
    SetDeformedSpriteBounds(hero, bounds);
    hero.SetDeformableBuffer(arm.data());
    EXPECT_TRUE(isSeen()) << "whatever comes first";
}

TEST_F(SpritePicturesTest, WithoutTextureNothingIsSliced)
{
    SpriteRenderer& renderer = Show(AddSprite({.texture = &frame, .rect = Rectf(0, 0, 8, 8)}), {0, 0});
    renderer.SetDrawMode(kSpriteDrawSliced);
    auto* const triangle = CreateEngineObject<Sprite>();
    triangle->InitializeWithoutTexture(Rectf(0, 0, 8, 8), {0, 0}, nullptr, 10);
    const Vector2f vertices[] = {{0, 0}, {0, 8}, {8, 0}};
    const uint16_t indices[] = {0, 1, 2};
    EXPECT_TRUE(triangle->OverrideGeometry(vertices, 3, indices, 3));
    renderer.SetSprite(triangle);
    SharedMeshData* const drawn = renderer.AcquireCurrentMeshData();
    EXPECT_EQ(drawn->vertices.GetVertexCount(), 3U);
    drawn->Release();
}

static Sprite& LoadStone(const TemporaryFolder& folder)
{
    GameData::SerializedFile file;
    const GameData::ObjectRef stone =
        file.Add(GameData::Texture2D({.width = 4, .height = 4, .pixels = std::string(64, '\x80')}));
    file.Add(GameData::Sprite({.texture = stone, .rect = {0, 0, 4, 4}, .pixelsToUnits = 4}));
    folder.Write("stone", file.Bytes());
    return *GetStoredAsset<Sprite>("stone", 2);
}

TEST_F(SpritePicturesTest, WallsGrowAlsoAfterTheirSpriteWasUnloaded)
{
    SpriteRenderer& wall = Show(LoadStone(folder), {0, 0});
    wall.SetDrawMode(kSpriteDrawTiled);
    UnloadAsset(wall.GetSprite());
    wall.SetSize({3, 1});
    SharedMeshData* const drawn = wall.AcquireCurrentMeshData();
    ASSERT_TRUE(drawn);
    EXPECT_EQ(drawn->vertices.GetVertexCount(), 12U);
    drawn->Release();
}

TEST_F(SpritePicturesTest, WhatScriptsSetForAMaterialFollowsTheTexture)
{
    SpriteRenderer& wall = Show(LoadStone(folder), {0, 0});
    RenderFrame();
    const Picture seen = window.GetPicture();
    ShaderPropertySheet block(kMemTempAlloc);
    block.ComputeHashes();
    wall.SetPropertyBlockForMaterial(0, &block);
    UnloadAsset(GetStoredAsset("stone", 1));
    wall.SetPropertyBlock(nullptr);
    RenderFrame();
    EXPECT_EQ(seen.CountDifferences(window.GetPicture()), 0U);
}

TEST_F(SpritePicturesTest, WithoutTrianglesTheLogSaysSoOnce)
{
    GameData::StoredObject stored = GameData::Sprite({.name = "damaged", .rect = {0, 0, 8, 8}, .pixelsToUnits = 8});
    stored["m_RD"]["m_IndexBuffer"] = "";
    auto& sprite = *CreateEngineObject<Sprite>();
    ReadStored(sprite, stored);
    Show(sprite, {0, 0});
    Show(sprite, {1, 0});
    for (int i = 0; i < 3; ++i)
        RenderFrame();
    EXPECT_EQ(log.TakeText(), "Incomplete mesh data in Sprite. Please reimport or recreate the Sprite.\n");
}

/// This one takes texture coordinates for places: the sprite covers the unit square.
TEST_F(SpritePicturesTest, ShadersNeedNotReadPositions)
{
    Material& material = *Material::CreateMaterial(AddEngineShader("GIDebugUV1sAsPositions"), 0);
    material.SetFloat(FastPropertyName("_StaticUV1"), 1);
    Show(AddSprite({.texture = &letter, .rect = Rectf(0, 0, 8, 8)}), {-1, -1}).SetMaterial(material.GetInstanceID(), 0);
    RenderFrame();
    EXPECT_EQ(window.GetPixel(125, 100), (OffscreenDevice::Pixel{255, 255, 255, 255}));
    EXPECT_NE(window.GetPixel(75, 100), (OffscreenDevice::Pixel{255, 255, 255, 255}));
}

TEST_F(SpritePicturesTest, WhatScriptsSetForOneIsNotSetForOthers)
{
    const FastPropertyName texture("_MainTex"), glow("_Glow");
    Sprite& red = AddSprite({.texture = &AddTexture(1, "r"), .rect = Rectf(0, 0, 1, 1)});
    Sprite& blue = AddSprite({.texture = &AddTexture(1, "b"), .rect = Rectf(0, 0, 1, 1)});
    SpriteRenderer &plain = Show(red, {0, 0}), &own = Show(red, {1, 0});
    EXPECT_EQ(plain.GetCustomProperties(), own.GetCustomProperties());

    ShaderPropertySheet block(kMemTempAlloc);
    block.SetFloat(glow, 1);
    block.ComputeHashes();
    own.SetPropertyBlock(&block);
    own.SetSprite(&blue);
    own.SetMaskInteraction(kSpriteVisibleInsideMask);
    const auto shows = [&](const SpriteRenderer& renderer, Sprite& sprite, float mask)
    {
        const ShaderPropertySheet& sheet = *renderer.GetCustomProperties();
        const ShaderProperty found = sheet.FindProperty(texture, kShaderPropTexture);
        return static_cast<const TexturePropertyValue*>(found.data)->binding.textureID ==
                   sprite.GetRenderData().texture->GetTextureID() &&
               sheet.FindProperty(FastPropertyName("_MaskInteractionEnabled"), kShaderPropFloat).GetFloat() == mask;
    };
    EXPECT_TRUE(shows(own, blue, 1) && own.GetCustomProperties()->FindProperty(glow, kShaderPropFloat));
    EXPECT_TRUE(shows(plain, red, 0) && !plain.GetCustomProperties()->FindProperty(glow, kShaderPropFloat));
    plain.SetMaskInteraction(kSpriteVisibleInsideMask);
    EXPECT_TRUE(shows(plain, red, 1) && shows(Show(red, {0, 1}), red, 0));
}

TEST_F(SpritePicturesTest, ColorsAreThoseOfTheScreenInLinearGames)
{
    GetPlayerSettings().m_ActiveColorSpace = kLinearColorSpace;
    Sprite& block = AddSprite({.texture = &AddTexture(1, "w"), .rect = Rectf(0, 0, 1, 1), .pixelsToUnits = 1});
    for (const float x : {-0.5F, 0.5F})
        Show(block, {x, 0}).SetColor({0.5F, 0.5F, 0.5F, 1});
    for (const bool isInstanced : {true, false})
    {
        GetGraphicsSettings().m_SpritesDefaultMaterial->SetEnableInstancingVariants(isInstanced);
        RenderFrame();
        EXPECT_NEAR(window.GetPixel(90, 75)[0], 55, 1) << isInstanced;
    }
}

TEST_F(SpritePicturesTest, ManyTakeOneDraw)
{
    const auto countDraws = [&]
    {
        const int64_t drawsBefore = g_GfxDeviceStats.m_Counters.drawCalls;
        RenderFrame();
        return g_GfxDeviceStats.m_Counters.drawCalls - drawsBefore;
    };
    const int64_t emptyCount = countDraws();

    Sprite& moth = AddSprite({.texture = &letter, .rect = Rectf(0, 0, 8, 8), .pixelsToUnits = 60});
    dynamic_array<SpriteIntermediateRendererInfo> infos;
    dynamic_array<SpriteRenderer*> renderers;
    for (int i = 0; i < 500; ++i)
    {
        const float column = float(i % 25) / 24, row = float(i / 25) / 19;
        renderers.push_back(&Show(moth, {column * 3.8F - 1.9F, row * 2.8F - 1.4F}));
        renderers.back()->SetColor({column, row, 1 - column, 1});
        infos.push_back({.sprite = moth.GetInstanceID(),
                         .texture = letter.GetInstanceID(),
                         .material = GetGraphicsSettings().m_SpritesDefaultMaterial.GetInstanceID(),
                         .color = renderers.back()->GetColor(),
                         .worldMatrix = renderers.back()->GetTransform().GetLocalToWorldMatrix(),
                         .localBounds = moth.GetBounds()});
        if (i % 3 != 0)
            continue;
        // Turned over twice it looks as before.
        Transform& place = renderers.back()->GetTransform();
        place.SetLocalScale(Vector3f(-place.GetLocalScale().x, 1, 1));
        renderers.back()->SetFlipX(true);
    }
    for (const bool isInstanced : {true, false})
    {
        SCOPED_TRACE(isInstanced);
        GetGraphicsSettings().m_SpritesDefaultMaterial->SetEnableInstancingVariants(isInstanced);
        EXPECT_EQ(countDraws(), emptyCount + 1);
        EXPECT_TRUE(window.Shows("Moths"));
    }

    for (SpriteRenderer* renderer : renderers)
        renderer->SetEnabled(false);
    SpriteRendererGroup::AddRenderers(infos.data(), infos.size());
    EXPECT_EQ(countDraws(), emptyCount + 1);
    EXPECT_TRUE(window.Shows("Moths"));
    DestroyObjectHighLevel(&moth); // nobody tells the group
    EXPECT_EQ(countDraws(), emptyCount);
    SpriteRendererGroup::Clear();
}
} // namespace
