#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Modules/ModuleInterfaces.h"

class CustomCullingOutput;
class Object;
class TerrainCulling;
struct IndexList;
struct LightmapIndexShift;
struct SceneCullingParameters;
struct SceneNodeList;
struct ShadowCullData;

/// What cameras want of terrains, which decide for themselves what of them is seen: patches of the ground, trees and
/// grass. Main thread only.
class TerrainModuleInterface
{
public:
    /// For one cull, from when its parameters are known until it has been drawn. Null when there is nothing to see.
    virtual TerrainCulling* CreateCulling(const SceneCullingParameters& parameters) = 0;
    virtual void DestroyCulling(TerrainCulling* culling) = 0;

    /// Their node lists: the one among those of all culls, then those of their own.
    virtual SceneNodeList GetTerrainNodes(TerrainCulling& culling) = 0;
    virtual void AddNodeLists(TerrainCulling& culling, dynamic_array<SceneNodeList>& lists) = 0;

    /// When all other objects are culled. `visible` is that of the first list; `shadows` is null without lighting.
    virtual void Cull(TerrainCulling& culling, const ShadowCullData* shadows, IndexList& visible,
                      dynamic_array<CustomCullingOutput*>& outputs) = 0;

    /// As seen from the terrain's corner.
    virtual AABB GetBounds(const Object& terrain) const { return AABB::kZero; }

    /// Of these terrains, as of all renderers: scenes have come or gone.
    virtual void ShiftLightmapIndices(const dynamic_array<Object*>& terrains, const LightmapIndexShift& baked,
                                      const LightmapIndexShift& realtime)
    {
    }

protected:
    ~TerrainModuleInterface() = default;
};
