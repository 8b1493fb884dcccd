/*
 * Builds a scene of its own, far from the street, out of scaled boxes, one custom mesh and linked
 * particle systems. The constants for fire, anvil and trough fix where both the solid parts and
 * the effects stand. AddForge works in order of need: the anvil's mesh and the trough's collider
 * come back as references, which AddSparks then puts into its particle modules. The sparks feel
 * the bellows' wind, bounce on a plane, meet the water, carry lights and leave smoke when they
 * die. Their object also takes the script, which is where the trigger's reports arrive.
 */
#include "Samples/Forge.h"

#include "GameData/EngineValues.h"
#include "GameData/Material.h"
#include "GameData/Mesh.h"
#include "GameData/Particles.h"
#include "GameData/PhysicsComponents.h"
#include "GameData/SceneComponents.h"
#include "GameData/Texture.h"
#include "Samples/Particles.h"
#include "Samples/Scenery.h"

#include <cmath>

using namespace GameData;

namespace
{
constexpr float kFarAway = 300;   // away from the street, which stays loaded
constexpr int32_t kImportant = 1; // a light that all around it show, however many there are
constexpr Rgb kWood = {0.42F, 0.27F, 0.16F}, kIron = {0.2F, 0.21F, 0.24F};
// The y of each point is a working height above the floor, whose top lies at 0: the bed of the
// fire, the top of the anvil's block, the surface of the water. Boxes and effects are both derived
// from these points, so they move together.
constexpr Float3 kFire = {-2.2F, 1.1F, kFarAway + 2.4F}, kAnvil = {0.1F, 0.55F, kFarAway + 1};
constexpr Float3 kTrough = {2.1F, 0.6F, kFarAway + 2.2F}; // the middle of its water

constexpr Float3 operator-(const Float3& a, const Float3& b)
{
    return {a[0] - b[0], a[1] - b[1], a[2] - b[2]};
}

/// A box of four-sided layers, one on the other.
struct Layer
{
    float height;
    float left, right; // ends
    float depth;
};
// Takes the layers from the bottom up and needs at least one. Four sides join each layer to the
// next and the last one is closed on top; the underside stays open, as the mesh stands on
// something. The anvil's six layers give 5 * 4 + 1 = 21 faces with 84 vertices. Indices are 16
// bits wide, which bounds the vertices at 65536.
MeshDescription StackMesh(const char* name, const std::vector<Layer>& layers)
{
    MeshDescription mesh{.name = name, .subMeshes = {{}}};
    const auto addSide = [&](const std::array<Float3, 4>& corners) // clockwise
    {
        // The cross product of the two diagonals points out of a clockwise face. Unlike a product
        // of two edges it still works if one edge has no length, but a face without any area would
        // divide by zero. Corners are not shared between faces, so every face keeps its own flat
        // normal.
        const Float3 a = corners[2] - corners[0], b = corners[3] - corners[1];
        Float3 normal = {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
        const float length = std::hypot(normal[0], normal[1], normal[2]);
        for (float& each : normal)
            each /= length;
        const auto first = uint16_t(mesh.vertices.size());
        for (const Float3& corner : corners)
            mesh.vertices.push_back({.position = corner, .normal = normal});
        for (const int corner : {0, 1, 2, 0, 2, 3})
            mesh.subMeshes[0].push_back(uint16_t(first + corner));
    };
    const auto getCorners = [](const Layer& layer) -> std::array<Float3, 4> // clockwise from above
    {
        const float z = layer.depth / 2;
        return {{{layer.left, layer.height, -z},
                 {layer.left, layer.height, z},
                 {layer.right, layer.height, z},
                 {layer.right, layer.height, -z}}};
    };
    for (size_t i = 0; i + 1 < layers.size(); ++i)
    {
        const std::array<Float3, 4> below = getCorners(layers[i]), above = getCorners(layers[i + 1]);
        for (size_t side = 0; side < 4; ++side)
        {
            const size_t next = (side + 1) % 4;
            // Seen from outside, this order is clockwise, as addSide expects. The corners run
            // clockwise from above, hence the next one comes first.
            addSide({below[next], above[next], above[side], below[side]});
        }
    }
    addSide(getCorners(layers.back()));
    return mesh;
}

ObjectRef AddBrickPicture(Scene& scene)
{
    constexpr int kWidth = 64, kHeight = 32, kBrickWidth = 32, kBrickHeight = 16;
    std::string pixels;
    for (int i = 0; i < kWidth * kHeight; ++i)
    {
        // The picture holds two rows of two bricks. The second row is shifted by 1 * 32 / 2 = 16
        // pixels, half a brick. Its x then runs to 79, and the remainder by 2 in the shade gives
        // the piece beyond 64 the same tone as the piece at the left edge, so the picture repeats
        // without a seam.
        const int row = i / kWidth / kBrickHeight, x = i % kWidth + row * kBrickWidth / 2;
        const bool isJoint = x % kBrickWidth < 2 || i / kWidth % kBrickHeight < 2;
        // From 0.8 to 1.1: a step for the brick and a fixed scatter for the pixel. The brightest
        // channel reaches 0.6 * 1.1 = 0.66, so the byte cannot overflow.
        const float shade = 0.8F + 0.1F * float((x / kBrickWidth % 2 + row) % 3) + 0.1F * float(i * 7919 % 101) / 100;
        for (const float channel : isJoint ? Rgb{0.36F, 0.34F, 0.32F} : Rgb{0.6F, 0.4F, 0.32F})
            pixels += char(uint8_t(255 * channel * shade));
        pixels += '\xFF';
    }
    constexpr int32_t kRepeats = 0;
    return scene.sharedAssets.Add(Texture2D(
        {.name = "bricks", .width = kWidth, .height = kHeight, .pixels = std::move(pixels), .wrapMode = kRepeats}));
}

/// A material of the scene, as its objects refer to it.
ObjectRef AddBricks(Scene& scene, ObjectRef litShader, ObjectRef picture, float repeats)
{
    return scene.AddAsset(Material({.name = "bricks",
                                    .shader = litShader,
                                    .textures = {{"_MainTex", {.texture = picture, .scale = {repeats, repeats}}}},
                                    .colors = {{"_Color", {1, 1, 1, 1}}}}));
}

// The base colour is nearly black, so what shows is mainly the emission, which needs no lamp. The
// window uses it as well, with a dim blue glow for the moonlight.
ObjectRef AddHotMaterial(Scene& scene, ObjectRef litShader, const Rgb& glow)
{
    return scene.AddAsset(
        Material({.name = "hot",
                  .shader = litShader,
                  .colors = {{"_Color", {0.2F, 0.1F, 0.1F, 1}}, {"_EmissionColor", {glow[0], glow[1], glow[2], 1}}}}));
}

void AddRoom(Scenery& scenery, ObjectRef bricks, ObjectRef moonlight)
{
    scenery.AddBox("floor", {}, {0, -0.1F, kFarAway}, {14, 0.2F, 12}, {0.36F, 0.33F, 0.32F});
    scenery.AddBox("wall", {}, {0, 3, kFarAway + 4.2F}, {14, 6, 0.4F}, bricks);
    for (const float x : {-4.6F, 4.6F})
        scenery.AddBox("wall", {}, {x, 3, kFarAway}, {0.4F, 6, 12}, bricks);
    for (const float x : {-3.2F, 0.0F, 3.2F})
        scenery.AddBox("beam", {}, {x, 4.1F, kFarAway + 1}, {0.25F, 0.3F, 7}, kWood);

    // The wall's face is at 4.2 - 0.2 = 4.0 and the pane reaches from 3.94 to 4.0, flat against
    // it. The bars are thicker, so they stand out to 3.90 and don't flicker with the pane.
    constexpr Float3 kWindow = {2.2F, 2.5F, kFarAway + 3.97F};
    scenery.AddBox("window", {}, kWindow, {1.3F, 1.3F, 0.06F}, moonlight);
    scenery.AddBox("bar", {}, kWindow, {0.07F, 1.4F, 0.14F}, kWood);
    scenery.AddBox("bar", {}, kWindow, {1.4F, 0.07F, 0.14F}, kWood);

    // Tools on a rail
    scenery.AddBox("rail", {}, {-0.1F, 2.6F, kFarAway + 3.9F}, {2, 0.08F, 0.1F}, kWood);
    for (int i = 0; i < 4; ++i)
    {
        // The lengths are 0.7, 1.06, 0.94 and 0.82. Each handle's middle is half its length below
        // the rail, so the upper ends line up and the hammers hang unevenly.
        const float x = -0.85F + 0.5F * float(i), length = 0.7F + 0.12F * float(i * 3 % 4);
        scenery.AddBox("handle", {}, {x, 2.6F - length / 2, kFarAway + 3.82F}, {0.05F, length, 0.05F}, kWood);
        scenery.AddBox("hammer", {}, {x, 2.6F - length, kFarAway + 3.82F}, {0.3F, 0.13F, 0.13F}, kIron);
    }
}

void AddHearth(Scenery& scenery, ObjectRef bricks, ObjectRef embers, ObjectRef coals)
{
    const auto [x, y, z] = kFire;
    // With y at 1.1 the bricks fill the height from 0 to 1.0, just under the embers.
    scenery.AddBox("hearth", {}, {x, y / 2 - 0.05F, z}, {2, y - 0.1F, 1.7F}, bricks);
    scenery.AddBox("embers", {}, {x, y - 0.03F, z}, {1.5F, 0.1F, 1.2F}, embers);
    for (int i = 0; i < 14; ++i)
    {
        // Seven columns are used twice. Coals i and i + 7 share an x but differ in depth, as 7 * 5
        // % 8 is 3. Every third one glows, beginning with the first.
        const float size = 0.14F + 0.03F * float(i % 4);
        scenery.AddBox("coal", {}, {x - 0.6F + 0.2F * float(i % 7), y + 0.05F, z - 0.4F + 0.11F * float(i * 5 % 8)},
                       {size, size, size}, i % 3 ? coals : embers, {20.0F * float(i), 35.0F * float(i), 0});
    }
    scenery.AddBox("hood", {}, {x, 3.3F, z + 0.5F}, {2.1F, 0.9F, 1.8F}, bricks);
    scenery.AddBox("chimney", {}, {x, 5, z + 0.8F}, {1.2F, 2.6F, 1.1F}, bricks);
    scenery.AddLamp({}, {x + 0.2F, y + 0.8F, z - 0.4F}, {1, 0.5F, 0.18F}, 2)["m_RenderMode"] = kImportant;
}

/// Adds bellows, which push what flies over the fire into the room.
void AddBellows(Scenery& scenery, SerializedFile& objects)
{
    const auto [x, y, z] = kFire;
    // The lower board tilts up towards the fire and the upper one down. Their middles are 0.35
    // apart, so the gap narrows to about 0.11 at the fire and widens to about 0.59 at the far end.
    for (const float angle : {-14.0F, 14.0F})
        scenery.AddBox("board", {}, {x - 1.65F, y + 0.25F + angle / 80, z - 0.5F}, {1, 0.06F, 0.7F}, kWood,
                       {0, 0, -angle});
    scenery.AddBox("leather", {}, {x - 1.7F, y + 0.25F, z - 0.5F}, {0.8F, 0.3F, 0.6F}, {0.25F, 0.13F, 0.08F});

    // The field has no pull to its centre, just a push along x, away from the bellows. It reaches
    // 1.5 around the fire, and sparks obey it because AddSparks enables their
    // ExternalForcesModule.
    StoredObject wind = ParticleSystemForceField();
    Field& settings = wind["m_Parameters"];
    settings["m_EndRange"] = 1.5F;
    SetCurve(settings["m_GravityCurve"], 0);
    SetCurve(settings["m_DirectionCurveX"], 3);
    AddBehaviour(objects, AddGameObject(objects, "bellows", {.position = {x, y + 0.5F, z}}), std::move(wind));
}

/// Returns the anvil's mesh.
ObjectRef AddAnvil(Scenery& scenery, Scene& forge, ObjectRef litShader, ObjectRef hotIron)
{
    const auto [x, y, z] = kAnvil;
    scenery.AddBox("block", {}, {x, y / 2, z}, {0.75F, y, 0.65F}, kWood);
    // Heights count from the top of the block, where the object stands. The wide step to the left
    // in the upper two layers makes the horn.
    const ObjectRef mesh = forge.AddAsset(Mesh(StackMesh("anvil", {{0, -0.34F, 0.34F, 0.44F},
                                                                   {0.1F, -0.3F, 0.3F, 0.38F},
                                                                   {0.2F, -0.15F, 0.15F, 0.2F},
                                                                   {0.3F, -0.18F, 0.2F, 0.22F},
                                                                   {0.4F, -0.75F, 0.42F, 0.3F},
                                                                   {0.5F, -0.85F, 0.42F, 0.3F}})));
    const GameObjectRef anvil = AddGameObject(forge.objects, "an anvil", {.position = kAnvil});
    AddComponent(forge.objects, anvil, MeshFilter(mesh));
    AddComponent(forge.objects, anvil, MeshRenderer({scenery.AddMaterial("iron", litShader, {0.3F, 0.32F, 0.36F})}));
    // The anvil ends at 0.5 and the iron is 0.06 thick, so a middle at 0.53 lays it right on top.
    scenery.AddBox("hot iron", {}, {x + 0.1F, y + 0.53F, z}, {0.9F, 0.06F, 0.1F}, hotIron, {0, 24, 0});
    return mesh;
}

/// Returns its water.
ObjectRef AddTrough(Scenery& scenery, SerializedFile& objects)
{
    const auto [x, y, z] = kTrough;
    for (const float side : {-1.0F, 1.0F})
    {
        scenery.AddBox("board", {}, {x, y / 2 + 0.05F, z + side * 0.6F}, {2.1F, y + 0.1F, 0.1F}, kWood);
        scenery.AddBox("board", {}, {x + side, y / 2 + 0.05F, z}, {0.1F, y + 0.1F, 1.2F}, kWood);
    }
    scenery.AddPuddle({}, {x, y - 0.02F, z}, {1.9F, 0.04F, 1.1F});
    const GameObjectRef water = AddGameObject(objects, "water", {.position = {x, y / 2, z}});
    // The box reaches from the floor to the surface, 0 to 0.6, so that a fast spark still ends up
    // within it. As a trigger it marks the water without being solid.
    StoredObject collider = BoxCollider();
    collider["m_IsTrigger"] = true;
    collider["m_Size"] = {1.9F, y, 1.1F};
    return AddComponent(objects, water, std::move(collider));
}

/// Rises from where sparks die.
ObjectRef AddSmoke(SerializedFile& objects, const GameObjectRef& sparks, ObjectRef material)
{
    StoredObject smoke =
        MakeParticles({.seed = 3, .lifetime = {2, 3.5F}, .speed = {0.05F, 0.2F}, .size = {0.8F, 1.6F}});
    // The system plays anew for each dying spark, so a burst at its start leaves a puff at that
    // spot. Negative gravity lets it rise.
    AddBurst(smoke, 0, 1);
    SetCurve(smoke["InitialModule"]["gravityModifier"], -0.04F);
    SetCurve(Enable(smoke, "NoiseModule")["strength"], 0.5F);
    SetRamp(Enable(smoke, "SizeModule")["curve"], 0.3F, 1);
    FadeOverLife(smoke, {{{0, {0.5F, 0.32F, 0.22F}}, {1, {0.3F, 0.3F, 0.34F}}}, {{0, 0}, {0.2F, 0.16F}, {1, 0}}});
    const GameObjectRef object = AddGameObject(objects, "smoke", {.parent = sparks});
    const ObjectRef system = AddComponent(objects, object, std::move(smoke));
    AddComponent(objects, object, MakeParticleRenderer(material));
    return system;
}

void AddEmbers(SerializedFile& objects, const GameObjectRef& sparks, ObjectRef anvil, ObjectRef material)
{
    constexpr int32_t kMesh = 6, kTriangles = 2;
    StoredObject embers =
        MakeParticles({.seed = 5, .rate = 40, .lifetime = {0.6F, 1.6F}, .speed = {0.1F, 0.5F}, .size = {0.02F, 0.05F}});
    SetCurve(embers["InitialModule"]["gravityModifier"], -0.05F);
    embers["ShapeModule"]["type"] = kMesh;
    embers["ShapeModule"]["placementMode"] = kTriangles;
    embers["ShapeModule"]["m_Mesh"] = anvil;
    SetCurve(Enable(embers, "NoiseModule")["strength"], 0.4F);
    FadeOverLife(embers, {{{0, {1, 0.75F, 0.35F}}, {1, {1, 0.25F, 0.05F}}}, {{0, 1}, {0.6F, 1}, {1, 0}}});
    // The parent stands at the fire, so the place is relative: (2.3, -0.55, -1.4). This lays the
    // emitting mesh exactly over the visible anvil, as long as the parent is not turned.
    const GameObjectRef object = AddGameObject(objects, "embers", {.parent = sparks, .position = kAnvil - kFire});
    AddComponent(objects, object, std::move(embers));
    AddComponent(objects, object, MakeParticleRenderer(material));
}

/// Adds the light that each spark has.
ObjectRef AddSparkLight(SerializedFile& objects)
{
    StoredObject light = Light();
    light["m_Color"] = {1, 0.55F, 0.2F, 1};
    light["m_Intensity"] = 0.7F;
    light["m_Range"] = 1.3F;
    light["m_RenderMode"] = kImportant;
    // This is a template for the LightsModule. Its own object is inactive, or it would shine at
    // one fixed place as well.
    return AddBehaviour(objects, AddGameObject(objects, "a spark's light", {.isActive = false}), std::move(light));
}

/// Returns the object that has them.
GameObjectRef AddSparks(Scenery& scenery, Scene& forge, ObjectRef sparkShader, ObjectRef anvil, ObjectRef water)
{
    SerializedFile& objects = forge.objects;
    const ObjectRef glow = scenery.AddMaterial("sparks", sparkShader, {1, 1, 1}, scenery.AddGlow());
    const GameObjectRef object = AddGameObject(objects, "sparks", {.position = kFire});

    StoredObject sparks =
        MakeParticles({.seed = 7, .rate = 36, .lifetime = {0.9F, 1.6F}, .speed = {3, 5.5F}, .size = {0.03F, 0.06F}});
    SetCurve(sparks["InitialModule"]["gravityModifier"], 0.7F);
    sparks["ShapeModule"]["radius"]["value"] = 0.3F;
    sparks["ShapeModule"]["angle"] = 22.0F;
    // The trough is 4.3 along x and -0.2 along z from the fire, a heading of about 93 degrees. The
    // angles are not derived from the constants, so they must be set anew if either point moves.
    sparks["ShapeModule"]["m_Rotation"] = {-58, 93, 0}; // up, and to the trough
    Enable(sparks, "ExternalForcesModule");
    FadeOverLife(sparks, {{{0, {1, 0.9F, 0.6F}}, {0.5F, {1, 0.6F, 0.2F}}, {1, {0.9F, 0.2F, 0.05F}}},
                          {{0, 1}, {0.7F, 1}, {1, 0}}});

    Field& bounces = Enable(sparks, "CollisionModule");
    // The plane's normal is the up direction of this unturned object. It lies 0.02 above the
    // floor, so that sparks bounce before they sink into it.
    bounces["m_Planes"].Append() =
        Reference("data", "Transform", AddGameObject(objects, "ground", {.position = {0, 0.02F, kFarAway}}).transform);
    SetCurve(bounces["m_Bounce"], 0.45F);

    constexpr int32_t kIgnore = 0, kKill = 1, kTell = 2;
    Field& trigger = Enable(sparks, "TriggerModule");
    trigger["primitives"].Append() = Reference("data", "Component", water);
    // Entering is reported to the script, and a spark that is inside is killed.
    trigger["enter"] = kTell;
    trigger["inside"] = kKill;
    trigger["outside"] = kIgnore;

    // Every spark gets a light. At 36 a second and at most 1.6 seconds of life there are about 58,
    // below the limit of 64. If size scaled the range, 1.3 would shrink to less than 0.08.
    Field& lights = Enable(sparks, "LightsModule");
    lights["ratio"] = 1.0F;
    lights["light"] = AddSparkLight(objects);
    lights["range"] = false; // sparks are small
    lights["maxLights"] = 64;

    constexpr int32_t kDeath = 2;
    Field& end = Enable(sparks, "SubModule")["subEmitters"].Append();
    end["emitter"] = AddSmoke(objects, object, glow);
    end["type"] = kDeath;

    // The references to modules above point into this object, so it is moved away after the last
    // of them is used.
    AddComponent(objects, object, std::move(sparks));
    StoredObject renderer = MakeParticleRenderer(glow);
    constexpr uint16_t kStretched = 1;
    renderer["m_RenderMode"] = kStretched;
    // Sparks are drawn as streaks that lengthen with speed: at 5 a second by 5 * 0.04 = 0.2.
    renderer["m_VelocityScale"] = 0.04F;
    AddComponent(objects, object, std::move(renderer));
    AddEmbers(objects, object, anvil, glow);
    return object;
}
} // namespace

void AddForge(DataFolder& data, ObjectRef litShader, ObjectRef sparkShader)
{
    const ObjectRef script = data.AddScript("Forge", "Lanterns");
    Scene& forge = data.AddScene("Assets/Forge.quarn");
    Scenery scenery(forge, litShader);
    scenery.SetAmbientLight({0.15F, 0.18F, 0.3F});
    scenery.Settings()["m_HaloStrength"] = 0.06F;
    const ObjectRef bricks = AddBrickPicture(forge), embers = AddHotMaterial(forge, litShader, {1, 0.35F, 0.05F});

    // Here bricks is the bare picture. Each call makes its own material from it, with more repeats
    // for the large walls than for the small hearth.
    AddRoom(scenery, AddBricks(forge, litShader, bricks, 8), AddHotMaterial(forge, litShader, {0.12F, 0.2F, 0.38F}));
    AddHearth(scenery, AddBricks(forge, litShader, bricks, 2), embers,
              AddHotMaterial(forge, litShader, {0.35F, 0.06F, 0}));
    AddBellows(scenery, forge.objects);
    const ObjectRef anvil = AddAnvil(scenery, forge, litShader, AddHotMaterial(forge, litShader, {1, 0.6F, 0.2F}));
    const ObjectRef water = AddTrough(scenery, forge.objects);
    // The script has to be on the sparks' own object, since the engine sends trigger reports
    // there.
    AddScriptComponent(forge.objects, AddSparks(scenery, forge, sparkShader, anvil, water), script, {});
    scenery.AddCamera({-0.3F, 2, kFarAway - 3.3F}, {6, 0, 0})["m_Depth"] = 1.0F; // over the street
}
