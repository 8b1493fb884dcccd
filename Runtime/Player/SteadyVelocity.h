#pragma once

#include "Runtime/Math/Vector3f.h"

#include <cmath>
#include <initializer_list>

/// Scripts move things in frames or in fixed steps, and cameras follow what either has moved. Only by one of these
/// times the velocity is steady: the one by which it is most like before. Times of 0 don't count.
///
///     velocity = GetSteadyVelocity(way, {sinceLastFrame, sinceLastStep}, velocity);
inline Vector3f GetSteadyVelocity(const Vector3f& way, std::initializer_list<float> times, const Vector3f& before)
{
    Vector3f steadiest = Vector3f::kZero;
    float leastChange = INFINITY;
    for (const float time : times)
    {
        if (time <= 0)
            continue;
        const Vector3f velocity = way / time;
        const float change = SqrMagnitude(velocity - before);
        if (change < leastChange)
        {
            steadiest = velocity;
            leastChange = change;
        }
    }
    return steadiest;
}
