#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Modules/ParticleSystem/Tests/ParticleFixture.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Player/Settings/QualitySettings.h"

#include <cmath>
#include <random>

namespace
{
struct ParticleShapeTest : ParticleFixture
{
    static ParticleSystem& MakeShape(ParticleShapeType type)
    {
        ParticleSystem& system = MakeSystem();
        ShapeModule& shape = system.GetModules().shape;
        shape.Reset();
        shape.type = type;
        return system;
    }
};

float GetRadius(const Vector3f& p)
{
    return std::hypot(p.x, p.y);
}
bool IsNear(float a, float b)
{
    return std::abs(a - b) < 0.01F;
}
} // namespace

TEST_F(ParticleShapeTest, ParticlesStartOnTheirShape)
{
    using Type = ParticleShapeType;
    struct Case
    {
        Type type;
        float thickness;
        bool (*check)(const Vector3f& place, const Vector3f& direction); // of a shape with a radius of 2
    };
    static constexpr auto kIsOnFace = [](const Vector3f& p)
    { return int(IsNear(std::abs(p.x), 0.5F)) + IsNear(std::abs(p.y), 0.5F) + IsNear(std::abs(p.z), 0.5F); };
    const Case cases[] = {
        {Type::kSphere, 1,
         [](const Vector3f& p, const Vector3f& d) { return Magnitude(p - d * Magnitude(p)) < 0.01F; }},
        {Type::kSphere, 0, [](const Vector3f& p, const Vector3f&) { return IsNear(Magnitude(p), 2); }},
        {Type::kHemisphere, 0.5F,
         [](const Vector3f& p, const Vector3f& d) { return d.z >= 0 && Magnitude(p) > 0.98F && Magnitude(p) < 2.01F; }},
        {Type::kConeBase, 1,
         [](const Vector3f& p, const Vector3f& d)
         { return p.z == 0 && GetRadius(p) <= 2.001F && d.z >= std::cos(25 * 0.01745F) - 0.001F; }},
        {Type::kConeVolume, 0,
         [](const Vector3f& p, const Vector3f& d) { return p.z <= 5 && IsNear(GetRadius(p - d * (p.z / d.z)), 2); }},
        {Type::kBox, 1,
         [](const Vector3f& p, const Vector3f& d) {
             return std::max({std::abs(p.x), std::abs(p.y), std::abs(p.z)}) <= 0.501F && d.z > 0.999F;
         }},
        {Type::kBoxShell, 1, [](const Vector3f& p, const Vector3f&) { return kIsOnFace(p) >= 1; }},
        {Type::kBoxEdge, 1, [](const Vector3f& p, const Vector3f&) { return kIsOnFace(p) >= 2; }},
        {Type::kCircle, 0.5F,
         [](const Vector3f& p, const Vector3f& d)
         { return p.z == 0 && GetRadius(p) > 0.99F && IsNear(GetRadius(d), 1); }},
        {Type::kEdge, 1,
         [](const Vector3f& p, const Vector3f& d) { return p.y == 0 && std::abs(p.x) <= 2.001F && d.y > 0.999F; }},
        {Type::kDonut, 0,
         [](const Vector3f& p, const Vector3f&) { return IsNear(std::hypot(GetRadius(p) - 2, p.z), 0.2F); }},
        {Type::kRectangle, 1, [](const Vector3f& p, const Vector3f& d) { return p.z == 0 && d.z > 0.999F; }},
    };
    for (const Case& c : cases)
    {
        ParticleSystem& system = MakeShape(c.type);
        ShapeModule& shape = system.GetModules().shape;
        shape.radius.value = 2;
        shape.radiusThickness = c.thickness;
        Emit(system, 101);
        const ParticleBuffer& particles = system.GetParticles();
        const MinMaxAABB bounds = shape.CalculateBounds(Matrix3x3f::identity, {0, 0});
        for (size_t i = 0; i < 101; ++i)
        {
            const Vector3f place = particles.position.Get(i), direction = particles.velocity.Get(i) / 5;
            ASSERT_NEAR(Magnitude(direction), 1, 0.001F);
            ASSERT_TRUE(c.check(place, direction))
                << int(c.type) << ": " << place.x << ' ' << place.y << ' ' << place.z;
            for (int axis = 0; axis < 3; ++axis)
                ASSERT_TRUE(place[axis] >= bounds.m_Min[axis] - 0.01F && place[axis] <= bounds.m_Max[axis] + 0.01F);
        }
    }
}

TEST_F(ParticleShapeTest, EachSpokeHasItsSpark)
{
    ParticleSystem& system = MakeShape(ParticleShapeType::kCircle);
    ShapeModule& shape = system.GetModules().shape;
    shape.radiusThickness = 0;
    shape.arc.mode = MultiModeParameter::Mode::kEvenSpread;
    for (const int count : {10, 50})
    {
        system.Clear();
        shape.arc.spread = 1 / float(count);
        Emit(system, uint64_t(count));
        for (int i = 0; i < count; ++i)
            EXPECT_NEAR(system.GetParticles().position.x[size_t(i)], std::cos(6.2831853F / float(count) * float(i)),
                        0.001F)
                << i << " of " << count;
    }
}

TEST_F(ParticleShapeTest, PlacesMoveAlongAnArc)
{
    ParticleSystem& system = MakeShape(ParticleShapeType::kCircle);
    ShapeModule& shape = system.GetModules().shape;
    shape.radiusThickness = 0;
    ParticleBuffer& particles = system.GetParticles();
    const auto getAngle = [&](size_t i) {
        return std::fmod(std::atan2(particles.position.y[i], particles.position.x[i]) * 57.29578F + 360.5F, 360) - 0.5F;
    };

    shape.arc.mode = MultiModeParameter::Mode::kEvenSpread;
    for (const float arc : {360, 180})
    {
        system.Clear();
        shape.arc.value = arc;
        Emit(system, 4);
        for (size_t i = 0; i < 4; ++i)
            EXPECT_NEAR(getAngle(i), arc / (arc == 360 ? 4 : 3) * float(i), 0.1F);
    }

    // 0.3 turns a second, over a quarter.
    shape.arc.mode = MultiModeParameter::Mode::kLoop;
    shape.arc.value = 90;
    shape.arc.speed.Reset(MinMaxCurve::kConstant, 0.3F);
    shape.ResetSeeds(1);
    shape.AdvanceMultiModePhases(system.GetMainSettings(), system.GetState(), 1);
    shape.AdvanceMultiModePhases(system.GetMainSettings(), system.GetState(), 1);
    system.Clear();
    system.GetState().emission.particleSpacing = 0;
    Emit(system, 1);
    EXPECT_NEAR(getAngle(0), 36, 0.1F);
}

TEST_F(ParticleShapeTest, ShapesAreTurnedAndParticlesWithThem)
{
    ParticleSystem& system = MakeShape(ParticleShapeType::kRectangle);
    ShapeModule& shape = system.GetModules().shape;
    shape.rotation = {0, 90, 0};
    shape.position = {0, 3, 0};
    shape.scale = {4, 1, 1};
    shape.alignToDirection = true;
    Emit(system, 50);
    const ParticleBuffer& particles = system.GetParticles();
    float farthest = 0;
    for (size_t i = 0; i < 50; ++i)
    {
        EXPECT_LT(Magnitude(particles.velocity.Get(i) - Vector3f(5, 0, 0)), 0.001F);
        EXPECT_NEAR(particles.position.y[i], 3, 0.501F);
        EXPECT_NEAR(particles.rotation.y[i], 1.5708F, 0.001F);
        farthest = std::max(farthest, std::abs(particles.position.z[i]));
    }
    EXPECT_GT(farthest, 1.5F);
}

/// Systems that can catch up are culled by what their settings tell.
TEST_F(ParticleShapeTest, EstimatedBoundsHoldAllParticles)
{
    std::mt19937 random(1);
    const auto pick = [&random](int count) { return int(random() % uint32_t(count)); };
    const auto number = [&] { return float(pick(100)) / 25 - 2; };
    const auto sometimes = [&](auto& value, auto other) { value = pick(4) == 0 ? other : value; };
    for (int run = 0; run < 300; ++run)
    {
        constexpr int kShapes[] = {0, 2, 4, 5, 8, 10, 12, 15, 16, 17, 18};
        ParticleSystem& system = MakeShape(ParticleShapeType(kShapes[pick(std::size(kShapes))]));
        ParticleSystemModules& modules = system.GetModules();
        ShapeModule& shape = modules.shape;
        sometimes(shape.position, Vector3f(number(), number(), number()));
        sometimes(shape.rotation, Vector3f(number(), number(), number()) * 90);
        sometimes(shape.scale, Vector3f(number(), number(), number()));
        for (float* amount :
             {&shape.randomDirectionAmount, &shape.sphericalDirectionAmount, &shape.randomPositionAmount})
            sometimes(*amount, 1.0F);
        modules.initial.startLifetime.Reset(MinMaxCurve::kConstant, 2);
        modules.initial.startSpeed.Reset(MinMaxCurve::kConstant, number());
        modules.initial.startSize.Reset(MinMaxCurve::kConstant, 0.1F);
        sometimes(modules.velocity.enabled, true);
        modules.velocity.inWorldSpace = true;
        modules.velocity.x.Reset(MinMaxCurve::kConstant, number());
        if (pick(4) == 0)
            system.GetTransform().SetLocalScale({number(), number(), number()});
        modules.emission.rateOverTime.Reset(MinMaxCurve::kConstant, 50);
        system.Simulate(ParticleSystem::kSimulateFixedSteps | ParticleSystem::kSimulateRestart, 3);
        const MinMaxAABB& bounds = system.GetState().bounds;
        const ParticleBuffer& particles = system.GetParticles();
        for (size_t i = 0; i < particles.GetCount(); ++i)
            for (int axis = 0; axis < 3; ++axis)
            {
                const float place = particles.position.Get(i)[axis];
                ASSERT_TRUE(place > bounds.m_Min[axis] - 0.02F && place < bounds.m_Max[axis] + 0.02F) << run;
            }
    }
}

/// The tails reach back beyond the place where the particle was born.
TEST_F(ParticleShapeTest, EstimatedBoundsHoldTheTailsOfRain)
{
    for (const bool isFallingByModule : {false, true})
    {
        ParticleSystem& system = MakeSystem();
        system.FindRenderer()->SetSetting(&ParticleRendererSettings::renderMode, ParticleRenderMode::kStretch);
        system.FindRenderer()->SetSetting(&ParticleRendererSettings::velocityScale, 1.0F);
        ParticleSystemModules& modules = system.GetModules();
        modules.initial.startSpeed.Reset(MinMaxCurve::kConstant, isFallingByModule ? 0 : -8);
        modules.velocity.enabled = isFallingByModule;
        modules.velocity.z.Reset(MinMaxCurve::kConstant, -8);
        Restart(system);
        EXPECT_GT(system.GetState().bounds.m_Max.z, 8) << isFallingByModule;

        modules.size.enabled = true; // they are twice as long as wide
        modules.size.curve.Reset(MinMaxCurve::kConstant, 10);
        Restart(system);
        EXPECT_GT(system.GetState().bounds.m_Max.z, 8 + 20) << isFallingByModule;
    }
}

TEST_F(ParticleShapeTest, PicturesColourParticlesAndTakeThemAway)
{
    // The left half is red, the right one has no alpha.
    auto* texture = MakeObject<Texture2D>();
    texture->InitTexture(2, 1, kTextureFormatRGBA32);
    const ColorRGBA32 pixels[] = {{255, 0, 0, 255}, {0, 255, 0, 0}};
    texture->SetAllPixels32(0, pixels, 2);
    ParticleSystem& system = MakeShape(ParticleShapeType::kRectangle);
    ShapeModule& shape = system.GetModules().shape;
    shape.texture = PPtr<Texture2D>(texture);
    shape.textureClipThreshold = 0.5F;
    Emit(system, 100);
    const ParticleBuffer& particles = system.GetParticles();
    EXPECT_GT(particles.GetCount(), 30u);
    EXPECT_LT(particles.GetCount(), 70u);
    for (size_t i = 0; i < particles.GetCount(); ++i)
    {
        EXPECT_LT(particles.position.x[i], 0);
        EXPECT_EQ(particles.color[i], 0xFF0000FF);
    }

    const ColorRGBA32 otherPixels[] = {{0, 0, 255, 255}, {0, 0, 255, 255}};
    texture->SetAllPixels32(0, otherPixels, 2);
    system.Clear();
    Emit(system, 100);
    EXPECT_EQ(particles.GetCount(), 100u);
    EXPECT_EQ(particles.color[0], 0xFFFF0000);
}

/// The mesh is turned below a parent with an uneven scale.
TEST_F(ParticleShapeTest, ParticlesStartOnWhatIsSkewed)
{
    const Vector3f corner = {1, 2, 0};
    Mesh& mesh = *Mesh::Create();
    const uint32_t indices[] = {0, 0, 0};
    mesh.SetVertices(&corner, 1);
    mesh.SetIndices(indices, 3, 0, kPrimitiveTriangles);
    GameObject &house = MakeGameObject("house", {4, 0, 0}), &statue = MakeGameObject("statue", {0, 1, 0});
    house.GetTransform()->SetLocalScale({3, 1, 0.5F});
    statue.GetTransform()->SetParent(house.GetTransform(), Transform::kKeepLocalPose);
    statue.GetTransform()->SetLocalRotation(Quaternionf(0, 0, 0.6F, 0.8F));
    Add<MeshFilter>(statue).SetSharedMesh(PPtr<Mesh>(&mesh));
    ParticleSystem& system = MakeShape(ParticleShapeType::kMeshRenderer);
    system.GetModules().shape.meshRenderer = PPtr<MeshRenderer>(&Add<MeshRenderer>(statue));
    for (const auto mode :
         {ParticleSystemScalingMode::kHierarchy, ParticleSystemScalingMode::kLocal, ParticleSystemScalingMode::kShape})
    {
        system.GetMainSettings().scalingMode = mode;
        Restart(system);
        system.Emit(1);
        const Vector3f place = system.GetState().localToWorld.MultiplyPoint3(system.GetParticles().position.Get(0));
        EXPECT_LT(Magnitude(place - statue.GetTransform()->TransformPoint(corner)), 1e-4F) << int(mode);
    }
}

/// Scripts may not read the skins of a finished game, but these keep their vertices.
TEST_F(ParticleShapeTest, ParticlesStartOnFigures)
{
    const Vector3f corner = {1, 2, 0};
    const uint32_t indices[] = {0, 0, 0};
    const BoneWeights4 weights = {{1}, {0}};
    Mesh& skin = *Mesh::Create();
    skin.SetVertices(&corner, 1);
    skin.SetIndices(indices, 3, 0, kPrimitiveTriangles);
    skin.SetBoneWeights4(&weights, 1);
    skin.SetBindposes(&Matrix4x4f::identity, 1);
    skin.UploadMeshData(true);
    SetManagerPtrInContext(kQualitySettings, MakeObject<QualitySettings>()); // how many bones move a vertex
    GetQualitySettings().Reset();
    auto& hero = Add<SkinnedMeshRenderer>(MakeGameObject("hero", {0, 0, 0}));
    hero.SetMesh(PPtr<Mesh>(&skin));
    hero.SetBones({PPtr<Transform>(&hero.GetTransform())});
    for (const auto type : {ParticleShapeType::kMesh, ParticleShapeType::kSkinnedMeshRenderer})
    {
        ParticleSystem& system = MakeShape(type);
        system.GetModules().shape.mesh = PPtr<Mesh>(&skin);
        system.GetModules().shape.skinnedMeshRenderer = PPtr<SkinnedMeshRenderer>(&hero);
        Emit(system, 1);
        ASSERT_EQ(system.GetParticles().GetCount(), 1);
        EXPECT_EQ(system.GetParticles().position.Get(0), corner) << int(type);
    }
}

TEST_F(ParticleShapeTest, ParticlesStartOnMeshes)
{
    // Two triangles, one of them three times as large.
    Mesh& mesh = *Mesh::Create();
    const Vector3f corners[] = {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {5, 0, 0}, {5, 3, 0}, {6, 0, 0}};
    const uint32_t indices[] = {0, 1, 2, 3, 4, 5};
    mesh.SetVertices(corners, 6);
    mesh.SetIndices(indices, 6, 0, kPrimitiveTriangles);

    ParticleSystem& system = MakeShape(ParticleShapeType::kMesh);
    ShapeModule& shape = system.GetModules().shape;
    shape.mesh = PPtr<Mesh>(&mesh);
    shape.meshSpawn.mode = MultiModeParameter::Mode::kLoop;
    Emit(system, 4);
    Emit(system, 4);
    const ParticleBuffer& particles = system.GetParticles();
    ASSERT_EQ(particles.GetCount(), 8);
    for (size_t i = 0; i < 8; ++i)
        EXPECT_EQ(particles.position.Get(i), corners[i % 6]) << i;

    Restart(system);
    shape.placementMode = ShapeModule::Placement::kTriangle;
    shape.meshNormalOffset = 2;
    Emit(system, 1000);
    int inLarge = 0;
    for (size_t i = 0; i < particles.GetCount(); ++i)
    {
        const Vector3f place = particles.position.Get(i);
        const bool isInLarge = place.x >= 4.999F;
        inLarge += isInLarge;
        EXPECT_LE(isInLarge ? place.x - 5 + place.y / 3 : place.x + place.y, 1.001F);
        EXPECT_FLOAT_EQ(place.z, 2);
    }
    EXPECT_NEAR(inLarge, 750, 50);

    // Places on the texture that are no numbers.
    const std::vector<float> coordinates(12, NAN);
    mesh.SetUv(0, coordinates.data(), 2, 6);
    auto* texture = MakeObject<Texture2D>();
    texture->InitTexture(1, 1, kTextureFormatRGBA32);
    const ColorRGBA32 red(255, 0, 0, 255);
    texture->SetAllPixels32(0, &red, 1);
    shape.texture = PPtr<Texture2D>(texture);
    Restart(system);
    Emit(system, 4);
    EXPECT_EQ(particles.color[0], 0xFF0000FF);
}
