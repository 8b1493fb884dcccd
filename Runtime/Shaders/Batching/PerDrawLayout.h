#pragma once

#include "Runtime/GfxDevice/FastPropertyName.h"

#include <cstdint>
#include <span>

/// The constants of the object that is drawn, in groups that are filled together.
enum PerDrawGroup : uint32_t
{
    kPerDrawTransform,
    kPerDrawRenderingLayer,
    kPerDrawLightmaps,
    kPerDrawLightProbe,
    kPerDrawProbeVolume,
    kPerDrawProbeOcclusion,
    kPerDrawMotion,
    kPerDrawReflection0,
    kPerDrawReflection1,
    kPerDrawLights,
    kPerDrawReflectionBox0,
    kPerDrawReflectionBox1,
    kPerDrawBounds,
    kPerDrawGroupCount
};

struct PerDrawProperty
{
    FastPropertyName name;
    PerDrawGroup group;
    uint32_t vectorCount;
    bool mayBeHalf; ///< shaders may have it in numbers of 16 bits
};

/// All properties, group by group.
std::span<const PerDrawProperty> GetPerDrawProperties();
/// Returns null for other properties.
const PerDrawProperty* FindPerDrawProperty(FastPropertyName name);
inline bool IsBuiltinPerDrawProperty(FastPropertyName name)
{
    return FindPerDrawProperty(name) != nullptr;
}

/// Where the groups lie in a shader's constant buffer "QuarnPerDraw". The properties of a group follow each other.
struct PerDrawLayout
{
    struct Group
    {
        int32_t offset = -1; ///< -1: the shader doesn't have it
        int32_t size = 0;
    };

    bool Has(PerDrawGroup group) const { return groups[group].offset >= 0; }
    /// A bit for each group that the shader has.
    uint32_t GetGroupMask() const;
    /// How much of the buffer these groups take, from its start.
    uint32_t GetRequiredSize(uint32_t groupMask) const;

    int32_t size = -1; ///< of the whole buffer; -1: there is none
    Group groups[kPerDrawGroupCount];
    bool usesHalf = false; ///< what may be half is half
};
