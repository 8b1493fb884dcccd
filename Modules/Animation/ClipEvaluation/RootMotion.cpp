/*
 * Turns a clip's curve values at two times into the step its object makes and the place of body
 * and feet as seen from the object. EvaluateClipRootMotion first finds where the object is at four
 * moments, from the motion curves, from the body through BodyMotion, or from the reference. It
 * then expresses the body relative to that, closes the loop, measures the step and mirrors last.
 * Each stage uses transforms in the space the stage before has left them in, so their order
 * matters.
 */
#include "Modules/Animation/ClipEvaluation/RootMotion.h"

#include "Modules/Animation/ClipEvaluation/ClipTime.h"
#include "Modules/Animation/ClipEvaluation/HumanCurveReader.h"
#include "Runtime/Math/Angles.h"

#include <cmath>

Float4 GetYaw(Float4 rotation)
{
    constexpr Float4 kUp = {0, 1, 0, 0};
    // Swinging the rotated up vector back onto the vertical takes out the lean, so what is left
    // can only turn about y. Clearing x and z then removes mere rounding.
    const Float4 upright = QuatMul(ShortestArc(QuatRotate(rotation, kUp), kUp), rotation);
    return QuatNormalizeSafe(upright * Float4{0, 1, 0, 1});
}

Float4 GetTurn(float degrees)
{
    // The remainder lies within 180 degrees either way, so 270 becomes -90 and the half angle -45.
    const Float4 half = Splat(std::remainder(degrees, 360.0F) * (kDegreesToRadians * 0.5F));
    return QuatNormalizeFast(Float4{0, FastSine(half)[0], 0, FastCosine(half)[0]});
}

namespace
{
/// A transform at the four moments that count.
struct Moments
{
    // Other code fills these by position, so their order must stay.
    xform start, stop, previous, current;

    template <class Change>
    void ForEach(Change change)
    {
        for (xform* x : {&start, &stop, &previous, &current})
            change(*x);
    }
};

/// Combines rotations and translations alone.
xform Compose(const xform& a, const xform& b)
{
    return {QuatRotate(a.q, b.t) + a.t, QuatMul(a.q, b.q)};
}
xform GetRelative(const xform& a, const xform& b)
{
    // The conjugate is the inverse only for unit rotations. Compose(a, GetRelative(a, b)) gives b
    // again, but without its scale.
    const Float4 back = QuatConjugate(a.q);
    return {QuatRotate(back, b.t - a.t), QuatMul(back, b.q)};
}

/// The feet of the moments, as the body sees them.
struct Feet
{
    xform previous[2], current[2];
};

/// The part of the body's way over the ground that moves the object, by the clip's settings.
class BodyMotion
{
public:
    BodyMotion(const ClipMuscleConstant& constant, const Moments& body, const Feet* feet)
        : m_Constant(constant), m_Moments(body)
    {
        if (feet && constant.m_HeightFromFeet)
            TakeHeightsFromFeet(*feet);
    }

    // This shifts m_Moments in place, so call it once for each object.
    Moments Get()
    {
        const ClipMuscleConstant& c = m_Constant;
        const xform start = m_Moments.start;
        // A setting to keep the original makes the object start at the offset alone, so that the
        // body, seen from it, stays where the clip has it. With a body that starts at height 1 and
        // a level of 0, the object starts at 0 and sees the body at 1. Without the setting the
        // object starts at 1 and sees the body at 0.
        Float4 turn = GetTurn(c.m_OrientationOffsetY);
        if (c.m_KeepOriginalOrientation)
            turn = QuatNormalizeFast(QuatMul(turn, QuatConjugate(GetYaw(start.q))));
        Float4 shift = {0, c.m_Level, 0, 0};
        if (c.m_KeepOriginalPositionY)
            shift[1] -= start.t[1];
        if (c.m_KeepOriginalPositionXZ)
            shift -= start.t * Float4{1, 0, 1, 0};

        m_Moments.ForEach([&](xform& x) { x = {x.t + shift, QuatNormalizeFast(QuatMul(turn, GetYaw(x.q)))}; });
        // Holding all four moments at the start takes this part of the movement from the object.
        // As the body is later expressed relative to them, the movement shows up in the pose
        // instead.
        const xform first = m_Moments.start;
        m_Moments.ForEach(
            [&](xform& x)
            {
                if (c.m_LoopBlendPositionY)
                    x.t[1] = first.t[1];
                if (c.m_LoopBlendPositionXZ)
                    x.t = Float4{first.t[0], x.t[1], first.t[2], 0};
                if (c.m_LoopBlendOrientation)
                    x.q = first.q;
            });
        return m_Moments;
    }

private:
    void TakeHeightsFromFeet(const Feet& feet)
    {
        const xform startFeet[] = {m_Constant.m_LeftFootStartX, m_Constant.m_RightFootStartX};
        for (int i = 0; i < 2; ++i)
        {
            // The delta leads from the last pose to the first.
            const xform stopFoot = Compose(startFeet[i], GetRelative(m_Constant.m_DeltaPose.m_GoalArray[i].m_X, {}));
            // Over both passes this finds the lowest of the body and its two feet: heights of 1,
            // 0.1 and 0.05 give 0.05.
            const auto lower = [](xform& x, const xform& body, const xform& foot)
            { x.t[1] = std::min(x.t[1], (body * foot).t[1]); };
            const xform previous = m_Previous, current = m_Current;
            lower(m_Moments.start, m_Constant.m_StartX, startFeet[i]);
            lower(m_Moments.stop, m_Constant.m_StopX, stopFoot);
            lower(m_Moments.previous, previous, feet.previous[i]);
            lower(m_Moments.current, current, feet.current[i]);
        }
    }

    const ClipMuscleConstant& m_Constant;
    Moments m_Moments;
    // These copies keep the heights from before any lowering; otherwise the second foot would be
    // placed from a body that the first has already pulled down. They must be declared after
    // m_Moments, which initializes them.
    const xform m_Previous = m_Moments.previous;
    const xform m_Current = m_Moments.current;
};

Float4 MirrorVector(Float4 v)
{
    return v * Float4{-1, 1, 1, 0};
}
void Mirror(xform& x)
{
    x.t = MirrorVector(x.t);
    // A mirror across the plane x = 0 keeps turns about x and reverses those about y and z.
    x.q = x.q * Float4{1, -1, -1, 1};
}
void MirrorFeet(xform (&feet)[2])
{
    std::swap(feet[0], feet[1]);
    for (xform& foot : feet)
    {
        Mirror(foot);
        foot.q = QuatNormalizeFast(QuatMul(foot.q, Float4{0, 1, 0, 0}));
    }
}

Float4 GetHalfTangents(Float4 q)
{
    // The result is the axis times the tangent of half the angle: a quarter turn about y gives 1
    // in y. A half turn has a w of 0, hence the smallest divisor.
    return q / (std::abs(q[3]) < 1e-6F ? 1e-6F : q[3]);
}

/// Bends the motion of a clip that blends its loop, so that the end of a cycle meets its start. The delta leads from
/// one to the other.
void BendTowardsStart(xform& x, const xform& delta, float normalizedTime)
{
    x = Compose(x, {delta.t * normalizedTime, QuatWeight(delta.q, normalizedTime)});
}

/// A step that comes from the body leaves out what the clip keeps in the pose, and turns about the vertical alone.
void KeepToGround(xform& step, const ClipMuscleConstant& constant, bool isFromBody)
{
    Float4 turn = GetHalfTangents(step.q);
    if (isFromBody)
    {
        if (constant.m_LoopBlendPositionY)
            step.t[1] = 0;
        if (constant.m_LoopBlendPositionXZ)
            step.t[0] = step.t[2] = 0;
        turn *= constant.m_LoopBlendOrientation ? Float4{} : Float4{0, 1, 0, 0};
    }
    turn[3] = 1;
    step.q = QuatNormalizeFast(turn);
}

void MeasureFoot(FootMotion& foot, const xform& previous, const xform& delta, float deltaTime)
{
    // The foot is known from where the object is now, so the step first takes it back to the view
    // that `previous` has. If the object goes 0.1 forwards and the foot 0.1 backwards in its view,
    // the foot stands still.
    foot.deltaX =
        GetRelative(previous, {QuatRotate(delta.q, foot.x.t * delta.s) + delta.t, QuatMul(delta.q, foot.x.q)});
    foot.deltaX.s = delta.s;
    const Float4 tangents = GetHalfTangents(foot.deltaX.q);
    const Float4 angles = {std::atan(tangents[0]), std::atan(tangents[1]), std::atan(tangents[2]), 0};
    foot.speed = Length3(foot.deltaX.t) / deltaTime;
    foot.angularSpeed = 2 * Length3(angles) / deltaTime;
}
} // namespace

void EvaluateClipRootMotion(const ClipMuscleConstant& constant, const ClipMuscleInput& input,
                            const RootMotionSource& source, MotionOutput& motion, RootMotionResult& result)
{
    const RootMotionReference* const reference = source.reference;
    const bool isHuman = source.isHuman, loops = source.loops;
    motion = {};
    result = {};
    const bool hasMotion = !source.ignoresCurves && ClipHasMotionCurves(constant);
    const bool hasRoot = !source.ignoresCurves && ClipHasRootCurves(constant);
    if (!hasMotion && !hasRoot && !reference)
        return;

    const auto getTime = [&](double time)
    {
        return ComputeClipTime(loops, time, constant.m_StartTime, constant.m_StopTime,
                               constant.m_CycleOffset + input.cycleOffset, input.speed, input.frameRate);
    };
    const ClipTime now = getTime(input.time), before = getTime(input.previousTime);
    const auto previous = ReadHumanCurves(constant, source.previousValues),
               current = ReadHumanCurves(constant, source.currentValues);
    const auto readMoments = [&](int32_t curve) -> Moments
    {
        return {ReadHumanCurvesAt<&ValueDelta::m_Start>(constant).GetTransform(curve),
                ReadHumanCurvesAt<&ValueDelta::m_Stop>(constant).GetTransform(curve), previous.GetTransform(curve),
                current.GetTransform(curve)};
    };
    xform previousRoot = previous.GetTransform(kRootCurveStart), root = current.GetTransform(kRootCurveStart);
    Feet feet;
    for (int32_t i = 0; isHuman && i < 2; ++i)
    {
        feet.previous[i] = previous.GetTransform(kGoalCurveStart + 7 * i);
        feet.current[i] = current.GetTransform(kGoalCurveStart + 7 * i);
    }

    // --- Where the object is at each moment ---

    Moments moments;
    const bool isFromBody = !hasMotion && hasRoot;
    if (hasMotion)
        moments = readMoments(kMotionCurveStart);
    else if (hasRoot)
        moments = BodyMotion(constant, readMoments(kRootCurveStart), isHuman ? &feet : nullptr).Get();
    else
        moments = {reference->startX, reference->stopX, reference->previousX, reference->currentX};
    result.positionActive = hasMotion || hasRoot || reference->positionActive;
    result.rotationActive = hasMotion || hasRoot || reference->rotationActive;
    if (isFromBody)
        motion.planarWeight = constant.m_LoopBlendPositionXZ ? 0 : 1;

    // --- The body and the feet, as seen from there ---

    if (hasMotion || hasRoot)
    {
        previousRoot = GetRelative(moments.previous, previousRoot);
        root = GetRelative(moments.current, root);
    }
    if (loops && constant.m_LoopBlend)
    {
        // The gap is measured as the object sees the body. In the clip's own space it would
        // include the way the object travels, and the bend would undo the walk.
        const xform rootDelta =
            GetRelative(GetRelative(moments.stop, constant.m_StopX), GetRelative(moments.start, constant.m_StartX));
        BendTowardsStart(root, rootDelta, now.normalizedTime);
        BendTowardsStart(previousRoot, rootDelta, before.normalizedTime);
        for (int i = 0; isHuman && i < 2; ++i)
        {
            const xform& footDelta = constant.m_DeltaPose.m_GoalArray[i].m_X;
            BendTowardsStart(feet.current[i], footDelta, now.normalizedTime);
            BendTowardsStart(feet.previous[i], footDelta, before.normalizedTime);
        }
    }
    for (int i = 0; isHuman && i < 2; ++i)
    {
        // The bends above work on feet as the body sees them, so this change to the object's view
        // has to follow them.
        feet.current[i] = Compose(root, feet.current[i]);
        feet.previous[i] = Compose(previousRoot, feet.previous[i]);
    }

    // --- The step ---

    xform delta;
    // From 0.9 to 1.1 in a clip that moves by 1 each time through, the curves go from 0.9 back to
    // 0.1. Adding the one cycle between them makes that 1.1, and the step 0.2.
    if (loops)
        delta = RelativeTo(moments.previous, CycleTransform(moments.current, moments.start, moments.stop,
                                                            int32_t(now.cycle - before.cycle)));
    else if (input.previousTime != input.time)
        delta = GetRelative(moments.previous, moments.current);
    KeepToGround(delta, constant, isFromBody);

    // These are stored before loops are added and sides are swapped, so they stay in the clip's
    // own space.
    result.currentX = moments.current;
    result.stopX = moments.stop;
    result.startX = moments.start;
    if (loops && input.accumulateLoops)
        moments.current = CycleTransform(moments.current, moments.start, moments.stop, int32_t(now.cycle));
    // A mirrored clip that is played mirrored comes out as it was made.
    if (isHuman && constant.m_Mirror != input.mirror)
    {
        for (xform* x : {&moments.current, &moments.stop, &moments.start, &delta, &root})
            Mirror(*x);
        MirrorFeet(feet.current);
        MirrorFeet(feet.previous);
    }

    // Times count cycles, so a clip of 2 s that goes from 0 to 0.25 at speed 2 takes 0.25 s. At
    // speed 0 the step has no length, and the feet aren't measured.
    motion.deltaTime = input.speed != 0 ? (constant.m_StopTime - constant.m_StartTime) *
                                              float(input.time - input.previousTime) / std::abs(input.speed)
                                        : 0;
    motion.SetDelta(delta);
    result.rootX = root;
    result.motionX = input.relativeToStart ? RelativeTo(moments.start, moments.current) : moments.current;
    for (int i = 0; isHuman && i < 2; ++i)
    {
        motion.feet[i].x = feet.current[i];
        if (motion.deltaTime != 0)
            MeasureFoot(motion.feet[i], feet.previous[i], delta, motion.deltaTime);
    }
}
