#pragma once

#include <cstdint>

class Camera;
class GameObject;
struct Ray;

/// Finds what lies under the mouse: the first collider on a ray in the camera's scene, as far as the camera sees its
/// layer and takes mouse events from it. Returns null without physics.
namespace CameraRaycastHelper
{
GameObject* RaycastTry(const Camera& camera, const Ray& ray, float distance);
GameObject* RaycastTry2D(const Camera& camera, const Ray& ray, float distance);

/// Whether a collider of any other layer, 2D or 3D, lies on the way.
bool IsHidden(const Camera& camera, const Ray& ray, float distance, uint32_t ignoredLayers);
} // namespace CameraRaycastHelper
