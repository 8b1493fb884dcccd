#include "GameData/Lighting.h"

#include "GameData/EngineValues.h"

namespace GameData
{

static Field EnlightenSceneMapping()
{
    const auto list = [](const char* name, const char* type, std::vector<Field> fields)
    { return Sequence(name, "vector", Struct("data", type, std::move(fields)), {}); };
    return Struct(
        "m_EnlightenSceneMapping", "EnlightenSceneMapping",
        {list("m_Renderers", "EnlightenRendererInformation",
              {Reference("renderer", "Object", {}), Vector4("dynamicLightmapSTInSystem", {}), Int("systemId", 0),
               Hash("instanceHash", {})}),
         list("m_Systems", "EnlightenSystemInformation",
              {UInt("rendererIndex", 0), UInt("rendererSize", 0), Int("atlasIndex", 0), Int("atlasOffsetX", 0),
               Int("atlasOffsetY", 0), Hash("inputSystemHash", {}), Hash("radiositySystemHash", {})}),
         Sequence("m_Probesets", "vector", Hash("data", {}), {}),
         list("m_SystemAtlases", "EnlightenSystemAtlasInformation",
              {Int("atlasSize", 0), Hash("atlasHash", {}), Int("firstSystemId", 0)}),
         list("m_TerrainChunks", "EnlightenTerrainChunksInformation",
              {Int("firstSystemId", 0), Int("numChunksInX", 0), Int("numChunksInY", 0)})});
}

StoredObject LightmapSettings()
{
    Field lightmap = Struct("data", "LightmapData",
                            {Reference("m_Lightmap", "Texture2D", {}), Reference("m_DirLightmap", "Texture2D", {}),
                             Reference("m_ShadowMask", "Texture2D", {})});
    return {.classID = 157,
            .className = "LightmapSettings",
            .fields = {EnlightenSceneMapping(), Reference("m_LightProbes", "LightProbes", {}),
                       Sequence("m_Lightmaps", "vector", std::move(lightmap).Version(2), {}),
                       Int("m_LightmapsMode", 1).Align(),
                       Struct("m_GISettings", "GISettings",
                              {Float("m_BounceScale", 1), Float("m_IndirectOutputScale", 1), Float("m_AlbedoBoost", 1),
                               UInt("m_EnvironmentLightingMode", 0), Bool("m_EnableBakedLightmaps", true),
                               Bool("m_EnableRealtimeLightmaps", false).Align()})
                           .Version(2)
                           .Align(),
                       Reference("m_LightingSettings", "LightingSettings", {})},
            .version = 12};
}

StoredObject LightingSettings()
{
    return {.classID = 850595691,
            .className = "LightingSettings",
            .fields = {String("m_Name", "", 0x80001), Int("m_GIWorkflowMode", 1), Bool("m_EnableBakedLightmaps", true),
                       Bool("m_EnableRealtimeLightmaps", false), Bool("m_RealtimeEnvironmentLighting", true).Align(),
                       Float("m_BounceScale", 1), Float("m_AlbedoBoost", 1), Float("m_IndirectOutputScale", 1),
                       Bool("m_UsingShadowmask", true).Align()},
            .version = 6};
}

static Field Tetrahedron()
{
    std::vector<Field> fields, elements;
    for (const char* kind : {"indices", "neighbors"})
        for (int i = 0; i < 4; ++i)
            fields.push_back(Int(std::string(kind) + "[" + std::to_string(i) + "]", 0));
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 4; ++column)
            elements.push_back(Float("e" + std::to_string(row) + std::to_string(column), 0));
    fields.push_back(Struct("matrix", "Matrix3x4f", std::move(elements)));
    return Struct("data", "Tetrahedron", std::move(fields));
}

StoredObject LightProbes(const std::vector<std::array<float, 3>>& positions)
{
    const auto four = [](const char* name, Field element)
    {
        Field sequence = Sequence(name, "staticvector", element, {element, element, element, element});
        sequence.children[0].aligned = false;
        return sequence;
    };
    const auto place = [](const std::array<float, 3>& position) { return Vector3("data", position); };
    Field probeSet = Struct("data", "ProbeSetIndex", {Hash("m_Hash", {}), Int("m_Offset", 0), Int("m_Size", 0)});
    Field occlusion =
        Struct("data", "LightProbeOcclusion",
               {four("m_ProbeOcclusionLightIndex", Int("data", -1)), four("m_Occlusion", Float("data", 1)),
                four("m_OcclusionMaskChannel", SInt8("data", -1))});
    return {.classID = 258,
            .className = "LightProbes",
            .fields = {String("m_Name", "", 0x80001),
                       Struct("m_Data", "LightProbeData",
                              {Struct("m_Tetrahedralization", "ProbeSetTetrahedralization",
                                      {Sequence("m_Tetrahedra", "vector", Tetrahedron(), {}),
                                       Vector("m_HullRays", std::vector<std::array<float, 3>>(), place)}),
                               Sequence("m_ProbeSets", "vector", std::move(probeSet), {}),
                               Vector("m_Positions", positions, place),
                               Map(
                                   "m_NonTetrahedralizedProbeSetIndexMap", std::vector<std::pair<Hash128, int32_t>>(),
                                   [](const Hash128& hash) { return Hash("first", hash); },
                                   [](int32_t set) { return Int("second", set); })}),
                       Sequence("m_BakedCoefficients", "vector", SphericalHarmonics("data", {}), {}),
                       Sequence("m_BakedLightOcclusion", "vector", std::move(occlusion), {})}};
}

StoredObject Flare(int elementCount)
{
    const Field element =
        Struct("data", "FlareElement",
               {UInt("m_ImageIndex", 0), Float("m_Position", 0), Float("m_Size", 40), Color("m_Color", {1, 1, 1, 1}),
                Bool("m_UseLightColor", true), Bool("m_Rotate", false), Bool("m_Zoom", false), Bool("m_Fade", true)});
    return {
        .classID = 121,
        .className = "Flare",
        .fields = {String("m_Name", "", 0x80001), Reference("m_FlareTexture", "Texture", {}), Int("m_TextureLayout", 3),
                   Sequence("m_Elements", "vector", element, std::vector<Field>(size_t(elementCount), element)).Align(),
                   Bool("m_UseFog", true)}};
}

} // namespace GameData
