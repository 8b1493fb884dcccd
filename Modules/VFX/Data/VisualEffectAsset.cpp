/*
 * Makes a stored effect ready for use and answers questions about it. Once the infos and systems
 * are read, `FinishRead` empties an asset that fails its checks, and then derives the default
 * event attributes, the update mode and the layer count from what is left, so these fit an emptied
 * asset too. The instancing capacity is worked out anew at each call. After reading, only the
 * tasks' processor caches change.
 */
#include "Modules/VFX/Data/VisualEffectAsset.h"

#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/Values/VFXExposedValues.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>
#include <cmath>
#include <cstring>

REGISTER_ABSTRACT_CLASS(VisualEffectObject, "VFX")
REGISTER_NATIVE_CLASS(VisualEffectAsset, "VFX")

template <class TransferFunction>
void VisualEffectInfo::Transfer(TransferFunction& transfer)
{
    static const FastPropertyName s_OnPlay("OnPlay");
    // An unset name becomes "OnPlay" before the transfer, so writing stores that name and reading
    // starts from it.
    if (initialEventName == FastPropertyName())
        initialEventName = s_OnPlay;

    transfer.Transfer(rendererSettings, "m_RendererSettings");
    transfer.Transfer(cullingFlags, "m_CullingFlags");
    transfer.Transfer(updateMode, "m_UpdateMode");
    // NaN fails the comparison, so it becomes 0 as well.
    const auto notNegative = [](float time) { return time > 0 ? time : 0; };
    // A copy is transferred, so writing stores a negative time as 0 without changing the member.
    float storedDeltaTime = notNegative(preWarmDeltaTime);
    transfer.Transfer(storedDeltaTime, "m_PreWarmDeltaTime");
    if constexpr (TransferFunction::kIsReading)
        preWarmDeltaTime = notNegative(storedDeltaTime);
    transfer.Transfer(preWarmStepCount, "m_PreWarmStepCount");
    transfer.Transfer(initialEventName, "m_InitialEventName");
    transfer.Transfer(instancingMode, "m_InstancingMode");
    transfer.Transfer(instancingCapacity, "m_InstancingCapacity");
    transfer.Transfer(expressions, "m_Expressions");
    transfer.Transfer(propertySheet, "m_PropertySheet");
    transfer.Transfer(exposedExpressions, "m_ExposedExpressions");
    transfer.Transfer(buffers, "m_Buffers");
    transfer.Transfer(temporaryBuffers, "m_TemporaryBuffers");
    transfer.Transfer(cpuBuffers, "m_CPUBuffers");
    transfer.Transfer(events, "m_Events");
    transfer.Transfer(instancingDisabledReason, "m_InstancingDisabledReason");
    transfer.Transfer(runtimeVersion, "m_RuntimeVersion");
    transfer.Transfer(compilationVersion, "m_CompilationVersion");
}

template <class TransferFunction>
void VisualEffectAsset::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Infos, "m_Infos");
    transfer.Transfer(m_Systems, "m_Systems");
    // This comes last, because the checks and the derived values need both the infos and the
    // systems.
    if constexpr (TransferFunction::kIsReading)
        FinishRead();
}
IMPLEMENT_OBJECT_TRANSFER(VisualEffectAsset)

void VisualEffectAsset::MainThreadCleanup()
{
    if (VFXManager* manager = GetVFXManager())
        manager->NotifyDeletedAsset(*this);
    Super::MainThreadCleanup();
}

// --- After reading ---

void VisualEffectAsset::FinishRead()
{
    // `IsSound` only looks at data of the right version, since the first test ends the condition
    // otherwise.
    if (!HasRightVersion() || !IsSound())
        ClearContent();
    // This comes before `ComputeParallelUpdateMode`, which goes through the expressions that
    // remain.
    m_Infos.expressions.LeaveOutUnknown();
    m_DefaultEventAttribute.Initialize(GetEventAttributeDesc(), true);
    m_ParallelUpdateMode = ComputeParallelUpdateMode();
    m_LayerCount = ComputeLayerCount();
}

bool VisualEffectAsset::HasRightVersion() const
{
    // With version 34 there is a warning, with 0 there is none, and both are refused.
    if (m_Infos.runtimeVersion != kRuntimeVersion && m_Infos.runtimeVersion != 0)
        LogWarning("The VisualEffectAsset (%s) was compiled with an outdated version of the Visual Effect Graph. It "
                   "needs to be rebuilt.",
                   GetName());
    return m_Infos.runtimeVersion == kRuntimeVersion;
}

void VisualEffectAsset::ClearContent()
{
    // Exposed expressions point into the expressions by index, so they must go together. Settings
    // such as the culling flags and the initial event name stay.
    m_Infos.propertySheet.Clear();
    m_Infos.exposedExpressions.clear_dealloc();
    m_Infos.expressions.Clear();
    m_Infos.events.clear_dealloc();
    m_Infos.cpuBuffers.clear_dealloc();
    m_Infos.buffers.clear_dealloc();
    m_Infos.temporaryBuffers.clear_dealloc();
    m_Systems.clear_dealloc();
}

// A single system, task or expression that needs the main thread decides for the whole asset.
VisualEffectAsset::ParallelUpdateMode VisualEffectAsset::ComputeParallelUpdateMode() const
{
    constexpr char kEventOutput[] = "eventListOut";
    for (const VFXSystemDesc& system : m_Systems)
    {
        if (system.type == kVFXSystemOutputEvent)
            return kMainThreadOnly;
        for (const VFXTaskDesc& task : system.tasks)
        {
            if (system.type == kVFXSystemSpawner && task.type == kVFXTaskScriptCallback)
                return kMainThreadOnly;
            if (system.type == kVFXSystemParticle)
                for (const VFXMapping& buffer : task.buffers)
                    if (std::strncmp(buffer.name.GetName(), kEventOutput, std::size(kEventOutput) - 1) == 0)
                        return kMainThreadOnly;
        }
    }
    // What reads meshes, renderers or transforms.
    const auto isForMainThread = [](const Expression& expression)
    {
        // The ranges rely on the order of the operations in their enum: one that is inserted
        // between these ends is counted as well.
        return (expression.op >= kVFXMeshVertex1 && expression.op <= kVFXSkinnedRootMatrix) ||
               expression.op == kVFXCameraMatrix ||
               (expression.op >= kVFXMeshVertexTotal && expression.op <= kVFXMeshIndexWidth);
    };
    const dynamic_array<Expression>& expressions = m_Infos.expressions.expressions;
    return std::any_of(expressions.begin(), expressions.end(), isForMainThread) ? kMainThreadOnly : kAnyThread;
}

uint32_t VisualEffectAsset::ComputeLayerCount() const
{
    uint32_t count = 0;
    for (const VFXSystemDesc& system : m_Systems)
        if (system.GetLayer() != kVFXNoIndex)
            count = std::max(count, system.GetLayer() + 1);
    return count;
}

// --- What others ask for ---

const VFXCPUBufferDesc& VisualEffectAsset::GetEventAttributeDesc() const
{
    static const VFXCPUBufferDesc s_None;
    // The first CPU buffer is the one that describes event attributes, so the order of the buffers
    // matters.
    return m_Infos.cpuBuffers.empty() ? s_None : m_Infos.cpuBuffers[0];
}

uint32_t VisualEffectAsset::GetInstancingCapacity() const
{
    // The graphics device counts the events of one effect only.
    const auto receivesEvents = [](const VFXSystemDesc& system)
    { return system.type == kVFXSystemParticle && system.flags & kVFXReceivesGPUEvents; };
    if (m_Infos.instancingDisabledReason != 0 || std::any_of(m_Systems.begin(), m_Systems.end(), receivesEvents))
        return 1;
    const uint64_t mostBytes = GetGraphicsCaps().m_MaxGraphicsBufferSize;
    uint64_t capacity = kVFXNoIndex; // for which the device has buffers
    // Starting at 1 keeps the division below valid when there are no buffers.
    uint64_t totalSize = 1;
    for (const VFXGPUBufferDesc& buffer : m_Infos.buffers)
        if (const uint64_t size = uint64_t(buffer.size) * buffer.stride)
        {
            capacity = std::min(capacity, mostBytes / size);
            totalSize += size;
        }

    if (m_Infos.instancingMode == kVFXInstancingCustomCapacity)
        capacity = std::min<uint64_t>(mostBytes / totalSize, m_Infos.instancingCapacity);
    else if (m_Infos.instancingMode == kVFXInstancingAutomatic)
        capacity = uint64_t(std::pow(double(capacity), double(0.35F)));
    else
        capacity = 1;

    constexpr uint64_t kMostInstances = 1 << 16;
    constexpr uint64_t kMostWords = 1 << 26; // of a buffer for the CPU
    capacity = std::min(capacity, kMostInstances);
    for (const VFXCPUBufferDesc& buffer : m_Infos.cpuBuffers)
        if (const uint64_t size = uint64_t(buffer.capacity) * buffer.stride)
            capacity = std::min(capacity, kMostWords / size);
    // The capacity is 0 if one effect alone exceeds a limit. The cast loses nothing, since
    // kMostInstances has bounded the value.
    return std::max(uint32_t(capacity), 1U);
}

void VisualEffectAsset::ApplyPropertySheet(VFXValueContainer& values) const
{
    FillDefaultValues(m_Infos.propertySheet, values, m_Infos.expressions);
}

void VisualEffectAsset::ResetTaskCaches() const
{
    for (const VFXSystemDesc& system : m_Systems)
        for (const VFXTaskDesc& task : system.tasks)
            task.cachedProcessor = nullptr;
}
