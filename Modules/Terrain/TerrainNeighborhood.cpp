#include "Modules/Terrain/Terrain.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Shaders/Material.h"

// --- Those beside a terrain ---

void Terrain::SetNeighbors(const Neighbors& neighbors)
{
    if (m_Neighbors == neighbors)
        return;
    m_Neighbors = neighbors;
    MarkNeighborhoodDirty();
}

TerrainNeighborhood Terrain::GetNeighborhood(bool forDrawing) const
{
    using N = TerrainNeighborhood;
    N found = {};
    found[N::kCenter] = const_cast<Terrain*>(this);
    found[N::kLeft] = m_Neighbors.left;
    found[N::kRight] = m_Neighbors.right;
    found[N::kBottom] = m_Neighbors.bottom;
    found[N::kTop] = m_Neighbors.top;
    // Corners, by way of either side.
    const auto findCorner = [&](N::Place corner, N::Place vertical, PPtr<Terrain> Neighbors::*along,
                                N::Place horizontal, PPtr<Terrain> Neighbors::*up)
    {
        if (found[vertical])
            found[corner] = found[vertical]->m_Neighbors.*along;
        if (!found[corner] && found[horizontal])
            found[corner] = found[horizontal]->m_Neighbors.*up;
    };
    findCorner(N::kTopLeft, N::kTop, &Neighbors::left, N::kLeft, &Neighbors::top);
    findCorner(N::kTopRight, N::kTop, &Neighbors::right, N::kRight, &Neighbors::top);
    findCorner(N::kBottomLeft, N::kBottom, &Neighbors::left, N::kLeft, &Neighbors::bottom);
    findCorner(N::kBottomRight, N::kBottom, &Neighbors::right, N::kRight, &Neighbors::bottom);

    if (!forDrawing) // also called while the data are destroyed: looking for them would load them again
        return found;
    const TerrainData* const own = GetTerrainData();
    if (!own)
        return found;
    constexpr const char* kNames[] = {"Bottom left", "Bottom",   "Bottom right", "Left",     "Center",
                                      "Right",       "Top left", "Top",          "Top right"};
    for (size_t i = 0; i < found.size(); ++i)
    {
        const TerrainData* const data = found[i] ? found[i]->GetTerrainData() : nullptr;
        if (data && data->GetHeightmap().GetResolution() != own->GetHeightmap().GetResolution())
            LogStringOnce(core::Format("%s neighbor of the terrain has a different heightmap resolution. Stop "
                                       "neighboring.",
                                       kNames[i]),
                          kWarning, found[i]->GetInstanceID());
        else if (data)
            continue;
        found[i] = nullptr;
    }
    return found;
}

/// Normals at the border depend on both sides.
void Terrain::MarkNeighborhoodDirty()
{
    for (Terrain* terrain : GetNeighborhood(false))
    {
        if (!terrain || !terrain->m_PassMaterials)
            continue;
        terrain->m_PassMaterials->InvalidateNormalMap();
        for (TerrainRendererSet& set : terrain->m_RendererSets)
            set.ground->RefreshBorder();
    }
}

// --- Materials ---

void Terrain::SetMaterialTemplate(PPtr<Material> material)
{
    if (m_MaterialTemplate == material)
        return;
    m_MaterialTemplate = material;
    UpdateMaterialTemplate();
    RefreshPassMaterials(GetNeighborhood(true));
}

/// Draws the ground with the present material template, which may have been replaced, destroyed or loaded.
void Terrain::UpdateMaterialTemplate()
{
    TerrainData* const data = m_PassMaterials ? GetTerrainData() : nullptr;
    const Material* const material = m_MaterialTemplate;
    const int32_t id = Object::PointerToID(material);
    if (!data || id == m_SplatMaterialID)
        return;
    m_PassMaterials->Invalidate();
    data->GetSplatDatabase().ReleaseSplatMaterial(std::exchange(m_SplatMaterialID, id));
    data->GetSplatDatabase().AddSplatMaterial(material);
}

void Terrain::RefreshPassMaterials(const TerrainNeighborhood& neighborhood)
{
    TerrainData* const data = m_PassMaterials ? GetTerrainData() : nullptr;
    const SplatMaterials* const splats = data ? data->GetSplatDatabase().FindSplatMaterial(m_SplatMaterialID) : nullptr;
    if (!splats)
        return;
    const int32_t unsuited = m_PatchGeometry ? m_PatchGeometry->GetUnsuitedShaderID() : 0;
    const bool isSuited = unsuited == 0 || !splats->GetShaders().Contains(unsuited);
    m_PassMaterials->Update(m_MaterialTemplate, *splats, neighborhood, *data, m_Settings.drawInstanced && isSuited);
}
