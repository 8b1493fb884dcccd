#pragma once

#include <cstdint>

/// A physics scene as scripts have it.
struct PhysicsSceneHandle
{
    uint32_t handle;
};

/// What scripts call of the physics: a function for each folder, and all of them.
void RegisterPhysicsCalls();
void BindRigidbodyCalls();
void BindColliderCalls();
void BindContactCalls();
void BindJointCalls();
void BindArticulationCalls();
void BindQueryCalls();
