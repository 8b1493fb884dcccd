#include "Modules/Animation/Retargeting/LimbSolvers.h"

#include "Modules/Animation/Data/SkeletonPoseSpace.h"
#include "Modules/Animation/Human/MuscleSpace.h"

#include <cmath>

namespace
{
/// Two bones of a limb. All rotations are as the upper one's parent sees them.
class BonePair
{
public:
    BonePair(const Human& human, SkeletonPose& local, int32_t upperBone, int32_t lowerBone)
        : upperAxes(human.GetAxes(upperBone))
        , lowerAxes(human.GetAxes(lowerBone))
        , upper(local[human.GetNode(upperBone)].q)
        , lower(local[human.GetNode(lowerBone)].q)
        , m_StartOfUpper(upper)
    {
        const Skeleton& skeleton = *human.m_Skeleton;
        int32_t node = skeleton.GetParent(human.GetNode(lowerBone));
        for (; node > human.GetNode(upperBone); node = skeleton.GetParent(node))
            m_Between = QuatMul(local[node].q, m_Between);
        m_StartOfLower = GetLowerInParent();
    }

    Float4 GetLowerInParent() const { return QuatNormalizeFast(QuatMul(QuatMul(upper, m_Between), lower)); }

    /// Turns the upper bone so that the lower one is where it was at the start. It keeps its direction, so the lower
    /// one must make up for the rest.
    void MoveDifferenceUp()
    {
        const Float4 difference = QuatMul(m_StartOfLower, QuatConjugate(GetLowerInParent()));
        upper = QuatNormalizeFast(QuatMul(difference, upper));
        RestoreLower();
    }
    void RestoreLower()
    {
        AlignBoneAxis(m_StartOfUpper, upper, upperAxes.m_PostQ);
        lower = QuatNormalizeFast(QuatMul(QuatConjugate(QuatMul(upper, m_Between)), m_StartOfLower));
    }

    const Axes& upperAxes;
    const Axes& lowerAxes;
    Float4& upper;
    Float4& lower;

private:
    Float4 m_Between = kIdentityRotation; // nodes without a part in the human
    Float4 m_StartOfUpper;
    Float4 m_StartOfLower;
};

/// In degrees, from the tangent of its half.
float GetAngle(float halfTangent)
{
    return std::abs(2 * std::atan(halfTangent)) * 57.29578F;
}
} // namespace

void HumanTwistSolve(const Human& human, SkeletonPose& local, int32_t upper, int32_t lower, float factor)
{
    BonePair pair(human, local, upper, lower);
    const int32_t node = human.GetNode(upper);
    Float4 dof = SkeletonNodeGetDoF(*human.m_Skeleton, local, node);
    dof[0] *= factor;
    SkeletonNodeSetDoF(*human.m_Skeleton, local, dof, node);
    pair.RestoreLower();
}

void HumanLimbFixMiddle(const Human& human, SkeletonPose& local, int32_t upper, int32_t middle, int32_t iterations,
                        float threshold)
{
    BonePair pair(human, local, upper, middle);
    float previous = 360;
    for (int32_t i = 0; i < iterations; ++i)
    {
        Float4 swing = SeparateTwist(GetHalfTangents(ToJointSpace(pair.lowerAxes, pair.lower)));
        const float angle = GetAngle(swing[1]);
        if (angle < threshold || (angle < 10 * threshold && angle > previous))
            return;
        previous = angle;
        swing[1] = 0;
        pair.lower = FromJointSpace(pair.lowerAxes, JoinTwist(swing));
        pair.MoveDifferenceUp();
    }
}

void HumanLimbFixEnd(const Human& human, SkeletonPose& local, int32_t lower, int32_t end, int32_t iterations,
                     float threshold)
{
    BonePair pair(human, local, lower, end);
    float previous = 360;
    for (int32_t i = 0; i < iterations; ++i)
    {
        Float4 swing = SeparateTwist(GetHalfTangents(ToJointSpace(pair.lowerAxes, pair.lower)));
        const float angle = GetAngle(swing[0]);
        if (angle < threshold || (i >= 2 && angle > previous))
            return;
        previous = angle;
        if (i == 0) // starts from where all muscles are 0
        {
            pair.upper = FromJointSpace(pair.upperAxes, kIdentityRotation);
            pair.lower = FromJointSpace(pair.lowerAxes, kIdentityRotation);
        }
        else
        {
            swing[0] = 0;
            pair.lower = FromJointSpace(pair.lowerAxes, JoinTwist(swing));
        }
        pair.MoveDifferenceUp();
    }
}

void HumanClampBoneToMuscles(const Human& human, const SkeletonPose& reference, HumanPose& pose, SkeletonPose& global,
                             SkeletonPose& local, int32_t bone, int32_t stop)
{
    const Skeleton& skeleton = *human.m_Skeleton;
    const int32_t node = human.GetNode(bone);
    Float4 dof = SkeletonNodeGetDoF(skeleton, local, node);
    for (int32_t axis = 0; axis < 3; ++axis)
    {
        const int32_t muscle = BodyMuscleFromBone(bone, axis);
        if (muscle >= 0)
            pose.m_DoFArray[muscle] = dof[axis];
        else
            dof[axis] = 0;
    }
    SkeletonNodeSetDoF(skeleton, local, dof, node);
    SkeletonPoseComputeGlobalQNode(skeleton, local, global, node, human.GetNode(stop));
    SkeletonPoseAlignBoneAxis(skeleton, reference, global, node);
    SkeletonPoseComputeLocalQChain(skeleton, global, local, node, node);
}
