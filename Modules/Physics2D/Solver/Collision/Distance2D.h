#pragma once

#include "Modules/Physics2D/Solver/SolverMath2D.h"

#include <cstdint>

class Shape2D;

/// A shape's core, for measuring: the points whose convex hull, grown by the radius, is the shape's child. It may refer
/// to the shape's own points, which must stay.
struct DistanceProxy2D
{
    DistanceProxy2D(const Shape2D& shape, int32_t childIndex);
    DistanceProxy2D(const DistanceProxy2D&) = delete;
    DistanceProxy2D& operator=(const DistanceProxy2D&) = delete;

    /// The vertex that lies farthest in this direction.
    int32_t GetSupport(const Vector2f& direction) const;

    const Vector2f* vertices;
    int32_t count;
    float radius;

private:
    void SetSegment(const Vector2f& a, const Vector2f& b);

    Vector2f m_Segment[2];
};

/// The result of ComputeDistance, as a start for the next question about the same two shapes.
struct SimplexCache2D
{
    float metric = 0;
    uint16_t count = 0;
    uint8_t indexA[3];
    uint8_t indexB[3];
};

struct DistanceInput2D
{
    const DistanceProxy2D& proxyA;
    const DistanceProxy2D& proxyB;
    Transform2D transformA;
    Transform2D transformB;
    bool useRadii;
};

struct DistanceOutput2D
{
    Vector2f pointA;
    Vector2f pointB;
    float distance;
    int32_t iterations;
};

/// Finds the nearest points of two convex shapes. Where they overlap, both points are the same and the distance is 0.
/// Without radii, it measures between the cores.
DistanceOutput2D ComputeDistance(SimplexCache2D& cache, const DistanceInput2D& input);

bool TestOverlap(const Shape2D& shapeA, int32_t childIndexA, const Shape2D& shapeB, int32_t childIndexB,
                 const Transform2D& transformA, const Transform2D& transformB);
