/*
 * Ties a terrain in the scene to its data and answers questions about place and height from them.
 * While it is active and has data, it is registered there as a user, together with the splat
 * material it needs. AddToManager and SetTerrainData both attach, so the data may be set before or
 * after activation. RemoveFromManager detaches again.
 */
#include "Modules/Terrain/Terrain.h"

#include "Modules/Terrain/Manager/TerrainManager.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"

REGISTER_NATIVE_CLASS(Terrain, "Terrain")

// --- Life ---

Terrain::Terrain(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true)
{
    Terrain::Reset();
}

// The terrain data and the material template are left as they are. The constructor calls this too,
// so the lightmap indices, which have no initial values of their own, are set from the start.
void Terrain::Reset()
{
    constexpr Vector4f kWhole(1, 1, 0, 0);
    m_Settings = {};
    m_Settings.renderingLayerMask = RendererData().renderingLayerMask; // as renderers have it
    for (int32_t kind = 0; kind < kLightmapKindCount; ++kind)
    {
        m_LightmapIndex[kind] = RendererData::kNoLightmap;
        m_LightmapTilingOffset[kind] = kWhole;
    }
    m_DynamicUVST = m_ChunkDynamicUVST = kWhole;
    m_GroupingID = 0;
    m_AllowAutoConnect = false;
    m_Neighbors = {};
    m_QuadMesh.Reset();
}

void Terrain::AddToManager()
{
    TerrainManager::Get().AddTerrain(*this);
    // Has to exist before attaching, which invalidates it, and stays even without data, because
    // SetTerrainData may bring some later.
    m_PassMaterials = std::make_unique<TerrainPassMaterials>();
    TerrainData* const data = m_TerrainData;
    if (!data)
        return;
    AttachToTerrainData(*data);
    RefreshPassMaterials(GetNeighborhood(true));
    MarkNeighborhoodDirty(); // the ground of those beside it goes on again
}

void Terrain::RemoveFromManager()
{
    TerrainManager::Get().RemoveTerrain(*this);
    DetachFromTerrainData();
    m_PassMaterials.reset();
    Flush();
}

void Terrain::MainThreadCleanup()
{
    Super::MainThreadCleanup();
    m_RendererSets.clear_dealloc();
    m_PatchGeometry = {};
    m_QuadMesh.Reset();
    m_SplatProperties = {};
}

// --- The data ---

void Terrain::SetTerrainData(PPtr<TerrainData> data)
{
    if (m_TerrainData == data)
        return;
    const bool isActive = IsAddedToManager();
    // Comes before the assignment, since detaching finds the old data through m_TerrainData.
    if (isActive)
        DetachFromTerrainData();
    m_TerrainData = data;
    if (!isActive)
        return;
    if (TerrainData* const loaded = GetTerrainData())
        AttachToTerrainData(*loaded);
    // Also needed when the new data are null, or renderers of the old data would stay.
    Flush();
}

void Terrain::AttachToTerrainData(TerrainData& data)
{
    // A refusal ends it here, so that no splat material is added without a user that releases it
    // later.
    if (!data.AddUser(*this))
        return;
    const Material* const material = m_MaterialTemplate;
    data.GetSplatDatabase().AddSplatMaterial(material);
    // Kept because m_MaterialTemplate may be another one by the time of detaching, and the release
    // must name the material that was added.
    m_SplatMaterialID = Object::PointerToID(material);
    if (m_PassMaterials)
        m_PassMaterials->Invalidate();
}

void Terrain::DetachFromTerrainData()
{
    // Looks only among loaded objects, so that detaching doesn't load data just to leave them.
    auto* const data = dynamic_object_cast<TerrainData>(Object::FindLoaded(m_TerrainData.GetInstanceID()));
    if (data && data->RemoveUser(*this))
        data->GetSplatDatabase().ReleaseSplatMaterial(m_SplatMaterialID);
}

void Terrain::AddTreeInstance(const TreeInstance& tree)
{
    if (TerrainData* const data = m_TerrainData)
        data->GetTreeDatabase().AddTree(tree);
}

void Terrain::RemoveTrees(const Vector2f& center, float radius, int32_t prototypeIndex)
{
    if (TerrainData* const data = m_TerrainData)
        data->GetTreeDatabase().RemoveTrees(center, radius, prototypeIndex);
}

Vector3f Terrain::GetPatchBoundsMultiplier() const
{
    const TerrainData* const data = m_TerrainData;
    return data ? data->GetPatchBoundsMultiplier() : Vector3f::kOne;
}

void Terrain::SetPatchBoundsMultiplier(const Vector3f& multiplier)
{
    if (TerrainData* const data = m_TerrainData)
        data->SetPatchBoundsMultiplier(multiplier);
}

// --- Where it is ---

Vector3f Terrain::GetPosition() const
{
    return GetTransform().GetPosition();
}

AABB Terrain::GetLocalBounds() const
{
    const TerrainData* data = m_TerrainData;
    return data ? data->GetHeightmap().GetBounds() : AABB::kZero;
}

AABB Terrain::GetWorldBounds() const
{
    // Only the centre moves, as rotation and scale don't count. Without data this is a box of no
    // size at the terrain's position.
    const AABB bounds = GetLocalBounds();
    return {bounds.GetCenter() + GetPosition(), bounds.GetExtent()};
}

float Terrain::SampleHeight(const Vector3f& worldPosition) const
{
    const TerrainData* data = m_TerrainData;
    if (!data)
    {
        LogErrorObject(GetInstanceID(), "Terrain has no valid TerrainData!");
        return 0;
    }
    // The heightmap takes fractions of its size: with the terrain at x = 100 and 500 wide, a world
    // x of 350 gives (350 - 100) / 500 = 0.5. To get a height in the world, callers add the
    // terrain's own y.
    const Vector3f place = worldPosition - GetPosition(), size = data->GetHeightmap().GetSize();
    return data->GetHeightmap().GetInterpolatedHeight(place.x / size.x, place.z / size.z);
}

Mesh* Terrain::GetQuadMesh()
{
    // Made at the first call and then kept. Reset and MainThreadCleanup let go of it, so callers
    // should ask again rather than hold the pointer.
    if (!m_QuadMesh)
    {
        constexpr Vector3f kCorners[] = {{0, 0, 0}, {1, 0, 0}, {0, 0, 1}, {1, 0, 1}};
        constexpr float kUvs[] = {0, 0, 1, 0, 0, 1, 1, 1};
        // Two triangles that share the edge from corner 1 to corner 2 and wind the same way, so
        // both face the same side.
        constexpr uint16_t kIndices[] = {0, 1, 2, 2, 1, 3};
        auto* const mesh = CreateEngineObject<Mesh>(kHiddenAndNeverSaved);
        mesh->SetVertices(kCorners, 4);
        mesh->SetUv(0, kUvs, 2, 4);
        mesh->SetIndices(kIndices, 6, 0, kPrimitiveTriangles);
        m_QuadMesh = OwnedObject(mesh);
    }
    return m_QuadMesh;
}
