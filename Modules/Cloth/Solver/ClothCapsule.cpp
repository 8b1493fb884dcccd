#include "Modules/Cloth/Solver/ClothCapsule.h"

#include <algorithm>
#include <cmath>

namespace
{
constexpr float kSmallest = 1e-12F;

/// The dot product of the first three lanes.
float Dot3(Float4 a, Float4 b)
{
    const Float4 product = a * b;
    return product[0] + product[1] + product[2];
}

float Length3(Float4 v)
{
    return std::sqrt(Dot3(v, v));
}

Float4 Mix(Float4 from, Float4 to, float share)
{
    return from + (to - from) * share;
}

constexpr Float4 kNoChange = {0, 0, 0, 0};
} // namespace

ClothCapsule::ClothCapsule(const Ends& from, const Ends& to) : m_From(from), m_To(to)
{
    const auto getWay = [](Float4 a, Float4 b) { return Length3(b - a) + std::abs(b[3] - a[3]); };
    m_Way = std::max(getWay(from.first, to.first), getWay(from.second, to.second));
}

uint32_t ClothCapsule::FindNear(const FourParticles& particles, Float4 reach) const
{
    const Float4 axis = m_To.second - m_To.first;
    const Float4 x = particles.x - m_To.first[0], y = particles.y - m_To.first[1], z = particles.z - m_To.first[2];
    Float4 place = (x * axis[0] + y * axis[1] + z * axis[2]) / std::max(Dot3(axis, axis), kSmallest);
    place = place > 0.0F ? place : Splat(0);
    place = place < 1.0F ? place : Splat(1);
    const Float4 dx = x - place * axis[0], dy = y - place * axis[1], dz = z - place * axis[2];
    const Float4 limit = m_To.first[3] + place * axis[3] + reach;
    return GetNegativeLanes(dx * dx + dy * dy + dz * dz - limit * limit);
}

ClothCapsule::Nearest ClothCapsule::FindNearest(const Ends& ends, Float4 position)
{
    const Float4 axis = ends.second - ends.first;
    Nearest nearest;
    nearest.place = std::clamp(Dot3(position - ends.first, axis) / std::max(Dot3(axis, axis), kSmallest), 0.0F, 1.0F);
    const Float4 center = Mix(ends.first, ends.second, nearest.place);
    nearest.away = position - center;
    nearest.away[3] = 0;
    nearest.distance = Length3(nearest.away);
    nearest.radius = center[3];
    return nearest;
}

/// Goes along as far as nothing can be met, until it touches.
bool ClothCapsule::FindEntry(Float4 previous, Float4 position, Nearest& entry) const
{
    constexpr int kMostSteps = 16;
    constexpr float kTouching = 0.001F; // of the radius
    const float way = Length3(position - previous) + m_Way;
    float time = 0;
    for (int i = 0; i < kMostSteps; ++i)
    {
        entry = FindNearest({Mix(m_From.first, m_To.first, time), Mix(m_From.second, m_To.second, time)},
                            Mix(previous, position, time));
        const float gap = entry.distance - entry.radius, touching = entry.radius * kTouching;
        if (gap <= touching)
            return i > 0 || gap >= -touching; // else it began inside
        time += gap / way;
        if (!(time < 1))
            return false;
    }
    return true;
}

Float4 ClothCapsule::PushOut(Float4 previous, Float4 position, float friction, bool isContinuous) const
{
    Nearest nearest;
    if (!isContinuous || !FindEntry(previous, position, nearest))
        nearest = FindNearest(m_To, position);
    if (nearest.distance < kSmallest)
        return kNoChange; // no way out is better than another
    const Float4 normal = nearest.away / nearest.distance;
    const Float4 center = Mix(m_To.first, m_To.second, nearest.place);
    const float depth = center[3] - Dot3(position - center, normal);
    if (!(depth > 0))
        return kNoChange;
    const Float4 out = normal * depth;

    // What is left of its way along the surface, which moves, too.
    Float4 slide = position + out - previous - (center - Mix(m_From.first, m_From.second, nearest.place));
    slide -= normal * Dot3(slide, normal);
    slide[3] = 0;
    const float length = Length3(slide);
    return length > 0 ? out - slide * std::min(friction * depth / length, 1.0F) : out;
}
