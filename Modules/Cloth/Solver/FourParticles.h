#pragma once

#include "Runtime/Math/Float4.h"
#include "Runtime/Math/Vector3f.h"

/// Four particles side by side: what is done to one of them is done to all. A particle alone is a Float4 as well, with
/// its position and one more number.
struct FourParticles
{
    Float4 x, y, z, w;
};

inline Vector3f ToVector3f(Float4 particle)
{
    return Vector3f(particle[0], particle[1], particle[2]);
}
inline Float4 ToFloat4(const Vector3f& v)
{
    return Float4{v.x, v.y, v.z, 0};
}

inline FourParticles operator-(const FourParticles& a, const FourParticles& b)
{
    return {a.x - b.x, a.y - b.y, a.z - b.z, a.w - b.w};
}
/// Returns the dot products of the positions.
inline Float4 Dot(const FourParticles& a, const FourParticles& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

/// Returns the columns of four rows, or the rows of four columns.
inline FourParticles Transpose(Float4 a, Float4 b, Float4 c, Float4 d)
{
    const Float4 xyOfAB = Shuffle<0, 4, 1, 5>(a, b), xyOfCD = Shuffle<0, 4, 1, 5>(c, d);
    const Float4 zwOfAB = Shuffle<2, 6, 3, 7>(a, b), zwOfCD = Shuffle<2, 6, 3, 7>(c, d);
    return {Shuffle<0, 1, 4, 5>(xyOfAB, xyOfCD), Shuffle<2, 3, 6, 7>(xyOfAB, xyOfCD),
            Shuffle<0, 1, 4, 5>(zwOfAB, zwOfCD), Shuffle<2, 3, 6, 7>(zwOfAB, zwOfCD)};
}

inline FourParticles Gather(const Float4* particles, const uint32_t (&indices)[4])
{
    return Transpose(particles[indices[0]], particles[indices[1]], particles[indices[2]], particles[indices[3]]);
}
inline void Scatter(Float4* particles, const uint32_t (&indices)[4], const FourParticles& values)
{
    const FourParticles rows = Transpose(values.x, values.y, values.z, values.w);
    particles[indices[0]] = rows.x;
    particles[indices[1]] = rows.y;
    particles[indices[2]] = rows.z;
    particles[indices[3]] = rows.w;
}
