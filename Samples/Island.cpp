/*
 * Builds an island whose shape comes from a few functions of x and z. The same functions fill the
 * height samples, blend sand into grass and decide where firs and grass grow, so these agree with
 * each other. AddGround turns them into a terrain asset, which AddIsland uses both for display and
 * for collision. Around it stand a wall, an inn, a goat and a fire, and the script on the inn's
 * sign receives references to what it works with.
 */
#include "Samples/Island.h"

#include "GameData/Particles.h"
#include "GameData/PhysicsComponents.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "GameData/Terrain.h"
#include "GameData/Texture.h"
#include "GameData/Wind.h"
#include "Samples/Plants.h"
#include "Samples/Scenery.h"

#include <algorithm>
#include <cmath>

using namespace GameData;
using namespace std::string_literals;

namespace
{
constexpr float kFarAway = 300; // away from the street, which stays loaded
constexpr int kSamples = 65;    // of the ground, along each side: one a metre
// 65 samples enclose 64 squares, so the middle is at 32. The functions below count from the map's
// corner; AddIsland shifts the hill by -kMiddle, which puts map point (32, 32) at (0, kFarAway) in
// the scene.
constexpr float kSize = kSamples - 1, kMiddle = kSize / 2;
constexpr float kHighest = 16, kHill = 8, kSea = 2;

/// How high the ground lies, from 0 far out in the sea to 1 on the hill's flat top.
float GetSlope(float x, float z)
{
    constexpr float kShore = 30, kTop = 17;
    // The waves bend the shore by up to one metre. The map's edge is at least 32 from the middle,
    // so even there the distance stays above kShore and the ground ends flat at 0.
    const float distance = std::hypot(x - kMiddle, z - kMiddle) + std::sin(x * 0.7F) * std::cos(z * 0.5F);
    const float slope = std::clamp((kShore - distance) / (kShore - kTop), 0.0F, 1.0F);
    // Eases in and out, so that neither foot nor top has a crease. A distance of 23.5 gives 0.5
    // before and after easing, which is a height of 4.
    return slope * slope * (3 - 2 * slope);
}

/// A ditch crosses the hill in the east.
float GetHeight(float x, float z)
{
    constexpr float kDitch = 12.5F, kHalfLength = 7, kDepth = 2.4F;
    // Of the whole-metre samples, the columns x = 44 and 45 are dug, from z = 25 to 39. All of
    // this is on the flat top, so the bottom is at 8 - 2.4 = 5.6, still above the sea.
    const bool isDug = std::abs(x - kMiddle - kDitch) < 1 && std::abs(z - kMiddle) <= kHalfLength;
    return GetSlope(x, z) * kHill - (isDug ? kDepth : 0);
}

bool IsInn(float x, float z)
{
    // A clearing of 14 by 10 around the inn, which stands 14 north of the middle. It has to follow
    // if AddIsland moves the inn.
    return std::abs(x - kMiddle) < 7 && std::abs(z - kMiddle - 14) < 5;
}
/// Whether there is forest: nobody walks there, and the view is free.
bool IsForest(float x, float z)
{
    const float east = x - kMiddle, north = z - kMiddle;
    const bool isBehind = north > 5 && std::abs(east) > 8;
    // A slope above 0.3 means a height above 2.4, which keeps the trees out of the sea at 2.
    return GetSlope(x, z) > 0.3F && !IsInn(x, z) && (isBehind || east > 19 || (east < -17 && north > -4));
}
bool IsMeadow(float x, float z)
{
    // The limit is 6.8, so no grass grows in the ditch at 5.6.
    return GetHeight(x, z) > kHill * 0.85F && !IsInn(x, z);
}

ObjectRef AddLayer(Scene& scene, const char* name, const Rgb& color)
{
    constexpr int kSize = 16;
    std::string pixels;
    for (int i = 0; i < kSize * kSize; ++i)
    {
        // A fixed scatter from 0.85 to 1 gives the plain colour some grain and comes out the same
        // every time.
        const float shade = 0.85F + 0.15F * float(i * 7919 % 101) / 100;
        for (const float channel : color)
            pixels += char(uint8_t(255 * channel * shade));
        pixels += '\0'; // not smooth
    }
    constexpr int32_t kRepeats = 0;
    const ObjectRef texture = scene.sharedAssets.Add(
        Texture2D({.name = name, .width = kSize, .height = kSize, .pixels = std::move(pixels), .wrapMode = kRepeats}));
    StoredObject layer = TerrainLayer();
    layer["m_Name"] = name;
    layer["m_DiffuseTexture"] = texture;
    return scene.sharedAssets.Add(std::move(layer));
}

/// Sand on the shore, and grass on the hill. Returns the ground, as the scene refers to it.
ObjectRef AddGround(DataFolder& data, Scene& scene)
{
    std::vector<int32_t> heights;
    for (int i = 0; i < kSamples * kSamples; ++i)
    {
        constexpr int32_t kMaxHeight = 32766;
        // Row by row, with x running fastest. Heights are stored as parts of kHighest: the hill's
        // 8 of 16 becomes 16383. The terrain's scale multiplies them back, so both must use the
        // same kHighest.
        heights.push_back(int32_t(GetHeight(float(i % kSamples), float(i / kSamples)) / kHighest * kMaxHeight));
    }
    constexpr int kPaintSize = 64;
    std::string paint;
    for (int i = 0; i < kPaintSize * kPaintSize; ++i)
    {
        // Pure sand up to a height of 2.75, pure grass from 4.25, and a blend between them.
        const float grass = std::clamp(
            (GetSlope(float(i % kPaintSize), float(i / kPaintSize)) * kHill - kSea) / 1.5F - 0.5F, 0.0F, 1.0F);
        // Red weighs the first terrain layer and green the second, so this order must match that
        // of m_TerrainLayers below. The other two channels have no layer and stay 0.
        paint += char(uint8_t(255 * (1 - grass)));
        paint += char(uint8_t(255 * grass));
        paint.append(2, '\0');
    }
    const ObjectRef weights = scene.sharedAssets.Add(Texture2D({.name = "paint",
                                                                .width = kPaintSize,
                                                                .height = kPaintSize,
                                                                .pixels = std::move(paint),
                                                                .isReadable = true,
                                                                .isColor = false}));
    StoredObject ground = TerrainData();
    ground["m_Name"] = "island";
    ground["m_Heightmap"]["m_Scale"] = {1, kHighest, 1};
    SetHeights(ground, heights);
    Field& splats = ground["m_SplatDatabase"];
    splats["m_TerrainLayers"] =
        References("m_TerrainLayers", "TerrainLayer",
                   {AddLayer(scene, "sand", {0.85F, 0.75F, 0.5F}), AddLayer(scene, "grass", {0.35F, 0.55F, 0.25F})});
    splats["m_AlphaTextures"] = References("m_AlphaTextures", "Texture2D", {weights});
    splats["m_AlphamapResolution"] = kPaintSize;
    splats["m_BaseMapResolution"] = kPaintSize;
    const ObjectRef firShader = AddPlantShaders(data, ground);
    // Firs and grass are written into the terrain data, so they come before it is moved into the
    // assets. Passing GetHeight itself sets the trees on the same ground that the samples
    // describe.
    AddFirs(scene, ground, kSize, kHighest, firShader, &GetHeight, &IsForest);
    AddGrass(scene, ground, int(kSize), &IsMeadow);
    return scene.AddAsset(std::move(ground));
}

/// Returns the shader of the ground's own material.
ObjectRef AddTerrainShaders(DataFolder& data)
{
    const auto read = [](const char* name) { return ReadShaderFile(SHADER_FOLDER "/"s + name + ".shader"); };
    for (const char* const name : {"TerrainBase", "TerrainBaseGen", "TerrainNormalmap"})
        data.AddShader(read(name));
    // The add pass is derived from the same source as the main shader, so a change to that file
    // reaches both.
    data.AddShader(TerrainAddPassShader(read("TerrainStandard")));
    return data.AddShader(read("TerrainStandard"));
}

GameObjectRef AddGoat(Scenery& scenery, SerializedFile& objects)
{
    constexpr Rgb kFur = {0.9F, 0.88F, 0.82F}, kHorn = {0.35F, 0.3F, 0.25F};
    // The parts hang on this object with places relative to it, so moving it moves the whole goat.
    // Its origin is at the soles: the legs reach from 0 to 0.5.
    const GameObjectRef goat = AddGameObject(objects, "a goat", {.position = {-8, kHill, kFarAway}});
    scenery.AddBox("body", goat, {0, 0.8F, 0}, {0.5F, 0.6F, 1.2F}, kFur);
    scenery.AddBox("head", goat, {0, 1.3F, 0.7F}, {0.3F, 0.4F, 0.5F}, kFur);
    scenery.AddBox("horns", goat, {0, 1.6F, 0.6F}, {0.25F, 0.3F, 0.1F}, kHorn);
    for (const float z : {-0.4F, 0.4F})
        scenery.AddBox("legs", goat, {0, 0.25F, z}, {0.4F, 0.5F, 0.15F}, kFur);
    return goat;
}

/// Returns its sparks.
ObjectRef AddFire(Scenery& scenery, Scene& island, ObjectRef sparkShader)
{
    const Float3 place = {-6, kHill, kFarAway - 11};
    scenery.AddBox("logs", {}, {place[0], place[1] + 0.15F, place[2]}, {1.2F, 0.3F, 0.3F}, {0.25F, 0.16F, 0.1F});
    scenery.AddBox("logs", {}, {place[0], place[1] + 0.25F, place[2]}, {0.3F, 0.3F, 1.2F}, {0.3F, 0.2F, 0.12F});
    scenery.AddLamp({}, {place[0], place[1] + 1.2F, place[2]}, {1, 0.6F, 0.25F}, 1.5F);

    // The sine and cosine of 45 degrees: as a quaternion, a turn of -90 degrees around x, which
    // points the emitter's forward axis upwards.
    constexpr float kUp = 0.70710678F; // from forwards
    constexpr int32_t kSimulatesUnseen = 3;
    const GameObjectRef fire = AddGameObject(
        island.objects, "a fire", {.position = {place[0], place[1] + 0.3F, place[2]}, .rotation = {-kUp, 0, 0, kUp}});
    StoredObject sparks = ParticleSystem();
    // A fixed seed makes the sparks the same in every run. Prewarming and simulating unseen keep
    // the fire burning before the camera first looks at it.
    sparks["autoRandomSeed"] = false;
    sparks["randomSeed"] = 7;
    sparks["cullingMode"] = kSimulatesUnseen;
    sparks["prewarm"] = true;
    Field& births = sparks["InitialModule"];
    SetCurve(births["startLifetime"], 1.5F, 2.5F);
    SetCurve(births["startSpeed"], 1, 2);
    SetCurve(births["startSize"], 0.1F, 0.3F);
    SetColor(births["startColor"], {1, 0.65F, 0.2F, 1});
    sparks["ShapeModule"]["radius"]["value"] = 0.3F;
    SetCurve(sparks["EmissionModule"]["rateOverTime"], 40);
    const ObjectRef system = AddComponent(island.objects, fire, std::move(sparks));
    AddComponent(island.objects, fire,
                 ParticleSystemRenderer(scenery.AddMaterial("sparks", sparkShader, {1, 1, 1}, scenery.AddGlow())));
    return system;
}
} // namespace

void AddIsland(DataFolder& data, ObjectRef litShader, ObjectRef sparkShader)
{
    const ObjectRef script = data.AddScript("Island", "Lanterns"), groundShader = AddTerrainShaders(data);
    Scene& island = data.AddScene("Assets/Island.quarn");
    Scenery scenery(island, litShader);
    scenery.AddBox("sea", {}, {0, kSea - 0.5F, kFarAway}, {300, 1, 300}, {0.1F, 0.22F, 0.32F});

    const GameObjectRef hill = AddGameObject(island.objects, "a hill", {.position = {-kMiddle, 0, kFarAway - kMiddle}});
    const ObjectRef ground = AddGround(data, island);
    StoredObject terrain = Terrain();
    terrain["m_TerrainData"] = ground;
    terrain["m_MaterialTemplate"] = scenery.AddMaterial("ground", groundShader, {1, 1, 1});
    // The script gets this component, not the data asset that it shares with the collider.
    const ObjectRef shownGround = AddBehaviour(island.objects, hill, std::move(terrain));
    AddComponent(island.objects, hill, TerrainCollider(ground));

    const GameObjectRef wall =
        scenery.AddBox("a wall", {}, {0, kHill + 0.75F, kFarAway}, {0.5F, 1.5F, 12}, {0.62F, 0.3F, 0.22F});
    AddComponent(island.objects, wall, BoxCollider());
    scenery.AddBox("the inn", {}, {0, kHill + 2, kFarAway + 14}, {9, 4, 4}, {0.75F, 0.68F, 0.5F});
    // A square beam turned by 45 degrees, its middle level with the inn's top. Half its diagonal
    // is 1.6 * 1.41 = 2.26, so it forms a ridge that high and overhangs the walls, 2 from the
    // middle, by 0.26.
    scenery.AddBox("roof", {}, {0, kHill + 4, kFarAway + 14}, {9.6F, 3.2F, 3.2F}, {0.5F, 0.22F, 0.16F}, {45, 0, 0});
    // The inn's front is at 14 - 2 = 12, so the sign hangs 0.1 before it.
    const GameObjectRef sign =
        AddGameObject(island.objects, "a sign", {.position = {0, kHill + 3.2F, kFarAway + 11.9F}});

    // A turn of 60 degrees around the vertical, as half of it has a sine of 0.5.
    AddBehaviour(island.objects, AddGameObject(island.objects, "the wind", {.rotation = {0, 0.5F, 0, 0.87F}}),
                 WindZone());

    const GameObjectRef goat = AddGoat(scenery, island.objects);
    const ObjectRef fire = AddFire(scenery, island, sparkShader);
    AddScriptComponent(island.objects, sign, script,
                       {Reference("ground", "Terrain", shownGround), Reference("wall", "Transform", wall.transform),
                        Reference("fire", "ParticleSystem", fire), Reference("goat", "Transform", goat.transform),
                        Reference("sheep", "MeshRenderer", scenery.AddPiece("a sheep", {0.93F, 0.92F, 0.88F})),
                        Reference("plank", "MeshRenderer", scenery.AddPiece("a plank", {0.5F, 0.35F, 0.2F}))});
    scenery.AddSun({40, 35, 0}, {1, 0.9F, 0.75F}, 0.9F);
    scenery.AddCamera({-17, kHill + 8, kFarAway - 27}, {17, 33, 0})["m_Depth"] = 1.0F; // over the street
}
