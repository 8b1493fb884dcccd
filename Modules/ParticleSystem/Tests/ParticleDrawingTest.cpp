#include "GameData/Mesh.h"
#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "GameData/Texture.h"
#include "Modules/ParticleSystem/Geometry/ParticleSystemGeometryJob.h"
#include "Modules/ParticleSystem/ParticleRecord.h"
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemManager.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/Culling/ActiveLight.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CubeScene.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/StoredObjects.h"

#include <array>
#include <cmath>
#include <numbers>
#include <vector>

namespace
{
constexpr float kPi = std::numbers::pi_v<float>;
const ColorRGBA32 kRed(255, 0, 0, 255), kGreen(0, 255, 0, 255), kBlue(0, 0, 255, 255);

/// Particles in front of a camera that sees 10 units of them in each direction.
struct ParticleDrawingTest : testing::Test, RenderingSystem
{
    explicit ParticleDrawingTest(int width = 160, int height = 160) : RenderingSystem(width, height)
    {
        GameData::SerializedFile scene;
        AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {0, 0, -10}}), GameData::Camera());
        LoadScene(scene);
        camera = FindGameObject("Eye").GetComponent<Camera>();
        camera->SetOrthographic(true);
        camera->SetOrthographicSize(5);
        material = Material::CreateMaterial(AddEngineShader("SpritesDefault"), 0);
    }

    ParticleSystem& AddSystem(const std::vector<ParticleRecord>& particles, ParticleRenderMode mode)
    {
        auto& system = Add<ParticleSystem>(MakeGameObject("Sparks", {0, 0, 0}));
        system.GetMainSettings().playOnAwake = false;
        system.GetModules().emission.enabled = false;
        auto& renderer = *system.FindRenderer();
        renderer.SetMaterialCount(1);
        renderer.SetMaterial(material->GetInstanceID(), 0);
        renderer.SetSetting(&ParticleRendererSettings::renderMode, mode);
        std::vector<ParticleRecord> records = particles;
        system.SetParticles(records, 0);
        return system;
    }
    static ParticleRecord MakeParticle(const Vector3f& position, ColorRGBA32 color, float size = 1)
    {
        ParticleRecord particle = {};
        particle.position = position;
        particle.axisOfRotation = {0, 1, 0};
        particle.startSize = {size, size, size};
        particle.color = color;
        particle.startLifetime = particle.remainingLifetime = 5;
        particle.meshIndex = -1;
        return particle;
    }

    static Mesh& MakeTriangle(float height)
    {
        Mesh& triangle = *Mesh::Create();
        const Vector3f corners[] = {{-0.5F, -0.5F, 0}, {0, height - 0.5F, 0}, {0.5F, -0.5F, 0}};
        const uint32_t indices[] = {0, 1, 2};
        triangle.SetVertices(corners, 3);
        triangle.SetIndices(indices, 3, 0, kPrimitiveTriangles);
        return triangle;
    }
    static void SetMeshes(ParticleSystem& system, const std::vector<const Mesh*>& meshes)
    {
        for (size_t i = 0; i < meshes.size(); ++i)
            system.FindRenderer()->SetMesh(int(i), PPtr<Mesh>(meshes[i]));
        system.FindRenderer()->OnMeshesChanged();
    }

    /// The corners of the only particle, in the world, in the next frame.
    std::array<Vector3f, 4> SeeQuad(ParticleSystemRenderer& renderer)
    {
        RenderFrame();
        Mesh& mesh = *Mesh::Create();
        renderer.BakeMesh(mesh, *camera, true, false);
        std::array<Vector3f, 4> corners;
        mesh.ExtractVertexArray(corners.data());
        return corners;
    }

    Camera* camera;
    Material* material;
};

/// What comes behind it draws on job threads.
struct GraphicsJobs
{
    GraphicsJobs() { setenv("OFFSCREEN_THREADS", std::to_string(kGfxThreadingModeLegacyJobs).c_str(), true); }
    ~GraphicsJobs() { unsetenv("OFFSCREEN_THREADS"); }
};
struct ParticlesOnJobsTest : GraphicsJobs, ParticleDrawingTest
{
};

struct OrbitDrawingTest : ParticleDrawingTest
{
    OrbitDrawingTest() : ParticleDrawingTest(640, 480) {}

    /// Whether there is a red square of 42 pixels around this one, which counts from the upper left corner.
    bool ShowsSquareAt(int x, int y)
    {
        const auto isRed = [&](int right, int up) {
            return window.GetPixel(x + right, 479 - y + up) == OffscreenDevice::Pixel{255, 0, 0, 255};
        };
        return isRed(-19, 0) && isRed(19, 0) && isRed(0, -19) && isRed(0, 19) && !isRed(-23, 0) && !isRed(23, 0) &&
               !isRed(0, -23) && !isRed(0, 23);
    }
};
} // namespace

TEST_F(OrbitDrawingTest, AParticleIsSeenWhereItsOrbitLeads)
{
    camera->SetOrthographic(false);
    camera->GetTransform().SetPosition({0, 0, -5});
    ParticleSystem& system = AddSystem({MakeParticle({1, 0, 0}, kRed, 0.5F)}, ParticleRenderMode::kBillboard);
    VelocityModule& velocity = system.GetModules().velocity;
    velocity.enabled = true;
    velocity.orbitalZ.Reset(MinMaxCurve::kConstant, kPi / 2);
    RenderFrame();
    EXPECT_TRUE(ShowsSquareAt(403, 240));
    system.Simulate(ParticleSystem::kSimulateFixedSteps, 1);
    RenderFrame();
    EXPECT_TRUE(ShowsSquareAt(320, 157));
}

TEST_F(ParticleDrawingTest, ParticlesAreQuadsMeshesAndRibbons)
{
    // In the upper row one as it comes, one that is turned, and two of which the nearer one hides the other.
    std::vector<ParticleRecord> quads = {MakeParticle({-4, 4, 0}, kRed), MakeParticle({-2, 4, 0}, kGreen),
                                         MakeParticle({0.3F, 4, -1}, kBlue), MakeParticle({0, 3.8F, 1}, kRed)};
    quads[1].rotation.z = kPi / 4;
    AddSystem(quads, ParticleRenderMode::kBillboard)
        .FindRenderer()
        ->SetSetting(&ParticleRendererSettings::sortMode, ParticleSortMode::kByDistance);

    std::vector<ParticleRecord> streaks = {MakeParticle({3, 4, 0}, kRed, 0.5F), MakeParticle({4, 2, 0}, kGreen, 0.5F)};
    streaks[0].velocity = {1, 0, 0};
    streaks[1].velocity = {1, 1, 0};
    AddSystem(streaks, ParticleRenderMode::kStretch)
        .FindRenderer()
        ->SetSetting(&ParticleRendererSettings::velocityScale, 1.0F);

    std::vector<ParticleRecord> triangles = {MakeParticle({-4, 1, 0}, kRed, 2), MakeParticle({-1.5F, 1, 0}, kBlue, 2)};
    triangles[1].axisOfRotation = {0, 0, 1};
    triangles[1].rotation.z = kPi;
    SetMeshes(AddSystem(triangles, ParticleRenderMode::kMesh), {&MakeTriangle(1)});

    // The oldest one is the first.
    std::vector<ParticleRecord> joints;
    for (int i = 0; i < 5; ++i)
    {
        joints.push_back(MakeParticle({float(i) * 2 - 4, i % 2 ? -1.5F : -3.5F, 0}, kGreen, 0.4F));
        joints.back().remainingLifetime = 1 + float(i);
    }
    ParticleSystem& ribbon = AddSystem(joints, ParticleRenderMode::kNone);
    ribbon.GetModules().trail.enabled = true;
    ribbon.GetModules().trail.mode = TrailModule::Mode::kRibbon;
    ribbon.FindRenderer()->SetTrailMaterial(PPtr<Material>(material));

    RenderFrame();
    EXPECT_TRUE(window.Shows("Particles"));
}

/// In 2D games all are as far away. Which one is on top must not change while they move, and others die.
TEST_F(ParticleDrawingTest, ParticlesOnOnePlaneKeepTheirOrder)
{
    for (const auto mode : {ParticleSortMode::kByDistance, ParticleSortMode::kByDepth})
    {
        constexpr int kCount = 40;
        const auto getLifetime = [](int i) { return 1 + i * 7 % kCount; }; // in tenths of a second
        std::vector<ParticleRecord> particles;
        for (int i = 0; i < kCount; ++i)
        {
            particles.push_back(MakeParticle({0, 0, 0}, ColorRGBA32(uint8_t(i), 255, 0, 255), 9));
            particles.back().velocity = {0.3F * std::sin(float(i)), 0, 0.3F * std::cos(float(i))};
            particles.back().remainingLifetime = 0.1F * float(getLifetime(i));
            particles.back().randomSeed = uint32_t(i * 13 % kCount);
        }
        ParticleSystem& system = AddSystem(particles, ParticleRenderMode::kBillboard);
        system.GetTransform().SetLocalEulerAngles({-90, 0, 0}); // as they come from an editor
        system.FindRenderer()->SetSetting(&ParticleRendererSettings::sortMode, mode);
        for (int time = 0, top = -1; time < kCount; ++time)
        {
            RenderFrame();
            const int seen = window.GetPixel(80, 80)[0];
            EXPECT_TRUE(top < 0 || seen == top || time >= getLifetime(top))
                << int(mode) << ' ' << seen << " hides " << top;
            top = seen;
            system.Simulate(ParticleSystem::kSimulateFixedSteps, 0.1F);
        }
    }
}

/// Also where its edges lie in the middle of pixels.
TEST_F(ParticleDrawingTest, AFrameShowsNothingOfWhatLiesBesideItInItsSheet)
{
    constexpr int kTiles = 2, kTile = 4, kWidth = kTiles * kTile, kPoint = 0;
    std::string pixels;
    for (int i = 0; i < kWidth * kWidth; ++i) // the last frame is white, the others are red
        pixels += i / kWidth < kTile && i % kWidth >= kTile ? std::string(4, '\xFF') : std::string("\xFF\0\0\xFF", 4);
    material->SetTexture(
        FastPropertyName("_MainTex"),
        PPtr<Texture>(&MakeTexture(
            {.name = "Sheet", .width = kWidth, .height = kWidth, .pixels = pixels, .filterMode = kPoint})));
    ParticleSystem& system =
        AddSystem({MakeParticle({0, 0, 0}, {255, 255, 255, 255}, 11.0F / 16)}, ParticleRenderMode::kBillboard);
    UVModule& sheet = system.GetModules().uv;
    sheet.enabled = true;
    sheet.tilesX = sheet.tilesY = kTiles;
    sheet.frameOverTime.Reset(MinMaxCurve::kConstant, 0.75F);
    for (int i = 0; i < 16; ++i)
    {
        constexpr float kHalfPixel = 1.0F / 32;
        camera->GetTransform().SetPosition({float(i % 4) * kHalfPixel, float(i / 4) * kHalfPixel, -10});
        RenderFrame();
        const Picture seen = window.GetPicture();
        size_t redCount = 0;
        for (size_t pixel = 0; pixel < seen.rows.size(); pixel += 4)
            redCount += seen.rows[pixel] == 255 && seen.rows[pixel + 1] == 0;
        EXPECT_EQ(redCount, 0u) << i;
    }
}

/// Builds cut off what is clear around a sprite, and may turn the rest round. The rest is where the particle is.
TEST_F(ParticleDrawingTest, SpritesLookTheSameHoweverTheyArePacked)
{
    std::string pixels; // what is painted of the sprite, and the same turned round
    for (const char color : std::string_view("rgwb"
                                             "bwgr"))
        for (const char channel : std::string_view("rgba"))
            pixels += color == channel || color == 'w' || channel == 'a' ? '\xFF' : '\0';
    Texture2D& texture = MakeTexture({.name = "Page", .width = 4, .height = 2, .pixels = pixels, .filterMode = 0});

    ParticleSystem& system =
        AddSystem({MakeParticle({0, 0, 0}, {255, 255, 255, 255}, 4)}, ParticleRenderMode::kBillboard);
    UVModule& sheet = system.GetModules().uv;
    sheet.enabled = true;
    sheet.mode = UVModule::Mode::kSprites;
    sheet.sprites.clear();
    for (const auto& [x, rotation] : {std::pair{0, kSpriteNotRotated}, {2, kSpriteRotated180}})
    {
        auto* const sprite = CreateEngineObject<Sprite>();
        sprite->Initialize({.texture = &texture, .rect = {0, 0, 4, 4}, .pivot = {0.5F, 0.5F}});
        SpriteRenderData& data = sprite->GetRenderDataForWriting();
        data.textureRect = {float(x), 0, 2, 2};
        data.textureRectOffset = {0, 1};
        data.settingsRaw = rotation << 2;
        sheet.sprites.push_back({PPtr<Object>(sprite)});
    }
    for (int i = 0; i < 2; ++i)
    {
        sheet.frameOverTime.Reset(MinMaxCurve::kConstant, float(i) / 2);
        RenderFrame();
        EXPECT_EQ(window.GetPixel(78, 78), (OffscreenDevice::Pixel{255, 0, 0, 255})) << i;
        EXPECT_EQ(window.GetPixel(82, 78), (OffscreenDevice::Pixel{0, 255, 0, 255})) << i;
        EXPECT_EQ(window.GetPixel(78, 82), (OffscreenDevice::Pixel{0, 0, 255, 255})) << i;
    }
}

TEST_F(ParticleDrawingTest, MeshesMayGrowWhileParticlesHaveThem)
{
    Mesh& mesh = MakeTriangle(1);
    ParticleSystem& system = AddSystem({MakeParticle({0, 0, 0}, kRed)}, ParticleRenderMode::kMesh);
    SetMeshes(system, {&mesh});
    RenderFrame();
    const Vector3f corners[] = {{-5, -10, 0}, {0, 10, 0}, {5, -10, 0}};
    mesh.SetVertices(corners, 3);
    mesh.RecalculateBounds();
    camera->GetTransform().SetPosition({0, 9, -10});
    system.Simulate(ParticleSystem::kSimulateFixedSteps, 0.1F);
    RenderFrame();
    EXPECT_EQ(window.GetPixel(80, 20), (OffscreenDevice::Pixel{255, 0, 0, 255}));
}

/// Else it would vanish at the picture's edge.
TEST_F(ParticleDrawingTest, BoundsHoldAllThatIsDrawn)
{
    using Settings = ParticleRendererSettings;
    Mesh& diagonal = *Mesh::Create(); // of a cube
    const Vector3f corners[] = {{-0.5F, -0.5F, -0.5F}, {0.5F, 0.5F, 0.5F}, {0.5F, -0.5F, 0.5F}};
    const uint32_t indices[] = {0, 1, 2};
    diagonal.SetVertices(corners, 3);
    diagonal.SetIndices(indices, 3, 0, kPrimitiveTriangles);
    diagonal.RecalculateBounds();

    const auto expectWithin =
        [&](const char* what, ParticleRenderMode mode, std::vector<ParticleRecord> particles, const auto& change)
    {
        ParticleSystem& system = AddSystem({}, mode);
        change(system, *system.FindRenderer());
        system.SetParticles(particles, 0);
        system.Simulate(ParticleSystem::kSimulateFixedSteps, 0.02F);
        const AABB bounds = system.FindRenderer()->GetWorldAABB();
        Mesh& mesh = *Mesh::Create();
        system.FindRenderer()->BakeMesh(mesh, *camera, true, mode == ParticleRenderMode::kNone);
        ASSERT_GT(mesh.GetVertexCount(), 0) << what;
        const AABB& drawn = mesh.GetLocalBounds();
        for (int axis = 0; axis < 3; ++axis)
        {
            EXPECT_GE(drawn.GetMin()[axis], bounds.GetMin()[axis] - 0.001F) << what << axis;
            EXPECT_LE(drawn.GetMax()[axis], bounds.GetMax()[axis] + 0.001F) << what << axis;
        }
    };

    ParticleRecord debris = MakeParticle({0, 0, 0}, kRed);
    debris.axisOfRotation = {1, 0, -1};
    for (const float angle : {0.955F, -0.955F}) // on its corner
    {
        debris.rotation.z = angle;
        expectWithin("cube", ParticleRenderMode::kMesh, {debris},
                     [&](ParticleSystem& system, ParticleSystemRenderer&) { SetMeshes(system, {&diagonal}); });
    }

    ParticleRecord spark = MakeParticle({0, 0, 0}, kRed);
    spark.velocity = {5, 0, 0};
    const auto expectStreakWithin = [&](const char* what, const auto& change)
    { expectWithin(what, ParticleRenderMode::kStretch, {spark}, change); };
    expectStreakWithin("grown",
                       [](ParticleSystem& system, ParticleSystemRenderer&)
                       {
                           system.GetModules().size.enabled = true;
                           system.GetModules().size.curve.Reset(MinMaxCurve::kConstant, 4);
                       });
    expectStreakWithin("in the world",
                       [](ParticleSystem& system, ParticleSystemRenderer&)
                       {
                           system.GetMainSettings().simulationSpace = ParticleSystemSimulationSpace::kWorld;
                           system.GetTransform().SetLocalScale({4, 4, 4});
                       });
    expectStreakWithin("faster",
                       [](ParticleSystem& system, ParticleSystemRenderer& renderer)
                       {
                           system.GetModules().velocity.enabled = true;
                           system.GetModules().velocity.speedModifier.Reset(MinMaxCurve::kConstant, 4);
                           renderer.SetSetting(&Settings::velocityScale, 1.0F);
                       });
    expectStreakWithin("pivot",
                       [](ParticleSystem&, ParticleSystemRenderer& renderer) {
                           renderer.SetSetting(&Settings::pivot, {0, 1, 0});
                       });
    expectStreakWithin("freeform",
                       [](ParticleSystem&, ParticleSystemRenderer& renderer)
                       {
                           renderer.SetSetting(&Settings::freeformStretching, true);
                           renderer.SetSetting(&Settings::lengthScale, 6.0F);
                       });
    expectStreakWithin("freeform beside its particle, and larger",
                       [](ParticleSystem& system, ParticleSystemRenderer& renderer)
                       {
                           renderer.SetSetting(&Settings::freeformStretching, true);
                           renderer.SetSetting(&Settings::velocityScale, 1.0F);
                           renderer.SetSetting(&Settings::pivot, {0.5F, 0.5F, 0});
                           system.GetTransform().SetLocalScale({3, 3, 3});
                       });

    auto* const texture = MakeObject<Texture2D>();
    texture->InitTexture(2, 8, kTextureFormatRGBA32);
    auto* const flame = CreateEngineObject<Sprite>();
    flame->Initialize({.texture = texture, .rect = Rectf(0, 0, 2, 8), .pivot = {0.5F, 0}});
    expectWithin("flame", ParticleRenderMode::kBillboard, {spark},
                 [&](ParticleSystem& system, ParticleSystemRenderer&)
                 {
                     UVModule& sheet = system.GetModules().uv;
                     sheet.enabled = true;
                     sheet.mode = UVModule::Mode::kSprites;
                     sheet.sprites[0].sprite = PPtr<Object>(flame);
                     sheet.UpdateSpriteRenderInfo();
                 });

    std::vector<ParticleRecord> joints = {MakeParticle({-3, 0.6F, 0}, kRed), MakeParticle({0, 0, 0}, kRed),
                                          MakeParticle({-3, -0.6F, 0}, kRed)};
    for (int i = 0; i < 3; ++i)
        joints[size_t(i)].remainingLifetime = 1 + float(i);
    expectWithin("spike", ParticleRenderMode::kNone, joints,
                 [this](ParticleSystem& system, ParticleSystemRenderer& renderer)
                 {
                     system.GetModules().trail.enabled = true;
                     system.GetModules().trail.mode = TrailModule::Mode::kRibbon;
                     renderer.SetTrailMaterial(PPtr<Material>(material));
                 });
}

TEST_F(ParticleDrawingTest, ParticlesStayInSightFarFromAWideEmitter)
{
    ParticleSystem& system = AddSystem({MakeParticle({0, 7, 0}, kRed)}, ParticleRenderMode::kBillboard);
    system.GetTransform().SetPosition({0, -4, 0});
    system.GetTransform().SetLocalScale({3, 1, 1});
    RenderFrame();
    EXPECT_EQ(window.GetPixel(80, 128), (OffscreenDevice::Pixel{255, 0, 0, 255}));
}

/// Effects on a ship do so, even while they are paused.
TEST_F(ParticleDrawingTest, ParticlesFollowTheSpaceThatTheyLieIn)
{
    Transform& ship = *MakeGameObject("Ship", {0, 0, 0}).GetTransform();
    ParticleSystem& system = AddSystem({MakeParticle({0, 0, 0}, kRed)}, ParticleRenderMode::kBillboard);
    system.GetMainSettings().simulationSpace = ParticleSystemSimulationSpace::kCustom;
    system.GetMainSettings().customSimulationSpace = PPtr<Transform>(&ship);
    for (const float x : {2.0F, 4.0F})
    {
        ParticleSystemManager::Get().BeginUpdateAll();
        ParticleSystemManager::Get().EndUpdateAll();
        ship.SetPosition({x, 0, 0});
        ParticleSystemManager::Get().FollowOthers(); // as in a game's frame
        RenderFrame();
        EXPECT_EQ(window.GetPixel(80 + int(x) * 16, 80), (OffscreenDevice::Pixel{255, 0, 0, 255})) << x;
        system.PauseHierarchy(true);
    }
}

TEST_F(ParticleDrawingTest, NearTrailsHideFarParticles)
{
    Sprite& sprite = *CreateEngineObject<Sprite>();
    sprite.Initialize(
        {.texture = &MakeTexture({.name = "White", .width = 1, .height = 1, .pixels = "\xFF\xFF\xFF\xFF"}),
         .rect = Rectf(0, 0, 1, 1)});
    const auto addRibbon = [&](const Vector3f& from, const Vector3f& to, ColorRGBA32 color, bool hasSprite)
    {
        std::vector<ParticleRecord> joints = {MakeParticle(from, color), MakeParticle(to, color)};
        joints[1].remainingLifetime = 4;
        ParticleSystem& system = AddSystem(joints, ParticleRenderMode::kBillboard);
        UVModule& sheet = system.GetModules().uv;
        sheet.enabled = hasSprite;
        sheet.mode = UVModule::Mode::kSprites;
        sheet.sprites[0].sprite = PPtr<Object>(&sprite);
        sheet.UpdateSpriteRenderInfo();
        system.GetModules().trail.enabled = true;
        system.GetModules().trail.mode = TrailModule::Mode::kRibbon;
        system.FindRenderer()->SetTrailMaterial(PPtr<Material>(material));
    };
    addRibbon({0, 0, 3}, {0, 3, 3}, kRed, false);
    addRibbon({-3, 0, 0}, {3, 0, 0}, kGreen, false);
    addRibbon({0, -4, -1}, {0, -2, -1}, kRed, true);
    addRibbon({-3, -4, -4}, {3, -4, -4}, kGreen, true);
    RenderFrame();
    EXPECT_EQ(window.GetPixel(80, 80), (OffscreenDevice::Pixel{0, 255, 0, 255}));
    EXPECT_EQ(window.GetPixel(80, 16), (OffscreenDevice::Pixel{0, 255, 0, 255}));
}

TEST_F(ParticlesOnJobsTest, ParticlesLieOverTheirTrails)
{
    constexpr int kDrawsPerJob = 128;
    ASSERT_GT(GetGfxDevice()->GetGraphicsJobWorkerCount(), 1U);
    AddSystem({MakeParticle({0, 0, 100}, kRed)}, ParticleRenderMode::kBillboard); // the others take two draws each
    for (int i = 0; i < kDrawsPerJob / 2; ++i)
    {
        const float distance = 90 - float(i);
        std::vector<ParticleRecord> joints = {MakeParticle({-1, 0, distance}, kGreen),
                                              MakeParticle({1, 0, distance}, kGreen)};
        joints[1].remainingLifetime = 4;
        ParticleSystem& system = AddSystem(joints, ParticleRenderMode::kBillboard);
        TrailModule& trail = system.GetModules().trail;
        trail.enabled = true;
        trail.mode = TrailModule::Mode::kRibbon;
        trail.inheritParticleColor = false; // but white
        system.FindRenderer()->SetTrailMaterial(PPtr<Material>(material));
    }
    RenderFrame();
    EXPECT_EQ(window.GetPixel(80, 80), (OffscreenDevice::Pixel{255, 255, 255, 255}));
    EXPECT_EQ(window.GetPixel(92, 80), (OffscreenDevice::Pixel{0, 255, 0, 255}));
}

TEST_F(ParticleDrawingTest, AFountainOfSparks)
{
    ParticleSystem& system = AddSystem({}, ParticleRenderMode::kBillboard);
    system.GetTransform().SetLocalRotation(
        {-std::numbers::sqrt2_v<float> / 2, 0, 0, std::numbers::sqrt2_v<float> / 2}); // upwards
    system.GetTransform().SetPosition({0, -4, 0});
    ParticleSystemMainSettings& settings = system.GetMainSettings();
    settings.autoRandomSeed = false;
    settings.randomSeed = 1;
    settings.simulationSpace = ParticleSystemSimulationSpace::kWorld;
    ParticleSystemModules& modules = system.GetModules();
    modules.initial.startSpeed.Reset(MinMaxCurve::kConstant, 11);
    modules.initial.startSize.Reset(MinMaxCurve::kConstant, 0.15F);
    modules.initial.startLifetime.Reset(MinMaxCurve::kConstant, 2);
    modules.initial.gravityModifier.Reset(MinMaxCurve::kConstant, 1);
    modules.emission.enabled = true;
    modules.emission.rateOverTime.Reset(MinMaxCurve::kConstant, 250);
    modules.initial.startColor.SetMode(MinMaxGradient::kTwoColors);
    modules.initial.startColor.minColor = ColorRGBAf(1, 0, 0, 1);
    system.Play(true);

    GetTimeManager().SetCaptureDeltaTime(0.02F);
    for (int i = 0; i < 100; ++i)
    {
        GetTimeManager().Update(0);
        ParticleSystemManager::Get().BeginUpdateAll();
        ParticleSystemManager::Get().EndUpdateAll();
        if (i == 24)
        {
            RenderFrame();
            EXPECT_TRUE(window.Shows("SparksRise"));
        }
    }
    EXPECT_NEAR(float(system.GetParticles().GetCount()), 500, 5);
    RenderFrame();
    EXPECT_TRUE(window.Shows("SparksFall"));
}

/// The build has them keep their vertices, though scripts may not read these.
TEST_F(ParticleDrawingTest, MeshesAreSeenThatScriptsMayNotRead)
{
    GameData::StoredObject stored = GameData::Mesh(GameData::CubeMesh());
    stored["m_IsReadable"] = false;
    stored["m_KeepVertices"] = true;
    auto* const cube = CreateEngineObject<Mesh>();
    ReadStored(*cube, stored);
    cube->AwakeFromLoad(kAwakeFromFile);
    SetMeshes(AddSystem({MakeParticle({0, 0, 0}, kRed)}, ParticleRenderMode::kMesh), {cube});
    RenderFrame();
    EXPECT_EQ(window.GetPixel(80, 80)[0], 255);
}

TEST_F(ParticleDrawingTest, MeshesKeepWhatShadersAreTold)
{
    std::vector<ParticleRecord> particles = {MakeParticle({1, 0, 0}, kRed, 3), MakeParticle({2, 0, 0}, kGreen, 3)};
    particles[1].randomSeed = 1;
    ParticleSystem& system = AddSystem(particles, ParticleRenderMode::kBillboard);
    ParticleSystemRenderer& renderer = *system.FindRenderer();
    const int32_t streams[] = {kStreamColor, kStreamUV, kStreamSizeX, kStreamFixedRandom1 + 1, kStreamCenter};
    renderer.SetActiveVertexStreams(streams);
    EXPECT_EQ(renderer.GetActiveVertexStreams().size(), 6);

    Mesh& mesh = *Mesh::Create();
    renderer.BakeMesh(mesh, *camera, false, false);
    ASSERT_EQ(mesh.GetVertexCount(), 8);
    EXPECT_EQ(mesh.GetTotalIndexCount(), 12);
    // The second corner of the second particle.
    Vector4f values[2][8];
    for (uint32_t i = 0; i < 2; ++i)
        mesh.ExtractUvArray(i, &values[i][0].x, 4);
    const Vector4f &first = values[0][5], &second = values[1][5];
    EXPECT_EQ(Vector3f(first.x, first.y, first.z), Vector3f(1, 1, 3));
    EXPECT_FLOAT_EQ(first.w, 0.93606436F);
    EXPECT_EQ(Vector3f(second.y, second.z, second.w), Vector3f(2, 0, 0));
    EXPECT_NE(second.x, first.w);

    const int32_t colorAlone[] = {kStreamColor};
    renderer.SetActiveVertexStreams(colorAlone);
    renderer.BakeMesh(mesh, *camera, false, false);
    Vector3f corners[8];
    mesh.ExtractVertexArray(corners);
    EXPECT_EQ(corners[5], Vector3f(3.5F, 1.5F, 0));

    system.GetModules().trail.enabled = true;
    system.GetModules().trail.mode = TrailModule::Mode::kRibbon;
    renderer.BakeMesh(mesh, *camera, true, true);
    EXPECT_EQ(mesh.GetVertexCount(), 4);
}

TEST_F(ParticleDrawingTest, MeshesOfTrailsInTheWorldLieThere)
{
    ParticleSystem& system = AddSystem({MakeParticle({0, 0, 0}, kRed)}, ParticleRenderMode::kNone);
    system.GetModules().trail.enabled = system.GetModules().trail.worldSpace = true;
    system.Play(false);
    for (const float x : {1.0F, 2.0F, 3.0F})
    {
        system.GetTransform().SetPosition({x, 0, 0});
        GetTimeManager().Update(0);
        ParticleSystemManager::Get().BeginUpdateAll();
        ParticleSystemManager::Get().EndUpdateAll();
    }
    for (const bool usesTransform : {false, true})
    {
        Mesh& mesh = *Mesh::Create();
        system.FindRenderer()->BakeMesh(mesh, *camera, usesTransform, true);
        EXPECT_NEAR(mesh.GetLocalBounds().GetMin().x, 1, 0.01F);
        EXPECT_NEAR(mesh.GetLocalBounds().GetMax().x, 3, 0.01F);
    }
}

TEST_F(ParticleDrawingTest, MeshesFaceTheCameraFromWhereTheEmitterIs)
{
    camera->SetOrthographic(false);
    camera->GetTransform().SetPosition({100, 0, -10});
    ParticleSystem& system = AddSystem({MakeParticle(Vector3f::kZero, kRed)}, ParticleRenderMode::kBillboard);
    system.GetTransform().SetPosition({100, 0, 0});
    system.FindRenderer()->SetSetting(&ParticleRendererSettings::alignment, ParticleRenderAlignment::kFacing);
    const std::array<Vector3f, 4> corners = SeeQuad(*system.FindRenderer());
    EXPECT_LT(Magnitude(corners[0] - Vector3f(-0.5F, 0.5F, 0)), 0.001F);
}

TEST_F(ParticleDrawingTest, QuadsLieAsTheyAreTold)
{
    using Mode = ParticleRenderMode;
    using Alignment = ParticleRenderAlignment;
    constexpr float kHalf = 0.70710677F;
    struct Case
    {
        Mode mode;
        Alignment alignment;
        Vector3f velocity;
        Vector3f first; ///< corner, seen from the centre of a particle with a size of 2
    };
    const Case cases[] = {
        {Mode::kBillboard, Alignment::kView, {0, 0, 0}, {-1, 1, 0}},
        // From (0, 0, -10) it is seen along (1, 0, 1).
        {Mode::kBillboard, Alignment::kFacing, {0, 0, 0}, {-kHalf, 1, kHalf}},
        {Mode::kBillboard, Alignment::kVelocity, {3, 0, 0}, {0, -1, 1}},
        {Mode::kHorizontalBillboard, Alignment::kView, {0, 0, 0}, {-kHalf, 0, kHalf}},
        {Mode::kVerticalBillboard, Alignment::kView, {0, 0, 0}, {-kHalf, kHalf, 0}},
        {Mode::kStretch, Alignment::kView, {0, 5, 0}, {1, 0, 0}},
    };
    Matrix4x4f mirror;
    mirror.SetScale({-1, 1, 1});
    for (const bool isMirrored : {false, true}) // as for water: they aren't turned inside out
        for (const Case& each : cases)
        {
            if (isMirrored)
                camera->SetWorldToCameraMatrix(camera->ComputeImplicitWorldToCameraMatrix() * mirror);
            ParticleRecord particle = MakeParticle({10, 0, 0}, kRed, 2);
            particle.velocity = each.velocity;
            ParticleSystemRenderer& renderer = *AddSystem({particle}, each.mode).FindRenderer();
            renderer.SetSetting(&ParticleRendererSettings::alignment, each.alignment);
            renderer.SetSetting(&ParticleRendererSettings::maxParticleSize, 10.0F);
            Mesh& mesh = *Mesh::Create();
            renderer.BakeMesh(mesh, *camera, false, false);
            Vector3f corners[4];
            ASSERT_EQ(mesh.GetVertexCount(), 4);
            mesh.ExtractVertexArray(corners);
            const Vector3f first = corners[0] - particle.position;
            EXPECT_LT(Magnitude(first - each.first), 0.001F)
                << int(each.mode) << ' ' << int(each.alignment) << ": " << first.x << ' ' << first.y << ' ' << first.z;
        }
}

/// They are seen with one-sided materials, and lit from the right side.
TEST_F(ParticleDrawingTest, RingsFaceTheirWayWhereverTheGunPoints)
{
    ParticleRecord ring = MakeParticle(Vector3f::kZero, kRed);
    ring.velocity = {0, 0, 3};
    ParticleSystem& system = AddSystem({ring}, ParticleRenderMode::kBillboard);
    system.FindRenderer()->SetSetting(&ParticleRendererSettings::alignment, ParticleRenderAlignment::kVelocity);
    for (const float angle : {0.0F, kPi / 4, kPi / 2, kPi})
    {
        const Quaternionf rotation = EulerToQuaternion({0, angle, 0});
        system.GetTransform().SetRotation(rotation);
        const std::array<Vector3f, 4> corners = SeeQuad(*system.FindRenderer());
        const Vector3f normal = Cross(corners[1] - corners[0], corners[2] - corners[0]);
        EXPECT_NEAR(std::abs(Dot(normal, RotateVectorByQuat(rotation, {0, 0, 1}))), 1, 0.001F) << angle;
    }
}

TEST_F(ParticleDrawingTest, QuadsOfMirroredHeroesFaceTheSameWay)
{
    using Mode = ParticleRenderMode;
    camera->GetTransform().SetPositionAndRotation({-7, 0, -7}, EulerToQuaternion({0, kPi / 4, 0}));
    Transform& hero = *MakeGameObject("hero", Vector3f::kZero).GetTransform();
    for (const auto& [mode, alignment] : {std::pair(Mode::kBillboard, ParticleRenderAlignment::kView),
                                          std::pair(Mode::kBillboard, ParticleRenderAlignment::kFacing),
                                          std::pair(Mode::kHorizontalBillboard, ParticleRenderAlignment::kView),
                                          std::pair(Mode::kVerticalBillboard, ParticleRenderAlignment::kView)})
    {
        ParticleSystem& system = AddSystem({MakeParticle({0, 0, 0}, kRed)}, mode);
        system.GetMainSettings().scalingMode = ParticleSystemScalingMode::kHierarchy;
        system.GetTransform().SetParent(&hero);
        ParticleSystemRenderer& renderer = *system.FindRenderer();
        renderer.SetSetting(&ParticleRendererSettings::alignment, alignment);
        const auto getFace = [&](const Vector3f& scale)
        {
            hero.SetLocalScale(scale);
            const auto corners = SeeQuad(renderer);
            return Cross(corners[1] - corners[0], corners[2] - corners[0]);
        };
        const Vector3f face = getFace({1, 1, 1});
        for (const Vector3f& scale : {Vector3f(-1, 1, 1), Vector3f(1, -1, 1), Vector3f(-1, -1, 1), Vector3f(1, 1, -1)})
            EXPECT_LT(Magnitude(getFace(scale) - face), 0.001F)
                << int(mode) << ' ' << int(alignment) << ": " << scale.x << ' ' << scale.y << ' ' << scale.z;
    }
}

/// A hero turns round by a negative scale. Scripts may set that with two numbers only.
TEST_F(ParticleDrawingTest, SparksTrailBehindAHeroWhoHasTurnedRound)
{
    ParticleRecord spark = MakeParticle({0, 0, 0}, kRed);
    spark.velocity = {2, 0, 1};
    ParticleSystem& system = AddSystem({spark}, ParticleRenderMode::kStretch);
    system.GetMainSettings().scalingMode = ParticleSystemScalingMode::kHierarchy;
    Transform& hero = *MakeGameObject("hero", Vector3f::kZero).GetTransform();
    system.GetTransform().SetParent(&hero);
    system.GetTransform().SetLocalRotation(EulerToQuaternion({-kPi / 2, 0, 0}));
    ParticleSystemRenderer& renderer = *system.FindRenderer();
    renderer.SetSetting(&ParticleRendererSettings::velocityScale, 0.5F);
    const auto getBox = [&](const Vector3f& scale)
    {
        hero.SetLocalScale(scale);
        MinMaxAABB box;
        for (const Vector3f& corner : SeeQuad(renderer))
            box.Encapsulate(corner);
        return box;
    };
    for (const bool isFreeform : {false, true})
    {
        renderer.SetSetting(&ParticleRendererSettings::freeformStretching, isFreeform);
        const MinMaxAABB box = getBox({1, 1, 1});
        for (const float depth : {1, 0})
        {
            const MinMaxAABB mirrored = getBox({-1, 1, depth});
            EXPECT_NEAR(mirrored.m_Min.x, -box.m_Max.x, 0.001F) << isFreeform << depth;
            EXPECT_NEAR(mirrored.m_Max.x, -box.m_Min.x, 0.001F) << isFreeform << depth;
            EXPECT_NEAR(mirrored.m_Max.y, box.m_Max.y, 0.001F) << isFreeform << depth;
        }
        hero.SetLocalRotation(EulerToQuaternion({0.3F, 1, 0}));
        const MinMaxAABB turned = getBox({30, 30, 1}), flat = getBox({30, 30, 0});
        EXPECT_NEAR(flat.m_Max.x, turned.m_Max.x, 0.001F) << isFreeform;
        EXPECT_NEAR(flat.m_Max.y, turned.m_Max.y, 0.001F) << isFreeform;
        hero.SetLocalRotation(Quaternionf::kIdentity);
    }
}

struct InstancedParticlesTest : OffscreenCompute, ParticleDrawingTest
{
};

TEST_F(InstancedParticlesTest, TheDeviceMultipliesMeshes)
{
    material = Material::CreateMaterial(AddShaderFile("Modules/ParticleSystem/Tests/Swarm.shader"), 0);
    // Two meshes in turn. In the lower row each particle has triangles of its own.
    std::vector<ParticleRecord> particles;
    for (int i = 0; i < 4; ++i)
    {
        particles.push_back(MakeParticle({float(i) * 2 - 3, 2, 0}, i < 2 ? kRed : kGreen, 1.5F));
        particles.back().meshIndex = i % 2;
    }
    Mesh& tall = MakeTriangle(1.8F);
    const std::vector<const Mesh*> meshes = {&MakeTriangle(1), &tall};
    std::vector<Transform*> rows;
    for (const bool isInstanced : {true, false})
    {
        ParticleSystem& system = AddSystem(particles, ParticleRenderMode::kMesh);
        system.GetParticles().EnableMeshIndex();
        system.SetParticles(particles, 0);
        SetMeshes(system, meshes);
        system.FindRenderer()->SetSetting(&ParticleRendererSettings::enableGPUInstancing, isInstanced);
        rows.push_back(system.GetGameObject().GetTransform());
        for (ParticleRecord& particle : particles)
            particle.position.y = -2;
    }
    RenderFrame();
    EXPECT_TRUE(window.Shows("InstancedParticles"));

    // A baked mesh has triangles of its own, whatever the device does.
    Mesh& baked = *Mesh::Create();
    rows[0]->GetGameObject().GetComponent<ParticleSystemRenderer>()->BakeMesh(baked, *camera, true, false);
    EXPECT_EQ(baked.GetVertexCount(), 12);

    // Each mesh has its own colours, or none.
    const ColorRGBA32 colors[] = {kBlue, kBlue, kBlue};
    tall.SetColors32(colors, 3);
    RenderFrame();
    for (const int y : {48, 112})
    {
        EXPECT_GT(window.GetPixel(32, y)[0], 100) << y;
        EXPECT_EQ(window.GetPixel(64, y)[0], 0) << y;
    }
    tall.SetColors32(nullptr, 0);
    const Vector3f normals[] = {{0, 0, -1}, {0, 0, -1}, {0, 0, -1}};
    tall.SetNormals(normals, 3);
    rows[0]->GetGameObject().GetComponent<ParticleSystemRenderer>()->BakeMesh(baked, *camera, true, false);
    EXPECT_TRUE(baked.GetAvailableChannels() & 1 << kChannelNormal);

    // Mirrored, they aren't inside out.
    for (Transform* row : rows)
        row->SetLocalScale({-1, 1, 1});
    RenderFrame();
    for (const int y : {48, 112})
        EXPECT_GT(window.GetPixel(128, y)[0], 100) << y;

    // Nor are single particles.
    for (Transform* row : rows)
    {
        row->SetLocalScale({1, 1, 1});
        row->GetGameObject().GetComponent<ParticleSystemRenderer>()->SetSetting(&ParticleRendererSettings::flip,
                                                                                {1, 0, 0});
    }
    RenderFrame();
    for (const int y : {48, 112})
        EXPECT_GT(window.GetPixel(128, y)[1], 100) << y;
}

/// Shaders that know nothing of the instances draw them where they are, too.
TEST_F(InstancedParticlesTest, MeshesStayInPlaceWhoeverDrawsThem)
{
    GameData::ShaderDescription plain = ReadEngineShader("../../Modules/ParticleSystem/Tests/Plain");
    GameData::ShaderDescription swarm = ReadEngineShader("../../Modules/ParticleSystem/Tests/Swarm");
    Shader& withoutCaster = AddShader(swarm);
    swarm.passes.push_back(plain.passes[0]);
    plain.passes[0].tags.clear();
    Shader& other = AddShader(plain);
    Shader& withCaster = AddShader(swarm);

    ParticleSystem& system = AddSystem({MakeParticle({3, 0, 0}, kRed, 1.5F)}, ParticleRenderMode::kMesh);
    SetMeshes(system, {&MakeTriangle(1)});
    const auto see = [&](Shader& shader)
    {
        material->SetShader(&shader);
        RenderFrame();
        return window.GetPixel(128, 80);
    };
    using Pixel = OffscreenDevice::Pixel;
    EXPECT_EQ(see(withoutCaster), (Pixel{128, 0, 0, 255})) << "multiplied";
    UVModule& sheet = system.GetModules().uv;
    sheet.enabled = true;
    sheet.mode = UVModule::Mode::kSprites;
    EXPECT_EQ(see(withoutCaster), (Pixel{255, 0, 0, 255})) << "shaders know nothing of sprites";
    sheet.enabled = false;
    system.FindRenderer()->SetMaterialCount(2);
    system.GetModules().trail.enabled = true;
    EXPECT_EQ(see(withoutCaster), (Pixel{255, 0, 0, 255})) << "trails aren't multiplied";
    system.GetModules().trail.enabled = false;
    EXPECT_EQ(see(withCaster), (Pixel{255, 0, 0, 255}));
    camera->SetReplacementShader(&other, "");
    EXPECT_EQ(see(withoutCaster), (Pixel{0, 0, 255, 255}));
    camera->SetReplacementShader(nullptr, "");
    GetGraphicsSettings().m_DepthNormals.m_Shader = PPtr<Shader>(other.GetInstanceID());
    camera->SetDepthTextureMode(kDepthTextureDepthNormals);
    EXPECT_EQ(see(withoutCaster), (Pixel{255, 0, 0, 255}));
    const auto outline = Adopt(NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer));
    outline->AddDrawRenderer(*system.FindRenderer(), Material::CreateMaterial(other, 0), 0, -1);
    camera->GetRenderEvents().AddCommandBuffer(kBeforeImageEffects, *outline);
    EXPECT_EQ(see(withoutCaster), (Pixel{0, 0, 255, 255}));
}

/// Shaders hear how particles move in the world, however these are turned.
TEST_F(ParticleDrawingTest, MultipliedMeshesKnowTheirVelocity)
{
    ParticleRecord rock = MakeParticle({0, 0, 0}, kRed);
    rock.velocity = {3, 0, 0};
    rock.rotation.z = 1;
    ParticleSystem& system = AddSystem({rock}, ParticleRenderMode::kMesh);
    system.GetTransform().SetRotation(EulerToQuaternion({0, kPi, 0}));
    RenderFrame();
    const CullingViewInfo view = CullingViewInfo::FromCamera(*camera, camera->GetWorldToCameraMatrix());
    ParticleSystemGeometryJob geometry(system, *system.FindRenderer(), ParticleView(view));
    const uint8_t streams[] = {kStreamVelocity};
    geometry.layout = ParticleVertexLayout::FromStreams(streams, true);
    geometry.meshes.choice.count = 1;
    struct
    {
        float place[12];
        Vector3f velocity;
    } instance;
    geometry.meshes.instanceSize = sizeof(instance);
    ParticlePrepass prepass(geometry);
    WriteParticleInstances(geometry, prepass, &instance);
    EXPECT_LT(Magnitude(instance.velocity - Vector3f(-3, 0, 0)), 0.001F);
}

TEST_F(ParticleDrawingTest, MirroredFishKeepTheirEyes)
{
    Mesh& fish = *Mesh::Create();
    const Vector3f corners[] = {{-1, -1, 0}, {0, 1, 0}, {1, -1, 0}, {-1, -1, 0}, {0, 1, 0}, {1, -1, 0}};
    const ColorRGBA32 colors[] = {kRed, kRed, kRed, kGreen, kGreen, kGreen}; // the eye is as large as the fish
    const uint32_t indices[] = {0, 1, 2, 3, 4, 5};
    fish.SetVertices(corners, 6);
    fish.SetColors32(colors, 6);
    fish.SetIndices(indices, 6, 0, kPrimitiveTriangles);
    ParticleSystem& swarm = AddSystem({MakeParticle({}, {255, 255, 255, 255})}, ParticleRenderMode::kMesh);
    SetMeshes(swarm, {&fish});
    for (const float side : {1.0F, -1.0F})
    {
        swarm.GetTransform().SetLocalScale({side, 1, 1});
        RenderFrame();
        EXPECT_EQ(window.GetPixel(80, 80), (OffscreenDevice::Pixel{0, 255, 0, 255})) << side;
    }
}

struct ParticleShadowsTest : testing::Test, CubeScene
{
};

TEST_F(ParticleShadowsTest, HaveNoVerticesIfNobodyDrawsThem)
{
    AddGround();
    AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
    auto& system = Add<ParticleSystem>(MakeGameObject("Sparks", {0, 1, 0}));
    system.GetMainSettings().playOnAwake = false;
    std::vector<ParticleRecord> sparks(100, ParticleDrawingTest::MakeParticle({0, 0, 0}, kRed));
    system.SetParticles(sparks, 0);
    ParticleSystemRenderer& renderer = *system.FindRenderer();
    renderer.SetMaterialCount(1);
    const auto countBytes = [&](Shader& shader, ShadowCastingMode mode)
    {
        renderer.SetMaterial(Material::CreateMaterial(shader, 0)->GetInstanceID(), 0);
        renderer.SetShadowCastingMode(mode);
        return CountVertexBytes();
    };
    EXPECT_GT(countBytes(*m_Shader, kShadowCastingOn), countBytes(*m_Shader, kShadowCastingOff));
    Shader& flat = AddEngineShader("SpritesDefault");
    EXPECT_EQ(countBytes(flat, kShadowCastingOn), countBytes(flat, kShadowCastingOff));
}

static std::vector<std::pair<Vector3f, float>> s_FoundLights; // positions and ranges

TEST_F(ParticleDrawingTest, CamerasSeeTheLightsOfParticles)
{
    GameObject& lamp = MakeGameObject("Lamp", {0, 0, 0});
    auto& light = Add<Light>(lamp);
    light.SetRange(4);

    ParticleSystem& system = AddSystem({MakeParticle({-2, 0, 0}, kRed, 0.5F), MakeParticle({2, 0, 0}, kGreen)},
                                       ParticleRenderMode::kBillboard);
    LightsModule& lights = system.GetModules().lights;
    lights.enabled = true;
    lights.light = PPtr<Light>(&light);
    system.GetParticles().EnableLightFlags();
    system.GetParticles().lightFlags.Set(0, true);
    GetTimeManager().SetCaptureDeltaTime(0.02F);
    GetTimeManager().Update(0);
    system.Play(false);
    ParticleSystemManager::Get().BeginUpdateAll();
    ParticleSystemManager::Get().EndUpdateAll();

    constexpr auto kWatch = [](CullResults&, dynamic_array<ActiveLight>& found, int32_t)
    {
        for (const ActiveLight& each : found)
            s_FoundLights.emplace_back(each.position, each.range);
    };
    GlobalCallbacks::Get().addCustomActiveLights.Register(+kWatch);
    RenderFrame();
    ASSERT_EQ(s_FoundLights.size(), 1);
    EXPECT_EQ(s_FoundLights[0].first, Vector3f(-2, 0, 0));
    EXPECT_FLOAT_EQ(s_FoundLights[0].second, 2);

    // They go with their particles, also while nothing moves.
    system.PauseHierarchy(false);
    system.ClearHierarchy(false);
    s_FoundLights.clear();
    RenderFrame();
    GlobalCallbacks::Get().addCustomActiveLights.Unregister(+kWatch);
    EXPECT_TRUE(s_FoundLights.empty());
}
