#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Mesh/Combining/CombineMeshes.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/PipelinePictures.h"
#include "Tests/Support/QuarterViews.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ToldStory.h"

// A street whose houses were combined lives on: it moves, is copied, houses go, come, and are painted. It looks like
// one whose houses were left alone.

namespace
{
struct StaticBatchStoriesTest : testing::Test, RenderingSystem
{
    StaticBatchStoriesTest()
    {
        GameData::SerializedFile scene;
        AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {0, 0, -5}}), GameData::OrthographicCamera(4));
        LoadScene(scene);
        Shader& shader = AddShaderFile("Runtime/Graphics/Renderers/Tests/Tinted.shader");
        constexpr ColorRGBAf kColors[] = {{1, 1, 1, 1}, {1, 0.5F, 0, 1}, {0, 0.5F, 1, 1}};
        for (size_t i = 0; i < std::size(materials); ++i)
        {
            materials[i] = Material::CreateMaterial(shader, 0);
            materials[i]->SetColor(FastPropertyName("_Color"), kColors[i]);
            meshes[i] = &MakeHouse(int(i));
        }
    }

    /// A wall of its own shape, with a door in front of it. The first has no door.
    static Mesh& MakeHouse(int kind)
    {
        const float width = 0.6F + 0.2F * float(kind);
        const Vector3f corners[] = {{0, 0, 0},        {0, 1, 0},         {width, 1, 0},
                                    {width, 0, 0},    {0.2F, 0, -0.02F}, {0.3F, 0.5F, -0.02F},
                                    {0.4F, 0, -0.02F}};
        Mesh& mesh = *Mesh::Create();
        mesh.SetVertices(corners, std::size(corners));
        mesh.SetSubMeshCount(kind ? 2 : 1, false);
        mesh.SetIndices(std::to_array<uint16_t>({0, 1, 2, 0, 2, 3}).data(), 6, 0, kPrimitiveTriangles);
        if (kind)
            mesh.SetIndices(std::to_array<uint16_t>({4, 5, 6}).data(), 3, 1, kPrimitiveTriangles);
        return mesh;
    }

    void AddHouse(int kind)
    {
        const int place = houseCount++;
        GameObject& house = MakeGameObject("House", {});
        Transform& transform = *house.GetTransform();
        transform.SetParent(street->GetTransform(), Transform::kKeepLocalPose);
        transform.SetLocalPosition(
            {float(place % 5) * 1.3F - 3.1F, float(place / 5) * 1.4F - 2.2F, 0.1F * float(place)});
        transform.SetLocalScale({kind == 2 && place % 2 ? -1.0F : 1.0F, 1 + 0.1F * float(place % 3), 1});
        Add<MeshFilter>(house).SetSharedMesh(meshes[kind]);
        auto& renderer = Add<MeshRenderer>(house);
        renderer.SetMaterialCount(kind ? 2 : 1);
        for (int i = 0; i < renderer.GetMaterialCount(); ++i)
            renderer.SetMaterial(materials[(place + i) % 3]->GetInstanceID(), i);
    }
    void Combine()
    {
        dynamic_array<GameObject*> houses;
        for (const Transform& child : street->GetTransform()->GetChildren())
            houses.push_back(&child.GetGameObject());
        CombineStaticBatches(houses, street);
    }

    void Change(ToldStory& story, bool combines);
    void ChangeStreet(ToldStory& story);
    void ChangeHouse(ToldStory& story, MeshRenderer& renderer);

    Picture Look()
    {
        RenderFrame();
        return window.GetPicture();
    }
    std::vector<Picture> Tell(ToldStory& story, bool combines)
    {
        houseCount = 0;
        street = &MakeGameObject("Street", {});
        for (int i = 0; i < 7; ++i)
            AddHouse(i % 3);
        if (combines)
            Combine();
        std::vector<Picture> pictures;
        while (story.NextStep())
        {
            Change(story, combines);
            if (story.Toss())
                pictures.push_back(Look());
        }
        pictures.push_back(Look());
        vanished =
            FindWhatVanishes(*FindGameObject("Eye").GetComponent<Camera>(), pictures.back(), [&] { return Look(); });
        if (vanished.empty())
            vanished = FindPipelineDifference(pictures.back(), window);
        DestroyObjectHighLevel(street);
        return pictures;
    }

    Material* materials[3];
    Mesh* meshes[3];
    GameObject* street = nullptr;
    int houseCount = 0;
    std::string vanished; ///< what is wrong when parts are looked at
};

void StaticBatchStoriesTest::ChangeStreet(ToldStory& story)
{
    Transform& transform = *street->GetTransform();
    const int value = story.Pick(4);
    switch (story.Pick(5))
    {
    case 0:
        story.Tell("the street moves: %d", value);
        return transform.SetLocalPosition({float(value) * 0.7F - 1, float(value % 2), 0});
    case 1:
        story.Tell("the street turns: %d", value);
        return transform.SetLocalRotation(EulerToQuaternion({0, 0, 0.3F * float(value)}));
    case 2:
        story.Tell("the street is scaled: %d", value);
        return transform.SetLocalScale({value == 3 ? -1.0F : 1.0F, 0.5F * float(value), 1});
    case 3:
        story.Tell("the street is active: %d", value > 0);
        return street->SetActive(value > 0);
    default:
        story.Tell("a copy takes the street's place");
        GameObject* const original = street;
        street = CloneObject(*original);
        DestroyObjectHighLevel(original);
    }
}

void StaticBatchStoriesTest::ChangeHouse(ToldStory& story, MeshRenderer& renderer)
{
    GameObject& house = renderer.GetGameObject();
    const int value = story.Pick(4), index = house.GetTransform()->GetSiblingIndex();
    const auto tell = [&](const char* what) { story.Tell("%s of house %d: %d", what, index, value); };
    switch (story.Pick(10))
    {
    case 0:
        tell("end");
        return DestroyObjectHighLevel(&house);
    case 1:
        tell("switch");
        return house.SetActive(value % 2);
    case 2:
        tell("renderer's switch");
        return renderer.SetEnabled(value % 2);
    case 3:
        tell("paint");
        return renderer.SetMaterial(value < 3 ? materials[value]->GetInstanceID() : 0, 0);
    case 4:
        tell("own paint");
        if (Material* material = renderer.GetAndAssignInstantiatedMaterial(0, true))
            material->SetColor(FastPropertyName("_Color"), {float(value) / 3, 1, 0, 1});
        return;
    case 5:
    {
        tell("property block");
        const SharedObjectRef<ShaderPropertySheet> block(NewWithLabel<ShaderPropertySheet>(kMemShader, kMemShader));
        block->Release();
        block->SetVector(FastPropertyName("_Color"), {1, float(value) / 3, 1, 1});
        block->ComputeHashes();
        return renderer.SetPropertyBlock(value ? block.Get() : nullptr);
    }
    case 6:
        tell("order");
        return renderer.SetSortingOrder(int16_t(value));
    case 7:
        tell("other mesh");
        house.GetComponent<MeshFilter>()->SetSharedMesh(value < 3 ? PPtr<Mesh>(meshes[value]) : PPtr<Mesh>());
        return renderer.SetMaterialCount(value % 3 ? 2 : 1); // batches take no more than there are parts
    case 8:
        tell("number of materials");
        if (renderer.GetMaterialCount() > 1) // else it may have one part alone
            renderer.SetMaterialCount(1);
        return;
    default:
        tell("copy, which takes its place,");
        Object* const copy = InstantiateObjectWithParent(house, *street->GetTransform(), false);
        DestroyObjectHighLevel(&house);
        static_cast<GameObject*>(copy)->GetTransform()->SetSiblingIndex(index);
    }
}

void StaticBatchStoriesTest::Change(ToldStory& story, bool combines)
{
    const int kind = story.Pick(8);
    const auto count = int(street->GetTransform()->GetChildCount());
    if (kind < 2)
        ChangeStreet(story);
    else if (kind == 2 && houseCount < 15)
    {
        const int type = story.Pick(3);
        story.Tell("a house of kind %d comes", type);
        AddHouse(type);
    }
    else if (kind == 3)
    {
        story.Tell("what is new is combined");
        if (combines && street->GetTransform()->GetLocalScale().y != 0) // what is flat then stays so
            Combine();
    }
    else if (count > 0)
        ChangeHouse(story, *street->GetTransform()
                                ->GetChild(uint32_t(story.Pick(count)))
                                .GetGameObject()
                                .GetComponent<MeshRenderer>());
}

TEST_F(StaticBatchStoriesTest, LookLikeHousesLeftAlone)
{
    TellStories({.count = 60, .length = 20},
                [&](const Story& steps) -> std::string
                {
                    constexpr size_t kAtEdges = 8;
                    ToldStory plain(steps), combined(steps);
                    const std::vector<Picture> expected = Tell(plain, false), seen = Tell(combined, true);
                    log.TakeText();
                    for (size_t i = 0; i < seen.size(); ++i)
                        if (const size_t count = seen[i].CountDifferences(expected[i]); count > kAtEdges)
                            return plain.GetText() + std::to_string(count) + " pixels differ in picture " +
                                   std::to_string(i);
                    return vanished.empty() ? "" : plain.GetText() + vanished;
                });
}
} // namespace
