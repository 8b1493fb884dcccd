#include "Modules/Animation/Retargeting/LimbSolvers.h"

#include "Modules/Animation/Data/SkeletonPoseSpace.h"
#include "Modules/Animation/Human/MuscleSpace.h"
#include "Runtime/Math/Angles.h"

namespace
{
constexpr Float4 kAlongBone = {1, 0, 0, 0};

/// Two bones of a limb. The upper one keeps its direction. The lower one stays as it is in the parent of the upper one,
/// so that the rotation of either joint follows from the other's.
class BonePair
{
public:
    BonePair(const Human& human, SkeletonPose& local, int32_t upperBone, int32_t lowerBone)
        : m_Upper(local[human.GetNode(upperBone)].q)
        , m_Lower(local[human.GetNode(lowerBone)].q)
        , m_UpperPostQ(human.GetAxes(upperBone).m_PostQ)
    {
        const Skeleton& skeleton = *human.m_Skeleton;
        int32_t node = skeleton.GetParent(human.GetNode(lowerBone));
        for (; node > human.GetNode(upperBone); node = skeleton.GetParent(node))
            m_Between = QuatMul(local[node].q, m_Between);
        m_LowerInParent = QuatMul(QuatMul(m_Upper, m_Between), m_Lower);
        m_Direction = QuatRotate(QuatMul(m_Upper, m_UpperPostQ), kAlongBone);

        const Axes& axes = human.GetAxes(lowerBone);
        m_Before = QuatConjugate(QuatMul(m_Between, axes.m_PreQ));
        m_After = QuatMul(m_LowerInParent, axes.m_PostQ);
    }

    /// The rotation of the lower joint in its own space.
    Float4 GetLowerJoint() const { return QuatMul(QuatMul(m_Before, QuatConjugate(m_Upper)), m_After); }
    /// Turns the lower joint towards that rotation, as far as the upper bone's direction allows.
    void SetLowerJoint(Float4 joint)
    {
        SetUpper(QuatNormalizeFast(QuatMul(QuatMul(m_After, QuatConjugate(joint)), m_Before)));
    }
    void SetUpper(Float4 rotation)
    {
        const Float4 direction = QuatRotate(QuatMul(rotation, m_UpperPostQ), kAlongBone);
        m_Upper = QuatMul(ShortestArc(direction, m_Direction), rotation);
    }

    void Finish()
    {
        m_Upper = QuatNormalizeFast(m_Upper);
        m_Lower = QuatNormalizeFast(QuatMul(QuatConjugate(QuatMul(m_Upper, m_Between)), m_LowerInParent));
    }

private:
    Float4& m_Upper;
    Float4& m_Lower;
    const Float4 m_UpperPostQ;
    Float4 m_Between = kIdentityRotation; // nodes without a part in the human
    Float4 m_LowerInParent;
    Float4 m_Direction;
    Float4 m_Before, m_After; // lead from the upper bone to the lower joint, and back
};

/// The tangent of half an angle, for small angles in degrees.
constexpr float GetHalfTangent(float angle)
{
    return angle * 0.5F * kDegreesToRadians;
}
} // namespace

void HumanTwistSolve(const Human& human, SkeletonPose& local, int32_t upper, int32_t lower, float factor)
{
    BonePair pair(human, local, upper, lower);
    const int32_t node = human.GetNode(upper);
    Float4 dof = SkeletonNodeGetDoF(*human.m_Skeleton, local, node);
    dof[0] *= factor;
    SkeletonNodeSetDoF(*human.m_Skeleton, local, dof, node);
    pair.SetUpper(local[node].q);
    pair.Finish();
}

void HumanLimbFixMiddle(const Human& human, SkeletonPose& local, int32_t upper, int32_t middle, int32_t iterations,
                        float threshold)
{
    BonePair pair(human, local, upper, middle);
    const float small = GetHalfTangent(threshold);
    float previous = __builtin_inff();
    for (int32_t i = 0; i < iterations; ++i)
    {
        Float4 swing = SeparateTwist(GetHalfTangents(pair.GetLowerJoint()));
        const float size = __builtin_fabsf(swing[1]);
        if (size < small || (size < 10 * small && size > previous))
            break;
        previous = size;
        swing[1] = 0;
        pair.SetLowerJoint(JoinTwist(swing));
    }
    pair.Finish();
}

void HumanLimbFixEnd(const Human& human, SkeletonPose& local, int32_t lower, int32_t end, int32_t iterations,
                     float threshold)
{
    BonePair pair(human, local, lower, end);
    const float small = GetHalfTangent(threshold);
    float previous = __builtin_inff();
    for (int32_t i = 0; i < iterations; ++i)
    {
        Float4 swing = SeparateTwist(GetHalfTangents(pair.GetLowerJoint()));
        const float size = __builtin_fabsf(swing[0]);
        if (size < small || (i >= 2 && size > previous))
            break;
        previous = size;
        swing[0] = 0;
        pair.SetLowerJoint(i == 0 ? kIdentityRotation : JoinTwist(swing)); // starts from where all muscles are 0
    }
    pair.Finish();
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
