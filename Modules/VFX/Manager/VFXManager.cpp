#include "Modules/VFX/Manager/VFXManager.h"

#include "Modules/VFX/Batches/VFXBatchedEffect.h"
#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

REGISTER_NATIVE_CLASS(VFXManager, "VFX",
                      {.initialize = &VFXManager::InitializeClass, .cleanup = &VFXManager::CleanupClass})

namespace
{
ProfilerMarker s_NotifyDeletedAsset("VFX.NotifyDeletedAsset", kProfilerVFX);

/// Tools look for them by name, and must find them. They have no samples.
[[maybe_unused]] ProfilerMarker s_FurtherMarkers[] = {{"VFX.NotifyModifiedAsset", kProfilerVFX},
                                                      {"VFX.Prepare", kProfilerVFX},
                                                      {"VFX.ScheduleJobs", kProfilerVFX},
                                                      {"VFX.CollectCullResults", kProfilerVFX, kMarkerGpu},
                                                      {"VisualEffect.PrepareMaterial", kProfilerVFX},
                                                      {"VisualEffect.Update", kProfilerVFX},
                                                      {"VisualEffect.Simulate", kProfilerVFX},
                                                      {"VisualEffect.Transfer", kProfilerVFX}};
} // namespace

VFXManager* GetVFXManager()
{
    return static_cast<VFXManager*>(GetManagerFromContext(kVFXManager));
}

// --- Culls ---

/// The cull whose effects are told next.
static const CullResults* s_PendingCull = nullptr;

static void OnCullingPassStarted(CullResults& cull)
{
    if (VFXManager* manager = GetVFXManager())
    {
        s_PendingCull = &cull;
        manager->GetOrCreateCullVisibility(cull).Clear();
    }
}

void VFXManager::NoteVisibleRenderers(BaseRenderer* const* renderers, size_t count, const CullingViewInfo& view)
{
    const CullResults* cull = std::exchange(s_PendingCull, nullptr);
    if (cull && !view.isShadowPass)
        GetVFXManager()->GetOrCreateCullVisibility(*cull).ScheduleCullJob({renderers, count});
}

VFXCullVisibility& VFXManager::GetOrCreateCullVisibility(const CullResults& cull)
{
    VFXCullVisibility*& visibility = m_CullVisibility.try_emplace(&cull, nullptr).first->second;
    if (!visibility)
        visibility = NewWithLabel<VFXCullVisibility>(kMemTempJobAlloc);
    return *visibility;
}

void VFXManager::ForgetCull(const CullResults& cull)
{
    if (s_PendingCull == &cull)
        s_PendingCull = nullptr;
    const auto found = m_CullVisibility.find(&cull);
    if (found == m_CullVisibility.end())
        return;
    DeleteWithLabel(found->second, kMemTempJobAlloc);
    m_CullVisibility.erase(found);
}

// --- Life ---

VFXManager::VFXManager(MemLabelId label, ObjectCreationMode mode)
    : Super(label, mode), m_BatchPool(kMemVFX, sizeof(VFXBatch), 16 * sizeof(VFXBatch), 64)
{
}

void VFXManager::InitializeClass()
{
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_VFXUpdate,
                      []
                      {
                          if (VFXManager* manager = GetVFXManager())
                              manager->Update();
                      });
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.sceneCullingFinished.Register(&OnCullingPassStarted);
    callbacks.gfxResourcesReleased.Register(&OnGraphicsResourcesReleased);
    callbacks.gfxResourcesRecreated.Register(&OnGraphicsResourcesRecreated);
}

void VFXManager::CleanupClass()
{
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_VFXUpdate, nullptr);
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.sceneCullingFinished.Unregister(&OnCullingPassStarted);
    callbacks.gfxResourcesReleased.Unregister(&OnGraphicsResourcesReleased);
    callbacks.gfxResourcesRecreated.Unregister(&OnGraphicsResourcesRecreated);
}

/// Releases the effects that play the asset, or all effects when the ID is 0.
static void ReleaseEffects(int32_t assetID)
{
    for (VisualEffect* effect : FindAllObjects<VisualEffect>())
    {
        if ((assetID == 0 || effect->GetVisualEffectAsset().GetInstanceID() == assetID) &&
            effect->GetState() != VisualEffect::kNotInitialized)
            effect->ReleaseRuntime(VisualEffect::kKeepValues, effect->IsAddedToManager());
    }
}

void VFXManager::MainThreadCleanup()
{
    if (GetVFXManager() == this)
        ReleaseEffects(0);
    for (const auto& [assetID, effect] : m_BatchedEffects)
        DeleteWithLabel(effect, kMemVFX);
    m_BatchedEffects.clear_dealloc();
    for (const auto& [cull, visibility] : m_CullVisibility)
        DeleteWithLabel(visibility, kMemTempJobAlloc);
    m_CullVisibility.clear_dealloc();
    ReleaseGraphicsResources();
    Super::MainThreadCleanup();
}

void VFXManager::CheckConsistency()
{
    m_BufferOperations.InvalidateKernels();
}

void VFXManager::Reset()
{
    m_BufferOperations.indirectShader = {};
    m_BufferOperations.copyBufferShader = {};
    m_BufferOperations.sortShader = {};
    m_StripUpdateShader = {};
    m_RenderPipeSettingsPath.clear();
    m_MaxScrubTime = 30;
    m_BatchEmptyLifetime = 300;
    m_FixedTimeStep = 1.0F / 60;
    m_MaxDeltaTime = 0.05F;
    RecomputeStepLimits();
    CheckConsistency();
}

template <class TransferFunction>
void VFXManager::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_BufferOperations.indirectShader, "m_IndirectShader");
    transfer.Transfer(m_BufferOperations.copyBufferShader, "m_CopyBufferShader");
    transfer.Transfer(m_BufferOperations.sortShader, "m_SortShader");
    transfer.Transfer(m_StripUpdateShader, "m_StripUpdateShader");
    transfer.Transfer(m_RenderPipeSettingsPath, "m_RenderPipeSettingsPath");
    transfer.Transfer(m_FixedTimeStep, "m_FixedTimeStep");
    transfer.Transfer(m_MaxDeltaTime, "m_MaxDeltaTime");
    transfer.Transfer(m_MaxScrubTime, "m_MaxScrubTime");
    transfer.Transfer(m_CompiledVersion, "m_CompiledVersion");
    transfer.Transfer(m_RuntimeVersion, "m_RuntimeVersion");
    transfer.Transfer(m_RuntimeResources, "m_RuntimeResources");
    transfer.Transfer(m_BatchEmptyLifetime, "m_BatchEmptyLifetime");
    if constexpr (TransferFunction::kIsReading)
        RecomputeStepLimits();
}
IMPLEMENT_OBJECT_TRANSFER(VFXManager)

// --- Settings ---

void VFXManager::RecomputeStepLimits()
{
    m_FixedTimeStep = std::min(std::max(0.0001F, m_FixedTimeStep), FLT_MAX); // clocks go on behind endless steps
    const float steps = std::floor((m_MaxDeltaTime + 0.00001F) / m_FixedTimeStep);
    constexpr float kMostSteps = 1 << 24;
    m_MaxStepCount = steps >= 1 ? uint32_t(std::min(steps, kMostSteps)) : 1;
    m_MaxScrubTime = std::max(m_MaxScrubTime, float(m_MaxStepCount) * m_FixedTimeStep);
}

void VFXManager::SetFixedTimeStep(float step)
{
    m_FixedTimeStep = step;
    RecomputeStepLimits();
    ReportObjectChanged(this);
}

void VFXManager::SetMaxDeltaTime(float delta)
{
    m_MaxDeltaTime = delta;
    RecomputeStepLimits();
    ReportObjectChanged(this);
}

void VFXManager::SetMaxScrubTime(float time)
{
    m_MaxScrubTime = time;
    ReportObjectChanged(this);
}

void VFXManager::SetBatchEmptyLifetime(uint32_t frames)
{
    m_BatchEmptyLifetime = frames;
    ReportObjectChanged(this);
}

// --- Effects ---

void VFXManager::RemoveEffect(VisualEffect& effect)
{
    erase_if(m_Effects, [&](const VisualEffect* listed) { return listed == &effect; });
}

VFXBatchedEffect* VFXManager::FindBatchedEffect(int32_t assetID) const
{
    const auto found = m_BatchedEffects.find(assetID);
    return found != m_BatchedEffects.end() ? found->second : nullptr;
}

VFXBatchedEffect& VFXManager::GetOrCreateBatchedEffect(const VisualEffectAsset& asset)
{
    VFXBatchedEffect*& effect = m_BatchedEffects.try_emplace(asset.GetInstanceID(), nullptr).first->second;
    if (!effect)
        effect = NewWithLabel<VFXBatchedEffect>(kMemVFX, asset);
    return *effect;
}

void VFXManager::CleanupEmptyBatches(bool force)
{
    for (const auto& [assetID, effect] : m_BatchedEffects)
        effect->CleanupEmptyBatches(force);
}

void VFXManager::NotifyDeletedAsset(const VisualEffectAsset& asset)
{
    const ProfilerMarker::AutoSample sample(s_NotifyDeletedAsset);
    ReleaseEffects(asset.GetInstanceID());
    if (VFXBatchedEffect* batched = FindBatchedEffect(asset.GetInstanceID()))
    {
        DeleteWithLabel(batched, kMemVFX);
        m_BatchedEffects.erase(asset.GetInstanceID());
    }
}
