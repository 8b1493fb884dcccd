#include "Samples/Lake.h"

#include "GameData/ComputeShader.h"
#include "GameData/Material.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "GameData/StoredEffect.h"
#include "Samples/Scenery.h"

using namespace GameData;

static constexpr float kFarAway = 300; // away from the street, which stays loaded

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
    effect.SetBounds({1, 5, 7}, {20, 11, 14}); // over the water, and as high as they rise
    return lake.AddAsset(effect.stored);
}

void AddLake(DataFolder& data, ObjectRef litShader)
{
    AddVFXManager(data, EFFECT_SHADER_FOLDER);
    const ObjectRef script = data.AddScript("Lake", "Lanterns");
    const ObjectRef shader = data.AddShader(ReadShaderFile(SAMPLE_SHADER_FOLDER "/Lanterns.shader"));
    Scene& lake = data.AddScene("Assets/Lake.quarn");
    Scenery scenery(lake, litShader);
    scenery.SetAmbientLight({0.2F, 0.24F, 0.4F});
    scenery.Settings()["m_HaloStrength"] = 0.05F;

    // Hills, and what the water shows of them
    const GameObjectRef ridge =
        AddGameObject(lake.objects, "a ridge", {.position = {0, 0, kFarAway + 45}, .scale = {3.5F, 1, 1}});
    for (int i = 0; i < 11; ++i)
    {
        const float size = 4.5F + 0.6F * float(i * 5 % 7), shade = 0.05F + 0.04F * float(i % 3);
        scenery.AddBox("hill", ridge, {-15 + 3 * float(i), 0, 1.5F * float(i % 3)}, {size, size, 1},
                       {shade, shade, shade * 1.4F}, {0, 0, 45});
    }
    const GameObjectRef jetty =
        scenery.AddBox("a jetty", {}, {2.2F, 0.25F, kFarAway - 6}, {1.3F, 0.1F, 6}, {0.5F, 0.36F, 0.24F});
    for (const float x : {1.6F, 2.8F})
        for (const float z : {-3.2F, -5.2F})
            scenery.AddBox("post", {}, {x, 0.2F, kFarAway + z}, {0.12F, 0.9F, 0.12F}, {0.36F, 0.26F, 0.18F});
    scenery.AddBox("post", {}, {2.8F, 1, kFarAway - 3.1F}, {0.1F, 1.7F, 0.1F}, {0.36F, 0.26F, 0.18F});
    scenery.AddLamp({}, {2.7F, 1.95F, kFarAway - 3.2F}, {1, 0.7F, 0.35F}, 1.5F);

    // The lanterns get their effect from the script.
    const GameObjectRef lanterns = AddGameObject(lake.objects, "lanterns", {.position = {0, 0, kFarAway}});
    const GameObjectRef mirrored = AddGameObject(lake.objects, "mirrored", {.parent = lanterns, .scale = {1, -1, 1}});
    AddScriptComponent(lake.objects, jetty, script,
                       {Reference("effect", "VisualEffectAsset", AddEffect(lake, shader)),
                        Reference("lanterns", "VisualEffect", AddBehaviour(lake.objects, lanterns, VisualEffect({}))),
                        Reference("mirrored", "VisualEffect", AddBehaviour(lake.objects, mirrored, VisualEffect({})))});
    constexpr uint32_t kOneColor = 2;
    StoredObject& camera = scenery.AddCamera({0, 1.9F, kFarAway - 10}, {-5, 0, 0});
    camera["m_Depth"] = 1.0F; // over the street
    camera["m_ClearFlags"] = kOneColor;
    camera["m_BackGroundColor"] = {0.05F, 0.08F, 0.17F, 1};
}
