#include "GameData/AnimationClip.h"
#include "GameData/AnimatorController.h"
#include "GameData/Avatar.h"
#include "GameData/SceneComponents.h"
#include "Modules/Animation/Animator/Tests/AnimatorSystem.h"
#include "Modules/Animation/Avatar/Avatar.h"
#include "Modules/Animation/Avatar/AvatarBuilder.h"
#include "Modules/Animation/Avatar/AvatarMask.h"
#include "Modules/Animation/Avatar/Tests/People.h"
#include "Modules/Animation/Controller/AnimatorController.h"
#include "Modules/Animation/Controller/AnimatorOverrideController.h"
#include "Modules/Animation/Playables/AnimationLayerMixerPlayable.h"
#include "Modules/Animation/Playables/AnimationMixerPlayable.h"
#include "Modules/Animation/Playables/MotionPlayables.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Sprites/SpriteRenderer.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/StoredObjects.h"

#include <cmath>
#include <functional>
#include <gmock/gmock.h>

namespace
{
std::string s_Trace;
std::function<void(const std::string&)> s_OnCall;

struct AnimatorTest : testing::Test, AnimatorSystem
{
    AnimatorTest()
    {
        scripting_add_internal_call(
            "Game.AnimatorTracer::Call",
            +[](ScriptingObjectPtr, ScriptingStringPtr message)
            {
                const core::string text = ScriptingStringToCppString(message);
                s_Trace += std::string(text.c_str()) + ' ';
                if (s_OnCall)
                    s_OnCall(text.c_str());
            });
        s_Trace.clear();
    }
    ~AnimatorTest() { s_OnCall = nullptr; }

    /// Waves, until it is tired; then it stretches.
    static AnimatorController& MakeController(AnimationClip& wave, AnimationClip& stretch, bool hasScript = false,
                                              bool writesDefaults = true)
    {
        const std::vector<GameData::BlendTreeNode> firstClip = {{.clip = 0}}, secondClip = {{.clip = 1}};
        const GameData::AnimatorTransition toStretch = {.destination = 1,
                                                        .conditions = {{"tired", GameData::AnimatorCondition::kIf}},
                                                        .duration = 0.2F,
                                                        .hasFixedDuration = true};
        GameData::AnimatorControllerDescription description = {
            .name = "Person",
            .parameters = {{"speed", GameData::AnimatorParameter::kFloat, 0.5F},
                           {"tired", GameData::AnimatorParameter::kTrigger, 0}},
            .stateMachines =
                {{.states = {{.name = "Wave", .motions = {firstClip}, .transitions = {toStretch}},
                             {.name = "Stretch", .motions = {secondClip}, .writesDefaults = writesDefaults}}}},
            .layers = {{.asksForGoals = true}},
            .clips = {{wave.GetInstanceID()}, {stretch.GetInstanceID()}}};
        if (hasScript)
        {
            auto* script = CreateEngineObject<MonoBehaviour>();
            script->GetScriptHost().SetScriptFromClass(FindGameClass("Game.StateTracer"));
            description.behaviours = {{"Wave", {{script->GetInstanceID()}}}};
        }
        auto* controller = CreateEngineObject<AnimatorController>();
        ReadStored(*controller, GameData::AnimatorController(description));
        return *controller;
    }

    static Animator& AddPerson()
    {
        HumanDescription description;
        GameObject& person = People::MakePerson(description);
        auto* avatar = CreateEngineObject<Avatar>();
        EXPECT_EQ(BuildAvatar(*avatar, person, description, true), "");
        auto& animator = Add<Animator>(person);
        animator.SetAvatar(avatar);
        return animator;
    }

    void SetTired()
    {
        puppet.ForEachController([](AnimatorControllerPlayable& playable)
                                 { playable.SetBool(GameData::NameID("tired"), true); });
    }
    float GetSpeed()
    {
        float speed = 0;
        puppet.ForEachController([&](AnimatorControllerPlayable& playable)
                                 { playable.GetFloat(GameData::NameID("speed"), speed); });
        return speed;
    }
    /// Gives the object a lamp with a script that tells when it is switched on. The arm waves while the clip does so.
    static AnimationClip& AddLamp(GameObject& object)
    {
        GameObject& lamp = MakeChild(object, "lamp").GetGameObject();
        lamp.SetActive(false);
        AddScript(lamp, "Game.AnimatorTracer");
        AnimationClip& clip = MakeClip("wave", "arm", 0, 2);
        AnimationCurve lit;
        lit.AddKey({0, 0});
        lit.AddKey({0.25F, 1});
        clip.AddFloatCurve(lit, "lamp", &GameObject::GetClassType(), "m_IsActive", {});
        clip.GenerateMuscleClip();
        return clip;
    }
    /// Returns the place of the arm after each frame.
    std::vector<float> GetWay(int frameCount)
    {
        std::vector<float> way;
        for (int i = 0; i < frameCount; ++i)
        {
            RunFrame();
            way.push_back(arm.GetLocalPosition().x);
        }
        return way;
    }

    AnimationPlayableOutput& MakeOutput(Playable& source)
    {
        auto& output = source.GetGraph()->CreateOutput<AnimationPlayableOutput>();
        output.SetTarget(&puppet);
        output.SetSourcePlayable(&source, 0);
        return output;
    }

    GameObject& root = MakeGameObject("puppet", Vector3f::kZero);
    Transform& arm = MakeChild(root, "arm");
    Animator& puppet = Add<Animator>(root);
    CapturedLog log;
};

testing::Matcher<std::vector<float>> Are(const std::vector<float>& values)
{
    return testing::Pointwise(testing::FloatNear(1e-5F), values);
}
} // namespace

TEST_F(AnimatorTest, PlaysClipsOfAnyGraph)
{
    AnimationPlayableOutput& output = MakeOutput(MakePlayable(MakeGraph(), MakeClip("wave", "arm", 0, 2)));
    EXPECT_THAT(GetWay(3), Are({0.2F, 0.4F, 0.6F}));
    output.GetGraph().Destroy();
    EXPECT_THAT(GetWay(1), Are({0.6F}));
    EXPECT_FALSE(puppet.HasBoundPlayables());
}

TEST_F(AnimatorTest, PlaysWhatScriptsMadeToItsEnd)
{
    auto& clip = *CreateEngineObject<AnimationClip>();
    clip.SetLegacy(true); // else scripts can't change it
    AnimationCurve curve;
    curve.AddKey({0, 0, 1});
    curve.AddKey({1.5F, 1.5F, 1});
    clip.SetCurve("arm", &Transform::GetClassType(), {}, "m_LocalPosition.x", &curve);
    auto& clone = *CloneObject(clip);
    for (AnimationClip* played : {&clip, &clone})
    {
        played->SetLegacy(false);
        AnimationPlayableOutput& output = MakeOutput(MakePlayable(MakeGraph(), *played));
        EXPECT_FLOAT_EQ(GetWay(20)[11], 1.2F);
        EXPECT_FLOAT_EQ(arm.GetLocalPosition().x, 1.5F);
        output.GetGraph().Destroy();
    }
}

TEST_F(AnimatorTest, LaysOutputsOverEachOther)
{
    PlayableGraph& graph = MakeGraph();
    AnimationPlayableOutput& over = MakeOutput(MakePlayable(graph, MakeClip("over", "arm", 10, 10)));
    AnimationPlayableOutput& under = MakeOutput(MakePlayable(graph, MakeClip("under", "arm", 4, 4)));
    under.sortingOrder = 99;
    over.SetWeight(0.25F);
    EXPECT_THAT(GetWay(1), Are({5.5F}));
    under.SetTarget(nullptr);
    EXPECT_THAT(GetWay(1), Are({2.5F}));
    over.SetWeight(-0.25F); // faded out, and a little further
    EXPECT_THAT(GetWay(1), Are({0}));
}

TEST_F(AnimatorTest, PlaysClipsThatComeWhileAnotherOutputChanges)
{
    PlayableGraph& graph = MakeGraph();
    AnimationMixerPlayable* mixers[2];
    for (AnimationMixerPlayable*& mixer : mixers)
    {
        mixer = &graph.CreatePlayable<AnimationMixerPlayable>();
        mixer->SetInputCount(1);
        mixer->SetInputWeight(0, 1);
        MakeOutput(*mixer);
    }
    Playable::Connect(&MakePlayable(graph, MakeClip("wave", "arm", 4, 4)), mixers[0], 0, 0);
    EXPECT_THAT(GetWay(1), Are({4}));
    mixers[0]->DisconnectInput(0);
    Playable::Connect(&MakePlayable(graph, MakeClip("kick", "arm", 7, 7)), mixers[1], 0, 0);
    EXPECT_THAT(GetWay(1), Are({7}));
}

/// Clips are laid over what it was like before any of them, however often that changes.
TEST_F(AnimatorTest, HalfAPoseStaysHalfWhenOthersComeAndGo)
{
    MakeChild(root, "leg");
    MakeOutput(MakePlayable(MakeGraph(), MakeClip("raise", "arm", 10, 10))).SetWeight(0.5F);
    EXPECT_THAT(GetWay(1), Are({5}));
    for (int round = 0; round < 3; ++round)
    {
        PlayableGraph& graph = MakeGraph();
        MakeOutput(MakePlayable(graph, MakeClip("kick", "leg", 0, 1)));
        EXPECT_THAT(GetWay(2), Are({5, 5}));
        graph.Destroy();
        EXPECT_THAT(GetWay(2), Are({5, 5}));
    }

    auto& clone = *CloneObject(root);
    AnimationPlayableOutput& output = MakeOutput(MakePlayable(MakeGraph(), MakeClip("raise", "arm", 10, 10)));
    output.SetTarget(clone.GetComponent<Animator>());
    output.SetWeight(0.5F);
    EXPECT_THAT(GetWay(1), Are({5}));
    EXPECT_EQ(clone.GetTransform()->GetChild(0).GetLocalPosition().x, 5) << "not half as far again";

    puppet.Rebind(false);
    EXPECT_THAT(GetWay(1), Are({7.5F})) << "begins with what it shows";
}

/// It also goes back to where it was before anything moved it.
TEST_F(AnimatorTest, GoesBackToWhereItsClipKeepsIt)
{
    MakeChild(root, "leg");
    puppet.SetRuntimeAnimatorController(&MakeController(MakeClip("kick", "leg", 0, 1), MakeClip("rest", "arm", 0, 0)));
    EXPECT_THAT(GetWay(1), Are({0}));
    AnimationPlayableOutput& film = MakeOutput(MakePlayable(MakeGraph(), MakeClip("raise", "arm", 10, 10)));
    EXPECT_THAT(GetWay(1), Are({10}));
    film.SetTarget(nullptr);
    EXPECT_THAT(GetWay(1), Are({0}));
}

TEST_F(AnimatorTest, PlaysWhatOthersPlay)
{
    PlayableGraph& graph = MakeGraph();
    auto& mixer = graph.CreatePlayable<AnimationMixerPlayable>();
    mixer.SetInputCount(1);
    Playable::Connect(&MakePlayable(graph, MakeClip("dance", "arm", 0, 1)), &mixer, 0, 0);
    mixer.SetInputWeight(0, 1);
    mixer.SetOutputCount(2);
    MakeOutput(mixer);
    GameObject& partner = MakeGameObject("partner", Vector3f::kZero);
    const Transform& partnersArm = MakeChild(partner, "arm");
    auto& output = graph.CreateOutput<AnimationPlayableOutput>();
    output.SetTarget(&Add<Animator>(partner));
    output.SetSourcePlayable(&mixer, 1);
    for (const float x : {0.1F, 0.2F, 0.3F})
    {
        EXPECT_THAT(GetWay(1), Are({x}));
        EXPECT_FLOAT_EQ(partnersArm.GetLocalPosition().x, x);
    }
}

TEST_F(AnimatorTest, PlaysWhatIsConnectedLater)
{
    PlayableGraph& graph = MakeGraph();
    auto& mixer = graph.CreatePlayable<AnimationMixerPlayable>();
    mixer.SetInputCount(2);
    Playable::Connect(&MakePlayable(graph, MakeClip("first", "arm", 4, 4)), &mixer, 0, 0);
    mixer.SetInputWeight(0, 1);
    MakeOutput(mixer);
    EXPECT_THAT(GetWay(1), Are({4}));
    Playable::Connect(&MakePlayable(graph, MakeClip("second", "arm", 8, 8)), &mixer, 0, 1);
    mixer.SetInputWeight(0, 0.5F);
    mixer.SetInputWeight(1, 0.5F);
    EXPECT_THAT(GetWay(2), Are({6, 6}));
}

TEST_F(AnimatorTest, BeginsAnewWhenItsClipsHaveChanged)
{
    AnimationClip &wave = MakeClip("wave", "arm", 0, 2), &stretch = MakeClip("stretch", "arm", 10, 10);
    AnimatorController& controller = MakeController(wave, stretch);
    controller.AwakeFromLoad(kAwakeFromFile); // it listens from then on
    puppet.SetRuntimeAnimatorController(&controller);
    const std::function<void()> changes[] = {[&] { wave.SetName("greet"); }, [&] { wave.SetSampleRate(30); },
                                             [&] { DestroyObjectImmediate(&stretch); }};
    for (const auto& change : changes)
    {
        GetWay(2);
        change();
        GetWay(1);
        EXPECT_THAT(GetWay(3), Are({0.2F, 0.4F, 0.6F})) << &change - changes;
    }
}

TEST_F(AnimatorTest, BeginsAnewWheneverWhatItPlaysIsUnloaded)
{
    enum : int32_t
    {
        kWave = 1,
        kWaveHigher,
        kController,
        kOverrides
    };
    const auto wave = [](std::string name, float y)
    {
        return GameData::AnimationClip({.name = name,
                                        .sampleRate = 1,
                                        .movements = {{"arm", GameData::ClipMovement::kPosition, {{0, y}, {2, y}}}}});
    };
    GameData::SerializedFile file;
    const GameData::ObjectRef low = file.Add(wave("wave", 0)), high = file.Add(wave("wave higher", 1));
    const std::vector<GameData::BlendTreeNode> motion = {{.clip = 0}};
    const GameData::ObjectRef controller = file.Add(GameData::AnimatorController(
        {.name = "Person", .stateMachines = {{.states = {{.name = "Wave", .motions = {motion}}}}}, .clips = {low}}));
    file.Add(GameData::AnimatorOverrideController("Tall person", controller, {{low, high}}));
    folder.Write("person", file.Bytes());

    PlayableGraph& graph = MakeGraph();
    const auto playInGraph = [&](int32_t id)
    {
        auto& playable = graph.CreatePlayable<AnimatorControllerPlayable>();
        playable.SetController(GetStoredAsset<RuntimeAnimatorController>("person", id));
        MakeOutput(playable);
    };
    const auto play = [&](int32_t id)
    { puppet.SetRuntimeAnimatorController(GetStoredAsset<RuntimeAnimatorController>("person", id)); };
    const struct
    {
        const char* name;
        std::function<void()> play;
        std::vector<int32_t> unloaded;
    } cases[] = {{"controller", [&] { play(kController); }, {kWave, kController, kWave}},
                 {"overrides", [&] { play(kOverrides); }, {kWaveHigher, kController, kWaveHigher, kOverrides}},
                 {"graph", [&] { play(0), playInGraph(kController); }, {kWave, kController, kWave}}};
    for (const auto& [name, play, unloaded] : cases)
    {
        play();
        GetWay(2);
        for (const int32_t id : unloaded)
            for (int round = 0; round < 2; ++round)
            {
                SCOPED_TRACE(testing::Message() << name << ": " << id << ", " << round);
                UnloadAsset(GetStoredAsset("person", id));
                GetWay(1);
                EXPECT_THAT(GetWay(3), Are({0.2F, 0.4F, 0.6F}));
            }
    }

    graph.Destroy();
    PlayableGraph& clips = MakeGraph();
    MakeOutput(MakePlayable(clips, *GetStoredAsset<AnimationClip>("person", kWave)));
    EXPECT_THAT(GetWay(2), Are({0.2F, 0.4F}));
    UnloadAsset(GetStoredAsset("person", kWave));
    EXPECT_THAT(GetWay(2), Are({0.6F, 0.8F})) << "its graph goes on";
}

TEST_F(AnimatorTest, PlaysAController)
{
    puppet.SetRuntimeAnimatorController(
        &MakeController(MakeClip("wave", "arm", 0, 2), MakeClip("stretch", "arm", 10, 10)));
    EXPECT_THAT(GetWay(2), Are({0.2F, 0.4F}));
    SetTired();
    EXPECT_THAT(GetWay(4), Are({0.6F, 5.4F, 10, 10}));

    puppet.SetEnabled(false);
    EXPECT_THAT(GetWay(1), Are({10}));
    puppet.SetEnabled(true);
    EXPECT_THAT(GetWay(1), Are({10})) << "the state machine went on";
    root.SetActive(false);
    root.SetActive(true);
    EXPECT_THAT(GetWay(1), Are({0.2F})) << "and begins anew";
}

TEST_F(AnimatorTest, OverridesCountAtAnyTimeOfATransition)
{
    AnimationClip &stretch = MakeClip("stretch", "arm", 10, 10), &jump = MakeClip("jump", "arm", 20, 20);
    RuntimeAnimatorController& controller = MakeController(MakeClip("wave", "arm", 0, 2), stretch);
    for (int frame = 0; frame < 6; ++frame)
    {
        auto* overrides = CreateEngineObject<AnimatorOverrideController>();
        overrides->SetController(&controller);
        puppet.SetRuntimeAnimatorController(overrides);
        GetWay(1);
        SetTired();
        GetWay(frame);
        overrides->SetClip(&stretch, &jump, true);
        EXPECT_EQ(GetWay(6).back(), 20) << frame;
        puppet.SetRuntimeAnimatorController(nullptr);
    }
}

/// When no curve drives them, parameters have the values that they were set to, whatever a curve said when clips were
/// bound again.
TEST_F(AnimatorTest, ParametersComeBackFromTheirCurves)
{
    AnimationClip &wave = MakeClip("wave", "arm", 0, 2), &stretch = MakeClip("stretch", "arm", 10, 10);
    AnimationCurve curve;
    curve.AddKey({0, 2});
    wave.AddFloatCurve(curve, "", &Animator::GetClassType(), "speed", {});
    wave.GenerateMuscleClip();
    AnimatorController& controller = MakeController(wave, stretch);
    const std::function<void()> disturbances[] = {
        [] {}, [&] { MakeOutput(MakePlayable(MakeGraph(), stretch)).GetGraph().Destroy(); },
        [&]
        {
            auto* overrides = CreateEngineObject<AnimatorOverrideController>();
            overrides->SetController(&controller);
            puppet.SetRuntimeAnimatorController(overrides);
        }};
    for (const auto& disturb : disturbances)
    {
        puppet.SetRuntimeAnimatorController(&controller);
        GetWay(2);
        EXPECT_EQ(GetSpeed(), 2);
        disturb();
        GetWay(1);
        EXPECT_EQ(GetSpeed(), 2);
        SetTired();
        GetWay(4);
        EXPECT_EQ(GetSpeed(), 0.5F) << &disturb - disturbances;
        puppet.SetRuntimeAnimatorController(nullptr);
    }

    puppet.SetRuntimeAnimatorController(&MakeController(wave, stretch, false, false));
    GetWay(2);
    SetTired();
    GetWay(4);
    EXPECT_EQ(GetSpeed(), 2) << "it stays where states don't write defaults";

    puppet.SetRuntimeAnimatorController(nullptr);
    puppet.SetRuntimeAnimatorController(&MakeController(wave, stretch, false, false));
    puppet.ForEachController(
        [](AnimatorControllerPlayable& playable) {
            playable.GotoState({GameData::NameID("Stretch"), -1, 0, 0, 0, false});
        });
    GetWay(2);
    EXPECT_EQ(GetSpeed(), 0.5F) << "no curve has driven it yet";
}

TEST_F(AnimatorTest, KeepsItsStateWhenItIsToldTo)
{
    puppet.SetKeepAnimatorStateOnDisable(true);
    puppet.SetRuntimeAnimatorController(
        &MakeController(MakeClip("wave", "arm", 0, 2), MakeClip("stretch", "arm", 10, 10)));
    EXPECT_THAT(GetWay(2), Are({0.2F, 0.4F}));
    root.SetActive(false);
    root.SetActive(true);
    EXPECT_THAT(GetWay(1), Are({0.6F}));
    puppet.SetWriteDefaultValuesOnDisable(true);
    root.SetActive(false);
    EXPECT_EQ(arm.GetLocalPosition().x, 0);
}

/// Otherwise they would never lower the arm that the original was just waving.
TEST_F(AnimatorTest, ClonesInTheMidstOfAMovementComeToRestAsTheOriginalDoes)
{
    MakeChild(root, "leg");
    puppet.SetRuntimeAnimatorController(&MakeController(MakeClip("wave", "arm", 1, 2), MakeClip("kick", "leg", 3, 3)));
    GetWay(3);
    Transform& store = *MakeGameObject("Store", {}).GetTransform();
    store.GetGameObject().SetActive(false);
    Object* const clones[] = {CloneObject(root), InstantiateObjectWithParent(root, store, false)};
    store.GetChild(0).SetParent(nullptr); // only now it is switched on
    for (Object* object : clones)
    {
        const auto& clone = static_cast<GameObject&>(*object);
        clone.GetComponent<Animator>()->ForEachController(
            [](AnimatorControllerPlayable& playable) {
                playable.GotoState({GameData::NameID("Stretch"), 0, 0, 0, 0, false});
            });
        GetWay(2);
        EXPECT_EQ(clone.GetTransform()->GetChild(1).GetLocalPosition().x, 3);
        EXPECT_EQ(clone.GetTransform()->GetChild(0).GetLocalPosition().x, 0);
    }
}

TEST_F(AnimatorTest, WhatNobodySeesStandsStill)
{
    puppet.SetRuntimeAnimatorController(
        &MakeController(MakeClip("wave", "arm", 0, 2), MakeClip("stretch", "arm", 10, 10)));
    GetWay(1);
    puppet.SetCullingMode(kAnimatorCullsTransforms); // there is no renderer
    EXPECT_THAT(GetWay(2), Are({0.2F, 0.2F}));
    puppet.SetCullingMode(kAnimatorAlwaysAnimates);
    EXPECT_THAT(GetWay(1), Are({0.8F})) << "it went on";
    puppet.SetCullingMode(kAnimatorCullsCompletely);
    GetWay(3);
    puppet.SetCullingMode(kAnimatorAlwaysAnimates);
    EXPECT_THAT(GetWay(1), Are({1})) << "it stood still";
}

TEST_F(AnimatorTest, MovesForThoseWhoSeeItsNewClothes)
{
    puppet.SetRuntimeAnimatorController(
        &MakeController(MakeClip("wave", "arm", 0, 2), MakeClip("stretch", "arm", 10, 10)));
    auto& coat = Add<MeshRenderer>(MakeChild(root, "coat").GetGameObject());
    puppet.SetCullingMode(kAnimatorCullsCompletely);
    auto& jacket = Add<MeshRenderer>(MakeChild(root, "jacket").GetGameObject());
    DestroyObjectImmediate(&coat.GetGameObject());
    EXPECT_THAT(GetWay(1), Are({0}));
    jacket.InvokeEvent(kObjectBecameVisible);
    EXPECT_THAT(GetWay(1), Are({0.2F}));
}

TEST_F(AnimatorTest, MovesInTheFirstClothesThatItGets)
{
    puppet.SetRuntimeAnimatorController(
        &MakeController(MakeClip("wave", "arm", 0, 2), MakeClip("stretch", "arm", 10, 10)));
    puppet.SetCullingMode(kAnimatorCullsCompletely);
    EXPECT_THAT(GetWay(1), Are({0}));
    Add<MeshRenderer>(MakeChild(root, "coat").GetGameObject()).BecameVisible();
    EXPECT_THAT(GetWay(1), Are({0.2F}));
}

TEST_F(AnimatorTest, MovesInClothesThatAreSeenAlready)
{
    puppet.SetRuntimeAnimatorController(
        &MakeController(MakeClip("wave", "arm", 0, 2), MakeClip("stretch", "arm", 10, 10)));
    puppet.SetCullingMode(kAnimatorCullsCompletely);
    GameObject& rack = MakeGameObject("rack", Vector3f::kZero);
    Add<MeshRenderer>(MakeChild(rack, "coat").GetGameObject()).BecameVisible();
    EXPECT_THAT(GetWay(1), Are({0}));
    rack.GetTransform()->SetParent(root.GetTransform());
    EXPECT_THAT(GetWay(1), Are({0.2F}));
}

TEST_F(AnimatorTest, MovesWhatItGetsBeforeItsFirstFrame)
{
    for (const AnimatorCullingMode mode : {kAnimatorAlwaysAnimates, kAnimatorCullsTransforms, kAnimatorCullsCompletely})
    {
        SCOPED_TRACE(mode);
        GameObject& person = MakeGameObject("person", Vector3f::kZero);
        auto& animator = Add<Animator>(person);
        animator.SetCullingMode(mode);
        animator.SetRuntimeAnimatorController(
            &MakeController(MakeClip("wave", "hat", 1, 1), MakeClip("stretch", "hat", 10, 10)));
        Transform& hat = MakeChild(person, "hat");
        auto& renderer = Add<MeshRenderer>(hat.GetGameObject());
        RunFrame();
        renderer.BecameVisible();
        RunFrame();
        EXPECT_EQ(hat.GetLocalPosition().x, 1);
    }
}

TEST_F(AnimatorTest, IsSeenInItsPoseAtOnce)
{
    for (const AnimatorCullingMode mode : {kAnimatorCullsTransforms, kAnimatorCullsCompletely})
    {
        SCOPED_TRACE(mode);
        puppet.SetRuntimeAnimatorController(
            &MakeController(MakeClip("wave", "arm", 1, 1), MakeClip("stretch", "arm", 10, 10)));
        puppet.SetCullingMode(mode);
        auto& coat = Add<MeshRenderer>(MakeChild(root, "coat").GetGameObject());
        coat.BecameVisible();
        EXPECT_EQ(arm.GetLocalPosition().x, 1) << "a new one";
        coat.BecameInvisible();
        RunFrame();
        puppet.ForEachController(
            [](AnimatorControllerPlayable& playable) {
                playable.GotoState({GameData::NameID("Stretch"), -1, 0, 0, 0, false});
            });
        RunFrame();
        coat.BecameVisible();
        EXPECT_EQ(arm.GetLocalPosition().x, 10) << "it was told to stretch";
        DestroyObjectImmediate(&coat.GetGameObject());
        puppet.SetRuntimeAnimatorController(nullptr);
    }
}

TEST_F(AnimatorTest, LeavesWhatItNoLongerDrivesAsTheStateSays)
{
    Transform& leg = MakeChild(root, "leg");
    for (const bool writesDefaults : {true, false})
    {
        SCOPED_TRACE(writesDefaults);
        leg.SetLocalPosition(Vector3f(5, 0, 0));
        AnimationClip &kick = MakeClip("kick", "leg", 7, 7), &wave = MakeClip("wave", "arm", 1, 1);
        GameData::AnimatorControllerDescription description = {
            .stateMachines = {{.states = {{.name = "Kick", .motions = {{{.clip = 0}}}},
                                          {.name = "Wave", .motions = {{{.clip = 1}}}}}}},
            .clips = {{kick.GetInstanceID()}, {wave.GetInstanceID()}}};
        for (GameData::AnimatorState& state : description.stateMachines[0].states)
            state.writesDefaults = writesDefaults;
        auto* controller = CreateEngineObject<AnimatorController>();
        ReadStored(*controller, GameData::AnimatorController(description));
        puppet.SetRuntimeAnimatorController(controller);
        RunFrame();
        EXPECT_EQ(leg.GetLocalPosition().x, 7);
        puppet.ForEachController(
            [](AnimatorControllerPlayable& playable) {
                playable.GotoState({GameData::NameID("Wave"), 0, 0, 0, 0, false});
            });
        RunFrame();
        RunFrame();
        EXPECT_EQ(arm.GetLocalPosition().x, 1);
        EXPECT_EQ(leg.GetLocalPosition().x, writesDefaults ? 5 : 7);
        puppet.SetRuntimeAnimatorController(nullptr);
    }
}

TEST_F(AnimatorTest, AStateShowsNothingOfTheOneThatItInterrupted)
{
    const GameData::BlendTreeNode blend = {.parameter = "speed", .children = {1, 2}, .thresholds = {0, 1}};
    const GameData::AnimatorControllerDescription description = {
        .parameters = {{"speed", GameData::AnimatorParameter::kFloat, 0.5F}},
        .stateMachines =
            {{.states = {{.name = "Rest", .motions = {{{.clip = 0}}}, .writesDefaults = false},
                         {.name = "Walk", .motions = {{blend, {.clip = 0}, {.clip = 1}}}, .writesDefaults = false}}}},
        .clips = {{MakeClip("rest", "arm", 1, 1).GetInstanceID()}, {MakeClip("run", "arm", 3, 3).GetInstanceID()}}};
    auto* controller = CreateEngineObject<AnimatorController>();
    ReadStored(*controller, GameData::AnimatorController(description));
    puppet.SetRuntimeAnimatorController(controller);
    RunFrame();
    for (const char* state : {"Walk", "Rest"})
    {
        puppet.ForEachController(
            [&](AnimatorControllerPlayable& playable) {
                playable.GotoState({GameData::NameID(state), 0, 0, 0.3F, 0, true});
            });
        RunFrame();
    }
    EXPECT_THAT(GetWay(6).back(), testing::FloatEq(1));
}

/// The one that was interrupted goes on as fast as before, by the animator's own time.
TEST_F(AnimatorTest, WhoIsInterruptedSlidesNoFurtherThanTimePasses)
{
    const GameData::AnimatorControllerDescription description = {
        .stateMachines = {{.states = {{.name = "Step", .motions = {{{.clip = 0}}}},
                                      {.name = "Hit", .motions = {{{.clip = 0}}}},
                                      {.name = "Fall", .motions = {{{.clip = 1}}}}}}},
        .clips = {{MakeClip("step", "", 0, 10).GetInstanceID()}, {MakeClip("fall", "", 0, 0).GetInstanceID()}}};
    auto* controller = CreateEngineObject<AnimatorController>();
    ReadStored(*controller, GameData::AnimatorController(description));
    puppet.SetApplyRootMotion(true);
    puppet.SetRuntimeAnimatorController(controller);
    RunFrame();
    for (const char* state : {"Hit", "Fall"})
    {
        puppet.GetOwnControllerPlayable()->GotoState({GameData::NameID(state), 0, 0, 10, 0, true});
        RunFrame();
    }
    constexpr struct
    {
        float animatorSpeed, playableSpeed;
    } kCases[] = {{0, 1}, {0.5F, 1}, {1, 0}, {1, 0.5F}, {1, 1}};
    for (const auto& [animatorSpeed, playableSpeed] : kCases)
    {
        const float before = root.GetTransform()->GetPosition().x, speed = animatorSpeed * playableSpeed;
        puppet.SetSpeed(animatorSpeed);
        puppet.GetOwnControllerPlayable()->SetSpeed(playableSpeed);
        RunFrame();
        EXPECT_NEAR(root.GetTransform()->GetPosition().x - before, speed, 0.05F * speed);
    }
}

/// As by a script that divides by 0.
TEST_F(AnimatorTest, EndlessSpeedTakesNobodyToNowhere)
{
    const GameData::AnimatorControllerDescription description = {
        .parameters = {{"speed", GameData::AnimatorParameter::kFloat, 1.0F}},
        .stateMachines = {{.states = {{.name = "Step", .motions = {{{.clip = 0}}}, .speedParameter = "speed"}}}},
        .clips = {{MakeClip("step", "", 0, 10).GetInstanceID()}}};
    auto* controller = CreateEngineObject<AnimatorController>();
    ReadStored(*controller, GameData::AnimatorController(description));
    puppet.SetRuntimeAnimatorController(controller);
    for (const bool movesItself : {false, true})
        for (const float speed : {INFINITY, NAN})
        {
            puppet.SetApplyRootMotion(movesItself);
            const auto setAll = [&](float animatorSpeed, float stateSpeed)
            {
                puppet.SetSpeed(animatorSpeed);
                puppet.ForEachController([&](auto& playable)
                                         { playable.SetFloat(GameData::NameID("speed"), stateSpeed); });
                RunFrame();
            };
            setAll(speed, 1);
            setAll(1, speed);
            setAll(1, 1);
            const float before = root.GetTransform()->GetPosition().x;
            RunFrame();
            EXPECT_NEAR(std::abs(root.GetTransform()->GetPosition().x - before), 1, 0.05F) << movesItself << speed;
        }
}

/// As by Play("Climb", 0, way / wholeWay), where there is no way.
TEST_F(AnimatorTest, StatesBeginAndTransitionsEndWhateverTimesScriptsAskFor)
{
    const GameData::AnimatorControllerDescription description = {
        .stateMachines = {{.states = {{.name = "Rest", .motions = {{{.clip = 0}}}},
                                      {.name = "Step", .motions = {{{.clip = 1}}}}}}},
        .clips = {{MakeClip("rest", "", 0, 0).GetInstanceID()}, {MakeClip("step", "", 0, 10).GetInstanceID()}}};
    auto* controller = CreateEngineObject<AnimatorController>();
    ReadStored(*controller, GameData::AnimatorController(description));
    puppet.SetRuntimeAnimatorController(controller);
    for (const float number : {INFINITY, NAN})
        for (const StateRequest& request :
             {StateRequest{.timeOffset = number}, StateRequest{.timeOffset = number, .isInSeconds = true},
              StateRequest{.transitionDuration = number},
              StateRequest{.transitionDuration = 0.1F, .transitionTime = number}})
        {
            puppet.SetRuntimeAnimatorController(nullptr);
            puppet.SetRuntimeAnimatorController(controller);
            RunFrame();
            StateRequest step = request;
            step.state = GameData::NameID("Step");
            puppet.GetOwnControllerPlayable()->GotoState(step);
            for (int i = 0; i < 4; ++i)
                RunFrame();
            const float before = root.GetTransform()->GetPosition().x;
            RunFrame();
            EXPECT_NEAR(std::abs(root.GetTransform()->GetPosition().x - before), 1, 0.05F) << number;
        }
}

/// Whatever happens in them.
TEST_F(AnimatorTest, LayersLeaveTheRootToThoseThatMoveIt)
{
    const std::vector<GameData::BlendTreeNode> go = {{.clip = 0}}, wave = {{.clip = 1}}, stretch = {{.clip = 2}};
    const GameData::AnimatorControllerDescription description = {
        .stateMachines = {{.states = {{.name = "Go", .motions = {go}}}},
                          {.states = {{.name = "Wave", .motions = {wave}}, {.name = "Stretch", .motions = {stretch}}}}},
        .layers = {{.name = "Legs"}, {.name = "Arms", .stateMachine = 1}},
        .clips = {{MakeClip("go", "", 5, 5).GetInstanceID()},
                  {MakeClip("wave", "arm", 1, 1).GetInstanceID()},
                  {MakeClip("stretch", "arm", 3, 3).GetInstanceID()}}};
    auto* controller = CreateEngineObject<AnimatorController>();
    ReadStored(*controller, GameData::AnimatorController(description));
    puppet.SetRuntimeAnimatorController(controller);
    RunFrame();
    for (const char* state : {"Stretch", "Wave", "Stretch"}) // the second fade interrupts the first
    {
        puppet.ForEachController(
            [&](AnimatorControllerPlayable& playable) {
                playable.GotoState({GameData::NameID(state), 1, 0, 0.3F, 0, true});
            });
        RunFrame();
        EXPECT_EQ(root.GetTransform()->GetLocalPosition().x, 5) << state;
    }
}

TEST_F(AnimatorTest, FadesFromNoPoseThatNobodyHasSeen)
{
    const std::vector<GameData::BlendTreeNode> rest = {{.clip = 0}}, wave = {{.clip = 1}}, point = {{.clip = 2}};
    const GameData::AnimatorControllerDescription description = {
        .stateMachines = {{.states = {{.name = "Rest", .motions = {rest}}}},
                          {.states = {{.name = "Wave", .motions = {wave}}, {.name = "Point", .motions = {point}}}}},
        .layers = {{.name = "Body"}, {.name = "Arms", .stateMachine = 1}},
        .clips = {{MakeClip("rest", "arm", 0, 0).GetInstanceID()},
                  {MakeClip("wave", "arm", 1, 1).GetInstanceID()},
                  {MakeClip("point", "arm", 3, 3).GetInstanceID()}}};
    auto* controller = CreateEngineObject<AnimatorController>();
    ReadStored(*controller, GameData::AnimatorController(description));
    puppet.SetRuntimeAnimatorController(controller);
    RunFrame();
    AnimatorControllerPlayable& playable = *puppet.GetOwnControllerPlayable();
    playable.SetLayerWeight(1, 0);
    RunFrame();
    for (const char* state : {"Wave", "Point"}) // the second fade interrupts the first
    {
        playable.GotoState({GameData::NameID(state), 1, 0, 0.5F, 0, true});
        RunFrame();
    }
    playable.SetLayerWeight(1, 1);
    EXPECT_THAT(GetWay(2), Are({3, 3}));
}

TEST_F(AnimatorTest, ScriptsFadeLayersOutBelowZero)
{
    const GameData::AnimatorControllerDescription description = {
        .stateMachines = {{.states = {{.name = "Rest", .motions = {{{.clip = 0}}}}}},
                          {.states = {{.name = "Wave", .motions = {{{.clip = 1}}}}}}},
        .layers = {{.name = "Body"}, {.name = "Arms", .stateMachine = 1}},
        .clips = {{MakeClip("rest", "arm", 0, 0).GetInstanceID()}, {MakeClip("wave", "arm", 1, 1).GetInstanceID()}}};
    auto* controller = CreateEngineObject<AnimatorController>();
    ReadStored(*controller, GameData::AnimatorController(description));
    puppet.SetRuntimeAnimatorController(controller);
    for (const float weight : {1.0F, 0.25F, -0.5F})
    {
        puppet.GetOwnControllerPlayable()->SetLayerWeight(1, weight);
        EXPECT_THAT(GetWay(1), Are({std::max(weight, 0.0F)}));
    }
}

TEST_F(AnimatorTest, TellsScriptsOfStates)
{
    AddScript(root, "Game.AnimatorTracer");
    AnimationClip& wave = MakeClip("wave", "arm", 0, 2);
    AnimationEvent event;
    event.time = 0.25F;
    for (const char* name : {"OnStep", "OnRest"}) // the second is a coroutine
    {
        event.functionName = name;
        event.time += 0.02F;
        wave.AddEvent(event);
    }
    puppet.SetRuntimeAnimatorController(&MakeController(wave, MakeClip("stretch", "arm", 10, 10), true));
    s_Trace.clear();
    GetWay(3);
    SetTired();
    GetWay(4);
    EXPECT_EQ(s_Trace,
              "OnStateEnter OnStateUpdate OnStep OnRest OnStateUpdate OnStateUpdate OnStateUpdate OnStateExit ");
}

/// They remove an explosion once it is over, and ask for that before its first frame.
TEST_F(AnimatorTest, ScriptsLearnInStartHowLongAStateTakes)
{
    const AnimationClip& clip = MakeClip("blast", "arm", 0, 1);
    auto* controller = CreateEngineObject<AnimatorController>();
    ReadStored(*controller,
               GameData::AnimatorController(
                   {.stateMachines = {{.states = {{.name = "Blast", .motions = {{{.clip = 0}}}, .speed = 0.5F}}}},
                    .clips = {{clip.GetInstanceID()}}}));
    puppet.SetRuntimeAnimatorController(controller);
    for (const char* moment : {"before the first frame", "after it"})
    {
        const AnimatorControllerPlayable& playable = *puppet.GetOwnControllerPlayable();
        AnimatorStateInfo info;
        EXPECT_TRUE(playable.GetStateInfo(0, kCurrentState, info));
        EXPECT_EQ(info.length, 2 * clip.GetDuration()) << moment;
        EXPECT_EQ(info.speedMultiplier, 1) << moment;
        dynamic_array<AnimatorClipInfo> clips;
        playable.GetClipInfo(0, true, clips);
        ASSERT_EQ(clips.size(), 1u) << moment;
        EXPECT_EQ(clips[0].clipInstanceID, clip.GetInstanceID()) << moment;
        EXPECT_EQ(clips[0].weight, 1) << moment;
        RunFrame();
    }
}

TEST_F(AnimatorTest, ScriptsSetTheTriggerAgainThatTheyHearOf)
{
    const std::vector<GameData::AnimatorCondition> go = {{"go"}};
    const GameData::AnimatorTransition toFight = {.destination = 30000, .conditions = go};
    auto* script = CreateEngineObject<MonoBehaviour>();
    script->GetScriptHost().SetScriptFromClass(FindGameClass("Game.MachineTracer"));
    auto* controller = CreateEngineObject<AnimatorController>();
    ReadStored(
        *controller,
        GameData::AnimatorController(
            {.parameters = {{"go", GameData::AnimatorParameter::kTrigger, 0}},
             .stateMachines = {{.states = {{.name = "Rest", .transitions = {toFight}},
                                           {.name = "Hit", .transitions = {{.destination = 2, .conditions = go}}},
                                           {.name = "Hit again"}},
                                .selectors = {{.name = "Base Layer.Fight", .choices = {{.destination = 1}}}}}},
             .behaviours = {{"Fight", {{script->GetInstanceID()}}}}}));
    puppet.SetRuntimeAnimatorController(controller);
    const auto setTrigger = [&] { puppet.GetOwnControllerPlayable()->SetBool(GameData::NameID("go"), true); };
    const auto isIn = [&](const char* name)
    {
        AnimatorStateInfo info;
        return puppet.GetOwnControllerPlayable()->GetStateInfo(0, kCurrentState, info) &&
               info.name == int32_t(GameData::NameID(name));
    };
    RunFrame();
    s_OnCall = [&](const std::string&) { setTrigger(); };
    setTrigger();
    RunFrame();
    EXPECT_TRUE(isIn("Hit"));
    RunFrame();
    EXPECT_TRUE(isIn("Hit again"));
}

TEST_F(AnimatorTest, AnEventThatChangesClipsIsHeardOnce)
{
    AddScript(root, "Game.AnimatorTracer");
    AnimationClip &wave = MakeClip("wave", "arm", 0, 2), &stretch = MakeClip("stretch", "arm", 10, 10);
    AnimationEvent event;
    event.functionName = "OnStep";
    event.time = 0.2F; // where a frame ends
    wave.AddEvent(event);
    auto* overrides = CreateEngineObject<AnimatorOverrideController>();
    overrides->SetController(&MakeController(wave, stretch));
    puppet.SetRuntimeAnimatorController(overrides);
    s_Trace.clear();
    s_OnCall = [&](const std::string&) { overrides->SetClip(&stretch, &MakeClip("jump", "arm", 20, 20), true); };
    GetWay(5);
    EXPECT_EQ(s_Trace, "OnStep ");
}

TEST_F(AnimatorTest, FastStatesTellAllEventsOfTheirLastFade)
{
    AnimationClip &beat = MakeClip("beat", "arm", 0, 2), &rest = MakeClip("rest", "arm", 0, 0);
    const_cast<ClipMuscleConstant*>(beat.GetMuscleClip())->m_LoopTime = true;
    for (int i = 0; i < 10; ++i)
    {
        AnimationEvent event;
        event.functionName = "OnStep";
        event.time = 0.05F + 0.1F * float(i);
        beat.AddEvent(event);
    }
    const GameData::AnimatorControllerDescription description = {
        .stateMachines = {{.states = {{.name = "Beat", .motions = {{{.clip = 0}}}, .speed = 3},
                                      {.name = "Rest", .motions = {{{.clip = 1}}}}}}},
        .clips = {{beat.GetInstanceID()}, {rest.GetInstanceID()}}};
    auto* controller = CreateEngineObject<AnimatorController>();
    ReadStored(*controller, GameData::AnimatorController(description));
    const int32_t& count = GetField<int32_t>(AddScript(root, "Game.ClipListener"), "count");
    puppet.SetRuntimeAnimatorController(controller);
    for (int i = 0; i < 3; ++i)
        RunFrame();
    const int32_t before = count;
    puppet.GetOwnControllerPlayable()->GotoState({GameData::NameID("Rest"), 0, 0, 0.25F, 0, true});
    for (int i = 0; i < 5; ++i)
        RunFrame();
    EXPECT_EQ(count - before, 9);
}

TEST_F(AnimatorTest, ShowsOneMeshAfterTheOther)
{
    auto& filter = Add<MeshFilter>(root);
    Mesh *small = CreateEngineObject<Mesh>(), *large = CreateEngineObject<Mesh>();
    auto* grow = CreateEngineObject<AnimationClip>();
    grow->AddPPtrCurve({{0, small}, {0.25F, large}}, "", &MeshFilter::GetClassType(), "m_Mesh", {});
    grow->GenerateMuscleClip();
    MakeOutput(MakePlayable(MakeGraph(), *grow));
    RunFrame();
    EXPECT_EQ(filter.GetSharedMesh(), PPtr<Mesh>(small));
    GetWay(2);
    EXPECT_EQ(filter.GetSharedMesh(), PPtr<Mesh>(large));
}

/// The clips are stored as games ship them, without the curves from which they were made.
TEST_F(AnimatorTest, FiguresSwingAnArmAndBlink)
{
    ExpectStoredAs(*MakeObject<Animator>(), GameData::AsBehaviour(GameData::Animator()));
    SetManagerPtrInContext(kGraphicsSettings, MakeObject<GraphicsSettings>());
    auto& face = Add<SpriteRenderer>(arm.GetGameObject());
    Sprite *open = CreateEngineObject<Sprite>(), *shut = CreateEngineObject<Sprite>();
    auto* blink = CreateEngineObject<AnimationClip>();
    ReadStored(*blink, GameData::AnimationClip(
                           {.name = "blink",
                            .sampleRate = 5,
                            .movements = {{"arm", GameData::ClipMovement::kAngles, {{0, 0, 0}, {0, 0, 50}, {0, 0, 0}}}},
                            .sprites = {{"arm", {{0, {open->GetInstanceID()}}, {0.2F, {shut->GetInstanceID()}}}}},
                            .values = {{.path = "arm",
                                        .classID = SpriteRenderer::kPersistentTypeID,
                                        .property = "m_Color.a",
                                        .samples = {1, 0, 1}}}}));
    MakeOutput(MakePlayable(MakeGraph(), *blink));
    for (const Sprite* sprite : {open, shut, open, shut})
    {
        RunFrame();
        EXPECT_NEAR(arm.GetLocalEulerAngles().z, 25, 0.01F);
        EXPECT_NEAR(face.GetColor().a, 0.5F, 0.001F);
        EXPECT_EQ(face.GetSprite(), PPtr<Sprite>(sprite));
        RunFrame();
    }
}

TEST_F(AnimatorTest, MovesTheWholeObject)
{
    puppet.SetApplyRootMotion(true);
    MakeOutput(MakePlayable(MakeGraph(), MakeClip("walk", "", 0, 2)));
    root.GetTransform()->SetLocalPosition(Vector3f(1, 0, 0));
    std::vector<float> way;
    for (int i = 0; i < 3; ++i)
    {
        RunFrame();
        way.push_back(root.GetTransform()->GetLocalPosition().x);
    }
    EXPECT_THAT(way, Are({1.2F, 1.4F, 1.6F}));
    EXPECT_NEAR(puppet.GetMotion().velocity.x, 2, 1e-4);
}

/// Steps and turns that are states of their own end somewhere within a frame.
TEST_F(AnimatorTest, GoesAllOfEachStepWhateverTheFrameRate)
{
    AnimationClip& step = MakeClip("step", "", 0, 10);
    for (const auto& [exitTime, loops] : {std::pair(1.0F, false), {0.65F, false}, {1.0F, true}, {0.65F, true}})
    {
        const_cast<ClipMuscleConstant&>(*step.GetMuscleClip()).m_LoopTime = loops; // only authors can set it
        GameData::AnimatorControllerDescription description = {
            .stateMachines = {{.states = {{.name = "Left", .motions = {{{.clip = 0}}}},
                                          {.name = "Right", .motions = {{{.clip = 0}}}}}}},
            .clips = {{step.GetInstanceID()}}};
        for (uint32_t i : {0, 1})
            description.stateMachines[0].states[i].transitions = {{.destination = 1 - i, .exitTime = exitTime}};
        auto* controller = CreateEngineObject<AnimatorController>();
        ReadStored(*controller, GameData::AnimatorController(description));
        puppet.SetApplyRootMotion(true);
        puppet.SetRuntimeAnimatorController(controller);
        root.GetTransform()->SetPosition(Vector3f::kZero);
        GetTimeManager().SetCaptureDeltaTime(0.07F);
        for (int frame = 1; frame <= 100; ++frame)
        {
            RunFrame();
            ASSERT_NEAR(root.GetTransform()->GetPosition().x, 0.7F * float(frame), 0.01F) << exitTime << loops;
        }
    }
}

/// Who sits on the horse has a part of his own that moves, but goes nowhere.
TEST_F(AnimatorTest, GoesOnFromWhereAnEventPutsIt)
{
    AddScript(root, "Game.AnimatorTracer");
    AnimationClip& walk = MakeClip("walk", "", 0, 2);
    AnimationEvent event;
    event.functionName = "OnStep";
    event.time = 0.15F;
    walk.AddEvent(event);
    Transform& rider = MakeChild(root, "rider");
    MakeChild(rider.GetGameObject(), "arm");
    auto& riding = Add<Animator>(rider.GetGameObject());
    PlayableGraph& graph = MakeGraph();
    MakeOutput(MakePlayable(graph, walk));
    MakeOutput(MakePlayable(graph, MakeClip("wave", "arm", 0, 2))).SetTarget(&riding);
    for (Animator* animator : {&puppet, &riding})
        animator->SetApplyRootMotion(true);
    s_OnCall = [&](const std::string&) {
        root.GetTransform()->SetPositionAndRotation({10, 0, 0}, Quaternionf(0, 1, 0, 0));
    };
    for (const float place : {0.2F, 9.8F, 9.6F})
    {
        RunFrame();
        EXPECT_NEAR(root.GetTransform()->GetPosition().x, place, 1e-4F);
        EXPECT_NEAR(rider.GetPosition().x, place, 1e-4F);
    }
}

TEST_F(AnimatorTest, MirroredFiguresTurnTheOtherWay)
{
    puppet.SetApplyRootMotion(true);
    auto* clip = CreateEngineObject<AnimationClip>();
    ReadStored(*clip, GameData::AnimationClip(
                          {.name = "turn",
                           .sampleRate = 1,
                           .movements = {{"", GameData::ClipMovement::kAngles, {{0, 0, 0}, {0, 90, 0}}}}}));
    MakeOutput(MakePlayable(MakeGraph(), *clip));
    Transform& transform = *root.GetTransform();
    const auto getTurn = [&]
    {
        const Quaternionf before = transform.GetRotation();
        RunFrame();
        return (Conjugate(before) * transform.GetRotation()).y;
    };
    getTurn();
    const float turn = getTurn();
    EXPECT_GT(turn, 0.01F);
    transform.SetLocalScale({-1, 1, 1});
    EXPECT_NEAR(getTurn(), -turn, 1e-3F);
    EXPECT_LT(puppet.GetMotion().deltaRotation.y, 0);
}

TEST_F(AnimatorTest, MeetsItsTargets)
{
    puppet.SetApplyRootMotion(true);
    puppet.SetRuntimeAnimatorController(&MakeController(MakeClip("walk", "", 0, 2), MakeClip("stretch", "arm", 1, 1)));
    RunFrame();
    const Quaternionf turn = EulerToQuaternion(Vector3f(0, 1, 0));
    puppet.MatchTarget({Vector3f(5, 1, 0), turn, 0, {Vector3f(1, 1, 0), 1}, 0.25F, 0.8F}, false);
    const Transform& transform = *root.GetTransform();
    RunFrame();
    EXPECT_FLOAT_EQ(transform.GetPosition().x, 0.4F);
    EXPECT_TRUE(puppet.GetTargetMatch().IsRunning());
    GetWay(6);
    EXPECT_FALSE(puppet.GetTargetMatch().IsRunning());
    EXPECT_NEAR(transform.GetPosition().x, 5, 1e-4F);
    EXPECT_NEAR(transform.GetPosition().y, 1, 1e-4F);
    EXPECT_NEAR(std::fabs(Dot(transform.GetRotation(), turn)), 1, 1e-4F);
}

TEST_F(AnimatorTest, ForgetsItsTargetWithItsState)
{
    puppet.SetApplyRootMotion(true);
    puppet.SetRuntimeAnimatorController(&MakeController(MakeClip("walk", "", 0, 0), MakeClip("stretch", "arm", 1, 1)));
    RunFrame();
    puppet.MatchTarget({Vector3f(5, 1, 0), Quaternionf::kIdentity, 0, {Vector3f::kOne, 0}, 0.5F, 0.8F}, true);
    ASSERT_TRUE(puppet.GetTargetMatch().IsRunning());
    root.SetActive(false);
    root.SetActive(true);
    puppet.GetOwnControllerPlayable()->GotoState({GameData::NameID("Stretch"), 0, 0, 0, 0, true});
    GetWay(2);
    EXPECT_EQ(root.GetTransform()->GetPosition(), Vector3f::kZero);
}

TEST_F(AnimatorTest, ShowsRecordings)
{
    puppet.SetRuntimeAnimatorController(
        &MakeController(MakeClip("wave", "arm", 0, 2), MakeClip("stretch", "arm", 10, 10)));
    RunFrame();
    EXPECT_EQ(puppet.GetPlaybackTime(), -1);
    puppet.StartRecording(0);
    EXPECT_THAT(GetWay(4), Are({0.4F, 0.6F, 0.8F, 1}));
    puppet.StopRecording();
    EXPECT_THAT(GetWay(2), Are({1.2F, 1.4F}));
    EXPECT_FLOAT_EQ(puppet.GetRecorder().GetStopTime(), 0.3F);

    puppet.StartPlayback();
    for (const float time : {0.2F, 0.05F, 0.3F, 0.0F})
    {
        SCOPED_TRACE(time);
        puppet.SetPlaybackTime(time);
        EXPECT_THAT(GetWay(2), Are({0.4F + 2 * time, 0.4F + 2 * time}));
    }
    puppet.StopRecording();
    EXPECT_THAT(GetWay(2), Are({0.6F, 0.8F})) << "goes on from there";

    puppet.StartPlayback();
    puppet.SetHasTransformHierarchy(false);
    puppet.SetHasTransformHierarchy(true);
    SetTired();
    EXPECT_FLOAT_EQ(GetWay(4).back(), 10) << "bound anew, it plays no recording any more";
}

TEST_F(AnimatorTest, RecordingsOfFastAndSlowFiguresGoOnEvenly)
{
    AnimatorController& controller = MakeController(MakeClip("wave", "arm", 0, 2), MakeClip("stretch", "arm", 10, 10));
    for (const float speed : {0.5F, 2.0F})
    {
        SCOPED_TRACE(speed);
        puppet.SetRuntimeAnimatorController(&controller);
        puppet.SetSpeed(speed);
        puppet.StartRecording(0);
        const float first = GetWay(4)[0];
        puppet.StopRecording();
        puppet.StartPlayback();
        for (const float part : {0.2F, 1.5F, 2.75F}) // of a frame
        {
            puppet.SetPlaybackTime(part * 0.1F * speed);
            EXPECT_THAT(GetWay(1), Are({first + part * 0.2F * speed}));
        }
        puppet.StopRecording();
        puppet.SetRuntimeAnimatorController(nullptr);
    }

    // Rewound slowly, while it records.
    puppet.SetRuntimeAnimatorController(&controller);
    puppet.SetSpeed(1);
    puppet.StartRecording(0);
    const float last = GetWay(5)[4];
    puppet.SetSpeed(-0.3F);
    EXPECT_THAT(GetWay(4), Are({last - 0.06F, last - 0.12F, last - 0.18F, last - 0.24F}));
}

TEST_F(AnimatorTest, RecordingsAreForTheirControllerAlone)
{
    puppet.SetRuntimeAnimatorController(
        &MakeController(MakeClip("wave", "arm", 0, 2), MakeClip("stretch", "arm", 1, 1)));
    RunFrame();
    puppet.StartRecording(0);
    SetTired();
    GetWay(5);
    puppet.StopRecording();

    AnimationClip& nod = MakeClip("nod", "arm", 0, 3);
    auto* small = CreateEngineObject<AnimatorController>();
    ReadStored(*small, GameData::AnimatorController(
                           {.name = "Small",
                            .stateMachines = {{.states = {{.name = "Nod", .motions = {{{.clip = 0}}}}}}},
                            .clips = {{nod.GetInstanceID()}}}));
    puppet.SetRuntimeAnimatorController(small);
    GetWay(2);
    puppet.StartPlayback();
    puppet.SetPlaybackTime(0.4F); // in a state that this one lacks
    EXPECT_THAT(GetWay(1), Are({0.6F}));
}

TEST_F(AnimatorTest, RecordingsShowEachStateAtOnce)
{
    puppet.SetRuntimeAnimatorController(&MakeController(MakeClip("wave", "", 1, 1), MakeClip("stretch", "", 10, 10)));
    RunFrame();
    puppet.StartRecording(0);
    RunFrame();
    SetTired();
    for (int i = 0; i < 4; ++i)
        RunFrame();
    puppet.StopRecording();
    puppet.StartPlayback();
    for (const auto& [time, place] : {std::pair(0.0F, 1.0F), {0.4F, 10.0F}})
    {
        puppet.SetPlaybackTime(time);
        RunFrame();
        EXPECT_FLOAT_EQ(root.GetTransform()->GetLocalPosition().x, place);
    }
}

TEST_F(AnimatorTest, PeopleReachForThings)
{
    Animator& animator = AddPerson();
    animator.GetTransform().SetLocalPosition(Vector3f(3, 0, 1));
    const Transform* head = animator.GetBoneTransform(kHead); // nothing animates it yet
    ASSERT_TRUE(head);
    EXPECT_STREQ(head->GetGameObject().GetName(), "bone Head");

    // Its clip raises an arm.
    auto* clip = CreateEngineObject<AnimationClip>();
    AnimationCurve curve;
    curve.AddKey({0, 0, 1});
    curve.AddKey({1, 1, 1});
    const int32_t muscle = BodyMuscleFromBone(kLeftUpperArm, 2);
    clip->AddFloatCurve(curve, "", &Animator::GetClassType(), GetHumanMuscleName(muscle), {});
    clip->GenerateMuscleClip();
    AnimationClipPlayable& playable = MakePlayable(MakeGraph(), *clip);
    MakeOutput(playable).SetTarget(&animator);
    RunFrame();
    const Transform& hand = *animator.GetBoneTransform(kLeftHand);
    const float before = hand.GetPosition().y;
    GetWay(4);
    EXPECT_GT(hand.GetPosition().y, before + 0.05F);
    EXPECT_TRUE(animator.IsBoneTransform(hand));

    const ScriptingObjectPtr reachingArm = AddScript(animator.GetGameObject(), "Game.ReachingArm");
    const Vector3f shoulder = animator.GetBoneTransform(kLeftUpperArm)->GetPosition();
    const Vector3f target = shoulder + (hand.GetPosition() - shoulder) * 0.7F;
    GetField<Vector3f>(reachingArm, "target") = target;
    RunFrame();
    EXPECT_GT(Magnitude(hand.GetPosition() - target), 0.05F) << "nobody has asked the script";
    playable.playback.playableIK = true;
    RunFrame();
    EXPECT_LT(Magnitude(hand.GetPosition() - target), 1e-3F);

    // Mirrored, it does the same on the other side.
    for (int i = 0; i < 5; ++i) // until it is at rest
        RunFrame();
    constexpr HumanBoneIndex kBones[] = {kHips, kHead, kLeftFoot, kRightFoot, kLeftLowerArm, kRightHand};
    std::vector<Vector3f> places;
    for (const HumanBoneIndex bone : kBones)
        places.push_back(animator.GetBoneTransform(bone)->GetPosition());
    animator.GetTransform().SetLocalScale({-1, 1, 1});
    GetField<Vector3f>(reachingArm, "target") = Vector3f(6 - target.x, target.y, target.z);
    RunFrame();
    EXPECT_LT(Magnitude(hand.GetPosition() - Vector3f(6 - target.x, target.y, target.z)), 1e-3F);
    for (size_t i = 0; i < places.size(); ++i)
    {
        const Vector3f place = animator.GetBoneTransform(kBones[i])->GetPosition();
        EXPECT_LT(Magnitude(place - Vector3f(6 - places[i].x, places[i].y, places[i].z)), 1e-3F) << i;
    }
    // Stout people do, too.
    animator.GetTransform().SetLocalScale({1.4F, 1, 1.2F});
    GetField<Vector3f>(reachingArm, "target") = target;
    RunFrame();
    EXPECT_LT(Magnitude(hand.GetPosition() - target), 1e-3F);
    animator.GetTransform().SetLocalScale(Vector3f::kOne);

    // On a horse, which takes it along by two metres in each frame.
    Animator& horse = Add<Animator>(MakeGameObject("horse", Vector3f::kZero));
    animator.GetTransform().SetParent(&MakeChild(horse.GetGameObject(), "saddle"));
    MakeOutput(MakePlayable(MakeGraph(), MakeClip("gallop", "saddle", 0, 20))).SetTarget(&horse);
    for (const float way : {2, 4})
    {
        GetField<Vector3f>(reachingArm, "target") = target + Vector3f(way, 0, 0);
        RunFrame();
        EXPECT_LT(Magnitude(hand.GetPosition() - target - Vector3f(way, 0, 0)), 1e-3F);
    }
}

/// The clip is stored as games ship it, without the curves from which it was made.
TEST_F(AnimatorTest, PeopleWalkAsFarAsTheyAreTall)
{
    Animator& animator = AddPerson();
    animator.SetApplyRootMotion(true);
    auto* walk = CreateEngineObject<AnimationClip>();
    ReadStored(*walk, GameData::AnimationClip({.name = "walk",
                                               .sampleRate = 1,
                                               .human = {{GameData::kHumanBody + 1, {1, 1}},
                                                         {GameData::kHumanBody + 2, {0, 2}},
                                                         {GameData::kHumanBody + 6, {1, 1}}}}));
    MakeOutput(MakePlayable(MakeGraph(), *walk)).SetTarget(&animator);
    const Transform& hips = *animator.GetBoneTransform(kHips);
    const float height = hips.GetPosition().y;
    const float scale = animator.GetAvatar()->GetAvatarConstant()->m_Human->m_Scale;
    EXPECT_GT(scale, 0.8F);
    RunFrame();
    walk->SetSampleRate(30);
    for (int i = 0; i < 15; ++i) // over the end
        RunFrame();
    EXPECT_NEAR(animator.GetTransform().GetPosition().z, 16 * 0.1F * 2 * scale, 1e-3F);
    EXPECT_NEAR(hips.GetPosition().y, height, 0.1F);
}

/// Cut scenes do this: they take over bit by bit from what a person does on its own.
TEST_F(AnimatorTest, PeopleWalkOnWhileAnotherGraphHasAShare)
{
    Animator& animator = AddPerson();
    animator.SetApplyRootMotion(true);
    const auto makeClip = [](const char* name, float pace, int32_t muscle, float value) -> AnimationClip&
    {
        auto* clip = CreateEngineObject<AnimationClip>();
        ReadStored(*clip, GameData::AnimationClip({.name = name,
                                                   .sampleRate = 1,
                                                   .human = {{GameData::kHumanBody + 1, {1, 1}},
                                                             {GameData::kHumanBody + 2, {0, pace}},
                                                             {GameData::kHumanBody + 6, {1, 1}},
                                                             {GameData::kHumanMuscles + muscle, {value, value}}}}));
        return *clip;
    };
    AnimationClip& walk = makeClip("walk", 1, BodyMuscleFromBone(kLeftUpperLeg, 2), 0.5F);
    AnimationClip& wave = makeClip("wave", 0, BodyMuscleFromBone(kLeftUpperArm, 2), 0.9F);
    MakeOutput(MakePlayable(MakeGraph(), walk)).SetTarget(&animator);
    const Transform &root = animator.GetTransform(), &foot = *animator.GetBoneTransform(kLeftFoot),
                    &hand = *animator.GetBoneTransform(kLeftHand);
    const auto getStep = [&]
    {
        const float before = root.GetPosition().z;
        RunFrame();
        return root.GetPosition().z - before;
    };
    getStep();
    const float pace = getStep();
    EXPECT_GT(pace, 0.08F);

    PlayableGraph& graph = MakeGraph();
    auto& motion = graph.CreatePlayable<AnimationMotionXToDeltaPlayable>();
    motion.isAbsolute = false;
    motion.SetInputCount(1);
    AnimationClipPlayable& sceneClip = MakePlayable(graph, walk);
    sceneClip.SetTime(2.5);
    Playable::Connect(&sceneClip, &motion, 0, 0);
    AnimationPlayableOutput& scene = MakeOutput(motion);
    scene.SetTarget(&animator);
    EXPECT_NEAR(getStep(), pace, 1e-4F) << "it begins in the middle";
    for (const float weight : {0.0F, 0.3F, 0.7F, 1.0F})
    {
        scene.SetWeight(weight);
        EXPECT_NEAR(getStep(), pace, 1e-4F) << weight;
    }

    const auto getPlace = [&](const Transform& part) { return part.GetPosition() - root.GetPosition(); };
    const Vector3f footBefore = getPlace(foot), handBefore = getPlace(hand);
    auto* arms = CreateEngineObject<AvatarMask>();
    for (uint32_t part = 0; part < kMaskBodyPartCount; ++part)
        arms->SetHumanoidBodyPartActive(part, part == kMaskLeftArm);
    auto& layers = graph.CreatePlayable<AnimationLayerMixerPlayable>();
    layers.SetInputCount(1);
    Playable::Connect(&MakePlayable(graph, wave), &layers, 0, 0);
    layers.SetLayerMask(0, *arms);
    scene.SetSourcePlayable(&layers, 0);
    EXPECT_NEAR(getStep(), pace, 1e-4F);
    EXPECT_LT(Magnitude(getPlace(foot) - footBefore), 1e-3F);
    EXPECT_GT(Magnitude(getPlace(hand) - handBefore), 0.1F);
}

/// Added clips count from their first pose, which isn't the same on both sides.
TEST_F(AnimatorTest, PeopleAddMirroredGesturesOnTheOtherSide)
{
    Animator& animator = AddPerson();
    auto* idle = CreateEngineObject<AnimationClip>();
    auto* gesture = CreateEngineObject<AnimationClip>();
    const int32_t muscle = GameData::kHumanMuscles + BodyMuscleFromBone(kLeftUpperArm, 2);
    ReadStored(*idle, GameData::AnimationClip({.sampleRate = 1, .human = {{muscle, {0, 0}}}}));
    ReadStored(*gesture, GameData::AnimationClip({.sampleRate = 1, .human = {{muscle, {0.4F, 0.9F}}}}));
    PlayableGraph& graph = MakeGraph();
    auto& layers = graph.CreatePlayable<AnimationLayerMixerPlayable>();
    layers.SetInputCount(2);
    layers.SetInputWeight(0, 1);
    layers.SetLayerAdditive(1, true);
    Playable::Connect(&MakePlayable(graph, *idle), &layers, 0, 0);
    AnimationClipPlayable& added = MakePlayable(graph, *gesture);
    Playable::Connect(&added, &layers, 0, 1);
    MakeOutput(layers).SetTarget(&animator);

    const auto getHeights = [&](float weight, bool isMirrored)
    {
        layers.SetInputWeight(1, weight);
        added.playback.mirror = isMirrored;
        added.SetTime(0.5);
        RunFrame();
        return std::vector<float>{animator.GetBoneTransform(kLeftHand)->GetPosition().y,
                                  animator.GetBoneTransform(kRightHand)->GetPosition().y};
    };
    const std::vector<float> idleHeights = getHeights(0, false), heights = getHeights(1, false);
    EXPECT_GT(heights[0], idleHeights[0] + 0.01F);
    EXPECT_THAT(heights[1], testing::FloatNear(idleHeights[1], 1e-4F));
    EXPECT_THAT(getHeights(1, true), Are({heights[1], heights[0]}));
}

/// A bone leads them, which clips move with all that hangs on it. In cut scenes the object goes there in its stead.
TEST_F(AnimatorTest, AnimalsGoTheirWayOnce)
{
    auto* avatar = CreateEngineObject<Avatar>();
    ReadStored(*avatar, GameData::Avatar("horse", {{""}, {"arm", 0}}, 1));
    puppet.SetAvatar(avatar);
    auto* trot = CreateEngineObject<AnimationClip>();
    ReadStored(*trot, GameData::AnimationClip(
                          {.name = "trot",
                           .sampleRate = 1,
                           .movements = {{"arm", GameData::ClipMovement::kPosition, {{0, 0, 0}, {2, 0, 0}}}},
                           .human = {{GameData::kHumanBody, {0, 2}}, {GameData::kHumanBody + 6, {1, 1}}}}));
    puppet.SetStabilizeFeet(true); // it has none
    PlayableGraph& plain = MakeGraph();
    MakeOutput(MakePlayable(plain, *trot));
    RunFrame();
    EXPECT_THAT(GetWay(3), Are({0.4F, 0.6F, 0.8F}));
    plain.Destroy();
    for (const bool appliesRootMotion : {true, false})
    {
        root.GetTransform()->SetPosition(Vector3f::kZero);
        puppet.SetApplyRootMotion(appliesRootMotion);
        PlayableGraph& graph = MakeGraph();
        auto& motion = graph.CreatePlayable<AnimationMotionXToDeltaPlayable>();
        motion.isAbsolute = false;
        motion.SetInputCount(1);
        Playable::Connect(&MakePlayable(graph, *trot), &motion, 0, 0);
        MakeOutput(motion);
        RunFrame();
        const float start = root.GetTransform()->GetPosition().x;
        EXPECT_THAT(GetWay(3), Are({0, 0, 0})) << appliesRootMotion;
        EXPECT_NEAR(root.GetTransform()->GetPosition().x - start, 0.6F, 1e-5F) << appliesRootMotion;
        graph.Destroy();
    }
}

/// Some clips move muscles, and don't say where that brings hands and feet.
TEST_F(AnimatorTest, PeopleKnowWhereTheirHandsAndFeetAre)
{
    Animator& animator = AddPerson();
    animator.SetApplyRootMotion(true);
    auto* sit = CreateEngineObject<AnimationClip>();
    ReadStored(*sit, GameData::AnimationClip({.name = "sit",
                                              .sampleRate = 1,
                                              .human = {{GameData::kHumanBody + 1, {1, 1}},
                                                        {GameData::kHumanBody + 6, {1, 1}},
                                                        {GameData::kHumanMuscles, {0.2F, 0.2F}}}}));
    AnimationClipPlayable& playable = MakePlayable(MakeGraph(), *sit);
    MakeOutput(playable).SetTarget(&animator);
    const Transform &foot = *animator.GetBoneTransform(kLeftFoot), &hand = *animator.GetBoneTransform(kLeftHand);
    playable.playback.footIK = false;
    RunFrame();
    const Vector3f before = foot.GetPosition();
    playable.playback.footIK = true; // keeps the feet where the clip has them
    RunFrame();
    EXPECT_LT(Magnitude(foot.GetPosition() - before), 1e-3F);
    animator.SetStabilizeFeet(true);
    const Vector3f way(3, 0, 2); // as on a ship
    animator.GetTransform().SetPosition(way);
    RunFrame();
    EXPECT_LT(Magnitude(foot.GetPosition() - way - before), 1e-3F);
    animator.GetTransform().SetPosition(Vector3f::kZero);

    playable.GetGraph()->Destroy();
    animator.SetRuntimeAnimatorController(&MakeController(*sit, *sit));
    RunFrame();
    const Vector3f ledge = hand.GetPosition() + Vector3f(0.7F, 0.5F, 1.1F);
    animator.MatchTarget({ledge, Quaternionf::kIdentity, 4, {Vector3f(1, 1, 1), 0}, 0.2F, 0.8F}, false);
    for (int i = 0; i < 7; ++i)
        RunFrame();
    EXPECT_FALSE(animator.GetTargetMatch().IsRunning());
    EXPECT_LT(Magnitude(hand.GetPosition() - ledge), 1e-3F);
}

/// It had a say in how the feet stand, and its events were heard.
TEST_F(AnimatorTest, AnOutputThatWeighsNothingIsNotThere)
{
    constexpr int32_t kFoot = GameData::kHumanBody + 7; // the left one
    auto* kick = CreateEngineObject<AnimationClip>();
    ReadStored(*kick, GameData::AnimationClip({.name = "kick",
                                               .sampleRate = 1,
                                               .human = {{GameData::kHumanBody + 1, {1, 1}},
                                                         {GameData::kHumanBody + 6, {1, 1}},
                                                         {kFoot + 1, {0.1F, 0.1F}},
                                                         {kFoot + 2, {0.3F, 0.3F}},
                                                         {kFoot + 6, {1, 1}}}}));
    Animator& animator = AddPerson();
    const int32_t& steps = GetField<int32_t>(AddScript(animator.GetGameObject(), "Game.ClipListener"), "count");
    PlayableGraph& graph = MakeGraph();
    AnimationClipPlayable& playable = MakePlayable(graph, *kick);
    playable.playback.footIK = false;
    MakeOutput(playable).SetTarget(&animator);
    RunFrame();
    const Vector3f foot = animator.GetBoneTransform(kLeftFoot)->GetPosition();

    AnimationEvent step;
    step.functionName = "OnStep";
    step.time = 0.25F;
    AnimationClip& walk = MakeClip("walk", "arm", 0, 1);
    walk.AddEvent(step);
    auto& layers = graph.CreatePlayable<AnimationLayerMixerPlayable>(); // a single one, as tracks of films have
    layers.SetInputCount(1);
    Playable::Connect(&MakePlayable(graph, walk), &layers, 0, 0);
    for (Playable* source : {static_cast<Playable*>(&MakePlayable(graph, walk)), static_cast<Playable*>(&layers)})
    {
        AnimationPlayableOutput& output = MakeOutput(*source);
        output.SetTarget(&animator);
        output.SetWeight(0);
    }
    for (int frame = 0; frame < 5; ++frame)
        RunFrame();
    EXPECT_LT(Magnitude(animator.GetBoneTransform(kLeftFoot)->GetPosition() - foot), 1e-3F);
    EXPECT_EQ(steps, 0);
}

/// Feet that stay where they stand go along with what a script or a ship moves, and with steps on the spot.
TEST_F(AnimatorTest, NobodyLeavesHisFeetBehind)
{
    constexpr int32_t kFoot = GameData::kHumanBody + 7; // the left one, likewise
    auto* swing = CreateEngineObject<AnimationClip>();
    ReadStored(*swing, GameData::AnimationClip({.name = "swing",
                                                .sampleRate = 1,
                                                .human = {{GameData::kHumanBody + 1, {1, 1}},
                                                          {GameData::kHumanBody + 6, {1, 1}},
                                                          {kFoot + 1, {0.1F, 0.1F}},
                                                          {kFoot + 2, {-0.3F, 0.3F}},
                                                          {kFoot + 6, {1, 1}}}}));
    auto* kick = CreateEngineObject<AnimationClip>(); // moves muscles, and doesn't say where that brings the feet
    ReadStored(*kick, GameData::AnimationClip({.name = "kick",
                                               .sampleRate = 1,
                                               .human = {{GameData::kHumanBody + 1, {1, 1}},
                                                         {GameData::kHumanBody + 6, {1, 1}},
                                                         {GameData::kHumanMuscles + 21, {0.2F, 0.8F}}}}));
    struct Case
    {
        AnimationClip* clip;
        float speed;
        float size = 1;
    };
    for (const auto& [clip, speed, size] : {Case{swing, 0}, {swing, 0.05F}, {swing, 5}, {kick, 0}, {swing, 0, 10}})
    {
        const Transform* feet[2];
        Transform* roots[2];
        for (const bool stays : {false, true})
        {
            Animator& animator = AddPerson();
            animator.SetStabilizeFeet(stays);
            AnimationClipPlayable& playable = MakePlayable(MakeGraph(), *clip);
            playable.playback.footIK = true;
            MakeOutput(playable).SetTarget(&animator);
            feet[stays] = animator.GetBoneTransform(kLeftFoot);
            roots[stays] = animator.GetGameObject().GetTransform();
            roots[stays]->SetLocalScale(Vector3f::kOne * size);
        }
        const auto stepTo = [&](float x)
        {
            for (Transform* root : roots)
                root->SetPosition({x, 0, 0});
            RunFrame();
        };
        stepTo(NAN); // as by a script that divides by 0
        for (int i = 0; i < 8; ++i)
        {
            stepTo(0.1F * speed * float(i));
            EXPECT_LT(Magnitude(feet[0]->GetPosition() - feet[1]->GetPosition()), 0.01F * size)
                << clip->GetName() << i << " at " << speed << ", size " << size;
        }
    }
}

/// Whatever a script does in the middle of a frame, the frame ends quietly.
TEST_F(AnimatorTest, SurvivesItsScripts)
{
    const std::function<void(Animator&)> deeds[] = {
        [](Animator& animator) { animator.SetEnabled(false); },
        [](Animator& animator) { animator.Rebind(true); },
        [](Animator& animator) { animator.SetRuntimeAnimatorController(nullptr); },
        [](Animator& animator) { animator.GetGameObject().SetActive(false); },
        [](Animator& animator) { animator.Update(0.1F); },
        [](Animator& animator) { DestroyObjectImmediate(animator.GetRuntimeAnimatorController()); },
        [](Animator& animator) { DestroyObjectImmediate(&animator.GetGameObject()); },
        [](Animator& animator) { animator.ClearInternalControllerPlayable(); },
        [](Animator& animator) { AddComponentByName(animator.GetGameObject(), "RectTransform"); },
    };
    for (const char* moment :
         {"Awake", "OnStateEnter", "OnStateExit", "OnStateUpdate", "OnAnimatorMove", "OnStep", "OnAnimatorIK"})
        for (const auto& deed : deeds)
        {
            const bool isHuman = moment == std::string("OnAnimatorIK");
            GameObject& doll = isHuman ? AddPerson().GetGameObject() : MakeGameObject("doll", Vector3f::kZero);
            MakeChild(doll, "arm");
            AddScript(doll, "Game.AnimatorTracer");
            AddScript(doll, "Game.MoveTracer");
            AnimationClip& wave = MakeClip("wave", "arm", 0, 2);
            AnimationEvent event;
            event.time = 0.15F;
            event.functionName = "OnStep";
            wave.AddEvent(event);
            auto& animator = isHuman ? *doll.GetComponent<Animator>() : Add<Animator>(doll);
            const int32_t id = animator.GetInstanceID();
            bool isDone = false;
            s_OnCall = [&](const std::string& message)
            {
                if (message == moment && !std::exchange(isDone, true))
                    deed(animator);
            };
            animator.SetRuntimeAnimatorController(&MakeController(wave, MakeClip("stretch", "arm", 10, 10), true));
            for (int i = 0; i < 6; ++i)
            {
                if (i == 3 && Object::FindLoaded(id))
                    animator.ForEachController([](AnimatorControllerPlayable& playable)
                                               { playable.SetBool(GameData::NameID("tired"), true); });
                RunFrame();
            }
            s_OnCall = nullptr;
            EXPECT_TRUE(isDone) << moment;
            if (Object* left = Object::FindLoaded(id))
                DestroyObjectImmediate(&static_cast<Animator*>(left)->GetGameObject());
        }
}

TEST_F(AnimatorTest, GoesOnWhenAScriptThatItSwitchesOnChangesIt)
{
    AnimatorController& other = MakeController(MakeClip("fly", "arm", 10, 12), MakeClip("land", "arm", 20, 20));
    const std::pair<std::function<void(Animator&)>, float> deeds[] = {
        {[](Animator& animator) { animator.Rebind(true); }, 0},
        {[&](Animator& animator) { animator.SetRuntimeAnimatorController(&other); }, 10},
        {[](Animator& animator) { AddComponentByName(animator.GetGameObject(), "RectTransform"); }, 0},
    };
    for (const auto& [deed, place] : deeds)
    {
        GameObject& doll = MakeGameObject("doll", Vector3f::kZero);
        const Transform& hand = MakeChild(doll, "arm");
        auto& animator = Add<Animator>(doll);
        int callCount = 0;
        s_OnCall = [&](const std::string&)
        {
            if (callCount++ == 0)
                deed(animator);
        };
        animator.SetRuntimeAnimatorController(&MakeController(AddLamp(doll), MakeClip("stretch", "arm", 10, 10)));
        for (int i = 0; i < 12; ++i)
            RunFrame();
        s_OnCall = nullptr;
        EXPECT_GT(callCount, 0);
        EXPECT_GT(hand.GetLocalPosition().x, place + 1);
    }
}

TEST_F(AnimatorTest, NobodyDestroysItWhileItShowsAPose)
{
    AnimationClip& clip = AddLamp(root);
    s_OnCall = [&](const std::string&) { DestroyObjectImmediate(&root); };
    EXPECT_TRUE(puppet.SampleClip(clip, 0.5F));
    EXPECT_EQ(s_Trace, "OnEnable ");
    EXPECT_FLOAT_EQ(arm.GetLocalPosition().x, 1);
}

struct AnimatorCallsTest : AnimatorTest, testing::WithParamInterface<const char*>
{
};
TEST_P(AnimatorCallsTest, ScriptsSteerAnimators)
{
    puppet.SetRuntimeAnimatorController(
        &MakeController(MakeClip("wave", "arm", 0, 2), MakeClip("stretch", "arm", 10, 10), true));
    // One beside it knows none of its parameters.
    auto* other = CreateEngineObject<AnimatorController>();
    ReadStored(*other, GameData::AnimatorController(
                           {.stateMachines = {{.states = {{.name = "Rest", .motions = {{{.clip = 0}}}}}}},
                            .clips = {{MakeClip("rest", "arm", 0, 0).GetInstanceID()}}}));
    auto& playable = MakeGraph().CreatePlayable<AnimatorControllerPlayable>();
    playable.SetController(other);
    MakeOutput(playable).SetWeight(0);
    RunScript("Game.AnimatorCalls", GetParam());
}
INSTANTIATE_TEST_SUITE_P(, AnimatorCallsTest, testing::Values("CheckParameters", "CheckStates", "CheckPlayables"),
                         [](const auto& info) { return std::string(info.param); });
