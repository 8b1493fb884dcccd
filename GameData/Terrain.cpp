#include "GameData/Terrain.h"

#include "GameData/EngineValues.h"

#include <cmath>
#include <stdexcept>

namespace GameData
{

namespace
{
constexpr uint32_t kHidden = 1, kNotInJSON = 0x80000, kSetting = 0x800000;

Field Details()
{
    const Field patch = Struct("data", "DetailPatch", {Bytes("layerIndices", ""), Bytes("coverage", "")}).Version(2);
    const Field prototype =
        Struct("data", "DetailPrototype",
               {Reference("prototype", "GameObject", {}), Reference("prototypeTexture", "Texture2D", {}),
                Float("minWidth", 1), Float("maxWidth", 2), Float("minHeight", 1), Float("maxHeight", 2),
                Int("noiseSeed", 0), Float("noiseSpread", 0.1F), Float("holeTestRadius", 0), Float("density", 1),
                Color("healthyColor", {67 / 255.0F, 249 / 255.0F, 42 / 255.0F, 1}),
                Color("dryColor", {205 / 255.0F, 188 / 255.0F, 26 / 255.0F, 1}), Int("renderMode", 2),
                Int("usePrototypeMesh", 0), Int("useInstancing", 0), Int("useDensityScaling", 1),
                Float("alignToGround", 0), Float("positionJitter", 0.33F), Float("targetCoverage", 1)})
            .Version(2);
    const Field tree =
        Struct("data", "TreeInstance",
               {Vector3("position", {0, 0, 0}), Float("widthScale", 0), Float("heightScale", 0), Float("rotation", 0),
                Color32("color", 0), Color32("lightmapColor", 0), Int("index", 0)});
    const Field treePrototype =
        Struct("data", "TreePrototype",
               {Reference("prefab", "GameObject", {}), Float("bendFactor", 1), Int("navMeshLod", 0x7FFFFFFF)});
    return Struct("m_DetailDatabase", "DetailDatabase",
                  {Sequence("m_Patches", "vector", patch, {}, kNotInJSON),
                   Sequence("m_DetailPrototypes", "vector", prototype, {}), Int("m_PatchCount", 0),
                   Int("m_PatchSamples", 32), Color("WavingGrassTint", {0.7F, 0.6F, 0.5F, 0}),
                   Float("m_WavingGrassStrength", 0.5F), Float("m_WavingGrassAmount", 0.5F),
                   Float("m_WavingGrassSpeed", 0.5F), Int("m_DetailScatterMode", 0),
                   Sequence("m_TreeInstances", "vector", tree, {}, kNotInJSON),
                   Sequence("m_TreePrototypes", "vector", treePrototype, {}),
                   References("m_PreloadTextureAtlasData", "Texture2D", {}),
                   Reference("m_DefaultShaders[0]", "Shader", {}), Reference("m_DefaultShaders[1]", "Shader", {}),
                   Reference("m_DefaultShaders[2]", "Shader", {})},
                  kHidden)
        .Version(4);
}

Field Heightmap()
{
    const auto floats = [](const char* name) { return Sequence(name, "vector", Float("data", 0), {}, kNotInJSON); };
    return Struct("m_Heightmap", "Heightmap",
                  {Sequence("m_Heights", "vector", SInt16("data", 0), {}, kNotInJSON), Bytes("m_Holes", "", kNotInJSON),
                   Bytes("m_HolesLOD", "", kNotInJSON), Bool("m_EnableHolesTextureCompression", true).Align(),
                   floats("m_PrecomputedError"), floats("m_MinMaxPatchHeights"), Int("m_Resolution", 0),
                   Int("m_Levels", 0), Vector3("m_Scale", {1, 1, 1})},
                  kHidden)
        .Version(5);
}
} // namespace

StoredObject Terrain()
{
    const auto tiling = [](const char* name) { return Vector4(name, {1, 1, 0, 0}, kSetting | kHidden); };
    return {.classID = 218,
            .className = "Terrain",
            .fields = {Reference("m_TerrainData", "TerrainData", {}),
                       Float("m_TreeDistance", 5000),
                       Float("m_TreeBillboardDistance", 50),
                       Float("m_TreeCrossFadeLength", 5),
                       Int("m_TreeMaximumFullLODCount", 50),
                       Float("m_DetailObjectDistance", 80),
                       Float("m_DetailObjectDensity", 1),
                       Float("m_HeightmapPixelError", 5),
                       Float("m_SplatMapDistance", 1000),
                       Int("m_HeightmapMaximumLOD", 0),
                       Int("m_ShadowCastingMode", 2),
                       Bool("m_DrawHeightmap", true),
                       Bool("m_DrawInstanced", false),
                       Bool("m_DrawTreesAndFoliage", true),
                       Bool("m_StaticShadowCaster", false, kSetting).Align(),
                       Bool("m_IgnoreQualitySettings", false).Align(),
                       Int("m_ReflectionProbeUsage", 1),
                       Reference("m_MaterialTemplate", "Material", {}),
                       UInt16("m_LightmapIndex", 65535, kSetting | kHidden),
                       UInt16("m_LightmapIndexDynamic", 65535, kSetting | kHidden),
                       tiling("m_LightmapTilingOffset"),
                       tiling("m_LightmapTilingOffsetDynamic"),
                       Hash("m_ExplicitProbeSetHash", {}, kSetting | kHidden),
                       Bool("m_BakeLightProbesForTrees", true),
                       Bool("m_PreserveTreePrototypeLayers", false).Align(),
                       tiling("m_DynamicUVST"),
                       tiling("m_ChunkDynamicUVST").Align(),
                       Int("m_GroupingID", 0),
                       UInt("m_RenderingLayerMask", 1),
                       Bool("m_AllowAutoConnect", false),
                       Bool("m_EnableHeightmapRayTracing", true, kSetting),
                       Bool("m_EnableTreesAndDetailsRayTracing", false, kSetting).Align(),
                       Int("m_TreeMotionVectorModeOverride", 3)},
            .version = 6};
}

StoredObject TerrainLayer()
{
    return {.classID = 1953259897,
            .className = "TerrainLayer",
            .fields = {String("m_Name", "", 0x80001), Reference("m_DiffuseTexture", "Texture2D", {}),
                       Reference("m_NormalMapTexture", "Texture2D", {}), Reference("m_MaskMapTexture", "Texture2D", {}),
                       Vector2("m_TileSize", {2, 2}), Vector2("m_TileOffset", {0, 0}),
                       Color("m_Specular", {0, 0, 0, 0}), Float("m_Metallic", 0), Float("m_Smoothness", 0),
                       Float("m_NormalScale", 1), Vector4("m_DiffuseRemapMin", {0, 0, 0, 0}),
                       Vector4("m_DiffuseRemapMax", {1, 1, 1, 1}), Vector4("m_MaskMapRemapMin", {0, 0, 0, 0}),
                       Vector4("m_MaskMapRemapMax", {1, 1, 1, 1})}};
}

StoredObject TerrainData()
{
    return {.classID = 156,
            .className = "TerrainData",
            .fields = {String("m_Name", "", 0x80001),
                       Struct("m_SplatDatabase", "SplatDatabase",
                              {References("m_TerrainLayers", "TerrainLayer", {}),
                               References("m_AlphaTextures", "Texture2D", {}), Int("m_AlphamapResolution", 512),
                               Int("m_BaseMapResolution", 512)},
                              kHidden)
                           .Version(2),
                       Details(), Heightmap(), References("m_PreloadShaders", "Shader", {}, kHidden)}};
}

void SetHeights(StoredObject& terrainData, const std::vector<int32_t>& heights)
{
    const auto resolution = int32_t(std::sqrt(heights.size()));
    int32_t levels = 0;
    while ((16 << levels) + 1 < resolution)
        ++levels;
    if ((16 << levels) + 1 != resolution || size_t(resolution) * size_t(resolution) != heights.size())
        throw std::invalid_argument(std::to_string(heights.size()) +
                                    " heights are no terrain: it has 17, 33, 65 or so on along each side");
    Field& map = terrainData["m_Heightmap"];
    map["m_Resolution"] = resolution;
    map["m_Levels"] = levels;
    map["m_Heights"] = heights;
}

ShaderDescription TerrainAddPassShader(ShaderDescription first)
{
    first.name = "Hidden/TerrainEngine/Splatmap/Standard-AddPass";
    first.dependencies.clear();
    std::erase_if(first.passes, [](const ShaderPass& pass) { return pass.name == "Shadow"; });
    for (ShaderPass& pass : first.passes)
        for (const auto& [state, value] :
             {std::pair("srcBlend", 1), {"destBlend", 1}, {"destBlendAlpha", 1}, {"zWrite", 0}})
            pass.state[state] = {float(value)};
    return first;
}

} // namespace GameData
