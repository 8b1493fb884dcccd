#pragma once

#include "Modules/XR/Device/XRDeviceLoaderInterface.h"

#include <map>

class VRDevice;

/// Chooses the head-mounted display among those that are registered, and owns it. Games name the displays that they
/// were built for, and "-vrmode" on the command line names others that come first; the first one that works is taken.
/// Scripts may ask for another one later, which is then loaded when the next frame begins:
///
///     VRDeviceManager::RequestLoad({"MockHMD"}, true, true);
///
/// A display that is loaded again gets back the scales of its eyes' pictures. Main thread only.
class VRDeviceManager final : public XRDeviceLoaderInterface
{
public:
    // The manager lives as long as the module.
    static void Initialize();
    static void Cleanup();

    VRDeviceManager();
    VRDeviceManager(const VRDeviceManager&) = delete;
    ~VRDeviceManager();

    /// Asks for one of these devices. Does nothing without a manager. `warnIfLoaded` says that a script asks for it.
    static void RequestLoad(const dynamic_array<core::string>& names, bool enable, bool warnIfLoaded);

    // For scripts

    void LoadDeviceByName(const dynamic_array<core::string>& names) override;
    /// The devices in the order in which they are tried. "None" stands for no display.
    dynamic_array<core::string> GetSupportedDevices() override;
    /// Sets whether cameras draw for the display.
    void SetEnabled(bool isEnabled) override;

private:
    struct Scales
    {
        float renderScale;
        float viewportScale;
    };

    void RegisterCallbacks(bool isRegistered);
    void LoadFirstDevice();
    void EnsureDeviceInitialized();
    void UnloadForGood();
    void OnEarlyUpdate();
    bool CheckQuitAndPause();
    static void DeactivateDevice();

    void LoadDevice(const dynamic_array<core::string>& names, bool initializesNow);
    bool TryLoadDevice(const core::string& name, const core::string& previousName, bool initializesNow);
    void UnloadDevice();
    void DestroyDevice();
    void InvokeDeviceLoaded();

    bool m_LoadPending = false;
    bool m_EnablePending = false;
    dynamic_array<core::string> m_RequestedNames;
    core::string m_LoadedDeviceName = "None";
    bool m_Initialized = false;
    bool m_DeviceLoadedEventPending = false;
    std::map<core::string, Scales> m_RememberedScales;
    bool m_WarnIfAlreadyLoaded = false;
    VRDevice* m_Device = nullptr; // installed as the engine's; null for "None"
};
