#include "Modules/Cloth/Solver/NearPairs.h"

#include <algorithm>
#include <numeric>

bool NearPairs::Sort(std::span<const Float4> particles)
{
    if (particles.empty())
        return false;
    Float4 min = particles[0], max = min, nothing = Splat(0);
    for (const Float4 particle : particles)
    {
        min = particle < min ? particle : min;
        max = particle > max ? particle : max;
        nothing += particle - particle; // stays 0 unless a particle is infinite or undefined
    }
    if (!(nothing[0] + nothing[1] + nothing[2] == 0))
        return false;
    const Float4 size = max - min;
    const int axis = size[0] >= size[1] && size[0] >= size[2] ? 0 : size[1] >= size[2] ? 1 : 2;

    const auto isBefore = [&](uint32_t a, uint32_t b) { return particles[a][axis] < particles[b][axis]; };
    if (m_Order.size() != particles.size() || axis != m_Axis)
    {
        m_Axis = axis;
        m_Order.resize_uninitialized(particles.size());
        std::iota(m_Order.begin(), m_Order.end(), 0);
        std::sort(m_Order.begin(), m_Order.end(), isBefore);
        return true;
    }
    for (size_t i = 1; i < m_Order.size(); ++i) // nearly sorted already
    {
        const uint32_t moved = m_Order[i];
        size_t place = i;
        for (; place > 0 && isBefore(moved, m_Order[place - 1]); --place)
            m_Order[place] = m_Order[place - 1];
        m_Order[place] = moved;
    }
    return true;
}
