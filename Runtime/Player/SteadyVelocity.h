#pragma once

#include "Runtime/Math/Vector3f.h"

#include <initializer_list>

/// How fast something is, by the ways that it goes. Scripts move things in frames or in fixed steps, and cameras follow
/// both. The velocity is steady by only one of these times: the one that changes it least is taken.
///
///     velocity.Measure(way, {timeOfFrame, timeOfSteps});
class SteadyVelocity
{
public:
    /// `way` is the way since the last call. Times of 0 don't count.
    void Measure(const Vector3f& way, std::initializer_list<float> times);
    /// Something that is put elsewhere, alone or with the whole world, keeps its velocity.
    const Vector3f& Get() const { return m_Velocity; }
    const Vector3f& GetWithJumps() const { return m_VelocityWithJumps; }

private:
    Vector3f FindSteadiest(const Vector3f& way, std::initializer_list<float> times) const;

    Vector3f m_Velocity = Vector3f(0, 0, 0);
    Vector3f m_VelocityWithJumps = Vector3f(0, 0, 0);
};
