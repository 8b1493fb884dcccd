/*
 * Keeps the batch renderer groups in a list of slots, along with the batches, meshes and materials
 * that scripts register with them. Changes to these are made under s_Lock, while removed batches
 * are only queued and go away in FlushAll. Culling calls a group's script through OnPerformCulling
 * and then brings its meshes and materials up to date. A batch shares its metadata, from which
 * constant buffers are built for a shader when first asked for. One more constant buffer, with
 * lighting values common to all groups, lives from the first group to the last.
 */
#include "Runtime/Graphics/BatchRendererGroup/BatchRendererGroup.h"

#include "Runtime/Camera/RenderNodes/BatchRendererGroupChangeRegistry.h"
#include "Runtime/Camera/RenderPipeline.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Shaders/Batching/BatcherActivity.h"
#include "Runtime/Shaders/Batching/ShaderBatching.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>
#include <cstring>

// A group keeps its index for life, since contexts and render nodes refer to it by that. Destroyed
// groups leave null, which Create fills again, and the list is emptied with the last group.
dynamic_array<BatchRendererGroup*> BatchRendererGroup::s_Groups(kMemRenderer);

// --- What a shader learns of a batch ---

static uint32_t GetNameID(const BRGMetadataValue& value)
{
    return value.name.index;
}

BRGMetadata::BRGMetadata(std::span<const BRGMetadataValue> values) : SharedObject(kMemRenderer)
{
    m_Values.assign(values.begin(), values.end());
    // GetBuffers searches by binary search, which needs this order. The sort is stable, so of
    // several values with the same name the first one given is found.
    std::ranges::stable_sort(m_Values, {}, &GetNameID);
}

BRGMetadata::~BRGMetadata()
{
    for (ShaderBuffers* shader : m_Buffers)
    {
        std::ranges::for_each(shader->buffers, &RenderBufferManager::ReleaseGraphicsBufferDeferred);
        DeleteWithLabel(shader, kMemRenderer);
    }
}

// Builds the buffers at the first request for a shader's instance ID and returns the same ones
// from then on. Constants start as zero and are overwritten where the metadata has a value of that
// name. A kind of buffer with size 0 in the layout gets none, and its entry stays null.
GfxBuffer* const* BRGMetadata::GetBuffers(const Shader& shader) const
{
    const int32_t shaderID = shader.GetInstanceID();
    const auto known = std::ranges::find(m_Buffers, shaderID, &ShaderBuffers::shaderID);
    if (known != m_Buffers.end())
        return (*known)->buffers;

    const InstancingMetadata::Layout layout = shader.GetBatching().metadata.GetLayout();
    dynamic_array<uint8_t> blocks[InstancingMetadata::kBufferCount];
    for (int kind = 0; kind < InstancingMetadata::kBufferCount; ++kind)
        blocks[kind].resize(size_t(layout.bufferSizes[kind]), 0);
    for (const InstancingMetadataRecord& constant : layout.constants)
    {
        const auto value = std::ranges::lower_bound(m_Values, constant.property.index, {}, &GetNameID);
        dynamic_array<uint8_t>& block = blocks[constant.buffer];
        // A negative offset is ruled out first, as it would turn into a huge number in the cast.
        // The whole value must lie inside the block, or memcpy would write past its end.
        const bool fits = constant.offset >= 0 && size_t(constant.offset) + sizeof(value->value) <= block.size();
        // The search gives the first name that is not smaller, which can be a different one or the
        // end, hence both tests before the value is read.
        if (value != m_Values.end() && value->name == constant.property && fits)
            memcpy(block.data() + constant.offset, &value->value, sizeof(value->value));
    }
    // Each entry is an allocation of its own, so the array returned to callers stays where it is
    // when m_Buffers grows.
    auto* const added = m_Buffers.emplace_back(NewWithLabel<ShaderBuffers>(kMemRenderer));
    *added = {shaderID};
    for (int kind = 0; kind < InstancingMetadata::kBufferCount; ++kind)
        if (!blocks[kind].empty())
            added->buffers[kind] = GetGfxDevice()->CreateAndInitBuffer(
                {.size = blocks[kind].size(), .target = kGfxBufferConstant}, blocks[kind].data());
    return added->buffers;
}

// --- The groups ---

namespace
{
FastPropertyName s_GlobalValuesName("quarn_WELDInstanceGlobalValues");

/// The values as shaders have them.
struct GlobalValues
{
    // Nothing here sets this one, so shaders get ones.
    Vector4f probeOcclusion = Vector4f(1, 1, 1, 1);
    Vector4f reflectionDecodeValues[2] = {Vector4f(0, 0, 0, 0), Vector4f(0, 0, 0, 0)};
    Vector4f ambientProbe[SphericalHarmonicsL2::kShaderVectorCount] = {};
};
// 16 bytes of occlusion, 32 of decode values and 7 vectors of 16 for the probe make 160. There is
// thus no padding, which the memcmp in SetBatchRendererGroupGlobalValues relies on.
static_assert(sizeof(GlobalValues) == 160);

/// The buffer exists while there are groups.
struct GlobalValuesBuffer
{
    GraphicsBuffer buffer{1, sizeof(GlobalValues), kGfxBufferConstant, kGfxBufferModeDiscard};
    // A copy on the CPU, against which new values are compared to avoid needless uploads.
    GlobalValues values;
};
GlobalValuesBuffer* s_GlobalValues;
} // namespace

BatchRendererGroup::BatchRendererGroup(ScriptingObjectPtr scriptObject, uint64_t userContext)
    : m_SerialNumber(++s_LastSerialNumber)
    , m_UserContext(userContext)
    , m_ChangeListener(GetBatchRendererGroupChangeRegistry().Register())
{
    // The strong handle keeps the script object alive for the callbacks until the destructor
    // releases it.
    m_ScriptObject.AcquireStrong(scriptObject);
    m_BatchSlots.SetReuseDelay(2);
}

// Batches that are queued for removal but not yet flushed are still in m_Batches, so they are
// released here too, and just once.
BatchRendererGroup::~BatchRendererGroup()
{
    GetBatchRendererGroupChangeRegistry().Unregister(m_ChangeListener);
    m_ScriptObject.Release();
    for (const BRGBatch* batch : m_Batches)
        if (batch)
            batch->Release();
}

BatchRendererGroup* BatchRendererGroup::Create(ScriptingObjectPtr scriptObject, uint64_t userContext)
{
    // This only reports the problem; the group is made all the same.
    if (!IsScriptableRenderPipelineActive())
        LogError("BatchRendererGroup requires the use of a ScriptableRenderPipeline.");
    auto* const group = NewWithLabel<BatchRendererGroup>(kMemRenderer, scriptObject, userContext);
    const ReadWriteLock::AutoWriteLock lock(s_Lock);
    if (!s_GlobalValues)
        s_GlobalValues = NewWithLabel<GlobalValuesBuffer>(kMemRenderer);
    // Takes the first free slot before the list grows: with slots A, null, C the new group gets
    // index 1. Since an index can be used again, it identifies a group only together with the
    // serial number.
    const auto free = std::ranges::find(s_Groups, nullptr);
    if (free != s_Groups.end())
        *free = group;
    else
        s_Groups.push_back(group);
    return group;
}

void BatchRendererGroup::Destroy(BatchRendererGroup* group)
{
    if (!group)
        return;
    {
        // The group leaves the list before it is deleted, so that no later lookup can find it half
        // destroyed.
        const ReadWriteLock::AutoWriteLock lock(s_Lock);
        std::ranges::replace(s_Groups, group, nullptr);
    }
    DeleteWithLabel(group, kMemRenderer);
    if (IsAnyBatchRendererGroupAlive())
        return;
    // After the last group the slot count falls to 0, which loops that call scripts must expect.
    // The next Create makes the global values anew.
    s_Groups.clear_dealloc();
    DeleteWithLabel(std::exchange(s_GlobalValues, nullptr), kMemRenderer);
}

void BatchRendererGroup::FlushAll()
{
    if (s_Groups.empty())
        return;
    const ReadWriteLock::AutoWriteLock lock(s_Lock);
    for (BatchRendererGroup* group : s_Groups)
        if (group)
            group->FlushPendingDeletions();
}

// Expects the caller to hold s_Lock for writing, as FlushAll does. Until this runs, a removed
// batch can still be found by its ID.
void BatchRendererGroup::FlushPendingDeletions()
{
    m_Meshes.Flush();
    m_Materials.Flush();
    for (const uint32_t id : m_RemovedBatches)
    {
        // The entry becomes null, so neither FindBatch nor the destructor meets the released batch
        // again.
        std::exchange(m_Batches[id], nullptr)->Release();
        // IDs are one above their slots: batch 5 gives back slot 4.
        m_BatchSlots.Free(int32_t(id) - 1);
    }
    m_RemovedBatches.clear();
}

auto BatchRendererGroup::GetBufferTarget() -> BufferTarget
{
    switch (GetGfxDeviceRendererType())
    {
    case kGfxDeviceOpenGLES2:
        return kNoBuffers;
    case kGfxDeviceOpenGLES3:
    case kGfxDeviceOpenGLCore:
        return kConstantBuffer;
    default:
        return kRawBuffer;
    }
}

// --- Batches ---

static bool IsWindowFine(const BRGBatch::Window& window)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const uint32_t alignment = caps.m_MinConstantBufferOffsetAlignment;
    // Without constant buffers there is no window to choose, so both numbers must be zero. This
    // branch also serves kNoBuffers.
    if (BatchRendererGroup::GetBufferTarget() != BatchRendererGroup::kConstantBuffer)
    {
        if (window.offset != 0 || window.size != 0)
            LogError("BatchRendererGroup.AddBatch had non-zero ConstantBuffer mode parameters when BufferTarget is "
                     "RawBuffer. Pass zero for both windowOffset and windowSize in RawBuffer mode. (got windowOffset: "
                     "%u, windowSize: %u)",
                     window.offset, window.size);
        return window.offset == 0 && window.size == 0;
    }
    // The order of the tests matters: an alignment of 0 means that no offset is allowed, and is
    // handled before the remainder would divide by it. With an alignment of 256, an offset of 512
    // passes, while 300 leaves 44 and is refused.
    if (window.size == 0)
        LogError("BatchRendererGroup.AddBatch requires a non-zero windowSize parameter when BufferTarget is "
                 "ConstantBuffer.");
    else if (window.size > caps.m_MaxConstantBufferSize)
        LogError("BatchRendererGroup.AddBatch windowSize parameter (%u) is over the limit allowed by the Graphics API "
                 "(maxConstantBufferSize: %u).",
                 window.size, caps.m_MaxConstantBufferSize);
    else if (window.offset != 0 && alignment == 0)
        LogError("BatchRendererGroup.AddBatch windowOffset parameter (%u) is nonzero, but the Graphics API does not "
                 "allow nonzero offsets.",
                 window.offset);
    else if (window.offset != 0 && window.offset % alignment != 0)
        LogError("BatchRendererGroup.AddBatch windowOffset parameter (%u) is not aligned according to the constant "
                 "buffer alignment requirement of the Graphics API (constantBufferOffsetAlignment: %u).",
                 window.offset, alignment);
    else
        return true;
    return false;
}

// Returns the new batch's ID, or 0 if the window is refused or the IDs run out.
uint32_t BatchRendererGroup::AddDrawCommandBatch(std::span<const BRGMetadataValue> metadata,
                                                 const BRGBatch::Window& window)
{
    if (!IsWindowFine(window))
        return 0;
    const ReadWriteLock::AutoWriteLock lock(s_Lock);
    // Adding one keeps 0 free to mean failure. Entry 0 of m_Batches therefore stays null, and
    // FindBatch(0) finds nothing.
    const auto id = uint32_t(m_BatchSlots.Allocate()) + 1;
    if (id > kMaxGfxResourceID)
    {
        m_BatchSlots.Free(int32_t(id) - 1);
        LogError("Resource ID out of range in %s: %u (max is %u)", "SetResource", id, kMaxGfxResourceID);
        return 0;
    }
    // The array is indexed by ID, not by slot: the first batch has slot 0 and ID 1, and needs two
    // entries.
    if (id >= m_Batches.size())
        m_Batches.resize(id + 1, nullptr);
    const auto shared = Adopt<const BRGMetadata>(NewWithLabel<BRGMetadata>(kMemRenderer, metadata));
    m_Batches[id] = NewWithLabel<BRGBatch>(kMemRenderer, shared, window);
    return id;
}

const BRGBatch* BatchRendererGroup::FindBatch(uint32_t id) const
{
    return id < m_Batches.size() ? m_Batches[id] : nullptr;
}

void BatchRendererGroup::RemoveDrawCommandBatch(uint32_t batch)
{
    const ReadWriteLock::AutoWriteLock lock(s_Lock);
    // Unknown IDs are ignored. A second entry for the same batch would make FlushPendingDeletions
    // call Release on the null that the first one left.
    if (FindBatch(batch) && !contains(m_RemovedBatches, batch))
        m_RemovedBatches.push_back(batch);
}

// Puts a new batch under the same ID instead of changing the old one, so whoever still holds a
// reference to the old batch goes on seeing its buffer. Offset and size of the window stay.
void BatchRendererGroup::SetDrawCommandBatchBuffer(uint32_t batch, GfxBufferID buffer)
{
    const ReadWriteLock::AutoWriteLock lock(s_Lock);
    if (const BRGBatch* const old = FindBatch(batch))
    {
        const BRGBatch::Window window = {buffer, old->window.offset, old->window.size};
        // Sharing the metadata also keeps the constant buffers already built for shaders. The old
        // batch is released only after the new one has taken them over.
        m_Batches[batch] = NewWithLabel<BRGBatch>(kMemRenderer, old->metadata, window);
        old->Release();
    }
}

// --- Meshes and materials ---

uint32_t BatchRendererGroup::RegisterMesh(Mesh* mesh)
{
    const ReadWriteLock::AutoWriteLock lock(s_Lock);
    return m_Meshes.Register(mesh);
}

void BatchRendererGroup::UnregisterMesh(uint32_t id)
{
    const ReadWriteLock::AutoWriteLock lock(s_Lock);
    m_Meshes.Unregister(id);
}

uint32_t BatchRendererGroup::RegisterMaterial(Material* material)
{
    const ReadWriteLock::AutoWriteLock lock(s_Lock);
    return m_Materials.Register(material);
}

void BatchRendererGroup::UnregisterMaterial(uint32_t id)
{
    const ReadWriteLock::AutoWriteLock lock(s_Lock);
    m_Materials.Unregister(id);
}

// An ID of 0 means that the role has no material yet. Takes no lock itself, since both calls take
// s_Lock.
void BatchRendererGroup::SetRoleMaterial(Role role, Material* material)
{
    if (m_RoleMaterials[role] != 0)
        UnregisterMaterial(m_RoleMaterials[role]);
    m_RoleMaterials[role] = RegisterMaterial(material);
}

// Takes the changes gathered for this group's listener and updates the meshes and materials they
// name, whether released or changed. Takes s_Lock for writing, so the caller must not hold it.
void BatchRendererGroup::ProcessResourceChanges()
{
    RenderResourceChanges changes;
    GetBatchRendererGroupChangeRegistry().TakeChanges(m_ChangeListener, changes);
    const ReadWriteLock::AutoWriteLock lock(s_Lock);
    const auto update = [&changes](RenderResourceKind kind, auto& resources)
    {
        for (const core::hash_set<int32_t>* ids : {&changes.released[kind], &changes.changed[kind]})
            for (const int32_t instanceID : *ids)
                resources.Update(instanceID);
    };
    update(kRenderResourceMesh, m_Meshes);
    update(kRenderResourceMaterial, m_Materials);
    const bool hasBatchData = IsSRPBatcherActive();
    // Switching the SRP batcher on or off concerns all materials, not just those reported as
    // changed, so all are updated once when the state flips.
    if (std::exchange(m_HasBatchData, hasBatchData) != hasBatchData)
        m_Materials.UpdateAll();
}

// --- Views ---

void BatchRendererGroup::SetEnabledViewTypes(std::span<const uint32_t> types)
{
    m_ViewTypes = 0;
    // Type 1 sets bit 0 and type 2 bit 1, so cameras and lights together give 3. Zero is skipped
    // because subtracting one would wrap around and set bit 31. An empty list leaves no bit set.
    for (const uint32_t type : types)
        if (type != 0)
            m_ViewTypes |= 1U << (type - 1) % 32;
}

// Runs the script without holding s_Lock, because the script may add batches or register meshes,
// which take the lock for writing.
void BatchRendererGroup::OnPerformCulling(uint32_t slot, BatchCullingContext& context,
                                          const LODParameters* lodParameters)
{
    const BatchRendererGroup* const group = s_Groups[slot];
    // Read before the call, as the script may destroy the group and leave the pointer dangling.
    const uint32_t serialNumber = group->m_SerialNumber;
    // The script gets a copy, so what it writes there does not reach the view.
    LODParameters parameters = lodParameters ? *lodParameters : LODParameters();
    ScriptingInvocation invocation(GetCoreScriptingClasses().BatchRendererGroup_InvokeOnPerformCulling);
    invocation.AddObject(group->m_ScriptObject.Resolve());
    invocation.AddStruct(&context);
    invocation.AddStruct(&parameters);
    invocation.AddUInt64(group->m_UserContext);
    if (invocation.method)
        invocation.Invoke();
    // Looks the group up again: the list may have been emptied, the slot may be null, or a new
    // group may have taken it. Only the same serial number proves that it is still the one that
    // was called.
    if (slot < s_Groups.size() && s_Groups[slot] && s_Groups[slot]->m_SerialNumber == serialNumber)
        s_Groups[slot]->ProcessResourceChanges();
}

// Returns null if the slot is gone, empty or used by a different group than the one the serial
// number was taken from.
const BatchRendererGroup* BatchRendererGroup::ReadScope::Find(uint32_t group, uint32_t serialNumber) const
{
    const BatchRendererGroup* const found = group < s_Groups.size() ? s_Groups[group] : nullptr;
    return found && found->m_SerialNumber == serialNumber ? found : nullptr;
}

void SetBatchRendererGroupGlobalValues(ShaderPropertySheet& sheet, const ReflectionProbeBlendData& reflection,
                                       const SphericalHarmonicsL2& ambientProbe)
{
    // The buffer exists only while there are groups, so without them there is nothing to bind.
    if (!s_GlobalValues)
        return;
    GlobalValues values;
    for (size_t i = 0; i < std::size(values.reflectionDecodeValues); ++i)
        values.reflectionDecodeValues[i] = reflection.samples[i].decodeValues;
    ambientProbe.GetShaderConstants(values.ambientProbe);
    // Compares bytes, so 0 and -0 count as different, which costs no more than an upload.
    if (memcmp(&values, &s_GlobalValues->values, sizeof(values)) != 0)
    {
        s_GlobalValues->values = values;
        s_GlobalValues->buffer.SetData(&values, sizeof(values), 0);
    }
    const ConstantBufferBinding binding = {s_GlobalValues->buffer.GetBufferID(), 0, sizeof(values)};
    // The binding is set even when the values have not changed, as the sheet may be a different
    // one each time.
    sheet.SetArray(s_GlobalValuesName, kShaderPropConstantBuffer, &binding, 1);
}
