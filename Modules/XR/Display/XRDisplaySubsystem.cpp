/*
 * Leads one XR display through its life and connects its parts to the engine. Initialize hooks it
 * up to the module's events, the VR device and the render interface, and Shutdown undoes this. The
 * events then drive late latching, texture requests while the display is stopped, and the stop and
 * restart around a pause. Scripts change public fields and the frame loop's settings, which
 * RefreshSettings brings together before the engine draws.
 */
#include "Modules/XR/Display/XRDisplaySubsystem.h"

#include "Modules/Subsystems/SubsystemRegistry.h"
#include "Modules/XR/Display/XRDisplayRenderInterface.h"
#include "Modules/XR/Display/XRDisplaySubsystemDescriptor.h"
#include "Modules/XR/XRModuleEvents.h"
#include "Modules/XR/XRScriptingClasses.h"
#include "Modules/XR/XRStats.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderPipeline.h"
#include "Runtime/Camera/StereoView.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/Player/PlayerLoop/UncoveredDisplays.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <bit>
#include <utility>

ScriptingClassPtr XRDisplaySubsystem::GetScriptingClass() const
{
    return GetXRModuleScriptingClasses().XRDisplaySubsystem;
}

XRDisplaySubsystem* XRDisplaySubsystem::FindLiving(void* handle)
{
    // The handle is only looked up at first. It is used as a display once the registry knows it,
    // so a stale one yields null.
    const bool isLiving = SubsystemRegistry::Get().HasInstance(static_cast<SubsystemInstance*>(handle));
    return isLiving ? &FromHandle(handle) : nullptr;
}

const XRDisplaySubsystemDescriptor& XRDisplaySubsystem::GetDisplayDescriptor() const
{
    return static_cast<const XRDisplaySubsystemDescriptor&>(GetDescriptor());
}

// --- Its life ---

int32_t XRDisplaySubsystem::Initialize()
{
    frameLoop.Initialize();
    if (const int32_t error = SubsystemInstance::Initialize())
    {
        // Only the frame loop has been set up by now, so it is all there is to undo. The hooks
        // below wait until the base class has succeeded.
        frameLoop.Shutdown();
        return error;
    }
    SetRegistered(true);
    m_Device.Install();
    XRDisplayRenderInterface::Get().Attach(this);
    return 0;
}

int32_t XRDisplaySubsystem::Start()
{
    // Starting twice counts as success and leaves the frame loop alone.
    if (IsRunning())
        return 0;
    if (const int32_t error = SubsystemInstance::Start())
        return error;
    frameLoop.Start();
    return 0;
}

void XRDisplaySubsystem::Stop()
{
    // This stands before the early return on purpose. During a pause the display is already
    // stopped, and a script's Stop must still cancel the restart.
    m_GoesOnAfterPause = false;
    if (!IsRunning())
        return;
    frameLoop.Stop();
    SubsystemInstance::Stop();
    RestoreCamerasAfterXR();
}

void XRDisplaySubsystem::Shutdown()
{
    Stop();
    m_Device.Uninstall();
    XRDisplayRenderInterface::Get().Detach(this);
    frameLoop.Shutdown();
    // The render thread has to catch up before the textures and meshes that it may still use are
    // destroyed below.
    CaptureRenderThreadFence();
    SyncRenderThreadAndRaise();
    SubsystemInstance::Shutdown();
    SetRegistered(false);
    textures.DestroyAllTextures();
    occlusionMeshes.DestroyMeshObjects();
}

// Registers or unregisters all callbacks through the same lines, so both directions pass the same
// function pointers. Lambdas written out a second time would be different functions, and
// Unregister couldn't match them.
void XRDisplaySubsystem::SetRegistered(bool isRegistered)
{
    const auto set = [&]<class... Arguments>(CallbackArray<Arguments...>& moment,
                                             typename CallbackArray<Arguments...>::UserDataCallback step)
    {
        if (isRegistered)
            moment.Register(step, this);
        else
            moment.Unregister(step, this);
    };
    XRModuleEvents& events = XRModuleEvents::Get();
    set(events.pauseChanged, &OnPauseChanged);
    set(events.beforeFrameStarted,
        [](void* display) { static_cast<XRDisplaySubsystem*>(display)->MakeTexturesWhileStopped(); });
    set(events.postLateUpdate, [](void* display) { static_cast<XRDisplaySubsystem*>(display)->lateLatching.Update(); });
    set(events.preEndFrame, [](void* display) { static_cast<XRDisplaySubsystem*>(display)->lateLatching.EndFrame(); });
}

/// While the display runs, the frame loop does this.
void XRDisplaySubsystem::MakeTexturesWhileStopped()
{
    // Waiting for the render thread is costly, so it happens only when there are requests.
    if (IsRunning() || !textures.HasRequests())
        return;
    CaptureRenderThreadFence();
    SyncRenderThreadAndRaise();
    textures.ProcessTextureRequests();
}

void XRDisplaySubsystem::OnPauseChanged(void* userData, bool isPaused)
{
    auto& display = *static_cast<XRDisplaySubsystem*>(userData);
    if (isPaused)
    {
        // Stop clears both the running state and m_GoesOnAfterPause, so the first is read before
        // it and the second is written after it. A display that was already stopped stores false
        // and stays stopped when the pause ends.
        const bool wasRunning = display.IsRunning();
        display.Stop();
        display.m_GoesOnAfterPause = wasRunning; // unless scripts stop it, too
    }
    else if (std::exchange(display.m_GoesOnAfterPause, false))
    {
        display.Start();
    }
}

// --- What scripts set ---

void XRDisplaySubsystem::SetTextureLayout(uint32_t layout)
{
    // Layouts are bits, so a layout of 0 fails this test too and can't hand the choice back to the
    // engine.
    if (!(frameLoop.GetFrame().capabilities.supportedTextureLayouts & layout))
        return;
    requestedTextureLayout = layout;
    frameLoop.settings.textureLayout = layout;
}

void XRDisplaySubsystem::SetScaleOfAllViewports(float scale)
{
    // The scale applies to width and height: 0.5 leaves a quarter of the area.
    if (allowViewportScale)
        frameLoop.settings.viewport = Rectf(0, 0, scale, scale);
}

void XRDisplaySubsystem::SetDisableLegacyRenderer(bool isDisabled)
{
    if (isDisabled != IsLegacyRendererDisabled())
        m_Device.SetServesCameras(!isDisabled);
}

bool XRDisplaySubsystem::IsLegacyRendererDisabled() const
{
    return !GetVRDeviceInterface();
}

bool XRDisplaySubsystem::TryGetStat(const char* name, float& value)
{
    uint32_t bits;
    if (!XRStats::Get().TryGetStat(uint64_t(uintptr_t(GetHandle())), name, &bits))
        return false;
    // The stat holds the bits of a float, so they are reinterpreted, not converted: 0x3F800000
    // becomes 1.0.
    value = std::bit_cast<float>(bits);
    return true;
}

bool XRDisplaySubsystem::TryGetCount(const char* name, int32_t& count)
{
    float value = 0;
    const bool isThere = TryGetStat(name, value);
    // Counts are kept as floats, too. The cast drops any fraction, and value is still 0 if there
    // is no such stat.
    count = int32_t(value);
    return isThere;
}

// --- Each frame ---

/// Refreshes the settings that the engine's own cameras need.
void XRDisplaySubsystem::RefreshSettings()
{
    XRDisplayFrameSettings& settings = frameLoop.settings;
    const uint32_t layouts = frameLoop.GetFrame().capabilities.supportedTextureLayouts;
    const bool drawsBothEyesAtOnce = SubsystemRegistry::Get().HasDisplayDescriptors() &&
                                     (layouts & (kXRTextureArray | kXRTextureWide)) && CanDrawBothEyesAtOnce();
    // A script's choice wins. Otherwise the engine takes the array if it can draw both eyes at
    // once, and separate textures if not.
    settings.textureLayout = requestedTextureLayout ? requestedTextureLayout
                             : drawsBothEyesAtOnce  ? kXRTextureArray
                                                    : kXRTexturesSeparate;
    // SetScaleOfAllViewports merely ignores new scales while they are forbidden; this also ends
    // one that was set before.
    if (!allowViewportScale)
        settings.viewport = Rectf(0, 0, 1, 1);
    // Without a main camera, the clip planes of the last one stay in force.
    if (Camera* const camera = FindMainCamera())
    {
        settings.zNear = camera->m_NearClip;
        settings.zFar = camera->m_FarClip;
    }
    settings.isSRGB = GetActiveColorSpace() == kLinearColorSpace;
    settings.playerFlag = !GetPlayerSettings().disableDepthAndStencilBuffers;
}

void XRDisplaySubsystem::OnFrameStarted()
{
    if (IsScriptableRenderPipelineActive())
        occlusionMeshes.UpdateMeshObjects();
    if (!HasUncoveredEyes())
        return;
    uint32_t cleared = 0; // passes may share a texture
    // Each texture is compared with that of the pass before: passes with textures 7, 7 and 9 clear
    // 7 once and then 9. The loop ends at the first index without a pass.
    for (int32_t i = 0; const XRRenderPassDesc* const pass = frameLoop.GetFrame().FindPass(i); ++i)
        if (std::exchange(cleared, pass->textureID) != pass->textureID)
            ClearEyeTexture(textures.GetRenderTexture(pass->textureID));
}
