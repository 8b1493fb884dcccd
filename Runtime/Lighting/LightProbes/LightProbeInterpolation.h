#pragma once

#include "Runtime/Lighting/LightProbes/LightProbeData.h"

/// Finds the cell around a place, and what each of its probes counts there. The search walks from cell to cell, and
/// begins where the one before ended: keep the number for every object.
///
///     int32_t cell = m_LastCell;
///     float weights[4];
///     if (GetLightProbeInterpolationWeights(data, position, cell, weights))
///
/// Returns false for damaged data. The sum of the weights is 1. Where no cell fits, as may happen beyond the outermost
/// probes, they are those of the nearest one, and some are below 0. Any thread.
bool GetLightProbeInterpolationWeights(const LightProbeData& data, const Vector3f& position, int32_t& cell,
                                       float (&weights)[4]);

/// Beyond the outermost probes, a triangle of them is carried outwards along its corners' rays until it reaches the
/// place. What counts is where in the triangle that is. The last weight is 0. On the inner side of the triangle, the
/// last weight is -1, and the others are 0.
void CalculateOuterCellWeights(const LightProbeData& data, const Tetrahedron& cell, const Vector3f& position,
                               float (&weights)[4], bool warns = true);

/// How much each corner counts at the point. If the point is off the triangle's plane, it is moved onto it along an
/// axis.
Vector3f CalculateTriangleBarycentric(const Vector3f& a, const Vector3f& b, const Vector3f& c, const Vector3f& point);
