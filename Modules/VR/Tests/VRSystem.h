/*
 * Sets up the engine's VR side for tests and drives it by hand, without the player's main loop.
 * VRPlayer prepares settings, resources and the device manager, StartPlayer sends the events of a
 * starting player, and PlayFrame sends those of one frame around the drawing. VRSystem joins it to
 * a RenderingSystem, which has to exist first.
 */
#pragma once

#include "Modules/VR/VRDeviceManager.h"
#include "Modules/VR/VRDeviceRegistry.h"
#include "Modules/XR/Device/VRDeviceCallbacks.h"
#include "Modules/XR/XRModuleEvents.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "TestFolders.h"
#include "Tests/Support/RenderingSystem.h"

/// A player that was built for some head-mounted displays, beside a RenderingSystem:
///
///     GetVRDeviceRegistration().RegisterVRDevice(record);
///     StartPlayer();
///     PlayFrame();
struct VRPlayer
{
    explicit VRPlayer(std::initializer_list<core::string> enabledDevices)
    {
        GetBuildSettings().enabledVRDevices = enabledDevices;
        GetPersistentManager()->SetPathRemap("library/quarn default resources",
                                             TEST_BUILD_FOLDER "/Resources/quarn default resources");
        // The resources are found through the path set just above, so the order matters.
        GetBuiltinResourceManager().RegisterResources();
        VRDeviceManager::Initialize();
    }
    ~VRPlayer()
    {
        VRDeviceManager::Cleanup();
        GetBuiltinResourceManager().DestroyLoadedResources();
    }

    /// The graphics device is there already, which makes no difference here.
    static void StartPlayer()
    {
        GlobalCallbacks::Get().gfxDeviceStarting.Invoke();
        GlobalCallbacks::Get().firstSceneStarting.Invoke();
    }

    /// The headset is taken off, and put on anew.
    static void Restart(StereoRenderingPath path)
    {
        // Has to be set before the manager is initialized, so that the new device starts with it.
        // Plug-ins are not registered again here.
        GetPlayerSettings().m_StereoRenderingPath = path;
        VRDeviceManager::Cleanup();
        VRDeviceManager::Initialize();
        StartPlayer();
    }

    // The type needs its default because a default argument alone can't be used to deduce it.
    // Another function without parameters may take the place of the drawing.
    template <class Render = void (*)()>
    static void PlayFrame(const Render& render = &RenderingSystem::RenderFrame)
    {
        XRModuleEvents& events = XRModuleEvents::Get();
        events.earlyUpdate.Invoke();
        events.update.Invoke();
        events.frameStarted.Invoke();
        render();
        events.frameComplete.Invoke();
        events.framePostPresent.Invoke();
    }

    // There must be a device, as the pointer is followed unchecked. Ask again after a restart
    // instead of keeping the reference.
    static VRDeviceInterface& GetDevice() { return *GetVRDeviceInterface(); }
};

// The order of the bases makes the rendering system come first and go last, so VRPlayer finds it
// in its constructor and its destructor.
struct VRSystem : RenderingSystem, VRPlayer
{
    explicit VRSystem(std::initializer_list<core::string> enabledDevices, int width = 64, int height = 64)
        : RenderingSystem(width, height), VRPlayer(enabledDevices)
    {
    }
};
