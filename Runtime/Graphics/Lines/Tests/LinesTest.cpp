#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Lines/LineRenderer.h"
#include "Runtime/Graphics/Lines/LineStripBuilder.h"
#include "Runtime/Graphics/Lines/TrailRenderer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CubeScene.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"

#include <cmath>
#include <cstring>
#include <vector>

namespace
{
struct LinesTest : testing::Test, RenderingSystem
{
    LinesTest() : RenderingSystem(128, 128)
    {
        GameData::SerializedFile scene;
        AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {0, 0, -10}}), GameData::Camera());
        LoadScene(scene);
        material = Material::CreateMaterial(AddEngineShader("SpritesDefault"), 0);
    }

    template <class T>
    T& AddStrip()
    {
        T& strip = Add<T>(MakeGameObject("Strip", {0, 0, 0}));
        strip.SetMaterialCount(1);
        strip.SetMaterial(material->GetInstanceID(), 0);
        return strip;
    }
    void AddLine(const std::vector<Vector3f>& positions, const ColorRGBAf& color, int32_t roundness, bool isLoop)
    {
        auto& line = AddStrip<LineRenderer>();
        line.SetPositionCount(int32_t(positions.size()));
        line.SetPositions(positions);
        line.SetLoop(isLoop);
        LineParameters& look = line.ChangeParameters();
        look.widthMultiplier = 0.8F;
        look.numCornerVertices = look.numCapVertices = roundness;
        look.SetStartColor(color);
    }

    Material* material;
};
} // namespace

TEST_F(LinesTest, LinesTurnCornersAndTrailsFade)
{
    AddLine({{-4, 4, 0}, {-1, 4, 0}, {-1, 2, 0}, {-4, 1, 0}}, {1, 0, 0, 1}, 0, false);
    AddLine({{1, 4, 0}, {4, 4, 0}, {4, 2, 0}, {1, 1, 0}}, {0, 1, 0, 1}, 6, false);
    AddLine({{-4, -1, 0}, {-1, -1, 0}, {-2.5F, -4, 0}}, {0, 0, 1, 1}, 4, true);

    auto& trail = AddStrip<TrailRenderer>();
    trail.ChangeParameters().SetEndWidth(0);
    GetTimeManager().SetCaptureDeltaTime(1e7F); // the game has run for months
    GetTimeManager().Update(0);
    GetTimeManager().SetCaptureDeltaTime(0.5F);
    for (int i = 0; i <= 8; ++i)
    {
        GetTimeManager().Update(0);
        trail.GetTransform().SetPosition({1 + float(i) * 0.4F, i % 4 < 2 ? -1.5F : -3.0F, 0});
        EXPECT_GE(trail.GetPositionCount(), i);
    }
    RenderFrame();
    EXPECT_TRUE(window.Shows("Lines"));

    // Five seconds later it is gone.
    for (int i = 0; i <= 10; ++i)
        GetTimeManager().Update(0);
    RenderFrame();
    EXPECT_EQ(trail.GetPositionCount(), 0);
}

TEST_F(LinesTest, PositionsOutsideAreRefused)
{
    auto& line = AddStrip<LineRenderer>();
    log.TakeText();
    line.SetPositionCount(-1);
    line.SetPosition(0, {1, 1, 1});
    EXPECT_EQ(line.GetPosition(0), Vector3f::kZero);
    EXPECT_EQ(log.TakeText(), "LineRenderer.SetPositionsCount: Vertex count can't be set to negative value!\n"
                              "LineRenderer.SetPosition index out of bounds!\n"
                              "LineRenderer.GetPosition index out of bounds!\n");
    line.SetPositionCount(5);
    for (int32_t i = 0; i < 5; ++i)
        line.SetPosition(i, {float(i), 0, 0});
    EXPECT_FLOAT_EQ(line.GetWorldAABB().GetMax().x, 4.5F);
    line.Simplify(0.1F);
    EXPECT_EQ(line.GetPositionCount(), 2);

    Mesh& mesh = *Mesh::Create();
    line.BakeMesh(mesh, *FindGameObject("Eye").GetComponent<Camera>(), false);
    EXPECT_EQ(mesh.GetVertexCount(), 4);
    EXPECT_FLOAT_EQ(mesh.GetLocalBounds().GetExtent().x, 2);
}

/// Otherwise, they vanish at the border of the screen.
TEST_F(LinesTest, CornersLieWithinTheBounds)
{
    Mesh& mesh = *Mesh::Create();
    Camera& camera = *FindGameObject("Eye").GetComponent<Camera>();
    const auto expectWithin = [&](StripRenderer& strip)
    {
        for (const int32_t roundness : {0, 4})
        {
            strip.ChangeParameters().numCornerVertices = roundness;
            strip.BakeMesh(mesh, camera, true);
            const AABB seen = mesh.GetLocalBounds(), bounds = strip.GetWorldAABB();
            for (int axis = 0; axis < 2; ++axis)
            {
                EXPECT_LT(bounds.GetMin()[axis], seen.GetMin()[axis] + 0.01F) << roundness << ' ' << axis;
                EXPECT_GT(bounds.GetMax()[axis], seen.GetMax()[axis] - 0.01F) << roundness << ' ' << axis;
            }
        }
    };
    for (const float depth : {0.0F, 5.0F}) // a bend that leads away looks sharp, too
    {
        SCOPED_TRACE(depth);
        const std::vector<Vector3f> points = {{-3, -1, -depth}, {2, 0, 0}, {-3, 1.4F, depth}, {-3, 4, 0}};
        for (const bool isLoop : {false, true})
            for (const float scale : {1.0F, 0.5F})
            {
                auto& line = AddStrip<LineRenderer>();
                line.SetUseWorldSpace(false);
                line.GetTransform().SetLocalScale({scale, 1, 1});
                line.SetPositionCount(4);
                line.SetPositions(points);
                line.SetLoop(isLoop);
                expectWithin(line);
            }
        auto& trail = AddStrip<TrailRenderer>();
        trail.AddPositions(points);
        expectWithin(trail);
    }
}

TEST_F(LinesTest, ClearedTrailsBeginWhereTheyAre)
{
    auto& trail = AddStrip<TrailRenderer>();
    GetTimeManager().SetCaptureDeltaTime(0.1F);
    const auto moveTo = [&](float x)
    {
        GetTimeManager().Update(0);
        trail.GetTransform().SetPosition({x, 0, 0});
    };
    moveTo(1);
    EXPECT_GE(trail.GetPositionCount(), 1);
    moveTo(50);
    trail.Clear();
    moveTo(51);
    ASSERT_EQ(trail.GetPositionCount(), 2);
    EXPECT_EQ(trail.GetPosition(0).x, 50);
}

/// A script that divides by 0 may put the object anywhere, or nowhere.
TEST_F(LinesTest, TrailsGoOnOnceTheirObjectIsSomewhereAgain)
{
    auto& trail = AddStrip<TrailRenderer>();
    trail.ChangeParameters().textureMode = kLineTextureTile;
    GetTimeManager().SetCaptureDeltaTime(0.1F);
    int32_t count = 0;
    for (const float x : {NAN, 1.0F, INFINITY, 2.0F, NAN, 3.0F})
    {
        GetTimeManager().Update(0);
        trail.GetTransform().SetPosition({x, 0, 0});
        count += std::isfinite(x);
        EXPECT_EQ(trail.GetPositionCount(), count) << x;
    }
    Mesh& mesh = *Mesh::Create();
    trail.BakeMesh(mesh, *FindGameObject("Eye").GetComponent<Camera>(), false);
    std::vector<Vector2f> places(size_t(mesh.GetVertexCount()));
    mesh.ExtractUvArray(0, &places[0].x, 2);
    EXPECT_TRUE(std::isfinite(places.front().x - places.back().x));
}

TEST_F(LinesTest, WideLinesHaveWideBounds)
{
    auto& line = AddStrip<LineRenderer>();
    line.SetPositionCount(2);
    line.SetPosition(1, {4, 0, 0});
    EXPECT_FLOAT_EQ(line.GetWorldAABB().GetMax().y, 0.5F);
    line.ChangeParameters().SetStartWidth(3);
    for (const float sign : {-1, 1})
    {
        line.SetParameter(&LineParameters::widthMultiplier, sign);
        EXPECT_FLOAT_EQ(line.GetWorldAABB().GetMax().y, 1.5F) << sign;
    }

    // Only one that doesn't face the camera is as wide as the transform makes it.
    line.GetTransform().SetLocalScale({0.5F, 0.5F, 0.5F});
    line.SetUseWorldSpace(false);
    EXPECT_FLOAT_EQ(line.GetWorldAABB().GetMax().x, 3.5F);
    line.SetParameter(&LineParameters::alignment, kLineAlignTransformZ);
    EXPECT_FLOAT_EQ(line.GetWorldAABB().GetMax().x, 2.75F);
}

TEST_F(LinesTest, LinesInMirroredTransformsKeepTheirFront)
{
    auto& line = AddStrip<LineRenderer>();
    line.SetMaterial(Material::CreateMaterial(AddEngineShader("UnlitColor"), 0)->GetInstanceID(), 0); // has one side
    line.SetParameter(&LineParameters::alignment, kLineAlignTransformZ);
    line.SetUseWorldSpace(false);
    line.SetPosition(0, {-1, 0, 0});
    line.SetPosition(1, {1, 0, 0});
    for (const float side : {1, -1})
        for (const float depth : {1, 0}) // by a script that gives two numbers
        {
            line.GetTransform().SetLocalScale({side, 1, depth});
            RenderFrame();
            EXPECT_EQ(window.GetPixel(64, 64)[0], 255) << side << ' ' << depth;
        }
}

/// Scripts give the trails of 2D heroes the scale of these, which is negative once they have turned round.
TEST_F(LinesTest, LinesAreAsWideBelowZero)
{
    auto& line = AddStrip<LineRenderer>();
    line.SetPosition(0, {-1, 0, 0});
    line.SetPosition(1, {1, 0, 0});
    for (const float width : {1, -1})
    {
        line.SetParameter(&LineParameters::widthMultiplier, width);
        RenderFrame();
        EXPECT_EQ(window.GetPixel(64, 61)[0], 255) << width;
        EXPECT_EQ(window.GetPixel(64, 67)[0], 255) << width;
    }
}

TEST_F(LinesTest, LightFallsOnSkewedLinesAsTheyLie)
{
    auto& line = AddStrip<LineRenderer>();
    line.SetParameter(&LineParameters::alignment, kLineAlignTransformZ);
    line.SetParameter(&LineParameters::generateLightingData, true);
    line.SetUseWorldSpace(false);
    line.SetPosition(0, {-1, 0, 0});
    line.SetPosition(1, {1, 0, 0});
    Transform& parent = *MakeGameObject("Parent", {0, 0, 0}).GetTransform();
    line.GetTransform().SetParent(&parent);
    parent.SetLocalScale({3, 1, 1});
    line.GetTransform().SetLocalEulerAngles({0, 45, 0});
    Mesh& mesh = *Mesh::Create();
    line.BakeMesh(mesh, *FindGameObject("Eye").GetComponent<Camera>(), true);
    const Vector3f along = line.GetTransform().TransformVector(Vector3f::kXAxis);
    const Vector3f normal = mesh.GetSharedMeshData().vertices.GetChannelData<Vector3f>(kChannelNormal)[0];
    EXPECT_NEAR(Dot(Normalize(normal), Normalize(along)), 0, 1e-4F);
}

TEST_F(LinesTest, MeshesFaceTheCameraFromWhereTheLineIs)
{
    auto& line = AddStrip<LineRenderer>();
    auto& camera = *FindGameObject("Eye").GetComponent<Camera>();
    line.SetUseWorldSpace(false);
    line.SetPosition(0, {0, -1, -2});
    line.SetPosition(1, {0, 1, 2});
    Mesh& mesh = *Mesh::Create();
    for (const float x : {0, 100})
    {
        line.GetTransform().SetPosition({x, 0, 0});
        camera.GetTransform().SetPosition({x, 0, -10});
        line.BakeMesh(mesh, camera, true);
        EXPECT_LT(Magnitude(mesh.GetLocalBounds().GetExtent() - Vector3f(0.5F, 1, 2)), 0.01F) << x;
        EXPECT_LT(Magnitude(mesh.GetLocalBounds().GetCenter()), 0.01F) << x;
    }
}

TEST_F(LinesTest, OrthographicCamerasSeeTheSameLineEverywhere)
{
    auto& line = AddStrip<LineRenderer>();
    auto& camera = *FindGameObject("Eye").GetComponent<Camera>();
    camera.SetOrthographic(true);
    Mesh& mesh = *Mesh::Create();
    for (const float x : {0, 20})
    {
        line.SetPosition(0, {x, 0, 0});
        line.SetPosition(1, {x, 1, 2}); // upwards and into the depth
        line.BakeMesh(mesh, camera, false);
        const AABB& bounds = mesh.GetLocalBounds();
        EXPECT_NEAR(bounds.GetExtent().x, 0.5F, 0.001F) << x;
        EXPECT_NEAR(bounds.GetExtent().y, 0.5F, 0.001F) << x;
    }
}

TEST_F(LinesTest, TrailsThatWereGoneTakeNewPositions)
{
    auto& trail = AddStrip<TrailRenderer>();
    const Vector3f positions[] = {{1, 0, 0}, {2, 0, 0}};
    trail.AddPositions(positions);
    GetTimeManager().SetCaptureDeltaTime(100);
    GetTimeManager().Update(0);
    trail.AddPositions(positions);
    RenderFrame();
    EXPECT_EQ(trail.GetPositionCount(), 2);
}

struct LineShadowsTest : testing::Test, CubeScene
{
    LineRenderer& AddLine(const Vector3f& end, float width)
    {
        auto& line = AddObject<LineRenderer>({0, 0, 0}, {0, 0, 0});
        line.SetMaterialCount(1);
        line.SetMaterial(Material::CreateMaterial(*m_Shader, 0)->GetInstanceID(), 0);
        line.SetPosition(0, {-1, 1.5F, 0});
        line.SetPosition(1, end);
        line.ChangeParameters().widthMultiplier = width;
        return line;
    }
};

TEST_F(LineShadowsTest, AreAsWideWhenABeamGoesToTheHorizon)
{
    AddGround();
    AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
    const int lightWithoutRope = SumLight();
    AddLine({1, 1.5F, 0.5F}, 0.5F);
    const int light = SumLight();
    EXPECT_NE(light, lightWithoutRope);
    AddLine({10000, 0, 10000}, 0);
    EXPECT_EQ(SumLight(), light);
}

TEST_F(LineShadowsTest, HaveNoTrianglesIfNobodyDrawsThem)
{
    AddGround();
    AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
    LineRenderer& line = AddLine({1, 1.5F, 0.5F}, 0.5F);
    const int64_t withShadow = CountVertexBytes();
    line.SetShadowCastingMode(kShadowCastingOff);
    EXPECT_LT(CountVertexBytes(), withShadow);
    line.SetMaterial(Material::CreateMaterial(AddEngineShader("SpritesDefault"), 0)->GetInstanceID(), 0);
    const int64_t withoutShadow = CountVertexBytes();
    line.SetShadowCastingMode(kShadowCastingOn);
    EXPECT_EQ(CountVertexBytes(), withoutShadow);
}

TEST(LineStripTest, WritesAsManyVerticesAsItSays)
{
    const Vector3f points[] = {{0, 0, -5}, {1, 0, -5}, {1, 0, -5}, {1, 1, -5}, {0, 0, -5}};
    for (const int32_t corners : {0, 3})
        for (const int32_t caps : {0, 1, 4})
            for (const bool isLoop : {false, true})
                for (const bool isLit : {false, true})
                {
                    SCOPED_TRACE(testing::Message() << corners << ' ' << caps << ' ' << isLoop << ' ' << isLit);
                    LineParameters look(kMemTempAlloc);
                    look.numCornerVertices = corners;
                    look.numCapVertices = caps;
                    look.generateLightingData = isLit;
                    const LineStrip strip = {.parameters = &look,
                                             .points = points,
                                             .isLoop = isLoop,
                                             .toRibbon = Matrix4x4f::identity,
                                             .fromRibbon = Matrix4x4f::identity};
                    const LineStripSize size(look, strip.GetPointCount(), isLoop);
                    constexpr uint8_t kUntouched = 0xCD;
                    std::vector<uint8_t> vertices(size.vertexCount * size.vertexStride + 1, kUntouched);
                    std::vector<uint16_t> indices(size.indexCount + 1, 0xCDCD);
                    BuildLineStrip(strip, vertices.data(), indices.data());
                    EXPECT_EQ(vertices.back(), kUntouched);
                    EXPECT_EQ(indices.back(), 0xCDCD);
                    EXPECT_EQ(*std::max_element(indices.begin(), indices.end() - 1), size.vertexCount - 1);
                }
}

namespace
{
struct FlatStrip
{
    std::vector<Vector3f> positions;
    std::vector<float> v; // texture coordinates across the strip
    std::vector<uint16_t> triangles;
};
} // namespace

static FlatStrip BuildFlatMesh(const LineParameters& look, std::span<const Vector3f> points, bool isLoop)
{
    const LineStrip strip = {.parameters = &look,
                             .points = points,
                             .isLoop = isLoop,
                             .toRibbon = Matrix4x4f::identity,
                             .fromRibbon = Matrix4x4f::identity};
    const LineStripSize size(look, strip.GetPointCount(), isLoop);
    std::vector<uint8_t> vertices(size.vertexCount * size.vertexStride);
    FlatStrip mesh;
    mesh.triangles.resize(size.indexCount);
    BuildLineStrip(strip, vertices.data(), mesh.triangles.data());
    for (size_t i = 0; i < size.vertexCount; ++i)
    {
        const uint8_t* const vertex = &vertices[i * size.vertexStride];
        memcpy(&mesh.positions.emplace_back(), vertex, sizeof(Vector3f));
        memcpy(&mesh.v.emplace_back(), vertex + size.vertexStride - sizeof(float), sizeof(float));
    }
    return mesh;
}

static std::vector<Vector3f> BuildFlatStrip(const LineParameters& look, std::span<const Vector3f> points,
                                            bool isLoop = false)
{
    return BuildFlatMesh(look, points, isLoop).positions;
}

TEST(LineStripTest, RoundEndsLieOutsideWhereverTheStripLies)
{
    LineParameters look(kMemTempAlloc);
    look.alignment = kLineAlignTransformZ;
    look.numCapVertices = 1;
    for (const float z : {-5.0F, 5.0F})
    {
        SCOPED_TRACE(z);
        float end = 0;
        for (const Vector3f& vertex : BuildFlatStrip(look, std::vector<Vector3f>{{0, 0, z}, {1, 0, z}}))
            end = std::max(end, vertex.x);
        EXPECT_FLOAT_EQ(end, 1.5F);
    }
}

/// If triangles met in the middle of the strip's end, dots of the background would show through.
TEST(LineStripTest, RoundEndsMeetTheStripAtItsSidesAndGoOnWithItsPicture)
{
    LineParameters look(kMemTempAlloc);
    look.alignment = kLineAlignTransformZ;
    look.numCapVertices = 4;
    const FlatStrip strip = BuildFlatMesh(look, std::vector<Vector3f>{{0, 0, 0}, {1, 0, 0}}, false);
    float area = 0;
    for (size_t i = 0; i < strip.triangles.size(); i += 3)
    {
        const auto getCorner = [&](size_t corner) { return strip.positions[strip.triangles[i + corner]]; };
        const Vector3f a = getCorner(0), b = getCorner(1), c = getCorner(2);
        const float own = Magnitude(Cross(b - a, c - a)) / 2;
        area += own;
        for (const Vector3f& corner : {a, b, c})
            EXPECT_TRUE(own == 0 || std::abs(corner.y) > 0.01F || corner.x < 0 || corner.x > 1) << corner.x;
    }
    EXPECT_NEAR(area, 1 + 5 * std::sin(kPi / 5) / 4, 1e-4F);
    for (size_t i = 0; i < strip.positions.size(); ++i)
        EXPECT_NEAR(strip.v[i], 0.5F - strip.positions[i].y, 1e-5F) << i;
}

TEST(LineStripTest, ShortStripsThatGoStraightBackKeepTheirWidth)
{
    LineParameters look(kMemTempAlloc);
    look.alignment = kLineAlignTransformZ;
    for (float angle = 0; angle < 3; angle += 0.1F)
    {
        const Vector3f forward(std::cos(angle), std::sin(angle), 0), across(-forward.y, forward.x, 0);
        const std::vector<Vector3f> points = {Vector3f::kZero, forward * 0.9F, forward * 0.3F};
        for (const Vector3f& vertex : BuildFlatStrip(look, points))
            EXPECT_NEAR(std::abs(Dot(vertex, across)), 0.5F, 0.001F) << angle;
    }
}

/// A pen's line has a point every few tenths of a millimetre.
TEST(LineStripTest, ThinLinesLookLikeWideOnes)
{
    constexpr float kThin = 0.001F;
    for (const LineAlignment alignment : {kLineAlignView, kLineAlignTransformZ})
    {
        LineParameters look(kMemTempAlloc);
        look.alignment = alignment;
        std::vector<Vector3f> points = {{-2, -1, -5}, {-1, 1, -5}, {0, 1, -4}, {0, 3, -5}, {2, 2, -5}};
        const std::vector<Vector3f> wide = BuildFlatStrip(look, points);
        look.widthMultiplier = kThin;
        for (Vector3f& point : points)
            point *= kThin;
        const std::vector<Vector3f> thin = BuildFlatStrip(look, points);
        for (size_t i = 0; i < wide.size(); ++i)
            EXPECT_LT(Magnitude(thin[i] / kThin - wide[i]), 0.01F) << alignment << " " << i;
    }
}

TEST(LineStripTest, LoopsOfShortPiecesEndWhereTheyBegin)
{
    LineParameters look(kMemTempAlloc);
    look.alignment = kLineAlignTransformZ;
    std::vector<Vector3f> circle;
    for (int i = 0; i < 30; ++i)
    {
        const float angle = float(i) * 0.2F + float(i % 3) * 0.05F;
        circle.push_back({2 * std::cos(angle), 2 * std::sin(angle), 0});
    }
    const std::vector<Vector3f> vertices = BuildFlatStrip(look, circle, true);
    for (const size_t edge : {0, 1})
        EXPECT_LT(Magnitude(vertices[edge] - vertices[vertices.size() - 2 + edge]), 0.0001F);
}
