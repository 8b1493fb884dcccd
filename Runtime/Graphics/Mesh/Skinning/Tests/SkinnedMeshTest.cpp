/*
 * Tests skinned meshes from the pose of their bones to the picture, the vertex buffers, the bounds
 * and the baked meshes. MakeRibbon gives a shape whose last vertex can be worked out by hand, and
 * MakeLump gives random data for comparing the processor with the device. The fixture sets up a
 * camera and a material; its UpdateAndRender runs the player loop step that skins and then renders
 * a frame. Tests that call only one of the two check what happens when drawing comes first or when
 * jobs are still running.
 */
#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/Skinning/BlendShapes.h"
#include "Runtime/Graphics/Mesh/Skinning/SkinMeshInfo.h"
#include "Runtime/Graphics/Mesh/Skinning/Tests/SkinningOnGPU.h"
#include "Runtime/Graphics/RendererBounds.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <cmath>
#include <numeric>
#include <random>
#include <vector>

namespace
{
/// A ribbon, 4 units high, with a bone at its foot and one in its middle. "Wide" spreads its upper end.
Mesh& MakeRibbon()
{
    constexpr uint32_t kRows = 9;
    std::vector<Vector3f> positions, wide;
    std::vector<BoneWeights4> weights;
    std::vector<uint16_t> triangles;
    // Nine rows of two vertices make 18, with heights from 0 to 4. Vertex 17, the right end of the
    // top row at (0.4, 4), is the one that later checks look at.
    for (uint32_t row = 0; row < kRows; ++row)
        for (const float side : {-0.4F, 0.4F})
        {
            // Rows up to height 1.5 belong to the foot and those from 2.5 to the middle bone. The
            // row at height 2 is held half by each.
            const float y = float(row) * 0.5F, upper = std::clamp(y - 1.5F, 0.0F, 1.0F);
            positions.emplace_back(side, y, 0.0F);
            // Only the top row is displaced, by 0.8 to either side, so at full weight its ends go
            // from 0.4 to 1.2.
            wide.emplace_back(row == kRows - 1 ? side * 2 : 0, 0.0F, 0.0F);
            weights.push_back({{1 - upper, upper, 0, 0}, {0, 1, 0, 0}});
        }
    // Each step joins two neighbouring rows by two triangles. The last one starts at vertex 14 and
    // ends with 17, which makes 8 quads in all.
    for (uint16_t i = 0; i + 3 < uint16_t(positions.size()); i += 2)
        for (const int corner : {0, 2, 1, 1, 2, 3})
            triangles.push_back(uint16_t(i + corner));

    Mesh& mesh = *Mesh::Create();
    Matrix4x4f bindPoses[2] = {Matrix4x4f::identity};
    // The inverse of the middle bone's place at rest, so that vertex 17 is at (0.4, 2) as seen
    // from that bone.
    bindPoses[1].SetTranslate({0, -2, 0});
    ScriptingExceptionPtr exception = nullptr;
    mesh.SetVertices(positions.data(), positions.size());
    mesh.SetIndices(triangles.data(), triangles.size(), 0, kPrimitiveTriangles);
    mesh.SetBoneWeights4(weights.data(), weights.size());
    mesh.SetBindposes(bindPoses, 2);
    mesh.AddBlendShapeFrame("Wide", 100, wide, {}, {}, &exception);
    return mesh;
}

/// Some vertices that two of three bones hold, or up to six of them. Two blend shapes move every other one.
Mesh& MakeLump(uint32_t bonesPerVertex, bool hasNormals, bool hasTangents)
{
    constexpr uint32_t kCount = 150, kBones = 3;
    // A fixed seed gives the same lump each time it is made with this number of bones, so a
    // failure can be repeated.
    std::minstd_rand random(bonesPerVertex + 1);
    // Gives values from -1 up to 0.999 in steps of a thousandth.
    const auto number = [&] { return float(random() % 2000) / 1000 - 1; };
    const auto makeVectors = [&](uint32_t every)
    {
        std::vector<Vector3f> vectors(kCount, Vector3f::kZero);
        for (uint32_t i = 0; i < kCount; i += every)
            vectors[i] = {number(), number(), number()};
        return vectors;
    };
    Mesh& mesh = *Mesh::Create();
    // Normals are drawn even if the mesh does not get them. The random sequence therefore stays in
    // step, and the bone weights below do not depend on the channels.
    const std::vector<Vector3f> positions = makeVectors(1), normals = makeVectors(1);
    mesh.SetVertices(positions.data(), kCount);
    if (hasNormals)
        mesh.SetNormals(normals.data(), kCount);
    const std::vector<Vector4f> tangents(kCount, Vector4f(0.6F, 0, 0.8F, -1));
    if (hasTangents)
        mesh.SetTangents(tangents.data(), kCount);
    std::vector<uint16_t> triangles(kCount);
    std::iota(triangles.begin(), triangles.end(), uint16_t(0));
    mesh.SetIndices(triangles.data(), triangles.size(), 0, kPrimitiveTriangles);

    std::vector<uint8_t> counts(kCount, uint8_t(bonesPerVertex));
    std::vector<BoneWeight1> weights;
    // The weights of a vertex are equal and add up to 1, but the same bone may be drawn more than
    // once. With 0 bones per vertex the loop does not run, so nothing is divided by zero.
    for (uint32_t i = 0; i < kCount * bonesPerVertex; ++i)
        weights.push_back({1 / float(bonesPerVertex), int32_t(random() % kBones)});
    // Without weights the mesh counts as having no bones, although it gets bind poses below.
    if (bonesPerVertex > 0)
        mesh.SetBoneWeights(counts.data(), kCount, weights.data(), weights.size());
    Matrix4x4f bindPoses[kBones] = {Matrix4x4f::identity, Matrix4x4f::identity, Matrix4x4f::identity};
    bindPoses[1].SetTranslate({0, -2, 1});
    mesh.SetBindposes(bindPoses, kBones);
    ScriptingExceptionPtr exception = nullptr;
    // "One" displaces vertices 0, 2, 4 and so on, with normals and tangents; "Two" displaces the
    // positions of 0, 3, 6 and so on. Vertex 6 is moved by both and vertex 1 by neither.
    mesh.AddBlendShapeFrame("One", 100, makeVectors(2), makeVectors(2), makeVectors(2), &exception);
    mesh.AddBlendShapeFrame("Two", 100, makeVectors(3), {}, {}, &exception);
    return mesh;
}

// The common ground of the tests: a scene with a camera, a material, and helpers that pose a
// ribbon and read its vertices back.
struct SkinnedMeshTest : testing::Test, RenderingSystem
{
    SkinnedMeshTest()
    {
        GameData::SerializedFile scene;
        // The camera is at height 2, level with the middle of an unscaled ribbon.
        AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {0, 2, -6}}), GameData::Camera());
        LoadScene(scene);
        material = Material::CreateMaterial(AddEngineShader("SpritesDefault"), 0);
    }

    SkinnedMeshRenderer& AddRibbon(Mesh& mesh, float x, float scale)
    {
        dynamic_array<PPtr<Transform>> bones;
        GameObject& foot = MakeGameObject("Foot", {x, 0, 0});
        GameObject& middle = MakeGameObject("Middle", {x, 2, 0});
        middle.GetTransform()->SetParent(foot.GetTransform());
        // Scaling comes after parenting, so the middle bone keeps its local height of 2 and moves
        // with the foot: at a scale of 0.5 it ends up at height 1.
        foot.GetTransform()->SetLocalScale({scale, scale, scale});
        bones.push_back(PPtr<Transform>(foot.GetTransform()));
        bones.push_back(PPtr<Transform>(middle.GetTransform()));
        // The renderer sits on the foot, so moving or scaling the renderer's transform carries
        // both bones along.
        auto& renderer = Add<SkinnedMeshRenderer>(foot);
        renderer.SetMesh(PPtr<Mesh>(&mesh));
        renderer.SetBones(bones);
        renderer.SetMaterialCount(1);
        renderer.SetMaterial(material->GetInstanceID(), 0);
        return renderer;
    }

    // Turns the middle bone about the z axis, by an angle in radians. A positive angle leans the
    // upper half to the left.
    static void Bend(SkinnedMeshRenderer& renderer, float angle)
    {
        static_cast<Transform*>(renderer.GetBones()[1])->SetLocalRotation(EulerToQuaternion({0, 0, angle}));
    }

    static void UpdateAndRender()
    {
        // Calls the step through the table, the way the player loop does, so the hook set by the
        // manager is tested too.
        g_PlayerLoopStepTable[size_t(PlayerLoopSystem::PostLateUpdate_UpdateAllSkinnedMeshes)]();
        RenderFrame();
    }

    static std::vector<float> ReadVertices(SkinnedMeshRenderer& renderer, bool areOfLastFrame = false)
    {
        // Each call hands out a buffer object that the caller has to delete, as is done below.
        GraphicsBuffer* buffer = areOfLastFrame ? renderer.GetPreviousVertexBuffer() : renderer.GetVertexBuffer();
        std::vector<float> values(buffer->GetCount() * buffer->GetStride() / sizeof(float));
        buffer->GetData(values.data(), values.size() * sizeof(float), 0);
        DeleteWithLabel(buffer, kMemUtility);
        return values;
    }

    /// Of a ribbon of size 1, at the origin.
    static bool EndsAt(SkinnedMeshRenderer& ribbon, float angle)
    {
        // A ribbon has positions only, three floats per vertex, so index 51 is the x of vertex 17.
        // Turning (0.4, 2) about the middle bone gives x = 0.4 cos - 2 sin: 0.4 for an angle of 0,
        // and about -0.8 for 0.6.
        return std::abs(ReadVertices(ribbon)[17 * 3] - (0.4F * std::cos(angle) - 2 * std::sin(angle))) < 1e-4F;
    }

    Material* material;
};

/// The device moves the vertices itself.
template <class Device>
struct SkinnedMeshOnGPUTest : Device, SkinnedMeshTest
{
    const SkinningOnGPU skinning{SkinnedMeshTest::folder};

    // The buffer's target tells who moved the vertices, since only buffers made for the device's
    // own skinning have compute bits. This keeps a silent fallback to the processor from passing
    // as success.
    static std::vector<float> GetVertices(SkinnedMeshRenderer& renderer, bool isByDevice)
    {
        GraphicsBuffer* buffer = renderer.GetVertexBuffer();
        EXPECT_EQ((buffer->GetTarget() & kGfxBufferComputeMask) != 0, isByDevice);
        DeleteWithLabel(buffer, kMemUtility);
        return ReadVertices(renderer);
    }
};
using Devices = testing::Types<OffscreenCompute, OffscreenMetal>;
// Each typed test below runs once for each of the two devices.
TYPED_TEST_SUITE(SkinnedMeshOnGPUTest, Devices);
} // namespace

TEST_F(SkinnedMeshTest, BonesAndBlendShapesMoveMeshes)
{
    Mesh& mesh = MakeRibbon();
    SkinnedMeshRenderer& bent = AddRibbon(mesh, -1.5F, 1);
    SkinnedMeshRenderer& wide = AddRibbon(mesh, 1.5F, 0.5F);
    wide.SetBlendShapeWeight(0, 100);
    // The first frame lets the renderers be seen; the second then shows the bent pose as the
    // regular update skins it.
    UpdateAndRender();
    Bend(bent, 1);
    Bend(wide, -0.5F);
    UpdateAndRender();
    EXPECT_TRUE(window.Shows("Ribbons"));
    EXPECT_EQ(GetVisibleSkinnedMeshRendererCount(), 2);

    log.TakeText();
    // The mesh has one shape, so index 1 is the first invalid one. Setting it logs an error and
    // changes nothing, and it reads as 0.
    bent.SetBlendShapeWeight(1, 5);
    EXPECT_EQ(bent.GetBlendShapeWeight(1), 0);
    EXPECT_EQ(log.TakeText(), "Array index (1) is out of bounds (size=1)\n");
}

TYPED_TEST(SkinnedMeshOnGPUTest, LooksTheSame)
{
    Mesh& mesh = MakeRibbon();
    SkinnedMeshRenderer& bent = this->AddRibbon(mesh, -1.5F, 1);
    SkinnedMeshRenderer& wide = this->AddRibbon(mesh, 1.5F, 0.5F);
    wide.SetBlendShapeWeight(0, 100);
    this->UpdateAndRender();
    this->Bend(bent, 1);
    this->Bend(wide, -0.5F);
    this->UpdateAndRender();
    // Compared with the same picture as in the test on the processor, so both ways have to look
    // alike.
    EXPECT_TRUE(this->window.Shows("Ribbons"));
    EXPECT_EQ(this->log.TakeText(), "");

    // With the loaded resources gone, the compute shaders cannot be found again. Emptying the set
    // of messages already logged makes sure that the errors appear here.
    GetBuiltinResourceManager().DestroyLoadedResources();
    ClearLogStringOnceSet();
    // Two frames are run, yet each message is expected once, which shows that the failure is not
    // reported in every frame.
    this->UpdateAndRender();
    this->UpdateAndRender();
    EXPECT_TRUE(this->window.Shows("Ribbons")) << "the processor steps in";
    EXPECT_EQ(this->log.TakeText(),
              "The resource Internal-Skinning.compute could not be loaded from the resource file!\n"
              "The resource Internal-BlendShape.compute could not be loaded from the resource file!\n");
}

// Runs 5 x 3 x 2 = 30 lumps through both ways of skinning and compares each float of the results.
TYPED_TEST(SkinnedMeshOnGPUTest, MovesVerticesAsTheProcessorDoes)
{
    for (const uint32_t bonesPerVertex : {0, 1, 2, 4, 6})
        for (const uint32_t channels : {0, 1, 3})
            for (const float weight : {0.0F, 40.0F})
            {
                Mesh& mesh = MakeLump(bonesPerVertex, channels & 1, channels & 2);
                SkinnedMeshRenderer& renderer = this->AddRibbon(mesh, 1, 1.5F);
                dynamic_array<PPtr<Transform>> bones = renderer.GetBones();
                // The lump has three bind poses but a ribbon's renderer has two bones, so the
                // middle bone is used twice.
                bones.push_back(bones[1]);
                renderer.SetBones(bones);
                // Keeps the renderer skinned wherever the camera looks. It is switched off again
                // at the end of the pass, so that earlier lumps are not skinned along with later
                // ones.
                renderer.SetUpdateWhenOffscreen(true);
                if (weight > 0) // squashed: normals turn in another way
                    renderer.GetTransform().SetLocalScale({1.5F, 0.5F, 1.5F});
                this->Bend(renderer, 1);
                renderer.SetBlendShapeWeight(0, weight);
                // For a weight of 40 this is 120, beyond the full 100, so both ways have to treat
                // such a weight alike.
                renderer.SetBlendShapeWeight(1, weight * 3);
                std::vector<float> vertices[2];
                for (const bool onGPU : {false, true})
                {
                    GetPlayerSettings().gpuSkinning = onGPU;
                    this->UpdateAndRender();
                    // Without bones and without weights nothing has to be moved, so even with the
                    // setting on, no compute buffer is expected.
                    vertices[onGPU] = this->GetVertices(renderer, onGPU && (bonesPerVertex > 0 || weight > 0));
                }
                // A vertex has 3 floats for its position, 3 more with a normal and 4 more with a
                // tangent: 450, 900 or 1500 floats in all.
                ASSERT_EQ(vertices[0].size(), 150 * (channels == 0 ? 3 : channels == 1 ? 6 : 10));
                for (size_t i = 0; i < vertices[0].size(); ++i)
                    ASSERT_NEAR(vertices[0][i], vertices[1][i], 1e-4F)
                        << bonesPerVertex << " " << channels << " " << weight << " " << i;
                renderer.SetUpdateWhenOffscreen(false);
            }
    EXPECT_EQ(this->log.TakeText(), "");
}

TEST_F(SkinnedMeshTest, NormalsStandUprightOnWhatIsScaledUnevenly)
{
    Mesh& mesh = MakeRibbon();
    std::vector<Vector3f> positions(mesh.GetVertexCount()); // all in one slope
    // These points satisfy x + y + z = 0, so (1, 1, 1) is perpendicular to the slope they form.
    for (size_t i = 0; i < positions.size(); ++i)
        positions[i] = {float(i % 3), float(i % 5), -float(i % 3 + i % 5)};
    const std::vector<Vector3f> normals(positions.size(), Normalize(Vector3f(1, 1, 1)));
    mesh.SetVertices(positions.data(), positions.size());
    mesh.SetNormals(normals.data(), normals.size());
    SkinnedMeshRenderer& ribbon = AddRibbon(mesh, 0, 1);
    Bend(ribbon, 0);
    // Normals have to be scaled by the inverse. For (2, 1, 1), the point (1, 1, -2) goes to (2, 1,
    // -2) and the normal to (0.5, 1, 1), whose product is 1 + 1 - 2 = 0; scaling the normal like
    // the point would give 3.
    for (const Vector3f& scale : {Vector3f(2, 1, 1), Vector3f(1, 0.2F, 3), Vector3f(-1, 2, 1), Vector3f(1, 2, 0)})
    {
        ribbon.GetTransform().SetLocalScale(scale);
        Mesh& baked = *Mesh::Create();
        // With false, the baked vertices keep the scale of the transform, which is what this test
        // needs.
        ribbon.BakeMesh(baked, false);
        const VertexData& vertices = baked.GetSharedMeshData().vertices;
        const auto places = vertices.GetChannelData<Vector3f>(kChannelPosition);
        const Vector3f normal = Normalize(*vertices.GetChannelData<Vector3f>(kChannelNormal));
        EXPECT_GT(normal.z, 0) << scale.x << " " << scale.y;
        // Vertices 1 and 2 are in the lowest two rows, which only the foot holds, so the scale
        // alone decides where they go. With a depth of 0 only the sign of the normal's z is
        // checked.
        for (int i = 1; i < 3 && scale.z != 0; ++i) // what is flat is lit as if it had its depth
            EXPECT_NEAR(Dot(normal, places[i] - places[0]), 0, 1e-5F) << scale.x << " " << scale.y;
    }
}

TEST_F(SkinnedMeshTest, VerticesAreThoseOfTheLatestPose)
{
    SkinnedMeshRenderer& ribbon = AddRibbon(MakeRibbon(), 0, 1);
    for (const float angle : {0.0F, 0.3F, 0.6F, 0.9F})
    {
        // Each pass is a frame of its own, so the vertices of the pass before must not be taken
        // for present ones.
        GetRendererUpdateManager().AdvanceFrameCount();
        Bend(ribbon, angle);
        RenderFrame(); // as scripts may, before the frame's own update
        EXPECT_TRUE(EndsAt(ribbon, angle)) << angle;
    }
    Bend(ribbon, 1.2F);
    g_PlayerLoopStepTable[size_t(PlayerLoopSystem::PostLateUpdate_UpdateAllSkinnedMeshes)]();
    // The step has only scheduled the work, so reading the buffer has to wait for the fence first.
    EXPECT_TRUE(EndsAt(ribbon, 1.2F)) << "the jobs are waited for";

    // Those of the last frame may still be written when they are given up.
    g_PlayerLoopStepTable[size_t(PlayerLoopSystem::PostLateUpdate_UpdateAllSkinnedMeshes)]();
    GetRendererUpdateManager().AdvanceFrameCount();
    ribbon.GetTransform().SetLocalPosition({0, 0, 1});
    // Asking for the bounds makes the moved renderer update itself at once, and in the new frame
    // its vertices become those of the last frame.
    ribbon.GetWorldAABB();
    const std::vector<float> lastVertices = ReadVertices(ribbon, true);
    // The pose has not changed since, so the previous buffer must hold the end for an angle of
    // 1.2, which is about -1.72.
    EXPECT_NEAR(lastVertices[17 * 3], 0.4F * std::cos(1.2F) - 2 * std::sin(1.2F), 1e-4F);
    g_PlayerLoopStepTable[size_t(PlayerLoopSystem::PostLateUpdate_UpdateAllSkinnedMeshes)]();
    GetRendererUpdateManager().AdvanceFrameCount();
    ribbon.GetTransform().SetLocalPosition({0, 0, 2});
    ribbon.GetWorldAABB();
    // Gives up the previous vertices while the job started above may still be writing to them.
    ribbon.SetSkinnedMotionVectors(false);
    Bend(ribbon, 0.6F);
    RenderFrame();
    EXPECT_TRUE(EndsAt(ribbon, 0.6F));

    // One that nobody sees moves as long as shaders read it.
    SkinnedMeshRenderer& unseen = AddRibbon(MakeRibbon(), 100, 1);
    for (const float angle : {0.3F, 0.6F})
    {
        // The request lasts for one skinning, because SetSkinned clears it, so it is repeated for
        // each angle. Without it, a ribbon 100 units away would keep its old vertices.
        unseen.SkinForReaders();
        Bend(unseen, angle);
        g_PlayerLoopStepTable[size_t(PlayerLoopSystem::PostLateUpdate_UpdateAllSkinnedMeshes)]();
        EXPECT_TRUE(EndsAt(unseen, angle)) << angle;
    }
    // Once the last request has been served, nothing is left that calls for skinning.
    EXPECT_FALSE(unseen.NeedsSkinningEachFrame());
}

TEST_F(SkinnedMeshTest, EachOfManyHasItsOwnPose)
{
    Mesh& mesh = MakeRibbon();
    std::vector<SkinnedMeshRenderer*> ribbons;
    for (int i = 0; i < 30; ++i)
        ribbons.push_back(&AddRibbon(mesh, 0, 1));
    // Its middle bone leaves the renderer's hierarchy, so PlaceBones handles it on the calling
    // thread. The other 29 are more than the 8 that are done without jobs.
    static_cast<Transform*>(ribbons[7]->GetBones()[1])->SetParent(nullptr); // no job finds this one
    UpdateAndRender();                                                      // from here on they are seen
    // The angles run from 0 to 1.45, all different, so a mix-up between two renderers would show.
    const auto getAngle = [](size_t ribbon) { return 0.05F * float(ribbon); };
    for (size_t i = 0; i < ribbons.size(); ++i)
        Bend(*ribbons[i], getAngle(i));
    g_PlayerLoopStepTable[size_t(PlayerLoopSystem::PostLateUpdate_UpdateAllSkinnedMeshes)]();
    for (size_t i = 0; i < ribbons.size(); ++i)
        EXPECT_TRUE(EndsAt(*ribbons[i], getAngle(i))) << i;
}

/// Jobs find where they are, and how far the bones carry them.
TEST_F(SkinnedMeshTest, ManyShareAMeshWhoseBonesChange)
{
    constexpr uint32_t kCornerCount = 60000;
    Mesh& mesh = *Mesh::Create();
    std::vector<Vector3f> corners(kCornerCount, Vector3f::kZero);
    // All other vertices stay at the origin, so the last one alone decides the top of the bounds;
    // a scan that stops early would miss it.
    corners.back() = {0, 1, 0};
    mesh.SetVertices(corners.data(), kCornerCount);
    constexpr uint16_t kTriangle[] = {0, 1, 2};
    mesh.SetIndices(kTriangle, 3, 0, kPrimitiveTriangles);
    // The vertices hang entirely on bone 1. The temporary vectors live until the end of the
    // statement, so their pointers are valid during the call.
    mesh.SetBoneWeights(std::vector<uint8_t>(kCornerCount, 1).data(), kCornerCount,
                        std::vector<BoneWeight1>(kCornerCount, {1, 1}).data(), kCornerCount);
    std::vector<SkinnedMeshRenderer*> ribbons;
    for (int i = 0; i < 100; ++i)
    {
        ribbons.push_back(&AddRibbon(mesh, 0, 1));
        ribbons.back()->SetUpdateWhenOffscreen(true);
    }
    for (int i = 0; i < 5; ++i)
    {
        Matrix4x4f poses[2] = {Matrix4x4f::identity, Matrix4x4f::identity};
        // Raises the vertices by i as seen from the middle bone. Together with the bone's height
        // of 2 and the vertex's own 1, the top is expected at i + 3, so 7 in the last pass.
        poses[1].SetTranslate({0, float(i), 0});
        mesh.SetBindposes(poses, 2);
        for (SkinnedMeshRenderer* const ribbon : ribbons)
            ribbon->GetTransform().SetLocalPosition({float(i), 0, 0});
        // All 100 renderers need the bounds for the new bind poses within the same update, so
        // values remembered from the pass before would fail the check below.
        GetRendererUpdateManager().UpdateAll(GetRendererScene());
        for (const SkinnedMeshRenderer* const ribbon : ribbons)
            ASSERT_FLOAT_EQ(ribbon->GetRendererData().worldBounds.GetMax().y, float(i) + 3) << i;
    }
}

TEST_F(SkinnedMeshTest, RenderersAreStored)
{
    auto& renderer = *MakeObject<SkinnedMeshRenderer>();
    renderer.Reset();
    renderer.SetMaterialCount(1);
    const GameData::StoredObject stored = GameData::AsComponent(GameData::SkinnedMeshRenderer());
    // A renderer after Reset, with one material slot, has to match the stored type both in its
    // layout and in the bytes written.
    EXPECT_EQ(DescribeLayout(renderer), DescribeLayout(stored));
    EXPECT_EQ(WriteStored(renderer), StoredBytes(stored));
}

/// Or else they vanish when somebody looks at them closely.
TEST_F(SkinnedMeshTest, ClothesThatArePutOnLaterHaveBounds)
{
    Mesh &none = *Mesh::Create(), &ribbon = MakeRibbon();
    const auto getTop = [](SkinnedMeshRenderer& renderer)
    {
        UpdateAndRender();
        return renderer.GetWorldAABB().GetMax().y;
    };
    SkinnedMeshRenderer& place = AddRibbon(none, 0, 1);
    const dynamic_array<PPtr<Transform>> bones = place.GetBones();
    place.SetBones({});
    EXPECT_EQ(getTop(place), 0);
    place.SetMesh(PPtr<Mesh>(&ribbon));
    // The mesh alone is not enough: its vertices hang on bones, and without these the bounds stay
    // empty. With the bones back, the top is at 4.
    EXPECT_EQ(getTop(place), 0);
    place.SetBones(bones);
    EXPECT_FLOAT_EQ(getTop(place), 4);
    place.SetRootBone(bones[1]); // half-way up
    getTop(place);
    // Bounds are kept relative to the root bone, so with the root at height 2 the lower end is at
    // -2 there. In the world it must still be 0.
    EXPECT_FLOAT_EQ(place.GetWorldAABB().GetMin().y, 0);

    SkinnedMeshRenderer& scarf = AddRibbon(none, 1, 1);
    // Centre and half size, so the top is at 0.5 + 0.5 = 1 and the depth reaches to 3.
    scarf.SetLocalBounds({{0, 0.5F, 0}, {1, 0.5F, 3}});
    EXPECT_FLOAT_EQ(getTop(scarf), 1);
    scarf.SetMesh(PPtr<Mesh>(&ribbon));
    // The new mesh raises the top to 4, while the larger depth that was set by hand stays.
    EXPECT_FLOAT_EQ(getTop(scarf), 4);
    EXPECT_FLOAT_EQ(scarf.GetWorldAABB().GetMax().z, 3); // as the script had it
}

TEST_F(SkinnedMeshTest, BoundsFollowBonesAndPosesAreBaked)
{
    SkinnedMeshRenderer& ribbon = AddRibbon(MakeRibbon(), 0, 2);
    ribbon.SetUpdateWhenOffscreen(true);
    Transform& transform = ribbon.GetTransform();
    const Vector3f scale = transform.GetLocalScale();
    for (const float depth : {0.0F, scale.z}) // first as by a script that gives two numbers
    {
        transform.SetLocalScale({scale.x, scale.y, depth});
        UpdateAndRender();
        // The ribbon is 4 units high and scaled by 2, so its top is at 8, even while its depth is
        // 0.
        EXPECT_NEAR(ribbon.GetWorldAABB().GetMax().y, 8, 1e-4F) << depth;
    }
    AABB own; // colliders and levels of detail go by it
    EXPECT_TRUE(CalculateRendererLocalAABB(&ribbon, own));
    // The renderer's own space leaves the scale out, hence 4 and not 8.
    EXPECT_NEAR(own.GetMax().y, 4, 1e-4F);
    Bend(ribbon, 1.57079633F); // the upper half lies to the left
    UpdateAndRender();
    // The middle bone is at height 4, and the widened end reaches 1.2 x 2 = 2.4 above it once it
    // lies sideways, which gives 6.4.
    EXPECT_LT(ribbon.GetWorldAABB().GetMax().y, 6.5F); // as wide as the shape can make it
    // The upper half is 2 units long and scaled by 2, so it reaches to -4.
    EXPECT_LT(ribbon.GetWorldAABB().GetMin().x, -3.9F);

    Mesh& baked = *Mesh::Create();
    // With true, the scale is taken out again. Vertex 17 is at (0.4, 2) from the middle bone,
    // which a quarter turn makes (-2, 0.4); with the bone's height of 2 that gives (-2, 2.4).
    ribbon.BakeMesh(baked, true);
    ASSERT_EQ(baked.GetVertexCount(), 18);
    const auto positions = baked.GetSharedMeshData().vertices.GetChannelData<Vector3f>(kChannelPosition);
    EXPECT_NEAR(positions[17].x, -2, 1e-5F);
    EXPECT_NEAR(positions[17].y, 2.4F, 1e-5F);
    EXPECT_FALSE(baked.GetSharedMeshData().HasBoneWeights());

    Bend(ribbon, -1.57079633F); // to the right
    // No update runs after the bone has been turned, so GetWorldAABB has to notice the new pose by
    // itself.
    EXPECT_GT(ribbon.GetWorldAABB().GetMax().x, 3.9F) << "at once, for a name above a head";
}

TEST(BlendShapesTest, WeightsLeadFromFrameToFrame)
{
    BlendShapeData data(kMemTempAlloc);
    // One shape with two frames, reached in full at weights 50 and 100.
    data.fullWeights.push_back(50);
    data.fullWeights.push_back(100);
    data.channels.emplace_back();
    data.channels[0].frameCount = 2;
    const auto collect = [&](float weight, float min, float max)
    {
        dynamic_array<BlendShapeFrameWeight> frames(kMemTempAlloc);
        CollectActiveBlendShapeFrames(frames, data, 1, &weight, min, max);
        std::string text;
        // Writes each frame as its index and its share in percent, so "0:50 1:50 " means half of
        // both.
        for (const BlendShapeFrameWeight& frame : frames)
            text += std::to_string(frame.shapeIndex) + ":" + std::to_string(int(std::lround(frame.weight * 100))) + " ";
        return text;
    };
    EXPECT_EQ(collect(0, 0, 1), "");
    EXPECT_EQ(collect(-20, 0, 1), "");
    // Below the first frame the share is 25 / 50, a half. At 75, midway between the frames, each
    // gets a half, and at exactly 50 or 100 a single frame is left.
    EXPECT_EQ(collect(25, 0, 1), "0:50 ");
    EXPECT_EQ(collect(50, 0, 1), "0:100 ");
    EXPECT_EQ(collect(75, 0, 1), "0:50 1:50 ");
    EXPECT_EQ(collect(100, 0, 1), "1:100 ");
    // The upper limit of 1 holds a weight beyond the last frame at its full share.
    EXPECT_EQ(collect(125, 0, 1), "1:100 ");
    // Without limits a negative weight runs the first frame backwards by -25 / 50, whereas -20
    // with limits 0 and 1 above gives no frame at all.
    EXPECT_EQ(collect(-25, -INFINITY, INFINITY), "0:-50 ");
}
