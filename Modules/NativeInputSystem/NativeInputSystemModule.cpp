/*
 * Connects the native input system with the engine and with scripts. Initialize installs it as the
 * engine's input interface and puts its updates into the player loop, and Cleanup takes both out
 * again. The update before rendering has no step here; it comes through the interface's
 * UpdateBeforeRender. The calls for scripts mostly forward to the one instance that
 * NativeInputSystem::Get returns.
 */
#include "Modules/NativeInputSystem/NativeInputSystem.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#define INPUT_SYSTEM "QuarnEngineInternal.Input.NativeInputSystem::"

namespace
{
bool s_AllowsDeviceCreationFromEvents; // only scripts use it

void BindCalls()
{
    using System = NativeInputSystem;
    BindInternalCall(INPUT_SYSTEM "set_hasDeviceDiscoveredCallback",
                     [](bool hasCallback) { System::Get().SetHasDeviceDiscoveredCallback(hasCallback); });
    // The same clock that stamps events reported with a negative time, so scripts can compare the
    // two.
    BindInternalCall<&GetTimeSinceStartup>(INPUT_SYSTEM "get_currentTime");
    BindInternalCall(INPUT_SYSTEM "get_currentTimeOffsetToRealtimeSinceStartup",
                     [] { return System::Get().GetTimeOffset(); });
    BindInternalCall(INPUT_SYSTEM "AllocateDeviceId", [] { return int32_t(System::Get().AllocateDeviceID()); });
    // A null event gives false, as does one that can't be queued.
    BindInternalCall(INPUT_SYSTEM "QueueInputEvent",
                     [](NativeInputEvent* event) { return event && System::Get().QueueEvent(*event); });
    BindInternalCall(INPUT_SYSTEM "IOCTL", [](int32_t device, uint32_t code, void* buffer, int32_t size)
                     { return System::Get().IOCTL(device, code, buffer, size); });
    BindInternalCall(INPUT_SYSTEM "SetPollingFrequency",
                     [](float frequency) { System::Get().SetPollingFrequency(frequency); });
    BindInternalCall(INPUT_SYSTEM "Update", [](int32_t type) { System::Get().Update(type); });
    BindInternalCall(INPUT_SYSTEM "GetBackgroundEventBufferSize",
                     [] { return int32_t(System::kBackgroundBufferSize); });
    BindInternalCall(INPUT_SYSTEM "get_allowInputDeviceCreationFromEvents",
                     [] { return s_AllowsDeviceCreationFromEvents; });
    BindInternalCall(INPUT_SYSTEM "set_allowInputDeviceCreationFromEvents",
                     [](bool isAllowed) { s_AllowsDeviceCreationFromEvents = isAllowed; });
}

// A loop step takes no arguments, so each kind of update gets a function of its own.
template <InputUpdateType kType>
void Update()
{
    NativeInputSystem::Get().Update(kType);
}

void ResetTime()
{
    NativeInputSystem::Get().ResetTime();
}

void Initialize()
{
    SetInputSystemInterface(&NativeInputSystem::Get());
    SetPlayerLoopStep(PlayerLoopSystem::FixedUpdate_NewInputFixedUpdate, &Update<kInputUpdateFixed>);
    SetPlayerLoopStep(PlayerLoopSystem::PreUpdate_NewInputUpdate, &Update<kInputUpdateDynamic>);
    // Cleanup leaves this callback registered. Without the test, a second Initialize would
    // register it again.
    if (!GlobalCallbacks::Get().timeReset.IsRegistered(&ResetTime))
        GlobalCallbacks::Get().timeReset.Register(&ResetTime);
}

void Cleanup()
{
    // Polling ends first, so no device is polled while the system is being disconnected.
    NativeInputSystem::Get().Shutdown();
    SetPlayerLoopStep(PlayerLoopSystem::FixedUpdate_NewInputFixedUpdate, nullptr);
    SetPlayerLoopStep(PlayerLoopSystem::PreUpdate_NewInputUpdate, nullptr);
    SetInputSystemInterface(nullptr);
}
} // namespace

void RegisterModule_NativeInputSystem()
{
    // Static, so that the module and its callbacks outlive this call.
    static Module module{.registerInternalCalls = &BindCalls, .initialize = &Initialize, .cleanup = &Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}
