#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Matrix4x4f.h"

class Transform;

/// The shapes of sources. Scripts know the numbers.
enum SourceShape : int32_t
{
    kSourceShapeMesh = 0,
    kSourceShapeTerrain = 1,
    kSourceShapeBox = 2,
    kSourceShapeSphere = 3,
    kSourceShapeCapsule = 4,
    kSourceShapeModifierBox = 5 ///< gives its area to the ground that others make
};

/// A thing from which a navigation mesh is built. Scripts have the same struct, byte for byte.
struct NavMeshBuildSource
{
    Matrix4x4f transform = Matrix4x4f::identity; ///< from the source's space into the world
    Vector3f size = Vector3f::kZero;             ///< of shapes that have no data
    SourceShape shape = kSourceShapeMesh;
    int32_t area = 0;
    int32_t object = 0;    ///< the instance ID of the mesh or terrain data
    int32_t component = 0; ///< the component to which the source belongs
    int32_t generateLinks = 0;
};
static_assert(sizeof(NavMeshBuildSource) == 96);

/// Settings for an object and everything below it. Scripts have the same struct.
struct NavMeshBuildMarkup
{
    int32_t overrideArea = 0;
    int32_t area = 0;
    int32_t keepIgnore = 0;
    int32_t ignore = 0;
    int32_t overrideGenerateLinks = 0;
    int32_t generateLinks = 0;
    int32_t root = 0; ///< the instance ID of its transform
    int32_t excludesChildren = 0;
};
static_assert(sizeof(NavMeshBuildMarkup) == 32);

enum CollectGeometry : int32_t
{
    kCollectRenderers = 0,
    kCollectColliders = 1
};

/// Chooses the objects of the scene that make ground.
struct NavMeshSourceSearch
{
    uint32_t layerMask = ~0u;
    const Transform* root = nullptr; ///< searches only below this transform; null: everywhere
    bool useBounds = false;
    AABB worldBounds = AABB::kZero;
    CollectGeometry geometry = kCollectRenderers;
    // These are for objects that no markup reaches.
    int32_t defaultArea = 0;
    bool defaultGenerateLinks = false;
    bool defaultIgnore = false;
};

/// Collects colliders or renderers, and then terrains. Main thread only.
void CollectNavMeshSources(dynamic_array<NavMeshBuildSource>& sources, const NavMeshSourceSearch& search,
                           const NavMeshBuildMarkup* markups, size_t markupCount);
