#include "Samples/SampleGame.h"

#include "GameData/AssetBundle.h"
#include "GameData/Mesh.h"
#include "GameData/PhysicsComponents.h"
#include "GameData/SceneComponents.h"
#include "GameData/Texture.h"
#include "Samples/Canal.h"
#include "Samples/Cinema.h"
#include "Samples/Feast.h"
#include "Samples/Forge.h"
#include "Samples/Home.h"
#include "Samples/Inn.h"
#include "Samples/Island.h"
#include "Samples/Lake.h"
#include "Samples/Parade.h"
#include "Samples/Post.h"
#include "Samples/Scenery.h"
#include "Samples/StandardShaders.h"
#include "Samples/Theatre.h"
#include "Samples/Yard.h"

#include <cmath>

using namespace GameData;

/// The fair comes from outside: its price list and its ground are bundles that the game looks for when it gets there.
static void AddFair(DataFolder& data)
{
    AssetBundle prices("prices");
    const ObjectRef script = prices.assets.Add(MonoScript("PriceList", "Lanterns"));
    prices.AddAsset("assets/prices.asset",
                    AddScriptAsset(prices.assets, "Prices", script,
                                   {Strings("goods", {"gingerbread", "lamp oil"}), Ints("pennies", {2, 11})}));
    Archive archive = prices.ToArchive();
    archive.blockKinds = {BlockKind::LZ4};
    data.streamingAssets["prices"] = archive.Bytes();

    SceneBundle ground("fairground");
    SerializedFile& objects = ground.AddScene("Assets/Fairground.quarn").objects;
    AddGameObject(objects, "a carousel", {.parent = AddGameObject(objects, "a tent")});
    archive = ground.ToArchive();
    archive.blockKinds = {BlockKind::LZMA};
    data.streamingAssets["fairground"] = archive.Bytes();
}

/// Dusk over the roofs, and a lamp.
static StoredObject MakeEveningPicture()
{
    constexpr int kWidth = 320, kHeight = 256;
    std::string pixels;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
        {
            const float height = float(y) / kHeight;
            std::array<float, 3> color = {0.9F - height * 0.8F, 0.5F - height * 0.35F, 0.3F + height * 0.1F};
            const int roof = 80 - std::abs(x % 80 - 40) / 2 + x / 80 * 37 % 50;
            if (y < roof)
                color = {0.1F, 0.08F, 0.14F};
            const float distance = std::hypot(float(x - 240), float(y - 140));
            const float glow = distance < 12 ? 1 : 12 / distance * std::exp(-distance / 40);
            for (size_t i = 0; i < 3; ++i)
                pixels += char(uint8_t(255 * std::min(1.0F, color[i] + glow * std::array{1.0F, 0.85F, 0.5F}[i])));
            pixels += char(255);
        }
    return Texture2D({.name = "Evening", .width = kWidth, .height = kHeight, .pixels = std::move(pixels)});
}

/// The window, or the headset, shows the evening while the street is loaded.
static void AddSplashScreen(DataFolder& data)
{
    StoredObject& settings = data.Manager("PlayerSettings");
    settings["m_ShowQuarnSplashLogo"] = false;
    settings["m_SplashScreenBackgroundColor"] = {0.2F, 0.4F, 0.6F, 1};
    settings["m_SplashScreenLogos"].Append();
    const ObjectRef evening = {1, data.managerAssets.Add(MakeEveningPicture()).pathID};
    settings["m_SplashScreenBackgroundLandscape"] = evening;
    settings["m_SplashScreenBackgroundLandscapeAspect"] = 1.25F;
    settings["m_VirtualRealitySplashScreen"] = evening;
}

/// A block of stone, and a coin above it that somebody holds.
static void AddSquare(DataFolder& data)
{
    const ObjectRef coinScript = data.AddScript("Coin", "Lanterns");
    Scene& square = data.AddScene("Assets/Square.quarn");
    const ObjectRef stone = square.AddAsset(Mesh(CubeMesh()));
    const GameObjectRef fountain = AddGameObject(square.objects, "a fountain");
    AddComponent(square.objects, fountain, MeshFilter(stone));
    AddComponent(square.objects, fountain, MeshRenderer());
    AddComponent(square.objects, fountain, MeshCollider(stone));

    const GameObjectRef coin = AddGameObject(square.objects, "a coin", {.position = {0, 1.9F, 0}});
    StoredObject collider = SphereCollider();
    collider["m_Radius"] = 0.1F;
    AddComponent(square.objects, coin, std::move(collider));
    StoredObject body = Rigidbody();
    body["m_IsKinematic"] = true;
    AddComponent(square.objects, coin, std::move(body));
    AddScriptComponent(square.objects, coin, coinScript, {});
}

/// Houses at dusk, and a lamp over each lantern.
static void AddStreetScenery(Scene& street, const GameObjectRef& root, ObjectRef litShader, ObjectRef duskShader)
{
    Scenery scenery(street, litShader);
    scenery.Settings()["m_SkyboxMaterial"] = scenery.AddMaterial("dusk", duskShader, {});
    scenery.SetAmbientLight({0.2F, 0.2F, 0.3F});
    scenery.Settings()["m_HaloStrength"] = 0.05F;
    scenery.AddSun({12, 125, 0}, {1, 0.5F, 0.3F}, 0.6F);
    scenery.AddBox("pavement", root, {2.5F, -0.1F, 4}, {40, 0.2F, 20}, {0.45F, 0.43F, 0.42F});
    const GameObjectRef house = scenery.AddBox("house", root, {-3, 2.5F, 9}, {5, 5, 4}, {0.6F, 0.35F, 0.3F});
    scenery.AddBox("roof", house, {0, 0.6F, 0}, {0.8F, 0.8F, 0.8F}, {0.3F, 0.2F, 0.2F}, {0, 0, 45});
    scenery.AddBox("shop", root, {3, 2, 9}, {5, 4, 4}, {0.7F, 0.65F, 0.5F});
    scenery.AddBox("tower", root, {9, 4, 10}, {4, 8, 4}, {0.5F, 0.52F, 0.6F});
    // What passes in the street, seen from the tower
    scenery.AddBox("shop window", root, {3, 1.9F, 6.99F}, {3.6F, 2.4F, 0.1F},
                   scenery.AddView({8, 6, 2}, {28, -80, 0}, 360, 240));
    for (const float x : {0.0F, 5.0F})
    {
        scenery.AddBox("post", root, {x, 1.25F, 2}, {0.12F, 2.5F, 0.12F}, {0.2F, 0.25F, 0.2F});
        scenery.AddLamp(root, {x, 2.8F, 1.6F}, {1, 0.8F, 0.45F}, 1.5F);
    }
    scenery.AddPuddle(root, {2.2F, 0, 0.8F}, {3, 0.02F, 2.2F});
    scenery.AddCamera({2.5F, 2, -6}, {5, 0, 0});
}

DataFolder MakeSampleGame()
{
    constexpr int kBeforeFirstScene = 3;
    DataFolder data;
    data.initializeOnLoadCalls = {{"Game.dll", "Lanterns", "Watchman", "Begin", kBeforeFirstScene}};
    for (const char* device : {"None", "MockHMD"}) // the second, if asked for, shows the game to two eyes
        data.Manager("BuildSettings")["enabledVRDevices"].Append() = device;
    data.Manager("QualitySettings") = DefaultQualitySettings({"low", "bright"});
    data.Manager("QualitySettings")["m_CurrentQuality"] = 0;
    for (const size_t i : {0, 1})
    {
        Field& level = data.Manager("QualitySettings")["m_QualitySettings"][i];
        level["pixelLightCount"] = 4;
        level["shadowResolution"] = 3;
        level["shadowDistance"] = 40.0F;
        level["shadowCascades"] = 4;
        level["realtimeReflectionProbes"] = true;
    }
    const StandardShaders shaders(data);
    const ObjectRef litShader = shaders.lit, spriteShader = shaders.sprites;
    AddSplashScreen(data);
    const ObjectRef lanternScript = data.AddScript("Lantern", "Lanterns");
    const ObjectRef lamplighterScript = data.AddScript("Lamplighter", "Lanterns");
    const ObjectRef almanacScript = data.AddScript("Almanac", "Lanterns");

    Scene& street = data.AddScene("Assets/Street.quarn");
    SerializedFile& objects = street.objects;
    const ObjectRef almanac = AddScriptAsset(street.sharedAssets, "Almanac", almanacScript, {Int("sunset", 17)});
    const GameObjectRef moth = AddGameObject(street.sharedAssets, "Moth", {.position = {0, 3, 0}});

    const GameObjectRef root = AddGameObject(objects, "Street");
    std::vector<ObjectRef> lanterns;
    const auto addLantern = [&](const char* name, float oil, bool isOld, uint16_t tag)
    {
        const GameObjectRef lantern =
            AddGameObject(objects, name, {.parent = root, .position = {5.0F * lanterns.size(), 0, 2}, .tag = tag});
        lanterns.push_back(
            AddScriptComponent(objects, lantern, lanternScript, {Float("oil", oil), Bool("isOld", isOld).Align()}));
        return lantern;
    };
    AddStreetScenery(street, root, litShader, shaders.dusk);
    addLantern("the first lantern", 6.5F, false, 0);
    const GameObjectRef old = addLantern("the old lantern", 0.25F, true, Tag::kRespawn);
    AddGameObject(objects, "rust", {.parent = old});

    const ObjectRef mothAsset = FromScene(moth), almanacAsset = FromScene(almanac);
    AddScriptComponent(objects, AddGameObject(objects, "Ada"), lamplighterScript,
                       {String("called", "Ada"),
                        Struct("route", "Route",
                               {Int("steps", 4096), Float("pace", 2.5F), String("song", "Oranges & Lemons – älter")}),
                        Strings("neighbours", {"Bo", "Cleo", "Dmitri"}), References("lanterns", "Lantern", lanterns),
                        Reference("moth", "GameObject", mothAsset), Reference("almanac", "Almanac", almanacAsset),
                        ManagedReference("tool", 1)},
                       {{1, "Pole", "Lanterns", "Game", {Int("length", 8), ManagedReference("hook", 2)}},
                        {2, "Hook", "Lanterns", "Game", {}}});

    AddSquare(data);
    AddHome(data, litShader);
    AddFair(data);
    AddTheatre(data, spriteShader, shaders.spriteMask);
    AddYard(data, litShader);
    AddCanal(data, spriteShader);
    AddParade(data, litShader);
    AddCinema(data, litShader);
    AddIsland(data, litShader, spriteShader);
    AddInn(data, litShader);
    AddForge(data, litShader, spriteShader);
    AddLake(data, litShader);
    AddFeast(data, litShader, spriteShader);
    AddPost(data, litShader);
    return data;
}
