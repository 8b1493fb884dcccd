/*
 * Keeps the list of active terrains and answers the engine's questions about them, mostly by
 * handing each call on to a terrain or a TerrainCulling. A cull begins with CreateCulling, which
 * first brings connections and splat textures up to date. The other culling calls then work on the
 * object it returned, until DestroyCulling ends it. Queries about light and navigation take plain
 * objects and cast them back to terrains or their data.
 */
#include "Modules/Terrain/Manager/TerrainManager.h"

#include "Modules/Terrain/Manager/TerrainCulling.h"
#include "Modules/Terrain/Splats/BaseMapGenPropertyCache.h"
#include "Modules/Terrain/Terrain.h"
#include "Runtime/Camera/Culling/IndexList.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Modules/TerrainPhysicsModuleInterface.h"
#include "Runtime/Mono/ScriptingClassTable.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"

// --- Active terrains ---

TerrainManager& TerrainManager::Get()
{
    // Made at the first call, whoever makes it, so terrains can register without any setup.
    static TerrainManager s_Manager;
    return s_Manager;
}

void TerrainManager::AddTerrain(Terrain& terrain)
{
    // Adding a terrain twice changes nothing and doesn't make scripts connect the terrains again.
    if (contains(m_ActiveTerrains, &terrain))
        return;
    m_ActiveTerrains.push_back(&terrain);
    SetConnectivityDirty();
}

void TerrainManager::RemoveTerrain(Terrain& terrain)
{
    // Only a terrain that was in the list makes the connections dirty.
    if (erase(m_ActiveTerrains, &terrain))
        SetConnectivityDirty();
}

namespace
{
struct TerrainUtilityClasses
{
    void Find()
    {
        autoConnect = FindScriptingMethodInClass("QuarnEngine.TerrainModule.dll", "QuarnEngine.TerrainUtils",
                                                 "TerrainUtility", "AutoConnect");
    }

    ScriptingMethodPtr autoConnect;
};
} // namespace

void TerrainManager::ConnectTerrains()
{
    // With no active terrains the flag stays set, so the work is done once there are some.
    if (!m_IsConnectivityDirty || m_ActiveTerrains.empty())
        return;
    if (const ScriptingMethodPtr method = ScriptingClassTable<TerrainUtilityClasses>::Get().autoConnect)
        ScriptingInvocation(method).Invoke();
    // Cleared only after the script has run, so whatever it marks dirty itself doesn't lead to
    // another run at the next cull. It is cleared as well if the method wasn't found.
    m_IsConnectivityDirty = false;
}

GameObject* TerrainManager::CreateTerrainGameObject(TerrainData* data)
{
    GameObject* const gameObject = CreateGameObjectWithComponents("Terrain", true, 0, {"Transform", "Terrain"});
    Terrain* const terrain = gameObject ? gameObject->GetComponent<Terrain>() : nullptr;
    // The result may then be null, or an object that has no terrain. Callers have to expect both.
    if (!terrain)
        return gameObject;
    terrain->SetTerrainData(data);
    terrain->SetMaterialTemplate(Material::GetDefaultTerrainMaterial());
    terrain->SetAllowAutoConnect(true);
    if (TerrainPhysicsModuleInterface* const physics = GetTerrainPhysicsModuleInterface())
        physics->AddTerrainCollider(*gameObject, data);
    return gameObject;
}

// --- Cameras ---

TerrainCulling* TerrainManager::CreateCulling(const SceneCullingParameters& parameters)
{
    // The order matters: the culling reads neighbours and updates splat materials in its
    // constructor, so connections and textures have to be ready by then.
    ConnectTerrains();
    for (Terrain* const terrain : m_ActiveTerrains)
        terrain->RestoreSplatTextures();
    auto culling = std::make_unique<TerrainCulling>(parameters, m_ActiveTerrains);
    // If no terrain passes the masks, the culling is deleted here and the caller gets null.
    // Otherwise the caller owns it, and gives it back through DestroyCulling.
    return culling->IsEmpty() ? nullptr : culling.release();
}

void TerrainManager::DestroyCulling(TerrainCulling* culling)
{
    delete culling;
}

SceneNodeList TerrainManager::GetTerrainNodes(TerrainCulling& culling)
{
    return culling.GetPatchNodes();
}

void TerrainManager::AddNodeLists(TerrainCulling& culling, dynamic_array<SceneNodeList>& lists)
{
    culling.AddNodeLists(lists);
}

void TerrainManager::Cull(TerrainCulling& culling, const ShadowCullData*, IndexList& visible,
                          dynamic_array<CustomCullingOutput*>& outputs)
{
    // Null means that no patch is visible, and it never gets into the outputs.
    if (CustomCullingOutput* const output = culling.CreateOutput(visible))
        outputs.push_back(output);
}

void TerrainManager::AddShadowCasters(TerrainCulling& culling, const IndexSlice& casters, std::span<const Plane> planes,
                                      RenderNodeQueue& nodes)
{
    culling.AddShadowCasters(casters, planes, nodes);
}

// --- Light ---

static const Terrain& GetTerrain(const Object& object)
{
    // The cast isn't checked, so callers must pass nothing but terrains.
    return static_cast<const Terrain&>(object);
}

AABB TerrainManager::GetBounds(const Object& terrain) const
{
    return GetTerrain(terrain).GetLocalBounds();
}

bool TerrainManager::GetMetaPass(const Object& object, TerrainMetaPass& pass) const
{
    auto& terrain = const_cast<Terrain&>(GetTerrain(object));
    const TerrainPassMaterials* const materials = terrain.GetPassMaterials();
    // If there is no material, the pass gets null for it and its other fields stay as they were.
    pass.material = materials ? materials->GetBaseMapMaterial() : nullptr;
    if (!pass.material)
        return false;
    pass.mesh = terrain.GetQuadMesh();
    pass.texture = GetBaseMapGenPropertyCache().mainTex;
    pass.localToWorld = terrain.GetTransform().GetLocalToWorldMatrix();
    pass.lightmapScaleOffset = terrain.GetChunkLightmapScaleOffset();
    return true;
}

void TerrainManager::ShiftLightmapIndices(const dynamic_array<Object*>& terrains, const LightmapIndexShift& baked,
                                          const LightmapIndexShift& realtime)
{
    for (Object* terrain : terrains)
        static_cast<Terrain*>(terrain)->ShiftLightmapIndices(baked, realtime);
}

bool TerrainManager::PreservesTreePrototypeLayers(const GameObject& gameObject) const
{
    const Terrain* const terrain = gameObject.GetComponent<Terrain>();
    return terrain && terrain->GetSettings().preserveTreePrototypeLayers;
}

// --- Navigation ---

void TerrainManager::GetActiveTerrains(dynamic_array<Object*>& terrains) const
{
    // Replaces what the list held before, and copies the pointers, so it doesn't follow later
    // changes.
    terrains.assign(m_ActiveTerrains.begin(), m_ActiveTerrains.end());
}

Object* TerrainManager::GetTerrainData(const Object& terrain) const
{
    return GetTerrain(terrain).GetTerrainData();
}

Vector3f TerrainManager::GetTerrainPosition(const Object& terrain) const
{
    return GetTerrain(terrain).GetPosition();
}

AABB TerrainManager::GetTerrainWorldBounds(const Object& terrain) const
{
    return GetTerrain(terrain).GetWorldBounds();
}

bool TerrainManager::SampleHeight(Object* terrainData, const Vector3f& terrainPosition, const Vector3f& point,
                                  float& height) const
{
    const auto* const data = dynamic_object_cast<TerrainData>(terrainData);
    if (!data)
        return false;
    const Heightmap& heightmap = data->GetHeightmap();
    const Vector3f place = point - terrainPosition, size = heightmap.GetSize();
    // Turns the place into fractions of the terrain: with the terrain at x = 100 and a width of
    // 500, a point at x = 350 gives 250 / 500 = 0.5. Only the position counts, not a rotation or a
    // scale.
    const float x = place.x / size.x, z = place.z / size.z;
    // Both edges belong to the terrain. The condition is negated as a whole so that NaN, which 0 /
    // 0 gives for a terrain without extent, is refused too. The height then stays untouched.
    if (!(x >= 0 && x <= 1 && z >= 0 && z <= 1))
        return false;
    height = heightmap.GetInterpolatedHeight(x, z) + terrainPosition.y;
    return true;
}

bool TerrainManager::ExtractTerrainMeshes(Object* terrainData, const Vector3f& terrainPosition, const AABB& worldBox,
                                          dynamic_array<SharedMeshData*>& meshes) const
{
    if (!dynamic_object_cast<TerrainData>(terrainData))
        return false;
    // A renderer of its own for this one call, so the patches that cameras have selected play no
    // part. It is counted by references, hence Release instead of delete.
    auto* const ground =
        NewWithLabel<TerrainRenderer>(kMemTerrain, terrainData->GetInstanceID(), nullptr, terrainPosition);
    ground->CollectPatchMeshData(meshes, worldBox);
    ground->Release();
    // True says that the object was terrain data, not that a patch was found in the box.
    return true;
}
