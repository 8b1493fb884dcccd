#include "Runtime/Camera/RenderManager.h"

#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderNodes/KeptDraws.h"
#include "Runtime/Camera/RenderPipeline.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Camera/Rendering/RuntimeReflectionSystemHook.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Screens/DisplayList.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Threads/CurrentThread.h"

#include <algorithm>
#include <list>
#include <utility>

namespace
{
RenderManager* s_RenderManager = nullptr;
ProfilerMarker s_CameraRender("Camera.Render", kProfilerRender);

float GetDepth(int32_t cameraID)
{
    const Camera* camera = PPtr<Camera>(cameraID);
    return camera ? camera->m_Depth : 0;
}

/// Renderers that came and went since the last camera.
void UpdateRendererScene()
{
    GetRendererScene().ApplyPendingChanges();
    GetRendererScene().BindOcclusionDataIfDirty();
}
} // namespace

void RenderManager::Initialize()
{
    s_RenderManager = NewWithLabel<RenderManager>(kMemRenderer);
}

void RenderManager::Cleanup()
{
    DeleteWithLabel(std::exchange(s_RenderManager, nullptr), kMemRenderer);
}

RenderManager* GetRenderManagerPtr()
{
    return s_RenderManager;
}

// --- The lists ---

void RenderManager::SortedList::Add(const Camera& camera)
{
    m_IsSorted = m_CameraIDs.empty();
    m_CameraIDs.push_back(camera.GetInstanceID());
}

void RenderManager::SortedList::Remove(int32_t cameraID)
{
    erase(m_CameraIDs, cameraID);
}

const dynamic_array<int32_t>& RenderManager::SortedList::GetSorted()
{
    if (std::exchange(m_IsSorted, true))
        return m_CameraIDs;
    struct Place
    {
        float depth;
        uint32_t arrival;
        int32_t cameraID;
    };
    const core::hash_map<int32_t, uint32_t>& arrivals = s_RenderManager->m_Arrivals;
    dynamic_array<Place> places(kMemTempAlloc);
    for (const int32_t cameraID : m_CameraIDs)
    {
        const auto arrival = arrivals.find(cameraID);
        places.push_back({GetDepth(cameraID), arrival != arrivals.end() ? arrival->second : 0, cameraID});
    }
    std::stable_sort(places.begin(), places.end(),
                     [](const Place& a, const Place& b)
                     { return a.depth != b.depth ? a.depth < b.depth : a.arrival < b.arrival; });
    std::transform(places.begin(), places.end(), m_CameraIDs.begin(),
                   [](const Place& place) { return place.cameraID; });
    return m_CameraIDs;
}

void RenderManager::AddCamera(Camera& camera)
{
    AssertMainThread();
    const int32_t cameraID = camera.GetInstanceID();
    if (m_Arrivals.insert(cameraID, m_LastArrival + 1).second)
        ++m_LastArrival;
    erase(m_PendingRemoveCameras, cameraID);
    if (m_InsideRender)
    {
        m_PendingAddCameras.push_back(cameraID);
        return;
    }
    erase(m_PendingAddCameras, cameraID);
    m_OnscreenCameras.Remove(cameraID);
    m_OffscreenCameras.Remove(cameraID);
    (camera.GetTargetTexture() ? m_OffscreenCameras : m_OnscreenCameras).Add(camera);
}

void RenderManager::RemoveCamera(Camera& camera)
{
    AssertMainThread();
    const int32_t cameraID = camera.GetInstanceID();
    m_Arrivals.erase(cameraID);
    erase(m_PendingAddCameras, cameraID);
    erase(m_PendingRemoveCameras, cameraID);
    if (m_InsideRender)
        m_PendingRemoveCameras.push_back(cameraID);
    else
        ForgetCamera(cameraID);
}

/// It keeps its place among those of equal depth: a screenshot doesn't bring it before the others.
void RenderManager::MoveCamera(Camera& camera)
{
    const uint32_t arrival = m_Arrivals[camera.GetInstanceID()];
    RemoveCamera(camera);
    m_Arrivals.insert(camera.GetInstanceID(), arrival);
    AddCamera(camera);
}

/// Takes the ID alone, since the camera may be gone.
void RenderManager::ForgetCamera(int32_t cameraID)
{
    m_OnscreenCameras.Remove(cameraID);
    m_OffscreenCameras.Remove(cameraID);
    if (m_CurrentCamera == cameraID)
        m_CurrentCamera = m_OnscreenCameras.GetUnsorted().empty() ? 0 : m_OnscreenCameras.GetSorted().front();
}

void RenderManager::ApplyPendingCameraChanges()
{
    for (const int32_t cameraID : std::exchange(m_PendingRemoveCameras, {}))
        ForgetCamera(cameraID);
    for (const int32_t cameraID : std::exchange(m_PendingAddCameras, {}))
        if (Camera* camera = PPtr<Camera>(cameraID))
            AddCamera(*camera);
}

Camera* RenderManager::GetCurrentCamera() const
{
    return PPtr<Camera>(m_CurrentCamera);
}

template <class Function>
void RenderManager::ForEachCamera(Function function) const
{
    for (const SortedList* list : {&m_OnscreenCameras, &m_OffscreenCameras})
        for (const int32_t cameraID : list->GetUnsorted())
            if (Camera* camera = PPtr<Camera>(cameraID))
                function(*camera);
}

// --- A frame ---

static void ResetAspects(const dynamic_array<int32_t>& cameraIDs)
{
    for (const int32_t cameraID : cameraIDs)
        if (Camera* camera = PPtr<Camera>(cameraID); camera && camera->m_ImplicitAspect)
            camera->ResetAspect();
}

void RenderManager::ResetCameraAspects()
{
    for (Camera* camera : FindAllObjects<Camera>()) // scripts may ask those that are off what they would see
        if (camera->m_ImplicitAspect)
            camera->ResetAspect();
}

void RenderManager::RenderOffscreenCameras()
{
    CallHandleRenderPipelineChange();
    ResetAspects(m_OffscreenCameras.GetUnsorted()); // their textures may have another size by now
    if (IsScriptableRenderPipelineActive())
    {
        RenderWithScriptablePipeline(GetOffscreenCameras(), kNoDisplay);
        return;
    }
    m_InsideRender = true;
    RenderStacks(FindCameraStacks(GetOffscreenCameras()), kNoDisplay);
    RuntimeReflectionSystemHook::TickRealtimeProbes();
    m_InsideRender = false;
    ApplyPendingCameraChanges();
}

void RenderManager::RenderCameras(int32_t display)
{
    AssertMainThread();
    CallHandleRenderPipelineChange();
    if (IsScriptableRenderPipelineActive())
    {
        RenderWithScriptablePipeline(GetOnscreenCameras(), display);
        CheckRenderPipelineStateAfterRender();
        return;
    }
    m_InsideRender = true;
    const dynamic_array<CameraStack> stacks = FindCameraStacks(GetOnscreenCameras());
    if (VRDeviceInterface* vrDevice = GetVRDeviceInterface())
        RenderPasses(*vrDevice, stacks, display);
    else
        RenderStacks(stacks, display);
    m_InsideRender = false;
    ApplyPendingCameraChanges();
    CheckRenderPipelineStateAfterRender();
}

/// A headset may want several pictures of the same moment, or none. What scripts draw for a camera alone is in all.
void RenderManager::RenderPasses(VRDeviceInterface& vrDevice, const dynamic_array<CameraStack>& stacks, int32_t display)
{
    const int32_t passCount = vrDevice.IsDeviceActive() ? vrDevice.GetRenderPassCount() : 1;
    std::list<KeptDraws> kept; // an empty list allocates nothing
    if (passCount > 1)
        for (const CameraStack& stack : stacks)
            for (const int32_t cameraID : stack.cameraIDs)
                kept.emplace_back(cameraID);
    for (int32_t pass = 0; pass < passCount; pass = vrDevice.GetNextRenderPass(pass))
    {
        vrDevice.SetRenderPassIndex(pass);
        RenderStacks(stacks, display);
    }
    kept.clear();
    if (passCount != 1)
        for (const CameraStack& stack : stacks)
            for (const int32_t cameraID : stack.cameraIDs)
                if (const Camera* camera = PPtr<Camera>(cameraID); camera && IsShownOn(*camera, display))
                    KeptForTurn::EndTurn(*camera);
    vrDevice.SetRenderPassIndex(0);
}

bool RenderManager::IsShownOn(const Camera& camera, int32_t display)
{
    return display == kNoDisplay ||
           (camera.GetTargetDisplay() == display && (display == GetMainDisplayIndex() || IsDisplayActive(display)));
}

void RenderManager::RenderStacks(const dynamic_array<CameraStack>& stacks, int32_t display)
{
    for (const CameraStack& stack : stacks)
    {
        CameraStackState state;
        m_CurrentStackState = &state;
        state.InitForStack(stack, &stack == &stacks.front());
        for (const int32_t cameraID : stack.cameraIDs)
            if (Camera* camera = PPtr<Camera>(cameraID); camera && camera->GetEnabled() && IsShownOn(*camera, display))
                RenderCamera(*camera);
        VRDeviceInterface* vrDevice = GetVRDeviceInterface();
        if (vrDevice && state.targetMode >= kTargetStereoIntermediate)
        {
            vrDevice->SubmitStack(state.intermediateTarget, state.targetMode == kTargetStereoIntermediateResolved);
            vrDevice->ApplyCameraMSAA(PPtr<Camera>(stack.cameraIDs.back()));
            vrDevice->MirrorToGameView();
        }
        state.Release();
        m_CurrentStackState = nullptr;
    }
}

/// Scripts that are called may do anything but destroy the camera.
void RenderManager::RenderCamera(Camera& camera)
{
    if (RenderTexture* target = camera.GetTargetTexture(); target && !target->Create())
        return; // the device can't make it, and has said so
    const DeviceSample sample(*GetGfxDevice(), s_CameraRender);
    UpdateRendererScene();
    m_CurrentStackState->currentCamera = &camera;
    m_CurrentCamera = camera.GetInstanceID();
    if (camera.GetStereoEnabled())
    {
        camera.RenderStereo(kRenderFlagSetRenderTarget);
    }
    else
    {
        CullResults cull;
        const uint32_t options =
            kCullShadows | kCullReflectionProbes | uint32_t(camera.m_OcclusionCulling) * kCullOccluded;
        camera.Cull({.options = options}, cull, true);
        if (camera.GetEnabled())
        {
            camera.UpdateVelocity();
            camera.Render(cull, GetGlobalShaderProperties(), kRenderFlagSetRenderTarget);
        }
    }
    KeptForTurn::EndTurn(camera);
    GetRendererScene().ApplyPendingChanges();
}

void RenderManager::InvokeOnRenderObject()
{
    // Those that leave the list meanwhile are not called any more; those that join it are called by the next camera.
    IntrusiveList<MonoBehaviour> waiting;
    waiting.Append(m_OnRenderObjectCallbacks);
    while (MonoBehaviour* script = waiting.GetFirst())
    {
        m_OnRenderObjectCallbacks.PushBack(waiting.GetFirstNode());
        script->CallOnRenderObject();
    }
}

void RenderManager::DiscardCameraIntermediateRenderers()
{
    CameraDataMap::ClearAllIntermediateRenderers();
}

void RenderManager::StorePreviousCameraMatrices()
{
    ForEachCamera([](Camera& camera) { camera.StorePreviousViewProjectionMatrices(); });
}

void RenderManager::RemoveProjector(const Projector* projector)
{
    std::erase_if(m_Projectors, [projector](const auto& entry) { return entry.second == projector; });
}

// --- A render pipeline of the game's own ---

void RenderManager::RenderWithScriptablePipeline(const dynamic_array<int32_t>& cameraIDs, int32_t display)
{
    dynamic_array<Camera*> cameras(kMemRenderer);
    for (const int32_t cameraID : cameraIDs)
        if (Camera* camera = PPtr<Camera>(cameraID); camera && IsShownOn(*camera, display))
            cameras.push_back(camera);
    if (display == kNoDisplay)
        RuntimeReflectionSystemHook::TickRealtimeProbes();
    if (cameras.empty() && display == kNoDisplay)
        return;
    UpdateRendererScene();
    ExecuteScriptableRenderLoop(cameras);
    for (const int32_t cameraID : cameraIDs)
        if (const Camera* camera = PPtr<Camera>(cameraID); camera && IsShownOn(*camera, display))
            KeptForTurn::EndTurn(*camera);
    GetRendererScene().ApplyPendingChanges();
}

void RenderManager::EnsureScriptablePipelineInitialized()
{
    const bool hasRendered = !Shader::GetGlobalRenderPipeline().empty(); // it gives shaders its name as it renders
    if (IsScriptableRenderPipelineActive() && !hasRendered)
        ExecuteScriptableRenderLoop({});
}

static Hash128 GetRenderPipelineType()
{
    ScriptingInvocation invocation(GetCoreScriptingClasses().RenderPipelineManager_GetCurrentPipelineAssetType);
    const ScriptingObjectPtr name = invocation.method ? invocation.Invoke() : nullptr;
    return name ? StringToHash128(ScriptingStringToCppString(reinterpret_cast<ScriptingStringPtr>(name))) : Hash128();
}

void RenderManager::CheckRenderPipelineStateAfterRender()
{
    if (const Hash128 type = GetRenderPipelineType(); type != m_LastPipelineType)
    {
        m_LastPipelineType = type;
        ScriptingInvocation invocation(
            GetCoreScriptingClasses().RenderPipelineManager_OnActiveRenderPipelineTypeChanged);
        if (std::exchange(m_HasSeenPipelineType, true) && invocation.method)
            invocation.Invoke();
    }

    MonoBehaviour* asset = GraphicsSettings::GetCurrentRenderPipeline();
    const int32_t assetID = Object::PointerToID(asset);
    if (assetID == m_LastPipelineAsset)
        return;
    MonoBehaviour* lastAsset = PPtr<MonoBehaviour>(std::exchange(m_LastPipelineAsset, assetID));
    ScriptingInvocation invocation(GetCoreScriptingClasses().RenderPipelineManager_OnActiveRenderPipelineAssetChanged);
    if (!invocation.method)
        return;
    invocation.AddObject(GetOrCreateScriptingWrapper(lastAsset));
    invocation.AddObject(GetOrCreateScriptingWrapper(asset));
    invocation.Invoke();
}
