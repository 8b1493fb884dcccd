// What effects have left for the graphics device: once a frame, and for each camera.

#include "Modules/VFX/Gpu/VFXDeviceSample.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/CommandBuffers/ExecuteCommandBuffer.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"

#include <algorithm>
#include <bit>

namespace
{
ProfilerMarker s_ProcessCommandList("VFX.ProcessCommandList", kProfilerVFX);
ProfilerMarker s_PrepareCamera("VFX.PrepareCamera", kProfilerVFX, kMarkerGpu);
ProfilerMarker s_ProcessCamera("VFX.ProcessCamera", kProfilerVFX, kMarkerGpu);
} // namespace

// --- What belongs to the device ---

void VFXManager::CreateGraphicsResources()
{
    if (!m_DefaultCommandBuffer)
    {
        m_DefaultCommandBuffer = NewWithLabel<RenderingCommandBuffer>(kMemVFX, kMemVFX);
        m_DefaultCommandBuffer->SetName("VFX.DefaultCommandBuffer");
    }
    // Created in advance, since draws ask for the index buffers on any thread.
    for (int shape = 0; shape < kVFXShapeCount; ++shape)
        if (!m_IndexBuffers[shape])
            m_IndexBuffers[shape] = CreateVFXIndexBuffer(VFXShape(shape));
    if (m_ThreadSlots.empty())
        ResetThreadSlots();
}

void VFXManager::ReleaseGraphicsResources()
{
    for (GfxBuffer*& buffer : m_IndexBuffers)
        if (GfxBuffer* released = std::exchange(buffer, nullptr))
            GetGfxDevice()->DeleteBuffer(released);
    if (m_DefaultCommandBuffer)
        std::exchange(m_DefaultCommandBuffer, nullptr)->Release();
    m_FallbackBuffer.reset();
    m_ThreadSlots.clear_dealloc();
    m_IndirectArgs.Release();
}

void VFXManager::OnGraphicsResourcesReleased()
{
    if (VFXManager* manager = GetVFXManager())
        manager->ReleaseGraphicsResources();
}

/// Effects may be drawn before their next update.
void VFXManager::OnGraphicsResourcesRecreated()
{
    if (VFXManager* manager = GetVFXManager(); manager && manager->CanRun())
        manager->CreateGraphicsResources();
}

void VFXManager::ResetThreadSlots()
{
    constexpr uint32_t kMostSlots = 256; // the most that handles of indirect arguments can name
    const uint32_t count = std::min(uint32_t(GetJobWorkerMaximumCount()) + 5, kMostSlots);
    m_ThreadSlots.clear();
    for (uint32_t i = 0; i < count; ++i)
        m_ThreadSlots.emplace_back(kMemVFX);
    m_IndirectArgs.ResizeSlots(count);
    m_IndirectArgs.Reserve(32);
}

GfxBufferID VFXManager::GetFallbackBufferID()
{
    if (!m_FallbackBuffer)
    {
        constexpr uint32_t kZero = 0;
        m_FallbackBuffer = CreateVFXGraphicsBuffer(1, sizeof(kZero), kGfxBufferRaw);
        m_FallbackBuffer->SetData(&kZero, sizeof(kZero), 0);
    }
    return m_FallbackBuffer->GetBufferID();
}

// --- Lists ---

void VFXManager::ClearCameraCommands()
{
    for (VFXThreadSlot& slot : m_ThreadSlots)
    {
        slot.cameraCommands.Clear();
        slot.renderCommands.Clear();
    }
}

bool VFXManager::HasCommands(CommandList list) const
{
    return std::any_of(m_ThreadSlots.begin(), m_ThreadSlots.end(),
                       [&](const VFXThreadSlot& slot) { return (slot.*list).HasKeys(); });
}

void VFXManager::RunTaskLists(CommandList list, const VFXCullVisibility* camera)
{
    uint32_t key = VFXTaskCommandList::kNoKey;
    do
    {
        uint32_t next = VFXTaskCommandList::kNoKey;
        for (VFXThreadSlot& slot : m_ThreadSlots)
            next = std::min(next, (slot.*list).ExecuteStep(key, camera));
        key = next;
    } while (key != VFXTaskCommandList::kNoKey);
}

void VFXManager::ExecuteCommands()
{
    ExecuteCommandBufferNow(*m_DefaultCommandBuffer, kGraphicsQueue);
    m_DefaultCommandBuffer->Clear();
}

static void FillIndirectRenderArgs(VFXManager* const& manager)
{
    manager->GetBufferOperations().FillIndirectRenderArgs(manager->GetIndirectArgs());
}

void VFXManager::ProcessCommandList()
{
    const VFXDeviceSample sample(s_ProcessCommandList);
    m_IndirectArgs.Upload();
    if (m_IndirectArgs.GetTotalCount() != 0)
    {
        // Each stage may change how many particles there are.
        uint32_t lastStage = 0;
        for (const VFXThreadSlot& slot : m_ThreadSlots)
            lastStage = std::max(lastStage, slot.updateCommands.GetLastStage());
        constexpr uint32_t kLast = VFXTaskCommandList::kLastInStage;
        VFXThreadSlot& slot = m_ThreadSlots[0];
        for (uint32_t stage = 0; stage <= lastStage; ++stage)
            slot.updateCommands.Add<&FillIndirectRenderArgs>(VFXTaskCommandList::MakeKey(stage, kLast), this);
        if (m_HasRenderTimeIndirectArgs)
            slot.renderCommands.Add<&FillIndirectRenderArgs>(kLast, this);
    }
    m_BufferOperations.SetCommands(m_DefaultCommandBuffer);
    RunTaskLists(&VFXThreadSlot::updateCommands, nullptr);
    m_BufferOperations.SetCommands(nullptr);
    ExecuteCommands();
}

// --- Cameras ---

void VFXManager::BeginCamera(Camera& camera, const VFXCameraXRSettings& settings, RenderingCommandBuffer& commands)
{
    // Shaders take the bits for integers.
    static const FastPropertyName s_CameraXRSettings("cameraXRSettings");
    GetGlobalShaderProperties().sheet.SetVector(
        s_CameraXRSettings, Vector4f(std::bit_cast<float>(settings.viewTotal), std::bit_cast<float>(settings.viewCount),
                                     std::bit_cast<float>(settings.viewOffset), 0));
    m_CameraXRSettings = settings;
    m_CurrentCamera = &camera;
    for (VisualEffect* effect : m_Effects)
        effect->GetValueStore().ResolveObjects(); // scripts may have destroyed objects since the update
    m_BufferOperations.SetCommands(&commands);
}

void VFXManager::EndCamera()
{
    m_CurrentCamera = nullptr;
    m_BufferOperations.SetCommands(nullptr);
}

void VFXManager::PrepareCamera(Camera& camera, const VFXCameraXRSettings& settings)
{
    if (!CanProcessCameras() || !HasCommands(&VFXThreadSlot::cameraCommands))
        return;
    const VFXDeviceSample sample(s_PrepareCamera);
    BeginCamera(camera, settings, *m_DefaultCommandBuffer);
    RunTaskLists(&VFXThreadSlot::cameraCommands, nullptr);
    EndCamera();
    m_CameraXRSettings = {};
    ExecuteCommands();
}

void VFXManager::ProcessCameraCommand(Camera& camera, RenderingCommandBuffer* commands,
                                      const VFXCameraXRSettings& settings, CullResults* cull)
{
    const VFXCullVisibility* visibility = cull ? CollectCullResults(*cull) : nullptr;
    if (!CanProcessCameras() || !HasCommands(&VFXThreadSlot::renderCommands))
        return;
    const ProfilerMarker::AutoSample sample(s_ProcessCamera);
    RenderingCommandBuffer& target = commands ? *commands : *m_DefaultCommandBuffer;
    target.AddBeginSample(s_ProcessCamera);
    BeginCamera(camera, settings, target);
    RunTaskLists(&VFXThreadSlot::renderCommands, visibility);
    EndCamera();
    target.AddEndSample(s_ProcessCamera);
    if (!commands)
        ExecuteCommands();
}

const VFXCullVisibility* VFXManager::CollectCullResults(CullResults& cull)
{
    if (!cull.isCulled)
        return nullptr;
    SyncFence(cull.prepareSceneNodesFence);
    const dynamic_array<BaseRenderer*>& renderers = cull.visibleRenderersByType[kRendererVFX];
    VFXCullVisibility& visibility = GetOrCreateCullVisibility(cull);
    visibility.WaitForJob();
    visibility.MarkVisibleRenderers(renderers);
    return &visibility;
}

bool VFXManager::CanProcessCameras() const
{
    return m_BufferOperations.AreKernelsReady() && !m_Effects.empty() && m_DefaultCommandBuffer;
}

uint32_t VFXManager::IsCameraBufferNeeded(const Camera& camera) const
{
    return &camera == m_MainCamera.camera ? m_NeededCameraBuffers : 0;
}

uint32_t VFXCameraRecord::GetBufferIndex(uint32_t type)
{
    if (std::has_single_bit(type) && type < 1 << kBufferCount)
        return uint32_t(std::countr_zero(type));
    LogError("Invalid value for bufferType: %x. One and only one type bit should be set", type);
    return kBufferCount;
}

void VFXManager::SetCameraBuffer(const Camera& camera, uint32_t type, const Texture* texture, int32_t, int32_t,
                                 int32_t width, int32_t height)
{
    if (&camera != m_MainCamera.camera)
        return;
    if (const uint32_t index = VFXCameraRecord::GetBufferIndex(type); index < VFXCameraRecord::kBufferCount)
        m_MainCamera.buffers[index] = Object::PointerToID(texture);
    m_MainCamera.bufferArguments[0] = width;
    m_MainCamera.bufferArguments[1] = height;
}
