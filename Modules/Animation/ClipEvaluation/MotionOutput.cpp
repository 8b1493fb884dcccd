/*
 * Combines the steps of several clips into one. A blend starts from zeros, adds each source by its
 * weight and then repairs the rotations and weights in MotionOutputNormalize, so the humanoid flag
 * and the mask must stay the same through the whole sequence. MotionOutputCopy and
 * MotionOutputLerp instead put a source over an output that is complete already. None of these
 * touches deltaTime; MotionOutputStretch does, and scales the movement with it.
 */
#include "Modules/Animation/ClipEvaluation/MotionOutput.h"

#include <algorithm>
#include <cmath>
#include <utility>

Float4 MotionOutput::GetVelocity() const
{
    return deltaTime != 0 ? deltaPosition / deltaTime : Float4{};
}

Float4 MotionOutput::GetAngularVelocity() const
{
    Float4 axis = QuatNormalizeFast(deltaRotation);
    const float w = axis[3];
    axis[3] = 0;
    const float sine = Length3(axis);
    // The vector part of a unit quaternion is the axis times the sine of half the angle, so
    // dividing by the sine leaves an axis of length 1. For a quarter turn in 0.5 s, sine and w are
    // both 0.707, which gives 2 * 0.785 / 0.5 = 3.14 radians per second.
    return deltaTime != 0 && sine > 0 ? axis * (2 * std::atan2(sine, std::abs(w)) / (sine * deltaTime)) : Float4{};
}

/// Calls root() and foot(number) for what is meant.
template <class Root, class Foot>
static void ForEachPart(bool humanoid, const HumanPoseMask& mask, Root root, Foot foot)
{
    // An object that is no human gets its root whatever the mask says, and never its feet.
    if (!humanoid || mask.Test(HumanPoseMask::kRoot))
        root();
    for (uint32_t i = 0; humanoid && i < 2; ++i)
        if (mask.Test(HumanPoseMask::kLeftFoot + i))
            foot(i);
}

void MotionOutputResetMotion(MotionOutput& output)
{
    output = {.gravityWeight = output.gravityWeight, .planarWeight = output.planarWeight};
}

void MotionOutputClearForBlend(MotionOutput& output, bool humanoid)
{
    // The sums must start from rotations of zero: the identity would count as one more source with
    // weight 1.
    const xform nothing = {.q = Float4{}};
    output.deltaPosition = output.deltaRotation = Float4{};
    output.gravityWeight = 0;
    output.motionX = nothing;
    if (!humanoid)
        return;
    output.planarWeight = 0;
    for (FootMotion& foot : output.feet)
        foot = {nothing, nothing};
}

static void Accumulate(Float4& rotation, Float4 source, float weight)
{
    // q and -q are the same rotation, so without aligned signs two like rotations could cancel out
    // in the sum.
    rotation += QuatAlign(rotation, source) * weight;
}
static void Accumulate(xform& x, const xform& source, float weight)
{
    x.t += source.t * weight;
    Accumulate(x.q, source.q, weight);
}

void MotionOutputAccumulate(MotionOutput& output, const MotionOutput& source, bool humanoid, const HumanPoseMask& mask,
                            float weight)
{
    if (humanoid)
        output.planarWeight += source.planarWeight * weight;
    ForEachPart(
        humanoid, mask,
        [&]
        {
            output.deltaPosition += source.deltaPosition * weight;
            Accumulate(output.deltaRotation, source.deltaRotation, weight);
            output.gravityWeight += source.gravityWeight * weight;
            Accumulate(output.motionX, source.motionX, weight);
        },
        [&](uint32_t i)
        {
            FootMotion& foot = output.feet[i];
            const FootMotion& other = source.feet[i];
            Accumulate(foot.x, other.x, weight);
            Accumulate(foot.deltaX, other.deltaX, weight);
            // Speeds aren't weighted: 0.2 and 1.5 give 1.5 whatever the weights are.
            foot.speed = std::max(foot.speed, other.speed);
            foot.angularSpeed = std::max(foot.angularSpeed, other.angularSpeed);
        });
}

void MotionOutputNormalize(MotionOutput& output, bool humanoid, const HumanPoseMask& mask, float weightSum)
{
    // Weights that sum to 0.3 leave 0.7 to a source that stands still. Positions need nothing for
    // that, but rotations get 0.7 of the identity before they are normalized. The gravity and
    // planar weights are averages, so they are divided by the sum, or stay as they are when it is
    // 0.
    const float missing = std::min(std::max(1 - weightSum, 0.0F), 1.0F);
    const auto complete = [&](Float4& q) { q = QuatNormalizeFast(q + Float4{0, 0, 0, missing}); };
    const auto divide = [&](float& value) { value = weightSum > 0 ? value / weightSum : value; };
    if (humanoid)
        divide(output.planarWeight);
    ForEachPart(
        humanoid, mask,
        [&]
        {
            complete(output.deltaRotation);
            complete(output.motionX.q);
            divide(output.gravityWeight);
        },
        [&](uint32_t i)
        {
            complete(output.feet[i].x.q);
            complete(output.feet[i].deltaX.q);
        });
}

void MotionOutputCopy(MotionOutput& output, const MotionOutput& source, bool humanoid, const HumanPoseMask& mask)
{
    if (humanoid)
        output.planarWeight = source.planarWeight;
    ForEachPart(
        humanoid, mask,
        [&]
        {
            output.SetDelta(source.GetDelta());
            output.gravityWeight = source.gravityWeight;
            output.motionX = source.motionX;
        },
        [&](uint32_t i) { output.feet[i] = source.feet[i]; });
}

void MotionOutputLerp(MotionOutput& output, const MotionOutput& source, bool humanoid, const HumanPoseMask& mask,
                      float t)
{
    // Full weight takes the source's foot speeds as they are, while the mix below keeps the larger
    // ones.
    if (t >= 1)
        return MotionOutputCopy(output, source, humanoid, mask);
    const auto lerp = [&](auto& from, const auto& to) { from = from + (to - from) * t; };
    const auto lerpTransform = [&](xform& from, const xform& to)
    {
        lerp(from.t, to.t);
        from.q = QuatLerp(from.q, to.q, t);
        lerp(from.s, to.s);
    };
    if (humanoid)
        lerp(output.planarWeight, source.planarWeight);
    ForEachPart(
        humanoid, mask,
        [&]
        {
            lerp(output.deltaPosition, source.deltaPosition);
            output.deltaRotation = QuatLerp(output.deltaRotation, source.deltaRotation, t);
            lerp(output.gravityWeight, source.gravityWeight);
            lerpTransform(output.motionX, source.motionX);
        },
        [&](uint32_t i)
        {
            FootMotion& foot = output.feet[i];
            const FootMotion& other = source.feet[i];
            lerpTransform(foot.x, other.x);
            lerpTransform(foot.deltaX, other.deltaX);
            foot.speed = std::max(foot.speed, other.speed);
            foot.angularSpeed = std::max(foot.angularSpeed, other.angularSpeed);
        });
}

static xform Stretch(const xform& delta, float share)
{
    // Negating a rotation keeps its meaning, and a w of at least 0 makes the share count along the
    // shorter way. A turn of 60 degrees at a share of 0.5 has a half angle of 30, which becomes
    // 15, so the result turns by 30.
    Float4 axis = delta.q[3] < 0 ? -delta.q : delta.q;
    const float cosine = std::exchange(axis[3], 0), sine = Length3(axis);
    const float half = std::atan2(sine, cosine) * share;
    xform result = {delta.t * share, sine > 0 ? axis * (std::sin(half) / sine) : Float4{}, delta.s};
    result.q[3] = std::cos(half);
    return result;
}

void MotionOutputStretch(MotionOutput& output, float deltaTime)
{
    const float before = std::exchange(output.deltaTime, deltaTime);
    // A step without time has no speed to keep, so just the time changes. Stretching to 0 removes
    // the movement for good.
    if (before == deltaTime || before == 0)
        return;
    const float share = deltaTime / before;
    output.SetDelta(Stretch(output.GetDelta(), share));
    for (FootMotion& foot : output.feet)
        foot.deltaX = Stretch(foot.deltaX, share);
}
