#include "Runtime/GfxDevice/BuiltinShaderParamNames.h"

#include "Runtime/GfxDevice/BuiltinShaderParams.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <vector>

namespace
{
// clang-format off
constexpr const char* kPerDrawMatrixNames[] = {
    "quarn_ObjectToWorld", "quarn_WorldToObject", "quarn_MatrixV", "quarn_MatrixInvV", "glstate_matrix_projection",
    "quarn_MatrixVP",
};
constexpr const char* kVectorNames[] = {
    "quarn_LightColor0", "quarn_LightColor1", "quarn_LightColor2", "quarn_LightColor3", "quarn_LightColor4",
    "quarn_LightColor5", "quarn_LightColor6", "quarn_LightColor7", "quarn_LightPosition0", "quarn_LightPosition1",
    "quarn_LightPosition2", "quarn_LightPosition3", "quarn_LightPosition4", "quarn_LightPosition5",
    "quarn_LightPosition6", "quarn_LightPosition7", "quarn_SpotDirection0", "quarn_SpotDirection1",
    "quarn_SpotDirection2", "quarn_SpotDirection3", "quarn_SpotDirection4", "quarn_SpotDirection5",
    "quarn_SpotDirection6", "quarn_SpotDirection7", "quarn_LightAtten0", "quarn_LightAtten1", "quarn_LightAtten2",
    "quarn_LightAtten3", "quarn_LightAtten4", "quarn_LightAtten5", "quarn_LightAtten6", "quarn_LightAtten7",
    "quarn_VertexLightParams", "glstate_lightmodel_ambient", "_WorldSpaceLightPos0", "_LightColor0",
    "_WorldSpaceCameraPos", "quarn_WorldTransformParams", "_ProjectionParams", "_ScreenParams", "_ZBufferParams",
    "quarn_OrthoParams", "_LightPositionRange", "_LightProjectionParams", "quarn_Ambient", "quarn_LightmapFade",
    "quarn_OcclusionMaskSelector", "quarn_ProbesOcclusion", "_ShadowOffsets0", "_ShadowOffsets1", "_ShadowOffsets2",
    "_ShadowOffsets3", "_LightShadowData", "quarn_LightShadowBias", "_LightSplitsNear", "_LightSplitsFar",
    "quarn_ShadowSplitSpheres0", "quarn_ShadowSplitSpheres1", "quarn_ShadowSplitSpheres2",
    "quarn_ShadowSplitSpheres3", "quarn_ShadowSplitSqRadii", "quarn_ShadowCascadeScales",
    "quarn_ShadowFadeCenterAndType", "quarn_ShadowColor", "quarn_LODFade", "quarn_RenderingLayer", "quarn_LightmapST",
    "quarn_DynamicLightmapST", "quarn_SHAr", "quarn_SHAg", "quarn_SHAb", "quarn_SHBr", "quarn_SHBg", "quarn_SHBb",
    "quarn_SHC", "_Time", "_LastTime", "_SinTime", "_CosTime", "_PiTime", "quarn_DeltaTime", "quarn_4LightPosX0",
    "quarn_4LightPosY0", "quarn_4LightPosZ0", "quarn_4LightAtten0", "quarn_FogStart", "quarn_FogEnd",
    "quarn_FogDensity", "quarn_FogColor", "quarn_FogParams", "quarn_CameraWorldClipPlanes0",
    "quarn_CameraWorldClipPlanes1", "quarn_CameraWorldClipPlanes2", "quarn_CameraWorldClipPlanes3",
    "quarn_CameraWorldClipPlanes4", "quarn_CameraWorldClipPlanes5", "quarn_AmbientSky", "quarn_AmbientEquator",
    "quarn_AmbientGround", "quarn_IndirectSpecColor", "quarn_SpecCube0_HDR", "quarn_SpecCube0_BoxMax",
    "quarn_SpecCube0_BoxMin", "quarn_SpecCube0_ProbePosition", "quarn_SpecCube1_HDR", "quarn_SpecCube1_BoxMax",
    "quarn_SpecCube1_BoxMin", "quarn_SpecCube1_ProbePosition", "quarn_BillboardNormal", "quarn_BillboardTangent",
    "quarn_BillboardCameraParams", "quarn_ProbeVolumeMin", "quarn_ProbeVolumeSizeInv", "quarn_ProbeVolumeParams",
    "quarn_StereoEyeIndex", "quarn_LightData", "quarn_LightIndices0", "quarn_LightIndices1",
    "quarn_ReflectionProbeData", "quarn_MotionVectorsParams", "quarn_HalfStereoSeparation",
    "quarn_RendererBounds_Min", "quarn_RendererBounds_Max",
};
constexpr const char* kMatrixNames[] = {
    "glstate_matrix_projection", "quarn_MatrixV", "quarn_MatrixInvV", "quarn_MatrixVP", "quarn_WorldToCamera",
    "quarn_CameraToWorld", "quarn_WorldToShadow0", "quarn_WorldToShadow1", "quarn_WorldToShadow2",
    "quarn_WorldToShadow3", "quarn_LightmapMatrix", "quarn_Projector", "quarn_ProjectorDistance",
    "quarn_ProjectorClip", "quarn_GUIClipTextureMatrix", "quarn_WorldToLight", "quarn_CameraProjection",
    "quarn_CameraInvProjection", "quarn_ProbeVolumeWorldToObject", "quarn_MatrixPreviousM", "quarn_MatrixPreviousMI",
};
constexpr const char* kTexEnvNames[] = {
    "white", "black", "red", "gray", "grey", "linearGray", "linearGrey", "grayscaleRamp", "greyscaleRamp", "bump",
    "blackCube", "lightmap", "quarn_Lightmap", "quarn_LightmapInd", "quarn_ShadowMask", "quarn_DynamicLightmap",
    "quarn_DynamicDirectionality", "quarn_DynamicNormal", "quarn_DitherMask", "_DitherMaskLOD", "_DitherMaskLOD2D",
    "quarn_RandomRotation16", "quarn_NHxRoughness", "quarn_SpecCube0", "quarn_SpecCube1", "quarn_ProbeVolumeSH",
};
// clang-format on
static_assert(std::size(kPerDrawMatrixNames) == kShaderPerDrawMatrixCount);
static_assert(std::size(kVectorNames) == kShaderVecCount);
static_assert(std::size(kMatrixNames) == kShaderMatCount);
static_assert(std::size(kTexEnvNames) == kShaderTexEnvCount);

struct NameEntry
{
    const char* name;
    uint32_t index;
};

// Older names.
constexpr NameEntry kPerDrawMatrixAliases[] = {{"_Object2World", kShaderPerDrawObjectToWorld},
                                               {"_World2Object", kShaderPerDrawWorldToObject}};
constexpr NameEntry kVectorAliases[] = {
    {"glstate_light0_diffuse", kShaderVecVertexLightColor0},
    {"glstate_light1_diffuse", kShaderVecVertexLightColor1},
    {"glstate_light2_diffuse", kShaderVecVertexLightColor2},
    {"glstate_light3_diffuse", kShaderVecVertexLightColor3},
    {"glstate_light0_position", kShaderVecLightPosition0},
    {"glstate_light1_position", kShaderVecLightPosition1},
    {"glstate_light2_position", kShaderVecLightPosition2},
    {"glstate_light3_position", kShaderVecLightPosition3},
    {"glstate_light0_attenuation", kShaderVecLightAtten0},
    {"glstate_light1_attenuation", kShaderVecLightAtten1},
    {"glstate_light2_attenuation", kShaderVecLightAtten2},
    {"glstate_light3_attenuation", kShaderVecLightAtten3},
    {"glstate_light0_spotDirection", kShaderVecSpotDirection0},
    {"glstate_light1_spotDirection", kShaderVecSpotDirection1},
    {"glstate_light2_spotDirection", kShaderVecSpotDirection2},
    {"glstate_light3_spotDirection", kShaderVecSpotDirection3},
};
constexpr NameEntry kMatrixAliases[] = {
    {"_World2Shadow", kShaderMatWorldToShadow0},
    {"_World2Shadow0", kShaderMatWorldToShadow0},
    {"_World2Shadow1", kShaderMatWorldToShadow1},
    {"_World2Shadow2", kShaderMatWorldToShadow2},
    {"_World2Shadow3", kShaderMatWorldToShadow3},
    {"quarn_World2Shadow", kShaderMatWorldToShadow0},
    {"quarn_World2Shadow0", kShaderMatWorldToShadow0},
    {"quarn_World2Shadow1", kShaderMatWorldToShadow1},
    {"quarn_World2Shadow2", kShaderMatWorldToShadow2},
    {"quarn_World2Shadow3", kShaderMatWorldToShadow3},
    {"_WorldToCamera", kShaderMatWorldToCamera},
    {"_CameraToWorld", kShaderMatCameraToWorld},
    {"_GUIClipTextureMatrix", kShaderMatGUIClipTextureMatrix},
    {"_LightMatrix0", kShaderMatWorldToLight},
    {"_Projector", kShaderMatProjector},
    {"_ProjectorDistance", kShaderMatProjectorDistance},
    {"_ProjectorClip", kShaderMatProjectorClip},
};

/// Parameters that follow each other and go by one name as well.
struct ArrayEntry
{
    const char* name;
    uint32_t first;
    uint16_t size;
};
constexpr ArrayEntry kVectorArrays[] = {
    {"quarn_LightColor", kShaderVecVertexLightColor0, 8},
    {"quarn_LightPosition", kShaderVecLightPosition0, 8},
    {"quarn_SpotDirection", kShaderVecSpotDirection0, 8},
    {"quarn_LightAtten", kShaderVecLightAtten0, 8},
    {"_ShadowOffsets", kShaderVecShadowOffsets0, 4},
    {"quarn_ShadowSplitSpheres", kShaderVecShadowSplitSpheres0, 4},
    {"quarn_CameraWorldClipPlanes", kShaderVecCameraWorldClipPlanes0, 6},
    {"quarn_LightIndices", kShaderVecLightIndices0, 2},
};
constexpr ArrayEntry kMatrixArrays[] = {{"quarn_WorldToShadow", kShaderMatWorldToShadow0, 4}};

/// The names of one kind, sorted.
class NameTable
{
public:
    template <size_t N>
    explicit NameTable(const char* const (&names)[N])
    {
        for (uint32_t i = 0; i < N; ++i)
            m_Entries.push_back({names[i], i});
    }

    template <size_t N>
    NameTable& AddAliases(const NameEntry (&aliases)[N])
    {
        m_Entries.insert(m_Entries.end(), aliases, aliases + N);
        return *this;
    }

    template <size_t N>
    NameTable& AddArrays(const ArrayEntry (&arrays)[N])
    {
        for (const ArrayEntry& array : arrays)
            m_Entries.push_back({array.name, array.first});
        return *this;
    }

    NameTable& Sort()
    {
        std::sort(m_Entries.begin(), m_Entries.end(),
                  [](const NameEntry& a, const NameEntry& b) { return strcmp(a.name, b.name) < 0; });
        return *this;
    }

    bool Find(const char* name, uint32_t* index) const
    {
        const auto entry = std::lower_bound(m_Entries.begin(), m_Entries.end(), name,
                                            [](const NameEntry& a, const char* b) { return strcmp(a.name, b) < 0; });
        if (entry == m_Entries.end() || strcmp(entry->name, name) != 0)
            return false;
        if (index)
            *index = entry->index;
        return true;
    }

private:
    std::vector<NameEntry> m_Entries;
};

template <size_t N>
const char* GetName(const char* const (&names)[N], uint32_t index)
{
    return index < N ? names[index] : "<noninit>";
}

template <size_t N>
uint16_t GetArraySize(const ArrayEntry (&arrays)[N], uint32_t index)
{
    for (const ArrayEntry& array : arrays)
        if (array.first == index)
            return array.size;
    return 1;
}
} // namespace

bool BuiltinShaderParamNames::FindPerDrawMatrix(const char* name, uint32_t* index)
{
    static const NameTable table = NameTable(kPerDrawMatrixNames).AddAliases(kPerDrawMatrixAliases).Sort();
    return table.Find(name, index);
}

const char* BuiltinShaderParamNames::GetPerDrawMatrixName(uint32_t index)
{
    return GetName(kPerDrawMatrixNames, index);
}

bool BuiltinShaderParamNames::FindVector(const char* name, uint32_t* index)
{
    static const NameTable table = NameTable(kVectorNames).AddAliases(kVectorAliases).AddArrays(kVectorArrays).Sort();
    return table.Find(name, index);
}

const char* BuiltinShaderParamNames::GetVectorName(uint32_t index)
{
    return GetName(kVectorNames, index);
}

bool BuiltinShaderParamNames::FindMatrix(const char* name, uint32_t* index)
{
    static const NameTable table = NameTable(kMatrixNames).AddAliases(kMatrixAliases).AddArrays(kMatrixArrays).Sort();
    return table.Find(name, index);
}

const char* BuiltinShaderParamNames::GetMatrixName(uint32_t index)
{
    return GetName(kMatrixNames, index);
}

bool BuiltinShaderParamNames::FindTexEnv(const char* name, uint32_t* index)
{
    static const NameTable table = NameTable(kTexEnvNames).Sort();
    return table.Find(name, index);
}

const char* BuiltinShaderParamNames::GetTexEnvName(uint32_t index)
{
    return GetName(kTexEnvNames, index);
}

uint16_t BuiltinShaderParamNames::GetVectorArraySize(uint32_t index)
{
    return GetArraySize(kVectorArrays, index);
}

uint16_t BuiltinShaderParamNames::GetMatrixArraySize(uint32_t index)
{
    return GetArraySize(kMatrixArrays, index);
}
