#include "GameData/Mesh.h"
#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Lines/LineRenderer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/Combining/CombineMeshes.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/PipelinePictures.h"
#include "Tests/Support/QuarterViews.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/SeenFrame.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/StoryCast.h"

#include <array>
#include <vector>

// Renderers that share meshes and materials change, and so do these, while a camera looks, and also while it draws. In
// the end they look as if they had been made like that.

namespace
{
struct RendererStoriesTest;
using Stage = RendererStoriesTest;

/// One of the things that change. It takes the values from 0, that of a new one, up to `count`.
template <class Owner>
struct Property
{
    const char* name;
    int count;
    void (*set)(Stage& stage, Owner& owner, int value);
};

// --- Meshes ---

/// What a mesh is made of, by the numbers below.
struct MeshPlan
{
    int shape = 0, parts = 0, colors = 0, bones = 0, moves = 0, format = 0;
};

/// A fan around its first corner, with a smaller part before it.
void Write(Mesh& mesh, const MeshPlan& plan)
{
    static const std::vector<Vector3f> kShapes[] = {
        {{0, 0, 0}, {0, 1, 0}, {1, 1, 0}, {1, 0, 0}},
        {{0, 0, 0}, {0, 2, 0}, {1, 0, 0}},
        {{0, 0, 0}, {-1, 1, 0}, {0, 2, 0}, {1, 1, 0}, {1, 0, 0}},
    };
    std::vector<Vector3f> corners = kShapes[plan.shape];
    std::vector<uint32_t> fan, second;
    for (uint32_t i = 2; i < corners.size(); ++i)
        fan.insert(fan.end(), {0, i - 1, i});
    for (const Vector3f& corner :
         {Vector3f(0.25F, 0, -0.03F), Vector3f(0.75F, 0.5F, -0.03F), Vector3f(1.25F, 0, -0.03F)})
    {
        second.push_back(uint32_t(corners.size()));
        corners.push_back(corner);
    }
    const size_t count = corners.size();

    mesh.SetIndexFormat(plan.format ? kMeshIndices32 : kMeshIndices16);
    mesh.SetVertices(corners.data(), count);
    mesh.SetSubMeshCount(2, false);
    mesh.SetIndices(fan.data(), fan.size(), 0, kPrimitiveTriangles);
    mesh.SetIndices(second.data(), plan.parts == 0 ? 0 : 3, 1,
                    plan.parts == 2 ? kPrimitiveLineStrip : kPrimitiveTriangles);
    const std::vector<ColorRGBA32> colors(plan.colors ? count : 0, ColorRGBA32(255, 128, 0, 255));
    mesh.SetColors32(colors.data(), colors.size());

    std::vector<BoneWeights4> weights(plan.bones ? count : 0, {{1, 0, 0, 0}, {0, 0, 0, 0}});
    for (size_t i = 1; i < weights.size(); i += 2)
        weights[i].boneIndex[0] = 1;
    mesh.SetBoneWeights4(weights.data(), weights.size());
    const Matrix4x4f poses[] = {Matrix4x4f::identity, Matrix4x4f::identity};
    mesh.SetBindposes(poses, plan.bones ? 2 : 0);
    mesh.ClearBlendShapes();
    std::vector<Vector3f> moves(count, Vector3f::kZero);
    moves[1] = plan.moves ? Vector3f(0, 1, 0) : Vector3f(-1, 0, 0);
    ScriptingExceptionPtr exception = nullptr;
    mesh.AddBlendShapeFrame("Long", 100, moves, {}, {}, &exception);
}

/// Scripts clear a mesh, or only its indices, before they fill it again.
template <int MeshPlan::*kMember, bool kClears>
void Rewrite(Stage& stage, Mesh& mesh, int value);

constexpr Property<Mesh> kMeshProperties[] = {
    {"shape", 3, &Rewrite<&MeshPlan::shape, true>},
    {"second part", 3, &Rewrite<&MeshPlan::parts, false>},
    {"vertex colours", 2, &Rewrite<&MeshPlan::colors, false>},
    {"bones", 2, &Rewrite<&MeshPlan::bones, false>},
    {"blend shape", 2, &Rewrite<&MeshPlan::moves, true>},
    {"index format", 2, &Rewrite<&MeshPlan::format, false>},
};

// --- Materials ---

constexpr Property<Material> kMaterialProperties[] = {
    {"colour", 3,
     [](Stage&, Material& material, int value)
     {
         static const FastPropertyName s_Color("_Color");
         material.SetColor(s_Color, ColorRGBAf(1, value == 1 ? 0 : 1, value == 2 ? 0 : 1, 1));
     }},
    {"texture", 2,
     [](Stage&, Material& material, int value)
     {
         static const FastPropertyName s_Texture("_MainTex");
         material.SetTexture(s_Texture, value ? GetBuiltinRedTexture() : nullptr);
     }},
    {"instancing", 2, [](Stage&, Material& material, int value) { material.SetEnableInstancingVariants(value != 0); }},
    {"queue", 2, [](Stage&, Material& material, int value) { material.SetCustomRenderQueue(value ? 2400 : -1); }},
};

// --- Objects ---

/// Sums of these differ: no two objects lie in one plane, whatever their parents are.
float GetDepth(const Stage& stage, const GameObject& object);

void SetBlock(Renderer& renderer, int value, bool forMaterial)
{
    static const FastPropertyName s_Color("_Color"), s_Texture("_MainTex");
    const SharedObjectRef<ShaderPropertySheet> block(NewWithLabel<ShaderPropertySheet>(kMemShader, kMemShader));
    block->Release();
    if (value == 3)
        block->SetTexture(s_Texture, GetBuiltinGreyTexture());
    else
        block->SetVector(s_Color, value == 1 ? Vector4f(0, 0.5F, 1, 1) : Vector4f(0, 1, 0, 1));
    block->ComputeHashes();
    const ShaderPropertySheet* sheet = value == 0 ? nullptr : block.Get();
    if (forMaterial)
        renderer.SetPropertyBlockForMaterial(0, sheet);
    else
        renderer.SetPropertyBlock(sheet);
}

/// A property that only objects with such a component have.
template <class T, auto kSet>
void SetOf(Stage& stage, GameObject& object, int value)
{
    if (T* component = object.GetComponent<T>())
        kSet(stage, *component, value);
}

void SetMesh(Stage& stage, GameObject& object, int value);
void SetMaterial(Stage& stage, Renderer& renderer, int value);
void SetParent(Stage& stage, GameObject& object, int value);

constexpr Property<GameObject> kObjectProperties[] = {
    {"mesh", 4, &SetMesh},
    {"material", 3, &SetOf<Renderer, &SetMaterial>},
    {"second material", 2,
     &SetOf<Renderer,
            [](Stage&, Renderer& renderer, int value)
            {
                const bool hasTwo = value != 0 && !renderer.Is<LineRenderer>(); // of a line, either may be in front
                renderer.SetMaterialCount(hasTwo ? 2 : 1);
                if (hasTwo)
                    renderer.SetMaterial(renderer.GetMaterial(0), 1);
            }>},
    {"place", 6,
     [](Stage& stage, GameObject& object, int value)
     {
         const Vector3f place(float(value % 3 * 2) - 2, float(value / 3 * 2) - 2, GetDepth(stage, object));
         object.GetTransform()->SetLocalPosition(place);
     }},
    {"scale", 5,
     [](Stage&, GameObject& object, int value)
     {
         constexpr Vector3f kScales[] = {{1, 1, 1}, {2, 1, 1}, {-1, 1, 1}, {0.5F, 1.5F, 1}, {0, 0, 0}};
         object.GetTransform()->SetLocalScale(kScales[value]);
     }},
    {"angle", 3,
     [](Stage&, GameObject& object, int value) {
         object.GetTransform()->SetLocalRotation(EulerToQuaternion({0, 0, float(value) * 0.7F}));
     }},
    {"inactive", 2, [](Stage&, GameObject& object, int value) { object.SetActive(value == 0); }},
    {"disabled", 2, &SetOf<Renderer, [](Stage&, Renderer& renderer, int value) { renderer.SetEnabled(value == 0); }>},
    {"forced off", 2,
     &SetOf<Renderer, [](Stage&, Renderer& renderer, int value) { renderer.SetForceRenderingOff(value != 0); }>},
    {"block", 4, &SetOf<Renderer, [](Stage&, Renderer& renderer, int value) { SetBlock(renderer, value, false); }>},
    {"block of its material", 4,
     &SetOf<Renderer, [](Stage&, Renderer& renderer, int value) { SetBlock(renderer, value, true); }>},
    {"order", 2,
     &SetOf<Renderer, [](Stage&, Renderer& renderer, int value) { renderer.SetSortingOrder(int16_t(value)); }>},
    {"parent", 2, &SetParent},
    {"layer", 2, [](Stage&, GameObject& object, int value) { object.SetLayer(uint32_t(value)); }},
    {"own bounds", 2,
     &SetOf<MeshRenderer,
            [](Stage&, MeshRenderer& renderer, int value)
            {
                if (value)
                    renderer.SetLocalBounds({Vector3f::kZero, {9, 9, 9}});
                else
                    renderer.ResetLocalBounds();
            }>},
    {"blend shape's weight", 2,
     &SetOf<SkinnedMeshRenderer, [](Stage&, SkinnedMeshRenderer& renderer, int value)
            { renderer.SetBlendShapeWeight(0, float(value) * 80); }>},
    {"bend", 2,
     &SetOf<SkinnedMeshRenderer,
            [](Stage&, SkinnedMeshRenderer& renderer, int value)
            {
                if (Transform* joint = renderer.GetBones()[1])
                    joint->SetLocalPosition({float(value), 0, 0});
            }>},
    {"most weights", 2,
     &SetOf<SkinnedMeshRenderer, [](Stage&, SkinnedMeshRenderer& renderer, int value) { renderer.SetQuality(value); }>},
    {"root bone", 2,
     &SetOf<SkinnedMeshRenderer, [](Stage&, SkinnedMeshRenderer& renderer, int value)
            { renderer.SetRootBone(value ? renderer.GetBones()[1] : PPtr<Transform>()); }>},
    {"update off screen", 2,
     &SetOf<SkinnedMeshRenderer,
            [](Stage&, SkinnedMeshRenderer& renderer, int value) { renderer.SetUpdateWhenOffscreen(value != 0); }>},
    {"points", 3,
     &SetOf<LineRenderer,
            [](Stage&, LineRenderer& line, int value)
            {
                constexpr Vector3f kPoints[] = {{0, 0, 0.03F}, {2, 2, 0.03F}, {-2, 2, 0.03F}, {-2, -1, 0.03F}};
                line.SetPositionCount(2 + value);
                line.SetPositions({kPoints, size_t(2 + value)});
            }>},
    {"width", 3,
     &SetOf<LineRenderer, [](Stage&, LineRenderer& line, int value)
            { line.SetParameter(&LineParameters::widthMultiplier, 0.25F + float(value) * 0.5F); }>},
    {"corners", 2,
     &SetOf<LineRenderer, [](Stage&, LineRenderer& line, int value)
            { line.SetParameter(&LineParameters::numCornerVertices, value * 3); }>},
    {"caps", 2,
     &SetOf<LineRenderer, [](Stage&, LineRenderer& line, int value)
            { line.SetParameter(&LineParameters::numCapVertices, value * 3); }>},
    {"end's colour", 2,
     &SetOf<LineRenderer,
            [](Stage&, LineRenderer& line, int value) {
                line.ChangeParameters().SetEndColor({1, 1, value ? 0.0F : 1.0F, 1});
            }>},
    {"loop", 2, &SetOf<LineRenderer, [](Stage&, LineRenderer& line, int value) { line.SetLoop(value != 0); }>},
    {"local points", 2,
     &SetOf<LineRenderer, [](Stage&, LineRenderer& line, int value) { line.SetUseWorldSpace(value == 0); }>},
    {"flat", 2,
     &SetOf<LineRenderer, [](Stage&, LineRenderer& line, int value)
            { line.SetParameter(&LineParameters::alignment, value ? kLineAlignTransformZ : kLineAlignView); }>},
};

// --- The camera ---

constexpr Property<Camera> kCameraProperties[] = {
    {"layers", 2, [](Stage&, Camera& camera, int value) { camera.SetCullingMask(value ? ~2U : ~0U); }},
    {"most weights of all", 3,
     [](Stage&, Camera&, int value)
     {
         constexpr int kWeights[] = {4, 1, 2};
         GetQualitySettings().SetSkinWeights(kWeights[value]);
     }},
};

// --- All together ---

/// The values of an owner's properties.
template <class Owner, size_t kCount>
struct Cast
{
    struct Member
    {
        PPtr<Owner> owner;
        std::array<int, kCount> values = {};
    };

    void Change(Stage& stage, ToldStory& story)
    {
        const int index = story.Pick(int(members.size())), property = story.Pick(int(kCount));
        const int value = story.Pick(properties[property].count);
        story.Tell("%s of %s %d becomes %d", properties[property].name, name, index, value);
        members[size_t(index)].values[size_t(property)] = value;
        properties[property].set(stage, *members[size_t(index)].owner, value);
    }
    void ForgetValues()
    {
        for (Member& member : members)
            member.values = {};
    }
    /// For owners that are new.
    void SetAll(Stage& stage)
    {
        for (Member& member : members)
            for (size_t i = 0; i < kCount; ++i)
                properties[i].set(stage, *member.owner, member.values[i]);
    }

    const char* name;
    const Property<Owner> (&properties)[kCount];
    std::vector<Member> members;

    Cast(const char* inName, const Property<Owner> (&inProperties)[kCount], size_t size)
        : name(inName), properties(inProperties), members(size)
    {
    }
};

struct RendererStoriesTest : testing::Test, RenderingSystem
{
    RendererStoriesTest()
    {
        TypeRegistry::CallPostInitializeClass(); // static batches have a transform of their own
        GameData::SerializedFile scene;
        AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {0, 0, -5}}), GameData::OrthographicCamera(4));
        LoadScene(scene);
        view.members[0].owner = FindGameObject("Eye").GetComponent<Camera>();
        GameData::SerializedFile assets;
        assets.Add(GameData::Mesh(GameData::CubeMesh()));
        folder.Write("cube", assets.Bytes());
        shader = &AddShaderFile("Runtime/Graphics/Renderers/Tests/Tinted.shader");
    }

    /// Those that there are go.
    void MakeAll()
    {
        const auto destroy = [](auto& members)
        {
            for (auto& member : members)
                if (Object* owner = member.owner)
                    DestroyObjectHighLevel(owner);
        };
        destroy(objects.members);
        destroy(meshes.members);
        destroy(materials.members);
        for (auto& member : meshes.members)
            member.owner = Mesh::Create();
        for (auto& member : materials.members)
            member.owner = Material::CreateMaterial(*shader, 0);
        plans = {};
        for (size_t i = 0; i < objects.members.size(); ++i)
            objects.members[i].owner = &MakeObject(i);
        meshes.SetAll(*this);
        materials.SetAll(*this);
        objects.SetAll(*this);
        view.SetAll(*this);
    }
    static GameObject& MakeObject(size_t index)
    {
        if (index < 3)
            return *CreateActiveGameObjectWithComponents("Solid", {"Transform", "MeshFilter", "MeshRenderer"});
        if (index == 3)
            return *CreateActiveGameObjectWithComponents("Line", {"Transform", "LineRenderer"});
        GameObject& skinned = *CreateActiveGameObjectWithComponents("Skinned", {"Transform", "SkinnedMeshRenderer"});
        GameObject& joint = MakeGameObject("Joint", Vector3f::kZero);
        joint.GetTransform()->SetParent(skinned.GetTransform());
        dynamic_array<PPtr<Transform>> bones;
        bones.push_back(PPtr<Transform>(skinned.GetTransform()));
        bones.push_back(PPtr<Transform>(joint.GetTransform()));
        auto& renderer = *skinned.GetComponent<SkinnedMeshRenderer>();
        renderer.SetBones(bones);
        renderer.SetLocalBounds({Vector3f::kZero, {9, 9, 9}});
        return skinned;
    }

    Picture Look()
    {
        g_PlayerLoopStepTable[size_t(PlayerLoopSystem::PostLateUpdate_UpdateAllSkinnedMeshes)]();
        RenderFrame();
        return window.GetPicture();
    }

    void Change(ToldStory& story);
    void ReplaceByClone(ToldStory& story);
    void ReplaceAsset(ToldStory& story);

    std::vector<GameObject*> GetRoots()
    {
        std::vector<GameObject*> roots;
        for (const auto& member : objects.members)
            if (GameObject* object = member.owner; !object->GetTransform()->GetParent())
                roots.push_back(object);
        return roots;
    }
    std::string FindDifference();

    Shader* shader;
    std::array<MeshPlan, 2> plans;
    Cast<Mesh, std::size(kMeshProperties)> meshes{"mesh", kMeshProperties, 2};
    Cast<Material, std::size(kMaterialProperties)> materials{"material", kMaterialProperties, 2};
    Cast<GameObject, std::size(kObjectProperties)> objects{"object", kObjectProperties, 6};
    Cast<Camera, std::size(kCameraProperties)> view{"the camera", kCameraProperties, 1};
    std::vector<GameObject*> replaced; ///< by clones, and about to go
};

template <class Members, class Owner>
size_t FindIndex(const Members& members, const Owner& owner)
{
    return size_t(std::ranges::find(members, owner.GetInstanceID(),
                                    [](const auto& member) { return member.owner.GetInstanceID(); }) -
                  members.begin());
}

template <int MeshPlan::*kMember, bool kClears>
void Rewrite(Stage& stage, Mesh& mesh, int value)
{
    MeshPlan& plan = stage.plans[FindIndex(stage.meshes.members, mesh)];
    plan.*kMember = value;
    if (kClears)
        mesh.Clear(false);
    else
        mesh.SetSubMeshCount(0, false);
    Write(mesh, plan);
}

float GetDepth(const Stage& stage, const GameObject& object)
{
    return 0.1F * float(1U << FindIndex(stage.objects.members, object));
}

void SetMesh(Stage& stage, GameObject& object, int value)
{
    const PPtr<Mesh> mesh = stage.meshes.members[size_t(value % 2)].owner;
    if (auto* filter = object.GetComponent<MeshFilter>())
        filter->SetSharedMesh(value < 2 ? mesh : value == 2 ? PPtr<Mesh>(GetStoredAsset<Mesh>("cube")) : PPtr<Mesh>());
    else if (auto* skinned = object.GetComponent<SkinnedMeshRenderer>())
        skinned->SetMesh(mesh); // always one: without, the weights of its blend shapes are refused
}

void SetMaterial(Stage& stage, Renderer& renderer, int value)
{
    for (int i = 0; i < renderer.GetMaterialCount(); ++i)
        renderer.SetMaterial(value < 2 ? stage.materials.members[size_t(value)].owner.GetInstanceID() : 0, i);
}

void SetParent(Stage& stage, GameObject& object, int value)
{
    GameObject* const first = stage.objects.members[0].owner;
    if (&object != first)
        object.GetTransform()->SetParent(value ? first->GetTransform() : nullptr, Transform::kKeepLocalPose);
}

void RendererStoriesTest::ReplaceByClone(ToldStory& story)
{
    const size_t index = 1 + size_t(story.Pick(5)); // the first one has the others below it
    story.Tell("a clone takes the place of object %zu", index);
    auto& member = objects.members[index];
    GameObject& original = *member.owner;
    member.owner = CloneObject(original);
    original.SetActive(false);
    if (MayScriptsDestroy())
        DestroyObjectHighLevel(&original);
    else
        replaced.push_back(&original);
    constexpr std::string_view kNotStored[] = {"forced off", "block", "block of its material", "parent"};
    for (size_t i = 0; i < std::size(kObjectProperties); ++i)
        if (contains(kNotStored, std::string_view(kObjectProperties[i].name)))
            kObjectProperties[i].set(*this, *member.owner, member.values[i]);
}

/// Those who had it lose it first.
void RendererStoriesTest::ReplaceAsset(ToldStory& story)
{
    const auto index = size_t(story.Pick(2));
    const bool isMesh = story.Toss();
    story.Tell("%s %zu is destroyed, and made anew", isMesh ? "mesh" : "material", index);
    if (isMesh)
    {
        DestroyObjectHighLevel(meshes.members[index].owner);
        meshes.members[index].owner = Mesh::Create();
        Write(*meshes.members[index].owner, plans[index]);
    }
    else
    {
        auto& member = materials.members[index];
        DestroyObjectHighLevel(member.owner);
        member.owner = Material::CreateMaterial(*shader, 0);
        for (size_t i = 0; i < std::size(kMaterialProperties); ++i)
            kMaterialProperties[i].set(*this, *member.owner, member.values[i]);
    }
    const size_t property = FindProperty(kObjectProperties, "mesh") + !isMesh;
    for (const auto& member : objects.members)
        kObjectProperties[property].set(*this, *member.owner, member.values[property]);
}

void RendererStoriesTest::Change(ToldStory& story)
{
    const int who = story.Pick(12);
    if (who == 0)
        meshes.Change(*this, story);
    else if (who == 1)
        materials.Change(*this, story);
    else if (who == 2)
        view.Change(*this, story);
    else if (who == 3)
        ReplaceByClone(story);
    else if (who == 5)
        ReplaceAsset(story);
    else if (who == 4)
    {
        const int index = story.Pick(int(objects.members.size()));
        story.Tell("object %d is switched for a moment", index);
        auto& renderer = *objects.members[size_t(index)].owner->GetComponent<Renderer>();
        const bool isEnabled = renderer.GetEnabled();
        renderer.SetEnabled(!isEnabled);
        renderer.SetEnabled(isEnabled);
    }
    else
        objects.Change(*this, story);
}

std::string RendererStoriesTest::FindDifference()
{
    Picture seen = Look();
    const auto isSame = [&] { return seen.LooksLike(Look()); };
    if (std::string fault =
            FindWhatVanishes(*FindGameObject("Eye").GetComponent<Camera>(), seen, [&] { return Look(); });
        !fault.empty())
        return fault;
    if (std::string fault = FindPipelineDifference(seen, window); !fault.empty())
        return fault;
    std::vector<GameObject*> all;
    for (const auto& member : objects.members)
        all.push_back(member.owner);
    SwitchForAMoment(all);
    if (!isSame())
        return "it looks different after it was off and on";
    GetBuildSettings().enableDynamicBatching = false;
    const bool isSameAlone = isSame();
    GetBuildSettings().enableDynamicBatching = true;
    if (!isSameAlone)
        return "it looks different without batches";

    std::vector<std::pair<Renderer*, int32_t>> materialsOfAll;
    std::vector<Object*> ownMaterials;
    for (const auto& member : objects.members)
        if (auto* renderer = static_cast<GameObject*>(member.owner)->GetComponent<Renderer>())
            for (int32_t i = 0; i < renderer->GetMaterialCount(); ++i)
                if (Material* const shared = renderer->FindMaterial(i))
                {
                    materialsOfAll.emplace_back(renderer, shared->GetInstanceID());
                    ownMaterials.push_back(CloneObject(*shared));
                    renderer->SetMaterial(ownMaterials.back()->GetInstanceID(), i);
                }
    const bool isSameWithOwnMaterials = isSame();
    for (const auto& [renderer, material] : materialsOfAll) // all of a renderer's are the same
        for (int32_t i = 0; i < renderer->GetMaterialCount(); ++i)
            renderer->SetMaterial(material, i);
    for (Object* own : ownMaterials)
        DestroyObjectHighLevel(own);
    if (!isSameWithOwnMaterials)
        return "it looks different with a material each";

    const Picture original = seen;
    for (const auto& member : objects.members)
        if (auto* renderer = static_cast<GameObject*>(member.owner)->GetComponent<Renderer>())
        {
            renderer->SetForceRenderingOff(false); // clones get none of these
            SetBlock(*renderer, 0, false);
            SetBlock(*renderer, 0, true);
        }
    seen = Look();
    if (!AskOfClones(GetRoots(), isSame))
        return "its clone looks different";
    seen = original;

    MakeAll();
    if (!isSame())
        return "it looks different when built anew";
    dynamic_array<GameObject*> solids;
    for (size_t i = 0; i < 3; ++i)
    {
        GameObject& solid = *objects.members[i].owner;
        const Mesh* const mesh = solid.GetComponent<MeshFilter>()->GetSharedMesh();
        // Of a batch, no part is drawn with several materials.
        if (mesh && solid.GetComponent<Renderer>()->GetMaterialCount() <= int32_t(mesh->GetSubMeshCount()))
            solids.push_back(&solid);
    }
    CombineStaticBatches(solids, nullptr);
    return isSame() ? "" : "it looks different as a static batch";
}
} // namespace

TEST_F(RendererStoriesTest, LookAsIfMadeLikeThat)
{
    TellStories({.count = 60, .length = 80},
                [this](ToldStory& story)
                {
                    meshes.ForgetValues();
                    materials.ForgetValues();
                    objects.ForgetValues();
                    view.ForgetValues();
                    for (size_t i = 0; i < objects.members.size(); ++i) // all are seen
                        objects.members[i].values[FindProperty(kObjectProperties, "place")] = int(i);
                    MakeAll();
                    while (story.NextStep())
                    {
                        const int who = story.Pick(16);
                        if (who == 0)
                        {
                            story.Tell("the stored mesh is unloaded");
                            UnloadAsset(GetStoredAsset("cube"));
                        }
                        else if (who < 4)
                            SeeFrame(
                                story, [this] { Look(); }, [&] { Change(story); });
                        else
                            Change(story);
                        for (GameObject* each : std::exchange(replaced, {}))
                            DestroyObjectHighLevel(each);
                    }
                    std::string difference = FindDifference();
                    log.TakeText();
                    return difference;
                });
}
