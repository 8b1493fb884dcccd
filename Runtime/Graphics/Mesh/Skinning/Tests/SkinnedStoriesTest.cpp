#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/Mesh/Skinning/Tests/SkinningOnGPU.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/PipelinePictures.h"
#include "Tests/Support/QuarterViews.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/SeenFrame.h"
#include "Tests/Support/StoryCast.h"

#include <algorithm>
#include <vector>

// Two figures share their clothes: skinned meshes that change, and so do their meshes and the bones, also while a
// camera draws them. In the end all corners are where the bones and blend shapes carry them.

namespace
{
constexpr uint32_t kBoneCount = 3, kCornerCount = 8, kShapeCount = 2;

// --- Meshes ---

/// What a mesh is made of, by the numbers below.
struct MeshPlan
{
    int size = 0, weights = 0, poses = 0, normals = 0;

    Vector3f GetCorner(uint32_t i) const
    {
        return {i % 2 ? 0.5F + 0.2F * float(size) : -0.3F, float(i / 2) * (size ? 0.6F : 1), 0};
    }
    static Vector3f GetMove(uint32_t shape, uint32_t i)
    {
        return shape == 0 ? Vector3f(i > 3 ? 1 : 0, 0, 0) : Vector3f(0, i % 2 ? 0.7F : 0, 0.2F);
    }
    /// The heaviest first.
    std::vector<BoneWeight1> GetWeights(uint32_t i) const
    {
        const auto bone = int32_t(i * kBoneCount / kCornerCount), next = int32_t((bone + 1) % kBoneCount);
        if (weights == 0)
            return {{0.75F, bone}, {0.25F, next}};
        if (weights == 1)
            return {{1, next}};
        return {{0.4F, bone}, {0.2F, next}, {0.15F, 2}, {0.1F, 0}, {0.1F, 1}, {0.05F, next}};
    }
    Matrix4x4f GetPose(uint32_t bone) const
    {
        Matrix4x4f pose;
        pose.SetTRInverse({0, float(bone), 0}, EulerToQuaternion({0, 0, poses ? 0.5F * float(bone) : 0}));
        return pose;
    }
    bool HasBones() const { return weights < 3; }
};
MeshPlan s_Plans[2];
PPtr<Mesh> s_Meshes[2];

void WritePoses(Mesh& mesh, const MeshPlan& plan)
{
    Matrix4x4f poses[kBoneCount];
    for (uint32_t i = 0; i < kBoneCount; ++i)
        poses[i] = plan.GetPose(i);
    mesh.SetBindposes(poses, kBoneCount);
}

void Write(Mesh& mesh, const MeshPlan& plan)
{
    std::vector<Vector3f> corners;
    std::vector<uint16_t> triangles;
    for (uint32_t i = 0; i < kCornerCount; ++i)
    {
        corners.push_back(plan.GetCorner(i));
        if (i >= 2)
            triangles.insert(triangles.end(), {uint16_t(i - 2), uint16_t(i - 1), uint16_t(i)});
    }
    mesh.Clear(false);
    mesh.SetVertices(corners.data(), corners.size());
    if (plan.normals)
        mesh.SetNormals(std::vector<Vector3f>(kCornerCount, Vector3f(0, 0, -1)).data(), kCornerCount);
    mesh.SetIndices(triangles.data(), triangles.size(), 0, kPrimitiveTriangles);
    if (plan.HasBones())
    {
        std::vector<uint8_t> counts;
        std::vector<BoneWeight1> weights;
        for (uint32_t i = 0; i < kCornerCount; ++i)
        {
            const std::vector<BoneWeight1> own = plan.GetWeights(i);
            counts.push_back(uint8_t(own.size()));
            weights.insert(weights.end(), own.begin(), own.end());
        }
        mesh.SetBoneWeights(counts.data(), counts.size(), weights.data(), weights.size());
        WritePoses(mesh, plan);
    }
    for (uint32_t shape = 0; shape < kShapeCount; ++shape)
    {
        std::vector<Vector3f> moves;
        for (uint32_t i = 0; i < kCornerCount; ++i)
            moves.push_back(MeshPlan::GetMove(shape, i));
        ScriptingExceptionPtr exception = nullptr;
        mesh.AddBlendShapeFrame(shape ? "Up" : "Long", 100, moves, {}, {}, &exception);
    }
}

MeshPlan& GetPlan(const Mesh& mesh)
{
    return s_Plans[s_Meshes[1] == PPtr<Mesh>(&mesh)];
}

template <int MeshPlan::*kMember>
void Rewrite(Mesh& mesh, int value)
{
    GetPlan(mesh).*kMember = value;
    Write(mesh, GetPlan(mesh));
}

constexpr StoryProperty<Mesh> kMeshProperties[] = {
    {"size", 2, &Rewrite<&MeshPlan::size>},
    {"weights", 4, &Rewrite<&MeshPlan::weights>},
    {"bind poses", 2,
     [](Mesh& mesh, int value)
     {
         GetPlan(mesh).poses = value;
         if (GetPlan(mesh).HasBones())
             WritePoses(mesh, GetPlan(mesh));
     }},
    {"normals", 2, &Rewrite<&MeshPlan::normals>},
};

// --- Bones ---

/// Two figures, and then the bones of each, a chain.
PPtr<Transform> s_Bones[2 + 2 * kBoneCount];

Transform& GetBone(int figure, uint32_t index)
{
    return *s_Bones[2 + uint32_t(figure) * kBoneCount + index];
}
int GetFigure(const Transform& bone)
{
    const auto place = std::ranges::find(s_Bones, PPtr<Transform>(&bone)) - s_Bones;
    return int(place < 2 ? place : (place - 2) / int(kBoneCount));
}
Transform* GetUsualParent(const Transform& bone)
{
    const auto place = size_t(std::ranges::find(s_Bones, PPtr<Transform>(&bone)) - s_Bones);
    if (place < 2)
        return nullptr;
    return (place - 2) % kBoneCount ? s_Bones[place - 1] : s_Bones[GetFigure(bone)];
}

constexpr StoryProperty<Transform> kBoneProperties[] = {
    {"parent", 3,
     [](Transform& bone, int value)
     {
         Transform* const usual = GetUsualParent(bone);
         Transform* const other = s_Bones[1 - GetFigure(bone)];
         if (usual)
             bone.SetParent(value == 0 ? usual : value == 1 ? other : nullptr, Transform::kKeepLocalPose);
     }},
    {"place", 4,
     [](Transform& bone, int value)
     {
         constexpr Vector3f kPlaces[] = {{0, 1, 0}, {0.5F, 0.7F, 0}, {-0.5F, 0, 0.2F}, {1, 1, 0}};
         bone.SetLocalPosition(kPlaces[value]);
     }},
    {"angle", 4,
     [](Transform& bone, int value) {
         bone.SetLocalRotation(EulerToQuaternion({0, 0.3F * float(value % 2), 0.6F * float(value)}));
     }},
    {"scale", 5,
     [](Transform& bone, int value)
     {
         constexpr Vector3f kScales[] = {{1, 1, 1}, {1.5F, 1, 1}, {-1, 1, 1}, {0.5F, 0.5F, 0.5F}, {1, 1.4F, 0.7F}};
         bone.SetLocalScale(kScales[value]);
     }},
};

// --- Clothes ---

constexpr StoryProperty<SkinnedMeshRenderer> kClothesProperties[] = {
    {"mesh", 2, [](SkinnedMeshRenderer& clothes, int value) { clothes.SetMesh(s_Meshes[value]); }},
    {"bones", 4,
     [](SkinnedMeshRenderer& clothes, int value)
     {
         dynamic_array<PPtr<Transform>> bones;
         for (uint32_t i = 0; i < kBoneCount; ++i)
             bones.push_back(PPtr<Transform>(&GetBone(value == 2 ? int(i % 2) : value % 2, i)));
         if (value == 3)
             bones[1] = {};
         clothes.SetBones(bones);
     }},
    {"root", 4,
     [](SkinnedMeshRenderer& clothes, int value)
     {
         const PPtr<Transform> roots[] = {{}, s_Bones[1], s_Bones[2], s_Bones[7]};
         clothes.SetRootBone(roots[value]);
     }},
    {"first shape", 3,
     [](SkinnedMeshRenderer& clothes, int value) { clothes.SetBlendShapeWeight(0, 50 * float(value)); }},
    {"second shape", 3,
     [](SkinnedMeshRenderer& clothes, int value) { clothes.SetBlendShapeWeight(1, 50 * float(value)); }},
    {"most weights", 4,
     [](SkinnedMeshRenderer& clothes, int value)
     {
         constexpr int kMost[] = {0, 1, 2, 4};
         clothes.SetQuality(kMost[value]);
     }},
    {"update off screen", 2,
     [](SkinnedMeshRenderer& clothes, int value) { clothes.SetUpdateWhenOffscreen(value != 0); }},
    {"motion vectors", 2, [](SkinnedMeshRenderer& clothes, int value) { clothes.SetSkinnedMotionVectors(value == 0); }},
    {"parent", 3,
     [](SkinnedMeshRenderer& clothes, int value)
     { clothes.GetTransform().SetParent(value < 2 ? s_Bones[value] : PPtr<Transform>(), Transform::kKeepLocalPose); }},
    {"place", 2,
     [](SkinnedMeshRenderer& clothes, int value) {
         clothes.GetTransform().SetLocalPosition({float(value), 0, 0});
     }},
    {"scale", 3,
     [](SkinnedMeshRenderer& clothes, int value)
     {
         constexpr Vector3f kScales[] = {{1, 1, 1}, {1, 2, 1}, {-1, 1, 1}};
         clothes.GetTransform().SetLocalScale(kScales[value]);
     }},
    {"disabled", 2, [](SkinnedMeshRenderer& clothes, int value) { clothes.SetEnabled(value == 0); }},
    {"inactive", 2, [](SkinnedMeshRenderer& clothes, int value) { clothes.GetGameObject().SetActive(value == 0); }},
};
constexpr size_t kQuality = FindProperty(kClothesProperties, "most weights");

struct SkinnedStoriesTest : testing::Test, RenderingSystem
{
    SkinnedStoriesTest() : RenderingSystem(96, 96)
    {
        GameData::SerializedFile scene;
        AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {0, 2, -9}}), GameData::OrthographicCamera(5));
        LoadScene(scene);
        GetQualitySettings().SetSkinWeights(255);
        Shader& shader = AddShaderFile("Runtime/Graphics/Mesh/Skinning/Tests/Sum.shader");
        constexpr ColorRGBAf kColors[] = {{0.6F, 0, 0, 0}, {0, 0.6F, 0, 0}, {0, 0, 0.6F, 0}};
        for (Material*& material : materials)
        {
            material = Material::CreateMaterial(shader, 0);
            material->SetColor(FastPropertyName("_Color"), kColors[&material - materials]);
        }
    }

    void MakeAll()
    {
        for (const auto& member : clothes.members)
            if (SkinnedMeshRenderer* const old = member.owner)
                DestroyObjectHighLevel(&old->GetGameObject());
        for (size_t i = bones.members.size(); i-- > 0;)
            if (Transform* const old = bones.members[i].owner)
                DestroyObjectHighLevel(&old->GetGameObject());
        for (const auto& member : meshes.members)
            DestroyObjectHighLevel(member.owner);

        PPtr<Mesh>* nextMesh = s_Meshes;
        meshes.MakeAll([&]() -> Mesh& { return *(*nextMesh++ = Mesh::Create()); });
        PPtr<Transform>* nextBone = s_Bones;
        for (auto& member : bones.members)
            member.owner = *nextBone++ = MakeGameObject("Bone", Vector3f::kZero).GetTransform();
        bones.SetAll();
        Material** nextMaterial = materials;
        clothes.MakeAll(
            [&]() -> SkinnedMeshRenderer&
            {
                GameObject& object = MakeGameObject("Clothes", Vector3f::kZero);
                auto& renderer = Add<SkinnedMeshRenderer>(object);
                renderer.SetMaterialCount(1);
                renderer.SetMaterial((*nextMaterial++)->GetInstanceID(), 0);
                renderer.SetLocalBounds({Vector3f::kZero, {99, 99, 99}});
                renderer.SetMesh(s_Meshes[0]); // it has the shapes
                return renderer;
            });
    }

    Picture Look()
    {
        GetRendererUpdateManager().AdvanceFrameCount();
        g_PlayerLoopStepTable[size_t(PlayerLoopSystem::PostLateUpdate_UpdateAllSkinnedMeshes)]();
        RenderFrame();
        return window.GetPicture();
    }
    /// As scripts do that make something of the vertices.
    void Ask(ToldStory& story)
    {
        const size_t index = size_t(story.Pick(int(clothes.members.size())));
        story.Tell("the vertices of clothes %zu are read", index);
        SkinnedMeshRenderer& renderer = *clothes.members[index].owner;
        for (GraphicsBuffer* const buffer : {renderer.GetPreviousVertexBuffer(), renderer.GetVertexBuffer()})
        {
            if (!buffer)
                continue;
            std::vector<float> values(buffer->GetCount() * buffer->GetStride() / sizeof(float));
            buffer->GetData(values.data(), values.size() * sizeof(float), 0);
            DeleteWithLabel(buffer, kMemUtility);
        }
        renderer.SkinForReaders();
    }
    void Change(ToldStory& story)
    {
        if (const int who = story.Pick(9); who == 0)
            meshes.Change(story);
        else if (who == 8)
            Ask(story);
        else if (who < 4)
            bones.Change(story);
        else
            clothes.Change(story);
    }

    std::vector<Vector3f> GetExpectedCorners(size_t index) const;
    std::string CompareCorners();
    bool LooksLikeExpected(const Picture& seen);
    std::string FindDifference();
    std::string Tell(ToldStory& story);

    Material* materials[3];
    StoryCast<Mesh, std::size(kMeshProperties)> meshes{"mesh", kMeshProperties, std::size(s_Meshes)};
    StoryCast<Transform, std::size(kBoneProperties)> bones{"bone", kBoneProperties, std::size(s_Bones)};
    StoryCast<SkinnedMeshRenderer, std::size(kClothesProperties)> clothes{"clothes", kClothesProperties,
                                                                          std::size(materials)};
};

/// In the world, by the formula.
std::vector<Vector3f> SkinnedStoriesTest::GetExpectedCorners(size_t index) const
{
    const auto& member = clothes.members[index];
    const SkinnedMeshRenderer& renderer = *member.owner;
    const MeshPlan& plan = s_Plans[renderer.GetMesh() == s_Meshes[1]];
    constexpr size_t kMost[] = {99, 1, 2, 4};
    std::vector<Vector3f> corners;
    for (uint32_t i = 0; i < kCornerCount; ++i)
    {
        Vector3f corner = plan.GetCorner(i);
        for (uint32_t shape = 0; shape < kShapeCount; ++shape)
            corner += MeshPlan::GetMove(shape, i) * (renderer.GetBlendShapeWeight(shape) / 100);
        if (!plan.HasBones())
        {
            corners.push_back(renderer.GetActualRootBone().GetLocalToWorldMatrix().MultiplyPoint3(corner));
            continue;
        }
        std::vector<BoneWeight1> weights = plan.GetWeights(i);
        weights.resize(std::min(weights.size(), kMost[member.values[kQuality]]));
        Vector3f sum = Vector3f::kZero;
        float total = 0;
        for (const auto& [weight, bone] : weights)
        {
            const Transform* const transform = renderer.GetBones()[uint32_t(bone)];
            const Matrix4x4f toWorld = transform ? transform->GetLocalToWorldMatrix() : Matrix4x4f::identity;
            sum += toWorld.MultiplyPoint3(plan.GetPose(uint32_t(bone)).MultiplyPoint3(corner)) * weight;
            total += weight;
        }
        corners.push_back(sum / total);
    }
    return corners;
}

/// Those of the mesh that scripts make of it.
std::string SkinnedStoriesTest::CompareCorners()
{
    Mesh& baked = *Mesh::Create();
    std::string fault;
    for (size_t index = 0; index < clothes.members.size(); ++index)
    {
        SkinnedMeshRenderer& renderer = *clothes.members[index].owner;
        const std::vector<Vector3f> expected = GetExpectedCorners(index);
        if (renderer.GetRootBone().GetInstanceID() && !s_Plans[renderer.GetMesh() == s_Meshes[1]].HasBones())
            continue; // its mesh is as the root would have it
        renderer.BakeMesh(baked, true);
        const auto corners = baked.GetSharedMeshData().vertices.GetChannelData<Vector3f>(kChannelPosition);
        for (uint32_t i = 0; i < kCornerCount; ++i)
        {
            const Vector3f found = renderer.GetTransform().GetLocalToWorldMatrix().MultiplyPoint3(corners[i]);
            if (!(Magnitude(found - expected[i]) < 0.002F))
                fault = "corner " + std::to_string(i) + " of clothes " + std::to_string(index) + " is baked at " +
                        testing::PrintToString(std::vector<float>{found.x, found.y, found.z}) + ", not " +
                        testing::PrintToString(std::vector<float>{expected[i].x, expected[i].y, expected[i].z});
        }
    }
    DestroyObjectHighLevel(&baked);
    return fault;
}

bool SkinnedStoriesTest::LooksLikeExpected(const Picture& seen)
{
    std::vector<Object*> wooden;
    for (size_t index = 0; index < clothes.members.size(); ++index)
    {
        SkinnedMeshRenderer& renderer = *clothes.members[index].owner;
        if (!renderer.IsInScene())
            continue;
        renderer.SetForceRenderingOff(true);
        const std::vector<Vector3f> corners = GetExpectedCorners(index);
        Mesh& mesh = *Mesh::Create();
        Write(mesh, {.weights = 3});
        mesh.SetVertices(corners.data(), corners.size());
        MeshRenderer& twin = AddMeshObject(mesh, *materials[index], {0, 0, 0}, {1, 1, 1});
        wooden.insert(wooden.end(), {&twin.GetGameObject(), &mesh});
    }
    const bool isSame = seen.LooksLike(Look());
    for (Object* each : wooden)
        DestroyObjectHighLevel(each);
    for (const auto& member : clothes.members)
        member.owner->SetForceRenderingOff(false);
    return isSame;
}

std::string SkinnedStoriesTest::FindDifference()
{
    const Picture seen = Look();
    const auto isSame = [&] { return seen.LooksLike(Look()); };
    if (!LooksLikeExpected(seen))
        return "it looks different from what bones and shapes make of it";
    if (std::string fault = CompareCorners(); !fault.empty())
        return fault;
    if (!isSame())
        return "it looks different a frame later";
    if (std::string fault = FindPipelineDifference(seen, window); !fault.empty())
        return fault;

    std::vector<GameObject*> all, roots;
    for (const auto& member : clothes.members)
        all.push_back(&member.owner->GetGameObject());
    SwitchForAMoment(all);
    if (!isSame())
        return "it looks different after it was off and on";
    for (const auto& member : bones.members)
        all.push_back(&member.owner->GetGameObject());
    std::ranges::copy_if(all, std::back_inserter(roots),
                         [](const GameObject* each) { return !each->GetTransform()->GetParent(); });
    if (!AskOfClones(roots, isSame))
        return "its clone looks different";
    MakeAll();
    if (!isSame())
        return "it looks different when made anew";

    for (const auto& member : clothes.members)
        member.owner->SetUpdateWhenOffscreen(true);
    return FindWhatVanishes(*FindGameObject("Eye").GetComponent<Camera>(), seen, [&] { return Look(); });
}

std::string SkinnedStoriesTest::Tell(ToldStory& story)
{
    meshes.ForgetValues();
    bones.ForgetValues();
    clothes.ForgetValues();
    MakeAll();
    while (story.NextStep())
        if (story.Pick(4) == 0)
            SeeFrame(
                story, [this] { Look(); }, [&] { Change(story); });
        else
            Change(story);
    if (story.Toss())
    {
        story.Tell("scripts may not read the meshes any more, as most that come with a game");
        for (const PPtr<Mesh>& mesh : s_Meshes)
            mesh->UploadMeshData(true);
    }
    const std::string difference = FindDifference();
    log.TakeText();
    return difference;
}

template <class Device>
struct SkinnedStoriesOnGPUTest : Device, SkinnedStoriesTest
{
    const SkinningOnGPU skinning{folder};
};
using Devices = testing::Types<OffscreenCompute, OffscreenMetal>;
TYPED_TEST_SUITE(SkinnedStoriesOnGPUTest, Devices);
} // namespace

TEST_F(SkinnedStoriesTest, GoWhereBonesAndShapesCarryThem)
{
    TellStories({.count = 60, .length = 25}, [this](ToldStory& story) { return Tell(story); });
}

TYPED_TEST(SkinnedStoriesOnGPUTest, GoWhereBonesAndShapesCarryThem)
{
    TellStories({.count = 30, .length = 25}, [this](ToldStory& story) { return this->Tell(story); });
}
