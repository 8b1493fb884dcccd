#include "Samples/Lake.h"

#include "Samples/Scenery.h"
#include "Tests/Support/GameData/ComputeShader.h"
#include "Tests/Support/GameData/Material.h"
#include "Tests/Support/GameData/SceneComponents.h"
#include "Tests/Support/GameData/ShaderSource.h"
#include "Tests/Support/GameData/StoredEffect.h"

using namespace GameData;

static constexpr float kFarAway = 300; // the street is still there

static ObjectRef AddEffect(Scene& lake, ObjectRef shader)
{
    const auto addKernel = [&](const std::string& name)
    {
        const std::string path = SAMPLE_SHADER_FOLDER "/" + name + ".compute";
        return lake.sharedAssets.Add(ComputeShader(name, ReadComputeFile(path)));
    };
    ParticleEffect effect(60);
    effect.AddLanterns(addKernel("LanternsInit"), addKernel("LanternsUpdate"),
                       lake.sharedAssets.Add(Material({.name = "lanterns", .shader = shader})));
    return lake.AddAsset(effect.stored);
}

void AddLake(DataFolder& data, ObjectRef litShader)
{
    AddVFXManager(data, EFFECT_SHADER_FOLDER);
    const ObjectRef script = data.AddScript("Lake", "Lanterns");
    const ObjectRef shader = data.AddShader(ReadShaderFile(SAMPLE_SHADER_FOLDER "/Lanterns.shader"));
    Scene& lake = data.AddScene("Assets/Lake.quarn");
    Scenery scenery(lake, litShader);
    scenery.SetAmbientLight({0.2f, 0.24f, 0.4f});
    scenery.Settings()["m_HaloStrength"] = 0.05f;

    // Hills, and what the water shows of them
    const GameObjectRef ridge =
        AddGameObject(lake.objects, "a ridge", {.position = {0, 0, kFarAway + 45}, .scale = {3.5f, 1, 1}});
    for (int i = 0; i < 11; ++i)
    {
        const float size = 4.5f + 0.6f * float(i * 5 % 7), shade = 0.05f + 0.04f * float(i % 3);
        scenery.AddBox("hill", ridge, {-15 + 3 * float(i), 0, 1.5f * float(i % 3)}, {size, size, 1},
                       {shade, shade, shade * 1.4f}, {0, 0, 45});
    }
    const GameObjectRef jetty =
        scenery.AddBox("a jetty", {}, {2.2f, 0.25f, kFarAway - 6}, {1.3f, 0.1f, 6}, {0.5f, 0.36f, 0.24f});
    for (const float x : {1.6f, 2.8f})
        for (const float z : {-3.2f, -5.2f})
            scenery.AddBox("post", {}, {x, 0.2f, kFarAway + z}, {0.12f, 0.9f, 0.12f}, {0.36f, 0.26f, 0.18f});
    scenery.AddBox("post", {}, {2.8f, 1, kFarAway - 3.1f}, {0.1f, 1.7f, 0.1f}, {0.36f, 0.26f, 0.18f});
    scenery.AddLamp({}, {2.7f, 1.95f, kFarAway - 3.2f}, {1, 0.7f, 0.35f}, 1.5f);

    // They get their effect from the script.
    const GameObjectRef lanterns = AddGameObject(lake.objects, "lanterns", {.position = {0, 0, kFarAway}});
    const GameObjectRef mirrored = AddGameObject(lake.objects, "mirrored", {.parent = lanterns, .scale = {1, -1, 1}});
    AddScriptComponent(lake.objects, jetty, script,
                       {Reference("effect", "VisualEffectAsset", AddEffect(lake, shader)),
                        Reference("lanterns", "VisualEffect", AddBehaviour(lake.objects, lanterns, VisualEffect({}))),
                        Reference("mirrored", "VisualEffect", AddBehaviour(lake.objects, mirrored, VisualEffect({})))});
    constexpr uint32_t kOneColor = 2;
    StoredObject& camera = scenery.AddCamera({0, 1.9f, kFarAway - 10}, {-5, 0, 0});
    camera["m_Depth"] = 1.0f; // over the street
    camera["m_ClearFlags"] = kOneColor;
    camera["m_BackGroundColor"] = {0.05f, 0.08f, 0.17f, 1};
}
