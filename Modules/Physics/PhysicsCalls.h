#pragma once

#include <cstdint>

/// A physics scene as scripts have it.
struct PhysicsSceneHandle
{
    uint32_t handle;
};

/// Binds the calls of the physics for scripts: there is a function for each folder, and one for all of them.
void RegisterPhysicsCalls();
void BindRigidbodyCalls();
void BindColliderCalls();
void BindContactCalls();
void BindJointCalls();
void BindArticulationCalls();
void BindQueryCalls();
