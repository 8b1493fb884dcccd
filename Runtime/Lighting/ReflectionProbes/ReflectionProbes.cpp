#include "Runtime/Lighting/ReflectionProbes/ReflectionProbes.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/StaticObject.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Cubemap.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Renderers/BaseRenderer.h"
#include "Runtime/Graphics/TextureDecodeValues.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbe.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeAnchorManager.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeRendering.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/GlobalIlluminationInterface.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <utility>

static ProfilerMarker s_Update("ReflectionProbes.Update", kProfilerRender);

static StaticObject<ReflectionProbes> s_Manager(kMemManager);

ReflectionProbes& GetReflectionProbes()
{
    return *s_Manager;
}

static void OnActiveSceneChanged(RuntimeScene* previous, RuntimeScene* scene)
{
    s_Manager->ReleaseFreeRenderContexts();
}

ReflectionProbes::ReflectionProbes()
{
    GlobalCallbacks::Get().activeSceneChanged.Register(&OnActiveSceneChanged);
}

ReflectionProbes::~ReflectionProbes()
{
    GlobalCallbacks::Get().activeSceneChanged.Unregister(&OnActiveSceneChanged);
    for (ReflectionProbeRenderContext* context : m_RenderContexts) // their textures go with all objects
        DeleteWithLabel(context, kMemManager);
}

// --- Probes come and go ---

static void TellScripts(const ReflectionProbe& probe, bool isAdded)
{
    if (!HasManagerInContext(kMonoManager))
        return;
    ScriptingInvocation invocation(GetCoreScriptingClasses().ReflectionProbe_CallReflectionProbeEvent);
    invocation.AddObject(ScriptingWrapperForInstanceID(probe.GetInstanceID()));
    invocation.AddEnum(isAdded ? 0 : 1);
    invocation.InvokeChecked();
}

bool ReflectionProbes::Contains(const ReflectionProbe& probe) const
{
    return contains(m_Probes, &probe);
}

void ReflectionProbes::AddProbe(ReflectionProbe& probe)
{
    m_Probes.push_back(&probe);
    TellScripts(probe, true);
}

void ReflectionProbes::RemoveProbe(ReflectionProbe& probe)
{
    TellScripts(probe, false);
    if (erase(m_Probes, &probe) == 0) // the others keep their order: it decides between equals
        return;
    const auto isOfProbe = [&probe](const RefreshStep& step) { return step.probe == &probe; };
    erase_if(m_ImmediateSteps, isOfProbe);
    erase_if(m_TimeSlicedSteps, isOfProbe);
    ReleaseRenderContext(probe);
    probe.m_RecordIndex = ReflectionProbe::kNoRecord;
    probe.m_IsBusy = false;
    if (m_Rendered == &probe)
        m_Rendered = nullptr;
}

// --- What rendering reads ---

Vector4f GetReflectionDecodeValues(const Texture* texture, float intensity)
{
    return texture ? GetTextureDecodeValuesWithIntensity(texture->GetUsageMode(), texture->GetActiveTextureColorSpace(),
                                                         GetActiveColorSpace(), intensity)
                   : GetTextureDecodeValues(0, 0);
}

static TextureID GetTextureIDOrBlack(const Texture* texture)
{
    const TextureID id = texture ? texture->GetTextureID() : kNoTextureID;
    return id != kNoTextureID ? id : GetBuiltinBlackCubeTextureID();
}

void ReflectionProbes::RebuildProbeData()
{
    const Mutex::AutoLock lock(mutex);
    const Texture* const texture = m_DefaultTexture;
    ReflectionProbeSample sample;
    sample.bounds = {Vector3f::kZero, Vector3f::kInfinity};
    sample.texture = GetTextureIDOrBlack(texture);
    sample.decodeValues = GetDecodeValuesWithDefaultIntensity(texture);
    defaultReflection = {{sample, sample}, 0};

    records.clear();
    for (ReflectionProbe* probe : m_Probes)
    {
        probe->m_RecordIndex = ReflectionProbe::kNoRecord;
        if (probe->m_Type != kReflectionProbeCube)
            continue;
        probe->m_RecordIndex = uint32_t(records.size());
        records.emplace_back();
        UpdateProbeData(*probe);
    }
}

void ReflectionProbes::UpdateProbeData(const ReflectionProbe& probe)
{
    if (probe.m_RecordIndex == ReflectionProbe::kNoRecord)
        return;
    const Transform& transform = probe.GetTransform();
    const Texture* const texture = probe.GetTexture();
    const Mutex::AutoLock lock(mutex);
    records[probe.m_RecordIndex] = {
        .bounds = probe.GetWorldBounds(),
        .texture = GetTextureIDOrBlack(texture),
        .decodeValues = GetReflectionDecodeValues(texture, probe.m_IntensityMultiplier),
        .boxOffset = probe.m_BoxOffset,
        .blendDistance = probe.m_BlendDistance,
        .localToWorld = transform.GetLocalToWorldMatrixNoScale(),
        .importance = probe.m_Importance,
        .textureInstanceID = Object::PointerToID(texture),
        .hasBoxProjection = probe.m_BoxProjection,
        .isAnchor = ReflectionProbeAnchorManager::IsAnchor(transform),
        .probeInstanceID = probe.GetInstanceID(),
        .sceneCullingMask = probe.GetGameObject().GetSceneCullingMask(),
        .cullingMask = probe.m_CullingMask.m_Bits,
    };
}

void ReflectionProbes::GetClosestProbes(const AABB& rendererBounds, const Transform* anchor, uint32_t usage,
                                        dynamic_array<ReflectionProbeBlendEntry>& closest) const
{
    if (usage == kReflectionProbesOff)
        return;
    closest.clear();
    const ReflectionProbeSamplingBounds sampling =
        ReflectionProbeAnchorManager::GetSamplingBoundsFromTransform(anchor, rendererBounds);
    if (sampling.probe)
    {
        closest.push_back({sampling.probe, 1});
        return;
    }
    const AABB box = GetReflectionSamplingBox(sampling.bounds);
    dynamic_array<ReflectionProbeCandidate> candidates(kMemTempAlloc);
    for (uint32_t i = 0; i < m_Probes.size(); ++i)
    {
        const AABB bounds = m_Probes[i]->GetWorldBounds();
        const ReflectionProbeCandidate candidate = {i, bounds, m_Probes[i]->m_Importance,
                                                    GetReflectionProbeOverlap(box, bounds)};
        if (candidate.overlap > 0)
            candidates.insert(FindPlaceForCandidate(candidates.begin(), candidates.end(), candidate, box.m_Center),
                              candidate);
    }
    for (const ReflectionProbeCandidate& candidate : candidates)
        closest.push_back({m_Probes[candidate.probe], 0});
    if (closest.empty())
        return;
    const bool hasSecond = candidates.size() > 1 && usage != kReflectionProbesSimple;
    closest[0].weight = usage != kReflectionProbesSimple
                            ? GetBestReflectionProbeWeight(usage, candidates[0], hasSecond ? &candidates[1] : nullptr)
                            : 1;
    if (hasSecond)
        closest[1].weight = 1 - closest[0].weight;
}

// --- The default ---

void ReflectionProbes::SetDefaultTexture(Texture* texture, float intensity)
{
    m_DefaultTexture = texture;
    m_DefaultIntensity = intensity;
    RebuildProbeData();
    if (!HasManagerInContext(kMonoManager))
        return;
    ScriptingInvocation invocation(GetCoreScriptingClasses().ReflectionProbe_CallSetDefaultReflection);
    invocation.AddObject(texture ? ScriptingWrapperForInstanceID(texture->GetInstanceID()) : nullptr);
    invocation.InvokeChecked();
}

Texture* ReflectionProbes::GetDefaultTexture() const
{
    Texture* const texture = m_DefaultTexture;
    return texture ? texture : GetBuiltinBlackCubeTexture();
}

Vector4f ReflectionProbes::GetDefaultDecodeValues() const
{
    return GetDecodeValuesWithDefaultIntensity(m_DefaultTexture);
}

Vector4f ReflectionProbes::GetDecodeValuesWithDefaultIntensity(const Texture* texture) const
{
    return GetReflectionDecodeValues(texture, m_DefaultIntensity);
}

// --- Steps ---

void ReflectionProbes::Schedule(Step step, ReflectionProbe& probe, uint32_t faceMask)
{
    if (!Contains(probe))
        return;
    if (m_IsProcessing)
    {
        LogWarning("Reflection Probe '%s' cannot schedule a refresh at this point. Recursive rendering has been "
                   "detected.",
                   probe.GetName());
        return;
    }
    probe.m_IsBusy = true;
    if (step != kRenderWhole)
        m_TimeSlicedSteps.push_back({&probe, faceMask, step});
    else if (std::none_of(m_ImmediateSteps.begin(), m_ImmediateSteps.end(),
                          [&probe](const RefreshStep& other) { return other.probe == &probe; }))
        m_ImmediateSteps.push_back({&probe, faceMask, step});
}

bool ReflectionProbes::Update()
{
    if (m_IsProcessing)
        return false; // called by a script, while a probe's camera renders
    const DeviceSample sample(*GetGfxDevice(), s_Update);
    for (ReflectionProbe* probe : m_Probes)
    {
        if (probe->m_Mode != kReflectionProbeRealtime)
            continue;
        if (probe->m_RefreshMode == kRefreshEveryFrame)
            probe->ScheduleRender(probe->m_TimeSlicingMode);
        else if (probe->m_RefreshMode == kRefreshOnAwake && !probe->m_HasRendered && !probe->m_IsBusy)
            Schedule(kRenderWhole, *probe); // a script made it realtime after it awoke
    }
    RebuildProbeData();
    if (!GetQualitySettings().GetCurrent().realtimeReflectionProbes)
        return false;
    m_IsProcessing = true;
    const bool hasFinished = ProcessQueues();
    m_IsProcessing = false;
    return hasFinished;
}

/// Steps leave their list before they run, or are marked: scripts that run with them may take others out.
bool ReflectionProbes::ProcessQueues()
{
    constexpr uint32_t kMostWaitedUpdates = 60; // light that flickers never arrives everywhere
    const GlobalIlluminationInterface* const illumination = GetGlobalIlluminationInterface();
    const bool hasLight = !illumination || illumination->IsConverged();
    const auto mustWait = [hasLight](const RefreshStep& step)
    { return !hasLight && step.probe->m_RefreshMode == kRefreshOnAwake && step.waitedUpdates < kMostWaitedUpdates; };
    for (RefreshStep& step : m_ImmediateSteps)
        step.waitedUpdates += step.waitedUpdates > 0;
    for (;;)
    {
        const auto next =
            std::find_if(m_ImmediateSteps.begin(), m_ImmediateSteps.end(),
                         [&](const RefreshStep& step) { return step.waitedUpdates == 0 || !mustWait(step); });
        if (next == m_ImmediateSteps.end())
            break;
        const RefreshStep step = *next;
        if (mustWait(step))
            next->waitedUpdates = 1;
        else
            m_ImmediateSteps.erase(next);
        ProcessStep(step);
    }
    if (m_TimeSlicedSteps.empty())
        return false;
    const RefreshStep step = m_TimeSlicedSteps.front();
    m_TimeSlicedSteps.erase(m_TimeSlicedSteps.begin());
    ProcessStep(step);
    return step.step == kBlurAndFinish;
}

void ReflectionProbes::ProcessStep(const RefreshStep& step)
{
    ReflectionProbe& probe = *step.probe;
    m_Rendered = &probe;
    switch (step.step)
    {
    case kRenderFaces:
        RenderFaces(probe, step.faceMask);
        break;
    case kBlur:
        AcquireRenderContext(probe).Convolve(0);
        break;
    case kBlurAndFinish:
        AcquireRenderContext(probe).Convolve(1);
        FinishRender(probe);
        break;
    case kRenderWhole:
        // Each time, the pictures show the reflections of the time before.
        for (int32_t bounce = GetRenderSettings().GetReflectionBounces(); bounce > 0; --bounce)
        {
            if (!RenderFaces(probe, step.faceMask))
                break;
            AcquireRenderContext(probe).Convolve(0);
            AcquireRenderContext(probe).Convolve(1);
            FinishRender(probe);
        }
        // Drops the rest of a time-sliced render, which would go on with what another probe has left in the context.
        erase_if(m_TimeSlicedSteps, [&probe](const RefreshStep& other) { return other.probe == &probe; });
    }
    m_Rendered = nullptr;
}

/// Returns false when the probe has been disabled meanwhile, or destroyed.
bool ReflectionProbes::RenderFaces(ReflectionProbe& probe, uint32_t faceMask)
{
    const bool seesReflections = GetRenderSettings().GetReflectionBounces() != 1;
    if (!seesReflections)
    {
        const Mutex::AutoLock lock(mutex);
        for (ReflectionProbeRecord& record : records)
        {
            record.texture = GetBuiltinBlackCubeTextureID();
            record.decodeValues = GetTextureDecodeValues(0, 0);
        }
    }
    AcquireRenderContext(probe).RenderProbe(probe, GetProbeCamera(), faceMask);
    if (!seesReflections)
        RebuildProbeData();
    return m_Rendered != nullptr;
}

void ReflectionProbes::FinishRender(ReflectionProbe& probe)
{
    RenderTexture* own = probe.GetRealtimeTexture();
    const bool isMadeHere = own && own->GetHideFlags() == kHiddenAndNeverSaved; // else a script's, of any size
    const RenderTexture& faces = *AcquireRenderContext(probe).faces;
    const bool isLikeFaces = own && own->GetDataWidth() == faces.GetDataWidth() &&
                             own->GetColorFormat() == faces.GetColorFormat() &&
                             own->GetDimension() == faces.GetDimension();
    if (isMadeHere && !isLikeFaces) // the probe's settings have changed
        DestroyObjectHighLevel(std::exchange(own, nullptr));
    RenderTexture* shown = probe.GetTargetTexture();
    if (!shown)
        shown = own ? own : CreateReflectionProbeTexture(probe);
    else if (own && own != shown)
        DestroyObjectHighLevel(own);
    if (shown != probe.GetTargetTexture())
        probe.m_RealtimeTexture = shown;
    AcquireRenderContext(probe).CopyTo(*shown);
    ReleaseRenderContext(probe);
    shown->IncrementUpdateCount();
    probe.m_HasRendered = true;
    probe.m_IsBusy = false;
    probe.m_FinishedRender = int32_t(GetTimeManager().GetFrameCount());
    UpdateProbeData(probe);
}

Camera& ReflectionProbes::GetProbeCamera()
{
    if (Camera* const camera = m_Camera)
        return *camera;
    GameObject& object = *CreateGameObjectWithComponents("Reflection Probes Camera", true, kHiddenAndNeverSaved,
                                                         {"Transform", "Camera"});
    Camera& camera = *object.GetComponent<Camera>();
    camera.SetEnabled(false);
    camera.m_CameraType = kCameraReflection;
    m_Camera = &camera;
    return camera;
}

// --- Where they are drawn ---

ReflectionProbeRenderContext& ReflectionProbes::AcquireRenderContext(ReflectionProbe& probe)
{
    ReflectionProbeRenderContext*& context = probe.m_RenderContext;
    if (!context)
    {
        const RenderTextureDesc desc = GetReflectionProbeTextureDesc(probe);
        const auto found = std::find_if(m_RenderContexts.begin(), m_RenderContexts.end(),
                                        [&desc](const auto* known) { return known->isFree && known->desc == desc; });
        context = found != m_RenderContexts.end()
                      ? *found
                      : m_RenderContexts.emplace_back(NewWithLabel<ReflectionProbeRenderContext>(kMemManager));
        context->desc = desc;
        context->isFree = false;
    }
    for (PPtr<RenderTexture>* const texture : {&context->faces, &context->scratch})
        if (!*texture) // the context is new, or a script has destroyed the texture
            *texture = CreateReflectionProbeTexture(probe);
    return *context;
}

void ReflectionProbes::ReleaseRenderContext(ReflectionProbe& probe)
{
    if (ReflectionProbeRenderContext* const context = std::exchange(probe.m_RenderContext, nullptr))
        context->isFree = true;
}

void ReflectionProbes::ReleaseFreeRenderContexts()
{
    if (m_IsProcessing)
        return; // a probe that is gone may still be drawn
    erase_if(m_RenderContexts,
             [](ReflectionProbeRenderContext* context)
             {
                 if (!context->isFree)
                     return false;
                 DestroyObjectHighLevel(context->faces);
                 DestroyObjectHighLevel(context->scratch);
                 DeleteWithLabel(context, kMemManager);
                 return true;
             });
}
