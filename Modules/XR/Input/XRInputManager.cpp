/*
 * Spreads the engine's update, pause and reset callbacks to the registered subsystems and the
 * device listeners, and passes on what subsystems tell of their devices. A device ID holds a
 * subsystem's slot and an ID local to that subsystem; GetDevice and HandleEvent split it to find
 * whom to ask. Listeners enter themselves on construction and leave on destruction. A subsystem
 * has to register before it makes device IDs, and to report its devices gone before it gives up
 * its slot, since lookups go through the slot.
 */
#include "Modules/XR/Input/XRInputDeviceListener.h"

#include "Modules/XR/XRModuleEvents.h"
#include "Runtime/Core/GlobalCallbacks.h"

#include <algorithm>

static void UpdateEarly()
{
    XRInputManager::Get().UpdateAll(kXRInputUpdateFrame);
}
static void UpdateBeforeRender()
{
    XRInputManager::Get().UpdateAll(kXRInputUpdateBeforeRender);
}
static void Suspend(bool isPaused)
{
    XRInputManager::Get().SuspendAll(isPaused);
}
static void Reset()
{
    XRInputManager::Get().ResetListeners();
}

// Each Register here needs an Unregister with the same function in the destructor, or the callback
// would still call into a manager that is gone.
XRInputManager::XRInputManager()
{
    XRModuleEvents::Get().update.Register(&UpdateEarly);
    XRModuleEvents::Get().frameStarted.Register(&UpdateBeforeRender);
    XRModuleEvents::Get().pauseChanged.Register(&Suspend);
    GlobalCallbacks::Get().timeReset.Register(&Reset);
    GlobalCallbacks::Get().playerCleanup.Register(&Reset);
}

XRInputManager::~XRInputManager()
{
    XRModuleEvents::Get().update.Unregister(&UpdateEarly);
    XRModuleEvents::Get().frameStarted.Unregister(&UpdateBeforeRender);
    XRModuleEvents::Get().pauseChanged.Unregister(&Suspend);
    GlobalCallbacks::Get().timeReset.Unregister(&Reset);
    GlobalCallbacks::Get().playerCleanup.Unregister(&Reset);
}

// --- Subsystems ---

uint32_t XRInputManager::RegisterSubsystem(XRInputSubsystemInterface* subsystem)
{
    if (!subsystem)
        return kInvalidSlot;
    // A freed slot is taken again before the list grows. With {A, null, C} a new subsystem gets
    // slot 1; with {A, C} std::find returns end(), so the slot is 2 and the list grows.
    XRInputSubsystemInterface** const free = std::find(m_Subsystems.begin(), m_Subsystems.end(), nullptr);
    const uint32_t slot = uint32_t(free - m_Subsystems.begin());
    if (slot == m_Subsystems.size())
        m_Subsystems.push_back(subsystem);
    else
        *free = subsystem;
    return slot;
}

void XRInputManager::UnregisterSubsystem(uint32_t slot)
{
    // The entry is emptied, not erased: erasing would shift the later slots and break the device
    // IDs made from them. kInvalidSlot lies past the end and changes nothing.
    if (slot < m_Subsystems.size())
        m_Subsystems[slot] = nullptr;
}

XRInputSubsystemInterface* XRInputManager::GetSubsystem(uint32_t slot) const
{
    return slot < m_Subsystems.size() ? m_Subsystems[slot] : nullptr;
}

void XRInputManager::GetSubsystems(dynamic_array<XRInputSubsystemInterface*>& subsystems) const
{
    for (XRInputSubsystemInterface* subsystem : m_Subsystems)
        if (subsystem)
            subsystems.push_back(subsystem);
}

XRResult XRInputManager::HandleEvent(uint32_t code, uint64_t deviceId, void* buffer, uint32_t size) const
{
    XRInputSubsystemInterface* const subsystem = GetSubsystem(SlotOf(deviceId));
    return subsystem ? subsystem->HandleEvent(code, LocalIdOf(deviceId), buffer, size) : kXRFailure;
}

// Scripts may end subsystems while they hear of an update, so both lists are read again at each step.

void XRInputManager::UpdateAll(uint32_t updateType)
{
    for (uint32_t slot = 0; slot < m_Subsystems.size(); ++slot)
        if (XRInputSubsystemInterface* const subsystem = m_Subsystems[slot]; subsystem && subsystem->IsActive())
            subsystem->Update(updateType);
    // Listeners come after the subsystems, so the devices already hold this pass's values when
    // they hear of it.
    for (uint32_t i = 0; i < m_Listeners.size(); ++i)
        m_Listeners[i]->OnUpdate(updateType);
}

void XRInputManager::SuspendAll(bool isPaused)
{
    // Unlike in UpdateAll, inactive subsystems are told too: one that is started during a pause
    // has to know of it.
    for (uint32_t slot = 0; slot < m_Subsystems.size(); ++slot)
        if (m_Subsystems[slot])
            m_Subsystems[slot]->SetSuspended(isPaused);
}

// --- Devices ---

XRInputDevice* XRInputManager::GetDevice(uint64_t deviceId) const
{
    XRInputSubsystemInterface* const subsystem = GetSubsystem(SlotOf(deviceId));
    return subsystem ? subsystem->FindDevice(LocalIdOf(deviceId)) : nullptr;
}

void XRInputManager::OnDeviceConnected(const XRInputDevice& device)
{
    const uint64_t id = device.definition.deviceId;
    if (std::ranges::count(m_ConnectedDeviceIds, id))
        return;
    // Listed before the listeners are told, so one that reads GetConnectedDeviceIds finds the new
    // device there. Disconnection runs the other way round and removes the ID last.
    m_ConnectedDeviceIds.push_back(id);
    for (XRInputDeviceListener* listener : m_Listeners)
        listener->OnDeviceConnected(device);
}

void XRInputManager::OnDeviceDisconnected(const XRInputDevice& device)
{
    const uint64_t id = device.definition.deviceId;
    if (!std::ranges::count(m_ConnectedDeviceIds, id))
        return;
    for (XRInputDeviceListener* listener : m_Listeners)
        listener->OnDeviceDisconnected(device);
    erase(m_ConnectedDeviceIds, id);
}

void XRInputManager::OnDeviceConfigurationChanged(const XRInputDevice& device)
{
    for (XRInputDeviceListener* listener : m_Listeners)
        listener->OnDeviceConfigurationChanged(device);
}

// --- Listeners ---

void XRInputManager::ResetListeners()
{
    for (XRInputDeviceListener* listener : m_Listeners)
        listener->Reset();
}

XRInputDeviceListener::XRInputDeviceListener()
{
    XRInputManager::Get().m_Listeners.push_back(this);
}

XRInputDeviceListener::~XRInputDeviceListener()
{
    erase(XRInputManager::Get().m_Listeners, this);
}

void XRInputDeviceListener::ReplayConnectedDevices()
{
    const XRInputManager& manager = XRInputManager::Get();
    // A listener hears only of connections made after its construction. This gives it the earlier
    // ones, in their order, without calling any other listener. An ID whose device can't be found
    // is skipped.
    for (const uint64_t id : manager.GetConnectedDeviceIds())
        if (const XRInputDevice* const device = manager.GetDevice(id))
            OnDeviceConnected(*device);
}
