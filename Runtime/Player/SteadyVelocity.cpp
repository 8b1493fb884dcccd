#include "Runtime/Player/SteadyVelocity.h"

#include <cmath>

Vector3f GetSteadyVelocity(const Vector3f& way, std::initializer_list<float> times, const Vector3f& before)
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

void SteadyVelocity::Measure(const Vector3f& way, std::initializer_list<float> times)
{
    constexpr float kLargestChange = 40; // what changes more from one time to the next jumps, if only across a room
    const Vector3f velocity = GetSteadyVelocity(way, times, m_Velocity);
    const auto isLike = [&](const Vector3f& known)
    { return SqrMagnitude(velocity - known) <= kLargestChange * kLargestChange; };
    if (isLike(m_Velocity) || isLike(m_VelocityWithJumps)) // who is as fast twice in a row really is
        m_Velocity = velocity;
    m_VelocityWithJumps = velocity;
}
