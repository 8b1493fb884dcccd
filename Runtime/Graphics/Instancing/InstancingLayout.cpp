/*
 * Gathers the per-instance arrays that the programs of a pass declare into one attribute layout,
 * and works out from it how many instances a draw can have and how large its buffers are. Build
 * collects buffers and attributes from the stages, and the limit on instances shrinks as arrays
 * are found. The questions and sizes below are answered from that state, so they describe the
 * programs last built. A pass whose arrays leave the limit untouched counts as not instanced.
 */
#include "Runtime/Graphics/Instancing/InstancingLayout.h"

#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Shaders/Programs/ShaderSubProgram.h"

#include <algorithm>

using Parameters = GpuProgramParameters;
using Attribute = InstancedAttributeLayout::Entry;

namespace
{
uint32_t GetValueSize(const Attribute& attribute)
{
    // Bytes of one value, without the padding up to the next instance: four components take 8
    // bytes as kFloat16, otherwise 16.
    return attribute.dimension * (attribute.GetFormat() == InstancedAttributeLayout::kFloat16 ? 2 : 4);
}
} // namespace

// --- Building ---

void InstancingLayout::Reset()
{
    m_Material = nullptr;
    m_Buffers.clear();
    m_Attributes.Clear();
    m_HasVariableSize = false;
    m_MaxInstanceCount = kNotInstanced;
    m_BuiltinMask = 0;
}

// Compares the program pointers, not their contents. For a different set everything is rebuilt and
// the material is dropped, so SetMaterial has to come after Build. For the same set the material
// stays too.
void InstancingLayout::Build(const GpuProgramParameters* const (&programs)[kShaderTypeCount])
{
    if (std::equal(std::begin(programs), std::end(programs), m_Programs))
        return;
    Reset();
    std::copy(std::begin(programs), std::end(programs), m_Programs);
    m_Device = GetInstancingCapabilities();
    // Starts from what the device can do; AddBuffer then clears it as soon as one buffer doesn't
    // qualify.
    m_HasVariableSize = m_Device.hasVariableSize;
    for (const Parameters* program : m_Programs)
        for (uint32_t i = 0; program && i < program->m_ConstantBuffers.size(); ++i)
            if (program->m_ConstantBuffers[i].kind == Parameters::kConstantBufferPerInstance)
                AddBuffer(*program, i);
    if (!IsInstanced())
        return;
    m_Attributes.MarkContiguousGroups();
    // Needs the offsets of all attributes, so it can only run after the last buffer was added.
    if (m_HasVariableSize)
        LimitToBufferSize();
}

void InstancingLayout::Build(ShaderSubProgram* const (&variants)[kShaderTypeCount])
{
    const GpuProgramParameters* programs[kShaderTypeCount] = {};
    for (uint32_t stage = 0; stage < kShaderTypeCount; ++stage)
        if (variants[stage] && variants[stage]->GetGpuProgram())
            programs[stage] = variants[stage]->GetGpuProgram()->GetParameters();
    Build(programs);
}

void InstancingLayout::AddBuffer(const GpuProgramParameters& program, uint32_t constantBuffer)
{
    constexpr int32_t kLastOffset = UINT16_MAX;
    const Parameters::ConstantBufferParameter& buffer = program.m_ConstantBuffers[constantBuffer];
    if (!buffer.values.values.empty())
    {
        LogWarning("Instancing: CB '%s' has non-struct arrays. Ignoring.", buffer.name.GetName());
        return;
    }
    if (buffer.structs.empty())
        return;
    // One buffer with several arrays, or with an array of fixed length, makes the whole layout
    // fixed in size. Buffers that were left out above have no say.
    m_HasVariableSize &=
        buffer.structs.size() == 1 && buffer.structs[0].arraySize == InstancingCapabilities::kVariableArraySize;

    // Stages that declare the same buffer share a stream, so its data is written once. The same
    // name with another size becomes a stream of its own.
    const auto isSame = [&](const DeclaredBuffer& known)
    { return known.name == buffer.name && known.size == buffer.size; };
    const auto stream = uint8_t(std::find_if(m_Buffers.begin(), m_Buffers.end(), isSame) - m_Buffers.begin());
    if (stream == m_Buffers.size())
        m_Buffers.push_back({buffer.name, buffer.size});

    for (const Parameters::StructParameter& array : buffer.structs)
    {
        if (array.arraySize < 1)
        {
            LogWarning("Instancing: Ignore non-array property '%s' declared in CB '%s'.", array.name.GetName(),
                       buffer.name.GetName());
            continue;
        }
        // The shortest array decides: with arrays of 500 and 250 elements a draw has at most 250
        // instances. kNotInstanced is the largest uint32_t, so the first array replaces it.
        m_MaxInstanceCount = std::min(m_MaxInstanceCount, uint32_t(array.arraySize));
        for (const Parameters::StructMember& member : array.members)
        {
            // Added in 64 bits so that the sum can't overflow, and checked before offset and
            // stride are narrowed to 16 bits.
            const int64_t offset = int64_t(array.index) + member.index;
            if (offset < 0 || offset > kLastOffset || array.structSize <= 0 || array.structSize > kLastOffset)
                continue; // no buffer is that large
            const Attribute* added = m_Attributes.Add(member.name, stream, member.type, member.rows, member.cols,
                                                      uint16_t(array.structSize), uint16_t(offset));
            if (added && added->builtinIndex != InstancedAttributeLayout::kNotBuiltin)
                m_BuiltinMask |= 1U << added->builtinIndex;
        }
    }
}

/// Limits the instances to what fits buffers with one array each.
void InstancingLayout::LimitToBufferSize()
{
    // Replaces the minimum of the declared lengths, which doesn't bind arrays of variable size.
    m_MaxInstanceCount = m_Device.maxInstanceCount;
    for (const Attribute& attribute : m_Attributes.GetEntries())
    {
        // The inner minimum keeps the subtraction from wrapping when an attribute begins behind
        // the largest buffer. For 65536 bytes, an offset of 16 and a stride of 64, room is 65520
        // and 1023 instances fit.
        const uint32_t room = m_Device.maxBufferSize - std::min<uint32_t>(m_Device.maxBufferSize, attribute.offset);
        m_MaxInstanceCount = std::clamp(room / attribute.size, 1U, m_MaxInstanceCount);
    }
}

// --- Asking ---

bool InstancingLayout::IsShared(FastPropertyName name) const
{
    const auto hasValue = [name](const Parameters::ValueList& list)
    {
        return std::any_of(list.values.begin(), list.values.end(),
                           [name](const Parameters::ValueParameter& value) { return value.name == name; });
    };
    // Looks at values outside of constant buffers as well as at those in buffers that aren't per
    // instance.
    for (const Parameters* program : m_Programs)
    {
        if (!program)
            continue;
        if (hasValue(program->m_ValueParams))
            return true;
        for (const Parameters::ConstantBufferParameter& buffer : program->m_ConstantBuffers)
            if (buffer.kind != Parameters::kConstantBufferPerInstance && hasValue(buffer.values))
                return true;
    }
    return false;
}

// Numbers may be float on one side and int on the other; other types must match exactly. Arrays
// are refused, and so is a name that any program also reads as a shared value, even if instances
// have it too. An empty sheet passes.
bool InstancingLayout::IsPropertySheetCompatible(const ShaderPropertySheet& sheet) const
{
    constexpr ShaderPropertyType kTypes[] = {kShaderPropFloat, kShaderPropInt, kShaderPropVector, kShaderPropMatrix};
    const auto& attributes = m_Attributes.GetEntries();
    uint32_t valueCount = 0;
    for (const ShaderPropertyType type : kTypes)
    {
        const uint32_t count = sheet.GetPropertyCount(type);
        valueCount += count;
        for (uint32_t i = 0; i < count; ++i)
        {
            const ShaderProperty property = sheet.GetProperty(i, type);
            const Attribute* attribute =
                std::find_if(attributes.begin(), attributes.end(),
                             [&](const Attribute& entry) { return entry.name == property.name; });
            const auto isNumber = [](uint32_t t) { return t == kShaderPropFloat || t == kShaderPropInt; };
            const bool suits = attribute == attributes.end() || attribute->GetPropertyType() == type ||
                               (isNumber(type) && isNumber(attribute->GetPropertyType()));
            if (property.count != 1 || !suits || IsShared(property.name))
                return false;
        }
    }
    // The loop counts only the four types of kTypes, so anything else in the sheet makes the
    // totals differ.
    return valueCount == sheet.GetPropertyCount(); // no textures or buffers
}

InstancingLayout::VectorsPerInstance InstancingLayout::GetVectorsPerInstance() const
{
    constexpr uint32_t kLightProbeVectors = 7;
    VectorsPerInstance vectors;
    // Each part begins where the one before ends, and an absent part takes no room. With all of
    // them, occlusion is at 7, the lightmaps are at 8 and the count is 10; with lightmaps alone
    // they begin at 0 and the count is 2.
    vectors.probesOcclusion = HasLightProbes() ? kLightProbeVectors : 0;
    vectors.lightmaps = vectors.probesOcclusion + (HasBuiltin(kInstancedProbesOcclusion) ? 1 : 0);
    vectors.count = vectors.lightmaps + (HasLightmaps() ? 2 : 0);
    return vectors;
}

// --- Sizes ---

uint32_t InstancingLayout::GetDataSize(uint32_t buffer, uint32_t instanceCount) const
{
    uint32_t size = 0;
    // The last instance counts only up to the end of its value, not its full stride: offset 16,
    // stride 32 and a value of 16 bytes give 96 bytes for three instances. The count must be at
    // least 1, or the subtraction wraps.
    for (const Attribute& attribute : m_Attributes.GetEntries())
        if (attribute.stream == buffer)
            size = std::max(size, attribute.offset + attribute.size * (instanceCount - 1) + GetValueSize(attribute));
    return size;
}

// Where the device allocates in steps, the length grows by a constant factor until the instances
// fit, so that many counts share few lengths. The limit of the draw caps the last step, hence
// instanceCount must not exceed it.
uint32_t InstancingLayout::GetArraySize(uint32_t instanceCount) const
{
    if (!m_Device.isAllocatedInSteps)
        return instanceCount;
    uint32_t size = InstancingCapabilities::kShortestArray;
    while (size < instanceCount)
        size *= InstancingCapabilities::kArrayGrowth;
    return std::min(m_MaxInstanceCount, size);
}

InstancingLayout::Buffer InstancingLayout::GetBuffer(uint32_t index, uint32_t instanceCount) const
{
    const DeclaredBuffer& declared = m_Buffers[index];
    // With a fixed size the whole declared buffer is bound, however few instances are written.
    Buffer buffer = {declared.name, declared.size, GetDataSize(index, instanceCount), declared.size};
    if (!m_HasVariableSize)
        return buffer;
    // Without exact sizes, what is bound covers the stepped array length and is rounded up, so it
    // can be larger than the data written.
    buffer.boundSize = m_Device.hasExactSizes ? buffer.dataSize
                                              : RoundUp(GetDataSize(index, GetArraySize(instanceCount)),
                                                        InstancingCapabilities::kSizeStep);
    return buffer;
}
