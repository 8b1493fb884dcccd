/*
 * Completes a clip constant by sampling its own curves. The first pass stores what each curve has
 * at the start and at the stop, and from that the body's transforms and, for humans, the loop
 * correction. The second pass walks through the clip in equal steps and adds up the motion between
 * them to get average speeds. It may use the body's start rotation from the first pass, so the
 * order matters.
 */
#include "Modules/Animation/ClipEvaluation/ClipPreparation.h"

#include "Modules/Animation/ClipEvaluation/ClipEvaluation.h"
#include "Modules/Animation/ClipEvaluation/ClipHumanPose.h"
#include "Modules/Animation/ClipEvaluation/HumanCurveReader.h"
#include "Modules/Animation/Human/HumanPoseOperations.h"
#include "Runtime/Core/DynamicArray.h"

#include <cmath>

namespace
{
/// Evaluates the curves of a constant at one time after the other.
class ClipSampler
{
public:
    explicit ClipSampler(const ClipMuscleConstant& constant)
        : m_Clip(*constant.m_Clip)
        , m_Memory(CreateClipMemory(m_Clip, m_Allocator))
        , m_Values(m_Clip.GetCurveCount(), 0, kMemTempAlloc)
    {
    }
    ClipSampler(const ClipSampler&) = delete;
    ~ClipSampler() { DestroyClipMemory(m_Memory, m_Allocator); }

    // The result is the sampler's own buffer, which the next call overwrites. Copy it to keep it
    // longer.
    const dynamic_array<float>& Sample(float time)
    {
        EvaluateClip(m_Clip, *m_Memory, time, m_Values.data());
        return m_Values;
    }

private:
    // The allocator must stay declared before the memory: members are initialized in this order,
    // and the memory is made with the allocator and the clip.
    HeapRuntimeAllocator m_Allocator{kMemAnimation};
    const Clip& m_Clip;
    ClipMemory* m_Memory;
    dynamic_array<float> m_Values;
};
} // namespace

void ComputeClipStartStopValues(ClipMuscleConstant& constant, bool humanoid)
{
    ClipSampler sampler(constant);
    // The start values are copied because sampling the stop reuses the buffer. The stop values can
    // stay a reference, as nothing is sampled after them.
    const dynamic_array<float> start(sampler.Sample(constant.m_StartTime), kMemTempAlloc);
    const dynamic_array<float>& stop = sampler.Sample(constant.m_StopTime);
    for (uint32_t i = 0; i < constant.m_ValueArrayDelta.size(); ++i)
        constant.m_ValueArrayDelta[i] = {start[i], stop[i]};
    constant.m_StartX = ReadHumanCurves(constant, start.data()).GetTransform(kRootCurveStart);
    constant.m_StopX = ReadHumanCurves(constant, stop.data()).GetTransform(kRootCurveStart);
    if (!humanoid)
        return;
    HumanPose startPose, stopPose;
    HumanPoseFromClipValues(constant, start.data(), startPose);
    HumanPoseFromClipValues(constant, stop.data(), stopPose);
    // The difference is start minus stop, so adding all of it to the last pose gives the first
    // one.
    HumanPoseSub(constant.m_DeltaPose, startPose, stopPose);
    constant.m_LeftFootStartX = startPose.m_GoalArray[kLeftFootGoal].m_X;
    constant.m_RightFootStartX = startPose.m_GoalArray[kRightFootGoal].m_X;
}

/// How far the whole object has moved, by the clip's motion curves or by those of the body.
static xform GetMotion(const ClipMuscleConstant& constant, const float* values)
{
    const auto curves = ReadHumanCurves(constant, values);
    if (ClipHasMotionCurves(constant))
        return curves.GetTransform(kMotionCurveStart);
    Float4 turn = GetTurn(constant.m_OrientationOffsetY);
    if (constant.m_KeepOriginalOrientation)
        turn = QuatNormalizeFast(QuatMul(turn, QuatConjugate(constant.m_StartX.q)));
    const xform root = curves.GetTransform(kRootCurveStart);
    // If the turning stays in the loop, the start rotation stands in for the current one at each
    // step, so the steps show no turn.
    const Float4 rotation = constant.m_LoopBlendOrientation ? constant.m_StartX.q : root.q;
    return {root.t, QuatNormalizeFast(QuatMul(turn, GetYaw(rotation)))};
}

void ComputeClipAverageSpeed(ClipMuscleConstant& constant, int32_t stepCount)
{
    constant.m_AverageSpeed = Float4{};
    constant.m_AverageAngularSpeed = 0;
    // Written as a negation so that a time that is not a number also ends here, with both speeds
    // left at 0.
    if (!(constant.m_StopTime > constant.m_StartTime) || stepCount <= 0)
        return;

    const float step = (constant.m_StopTime - constant.m_StartTime) / float(stepCount);
    ClipSampler sampler(constant);
    xform previous = GetMotion(constant, sampler.Sample(constant.m_StartTime).data());
    for (int32_t i = 1; i <= stepCount; ++i)
    {
        // The time is computed from the step's number instead of being added up, so rounding
        // errors don't build up towards the stop.
        const xform current = GetMotion(constant, sampler.Sample(constant.m_StartTime + float(i) * step).data());
        const xform delta = RelativeTo(previous, current);
        constant.m_AverageSpeed += delta.t;
        // This takes the angle about the y axis, in radians. For a quarter turn y and w are both
        // about 0.707, so atan(1) is a quarter of pi and twice that is half of pi. A quaternion
        // and its negative give the same angle. A step must turn by less than half a turn, or it
        // counts as one the other way.
        constant.m_AverageAngularSpeed += 2 * std::atan(delta.q[1] / delta.q[3]);
        previous = current;
    }
    const float duration = constant.m_StopTime - constant.m_StartTime;
    constant.m_AverageSpeed /= duration;
    constant.m_AverageAngularSpeed /= duration;
    // Mirroring flips x, which also reverses the sense of turning about y.
    if (constant.m_Mirror)
    {
        constant.m_AverageSpeed *= Float4{-1, 1, 1, 0};
        constant.m_AverageAngularSpeed = -constant.m_AverageAngularSpeed;
    }
    // Motion that stays in the loop doesn't move the object, so its axes are cleared. With both
    // flags set no speed is left.
    if (constant.m_LoopBlendPositionXZ)
        constant.m_AverageSpeed *= Float4{0, 1, 0, 0};
    if (constant.m_LoopBlendPositionY)
        constant.m_AverageSpeed *= Float4{1, 0, 1, 0};
}
