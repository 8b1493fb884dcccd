/*
 * Fills a human pose from a flat list of curve values, finding each value by its fixed human curve
 * number. One template serves both evaluated values and stored start values, so the two share a
 * layout. For playback the pose is read first, then bent towards its loop, then mirrored, and last
 * moved to where the root motion has put the body.
 */
#include "Modules/Animation/ClipEvaluation/ClipHumanPose.h"

#include "Modules/Animation/ClipEvaluation/ClipTime.h"
#include "Modules/Animation/ClipEvaluation/HumanCurveReader.h"
#include "Modules/Animation/Human/HumanPoseOperations.h"

template <class Reader>
static void ReadPose(const Reader& reader, HumanPose& pose)
{
    pose.m_RootX = reader.GetTransform(kRootCurveStart);
    for (int32_t i = 0; i < kHumanGoalCount; ++i)
    {
        // A goal takes seven curves, three for position and four for rotation, so goal 2 starts at
        // curve 14 + 7 * 2 = 28.
        const xform goal = reader.GetTransform(kGoalCurveStart + 7 * i);
        pose.m_GoalArray[i].m_X.t = goal.t;
        pose.m_GoalArray[i].m_X.q = goal.q;
    }
    for (int32_t i = 0; i < kHumanMuscleCount; ++i)
        pose.m_DoFArray[i] = reader.Get(kMuscleCurveStart + i);
    for (int32_t i = 0; i < kHandMuscleCount; ++i)
    {
        pose.m_LeftHandPose.m_DoFArray[i] = reader.Get(kLeftHandCurveStart + i);
        pose.m_RightHandPose.m_DoFArray[i] = reader.Get(kRightHandCurveStart + i);
    }
    for (int32_t i = 0; i < kHumanTDoFCount; ++i)
        pose.m_TDoFArray[i] = reader.GetVector(kTDoFCurveStart + 3 * i);
}

void HumanPoseFromClipValues(const ClipMuscleConstant& constant, const float* values, HumanPose& pose)
{
    ReadPose(ReadHumanCurves(constant, values), pose);
}

void HumanPoseFromClipStartValues(const ClipMuscleConstant& constant, HumanPose& pose)
{
    ReadPose(ReadHumanCurvesAt<&ValueDelta::m_Start>(constant), pose);
}

void HumanPoseFromClip(const ClipMuscleConstant& constant, const ClipMuscleInput& input, const float* values,
                       const RootMotionResult& root, HumanPose& pose, bool loop)
{
    HumanPoseFromClipValues(constant, values, pose);
    if (loop && constant.m_LoopBlend)
    {
        // The correction grows with the place in the clip: nothing at 0, a quarter of the delta
        // pose at 0.25, all of it at 1.
        const ClipTime time = ComputeClipTime(loop, input.time, constant.m_StartTime, constant.m_StopTime,
                                              constant.m_CycleOffset + input.cycleOffset, input.speed, input.frameRate);
        HumanPose delta;
        HumanPoseWeight(delta, constant.m_DeltaPose, time.normalizedTime);
        HumanPoseAdd(pose, pose, delta);
    }
    // A mirrored clip that is played mirrored comes out as it is stored.
    if (constant.m_Mirror != input.mirror)
        HumanPoseMirror(pose);
    // This follows mirroring, so that the transform from the root motion goes in as it was
    // computed. The goals were relative to the body and are now carried along with it.
    pose.m_RootX = root.rootX;
    for (HumanGoal& goal : pose.m_GoalArray)
        goal.m_X = root.rootX * goal.m_X;
}
