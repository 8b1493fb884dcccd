/*
 * Gives a job access to the pose and motion of an animation output, converting only when asked.
 * ReadPose gathers the output's values into transforms once, the Ensure methods bring transforms
 * or muscles up to date, and MarkWritten records what was changed. Commit writes just those
 * changes back and closes the workspace. The state lies in the workspace, not in the stream, so
 * copies of a stream share it. Motion is different: its setters write straight into the output.
 */
#include "Modules/Animation/Streams/AnimationStream.h"

#include "Modules/Animation/Data/XformConversion.h"
#include "Modules/Animation/Human/HumanMuscles.h"
#include "Modules/Animation/Streams/AnimationScriptPlayable.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Math/QuaternionToEulerSIMD.h"

// --- Between the values of the output and the pose ---

/// Calls function(channel, place of its value, part of a transform, values, flags).
template <class Function>
static void ForEachChannel(Function function)
{
    function(kStreamPosition, &ValueTQS::position, &xform::t, &ValueArray::m_PositionValues,
             &ValueArrayMask::m_PositionValues);
    function(kStreamRotation, &ValueTQS::quaternion, &xform::q, &ValueArray::m_QuaternionValues,
             &ValueArrayMask::m_QuaternionValues);
    function(kStreamScale, &ValueTQS::scale, &xform::s, &ValueArray::m_ScaleValues, &ValueArrayMask::m_ScaleValues);
}

AnimationStream::AnimationStream(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                 AnimationNodeOutput& output, StreamWorkspace& workspace, StreamInputs* inputs)
    : version(context.version)
    , context(&context)
    , input(&input)
    , output(&output)
    , workspace(&workspace)
    , inputs(inputs)
    , handles(context.handles)
{
    output.motion.deltaTime = input.deltaTime;
    workspace.input = &input;
    workspace.output = &output;
    // At the start the output's own human pose is the truth and no transform has been posed, so a
    // job that touches nothing costs no conversion.
    workspace.isHumanPoseCurrent = true;
    workspace.isPoseRead = workspace.isSkeletonCurrent = false;
}

// Later calls do nothing, so changes made to the pose are not overwritten. The flag is set even
// when the avatar has no transforms.
void AnimationStream::ReadPose()
{
    if (std::exchange(workspace->isPoseRead, true) || workspace->pose.size() == 0)
        return;
    // Channels without a value in the layout, those with index -1, keep this default pose.
    SkeletonPoseCopy(*context->avatar->m_DefaultPose, workspace->pose);
    std::fill(workspace->changed.begin(), workspace->changed.end(), uint8_t(0));
    const ValueArray& defaults = input->GetDefaults(*context);
    for (uint32_t node = 0; node < workspace->pose.size(); ++node)
    {
        const ValueTQS& places = context->skeletonValues[node];
        xform& x = workspace->pose[node];
        uint8_t written = 0;
        ForEachChannel(
            [&](StreamChannel channel, auto place, auto part, auto values, auto flags)
            {
                const int32_t index = places.*place;
                if (index == -1)
                    return;
                // If a node's position has index 7 and mask element 7 is set, the position comes
                // from the output and the node gets kStreamPosition. If it isn't set, the position
                // comes from the defaults and the flag stays off.
                const bool isWritten = (output->mask.*flags)[index];
                written |= isWritten ? channel : 0;
                x.*part = ((isWritten ? output->values : defaults).*values)[index];
            });
        workspace->written[node] = written;
    }
    if (!workspace->human)
        return;
    // A human's node 0 stands for the object itself, placed in the world, whatever the values say.
    // The other human conversions are relative to it.
    workspace->pose[0] = GetWorldXform(context->transform);
    workspace->written[0] = 0;
    std::fill_n(workspace->human->isGoalSet, kHumanGoalCount, false);
    std::fill_n(workspace->human->isHintSet, kHumanGoalCount, false);
}

void AnimationStream::Commit()
{
    if (!IsOpen())
        return;
    // A pose that was never read can't have changed, so the output's values are left as they are.
    if (workspace->isPoseRead)
        WritePose();
    workspace->Close();
}

void AnimationStream::WritePose()
{
    // Transforms of human bones may have been written last, and then the output's muscles have yet
    // to be derived from them.
    EnsureHumanPose();
    for (uint32_t node = 0; node < workspace->pose.size(); ++node)
    {
        const uint32_t changed = workspace->changed[node];
        if (!changed)
            continue;
        const ValueTQS& places = context->skeletonValues[node];
        const xform x = GetLocal(int32_t(node));
        ForEachChannel(
            [&](StreamChannel channel, auto place, auto part, auto values, auto flags)
            {
                const int32_t index = places.*place;
                // Unchanged channels are skipped, so values that merely came from the defaults
                // don't get marked as written.
                if (index == -1 || !(changed & channel))
                    return;
                (output->values.*values)[index] = x.*part;
                (output->mask.*flags)[index] = true;
            });
    }
    if (const StreamWorkspace::HumanWorkspace* human = workspace->human.get())
        for (int32_t i = 0; i < kHumanGoalCount; ++i)
            if (human->isGoalSet[i])
                output->humanPose->m_GoalArray[i].m_X =
                    HumanGoalFromJoint(*context->avatar->m_Human, i, human->goals[i]);
}

// Poses a human's transforms by its muscles. Otherwise only node 0 needs work: it was read
// relative to its parent and is moved into the world.
void AnimationStream::EnsureSkeletonPose()
{
    ReadPose();
    if (std::exchange(workspace->isSkeletonCurrent, true) || workspace->pose.size() == 0)
        return;
    if (workspace->human)
        return WriteHumanSkeleton();
    xform& root = workspace->pose[0];
    // Both are worked out before root is overwritten. If only the position was written, it follows
    // the parent, while rotation and scale are those the object has now.
    const xform now = GetWorldXform(context->transform), driven = GetParentWorldXform(context->transform) * root;
    ForEachChannel([&](StreamChannel channel, auto, auto part, auto, auto)
                   { root.*part = (workspace->written[0] & channel ? driven : now).*part; });
}

// Node 0 is kept in the world once EnsureSkeletonPose has run, the others relative to their
// parents. ToPose is the way back.
xform AnimationStream::GetLocal(int32_t node) const
{
    const xform& x = workspace->pose[node];
    return node ? x : RelativeTo(GetParentWorldXform(context->transform), x);
}

xform AnimationStream::ToPose(int32_t node, const xform& local) const
{
    return node ? local : GetParentWorldXform(context->transform) * local;
}

// Call EnsureSkeletonPose before changing a transform: for a human bone this makes the muscles
// stale, and they are then derived from all the bones, including those that were not changed.
// Nodes that are no human bone, with -1 in the reverse array, leave the muscles alone.
void AnimationStream::MarkWritten(int32_t node, uint32_t channels)
{
    workspace->written[node] |= channels;
    workspace->changed[node] |= channels;
    if (!workspace->human || context->avatar->m_HumanSkeletonReverseIndexArray[node] == -1)
        return;
    output->hasMuscles = true;
    workspace->isHumanPoseCurrent = false;
}

// --- Motion ---

bool AnimationStream::HasRootMotion() const
{
    if (!IsOpen())
        return false;
    // A human has root motion even if the pass doesn't ask for it. A closed stream returns above,
    // without the warning.
    const bool hasRootMotion = input->needsRootMotion || workspace->human;
    if (!hasRootMotion)
        LogWarning("Root Motion is OFF");
    return hasRootMotion;
}

Float4 AnimationStream::GetVelocity() const
{
    return HasRootMotion() ? output->motion.GetVelocity() : Float4{};
}

void AnimationStream::SetVelocity(Float4 velocity)
{
    if (!HasRootMotion())
        return;
    // Motion is stored as the distance covered in this pass: a velocity of 3 over 0.02 seconds
    // becomes 0.06.
    output->motion.deltaPosition = velocity * output->motion.deltaTime;
    output->hasRootMotion = true;
}

Float4 AnimationStream::GetAngularVelocity() const
{
    if (!HasRootMotion() || output->motion.deltaTime == 0)
        return Float4{};
    // Normalized first, since the conversion to angles expects a unit rotation. The order of axes
    // is the one used by SetAngularVelocity.
    const Quaternionf rotation = ToQuaternion(QuatNormalizeSafe(output->motion.deltaRotation));
    return QuaternionToEulerSIMD(rotation, kOrderXYZ) / output->motion.deltaTime;
}

void AnimationStream::SetAngularVelocity(Float4 velocity)
{
    if (!HasRootMotion())
        return;
    output->motion.deltaRotation = QuatFromEuler(velocity * output->motion.deltaTime, kOrderXYZ);
    output->hasRootMotion = true;
}

Float4 AnimationStream::GetRootMotionPosition() const
{
    if (!HasRootMotion() || context->rootValues.position == -1)
        return Float4{};
    return output->values.m_PositionValues[context->rootValues.position];
}

Float4 AnimationStream::GetRootMotionRotation() const
{
    // The fallback is the identity, as all zero would be no rotation.
    if (!HasRootMotion() || context->rootValues.quaternion == -1)
        return kIdentityRotation;
    return QuatNormalizeSafe(output->values.m_QuaternionValues[context->rootValues.quaternion]);
}

void AnimationStream::CopyMotion(const AnimationStream& source)
{
    if (!source.IsOpen() || !HasRootMotion())
        return;
    // Takes the whole motion, the feet included, for instance from a stream that GetInputStream
    // has opened.
    output->motion = source.output->motion;
    output->hasRootMotion = true;
}

// --- Inputs ---

int32_t AnimationStream::GetInputStreamCount() const
{
    return IsOpen() && inputs ? inputs->playable.GetInputCount() : 0;
}

AnimationStream AnimationStream::GetInputStream(int32_t index) const
{
    // Streams of inputs have no inputs themselves, so asking them gives an empty stream, just as a
    // closed stream does.
    return IsOpen() && inputs ? inputs->playable.OpenInputStream(index, *this) : AnimationStream();
}

float AnimationStream::GetInputWeight(int32_t index) const
{
    return IsOpen() && inputs ? inputs->playable.GetInputWeight(index) : 1;
}
