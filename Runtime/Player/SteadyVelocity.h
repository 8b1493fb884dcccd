#pragma once

#include "Runtime/Math/Vector3f.h"

#include <initializer_list>

/// Scripts move things in frames or in fixed steps, and cameras follow what either has moved. Only by one of these
/// times the velocity is steady: the one by which it is most like before. Times of 0 don't count.
///
///     velocity = GetSteadyVelocity(way, {timeOfFrame, timeOfSteps}, velocity);
Vector3f GetSteadyVelocity(const Vector3f& way, std::initializer_list<float> times, const Vector3f& before);

/// The same of what may be put elsewhere, alone or with the whole world: it keeps its velocity then.
class SteadyVelocity
{
public:
    /// `way`: since the last time.
    void Measure(const Vector3f& way, std::initializer_list<float> times);
    const Vector3f& Get() const { return m_Velocity; }

private:
    Vector3f m_Velocity = Vector3f(0, 0, 0);
    Vector3f m_VelocityWithJumps = Vector3f(0, 0, 0);
};
