// The frame of all effects.

#include "Modules/VFX/Batches/VFXBatchedEffect.h"
#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Expressions/VFXExpressionEvaluator.h"
#include "Modules/VFX/Gpu/VFXDeviceSample.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/Renderer/VFXRenderer.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/JacobiSVD3x3.h"
#include "Runtime/Math/Matrix3x3f.h"
#include "Runtime/Math/Plane.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <utility>

static ProfilerMarker s_Update("VFX.Update", kProfilerVFX);

bool IsVFXSupportedByDevice()
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    constexpr uint32_t kLeastSharedMemory = 16384;
    return caps.HasShaderCapabilities(kShaderCapsCompute) && caps.m_MaxComputeBufferInputs[0] != 0 &&
           caps.m_MaxComputeBufferInputs[1] != 0 && caps.m_HasIndirectArgumentsBuffer &&
           GetGraphicsCaps().m_MaxComputeSharedMemory >= kLeastSharedMemory;
}

bool VFXManager::CanRun()
{
    return IsVFXSupportedByDevice() && !m_Effects.empty() && m_BufferOperations.InitializeKernels();
}

/// The effects that a frame updates, and who does it.
struct VFXManager::Frame
{
    dynamic_array<VFXBatchedEffect*> batched{kMemTempAlloc}; // each once
    dynamic_array<VisualEffect*> forMainThread{kMemTempAlloc};
    dynamic_array<VisualEffect*> forJobs{kMemTempJobAlloc};
    bool needsMainCamera = false;
};

void VFXManager::Update()
{
    CleanupEmptyBatches(false);
    if (!CanRun())
        return;
    const VFXDeviceSample sample(s_Update);
    CreateGraphicsResources();
    ++m_FrameIndex;
    FindLateAssets();
    const VFXFrameTime time = AdvanceTime();

    for (VFXThreadSlot& slot : m_ThreadSlots)
    {
        slot.updateCommands.Clear();
        slot.cameraCommands.Clear();
        slot.renderCommands.Clear();
    }
    m_IndirectArgs.ResetTotalCount();
    m_NeededCameraBuffers = 0;
    m_HasRenderTimeIndirectArgs = false;

    WakeEffectsInSight();
    Frame frame;
    CollectEffects(frame);
    m_MainCamera.SetCamera(frame.needsMainCamera ? FindMainCamera() : nullptr);
    for (VFXBatchedEffect* batched : frame.batched)
        batched->BeginFrame(time);

    m_IsUpdating = true;
    UpdateEffects(frame);
    ProcessCommandList();
    for (VFXBatchedEffect* batched : frame.batched)
        batched->EndFrame();
    m_IsUpdating = false;
    ApplyPendingChanges();
}

void VFXCameraRecord::SetCamera(Camera* newCamera)
{
    camera = newCamera;
    view = {};
    if (!camera)
        return;
    const Rectf target = camera->GetTargetRect();
    view = {.localToWorld = camera->GetGameObject().GetComponent<Transform>()->GetLocalToWorldMatrix(),
            .verticalFieldOfView = camera->GetGateFittedFieldOfView() * kDegreesToRadians,
            .nearClip = camera->m_NearClip,
            .farClip = camera->m_FarClip,
            .aspect = camera->m_Aspect,
            .targetSize = Vector2f(target.width, target.height),
            .lensShift = camera->GetGateFittedLensShift(),
            .isOrthographic = camera->m_Orthographic,
            .orthographicSize = camera->m_OrthographicSize};
}

void VFXManager::FindLateAssets()
{
    constexpr uint32_t kInterval = 16; // frames: to look for one may have to wait for a thread that loads
    if (m_FrameIndex % kInterval != 0)
        return;
    for (size_t i = 0; i < m_Effects.size(); ++i) // what comes with an asset may bring further effects
        m_Effects[i]->FindLateAsset();
}

void VFXManager::ChangeAfterUpdate(VisualEffect& effect)
{
    m_EffectsToChange.emplace_back(&effect);
}

void VFXManager::ApplyPendingChanges()
{
    const dynamic_array<PPtr<VisualEffect>> effects = std::move(m_EffectsToChange);
    for (const PPtr<VisualEffect>& reference : effects)
        if (VisualEffect* effect = reference)
            effect->ApplyPendingChange();
}

// --- Time ---

VFXFrameTime VFXManager::AdvanceTime()
{
    const TimeHolder& time = GetTimeManager().GetActiveTime();
    return {.scaled = AdvanceClock(time.m_DeltaTime, m_TimeAccumulator),
            .unscaled = AdvanceClock(time.GetUnpausedDeltaTime(), m_UnscaledTimeAccumulator)};
}

/// Steps are rounded, and what they took too much or too little goes into the next frame. What exceeds the greatest
/// number of steps is lost.
VFXFrameTime::Clock VFXManager::AdvanceClock(float delta, float& accumulator) const
{
    accumulator += delta;
    const float steps = std::floor(accumulator / m_FixedTimeStep + 0.5F);
    accumulator -= steps * m_FixedTimeStep;

    VFXFrameTime::Clock clock;
    clock.delta = std::clamp(delta, 0.0F, std::max(m_MaxDeltaTime, 0.0F));
    clock.stepCount = uint32_t(std::clamp(steps, 0.0F, float(m_MaxStepCount)));
    clock.fixedTotal = float(clock.stepCount) * m_FixedTimeStep;
    return clock;
}

// --- Who comes into sight ---

namespace
{
/// What a camera sees, as it stands before it renders.
struct CameraSight
{
    explicit CameraSight(Camera& camera) : layers(camera.m_CullingMask.m_Bits)
    {
        ExtractProjectionPlanes(camera.GetCullingMatrix(), planes);
    }
    bool Reaches(const GameObject& object, const AABB& bounds) const
    {
        return layers & 1U << object.GetLayer() && IntersectAABBPlaneBounds(bounds, planes, std::size(planes));
    }

    Plane planes[6];
    uint32_t layers;
};

dynamic_array<CameraSight> CollectSights()
{
    dynamic_array<CameraSight> sights(kMemTempAlloc);
    RenderManager& cameras = GetRenderManager();
    for (const dynamic_array<int32_t>* list : {&cameras.GetOnscreenCameras(), &cameras.GetOffscreenCameras()})
        for (const int32_t id : *list)
            if (auto* camera = static_cast<Camera*>(Object::IDToPointer(id)))
                sights.emplace_back(*camera);
    return sights;
}
} // namespace

/// Cameras tell what they have seen in the last frame. When one cuts to an unseen effect, this one has to live on now:
/// it would be missing in the first picture. An effect that was in sight before has something in front of it.
void VFXManager::WakeEffectsInSight()
{
    const uint32_t lastFrame = m_FrameIndex - 1;
    dynamic_array<CameraSight> sights(kMemTempAlloc);
    for (VisualEffect* effect : m_Effects)
    {
        VFXRenderer* const renderer = effect->GetRenderer();
        if (!renderer)
            continue;
        const bool wasInSight = std::exchange(renderer->isInSight, true);
        if (renderer->lastVisibleFrame == lastFrame)
            continue;
        if (sights.empty())
            sights = CollectSights();
        const GameObject& object = effect->GetGameObject();
        const AABB bounds =
            TransformAABB(effect->GetBounds(), object.GetComponent<Transform>()->GetLocalToWorldMatrix());
        renderer->isInSight =
            std::ranges::any_of(sights, [&](const CameraSight& sight) { return sight.Reaches(object, bounds); });
        if (renderer->isInSight && !wasInSight)
            renderer->lastVisibleFrame = lastFrame;
    }
}

// --- Who updates which ---

void VFXManager::CollectEffects(Frame& frame)
{
    const size_t workerCount = size_t(GetJobQueueWorkerCount());
    const size_t mainShare = (m_Effects.size() + workerCount) / (workerCount + 1);
    const size_t jobShare = m_Effects.size() - mainShare;
    for (VisualEffect* effect : m_Effects)
    {
        VFXBatchedEffect* const batched = effect->GetBatchedEffect();
        if (!effect->HasInstance())
            continue;
        if (!contains(frame.batched, batched))
        {
            frame.batched.push_back(batched);
            batched->ClearTaskCaches();
        }
        batched->RegisterForUpdate(*effect);
        PrepareEffectTransform(*effect);

        const VisualEffectAsset& asset = batched->GetAsset();
        m_NeededCameraBuffers |= uint32_t(asset.GetExpressions().neededMainCameraBuffers);
        frame.needsMainCamera |= asset.GetExpressions().needsMainCamera;
        const bool isForJob = asset.GetParallelUpdateMode() == VisualEffectAsset::kAnyThread &&
                              !effect->IsForcedStepPending() && frame.forJobs.size() < jobShare;
        (isForJob ? frame.forJobs : frame.forMainThread).push_back(effect);
    }
}

void VFXManager::PrepareEffectTransform(VisualEffect& effect)
{
    const VisualEffectAsset& asset = *effect.GetAssetData();
    effect.GetValueStore().ResolveObjects();
    PrepareExpressionObjects(asset.GetExpressions(), effect.GetValueStore(), m_FrameIndex);
    if (asset.GetExpressions().needsLocalToWorld)
        effect.m_LocalToWorld = effect.GetGameObject().GetComponent<Transform>()->GetLocalToWorldMatrix();
}

/// Each job has a slot of its own, and takes every so many effects: so each effect always has the same slot.
struct VFXManager::UpdateJob
{
    static void Run(void* userData, uint32_t index)
    {
        const auto& job = *static_cast<const UpdateJob*>(userData);
        VFXUpdateContext context = job.manager.GetUpdateContext(index + 1);
        for (size_t i = index; i < job.effects.size(); i += job.count)
            job.manager.UpdateEffect(*job.effects[i], context);
    }

    VFXManager& manager;
    const dynamic_array<VisualEffect*>& effects;
    uint32_t count;
};

void VFXManager::UpdateEffects(const Frame& frame)
{
    UpdateJob job = {*this, frame.forJobs, uint32_t(std::min(frame.forJobs.size(), m_ThreadSlots.size() - 1))};
    if (job.count != 0)
        ScheduleJobForEach(m_UpdateFence, &UpdateJob::Run, &job, job.count);
    VFXUpdateContext context = GetUpdateContext(0);
    for (VisualEffect* effect : frame.forMainThread)
        UpdateEffect(*effect, context);
    CompleteUpdateJob();
}

VFXUpdateContext VFXManager::GetUpdateContext(uint32_t slot)
{
    return {m_ThreadSlots[slot], m_IndirectArgs, m_MainCamera, slot, m_HasRenderTimeIndirectArgs};
}

// --- One effect ---

/// Whether anybody has seen it lately. `renderer` may be null.
static bool UpdateCulling(VFXRenderer* renderer, uint32_t frame, bool cullsSimulation)
{
    if (!renderer)
        return true;
    const bool wasNeverSeen = renderer->lastVisibleFrame == VFXRenderer::kNever;
    const bool wasNeverSimulated = renderer->lastSimulatedFrame == VFXRenderer::kNever;
    const bool isCulled = wasNeverSeen ? !wasNeverSimulated : renderer->lastVisibleFrame < frame - 1;
    if (!cullsSimulation || (wasNeverSeen ? wasNeverSimulated : !isCulled))
        renderer->lastSimulatedFrame = frame;
    return isCulled;
}

/// With `hasCommands`, the effect has to be updated even if nobody sees it.
static uint32_t GetStepTasks(bool isCulled, bool hasCommands, int32_t cullingFlags)
{
    const bool simulates = !isCulled || !(cullingFlags & kVFXCullSimulation);
    const bool gathersBounds = !isCulled || hasCommands || !(cullingFlags & kVFXCullBoundsUpdate);
    uint32_t tasks = 0;
    if (simulates || hasCommands)
        tasks |= kVFXProcessCommands;
    if (simulates || gathersBounds)
        tasks |= kVFXEvaluate;
    if (gathersBounds)
        tasks |= kVFXGatherBounds;
    if (simulates)
        tasks |= kVFXSimulate;
    return tasks;
}

/// Inverts a transform, even one that flattens something.
static Matrix4x4f InvertTransform(const Matrix4x4f& matrix)
{
    const Matrix3x3f axes(matrix);
    const float squaredScale =
        (SqrMagnitude(axes.GetColumn(0)) + SqrMagnitude(axes.GetColumn(1)) + SqrMagnitude(axes.GetColumn(2))) / 3;
    constexpr float kNoScale = 1e-30F;
    Matrix3x3f inverse;
    inverse.SetBasis(Vector3f::kZero, Vector3f::kZero, Vector3f::kZero);
    if (squaredScale >= kNoScale)
    {
        const float factor = 1 / std::sqrt(squaredScale);
        Matrix3x3f normalized = axes;
        normalized.Scale(Vector3f(factor, factor, factor));
        constexpr float kLeastDeterminant = 1e-6F;
        if (std::abs(normalized.GetDeterminant()) > kLeastDeterminant)
            normalized.Invert();
        else
        {
            Matrix4x4f columns(normalized), result = Matrix4x4f::identity;
            PseudoInverse3x3(result.GetPtr(), columns.GetPtr());
            normalized = result;
        }
        inverse = normalized;
        inverse.Scale(Vector3f(factor, factor, factor));
    }
    Matrix4x4f result(inverse);
    result.SetPosition(-inverse.MultiplyVector3(matrix.GetPosition()));
    return result;
}

void VFXManager::UpdateEffect(VisualEffect& effect, VFXUpdateContext& context)
{
    if (!effect.HasInstance())
        return;
    VFXBatchedEffect& batched = *effect.GetBatchedEffect();
    const VisualEffectAsset& asset = batched.GetAsset();
    const int32_t cullingFlags = asset.GetInfo().cullingFlags;

    VFXStepParameters step;
    step.stepDelta = batched.GetStepDelta();
    step.deltaTime = step.stepDelta * effect.m_PlayRate;
    constexpr float kLeastDelta = 0.000001F;
    if (!(step.deltaTime > kLeastDelta) || std::isinf(step.deltaTime) ||
        (effect.m_Flags.paused && !effect.m_Flags.advanceOneFrame))
        step.deltaTime = 0;
    const bool isCulled = UpdateCulling(effect.m_Renderer, m_FrameIndex, cullingFlags & kVFXCullSimulation);
    effect.m_Flags.culled = isCulled;
    const bool hasToStart = effect.GetState() == VisualEffect::kInitialEventQueued;
    const uint32_t tasks = GetStepTasks(isCulled, hasToStart || effect.IsForcedStepPending(), cullingFlags);

    step.time = effect.m_Time;
    step.playRate = effect.m_PlayRate;
    step.frameIndex = m_FrameIndex;
    step.seed = effect.m_CurrentSeed;
    step.instanceIndex = effect.GetInstance().slot;
    step.random = &effect.m_Random;
    if (asset.GetExpressions().needsLocalToWorld)
    {
        step.localToWorld = effect.m_LocalToWorld;
        if (asset.GetExpressions().needsWorldToLocal)
            step.worldToLocal = InvertTransform(step.localToWorld);
    }

    const uint32_t stepCount = batched.GetStepCount();
    for (uint32_t i = 1; i <= stepCount; ++i)
    {
        step.isLastOfFrame = i == stepCount;
        step.drawsNothing = !step.isLastOfFrame || isCulled;
        effect.SimulateStep(tasks, step, context);
    }
    effect.m_Time = step.time;
    effect.m_Flags.advanceOneFrame = false;
    batched.UpdateInstance(effect, context);
}
