#include "Modules/SpriteShape/SpriteShapeBuilder.h"
#include "Modules/SpriteShape/SpriteShapeRenderer.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Sprites/Tests/SpriteScene.h"
#include "Tests/Support/PipelinePictures.h"
#include "Tests/Support/QuarterViews.h"
#include "Tests/Support/SeenFrame.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/StoryCast.h"

#include <atomic>
#include <chrono>
#include <cmath>
#include <limits>
#include <set>
#include <thread>

namespace
{
/// A road with kerbs, with bends, and with grass between.
struct SpriteShapeTest : testing::Test, SpriteScene
{
    static ShapeBuildPoint At(float x, float y, bool isCorner = false)
    {
        return {.position = {x, y}, .isCorner = isCorner};
    }
    static ShapeBuildPoint Curve(float x, float y, const Vector2f& tangent)
    {
        return {
            .position = {x, y}, .leftTangent = -tangent, .rightTangent = tangent, .mode = ShapeBuildPoint::kContinuous};
    }

    Sprite& MakeSprite(Texture2D& texture, const Vector4f& border = Vector4f(0, 0, 0, 0), float pixelsToUnits = 20)
    {
        return AddSprite({.texture = &texture,
                          .rect = Rectf(0, 0, float(texture.GetDataWidth()), float(texture.GetDataHeight())),
                          .pixelsToUnits = pixelsToUnits,
                          .border = border});
    }
    /// The mesh lies in the data.
    static SharedMeshData& BuildMesh(SpriteShapeBuilder& builder, SpriteRenderData& data)
    {
        builder.Build();
        SharedMeshData& mesh = data.UnshareMeshData();
        builder.WriteMesh(mesh);
        return mesh;
    }
    SpriteShapeRenderer& Show(SpriteShapeBuilder&& builder)
    {
        SpriteShapeRenderer& renderer = Add<SpriteShapeRenderer>(MakeGameObject("shape", Vector3f::kZero));
        renderer.SetTextures(&m_Grass, {});
        renderer.SetGeometry(std::move(builder));
        return renderer;
    }

    Texture2D& m_Grass = AddTexture(4, "gggg"
                                       "gkgg"
                                       "gggg"
                                       "gggk");
    Texture2D& m_Road = AddTexture(8, "wwwwwwww"
                                      "kkkkkkkk"
                                      "krrrkkkk"
                                      "kkkkkkkk"
                                      "bbbbbbbb");
    static constexpr std::string_view kBend = "wwwww"
                                              "wkkkk"
                                              "wkrrk"
                                              "wkrkk"
                                              "wkkkb";
    static std::string Mirror(std::string_view square, bool isMirrored, bool isUpsideDown)
    {
        std::string result;
        for (size_t i = 0; i < 25; ++i)
            result += square[(isMirrored ? 4 - i % 5 : i % 5) + 5 * (isUpsideDown ? 4 - i / 5 : i / 5)];
        return result;
    }

    ShapeSpriteInfo m_RoadSprite{&MakeSprite(m_Road)};
    const ShapeAngleRange m_AllAround = {0, 360, 1};
    const SpriteShapeBuildSettings m_Closed = {.isClosed = true, .hasFill = true, .fillSize = {0.4F, 0.4F}};
};

constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
} // namespace

TEST_F(SpriteShapeTest, FieldsRoadsAndBends)
{
    // Upper left, upper right, lower left, lower right; then those of lines that turn the other way
    dynamic_array<ShapeSpriteInfo> corners;
    for (int i = 0; i < 8; ++i)
        corners.push_back(ShapeSpriteInfo(&MakeSprite(AddTexture(5, Mirror(kBend, i & 1, i & 2)))));
    const ShapeBuildPoint square[] = {At(-1.7F, 0.2F, true), At(-1.7F, 1.2F, true), At(-0.5F, 1.2F, true),
                                      At(-0.5F, 0.2F, true)};
    Show({m_Closed, square, {&m_AllAround, 1}, {&m_RoadSprite, 1}, corners});

    const ShapeBuildPoint line[] = {At(0.1F, 0.3F), Curve(0.8F, 1, {0.3F, 0}), At(1.7F, 0.5F)};
    const ShapeSpriteInfo kerbed(&MakeSprite(m_Road, Vector4f(2, 1, 2, 1)));
    Show({{.useSpriteBorders = true}, line, {&m_AllAround, 1}, {&kerbed, 1}, {}}).SetColor({1, 1, 0, 1});

    SpriteShapeBuildSettings bevelled = m_Closed;
    bevelled.bevelAngleLimit = 120;
    bevelled.bevelFraction = 0.12F;
    bevelled.stretchTiles = true;
    const ShapeBuildPoint triangle[] = {At(-1.5F, -1.2F), At(-0.9F, -0.2F), At(-0.2F, -1.2F)};
    const ShapeSpriteInfo path(&MakeSprite(m_Road, Vector4f(0, 0, 0, 0), 60));
    Show({bevelled, triangle, {&m_AllAround, 1}, {&path, 1}, {}});

    // Only what leads up has a sprite.
    const ShapeAngleRange upwards = {-45, 45, 1};
    const ShapeBuildPoint steps[] = {At(0.2F, -1.2F), At(0.7F, -0.4F), At(1.2F, -0.4F), At(1.7F, -0.1F),
                                     At(1.7F, -1.2F)};
    Show({m_Closed, steps, {&upwards, 1}, {&m_RoadSprite, 1}, {}});

    RenderFrame();
    EXPECT_TRUE(window.Shows("Shapes"));
    EXPECT_EQ(log.GetText(), "");
}

/// A script may mirror them by a scale of two numbers, or turn them round with a single one. Lamps still light their
/// front.
TEST_F(SpriteShapeTest, MirroredHillsShowTheSameSide)
{
    Shader& shader = AddShader(GameData::ReadShaderSource(R"(#pragma shader Sides
#pragma pass
#pragma state culling Off
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_WorldToObject, quarn_MatrixVP;
in vec3 in_POSITION0, in_NORMAL0;
in vec4 in_TANGENT0;
out vec3 normal;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    normal = in_NORMAL0 * mat3(quarn_WorldToObject) * in_TANGENT0.x;
}
#pragma fragment
in vec3 normal;
out vec4 color;
void main() { color = vec4(gl_FrontFacing, 1, -normal.z, 1); }
)"));
    const ShapeBuildPoint hill[] = {At(-1, -1, true), At(-1, 1, true), At(1, 1, true), At(1, -1, true)};
    SpriteShapeRenderer& renderer = Show({m_Closed, hill, {}, {}, {}});
    renderer.SetMaterial(Material::CreateMaterial(shader, 0)->GetInstanceID(), 0);
    RenderFrame();
    const OffscreenDevice::Pixel side = window.GetPixel(100, 75);
    EXPECT_EQ(side, (OffscreenDevice::Pixel{255, 255, 255, 255}));
    Transform& transform = renderer.GetTransform();
    for (const Vector3f& scale : {Vector3f(-1, 1, 1), Vector3f(-1, 1, 0), Vector3f(1, 1, 0)})
    {
        transform.SetLocalScale(scale);
        transform.SetLocalRotation(EulerToQuaternion({0, scale.x > 0 ? kPi : 0, 0}));
        RenderFrame();
        EXPECT_EQ(window.GetPixel(100, 75), side) << scale.x << ' ' << scale.z;
    }
}

TEST_F(SpriteShapeTest, ScriptsMakeThem)
{
    GameObject& object = MakeGameObject("shape", Vector3f::kZero);
    SpriteRenderer& sprite = Add<SpriteRenderer>(MakeGameObject("sprite", Vector3f::kZero));
    sprite.SetSprite(&MakeSprite(AddTexture(2, "rb"
                                               "kg")));
    SpriteShapeRenderer& renderer = Add<SpriteShapeRenderer>(object);
    RunScript("Game.SpriteShapeCalls", "CheckGeneration");
    EXPECT_EQ(log.TakeText(), "");

    RunScript("Game.SpriteShapeCalls", "DrawOwnTriangles");
    EXPECT_EQ(log.TakeText(), "GetDataInfo is called with an invalid arrayType\n");
    sprite.SetEnabled(false);
    RenderFrame();
    using Pixel = OffscreenDevice::Pixel;
    EXPECT_EQ(window.GetPixel(35, 60), (Pixel{255, 0, 0, 255}));
    EXPECT_EQ(window.GetPixel(150, 75), (Pixel{0, 255, 0, 255}));
    EXPECT_EQ(renderer.GetLocalAABB().GetExtent(), Vector3f(2, 1, 0));

    // The first material alone draws the inside.
    renderer.SetMaterialCount(1);
    GetGfxDevice()->Clear(kGfxClearColor, ColorRGBAf(0, 0, 0, 1), 1, 0);
    RenderFrame();
    EXPECT_NE(window.GetPixel(35, 60), (Pixel{255, 0, 0, 255}));
    EXPECT_EQ(window.GetPixel(150, 75), (Pixel{0, 255, 0, 255}));
}

TEST_F(SpriteShapeTest, NoJobOfScriptsIsForgotten)
{
    auto& renderer = Add<SpriteShapeRenderer>(MakeGameObject("shape", Vector3f::kZero));
    std::atomic<bool> isDone = false;
    const auto write = [](void* done)
    {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        *static_cast<std::atomic<bool>*>(done) = true;
    };
    renderer.Prepare(ScheduleJob(write, &isDone), {}, {});
    renderer.Prepare({}, {}, {});
    renderer.GetScriptedShape();
    EXPECT_TRUE(isDone);
}

TEST_F(SpriteShapeTest, FurtherTexturesAreForTheirOwnShape)
{
    const dynamic_array<SecondarySpriteTexture> glow = {{"_Glow", &AddTexture(1, "r")}};
    const ShapeSpriteInfo glowing(
        &AddSprite({.texture = &m_Road, .rect = {0, 0, 8, 5}, .pixelsToUnits = 20, .secondaryTextures = &glow}));
    const int32_t material = MakeGlowMaterial().GetInstanceID();
    int16_t order = 0;
    for (const ShapeSpriteInfo& sprite : {glowing, m_RoadSprite})
    {
        const float y = order == 0 ? 0.5F : -0.5F;
        const ShapeBuildPoint line[] = {At(-1, y), At(1, y)};
        SpriteShapeRenderer& renderer = Show({{}, line, {&m_AllAround, 1}, {&sprite, 1}, {}});
        renderer.SetSortingOrder(order++);
        for (const int slot : {0, 1})
            renderer.SetMaterial(material, slot);
    }
    RenderFrame();
    using Pixel = OffscreenDevice::Pixel;
    EXPECT_EQ(window.GetPixel(100, 100), (Pixel{255, 0, 0, 255}));
    EXPECT_EQ(window.GetPixel(100, 50), (Pixel{0, 0, 0, 255}));
}

/// Atlases may turn sprites round.
TEST_F(SpriteShapeTest, RoadsLookTheSameHoweverTheirSpritesArePacked)
{
    const ShapeBuildPoint line[] = {At(-1.5F, -0.5F), Curve(0, 1, {0.3F, 0}), At(1.5F, 0.5F)};
    Picture seen;
    for (uint32_t rotation = kSpriteNotRotated; rotation <= kSpriteRotated180; ++rotation)
    {
        Sprite& sprite = MakeSprite(
            AddTexture(5, Mirror(kBend, rotation & kSpriteFlippedHorizontally, rotation & kSpriteFlippedVertically)));
        sprite.GetRenderDataForWriting().settingsRaw |= rotation << 2;
        const ShapeSpriteInfo road(&sprite);
        SpriteShapeRenderer& renderer = Show({{}, line, {&m_AllAround, 1}, {&road, 1}, {}});
        RenderFrame();
        if (rotation == kSpriteNotRotated)
            seen = window.GetPicture();
        EXPECT_TRUE(window.GetPicture().rows == seen.rows) << rotation;
        renderer.GetGameObject().SetActive(false);
    }
}

/// In which it becomes known where their line lies.
TEST_F(SpriteShapeTest, TheyLieInTheirPlaceFromTheFirstFrameOn)
{
    const ShapeBuildPoint line[] = {At(0.6F, 0), At(1.6F, 0)};
    Show({{}, line, {&m_AllAround, 1}, {&m_RoadSprite, 1}, {}});
    SpriteScene::Show(MakeSprite(AddTexture(1, "g"), Vector4f(0, 0, 0, 0), 2), {1.1F, 0});
    RenderFrame();
    const Picture first = window.GetPicture();
    RenderFrame();
    EXPECT_TRUE(first.LooksLike(window.GetPicture()));
}

/// Their game object may stand far from their line.
TEST_F(SpriteShapeTest, ThoseSortedByTheirPivotLieOnWhatIsOlder)
{
    const auto makeLeaf = [&](const char* color) -> Sprite&
    { return MakeSprite(AddTexture(1, color), Vector4f(0, 0, 0, 0), 2); };
    SpriteScene::Show(makeLeaf("r"), {1.1F, 0});
    const ShapeSpriteInfo green(&makeLeaf("g"));
    const ShapeBuildPoint line[] = {At(0.6F, 0), At(1.6F, 0)};
    SpriteShapeRenderer& renderer = Show({{}, line, {&m_AllAround, 1}, {&green, 1}, {}});
    GameData::StoredObject stored = TakeStored(renderer);
    stored["m_SpriteSortPoint"] = int32_t(kSpriteSortsByPivot);
    ReadStored(renderer, stored);
    RenderFrame();
    EXPECT_EQ(window.GetPixel(155, 75), (OffscreenDevice::Pixel{0, 255, 0, 255}));
}

/// Otherwise, there is a gap before the next strip.
TEST_F(SpriteShapeTest, StripsReachTheEndsOfTheirLines)
{
    for (float length = 0.5F; length < 1.5F; length += 0.003F)
    {
        const ShapeBuildPoint line[] = {At(0, 0), At(length, 0)};
        SpriteShapeBuilder builder({}, line, {&m_AllAround, 1}, {&m_RoadSprite, 1}, {});
        SpriteRenderData data;
        SharedMeshData& mesh = BuildMesh(builder, data);
        const auto positions = mesh.vertices.GetChannelData<Vector3f>(kChannelPosition);
        float end = 0;
        for (uint32_t i = 0; i < mesh.vertices.GetVertexCount(); ++i)
            end = std::max(end, positions[i].x);
        EXPECT_NEAR(end, length, 1e-5F);
    }
}

/// Also where two ranges of angles meet.
TEST_F(SpriteShapeTest, SlopesThatAreAsSteepHaveOneSprite)
{
    const ShapeAngleRange ranges[] = {{-45, 45, 1}, {45, 135, 1}, {135, 225, 1}, {225, 315, 1}};
    const ShapeSpriteInfo sprites[] = {m_RoadSprite, m_RoadSprite, m_RoadSprite, m_RoadSprite};
    for (const Vector2f& way : {Vector2f(1, 1), Vector2f(1, -1), Vector2f(-1, -1), Vector2f(-1, 1)})
    {
        std::set<int32_t> buckets;
        for (float x = 0; x < 100; x += 3.7F)
        {
            const ShapeBuildPoint line[] = {At(x, x / 2), At(x + way.x, x / 2 + way.y)};
            SpriteShapeBuilder builder({}, line, ranges, sprites, {});
            builder.Build();
            SpriteRenderData data;
            for (const int32_t bucket : builder.WriteMesh(data.UnshareMeshData()))
                buckets.insert(bucket);
        }
        EXPECT_EQ(buckets.size(), 1U) << way.x << ' ' << way.y;
    }
}

TEST_F(SpriteShapeTest, BevelsStayInTheirCorners)
{
    const ShapeBuildPoint square[] = {At(-1, -1), At(-1, 1), At(1, 1), At(1, -1)};
    const auto getReach = [&](float bevelFraction)
    {
        SpriteShapeBuildSettings settings = m_Closed;
        settings.hasFill = false;
        settings.bevelAngleLimit = bevelFraction > 0 ? 120 : 0;
        settings.bevelFraction = bevelFraction;
        SpriteShapeBuilder builder(settings, square, {&m_AllAround, 1}, {&m_RoadSprite, 1}, {});
        SpriteRenderData data;
        SharedMeshData& mesh = BuildMesh(builder, data);
        const auto positions = mesh.vertices.GetChannelData<Vector3f>(kChannelPosition);
        float reach = 0;
        for (uint32_t i = 0; i < mesh.vertices.GetVertexCount(); ++i)
            reach = std::max(reach, std::abs(positions[i].x));
        return reach;
    };
    for (const float fraction : {0.1F, 0.3F, 0.5F})
        EXPECT_LT(getReach(fraction), getReach(0) + 0.001F) << fraction;
}

/// Also where it bends, grows, has kerbs or goes on with another sprite.
TEST_F(SpriteShapeTest, StripsHaveNoGaps)
{
    SpriteShapeBuildSettings bevelled = m_Closed;
    bevelled.hasFill = false;
    bevelled.bevelAngleLimit = 120;
    bevelled.bevelFraction = 0.2F;
    const ShapeBuildPoint square[] = {At(-1, -1), At(-1, 1), At(1, 1), At(1, -1)};
    ShapeBuildPoint pond[] = {Curve(-1, 0, {0, 1.3F}), Curve(1, 0, {0, -1.3F})};
    pond[1].height = 2;
    const ShapeSpriteInfo kerbed(&MakeSprite(m_Road, Vector4f(0, 1, 0, 1))), banks[] = {kerbed, kerbed};
    const ShapeAngleRange upperAndLower[] = {{0, 180, 1}, {180, 360, 1}};
    struct Case
    {
        SpriteShapeBuilder builder;
        uint32_t quadSize;
    } cases[] = {{{bevelled, square, {&m_AllAround, 1}, {&m_RoadSprite, 1}, {}}, 4},
                 {{{.isClosed = true}, pond, {&m_AllAround, 1}, {&kerbed, 1}, {}}, 8},
                 {{{.isClosed = true}, pond, upperAndLower, banks, {}}, 8}};
    for (auto& [builder, quadSize] : cases)
    {
        SpriteRenderData data;
        SharedMeshData& mesh = BuildMesh(builder, data);
        const auto positions = mesh.vertices.GetChannelData<Vector3f>(kChannelPosition);
        const uint32_t count = mesh.vertices.GetVertexCount();
        for (uint32_t quad = 0; quad < count; quad += quadSize)
            for (uint32_t row = 0; row < quadSize; row += 2)
            {
                const Vector3f gap = positions[quad + row + 1] - positions[(quad + quadSize) % count + row];
                EXPECT_LT(std::hypot(gap.x, gap.y), 1e-4F) << quad << ' ' << row;
            }
    }
}

/// Whether the line runs along the middle of their sprites, or along an edge.
TEST_F(SpriteShapeTest, CornersJoinTheStrips)
{
    const dynamic_array<ShapeSpriteInfo> corners(SpriteShapeBuilder::kCornerCount, m_RoadSprite);
    SpriteShapeBuildSettings settings = m_Closed;
    settings.hasFill = false;
    const ShapeBuildPoint square[] = {At(-1, -1, true), At(-1, 1, true), At(1, 1, true), At(1, -1, true)};
    for (const float pivotY : {0.0F, 0.5F, 1.0F})
    {
        ShapeSpriteInfo edge = m_RoadSprite;
        edge.pivotY = pivotY;
        SpriteShapeBuilder builder(settings, square, {&m_AllAround, 1}, {&edge, 1}, corners);
        builder.Build();
        SpriteRenderData data;
        SharedMeshData& mesh = data.UnshareMeshData();
        ASSERT_EQ(builder.WriteMesh(mesh).size(), 5U);
        const auto positions = mesh.vertices.GetChannelData<Vector3f>(kChannelPosition);
        const uint32_t stripEnd = mesh.subMeshes[1].firstVertex;
        for (uint32_t i = stripEnd; i < mesh.vertices.GetVertexCount(); ++i)
        {
            float nearest = INFINITY;
            for (uint32_t k = 0; k < stripEnd; ++k)
                nearest =
                    std::min(nearest, std::hypot(positions[i].x - positions[k].x, positions[i].y - positions[k].y));
            const bool isOuter = (i - stripEnd) % 4 == 1; // the strips end beside it
            EXPECT_NEAR(nearest, isOuter ? m_RoadSprite.size.y : 0, 1e-4F) << pivotY << ' ' << i;
        }
    }
}

/// Strips may lie beside the line. Where both ended exactly there, dots of the background would show.
TEST_F(SpriteShapeTest, TheInsideEndsBelowTheStrips)
{
    const ShapeBuildPoint square[] = {At(-1, -1), At(-1, 1), At(1, 1), At(1, -1)};
    for (const float pivotY : {0.0F, 0.5F, 1.0F})
    {
        ShapeSpriteInfo edge = m_RoadSprite;
        edge.pivotY = pivotY;
        SpriteShapeBuilder builder(m_Closed, square, {&m_AllAround, 1}, {&edge, 1}, {});
        SpriteRenderData data;
        SharedMeshData& mesh = BuildMesh(builder, data);
        const auto positions = mesh.vertices.GetChannelData<Vector3f>(kChannelPosition);
        float end = 0;
        for (uint32_t i = 0; i < mesh.subMeshes[0].vertexCount; ++i)
            end = std::max(end, positions[i].x);
        EXPECT_EQ(end > 1.0001F, pivotY < 1) << pivotY;
        EXPECT_LT(end, 1.001F) << pivotY;
    }
}

/// Ponds without banks reach beyond the points of their line.
TEST_F(SpriteShapeTest, WhatIsInSightIsDrawn)
{
    const ShapeBuildPoint pond[] = {Curve(-1, 0, {0, 1}), Curve(1, 0, {0, -1})};
    Show({m_Closed, pond, {}, {}, {}});
    camera->SetOrthographicSize(0.1F);
    for (const float y : {-0.6F, 0.0F, 0.6F})
    {
        camera->GetTransform().SetPosition({0.05F, y, -5});
        RenderFrame();
        EXPECT_EQ(window.GetPixel(100, 75)[1], 255) << y;
    }
}

/// Scripts may ask for anything. Every number has an end, and leaves nothing that can't be drawn.
TEST_F(SpriteShapeTest, NothingIsTooLargeOrTooSmall)
{
    const ShapeSpriteInfo sliver(&MakeSprite(m_Road, Vector4f(3, 0, 5, 0)));
    ShapeSpriteInfo narrow = m_RoadSprite;
    narrow.border.left = narrow.size.x - 0.001F;
    const ShapeBuildPoint shapes[][3] = {
        {At(0, 0), At(1, 0), At(0, 1)},
        {At(0, 0), At(1e9F, 0), At(0, 1e9F)},
        {At(0, 0), At(kNaN, 0), At(0, 1)},
        {At(0, 0), At(0, 0), At(0, 0)},
        {At(0, 0), At(1, 0), At(0, 0)},
        {At(-3e38F, 0), At(3e38F, 0), At(0, 3e38F)},
        {Curve(-2e20F, 2e20F, {0, 2e20F}), Curve(-1e20F, -2e20F, {-2e20F, 1e20F}), At(1e20F, 1e20F)},
        {At(0, 0), Curve(1, 0, {1e6F, 0}), At(1, 1)}};
    const ShapeSpriteInfo* const sprites[] = {&m_RoadSprite, &sliver, &narrow};
    for (const auto& points : shapes)
        for (const ShapeSpriteInfo* sprite : sprites)
            for (const bool isClosed : {false, true})
            {
                SCOPED_TRACE(isClosed);
                SpriteShapeBuildSettings settings = m_Closed;
                settings.isClosed = isClosed;
                settings.useSpriteBorders = settings.stretchTiles = !isClosed;
                SpriteShapeBuilder builder(settings, points, {&m_AllAround, 1}, {sprite, 1}, {});
                SpriteRenderData data;
                SharedMeshData& mesh = BuildMesh(builder, data);
                const uint32_t vertexCount = mesh.vertices.GetVertexCount();
                EXPECT_LE(vertexCount, 65536);
                const auto positions = mesh.vertices.GetChannelData<Vector3f>(kChannelPosition);
                const auto uvs = mesh.vertices.GetChannelData<Vector2f>(kChannelTexCoord0);
                for (uint32_t i = 0; i < vertexCount; ++i)
                    ASSERT_TRUE(std::isfinite(positions[i].x) && std::isfinite(positions[i].y));
                for (size_t i = 0; i < mesh.subMeshes.size(); ++i)
                    for (uint32_t k = 0; k < mesh.subMeshes[i].vertexCount && (i > 0 || !isClosed); ++k)
                    {
                        const Vector2f& uv = uvs[mesh.subMeshes[i].firstVertex + k];
                        ASSERT_TRUE(uv.x >= 0 && uv.x <= 1.0001F && uv.y >= 0 && uv.y <= 1.0001F);
                    }
            }
    EXPECT_THAT(log.TakeText(), testing::HasSubstr("A sprite shape needs more than 65536 vertices."));
}

namespace
{
/// The assets that scripts give to shapes.
struct ShapeAssets
{
    PPtr<Texture2D> fills[3];
    Sprite* roads[2];
};
ShapeAssets s_Assets;

void Build(SpriteShapeRenderer& renderer, int value)
{
    const int line = value % 3, road = value / 3 % 2, fill = value / 6;
    Sprite& sprite = *s_Assets.roads[road];
    const ShapeSpriteInfo info(&sprite);
    const ShapeAngleRange allAround = {0, 360, 1};
    const ShapeBuildPoint points[] = {{.position = {-0.6F, -0.5F}},
                                      {.position = {-0.4F, 0.6F}, .isCorner = line == 1},
                                      {.position = {0.7F, line == 2 ? -0.2F : 0.4F}}};
    renderer.SetTextures(s_Assets.fills[fill], {PPtr<Sprite>(&sprite)});
    renderer.SetGeometry(
        {{.isClosed = line > 0, .hasFill = true, .fillSize = {0.4F, 0.4F}}, points, {&allAround, 1}, {&info, 1}, {}});
}

constexpr StoryProperty<SpriteShapeRenderer> kShapeProperties[] = {
    {"line", 18, &Build},
    {"colour", 3,
     [](SpriteShapeRenderer& renderer, int value)
     { renderer.SetColor(ColorRGBAf(1, 1 - float(value) / 2, 1, value == 1 ? 0.5F : 1)); }},
    {"mask interaction", 3,
     [](SpriteShapeRenderer& renderer, int value) { renderer.SetMaskInteraction(SpriteMaskInteraction(value)); }},
    {"place", 5,
     [](SpriteShapeRenderer& renderer, int value)
     { renderer.GetTransform().SetPosition(Vector3f(float(value) / 2 - 1, float(value % 2) / 2, 0)); }},
    {"size", 4,
     [](SpriteShapeRenderer& renderer, int value)
     { renderer.GetTransform().SetLocalScale(Vector3f(value == 2 ? -1 : 1, float((value + 1) % 4), 1)); }},
    {"switch", 2, [](SpriteShapeRenderer& renderer, int value) { renderer.SetEnabled(value == 0); }},
    {"object's switch", 2,
     [](SpriteShapeRenderer& renderer, int value) { renderer.GetGameObject().SetActive(value == 0); }}};
} // namespace

/// Scripts change them while a camera looks. They look like new ones with the last values.
TEST_F(SpriteShapeTest, LookAsIfBuiltAnew)
{
    s_Assets = {{GetStoredTexture(folder), &m_Road, {}},
                {&MakeSprite(m_Road), &MakeSprite(m_Grass, Vector4f(1, 0, 1, 0))}};
    const auto look = [&]
    {
        RenderFrame();
        return window.GetPicture();
    };
    const auto tell = [&](ToldStory& story) -> std::string
    {
        StoryCast<SpriteShapeRenderer, std::size(kShapeProperties)> shapes{"shape", kShapeProperties, 3};
        int16_t order = 0;
        const auto make = [&]() -> SpriteShapeRenderer&
        {
            auto& renderer = Add<SpriteShapeRenderer>(MakeGameObject("shape", Vector3f::kZero));
            renderer.SetSortingOrder(order++);
            return renderer;
        };
        const auto destroyAll = [&]
        {
            for (const auto& member : shapes.members)
                DestroyObjectHighLevel(&member.owner->GetGameObject());
        };
        const auto change = [&]
        {
            if (story.Pick(8) > 0)
                return shapes.Change(story);
            story.Tell("the stored texture is unloaded");
            UnloadAsset(GetStoredTexture(folder));
        };
        shapes.MakeAll(make);
        while (story.NextStep())
            if (story.Pick(4) == 0)
                SeeFrame(story, &RenderFrame, change);
            else
                change();
        const Picture seen = look();
        std::string fault = seen.LooksLike(look()) ? "" : "the next frame looks different";
        if (fault.empty())
            fault = FindWhatVanishes(*camera, seen, look);
        if (fault.empty())
            fault = FindPipelineDifference(seen, window);
        for (const int isOff : {1, 0})
            for (const auto& member : shapes.members)
                member.owner->GetGameObject().SetActive(!isOff && member.values.back() == 0);
        if (fault.empty() && !seen.LooksLike(look()))
            fault = "they look different after they were off and on";
        destroyAll();
        shapes.MakeAll(make);
        if (fault.empty() && !seen.LooksLike(look()))
            fault = "new ones look different";
        destroyAll();
        return fault + log.TakeText();
    };
    TellStories({.count = 60, .length = 20}, tell);
}
