#include "Samples/Parade.h"

#include "Samples/Scenery.h"
#include "Tests/Support/GameData/AnimationClip.h"
#include "Tests/Support/GameData/AnimatorController.h"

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
    add(kHumanBody, [](float) { return 0.0f; });
    add(kHumanBody + 1, [&](float phase) { return 0.94f + swing * 0.015f * std::cos(2 * phase); });
    add(kHumanBody + 2, [&](float phase) { return stride * phase / (2 * std::numbers::pi_v<float>); });
    for (int32_t i = 0; i < 4; ++i) // no rotation
        add(kHumanBody + 3 + i, [&](float) { return i == 3 ? 1.0f : 0.0f; });
    for (const int side : {0, 1})
    {
        const float sign = side == 0 ? swing : -swing;
        const int32_t leg = kHumanMuscles + side * kOtherLeg, arm = kHumanMuscles + side * kOtherArm;
        add(leg + kUpperLeg, [&](float phase) { return 0.58f + sign * 0.32f * std::sin(phase); });
        add(leg + kLowerLeg, [&](float phase) { return 0.95f - 0.5f * std::max(0.0f, sign * std::cos(phase)); });
        add(arm + kArmDown, [](float) { return -0.6f; });
        add(arm + kArmForward, [&](float phase) { return 0.3f - sign * 0.4f * std::sin(phase); });
        add(arm + kForearm, [&](float) { return 0.75f; });
    }
    return AnimationClip(clip);
}

ObjectRef AddController(DataFolder& data, Scene& scene)
{
    const auto share = [&](StoredObject asset) { return scene.sharedAssets.Add(std::move(asset)); };
    const ObjectRef stand = share(MakeWalk("stand", 0)), walk = share(MakeWalk("walk", 1.3f));
    const ObjectRef step = AddScriptAsset(scene.sharedAssets, "step", data.AddScript("Step", "Lanterns"), {});
    const AnimatorTransition go = {
        .destination = 1, .conditions = {{"go", AnimatorCondition::kIf}}, .duration = 0.25f, .hasFixedDuration = true};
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
    constexpr float kFarAway = -300; // the street is still there
    const ObjectRef script = data.AddScript("Parade", "Lanterns"), gateScript = data.AddScript("Gate", "Lanterns"),
                    lampScript = data.AddScript("GateLamp", "Lanterns");
    Scene& scene = data.AddScene("Assets/Parade.quarn");
    Scenery scenery(scene, litShader);
    scenery.SetAmbientLight({0.25f, 0.27f, 0.35f});
    scenery.AddSun({40, 60, 0}, {1, 0.9f, 0.75f}, 0.9f);
    const GameObjectRef square = AddGameObject(scene.objects, "square", {.position = {0, 0, kFarAway}});
    scenery.AddBox("ground", square, {0, -0.1f, 0}, {30, 0.2f, 30}, {0.5f, 0.48f, 0.42f});

    constexpr float kGate = 3;
    for (const float x : {-1.6f, 1.6f})
        scenery.AddBox("post", square, {x, 1.5f, kGate}, {0.25f, 3, 0.25f}, {0.35f, 0.33f, 0.36f});
    scenery.AddBox("beam", square, {0, 3.1f, kGate}, {3.6f, 0.25f, 0.3f}, {0.35f, 0.33f, 0.36f});
    const GameObjectRef gate = AddGameObject(scene.objects, "gate", {.parent = square, .position = {1.45f, 0, kGate}});
    scenery.AddBox("leaf", gate, {-1.45f, 1.4f, 0}, {2.8f, 2.6f, 0.08f}, {0.45f, 0.3f, 0.18f});
    const GameObjectRef lamp =
        AddGameObject(scene.objects, "lamp", {.parent = gate, .position = {0, 3.3f, 0}, .isActive = false});
    scenery.AddLamp(lamp, {0, 0, 0}, {1, 0.8f, 0.45f}, 1.5f);
    AddScriptComponent(scene.objects, lamp, lampScript, {});
    const ObjectRef gateKeeper = AddScriptComponent(scene.objects, gate, gateScript, {});

    std::vector<ObjectRef> wood;
    for (const Rgb& color : {Rgb{0.75f, 0.3f, 0.25f}, Rgb{0.3f, 0.45f, 0.7f}, Rgb{1, 0.85f, 0.5f}, Rgb{1, 1, 0.95f}})
        wood.push_back(scenery.AddPiece("wood", color));
    AddScriptComponent(scene.objects, square, script,
                       {References("wood", "MeshRenderer", wood),
                        Reference("walk", "RuntimeAnimatorController", AddController(data, scene)),
                        Reference("gate", "Gate", gateKeeper)});
    scenery.AddCamera({-4.6f, 1.8f, kFarAway - 0.6f}, {7, 66, 0})["m_Depth"] = 1.0f; // over the street
}
