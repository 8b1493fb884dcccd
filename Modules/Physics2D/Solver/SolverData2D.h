#pragma once

#include "Modules/Physics2D/Solver/SolverMath2D.h"

#include <cstdint>

/// The settings of one step of a world, for everything that takes part in solving it.
struct TimeStep2D
{
    float dt = 0;        ///< after an impact, what is left of the step
    float inverseDt = 0; ///< 0 when dt is
    float dtRatio = 1;   ///< relative to the step before, by which impulses from there are scaled
    int32_t velocityIterations = 0;
    int32_t positionIterations = 0;
    bool warmStarting = true;
};

/// A body's centre of mass and angle while its island is solved.
struct SolverPosition2D
{
    /// Sets the angle. The rotation follows closely, which is much quicker than exactly. In the end, Settle makes it
    /// exact.
    void SetAngle(float angle)
    {
        const float turn = angle - a;
        a = angle;
        if (__builtin_fabsf(turn) > 0.02F)
        {
            rotation = Rotation2D(angle);
        }
        else if (turn != 0)
        {
            const Rotation2D old = rotation;
            rotation.s += turn * (old.c - 0.5F * turn * old.s);
            rotation.c -= turn * (old.s + 0.5F * turn * old.c);
            isRough = true;
        }
    }
    void Settle()
    {
        if (isRough)
            rotation = Rotation2D(a);
    }
    Transform2D GetTransform(const Vector2f& localCenter) const { return {c - rotation.Apply(localCenter), rotation}; }

    Vector2f c;
    float a;
    Rotation2D rotation; ///< of the angle
    bool isRough = false;
    float leastInertia = 0; ///< for joints: see PhysicsJoint2D::TellTension
};

struct alignas(16) SolverVelocity2D
{
    Vector2f v;
    float w;
    float unused = 0; ///< so that all fits one register
};

/// An island's state. Constraints find their bodies in it by island indices.
struct SolverData2D
{
    TimeStep2D step;
    SolverPosition2D* positions;
    SolverVelocity2D* velocities;
};
