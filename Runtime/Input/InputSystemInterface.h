#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Modules/ModuleInterfaces.h"

// The platform's reports to the input-system package, which a game may use instead of the input manager, or beside it.
// The package's scripts know what they mean; the engine passes them on.

/// "KEYS" as a number.
constexpr uint32_t MakeInputCode(const char (&text)[5])
{
    return uint32_t(uint8_t(text[0])) << 24 | uint32_t(uint8_t(text[1])) << 16 | uint32_t(uint8_t(text[2])) << 8 |
           uint8_t(text[3]);
}

enum NativeInputEventType : uint32_t
{
    kInputEventState = MakeInputCode("STAT"),
    kInputEventDeltaState = MakeInputCode("DLTA"), ///< a piece of a state that is too long for one event
    kInputEventDeviceRemoved = MakeInputCode("DREM"),
    kInputEventConfigurationChanged = MakeInputCode("DCFG"),
    kInputEventText = MakeInputCode("TEXT"),
    kInputEventComposition = MakeInputCode("IMEC"),
    kInputEventCompositionString = MakeInputCode("IMES")
};

// Scripts read the events in place, and know this layout.
#pragma pack(push, 4)

/// Begins every event; more follows.
struct NativeInputEvent
{
    uint32_t type = 0;
    uint16_t size = 0; ///< of the whole event, in bytes
    uint16_t deviceID = 0;
    double time = 0;      ///< see GetTimeSinceStartup
    uint32_t eventID = 0; ///< is given when the event is queued
};
static_assert(sizeof(NativeInputEvent) == 20);

/// The whole state of a device, in a format that the code names.
template <class State, uint32_t kFormat>
struct NativeStateEvent : NativeInputEvent
{
    NativeStateEvent() : NativeInputEvent{kInputEventState, sizeof(NativeStateEvent)} {}

    uint32_t format = kFormat;
    State state = {};
};

#pragma pack(pop)

/// How the package tells what a device is.
struct InputDeviceDescription
{
    core::string interface;
    core::string type;
    core::string product;
    core::string manufacturer;
    core::string serial;
    core::string version;
    core::string capabilities; ///< JSON, or nothing
};

/// Answers for a device. It must not add or remove any.
class InputDeviceCallbacks
{
public:
    virtual ~InputDeviceCallbacks() = default;

    /// Does what the code asks for, with a buffer for arguments and results. Returns -1 when it can't. Main thread
    /// only.
    virtual int64_t IOCTL(uint32_t code, void* buffer, int32_t size) { return -1; }

    // Devices that don't report by themselves are asked, many times a second, on a thread of its own.

    virtual bool NeedsPolling() const { return false; }
    virtual void Poll() {}
};

/// The package's native half. Null when the game has none.
///
///     if (InputSystemInterface* inputSystem = GetInputSystemInterface())
///     {
///         event.deviceID = inputSystem->RegisterDevice({.interface = "OSX", .type = "Mouse"}, &callbacks);
///         ...
///         event.time = GetTimeSinceStartup();
///         inputSystem->QueueEvent(event);
///     }
///
/// Any thread may call it, except for Initialize and Shutdown. A time below 0 means now.
class InputSystemInterface
{
public:
    virtual ~InputSystemInterface() = default;

    /// Called when devices are going to be registered.
    virtual void Initialize() = 0;
    /// Called when devices are no longer needed.
    virtual void Shutdown() = 0;

    /// The callbacks may be null, and must live until the device is removed. 0 when there were too many devices.
    virtual uint16_t RegisterDevice(const InputDeviceDescription& description, InputDeviceCallbacks* callbacks) = 0;
    virtual uint16_t RegisterDeviceJSON(const core::string& description, InputDeviceCallbacks* callbacks) = 0;
    virtual void ReportDeviceRemoved(uint32_t deviceID, double time) = 0;
    /// Call it when a device has changed, such as the layout of a keyboard.
    virtual void ReportDeviceConfigurationChanged(uint32_t deviceID, double time) = 0;

    /// Copies the event, with a number of its own, which the given one gets, too. Returns false when it is too long, or
    /// when there is no room.
    virtual bool QueueEvent(NativeInputEvent& event) = 0;
    virtual void QueueTextEvent(uint32_t deviceID, uint32_t character, double time) = 0;
    /// `text` is all that an input method has composed so far.
    virtual void QueueCompositionEvent(uint32_t deviceID, const char16_t* text, uint32_t length, double time) = 0;

    /// Scripts get the newest events just before the frame renders, for what must not lag behind. Main thread.
    virtual void UpdateBeforeRender() {}
};
