/*
 * Keeps a sorted list of where each per-instance property lies in its stream, and finds runs of
 * built-in properties that can be written in one go. Add recognizes built-in properties by their
 * array name and inserts each entry by stream and offset. MarkContiguousGroups then compares the
 * entries with the table of built-in properties and records the complete groups in m_GroupMask.
 * Add does not update that mask, so mark the groups again after adding. ExtractStream copies one
 * stream with its marks into another layout.
 */
#include "Runtime/GfxDevice/InstancedAttributeLayout.h"

#include "Runtime/Core/Hash.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"

#include <algorithm>
#include <iterator>
#include <tuple>

namespace
{
// The array name is the plain name with "Array" added. Names that already end that way use
// ARRAY_PROPERTY, which takes the same name for both.
#define PROPERTY(name, kind, group, type)                                                                              \
    {                                                                                                                  \
        FastPropertyName(name), FastPropertyName(name "Array"), kind, group, type                                      \
    }
#define ARRAY_PROPERTY(name, kind, group, type)                                                                        \
    {                                                                                                                  \
        FastPropertyName(name), FastPropertyName(name), kind, group, type                                              \
    }
// clang-format off
BuiltinInstancedProperty s_BuiltinProperties[] = {
    PROPERTY("quarn_RenderingLayer", 1, 0, "float"),
    PROPERTY("quarn_LODFade", 2, 0, "float2"),
    ARRAY_PROPERTY("quarn_SpriteFlipArray", 258, 2, "float2"),
    ARRAY_PROPERTY("quarn_SpriteRendererColorArray", 260, 0, "float4"),
    PROPERTY("quarn_SHAr", 260, 3, "float4"),
    PROPERTY("quarn_SHAg", 260, 0, "float4"),
    PROPERTY("quarn_SHAb", 260, 0, "float4"),
    PROPERTY("quarn_SHBr", 260, 4, "float4"),
    PROPERTY("quarn_SHBg", 260, 0, "float4"),
    PROPERTY("quarn_SHBb", 260, 0, "float4"),
    PROPERTY("quarn_SHC", 260, 0, "float4"),
    PROPERTY("quarn_ProbesOcclusion", 260, 0, "float4"),
    PROPERTY("quarn_LightmapST", 4, 2, "float4"),
    PROPERTY("quarn_DynamicLightmapST", 4, 0, "float4"),
    ARRAY_PROPERTY("quarn_ObjectToWorldArray", 16, 2, "float4x4"),
    ARRAY_PROPERTY("quarn_WorldToObjectArray", 16, 0, "float4x4"),
    PROPERTY("quarn_RendererBounds_Min", 4, 0, "float4"),
    PROPERTY("quarn_RendererBounds_Max", 4, 0, "float4"),
    ARRAY_PROPERTY("quarn_PrevObjectToWorldArray", 16, 2, "float4x4"),
    ARRAY_PROPERTY("quarn_PrevWorldToObjectArray", 16, 0, "float4x4"),
};
// clang-format on
#undef PROPERTY
#undef ARRAY_PROPERTY
// This checks only the number of rows. Their order must also follow BuiltinInstancedPropertyIndex,
// since the index is used for both, and the members of a group must stand together right after its
// first one.
static_assert(std::size(s_BuiltinProperties) == kBuiltinInstancedPropertyCount);

uint16_t GetElementSize(uint8_t format)
{
    // The shape in the upper bits is masked out, so this works before and after Add has set it.
    return (format & InstancedAttributeLayout::kFormatMask) == InstancedAttributeLayout::kFloat16 ? 2 : 4;
}
} // namespace

const BuiltinInstancedProperty& GetBuiltinInstancedProperty(uint32_t index)
{
    return s_BuiltinProperties[index];
}

const InstancedAttributeLayout::Entry* InstancedAttributeLayout::Add(FastPropertyName name, uint8_t stream,
                                                                     uint32_t componentType, uint8_t rows,
                                                                     uint8_t columns, uint16_t size, uint16_t offset)
{
    Entry entry = {name, stream, kNotBuiltin, 0, uint8_t(rows * columns), offset, size};
    switch (componentType)
    {
    case GpuProgramParameters::kShaderParamFloat:
        entry.format = kFloat32;
        break;
    case GpuProgramParameters::kShaderParamInt:
    case GpuProgramParameters::kShaderParamUInt:
        entry.format = kInt32;
        break;
    case GpuProgramParameters::kShaderParamHalf:
        entry.format = kFloat16;
        break;
    default:
        return nullptr;
    }
    // Four half values in one row take 2 * 4 = 8 bytes; a 4 by 4 float matrix takes 4 * 16 = 64.
    if (size == 0)
        entry.size = GetElementSize(entry.format) * entry.dimension;
    // The shape goes into the upper four bits, which GetPropertyType reads. A single float needs
    // no bits, as its shape is 0. The comparison with kInt32 works because no shape has been set
    // yet.
    if (rows >= 2)
        entry.format |= kMatrix;
    else if (columns >= 2)
        entry.format |= kVector;
    else if (entry.format == kInt32)
        entry.format |= kSingleInteger;

    for (uint32_t i = 0; i < kBuiltinInstancedPropertyCount; ++i)
    {
        if (s_BuiltinProperties[i].arrayName != name)
            continue;
        entry.builtinIndex = uint8_t(i);
        // Shaders declare the array, but the entry keeps the plain name, under which the value is
        // set.
        entry.name = s_BuiltinProperties[i].name;
    }

    const auto getPlace = [](const Entry& e) { return std::tuple(e.stream, e.offset); };
    Entry* place = std::lower_bound(m_Entries.begin(), m_Entries.end(), entry,
                                    [&](const Entry& a, const Entry& b) { return getPlace(a) < getPlace(b); });
    // Two entries can't begin at the same offset of one stream. The order matters to GetGroupSize,
    // which expects the members of a group to be neighbours.
    if (place != m_Entries.end() && getPlace(*place) == getPlace(entry))
        return nullptr;
    // The pointer leads into the array, so a later Add can make it invalid.
    return m_Entries.insert(place, entry);
}

void InstancedAttributeLayout::Clear()
{
    m_Entries.clear();
    m_GroupMask = 0;
}

uint32_t InstancedAttributeLayout::GetGroupSize(uint32_t first) const
{
    const Entry& leader = m_Entries[first];
    const uint32_t size = leader.builtinIndex == kNotBuiltin ? 0 : s_BuiltinProperties[leader.builtinIndex].groupCount;
    if (size == 0 || first + size > m_Entries.size())
        return 1;
    uint32_t offset = leader.offset;
    for (uint32_t i = 0; i < size; ++i)
    {
        const Entry& entry = m_Entries[first + i];
        const uint32_t builtin = leader.builtinIndex + i;
        const uint32_t dimension = s_BuiltinProperties[builtin].kind & 0xFF;
        // One mismatch breaks up the whole group. With 32-bit floats and quarn_SHBr at offset 48,
        // the next three must lie at 64, 80 and 96 in the same stream, with the same format and
        // size; then the result is 4.
        if (entry.builtinIndex != builtin || entry.dimension != dimension || entry.stream != leader.stream ||
            entry.format != leader.format || entry.size != leader.size || entry.offset != offset)
            return 1;
        offset += GetElementSize(entry.format) * dimension;
    }
    return size;
}

void InstancedAttributeLayout::MarkContiguousGroups()
{
    m_GroupMask = 0;
    // Steps over a whole group at once, so its later members are not taken for leaders. Matrices
    // that begin with quarn_ObjectToWorldArray, index 14, set bit 14.
    for (uint32_t i = 0, size; i < m_Entries.size(); i += size)
        if ((size = GetGroupSize(i)) > 1)
            m_GroupMask |= 1U << m_Entries[i].builtinIndex;
}

void InstancedAttributeLayout::ExtractStream(const InstancedAttributeLayout& source, uint8_t stream)
{
    // The source must be another layout, because adding to the list while walking through it could
    // move it.
    for (const Entry& entry : source.m_Entries)
    {
        if (entry.stream != stream)
            continue;
        m_Entries.push_back(entry);
        m_Entries.back().stream = 0;
        // A group never spans two streams, so its mark still holds in the copy.
        if (entry.builtinIndex != kNotBuiltin)
            m_GroupMask |= source.m_GroupMask & 1U << entry.builtinIndex;
    }
}

uint32_t InstancedAttributeLayout::Hash() const
{
    // Hashes raw bytes, so Entry must not get padding, whose content is undefined. The group mask
    // is left out.
    return core::HashBytes(m_Entries.data(), m_Entries.size() * sizeof(Entry));
}
