#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/FastPropertyName.h"

/// A property that the engine itself sets for each instance of a mesh.
struct BuiltinInstancedProperty
{
    FastPropertyName name;
    FastPropertyName arrayName; ///< where shaders read one value for each instance
    uint16_t kind;              ///< the low byte: how many components. Bit 8: of sprites and light probes.
    uint16_t groupCount;        ///< if a group begins here, how many properties it has
    const char* type;
};
enum BuiltinInstancedPropertyIndex : uint32_t
{
    kInstancedRenderingLayer,
    kInstancedLODFade,
    kInstancedSpriteFlip,
    kInstancedSpriteColor,
    kInstancedSHAr, ///< the first of the seven vectors of a light probe
    kInstancedSHBr = 7,
    kInstancedSHC = 10,
    kInstancedProbesOcclusion,
    kInstancedLightmapST,
    kInstancedDynamicLightmapST,
    kInstancedObjectToWorld,
    kInstancedWorldToObject,
    kInstancedRendererBoundsMin,
    kInstancedRendererBoundsMax,
    kInstancedPrevObjectToWorld,
    kInstancedPrevWorldToObject,
    kBuiltinInstancedPropertyCount
};
const BuiltinInstancedProperty& GetBuiltinInstancedProperty(uint32_t index);

/// Where the properties of each instance lie, when many instances of a mesh are drawn at once: in which stream, and
/// where in the stream's record.
class InstancedAttributeLayout
{
public:
    static constexpr uint8_t kNotBuiltin = 255;

    enum Format : uint8_t
    {
        kFloat32 = 0,
        kFloat16 = 1,
        kInt32 = 2,
        kFormatMask = 0xF,

        kSingleFloat = 0x00,
        kSingleInteger = 0x10,
        kVector = 0x20,
        kMatrix = 0x30
    };

    struct Entry
    {
        Format GetFormat() const { return Format(format & kFormatMask); }
        uint32_t GetPropertyType() const { return format >> 4; } ///< the ShaderPropertyType that holds its values

        FastPropertyName name;
        uint8_t stream;
        uint8_t builtinIndex; ///< or kNotBuiltin
        uint8_t format;       ///< what the elements are, and their shape
        uint8_t dimension;    ///< how many there are
        uint16_t offset;
        uint16_t size; ///< in bytes, from one instance's value to the next one's
    };
    static_assert(sizeof(Entry) == 12);

    /// Returns null when the place is taken, or shaders have no such type for instances. A size of 0 is worked out.
    const Entry* Add(FastPropertyName name, uint8_t stream, uint32_t componentType, uint8_t rows, uint8_t columns,
                     uint16_t size, uint16_t offset);

    void Clear();
    /// Finds the groups that lie together, and so can be written at once.
    void MarkContiguousGroups();
    uint32_t GetGroupMask() const { return m_GroupMask; } ///< by the built-in properties that begin them
    /// How many entries the group has that begins with this one. 1 when no group does.
    uint32_t GetGroupSize(uint32_t first) const;

    /// Appends the source's entries of one stream, as those of stream 0.
    void ExtractStream(const InstancedAttributeLayout& source, uint8_t stream);

    uint32_t Hash() const;
    const dynamic_array<Entry>& GetEntries() const { return m_Entries; }

private:
    dynamic_array<Entry> m_Entries; // by stream and offset
    uint32_t m_GroupMask = 0;
};
