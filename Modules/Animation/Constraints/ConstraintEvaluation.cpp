#include "Modules/Animation/Constraints/ConstraintEvaluation.h"

#include "Modules/Animation/Constraints/IConstraint.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Math/QuaternionToEulerSIMD.h"
#include "Runtime/Transform/TransformHierarchy.h"

#include <cmath>

namespace
{
using Constraint = ConstraintComponentData;

Float4 ToFloat4(const Vector3f& v)
{
    return LoadFloat3(v.GetPtr());
}
Float4 ToFloat4(const Quaternionf& q)
{
    return LoadFloat4(q.GetPtr());
}

/// QuatFromEuler for the one order that constraints know, multiplied out.
Float4 FromEuler(Float4 radians)
{
    const Float4 s = FastSine(radians * 0.5F), c = FastCosine(radians * 0.5F);
    const Float4 plus = Shuffle<0, 4, 4, 4>(s, c) * Shuffle<5, 1, 5, 5>(s, c) * Shuffle<6, 6, 2, 6>(s, c);
    const Float4 minus = Shuffle<4, 0, 0, 0>(s, c) * Shuffle<1, 5, 1, 1>(s, c) * Shuffle<2, 2, 6, 2>(s, c);
    return plus + minus * Float4{1, -1, -1, 1};
}

/// The sources of a constraint, and how much each counts. The weights are divided by their sum, except for that of a
/// single source.
struct Sources
{
    float GetPart(const ConstraintSourceData& source) const
    {
        return list.size() == 1 ? source.weight : source.weight / weightSum;
    }

    std::span<const ConstraintSourceData> list;
    float weightSum;
};

// --- Into local space ---

TransformAccess GetParent(const TransformAccess& transform)
{
    return {transform.hierarchy, transform.hierarchy->parentIndices[transform.index]};
}

Float4 PositionToLocal(const TransformAccess& transform, Float4 world)
{
    if (transform.index == 0) // a root
        return world;
    Vector3f position(world[0], world[1], world[2]);
    InverseTransformPosition(GetParent(transform), position);
    return ToFloat4(position);
}

Float4 RotationToLocal(const TransformAccess& transform, Float4 world)
{
    if (transform.index == 0)
        return world;
    Quaternionf rotation(world[0], world[1], world[2], world[3]);
    InverseTransformRotation(GetParent(transform), rotation);
    return ToFloat4(rotation);
}

/// Turns a place in the world into one below the transform's parent, without the scale.
xform ToLocal(const TransformAccess& transform, const xform& world)
{
    if (transform.index == 0)
        return world;
    Vector3f position(world.t[0], world.t[1], world.t[2]);
    Quaternionf rotation(world.q[0], world.q[1], world.q[2], world.q[3]);
    InverseTransformPositionAndRotation(GetParent(transform), position, rotation);
    return {ToFloat4(position), ToFloat4(rotation)};
}

Float4 ScaleToLocal(const TransformAccess& transform, Float4 world)
{
    const TransformHierarchy& hierarchy = *transform.hierarchy;
    for (uint32_t i = hierarchy.parentIndices[transform.index]; i != TransformHierarchy::kNoIndex;
         i = hierarchy.parentIndices[i])
        world *= TransformMath::InvertScale(hierarchy.localTransforms[i].scale);
    return world;
}

// --- From the sources' wish to the result ---

Float4 SelectAxes(uint32_t axes, Float4 constrained, Float4 current)
{
    return (Int4{1, 2, 4, 0} & int32_t(axes)) != 0 ? constrained : current;
}

Float4 FinishVector(const Constraint& c, Float4 wanted, const Vector3f& atRest, uint32_t axes, const Vector3f& current)
{
    const Float4 rest = ToFloat4(atRest);
    return SelectAxes(axes, (wanted - rest) * c.weight + rest, ToFloat4(current));
}

Float4 FinishPosition(const Constraint& c, Float4 wanted)
{
    return FinishVector(c, wanted, c.translationAtRest, c.translationAxes, c.constrainedTransform.GetLocalPosition());
}

Float4 FinishRotation(const Constraint& c, Float4 wanted)
{
    const auto getAngles = [](Float4 q)
    { return QuaternionToEulerSIMD(Quaternionf(q[0], q[1], q[2], q[3]), kOrderZXY); };
    const Float4 constrained = QuatLerp(c.rotationAtRest, wanted, c.weight);
    if (c.rotationAxes == kAllAxes)
        return constrained;
    const Float4 current = ToFloat4(c.constrainedTransform.GetLocalRotation());
    return FromEuler(SelectAxes(c.rotationAxes, getAngles(constrained), getAngles(current)));
}

/// Goes from one rotation to the next, each time a part of the way.
struct RotationBlend
{
    void Add(Float4 rotation, float part)
    {
        if (part < 1e-6F)
            return;
        blend = isEmpty ? rotation : QuatLerp(blend, rotation, part);
        isEmpty = false;
    }

    Float4 blend = kIdentityRotation;
    bool isEmpty = true;
};

// --- Position, rotation, parent ---

Float4 GetMiddle(const Sources& sources)
{
    Float4 middle{};
    for (const ConstraintSourceData& source : sources.list)
        middle += ToFloat4(source.transform.GetPosition()) * sources.GetPart(source);
    return middle;
}

Float4 ComputePosition(const Constraint& c, const Sources& sources)
{
    const Float4 local = PositionToLocal(c.constrainedTransform, GetMiddle(sources));
    return FinishPosition(c, local + ToFloat4(c.translationOffset));
}

Float4 ComputeRotation(const Constraint& c, const Sources& sources)
{
    RotationBlend rotation;
    for (const ConstraintSourceData& source : sources.list)
        rotation.Add(ToFloat4(source.transform.GetRotation()), sources.GetPart(source));
    const Float4 local = RotationToLocal(c.constrainedTransform, QuatNormalizeSafe(rotation.blend));
    return FinishRotation(c, QuatMul(local, c.rotationOffset));
}

void ComputeParent(const Constraint& c, const Sources& sources, xform& result)
{
    Float4 position{};
    RotationBlend rotation;
    for (const ConstraintSourceData& source : sources.list)
    {
        Vector3f sourcePosition;
        Quaternionf sourceRotation;
        source.transform.GetPositionAndRotation(sourcePosition, sourceRotation);
        const Float4 q = QuatNormalizeFast(ToFloat4(sourceRotation));
        const float part = sources.GetPart(source);
        position += (ToFloat4(sourcePosition) + QuatRotate(q, ToFloat4(source.translationOffset))) * part;
        rotation.Add(QuatMul(q, source.rotationOffset), part);
    }
    const xform local = ToLocal(c.constrainedTransform, {position, QuatNormalizeSafe(rotation.blend)});
    result.t = FinishPosition(c, local.t);
    result.q = FinishRotation(c, local.q);
}

// --- Aim ---

/// Returns zero when there is no length.
Float4 ToDirection(Float4 v)
{
    const Float4 squaredLength = DotLanes3(v, v);
    return squaredLength[0] > 1e-30F ? v * ReciprocalSquareRoot(squaredLength) : Float4{};
}

Float4 GetWorldUp(const Constraint& c, Float4 ownPosition)
{
    const bool hasObject = c.worldUpObject.hierarchy;
    switch (c.worldUpType)
    {
    case kWorldUpIsTowardsObject:
        return (hasObject ? ToFloat4(c.worldUpObject.GetPosition()) : Float4{}) - ownPosition;
    case kWorldUpTurnsWithObject:
        if (hasObject)
            return QuatRotate(ToFloat4(c.worldUpObject.GetRotation()), ToFloat4(c.worldUpVector));
        [[fallthrough]];
    case kWorldUpIsVector:
        return ToFloat4(c.worldUpVector);
    case kWorldUpIsNone:
        return Float4{};
    default:
        return Float4{0, 1, 0, 0};
    }
}

/// The part of the vector across the direction, turned about it by a quarter twice. It is zero when there is next to
/// nothing of it, which would only show how numbers were rounded.
Float4 GetPartAcross(Float4 vector, Float4 direction)
{
    const Float4 side = TransformMath::Cross(ToDirection(vector), direction);
    return DotLanes3(side, side)[0] > 1e-12F ? ToDirection(TransformMath::Cross(ToDirection(side), direction))
                                             : Float4{};
}

/// The rotation in the world that aims at the sources. It is the identity when there is nothing to aim, or when the
/// target is where the transform is.
Float4 Aim(const Constraint& c, const Sources& sources)
{
    const Float4 ownPosition = ToFloat4(c.constrainedTransform.GetPosition());
    const Float4 direction = ToDirection(GetMiddle(sources) - ownPosition);
    const Float4 aim = ShortestArc(ToDirection(ToFloat4(c.aimVector)), direction);

    const Float4 up = GetPartAcross(QuatRotate(aim, ToFloat4(c.upVector)), direction);
    const Float4 worldUp = GetPartAcross(GetWorldUp(c, ownPosition), direction);
    Float4 roll = ShortestArc(up, worldUp); // none when either is missing
    if (std::abs(roll[3]) <= 1e-6F)         // half a turn may go about any axis, but must keep the aim
        roll = Float4{direction[0], direction[1], direction[2], roll[3]};
    return QuatNormalizeSafe(QuatMul(roll, aim));
}

Float4 ComputeAim(const Constraint& c, const Sources& sources)
{
    const Float4 local = RotationToLocal(c.constrainedTransform, Aim(c, sources));
    return FinishRotation(c, QuatNormalizeSafe(QuatMul(local, c.rotationOffset)));
}

// --- Scale ---

// Quick, and exact for powers of two. Logarithms of 0 are -127, and powers below that are 0.

Float4 FastLog2(Float4 v)
{
    const Int4 bits = Int4(v);
    const Float4 exponent = __builtin_convertvector((bits >> 23) - 127, Float4);
    const Float4 m = Float4((bits & 0x7FFFFF) | 0x3F800000) - 1.0F;
    return exponent + 1.4379071F * m + (0.19438113F * m - 0.6322882F) * (m * m);
}

Float4 FastExp2(Float4 v)
{
    v = v > -127.0F ? v : Splat(-127);
    v = v < 128.0F ? v : Splat(128); // infinity
    Int4 whole = __builtin_convertvector(v, Int4);
    whole += __builtin_convertvector(whole, Float4) > v; // down, also below 0
    const Float4 f = v - __builtin_convertvector(whole, Float4);
    return (1.0F + 0.6822701F * f + 0.31772992F * (f * f)) * Float4((whole + 127) << 23);
}

/// Keeps the sign.
Float4 Power(Float4 v, float exponent)
{
    const Float4 power = FastExp2(FastLog2(Abs(v)) * exponent);
    return v > 0.0F ? power : v < 0.0F ? -power : Float4{};
}

Float4 GetLossyScale(const TransformAccess& transform)
{
    const Matrix3x3f scale = transform.GetWorldScale();
    return Float4{scale.Get(0, 0), scale.Get(1, 1), scale.Get(2, 2), 0};
}

Float4 ComputeScale(const Constraint& c, const Sources& sources)
{
    const float inverseSum = 1 / sources.weightSum;
    Float4 scale = kUnitScale;
    for (const ConstraintSourceData& source : sources.list)
        scale *= Power(GetLossyScale(source.transform), source.weight * inverseSum);
    scale = ScaleToLocal(c.constrainedTransform, scale);

    // As if each source had brought the offset: of an even number of signs, none is left.
    const size_t count = sources.list.size();
    const Float4 offset = ToFloat4(c.scaleOffset);
    scale *= Power(count % 2 ? offset : Abs(offset), float(count) * inverseSum);

    scale = Abs(scale) < __builtin_inff() ? scale : Splat(1);
    return FinishVector(c, scale, c.scaleAtRest, c.scaleAxes, c.constrainedTransform.GetLocalScale());
}

/// Computes where the transform is at rest. That holds for all axes, whatever the weight is.
uint32_t ComputeRest(const Constraint& c, xform& result)
{
    result = {ToFloat4(c.translationAtRest), c.rotationAtRest, ToFloat4(c.scaleAtRest)};
    switch (c.kind)
    {
    case kPositionConstraint:
        return kConstrainsPosition;
    case kRotationConstraint:
    case kAimConstraint:
        return kConstrainsRotation;
    case kScaleConstraint:
        return kConstrainsScale;
    case kParentConstraint:
        return kConstrainsPosition | kConstrainsRotation;
    }
    return 0;
}
} // namespace

Float4 GetConstraintRotation(const Vector3f& angles)
{
    return FromEuler(ToFloat4(angles) * kDegreesToRadians);
}

uint32_t EvaluateConstraint(const ConstraintComponentData& c, std::span<const ConstraintSourceData> list, xform& result)
{
    float weightSum = 0;
    for (const ConstraintSourceData& source : list)
        weightSum += source.weight;
    if (!(std::abs(weightSum) > 0)) // 0, or NaN as one of the weights
        return ComputeRest(c, result);

    const Sources sources = {list, weightSum};
    switch (c.kind)
    {
    case kPositionConstraint:
        result.t = ComputePosition(c, sources);
        return kConstrainsPosition;
    case kRotationConstraint:
        result.q = ComputeRotation(c, sources);
        return kConstrainsRotation;
    case kScaleConstraint:
        result.s = ComputeScale(c, sources);
        return kConstrainsScale;
    case kParentConstraint:
        ComputeParent(c, sources, result);
        return kConstrainsPosition | kConstrainsRotation;
    case kAimConstraint:
        result.q = ComputeAim(c, sources);
        return kConstrainsRotation;
    }
    return 0;
}
