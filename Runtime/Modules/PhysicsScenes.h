#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"
#include "Runtime/Mono/ScriptingTypes.h"

#include <cstddef>
#include <cstdint>

class CollisionPair2D;
class GameObject;
struct Ray;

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

class Physics2DModuleInterface : public PhysicsSceneInterface
{
public:
    /// The Collision2D object that a script gets with a message of the collision.
    virtual ScriptingObjectPtr ConvertCollision2DForScript(const CollisionPair2D& collision) = 0;

    /// The first thing that a ray in space meets in one of these layers: the collider's game object, or its body's.
    virtual GameObject* GetRayIntersection(uint32_t physicsScene, const Ray& ray, float distance, uint32_t layerMask)
    {
        return nullptr;
    }

protected:
    ~Physics2DModuleInterface() = default;
};
