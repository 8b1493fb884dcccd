#pragma once

#include <cstdint>

/// Binds the calls of the module for scripts. Each folder binds those of its own classes.
void RegisterPhysics2DCalls();

void BindRigidbody2DCalls();
void BindCollider2DCalls();
void BindShape2DCalls();
void BindQuery2DCalls();
void BindJoint2DCalls();
void BindEffector2DCalls();

/// A physics scene as scripts pass it.
struct PhysicsScene2DHandle
{
    uint32_t handle;
};
