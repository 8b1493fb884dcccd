#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/FastPropertyName.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Plane.h"
#include "Runtime/Modules/ModuleInterfaces.h"

#include <span>

class CustomCullingOutput;
class GameObject;
class Material;
class Mesh;
class Object;
class RenderNodeQueue;
class SharedMeshData;
class TerrainCulling;
struct IndexList;
struct IndexSlice;
struct LightmapIndexShift;
struct SceneCullingParameters;
struct SceneNodeList;
struct ShadowCullData;

/// How the ground of a terrain is drawn for global illumination: see MetaPass.h.
struct TerrainMetaPass
{
    Mesh* mesh = nullptr;
    Material* material = nullptr;
    FastPropertyName texture; ///< of the material, which covers the whole terrain
    Matrix4x4f localToWorld = Matrix4x4f::identity;
    Vector4f lightmapScaleOffset = {1, 1, 0, 0}; ///< the terrain's own
};

/// The functions of terrains for cameras. Terrains decide for themselves what is seen of them: patches of the ground,
/// trees and grass. Main thread only.
class TerrainModuleInterface
{
public:
    /// Made for one cull, from when its parameters are known until it has been drawn. Null when there is nothing to
    /// see.
    virtual TerrainCulling* CreateCulling(const SceneCullingParameters& parameters) = 0;
    virtual void DestroyCulling(TerrainCulling* culling) = 0;

    /// Gives their node lists: the one among those of all culls, then those of their own.
    virtual SceneNodeList GetTerrainNodes(TerrainCulling& culling) = 0;
    virtual void AddNodeLists(TerrainCulling& culling, dynamic_array<SceneNodeList>& lists) = 0;

    /// Called when all other objects are culled. `visible` is that of the first list; `shadows` is null without
    /// lighting.
    virtual void Cull(TerrainCulling& culling, const ShadowCullData* shadows, IndexList& visible,
                      dynamic_array<CustomCullingOutput*>& outputs) = 0;

    /// Adds what throws a light's shadows inside the planes. `casters` are of the first list; those of the others have
    /// nodes already.
    virtual void AddShadowCasters(TerrainCulling& culling, const IndexSlice& casters, std::span<const Plane> planes,
                                  RenderNodeQueue& nodes)
    {
    }

    /// The box around the terrain, as seen from its corner.
    virtual AABB GetBounds(const Object& terrain) const { return AABB::kZero; }

    /// Returns false when there is nothing to draw.
    virtual bool GetMetaPass(const Object& terrain, TerrainMetaPass& pass) const { return false; }

    /// Called when scenes have come or gone: these terrains' lightmaps have other numbers now, like those of all
    /// renderers.
    virtual void ShiftLightmapIndices(const dynamic_array<Object*>& terrains, const LightmapIndexShift& baked,
                                      const LightmapIndexShift& realtime)
    {
    }

    /// Whether the terrain's trees are in the layers of their prefabs, and not in its own.
    virtual bool PreservesTreePrototypeLayers(const GameObject& terrain) const { return false; }

    // --- For those who walk on them ---

    /// Appends the terrain components, beginning with the one that came first.
    virtual void GetActiveTerrains(dynamic_array<Object*>& terrains) const {}
    /// Returns null when it has none.
    virtual Object* GetTerrainData(const Object& terrain) const { return nullptr; }
    virtual Vector3f GetTerrainPosition(const Object& terrain) const { return Vector3f::kZero; }
    virtual AABB GetTerrainWorldBounds(const Object& terrain) const { return AABB::kZero; }

    // These ask terrain data that stand at a place. False when the object is no terrain's data.

    /// Places are in the world. False, too, where the terrain isn't.
    virtual bool SampleHeight(Object* terrainData, const Vector3f& terrainPosition, const Vector3f& point,
                              float& height) const
    {
        return false;
    }
    /// Adds the terrain's surface inside the box, which is the world's, as the bounds of the pieces' sub-meshes are.
    /// Vertices are counted from the terrain's corner. The caller gets the references.
    virtual bool ExtractTerrainMeshes(Object* terrainData, const Vector3f& terrainPosition, const AABB& worldBox,
                                      dynamic_array<SharedMeshData*>& meshes) const
    {
        return false;
    }

protected:
    ~TerrainModuleInterface() = default;
};
