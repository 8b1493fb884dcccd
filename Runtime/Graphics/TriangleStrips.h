#pragma once

#include "Runtime/Core/DynamicArray.h"

// In a strip of triangles, each index after the second makes a triangle with the two before it. Triangles with equal
// indices only lead from one part to the next, and don't count.

template <class Index>
size_t CountTrianglesInStrip(const Index* strip, size_t count)
{
    size_t triangles = 0;
    for (size_t i = 0; i + 2 < count; ++i)
        triangles += strip[i] != strip[i + 1] && strip[i + 1] != strip[i + 2] && strip[i] != strip[i + 2];
    return triangles;
}

/// Adds the strip's triangles to a list, all wound the same way.
template <class Index>
void StripToTriangleList(const Index* strip, size_t count, dynamic_array<uint32_t>& triangles)
{
    triangles.reserve(triangles.size() + 3 * CountTrianglesInStrip(strip, count));
    for (size_t i = 0; i + 2 < count; ++i)
    {
        if (CountTrianglesInStrip(strip + i, 3) == 0)
            continue;
        const size_t isOdd = i & 1;
        for (const size_t corner : {isOdd, 1 - isOdd, size_t(2)})
            triangles.push_back(strip[i + corner]);
    }
}
