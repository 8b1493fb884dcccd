#pragma once

#include "Modules/Physics2D/Solver/PhysicsJoint2D.h"

#include <algorithm>

/// Adds up what a joint has pushed and turned so far, when it may do so only up to a bound.
struct BoundedImpulse2D
{
    void operator*=(float factor)
    {
        linear *= factor;
        angular *= factor;
    }

    /// Adds an impulse. Returns by how much the sum really has grown.
    float AddAngular(float impulse, float bound)
    {
        const float old = angular;
        angular = std::clamp(old + impulse, -bound, bound);
        return angular - old;
    }
    Vector2f AddLinear(const Vector2f& impulse, float bound)
    {
        const Vector2f old = linear;
        linear += impulse;
        if (SqrMagnitude(linear) > bound * bound)
            linear = bound * ToDirection(linear);
        return linear - old;
    }

    Vector2f linear = Vector2f::kZero;
    float angular = 0;
};
