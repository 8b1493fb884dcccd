/*
 * Turns the stored code of a variant into a GPU program when it is first needed, and keeps one
 * program however many threads ask. EnsureGpuProgram gets the code through ReadCode, from memory
 * or from the owner's blobs, describes the variant in a creation record, has the device make the
 * program, and lets KeepProgram publish it. m_GpuProgram marks the change: before it is set, the
 * variant itself holds what is needed to make the program; afterwards the code is gone, and the
 * parameters are asked of the program.
 */
#include "Runtime/Shaders/Programs/ShaderSubProgram.h"

#include "Runtime/Core/Hash.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Programs/ShaderProgram.h"
#include "Runtime/Shaders/Serialize/SerializedProgram.h"
#include "Runtime/Threads/Mutex.h"

#include <algorithm>
#include <utility>

static constexpr uint32_t kCodeInMemory = 0xFFFFFFFF;

ShaderSubProgram::ShaderSubProgram(ShaderProgram& owner, const ShaderKeywordSet& keywords, uint32_t blobIndex,
                                   GpuProgramParameters* parameters)
    : SharedObject(kMemShader), m_Owner(owner), m_Keywords(keywords), m_BlobIndex(blobIndex), m_Parameters(parameters)
{
}

// m_Owner must not be used here: the owner gives its variants away in its own destructor, and the
// device may release them later. m_Parameters is null if a GPU program was kept.
ShaderSubProgram::~ShaderSubProgram()
{
    GfxDevice* const device = GetUncheckedGfxDevice();
    if (m_GpuProgram && device) // else it went with its device
        device->DestroyGpuProgram(m_GpuProgram);
    DeleteWithLabel(m_Parameters, kMemShader);
}

const GpuProgramParameters* ShaderSubProgram::GetParameters() const
{
    const GpuProgram* const program = GetGpuProgram();
    return program ? program->GetParameters() : m_Parameters;
}

// --- Vertex inputs ---

namespace
{
/// The attribute of a Metal program that each channel goes to. Attributes are stored as targets from 13 on; very old
/// data have other numbers, which begin where their lowest one is.
void SetMetalInputs(const SerializedSubProgram& source, VertexInputs& inputs)
{
    constexpr int32_t kFirstAttribute = 13, kAttributeCount = 16, kLegacyTangentAttribute = 2;
    // Targets 13 and 15 become attributes 0 and 2. If there is a target below 13, the lowest
    // becomes the base instead: 1, 2 and 4 give 0, 1 and 3.
    int32_t first = kFirstAttribute;
    for (const ShaderBindChannel& binding : source.m_Channels.m_Channels)
    {
        if (binding.target >= first)
            continue;
        LogWarning("Encountered vertex attr %d (expecting minimum to be %d). Assuming old AssetBundle and renumbering "
                   "shader input bindings.",
                   binding.target, kFirstAttribute);
        first = binding.target;
    }
    for (const ShaderBindChannel& binding : source.m_Channels.m_Channels)
    {
        const bool isLegacyTangent = source.m_LegacyChannelLayout && binding.source == kChannelTangent;
        const int32_t attribute = isLegacyTangent ? kLegacyTangentAttribute : binding.target - first;
        // The casts turn negative numbers into huge ones, so one comparison checks both ends of
        // each range. A channel outside them is passed over.
        if (uint32_t(binding.source) < kShaderChannelCount && uint32_t(attribute) < kAttributeCount)
            inputs.slots[binding.source] = int8_t(attribute);
    }
}
} // namespace

void ShaderSubProgram::SetCode(const SerializedSubProgram& source)
{
    m_Code.Pack(source.m_Code, m_Owner.GetFirstCode());
    m_BlobIndex = kCodeInMemory;
    SetVertexInputs(source);
}

void ShaderSubProgram::SetVertexInputs(const SerializedSubProgram& source)
{
    constexpr int32_t kMetalVertexType = 23, kMetalTypesEnd = 26;
    if (source.m_GpuProgramType >= kMetalVertexType && source.m_GpuProgramType < kMetalTypesEnd)
        SetMetalInputs(source, m_VertexInputs);
    m_VertexInputs.channels = uint32_t(source.m_Channels.m_SourceMap);
}

// --- On demand ---

/// A record that cannot be read is not tried again.
bool ShaderSubProgram::ReadCode(PackedCode::Code& out)
{
    if (m_BlobIndex == kCodeInMemory)
    {
        m_Code.Unpack(m_Owner.GetFirstCode(), out);
        return !m_HasFailed;
    }
    SerializedSubProgram source;
    m_HasFailed = !m_Owner.ReadVariant(m_BlobIndex, source);
    // Later calls then take the branch above, where m_HasFailed makes them return false without
    // another read.
    if (m_HasFailed)
        m_BlobIndex = kCodeInMemory;
    else
        SetVertexInputs(source);
    out = std::move(source.m_Code);
    return !m_HasFailed;
}

bool ShaderSubProgram::IsSupported() const
{
    const GpuProgram* const program = GetGpuProgram();
    return program && program->IsSupported();
}

void ShaderSubProgram::DescribeProgram(GpuProgramCreationRecord& record) const
{
    // Name and keywords are only pointed to, so the record must not outlive the variant and its
    // owner. The parameters are copied, because KeepProgram may still hand over the variant's own.
    // ReadCode has to come first, for it may set the vertex inputs.
    record.shaderName = m_Owner.GetShaderName().c_str();
    record.keywords = &m_Keywords;
    record.instancingKeyword = m_Owner.GetInstancingKeyword();
    record.parameters = *m_Parameters;
    record.vertexInputs = m_VertexInputs;
}

/// The first one stays.
void ShaderSubProgram::KeepProgram(GfxDevice& device, GpuProgram* program, const GpuProgramCreationRecord& record)
{
    // Nothing is cleared when the device has made none, so a later call can try again.
    if (!program)
        return;
    if (GetGpuProgram())
        return device.DestroyGpuProgram(program);
    m_Owner.GetUsedProperties().Merge(record.usedProperties);
    // Unless the device has supplied parameters, the program takes over the variant's; otherwise
    // those are deleted below.
    if (!record.deviceParameters)
        program->SetParameters(std::exchange(m_Parameters, nullptr));
    if (record.vertexInputs.channels != VertexInputs::kUnknownChannels)
        m_VertexInputs = record.vertexInputs;
    m_Code.Clear();
    // Parameters and vertex inputs are set before this release store, so a thread that sees the
    // pointer through GetGpuProgram sees them too.
    m_GpuProgram.store(program, std::memory_order_release);
    DeleteWithLabel(std::exchange(m_Parameters, nullptr), kMemShader);
}

namespace
{
/// Variants share a few locks, for there may be thousands.
class VariantLocks
{
public:
    Mutex& operator[](const ShaderSubProgram* variant)
    {
        // Addresses are hashed because they are aligned: multiples of 16 would reach only 4 of the
        // 64 locks by the remainder alone. Variants that share a lock merely wait for each other.
        return m_Locks[core::HashInteger64(reinterpret_cast<uintptr_t>(variant)) % std::size(m_Locks)];
    }

private:
    Mutex m_Locks[64];
};
} // namespace

bool ShaderSubProgram::EnsureGpuProgram()
{
    if (GetGpuProgram())
        return IsSupported();

    // One thread makes it, and others wait.
    static VariantLocks s_Locks, s_ClientLocks;
    GfxDevice& device = *GetUncheckedGfxDevice();
    GpuProgramCreationRecord record;
    PackedCode::Code code(kMemTempAlloc);
    if (!device.IsClientDevice())
    {
        const Mutex::AutoLock lock(s_Locks[this]);
        // Asked again under the lock, since another thread may have made the program during the
        // wait.
        if (!GetGpuProgram() && ReadCode(code))
        {
            DescribeProgram(record);
            KeepProgram(device, device.CreateGpuProgram(m_Owner.GetProgramType(), code, record), record);
        }
        return IsSupported();
    }

    // The render thread makes it. It may want the same variant first, for a draw, and must not find it locked then.
    const Mutex::AutoLock clientLock(s_ClientLocks[this]);
    {
        const Mutex::AutoLock lock(s_Locks[this]);
        if (GetGpuProgram() || !ReadCode(code))
            return IsSupported();
        DescribeProgram(record);
    }
    // s_Locks is free here, so the render thread can take it, while s_ClientLocks still keeps
    // other client threads out. If the render thread has made the same variant meanwhile,
    // KeepProgram destroys this second program.
    GpuProgram* const program = device.CreateGpuProgram(m_Owner.GetProgramType(), code, record);
    const Mutex::AutoLock lock(s_Locks[this]);
    KeepProgram(device, program, record);
    return IsSupported();
}
