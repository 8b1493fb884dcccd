/*
 * Does arithmetic on whole poses: reset, copy, add, subtract, weight, mirror and blend. Apart from
 * mirroring, each operation hands ForEachPart one function for transforms and one for plain
 * values, and it walks the same parts of one to three poses in step. Parts that it doesn't visit,
 * such as look-at and the goals' weights and hints, change only where a function names them
 * itself. Averages run through HumanPoseZero, HumanPoseAccumulate and
 * HumanPoseNormalizeAccumulated, in that order.
 */
#include "Modules/Animation/Human/HumanPoseOperations.h"

#include <algorithm>

/// Goes through the parts of several poses at once: calls transform(bit of the mask, transforms...) for the root and
/// the goals, and number(bit, values...) for muscles and movements.
template <class Transform, class Number, class... Poses>
static void ForEachPart(Transform transform, Number number, Poses&... poses)
{
    transform(HumanPoseMask::kRoot, poses.m_RootX...);
    for (uint32_t i = 0; i < kHumanGoalCount; ++i)
        transform(HumanPoseMask::kGoals + i, poses.m_GoalArray[i].m_X...);
    for (uint32_t i = 0; i < kHumanMuscleCount; ++i)
        number(HumanPoseMask::kMuscles + i, poses.m_DoFArray[i]...);
    for (uint32_t i = 0; i < kHandMuscleCount; ++i)
        number(HumanPoseMask::kLeftFingers, poses.m_LeftHandPose.m_DoFArray[i]...);
    for (uint32_t i = 0; i < kHandMuscleCount; ++i)
        number(HumanPoseMask::kRightFingers, poses.m_RightHandPose.m_DoFArray[i]...);
    for (uint32_t i = 0; i < kHumanTDoFCount; ++i)
        number(HumanPoseMask::kTranslations + i, poses.m_TDoFArray[i]...);
}

static constexpr auto kReset = [](uint32_t, auto& part) { part = std::remove_reference_t<decltype(part)>{}; };

void HumanPoseReset(HumanPose& pose)
{
    ForEachPart(kReset, kReset, pose);
    pose.m_LookAtPosition = pose.m_LookAtWeight = Float4{};
}

void HumanPoseZero(HumanPose& pose)
{
    // The rotation is all zeros, not the identity, because HumanPoseAccumulate adds to it; an
    // identity would count as one more pose in the average.
    ForEachPart([](uint32_t, xform& x) { x = {.q = Float4{}}; }, kReset, pose);
}

void HumanPoseCopy(HumanPose& destination, const HumanPose& source, bool musclesOnly)
{
    const auto copy = [](uint32_t, auto& to, const auto& from) { to = from; };
    // With musclesOnly, the root and the goals' transforms keep their values.
    ForEachPart([&](uint32_t, xform& to, const xform& from) { to = musclesOnly ? to : from; }, copy, destination,
                source);
    if (musclesOnly)
        return;
    destination.m_LookAtPosition = source.m_LookAtPosition;
    destination.m_LookAtWeight = source.m_LookAtWeight;
    // Takes the goals' weights and hints too, which ForEachPart leaves out.
    std::copy_n(source.m_GoalArray, kHumanGoalCount, destination.m_GoalArray);
}

void HumanPoseCopyMasked(HumanPose& destination, const HumanPose& source, const HumanPoseMask& mask)
{
    // Only the full mask brings look-at, goal weights and hints along. With any other mask the
    // destination keeps its own.
    if (mask == FullHumanPoseMask())
        return HumanPoseCopy(destination, source);
    const auto copy = [&]<class T>(uint32_t bit, T& to, const T& from) { to = mask.Test(bit) ? from : T{}; };
    ForEachPart(copy, copy, destination, source);
}

void HumanPoseApplyMask(HumanPose& pose, const HumanPoseMask& mask)
{
    const auto keep = [&]<class T>(uint32_t bit, T& part)
    {
        if (!mask.Test(bit))
            part = T{};
    };
    ForEachPart(keep, keep, pose);
}

void HumanPoseAdd(HumanPose& destination, const HumanPose& a, const HumanPose& b)
{
    // The order of the product matters: y is applied within the frame of x. Muscles simply add up.
    ForEachPart([](uint32_t, xform& to, const xform& x, const xform& y) { to = x * y; },
                [](uint32_t, auto& to, const auto& x, const auto& y) { to = x + y; }, destination, a, b);
}

void HumanPoseSub(HumanPose& destination, const HumanPose& a, const HumanPose& b)
{
    ForEachPart(
        [](uint32_t, xform& to, const xform& x, const xform& from)
        {
            // Expresses x in the frame of the pose subtracted, so that HumanPoseAdd(b, difference)
            // leads back to a when scales are 1. A muscle at 0.8 less 0.5 gives 0.3. The scale
            // isn't subtracted but left at its default.
            const Float4 back = QuatConjugate(from.q);
            to = {QuatRotate(back, x.t - from.t), QuatMul(back, x.q)};
        },
        [](uint32_t, auto& to, const auto& x, const auto& from) { to = x - from; }, destination, a, b);
}

void HumanPoseWeight(HumanPose& destination, const HumanPose& source, float weight)
{
    ForEachPart(
        [&](uint32_t, xform& to, const xform& x) {
            to = {x.t * weight, QuatWeight(x.q, weight)};
        },
        [&](uint32_t, auto& to, const auto& value) { to = value * weight; }, destination, source);
}

// --- Left and right ---

/// x changes its direction.
static Float4 MirrorVector(Float4 v)
{
    return v * Float4{-1, 1, 1, 0};
}
static Float4 MirrorRotation(Float4 q)
{
    // Mirroring across the plane x = 0 keeps turns about x and reverses those about y and z.
    return q * Float4{1, -1, -1, 1};
}

template <class T>
static void MirrorSides(T* values, uint32_t firstLeft, uint32_t firstRight, uint32_t count)
{
    // The two ranges must not overlap: legs are 21 to 28 and 29 to 36, arms 37 to 45 and 46 to 54.
    std::swap_ranges(values + firstLeft, values + firstLeft + count, values + firstRight);
}

void HumanPoseMirror(HumanPose& pose)
{
    // These numbers follow the order of kBodyMuscleNames and have to change with it. Muscles of
    // arms and legs swap sides below and keep their signs.
    for (const int muscle : {1, 2, 4, 5, 7, 8, 10, 11, 13, 14, 16, 18, 20}) // to the sides, or about the spine
        pose.m_DoFArray[muscle] = -pose.m_DoFArray[muscle];
    MirrorSides(pose.m_DoFArray, 21, 29, 8); // legs
    MirrorSides(pose.m_DoFArray, 37, 46, 9); // arms
    std::swap(pose.m_LeftHandPose.m_DoFArray, pose.m_RightHandPose.m_DoFArray);

    pose.m_RootX.t = MirrorVector(pose.m_RootX.t);
    pose.m_RootX.q = MirrorRotation(pose.m_RootX.q);
    // Goals lie in pairs of left and right. Only the transforms swap; weights and hints stay with
    // their index.
    for (uint32_t i = 0; i < kHumanGoalCount; i += 2)
        std::swap(pose.m_GoalArray[i].m_X, pose.m_GoalArray[i + 1].m_X);
    for (uint32_t i = 0; i < kHumanGoalCount; ++i)
    {
        // The joints of feet and hands are laid differently into the two sides.
        const Float4 halfTurn = i < kLeftHandGoal ? Float4{0, 1, 0, 0} : Float4{0, 0, 1, 0};
        xform& x = pose.m_GoalArray[i].m_X;
        x.t = MirrorVector(x.t);
        x.q = QuatNormalizeFast(QuatMul(MirrorRotation(x.q), halfTurn));
    }

    for (Float4& translation : pose.m_TDoFArray)
        translation = MirrorVector(translation);
    // The ranges follow kTDoFBones: legs from 5 and 9, arms from 13 and 17, four bones each. The
    // first five lie on the middle line and stay in place.
    MirrorSides(pose.m_TDoFArray, 5, 9, 4);
    MirrorSides(pose.m_TDoFArray, 13, 17, 4);
}

// --- Blending ---

void HumanPoseAccumulate(HumanPose& destination, const HumanPose& source, float weight)
{
    ForEachPart(
        [&](uint32_t, xform& to, const xform& x)
        {
            to.t += x.t * weight;
            // A quaternion and its negative are the same rotation, so each is aligned with the sum
            // first; otherwise two like rotations could cancel out. The sum isn't of unit length
            // until HumanPoseNormalizeAccumulated.
            to.q += QuatAlign(to.q, x.q * weight);
        },
        [&](uint32_t, auto& to, const auto& value) { to += value * weight; }, destination, source);
}

void HumanPoseNormalizeAccumulated(HumanPose& pose, float weightSum)
{
    // Weights of 0.3 and 0.5 leave 0.2 for the identity; a sum of 1 or more leaves none.
    // Translations and muscles aren't divided by the sum.
    const float missing = std::min(std::max(1 - weightSum, 0.0F), 1.0F);
    ForEachPart(
        [&](uint32_t, xform& x) {
            x.q = QuatNormalizeFast(x.q + Float4{0, 0, 0, missing});
        },
        [](uint32_t, auto&) {}, pose);
}

void HumanPoseBlendMasked(HumanPose& destination, const HumanPose& source, const HumanPoseMask& mask, float weight)
{
    // Written this way, the test also turns away a weight that is not a number.
    if (!(weight > 0))
        return;
    // Copies exactly and keeps weights above 1 from overshooting the source.
    if (weight >= 1)
    {
        const auto copy = [&](uint32_t bit, auto& to, const auto& from) { to = mask.Test(bit) ? from : to; };
        return ForEachPart(copy, copy, destination, source);
    }
    ForEachPart(
        [&](uint32_t bit, xform& to, const xform& x)
        {
            if (mask.Test(bit))
                to = {(x.t - to.t) * weight + to.t, QuatLerp(to.q, x.q, weight), (x.s - to.s) * weight + to.s};
        },
        [&](uint32_t bit, auto& to, const auto& value)
        { to = mask.Test(bit) ? value * weight + to * (1 - weight) : to; },
        destination, source);
}

void HumanPoseAddMasked(HumanPose& destination, const HumanPose& source, const HumanPoseMask& mask, float weight)
{
    if (!(weight > 0))
        return;
    ForEachPart(
        [&](uint32_t bit, xform& to, const xform& x)
        {
            // The weight has no upper limit here: at 2, a muscle's difference is added twice.
            if (mask.Test(bit))
                to = to * xform{x.t * weight, QuatWeight(x.q, weight)};
        },
        [&](uint32_t bit, auto& to, const auto& value) { to = mask.Test(bit) ? to + value * weight : to; }, destination,
        source);
}
