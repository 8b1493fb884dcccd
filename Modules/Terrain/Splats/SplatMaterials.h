#pragma once

#include "Modules/Terrain/OwnedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GraphicsFormat.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Math/Vector2f.h"

#include <memory>
#include <span>

class Material;
class RenderTexture;
class Shader;
class TerrainLayer;
class Texture2D;

/// The shaders that draw the ground, found by the shader of the terrain's material.
struct TerrainShaderSet
{
    PPtr<Shader> main;       ///< the first layers
    PPtr<Shader> addPass;    ///< all others; may be none
    PPtr<Shader> baseMap;    ///< far away; may be none
    PPtr<Shader> baseMapGen; ///< draws what that one reads; may be none
    uint32_t splatsPerPass = 4;

    bool operator==(const TerrainShaderSet&) const = default;
    /// Whether one of them draws the ground. Generators don't.
    bool Contains(int32_t shaderID) const
    {
        return main.GetInstanceID() == shaderID || addPass.GetInstanceID() == shaderID ||
               baseMap.GetInstanceID() == shaderID;
    }
};

/// All layers of a terrain as shaders take them, for one material: a sheet of properties for each pass of so many
/// layers, and base maps, which stand for all layers where nobody could tell them apart.
///
///     materials.Setup(SplatMaterials::FindShaders(material));
///     materials.UpdatePasses({material, layers, alphamaps, size});
///     materials.GenerateBaseMaps(*material, resolution, true);
///
/// TerrainPassMaterials make materials of it, and see by the versions when they are old. Main thread only.
class SplatMaterials
{
public:
    SplatMaterials() = default;
    SplatMaterials(const SplatMaterials&) = delete;

    /// Finds the shaders for a material. Without one, they are those of the error shader.
    static TerrainShaderSet FindShaders(const Material* material);
    /// Sets the shaders. Called at first, and when they have changed: everything is rebuilt then.
    void Setup(const TerrainShaderSet& shaders);
    const TerrainShaderSet& GetShaders() const { return m_Shaders; }

    struct Paint
    {
        const Material* material; ///< may be none
        std::span<TerrainLayer* const> layers;
        std::span<Texture2D* const> alphamaps; ///< how much there is of each layer, four to a texture
        Vector2f terrainSize;
    };
    void UpdatePasses(const Paint& paint);
    /// Makes all base maps, or without `force` only those that are missing.
    void GenerateBaseMaps(const Material* material, int32_t resolution, bool force);

    struct Pass
    {
        std::unique_ptr<ShaderPropertySheet> properties;
        uint32_t layerGroups = 0; ///< of four layers each
        bool hasNormalMaps = false;
        bool hasMaskMaps = false;

        /// Chooses the variant of the material for its number and kind of layers.
        void SetKeywords(Material& material) const;
    };
    const dynamic_array<Pass>& GetPasses() const { return m_Passes; }
    uint32_t GetPassesVersion() const { return m_PassesVersion; }
    /// The properties of the base maps. Null when there are none.
    const ShaderPropertySheet* GetBaseMapProperties() const { return m_BaseMapProperties.get(); }
    uint32_t GetBaseMapsVersion() const { return m_BaseMapsVersion; }

private:
    struct BaseMap
    {
        FastPropertyName name;
        GraphicsFormat format;
        float sizeScale; ///< of the terrain's resolution for base maps
        int32_t pass;    ///< that draws it
        OwnedObject<RenderTexture> texture;

        int32_t GetSize(int32_t resolution) const;
    };

    void ParseBaseMapPasses(Shader& shader);
    void UpdatePass(uint32_t index, const Paint& paint);
    void DrawBaseMap(const BaseMap& map, const Material& source);

    TerrainShaderSet m_Shaders;
    dynamic_array<Pass> m_Passes{kMemTerrain};
    uint32_t m_PassesVersion = 0;
    dynamic_array<BaseMap> m_BaseMaps{kMemTerrain};
    std::unique_ptr<ShaderPropertySheet> m_BaseMapProperties;
    uint32_t m_BaseMapsVersion = 0;
    OwnedObject<Material> m_BaseMapGenMaterial;
    bool m_DrawsWithMainTex = false; ///< the passes read the base map of that name, too
};

/// Sets these properties of the material. All others stay.
void SetMaterialProperties(Material& material, const ShaderPropertySheet& properties);
