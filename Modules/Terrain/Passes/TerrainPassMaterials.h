#pragma once

#include "Modules/Terrain/OwnedObject.h"
#include "Modules/Terrain/Patches/TerrainRenderer.h"
#include "Runtime/GfxDevice/GfxResourceID.h"

#include <array>

class RenderTexture;
class Shader;
class SplatMaterials;
class Terrain;
class Texture;

/// A terrain and those around it, row after row from the lower left one. Null where there is none.
struct TerrainNeighborhood : std::array<Terrain*, 9>
{
    enum Place
    {
        kBottomLeft,
        kBottom,
        kBottomRight,
        kLeft,
        kCenter, ///< the terrain itself
        kRight,
        kTopLeft,
        kTop, ///< along z
        kTopRight
    };
};

/// The materials that draw one terrain: copies of its own for each pass of layers, and for far away, with the textures
/// of its ground. Patches with holes have copies of their own. When many patches are drawn at once, the heights are
/// read from a texture, and the normals from another one, which is drawn here.
///
///     materials.Update(template, splats, neighborhood, data, true);
///     renderer.RenderPatches({..., materials.GetPatchMaterials()}, batches);
///
/// An active terrain has one. Main thread only.
class TerrainPassMaterials
{
public:
    static constexpr GraphicsFormat kNormalMapFormat = kFormatRGB10A2_UNorm;

    /// Updates the materials, once a frame. It does little when nothing has changed.
    void Update(const Material* source, const SplatMaterials& splats, const TerrainNeighborhood& neighborhood,
                TerrainData& data, bool drawInstanced);
    /// Called when the terrain has another material. The next update rebuilds everything.
    void Invalidate() { m_PassesVersion = m_BaseMapsVersion = 0; }
    /// Called when the ground has changed, here or around.
    void InvalidateNormalMap() { m_IsNormalMapDirty = true; }

    PatchMaterials GetPatchMaterials() const;
    bool IsInstanced() const { return m_IsInstanced; }
    /// The material with holes, if the terrain has some. Null without base maps.
    Material* GetBaseMapMaterial() const;
    RenderTexture* GetNormalMap() const; ///< null unless it is instanced

private:
    struct PassMaterial
    {
        OwnedObject<Material> plain;
        OwnedObject<Material> withHoles;
    };
    struct PassSource;

    bool CanBeInstanced(const Shader* shader);
    void UpdateMaterial(PassMaterial& pass, const PassSource& source);
    bool UpdateNormalMap(const TerrainNeighborhood& neighborhood, TerrainData& data);
    void DrawNormalMap(const TerrainNeighborhood& neighborhood, TerrainData& data);
    Material* GetNormalMapGenMaterial(const TerrainData& data);

    dynamic_array<PassMaterial> m_Passes{kMemTerrain};
    PassMaterial m_BaseMap;
    uint32_t m_PassesVersion = 0; // those of the SplatMaterials
    uint32_t m_BaseMapsVersion = 0;
    // The passes in the form in which patches take them
    dynamic_array<PPtr<Material>> m_PlainList{kMemTerrain};
    dynamic_array<PPtr<Material>> m_HolesList{kMemTerrain};

    bool m_IsInstanced = false;
    int32_t m_AskedShaderID = 0; // each shader is asked once whether it knows patches
    bool m_KnowsPatches = false;
    const Texture* m_Heights = nullptr; // while it is updated, as the next one
    const Texture* m_Holes = nullptr;
    // These tell whether the textures are still the same. They are known by their objects: the device gives the numbers
    // of textures that are gone to new ones.
    int32_t m_HeightsID = 0;
    int32_t m_HolesID = 0;
    OwnedObject<RenderTexture> m_NormalMap;
    OwnedObject<Material> m_NormalMapGenMaterial;
    bool m_IsNormalMapDirty = true;
};
