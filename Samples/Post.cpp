#include "Samples/Post.h"

#include "GameData/Sound.h"
#include "Samples/Scenery.h"

using namespace GameData;

static constexpr float kFarAway = 300; // away from the street, which stays loaded

void AddPost(DataFolder& data, ObjectRef litShader)
{
    const ObjectRef script = data.AddScript("Post", "Lanterns");
    Scene& post = data.AddScene("Assets/Post.quarn");
    Scenery scenery(post, litShader);
    scenery.SetAmbientLight({0.3F, 0.28F, 0.3F});
    const Rgb wood = {0.42F, 0.27F, 0.17F};
    scenery.AddBox("floor", {}, {0, -0.5F, kFarAway}, {12, 1, 12}, {0.35F, 0.25F, 0.2F});
    scenery.AddBox("wall", {}, {0, 3, kFarAway + 2}, {12, 7, 0.2F}, {0.3F, 0.42F, 0.36F});
    scenery.AddBox("desk", {}, {0, 0.95F, kFarAway + 0.9F}, {5, 0.12F, 1.4F}, wood);
    for (const float x : {-2.3F, 2.3F})
        scenery.AddBox("leg", {}, {x, 0.45F, kFarAway + 0.9F}, {0.15F, 0.9F, 1.1F}, wood);
    scenery.AddBox("frame", {}, {-0.4F, 2.75F, kFarAway + 1.88F}, {2.7F, 1.9F, 0.1F}, {0.75F, 0.6F, 0.25F});
    for (int i = 0; i < 5; ++i)
        scenery.AddBox("letter", {}, {-0.5F + 0.06F * float(i % 3), 1.03F + 0.03F * float(i), kFarAway + 0.6F},
                       {0.6F, 0.02F, 0.4F}, {0.9F, 0.86F, 0.75F}, {0, float(i * 47 % 30), 0});
    scenery.AddLamp({}, {1.9F, 3.3F, kFarAway - 0.4F}, {1, 0.85F, 0.6F}, 2);
    scenery.AddCamera({0, 2.1F, kFarAway - 3.6F}, {2, 0, 0})["m_Depth"] = 1.0F; // over the street

    const GameObjectRef canvas = scenery.AddBox("canvas", {}, {-0.4F, 2.75F, kFarAway + 1.82F}, {2.4F, 1.6F, 0.05F},
                                                scenery.AddMaterial("canvas", litShader, {1, 1, 1}));
    const GameObjectRef musicBox =
        scenery.AddBox("music box", {}, {-1.7F, 1.2F, kFarAway + 0.7F}, {0.6F, 0.4F, 0.4F}, {0.5F, 0.15F, 0.15F});
    scenery.AddBox("crank", musicBox, {0.6F, 0, 0}, {0.25F, 0.15F, 0.15F}, {0.8F, 0.7F, 0.3F});
    const ObjectRef speaker = AddBehaviour(post.objects, musicBox, AudioSource());
    AddBehaviour(post.objects, AddGameObject(post.objects, "ears"), AudioListener());
    const GameObjectRef present = AddGameObject(
        post.objects, "present", {.position = {1.5F, 1.37F, kFarAway + 0.7F}, .scale = {0.6F, 0.6F, 0.6F}});
    const ObjectRef shape = AddComponent(post.objects, present, MeshFilter());
    AddComponent(post.objects, present, MeshRenderer({scenery.AddMaterial("gold", litShader, {1, 0.75F, 0.3F})}));
    AddScriptComponent(post.objects, canvas, script,
                       {Reference("musicBox", "AudioSource", speaker), Reference("present", "MeshFilter", shape)});
}
