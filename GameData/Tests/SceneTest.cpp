#include "GameData/AnimationClip.h"
#include "GameData/AnimatorController.h"
#include "GameData/AssetBundle.h"
#include "GameData/DataFolder.h"
#include "GameData/EngineValues.h"
#include "GameData/Mixer.h"
#include "GameData/Navigation.h"
#include "GameData/Particles.h"
#include "GameData/Physics2DComponents.h"
#include "GameData/PhysicsComponents.h"
#include "GameData/SceneComponents.h"
#include "GameData/Sprite.h"
#include "GameData/Terrain.h"
#include "GameData/Text.h"
#include "GameData/Texture.h"
#include "GameData/VisualEffects.h"

#include <gtest/gtest.h>

#include <functional>

using namespace GameData;

static std::string ValueOf(const StoredObject& object)
{
    ByteWriter writer;
    for (const Field& field : object.fields)
        WriteValue(writer, field);
    return writer.Bytes();
}

TEST(GameDataTest, SceneLinksItsObjectsBothWays)
{
    DataFolder data;
    const ObjectRef script = data.AddScript("Lamp", "Lanterns");
    SerializedFile& scene = data.AddScene("Assets/Street.quarn").objects;
    const GameObjectRef street = AddGameObject(scene, "Street");
    const GameObjectRef lamp = AddGameObject(scene, "Lamp", {.parent = street});
    const ObjectRef component = AddScriptComponent(scene, lamp, script, {Bool("isLit", true)});

    ByteWriter children;
    children.U32(1);
    children.U32(0);
    children.U64(lamp.transform.pathID);
    children.U32(0);
    children.U64(0);
    EXPECT_TRUE(ValueOf(scene[street.transform]).ends_with(children.Bytes()));
    EXPECT_EQ(scene[lamp]["m_Component"][1]["component"]["m_PathID"].bits, uint64_t(component.pathID));
    EXPECT_EQ(scene[lamp.transform]["m_Father"]["m_PathID"].bits, uint64_t(street.transform.pathID));
    EXPECT_EQ(scene.scriptTypes, std::vector<ObjectRef>{script});
    EXPECT_EQ(data.Files().count("level0"), 1u);
}

// What scripts store otherwise than the engine's own classes do.
TEST(GameDataTest, ScriptFieldsFollowTheRulesOfScripts)
{
    struct Case
    {
        Field field;
        const char* type;
        size_t size;
    };
    const auto point = [](int x) { return Struct("data", "Point", {Int("x", x), Bool("isOpen", true)}); };
    const Case cases[] = {
        {Bool("a", true), "UInt8", 4},
        {SInt16("a", 1), "SInt16", 4},
        {Double("a", 1), "double", 8},
        {Hash("a", {}), "Hash128", 16},
        {Reference("a", "Texture2D", {}), "PPtr<$Texture2D>", 12},
        {References("a", "Texture2D", {{}}), "vector", 16},
        {Vector("a", std::vector<int>(5), [](int) { return Bool("data", true); }), "vector", 12},
        {Vector("a", std::vector<int>(2), point), "Point", 4 + 2 * 8},
        {Strings("a", {"x"}), "vector", 12},
        {PropertyName("a", -5), "string", 8},
        {AnimationCurve("a", {{}}), "AnimationCurve", 44},
        {Gradient("a", {}), "Gradient", 8 * 16 + 32 + 4},
        {GUIStyle("a", ""), "GUIStyle", 4 + 8 * 28 + 4 * 16 + 12 + 12 + 4 + 8 + 8 + 8 + 4},
        {ManagedReferences("a", "Point", {1, 2}), "Point", 20},
    };
    for (const Case& test : cases)
    {
        SerializedFile file;
        const ObjectRef asset = AddScriptAsset(file, "", {1, 2}, {test.field});
        EXPECT_EQ(file[asset]["a"].type, test.type);
        EXPECT_EQ(ValueOf(file[asset]).size() - (12 + 4 + 12 + 4), test.size) << test.type;
    }
}

// Files with such mistakes look fine until the engine reads nonsense out of them.
TEST(GameDataTest, WhatDoesNotFitIsRefused)
{
    SerializedFile scene;
    const GameObjectRef lamp = AddGameObject(scene, "Lamp");
    EXPECT_THROW(AddComponent(scene, lamp, Light()), std::invalid_argument);
    EXPECT_THROW(AddBehaviour(scene, lamp, Rigidbody2D()), std::invalid_argument);

    Field color = Color("color", {});
    EXPECT_THROW(color = 1, std::invalid_argument);
    EXPECT_THROW((color = {1, 1, 1}), std::invalid_argument);
    color = {1, 0.5F, 0, 1};
    EXPECT_EQ(color["g"].bits, std::bit_cast<uint32_t>(0.5F));

    StoredObject ground = TerrainData(), sparks = ParticleSystem();
    EXPECT_THROW(SetHeights(ground, std::vector<int32_t>(64 * 64)), std::invalid_argument);
    EXPECT_THROW(SetCurve(sparks["InitialModule"]["startColor"], 1), std::invalid_argument);

    EXPECT_THROW(FloorTile(0, 0, 3, {"000", "0#0"}), std::invalid_argument);
    EXPECT_THROW(NavMeshData({FloorTile(0, 0, 8), FloorTile(1, 0, 4)}), std::invalid_argument);
    const GroundTile good = {.vertices = {{0, 0, 0}, {0, 0, 8}, {8, 0, 8}}, .polygons = {{{0, 1, 2}}}};
    EXPECT_NO_THROW(good.Bytes());
    constexpr float kEast = 1226.577F, kNorth = 858.603882F;
    const GroundTile far = {
        .vertices = {{kEast, 0, kNorth}, {kEast, 0, kNorth + 0.25F}, {kEast + 0.25F, 0, kNorth + 0.25F}},
        .polygons = {{{0, 1, 2}}}};
    EXPECT_NO_THROW(far.Bytes());
    for (const GroundTile::Polygon& polygon : {GroundTile::Polygon{{0, 1, 3}}, {{0, 2, 1}}, {{0, 1}}, {{0, 1, 2}, 32}})
    {
        GroundTile tile = good;
        tile.polygons = {polygon};
        EXPECT_THROW(tile.Bytes(), std::invalid_argument);
    }
}

TEST(GameDataTest, AxesNameKeysThatExist)
{
    DataFolder data;
    Field& walk = data.Manager("InputManager")["m_Axes"].Append();
    walk["positiveButton"] = "left shift";
    EXPECT_NO_THROW(data.Files());
    walk["positiveButton"] = "Left Shift";
    EXPECT_THROW(data.Files(), std::invalid_argument);
}

TEST(GameDataTest, ScenesThatLackSomethingAreRefused)
{
    struct Case
    {
        const char* message;
        std::function<void(Scene& scene, const GameObjectRef& lamp)> add;
    };
    const auto addSprite = [](Scene& scene) { return scene.sharedAssets.Add(Sprite({.name = "flame"})); };
    const Case cases[] = {
        {"", [&](Scene& scene, const GameObjectRef& lamp)
         { AddComponent(scene.objects, lamp, SpriteRenderer(FromScene(addSprite(scene)))); }},
        {"level0, SpriteRenderer of \"Lamp\": m_Sprite refers to Transform, not Sprite: FromScene() names shared "
         "assets",
         [&](Scene& scene, const GameObjectRef& lamp)
         { AddComponent(scene.objects, lamp, SpriteRenderer(addSprite(scene))); }},
        {"level0, MonoBehaviour of \"Lamp\": place refers to GameObject, not Transform",
         [](Scene& scene, const GameObjectRef& lamp) {
             AddScriptComponent(scene.objects, lamp, {1, 2}, {Reference("place", "Transform", lamp)});
         }},
        {"level0, MeshFilter of \"Lamp\": m_Mesh refers to nothing, not Mesh",
         [](Scene& scene, const GameObjectRef& lamp) {
             AddComponent(scene.objects, lamp, MeshFilter({0, 70}));
         }},
        {"level0, GameObject of \"Lamp\": Joint needs Rigidbody beside it",
         [](Scene& scene, const GameObjectRef& lamp) { AddComponent(scene.objects, lamp, HingeJoint()); }},
        {"level0, GameObject of \"Lamp\": Rigidbody doesn't move a BoxCollider2D",
         [](Scene& scene, const GameObjectRef& lamp)
         {
             AddBehaviour(scene.objects, lamp, BoxCollider2D());
             AddComponent(scene.objects, lamp, Rigidbody());
         }},
        {"level0, GameObject of \"Lamp\": AreaEffector2D moves nothing without a collider that has m_UsedByEffector",
         [](Scene& scene, const GameObjectRef& lamp)
         {
             AddBehaviour(scene.objects, lamp, BoxCollider2D());
             AddBehaviour(scene.objects, lamp, AreaEffector2D());
         }},
        {"level0, PlayableDirector of \"Lamp\": m_PlayableAsset refers to GameObject, not MonoBehaviour",
         [](Scene& scene, const GameObjectRef& lamp) { AddBehaviour(scene.objects, lamp, PlayableDirector(lamp)); }},
        {"sharedassets0.assets, Font of \"Serif\": letters are drawn into a texture, which the font or its material "
         "must have",
         [](Scene& scene, const GameObjectRef&)
         { scene.sharedAssets.Add(Font({.name = "Serif", .data = "letters"})); }},
        {"",
         [](Scene& scene, const GameObjectRef&)
         {
             SerializedFile& assets = scene.sharedAssets;
             const ObjectRef kana = assets.Add(Font({.name = "Kana", .data = "letters"}));
             const ObjectRef sheet = assets.Add(Texture2D({}));
             assets.Add(Font({.name = "Serif", .texture = sheet, .data = "letters", .fallbacks = {kana}}));
         }},
        {"level0, VisualEffect of \"Lamp\": effects need AddVFXManager()",
         [](Scene& scene, const GameObjectRef& lamp) { AddBehaviour(scene.objects, lamp, VisualEffect({})); }},
        {"level0, MeshRenderer of \"Lamp\": lightmap 0 isn't among the 0 of the LightmapSettings",
         [](Scene& scene, const GameObjectRef& lamp)
         {
             StoredObject renderer = MeshRenderer();
             renderer["m_LightmapIndex"] = 0;
             AddComponent(scene.objects, lamp, std::move(renderer));
         }},
    };
    for (const Case& test : cases)
    {
        DataFolder data;
        data.AddScript("Lamp");
        Scene& scene = data.AddScene("Assets/Street.quarn");
        test.add(scene, AddGameObject(scene.objects, "Lamp"));
        std::string message;
        try
        {
            data.Files();
        }
        catch (const std::invalid_argument& error)
        {
            message = error.what();
        }
        EXPECT_EQ(message, test.message);
    }
}

TEST(GameDataTest, BundlesThatLackSomethingAreRefused)
{
    AssetBundle lamps("lamps");
    const GameObjectRef lamp = AddGameObject(lamps.assets, "Lamp");
    lamps.AddAsset("assets/lamp.prefab", lamp);
    EXPECT_NO_THROW(lamps.ToArchive());
    AddComponent(lamps.assets, lamp, MeshFilter({2, 5})); // as a scene calls it
    EXPECT_THROW(lamps.ToArchive(), std::invalid_argument);

    SceneBundle streets("streets");
    Scene& street = streets.AddScene("Assets/Street.quarn");
    const ObjectRef flame = street.sharedAssets.Add(Sprite({.name = "flame"}));
    const GameObjectRef window = AddGameObject(street.objects, "Window");
    AddComponent(street.objects, window, SpriteRenderer(FromScene(flame)));
    EXPECT_NO_THROW(streets.ToArchive());
    AddComponent(street.objects, window, SpriteRenderer(flame));
    EXPECT_THROW(streets.ToArchive(), std::invalid_argument);
}

TEST(GameDataTest, MixersKnowWhatTheySpeakOf)
{
    const auto refuses = [](const std::function<void(StoredMixer&)>& change)
    {
        StoredMixer mixer;
        change(mixer);
        SerializedFile file;
        EXPECT_THROW(mixer.AddTo(file), std::invalid_argument);
    };
    refuses([](StoredMixer& mixer) { mixer.AddGroup("Music", 1); }); // in itself
    refuses([](StoredMixer& mixer) { mixer.effects = {{.type = 3, .group = 1}}; });
    refuses([](StoredMixer& mixer) { mixer.effects = {{.type = 3, .group = 0, .parameters = {2}}}; });
    refuses([](StoredMixer& mixer) { mixer.exposed["Volume"] = 2; });
    refuses([](StoredMixer& mixer) { mixer.values[0] = {}; });
}

TEST(GameDataTest, AnimatorsKnowWhatTheySpeakOf)
{
    const AnimatorControllerDescription good = {
        .name = "walk",
        .parameters = {{.name = "speed"}},
        .stateMachines = {{.states = {{.name = "rest", .transitions = {{.conditions = {{"speed"}}}}}}}}};
    EXPECT_NO_THROW(AnimatorController(good));
    AnimatorControllerDescription misspelt = good, leadsNowhere = good, lacksClip = good;
    AnimatorState& rest = misspelt.stateMachines[0].states[0];
    rest.transitions[0].conditions[0].parameter = "sped";
    EXPECT_THROW(AnimatorController(misspelt), std::invalid_argument);
    leadsNowhere.stateMachines[0].states[0].transitions[0].destination = 1;
    EXPECT_THROW(AnimatorController(leadsNowhere), std::invalid_argument);
    lacksClip.stateMachines[0].states[0].motions = {{{.clip = 0}}};
    EXPECT_THROW(AnimatorController(lacksClip), std::invalid_argument);

    const std::vector<std::array<float, 3>> two(2), three(3);
    EXPECT_THROW(AnimationClip({.movements = {{"", ClipMovement::kPosition, two}, {"", ClipMovement::kScale, three}}}),
                 std::invalid_argument);
}
