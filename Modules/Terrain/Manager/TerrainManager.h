#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Modules/TerrainModuleInterface.h"

class Terrain;
class TerrainData;

/// Knows the active terrains, in the order in which they came, and is how the rest of the engine reaches them.
///
///     for (Terrain* terrain : TerrainManager::Get().GetActiveTerrains()) ...
///
/// Main thread only.
class TerrainManager final : public TerrainModuleInterface
{
public:
    /// The manager is there even while the module doesn't run: then only terrains use it.
    static TerrainManager& Get();

    const dynamic_array<Terrain*>& GetActiveTerrains() const { return m_ActiveTerrains; }
    void AddTerrain(Terrain& terrain);
    void RemoveTerrain(Terrain& terrain);

    /// Has scripts connect terrains that are neighbours, before cameras look the next time.
    void SetConnectivityDirty() { m_IsConnectivityDirty = true; }

    /// Makes a game object for a terrain. It is solid, if there are physics, and drawn with the usual material. The
    /// data may be null.
    GameObject* CreateTerrainGameObject(TerrainData* data);

    // These implement the TerrainModuleInterface.
    TerrainCulling* CreateCulling(const SceneCullingParameters& parameters) override;
    void DestroyCulling(TerrainCulling* culling) override;
    SceneNodeList GetTerrainNodes(TerrainCulling& culling) override;
    void AddNodeLists(TerrainCulling& culling, dynamic_array<SceneNodeList>& lists) override;
    void Cull(TerrainCulling& culling, const ShadowCullData* shadows, IndexList& visible,
              dynamic_array<CustomCullingOutput*>& outputs) override;
    void AddShadowCasters(TerrainCulling& culling, const IndexSlice& casters, std::span<const Plane> planes,
                          RenderNodeQueue& nodes) override;
    AABB GetBounds(const Object& terrain) const override;
    bool GetMetaPass(const Object& terrain, TerrainMetaPass& pass) const override;
    void ShiftLightmapIndices(const dynamic_array<Object*>& terrains, const LightmapIndexShift& baked,
                              const LightmapIndexShift& realtime) override;
    bool PreservesTreePrototypeLayers(const GameObject& terrain) const override;
    void GetActiveTerrains(dynamic_array<Object*>& terrains) const override;
    Object* GetTerrainData(const Object& terrain) const override;
    Vector3f GetTerrainPosition(const Object& terrain) const override;
    AABB GetTerrainWorldBounds(const Object& terrain) const override;
    bool SampleHeight(Object* terrainData, const Vector3f& terrainPosition, const Vector3f& point,
                      float& height) const override;
    bool ExtractTerrainMeshes(Object* terrainData, const Vector3f& terrainPosition, const AABB& worldBox,
                              dynamic_array<SharedMeshData*>& meshes) const override;

private:
    void ConnectTerrains();

    dynamic_array<Terrain*> m_ActiveTerrains{kMemTerrain};
    bool m_IsConnectivityDirty = false;
};
