// Writes the game's data.

#include "GameData/Mesh.h"
#include "GameData/PhysicsComponents.h"
#include "GameData/Sound.h"
#include "Samples/Particles.h"
#include "Samples/Scenery.h"
#include "Samples/StandardShaders.h"

#include <cmath>

using namespace GameData;

constexpr int32_t kSoundRate = 44100;

static std::string MakeBell()
{
    std::vector<float> samples(kSoundRate / 2);
    for (size_t i = 0; i < samples.size(); ++i)
        samples[i] = 0.4F * std::exp(-10.0F * i / kSoundRate) * std::sin(0.15F * i);
    return WriteWAV(samples, 1, kSoundRate);
}

/// Adds a star for scripts to copy. It lies with the scene's assets, not in the scene, and has its script already.
static ObjectRef AddStar(Scene& track, ObjectRef gold, ObjectRef script)
{
    SerializedFile& assets = track.sharedAssets;
    const GameObjectRef star =
        AddGameObject(assets, "star", {.rotation = Euler({45, 0, 45}), .scale = {0.5F, 0.5F, 0.5F}});
    AddComponent(assets, star, MeshFilter(GetBuiltinMesh(assets, BuiltinMesh::Cube)));
    AddComponent(assets, star, MeshRenderer({{0, gold.pathID}})); // of the same file
    StoredObject collider = BoxCollider();
    collider["m_IsTrigger"] = true;
    AddComponent(assets, star, std::move(collider));
    AddScriptComponent(assets, star, script, {});
    return FromScene(star);
}

static ObjectRef AddSparks(Scenery& scenery, SerializedFile& objects, ObjectRef shader)
{
    const GameObjectRef sparks = AddGameObject(objects, "sparks");
    const ObjectRef system = AddComponent(
        objects, sparks, MakeParticles({.seed = 1, .lifetime = {0.4F, 0.9F}, .speed = {2, 4}, .size = {0.1F, 0.25F}}));
    const ObjectRef material = scenery.AddMaterial("spark", shader, {1, 0.8F, 0.3F}, scenery.AddGlow());
    AddComponent(objects, sparks, MakeParticleRenderer(material));
    return system;
}

/// Boards that lead down, with gaps between them. Returns where the stars are.
static std::vector<Float3> AddTrack(Scenery& scenery, SerializedFile& objects)
{
    std::vector<Float3> stars;
    for (int i = 0; i < 5; ++i)
    {
        const Float3 place = {0, -2.2F * float(i), 3 + 9 * float(i)};
        const Rgb color = i % 2 ? Rgb{0.45F, 0.55F, 0.4F} : Rgb{0.6F, 0.6F, 0.45F};
        const GameObjectRef board = scenery.AddBox("board", {}, place, {5, 0.4F, 8.4F}, color, {10, 0, 0});
        AddComponent(objects, board, BoxCollider());
        stars.push_back({i % 2 ? 1.6F : 0, place[1] + 0.8F, place[2]});
    }
    const GameObjectRef finish = scenery.AddBox("finish", {}, {0, -9, 42}, {5, 1, 0.2F}, {0.8F, 0.2F, 0.2F});
    objects[finish.gameObject]["m_Tag"] = Tag::kFinish;
    StoredObject collider = BoxCollider();
    collider["m_IsTrigger"] = true;
    AddComponent(objects, finish, std::move(collider));
    return stars;
}

int main(int, char** arguments)
{
    DataFolder data;
    data.productName = GAME_NAME; // under which the player keeps its scores
    data.hasFieldNames = true;    // while its scripts still change
    const StandardShaders shaders(data);
    Scene& track = data.AddScene("Assets/Track.quarn");
    SerializedFile& objects = track.objects;
    Scenery scenery(track, shaders.lit);
    scenery.SetAmbientLight({0.3F, 0.32F, 0.4F});
    scenery.AddSun({50, -30, 0}, {1, 0.95F, 0.85F}, 0.9F);

    const GameObjectRef eye =
        AddGameObject(objects, "eye", {.position = {0, 5, -6}, .rotation = Euler({28, 0, 0}), .tag = Tag::kMainCamera});
    AddBehaviour(objects, eye, Camera());
    AddBehaviour(objects, eye, AudioListener());

    const std::vector<Float3> starPlaces = AddTrack(scenery, objects);
    const ObjectRef star =
        AddStar(track, scenery.AddMaterial("gold", shaders.lit, {1, 0.8F, 0.1F}), data.AddScript("Star"));
    const ObjectRef sparks = AddSparks(scenery, objects, shaders.sprites);
    data.resources["bell.resource"] = MakeBell();
    const ObjectRef bell = track.sharedAssets.Add(AudioClip("bell", {.source = "bell.resource",
                                                                     .size = data.resources["bell.resource"].size(),
                                                                     .frequency = kSoundRate,
                                                                     .length = 0.5F}));

    const GameObjectRef marble = AddGameObject(objects, "marble", {.position = {0, 1.5F, 0}});
    AddComponent(objects, marble, MeshFilter(GetBuiltinMesh(objects, BuiltinMesh::Sphere)));
    AddComponent(objects, marble, MeshRenderer({scenery.AddMaterial("glass", shaders.lit, {0.2F, 0.6F, 0.9F})}));
    AddComponent(objects, marble, SphereCollider());
    AddComponent(objects, marble, Rigidbody());
    AddBehaviour(objects, marble, AudioSource());
    AddScriptComponent(objects, marble, data.AddScript("Marble"),
                       {Reference("star", "GameObject", star),
                        Vector("starPlaces", starPlaces, [](const Float3& place) { return Vector3("data", place); }),
                        Reference("sparks", "ParticleSystem", sparks),
                        Reference("bell", "AudioClip", FromScene(bell))});
    WriteDataFolder(arguments[1], data);
}
