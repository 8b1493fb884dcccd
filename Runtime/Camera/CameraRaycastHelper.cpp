/*
 * Casts rays through the 3D and the 2D physics of the scene that the camera's transform belongs
 * to. The public functions differ mainly in the layers they hand to the two local casts: the pair
 * for picking derives them from the camera, IsHidden from its caller. Each cast normalizes the ray
 * itself, and a missing module, scene or direction counts as no hit.
 */
#include "Runtime/Camera/CameraRaycastHelper.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"
#include "Runtime/Modules/PhysicsScenes.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Transform/Transform.h"

#include <limits>

namespace
{
constexpr uint32_t kIgnoreRaycastLayer = 1 << 2;

uint32_t GetLayerMask(const Camera& camera)
{
    // A layer has to be in both masks: 0b1110 and 0b0111 share 0b0110, and without the ignored bit
    // 0b0010 remains.
    return camera.m_CullingMask.m_Bits & camera.m_EventMask & ~kIgnoreRaycastLayer;
}

/// Returns false when the ray leads nowhere.
bool Normalize(const Ray& ray, float distance, Ray& normalized)
{
    normalized = {ray.origin, NormalizeSafe(ray.direction)};
    // Written so that a distance of NaN fails as well.
    return distance >= std::numeric_limits<float>::epsilon() && normalized.direction != Vector3f::kZero;
}

const RuntimeScene* GetScene(const Camera& camera)
{
    return camera.GetTransform().GetScene();
}

GameObject* Raycast(const Camera& camera, const Ray& ray, float distance, uint32_t layers)
{
    PhysicsQueryInterface* physics = GetPhysicsQueryInterface();
    const RuntimeScene* scene = GetScene(camera);
    Ray normalized;
    RaycastHit hit;
    // The order matters: module and scene are checked before they are used, and Normalize fills
    // the ray that the cast reads.
    if (!physics || !scene || !Normalize(ray, distance, normalized) ||
        !physics->Raycast(scene->GetPhysicsScene(), normalized, layers, kQueryTriggersUseGlobal, hit, distance))
        return nullptr;
    return physics->GetColliderGameObject(hit.colliderID);
}

GameObject* Raycast2D(const Camera& camera, const Ray& ray, float distance, uint32_t layers)
{
    Physics2DModuleInterface* physics = GetPhysics2DModuleInterface();
    const RuntimeScene* scene = GetScene(camera);
    Ray normalized;
    return physics && scene && Normalize(ray, distance, normalized)
               ? physics->GetRayIntersection(scene->GetPhysicsScene2D(), normalized, distance, layers)
               : nullptr;
}
} // namespace

GameObject* CameraRaycastHelper::RaycastTry(const Camera& camera, const Ray& ray, float distance)
{
    return Raycast(camera, ray, distance, GetLayerMask(camera));
}

GameObject* CameraRaycastHelper::RaycastTry2D(const Camera& camera, const Ray& ray, float distance)
{
    return Raycast2D(camera, ray, distance, GetLayerMask(camera));
}

bool CameraRaycastHelper::IsHidden(const Camera& camera, const Ray& ray, float distance, uint32_t ignoredLayers)
{
    // The camera's masks don't count here, so a collider that the camera doesn't draw can hide
    // something too. 2D is asked only if 3D finds nothing.
    return Raycast(camera, ray, distance, ~ignoredLayers) || Raycast2D(camera, ray, distance, ~ignoredLayers);
}
