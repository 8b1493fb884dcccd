#include "Runtime/Player/SteadyVelocity.h"

#include <algorithm>
#include <cmath>

Vector3f SteadyVelocity::FindSteadiest(const Vector3f& way, std::initializer_list<float> times) const
{
    constexpr float kRounding = 1e-4F; // of the squared speed: when several are as steady, the first one counts
    Vector3f steadiest = Vector3f::kZero;
    float leastChange = INFINITY;
    for (const float time : times)
    {
        if (time <= 0)
            continue;
        const Vector3f velocity = way / time;
        const float change =
            std::min(SqrMagnitude(velocity - m_Velocity), SqrMagnitude(velocity - m_VelocityWithJumps));
        if (change + kRounding * SqrMagnitude(velocity) < leastChange)
        {
            steadiest = velocity;
            leastChange = change;
        }
    }
    return steadiest;
}

void SteadyVelocity::Measure(const Vector3f& way, std::initializer_list<float> times)
{
    constexpr float kLargestChange = 40; // what changes more from one time to the next jumps, if only across a room
    const Vector3f velocity = FindSteadiest(way, times);
    const auto isLike = [&](const Vector3f& known)
    { return SqrMagnitude(velocity - known) <= kLargestChange * kLargestChange; };
    const bool isSlower = SqrMagnitude(velocity) < SqrMagnitude(m_Velocity);
    if (isSlower || isLike(m_Velocity) || isLike(m_VelocityWithJumps)) // two like velocities in a row are no jump
        m_Velocity = velocity;
    m_VelocityWithJumps = velocity;
}
