#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Float4.h"

#include <cmath>
#include <span>

/// Keeps particles apart. It remembers how they lay the last time: if they have hardly moved since, it is quick.
class NearPairs
{
public:
    /// Pushes particles apart that are nearer to each other than the distance, if `mayCollide(i, j)` returns true. With
    /// a stiffness of 1 they are pushed all the way at once. The last lane of a particle is its inverse mass.
    template <class Filter>
    void PushApart(std::span<Float4> particles, float distance, float stiffness, Filter mayCollide)
    {
        if (!Sort(particles))
            return;
        for (size_t i = 0; i < m_Order.size(); ++i)
            for (size_t j = i + 1; j < m_Order.size(); ++j)
            {
                Float4 &a = particles[m_Order[i]], &b = particles[m_Order[j]];
                Float4 way = b - a;
                if (!(way[m_Axis] < distance))
                    break;
                way[3] = 0;
                const Float4 squares = way * way;
                const float square = squares[0] + squares[1] + squares[2], weight = a[3] + b[3];
                if (square >= distance * distance || square == 0 || weight == 0 || !mayCollide(m_Order[i], m_Order[j]))
                    continue;
                way *= stiffness * (distance / std::sqrt(square) - 1) / weight;
                a -= way * a[3];
                b += way * b[3];
            }
    }

private:
    /// Sorts the particles along the longest side. Returns false if there are none, or if the place of some isn't a
    /// number.
    bool Sort(std::span<const Float4> particles);

    dynamic_array<uint32_t> m_Order{kMemPhysics};
    int m_Axis = 0;
};
