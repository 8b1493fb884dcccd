/*
 * Measures frames, start and scene loading of whole games, each run as a process of its own. The
 * functions that add to a DataFolder describe a game's scenes, assets and scripts; GameBundle then
 * plays it with a command line. The process prints its own result after "seconds a frame: ", and
 * ReadTime hands that number to the benchmark, so the time of the surrounding process does not
 * count. PrepareScreen comes first in each benchmark, since the games inherit the display and
 * environment that it sets up.
 */
#include "GameData/EngineValues.h"
#include "GameData/Material.h"
#include "GameData/Mesh.h"
#include "GameData/PhysicsComponents.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "GameData/Sprite.h"
#include "GameData/Texture.h"
#include "TestFolders.h"
#include "Tests/Support/DisplayServer.h"
#include "Tests/Support/GameBundle.h"

#include <benchmark/benchmark.h>
#include <chrono>
#include <cstdio>
#include <cstdlib>

// Whole frames of games that are seen, in a process of their own and on a display that nobody looks at: scripts,
// physics, animation, culling, drawing. See Scripts/Scenes.cpp.

using namespace GameData;

namespace
{
// One light and a constant share of 0.2: a side turned away from the light still shows 0.7 * 0.2 =
// 0.14 of the stage's paint. Normals go through the object's matrix as they are, which suits
// objects scaled evenly, and are brought back to length 1 for each pixel.
constexpr char kLit[] = R"(#pragma shader Lit
#pragma property _Color color 1 1 1 1
#pragma tag RENDERTYPE Opaque
#pragma pass
#pragma tag LIGHTMODE ForwardBase
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0, in_NORMAL0;
out vec3 normal;
void main()
{
    normal = mat3(quarn_ObjectToWorld) * in_NORMAL0;
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
}
#pragma fragment
uniform vec4 _Color, _WorldSpaceLightPos0, _LightColor0;
in vec3 normal;
out vec4 color;
void main() { color = _Color * (0.2 + _LightColor0 * max(dot(normalize(normal), _WorldSpaceLightPos0.xyz), 0.0)); }
)";

// The source is blended with factor One, so its colour has to be multiplied by its alpha
// beforehand: half covered white is 0.5 with alpha 0.5, and over white gives 0.5 + 0.5 * 1 = 1.
// Nothing is written to depth, so sprites are covered by drawing order alone.
constexpr char kSprites[] = R"(#pragma shader Sprites/Default
#pragma property _MainTex texture white
#pragma tag QUEUE Transparent
#pragma pass
#pragma state culling Off zWrite Off srcBlend One destBlend OneMinusSrcAlpha srcBlendAlpha One destBlendAlpha OneMinusSrcAlpha
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
in vec4 in_COLOR0;
in vec2 in_TEXCOORD0;
out vec4 tint;
out vec2 texCoord;
void main()
{
    tint = in_COLOR0;
    texCoord = in_TEXCOORD0;
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
}
#pragma fragment
uniform sampler2D _MainTex;
in vec4 tint;
in vec2 texCoord;
out vec4 color;
void main() { color = texture(_MainTex, texCoord) * tint; }
)";

/// A game with a window, without waiting for the screen.
void PrepareGame(DataFolder& data)
{
    data.bootConfig.clear();
    // With vertical sync a frame would last as long as the display's interval, however little work
    // was in it.
    data.Manager("QualitySettings")["m_QualitySettings"][0]["vSyncCount"] = 0;
}

/// A camera that draws straight into the window, over black.
void AddEye(SerializedFile& objects)
{
    StoredObject camera = Camera();
    camera["m_ClearFlags"] = 2;
    // Either of them would need a target of its own between the camera and the window.
    camera["m_HDR"] = camera["m_AllowMSAA"] = false;
    camera["m_BackGroundColor"] = {0, 0, 0, 1};
    AddBehaviour(objects, AddGameObject(objects, "eye", {.position = {0, 0, -90}}), std::move(camera));
}

void AddStage(DataFolder& data)
{
    PrepareGame(data);
    const ObjectRef script = data.AddScript("Stage", "Scenes");
    Scene& scene = data.AddScene("Assets/Stage.quarn");
    SerializedFile& objects = scene.objects;
    // Puts an asset into the scene's shared assets and returns the reference by which several
    // objects can use it.
    const auto share = [&](StoredObject asset) { return scene.AddAsset(std::move(asset)); };
    const ObjectRef lit = data.AddShader(ReadShaderSource(kLit)), flat = data.AddShader(ReadShaderSource(kSprites));
    const ObjectRef paint = share(
                        Material({.name = "paint", .shader = lit, .colors = {{"_Color", {0.7F, 0.7F, 0.7F, 1}}}})),
                    mesh = share(Mesh(CubeMesh()));
    const ObjectRef texture = scene.sharedAssets.Add( // the sprite lies in the same file
        Texture2D({.name = "leaf", .width = 16, .height = 16, .pixels = std::string(16 * 16 * 4, char(255))}));
    // At 20 pixels to a unit, the 16 pixels of the leaf are 0.8 units wide.
    const ObjectRef leaf =
        share(Sprite({.name = "leaf", .texture = texture, .rect = {0, 0, 16, 16}, .pixelsToUnits = 20}));

    // The originals are inactive, so they are neither drawn nor simulated themselves. The script
    // at the end gets references to all four.
    const auto addOriginal = [&](const char* name) { return AddGameObject(objects, name, {.isActive = false}); };
    const GameObjectRef cube = addOriginal("cube"), sprite = addOriginal("sprite"), box = addOriginal("box"),
                        figure = addOriginal("figure");
    for (const GameObjectRef& owner : {cube, box})
    {
        AddComponent(objects, owner, MeshFilter(mesh));
        AddComponent(objects, owner, MeshRenderer({paint}));
    }
    AddComponent(objects, sprite, SpriteRenderer(leaf, share(Material({.name = "leaves", .shader = flat}))));
    AddComponent(objects, box, BoxCollider());
    AddComponent(objects, box, Rigidbody());
    StoredObject skin = SkinnedMeshRenderer({}, {paint});
    skin["m_AABB"] = Bounds("m_AABB", {0, 1, 0}, {1.5F, 1.5F, 1.5F});
    skin["m_DirtyAABB"] = false;
    AddComponent(objects, figure, std::move(skin));

    // Has a collider but no mesh or renderer, so things can land on it while nothing of it is
    // drawn.
    const GameObjectRef ground = AddGameObject(objects, "ground", {.position = {0, -41, 0}, .scale = {200, 2, 200}});
    AddComponent(objects, ground, BoxCollider());
    StoredObject sun = Light();
    sun["m_Type"] = 1;
    AddBehaviour(objects, AddGameObject(objects, "sun", {.rotation = {0.3F, 0.2F, 0, 0.93F}}), std::move(sun));
    AddEye(objects);
    AddScriptComponent(objects, AddGameObject(objects, "stage"), script,
                       {Reference("cube", "GameObject", cube), Reference("sprite", "GameObject", sprite),
                        Reference("box", "GameObject", box), Reference("figure", "GameObject", figure)});
}

/// Takes the time of a frame out of what a process has printed.
void ReadTime(const std::string& output, benchmark::State& state)
{
    constexpr char kResult[] = "seconds a frame: ";
    const size_t result = output.find(kResult);
    if (result == std::string::npos)
        return state.SkipWithError("Nothing was measured.");
    // The array's size counts the closing zero, so 1 is taken off to land on the first character
    // of the number. A printed 0.004 becomes an iteration of 4 milliseconds.
    state.SetIterationTime(strtod(&output[result + sizeof(kResult) - 1], nullptr));
}

/// Returns the beginning of what it prints.
std::string RunProcess(const std::string& command)
{
    // Only the first 63 bytes are kept, so the result has to be among them. The size from fread
    // cuts the string there, without the zeros behind it. pclose then waits for the process to
    // end.
    FILE* const process = popen(command.c_str(), "r");
    char output[64] = {};
    const size_t size = fread(output, 1, sizeof(output) - 1, process);
    pclose(process);
    return {output, size};
}

/// With "card:0" the graphics card costs nothing, as Mesa forgets its commands. What is left is the processor's own
/// share: players with a real card feel that.
bool PrepareScreen(benchmark::State& state)
{
    if (!StartDisplayServer())
    {
        state.SkipWithError("no Xvfb");
        return false;
    }
    // Without a card both variables are set, with a card both are removed, because an earlier
    // benchmark in this process may have left them behind. The names are variables that Mesa reads
    // when the game starts.
    for (const auto& [name, value] : {std::pair("GALLIUM_NOOP", "1"), std::pair("GALLIUM_THREAD", "0")})
        state.range(0) ? unsetenv(name) : setenv(name, value, 1);
    return true;
}

void ShowScene(benchmark::State& state, const char* name)
{
    if (!PrepareScreen(state))
        return;
    GameBundle game(TEST_BUILD_FOLDER "/BenchmarkScripts/GameAssembly.dylib");
    AddStage(game.data);
    // The same data serve all scenes; the name on the command line tells the game which one to
    // show.
    for (auto _ : state)
    {
        game.Play(std::string("-logfile - -screen-fullscreen 0 -screen-width 640 -screen-height 480 -scene ") + name);
        ReadTime(game.output, state);
    }
}

void ShowSceneElsewhere(benchmark::State& state, const char* name)
{
    if (!PrepareScreen(state))
        return;
    for (auto _ : state)
        ReadTime(RunProcess(TEST_BUILD_FOLDER "/bin/OgreScenes " + std::string(name)), state);
}

void MeasureFrames(benchmark::internal::Benchmark* benchmark)
{
    // One iteration is one process, which has already worked out the time of a frame. Each
    // benchmark runs twice, with the card and without it.
    benchmark->ArgName("card")->Arg(1)->Arg(0)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);
}

// SCENE(Cubes, "cubes") registers ShowScene/Cubes and ShowSceneElsewhere/Cubes_Ogre, so that the
// results of both programs for a scene stand next to each other.
#define SCENE(title, name)                                                                                             \
    BENCHMARK_CAPTURE(ShowScene, title, name)->Apply(&MeasureFrames);                                                  \
    BENCHMARK_CAPTURE(ShowSceneElsewhere, title##_Ogre, name)->Apply(&MeasureFrames)
SCENE(Cubes, "cubes");
SCENE(Sprites, "sprites");
SCENE(Boxes, "boxes");
SCENE(Figures, "figures");

/// Frames of games that have more in them: see Games/Data.cpp.
void PlayGame(benchmark::State& state, const char* options)
{
    if (!PrepareScreen(state))
        return;
    const std::string command = "HOME=" TEST_BUILD_FOLDER " " TEST_BUILD_FOLDER "/Games.app/Contents/MacOS/Games "
                                "-logfile - -screen-fullscreen 0 -screen-width 640 -screen-height 480 -game ";
    // The log goes to the output too and would fill the few bytes that RunProcess keeps, so grep
    // lets only the line with the result through. The options are not quoted: the shell splits
    // "Town -path deferred" into separate arguments.
    for (auto _ : state)
        ReadTime(RunProcess(command + options + " | grep 'seconds a frame'"), state);
}
BENCHMARK_CAPTURE(PlayGame, Town, "Town")->Apply(&MeasureFrames);
BENCHMARK_CAPTURE(PlayGame, TownDeferred, "Town -path deferred")->Apply(&MeasureFrames);
BENCHMARK_CAPTURE(PlayGame, Village, "Village")->Apply(&MeasureFrames);
BENCHMARK_CAPTURE(PlayGame, Fires, "Fires")->Apply(&MeasureFrames);
BENCHMARK_CAPTURE(PlayGame, Platforms, "Platforms")->Apply(&MeasureFrames);
BENCHMARK_CAPTURE(PlayGame, Cockpit, "Cockpit")->Apply(&MeasureFrames);
BENCHMARK_CAPTURE(PlayGame, Console, "Console")->Apply(&MeasureFrames);

/// With a mesh and a collider each, and what they share in the scene's assets
void AddCubes(DataFolder& data, Scene& scene, int64_t count)
{
    const ObjectRef lit = data.AddShader(ReadShaderSource(kLit)),
                    paint = scene.AddAsset(Material({.name = "paint", .shader = lit})),
                    mesh = scene.AddAsset(Mesh(CubeMesh()));
    // Cube 1234 stands at (34 - 50, 12 - 50) = (-16, -38). 10,000 cubes fill the square of 100 x
    // 100 once; cube 10,000 would stand where cube 0 does. With a count of 0 the shared assets are
    // still added.
    for (int64_t i = 0; i < count; ++i)
    {
        const std::array place = {float(i % 100 - 50), float(i / 100 % 100 - 50), 0.0F};
        const GameObjectRef cube = AddGameObject(scene.objects, "cube", {.position = place});
        AddComponent(scene.objects, cube, MeshFilter(mesh));
        AddComponent(scene.objects, cube, MeshRenderer({paint}));
        AddComponent(scene.objects, cube, BoxCollider());
    }
}

/// From the start of the process until the first picture is there, with so many cubes in the first scene.
void OpenGame(benchmark::State& state)
{
    if (!PrepareScreen(state))
        return;
    GameBundle game(TEST_BUILD_FOLDER "/BenchmarkScripts/GameAssembly.dylib");
    PrepareGame(game.data);
    const ObjectRef script = game.data.AddScript("Opening", "Scenes");
    Scene& scene = game.data.AddScene("Assets/Opening.quarn");
    AddCubes(game.data, scene, state.range(1));
    AddEye(scene.objects);
    AddScriptComponent(scene.objects, AddGameObject(scene.objects, "opening"), script, {});
    for (auto _ : state)
    {
        // The data are written first, which takes its time.
        const auto begin = [&](const std::filesystem::path&)
        {
            // Seconds since the steady clock's own epoch, so the game can only compare them with a
            // clock that counts from the same moment. They go through the environment because the
            // command line is fixed before this runs: it holds $GAME_BEGUN, to be replaced when
            // the process starts.
            const std::chrono::duration<double> now = std::chrono::steady_clock::now().time_since_epoch();
            setenv("GAME_BEGUN", std::to_string(now.count()).c_str(), 1);
        };
        game.Play("-logfile - -screen-fullscreen 0 -screen-width 640 -screen-height 480 -begun $GAME_BEGUN", begin);
        ReadTime(game.output, state);
    }
}
// The run without cubes shows what the start costs by itself; the difference between the two is
// the price of 10,000 objects.
BENCHMARK(OpenGame)
    ->ArgNames({"card", "objects"})
    ->Args({0, 0})
    ->Args({0, 10'000})
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

/// The longest frame of a game that goes on while a scene with so many cubes comes, stays for a while, and goes.
void LoadOnTheWay(benchmark::State& state)
{
    if (!PrepareScreen(state))
        return;
    GameBundle game(TEST_BUILD_FOLDER "/BenchmarkScripts/GameAssembly.dylib");
    PrepareGame(game.data);
    const ObjectRef script = game.data.AddScript("Traveller", "Scenes");
    // The road comes first and holds the camera and the script. The town gets nothing but cubes,
    // so it is seen through the road's camera.
    SerializedFile& road = game.data.AddScene("Assets/Road.quarn").objects;
    AddEye(road);
    AddScriptComponent(road, AddGameObject(road, "traveller"), script, {});
    AddCubes(game.data, game.data.AddScene("Assets/Town.quarn"), state.range(1));
    for (auto _ : state)
    {
        game.Play("-logfile - -screen-fullscreen 0 -screen-width 640 -screen-height 480");
        ReadTime(game.output, state);
    }
}
BENCHMARK(LoadOnTheWay)
    ->ArgNames({"card", "objects"})
    ->Args({0, 10'000})
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
} // namespace
