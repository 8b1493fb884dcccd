#include "Samples/Parade.h"

#include "GameData/AnimationClip.h"
#include "GameData/AnimatorController.h"
#include "Samples/Scenery.h"

#include <cmath>
#include <numbers>

using namespace GameData;

namespace
{
/// The numbers of muscles. They are those of the left side, and how much larger those of the right side are.
enum Muscle
{
    kUpperLeg = 21,
    kLowerLeg = 24,
    kOtherLeg = 8,
    kArmDown = 39,
    kArmForward = 40,
    kForearm = 42,
    kOtherArm = 9
};

/// A second, which is one step with each leg when the stride isn't 0.
StoredObject MakeWalk(const char* name, float stride)
{
    constexpr int kFrames = 31;
    AnimationClipDescription clip{.name = name, .sampleRate = kFrames - 1};
    const auto add = [&](int32_t curve, auto getValue)
    {
        HumanCurve& added = clip.human.emplace_back();
        added.number = curve;
        for (int frame = 0; frame < kFrames; ++frame)
            added.samples.push_back(getValue(2 * std::numbers::pi_v<float> * float(frame) / (kFrames - 1)));
    };
    const float swing = stride == 0 ? 0 : 1;
    add(kHumanBody, [](float) { return 0.0F; });
    add(kHumanBody + 1, [&](float phase) { return 0.94F + swing * 0.015F * std::cos(2 * phase); });
    add(kHumanBody + 2, [&](float phase) { return stride * phase / (2 * std::numbers::pi_v<float>); });
    for (int32_t i = 0; i < 4; ++i) // no rotation
        add(kHumanBody + 3 + i, [&](float) { return i == 3 ? 1.0F : 0.0F; });
    for (const int side : {0, 1})
    {
        const float sign = side == 0 ? swing : -swing;
        const int32_t leg = kHumanMuscles + side * kOtherLeg, arm = kHumanMuscles + side * kOtherArm;
        add(leg + kUpperLeg, [&](float phase) { return 0.58F + sign * 0.32F * std::sin(phase); });
        add(leg + kLowerLeg, [&](float phase) { return 0.95F - 0.5F * std::max(0.0F, sign * std::cos(phase)); });
        add(arm + kArmDown, [](float) { return -0.6F; });
        add(arm + kArmForward, [&](float phase) { return 0.3F - sign * 0.4F * std::sin(phase); });
        add(arm + kForearm, [&](float) { return 0.75F; });
    }
    return AnimationClip(clip);
}

ObjectRef AddController(DataFolder& data, Scene& scene)
{
    const auto share = [&](StoredObject asset) { return scene.sharedAssets.Add(std::move(asset)); };
    const ObjectRef stand = share(MakeWalk("stand", 0)), walk = share(MakeWalk("walk", 1.3F));
    const ObjectRef step = AddScriptAsset(scene.sharedAssets, "step", data.AddScript("Step", "Lanterns"), {});
    const AnimatorTransition go = {
        .destination = 1, .conditions = {{"go", AnimatorCondition::kIf}}, .duration = 0.25F, .hasFixedDuration = true};
    return FromScene(share(AnimatorController(
        {.name = "puppet",
         .parameters = {{"go", AnimatorParameter::kTrigger}},
         .stateMachines = {{.states = {{.name = "Stand", .motions = {{{.clip = 0}}}, .transitions = {go}},
                                       {.name = "Walk", .motions = {{{.clip = 1}}}}}}},
         .clips = {stand, walk},
         .behaviours = {{"Walk", {step}}}})));
}
} // namespace

void AddParade(DataFolder& data, ObjectRef litShader)
{
    constexpr float kFarAway = -300; // away from the street, which stays loaded
    const ObjectRef script = data.AddScript("Parade", "Lanterns"), gateScript = data.AddScript("Gate", "Lanterns"),
                    lampScript = data.AddScript("GateLamp", "Lanterns");
    Scene& scene = data.AddScene("Assets/Parade.quarn");
    Scenery scenery(scene, litShader);
    scenery.SetAmbientLight({0.25F, 0.27F, 0.35F});
    scenery.AddSun({40, 60, 0}, {1, 0.9F, 0.75F}, 0.9F);
    const GameObjectRef square = AddGameObject(scene.objects, "square", {.position = {0, 0, kFarAway}});
    scenery.AddBox("ground", square, {0, -0.1F, 0}, {30, 0.2F, 30}, {0.5F, 0.48F, 0.42F});

    constexpr float kGate = 3;
    for (const float x : {-1.6F, 1.6F})
        scenery.AddBox("post", square, {x, 1.5F, kGate}, {0.25F, 3, 0.25F}, {0.35F, 0.33F, 0.36F});
    scenery.AddBox("beam", square, {0, 3.1F, kGate}, {3.6F, 0.25F, 0.3F}, {0.35F, 0.33F, 0.36F});
    const GameObjectRef gate = AddGameObject(scene.objects, "gate", {.parent = square, .position = {1.45F, 0, kGate}});
    scenery.AddBox("leaf", gate, {-1.45F, 1.4F, 0}, {2.8F, 2.6F, 0.08F}, {0.45F, 0.3F, 0.18F});
    const GameObjectRef lamp =
        AddGameObject(scene.objects, "lamp", {.parent = gate, .position = {0, 3.3F, 0}, .isActive = false});
    scenery.AddLamp(lamp, {0, 0, 0}, {1, 0.8F, 0.45F}, 1.5F);
    AddScriptComponent(scene.objects, lamp, lampScript, {});
    const ObjectRef gateKeeper = AddScriptComponent(scene.objects, gate, gateScript, {});

    std::vector<ObjectRef> wood;
    for (const Rgb& color : {Rgb{0.75F, 0.3F, 0.25F}, Rgb{0.3F, 0.45F, 0.7F}, Rgb{1, 0.85F, 0.5F}, Rgb{1, 1, 0.95F}})
        wood.push_back(scenery.AddPiece("wood", color));
    AddScriptComponent(scene.objects, square, script,
                       {References("wood", "MeshRenderer", wood),
                        Reference("walk", "RuntimeAnimatorController", AddController(data, scene)),
                        Reference("gate", "Gate", gateKeeper)});
    scenery.AddCamera({-4.6F, 1.8F, kFarAway - 0.6F}, {7, 66, 0})["m_Depth"] = 1.0F; // over the street
}
