#include "Modules/VFX/Batches/VFXBatchedEffect.h"
#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/VFXCalls.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Mono/MonoBehaviour.h"

#define MANAGER "QuarnEngine.VFX.VFXManager::"

// A game whose data have no manager has no effects: then scripts read zeros, and change nothing.

namespace
{
/// VFXBatchedEffectInfo as scripts have it.
struct ScriptingBatchedEffectInfo
{
    ScriptingObjectPtr vfxAsset;
    uint32_t counts[6];
    uint64_t sizes[2];
};
static_assert(sizeof(ScriptingBatchedEffectInfo) == sizeof(VFXBatchedEffectInfo));

void CopyToScript(const VFXBatchedEffectInfo& info, ScriptingBatchedEffectInfo& result)
{
    StoreScriptingReference(&result.vfxAsset, GetOrCreateScriptingWrapper(static_cast<VisualEffectAsset*>(
                                                  PPtr<VisualEffectAsset>(info.asset))));
    const uint32_t counts[] = {info.activeBatchCount,      info.inactiveBatchCount,
                               info.activeInstanceCount,   info.unbatchedInstanceCount,
                               info.totalInstanceCapacity, info.maxInstancePerBatchCapacity};
    std::copy(std::begin(counts), std::end(counts), result.counts);
    result.sizes[0] = info.totalGPUSizeInBytes;
    result.sizes[1] = info.totalCPUSizeInBytes;
}

const VFXBatchedEffect* FindBatchedEffect(int32_t assetID)
{
    const VFXManager* const manager = GetVFXManager();
    return manager ? manager->FindBatchedEffect(assetID) : nullptr;
}

void GetBatchedEffectInfos(ListResults<ScriptingBatchedEffectInfo, ""> infos)
{
    const VFXManager* const manager = GetVFXManager();
    const uint32_t count = manager ? uint32_t(manager->GetBatchedEffects().size()) : 0;
    const ScriptingArrayPtr items = ResizeScriptingList(infos.list, count);
    if (count == 0)
        return;
    ScriptingBatchedEffectInfo* result = GetScriptingArrayElements<ScriptingBatchedEffectInfo>(items);
    for (const auto& [assetID, effect] : manager->GetBatchedEffects())
    {
        VFXBatchedEffectInfo info;
        effect->GetInfo(info);
        CopyToScript(info, *result++);
    }
}

template <class T, T (VFXManager::*kGet)() const>
T Get()
{
    const VFXManager* const manager = GetVFXManager();
    return manager ? (manager->*kGet)() : T();
}
template <class T, void (VFXManager::*kSet)(T)>
void Set(T value)
{
    if (VFXManager* manager = GetVFXManager())
        (manager->*kSet)(value);
}

core::string GetRenderPipeSettingsPath()
{
    const VFXManager* const manager = GetVFXManager();
    return manager ? manager->GetRenderPipeSettingsPath() : core::string();
}

void BindSettings()
{
#define BIND_SETTING(type, native, name)                                                                               \
    BindProperty<&Get<type, &VFXManager::Get##native>, &Set<type, &VFXManager::Set##native>>(                          \
        "QuarnEngine.VFX.VFXManager", name)
    BIND_SETTING(float, FixedTimeStep, "fixedTimeStep");
    BIND_SETTING(float, MaxDeltaTime, "maxDeltaTime");
    BIND_SETTING(float, MaxScrubTime, "maxScrubTime");
    BIND_SETTING(uint32_t, BatchEmptyLifetime, "batchEmptyLifetime");
#undef BIND_SETTING
    BindInternalCall<&Get<PPtr<MonoBehaviour>, &VFXManager::GetRuntimeResources>>(MANAGER "get_runtimeResources");
    BindInternalCall<&GetRenderPipeSettingsPath>(MANAGER "get_renderPipeSettingsPath");
}

void PrepareCamera(Required<Camera> camera, const VFXCameraXRSettings& settings)
{
    if (VFXManager* manager = GetVFXManager())
        manager->PrepareCamera(camera, settings);
}

void ProcessCameraCommand(Required<Camera> camera, Held<RenderingCommandBuffer> commands,
                          const VFXCameraXRSettings& settings, CullResults* cull)
{
    if (VFXManager* manager = GetVFXManager())
        manager->ProcessCameraCommand(camera, commands, settings, cull);
}

uint32_t IsCameraBufferNeeded(Required<Camera> camera)
{
    const VFXManager* const manager = GetVFXManager();
    return manager ? manager->IsCameraBufferNeeded(camera) : 0;
}

void SetCameraBuffer(Required<Camera> camera, uint32_t type, Texture* texture, int32_t x, int32_t y, int32_t width,
                     int32_t height)
{
    if (VFXManager* manager = GetVFXManager())
        manager->SetCameraBuffer(camera, type, texture, x, y, width, height);
}

void BindCameras()
{
    BindInternalCall<&PrepareCamera>(MANAGER "PrepareCamera_Injected");
    BindInternalCall<&ProcessCameraCommand>(MANAGER "Internal_ProcessCameraCommand_Injected");
    BindInternalCall<&IsCameraBufferNeeded>(MANAGER "IsCameraBufferNeeded");
    BindInternalCall<&SetCameraBuffer>(MANAGER "SetCameraBuffer");
}
dynamic_array<VisualEffect*> GetComponents()
{
    const VFXManager* const manager = GetVFXManager();
    return manager ? manager->GetEffects() : dynamic_array<VisualEffect*>();
}

void CleanupEmptyBatches(bool force)
{
    if (VFXManager* manager = GetVFXManager())
        manager->CleanupEmptyBatches(force);
}

void GetBatchedEffectInfo(Required<VisualEffectAsset> asset, ScriptingBatchedEffectInfo& result)
{
    VFXBatchedEffectInfo info;
    if (const VFXBatchedEffect* effect = FindBatchedEffect(asset->GetInstanceID()))
        effect->GetInfo(info);
    CopyToScript(info, result);
}

VFXBatchInfo GetBatchInfo(PPtr<VisualEffectAsset> asset, uint32_t index)
{
    const VFXBatchedEffect* const effect = FindBatchedEffect(asset.GetInstanceID());
    return effect ? effect->GetBatchInfo(index) : VFXBatchInfo();
}
} // namespace

void BindVFXManagerCalls()
{
    BindSettings();
    BindCameras();
    BindInternalCall<&GetComponents>(MANAGER "GetComponents");
    BindInternalCall<&CleanupEmptyBatches>(MANAGER "CleanupEmptyBatches");
    BindInternalCall<&GetBatchedEffectInfo>(MANAGER "GetBatchedEffectInfo_Injected");
    BindInternalCall<&GetBatchedEffectInfos>(MANAGER "GetBatchedEffectInfos");
    BindInternalCall<&GetBatchInfo>(MANAGER "GetBatchInfo_Injected");
}
