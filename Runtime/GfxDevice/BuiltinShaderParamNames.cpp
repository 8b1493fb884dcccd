/*
 * Translates between the names of built-in shader parameters and their indices, separately for
 * per-draw matrices, vectors, matrices and textures. Lists from macros give the main names by
 * index; for the other direction they are merged with aliases and array names into a sorted table,
 * which is built at the first search and then only read. Several names can thus lead to one index,
 * while an index leads back to its main name alone. Array sizes are kept apart, in arrays computed
 * at compile time.
 */
#include "Runtime/GfxDevice/BuiltinShaderParamNames.h"

#include "Runtime/GfxDevice/BuiltinShaderParams.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <iterator>
#include <vector>

namespace
{
// Drops the index and keeps the name, so the position in the list becomes the index. The macros
// must therefore list their parameters in order and without gaps.
#define PARAM_NAME(index, name) name,
constexpr const char* kPerDrawMatrixNames[] = {BUILTIN_PER_DRAW_MATRICES(PARAM_NAME)};
constexpr const char* kVectorNames[] = {BUILTIN_SHADER_VECTORS(PARAM_NAME)};
constexpr const char* kMatrixNames[] = {BUILTIN_SHADER_MATRICES(PARAM_NAME)};
constexpr const char* kTexEnvNames[] = {BUILTIN_SHADER_TEX_ENVS(PARAM_NAME)};
#undef PARAM_NAME

struct NameEntry
{
    // The text isn't copied; the entries here point to string literals, which live as long as the
    // program.
    const char* name;
    uint32_t index;
};

// Older names.
constexpr NameEntry kPerDrawMatrixAliases[] = {{"_Object2World", kShaderPerDrawObjectToWorld},
                                               {"_World2Object", kShaderPerDrawWorldToObject}};
// An alias is found like a main name but never returned: GetVectorName answers with the name from
// the macro list.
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
// A name without a number stands for the first of its row, so "_World2Shadow" and "_World2Shadow0"
// give the same index.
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
    // The name leads to the first parameter. The size covers those that follow it directly, so an
    // array of 4 that starts at index 10 reaches to 13.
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
        // The position in the list is the index, as with the macro lists above.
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
        // The size isn't kept in the table; callers get it from ListArraySizes through the index.
        for (const ArrayEntry& array : arrays)
            m_Entries.push_back({array.name, array.first});
        return *this;
    }

    NameTable& Sort()
    {
        // Must run after the last names are added and before Find, whose binary search relies on
        // this order. Names should be unique, as the sort doesn't keep the order of equal ones and
        // either could be found.
        std::sort(m_Entries.begin(), m_Entries.end(),
                  [](const NameEntry& a, const NameEntry& b) { return strcmp(a.name, b.name) < 0; });
        return *this;
    }

    // The index may be null if the caller just wants to know whether the name exists. It is left
    // untouched when the name isn't found.
    bool Find(const char* name, uint32_t* index) const
    {
        // Finds the first entry that isn't less than the name, which can be a different one, such
        // as a longer name with the same beginning. Hence the comparison that follows.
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
    // An index past the end gives a placeholder rather than null, so the result can be printed as
    // it is.
    return index < N ? names[index] : "<noninit>";
}

/// For each parameter how many there are from it on: 1 for those that are no array.
template <size_t kCount, size_t N>
constexpr std::array<uint16_t, kCount> ListArraySizes(const ArrayEntry (&arrays)[N])
{
    std::array<uint16_t, kCount> sizes;
    sizes.fill(1);
    // Only the first parameter of an array gets the size. For "_ShadowOffsets" that is 4 at its
    // first index, while the three after it keep 1.
    for (const ArrayEntry& array : arrays)
        sizes[array.first] = array.size;
    return sizes;
}
} // namespace

bool BuiltinShaderParamNames::FindPerDrawMatrix(const char* name, uint32_t* index)
{
    // Built once, at the first call; C++ makes sure that threads arriving at the same time wait
    // for it. AddAliases and Sort return the table itself, and the result is copied from it.
    static const NameTable table = NameTable(kPerDrawMatrixNames).AddAliases(kPerDrawMatrixAliases).Sort();
    return table.Find(name, index);
}

const char* BuiltinShaderParamNames::GetPerDrawMatrixName(uint32_t index)
{
    return GetName(kPerDrawMatrixNames, index);
}

bool BuiltinShaderParamNames::FindVector(const char* name, uint32_t* index)
{
    // Array names are added as well, so "quarn_LightColor" gives the index of the first light
    // colour, and GetVectorArraySize then gives 8 for it.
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
    // Computed by the compiler, so an array that started outside the range would fail to compile.
    static constexpr auto kSizes = ListArraySizes<kShaderVecCount>(kVectorArrays);
    // The index isn't checked, unlike in GetVectorName: it must be below kShaderVecCount, which
    // holds for one that FindVector has returned.
    return kSizes[index];
}

uint16_t BuiltinShaderParamNames::GetMatrixArraySize(uint32_t index)
{
    static constexpr auto kSizes = ListArraySizes<kShaderMatCount>(kMatrixArrays);
    // Here too the index must be in range, below kShaderMatCount.
    return kSizes[index];
}
