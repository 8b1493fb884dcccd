#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

class Component;
class GameObject;
class TerrainData;

/// The functions of the physics for the ground of terrains.
class TerrainPhysicsModuleInterface
{
public:
    /// Gives a game object with a new terrain its collider, which waits for data when there are none. Returns null when
    /// it can't be added.
    virtual Component* AddTerrainCollider(GameObject& gameObject, const TerrainData* data) = 0;

    /// Call it when the terrain's data are there. A collider beside it may have waited for them.
    virtual void TerrainDataAwoke(GameObject& gameObject) = 0;

protected:
    ~TerrainPhysicsModuleInterface() = default;
};
