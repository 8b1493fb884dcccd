#include "Modules/Cloth/Cloth.h"
#include "GameData/Mesh.h"
#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "Modules/Cloth/ClothModule.h"
#include "Modules/Cloth/SimulatedCloth.h"
#include "Modules/Cloth/Tests/ClothFrame.h"
#include "Modules/Physics/Colliders/CapsuleCollider.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Modules/ClothModuleInterface.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/PhysicsSystem.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredAssets.h"

#include <cmath>
#include <utility>
#include <vector>

namespace
{
/// A chequered flag, 3 units wide and 2 high, from its pole at x = 0 on. No two squares share a vertex.
constexpr int kColumns = 18, kRows = 12;
Mesh& MakeFlag()
{
    std::vector<Vector3f> positions;
    std::vector<Vector3f> normals;
    std::vector<ColorRGBA32> colors;
    std::vector<uint16_t> triangles;
    for (int row = 0; row < kRows; ++row)
        for (int column = 0; column < kColumns; ++column)
        {
            for (const int corner : {0, 1, 2, 2, 1, 3})
                triangles.push_back(uint16_t(positions.size() + corner));
            for (int corner = 0; corner < 4; ++corner)
            {
                positions.emplace_back(float(column + corner % 2) / 6, float(row + corner / 2) / 6, 0.0F);
                normals.push_back({0, 0, -1});
                colors.push_back((row / 3 + column / 3) % 2 ? ColorRGBA32(255, 255, 255, 255)
                                                            : ColorRGBA32(200, 30, 30, 255));
            }
        }
    Mesh& mesh = *Mesh::Create();
    mesh.SetVertices(positions.data(), positions.size());
    mesh.SetNormals(normals.data(), normals.size());
    mesh.SetColors32(colors.data(), colors.size());
    mesh.SetIndices(triangles.data(), triangles.size(), 0, kPrimitiveTriangles);
    return mesh;
}

struct ClothTest : testing::Test, RenderingSystem, TestScripts
{
    ClothTest() : RenderingSystem(240, 160)
    {
        StartPhysics();
        GameData::SerializedFile scene;
        GameData::StoredObject camera = GameData::Camera();
        camera["m_BackGroundColor"] = GameData::Color("m_BackGroundColor", {0.2F, 0.4F, 0.7F, 1});
        AddBehaviour(
            scene, AddGameObject(scene, "Eye", {.position = {3.2F, 1.4F, -2.6F}, .rotation = {0.15F, -0.3F, 0, 0.94F}}),
            std::move(camera));
        LoadScene(scene);
        GetClothModuleInterface()->SetGravity({0, -9.81F, 0});
    }
    ~ClothTest()
    {
        DestroyGameObjects();
        DestroyAllObjects();
        StopPhysics();
    }

    /// Adds a flag whose mesh has no bones.
    static Cloth& AddFlag(const Vector3f& position)
    {
        GameObject& pole = MakeGameObject("Pole", position);
        auto& renderer = Add<SkinnedMeshRenderer>(pole);
        Material* material = Material::CreateMaterial(AddEngineShader("SpritesDefault"), 0);
        renderer.SetMesh(PPtr<Mesh>(&MakeFlag()));
        renderer.SetMaterialCount(1);
        renderer.SetMaterial(material->GetInstanceID(), 0);
        return Add<Cloth>(pole);
    }
    /// Everything along x = 0 stays there.
    static void FixAtPole(Cloth& cloth)
    {
        std::vector<ClothConstrainCoefficients> coefficients;
        for (const Vector3f& place : cloth.GetSimulated()->GetPositions())
            coefficients.push_back({.maxDistance = place.x == 0 ? 0 : ClothConstrainCoefficients::kFree});
        cloth.SetCoefficients(coefficients);
    }

    static SkinnedMeshRenderer& GetRenderer(const Cloth& cloth)
    {
        return *cloth.GetGameObject().GetComponent<SkinnedMeshRenderer>();
    }
    static void Run(int frames, bool haveFixedSteps = true)
    {
        for (int i = 0; i < frames; ++i)
        {
            RunClothFrame(haveFixedSteps);
            RenderFrame();
        }
    }
};
} // namespace

TEST_F(ClothTest, FlagsBlowOnWhenTheirMeshWasUnloaded)
{
    GameData::SerializedFile file;
    file.Add(GameData::Mesh(
        {.vertices = {{{0, 0, 0}}, {{0, 1, 0}}, {{1, 0, 0}}, {{1, 1, 0}}}, .subMeshes = {{0, 1, 2, 2, 1, 3}}}));
    folder.Write("cloth", file.Bytes());
    Cloth& flag = AddFlag({});
    GetRenderer(flag).SetMesh(GetStoredAsset<Mesh>("cloth"));
    Run(1);
    FixAtPole(flag);
    flag.SetExternalAcceleration({0, 0, 20});
    Run(20);
    UnloadAsset(GetStoredAsset("cloth"));
    Run(20);
    EXPECT_GT(flag.GetSimulated()->GetPositions()[2].z, 0.3F);
}

TEST_F(ClothTest, FlagsBlowInTheWind)
{
    Cloth& flag = AddFlag({0, -0.5F, 0});
    FixAtPole(flag);
    flag.SetRandomAcceleration({4, 4, 8});
    for (int i = 0; i <= 60; ++i)
    {
        flag.SetExternalAcceleration({16, 6, 25 * std::sin(float(i) * 0.3F)}); // gusts
        Run(1);
    }
    EXPECT_TRUE(window.Shows("Flag"));
    EXPECT_EQ(flag.GetSimulated()->GetPositions().size(), (kColumns + 1) * (kRows + 1)); // its squares hold together
    const AABB bounds = GetRenderer(flag).GetWorldAABB();
    EXPECT_GT(bounds.m_Extent.z, 0.2F);
    EXPECT_LT(bounds.m_Extent.x, 1.6F);
    flag.SetEnabled(false);
    EXPECT_GE(GetRenderer(flag).GetWorldAABB().GetMax().x, 3) << "stretched out again, it would vanish";
}

TEST_F(ClothTest, FlagsBlowAsFastWhereOnlySomeFramesAreRendered)
{
    struct BusyDevice : NullGfxDevice
    {
        BusyDevice() : NullGfxDevice(kMemGfxDevice) {}
        bool IsReadyToRender() override { return false; }
    } busy;
    Cloth& flag = AddFlag({});
    Run(1);
    FixAtPole(flag);
    flag.SetExternalAcceleration({0, 0, 20});
    GfxDevice* const device = GetGfxDevice();
    for (int i = 0; i < 20; ++i)
    {
        SetGfxDeviceThreadLocal(&busy);
        RunClothStep();
        SetGfxDeviceThreadLocal(device);
        Run(1, false);
    }
    EXPECT_GT(flag.GetSimulated()->GetPositions().back().z, 0.3F);
}

TEST_F(ClothTest, ClothHangsDownWhateverItsRootDoes)
{
    const Vector3f corner = {1, 2, 3};
    for (const float scale : {1.0F, 0.5F, -0.5F})
    {
        Cloth& cloth = AddFlag(corner);
        const ClothConstrainCoefficients fixed = {.maxDistance = 0};
        cloth.SetCoefficients({&fixed, 1});
        Run(1);
        Transform& root = cloth.GetTransform();
        root.SetLocalRotation(EulerToQuaternion({0.4F, 0.8F, scale}));
        root.SetLocalScale({scale, std::abs(scale), std::abs(scale)});
        cloth.SetCoefficients({&fixed, 1}); // makes it anew, in this size
        ClothSettings settings = cloth.GetSettings();
        settings.damping = 0.5F;
        cloth.SetSettings(settings);
        Run(400);

        // As it is drawn, and as scripts bake it.
        const AABB drawn = GetRenderer(cloth).GetWorldAABB();
        Mesh& mesh = *Mesh::Create();
        GetRenderer(cloth).BakeMesh(mesh, true);
        const AABB baked = TransformAABB(mesh.GetLocalBounds(), root.GetLocalToWorldMatrix());
        const float length = std::sqrt(13.0F) * std::abs(scale);
        EXPECT_NEAR(drawn.GetMin().y, corner.y - length, 0.3F) << scale;
        EXPECT_NEAR(baked.GetMin().y, corner.y - length, 0.3F) << scale;
        EXPECT_TRUE(CompareApproximately(drawn.m_Center, Vector3f(corner.x, corner.y - length / 2, corner.z), 0.3F));
    }
}

TEST_F(ClothTest, ClothThatComesBackIntoSightFallsOn)
{
    Cloth &seen = AddFlag({0, 0, 0}), &hidden = AddFlag({0, 0, 0});
    FixAtPole(seen);
    FixAtPole(hidden);
    Run(10);
    GetRenderer(hidden).SetEnabled(false);
    Run(3);
    GetRenderer(hidden).SetEnabled(true);
    Run(5);
    for (size_t i = 0; i < seen.GetSimulated()->GetPositions().size(); ++i)
        EXPECT_NEAR(hidden.GetSimulated()->GetPositions()[i].y, seen.GetSimulated()->GetPositions()[i].y, 0.002F);
}

/// Each side is lit from where the light comes, on mirrored people as well.
TEST_F(ClothTest, NormalsPointAsThoseOfTheMesh)
{
    GetClothModuleInterface()->SetGravity({0, 0, 0});
    const Vector3f corners[] = {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {0, 0, 0}, {0, 1, 0}, {1, 0, 0}};
    const Vector3f normals[] = {{0, 0, -1}, {0, 0, -1}, {0, 0, -1}, {0, 0, 1}, {0, 0, 1}, {0, 0, 1}};
    const uint16_t triangles[] = {0, 1, 2, 3, 5, 4};
    Cloth& cloth = AddFlag({});
    for (const size_t sides : {1, 2})
        for (const float scale : {1.0F, -1.0F})
        {
            Mesh& mesh = *Mesh::Create();
            mesh.SetVertices(corners, 3 * sides);
            mesh.SetNormals(normals, 3 * sides);
            mesh.SetIndices(triangles, 3 * sides, 0, kPrimitiveTriangles);
            GetRenderer(cloth).SetMesh(PPtr<Mesh>(&mesh));
            cloth.GetTransform().SetLocalScale({scale, 1, 1});
            Run(2);
            Mesh& baked = *Mesh::Create();
            GetRenderer(cloth).BakeMesh(baked, true);
            const auto drawn = baked.GetSharedMeshData().vertices.GetChannelData<Vector3f>(kChannelNormal);
            for (size_t i = 0; i < 3 * sides; ++i)
                EXPECT_TRUE(CompareApproximately(drawn[i], normals[i])) << sides << scale << i;
        }
}

/// Whether a frame has one step of the physics, two or none, and whether they run in frames or in steps.
TEST_F(ClothTest, CapesOfRunnersDontTremble)
{
    TimeManager& time = GetTimeManager();
    for (const bool runsInSteps : {false, true})
        for (const float frame : {1 / 30.0F, 1 / 60.0F, 1 / 144.0F})
        {
            time.SetCaptureDeltaTime(frame);
            Cloth& cape = AddFlag({0, 0, 0});
            FixAtPole(cape);
            cape.SetExternalAcceleration({0, 0, -20});
            ClothSettings settings = cape.GetSettings();
            settings.damping = 0.3F;
            cape.SetSettings(settings);
            GetRenderer(cape).SetUpdateWhenOffscreen(true);
            const auto run = [&](bool isNow)
            {
                if (isNow)
                    cape.GetTransform().SetPosition({0, 0, float(5 * time.GetCurTime())});
            };
            float place = 0, way = 0, jerk = 0;
            for (int i = 0; float(i) * frame < 4; ++i)
            {
                time.Update(0);
                while (time.StepFixedTime())
                {
                    run(runsInSteps);
                    RunClothStep();
                }
                run(!runsInSteps);
                RunClothFrame(0);
                const float placeBefore = std::exchange(place, cape.GetSimulated()->GetPositions().back().z);
                const float wayBefore = std::exchange(way, place - placeBefore);
                if (float(i) * frame > 3)
                    jerk = std::max(jerk, std::abs(way - wayBefore));
            }
            EXPECT_LT(jerk, 0.01F) << frame << runsInSteps;
            DestroyObjectImmediate(&cape.GetGameObject());
        }
}

TEST_F(ClothTest, ClothLiesOnColliders)
{
    Cloth& cloth = AddFlag({-1.5F, 0, 0});
    cloth.GetTransform().SetRotation(EulerToQuaternion({1.57079633F, 0, 0})); // flat
    GameObject& ball = MakeGameObject("Ball", {0, -0.6F, 1});
    const ClothSphereColliderPair pair = {PPtr<SphereCollider>(&Add<SphereCollider>(ball)), {}};
    GameObject& beam = MakeGameObject("Beam", {0, -3, 1});
    auto& capsule = Add<CapsuleCollider>(beam);
    capsule.SetDirection(2);
    capsule.SetHeight(5);
    const PPtr<CapsuleCollider> capsules[] = {PPtr<CapsuleCollider>(&capsule)};
    cloth.SetSphereColliders({&pair, 1});
    cloth.SetCapsuleColliders(capsules);
    ClothSettings settings = cloth.GetSettings();
    settings.damping = 0.3F; // it neither hops nor slides off
    cloth.SetSettings(settings);
    Run(50);
    const auto getHighest = [&] { return GetRenderer(cloth).GetWorldAABB().GetMax().y; };
    EXPECT_NEAR(getHighest(), -0.1F, 0.05F);
    DestroyObjectHighLevel(&ball);
    Run(100);
    EXPECT_NEAR(getHighest(), -2.5F, 0.2F);

    // Made anew where nobody sees it, while others are simulated
    AddFlag({0, 0, 3});
    GetRenderer(cloth).SetEnabled(false);
    Run(1);
    cloth.SetCoefficients({});
    Run(2);
    GetRenderer(cloth).SetEnabled(true);
    Run(100);
    EXPECT_NEAR(getHighest(), -2.5F, 0.2F);
}

TEST_F(ClothTest, ChangesReachTheSimulation)
{
    Cloth& cloth = AddFlag({0, 0, 0});
    SkinnedMeshRenderer& renderer = GetRenderer(cloth);
    const auto getDepth = [&]
    {
        float depth = 0;
        for (const Vector3f& place : cloth.GetSimulated()->GetPositions())
            depth = std::max(depth, std::abs(place.z));
        return depth;
    };
    FixAtPole(cloth);
    GetClothModuleInterface()->SetGravity({0, 0, 0});
    Run(10);
    EXPECT_NEAR(getDepth(), 0, 1e-4F);
    GetClothModuleInterface()->SetGravity({0, 0, 5});
    Run(20);
    EXPECT_GT(getDepth(), 0.05F);

    // Nobody sees how it is carried away.
    renderer.SetEnabled(false);
    Run(2);
    const float depth = getDepth();
    renderer.GetTransform().SetPosition({-12.8F, -5.6F, 10.4F}); // still before the camera
    renderer.SetEnabled(true);
    Run(4);
    EXPECT_NEAR(getDepth(), depth, 0.2F);

    // From the bones to the simulation, each time that a script wants it
    for (int i = 0; i < 2; ++i)
    {
        cloth.SetEnabledFading(true, 0.2F);
        Run(1);
        EXPECT_LT(getDepth(), depth / 2);
        Run(12);
        EXPECT_GT(getDepth(), depth / 2);
    }

    // Back to the bones, and then it is theirs.
    cloth.SetEnabledFading(false, 0.2F);
    Run(5);
    EXPECT_TRUE(cloth.GetEnabled());
    Run(10);
    EXPECT_FALSE(cloth.GetEnabled());
    EXPECT_EQ(renderer.GetClothSlot(), SkinnedMeshRenderer::kNoCloth);
    cloth.SetEnabled(true);
    Run(1);
    EXPECT_NEAR(getDepth(), 0, 0.01F);
    cloth.SetEnabled(false);
    Run(1, false);
    EXPECT_EQ(renderer.GetClothSlot(), SkinnedMeshRenderer::kNoCloth) << "between two fixed steps, too";
    cloth.SetEnabled(true);

    // A smaller mesh, and one that is no good.
    const Vector3f corners[] = {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}};
    const uint16_t triangle[] = {0, 1, 2};
    Mesh& small = *Mesh::Create();
    small.SetVertices(corners, 3);
    small.SetIndices(triangle, 3, 0, kPrimitiveTriangles);
    renderer.SetMesh(PPtr<Mesh>(&small));
    Run(20); // the first of the coefficients stay: one corner is free
    EXPECT_EQ(cloth.GetSimulated()->GetPositions().size(), 3);
    EXPECT_GT(getDepth(), 0.05F);

    log.TakeText();
    const ClothConstrainCoefficients fixed = {.maxDistance = 0};
    cloth.SetCoefficients(std::vector(3, fixed));
    Run(3);
    EXPECT_EQ(log.TakeText(), "Cannot bake Cloth: : All cloth particles are fixed.\n");
    EXPECT_EQ(renderer.GetClothSlot(), SkinnedMeshRenderer::kNoCloth); // drawn as its bones have it
    cloth.SetCoefficients({&fixed, 1});                                // the others are free
    cloth.SetExternalAcceleration({NAN, 0, 0});
    Run(3);
    EXPECT_EQ(getDepth(), 0);
    cloth.SetExternalAcceleration({0, 0, 0});
    Run(20);
    EXPECT_GT(getDepth(), 0.05F);

    DestroyObjectHighLevel(&renderer.GetGameObject());
    Run(1);
}

TEST_F(ClothTest, ScriptsReachEverything)
{
    RegisterClothInternalCalls();
    RunScript("Game.ClothCalls", "CheckCloth");
}
