#include "Runtime/Graphics/Mesh/VertexNormals.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Double3.h"

#include <algorithm>
#include <cmath>
#include <iterator>

void CalculateVertexNormals(StrideIterator<const Vector3f> positions, const uint32_t* indices, uint32_t vertexCount,
                            size_t triangleCount, StrideIterator<Vector3f> normals)
{
    for (uint32_t i = 0; i < vertexCount; ++i)
        normals[i] = Vector3f::kZero;
    for (const uint32_t* corner = indices; corner < indices + triangleCount * 3; corner += 3)
    {
        const Vector3f& origin = positions[corner[0]];
        const Vector3f normal = Cross(positions[corner[1]] - origin, positions[corner[2]] - origin);
        for (int i = 0; i < 3; ++i)
            normals[corner[i]] += normal;
    }
    for (uint32_t i = 0; i < vertexCount; ++i)
        if (const float square = SqrMagnitude(normals[i]); square != 0)
            normals[i] *= 1 / std::sqrt(square);
}

namespace
{
Double3 NormalizeOrZero(const Double3& v, double least = 1e-10)
{
    const double length = Magnitude(v);
    return length > least ? v * (1 / length) : Double3();
}

struct TangentFrame
{
    Double3 tangent;
    Double3 bitangent;
    double weight = 0; ///< how long both are when all triangles around the vertex agree
};

/// The share of a triangle in the tangents of its corners: the more, the larger it is in the texture, and the wider the
/// corner.
void ComputeTriangleTangentBasis(const Double3 (&positions)[3], const Vector2f (&texCoords)[3], TangentFrame (&out)[3])
{
    const double s1 = double(texCoords[1].x) - texCoords[0].x, t1 = double(texCoords[1].y) - texCoords[0].y;
    const double s2 = double(texCoords[2].x) - texCoords[0].x, t2 = double(texCoords[2].y) - texCoords[0].y;
    const double area = s1 * t2 - t1 * s2;
    // Triangles with a small place in the texture are as good as others, unless they are so thin there that rounding
    // turns them.
    constexpr double kThin = 0.01;
    const double least = std::min(1e-8, kThin * (s1 * s1 + t1 * t1 + s2 * s2 + t2 * t2));
    TangentFrame frame;
    if (area != 0 && std::abs(area) >= least)
    {
        const Double3 edge1 = positions[1] - positions[0], edge2 = positions[2] - positions[0];
        frame.tangent = NormalizeOrZero((edge1 * t2 - edge2 * t1) * (1 / area)) * std::abs(area);
        frame.bitangent = NormalizeOrZero((edge2 * s1 - edge1 * s2) * (1 / area)) * std::abs(area);
        frame.weight = std::abs(area);
    }
    for (int i = 0; i < 3; ++i)
    {
        const Double3 a = NormalizeOrZero(positions[(i + 1) % 3] - positions[i]);
        const Double3 b = NormalizeOrZero(positions[(i + 2) % 3] - positions[i]);
        const double angle = std::acos(std::clamp(Dot(a, b), -1.0, 1.0));
        out[i] = {frame.tangent * angle, frame.bitangent * angle, frame.weight * angle};
    }
}

Vector4f OrthonormalizeVertexTangent(const TangentFrame& sum, const Vector3f& vertexNormal)
{
    constexpr double kCancelled = 0.001;
    const double shortest = std::min(1e-6, kCancelled * sum.weight);
    const Double3 normal = vertexNormal;
    const Double3 flatTangent = sum.tangent - normal * Dot(normal, sum.tangent);
    const double length = Magnitude(flatTangent);
    Double3 tangent = NormalizeOrZero(flatTangent, shortest);
    const Double3 flatBitangent =
        sum.bitangent - normal * Dot(normal, sum.bitangent) - tangent * (length * Dot(tangent, sum.bitangent));
    Double3 bitangent = NormalizeOrZero(flatBitangent, shortest);
    if (length <= shortest || Magnitude(flatBitangent) <= shortest)
    {
        // Any frame will do: the axes that lean away from the normal the most.
        Double3 axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
        std::stable_sort(std::begin(axes), std::end(axes),
                         [&](const Double3& a, const Double3& b)
                         { return std::abs(Dot(a, normal)) < std::abs(Dot(b, normal)); });
        tangent = NormalizeOrZero(axes[0] - normal * Dot(normal, axes[0]), 1e-5);
        bitangent = NormalizeOrZero(axes[1] - normal * Dot(normal, axes[1]) - tangent * Dot(tangent, axes[1]), 1e-5);
    }
    return Vector4f(float(tangent.x), float(tangent.y), float(tangent.z),
                    Dot(Cross(normal, tangent), bitangent) > 0 ? 1.0F : -1.0F);
}
} // namespace

void CalculateVertexTangents(StrideIterator<const Vector3f> positions, StrideIterator<const Vector3f> normals,
                             StrideIterator<const Vector2f> texCoords, const uint32_t* indices, uint32_t vertexCount,
                             size_t triangleCount, StrideIterator<Vector4f> tangents)
{
    dynamic_array<TangentFrame> sums(vertexCount, kMemTempAlloc);
    for (const uint32_t* corner = indices; corner < indices + triangleCount * 3; corner += 3)
    {
        const Double3 corners[] = {positions[corner[0]], positions[corner[1]], positions[corner[2]]};
        const Vector2f places[] = {texCoords[corner[0]], texCoords[corner[1]], texCoords[corner[2]]};
        TangentFrame frames[3];
        ComputeTriangleTangentBasis(corners, places, frames);
        for (int i = 0; i < 3; ++i)
        {
            TangentFrame& sum = sums[corner[i]];
            sum = {sum.tangent + frames[i].tangent, sum.bitangent + frames[i].bitangent, sum.weight + frames[i].weight};
        }
    }
    for (uint32_t i = 0; i < vertexCount; ++i)
        tangents[i] = OrthonormalizeVertexTangent(sums[i], normals[i]);
}
