/*
 * Builds a market place at night with a fountain, two posts that throw sparks, rising lanterns, a
 * streamer and a moth. The Make functions just fill in the settings of a particle system;
 * AddParticles then puts them on an object together with a renderer. Shaders and materials are
 * made first, as the renderers refer to them. Sparks, lanterns and streamer are children of the
 * fountain, which has the water's system itself, while the moth stands apart. At the end, the
 * script gets references to the moth, the water and the lanterns.
 */
#include "Samples/Feast.h"

#include "GameData/Mesh.h"
#include "GameData/ShaderSource.h"
#include "GameData/Sprite.h"
#include "GameData/Texture.h"
#include "Samples/Particles.h"
#include "Samples/Scenery.h"

#include <algorithm>
#include <cmath>

using namespace GameData;

namespace
{
constexpr float kFarAway = 300; // away from the street, which stays loaded
constexpr Rgb kWood = {0.42F, 0.27F, 0.16F}, kStone = {0.46F, 0.45F, 0.5F};
// Particles leave a shape along its z axis; -90 degrees about x turns that axis up.
constexpr Float3 kUpwards = {-90, 0, 0};
constexpr int32_t kBox = 5; // where particles come from
// These go into a renderer's m_RenderMode. That kTrailsAlone equals kBox has no meaning, since
// kBox is a type of shape.
constexpr uint16_t kStretched = 1, kMesh = 4, kTrailsAlone = 5;

/// Adds a drawn picture to the scene's assets. `getPixel` takes places from -1 to 1, and returns light and alpha.
template <typename GetPixel>
ObjectRef AddPicture(Scene& scene, const char* name, int width, GetPixel getPixel)
{
    constexpr int kHeight = 32;
    std::string pixels;
    for (int i = 0; i < width * kHeight; ++i)
    {
        // Takes the pixel's centre and starts again with each square of 32: pixels 0 and 32 both
        // give 0.5 / 16 - 1 = -0.97, and pixel 31 gives 0.97. A wide picture is thus a row of
        // sprites, each with its own places from -1 to 1.
        const auto toPlace = [](int pixel) { return (float(pixel % kHeight) + 0.5F) / (kHeight / 2) - 1; };
        const std::array<float, 2> pixel = getPixel(i % width / kHeight, toPlace(i % width), toPlace(i / width));
        // The light goes into all three colours. Clamping comes before the cast, so getPixel may
        // return values beyond 0 and 1, as the pictures here do.
        pixels.append(3, char(uint8_t(255 * std::clamp(pixel[0], 0.0F, 1.0F))));
        pixels += char(uint8_t(255 * std::clamp(pixel[1], 0.0F, 1.0F)));
    }
    return scene.sharedAssets.Add(
        Texture2D({.name = name, .width = width, .height = kHeight, .pixels = std::move(pixels)}));
}

/// Shows the sprites one after the other, with nothing between them.
void ShowSprites(Scene& feast, StoredObject& particles)
{
    const ObjectRef picture = AddPicture(feast, "drops", 64,
                                         [](int sprite, float x, float y) -> std::array<float, 2>
                                         {
                                             // The drop is solid up to half its radius and fades
                                             // out at the edge. The star loses 8 * |x * y|, which
                                             // is 0 on the axes, and so keeps four points: (0.5,
                                             // 0) has alpha 0.7, while (0.5, 0.5) falls below 0.
                                             const float distance = std::hypot(x, y);
                                             return {1, sprite == 0 ? 2 * (1 - distance) // a drop, and a star
                                                                    : 1.2F - distance - 8 * std::abs(x * y)};
                                         });
    constexpr int32_t kSprites = 1;
    Field& sheet = Enable(particles, "UVModule");
    sheet["mode"] = kSprites;
    // The frame doesn't advance during a particle's life; what differs is the start frame, between
    // 0 and 1.
    SetCurve(sheet["frameOverTime"], 0);
    SetCurve(sheet["startFrame"], 0, 1);
    const auto addSprite = [&](float left)
    {
        // Sprite and texture are in the same file of shared assets, hence the file number 0. The
        // particles belong to the scene and need the reference that FromScene makes.
        const ObjectRef sprite = feast.sharedAssets.Add(
            Sprite({.name = "drop", .texture = {0, picture.pathID}, .rect = {left, 0, 32, 32}, .pixelsToUnits = 32}));
        return FromScene(sprite);
    };
    // The list already has one element, which the drop takes. An empty reference and the star are
    // appended, so there are three entries for two pictures.
    sheet["sprites"][0]["sprite"] = addSprite(0);
    sheet["sprites"].Append()["sprite"] = ObjectRef{};
    sheet["sprites"].Append()["sprite"] = addSprite(32);
}

/// Adds trails behind each particle, or from one particle to the next.
Field& AddTrails(StoredObject& particles, float lifetime, const GradientKeys& colors)
{
    // The field is returned so that callers can add what differs: the lanterns a width, the
    // streamer a mode.
    Field& trails = Enable(particles, "TrailModule");
    SetCurve(trails["lifetime"], lifetime);
    trails["minVertexDistance"] = 0.05F;
    SetColors(trails["colorOverTrail"], colors);
    return trails;
}

/// Adds a particle system on an object below the fountain, so that all of them begin with it.
ObjectRef AddParticles(Scene& feast, const char* name, const GameObjectRef& parent, const Float3& position,
                       StoredObject particles, StoredObject renderer)
{
    // The moth passes an empty parent and so doesn't belong to the fountain. What is returned is
    // the system, not the renderer, since the script's references are to systems.
    const GameObjectRef object = AddGameObject(feast.objects, name, {.parent = parent, .position = position});
    const ObjectRef system = AddComponent(feast.objects, object, std::move(particles));
    AddComponent(feast.objects, object, std::move(renderer));
    return system;
}

StoredObject MakeWater(Scene& feast)
{
    // At about 5 units a second and ordinary gravity, a drop rises some 1.3 units and is back at
    // its start after about a second. The lifetime lets it fall a little further, towards the
    // basin, while it fades.
    StoredObject water =
        MakeParticles({.seed = 11, .rate = 260, .lifetime = {1, 1.3F}, .speed = {4.6F, 5.4F}, .size = {0.05F, 0.12F}});
    SetCurve(water["InitialModule"]["gravityModifier"], 1);
    water["ShapeModule"]["radius"]["value"] = 0.05F;
    water["ShapeModule"]["angle"] = 9.0F;
    water["ShapeModule"]["m_Rotation"] = kUpwards;
    FadeOverLife(water, {{{0, {0.9F, 0.95F, 1}}, {1, {0.35F, 0.55F, 0.9F}}}, {{0, 1}, {0.8F, 0.8F}, {1, 0}}});
    ShowSprites(feast, water);
    return water;
}

// The two posts pass different seeds, so that their sparks don't fly alike.
StoredObject MakeSparks(int32_t seed)
{
    StoredObject sparks =
        MakeParticles({.seed = seed, .rate = 90, .lifetime = {0.5F, 1.1F}, .speed = {2, 4}, .size = {0.02F, 0.05F}});
    SetCurve(sparks["InitialModule"]["gravityModifier"], 0.6F);
    sparks["ShapeModule"]["radius"]["value"] = 0.04F;
    sparks["ShapeModule"]["angle"] = 28.0F;
    sparks["ShapeModule"]["m_Rotation"] = kUpwards;
    FadeOverLife(sparks, {{{0, {1, 0.95F, 0.7F}}, {1, {1, 0.35F, 0.1F}}}, {{0, 1}, {0.6F, 1}, {1, 0}}});
    return sparks;
}

StoredObject MakeLanterns()
{
    constexpr uint16_t kTwoColors = 2;
    // Seven a second, each living 9 to 10 seconds, keep about 66 lanterns in the air.
    StoredObject lanterns =
        MakeParticles({.seed = 17, .rate = 7, .lifetime = {9, 10}, .speed = {0.5F, 1}, .size = {0.3F, 0.45F}});
    // With two colours as its state, the start colour lies between the minimum and the maximum,
    // from red to yellow.
    Field& color = lanterns["InitialModule"]["startColor"];
    color["minMaxState"] = kTwoColors;
    color["minColor"] = {1, 0.4F, 0.2F, 1};
    color["maxColor"] = {1, 0.85F, 0.4F, 1};
    SetCurve(lanterns["InitialModule"]["startRotation"], -0.4F, 0.4F);
    Field& shape = lanterns["ShapeModule"];
    shape["type"] = kBox;
    shape["m_Rotation"] = kUpwards;
    // The box is turned up as well, so its thin z side points upwards: the lanterns rise from a
    // flat area 11 wide and 4 deep.
    shape["m_Scale"] = {11, 4, 0.1F};
    SetCurve(Enable(lanterns, "NoiseModule")["strength"], 0.25F);
    Field& trails = AddTrails(lanterns, 0.12F, {{{0, {1, 1, 1}}, {1, {1, 0.5F, 0.3F}}}, {{0, 0.5F}, {1, 0}}});
    SetRamp(trails["widthOverTrail"], 0.5F, 0);
    return lanterns;
}

/// Makes particles that fly along a screw, and are seen only by the ribbon that joins them.
StoredObject MakeStreamer()
{
    constexpr int32_t kRibbon = 1;
    // Lifetime and speed have no spread, so the particles stay in order and the ribbon doesn't
    // fold back. They start 1.6 / 20 = 0.08 apart and fly 1.6 * 4 = 6.4 units, which is the
    // distance between the two posts.
    StoredObject streamer =
        MakeParticles({.seed = 19, .rate = 20, .lifetime = {4, 4}, .speed = {1.6F, 1.6F}, .size = {0.16F, 0.16F}});
    streamer["ShapeModule"]["radius"]["value"] = 0.001F;
    streamer["ShapeModule"]["angle"] = 0.0F;
    // Starting 0.3 off the axis makes the orbit about x a screw; on the axis, the path would be
    // straight. The turn of 90 degrees about y sends the particles along x.
    streamer["ShapeModule"]["m_Position"] = {0, 0.3F, 0};
    streamer["ShapeModule"]["m_Rotation"] = {0, 90, 0};
    SetCurve(Enable(streamer, "VelocityModule")["orbitalX"], 4);
    AddTrails(streamer, 1,
              {{{0, {1, 0.3F, 0.4F}}, {0.35F, {1, 0.8F, 0.3F}}, {0.7F, {0.4F, 0.8F, 0.6F}}, {1, {0.4F, 0.5F, 1}}},
               {{0, 1}, {1, 1}}})["mode"] = kRibbon;
    return streamer;
}

/// Flies around its lamp. The script lets it go.
StoredObject MakeMoth()
{
    constexpr int32_t kAroundItsObject = 0;
    StoredObject moth = MakeParticles({.seed = 23, .lifetime = {100, 100}, .speed = {0, 0}, .size = {0.22F, 0.22F}});
    moth["moveWithTransform"] = kAroundItsObject;
    // The moth has no speed of its own, so this orbit is what moves it.
    SetCurve(Enable(moth, "VelocityModule")["orbitalZ"], 1.5707963F);
    return moth;
}

void AddMarketPlace(Scenery& scenery, ObjectRef litWindows)
{
    scenery.AddBox("ground", {}, {0, -0.1F, kFarAway + 4}, {26, 0.2F, 22}, {0.34F, 0.32F, 0.36F});
    for (int i = 0; i < 7; ++i)
    {
        // The heights go 2.6, 4.1, 3.6, 3.1 and then repeat, so neighbours differ. Houses 3.2 wide
        // at steps of 3.5 leave gaps of 0.3.
        const float x = -10.5F + 3.5F * float(i), height = 2.6F + 0.5F * float(i * 3 % 4), z = kFarAway + 9;
        scenery.AddBox("house", {}, {x, height / 2, z}, {3.2F, height, 2}, {0.3F, 0.26F + 0.03F * float(i % 3), 0.3F});
        // A square box on its edge: its diagonal of 2.3 * 1.41 = 3.25 just covers the house's
        // width, and its lower half is hidden in the walls. It is less deep than the house, so the
        // front faces don't coincide.
        scenery.AddBox("roof", {}, {x, height, z}, {2.3F, 2.3F, 1.9F}, {0.22F, 0.14F, 0.17F}, {0, 0, 45});
        // A window is left out where the sum divides by 3: house 0 lacks the left one, house 1 the
        // right one, and house 2 has both.
        for (const float side : {-0.8F, 0.8F})
            if ((i * 5 + int(side > 0)) % 3)
                scenery.AddBox("window", {}, {x + side, height - 0.9F, z - 1}, {0.5F, 0.7F, 0.06F}, litWindows);
    }
}

void AddBasin(Scenery& scenery)
{
    scenery.AddBox("basin", {}, {0, 0.25F, kFarAway}, {3, 0.5F, 3}, kStone);
    // Its top is at 0.51, just above the basin's 0.5; at the same height, the two surfaces would
    // flicker.
    scenery.AddBox("water", {}, {0, 0.48F, kFarAway}, {2.6F, 0.06F, 2.6F}, {0.2F, 0.35F, 0.55F});
    scenery.AddBox("column", {}, {0, 0.7F, kFarAway}, {0.4F, 1, 0.4F}, kStone);
    scenery.AddBox("bowl", {}, {0, 1.2F, kFarAway}, {1, 0.14F, 1}, kStone);
}
} // namespace

void AddFeast(DataFolder& data, ObjectRef litShader, ObjectRef sparkShader)
{
    const ObjectRef script = data.AddScript("Feast", "Lanterns");
    const ObjectRef paperShader = data.AddShader(ReadShaderFile(SAMPLE_SHADER_FOLDER "/Paper.shader"));
    Scene& feast = data.AddScene("Assets/Feast.quarn");
    Scenery scenery(feast, litShader);
    scenery.SetAmbientLight({0.2F, 0.2F, 0.34F});
    scenery.Settings()["m_HaloStrength"] = 0.05F;
    const ObjectRef glow = scenery.AddMaterial("glow", sparkShader, {1, 1, 1}, scenery.AddGlow());
    // The same shader as for the glow, but no picture is passed, since a ribbon is to be plain
    // along its length.
    const ObjectRef ribbon = scenery.AddMaterial("ribbon", sparkShader, {1, 1, 1});
    const ObjectRef paper =
        scenery.AddMaterial("paper", paperShader, {1, 1, 1},
                            AddPicture(feast, "lantern", 32,
                                       [](int, float x, float y) -> std::array<float, 2>
                                       {
                                           // The outermost part is a dark frame; within it, the
                                           // light falls from the middle outwards. Alpha is 1
                                           // throughout, so the paper is solid.
                                           const float edge = std::max(std::abs(x), std::abs(y));
                                           return {edge > 0.86F ? 0.3F : 1.1F - 0.4F * std::hypot(x, y), 1};
                                       }));
    AddMarketPlace(scenery, scenery.AddMaterial("window", paperShader, {1, 0.7F, 0.35F}));
    AddBasin(scenery);

    const GameObjectRef fountain = AddGameObject(feast.objects, "fountain", {.position = {0, 1.3F, kFarAway}});
    const ObjectRef water = AddComponent(feast.objects, fountain, MakeWater(feast));
    AddComponent(feast.objects, fountain, MakeParticleRenderer(glow));

    for (const float side : {-1.0F, 1.0F})
    {
        scenery.AddBox("post", {}, {side * 3.2F, 0.7F, kFarAway - 2}, {0.12F, 1.4F, 0.12F}, kWood);
        scenery.AddLamp({}, {side * 3.2F, 1.7F, kFarAway - 2.2F}, {1, 0.6F, 0.3F}, 1.6F);
        StoredObject renderer = MakeParticleRenderer(glow);
        renderer["m_RenderMode"] = kStretched;
        renderer["m_VelocityScale"] = 0.06F;
        // The place is relative to the fountain at height 1.3, so 0.1 is the top of the post, at
        // 1.4.
        AddParticles(feast, "sparks", fountain, {side * 3.2F, 0.1F, -2}, MakeSparks(side < 0 ? 13 : 14),
                     std::move(renderer));
    }

    StoredObject folded = MakeParticleRenderer(paper);
    folded["m_Materials"] = std::vector{paper, glow}; // the second one is that of the trails
    folded["m_RenderMode"] = kMesh;
    // Particles drawn as meshes need one to draw: each lantern is a cube with the paper's picture.
    folded["m_Mesh"] = feast.AddAsset(Mesh(CubeMesh()));
    const ObjectRef lanterns =
        AddParticles(feast, "lanterns", fountain, {0, -0.3F, 3.5F}, MakeLanterns(), std::move(folded));

    StoredObject joined = MakeParticleRenderer(ribbon);
    // The trails take the second material, so the list needs two entries even though the particles
    // themselves aren't drawn.
    joined["m_Materials"] = std::vector{ribbon, ribbon};
    joined["m_RenderMode"] = kTrailsAlone;
    AddParticles(feast, "a streamer", fountain, {-3.2F, 2.1F, 0.5F}, MakeStreamer(), std::move(joined));

    // Without a parent, the place is one in the world: exactly that of the right-hand lamp, which
    // the moth thus circles.
    const ObjectRef moth =
        AddParticles(feast, "a moth", {}, {3.2F, 1.7F, kFarAway - 2.2F}, MakeMoth(), MakeParticleRenderer(glow));
    AddScriptComponent(feast.objects, fountain, script,
                       {Reference("moth", "ParticleSystem", moth), Reference("fountain", "ParticleSystem", water),
                        Reference("lanterns", "ParticleSystem", lanterns)});

    constexpr uint32_t kOneColor = 2;
    StoredObject& camera = scenery.AddCamera({0, 2.4F, kFarAway - 7.5F}, {-2, 0, 0});
    camera["m_Depth"] = 1.0F; // over the street
    // Drawn after cameras of lower depth and clearing to one colour, this camera covers what they
    // have drawn.
    camera["m_ClearFlags"] = kOneColor;
    camera["m_BackGroundColor"] = {0.06F, 0.07F, 0.17F, 1};
}
