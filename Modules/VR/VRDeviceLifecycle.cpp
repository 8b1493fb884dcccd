/*
 * Takes a head-mounted display through its life: the plug-in is started, the device enabled and
 * activated, and later all of it is taken down. Three flags carry the state: m_Active is what was
 * asked for, m_Connected what the plug-in reports, and m_Running is set once Activate got through
 * with both. Engine events bring the frame's steps to the installed device, while regular checks
 * react to a display that comes or goes. A plug-in's wish to pause either pauses the player or
 * takes the eyes' textures away.
 */
#include "Modules/VR/Eyes/VREyeTextures.h"
#include "Modules/VR/Tracking/LegacyVRInputManager.h"
#include "Modules/VR/Tracking/VRSplashScreen.h"
#include "Modules/VR/VRDevice.h"
#include "Modules/VR/VRDeviceManager.h"
#include "Modules/VR/VRDeviceStatus.h"
#include "Modules/XR/Device/VRDeviceCallbacks.h"
#include "Modules/XR/LegacySubsystems.h"
#include "Modules/XR/XRModuleEvents.h"
#include "Runtime/Camera/StereoView.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Modules/AudioModuleInterface.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/PlayerPause.h"
#include "Runtime/Screens/ScreenManager.h"
#include "Runtime/Threads/Thread.h"

#include <algorithm>
#include <utility>

// --- The frame ---

/// Calls an operation of the installed device, which may have taken the display's place.
template <void (VRDeviceInterface::*kOperation)()>
static void CallInstalledDevice()
{
    // The device is looked up at the moment of the call, so a callback that fires with none
    // installed does nothing.
    if (VRDeviceInterface* const device = GetVRDeviceInterface())
        (device->*kOperation)();
}

static void CallFixedUpdate()
{
    if (IsPlayingThisFrame())
        CallInstalledDevice<&VRDeviceInterface::NotifyFrameStart>();
}

void VRDevice::RegisterFrameCallbacks(bool isRegistered)
{
    XRModuleEvents& events = XRModuleEvents::Get();
    const std::pair<CallbackArray<>*, void (*)()> callbacks[] = {
        {&events.fixedUpdate, &CallFixedUpdate},
        {&events.update, &CallInstalledDevice<&VRDeviceInterface::UpdateDevice>},
        {&events.frameStarted, &CallInstalledDevice<&VRDeviceInterface::BeginFrame>},
        {&events.frameComplete, &CallInstalledDevice<&VRDeviceInterface::SubmitFrame>},
        {&events.framePostPresent, &CallInstalledDevice<&VRDeviceInterface::EndFrame>}};
    // Registering again leaves one entry per list, so no step of a frame runs twice.
    for (const auto& [list, callback] : callbacks)
        if (!isRegistered)
            list->Unregister(callback);
        else if (!list->IsRegistered(callback))
            list->Register(callback);
}

void VRDevice::SyncRenderThread() const
{
    // The fence goes in behind the commands queued so far, so the render thread has worked through
    // them when the wait returns. This needs a graphics device, hence the IsGfxDevice tests in
    // Shutdown and ReleaseEyeTextures.
    GfxDevice& device = *GetGfxDevice();
    device.WaitOnCPUFence(device.InsertCPUFence());
}

void VRDevice::ResetRenderState() const
{
    SyncRenderThread();
    SendEvent(kVREventRenderStateReset);
}

// --- Beginning and end ---

bool VRDevice::Initialize(bool isEnabled)
{
    m_StartedSubsystemKinds = CreateLegacySubsystems(GetLoadedDeviceName(), m_Record.subsystemKinds);
    // A record without an Initialize function counts as started.
    if (m_Record.Initialize && !m_Record.Initialize(&m_SDK))
    {
        DestroyLegacySubsystems();
        return false;
    }
    // Comes before SetEnabled, which may create the eyes' textures at once. An extraRenderScale of
    // 0.25 asks for a scale of 1.25.
    SetEyeTextureResolutionScale(1 + m_SDK.extraRenderScale);
    SetEnabled(isEnabled);
    m_InputManager = std::make_unique<LegacyVRInputManager>(*this);
    RegisterFrameCallbacks(true);
    ApplyAudioDevices();
    m_UntrackedCameras.clear();
    return true;
}

void VRDevice::Shutdown()
{
    // Comes first, so that no step of a frame reaches a device that is half taken apart.
    RegisterFrameCallbacks(false);
    m_SplashScreen.reset();
    // Still needs the input manager, through which ReleaseEyeTextures puts the cameras back, so
    // that one is destroyed further down.
    SetEnabled(false);
    if (IsGfxDevice())
    {
        RenderBufferManager::Get()->GarbageCollect(0);
        ResetRenderState();
    }
    m_InputManager.reset();
    DestroyEyeTextureObjects();
    m_EyeTextures.reset();
    DestroyLegacySubsystems();
    SendEvent(kVREventShutdown);
    AudioModuleInterface* const audio = GetAudioModuleInterface();
    if (m_Record.GetAudioOutput && audio)
        audio->SelectOutputDriver(nullptr);
    m_UntrackedCameras.clear();
    if (m_Record.Shutdown)
        m_Record.Shutdown();
}

void VRDevice::ApplyAudioDevices()
{
    AudioModuleInterface* const audio = GetAudioModuleInterface();
    if (!audio || audio->IsAudioDisabled())
        return;
    if (m_Record.GetAudioOutput)
    {
        const GUID* const output = m_Record.GetAudioOutput();
        m_AudioOutputId = output ? *output : GUID(); // also when it is refused: that is said once
        if (!audio->SelectOutputDriver(output))
            LogWarning("XR: Error setting active audio output driver.  Falling back to default.");
    }
    if (m_Record.GetAudioInput)
    {
        const GUID* const input = m_Record.GetAudioInput();
        audio->SetDefaultRecordingDevice(input);
        m_AudioInputId = input ? *input : GUID();
    }
}

// --- Enabled or not, there or not ---

void VRDevice::SetEnabled(bool isEnabled)
{
    constexpr int32_t kModeOfOtherPlayers = 4;
    // Without this test, enabling twice would save kWindowed as the mode to return to, and the
    // player's own mode would be lost.
    if (m_Active == isEnabled)
        return;
    // Set before Activate, which gives up early when it finds m_Active false.
    m_Active = isEnabled;
    ScreenManager* const screen = GetScreenManagerPtr();
    if (isEnabled)
    {
        m_SavedFullscreenMode = screen ? screen->GetWantedFullscreenMode() : kWindowed;
        if (screen && m_SavedFullscreenMode != kModeOfOtherPlayers)
            screen->SetFullscreenMode(kWindowed);
        Activate();
    }
    else
    {
        ReleaseEyeTextures();
        if (screen)
            screen->SetFullscreenMode(m_SavedFullscreenMode);
    }
}

void VRDevice::Activate()
{
    if (!StartLegacySubsystems())
        return;
    ForgetTrackedCameras();
    // Refreshes m_Connected, on which the test below depends.
    UpdateUserPresence();
    m_ShowDeviceView = true;
    m_SDK.frameIndex = 0;
    if (!m_Active || !m_Connected)
        return;
    if (m_Record.GetGraphicsAdapter && m_AdapterQueryFailed)
        LogWarning("If your machine has multiple graphics adapters, Quarn may have created a WindowContext on the "
                   "wrong adapter. If you experience a black screen when playing, please restart the Editor.");
    SendEvent(kVREventActivationBegins);
    ResetRenderState();
    SendEvent(kVREventActivation);
    if (m_SDK.RefreshDeviceInformation)
    {
        const float aspect = m_SDK.aspectRatio;
        m_SDK.RefreshDeviceInformation(&m_SDK);
        if (!(m_SDK.aspectRatio == aspect)) // nor a number
            SendVRDeviceStatus("vr_aspect_ratio", m_SDK.aspectRatio);
    }
    const bool hasEyeTextures = CreateEyeTextures();
    // Set even when the textures could not be made: ReleaseEyeTextures tells the plug-in and
    // restores the cameras just for a running device, and then clears the flag.
    m_Running = true;
    if (!hasEyeTextures)
        ReleaseEyeTextures();
}

void VRDevice::ReleaseEyeTextures()
{
    ForgetTrackedCameras();
    ReleaseCaptureTexture();
    DestroyEyeTextureObjects();
    if (m_Running && IsGfxDevice())
    {
        ResetRenderState();
        SendEvent(kVREventEyeTexturesReleased);
        m_Running = false;
        RestoreCamerasAfterXR();
    }
    // Back to the initial value, so that a device released during a background pause has its
    // textures again after the next activation.
    m_EyeTexturesAllocated = true;
    StopLegacySubsystems();
}

void VRDevice::Deactivate()
{
    // m_Active stays as it is, so Activate can bring the device back.
    if (m_Running)
        ReleaseEyeTextures();
}

void VRDevice::ForgetTrackedCameras()
{
    if (m_InputManager)
        m_InputManager->ForgetTrackedTransforms();
}

void VRDevice::UpdateUserPresence()
{
    m_Connected = m_Record.IsPresent && m_Record.IsPresent();
    const int32_t presence = m_SDK.GetUserPresence ? m_SDK.GetUserPresence() : -1;
    const int32_t before = std::exchange(m_UserPresence, presence);
    // The first known value is not news: -1 to 1 is silent, while 1 to 0 and 1 to -1 are reported.
    if (before != -1 && before != presence)
        SendVRDeviceStatus("vr_user_presence", presence);
}

void VRDevice::CheckForDevice()
{
    // Taken first, because Activate below refreshes m_Connected too and would hide the change.
    const bool wasConnected = m_Connected;
    if (m_SDK.NeedsNewEyeTextures && m_SDK.NeedsNewEyeTextures())
    {
        ReleaseEyeTextures();
        Activate();
    }
    UpdateUserPresence();
    if (m_Connected && !wasConnected && m_SDK.RefreshDeviceInformation)
        m_SDK.RefreshDeviceInformation(&m_SDK);
    else if (!m_Connected && wasConnected)
        std::ranges::fill(m_SDK.modelName, '\0');

    if (!m_Connected)
    {
        Deactivate();
        // Stays set until the display is back. A device that was enabled without a display gets it
        // too, and so is reloaded when one is connected.
        m_ReloadOnReconnect |= m_Active;
    }
    else if (std::exchange(m_ReloadOnReconnect, false))
    {
        // This just notes the wish, since the load destroys this very object.
        // VRDeviceManager::OnEarlyUpdate carries it out after this method has returned.
        VRDeviceManager::RequestLoad({GetLoadedDeviceName()}, m_Active, false);
    }
}

// --- Pauses ---

bool VRDevice::ShouldPause() const
{
    // The splash screen holds the plug-in's wish back until UpdateSplashScreen drops it.
    return !m_SplashScreen && m_SDK.WantsPause && m_SDK.WantsPause();
}

void VRDevice::UpdateFocusAndPause()
{
    if (!m_SDK.WantsPause)
        return;
    const bool pause = ShouldPause();
    if (!GetRunInBackground() || m_SDK.pausesInBackground)
    {
        // Lets AllowsPauseChange tell the device's own changes from those of the rest of the
        // player.
        m_PauseChangeInProgress = true;
        SetPlayerPause(pause ? kPlayerPausedByFocusLoss : kPlayerRunning, true);
        m_PauseChangeInProgress = false;
        if (pause && m_SDK.WaitWhilePaused)
            m_SDK.WaitWhilePaused();
        else if (pause)
            Thread::Sleep(0);
    }
    else if (!pause && !m_EyeTexturesAllocated)
    {
        CreateEyeTextures();
        m_EyeTexturesAllocated = true;
    }
    else if (pause && m_EyeTexturesAllocated)
    {
        // The player goes on running here without the eyes' textures. The branch above makes them
        // again once the plug-in no longer wants a pause.
        GetGfxDevice()->Clear(kGfxClearAll, ColorRGBAf(0, 0, 0, 1), 1, 0);
        m_EyeTexturesAllocated = false;
        DestroyEyeTextureObjects();
    }
}

// Keeps one pause level for the device and one for the rest of the player, and refuses a request
// that is below the other side's level. So neither side can end a pause that the other still
// holds.
bool VRDevice::AllowsPauseChange(PlayerPauseState current, PlayerPauseState requested)
{
    if (m_PauseChangeInProgress)
    {
        // Noted even if the answer is no, since it limits later requests from the other side.
        m_DevicePauseLevel = requested;
        return m_PlayerPauseLevel <= requested;
    }
    const bool pausesForGood = current == kPlayerPausedByFocusLoss && requested == kPlayerPaused;
    // A refusal here leaves m_PlayerPauseLevel as it was, so the request has no effect on later
    // ones.
    if (!pausesForGood && ShouldRunInBackground())
        return false;
    m_PlayerPauseLevel = requested;
    return pausesForGood || m_DevicePauseLevel <= requested;
}

// --- The splash screen ---

bool VRDevice::HandlesSplashScreen()
{
    return VRSplashScreen::IsWanted();
}

void VRDevice::BeginSplashScreen()
{
    if (!m_SplashScreen)
        m_SplashScreen =
            std::make_unique<VRSplashScreen>(*this, VRSplashSettings{.followsHead = !m_Record.keepsSplashInPlace});
}

void VRDevice::UpdateSplashScreen()
{
    if (m_SplashScreen && !m_SplashScreen->Update())
        m_SplashScreen.reset();
}
