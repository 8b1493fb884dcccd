#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Sprites/Polygon2D.h"

#include <span>

class Matrix4x4f;

// How the outlines of colliders are merged. Merging works with whole numbers: there are 10,000,000 of them in a unit.
//
//     const IntPathList2D* const lists[] = {&pathsA, &pathsB};
//     const IntPathList2D outline = UniteIntPaths(lists, kFillNonZero);
//
// Any thread, each with its own paths. Those that lie too far out to be merged are left out.

/// A point as composite colliders store it.
struct IntPoint2D
{
    static const char* GetTypeString() { return "IntPoint"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(X, "X");
        transfer.Transfer(Y, "Y");
    }

    int64_t X;
    int64_t Y;
};
using IntPath2D = dynamic_array<IntPoint2D>;
using IntPathList2D = dynamic_array<IntPath2D>;

constexpr float kIntsPerUnit = 10000000;

/// Converts paths. The points are first moved by the offset, and then placed. Mirrored paths still run the same way
/// round. Paths that would lie nowhere are left out.
IntPathList2D ToIntPaths(const PathList2D& paths, const Matrix4x4f& transform, const Vector2f& offset);
/// Converts paths back, and moves them by the offset afterwards.
void ToPaths(const IntPathList2D& intPaths, const Vector2f& offset, PathList2D& paths);

enum PathFilling
{
    kFillEvenOdd, ///< a path within another one is a hole
    kFillNonZero  ///< a path within another one is a hole if it runs the other way round
};
IntPathList2D UniteIntPaths(std::span<const IntPathList2D* const> lists, PathFilling filling);

/// Closes gaps and drops slivers that are narrower than twice `offsetDistance`, and points that are closer than
/// `vertexDistance`. Both are in units. An offset of 0 leaves everything as it is.
void SimplifyIntPaths(IntPathList2D& paths, float offsetDistance, float vertexDistance);

/// Moves the outlines outwards, with square corners. The distance is in units.
void GrowIntPaths(IntPathList2D& paths, float distance);

// The distances with which new composites simplify their outlines.
constexpr float kCompositeOffsetDistance = 0.00005F;
constexpr float kCompositeVertexDistance = 0.0005F;
