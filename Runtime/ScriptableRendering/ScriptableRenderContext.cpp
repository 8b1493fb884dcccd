/*
 * Records what a render pipeline asks for and carries it out when Submit runs. Requests become
 * closures in m_Commands, while renderer, shadow and skybox lists sit in tables that closures and
 * handles refer to by index. State such as m_CameraTarget and m_RunningPass changes while commands
 * run, so a command sees what the ones before it left behind, whereas m_DescribedPass follows the
 * recording. A handle also carries a generation, and Submit ends by emptying the tables and taking
 * a new generation, which makes older handles invalid. Cull results and temporary textures stay
 * until the context is destroyed.
 */
#include "Runtime/ScriptableRendering/ScriptableRenderContext.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Player/PlayerLoop/FrameRendering.h"
#include "Runtime/Shaders/Batching/BatcherActivity.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"

#include <algorithm>

// Keeps a reference to the caller's camera array, not a copy, so the array must outlive the
// context.
ScriptableRenderContext::ScriptableRenderContext(const dynamic_array<Camera*>& cameras) : m_Cameras(cameras)
{
    s_Contexts.push_back(this);
}

// Commands that were never submitted are dropped without running. The lists are released here in
// the body, and so before the cull results, which go afterwards with the members.
ScriptableRenderContext::~ScriptableRenderContext()
{
    std::erase(s_Contexts, this);
    ReleaseLists();
    ReleaseTemporaryTextureList(m_TemporaryTextures);
}

ScriptableCullResults* ScriptableRenderContext::Cull(const ScriptableCullingParameters& parameters)
{
    UpdateSRPBatcherActivity();
    std::unique_ptr<ScriptableCullResults> results = ScriptableCullResults::Cull(parameters);
    // Each result has its own allocation, so the address that scripts hold stays the same when the
    // vector grows.
    return results ? m_CullResults.emplace_back(std::move(results)).get() : nullptr;
}

// --- Lists ---

RendererList ScriptableRenderContext::MakeHandle(size_t count, RendererListType type)
{
    // Expects the table's size after the new entry was added: the first list gives count 1 and so
    // index 0.
    return {this, uint32_t(count - 1), m_Generation, type};
}

RendererList ScriptableRenderContext::CreateRendererList(const RendererListDescription& description)
{
    PreparedRendererList* list = nullptr;
    if (description.cullResults)
        list = NewWithLabel<PreparedRendererList>(kMemTempJobAlloc, description);
    else
        LogError("A valid CullResults must be assigned to DrawRenderers");
    // An entry is added even without cull results. The handle then stays valid, draws nothing and
    // reports kListEmpty, and the indices of later lists still match their places.
    m_Renderers.push_back({list, false});
    return MakeHandle(m_Renderers.size(), kRendererListRenderers);
}

// Adds one entry per call but prepares casters once for each combination of the four compared
// fields. Four cascades of one light, for example, give four entries in m_Shadows with their own
// splits and a single ShadowCasterList, which they share by reference count.
uint32_t ScriptableRenderContext::AddShadows(const ShadowDrawingSettings& settings)
{
    auto known = std::ranges::find_if(m_Casters,
                                      [&](const CastersEntry& entry)
                                      {
                                          return entry.cullResults == settings.cullResults &&
                                                 entry.lightIndex == settings.lightIndex &&
                                                 entry.usesRenderingLayers == settings.usesRenderingLayers &&
                                                 entry.casterFilter == settings.casterFilter;
                                      });
    if (known == m_Casters.end())
        known = m_Casters.insert(known, {settings.cullResults, settings.lightIndex, settings.usesRenderingLayers,
                                         settings.casterFilter, ShadowCasterList::Prepare(settings)});
    m_Shadows.push_back({known->casters, settings.split, false});
    return uint32_t(m_Shadows.size() - 1);
}

RendererList ScriptableRenderContext::CreateShadowRendererList(const ShadowDrawingSettings& settings)
{
    // AddShadows returns an index while MakeHandle takes a count, hence the 1 that is added here
    // and subtracted there.
    return MakeHandle(AddShadows(settings) + 1, kRendererListShadows);
}

RendererList ScriptableRenderContext::CreateSkyboxRendererList(const SkyboxSettings& settings)
{
    m_Skyboxes.push_back(settings);
    return MakeHandle(m_Skyboxes.size(), kRendererListSkybox);
}

size_t ScriptableRenderContext::GetListCount(uint32_t type) const
{
    switch (type)
    {
    case kRendererListRenderers:
        return m_Renderers.size();
    case kRendererListShadows:
        return m_Shadows.size();
    case kRendererListSkybox:
        return m_Skyboxes.size();
    default:
        // An unknown type counts as an empty table, so IsValid turns down every index for it.
        return 0;
    }
}

bool ScriptableRenderContext::IsAlive(const ScriptableRenderContext* context)
{
    // Compares addresses only and never reads through the pointer, which may refer to a context
    // that is gone.
    return contains(s_Contexts, context);
}

// Searches the living contexts by address without reading through `results`, so a stale pointer
// can be passed in. The pointer returned still belongs to its context.
ScriptableCullResults* ScriptableRenderContext::FindCullResults(const ScriptableCullResults* results)
{
    for (const ScriptableRenderContext* context : s_Contexts)
        for (const std::unique_ptr<ScriptableCullResults>& each : context->m_CullResults)
            if (each.get() == results)
                return each.get();
    return nullptr;
}

ScriptableRenderContext* ScriptableRenderContext::FindContext(const RendererList& list)
{
    const auto found = std::ranges::find(s_Contexts, list.context);
    // The generation is read only after the address was found among living contexts. It is needed
    // as well because a new context may get the address of an old one, and because Submit keeps
    // the address but invalidates the lists. All contexts draw their numbers from one counter, so
    // two of them don't share a generation unless it wraps around.
    return found != s_Contexts.end() && (*found)->m_Generation == list.generation ? *found : nullptr;
}

bool ScriptableRenderContext::IsValid(const RendererList& list)
{
    const ScriptableRenderContext* const context = FindContext(list);
    // Tests only the generation and the range. A drawn list keeps its entry until ReleaseLists, so
    // it passes here, and DrawList is what notices a second draw.
    return context && list.index < context->GetListCount(list.type);
}

auto ScriptableRenderContext::QueryStatus(const RendererList& list) const -> ListStatus
{
    if (list.context != this || list.generation != m_Generation || list.index >= m_Renderers.size())
        return kListInvalid;
    const PreparedRendererList* const prepared = m_Renderers[list.index].list;
    // The pointer is null once the list was drawn, and also when it was created without cull
    // results; both count as empty.
    return prepared && prepared->HasItems() ? kListPopulated : kListEmpty;
}

static void ReportSecondDraw(const char* type)
{
    LogError("Trying to execute an RendererList (type %s) that was already executed this frame. This is not allowed.",
             type);
}

// Indexes the tables without a check, so callers must have made sure with IsValid that the list
// belongs to this context and is in range.
void ScriptableRenderContext::DrawList(const RendererList& list)
{
    switch (list.type)
    {
    case kRendererListRenderers:
        DrawRenderers(list.index);
        break;
    case kRendererListSkybox:
        // Taking the settings out leaves camera ID 0 behind. A second draw then finds no camera,
        // which is how DrawSkybox recognises it without a flag of its own.
        DrawSkybox(std::exchange(m_Skyboxes[list.index], {}));
        break;
    default:
    {
        ShadowEntry& entry = m_Shadows[list.index];
        if (std::exchange(entry.isDrawn, true))
            ReportSecondDraw("Shadows");
        else if (entry.casters)
            entry.casters->Draw(entry.split);
    }
    }
}

void ScriptableRenderContext::DrawRenderers(uint32_t index)
{
    RenderersEntry& entry = m_Renderers[index];
    // The flag is needed besides the null pointer, since a list made without cull results is null
    // before its first draw and must not be reported then.
    if (entry.isDrawn)
        ReportSecondDraw("Renderers");
    entry.isDrawn = true;
    // Clearing the entry hands its reference to this function, so ReleaseLists won't release the
    // same list again.
    if (PreparedRendererList* list = std::exchange(entry.list, nullptr))
    {
        list->Draw();
        GetGfxDevice()->ReleaseSharedObject(list);
    }
}

void ScriptableRenderContext::DrawSkybox(const SkyboxSettings& settings)
{
    Camera* const camera = PPtr<Camera>(settings.camera);
    if (!camera)
    {
        ReportSecondDraw("Skybox");
        return;
    }
    const Matrix4x4f(&matrices)[4] = settings.matrices;
    CameraMatrixState saved; // a script's own, perhaps
    camera->SaveMatrixState(saved);
    if (settings.matrixMode == SkyboxSettings::kGiven)
    {
        camera->SetWorldToCameraMatrix(matrices[0]);
        camera->SetProjectionMatrix(matrices[1]);
    }
    else if (settings.matrixMode == SkyboxSettings::kGivenForEyes)
        for (const StereoEye eye : {kStereoEyeLeft, kStereoEyeRight})
        {
            // An eye's view matrix lies at twice the eye's value and its projection right behind
            // it. The four places thus fit eye values 0 and 1: 0 and 1 for one eye, 2 and 3 for
            // the other.
            camera->SetStereoViewMatrix(eye, matrices[eye * 2]);
            camera->SetStereoProjectionMatrix(eye, matrices[eye * 2 + 1]);
        }
    camera->RenderSkybox();
    if (settings.matrixMode == SkyboxSettings::kGiven)
        camera->RestoreMatrixState(saved);
    else if (settings.matrixMode == SkyboxSettings::kGivenForEyes)
    {
        camera->ResetStereoViewMatrices();
        camera->ResetStereoProjectionMatrices();
    }
}

// --- Commands ---

template <class Function>
void ScriptableRenderContext::AddCameraCommand(const Camera& camera, Function function)
{
    m_Commands.emplace_back(
        [id = PPtr<Camera>(&camera), function]
        {
            if (Camera* living = id)
                function(*living);
        });
}

static bool IsStereoActive()
{
    VRDeviceInterface* const device = GetVRDeviceInterface();
    return device && device->IsDeviceActive();
}

void ScriptableRenderContext::DrawRenderers(const RendererListDescription& description)
{
    // The list is created at once, so its preparation can start before Submit; only the drawing
    // waits. The command keeps an index because the table may move as it grows, and the entry
    // lasts until the commands have run.
    m_Commands.emplace_back([this, index = CreateRendererList(description).index] { DrawRenderers(index); });
}

void ScriptableRenderContext::DrawShadows(const ShadowDrawingSettings& settings)
{
    // Leaves isDrawn alone: no handle to this entry is given out, so DrawList can't reach it a
    // second time.
    m_Commands.emplace_back(
        [this, index = AddShadows(settings)]
        {
            if (const ShadowEntry& entry = m_Shadows[index]; entry.casters)
                entry.casters->Draw(entry.split);
        });
}

void ScriptableRenderContext::ExecuteCommandBuffer(const RenderingCommandBuffer& buffer, uint32_t queue)
{
    // The copy is counted by reference because std::function needs captures that can be copied,
    // and because m_CommandBuffersInPasses may share it.
    auto copy = Adopt(NewWithLabel<RenderingCommandBuffer>(kMemTempJobAlloc, buffer, kMemTempJobAlloc));
    // A described pass means that recording stands between BeginRenderPass and EndRenderPass. Only
    // these buffers are checked by AreRenderPassesValid.
    if (m_DescribedPass)
        m_CommandBuffersInPasses.push_back(copy);
    m_Commands.emplace_back(
        [this, copy, queue]
        {
            RenderNodeQueue nodes(kMemTempJobAlloc);
            ::ExecuteCommandBuffer(*copy, nodes,
                                   {.queue = queue,
                                    .keepsDeviceState = true,
                                    .temporaryTextures = &m_TemporaryTextures,
                                    .cameraTarget = m_CameraTarget});
        });
}

// Leaves the current target as it is when the camera has no target texture.
void ScriptableRenderContext::SetCurrentTarget(Camera& camera)
{
    if (RenderTexture* target = camera.GetTargetTexture())
        camera.SetCurrentTargetTexture(target);
}

void ScriptableRenderContext::SetupCameraProperties(const Camera& camera)
{
    AddCameraCommand(camera,
                     [this](Camera& living)
                     {
                         SetCurrentTarget(living);
                         living.SetupRender(GetGlobalShaderProperties(), kRenderFlagSetRenderTarget);
                         m_CameraTarget = living.GetCurrentTargetTexture();
                     });
}

void ScriptableRenderContext::SetupStereoCameraProperties(const Camera& camera, StereoEye eye)
{
    // Decided while recording, not in Submit. The command itself asks for the device again, since
    // it may be gone by then.
    if (!IsStereoActive())
    {
        SetupCameraProperties(camera);
        return;
    }
    AddCameraCommand(camera,
                     [this, eye](Camera& living)
                     {
                         SetCurrentTarget(living);
                         if (VRDeviceInterface* const device = GetVRDeviceInterface();
                             device && !living.GetTargetTexture())
                             living.SetCurrentTargetTexture(device->GetEyeTexture(eye));
                         living.SetupStereoEye(GetGlobalShaderProperties(), kRenderFlagSetRenderTarget, eye);
                         m_CameraTarget = living.GetCurrentTargetTexture();
                     });
}

void ScriptableRenderContext::EndStereoRender(const Camera& camera, StereoEye eye, bool isLastPass)
{
    if (IsStereoActive())
        AddCameraCommand(camera,
                         [this, eye, isLastPass](Camera& living)
                         {
                             living.EndStereoEye(eye, isLastPass);
                             // Command buffers that follow must not take the finished eye's
                             // texture for the camera target.
                             m_CameraTarget = nullptr;
                         });
}

void ScriptableRenderContext::StartMultiEye(const Camera& camera, StereoEye eye)
{
    if (IsStereoActive())
        AddCameraCommand(camera, [eye](Camera& living) { living.StartMultiEye(eye); });
}

void ScriptableRenderContext::StopMultiEye(const Camera& camera)
{
    if (IsStereoActive())
        AddCameraCommand(camera, [](Camera& living) { living.StopMultiEye(); });
}

void ScriptableRenderContext::DrawSkybox(const Camera& camera)
{
    AddCameraCommand(camera, [](Camera& living) { living.RenderSkybox(); });
}

void ScriptableRenderContext::DrawUIOverlay(const Camera& camera)
{
    AddCameraCommand(camera, [](const Camera& living) { RenderUIOverlays(living.GetTargetDisplay()); });
}

void ScriptableRenderContext::InvokeOnRenderObject()
{
    m_Commands.emplace_back([] { GetRenderManager().InvokeOnRenderObject(); });
}

// --- Passes ---

void ScriptableRenderContext::BeginRenderPass(const ScriptableRenderPass::Size& size,
                                              std::span<const ScriptableRenderPass::Attachment> attachments,
                                              int32_t depthAttachment)
{
    if (!ScriptableRenderPass::Check(size, int32_t(attachments.size()), depthAttachment))
        return;
    if (m_DescribedPass)
        LogError("RenderPass: Attempting to start a new RenderPass without disposing the previously active one first!");
    m_DescribedPass = std::make_shared<ScriptableRenderPass>(size, attachments, depthAttachment);
    // The command shares ownership of the pass, which therefore outlives the reset of
    // m_DescribedPass in EndRenderPass. m_RunningPass is a plain pointer to it and stays null when
    // Begin fails.
    m_Commands.emplace_back(
        [this, pass = m_DescribedPass]
        {
            m_RunningPass = pass->Begin(m_TemporaryTextures) ? pass.get() : nullptr;
            m_HasBegunSubPass = false;
        });
}

void ScriptableRenderContext::BeginSubPass(const SubPass& subPass)
{
    constexpr int32_t kMaximumIndices = 8;
    // Eight indices are accepted and nine are not. A refused sub-pass is neither described nor
    // recorded as a command.
    if (subPass.colors.size() > kMaximumIndices)
    {
        LogError("BeginSubPass: The maximum suppported number of color attachment indices is %d.", kMaximumIndices);
        return;
    }
    if (subPass.inputs.size() > kMaximumIndices)
    {
        LogError("BeginSubPass: The maximum suppported number of input attachment indices is %d.", kMaximumIndices);
        return;
    }
    if (m_DescribedPass)
        m_DescribedPass->AddSubPass(subPass);
    m_Commands.emplace_back(
        [this]
        {
            if (!m_RunningPass)
                LogError("BeginSubPass: Not inside a Renderpass");
            else if (std::exchange(m_HasBegunSubPass, true))
                GetGfxDevice()->NextSubPass();
        });
}

void ScriptableRenderContext::EndRenderPass()
{
    m_DescribedPass.reset();
    m_Commands.emplace_back(
        [this]
        {
            // Clearing the pointer keeps Submit from ending the pass again as one whose end is
            // missing.
            if (ScriptableRenderPass* pass = std::exchange(m_RunningPass, nullptr))
                pass->End();
            else
                LogError("EndRenderPass: Not inside a Renderpass");
        });
}

bool ScriptableRenderContext::AreRenderPassesValid() const
{
    // Stops at the first buffer that fails. Without any buffers recorded in passes since the last
    // Submit, the result is true.
    return std::ranges::all_of(m_CommandBuffersInPasses, [](const SharedObjectRef<RenderingCommandBuffer>& buffer)
                               { return ValidateCommandBufferForRenderPass(*buffer, true, true); });
}

// --- Doing it ---

void ScriptableRenderContext::Submit()
{
    if (std::exchange(m_IsSubmitting, true)) // by a script that is called meanwhile: its commands come next
        return;
    m_CameraTarget = nullptr;
    // The commands are moved out before they run, because a command may call scripts that record
    // more. Those land in the emptied member and run in the next round, after the current batch,
    // until a round adds nothing.
    while (!m_Commands.empty())
        for (const std::function<void()>& command : std::exchange(m_Commands, {}))
            command();
    // Must come before m_DescribedPass is reset: the commands that shared the pass are destroyed
    // with the loop, so for a pass without EndRenderPass that member is the owner left to keep it
    // alive.
    if (ScriptableRenderPass* pass = std::exchange(m_RunningPass, nullptr))
    {
        LogError("RenderPass: Missing EndRenderPass. It's required to end a RenderPass before calling "
                 "ScriptableRenderContext.Submit");
        pass->End();
    }
    m_DescribedPass.reset();
    m_CommandBuffersInPasses.clear();
    ReleaseLists();
    UpdateSRPBatcherActivity();
    // Makes handles given out so far invalid, as their indices would otherwise match entries of
    // new lists.
    m_Generation = ++s_LastGeneration;
    m_IsSubmitting = false;
}

void ScriptableRenderContext::ReleaseLists()
{
    for (const RenderersEntry& entry : m_Renderers)
        if (entry.list)
            GetGfxDevice()->ReleaseSharedObject(entry.list);
    m_Renderers.clear();
    m_Shadows.clear();
    m_Casters.clear();
    m_Skyboxes.clear();
}
