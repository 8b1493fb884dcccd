/*
 * Keeps records of named values as one flat array of words, and moves records between layouts. The
 * words per record (m_Stride) and the records per effect (m_LayoutCapacity) tell GetRecord() and
 * ResetInstance() where an effect's words begin. Moving takes two steps: a builder matches
 * attributes by name and stores runs of words, then ApplyRemapper() copies these runs without
 * looking at names again. So a remapper fits just the two layouts from which it was built. One
 * kind writes into another VFXCPUBuffer, the other into an image where places also depend on the
 * number of records.
 */
#include "Modules/VFX/Data/VFXCPUBuffer.h"

#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <cstring>

void VFXCPUBuffer::Initialize(const VFXCPUBufferDesc& desc, bool copyInitialData, uint32_t capacity)
{
    Release();
    m_Attributes.reserve(desc.layout.size());
    for (const VFXLayoutElementDesc& element : desc.layout)
        m_Attributes.push_back({element.name, element.offset.element, uint32_t(element.type)});
    m_Stride = desc.stride;
    m_LayoutCapacity = desc.capacity;
    // The buffer may hold several effects: desc.capacity 2 with `capacity` 8 gives room for four.
    // m_LayoutCapacity stays 2, as GetRecord() steps by it from one effect to the next.
    m_Capacity = capacity ? capacity : desc.capacity;
    m_Data.resize(size_t(m_Capacity) * m_Stride);
    // Initial data goes to the front of the buffer, cut to what fits. It isn't repeated for
    // further effects; ResetInstance() writes the records of a given one.
    if (copyInitialData)
        std::copy_n(desc.initialData.data.data(), std::min(desc.initialData.data.size(), m_Data.size()), m_Data.data());
}

void VFXCPUBuffer::InitializeFromRecord(const VFXCPUBuffer& layout, const uint32_t* record)
{
    m_Attributes = layout.m_Attributes;
    m_Stride = layout.m_Stride;
    // One effect with one record, whatever the capacity of `layout`.
    m_Capacity = m_LayoutCapacity = 1;
    m_Data.resize(m_Stride);
    if (record)
        CopyElements(0, 1, record);
}

void VFXCPUBuffer::Release()
{
    // With a capacity of zero, GetRecord() returns null until the buffer is set up again.
    m_Stride = m_Capacity = m_LayoutCapacity = 0;
    m_Data.clear_dealloc();
    m_Attributes.clear_dealloc();
}

// `first` counts from the start of the buffer, not of an effect. The range isn't checked here, so
// it must lie within m_Capacity, and `words` must hold `count` whole records.
void VFXCPUBuffer::CopyElements(uint32_t first, uint32_t count, const uint32_t* words)
{
    std::copy_n(words, size_t(count) * m_Stride, m_Data.data() + size_t(first) * m_Stride);
}

void VFXCPUBuffer::ZeroElements(uint32_t first, uint32_t count)
{
    std::fill_n(m_Data.data() + size_t(first) * m_Stride, size_t(count) * m_Stride, 0);
}

void VFXCPUBuffer::ResetInstance(uint32_t instance, const dynamic_array<uint32_t>& initialData)
{
    // With two records per effect and a stride of 3, an effect has 6 words and instance 2 begins
    // at word 12. Given 4 initial words, 12 to 15 are copied and 16 and 17 become zero.
    const size_t size = size_t(m_LayoutCapacity) * m_Stride;
    uint32_t* const words = m_Data.data() + instance * size;
    const size_t given = std::min(initialData.size(), size);
    std::copy_n(initialData.data(), given, words);
    std::fill(words + given, words + size, 0);
}

const VFXCPUBuffer::Attribute* VFXCPUBuffer::FindAttribute(FastPropertyName name) const
{
    for (const Attribute& attribute : m_Attributes)
        if (attribute.name == name)
            return &attribute;
    return nullptr;
}

uint32_t* VFXCPUBuffer::GetRecord(uint32_t instance, uint32_t element)
{
    // Two records per effect, instance 3 and element 1 give record 7. The product has 64 bits, so
    // that a large instance can't wrap around to a valid record. The test below is against the
    // whole buffer, so `element` must be less than m_LayoutCapacity to stay within the effect.
    const uint64_t index = uint64_t(instance) * m_LayoutCapacity + element;
    return index < m_Capacity && m_Stride != 0 ? m_Data.data() + index * m_Stride : nullptr;
}

// --- From one layout to another ---

void VFXCPUBuffer::BuildRemapper(VFXRemapper& remapper, const VFXCPUBuffer& source, const VFXCPUBuffer& destination)
{
    dynamic_array<Attribute> attributes(destination.m_Attributes, kMemTempAlloc);
    // Neighbours in the destination must follow each other for runs to be joined below. The sort
    // works on a copy, because the order of the buffer's own attributes decides which one
    // FindAttribute() returns first.
    std::stable_sort(attributes.begin(), attributes.end(),
                     [](const Attribute& a, const Attribute& b) { return a.offset < b.offset; });
    remapper.clear();
    for (const Attribute& attribute : attributes)
    {
        const Attribute* found = source.FindAttribute(attribute.name);
        if (!found)
            continue;
        // Types may differ: then no more words are copied than both have.
        const uint32_t count = std::min(GetVFXValueTypeSize(found->type), GetVFXValueTypeSize(attribute.type));
        // A value joins the last run if it continues it on both sides. Three words from 4 to 0,
        // then one word from 7 to 3, become a single run of four words from 4 to 0.
        if (!remapper.empty() && remapper.back().source + remapper.back().count == found->offset &&
            remapper.back().destination + remapper.back().count == attribute.offset)
            remapper.back().count += count;
        else
            remapper.push_back({count, found->offset, attribute.offset});
    }
}

void VFXCPUBuffer::ApplyRemapper(const VFXRemapper& remapper, const VFXCPUBuffer& source, VFXCPUBuffer& destination,
                                 uint32_t sourceElement, uint32_t destinationElement, uint32_t instance)
{
    // A missing source record is skipped silently, whereas a missing destination record is logged
    // by the overload below.
    if (const uint32_t* record = source.GetRecord(instance, sourceElement))
        ApplyRemapper(remapper, record, destination, destinationElement, instance);
}

void VFXCPUBuffer::ApplyRemapper(const VFXRemapper& remapper, const uint32_t* source, VFXCPUBuffer& destination,
                                 uint32_t destinationElement, uint32_t instance)
{
    uint32_t* const record = destination.GetRecord(instance, destinationElement);
    for (const VFXRemapRun& run : remapper)
    {
        // Tested per run, so runs before the failing one are already copied. An empty remapper
        // logs nothing, even without a record.
        if (!record || run.count + run.destination > destination.m_Stride)
        {
            LogError("VFXCPUBuffer::ApplyRemapper failed");
            return;
        }
        std::copy_n(source + run.source, run.count, record + run.destination);
    }
}

namespace
{
/// The places of attributes in a record: of a buffer, and of a description.
const VFXCPUBuffer::Attribute* Find(const VFXCPUBuffer& source, FastPropertyName name, uint32_t& offset, uint32_t& type)
{
    const VFXCPUBuffer::Attribute* attribute = source.FindAttribute(name);
    if (attribute)
    {
        offset = attribute->offset;
        type = attribute->type;
    }
    return attribute;
}
const VFXLayoutElementDesc* Find(const dynamic_array<VFXLayoutElementDesc>& source, FastPropertyName name,
                                 uint32_t& offset, uint32_t& type)
{
    for (const VFXLayoutElementDesc& element : source)
        if (element.name == name)
        {
            // The source is read as a single record, so its bucket and structure play no part.
            offset = element.offset.element;
            type = uint32_t(element.type);
            return &element;
        }
    return nullptr;
}

template <class Source>
void BuildRemapper(VFXGPURemapper& remapper, const Source& source,
                   const dynamic_array<VFXLayoutElementDesc>& destination)
{
    remapper.runs.clear();
    remapper.last = 0;
    for (const VFXLayoutElementDesc& element : destination)
    {
        uint32_t offset, type;
        if (!Find(source, element.name, offset, type))
            continue;
        const uint32_t count = std::min(GetVFXValueTypeSize(type), GetVFXValueTypeSize(uint32_t(element.type)));
        remapper.runs.push_back({offset, element.offset, count});
        // Looked up after push_back(), which may move the runs. The first run is compared with
        // itself, which leaves `last` at 0.
        const VFXLayoutOffset& last = remapper.runs[remapper.last].destination;
        if (std::pair(element.offset.bucket, element.offset.element) > std::pair(last.bucket, last.element))
            remapper.last = uint32_t(remapper.runs.size() - 1);
    }
}

uint64_t GetPlace(const VFXLayoutOffset& offset, uint32_t element, uint32_t capacity)
{
    // A bucket begins after the space that the ones before it take for all `capacity` records.
    // Bucket 4, structure 2 and word 1 put record 3 of 10 at 40 + 6 + 1 = 47.
    return uint64_t(offset.bucket) * capacity + uint64_t(offset.structure) * element + offset.element;
}
} // namespace

void BuildGPULayoutRemapper(VFXGPURemapper& remapper, const dynamic_array<VFXLayoutElementDesc>& source,
                            const dynamic_array<VFXLayoutElementDesc>& destination)
{
    BuildRemapper(remapper, source, destination);
}

void BuildGPULayoutRemapper(VFXGPURemapper& remapper, const VFXCPUBuffer& source,
                            const dynamic_array<VFXLayoutElementDesc>& destination)
{
    BuildRemapper(remapper, source, destination);
}

void VFXCPUBuffer::ApplyRemapper(const VFXGPURemapper& remapper, const uint32_t* source, uint32_t* destination,
                                 uint32_t size, uint32_t element, uint32_t capacity)
{
    for (const VFXGPURemapper::Run& run : remapper.runs)
    {
        const uint64_t place = GetPlace(run.destination, element, capacity);
        if (place + run.count > size)
        {
            LogError("VFXCPUBuffer::ApplyRemapper failed");
            return;
        }
        std::copy_n(source + run.source, run.count, destination + place);
    }
}

uint32_t GetRemappedLayoutSize(const VFXGPURemapper& remapper, uint32_t element, uint32_t capacity)
{
    if (remapper.runs.empty())
        return 0;
    const VFXGPURemapper::Run& last = remapper.runs[remapper.last];
    // Sizes 1 and 2 align to themselves, larger ones to 4. A last value of three words at place 8
    // ends at 11, which is rounded up to 12.
    const uint64_t alignment = last.count < 3 ? std::max(last.count, 1U) : 4;
    const uint64_t size = GetPlace(last.destination, element, capacity) + last.count;
    // Bounded before the cast, so that a huge size isn't cut down to its low 32 bits.
    return uint32_t(std::min<uint64_t>(RoundUp(size, alignment), kVFXNoIndex));
}
