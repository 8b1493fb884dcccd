#pragma once

#include "Modules/VFX/Data/VisualEffectInfo.h"

/// A run of words that goes from a record of one layout to one of another. A list of them is made once.
struct VFXRemapRun
{
    bool operator==(const VFXRemapRun&) const = default;

    uint32_t count;
    uint32_t source; ///< where the words begin in the record, as in `destination`
    uint32_t destination;
};
using VFXRemapper = dynamic_array<VFXRemapRun>;

/// Moves words from a record into the layout of a buffer for the graphics card.
struct VFXGPURemapper
{
    struct Run
    {
        uint32_t source;
        VFXLayoutOffset destination;
        uint32_t count;
    };
    dynamic_array<Run> runs;
    uint32_t last = 0; ///< the run that lies behind all others in the destination
};

/// Records of named values in the CPU's memory: attributes of events, and what spawners write. Each has the same number
/// of words. A batch has one buffer for all of its effects, with as many records for each as the asset says:
///
///     buffer.Initialize(desc, false, desc.capacity * batch.GetCapacity());
///     buffer.GetRecord(slot)[0] = ...;
///
/// Several threads may use the records of different effects.
class VFXCPUBuffer
{
public:
    struct Attribute
    {
        FastPropertyName name;
        uint32_t offset : 24; ///< in words
        uint32_t type : 8;
    };
    static_assert(sizeof(Attribute) == 8);

    explicit VFXCPUBuffer(MemLabelId label = kMemDynamicArray) : m_Data(label), m_Attributes(label) {}

    /// Makes `capacity` records, or with 0 as many as one effect has. Without initial data all of them are zero.
    void Initialize(const VFXCPUBufferDesc& desc, bool copyInitialData, uint32_t capacity = 0);
    /// Copies a record with the other buffer's layout. Without a record, it writes zeros.
    void InitializeFromRecord(const VFXCPUBuffer& layout, const uint32_t* record);
    void Release();

    void CopyElements(uint32_t first, uint32_t count, const uint32_t* words);
    void ZeroElements(uint32_t first, uint32_t count);
    /// Resets all records of an effect. Values that the initial data lack become zero.
    void ResetInstance(uint32_t instance, const dynamic_array<uint32_t>& initialData);

    /// Finds the first attribute with the name. Returns null when there is none.
    const Attribute* FindAttribute(FastPropertyName name) const;
    const dynamic_array<Attribute>& GetAttributes() const { return m_Attributes; }

    uint32_t GetStride() const { return m_Stride; }
    uint32_t GetCapacity() const { return m_Capacity; }
    const dynamic_array<uint32_t>& GetWords() const { return m_Data; }

    /// A record of an effect. Null when there is no such record.
    uint32_t* GetRecord(uint32_t instance, uint32_t element = 0);
    const uint32_t* GetRecord(uint32_t instance, uint32_t element = 0) const
    {
        return const_cast<VFXCPUBuffer*>(this)->GetRecord(instance, element);
    }

    /// Finds the runs between two layouts. Values go by their names; those that only one side has are left out.
    static void BuildRemapper(VFXRemapper& remapper, const VFXCPUBuffer& source, const VFXCPUBuffer& destination);
    /// Copies an effect's record into another one of the same effect.
    static void ApplyRemapper(const VFXRemapper& remapper, const VFXCPUBuffer& source, VFXCPUBuffer& destination,
                              uint32_t sourceElement, uint32_t destinationElement, uint32_t instance);
    static void ApplyRemapper(const VFXRemapper& remapper, const uint32_t* source, VFXCPUBuffer& destination,
                              uint32_t destinationElement, uint32_t instance);
    /// Writes record `element` of `capacity` into the image of a buffer for the graphics card, which has `size` words.
    static void ApplyRemapper(const VFXGPURemapper& remapper, const uint32_t* source, uint32_t* destination,
                              uint32_t size, uint32_t element, uint32_t capacity);

private:
    uint32_t m_Stride = 0;
    uint32_t m_Capacity = 0;
    uint32_t m_LayoutCapacity = 0; // of one effect
    dynamic_array<uint32_t> m_Data;
    dynamic_array<Attribute> m_Attributes;
};

void BuildGPULayoutRemapper(VFXGPURemapper& remapper, const dynamic_array<VFXLayoutElementDesc>& source,
                            const dynamic_array<VFXLayoutElementDesc>& destination);
void BuildGPULayoutRemapper(VFXGPURemapper& remapper, const VFXCPUBuffer& source,
                            const dynamic_array<VFXLayoutElementDesc>& destination);
/// The number of words that the image needs, up to record `element` of `capacity`.
uint32_t GetRemappedLayoutSize(const VFXGPURemapper& remapper, uint32_t element, uint32_t capacity);
