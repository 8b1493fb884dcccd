/*
 * Runs scripted animation jobs on small scenes and compares where the transforms end up after a
 * frame. The native side builds the objects, the methods of Game.AnimationJobs set up the graphs
 * and jobs, and RunFrame lets them take effect. Checks that a script makes itself show up as log
 * text, which is why the tests compare the captured log with an empty string.
 */
#include "Modules/Animation/Animator/Tests/AnimatorSystem.h"
#include "Modules/Animation/Avatar/Avatar.h"
#include "Modules/Animation/Avatar/AvatarBuilder.h"
#include "Modules/Animation/Avatar/Tests/People.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Mono/MonoScriptManager.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/JobThreads.h"

#include <gmock/gmock.h>

namespace
{
// Builds a chain of root, arm and hand, with the arm at the root and the hand one unit along x
// from it. The objects come from member initializers, so they exist before the constructor's body
// places them.
struct AnimationStreamTest : testing::Test, AnimatorSystem
{
    AnimationStreamTest()
    {
        hand.SetLocalPosition(Vector3f(1, 0, 0));
        root.GetTransform()->SetLocalPosition(Vector3f(10, 0, 0));
        GetMonoScriptManager().CreateMonoScriptForClass(FindGameClass("Game.Glowing"));
    }
    // Runs before the members are destroyed, so `log` can still be read. A test that expects a
    // message has to take it out itself, or it fails here.
    ~AnimationStreamTest() override { EXPECT_EQ(log.TakeText(), ""); }

    static void Run(const char* method) { RunScript("Game.AnimationJobs", method); }

    GameObject& root = MakeGameObject("puppet", Vector3f::kZero);
    Transform& arm = MakeChild(root, "arm");
    Transform& hand = MakeChild(arm.GetGameObject(), "hand");
    GameObject& target = MakeGameObject("target", Vector3f(5, 6, 7));
    Animator& puppet = Add<Animator>(root);
    CapturedLog log;
};
} // namespace

TEST_F(AnimationStreamTest, JobsMoveTransforms)
{
    root.GetTransform()->SetParent(MakeGameObject("stage", Vector3f(9, 0, 0)).GetTransform());
    Run("MoveTransforms");
    RunFrame();
    EXPECT_EQ(arm.GetPosition(), Vector3f(10, 2, 0));
    EXPECT_LT(Magnitude(hand.GetPosition() - Vector3f(5, 6, 7)), 1e-4F);
    DestroyObjectImmediate(&target);
    RunFrame();
    // One unit from the arm at (10, 2, 0), which is the length of the hand's local offset (1, 0,
    // 0); without a target that offset counts again.
    EXPECT_LT(Magnitude(hand.GetPosition() - Vector3f(9, 2, 0)), 1e-4F) << "where it was, as the arm sees it";
}

TEST_F(AnimationStreamTest, JobsHandOnProperties)
{
    Run("HandOnProperties");
    // Taking the text also empties the log, so this expected message doesn't fail the destructor's
    // check.
    EXPECT_THAT(log.TakeText(), testing::HasSubstr("Animation binding 'wish' already exists"));
    RunFrame();
    RunFrame();
    Run("CheckWhatIsLeft");
}

TEST_F(AnimationStreamTest, JobsMixTheirInputs)
{
    const auto clips = reinterpret_cast<ScriptingArrayPtr>(RunScript("Game.AnimationJobs", "GetClips"));
    // The script's array is filled from here, so both clips have to be in place before MixInputs
    // runs.
    SetScriptingArrayElement(clips, 0, GetOrCreateScriptingWrapper(&MakeClip("first", "arm", 4, 4)));
    SetScriptingArrayElement(clips, 1, GetOrCreateScriptingWrapper(&MakeClip("second", "arm", 0, 10)));
    Run("MixInputs");
    RunFrame();
    RunFrame();
    EXPECT_FLOAT_EQ(arm.GetLocalPosition().x, 4);
    EXPECT_FLOAT_EQ(hand.GetLocalPosition().x, 2);
}

TEST_F(AnimationStreamTest, JobsMixTheMotionOfTheirInputs)
{
    Run("MixMotion");
    RunFrame();
    RunFrame();
    // The root starts at (10, 0, 0), so the motion expected from the mix is (0.2, 0.4, 0).
    EXPECT_LT(Magnitude(root.GetTransform()->GetPosition() - Vector3f(10.2F, 0.4F, 0)), 1e-4F);
}

TEST_F(AnimationStreamTest, JobsMoveHumansThatClipsMoveToo)
{
    HumanDescription description;
    GameObject& person = People::MakePerson(description);
    auto* avatar = CreateEngineObject<Avatar>();
    ASSERT_EQ(BuildAvatar(*avatar, person, description, true), "");
    // Away from the origin and turned, so that mixing up local and world space would change the
    // results.
    person.GetTransform()->SetLocalPosition(Vector3f(3, 0, 1));
    person.GetTransform()->SetLocalRotation(EulerToQuaternion(Vector3f(0, 1, 0)));
    auto& animator = Add<Animator>(person);
    animator.SetAvatar(avatar);

    auto* clip = CreateEngineObject<AnimationClip>();
    for (const char* attribute : {"RootT.y", "RootQ.w", "Left Arm Down-Up"})
    {
        AnimationCurve curve;
        // A single key makes the curve constant: the value is 1 at any time, so the frame's length
        // doesn't matter.
        curve.AddKey({0, 1});
        clip->AddFloatCurve(curve, "", &Animator::GetClassType(), attribute, {});
    }
    // Has to follow the loop, since it works from the curves added there.
    clip->GenerateMuscleClip();
    PlayableGraph& graph = MakeGraph();
    auto& output = graph.CreateOutput<AnimationPlayableOutput>();
    output.SetTarget(&animator);
    output.SetSourcePlayable(&MakePlayable(graph, *clip), 0);
    RunFrame();
    // The pose from the clip alone, taken before the job exists, is what the later checks measure
    // against.
    const Vector3f hips = animator.GetBoneTransform(kHips)->GetPosition();
    EXPECT_GT(hips.y, 0.5F);

    target.GetTransform()->SetLocalPosition(hips + Vector3f(0, 0.75F, 0));
    Run("Reach");
    RunFrame();
    // The job is expected to lift the hips by 0.25. The target lies 0.75 above their old place, so
    // the hand ends 0.5 above the new one.
    EXPECT_LT(Magnitude(animator.GetBoneTransform(kHips)->GetPosition() - hips - Vector3f(0, 0.25F, 0)), 0.01F);
    EXPECT_LT(Magnitude(animator.GetBoneTransform(kLeftHand)->GetPosition() - target.GetTransform()->GetPosition()),
              0.02F);
}

/// Types of jobs belong to the job system that they were first used in: nothing else here has these threads.
struct AnimationJobThreadsTest : testing::Test, JobThreads, AnimatorSystem
{
    CapturedLog log;
};

TEST_F(AnimationJobThreadsTest, JobsOfManyAnimatorsRunAtOnce)
{
    GetMonoScriptManager().CreateMonoScriptForClass(FindGameClass("Game.FrameCounter"));
    MakeGameObject("target", Vector3f(5, 6, 7));
    RunScript("Game.AnimationJobs", "MoveCrowd");
    // Repeats the frame and checks after each, as a clash between threads need not show in the
    // first one.
    for (int i = 0; i < 20; ++i)
    {
        RunFrame();
        RunScript("Game.AnimationJobs", "CheckCrowd");
    }
    EXPECT_EQ(log.TakeText(), "");
}
