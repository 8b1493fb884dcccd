#include "Modules/Animation/Retargeting/HumanIK.h"

#include "Modules/Animation/Data/SkeletonPoseSpace.h"
#include "Modules/Animation/Human/MuscleSpace.h"
#include "Modules/Animation/Retargeting/LimbSolvers.h"
#include "Runtime/Math/Angles.h"

#include <algorithm>
#include <cmath>

static float Clamp01(float value)
{
    return std::min(std::max(value, 0.0F), 1.0F);
}

// --- Looking ---

namespace
{
/// Turns the body, the head and the eyes towards a target.
class LookAt
{
public:
    LookAt(const Human& human, const HumanPose& pose, SkeletonPose& local, SkeletonPose& global)
        : m_Human(human)
        , m_Skeleton(*human.m_Skeleton)
        , m_Local(local)
        , m_Global(global)
        , m_Head(human.GetNode(kHead))
        , m_Target(pose.m_LookAtPosition)
    {
    }

    void Run(Float4 weights)
    {
        const float clamp = Clamp01(weights[0]), body = Clamp01(weights[1]);
        const float head = Clamp01(weights[2]), eyes = Clamp01(weights[3]);
        if (clamp > 0)
            ClampTarget(clamp);
        if (body > 0)
            TurnBody(body);
        if (head > 0)
            TurnHead(head);
        if (eyes > 0)
            for (const HumanBoneIndex eye : {kLeftEye, kRightEye})
                if (m_Human.HasBone(eye))
                    TurnEye(eye, eyes);
    }

private:
    Float4 GetJoint(int32_t bone) const
    {
        return QuatNormalizeFast(QuatMul(m_Global[m_Human.GetNode(bone)].q, m_Human.GetAxes(bone).m_PostQ));
    }
    void UpdateGlobal(int32_t node, int32_t stopBone)
    {
        SkeletonPoseComputeGlobalNode(m_Skeleton, m_Local, m_Global, node, m_Human.GetNode(stopBone));
    }

    Float4 GetEyeCenter() const
    {
        Float4 eyes{}; // as the head sees them
        if (m_Human.HasBone(kLeftEye) && m_Human.HasBone(kRightEye))
            eyes = (GetPlaceInHead(kLeftEye) + GetPlaceInHead(kRightEye)) * 0.5F;
        return (m_Global[m_Head] * xform{eyes}).t;
    }
    /// The place of a bone at rest, as the head sees it. Eyes may hang on joints of the face.
    Float4 GetPlaceInHead(int32_t bone) const
    {
        const SkeletonPose& reference = *m_Human.m_SkeletonPose;
        const int32_t node = m_Human.GetNode(bone);
        Float4 place = reference[node].t;
        for (int32_t i = m_Skeleton.GetParent(node); i > m_Head; i = m_Skeleton.GetParent(i))
            place = (reference[i] * xform{place}).t;
        return place;
    }

    /// The point that the head looks at, as seen from a point in it. It is as far away as the target.
    Float4 GetPresentTarget(Float4 from) const
    {
        return from + QuatRotate(GetJoint(kHead), Float4{0, -Length3(m_Target - from), 0, 0});
    }

    /// Turns the bone by a part of what leads from one point to the other.
    void Aim(int32_t bone, float weight, Float4 from, Float4 to)
    {
        const int32_t node = m_Human.GetNode(bone);
        xform& x = m_Global[node];
        x.q = QuatNormalizeFast(QuatMul(QuatWeight(ShortestArc(from - x.t, to - x.t), weight), x.q));
        SkeletonPoseComputeLocalQChain(m_Skeleton, m_Global, m_Local, node, node);
    }

    /// A target too far to the side, or behind, moves in front of the head.
    void ClampTarget(float weight)
    {
        const Float4 eyes = GetEyeCenter();
        const Float4 forward = GetPresentTarget(eyes) - eyes;
        Float4 turn = ShortestArc(forward, m_Target - eyes);
        const float cosine = FastCosine(Splat((1 - weight) * 180 * kDegreesToRadians * 0.5F))[0];
        if (cosine > turn[3])
        {
            const float t = 1 - turn[3] * (1 - cosine) / ((1 - turn[3]) * cosine);
            turn = QuatNormalizeFast(turn + (kIdentityRotation - turn) * (t * t * t));
        }
        m_Target = eyes + QuatRotate(turn, forward);
    }

    void TurnBody(float weight)
    {
        const bool hasChest = m_Human.HasBone(kChest), hasUpperChest = hasChest && m_Human.HasBone(kUpperChest);
        const auto turn = [&](int32_t bone, bool isLast)
        { Aim(bone, isLast ? weight : weight * 0.5F, GetPresentTarget(m_Global[m_Head].t), m_Target); };
        turn(kSpine, !hasChest);
        if (hasChest)
        {
            UpdateGlobal(m_Head, kSpine);
            turn(kChest, !hasUpperChest);
        }
        if (hasUpperChest)
        {
            UpdateGlobal(m_Head, kChest);
            turn(kUpperChest, true);
        }
    }

    void TurnHead(float weight)
    {
        UpdateGlobal(m_Head, kSpine);
        if (m_Human.HasBone(kNeck))
            Aim(kNeck, weight * 0.5F, GetPresentTarget(GetEyeCenter()), m_Target);
        // On a neck with more joints, the head goes farther than to the target. Games have set their weights for that.
        for (int i = 0; i < 3; ++i) // the eyes move with the head
        {
            Aim(kHead, weight * weight, GetPresentTarget(GetEyeCenter()), m_Target);
            UpdateGlobal(m_Head, kHead);
        }
    }

    void TurnEye(int32_t eye, float weight)
    {
        const int32_t node = m_Human.GetNode(eye);
        UpdateGlobal(node, kSpine);
        const Float4 place = m_Global[node].t;
        Aim(eye, weight, place + QuatRotate(GetJoint(eye), Float4{Length3(m_Target - place), 0, 0, 0}), m_Target);
    }

    const Human& m_Human;
    const Skeleton& m_Skeleton;
    SkeletonPose& m_Local;
    SkeletonPose& m_Global;
    const int32_t m_Head;
    Float4 m_Target;
};
} // namespace

// --- Reaching ---

void LimbStretch(const Skeleton& skeleton, const SkeletonPose& global, const LimbNodes& limb, Float4 target,
                 float stretch, SkeletonPose& local)
{
    const Float4 top = global[limb.top].t, middle = global[limb.middle].t, end = global[limb.end].t;
    const float reach = Length3(target - top) / (Length3(middle - top) + Length3(end - middle));
    if (!(reach > 1 - stretch))
        return;
    const float u = Clamp01((reach - (1 - stretch)) / (2 * stretch));
    const float factor = stretch * u * u + 1;
    for (int32_t node = limb.end; node > limb.top; node = skeleton.GetParent(node)) // it may have more than three
        local[node].t *= factor;
}

/// The angle between two sides of a triangle, opposite to the third.
static float GetTriangleAngle(float a, float b, float opposite)
{
    const float cosine = (a * a + b * b - opposite * opposite) / (2 * a * b);
    return std::acos(std::min(std::max(cosine, -1.0F), 1.0F));
}

static void UpdateLocal(const Skeleton& skeleton, const SkeletonPose& global, SkeletonPose& local, int32_t node)
{
    SkeletonPoseComputeLocalChain(skeleton, global, local, node, node);
}

/// Inverse kinematics of two bones, by the law of cosines.
void LimbSolveIK(const Skeleton& skeleton, const LimbNodes& limb, Float4 target, float weight, SkeletonPose& local,
                 SkeletonPose& global)
{
    const auto [top, middle, end] = limb;
    const Float4 oldTop = local[top].q, oldMiddle = local[middle].q;

    // A little more open, and bent in the plane of the joint alone: then it is clear which way it bends.
    const Float4 dof = SkeletonNodeGetDoF(skeleton, local, middle);
    SkeletonNodeSetDoF(skeleton, local, Float4{dof[0], 0, 0.9F * dof[2], 0}, middle);
    SkeletonPoseComputeGlobalNode(skeleton, local, global, end, middle);

    const Float4 upper = global[middle].t - global[top].t, lower = global[end].t - global[middle].t;
    const float a = Length3(upper), b = Length3(lower);
    const float present = GetTriangleAngle(a, b, Length3(global[end].t - global[top].t));
    const float wanted = GetTriangleAngle(a, b, Length3(target - global[top].t));
    Float4 axis = TransformMath::Cross(upper, lower);
    axis[3] = 0;
    const Float4 half = Splat((present - wanted) / 2);
    Float4 bend = QuatNormalizeFast(axis) * FastSine(half);
    bend[3] = FastCosine(half)[0];
    global[middle].q = QuatNormalizeFast(QuatMul(bend, global[middle].q));
    UpdateLocal(skeleton, global, local, middle);
    local[middle].q = QuatLerp(oldMiddle, local[middle].q, weight);
    SkeletonPoseComputeGlobalNode(skeleton, local, global, end, middle);

    const Float4 start = global[top].t;
    global[top].q = QuatMul(ShortestArc(global[end].t - start, target - start), global[top].q);
    UpdateLocal(skeleton, global, local, top);
    const float rest = (1 - weight) * (1 - weight);
    local[top].q = QuatLerp(local[top].q, oldTop, rest * rest); // reaches out sooner than it bends
}

void LimbSolveHint(const Skeleton& skeleton, const LimbNodes& limb, Float4 hint, float weight, float threshold,
                   SkeletonPose& local, SkeletonPose& global)
{
    const Float4 top = global[limb.top].t;
    const Float4 toEnd = global[limb.end].t - top, toMiddle = global[limb.middle].t - top;
    const float length = Length3(toEnd);
    if (!(length > 0))
        return;
    const Float4 line = toEnd / length;
    const auto across = [&](Float4 v) { return v - DotLanes3(v, line) * line; };
    const Float4 present = across(toMiddle), wanted = across(hint - top);
    const float distance = Length3(present);
    if (!(distance > 0 && Length3(wanted) > 0))
        return;
    const float least = (Length3(global[limb.end].t - global[limb.middle].t) + Length3(toMiddle)) * threshold;
    if (!(least < distance))
        return;
    const float fade = 2 * least < distance ? 1 : 1 - (2 * least - distance) / least;
    const Float4 turn = QuatWeight(ShortestArc(present, wanted), fade * weight);
    global[limb.top].q = QuatNormalizeFast(QuatMul(turn, global[limb.top].q));
    UpdateLocal(skeleton, global, local, limb.top);
}

// --- All ---

static void SolveGoalRotation(const Human& human, int32_t bone, Float4 rotation, float weight, SkeletonPose& local,
                              SkeletonPose& global)
{
    const Skeleton& skeleton = *human.m_Skeleton;
    const int32_t node = human.GetNode(bone);
    const Float4 postRotation = human.GetAxes(bone).m_PostQ;
    SkeletonPoseComputeGlobalNode(skeleton, local, global, node, human.GetNode(kHips));
    const Float4 joint = QuatNormalizeFast(QuatMul(global[node].q, postRotation));
    global[node].q = QuatNormalizeFast(QuatMul(QuatLerp(joint, rotation, weight), QuatConjugate(postRotation)));
    SkeletonPoseComputeLocalQChain(skeleton, global, local, node, node);
}

void HumanSolveIK(const Human& human, const HumanPose& pose, SkeletonPose& local, SkeletonPose& global)
{
    constexpr float kNearlyStraight = 0.05F;
    const Skeleton& skeleton = *human.m_Skeleton;
    LookAt(human, pose, local, global).Run(pose.m_LookAtWeight);

    for (int32_t i = 0; i < kHumanGoalCount; ++i)
    {
        const HumanGoal& goal = pose.m_GoalArray[i];
        const GoalBones& bones = kGoalBones[i];
        const LimbNodes limb = {human.GetNode(bones.upper), human.GetNode(bones.middle), human.GetNode(bones.end)};
        const auto updateGlobal = [&](int32_t stop)
        { SkeletonPoseComputeGlobalNode(skeleton, local, global, limb.end, stop); };
        if (goal.m_WeightT > 0)
        {
            const float weight = Clamp01(goal.m_WeightT);
            updateGlobal(human.GetNode(kHips));
            const Float4 end = global[limb.end].t;
            const float stretch = i < kLeftHandGoal ? human.m_LegStretch : human.m_ArmStretch;
            LimbStretch(skeleton, global, limb, end + (goal.m_X.t - end) * weight, stretch * weight, local);
            updateGlobal(limb.top);
            LimbSolveIK(skeleton, limb, goal.m_X.t, weight, local, global);
        }
        if (goal.m_HintWeightT > 0)
        {
            updateGlobal(limb.top);
            LimbSolveHint(skeleton, limb, goal.m_HintT, Clamp01(goal.m_HintWeightT), kNearlyStraight, local, global);
        }
    }
    for (int32_t i = 0; i < kHumanGoalCount; ++i)
    {
        const HumanGoal& goal = pose.m_GoalArray[i];
        if (!(goal.m_WeightR > 0))
            continue;
        SolveGoalRotation(human, kGoalBones[i].end, goal.m_X.q, Clamp01(goal.m_WeightR), local, global);
        HumanLimbFixEnd(human, local, kGoalBones[i].middle, kGoalBones[i].end, 1, kNearlyStraight);
    }
}

HumanPose HumanPoseRelativeTo(const xform& object, const HumanPose& pose)
{
    HumanPose result = pose;
    result.m_RootX = RelativeTo(object, pose.m_RootX);
    result.m_LookAtPosition = RelativeTo(object, {pose.m_LookAtPosition}).t;
    for (HumanGoal& goal : result.m_GoalArray)
    {
        goal.m_X = RelativeTo(object, goal.m_X);
        goal.m_HintT = RelativeTo(object, {goal.m_HintT}).t;
    }
    return result;
}
