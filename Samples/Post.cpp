#include "Samples/Post.h"

#include "Samples/Scenery.h"
#include "Tests/Support/GameData/Sound.h"

using namespace GameData;

static constexpr float kFarAway = 300; // the street is still there

void AddPost(DataFolder& data, ObjectRef litShader)
{
    const ObjectRef script = data.AddScript("Post", "Lanterns");
    Scene& post = data.AddScene("Assets/Post.quarn");
    Scenery scenery(post, litShader);
    scenery.SetAmbientLight({0.3f, 0.28f, 0.3f});
    const Rgb wood = {0.42f, 0.27f, 0.17f};
    scenery.AddBox("floor", {}, {0, -0.5f, kFarAway}, {12, 1, 12}, {0.35f, 0.25f, 0.2f});
    scenery.AddBox("wall", {}, {0, 3, kFarAway + 2}, {12, 7, 0.2f}, {0.3f, 0.42f, 0.36f});
    scenery.AddBox("desk", {}, {0, 0.95f, kFarAway + 0.9f}, {5, 0.12f, 1.4f}, wood);
    for (const float x : {-2.3f, 2.3f})
        scenery.AddBox("leg", {}, {x, 0.45f, kFarAway + 0.9f}, {0.15f, 0.9f, 1.1f}, wood);
    scenery.AddBox("frame", {}, {-0.4f, 2.75f, kFarAway + 1.88f}, {2.7f, 1.9f, 0.1f}, {0.75f, 0.6f, 0.25f});
    for (int i = 0; i < 5; ++i)
        scenery.AddBox("letter", {}, {-0.5f + 0.06f * float(i % 3), 1.03f + 0.03f * float(i), kFarAway + 0.6f},
                       {0.6f, 0.02f, 0.4f}, {0.9f, 0.86f, 0.75f}, {0, float(i * 47 % 30), 0});
    scenery.AddLamp({}, {1.9f, 3.3f, kFarAway - 0.4f}, {1, 0.85f, 0.6f}, 2);
    scenery.AddCamera({0, 2.1f, kFarAway - 3.6f}, {2, 0, 0})["m_Depth"] = 1.0f; // over the street

    const GameObjectRef canvas = scenery.AddBox("canvas", {}, {-0.4f, 2.75f, kFarAway + 1.82f}, {2.4f, 1.6f, 0.05f},
                                                scenery.AddMaterial("canvas", litShader, {1, 1, 1}));
    const GameObjectRef musicBox =
        scenery.AddBox("music box", {}, {-1.7f, 1.2f, kFarAway + 0.7f}, {0.6f, 0.4f, 0.4f}, {0.5f, 0.15f, 0.15f});
    scenery.AddBox("crank", musicBox, {0.6f, 0, 0}, {0.25f, 0.15f, 0.15f}, {0.8f, 0.7f, 0.3f});
    const ObjectRef speaker = AddBehaviour(post.objects, musicBox, AudioSource());
    AddBehaviour(post.objects, AddGameObject(post.objects, "ears"), AudioListener());
    const GameObjectRef present = AddGameObject(
        post.objects, "present", {.position = {1.5f, 1.37f, kFarAway + 0.7f}, .scale = {0.6f, 0.6f, 0.6f}});
    const ObjectRef shape = AddComponent(post.objects, present, MeshFilter());
    AddComponent(post.objects, present, MeshRenderer({scenery.AddMaterial("gold", litShader, {1, 0.75f, 0.3f})}));
    AddScriptComponent(post.objects, canvas, script,
                       {Reference("musicBox", "AudioSource", speaker), Reference("present", "MeshFilter", shape)});
}
