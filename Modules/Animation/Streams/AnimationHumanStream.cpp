/*
 * Keeps the pose of a human in step between two forms: muscles, body and goals in the output's
 * human poses, and the avatar's transforms in the workspace. The getters for body, muscles and
 * goals first call EnsureHumanPose; SetBody, SetMuscle and SetGoal go through BeginWrite, which
 * also marks the transforms stale, so that the next EnsureSkeletonPose poses them anew. SolveIK
 * works the other way round: it moves the transforms and leaves the muscles to be derived from
 * them later. World values pass through ToWorld and ToHuman, which need the object's transform in
 * pose[0], so the pose must have been read before.
 */
#include "Modules/Animation/Streams/AnimationHumanStream.h"

#include "Modules/Animation/Avatar/AvatarInstance.h"
#include "Modules/Animation/Data/SkeletonPoseSpace.h"
#include "Modules/Animation/Human/HumanMuscles.h"
#include "Modules/Animation/Human/HumanTranslations.h"
#include "Modules/Animation/Retargeting/HumanIK.h"
#include "Modules/Animation/Retargeting/HumanRetargeting.h"

// Follows m_Human without a check: callers must have passed IsValid or found a human workspace.
static const Human& GetHuman(const AnimationStream& stream)
{
    return *stream.context->avatar->m_Human;
}

// Lengths of the human become world lengths before the object's transform is applied. With a scale
// of 2 and an unrotated, unscaled object at (5, 0, 0), the point (0, 1, 0) becomes (0, 2, 0) and
// then (5, 2, 0). ToHuman undoes both steps in reverse order.
static xform ToWorld(const AnimationStream& stream, xform x)
{
    x.t *= GetHuman(stream).m_Scale;
    return stream.workspace->pose[0] * x;
}

static xform ToHuman(const AnimationStream& stream, const xform& x)
{
    xform local = RelativeTo(stream.workspace->pose[0], x);
    local.t /= GetHuman(stream).m_Scale;
    return local;
}

// --- Between muscles and transforms ---

/// Poses the human's own skeleton by its muscles.
static void PoseHumanSkeleton(const AnimationStream& stream)
{
    StreamWorkspace::HumanWorkspace& human = *stream.workspace->human;
    const AnimationNodeOutput& output = *stream.output;
    HumanPoseToSkeletonPose(GetHuman(stream), *output.bodyPose, output.humanPose.get(), stream.workspace->pose[0],
                            human.placed, human.local, human.global, output.isUnadjusted);
}

/// Poses the stream's transforms after the human's own skeleton.
static void PoseTransforms(const AnimationStream& stream)
{
    const AvatarConstant& avatar = *stream.context->avatar;
    StreamWorkspace& workspace = *stream.workspace;
    // HumanFixTwist changes this scratch skeleton in place, so it has to run before the bones are
    // copied to the avatar's transforms.
    SkeletonPose& local = workspace.human->local;
    HumanFixTwist(*avatar.m_Human, local);
    HumanBonesToAvatar(avatar, workspace.pose[0], local, workspace.pose);
    for (uint32_t i = 1; i < avatar.m_HumanSkeletonIndexArray.size(); ++i)
        if (const int32_t node = avatar.m_HumanSkeletonIndexArray[i]; node != -1)
        {
            // Set here and not through MarkWritten, which would declare the muscles stale although
            // these transforms have just been made from them. SolveIK, where they are stale,
            // clears that flag itself.
            workspace.written[node] |= kStreamPosition | kStreamRotation;
            workspace.changed[node] |= kStreamPosition | kStreamRotation;
        }
}

void AnimationStream::WriteHumanSkeleton()
{
    PoseHumanSkeleton(*this);
    PoseTransforms(*this);
}

// Derives muscles and body from the transforms if these were written last. The flag starts out
// true, so a stream whose transforms nobody has touched keeps the human pose that its output came
// with.
void AnimationStream::EnsureHumanPose()
{
    ReadPose();
    if (std::exchange(workspace->isHumanPoseCurrent, true) || !workspace->human)
        return;
    const Human& human = GetHuman(*this);
    StreamWorkspace::HumanWorkspace& scratch = *workspace->human;
    HumanSkeletonFromAvatar(*context->avatar, workspace->pose, scratch.local);
    Float4 offsets[kHumanTDoFCount];
    if (human.m_HasTDoF)
        HumanGetReferenceTDoF(human, offsets);
    HumanPose pose = *output->humanPose;
    HumanPoseFromSkeletonPose(human, scratch.local, pose, {scratch.global, scratch.other, scratch.last},
                              human.m_HasTDoF ? &offsets : nullptr);
    // The root comes out in the human's own lengths. It is scaled to world lengths so that ToHuman
    // can take it relative to the object, and ToHuman then divides by the scale again.
    pose.m_RootX.t *= human.m_Scale;
    pose.m_RootX = ToHuman(*this, pose.m_RootX);
    pose.m_RootX.s = kUnitScale;
    for (int32_t i = 0; i < kHumanGoalCount; ++i) // these are wishes, not what has come of them
        pose.m_GoalArray[i] = output->humanPose->m_GoalArray[i];
    *output->humanPose = *output->bodyPose = pose;
    output->isUnadjusted = false;
}

// The order matters: muscles must be derived from freshly written transforms before one of them is
// changed, or the next EnsureHumanPose would overwrite the change. Only then may the transforms be
// called stale.
HumanPose& AnimationHumanStream::BeginWrite()
{
    stream->EnsureHumanPose();
    stream->workspace->isSkeletonCurrent = false;
    stream->output->hasMuscles = true;
    return *stream->output->humanPose;
}

// --- The figure ---

float AnimationHumanStream::GetScale() const
{
    return IsValid() ? GetHuman(*stream).m_Scale : 0;
}

float AnimationHumanStream::GetFootHeight(bool left) const
{
    return IsValid() ? HumanGetFootHeight(GetHuman(*stream), left) : 0;
}

// The movement of a foot in this pass divided by its duration: 0.03 in 0.02 seconds gives 1.5. A
// pass without duration gives zero instead of a division by zero.
Float4 AnimationHumanStream::GetFootVelocity(bool left) const
{
    const float deltaTime = stream ? stream->GetDeltaTime() : 0;
    return IsValid() && deltaTime != 0 ? stream->output->motion.feet[left ? 0 : 1].deltaX.t / deltaTime : Float4{};
}

void AnimationHumanStream::ResetToStancePose()
{
    if (!IsValid())
        return;
    // Transforms that belong to no human bone must be up to date too, since MarkWritten makes the
    // transforms the source from which the muscles are derived.
    stream->EnsureSkeletonPose(); // the other transforms stay
    const AvatarConstant& avatar = *stream->context->avatar;
    for (uint32_t i = 1; i < avatar.m_HumanSkeletonIndexArray.size(); ++i)
        if (const int32_t node = avatar.m_HumanSkeletonIndexArray[i]; node != -1)
        {
            stream->workspace->pose[node] = (*avatar.m_AvatarSkeletonPose)[node];
            stream->MarkWritten(node, kStreamPosition | kStreamRotation);
        }
}

// --- The body. One of the output's poses says where it is, the other what the muscles do ---

Float4 AnimationHumanStream::GetBody(Part part, StreamSpace space)
{
    if (!IsValid())
        return xform().*part;
    stream->EnsureHumanPose();
    const xform& body = stream->output->bodyPose->m_RootX;
    return (space == kWorldSpace ? ToWorld(*stream, body) : body).*part;
}

// Only one part of x is filled in, and only that part is taken from the result, so the identity in
// the others does no harm. BeginWrite has to come before ToHuman, as it reads the pose and with it
// the object's transform.
void AnimationHumanStream::SetBody(Part part, Float4 value, StreamSpace space)
{
    if (!IsValid())
        return;
    HumanPose& pose = BeginWrite();
    xform x;
    x.*part = value;
    value = (space == kWorldSpace ? ToHuman(*stream, x) : x).*part;
    pose.m_RootX.*part = stream->output->bodyPose->m_RootX.*part = value;
}

/// Returns null when there is none.
static float* FindMuscle(HumanPose& pose, const MuscleHandle& handle)
{
    const int32_t muscle = GetMuscle(handle);
    if (muscle < 0)
        return nullptr;
    // Muscle numbers run through the body, then the left fingers, then the right ones, while each
    // group has its own array. Number kFirstLeftFingerMuscle + 2 is thus element 2 of the left
    // hand.
    return muscle < kFirstLeftFingerMuscle    ? &pose.m_DoFArray[muscle]
           : muscle < kFirstRightFingerMuscle ? &pose.m_LeftHandPose.m_DoFArray[muscle - kFirstLeftFingerMuscle]
                                              : &pose.m_RightHandPose.m_DoFArray[muscle - kFirstRightFingerMuscle];
}

float AnimationHumanStream::GetMuscle(const MuscleHandle& handle)
{
    if (!IsValid())
        return 0;
    stream->EnsureHumanPose();
    const float* muscle = FindMuscle(*stream->output->humanPose, handle);
    return muscle ? *muscle : 0;
}

void AnimationHumanStream::SetMuscle(const MuscleHandle& handle, float value)
{
    if (!IsValid())
        return;
    BeginWrite();
    // Both poses get the value, as EnsureHumanPose also leaves them equal.
    for (HumanPose* pose : {stream->output->humanPose.get(), stream->output->bodyPose.get()})
        if (float* muscle = FindMuscle(*pose, handle))
            *muscle = value;
}

// --- Goals ---

HumanGoal* AnimationHumanStream::FindGoal(int32_t goal)
{
    return IsValid() && goal >= 0 && goal < kHumanGoalCount ? &stream->output->humanPose->m_GoalArray[goal] : nullptr;
}

// Goals set through SetGoal are kept as joints in the workspace, the others are converted from the
// output. The flags are cleared when the pose is first read, so callers must run EnsureHumanPose
// before.
xform AnimationHumanStream::GetGoalInPose(int32_t goal) const
{
    const StreamWorkspace::HumanWorkspace& human = *stream->workspace->human;
    return human.isGoalSet[goal]
               ? human.goals[goal]
               : HumanGoalToJoint(GetHuman(*stream), goal, stream->output->humanPose->m_GoalArray[goal].m_X);
}

Float4 AnimationHumanStream::GetGoal(int32_t goal, Part part, StreamSpace space)
{
    if (!FindGoal(goal))
        return xform().*part;
    stream->EnsureHumanPose();
    const xform x = GetGoalInPose(goal);
    return (space == kWorldSpace ? ToWorld(*stream, x) : x).*part;
}

void AnimationHumanStream::SetGoal(int32_t goal, Part part, Float4 value, StreamSpace space)
{
    if (!FindGoal(goal))
        return;
    BeginWrite();
    StreamWorkspace::HumanWorkspace& human = *stream->workspace->human;
    // Starts from the whole goal, so that setting the translation alone keeps the rotation. This
    // must precede the flag, or GetGoalInPose would return a joint that was never filled in.
    human.goals[goal] = GetGoalInPose(goal);
    human.isGoalSet[goal] = true;
    xform x;
    x.*part = value;
    human.goals[goal].*part = (space == kWorldSpace ? ToHuman(*stream, x) : x).*part;
}

/// The human's skeleton, as the transforms are.
static const SkeletonPose& ReadHumanSkeleton(AnimationStream& stream)
{
    stream.EnsureSkeletonPose();
    SkeletonPose& local = stream.workspace->human->local;
    HumanSkeletonFromAvatar(*stream.context->avatar, stream.workspace->pose, local);
    return local;
}

Float4 AnimationHumanStream::GetGoalFromPose(int32_t goal, Part part)
{
    if (!FindGoal(goal))
        return xform().*part;
    const SkeletonPose& local = ReadHumanSkeleton(*stream);
    return part == &xform::t ? HumanGetGoalPosition(GetHuman(*stream), local, goal)
                             : HumanGetGoalRotation(GetHuman(*stream), local, goal);
}

Float4 AnimationHumanStream::GetHint(int32_t hint)
{
    const HumanGoal* goal = FindGoal(hint);
    if (!goal)
        return Float4{};
    stream->EnsureHumanPose();
    StreamWorkspace::HumanWorkspace& human = *stream->workspace->human;
    if (human.isHintSet[hint])
        return goal->m_HintT;
    // Without a hint of its own, the limb's present bend gives the answer, taken from the
    // transforms and not from the goal.
    SkeletonPoseComputeGlobal(*GetHuman(*stream).m_Skeleton, ReadHumanSkeleton(*stream), human.global);
    return HumanGetHintPosition(GetHuman(*stream), human.global, hint);
}

void AnimationHumanStream::SetHint(int32_t hint, Float4 position)
{
    HumanGoal* goal = FindGoal(hint);
    if (!goal)
        return;
    // The first read of the pose clears the hint flags, so it must happen before the flag is set
    // below.
    stream->EnsureHumanPose();
    goal->m_HintT = position;
    stream->workspace->human->isHintSet[hint] = true;
}

// Poses the skeleton by its muscles, gathers goals and hints in the world, solves relative to the
// object, and puts the result into the transforms.
void AnimationHumanStream::SolveIK()
{
    if (!IsValid())
        return;
    stream->EnsureHumanPose();
    PoseHumanSkeleton(*stream);
    const Human& human = GetHuman(*stream);
    StreamWorkspace& workspace = *stream->workspace;
    StreamWorkspace::HumanWorkspace& scratch = *workspace.human;
    const xform& object = workspace.pose[0];
    // The root comes placed in the world, but hints and solver work relative to the object. It is
    // put back into the world after solving, before PoseTransforms.
    scratch.local[0] = RelativeTo(object, scratch.placed.m_RootX);
    SkeletonPoseComputeGlobal(*human.m_Skeleton, scratch.local, scratch.global);

    const HumanPose& wanted = *stream->output->humanPose;
    scratch.placed.m_LookAtPosition = wanted.m_LookAtPosition;
    scratch.placed.m_LookAtWeight = wanted.m_LookAtWeight;
    for (int32_t i = 0; i < kHumanGoalCount; ++i)
    {
        HumanGoal& goal = scratch.placed.m_GoalArray[i];
        goal = wanted.m_GoalArray[i];
        // Goals go into the world because the rest of the placed pose is there, and
        // HumanPoseRelativeTo then converts everything at once.
        goal.m_X = ToWorld(*stream, GetGoalInPose(i));
        if (!scratch.isHintSet[i])
            goal.m_HintT = (object * xform{HumanGetHintPosition(human, scratch.global, i)}).t;
    }
    HumanSolveIK(human, HumanPoseRelativeTo(object, scratch.placed), scratch.local, scratch.global);
    scratch.local[0] = scratch.placed.m_RootX;

    PoseTransforms(*stream);
    // The limbs no longer match the muscles, so the transforms now count as the truth and the next
    // EnsureHumanPose derives the muscles from them.
    workspace.isSkeletonCurrent = true;
    workspace.isHumanPoseCurrent = false;
    stream->output->hasMuscles = true;
}
