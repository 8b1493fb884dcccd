#include "GameData/AnimationClip.h"
#include "GameData/AnimatorController.h"
#include "Modules/Animation/Animator/Tests/StoryPlay.h"
#include "Modules/Animation/Controller/AnimatorController.h"
#include "Modules/Animation/Legacy/Animation.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/CharacterController.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/TransformSync.h"
#include "Modules/Physics2D/Colliders/BoxCollider2D.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Runtime/Modules/RootMotionData.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/Physics2DSystem.h"
#include "Tests/Support/PhysicsSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>
#include <utility>

// What animators move, and the physics, too.

namespace
{
/// A puppet whose limbs are solid.
struct SolidPuppet : Puppet
{
    explicit SolidPuppet(const Play& play) : Puppet(play)
    {
        for (Transform* part : parts)
            if (const core::string_ref name = part->GetName(); name == "arm" || name == "hand" || name == "leg")
            {
                limbs.push_back(&part->GetGameObject());
                AnimatorSystem::Add<BoxCollider>(*limbs.back()).SetSize(Vector3f::kOne * 0.1F);
                AnimatorSystem::Add<Rigidbody>(*limbs.back()).SetIsKinematic(true);
            }
    }

    void SetLimp(bool isLimp) const
    {
        for (const GameObject* limb : limbs)
            if (auto* body = limb->GetComponent<Rigidbody>())
                body->SetIsKinematic(!isLimp);
    }

    std::vector<GameObject*> limbs;
};

/// A change that makes no difference to what one sees.
struct LimbChange
{
    const char* name;
    void (*apply)(GameObject& limb, int choice);
};
const LimbChange kLimbChanges[] = {
    {"is shown between steps, or not",
     [](GameObject& limb, int choice)
     {
         if (auto* body = limb.GetComponent<Rigidbody>())
             body->SetInterpolation(RigidbodyInterpolation(choice % 3));
     }},
    {"is off and on",
     [](GameObject& limb, int)
     {
         const bool wasActive = limb.IsSelfActive();
         limb.SetActive(!wasActive);
         limb.SetActive(wasActive);
     }},
    {"sleeps",
     [](GameObject& limb, int)
     {
         if (auto* body = limb.GetComponent<Rigidbody>())
             body->Sleep();
     }},
    {"is a trigger, or not",
     [](GameObject& limb, int choice) { limb.GetComponent<BoxCollider>()->SetIsTrigger(choice % 2); }},
    {"has no body, or has",
     [](GameObject& limb, int)
     {
         if (auto* body = limb.GetComponent<Rigidbody>())
             DestroyObjectImmediate(body);
         else
             AnimatorSystem::Add<Rigidbody>(limb).SetIsKinematic(true);
     }},
};

struct AnimatedBodiesTest : testing::Test, AnimatorSystem
{
    AnimatedBodiesTest()
    {
        StartPhysics();
        StartPhysics2D();
    }
    ~AnimatedBodiesTest() override
    {
        DestroyAllObjects();
        StopPhysics2D();
        StopPhysics();
    }

    /// Runs the systems of a frame in the player's order. One script has its Update in it, the other one its
    /// FixedUpdate.
    template <class Script, class FixedScript>
    static void RunFrame(Script script, FixedScript fixedScript)
    {
        using System = PlayerLoopSystem;
        const auto run = [](std::initializer_list<System> systems)
        {
            for (const System system : systems)
                g_PlayerLoopStepTable[size_t(system)]();
        };
        GetTimeManager().Update(0);
        run({System::Initialization_DirectorSampleTime, System::EarlyUpdate_PhysicsResetInterpolatedTransformPosition});
        while (GetTimeManager().StepFixedTime())
        {
            run({System::FixedUpdate_DirectorFixedSampleTime});
            fixedScript();
            run({System::FixedUpdate_DirectorFixedUpdate, System::FixedUpdate_LegacyFixedAnimationUpdate,
                 System::FixedUpdate_PhysicsFixedUpdate, System::FixedUpdate_Physics2DFixedUpdate,
                 System::FixedUpdate_DirectorFixedUpdatePostPhysics});
        }
        run({System::PreUpdate_PhysicsUpdate, System::PreUpdate_Physics2DUpdate});
        script();
        run({System::Update_DirectorUpdate, System::PreLateUpdate_DirectorUpdateAnimationBegin,
             System::PreLateUpdate_DirectorUpdateAnimationEnd, System::PreLateUpdate_DirectorDeferredEvaluate,
             System::PreLateUpdate_Physics2DLateUpdate, System::PreLateUpdate_PhysicsLateUpdate});
    }
    template <class Script>
    static void RunFrame(Script script)
    {
        RunFrame(script, [] {});
    }
    static void RunFrame()
    {
        RunFrame([] {});
    }

    static AnimatorController& MakeController(AnimationClip& clip, float speed = 1)
    {
        const_cast<ClipMuscleConstant*>(clip.GetMuscleClip())->m_LoopTime = true;
        auto* controller = CreateEngineObject<AnimatorController>();
        ReadStored(*controller,
                   GameData::AnimatorController(
                       {.stateMachines = {{.states = {{.name = "Go", .motions = {{{.clip = 0}}}, .speed = speed}}}},
                        .clips = {{clip.GetInstanceID()}}}));
        return *controller;
    }
    /// Has no source yet.
    static AnimationPlayableOutput& MakeActor(PlayableGraph& graph, AnimatorUpdateMode mode)
    {
        auto& animator = Add<Animator>(MakeGameObject("actor", Vector3f::kZero));
        animator.SetUpdateMode(mode);
        animator.SetApplyRootMotion(true);
        auto& output = graph.CreateOutput<AnimationPlayableOutput>();
        output.SetTarget(&animator);
        return output;
    }
    /// Goes a metre a second, on and on.
    static Animator& LetGo(GameObject& gameObject, AnimatorUpdateMode mode, const char* part = "")
    {
        auto& animator = Add<Animator>(gameObject);
        animator.SetUpdateMode(mode);
        animator.SetRuntimeAnimatorController(&MakeController(MakeClip("go", part, 0, 1)));
        return animator;
    }

    /// Goes so many metres within a second, by an older animation.
    static void LetGoWithThePhysics(GameObject& gameObject, const char* part, float way)
    {
        auto* clip = CreateEngineObject<AnimationClip>();
        clip->SetLegacy(true);
        AnimationCurve curve;
        curve.AddKey({0, 0, way});
        curve.AddKey({1, way, way});
        clip->SetCurve(part, &Transform::GetClassType(), {}, "m_LocalPosition.x", &curve);
        clip->SetName("go");
        auto& animation = Add<Animation>(gameObject);
        animation.SetAnimatePhysics(true);
        animation.AddClip(*clip, "go");
        animation.Play("go", kStopSameLayer);
    }

    /// Turns by such angles a second, on and on.
    static void LetTurn(GameObject& gameObject, AnimatorUpdateMode mode, const std::array<float, 3>& angles)
    {
        auto* clip = CreateEngineObject<AnimationClip>();
        ReadStored(*clip, GameData::AnimationClip(
                              {.name = "dance",
                               .sampleRate = 1,
                               .movements = {{"", GameData::ClipMovement::kAngles, {{0, 0, 0}, angles}}}}));
        auto& animator = Add<Animator>(gameObject);
        animator.SetUpdateMode(mode);
        animator.SetApplyRootMotion(true);
        animator.SetRuntimeAnimatorController(&MakeController(*clip));
    }

    /// Makes one in 3D and one in 2D, who turn by 90 degrees a second.
    static std::pair<Rigidbody&, Rigidbody2D&> MakeDancers(AnimatorUpdateMode mode, bool isInterpolated)
    {
        GameObject &dancer = MakeGameObject("dancer", Vector3f::kZero),
                   &dancer2D = MakeGameObject("dancer", Vector3f::kZero);
        auto& body = Add<Rigidbody>(dancer);
        body.SetUseGravity(false);
        body.SetInterpolation(isInterpolated ? kInterpolate : kDontInterpolate);
        LetTurn(dancer, mode, {0, 90, 0});
        auto& body2D = Add<Rigidbody2D>(dancer2D);
        body2D.SetGravityScale(0);
        body2D.SetInterpolation(isInterpolated ? kInterpolate2D : kDontInterpolate2D);
        LetTurn(dancer2D, mode, {0, 0, 90});
        return {body, body2D};
    }
    static void ExpectTurned(const Rigidbody& body, const Rigidbody2D& body2D, float degrees)
    {
        const float expected = degrees * kDegreesToRadians;
        const Vector3f front = RotateVectorByQuat(body.GetTransform().GetRotation(), Vector3f::kZAxis);
        EXPECT_NEAR(std::atan2(front.x, front.z), expected, 0.08F);
        const Vector3f right = RotateVectorByQuat(body2D.GetTransform().GetRotation(), Vector3f::kXAxis);
        EXPECT_NEAR(std::atan2(right.y, right.x), expected, 0.08F);
    }

    /// Switches both animators off, so that one of the puppets falls over. It gets up as scripts do it: first, the
    /// limbs go back to where they were.
    static void LetFall(ToldStory& story, const Puppet& calm, const SolidPuppet& solid)
    {
        const int frames = story.Pick(4);
        story.Tell("one is limp for %d frames", frames);
        const StoryPose before(solid);
        for (const Puppet* puppet : {&calm, static_cast<const Puppet*>(&solid)})
            puppet->animator.SetEnabled(false);
        solid.SetLimp(true);
        for (int i = 0; i < frames; ++i)
            RunFrame();
        solid.SetLimp(false);
        before.ApplyTo(solid);
        for (const Puppet* puppet : {&calm, static_cast<const Puppet*>(&solid)})
            puppet->animator.SetEnabled(true);
    }

    CapturedLog log;
};
} // namespace

TEST_F(AnimatedBodiesTest, LiftsCarryWhatStandsOnThem)
{
    GetTimeManager().SetCaptureDeltaTime(0.02F);
    for (const bool isPart : {false, true}) // what is below the animator moves after the physics
        for (const int interpolation : {0, 1, 2})
        {
            SCOPED_TRACE("interpolation " + std::to_string(interpolation) + (isPart ? ", a part" : ""));
            std::vector<GameObject*> machines, crates;
            for (const bool is2D : {false, true})
            {
                machines.push_back(&MakeGameObject("machine", Vector3f::kZero));
                GameObject& lift = isPart ? MakeChild(*machines.back(), "lift").GetGameObject() : *machines.back();
                crates.push_back(&MakeGameObject("crate", {0, 1, 0}));
                if (is2D)
                {
                    Add<BoxCollider2D>(lift).SetSize({3, 1});
                    auto& body = Add<Rigidbody2D>(lift);
                    body.SetBodyType(kKinematicRigidbody);
                    body.SetInterpolation(RigidbodyInterpolation2D(interpolation));
                    Add<BoxCollider2D>(*crates.back());
                    Add<Rigidbody2D>(*crates.back());
                }
                else
                {
                    Add<BoxCollider>(lift).SetSize({3, 1, 3});
                    auto& body = Add<Rigidbody>(lift);
                    body.SetIsKinematic(true);
                    body.SetInterpolation(uint8_t(interpolation));
                    Add<BoxCollider>(*crates.back());
                    Add<Rigidbody>(*crates.back());
                }
                LetGo(*machines.back(), kAnimatorAnimatesPhysics, isPart ? "lift" : "");
            }
            for (int i = 0; i < 45; ++i)
                RunFrame();
            for (const GameObject* crate : crates)
                EXPECT_NEAR(crate->GetTransform()->GetPosition().x, 0.9F, 0.2F);
            for (GameObject* thing : machines)
                DestroyObjectImmediate(thing);
            for (GameObject* thing : crates)
                DestroyObjectImmediate(thing);
        }
}

TEST_F(AnimatedBodiesTest, WalkersStayOnTheGroundAtAnyFrameRate)
{
    Add<BoxCollider>(MakeGameObject("ground", {0, -0.5F, 0})).SetSize({20, 1, 20});
    Add<BoxCollider2D>(MakeGameObject("ground", {0, -0.5F, 0})).SetSize({20, 1});
    for (const float frame : {0.005F, 0.016F, 0.02F})
    {
        GetTimeManager().SetCaptureDeltaTime(frame);
        GameObject &walker = MakeGameObject("walker", {0, 0.5F, 0}), &walker2D = MakeGameObject("walker", {0, 0.5F, 0});
        Add<BoxCollider>(walker);
        Add<Rigidbody>(walker).SetConstraints(kFreezeRotation);
        Add<BoxCollider2D>(walker2D);
        Add<Rigidbody2D>(walker2D);
        for (GameObject* moved : {&walker, &walker2D})
            LetGo(*moved, kAnimatorFollowsFrames).SetApplyRootMotion(true);
        for (float time = 0; time < 2; time += frame)
            RunFrame();
        for (GameObject* moved : {&walker, &walker2D})
        {
            const Vector3f position = moved->GetTransform()->GetPosition();
            EXPECT_NEAR(position.x, 2, 0.1F) << frame;
            EXPECT_NEAR(position.y, 0.5F, 0.05F) << frame;
            DestroyObjectImmediate(moved);
        }
    }
}

/// Bodies turn at once, but their transforms show it only after the next step. Scripts may turn them meanwhile.
TEST_F(AnimatedBodiesTest, DancersTurnAsFastAtAnyFrameRate)
{
    for (const AnimatorUpdateMode mode : {kAnimatorFollowsFrames, kAnimatorAnimatesPhysics})
        for (const int framesInStep : {1, 4})
            for (const bool isInterpolated : {false, true})
            {
                SCOPED_TRACE(
                    core::Format("mode %d, %d frames in a step, %d", mode, framesInStep, isInterpolated).c_str());
                GetTimeManager().SetCaptureDeltaTime(0.02F / float(framesInStep));
                const auto [body, body2D] = MakeDancers(mode, isInterpolated);

                for (int i = 0; i < 20 * framesInStep; ++i)
                    RunFrame();
                const auto turnBack = [&]
                {
                    body.SetRotation(body.GetRotation() * EulerToQuaternion({0, -60 * kDegreesToRadians, 0}));
                    body2D.SetRotation(body2D.GetRotation() - 60);
                };
                RunFrame(turnBack);
                for (int i = 0; i < 20 * framesInStep; ++i)
                    RunFrame();
                ExpectTurned(body, body2D, 0.8F * 90 - 60);
                DestroyObjectImmediate(&body.GetGameObject());
                DestroyObjectImmediate(&body2D.GetGameObject());
            }
}

/// As games do it when somebody begins anew: in the last step, scripts have still turned him, or he has spun.
TEST_F(AnimatedBodiesTest, WhoStopsTurningStandsAsScriptsPlaceHisTransform)
{
    GetTimeManager().SetCaptureDeltaTime(0.02F);
    GameObject &hero = MakeGameObject("hero", Vector3f::kZero), &hero2D = MakeGameObject("hero", Vector3f::kZero);
    auto& body = Add<Rigidbody>(hero);
    auto& body2D = Add<Rigidbody2D>(hero2D);
    body.SetInterpolation(kInterpolate);
    body2D.SetInterpolation(kInterpolate2D);
    body.SetAngularVelocity({0, 0.001F, 0}); // somebody has touched them
    body2D.SetAngularVelocity(0.06F);

    struct Way
    {
        const char* car;
        void (*stop)(Rigidbody&);
        void (*stop2D)(Rigidbody2D&);
        GameObject *car3D = nullptr, *car2D = nullptr;
    };
    Way ways[] = {
        {"stopped", [](auto& car) { car.SetAngularVelocity(Vector3f::kZero); },
         [](auto& car) { car.SetAngularVelocity(0); }},
        {"asleep", [](auto& car) { car.Sleep(); }, [](auto& car) { car.Sleep(); }},
        {"frozen", [](auto& car) { car.SetFreezeRotation(true); }, [](auto& car) { car.SetFreezeRotation(true); }},
        {"fixed", [](auto& car) { car.SetIsKinematic(true); }, [](auto& car) { car.SetBodyType(kStaticRigidbody); }},
    };
    Vector3f place(5, 0, 0);
    for (Way& way : ways)
    {
        way.car3D = &MakeGameObject(way.car, place);
        way.car2D = &MakeGameObject(way.car, place);
        place.x += 5;
        auto& car = Add<Rigidbody>(*way.car3D);
        auto& car2D = Add<Rigidbody2D>(*way.car2D);
        car.SetInterpolation(kInterpolate);
        car2D.SetInterpolation(kInterpolate2D);
        car.SetAngularVelocity({0, 7, 0});
        car2D.SetAngularVelocity(400);
    }

    float angle = 0; // in degrees
    const auto turn = [&]
    {
        angle += 10;
        body.MoveRotation(EulerToQuaternion({0, angle * kDegreesToRadians, 0}));
        body2D.MoveRotation(angle);
    };
    for (int i = 0; i < 5; ++i)
        RunFrame([] {}, turn);
    dynamic_array<GameObject*> placed = {&hero, &hero2D};
    for (const Way& way : ways)
    {
        placed.push_back(way.car3D);
        placed.push_back(way.car2D);
    }
    const auto beginAnew = [&]
    {
        for (const GameObject* each : placed)
            each->GetTransform()->SetRotation(Quaternionf::kIdentity);
        SyncTransforms();
        GetPhysics2DManager()->SyncTransforms();
        for (const Way& way : ways)
        {
            way.stop(*way.car3D->GetComponent<Rigidbody>());
            way.stop2D(*way.car2D->GetComponent<Rigidbody2D>());
        }
    };
    RunFrame(beginAnew, turn);
    for (int i = 0; i < 3; ++i)
        RunFrame();
    for (const GameObject* each : placed)
        EXPECT_GT(each->GetTransform()->GetRotation().w, 0.99999F) << each->GetName();
}

/// One follows the physics, one doesn't. Both have a clip, or a state machine that begins anew half-way.
TEST_F(AnimatedBodiesTest, FilmsMoveAllActorsAtOnePace)
{
    for (const auto& [frame, hasStates] :
         {std::pair(0.007F, false), {0.02F, false}, {0.05F, false}, {0.007F, true}, {0.02F, true}, {0.05F, true}})
    {
        SCOPED_TRACE(std::to_string(frame) + (hasStates ? " with states" : ""));
        GetTimeManager().SetCaptureDeltaTime(frame);
        AnimationClip& clip = MakeClip("go", "", 0, 1);
        AnimationEvent event;
        event.functionName = "OnStep";
        for (event.time = 0.03F; event.time < 0.7F; event.time += 0.1F)
            clip.AddEvent(event);
        PlayableGraph& graph = *PlayableGraph::Create().Get();
        GameObject* actors[2];
        const int32_t* steps[2];
        std::vector<AnimatorControllerPlayable*> machines;
        for (const AnimatorUpdateMode mode : {kAnimatorFollowsFrames, kAnimatorAnimatesPhysics})
        {
            AnimationPlayableOutput& output = MakeActor(graph, mode);
            actors[mode] = &output.GetTarget()->GetGameObject();
            steps[mode] = &GetField<int32_t>(AddScript(*actors[mode], "Game.ClipListener"), "count");
            if (!hasStates)
            {
                output.SetSourcePlayable(&MakePlayable(graph, clip), 0);
                continue;
            }
            machines.push_back(&graph.CreatePlayable<AnimatorControllerPlayable>());
            machines.back()->SetController(&MakeController(clip));
            output.SetSourcePlayable(machines.back(), 0);
        }
        graph.SetTimeUpdateMode(kGameTime);
        graph.Play();
        const auto getPlace = [&](AnimatorUpdateMode mode) { return actors[mode]->GetTransform()->GetPosition().x; };
        for (float time = frame; time < 0.7F; time += frame)
        {
            RunFrame();
            EXPECT_NEAR(getPlace(kAnimatorFollowsFrames), time, hasStates ? frame + 1e-3F : 1e-3F);
            EXPECT_NEAR(getPlace(kAnimatorAnimatesPhysics), time, 0.021F + 2 * frame);
            if (time > 0.36F)
                for (AnimatorControllerPlayable* machine : std::exchange(machines, {}))
                    machine->GotoState({GameData::NameID("Go"), -1, 0, 0, 0, false});
        }
        EXPECT_EQ(*steps[kAnimatorFollowsFrames], 7);
        EXPECT_EQ(*steps[kAnimatorAnimatesPhysics], 7);
        graph.Destroy();
        for (GameObject* actor : actors)
            DestroyObjectImmediate(actor);
    }
}

/// This holds for the actor who follows the physics, too.
TEST_F(AnimatedBodiesTest, ScriptsHoldAndSetBackActorsOfFilms)
{
    GetTimeManager().SetCaptureDeltaTime(0.007F);
    PlayableGraph& graph = *PlayableGraph::Create().Get();
    const Transform* actors[2];
    AnimationClipPlayable* clips[2];
    for (const AnimatorUpdateMode mode : {kAnimatorFollowsFrames, kAnimatorAnimatesPhysics})
    {
        AnimationPlayableOutput& output = MakeActor(graph, mode);
        actors[mode] = output.GetTarget()->GetGameObject().GetTransform();
        clips[mode] = &MakePlayable(graph, MakeClip("go", "", 0, 1));
        output.SetSourcePlayable(clips[mode], 0);
    }
    graph.SetTimeUpdateMode(kGameTime);
    graph.Play();
    const auto setTime = [&](double time)
    {
        for (AnimationClipPlayable* clip : clips)
            clip->SetTime(time);
    };
    for (int frame = 0; frame < 50; ++frame)
        RunFrame();
    for (int frame = 0; frame < 50; ++frame)
    {
        RunFrame([&] { setTime(0.3); });
        for (const Transform* actor : actors)
            EXPECT_NEAR(actor->GetPosition().x, 0.3F, frame < 10 ? 0.1F : 1e-4F) << frame;
    }
    setTime(0);
    setTime(0); // twice: nobody walks back
    for (int frame = 0; frame < 50; ++frame)
        RunFrame();
    for (const Transform* actor : actors)
        EXPECT_NEAR(actor->GetPosition().x, 0.3F + 50 * 0.007F, 0.04F);
}

/// They may also begin to follow it again while the film runs.
TEST_F(AnimatedBodiesTest, ActorsOfFilmsMayCeaseToFollowThePhysics)
{
    GetTimeManager().SetCaptureDeltaTime(0.007F);
    PlayableGraph& graph = *PlayableGraph::Create().Get();
    AnimationPlayableOutput& output = MakeActor(graph, kAnimatorAnimatesPhysics);
    output.SetSourcePlayable(&MakePlayable(graph, MakeClip("go", "", 0, 1)), 0);
    graph.SetTimeUpdateMode(kGameTime);
    RunFrame(); // with all fixed steps that were due
    graph.Play();
    Animator& animator = *output.GetTarget();
    for (int frame = 0; frame < 120; ++frame)
    {
        animator.SetUpdateMode(frame / 30 % 2 ? kAnimatorFollowsFrames : kAnimatorAnimatesPhysics);
        RunFrame();
        EXPECT_NEAR(animator.GetTransform().GetPosition().x, float(frame) * 0.007F, 0.03F);
    }
}

/// Their state is twice as fast as its clip.
TEST_F(AnimatedBodiesTest, ActorsOfFilmsTakeEvenSteps)
{
    GetTimeManager().SetCaptureDeltaTime(0.007F);
    PlayableGraph& graph = *PlayableGraph::Create().Get();
    MakeActor(graph, kAnimatorFollowsFrames);
    AnimationPlayableOutput& output = MakeActor(graph, kAnimatorAnimatesPhysics);
    auto& machine = graph.CreatePlayable<AnimatorControllerPlayable>();
    machine.SetController(&MakeController(MakeClip("go", "", 0, 1), 2));
    output.SetSourcePlayable(&machine, 0);
    graph.SetTimeUpdateMode(kGameTime);
    graph.Play();
    const Transform& actor = output.GetTarget()->GetTransform();
    for (int frame = 0; frame < 60; ++frame)
    {
        const float last = actor.GetPosition().x;
        RunFrame();
        const float step = actor.GetPosition().x - last;
        if (step == 0 || frame < 10)
            continue;
        EXPECT_NEAR(step, 0.04F, 1e-3F) << frame;
    }
    EXPECT_GT(actor.GetPosition().x, 0.5F);
}

/// An animation moves the gun, a script turns its barrel.
TEST_F(AnimatedBodiesTest, BarrelsStayInTheirGuns)
{
    GetTimeManager().SetCaptureDeltaTime(0.007F);
    for (const RigidbodyInterpolation interpolation : {kDontInterpolate, kInterpolate, kExtrapolate})
    {
        GameObject& gun = MakeGameObject("gun", Vector3f::kZero);
        Transform& barrel = MakeChild(gun, "barrel");
        auto& body = Add<Rigidbody>(barrel.GetGameObject());
        body.SetIsKinematic(true);
        body.SetInterpolation(interpolation);
        LetGoWithThePhysics(gun, "", 1);
        for (int i = 0; i < 100; ++i)
        {
            RunFrame([&] { barrel.SetLocalRotation(EulerToQuaternion({0, 0, 0.01F * float(i)})); });
            EXPECT_NEAR(barrel.GetLocalPosition().x, 0, 0.021F) << interpolation << ", frame " << i;
        }
        DestroyObjectImmediate(&gun);
    }
}

TEST_F(AnimatedBodiesTest, PassengersLeaveTheirLuggageAlone)
{
    constexpr float kSpeed = 30;
    GetTimeManager().SetCaptureDeltaTime(0.02F);
    GameObject &train = MakeGameObject("train", Vector3f::kZero), &luggage = MakeGameObject("luggage", {1, 1, 0});
    Add<BoxCollider>(train).SetSize({9, 1, 3});
    Add<Rigidbody>(train).SetIsKinematic(true);
    Add<BoxCollider>(luggage);
    auto& body = Add<Rigidbody>(luggage);
    Transform& passenger = MakeChild(train, "passenger");
    passenger.SetLocalPosition({0, 1.58F, 0});
    Add<CharacterController>(passenger.GetGameObject()).SetRadius(0.3F);
    RunFrame();
    LetGoWithThePhysics(train, "", kSpeed);
    RunFrame();
    body.SetVelocity({kSpeed, 0, 0});
    body.SetPosition(train.GetTransform()->GetPosition() + Vector3f(1, 1, 0));
    for (int i = 0; i < 40; ++i)
        RunFrame();
    EXPECT_NEAR(luggage.GetTransform()->GetPosition().x - train.GetTransform()->GetPosition().x, 1, 0.02F);
}

/// They look like those of a puppet that nobody can touch, also after they have hung as the physics had them.
TEST_F(AnimatedBodiesTest, LimbsAreFeltWhereTheyAreSeen)
{
    GetTimeManager().SetCaptureDeltaTime(0.03F); // one step of the physics, or two
    TellStories({.count = 60, .length = 12},
                [](ToldStory& story) -> std::string
                {
                    if (!story.NextStep())
                        return "";
                    const Play play(story);
                    if (play.feetStand)
                        return "";
                    const Puppet calm(play);
                    const SolidPuppet solid(play);
                    const bool followsPhysics = story.Toss();
                    if (followsPhysics)
                    {
                        story.Tell("they follow the physics");
                        for (const Puppet* puppet : {&calm, static_cast<const Puppet*>(&solid)})
                            puppet->animator.SetUpdateMode(kAnimatorAnimatesPhysics);
                    }
                    RunFrame();
                    while (story.NextStep())
                    {
                        const int choice = story.Pick(1000);
                        switch (story.Pick(4))
                        {
                        case 0:
                            story.Tell("cross-fade %d", choice);
                            for (const Puppet* puppet : {&calm, static_cast<const Puppet*>(&solid)})
                                puppet->GetPlayable().GotoState(
                                    {GameData::NameID(Play::kStates[choice % 4]), -1, 0, 0.1F, 0, true});
                            break;
                        case 1:
                            LetFall(story, calm, solid);
                            break;
                        default:
                        {
                            GameObject& limb = *solid.limbs[size_t(choice) % solid.limbs.size()];
                            const LimbChange& change = story.Pick(kLimbChanges);
                            if (followsPhysics && change.apply == kLimbChanges[0].apply)
                                break; // then one sees them elsewhere, on purpose
                            story.Tell("one's %s %s (%d)", limb.GetName(), change.name, choice);
                            change.apply(limb, choice);
                        }
                        }
                        for (int frames = story.Pick(3); frames >= 0; --frames)
                        {
                            RunFrame();
                            if (const std::string difference = Pose(calm).Compare(Pose(solid)); !difference.empty())
                                return difference;
                        }
                    }
                    // Those that follow the physics are there with its next step.
                    PhysicsSystem::Step();
                    for (const GameObject* limb : solid.limbs)
                    {
                        const Vector3f seen = limb->GetTransform()->GetPosition(),
                                       felt = limb->GetComponent<BoxCollider>()->GetBounds().m_Center;
                        if (limb->IsActive() && Magnitude(seen - felt) > 1e-3F)
                            return std::string(limb->GetName()) + " isn't where it is seen";
                    }
                    return "";
                });
}

TEST_F(AnimatedBodiesTest, CharactersWalkOnFromWhereAScriptPutsThem)
{
    for (const AnimatorUpdateMode mode : {kAnimatorFollowsFrames, kAnimatorAnimatesPhysics})
    {
        GetTimeManager().SetCaptureDeltaTime(0.02F);
        GameObject& hero = MakeGameObject("hero", Vector3f::kZero);
        Add<CharacterController>(hero);
        LetGo(hero, mode).SetApplyRootMotion(true);
        RunFrame();
        RunFrame([&] { hero.GetTransform()->SetPosition({10, 0, 0}); });
        EXPECT_NEAR(hero.GetTransform()->GetPosition().x, 10, 0.05F) << mode;
        DestroyObjectImmediate(&hero);
    }
}

TEST_F(AnimatedBodiesTest, CharactersTurnRoundAtWalls)
{
    GetTimeManager().SetCaptureDeltaTime(0.02F);
    Add<BoxCollider>(MakeGameObject("wall", {1.5F, 0, 0})).SetSize({1, 10, 10});
    GameObject& sentry = MakeGameObject("sentry", Vector3f::kZero);
    Add<CharacterController>(sentry);
    AddScript(sentry, "Game.Sentry");
    LetGo(sentry, kAnimatorFollowsFrames).SetApplyRootMotion(true);
    for (int i = 0; i < 100; ++i)
        RunFrame();
    EXPECT_LT(sentry.GetTransform()->GetPosition().x, -0.5F);
}

/// A script that turns a character round at a hit takes nothing from what the animation turns.
TEST_F(AnimatedBodiesTest, CharactersTurnByTheirAnimationAndByAScript)
{
    GetTimeManager().SetCaptureDeltaTime(0.02F);
    GetTimeManager().Update(0);
    Add<BoxCollider>(MakeGameObject("floor", {0, -0.5F, 0})).SetSize({9, 1, 9});
    GameObject& hero = MakeGameObject("hero", {0, 1.1F, 0});
    Add<CharacterController>(hero);
    const auto turn = [&]
    {
        const Quaternionf step = EulerToQuaternion({0, 0.5F, 0});
        RootMotionData motion = {.deltaPosition = {0, -1, 0},
                                 .targetRotation = hero.GetTransform()->GetRotation() * step};
        hero.SendMessage(kOnAnimatorMoveBuiltin, MessageArgument(&motion));
        return RotateVectorByQuat(hero.GetTransform()->GetRotation(), Vector3f::kZAxis).x;
    };
    EXPECT_NEAR(turn(), std::sin(0.5F), 1e-3F);
    AddScript(hero, "Game.Sentry"); // looks back at each hit
    EXPECT_NEAR(turn(), -std::sin(0.5F), 1e-3F);
}

/// This holds even if the limb is animated in the same step.
TEST_F(AnimatedBodiesTest, LimbsJumpWithWhomAScriptPutsElsewhere)
{
    constexpr Vector3f kPlace(10, 0, 0);
    for (const int stepsInFrame : {1, 2})
        for (const bool is2D : {false, true})
            for (const char* way : {"by root motion", "by its limbs", "by an older animation"})
            {
                SCOPED_TRACE(std::string(way) + (is2D ? " in 2D, " : ", ") + std::to_string(stepsInFrame));
                GetTimeManager().SetCaptureDeltaTime(0.02F * float(stepsInFrame));
                GameObject& figure = MakeGameObject("figure", Vector3f::kZero);
                Transform& arm = MakeChild(figure, "arm");
                if (is2D)
                {
                    auto& body = Add<Rigidbody2D>(arm.GetGameObject());
                    body.SetBodyType(kKinematicRigidbody);
                    body.SetInterpolation(kInterpolate2D);
                }
                else
                {
                    auto& body = Add<Rigidbody>(arm.GetGameObject());
                    body.SetIsKinematic(true);
                    body.SetInterpolation(kInterpolate);
                }
                if (way == std::string("by an older animation"))
                {
                    LetGoWithThePhysics(figure, "arm", 0.1F);
                }
                else
                {
                    const bool movesRoot = way == std::string("by root motion");
                    auto& animator = Add<Animator>(figure);
                    animator.SetUpdateMode(kAnimatorAnimatesPhysics);
                    animator.SetApplyRootMotion(movesRoot);
                    animator.SetRuntimeAnimatorController(
                        &MakeController(MakeClip("go", movesRoot ? "" : "arm", 0, 0.1F)));
                }
                for (int i = 0; i < 5; ++i)
                    RunFrame();
                int step = 0;
                const auto jump = [&]
                {
                    if (++step == stepsInFrame)
                        figure.GetTransform()->SetPosition(kPlace);
                };
                RunFrame([] {}, jump);
                EXPECT_NEAR(arm.GetPosition().x, kPlace.x, 0.1F);
                DestroyObjectImmediate(&figure);
            }
}

namespace
{
/// Whatever moves, each in a way of its own: at a metre a second, or less.
struct Traffic
{
    Traffic()
    {
        const auto add = [&](const char* name, const Vector3f& position) -> GameObject&
        { return *things.emplace_back(&AnimatorSystem::MakeGameObject(name, position)); };
        AnimatorSystem::Add<BoxCollider>(add("ground", {0, -0.5F, 0})).SetSize({90, 1, 90});
        AnimatorSystem::Add<BoxCollider2D>(add("ground", {0, -0.5F, 0})).SetSize({90, 1});
        ship = add("ship", Vector3f::kZero).GetTransform();
        lift = add("lift", {0, 9, 5}).GetTransform();
        AnimatorSystem::Add<BoxCollider>(lift->GetGameObject()).SetSize({30, 1, 2});
        AnimatorSystem::Add<Rigidbody>(lift->GetGameObject()).SetIsKinematic(true);
        hero = &AnimatorSystem::Add<CharacterController>(add("hero", {0, 10.58F, 5}));

        const auto addBody = [&](const char* name, const Vector3f& position, bool is2D, bool isKinematic)
        {
            GameObject& walker = add(name, position);
            if (is2D)
            {
                AnimatorSystem::Add<BoxCollider2D>(walker);
                auto& body = AnimatorSystem::Add<Rigidbody2D>(walker);
                body.SetBodyType(isKinematic ? kKinematicRigidbody : kDynamicRigidbody);
                body.SetConstraints(kFreezeRotation2D);
            }
            else
            {
                AnimatorSystem::Add<BoxCollider>(walker);
                auto& body = AnimatorSystem::Add<Rigidbody>(walker);
                body.SetIsKinematic(isKinematic);
                body.SetConstraints(kFreezeRotation);
            }
            if (isKinematic)
                walker.GetTransform()->SetParent(ship);
            walkers.push_back(&AnimatedBodiesTest::LetGo(walker, kAnimatorFollowsFrames));
            walkers.back()->SetApplyRootMotion(true);
        };
        for (const bool is2D : {false, true})
        {
            addBody("walker", {0, 0.5F, -5}, is2D, false);
            addBody("sailor", {0, 5, -10}, is2D, true);
        }
    }
    ~Traffic()
    {
        for (size_t i = things.size(); i-- > 0;) // the ship after its sailors
            DestroyObjectImmediate(things[i]);
        GetTimeManager().SetTimeScale(1);
        GetTimeManager().SetFixedDeltaTime(0.02F);
        GetPhysicsManager().SetSimulationMode(kSimulateInFixedUpdate);
        GetPhysics2DSettings()->SetSimulationMode(kSimulate2DInFixedUpdate);
    }

    /// Does what scripts do in each frame.
    void Update() const
    {
        const float time = GetTimeManager().GetDeltaTime();
        ship->SetPosition(ship->GetPosition() + Vector3f(0, 0, shipSpeed * time));
        lift->SetPosition(lift->GetPosition() + Vector3f(0, liftSpeed * time, 0));
        hero->SimpleMove({heroSpeed, 0, 0});
    }

    std::vector<GameObject*> things;
    std::vector<Animator*> walkers;
    Transform *ship, *lift;
    CharacterController* hero;
    float shipSpeed = 0, liftSpeed = 0, heroSpeed = 0;
};

const struct TrafficChange
{
    const char* name;
    void (*apply)(Traffic& traffic, int choice);
} kTrafficChanges[] = {
    {"the ship sails", [](Traffic& t, int choice) { t.shipSpeed = 0.5F * float(choice % 3 - 1); }},
    {"the lift moves", [](Traffic& t, int choice) { t.liftSpeed = 0.5F * float(choice % 3 - 1); }},
    {"the hero walks", [](Traffic& t, int choice) { t.heroSpeed = 0.5F * float(choice % 3 - 1); }},
    {"a walker stops, or goes on",
     [](Traffic& t, int choice) { t.walkers[size_t(choice) % t.walkers.size()]->SetSpeed(float(choice / 4 % 2)); }},
    {"a walker follows the physics, or frames",
     [](Traffic& t, int choice)
     {
         t.walkers[size_t(choice) % t.walkers.size()]->SetUpdateMode(choice / 4 % 2 ? kAnimatorAnimatesPhysics
                                                                                    : kAnimatorFollowsFrames);
     }},
    {"the walkers are shown between steps, or not",
     [](Traffic& t, int choice)
     {
         t.walkers[0]->GetGameObject().GetComponent<Rigidbody>()->SetInterpolation(choice % 3);
         t.walkers[2]->GetGameObject().GetComponent<Rigidbody2D>()->SetInterpolation(
             RigidbodyInterpolation2D(choice % 3));
     }},
    {"time passes faster, or slower",
     [](Traffic&, int choice) { GetTimeManager().SetTimeScale(0.5F * float(choice % 3)); }},
    {"steps take longer, or shorter",
     [](Traffic&, int choice) { GetTimeManager().SetFixedDeltaTime(choice % 2 ? 0.01F : 0.02F); }},
    {"the physics follows frames, or its own steps",
     [](Traffic&, int choice)
     {
         GetPhysicsManager().SetSimulationMode(choice % 2 ? kSimulateInUpdate : kSimulateInFixedUpdate);
         GetPhysics2DSettings()->SetSimulationMode(choice % 2 ? kSimulate2DInUpdate : kSimulate2DInFixedUpdate);
     }},
};
} // namespace

/// However long frames are.
TEST_F(AnimatedBodiesTest, AllMoveByTheClock)
{
    struct Event
    {
        const TrafficChange* change;
        int choice;
    };
    const auto play = [](const std::vector<Event>& events, float frame)
    {
        constexpr float kPause = 0.3F;
        GetTimeManager().SetCaptureDeltaTime(frame);
        Traffic traffic;
        std::vector<Vector3f> places;
        for (const Event& event : events)
        {
            event.change->apply(traffic, event.choice);
            for (int i = 0; i < int(kPause / frame + 0.5F); ++i)
                RunFrame([&] { traffic.Update(); });
            for (const GameObject* thing : traffic.things)
                places.push_back(thing->GetTransform()->GetPosition());
        }
        return places;
    };
    RunFrame(); // both clocks begin
    TellStories({.count = 40, .length = 10},
                [&](ToldStory& story) -> std::string
                {
                    if (!story.NextStep())
                        return "";
                    const float frame = story.Pick({0.005F, 0.0075F, 0.0125F, 0.03F});
                    story.Tell("frames of %g s", frame);
                    std::vector<Event> events;
                    while (story.NextStep())
                    {
                        events.push_back({&story.Pick(kTrafficChanges), story.Pick(12)});
                        story.Tell("%s (%d)", events.back().change->name, events.back().choice);
                    }
                    const std::vector<Vector3f> expected = play(events, 0.02F), places = play(events, frame);
                    const size_t count = events.empty() ? 1 : places.size() / events.size();
                    for (size_t i = 0; i < places.size(); ++i)
                    {
                        const Vector3f &a = places[i], &b = expected[i];
                        const size_t event = i / count + 1;
                        if (!(Magnitude(a - b) < 0.05F * float(event + 1))) // each begins a frame sooner or later
                            return core::Format("thing %zu is at %.2f %.2f %.2f after event %zu, not %.2f %.2f %.2f",
                                                i % count, a.x, a.y, a.z, event, b.x, b.y, b.z)
                                .c_str();
                    }
                    return "";
                });
}
