#pragma once

#include "Modules/Physics2D/Solver/SolverMath2D.h"

#include <cstdint>

/// One step of a world, as all that solves it sees it.
struct TimeStep2D
{
    float dt = 0;
    float inverseDt = 0; ///< 0 when dt is
    float dtRatio = 1;   ///< to the step before: impulses from there are scaled by it
    int32_t velocityIterations = 0;
    int32_t positionIterations = 0;
    bool warmStarting = true;
};

/// A body's centre of mass and angle while its island is solved.
struct SolverPosition2D
{
    void SetAngle(float angle)
    {
        // Most bodies at rest don't turn: their sine and cosine are kept.
        if (angle == a)
            return;
        a = angle;
        rotation = Rotation2D(angle);
    }
    Transform2D GetTransform(const Vector2f& localCenter) const { return {c - rotation.Apply(localCenter), rotation}; }

    Vector2f c;
    float a;
    Rotation2D rotation; ///< of the angle
};

struct SolverVelocity2D
{
    Vector2f v;
    float w;
};

/// An island's state. Constraints find their bodies in it by island indices.
struct SolverData2D
{
    TimeStep2D step;
    SolverPosition2D* positions;
    SolverVelocity2D* velocities;
};
