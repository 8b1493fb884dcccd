/*
 * Plays script-written animation jobs through playable graphs and checks what they read from and
 * write to animation streams. A test function binds handles for an animator, stores them in a job,
 * hands the job to a playable and starts the graph; the job's callbacks run later, when the graph
 * is evaluated, with root motion before animation. Statics carry data from one call to the next,
 * so order matters: HandOnProperties goes before CheckWhatIsLeft, GetClips before MixInputs, and
 * MoveCrowd before each CheckCrowd. Expectations therefore sit both in the functions and inside
 * the jobs.
 */
#include "ScriptClasses/AnimationJobs.h"
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"

#include <cmath>

using namespace QuarnEngine;

namespace
{

// The test has made "puppet", with "arm" and "arm/hand" below it, and plays what these make. Whatever is not as a job
// expects ends in the log.

struct TestJob
{
    void ProcessRootMotion(AnimationStream& stream)
    {
        if (processRootMotion)
            processRootMotion(*this, stream);
    }
    void ProcessAnimation(AnimationStream& stream)
    {
        if (processAnimation)
            processAnimation(*this, stream);
    }

    // Plain function pointers take only lambdas without captures, so whatever a callback needs has
    // to travel in the job's own fields.
    void (*processAnimation)(TestJob&, AnimationStream&) = nullptr;
    void (*processRootMotion)(TestJob&, AnimationStream&) = nullptr;
    // Each test binds just the handles that its callbacks use and leaves the others at their
    // defaults.
    TransformStreamHandle puppet, arm, hand;
    PropertyStreamHandle glow, isOn, wish;
    TransformSceneHandle target;
    PropertySceneHandle targetGlow;
};
const auto s_TestJob = AnimationJob<TestJob>("Game.TestJob");

struct Glowing : MonoBehaviour
{
    float glow = 1;
    bool isOn = false;
    int32_t unused = 0;
};
const auto s_Glowing =
    Class<Glowing, MonoBehaviour>("Game.Glowing").Field("glow", &Glowing::glow).Field("isOn", &Glowing::isOn);

// Compares by distance, which must be below 0.0001, so small rounding errors in the pose do not
// fail a check.
bool IsNear(const Vector3& a, const Vector3& b)
{
    return (a - b).Length() < 1e-4F;
}

Animator* GetPuppet()
{
    return GameObject::Find("puppet")->GetComponent<Animator>();
}
Transform* GetArm()
{
    return GameObject::Find("arm")->GetTransform();
}
Transform* GetHand()
{
    return GameObject::Find("hand")->GetTransform();
}

// Makes a new graph for every call, with the puppet's animator as its output. The job must have
// its handles and functions before it comes here. A caller that wants inputs gives their number
// and connects them to the returned playable, whose graph has been started by then.
AnimationScriptPlayable Play(const TestJob& job, int32_t inputCount = 0)
{
    PlayableGraph graph = PlayableGraph::Create();
    graph.SetTimeUpdateMode(DirectorUpdateMode::GameTime);
    AnimationScriptPlayable playable = AnimationScriptPlayable::Create(graph, job, inputCount);
    AnimationPlayableOutput::Create(graph, "job", GetPuppet()).SetSourcePlayable(playable);
    graph.Play();
    return playable;
}

/// The arm goes where it is told, and the hand, which no clip moves, to the target.
void MoveTransforms()
{
    TestJob job;
    job.puppet = BindStreamTransform(GetPuppet(), GetPuppet()->GetTransform());
    job.arm = BindStreamTransform(GetPuppet(), GetArm());
    job.hand = BindStreamTransform(GetPuppet(), GetHand());
    // Binding the same transform again must give the same binding, not a second one.
    Expect(BindStreamTransform(GetPuppet(), GetHand()).binding == job.hand.binding);
    job.target = BindSceneTransform(GetPuppet(), GameObject::Find("target")->GetTransform());
    // Binding alone must not initialise the animator; the handles are made before that and
    // resolved later.
    Expect(!GetPuppet()->IsInitialized());
    job.processRootMotion = [](TestJob& job, AnimationStream& stream)
    {
        // The puppet is expected to start at x = 1. Moving it to 10 here, before ProcessAnimation,
        // is what the world positions below are built on.
        Expect(IsNear(job.puppet.GetLocalPosition(stream), {1, 0, 0}));
        job.puppet.SetPosition(stream, {10, 0, 0});
    };
    job.processAnimation = [](TestJob& job, AnimationStream& stream)
    {
        Expect(stream.IsValid() && !stream.IsHumanStream() && !stream.AsHuman().stream);
        Expect(std::abs(stream.GetDeltaTime() - 0.1F) < 1e-6F);
        Expect(!job.arm.IsPositionWritten(stream));
        job.arm.SetLocalPosition(stream, {0, 2, 0});
        Expect(job.arm.IsPositionWritten(stream));
        // The final true spares what has been written already, so only the rotation is taken: the
        // arm stays at 10 + 0, 0 + 2 and not at 9, 9, 9. The quaternion is normalized, which turns
        // its y from 2 into 1, half a turn about y. A hand one unit along the arm's x therefore
        // lands at 10 - 1 = 9.
        job.arm.SetGlobalTR(stream, {9, 9, 9}, {0, 2, 0, 0}, true); // the position has been written
        Expect(IsNear(job.arm.GetPosition(stream), {10, 2, 0}));
        Expect(job.arm.GetRotation(stream).y == 1);
        Expect(IsNear(job.hand.GetPosition(stream), {9, 2, 0}));
        if (job.target.IsValid(stream))
            job.hand.SetPosition(stream, job.target.GetPosition(stream));
        // Element 12 is the x of the translation, as the matrix is stored column by column.
        Expect(job.hand.GetLocalToWorldMatrix(stream).m[12] == job.hand.GetPosition(stream).x);
    };
    Play(job);
}

// Filled by the second job in HandOnProperties and used by CheckWhatIsLeft, long after the
// callback that it was valid for.
AnimationStream s_Kept;

/// Two jobs, one of which is the other's input: properties of components, and one that is nowhere else.
void HandOnProperties()
{
    Animator* puppet = GetPuppet();
    Glowing* glowing = GetArm()->GetGameObject()->AddComponent<Glowing>();
    TestJob first;
    first.glow = BindStreamProperty<Glowing>(puppet, GetArm(), "glow");
    first.isOn = BindStreamProperty<Glowing>(puppet, GetArm(), "isOn");
    first.wish = BindCustomStreamProperty(puppet, "wish", PropertyStreamHandle::kInt);
    Expect(glowing && first.glow.kind == PropertyStreamHandle::kFloat &&
           first.isOn.kind == PropertyStreamHandle::kBool);
    // "wish" is already bound as an int, so asking for it as a float gives no binding.
    Expect(BindCustomStreamProperty(puppet, "wish", PropertyStreamHandle::kFloat).binding == -1); // a warning
    // The copy shares the bindings of the first job, so both mean the same values in the stream.
    // targetGlow is added only here and reads the component in the scene, not the stream.
    TestJob second = first;
    second.targetGlow = BindSceneProperty<Glowing>(puppet, GetArm(), "glow");

    first.processAnimation = [](TestJob& job, AnimationStream& stream)
    {
        Expect(job.glow.GetFloat(stream) == 1); // its default
        job.glow.SetInt(stream, 7);             // is no int
        // A setter or getter of the wrong type does nothing: the int read gives 0 and the float
        // keeps its 1.
        Expect(job.glow.GetInt(stream) == 0 && job.glow.GetFloat(stream) == 1);
        job.wish.SetInt(stream, 3);
    };
    second.processAnimation = [](TestJob& job, AnimationStream& stream)
    {
        // Adds the 3 from the first job to what the component holds. The first frame gives 1 + 3 =
        // 4 and the second 4 + 3 = 7, the value that CheckWhatIsLeft expects.
        job.glow.SetFloat(stream, job.targetGlow.GetFloat(stream) + float(job.wish.GetInt(stream)));
        job.isOn.SetBool(stream, true);
        // The empty handle in the middle must be skipped without spoiling its neighbours, so its
        // slot keeps the 5 that it had.
        PropertyStreamHandle handles[] = {job.glow, {}, job.wish};
        handles[2].version = 1; // to be resolved anew
        int32_t values[] = {0, 5, 0};
        CallEngine<"QuarnEngine.Animations.AnimationStreamHandleUtility::ReadStreamIntsInternal">(
            stream, &handles[0], &values[0], int32_t(3));
        // Unlike GetInt, the read of many handles converts a float, so glow arrives as at least 4.
        Expect(values[0] >= 4 && values[1] == 5 && values[2] == 3);
        // With true as the last argument, values that have been written already are kept. If the
        // 100 got through to glow, the component would not reach 7 after two frames.
        float floats[] = {100, 100, 100};
        CallEngine<"QuarnEngine.Animations.AnimationStreamHandleUtility::WriteStreamFloatsInternal">(
            stream, &handles[0], &floats[0], int32_t(3), true);
        Expect(job.wish.GetInt(stream) == 3); // somebody has written it
        s_Kept = stream;
    };
    AnimationScriptPlayable playable = Play(second, 1);
    PlayableGraph graph = playable.GetGraph();
    // The first job is the input of the second, so its wish is in the stream by the time the
    // second reads it.
    graph.Connect(AnimationScriptPlayable::Create(graph, first), 0, playable, 0);
}

/// A stream that has been kept says nothing, and whatever handles say, nothing breaks.
void CheckWhatIsLeft()
{
    Glowing* glowing = GetArm()->GetGameObject()->GetComponent<Glowing>();
    Expect(glowing->glow == 7 && glowing->isOn); // after the second frame
    // Tries a stream whose callback is over and one that never had any. The handle takes over the
    // stream's version, so it looks resolved and the stream itself has to notice that nothing is
    // behind it.
    for (AnimationStream stream : {s_Kept, AnimationStream()})
    {
        TransformStreamHandle transform = {stream.version, 0, 0};
        transform.SetPosition(stream, {1, 1, 1});
        Expect(IsNear(transform.GetPosition(stream), {}) && stream.GetDeltaTime() == 0);
        Expect(stream.GetInputStreamCount() == 0 && !stream.GetInputStream(0).IsValid());
        stream.SetVelocity({1, 0, 0});
        stream.AsHuman().SolveIK();
    }
    AnimationStream stream;
    Expect(OpenAnimationStream(GetPuppet(), stream) && stream.IsValid());
    // The old version makes arm look up its binding again; as 700 is not bound, its node becomes
    // -1 and its version stays 1. The other handle carries the current version, so its node 700 is
    // used without a lookup and must be caught by a range check.
    TransformStreamHandle arm = {1, 700, 700}, beyond = {stream.version, 700, 700};
    Expect(IsNear(arm.GetPosition(stream), {}) && arm.version == 1 && arm.node == -1);
    beyond.SetLocalPosition(stream, {1, 1, 1});
    PropertyStreamHandle property = {stream.version, 0, 700, PropertyStreamHandle::kFloat};
    property.SetFloat(stream, 1);
    Expect(property.GetFloat(stream) == 0);
    UnbindAllStreamHandles(GetPuppet());
    // Node 0 would be in range, so now it is the missing pose and not the index that has to stop
    // the write.
    beyond.node = 0;
    beyond.SetLocalPosition(stream, {1, 1, 1}); // the pose is gone
    // The copy does not learn that the stream was closed through the other object, so closing it
    // again must do no harm.
    AnimationStream copy = stream;
    CloseAnimationStream(GetPuppet(), stream);
    CloseAnimationStream(GetPuppet(), copy);
    Expect(!stream.IsValid());
    ExpectThrows<System::ArgumentNullException>([] { BindStreamTransform(GetPuppet(), nullptr); });
}

/// The array that GetClips returns. The test puts two clips into it.
Array<AnimationClip*>* s_Clips;
// Has to run before MixInputs, which reads both elements. They are null until the test fills them
// through the array returned here.
Array<AnimationClip*>* GetClips()
{
    return s_Clips = Array<AnimationClip*>::New(2);
}

/// Takes the arm from one input and the hand from the other.
void MixInputs()
{
    TestJob job;
    job.arm = BindStreamTransform(GetPuppet(), GetArm());
    job.hand = BindStreamTransform(GetPuppet(), GetHand());
    job.processAnimation = [](TestJob& job, AnimationStream& stream)
    {
        // The weight is only reported: the job takes whole positions from its inputs, and 0.25
        // scales nothing.
        Expect(stream.GetInputStreamCount() == 2 && stream.GetInputWeight(1) == 0.25F);
        // Inputs are numbered 0 and 1, so indices on either side of them must give an invalid
        // stream.
        Expect(!stream.GetInputStream(2).IsValid() && !stream.GetInputStream(-1).IsValid());
        const AnimationStream first = stream.GetInputStream(0), second = stream.GetInputStream(1);
        job.arm.SetLocalPosition(stream, job.arm.GetLocalPosition(first));
        // The same handle works on any input's stream. What the hand gets here is the position
        // that the arm has in the second input.
        job.hand.SetLocalPosition(stream, job.arm.GetLocalPosition(second));
    };
    AnimationScriptPlayable playable = Play(job, 2);
    // The job fetches and combines its two inputs itself, so the playable must not process them
    // for it.
    playable.SetProcessInputs(false);
    PlayableGraph graph = playable.GetGraph();
    for (int32_t i = 0; i < 2; ++i)
        graph.Connect(AnimationClipPlayable::Create(graph, (*s_Clips)[i]), 0, playable, i);
    playable.SetInputWeight(1, 0.25F);
}

/// Goes half as fast as one input along x, and as the other along y.
void MixMotion()
{
    GetPuppet()->SetApplyRootMotion(true);
    TestJob job, inputs[2];
    job.arm = BindStreamTransform(GetPuppet(), GetArm()); // animators that have nothing to animate don't run
    job.processRootMotion = [](TestJob&, AnimationStream& stream)
    {
        const AnimationStream first = stream.GetInputStream(0), second = stream.GetInputStream(1);
        // Takes both velocities from the second input, which the next line checks. Then the
        // velocity becomes half of (2, 0, 0) + (0, 4, 0), that is (1, 2, 0), and the turning is
        // set back to zero.
        stream.CopyMotion(second);
        Expect(IsNear(stream.GetVelocity(), {0, 4, 0}) && IsNear(stream.GetAngularVelocity(), {0, 0, 1}));
        stream.SetVelocity((first.GetVelocity() + second.GetVelocity()) * 0.5F);
        stream.SetAngularVelocity({});
    };
    inputs[0].processRootMotion = [](TestJob&, AnimationStream& stream) { stream.SetVelocity({2, 0, 0}); };
    inputs[1].processRootMotion = [](TestJob&, AnimationStream& stream)
    {
        stream.SetVelocity({0, 4, 0});
        stream.SetAngularVelocity({0, 0, 1});
    };
    AnimationScriptPlayable playable = Play(job, 2);
    playable.SetProcessInputs(false);
    PlayableGraph graph = playable.GetGraph();
    for (int32_t i = 0; i < 2; ++i)
        graph.Connect(AnimationScriptPlayable::Create(graph, inputs[i]), 0, playable, i);
}

/// Many at once, each with a target of its own.
constexpr int32_t kCrowdSize = 32;
// Holds the arms, not the animators; CheckCrowd gets to a member's root through the parent of its
// arm.
Array<Transform*>* s_Crowd;

// MoveCrowd fills the fields by position in braces, so their order here must match the order
// there.
struct FollowJob
{
    void ProcessRootMotion(AnimationStream& stream) { stream.SetVelocity({0, 0, speed}); }
    void ProcessAnimation(AnimationStream& stream)
    {
        // Each member counts its own calls, and CheckCrowd raises the shared frame number once
        // after every frame. Both start at 0 and stay equal only if the job runs exactly once a
        // frame and keeps its changed count.
        Expect(count++ == frame.GetInt(stream)); // the struct is kept
        arm.SetPosition(stream, target.GetPosition(stream));
    }

    TransformStreamHandle arm;
    TransformSceneHandle target;
    PropertySceneHandle frame;
    float speed;
    int32_t count;
};
const auto s_FollowJob = AnimationJob<FollowJob>("Game.FollowJob");

// Sits on the target as a component so that jobs can read the number through a scene property.
struct FrameCounter : MonoBehaviour
{
    int32_t frame = 0;
};
const auto s_FrameCounter =
    Class<FrameCounter, MonoBehaviour>("Game.FrameCounter").Field("frame", &FrameCounter::frame);

void MoveCrowd()
{
    s_Crowd = Array<Transform*>::New(kCrowdSize);
    PlayableGraph graph = PlayableGraph::Create();
    graph.SetTimeUpdateMode(DirectorUpdateMode::GameTime);
    Transform* target = GameObject::Find("target")->GetTransform();
    target->GetGameObject()->AddComponent<FrameCounter>();
    for (int32_t i = 0; i < kCrowdSize; ++i)
    {
        auto* animator = New<GameObject>("member")->AddComponent<Animator>();
        animator->SetApplyRootMotion(true);
        Transform* arm = New<GameObject>("arm")->GetTransform();
        // The arm goes below its animator before it is bound as one of that animator's transforms.
        arm->SetParent(animator->GetTransform());
        (*s_Crowd)[i] = arm;
        // The index doubles as the speed along z, so a job that ran with another member's data
        // would move its root to the wrong place.
        const FollowJob job = {BindStreamTransform(animator, arm), BindSceneTransform(animator, target),
                               BindSceneProperty<FrameCounter>(animator, target, "frame"), float(i), 0};
        AnimationPlayableOutput::Create(graph, "member", animator)
            .SetSourcePlayable(AnimationScriptPlayable::Create(graph, job));
    }
    graph.Play();
}

/// After each frame.
void CheckCrowd()
{
    Transform* target = GameObject::Find("target")->GetTransform();
    // Raised after the jobs have run: the first check sees 1, which is also what the jobs' count
    // must match in the next frame.
    const int32_t frame = ++target->GetGameObject()->GetComponent<FrameCounter>()->frame;
    for (int32_t i = 0; i < kCrowdSize; ++i)
    {
        Expect(IsNear((*s_Crowd)[i]->GetPosition(), target->GetPosition()));
        // Each frame lasts 0.1 seconds, so member 5 is at z = 5 * 0.1 * 3 = 1.5 after three
        // frames.
        Expect(IsNear((*s_Crowd)[i]->GetParent()->GetPosition(), {0, 0, 0.1F * float(i * frame)}));
    }
    // Moves the target only after the checks, since the arms stand where it was during the frame
    // just played. The next frame has to follow it to the new place.
    target->SetPosition({float(frame), 1, 2});
}

/// A human reaches for the target: with its left hand by its goal, with the right one by a transform.
struct ReachJob
{
    void ProcessRootMotion(AnimationStream&) {}
    void ProcessAnimation(AnimationStream& stream)
    {
        const AnimationHumanStream human = stream.AsHuman();
        Expect(stream.IsHumanStream() && human.GetHumanScale() > 0);

        // Muscles move transforms, and transforms muscles.
        const Vector3 before = rightHand.GetPosition(stream);
        const MuscleHandle kRightArmDownUp = {5, 2};
        human.SetMuscle(kRightArmDownUp, 0.5F);
        human.SetMuscle({16, 0}, 1); // there is no such part
        Expect(human.GetMuscle({16, 0}) == 0 && human.GetMuscle(kRightArmDownUp) == 0.5F);
        const Vector3 raised = rightHand.GetPosition(stream);
        Expect(raised.y > before.y + 0.05F);
        // Writes back the rotation that is already there. The pose should not change, but the
        // muscles now have to be worked out from the transforms, and must come back as 0.5 within
        // the tolerance.
        rightArm.SetLocalRotation(stream, rightArm.GetLocalRotation(stream));
        Expect(std::abs(human.GetMuscle(kRightArmDownUp) - 0.5F) < 0.01F);
        Expect((rightHand.GetPosition(stream) - raised).Length() < 1e-3F);

        const Vector3 body = human.GetBodyPosition();
        human.SetBodyPosition(body + Vector3{0, 0.25F, 0});
        // Moving the body takes the whole pose along, so the hand rises by the same 0.25.
        Expect(IsNear(rightHand.GetPosition(stream), raised + Vector3{0, 0.25F, 0}));

        const int32_t kLeftHand = 2;
        Expect(IsNear(human.GetGoalPositionFromPose(kLeftHand), leftHand.GetPosition(stream)));
        // Goal rotations are normalized as well, so a w of 3 reads back as 1.
        human.SetGoalLocalRotation(kLeftHand, {0, 0, 0, 3});
        Expect(human.GetGoalLocalRotation(kLeftHand).w == 1);
        human.SetGoalPosition(kLeftHand, target);
        Expect(IsNear(human.GetGoalPosition(kLeftHand), target));
        // The goal and its full weight must both be set before SolveIK, which then brings the hand
        // to within 0.01 of the target.
        human.SetGoalWeightPosition(kLeftHand, 1);
        human.SolveIK();
        Expect((leftHand.GetPosition(stream) - target).Length() < 0.01F);
        human.SetGoalPosition(7, target);
    }

    TransformStreamHandle leftHand, rightHand, rightArm;
    Vector3 target;
};
const auto s_ReachJob = AnimationJob<ReachJob>("Game.ReachJob");

// Reads the target's position once, before the graph starts, so the job reaches for that point
// even if the target moves later. FollowJob, by contrast, asks a scene handle in every frame.
void Reach()
{
    auto* person = GameObject::Find("Person")->GetComponent<Animator>();
    const auto bind = [&](const char* bone)
    { return BindStreamTransform(person, GameObject::Find(bone)->GetTransform()); };
    const ReachJob job = {bind("bone LeftHand"), bind("bone RightHand"), bind("bone RightUpperArm"),
                          GameObject::Find("target")->GetTransform()->GetPosition()};
    PlayableGraph graph = PlayableGraph::Create();
    graph.SetTimeUpdateMode(DirectorUpdateMode::GameTime);
    const AnimationPlayableOutput output = AnimationPlayableOutput::Create(graph, "job", person);
    output.SetSourcePlayable(AnimationScriptPlayable::Create(graph, job));
    output.SetStreamSource(1);
    graph.Play();
}

const auto s_AnimationJobs = Class<void>("Game.AnimationJobs")
                                 .StaticMethod("MoveTransforms", &MoveTransforms)
                                 .StaticMethod("HandOnProperties", &HandOnProperties)
                                 .StaticMethod("CheckWhatIsLeft", &CheckWhatIsLeft)
                                 .StaticMethod("GetClips", &GetClips)
                                 .StaticMethod("MixInputs", &MixInputs)
                                 .StaticMethod("MixMotion", &MixMotion)
                                 .StaticMethod("MoveCrowd", &MoveCrowd)
                                 .StaticMethod("CheckCrowd", &CheckCrowd)
                                 .StaticMethod("Reach", &Reach);

} // namespace
