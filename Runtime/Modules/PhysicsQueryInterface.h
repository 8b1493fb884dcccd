#pragma once

#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector3f.h"
#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstdint>

class GameObject;
struct Ray;

/// Where a ray meets a collider. Scripts have the same struct.
struct RaycastHit
{
    Vector3f point;
    Vector3f normal;
    uint32_t faceIndex; ///< of a mesh; else 0xFFFFFFFF
    float distance;
    Vector2f textureCoord;
    int32_t colliderID; ///< instance ID
};
static_assert(sizeof(RaycastHit) == 44);

enum QueryTriggerInteraction : int32_t
{
    kQueryTriggersUseGlobal = 0, ///< as the physics settings say
    kQueryTriggersIgnore = 1,
    kQueryTriggersCollide = 2
};

/// What cameras, lens flares and particles ask the 3D physics.
class PhysicsQueryInterface
{
public:
    /// The nearest hit. The ray's direction has length 1.
    virtual bool Raycast(uint32_t physicsScene, const Ray& ray, uint32_t layerMask, QueryTriggerInteraction triggers,
                         RaycastHit& hit, float distance) = 0;
    /// The game object of the collider's body, or else its own. Null when the collider is gone.
    virtual GameObject* GetColliderGameObject(int32_t colliderID) = 0;

protected:
    ~PhysicsQueryInterface() = default;
};
