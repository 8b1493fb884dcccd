#include "GameData/EngineValues.h"
#include "GameData/Mesh.h"
#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/Culling/SceneCullingParameters.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Graphics/LOD/LODGroupManager.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"

#include <gmock/gmock.h>

#include <numeric>

using D = LODGroupData;

namespace
{
struct Level
{
    uint32_t mask;
    float fade;
    bool operator==(const Level&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Level& level)
{
    return out << level.mask << " " << level.fade;
}

/// Levels end at 2, 4 and 8.
LODGroupData MakeData(std::initializer_list<float> fades)
{
    LODGroupData data = {.size = 1, .cullDistance = 8, .lodCount = 3, .switchDistances = {2, 4, 8}};
    std::copy(fades.begin(), fades.end(), data.fades);
    return data;
}

struct LODGroupTest : testing::Test, RenderingSystem
{
    LODGroup& AddGroup(const char* name)
    {
        auto& group = Add<LODGroup>(MakeGameObject(name, {0, 0, 0}));
        group.SetLODs(MakeLODs({&AddBox({0, 0, 0}), &AddBox({0, 0, 0})}));
        return group;
    }
    MeshRenderer& AddBox(const Vector3f& position)
    {
        auto& box = Add<MeshRenderer>(MakeGameObject("Box", position));
        box.SetLocalBounds(AABB(Vector3f::kZero, {1, 2, 0.5F}));
        return box;
    }
    static dynamic_array<LOD> MakeLODs(std::initializer_list<Renderer*> renderers)
    {
        dynamic_array<LOD> lods;
        for (Renderer* renderer : renderers)
        {
            LOD& lod = lods.emplace_back();
            lod.screenRelativeHeight = 1 / float(1 << lods.size());
            lod.renderers.push_back(renderer);
        }
        return lods;
    }
    static const SceneNode& GetNode(const LODGroup& group, size_t level)
    {
        const Renderer* const renderer = group.GetLODs()[level].renderers[0];
        return GetRendererScene().GetNode(renderer->GetSceneHandle());
    }
};
} // namespace

TEST(SelectLOD, LevelsFadeByDistanceOrByTime)
{
    const LODGroupData plain = MakeData({});
    const LODGroupData byDistance = MakeData({1, 1, 4});
    const LODGroupData tree = MakeData({D::kReportsProgress, D::kReportsProgress, 4});
    const LODGroupData byTime = MakeData({D::kFadesOut, D::kFadesInAndOut, D::kFadesInAndOut});
    struct Case
    {
        const LODGroupData& data;
        float distance;
        Level before, after;
    };
    // Time fades by a quarter.
    for (const Case& test : std::initializer_list<Case>{{plain, 1, {}, {1, 0}},
                                                        {plain, 2, {}, {2, 0}},
                                                        {plain, 8, {}, {0, 0}},
                                                        {byDistance, 1, {}, {1, 0}},
                                                        {byDistance, 1.5F, {}, {3, 0.5F}},
                                                        {byDistance, 7, {}, {12, 0.25F}}, // to nothing
                                                        {tree, 0.5F, {}, {1, 0}},
                                                        {tree, 3, {}, {2, 0.5F}},
                                                        {byTime, 1, {}, {1, 0}},
                                                        {byTime, 3, {1, 0}, {3, 1}},
                                                        {byTime, 3, {3, 1}, {3, 0.75F}},
                                                        {byTime, 3, {3, 0.25F}, {2, 0}},
                                                        {byTime, 1, {2, 0}, {3, 0}}, // back again
                                                        {byTime, 1, {3, 0.5F}, {3, 0.75F}},
                                                        {byTime, 9, {4, 0}, {12, 1}},
                                                        {byTime, 9, {12, 0.25F}, {8, 0}}})
    {
        uint8_t mask = uint8_t(test.before.mask);
        float fade = test.before.fade;
        SelectLOD(test.data, 0, test.distance, 0.25F, mask, fade);
        EXPECT_EQ((Level{mask, fade}), test.after) << test.distance << " after " << test.before;
    }

    // The first level begins where it fills the screen.
    LODGroupData whole = tree;
    whole.switchDistances[0] = 1;
    uint8_t mask = 0;
    float fade = 0;
    SelectLOD(whole, 0, 0.5F, 0, mask, fade);
    EXPECT_EQ((Level{mask, fade}), (Level{1, 0}));
    SelectLOD(whole, 2, 0.5F, 0, mask, fade);
    EXPECT_EQ(mask, 4); // the settings skip the first two
}

TEST_F(LODGroupTest, RenderersKnowTheirGroupWhereverItGoes)
{
    LODGroup& first = AddGroup("First");
    LODGroup& second = AddGroup("Second");
    LODGroup& third = AddGroup("Third");
    EXPECT_EQ(third.GetSize(), 4);
    EXPECT_EQ(GetNode(third, 1).lodGroup, 3);
    EXPECT_EQ(GetNode(third, 1).lodMask, 2);

    first.SetEnabled(false);
    EXPECT_EQ(GetNode(first, 0).lodGroup, 0);
    EXPECT_EQ(third.GetManagerIndex(), 1);
    EXPECT_EQ(GetNode(third, 0).lodGroup, 1);
    first.SetEnabled(true);
    EXPECT_EQ(GetNode(first, 0).lodGroup, 3);

    // The first group keeps what another wants, too.
    log.TakeText();
    Renderer* const shared = second.GetLODs()[0].renderers[0];
    third.SetLODs(MakeLODs({shared}));
    EXPECT_THAT(log.TakeText(), testing::HasSubstr("Renderer 'Box' is registered with more than one LODGroup"));
    EXPECT_EQ(shared->GetLODGroup(), &second);
    DestroyObjectImmediate(&shared->GetGameObject());
    second.SetSize(2);
    EXPECT_EQ(second.GetLODs()[0].renderers[0].operator Renderer*(), nullptr);
}

TEST_F(LODGroupTest, CamerasSeeLevelsByThePartOfTheScreen)
{
    LODGroup& group = AddGroup("Tower");
    const LODParameters parameters = {.cameraPosition = {0, 0, -10}, .fieldOfView = 90};
    const auto getMask = [&](int32_t camera)
    {
        dynamic_array<LODDataArray> lods;
        LODGroupManager::GetCameraLODData(camera, parameters, lods);
        return int(lods[0].GetMask(group.GetManagerIndex()));
    };
    // It is 4 high, and the camera sees 20 there.
    EXPECT_EQ(getMask(1), 0);
    group.GetTransform().SetPosition({0, 0, -5});
    EXPECT_EQ(getMask(2), 2);
    group.GetTransform().SetLocalScale({1, 2, 1});
    EXPECT_EQ(getMask(3), 1);
    group.ForceLOD(12);
    EXPECT_EQ(getMask(4), 128);
    group.ForceLOD(-1);
    EXPECT_EQ(getMask(5), 1);
}

TEST_F(LODGroupTest, CamerasSeeNewGroupsAtOnce)
{
    const LODParameters parameters = {.cameraPosition = {0, 0, -5}, .fieldOfView = 90};
    for (const char* name : {"First", "Second"}) // a script may render several times in a millisecond
    {
        const LODGroup& group = AddGroup(name);
        dynamic_array<LODDataArray> lods;
        LODGroupManager::GetCameraLODData(1, parameters, lods);
        EXPECT_EQ(lods[0].GetMask(group.GetManagerIndex()), 2) << name;
    }
}

TEST_F(LODGroupTest, LevelsFadeAsFastHoweverOftenACameraRenders)
{
    LODGroup& group = AddGroup("Tower");
    group.SetFadeMode(kLODCrossFade);
    group.SetAnimateCrossFading(true);
    const auto look = [&](int32_t camera)
    {
        dynamic_array<LODDataArray> lods;
        LODGroupManager::GetCameraLODData(camera, {.cameraPosition = {0, 0, -10}, .fieldOfView = 90}, lods);
        return Level{lods[0].GetMask(group.GetManagerIndex()), lods[0].GetFade(group.GetManagerIndex())};
    };
    constexpr int32_t kEachFrame = 1, kTwiceAFrame = 2, kEachThirdFrame = 3;
    GetTimeManager().SetCaptureDeltaTime(0.125F); // a quarter of a fade
    GetTimeManager().Update(0);
    for (const float z : {-7.0F, -5.0F}) // it goes away
    {
        group.GetTransform().SetPosition({0, 0, z});
        for (const int32_t camera : {kEachFrame, kTwiceAFrame, kEachThirdFrame})
            look(camera);
    }
    Level seen;
    for (int i = 0; i < 3; ++i)
    {
        GetTimeManager().Update(0);
        look(kTwiceAFrame);
        seen = look(kEachFrame);
    }
    EXPECT_EQ(seen, (Level{3, 0.25F}));
    EXPECT_EQ(look(kTwiceAFrame), seen);
    EXPECT_EQ(look(kEachThirdFrame), seen);

    for (int i = 0; i < 5; ++i)
        GetTimeManager().Update(0);
    group.GetTransform().SetPosition({0, 0, -7});
    EXPECT_EQ(look(kEachFrame), (Level{1, 0})) << "what was seen long ago doesn't fade";
}

/// Their shader tells how far they have faded, in 1/16 of the way.
TEST_F(LODGroupTest, NeighboursFadeByTheirOwnDistances)
{
    Shader& shader = AddShader(GameData::ReadShaderSource(R"(
        #pragma shader Fade
        #pragma pass
        #pragma vertex
        uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
        in vec3 in_POSITION0;
        void main() { gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1)); }
        #pragma fragment
        uniform vec4 quarn_LODFade;
        out vec4 color;
        void main() { color = vec4(fract(quarn_LODFade.x * 16.0)); }
        )"));
    Mesh& cube = MakeMesh(GameData::CubeMesh());
    const Material& material = *Material::CreateMaterial(shader, 0);
    Add<Camera>(MakeGameObject("Eye", {0, 0, 0}));
    const auto addHouse = [&](float x, float z) -> GameObject&
    {
        MeshRenderer& wall = AddMeshObject(cube, material, {x, 0, z}, {2, 2, 2});
        auto& group = Add<LODGroup>(wall.GetGameObject());
        dynamic_array<LOD> lods(1);
        lods[0] = {.screenRelativeHeight = 0.1F, .fadeTransitionWidth = 1};
        lods[0].renderers.push_back(&wall);
        group.SetLODs(std::move(lods));
        group.SetFadeMode(kLODCrossFade);
        return wall.GetGameObject();
    };
    addHouse(-1.5F, 5.1F);
    GameObject& neighbour = addHouse(1.5F, 5);
    const auto look = [&]
    {
        RenderFrame();
        return window.GetPixel(20, 32);
    };
    const OffscreenDevice::Pixel seen = look();
    neighbour.SetActive(false);
    EXPECT_EQ(look(), seen);
}

/// In layout version 1 each level says how it fades.
static GameData::StoredObject MakeStoredGroup(uint16_t version, int count, GameData::ObjectRef renderer)
{
    using namespace GameData;
    std::vector<int> levels(count);
    std::iota(levels.begin(), levels.end(), 2);
    const auto describe = [&](int level)
    {
        std::vector<Field> fields = {
            Float("screenRelativeHeight", 1 / float(level)), Float("fadeTransitionWidth", 0.25F),
            Vector("renderers", std::vector{renderer},
                   [](ObjectRef ref)
                   { return Struct("data", "LODRenderer", {Reference("renderer", "Renderer", ref)}); })
                .Align()};
        if (version == 1)
            fields.insert(fields.begin() + 1, Int("fadeMode", 2));
        return Struct("data", version == 1 ? "LODStruct50" : "LOD", fields);
    };
    return {.classID = 205,
            .className = "LODGroup",
            .fields = {Vector3("m_LocalReferencePoint", {0, 1, 0}), Float("m_Size", -3), Int("m_FadeMode", 0),
                       Bool("m_AnimateCrossFading", true), Bool("m_LastLODIsBillboard", true).Align(),
                       Vector("m_LODs", levels, describe).Align(), Bool("m_Enabled", true).Align()},
            .version = version};
}

TEST_F(LODGroupTest, GroupsComeFromFiles)
{
    GameData::SerializedFile scene;
    scene.typeTrees = true;
    const auto add = [&](const char* name, uint16_t version, int count)
    {
        const GameData::GameObjectRef owner = AddGameObject(scene, name);
        const GameData::ObjectRef renderer = AddComponent(scene, owner, GameData::MeshRenderer());
        AddComponent(scene, owner, MakeStoredGroup(version, count, renderer));
    };
    add("Old", 1, 1);
    add("New", 2, 10);
    AddComponent(scene, {}, MakeStoredGroup(2, 1, {})); // whose game object is lost: it never awakes
    LoadScene(scene);

    const auto& old = *FindGameObject("Old").GetComponent<LODGroup>();
    EXPECT_EQ(old.GetFadeMode(), kLODCrossFade);
    ASSERT_EQ(old.GetLODs().size(), 1);
    EXPECT_EQ(old.GetLODs()[0].fadeTransitionWidth, 0.25F);
    EXPECT_EQ(GetNode(old, 0).lodMask, 1);
    const auto& today = *FindGameObject("New").GetComponent<LODGroup>();
    EXPECT_EQ(today.GetFadeMode(), kLODNoFading);
    EXPECT_EQ(today.GetSize(), 0);
    EXPECT_EQ(GetNode(today, 7).lodMask, 0xFF);
    EXPECT_EQ(today.GetLODs().size(), kLODGroupMaxLODs);
}

TEST_F(LODGroupTest, ClonesHaveLevelsOfTheirOwn)
{
    LODGroup& group = AddGroup("House");
    for (const LOD& lod : group.GetLODs())
        lod.renderers[0]->GetTransform().SetParent(group.GetGameObject().GetTransform());
    const auto& clone = static_cast<const GameObject&>(*CloneObject(group.GetGameObject()));
    const auto& copy = *clone.GetComponent<LODGroup>();
    ASSERT_EQ(copy.GetLODs().size(), 2);
    for (const LOD& lod : copy.GetLODs())
        EXPECT_EQ(lod.renderers[0]->GetLODGroup(), &copy);
}
