/*
 * Builds rotation quaternions from a pair of directions, from matrix axes or from Euler angles;
 * the first two form an unscaled quaternion and leave its length to the normalizing functions.
 */
#include "Modules/Animation/Data/Xform.h"

#include "Runtime/Math/QuaternionMath.h"

Float4 ShortestArc(Float4 from, Float4 to)
{
    from[3] = to[3] = 0;
    const float squaredLengths = DotLanes(from, from)[0] * DotLanes(to, to)[0];
    Float4 arc = TransformMath::Cross(from, to);
    // The cross product with this sum is the wanted quaternion, only longer: unit x to unit y
    // gives (0, 0, 1, 1), normalized a quarter turn about z.
    arc[3] = DotLanes(from, to)[0] + __builtin_sqrtf(squaredLengths);
    // Of nearly opposite directions, what is left of the axis is rounding.
    if (DotLanes(arc, arc)[0] > 1e-8F * squaredLengths)
        return QuatNormalizeFast(arc);
    if (!(squaredLengths > 0))
        return kIdentityRotation;
    Float4 axis = TransformMath::Cross(Float4{1, 0, 0, 0}, from);
    if (DotLanes(axis, axis)[0] <= 1e-6F * DotLanes(from, from)[0])
        axis = TransformMath::Cross(Float4{0, 1, 0, 0}, from);
    return QuatNormalizeSafe(axis);
}

Float4 QuatFromAxes(Float4 x, Float4 y, Float4 z)
{
    Float4 q;
    // The signs pick a lane whose square is large, so that no rotation rests on a small
    // difference; the identity's axes give (0, 0, 0, 4).
    if (x[0] >= 0)
        q = y[1] + z[2] >= 0 ? Float4{y[2] - z[1], z[0] - x[2], x[1] - y[0], (1 + x[0]) + (y[1] + z[2])}
                             : Float4{(1 + x[0]) - (y[1] + z[2]), x[1] + y[0], x[2] + z[0], y[2] - z[1]};
    else
        q = y[1] - z[2] >= 0 ? Float4{x[1] + y[0], (1 - x[0]) + (y[1] - z[2]), y[2] + z[1], z[0] - x[2]}
                             : Float4{x[2] + z[0], y[2] + z[1], (1 - x[0]) - (y[1] - z[2]), x[1] - y[0]};
    return QuatNormalizeFast(q);
}

Float4 QuatFromEuler(Float4 angles, uint32_t order)
{
    if (order > kOrderZYX)
        return kIdentityRotation;
    const Float4 sine = FastSine(angles * 0.5F);
    const Float4 cosine = FastCosine(angles * 0.5F);
    const auto turn = [&](int axis)
    {
        Float4 q{};
        q[axis] = sine[axis];
        q[3] = cosine[axis];
        return q;
    };
    const RotationOrderAxes axes = kRotationOrderAxes[order];
    // The first turn stands rightmost, as products apply from right to left.
    return QuatMul(turn(axes.last), QuatMul(turn(axes.middle), turn(axes.first)));
}
