#pragma once

#include "Modules/Terrain/Splats/SplatMaterials.h"
#include "Runtime/Math/RectInt.h"
#include "Runtime/Math/Vector4f.h"

#include <map>

class TerrainData;

/// The textures that terrains had instead of layers. Scripts may still ask for them.
struct SplatPrototype
{
    static const char* GetTypeString() { return "SplatPrototype"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    PPtr<Texture2D> texture;
    PPtr<Texture2D> normalMap;
    Vector2f tileSize = {15, 15};
    Vector2f tileOffset = {0, 0};
    Vector4f specularMetallic = {0, 0, 0, 0};
    float smoothness = 0;
};

/// Results that terrains with the same layers or materials share, while one camera is culled.
struct SplatUpdateCache
{
    struct MaterialState
    {
        TerrainShaderSet shaders;
        uint32_t hash;
    };

    std::map<const TerrainLayer*, uint32_t> layerHashes;
    std::map<const Material*, MaterialState> materials;
};

/// How the ground of a terrain is painted: the layers, and textures that say how much of each there is, the alphamaps.
/// Layer 4 * t + c has channel c of texture t. There are always as many textures as the layers need.
///
///     database.SetTerrainLayers({{grass, rock}});
///     database.SetAlphamaps({0, 0, 512, 512}, weights);
///
/// For each material with which terrains are drawn it keeps the SplatMaterials. Main thread only.
class SplatDatabase
{
public:
    explicit SplatDatabase(TerrainData& owner) : m_Owner(owner) {}

    static const char* GetTypeString() { return "SplatDatabase"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    void AwakeFromLoad();
    void MainThreadCleanup() { m_SplatMaterials.clear_dealloc(); }

    // --- Layers ---

    const dynamic_array<PPtr<TerrainLayer>>& GetTerrainLayers() const { return m_TerrainLayers; }
    void SetTerrainLayers(std::span<const PPtr<TerrainLayer>> layers);
    /// Only reports a change, since terrains have layers instead.
    void SetSplatPrototypes(std::span<const SplatPrototype>) { OnLayersChanged(); }

    // --- Alphamaps. Scripts hear of changes, and may do anything then. ---

    const dynamic_array<PPtr<Texture2D>>& GetAlphaTextures() const { return m_AlphaTextures; }
    /// The texture with the weights of four layers. Without it, all the ground has the first layer.
    Texture2D* GetAlphamapTexture(uint32_t index) const;
    int32_t GetAlphamapResolution() const { return m_AlphamapResolution; }
    /// Changes the resolution. Everything gets the first layer then.
    void SetAlphamapResolution(int32_t resolution);
    int32_t GetBaseMapResolution() const { return m_BaseMapResolution; }
    void SetBaseMapResolution(int32_t resolution);

    /// Reads the weights: a number for each layer and texel, row after row.
    void GetAlphamaps(const RectInt& texels, float* weights) const;
    void SetAlphamaps(const RectInt& texels, const float* weights);

    // Scripts may paint on the textures themselves. What they have painted is in memory after SyncAlphamaps.
    static constexpr int32_t kAllTextures = -1;
    void MarkAlphamapDirtyRegion(int32_t texture, const RectInt& texels);
    void ClearAlphamapDirtyRegion(int32_t texture);
    void SyncAlphamaps();
    /// Whether base maps are old until the next sync.
    bool IsAwaitingSync() const { return m_DirtyTextures != 0; }

    // --- Materials of terrains: null counts as one ---

    void AddSplatMaterial(const Material* material);
    void ReleaseSplatMaterial(int32_t materialID);
    /// The materials for a terrain's material. Null unless somebody has added them.
    const SplatMaterials* FindSplatMaterial(int32_t materialID) const;
    void MarkAllSplatMaterialsDirty();
    /// Takes notice of all changes. Called before terrains are drawn with them.
    void UpdateSplatMaterials(SplatUpdateCache& cache);

private:
    struct SplatMaterialEntry
    {
        PPtr<Material> material;
        uint32_t materialHash;
        uint32_t userCount;
        bool isDirty;
        std::unique_ptr<SplatMaterials> materials;
    };

    /// The data that SplatMaterials read.
    struct Sources
    {
        dynamic_array<TerrainLayer*> layers{kMemTempAlloc};
        dynamic_array<Texture2D*> alphamaps{kMemTempAlloc};
        Vector2f terrainSize;
    };
    Sources GetSources() const;

    void ForgetMissingLayers();
    void ValidateAlphamaps();
    bool SyncAlphamapTextureCount();
    Texture2D* CreateAlphamapTexture(uint32_t index) const;
    void OnLayersChanged();
    RectInt ReadPaintedTexels();
    void OnAlphamapsPainted(const RectInt& texels);
    SplatMaterialEntry* FindEntry(int32_t materialID);

    TerrainData& m_Owner;
    dynamic_array<PPtr<TerrainLayer>> m_TerrainLayers{kMemTerrain};
    dynamic_array<SplatPrototype> m_Splats{kMemTerrain}; // of old files, until it awakes
    dynamic_array<PPtr<Texture2D>> m_AlphaTextures{kMemTerrain};
    int32_t m_AlphamapResolution = 512;
    int32_t m_BaseMapResolution = 512;
    bool m_IsClone = false; // the textures are still those of another terrain

    RectInt m_DirtyRegion = {0, 0, 0, 0}; // painted on textures, and not in memory yet
    uint32_t m_DirtyTextures = 0;         // a bit for each

    dynamic_array<SplatMaterialEntry> m_SplatMaterials{kMemTerrain};
    uint32_t m_AlphamapsVersion = 0; // one more whenever there are other textures
    uint32_t m_LastSettingsHash = 0;
    int32_t m_LastColorSpace = -1;
};
