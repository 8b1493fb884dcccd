#pragma once

#include <cstdint>

/// What scripts can call of the module. Each folder binds the calls of its own classes.
void RegisterPhysics2DCalls();

void BindRigidbody2DCalls();
void BindCollider2DCalls();
void BindShape2DCalls();
void BindQuery2DCalls();
void BindJoint2DCalls();
void BindEffector2DCalls();

/// As scripts pass it.
struct PhysicsScene2DHandle
{
    uint32_t handle;
};
