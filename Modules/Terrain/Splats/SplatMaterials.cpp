/*
 * Turns the painted layers of a terrain into sheets of shader properties, one for each pass.
 * FindShaders derives the shaders and the layers per pass from a material, Setup takes them over
 * and drops what was built before, and UpdatePasses then fills the sheets, so they are called in
 * that order. UpdatePasses may run again alone while the shaders stay the same. The version
 * counters go up with each rebuild, so that holders of older results can tell. SetKeywords and
 * SetMaterialProperties carry the results over to a material.
 */
#include "Modules/Terrain/Splats/SplatMaterials.h"

#include "Modules/Terrain/Splats/BaseMapGenPropertyCache.h"
#include "Modules/Terrain/Splats/TerrainLayer.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>

// --- Shaders ---

TerrainShaderSet SplatMaterials::FindShaders(const Material* material)
{
    BaseMapGenPropertyCache& properties = GetBaseMapGenPropertyCache();
    TerrainShaderSet found;
    Shader* shader = material ? material->GetShader() : nullptr;
    // Here addPass stays null, so UpdatePasses makes a single pass however many layers there are.
    if (!shader)
    {
        found.main = found.baseMap = Shader::GetErrorShader();
        found.splatsPerPass = properties.EnsureLayerCount(nullptr);
        return found;
    }
    found.main = shader;
    found.addPass = shader->GetDependency("AddPassShader");
    found.baseMap = shader->GetDependency("BaseMapShader");
    found.baseMapGen = shader->GetDependency("BaseMapGenShader");
    if (found.baseMapGen.IsNull())
        found.baseMapGen = GetShaderNameRegistry().FindShader("Hidden/TerrainEngine/Splatmap/Standard-BaseGen");
    found.splatsPerPass = properties.EnsureLayerCount(shader);
    return found;
}

// The passes are empty until UpdatePasses runs. Both versions go up even if the shaders are equal
// to the old ones.
void SplatMaterials::Setup(const TerrainShaderSet& shaders)
{
    m_Shaders = shaders;
    m_Passes.clear();
    ++m_PassesVersion;
    m_BaseMaps.clear();
    m_BaseMapProperties.reset();
    ++m_BaseMapsVersion;
    m_BaseMapGenMaterial.Reset();
    m_DrawsWithMainTex = false;
    // FindShaders falls back to a standard generator even for shaders without a base map shader,
    // so both have to be checked here.
    if (Shader* const generator = m_Shaders.baseMapGen; generator && !m_Shaders.baseMap.IsNull())
        ParseBaseMapPasses(*generator);
}

static void SetKeyword(Material& material, const char* name, bool enabled)
{
    if (const Shader* const shader = material.GetShader())
        material.SetLocalKeyword(shader->GetKeywordSpace().Find(name), enabled);
}

void SplatMaterials::Pass::SetKeywords(Material& material) const
{
    // The names begin at 8, so a pass of up to four layers turns none of them on. Two groups make
    // 2 * 4 = 8 and turn on _TERRAIN_8_LAYERS. The others are turned off explicitly, since the
    // material may still have one from an earlier call.
    const uint32_t mostLayers = uint32_t(GetBaseMapGenPropertyCache().layers.size());
    for (uint32_t count = 8; count <= mostLayers; count += 4)
        SetKeyword(material, core::Format("_TERRAIN_%u_LAYERS", count).c_str(), count == layerGroups * 4);
    SetKeyword(material, "_NORMALMAP", hasNormalMaps);
    SetKeyword(material, "_TERRAIN_NORMAL_MAP", hasNormalMaps);
    SetKeyword(material, "_MASKMAP", hasMaskMaps);
}

void SetMaterialProperties(Material& material, const ShaderPropertySheet& properties)
{
    [[maybe_unused]] const ShaderPropertySheet& built = material.GetProperties();
    SharedMaterialData& data = material.GetWritableSharedData();
    for (uint32_t kind = 0; kind < kShaderPropTypeCount; ++kind)
    {
        const auto type = ShaderPropertyType(kind);
        for (uint32_t i = 0; i < properties.GetPropertyCount(type); ++i)
        {
            const ShaderProperty property = properties.GetProperty(i, type);
            if (property.isCompanion)
                continue; // copied together with its texture
            if (type == kShaderPropTexture)
                data.properties->CopyTextureFrom(property.name, properties);
            else
                data.properties->CopyProperty(properties, property.name, type);
        }
    }
    data.needsUpdate = true;
}

// --- The layers ---

void SplatMaterials::UpdatePasses(const Paint& paint)
{
    const auto layerCount = uint32_t(paint.layers.size());
    uint32_t count = m_Shaders.main.IsNull() ? 0 : 1;
    // Rounds up: 9 layers at 4 per pass make (9 + 3) / 4 = 3 passes. Without layers there is still
    // one, with neutral values. Without an add pass shader it stays at one, and layers beyond
    // splatsPerPass get into no sheet.
    if (count > 0 && !m_Shaders.addPass.IsNull())
        count = std::max((layerCount + m_Shaders.splatsPerPass - 1) / m_Shaders.splatsPerPass, 1U);
    m_Passes.resize(count);
    for (uint32_t i = 0; i < count; ++i)
        UpdatePass(i, paint);
    ++m_PassesVersion;
}

/// A colour's channel in the colour space in which shaders work.
static float GetActiveChannel(float channel)
{
    return GetActiveColorSpace() == kLinearColorSpace ? GammaToLinearSpace(channel) : channel;
}

/// Sets the properties of a layer, or neutral ones if it is null.
static void SetLayer(ShaderPropertySheet& sheet, const TerrainLayerProperties& names, const TerrainLayer* layer,
                     const Vector2f& terrainSize)
{
    const Texture2D* const diffuse = layer ? layer->m_DiffuseTexture : PPtr<Texture2D>();
    const Texture2D* const normal = layer ? layer->m_NormalMapTexture : PPtr<Texture2D>();
    const Texture2D* const mask = layer ? layer->m_MaskMapTexture : PPtr<Texture2D>();
    const Vector2f tileSize = layer ? layer->m_TileSize : Vector2f(2, 2);
    const Vector2f tileOffset = layer ? layer->m_TileOffset : Vector2f(0, 0);
    const float hasAlpha = diffuse && HasAlphaChannel(diffuse->GetGraphicsFormat()) ? 1 : 0;

    // Shaders take repeats over the whole terrain, not metres: 1000 metres with tiles of 10 give a
    // scale of 100, and an offset of 5 gives 0.5.
    sheet.SetTextureAndScaleOffset(names.splat, diffuse ? diffuse : GetBuiltinWhiteTexture(),
                                   {terrainSize.x / tileSize.x, terrainSize.y / tileSize.y},
                                   {tileOffset.x / tileSize.x, tileOffset.y / tileSize.y});
    sheet.SetTexture(names.normal, normal ? normal : GetBuiltinNormalTexture());
    sheet.SetTexture(names.mask, mask ? mask : GetBuiltinBlackTexture());
    sheet.SetFloat(names.diffuseHasAlpha, hasAlpha);
    sheet.SetFloat(names.layerHasMask, mask ? 1 : 0);
    sheet.SetFloat(names.normalScale, layer ? layer->m_NormalScale : 1);
    sheet.SetFloat(names.metallic, layer ? GetActiveChannel(layer->m_Metallic) : 0);
    // Alpha in the diffuse texture lifts this to at least 1: a smoothness of 0.3 becomes 1, and
    // stays 0.3 without alpha.
    sheet.SetFloat(names.smoothness, layer ? std::max(layer->m_Smoothness, hasAlpha) : 0);
    const ColorRGBAf specular = layer ? layer->m_Specular : ColorRGBAf(0, 0, 0, 0);
    sheet.SetVector(names.specular,
                    {GetActiveChannel(specular.r), GetActiveChannel(specular.g), GetActiveChannel(specular.b), 0});
    // Turns two ends into offset and scale: 0.2 and 0.8 become 0.2 and 0.6, so that a channel of 1
    // gives 0.2 + 1 * 0.6 = 0.8 again.
    const auto setRemap =
        [&](FastPropertyName offsetName, FastPropertyName scaleName, const Vector4f& minimum, const Vector4f& maximum)
    {
        sheet.SetVector(offsetName, minimum);
        sheet.SetVector(scaleName, maximum - minimum);
    };
    const Vector4f kOne(1, 1, 1, 1);
    setRemap(names.diffuseRemapOffset, names.diffuseRemapScale, layer ? layer->m_DiffuseRemapMin : Vector4f::kZero,
             layer ? layer->m_DiffuseRemapMax : kOne);
    setRemap(names.maskMapRemapOffset, names.maskMapRemapScale, layer ? layer->m_MaskMapRemapMin : Vector4f::kZero,
             layer ? layer->m_MaskMapRemapMax : kOne);
}

void SplatMaterials::UpdatePass(uint32_t index, const Paint& paint)
{
    const BaseMapGenPropertyCache& names = GetBaseMapGenPropertyCache();
    const uint32_t firstLayer = index * m_Shaders.splatsPerPass;
    const auto layerCount = uint32_t(paint.layers.size());
    Pass& pass = m_Passes[index];
    // With 9 layers at 4 per pass, pass 2 starts at layer 8, has min(4, 9 - 8) = 1 layer and so (1
    // + 3) / 4 = 1 group. The inner min keeps the unsigned subtraction from wrapping round if a
    // pass starts beyond the last layer.
    pass.layerGroups = (std::min(m_Shaders.splatsPerPass, layerCount - std::min(firstLayer, layerCount)) + 3) / 4;
    pass.hasNormalMaps = pass.hasMaskMaps = false;
    if (!pass.properties)
        pass.properties = std::make_unique<ShaderPropertySheet>(kMemTerrain);
    ShaderPropertySheet& sheet = *pass.properties;
    sheet.Clear();
    // The material's values go in first, so that those of the layers win where names are the same.
    if (paint.material)
        sheet.CopyPropertiesFrom(paint.material->GetProperties());

    // Replaces missing textures. Red is full weight in channel 0, which gives the ground to the
    // first layer; black gives the other layers none.
    const auto getControl = [&](uint32_t i) -> const Texture2D*
    {
        if (i < paint.alphamaps.size() && paint.alphamaps[i])
            return paint.alphamaps[i];
        return i == 0 ? GetBuiltinRedTexture() : GetBuiltinBlackTexture();
    };
    sheet.SetFloat(names.numLayersCount, float(layerCount));
    // With 8 layers per pass, pass 1 starts at layer 8 and so at texture 8 / 4 = 2.
    sheet.SetTexture(names.control, getControl(firstLayer / 4));
    for (uint32_t group = 0; group < pass.layerGroups; ++group)
        sheet.SetTexture(names.controls[group], getControl(firstLayer / 4 + group));
    // Goes through unused slots too: they get neutral values, or those copied from the material
    // could remain there.
    for (uint32_t i = 0; i < m_Shaders.splatsPerPass; ++i)
    {
        const TerrainLayer* const layer = firstLayer + i < layerCount ? paint.layers[firstLayer + i] : nullptr;
        SetLayer(sheet, names.layers[i], layer, paint.terrainSize);
        pass.hasNormalMaps |= layer && !layer->m_NormalMapTexture.IsNull();
        pass.hasMaskMaps |= layer && !layer->m_MaskMapTexture.IsNull();
    }
    // Clearing the sheet has dropped this base map as well, so it is put back, over any main
    // texture of the material.
    if (m_DrawsWithMainTex)
        for (const BaseMap& map : m_BaseMaps)
            if (map.name == names.mainTex)
                sheet.SetTexture(names.mainTex, map.texture);
    // Comes after the last change, as hashes taken earlier would miss later values.
    sheet.ComputeHashes();
}
