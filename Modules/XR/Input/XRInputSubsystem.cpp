/*
 * Joins a plug-in's callbacks to the engine's devices. Reports from any thread go into the queue
 * m_Events; HandleReports applies them on the main thread, where it connects and disconnects
 * devices and raises flags for scripts. Update then has the plug-in fill each device's state, and
 * last of all tells scripts of the flags. m_ProviderRunning spans the time from Start to Stop,
 * pauses included, while m_Suspended marks the pauses. Initialize must come first, since the slot
 * it gets goes into each device ID.
 */
#include "Modules/XR/Input/XRInputSubsystem.h"

#include "Modules/XR/Input/XRInputSubsystemDescriptor.h"
#include "Modules/XR/XRScriptingClasses.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/ScriptingInvocation.h"

#include <algorithm>
#include <utility>

using Provider = XRInputProviderCallbacks;

// --- The provider ---

/// Replaces the functions that a provider lacks. Null lacks all of them.
static Provider Complete(const Provider* given)
{
    Provider provider = given ? *given : Provider();
    const auto complete = [&](auto... functions)
    { (SetProviderFunction(provider.*functions, provider.*functions), ...); };
    // A new callback has to be added to this list too. Call invokes functions without a check for
    // null, so one missing here would crash with a plug-in that doesn't set it.
    complete(&Provider::OnUpdate, &Provider::DescribeDevice, &Provider::RefreshCharacteristics,
             &Provider::UpdateDeviceState, &Provider::HandleEvent, &Provider::Recenter, &Provider::SendHapticImpulse,
             &Provider::SendHapticBuffer, &Provider::GetHapticCapabilities, &Provider::StopHaptics,
             &Provider::GetTrackingOriginMode, &Provider::GetSupportedTrackingOriginModes,
             &Provider::TrySetTrackingOriginMode, &Provider::QueryDeviceStateAtTime);
    return provider;
}

// Complete from the start, so Call works even before a plug-in has registered its provider.
XRInputSubsystem::XRInputSubsystem() : m_Provider(Complete(nullptr)) {}

XRInputSubsystem::~XRInputSubsystem() = default;

XRResult XRInputSubsystem::RegisterInputProvider(const Provider* provider)
{
    const bool isValid = provider && provider->DescribeDevice && provider->UpdateDeviceState && provider->HandleEvent;
    m_Provider = Complete(isValid ? provider : nullptr);
    return isValid ? kXRSuccess : kXRInvalidArguments;
}

// --- Lifecycle ---

int32_t XRInputSubsystem::Initialize()
{
    const int32_t result = SubsystemInstance::Initialize();
    // Only a subsystem that was initialized takes a slot; otherwise m_ManagerIndex stays
    // kInvalidSlot.
    if (result == 0)
        m_ManagerIndex = XRInputManager::Get().RegisterSubsystem(this);
    return result;
}

void XRInputSubsystem::EnableLegacyInput(bool isEnabled) const
{
    // Subsystems whose descriptor doesn't ask for it leave the setting alone, both when they start
    // and when they stop.
    if (static_cast<const XRInputSubsystemDescriptor&>(GetDescriptor()).disablesLegacyInput)
        XRInputManager::Get().SetLegacyInputEnabled(isEnabled);
}

int32_t XRInputSubsystem::Start()
{
    m_ProviderRunning = true; // it may already report devices while it starts
    EnableLegacyInput(false);
    // During a pause the plug-in isn't started yet, and this counts as success. m_ProviderRunning
    // is set, so SetSuspended(false) starts it later.
    const int32_t result = m_Suspended ? 0 : SubsystemInstance::Start();
    if (result != 0)
    {
        m_ProviderRunning = false;
        EnableLegacyInput(true);
    }
    return result;
}

void XRInputSubsystem::Stop()
{
    EnableLegacyInput(true);
    if (!m_Suspended)
        SubsystemInstance::Stop();
    // Comes after the plug-in has stopped but before m_ProviderRunning is cleared: disconnections
    // that it reports while stopping are still accepted, and are applied here. Devices left after
    // that are logged, and stay until Shutdown.
    HandleReports();
    m_ProviderRunning = false;
    if (!m_Devices.empty())
        LogError("[XRInputSubsystem] An Input Subsystem has been stopped but still has lingering devices.");
}

void XRInputSubsystem::Shutdown()
{
    if (m_ProviderRunning)
        Stop(); // first, since the provider may still connect devices
    // Disconnect removes the front device, which ends the loop. The slot is given up only
    // afterwards, so listeners can still find each device through the manager while they are told
    // that it goes.
    while (!m_Devices.empty())
        Disconnect(LocalIdOf(m_Devices.front()->definition.deviceId));
    XRInputManager::Get().UnregisterSubsystem(std::exchange(m_ManagerIndex, XRInputManager::kInvalidSlot));
    SubsystemInstance::Shutdown();
}

void XRInputSubsystem::SetSuspended(bool isSuspended)
{
    // Calls the base class on purpose: this class's own Stop would also switch legacy input back
    // on, clear m_ProviderRunning and complain of the devices that remain. A subsystem that isn't
    // running only notes the pause, for Start to read.
    if (m_ProviderRunning && isSuspended)
        SubsystemInstance::Stop();
    else if (m_ProviderRunning)
        SubsystemInstance::Start();
    m_Suspended = isSuspended;
}

ScriptingClassPtr XRInputSubsystem::GetScriptingClass() const
{
    return GetXRModuleScriptingClasses().XRInputSubsystem;
}

// --- What the plug-in reports ---

XRResult XRInputSubsystem::Report(uint32_t localDeviceId, XRInputEvent::Kind kind)
{
    m_Events.Enqueue({localDeviceId, kind});
    return kXRSuccess;
}

XRResult XRInputSubsystem::ReportDeviceConnected(uint32_t localDeviceId)
{
    // kNoXRDevice is kept for reports that concern no device, such as a new tracking origin.
    if (localDeviceId == kNoXRDevice)
        return kXRInvalidArguments;
    if (m_ProviderRunning)
        return Report(localDeviceId, XRInputEvent::kConnected);
    LogError("[XRInputSubsystem] A device connection has been reported but the provider is not currently running.");
    return kXRFailure;
}

XRResult XRInputSubsystem::ReportDeviceDisconnected(uint32_t localDeviceId)
{
    if (localDeviceId == kNoXRDevice)
        return kXRInvalidArguments;
    if (m_ProviderRunning)
        return Report(localDeviceId, XRInputEvent::kDisconnected);
    LogError("[XRInputSubsystem] A device disconnection has been reported but the provider is not currently running.");
    return kXRFailure;
}

XRResult XRInputSubsystem::ReportDeviceCharacteristicsChanged(uint32_t localDeviceId)
{
    // Accepted even when the provider isn't running. If the device is unknown by the time the
    // report is handled, RefreshCharacteristics ignores it.
    return localDeviceId == kNoXRDevice ? kXRInvalidArguments
                                        : Report(localDeviceId, XRInputEvent::kCharacteristicsChanged);
}

XRResult XRInputSubsystem::ReportTrackingOriginChanged()
{
    return Report(kNoXRDevice, XRInputEvent::kTrackingOriginChanged);
}

XRResult XRInputSubsystem::SetTrackingBoundary(const Vector3f* points, uint32_t count)
{
    // Null is fine for an empty boundary: with a count of 0, assign gets an empty range.
    if (!points && count != 0)
        return kXRFailure;
    {
        // The points are stored before the event is queued, so whoever learns of the change finds
        // them in GetBoundaryPoints. The lock is let go before Report.
        Mutex::AutoLock lock(m_BoundaryMutex);
        m_BoundaryPoints.assign(points, points + count);
    }
    return Report(kNoXRDevice, XRInputEvent::kBoundaryChanged);
}

void XRInputSubsystem::HandleReports()
{
    // Empties the queue, reports that arrive meanwhile included. If device 3 is reported gone and
    // then connected again within one frame, the old device is removed first and a new one
    // described.
    for (XRInputEvent event; m_Events.Dequeue(event);)
    {
        switch (event.kind)
        {
        case XRInputEvent::kConnected:
            Connect(event.localDeviceId);
            break;
        case XRInputEvent::kDisconnected:
            if (FindDevice(event.localDeviceId))
                Disconnect(event.localDeviceId);
            else
                PrintfConsole("[XRInputSubsystem] A device disconnection with the id %u has been reported but no "
                              "device with that id was connected.\n",
                              event.localDeviceId);
            break;
        case XRInputEvent::kCharacteristicsChanged:
            RefreshCharacteristics(event.localDeviceId);
            break;
        case XRInputEvent::kTrackingOriginChanged:
            // Only a flag, so that several reports lead to one call of the scripts, which Update
            // makes once the device states are filled.
            m_TrackingOriginChanged = true;
            break;
        case XRInputEvent::kBoundaryChanged:
            m_BoundaryChanged = true;
            break;
        }
    }
}

void XRInputSubsystem::Connect(uint32_t localDeviceId)
{
    if (FindDevice(localDeviceId))
    {
        LogError("[XRInputSubsystem] A device connection with the id %u has been reported twice without being "
                 "disconnected.",
                 localDeviceId);
        return;
    }
    XRInputDeviceDefinition definition;
    // Set before the plug-in describes the device. The slot in the ID keeps equal local IDs of two
    // subsystems apart.
    definition.deviceId = MakeDeviceId(m_ManagerIndex, localDeviceId);
    if (Call(&Provider::DescribeDevice, localDeviceId, &definition) != kXRSuccess)
        return;
    // Added before the manager is told, so that listeners can look the device up by its ID. Each
    // device is allocated on its own, so pointers to it stay valid when the array grows.
    m_Devices.push_back(std::make_unique<XRInputDevice>(definition));
    XRInputManager::Get().OnDeviceConnected(*m_Devices.back());
}

void XRInputSubsystem::Disconnect(uint32_t localDeviceId)
{
    // The device must be connected, as the result of the search isn't checked: HandleReports asks
    // FindDevice first, and Shutdown passes the ID of a device it has just read.
    const auto device = std::ranges::find_if(m_Devices, [&](const auto& each)
                                             { return LocalIdOf(each->definition.deviceId) == localDeviceId; });
    // Told before the device is erased, since listeners get a reference to it.
    XRInputManager::Get().OnDeviceDisconnected(**device);
    m_Devices.erase(device);
}

void XRInputSubsystem::RefreshCharacteristics(uint32_t localDeviceId)
{
    XRInputDevice* const device = FindDevice(localDeviceId);
    uint32_t characteristics = 0;
    // The plug-in isn't asked about a device that is gone. If it fails, the old characteristics
    // stay and no listener is called.
    if (!device || Call(&Provider::RefreshCharacteristics, localDeviceId, &characteristics) != kXRSuccess)
        return;
    device->definition.characteristics = characteristics;
    XRInputManager::Get().OnDeviceConfigurationChanged(*device);
}

// --- Every frame ---

static void TellScripts(ScriptingMethodPtr XRScriptingClasses::*method, void* subsystem)
{
    const ScriptingMethodPtr found = GetXRModuleScriptingClasses().*method;
    if (!found)
        return;
    ScriptingInvocation call(found);
    call.AddIntPtr(subsystem);
    call.Invoke();
}

void XRInputSubsystem::Update(uint32_t updateType)
{
    Call(&Provider::OnUpdate, updateType);
    // Devices come and go with the frame update, not before rendering. A connection reported in
    // OnUpdate before rendering waits for the next frame update, unless Stop handles it sooner.
    if (updateType == kXRInputUpdateFrame)
        HandleReports();
    // Runs after the reports, so a device that has just been connected gets its values in the same
    // frame.
    for (const std::unique_ptr<XRInputDevice>& device : m_Devices)
        Call(&Provider::UpdateDeviceState, LocalIdOf(device->definition.deviceId), updateType, &device->state);

    // Scripts may destroy this subsystem, so its members are read before any script runs.
    void* const self = static_cast<SubsystemInstance*>(this);
    // Cleared before scripts run, so a change that they cause is kept for the next update. A
    // script that calls TryRecenter from the event sets the flag anew instead of having it wiped
    // afterwards.
    const bool hasNewOrigin = std::exchange(m_TrackingOriginChanged, false);
    const bool hasNewBoundary = std::exchange(m_BoundaryChanged, false);
    if (hasNewOrigin)
        TellScripts(&XRScriptingClasses::XRInputSubsystem_InvokeTrackingOriginUpdatedEvent, self);
    if (hasNewBoundary)
        TellScripts(&XRScriptingClasses::XRInputSubsystem_InvokeBoundaryChangedEvent, self);
}

// --- Devices ---

XRInputDevice* XRInputSubsystem::FindDevice(uint32_t localDeviceId)
{
    for (const std::unique_ptr<XRInputDevice>& device : m_Devices)
        if (LocalIdOf(device->definition.deviceId) == localDeviceId)
            return device.get();
    return nullptr;
}

XRInputDevice* XRInputSubsystem::GetDevice(uint64_t deviceId)
{
    // The slot is compared too, since a device of another subsystem may have the same local ID.
    return SlotOf(deviceId) == m_ManagerIndex ? FindDevice(LocalIdOf(deviceId)) : nullptr;
}

dynamic_array<uint64_t> XRInputSubsystem::GetDeviceIds()
{
    dynamic_array<uint64_t> ids;
    for (const std::unique_ptr<XRInputDevice>& device : m_Devices)
        ids.push_back(device->definition.deviceId);
    return ids;
}

XRResult XRInputSubsystem::QueryDeviceStateAtTime(uint64_t deviceId, int64_t time)
{
    XRInputDevice* const device = GetDevice(deviceId);
    if (!device)
        return kXRInvalidArguments;
    if (!device->definition.canQueryForDeviceStateAtTime)
        return kXRNotSupported;
    // Writes to stateAtTime, so the values of the last update in state aren't touched.
    return Call(&Provider::QueryDeviceStateAtTime, time, LocalIdOf(deviceId), &device->stateAtTime);
}

// --- Events ---

XRResult XRInputSubsystem::HandleEvent(uint32_t code, uint32_t localDeviceId, void* buffer, uint32_t size)
{
    const bool isBare = !buffer && size == 0;
    // T comes from the pointer's type, so the size is compared with that of the struct the event
    // carries. It has to be asked before any field is read.
    const auto holds = [&]<class T>(const T*) { return buffer && size == sizeof(T); };
    switch (code)
    {
    case kXREventRecenter:
        return isBare ? Call(&Provider::Recenter) : kXRInvalidArguments;
    case kXREventHapticImpulse:
    {
        const auto* const impulse = static_cast<const XRHapticImpulse*>(buffer);
        // The ranges are negated as a whole so that NaN is refused: each comparison with it is
        // false. An amplitude of 1 passes, 1.5 doesn't.
        if (!holds(impulse) || !(impulse->duration >= 0 && impulse->amplitude >= 0 && impulse->amplitude <= 1))
            return kXRInvalidArguments;
        return Call(&Provider::SendHapticImpulse, localDeviceId, impulse->channel, impulse->amplitude,
                    impulse->duration);
    }
    case kXREventHapticBuffer:
    {
        const auto* const haptics = static_cast<const XRHapticBuffer*>(buffer);
        // The buffer always has the size of the whole struct, even if fewer bytes are used; the
        // inner size may not exceed the room in it.
        if (!holds(haptics) || haptics->size > XRHapticBuffer::kMaxSize)
            return kXRInvalidArguments;
        return Call(&Provider::SendHapticBuffer, localDeviceId, haptics->channel, haptics->size, &haptics->bytes[0]);
    }
    case kXREventHapticCapabilities:
    {
        auto* const capabilities = static_cast<XRHapticCapabilities*>(buffer);
        return holds(capabilities) ? Call(&Provider::GetHapticCapabilities, localDeviceId, capabilities)
                                   : kXRInvalidArguments;
    }
    case kXREventStopHaptics:
        return isBare ? Call(&Provider::StopHaptics, localDeviceId) : kXRInvalidArguments;
    default:
        // Other codes go to the plug-in with their buffer unchecked, as only it knows what they
        // carry.
        return Call(&Provider::HandleEvent, code, localDeviceId, buffer, size);
    }
}

// --- For scripts ---

bool XRInputSubsystem::TryRecenter()
{
    const bool isDone = Call(&Provider::Recenter) == kXRSuccess;
    // Or-ed in, so that a failure here doesn't wipe a change that scripts haven't heard of yet.
    // They're told in the next Update.
    m_TrackingOriginChanged |= isDone;
    return isDone;
}

bool XRInputSubsystem::TrySetTrackingOriginMode(uint32_t mode)
{
    const bool isDone = Call(&Provider::TrySetTrackingOriginMode, mode) == kXRSuccess;
    m_TrackingOriginChanged |= isDone;
    return isDone;
}

uint32_t XRInputSubsystem::GetTrackingOriginMode()
{
    uint32_t mode = 0;
    // What a failing plug-in may have written to mode is dropped.
    return Call(&Provider::GetTrackingOriginMode, &mode) == kXRSuccess ? mode : 0;
}

uint32_t XRInputSubsystem::GetSupportedTrackingOriginModes()
{
    uint32_t modes = 0;
    Call(&Provider::GetSupportedTrackingOriginModes, &modes);
    return modes;
}

dynamic_array<Vector3f> XRInputSubsystem::GetBoundaryPoints() const
{
    // SetTrackingBoundary may run on another thread, so the copy is made under the lock, which is
    // held until the returned array is built.
    Mutex::AutoLock lock(m_BoundaryMutex);
    return m_BoundaryPoints;
}
