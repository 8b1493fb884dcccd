#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector3f.h"

/// Lines with fewer points, none of which was farther from the new line than the tolerance.
///
///     dynamic_array<int32_t> kept;
///     LineUtility::GeneratePointsToKeep2D(points.data(), points.size(), 0.1F, kept);
///
/// `kept` gets the indices of the points that matter, in order: always the first and the last one, but none of a line
/// without two points. Of a closed line, the point before the end is left out.
namespace LineUtility
{
/// A tolerance below 0 keeps all.
void GeneratePointsToKeep2D(const Vector2f* points, size_t count, float tolerance, dynamic_array<int32_t>& kept);
void GeneratePointsToKeep3D(const Vector3f* points, size_t count, float tolerance, dynamic_array<int32_t>& kept);
} // namespace LineUtility
