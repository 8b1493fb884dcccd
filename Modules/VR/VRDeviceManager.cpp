/*
 * Decides which VR device exists and when: it takes the first usable name from a list, makes the
 * VRDevice for it and hands engine events on to it. The first device comes in two steps, created
 * before graphics start and initialized before the first scene. Later requests to load merely set
 * pending flags, which OnEarlyUpdate acts on at one fixed point of the frame. A load begins by
 * unloading what is there, so two devices don't exist side by side.
 */
#include "Modules/VR/VRDeviceManager.h"

#include "Modules/VR/VRDevice.h"
#include "Modules/VR/VRDeviceRegistry.h"
#include "Modules/XR/Device/VRDeviceCallbacks.h"
#include "Modules/XR/XRModuleEvents.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/StringSplit.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/LoadSceneMode.h"
#include "Runtime/Player/Settings/BuildSettings.h"

#include <algorithm>
#include <utility>

static constexpr char kNoDevice[] = "None";
static VRDeviceManager* s_Manager;

void VRDeviceManager::Initialize()
{
    if (!s_Manager)
        s_Manager = new VRDeviceManager;
}

void VRDeviceManager::Cleanup()
{
    // s_Manager is already null while the destructor runs, so a RequestLoad from there does
    // nothing.
    delete std::exchange(s_Manager, nullptr);
}

VRDeviceManager::VRDeviceManager()
{
    RegisterCallbacks(true);
    SetVRDeviceLoader(this);
}

VRDeviceManager::~VRDeviceManager()
{
    SetVRDeviceLoader(nullptr);
    // Has to precede UnloadDevice: the callbacks use s_Manager without a test, and Cleanup has
    // cleared it by now.
    RegisterCallbacks(false);
    UnloadDevice();
}

// --- When it acts ---

void VRDeviceManager::RegisterCallbacks(bool isRegistered)
{
    // Both directions share one list of pairs, so what was registered is what gets unregistered. A
    // lambda without captures gives the same function pointer on each call, by which Unregister
    // can find it.
    const auto join = [&](auto& list, auto callback)
    {
        if (isRegistered)
            list.Register(callback);
        else
            list.Unregister(callback);
    };
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    join(
        callbacks.gfxDeviceStarting, +[] { s_Manager->LoadFirstDevice(); });
    join(
        callbacks.firstSceneStarting, +[] { s_Manager->EnsureDeviceInitialized(); });
    join(
        callbacks.objectsTeardown, +[] { s_Manager->UnloadForGood(); }); // the eyes' textures are objects
    join(
        XRModuleEvents::Get().earlyUpdate, +[] { s_Manager->OnEarlyUpdate(); });
    // While the player is paused, this is how the plug-in can still end the pause or the
    // application.
    join(
        callbacks.pausedTick, +[] { s_Manager->CheckQuitAndPause(); });

    join(callbacks.playerCleanup, &DeactivateDevice);
    join(callbacks.gfxResourcesReleased, &DeactivateDevice);
    join(
        callbacks.gfxResourcesRecreated,
        +[]
        {
            VRDevice* const device = s_Manager->m_Device;
            // Makes up for the Deactivate at gfxResourcesReleased, which left the device enabled.
            // A disabled one stays off.
            if (device && device->GetEnabled() && !device->IsDeviceActive())
                device->Activate();
        });
    join(
        callbacks.audioSystemStartedUp,
        +[]
        {
            VRDevice* const device = s_Manager->m_Device;
            if (device && device->IsDeviceActive())
                device->ApplyAudioDevices();
        });
    join(
        callbacks.sceneAwoken,
        +[](int32_t, AwakeFromLoadQueue&, LoadSceneMode mode)
        {
            // An additive load keeps the scenes that are there, so their cameras stay tracked.
            if (s_Manager->m_Device && mode == kLoadSceneSingle)
                s_Manager->m_Device->ForgetTrackedCameras();
        });
}

void VRDeviceManager::DeactivateDevice()
{
    if (s_Manager->m_Device)
        s_Manager->m_Device->Deactivate();
}

/// Loads the first device of the project. There is no graphics device yet, since the display may need a certain one.
void VRDeviceManager::LoadFirstDevice()
{
    RegisterBuiltinVRDevices();
    // Creates the device without starting the plug-in, which is left to EnsureDeviceInitialized.
    LoadDevice(GetSupportedDevices(), false);
}

void VRDeviceManager::EnsureDeviceInitialized()
{
    const dynamic_array<core::string> names = GetSupportedDevices();
    // names[0] exists, since GetSupportedDevices returns at least one name. If the list is A, B
    // and just B was found at the start, B is unloaded here and the list is tried again below, A
    // first.
    if (m_Device && m_Device->GetLoadedDeviceName() != names[0])
        UnloadDevice(); // the project's first device may be available by now
    // Without a pending request the device starts enabled; with one, it starts as the request
    // says.
    if (m_Device && !m_Initialized)
        m_Initialized = m_Device->Initialize(!m_LoadPending || m_EnablePending);
    // Also reached when the plug-in refused: LoadDevice then shuts that device down and goes
    // through the list from the start.
    if (!m_Initialized)
        LoadDevice(names, true);
}

void VRDeviceManager::UnloadForGood()
{
    // Otherwise the next OnEarlyUpdate could load a device again.
    m_LoadPending = m_EnablePending = false;
    UnloadDevice();
}

/// Returns true when the player ends.
bool VRDeviceManager::CheckQuitAndPause()
{
    if (!m_Device)
        return false;
    if (m_Device->WantsQuit())
    {
        GetInputManager().RequestQuit(0);
        return true;
    }
    m_Device->UpdateFocusAndPause();
    return false;
}

void VRDeviceManager::OnEarlyUpdate()
{
    CheckQuitAndPause();
    // May call RequestLoad, so it runs before the pending load is looked at, and a display that
    // came back is reloaded in the same update.
    if (m_Device)
        m_Device->CheckForDevice();
    if (m_LoadPending && GetGfxDeviceRendererType() != kGfxDeviceNull)
        LoadDevice(m_RequestedNames, true);
    // Cleared after LoadDevice, because TryLoadDevice reads it to learn whether m_EnablePending
    // applies. With kGfxDeviceNull the request is dropped, not put off.
    m_LoadPending = false;
    if (m_EnablePending && m_Device && m_Device->GetPluginStatus()) // connected
    {
        m_EnablePending = false;
        if (!m_Device->IsDeviceActive())
            m_Device->Activate();
    }
    if (!m_Device)
        return;
    if (XRStartupInterface* const startup = GetXRStartupInterface())
        startup->UpdateSplashScreen();
    // Told from here and not from TryLoadDevice, so that scripts don't run in the middle of a
    // load.
    if (std::exchange(m_DeviceLoadedEventPending, false))
        InvokeDeviceLoaded();
}

// --- What is asked for ---

dynamic_array<core::string> VRDeviceManager::GetSupportedDevices()
{
    const BuildSettings* const settings = GetBuildSettingsPtr();
    // A project without VR devices ignores the command line too.
    if (!settings || settings->enabledVRDevices.empty())
        return {kNoDevice};
    dynamic_array<core::string> names;
    if (HasCommandLineArgument("vrmode"))
        core::Split(GetCommandLineArgumentValue("vrmode"), ',', names);
    // Names from the command line go first: a vrmode of A,B and a project with B and C give A, B,
    // B, C. The duplicate merely gives B a second try.
    names.insert(names.end(), settings->enabledVRDevices.begin(), settings->enabledVRDevices.end());
    return names;
}

void VRDeviceManager::RequestLoad(const dynamic_array<core::string>& names, bool enable, bool warnIfLoaded)
{
    if (!s_Manager)
        return;
    VRDevice* const device = s_Manager->m_Device;
    if (device && device->IsUnloadPrevented())
    {
        LogWarning("VRDevice %s cannot be unloaded on this platform. Requested VRDevice %s will not be loaded.",
                   device->GetLoadedDeviceName().c_str(), names.empty() ? "" : names[0].c_str());
        return;
    }
    // A later request before the next OnEarlyUpdate replaces this one as a whole.
    s_Manager->m_LoadPending = true;
    s_Manager->m_RequestedNames = names;
    s_Manager->m_EnablePending = enable;
    s_Manager->m_WarnIfAlreadyLoaded = warnIfLoaded;
}

void VRDeviceManager::LoadDeviceByName(const dynamic_array<core::string>& names)
{
    // The new device takes over whether the old one was enabled; with no device before, it starts
    // disabled.
    RequestLoad(names, m_Device && m_Device->GetEnabled(), true);
}

void VRDeviceManager::SetEnabled(bool isEnabled)
{
    if (!m_Device)
        return;
    if (m_Device->IsUnloadPrevented())
        LogWarning("VRDevice %s cannot be disabled on this platform.", m_Device->GetLoadedDeviceName().c_str());
    else
        m_Device->SetEnabled(isEnabled);
}

// --- Loading ---

void VRDeviceManager::LoadDevice(const dynamic_array<core::string>& names, bool initializesNow)
{
    // Saved first, because UnloadDevice sets the name to None.
    const core::string previousName = m_LoadedDeviceName;
    UnloadDevice();
    // None ends the search if it has a record, and leaves no device: with A, None, B, a refusal by
    // A means that B isn't tried.
    for (const core::string& name : names)
        if (name == kNoDevice ? FindVRDeviceRecord(name) != nullptr : TryLoadDevice(name, previousName, initializesNow))
            break;
    m_WarnIfAlreadyLoaded = false;
}

bool VRDeviceManager::TryLoadDevice(const core::string& name, const core::string& previousName, bool initializesNow)
{
    const VRDeviceRecord* const record = FindVRDeviceRecord(name);
    if (!record)
        return false;
    if (m_WarnIfAlreadyLoaded && previousName == name)
        LogWarning("Invalid request to load VR Device %s that is already loaded. This might cause the device to unload "
                   "on some device configurations.",
                   name.c_str());
    m_Device = new VRDevice(*record);
    SetUnderlyingVRDevice(m_Device);
    if (initializesNow && !m_Device->Initialize(!m_LoadPending || m_EnablePending))
    {
        // UnloadDevice is passed by here, so the scales of a device that failed aren't remembered.
        m_Device->Shutdown();
        DestroyDevice();
        return false;
    }
    m_LoadedDeviceName = name;
    m_Initialized = initializesNow;
    m_DeviceLoadedEventPending = true;
    // Comes after Initialize, which sets a scale of its own. A render scale of 1.5 from before a
    // reload is thus put back.
    if (const auto scales = m_RememberedScales.find(name); scales != m_RememberedScales.end())
    {
        m_Device->SetEyeTextureResolutionScale(scales->second.renderScale);
        m_Device->SetRenderViewportScale(scales->second.viewportScale);
    }
    if (initializesNow)
        PrintfConsole("[VRDevice] Successfully created device %s.\n", name.c_str());
    return true;
}

void VRDeviceManager::UnloadDevice()
{
    m_LoadedDeviceName = kNoDevice;
    m_Initialized = m_DeviceLoadedEventPending = false;
    if (!m_Device)
        return;
    // Read before Shutdown, and under the device's own name, since m_LoadedDeviceName is None by
    // now.
    m_RememberedScales.insert_or_assign(
        m_Device->GetLoadedDeviceName(),
        Scales{m_Device->GetEyeTextureResolutionScale(), m_Device->GetRenderViewportScale()});
    m_Device->Shutdown();
    DestroyDevice();
}

void VRDeviceManager::DestroyDevice()
{
    // Withdrawn before the delete, so that the interface doesn't lead to a device that is being
    // destroyed.
    SetUnderlyingVRDevice(nullptr);
    delete std::exchange(m_Device, nullptr);
}

void VRDeviceManager::InvokeDeviceLoaded()
{
    const ScriptingClassPtr scriptClass =
        GetMonoManager() ? FindScriptingClass("QuarnEngine.VRModule.dll", "QuarnEngine.XR", "XRDevice") : nullptr;
    const ScriptingMethodPtr method =
        scriptClass ? FindScriptingMethodByName(scriptClass, "InvokeDeviceLoaded") : nullptr;
    // Without the scripting runtime, the class or the method, the event is silently skipped.
    if (!method)
        return;
    ScriptingInvocation invocation(method);
    invocation.AddString(m_LoadedDeviceName);
    invocation.Invoke();
}
