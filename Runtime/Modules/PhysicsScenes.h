#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstdint>

/// What the physics modules offer scenes: a world of their own each, in which nothing touches other scenes.
class PhysicsSceneInterface
{
public:
    virtual uint32_t CreatePhysicsScene() = 0;
    virtual void ReleasePhysicsScene(uint32_t handle) = 0;
    virtual uint32_t GetDefaultPhysicsScene() const = 0;

protected:
    ~PhysicsSceneInterface() = default;
};

class PhysicsModuleInterface : public PhysicsSceneInterface
{
};

class Physics2DModuleInterface : public PhysicsSceneInterface
{
};
