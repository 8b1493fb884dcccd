/*
 * Offers plug-ins a table of functions to ask for the renderer, to hear of device events and to
 * reserve event numbers. The table is registered under its identifier during static
 * initialisation. Device events arrive through SendDeviceEventToPluginCallbacks, which records the
 * renderer and then calls whatever is registered.
 */
#include "Runtime/Mono/Plugins/GraphicsPluginInterface.h"

#include "Runtime/Core/CallbackArray.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"
#include "Runtime/Threads/Mutex.h"

#include <atomic>

namespace
{
using DeviceEventCallback = void (*)(int32_t event);

/// The interface as plug-ins know it: the order of the functions is fixed.
struct GraphicsInterface
{
    int32_t (*getRenderer)();
    void (*registerDeviceEventCallback)(DeviceEventCallback callback);
    void (*unregisterDeviceEventCallback)(DeviceEventCallback callback);
    int32_t (*reserveEventIDRange)(int32_t count);
};

// Atomic because plug-ins read it without taking the lock.
std::atomic<int32_t> s_Renderer{kGfxDeviceNull};
std::atomic<int32_t> s_NextEventID;
Mutex s_CallbacksMutex; // callbacks may register others
constinit CallbackArray<int32_t> s_Callbacks = {};

void RegisterDeviceEventCallback(DeviceEventCallback callback)
{
    Mutex::AutoLock lock(s_CallbacksMutex);
    s_Callbacks.Register(callback);
}

void UnregisterDeviceEventCallback(DeviceEventCallback callback)
{
    Mutex::AutoLock lock(s_CallbacksMutex);
    s_Callbacks.Unregister(callback);
}

GraphicsInterface s_Interface = {
    [] { return s_Renderer.load(); },
    &RegisterDeviceEventCallback,
    &UnregisterDeviceEventCallback,
    [](int32_t count) { return s_NextEventID.fetch_add(count); },
};
const PluginInterfaceRegistration s_Registration({0x7CBA0A9CA4DDB544, 0x8C5AD4926EB17B11}, &s_Interface);
const InitializeCleanupRecord s_Record(
    [](void*)
    {
        constexpr int32_t kFirstFreeEventID = 11; // those below are the engine's own
        s_NextEventID = kFirstFreeEventID;
    },
    nullptr);
} // namespace

void SendDeviceEventToPluginCallbacks(GfxDeviceType renderer, PluginDeviceEvent event)
{
    // Stored before the callbacks run, so one that asks for the renderer gets the new one. A
    // shutdown leaves the last value in place.
    if (event == kPluginDeviceInitialize)
        s_Renderer = int32_t(renderer);
    Mutex::AutoLock lock(s_CallbacksMutex);
    s_Callbacks.Invoke(event);
}
