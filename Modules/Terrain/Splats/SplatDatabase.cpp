/*
 * Keeps the derived materials of a terrain, one entry for each source material in use, and decides
 * when they are out of date. Changes to layers, resolution or painting only mark entries as dirty;
 * the work is left to UpdateSplatMaterials. That compares hashes of layers, terrain size,
 * materials and color space with those of the last update, and rebuilds passes only if something
 * differs. Dirty entries without such a difference just get their base maps drawn again.
 */
#include "Modules/Terrain/Splats/SplatDatabase.h"

#include "Modules/Terrain/Splats/TerrainLayer.h"
#include "Modules/Terrain/TerrainData.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Shaders/Material.h"

#include <algorithm>
#include <xxhash.h>

void SplatDatabase::SetTerrainLayers(std::span<const PPtr<TerrainLayer>> layers)
{
    // Weights belong to places in the list, not to layers: a layer put in place 2 takes over what
    // was painted for the one before it.
    m_TerrainLayers.assign(layers.begin(), layers.end());
    OnLayersChanged();
}

void SplatDatabase::OnLayersChanged()
{
    const bool haveTexturesChanged = SyncAlphamapTextureCount();
    MarkAllSplatMaterialsDirty();
    ReportObjectChanged(&m_Owner);
    if (haveTexturesChanged)
        m_Owner.InvokeTextureChangedCallback("alphamap", {0, 0, m_AlphamapResolution, m_AlphamapResolution}, true);
}

void SplatDatabase::SetBaseMapResolution(int32_t resolution)
{
    // Stored as it is given; BaseMap::GetSize sees to it that the textures get a possible size.
    m_BaseMapResolution = resolution;
    ReportObjectChanged(&m_Owner);
    MarkAllSplatMaterialsDirty();
}

// --- Materials ---

SplatDatabase::SplatMaterialEntry* SplatDatabase::FindEntry(int32_t materialID)
{
    // The result points into the array, so it is good only until entries are added or erased.
    SplatMaterialEntry* const entry =
        std::ranges::find(m_SplatMaterials, PPtr<Material>(materialID), &SplatMaterialEntry::material);
    return entry != m_SplatMaterials.end() ? entry : nullptr;
}

const SplatMaterials* SplatDatabase::FindSplatMaterial(int32_t materialID) const
{
    const SplatMaterialEntry* const entry = const_cast<SplatDatabase*>(this)->FindEntry(materialID);
    return entry ? entry->materials.get() : nullptr;
}

void SplatDatabase::MarkAllSplatMaterialsDirty()
{
    for (SplatMaterialEntry& entry : m_SplatMaterials)
        entry.isDirty = true;
}

SplatDatabase::Sources SplatDatabase::GetSources() const
{
    Sources sources;
    sources.layers.assign(m_TerrainLayers.begin(), m_TerrainLayers.end());
    sources.alphamaps.assign(m_AlphaTextures.begin(), m_AlphaTextures.end());
    const Vector3f size = m_Owner.GetHeightmap().GetSize();
    sources.terrainSize = {size.x, size.z};
    return sources;
}

/// The hash of all that decides how the material looks. It leaves out values that scripts have set and that no file
/// would have.
static uint32_t ComputeMaterialHash(const Material* material)
{
    if (!material)
        return 0;
    uint32_t hash = material->ComputeCRC();
    for (const FastPropertyName name : material->GetTexturePropertyNames())
    {
        const uint32_t texture = ComputeTextureValueHash(material->GetTexture(name));
        // Each hash seeds the next, so the same textures under swapped properties give another
        // result.
        hash = XXH32(&texture, sizeof(texture), hash);
    }
    return hash;
}

void SplatDatabase::AddSplatMaterial(const Material* material)
{
    // Counts users, so each call needs a ReleaseSplatMaterial of its own. A known entry isn't
    // refreshed here; the next update does that.
    if (SplatMaterialEntry* const known = FindEntry(Object::PointerToID(material)))
    {
        ++known->userCount;
        return;
    }
    auto materials = std::make_unique<SplatMaterials>();
    const Sources sources = GetSources();
    // Each step needs the one before: the passes depend on the shaders, and the base maps are
    // drawn from the passes.
    materials->Setup(SplatMaterials::FindShaders(material));
    materials->UpdatePasses({material, sources.layers, sources.alphamaps, sources.terrainSize});
    materials->GenerateBaseMaps(material, m_BaseMapResolution, true);
    m_SplatMaterials.push_back({material, ComputeMaterialHash(material), 1, false, std::move(materials)});
}

void SplatDatabase::ReleaseSplatMaterial(int32_t materialID)
{
    SplatMaterialEntry* const entry = FindEntry(materialID);
    if (entry && --entry->userCount == 0)
        m_SplatMaterials.erase(entry);
}

// The cache spares terrains that share layers or materials from hashing them again. A hash in it
// hides later edits, so it mustn't be kept from one round of updates to the next.
void SplatDatabase::UpdateSplatMaterials(SplatUpdateCache& cache)
{
    const Sources sources = GetSources();
    uint32_t settingsHash = 0x8F37154B;
    const auto add = [&settingsHash](const auto& value) { settingsHash = XXH32(&value, sizeof(value), settingsHash); };
    for (const TerrainLayer* layer : sources.layers)
    {
        const auto [known, isNew] = cache.layerHashes.try_emplace(layer, 0);
        if (isNew && layer)
            known->second = layer->ComputeContentHash(true);
        // A missing layer adds 0 rather than being skipped, so the hash also changes when a layer
        // vanishes or moves.
        add(known->second);
    }
    add(m_AlphamapsVersion);
    add(sources.terrainSize);
    const auto colorSpace = int32_t(GetActiveColorSpace());
    const bool areSettingsNew = std::exchange(m_LastSettingsHash, settingsHash) != settingsHash;
    const bool isColorSpaceNew = std::exchange(m_LastColorSpace, colorSpace) != colorSpace;

    for (SplatMaterialEntry& entry : m_SplatMaterials)
    {
        const Material* const material = entry.material;
        const auto [known, isNew] = cache.materials.try_emplace(material);
        if (isNew)
            known->second = {SplatMaterials::FindShaders(material), ComputeMaterialHash(material)};
        const SplatUpdateCache::MaterialState& state = known->second;

        const bool areShadersNew = !(state.shaders == entry.materials->GetShaders());
        if (areShadersNew)
            entry.materials->Setup(state.shaders);
        // Stored in a statement of its own, because within the condition below it would be skipped
        // whenever an earlier part is true, and the old hash would cause another rebuild next
        // time.
        const bool isMaterialNew = std::exchange(entry.materialHash, state.hash) != state.hash;
        const bool arePassesDirty = areSettingsNew || areShadersNew || isMaterialNew || isColorSpaceNew;
        if (arePassesDirty)
            entry.materials->UpdatePasses({material, sources.layers, sources.alphamaps, sources.terrainSize});
        // Called even when nothing has changed, as it also replaces maps that have lost their
        // contents.
        entry.materials->GenerateBaseMaps(material, m_BaseMapResolution, arePassesDirty || entry.isDirty);
        entry.isDirty = false;
    }
}
