#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

class Component;
class GameObject;
class TerrainData;

/// What terrains want of the physics of their ground.
class TerrainPhysicsModuleInterface
{
public:
    /// Makes a game object solid that gets a terrain. Without data it waits for some. Null, as when any component can't
    /// be added.
    virtual Component* AddTerrainCollider(GameObject& gameObject, const TerrainData* data) = 0;

    /// A collider beside a terrain may have waited for its data, which is there now.
    virtual void TerrainDataAwoke(GameObject& gameObject) = 0;

protected:
    ~TerrainPhysicsModuleInterface() = default;
};
