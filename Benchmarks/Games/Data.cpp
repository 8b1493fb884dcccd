// Writes the data of games of many kinds, each a scene that a script of its name fills. To play one:
//
//     build/release/Games.app/Contents/MacOS/Games -logfile - -game Town

#include "GameData/AnimationClip.h"
#include "GameData/AnimatorController.h"
#include "GameData/Material.h"
#include "GameData/PhysicsComponents.h"
#include "GameData/Sprite.h"
#include "GameData/Texture.h"
#include "Samples/Particles.h"
#include "Samples/Scenery.h"
#include "Samples/StandardShaders.h"

#include <cmath>

using namespace GameData;

namespace
{
/// A scene with a camera, and what it needs to show something.
struct Stage
{
    // The name becomes that of the scene's file. The scenery is bound to this scene and the lit
    // shader, so what is added through it ends up here.
    Stage(DataFolder& inData, const StandardShaders& shaders, const std::string& name, const Float3& eye,
          const Float3& angles)
        : data(inData), scene(data.AddScene("Assets/" + name + ".quarn")), scenery(scene, shaders.lit)
    {
        scenery.SetAmbientLight({0.3F, 0.32F, 0.4F});
        const GameObjectRef camera =
            AddGameObject(scene.objects, "eye", {.position = eye, .rotation = Euler(angles), .tag = Tag::kMainCamera});
        AddBehaviour(scene.objects, camera, Camera());
    }
    void AddSunnyGround()
    {
        scenery.AddSun({50, -30, 0}, {1, 0.95F, 0.85F}, 0.9F);
        // Its middle lies 0.1 below zero and it is 0.2 thick, so its top is at height 0. In depth
        // it reaches from -30 to 130, which starts behind the cameras of the town and the village.
        scenery.AddBox("ground", {}, {0, -0.1F, 50}, {160, 0.2F, 160}, {0.4F, 0.4F, 0.4F});
    }
    // Puts the script on an object of its own, which has the script's name. The fields are taken
    // by value and moved on, so that callers can pass a temporary list.
    void AddScript(const char* script, std::vector<Field> fields)
    {
        AddScriptComponent(scene.objects, AddGameObject(scene.objects, script), data.AddScript(script, "Games"),
                           std::move(fields));
    }

    // Not owned, so the folder must outlive the stage. The order of these three members matters:
    // scene is made from data, and scenery from scene.
    DataFolder& data;
    Scene& scene;
    Scenery scenery;
};

void AddTown(DataFolder& data, const StandardShaders& shaders)
{
    Stage stage(data, shaders, "Town", {0, 14, -22}, {20, 0, 0});
    stage.AddSunnyGround();
    std::vector<ObjectRef> pieces;
    // Colours from green to red: the first piece has 0.3, 0.7, 0.4 and the last 0.7, 0.3, 0.4.
    for (int i = 0; i < 5; ++i)
        pieces.push_back(stage.scenery.AddPiece("piece", {0.3F + 0.1F * float(i), 0.7F - 0.1F * float(i), 0.4F}));
    // Two by two: i % 2 gives an x of -12 or 12, and the whole-number division i / 2 gives a z of
    // 6 or 30. With a height of 0.1 around 0.05 they rest on the ground.
    for (int i = 0; i < 4; ++i)
        stage.scenery.AddPuddle({}, {float(i % 2) * 24 - 12, 0.05F, float(i / 2) * 24 + 6}, {4, 0.1F, 4});
    stage.AddScript("Town", {References("pieces", "MeshRenderer", pieces)});
}

void AddVillage(DataFolder& data, const StandardShaders& shaders)
{
    Stage stage(data, shaders, "Village", {0, 20, -20}, {35, 0, 0});
    stage.AddSunnyGround();
    stage.AddScript("Village",
                    {Reference("villager", "MeshRenderer", stage.scenery.AddPiece("villager", {0.8F, 0.5F, 0.4F})),
                     Reference("spark", "MeshRenderer", stage.scenery.AddPiece("spark", {1, 0.9F, 0.4F}))});
}

// Four particle systems: a plain one, then one each with collisions, trails and noise. They share
// a material but differ in their seed.
void AddFires(DataFolder& data, const StandardShaders& shaders)
{
    Stage stage(data, shaders, "Fires", {0, 12, -18}, {25, 0, 0});
    // Made here and not by AddSunnyGround, because the collider needs a reference to the object.
    // This scene gets no sun.
    const GameObjectRef ground =
        stage.scenery.AddBox("ground", {}, {0, -0.1F, 20}, {100, 0.2F, 100}, {0.4F, 0.4F, 0.4F});
    // Gives the particles of the second kind something to hit.
    AddComponent(stage.scene.objects, ground, BoxCollider());
    const ObjectRef material =
        stage.scenery.AddMaterial("spark", shaders.sprites, {1, 0.8F, 0.3F}, stage.scenery.AddGlow());
    std::vector<ObjectRef> kinds;
    for (int i = 0; i < 4; ++i)
    {
        // The sine and cosine of 45 degrees: the quaternion below turns by -90 degrees about x,
        // which takes the forward axis to the upward one.
        constexpr float kUp = 0.70710678F; // from forwards
        const GameObjectRef fire =
            AddGameObject(stage.scene.objects, "fire", {.rotation = {-kUp, 0, 0, kUp}, .isActive = false});
        // At 100 particles a second that live for about 2 seconds, some 200 are there at a time.
        StoredObject particles = MakeParticles(
            {.seed = i + 1, .rate = 100, .lifetime = {1.8F, 2.2F}, .speed = {2, 4}, .size = {0.1F, 0.25F}});
        particles["prewarm"] = true;
        // From white to orange and from opaque to clear, between the start of a particle's life at
        // 0 and its end at 1.
        FadeOverLife(particles, {.colors = {{0, {1, 1, 1}}, {1, {1, 0.2F, 0}}}, .alphas = {{0, 1}, {1, 0}}});
        Enable(particles, "SizeModule");
        if (i == 1) // falls, and jumps up again
        {
            SetCurve(particles["InitialModule"]["gravityModifier"], 1);
            Enable(particles, "CollisionModule")["type"] = 1;
        }
        else if (i == 2)
            SetCurve(Enable(particles, "TrailModule")["lifetime"], 0.2F);
        else if (i == 3)
            Enable(particles, "NoiseModule");
        // The reference is kept for the script's list. particles is moved from here and must not
        // be used afterwards.
        kinds.push_back(AddComponent(stage.scene.objects, fire, std::move(particles)));
        StoredObject renderer = MakeParticleRenderer(material);
        // One material for the particles and one for their trails.
        if (i == 2)
            renderer["m_Materials"] = References("m_Materials", "Material", {material, material});
        AddComponent(stage.scene.objects, fire, std::move(renderer));
    }
    stage.AddScript("Fires", {References("kinds", "ParticleSystem", kinds)});
}

// Does without Stage, as it needs an orthographic camera and no scenery. From pixels it builds a
// texture, from that sprites, then a clip, a controller and at last the bird that the script is
// given.
void AddPlatforms(DataFolder& data, const StandardShaders& shaders)
{
    Scene& scene = data.AddScene("Assets/Platforms.quarn");
    StoredObject eye = OrthographicCamera(8);
    eye["m_ClearFlags"] = 2; // a single colour
    AddBehaviour(scene.objects, AddGameObject(scene.objects, "eye", {.position = {0, 0, -10}, .tag = Tag::kMainCamera}),
                 std::move(eye));
    // Room for four pictures of 32 by 32 pixels side by side.
    constexpr int kSize = 128, kPicture = 32;
    std::string pixels;
    // Row by row: i % kSize is the column and i / kSize the row. 4096 pixels of four bytes make
    // 16,384 bytes.
    for (int i = 0; i < kSize * kPicture; ++i)
    {
        // The distance from the middle of the picture that the pixel belongs to, as 15.5 lies
        // halfway between 0 and 31. i % kPicture starts again with each row only because 128 is a
        // multiple of 32.
        const float distance = std::hypot(float(i % kPicture) - 15.5F, float(i / kSize) - 15.5F);
        // Red rises with the column from 0 to 254, which still fits a byte and makes the four
        // pictures differ. Alpha cuts out a disc: a corner is 21.9 from the middle and clear, the
        // innermost pixels are 0.7 from it and opaque.
        pixels += {char(i % kSize * 2), char(200), char(100), char(distance < 15 ? 255 : 0)};
    }
    const ObjectRef texture = scene.sharedAssets.Add(
        Texture2D({.name = "birds", .width = kSize, .height = kPicture, .pixels = std::move(pixels)}));
    ClipSprites flight;
    ObjectRef first;
    for (int i = 0; i < 4; ++i)
    {
        // Sprite i is cut out at x = 32 * i. With 32 pixels to a unit it is one unit wide.
        const ObjectRef sprite = scene.sharedAssets.Add(Sprite({.name = "bird",
                                                                .texture = texture,
                                                                .rect = {float(i * kPicture), 0, kPicture, kPicture},
                                                                .pixelsToUnits = kPicture}));
        flight.sprites.emplace_back(float(i) * 0.1F, sprite);
        // The sprites lie in the shared assets but the renderer lies in the scene, so its
        // reference has to be converted. The clip lies beside the sprites and takes their
        // references as they are.
        if (i == 0)
            first = FromScene(sprite);
    }
    // clip has to be initialised before controller, which lists it. The motion's clip 0 is the
    // index in that list.
    const ObjectRef clip = scene.sharedAssets.Add(AnimationClip({.name = "fly", .sprites = {flight}})),
                    controller = scene.sharedAssets.Add(AnimatorController(
                        {.name = "bird",
                         .stateMachines = {{.states = {{.name = "Fly", .motions = {{{.clip = 0}}}}}}},
                         .clips = {clip}}));
    const GameObjectRef bird = AddGameObject(scene.objects, "bird", {.isActive = false});
    const ObjectRef renderer =
        AddComponent(scene.objects, bird,
                     SpriteRenderer(first, scene.AddAsset(Material({.name = "paint", .shader = shaders.sprites}))));
    AddBehaviour(scene.objects, bird, Animator(FromScene(controller)));
    AddScriptComponent(scene.objects, AddGameObject(scene.objects, "platforms"), data.AddScript("Platforms", "Games"),
                       {Reference("bird", "SpriteRenderer", renderer)});
}

// The name serves both the scene and its script. The scene has only a camera and ambient light, so
// whatever else is to be seen must come from the script.
void AddScreen(DataFolder& data, const StandardShaders& shaders, const char* name)
{
    Stage stage(data, shaders, name, {0, 0, 0}, {});
    stage.AddScript(name, {});
}
} // namespace

// Needs the folder to write to as its first argument. Scenes and settings are gathered in data
// first, and the last call writes them out.
int main(int, char** arguments)
{
    DataFolder data;
    data.productName = GAME_NAME;
    data.hasFieldNames = true;
    Field& quality = data.Manager("QualitySettings")["m_QualitySettings"][0];
    // Without waiting for the display, a frame's time is that of its work.
    quality["vSyncCount"] = 0;
    quality["pixelLightCount"] = 4;
    quality["shadowDistance"] = 80.0F;
    quality["shadowCascades"] = 4;
    data.Manager("PlayerSettings")["m_ShowQuarnSplashScreen"] = false;
    // Added ahead of the scenes of the games. It holds nothing but the timekeeper.
    SerializedFile& start = data.AddScene("Assets/Start.quarn").objects;
    AddScriptComponent(start, AddGameObject(start, "timekeeper"), data.AddScript("Timekeeper", "Games"), {});
    // Made once, and shared by all the scenes that follow.
    const StandardShaders shaders(data);
    AddTown(data, shaders);
    AddVillage(data, shaders);
    AddFires(data, shaders);
    AddPlatforms(data, shaders);
    AddScreen(data, shaders, "Cockpit");
    AddScreen(data, shaders, "Console");
    WriteDataFolder(arguments[1], data);
}
