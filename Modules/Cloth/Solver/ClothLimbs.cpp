#include "Modules/Cloth/Solver/ClothSimulation.h"

#include <algorithm>
#include <utility>

// How cloth begins that has limbs sticking through it.

namespace
{
/// Greater than 0 on one side of the triangle's plane, less on the other.
float GetSide(const Vector3f& a, const Vector3f& b, const Vector3f& c, const Vector3f& point)
{
    return Dot(Cross(b - a, c - a), point - a);
}

bool IsCrossed(const Vector3f& a, const Vector3f& b, const Vector3f& c, const Vector3f& from, const Vector3f& to)
{
    const auto [least, most] =
        std::minmax({GetSide(from, a, b, to), GetSide(from, b, c, to), GetSide(from, c, a, to)}); // 0: by an edge
    return (least >= 0 || most <= 0) && GetSide(a, b, c, from) * GetSide(a, b, c, to) < 0;
}
} // namespace

/// Finds the mean place of the fixed particles. Returns false when there are none.
bool ClothSimulation::FindFixedCenter(Vector3f& center) const
{
    center = Vector3f::kZero;
    int count = 0;
    for (uint32_t i = 0; i < m_ParticleCount; ++i)
        if (m_InverseMasses[i] == 0)
        {
            center += ToVector3f(m_Particles[i]);
            ++count;
        }
    center /= float(std::max(count, 1));
    return count > 0;
}

/// Limbs begin at the end that is nearer to where the cloth is fixed. A hand that reaches into a skirt doesn't stick
/// out.
void ClothSimulation::PutOverLimbs(std::span<const uint32_t> triangles, std::span<const Vector3f> normals)
{
    Vector3f center;
    if (!FindFixedCenter(center))
        return;
    const auto get = [&](uint32_t particle) { return ToVector3f(m_Particles[particle]); };
    const auto sticksOut = [&](const ClothCapsule& limb)
    {
        Vector3f begin = ToVector3f(limb.GetEnds().first), end = ToVector3f(limb.GetEnds().second);
        if (SqrMagnitude(end - center) < SqrMagnitude(begin - center))
            std::swap(begin, end);
        for (size_t i = 0; i < triangles.size(); i += 3)
            if (IsCrossed(get(triangles[i]), get(triangles[i + 1]), get(triangles[i + 2]), begin, end) &&
                Dot(normals[triangles[i]], end - begin) > 0)
                return true;
        return false;
    };
    dynamic_array<float> ways(m_ParticleCount, 0.0F, kMemTempAlloc);
    FindCapsules();
    for (const ClothCapsule& limb : m_Obstacles)
        if (sticksOut(limb))
            for (uint32_t i = 0; i < m_ParticleCount; ++i)
                ways[i] = std::max(ways[i], limb.FindFarSide(m_Particles[i], ToFloat4(normals[i])));
    for (uint32_t i = 0; i < m_ParticleCount; ++i)
        if (m_InverseMasses[i] > 0)
            m_Previous[i] = m_Particles[i] += ToFloat4(normals[i] * ways[i]);
}
