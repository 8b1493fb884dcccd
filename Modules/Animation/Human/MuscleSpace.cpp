/*
 * Turns the local rotation of a skeleton node into three DoF values and back, and sets up the
 * joints that this relies on. Reading goes from the rotation to joint space, to tangents of half
 * angles with the twist separated, to angles, and last to shares of the limits; writing takes
 * these steps backwards. Euler joints go by Euler angles instead of tangents. Both directions
 * share the helpers for signs and limits, so a change to one direction needs its counterpart in
 * the other.
 */
#include "Modules/Animation/Human/MuscleSpace.h"

#include "Modules/Animation/Human/HumanTrait.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Math/QuaternionToEulerSIMD.h"

#include <cmath>

/// Good to some 1e-7.
static Float4 Arctangent(Float4 v)
{
    // Brings the argument down to at most 0.4142 for the short polynomial: a large x uses pi/2 +
    // atan(-1 / x), a medium one pi/4 + atan((x - 1) / (x + 1)). For x = 1 this leaves r = 0, and
    // the answer is pi/4.
    const Float4 x = Abs(v);
    const Int4 isLarge = x > 2.4142136F, isMedium = x > 0.41421357F;
    const Float4 r = (isLarge ? Splat(-1) : isMedium ? x - 1 : x) / (isLarge ? x : isMedium ? x + 1 : Splat(1));
    const Float4 start = isLarge ? Splat(kPi / 2) : isMedium ? Splat(kPi / 4) : Float4{};
    const Float4 r2 = r * r;
    const Float4 angle =
        start + (r + r * r2 * (-0.33332950F + r2 * (0.19977711F + r2 * (-0.13877686F + r2 * 0.080537446F))));
    // The angle belongs to the magnitude and isn't negative, so setting the sign bit is enough to
    // give it the sign of v.
    return Float4(Int4(angle) | SignBits(v));
}

static Float4 TangentWithinQuarterTurn(Float4 angle)
{
    // The cosine is the sine of a quarter turn less the angle. Abs makes that work for both signs,
    // as long as the angle stays within a quarter turn.
    const Float4 turns = angle * (1 / kFullTurn);
    return SineOfTurns(turns) / SineOfTurns(0.25F - Abs(turns));
}

/// How far the joint goes towards where the value points. 0: not at all; below 0: there is no limit.
static Float4 GetLimit(const Limit& limit, Float4 value)
{
    // The minimum is turned over so that the value keeps its sign: with m_Min = -0.7, a value of
    // -0.5 times 0.7 gives -0.35.
    return value < Float4{} ? -limit.m_Min : limit.m_Max;
}

static Float4 FlipSigns(Float4 v, const Axes& axes)
{
    // Only the sign bit of m_Sgn counts, not its size. Flipping twice restores the value, so
    // reading and writing can use the same call.
    return Float4(Int4(v) ^ SignBits(axes.m_Sgn));
}

Float4 SkeletonNodeGetDoF(const Skeleton& skeleton, const SkeletonPose& local, int32_t node)
{
    const Float4 rotation = local[node].q;
    const Axes* axes = skeleton.GetAxes(node);
    if (!axes)
        return GetHalfTangents(rotation);

    const Float4 joint = ToJointSpace(*axes, rotation);
    Float4 angles;
    if (axes->m_Type == kAxesEuler)
    {
        const Float4 q = QuatNormalizeFast(joint);
        angles = QuaternionToEulerSIMD(Quaternionf(q[0], q[1], q[2], q[3]), kOrderXYZ);
    }
    else
    {
        Float4 tangents = GetHalfTangents(joint);
        if (axes->m_Type == kAxesTwistFirst)
        {
            tangents = SeparateTwist(tangents);
        }
        else if (axes->m_Type == kAxesTwistLast)
        {
            // Solves y' = y - x * z and z' = z + x * y, the twist-last form of JointFromDoF, for y
            // and z. With x = 1, y' = 0.25 and z' = 0.75, it finds y = 0.5 and z = 0.25.
            const float x = tangents[0], y = tangents[1], z = tangents[2];
            const float scale = 1 / (1 + x * x);
            tangents = Float4{x, (z * x + y) * scale, (z - y * x) * scale, 0};
        }
        angles = 2 * Arctangent(FlipSigns(tangents, *axes));
    }
    const Float4 limit = GetLimit(axes->m_Limit, angles);
    // Decided for each lane: a limit of 0.7 turns 0.35 radians into 0.5, a lane without a limit
    // stays in radians, and a locked one gives 0 instead of a division by zero.
    return limit > Float4{} ? angles / limit : limit < Float4{} ? angles : Float4{};
}

Float4 JointFromDoF(const Axes& axes, Float4 dof)
{
    if (axes.m_Type == kAxesEuler)
        return QuatFromEuler(dof, kOrderXYZ);

    const Float4 limit = GetLimit(axes.m_Limit, dof);
    const Float4 angles = limit > Float4{} ? dof * limit : limit < Float4{} ? dof : Float4{};
    // Within one turn, and short of the half turn, where the tangent ends.
    constexpr float kLargest = 1.5707954F;
    // 270 degrees are 0.75 turns, which round to 1 and leave -90, so the half is -45 and its
    // tangent -1.
    Float4 half = (angles - kFullTurn * RoundToEven(angles * (1 / kFullTurn))) * 0.5F;
    half = half > kLargest ? Splat(kLargest) : half < -kLargest ? Splat(-kLargest) : half;
    Float4 tangents = FlipSigns(TangentWithinQuarterTurn(half), axes);

    if (axes.m_Type == kAxesTwistFirst)
        return JoinTwist(tangents);
    const float x = tangents[0], y = tangents[1], z = tangents[2];
    tangents[3] = 1;
    // Twist (x, 0, 0, 1) times swing (0, y, z, 1); JoinTwist multiplies them in the other order.
    // For the remaining types the tangents themselves are the rotation.
    return axes.m_Type == kAxesTwistLast ? Float4{x, y - x * z, x * y + z, 1} : tangents;
}

void SkeletonNodeSetDoF(const Skeleton& skeleton, SkeletonPose& local, Float4 dof, int32_t node)
{
    if (const Axes* axes = skeleton.GetAxes(node))
    {
        local[node].q = FromJointSpace(*axes, JointFromDoF(*axes, dof));
        return;
    }
    // Without a joint the values are half tangents, as SkeletonNodeGetDoF gives them. With w = 1,
    // normalizing makes them a rotation again, whatever the fourth lane held.
    dof[3] = 1;
    local[node].q = QuatNormalizeFast(dof);
}

/// The direction of the rotation's x axis.
static Float4 GetXAxis(Float4 q)
{
    return QuatRotate(q, Float4{1, 0, 0, 0});
}

void AlignBoneAxis(Float4 reference, Float4& rotation, Float4 postRotation)
{
    // The bone lies along x in joint space, hence the post-rotation. The arc is multiplied from
    // the left because it is global, like the rotations.
    const Float4 wanted = GetXAxis(QuatMul(reference, postRotation));
    const Float4 present = GetXAxis(QuatMul(rotation, postRotation));
    rotation = QuatMul(ShortestArc(present, wanted), rotation);
}

void SkeletonNodeAlignBoneAxis(const Skeleton& skeleton, Float4 reference, Float4& rotation, int32_t node)
{
    if (const Axes* axes = skeleton.GetAxes(node))
        AlignBoneAxis(reference, rotation, axes->m_PostQ);
}

void SkeletonPoseAlignBoneAxis(const Skeleton& skeleton, const SkeletonPose& reference, SkeletonPose& pose,
                               int32_t node)
{
    SkeletonNodeAlignBoneAxis(skeleton, reference[node].q, pose[node].q, node);
}

// --- Setup ---

namespace
{
/// The bone along x.
struct BoneFrame
{
    /// Returns false, and changes nothing, when there is no such direction, or it is that of the main axis.
    bool PointTo(Float4 direction, Float4 mainAxis)
    {
        constexpr float kNone = 1e-15F;
        const float length = Length3(direction);
        const Float4 across = TransformMath::Cross(mainAxis, direction);
        // Negating the whole test makes a NaN length count as no direction, too.
        if (!(length > kNone && Length3(across) > kNone))
            return false;
        x = direction / length;
        // With these two products, z becomes the main axis less its part along the bone: direction
        // x and main axis z give y and z themselves.
        y = across / Length3(across);
        z = TransformMath::Cross(x, y);
        return true;
    }

    Float4 x = {1, 0, 0, 0}, y = {0, 0, 1, 0}, z = {0, 1, 0, 0};
};
} // namespace

void SetupAxes(const Skeleton& skeleton, const SkeletonPose& global, const BoneAxesDefault& description, int32_t node,
               int32_t child, bool isLeft, float lengthFactor)
{
    Axes* axes = skeleton.GetAxes(node);
    if (!axes)
        return;
    axes->m_Limit = {description.minimum * kDegreesToRadians, description.maximum * kDegreesToRadians};
    // One description serves both sides: for the right one, x and z change their signs and y keeps
    // its own.
    axes->m_Sgn = description.signs * (isLeft ? Float4{1, 1, 1, 0} : Float4{-1, 1, -1, 0});
    axes->m_Type = kAxesTwistFirst;

    BoneFrame frame;
    float length = 1;
    if (child != -1)
    {
        // A negative factor makes the frame point away from the child.
        Float4 toChild = lengthFactor * (global[child].t - global[node].t);
        toChild[3] = 0;
        if (frame.PointTo(toChild, description.mainAxis))
            length = Length3(toChild);
    }
    // A fixed axis replaces the direction to the child, while the length measured above stays.
    // Code -2 gives (0, -1, 0). If PointTo refuses the axis, the frame remains as it was.
    if (const int32_t code = description.secondaryAxis)
    {
        const int32_t number = std::abs(code);
        Float4 axis{};
        axis[number - 1] = code > 0 ? 1 : -1;
        frame.PointTo(axis, description.mainAxis);
    }
    axes->m_Length = std::abs(lengthFactor) * length;

    Float4 preRotation = description.preRotation;
    // Negating w alone gives the opposite rotation, which is what the right side uses.
    if (!isLeft)
        preRotation[3] = -preRotation[3];
    const Float4 rotation = QuatFromAxes(frame.x, frame.y, frame.z);
    const int32_t parent = skeleton.GetParent(node);
    const Float4 parentRotation = parent == -1 ? kIdentityRotation : global[parent].q;
    // With a joint at zero, `rotation` cancels out of m_PreQ times the inverse of m_PostQ. What
    // remains is the node's rotation in the given pose with the pre-rotation applied globally, so
    // that is the pose where all DoF values are 0.
    axes->m_PostQ = QuatNormalizeFast(QuatMul(QuatConjugate(global[node].q), rotation));
    axes->m_PreQ = QuatNormalizeFast(QuatMul(QuatMul(QuatConjugate(parentRotation), preRotation), rotation));
}
