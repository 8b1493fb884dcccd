#pragma once

#include "ScriptClasses/Physics2D.h"

namespace QuarnEngine
{

/// Changes how things move that touch the colliders beside it. The colliders need SetUsedByEffector.
struct Effector2D : Behaviour
{
    Effector2D() {}

    /// Sets the layers that the effector acts on.
    void SetColliderMask(int32_t layers) { CallEngine<"QuarnEngine.Effector2D::set_colliderMask">(this, layers); }
};

/// Pushes things in one direction, as wind does.
struct AreaEffector2D : Effector2D
{
    AreaEffector2D() {}

    void SetForceAngle(float degrees) { CallEngine<"QuarnEngine.AreaEffector2D::set_forceAngle">(this, degrees); }
    void SetForceMagnitude(float force) { CallEngine<"QuarnEngine.AreaEffector2D::set_forceMagnitude">(this, force); }
    void SetDrag(float drag) { CallEngine<"QuarnEngine.AreaEffector2D::set_drag">(this, drag); }
};

/// Drives things away. A negative force attracts them.
struct PointEffector2D : Effector2D
{
    PointEffector2D() {}

    void SetForceMagnitude(float force) { CallEngine<"QuarnEngine.PointEffector2D::set_forceMagnitude">(this, force); }
};

/// Makes things float, as water does.
struct BuoyancyEffector2D : Effector2D
{
    BuoyancyEffector2D() {}

    void SetSurfaceLevel(float level) { CallEngine<"QuarnEngine.BuoyancyEffector2D::set_surfaceLevel">(this, level); }
    void SetDensity(float density) { CallEngine<"QuarnEngine.BuoyancyEffector2D::set_density">(this, density); }
    void SetFlowMagnitude(float force) { CallEngine<"QuarnEngine.BuoyancyEffector2D::set_flowMagnitude">(this, force); }
};

/// Lets things jump through it from below, and land on it.
struct PlatformEffector2D : Effector2D
{
    PlatformEffector2D() {}

    void SetUseOneWay(bool use) { CallEngine<"QuarnEngine.PlatformEffector2D::set_useOneWay">(this, use); }
    /// Platforms of several pieces need this, as those of a tilemap: or else things get stuck between two of them.
    void SetUseOneWayGrouping(bool use)
    {
        CallEngine<"QuarnEngine.PlatformEffector2D::set_useOneWayGrouping">(this, use);
    }
    void SetRotationalOffset(float degrees)
    {
        CallEngine<"QuarnEngine.PlatformEffector2D::set_rotationalOffset">(this, degrees);
    }
};

/// Moves things along its surface, as a conveyor belt does.
struct SurfaceEffector2D : Effector2D
{
    SurfaceEffector2D() {}

    void SetSpeed(float speed) { CallEngine<"QuarnEngine.SurfaceEffector2D::set_speed">(this, speed); }
};

struct PhysicsUpdateBehaviour2D : Behaviour
{
    PhysicsUpdateBehaviour2D() {}
};

/// Pushes the Rigidbody2D on its game object.
struct ConstantForce2D : PhysicsUpdateBehaviour2D
{
    ConstantForce2D() {}

    void SetForce(const Vector2& force) { CallEngine<"QuarnEngine.ConstantForce2D::set_force_Injected">(this, force); }
    void SetRelativeForce(const Vector2& force)
    {
        CallEngine<"QuarnEngine.ConstantForce2D::set_relativeForce_Injected">(this, force);
    }
};

} // namespace QuarnEngine
