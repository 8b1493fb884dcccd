/*
 * Gathers input events into one buffer and lends it to scripts at each update. Events of the main
 * thread are appended at once, while those of other threads go through a ring that Update empties
 * just before it hands the buffer over. What is queued while scripts read goes to a second buffer,
 * so that the first neither moves nor grows under them. Devices get their numbers here, are
 * announced to scripts once, and are polled by a thread that starts with the first device that
 * needs it. One lock guards both device lists.
 */
#include "Modules/NativeInputSystem/NativeInputSystem.h"

#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Mono/ScriptingClassTable.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Serialize/JSONWrite.h"

#include <algorithm>
#include <cstring>
#include <utility>

static LazyStaticObject<NativeInputSystem> s_InputSystem(kMemManager, "Managers", "NativeInputSystem");

NativeInputSystem& NativeInputSystem::Get()
{
    return *s_InputSystem;
}

NativeInputSystem::NativeInputSystem()
{
    // Room for the first events. Append makes more when this is full; m_LateEvents begins with
    // none and gets its memory in the same way.
    constexpr uint32_t kFirstCapacity = 8192;
    m_BackgroundEvents.Initialize(kBackgroundBufferSize);
    m_Events.storage.resize_uninitialized(kFirstCapacity);
    m_Events.Adopt(m_Events.storage.data(), kFirstCapacity);
}

void NativeInputSystem::ResetTime()
{
    m_TimeOffset = GetTimeSinceStartup();
}

// A negative time stands for "now". Any other time is kept, including 0.
static double GetEventTime(double time)
{
    return time < 0 ? GetTimeSinceStartup() : time;
}

// --- Events ---

static constexpr uint32_t AlignEvent(uint32_t size)
{
    return RoundUp(size, 4);
}

// Without memory the capacity becomes 0, so the next Append allocates anew. The used size and the
// count are left for the caller to set.
void NativeInputSystem::EventBuffer::Adopt(uint8_t* memory, uint32_t newCapacity)
{
    data = memory;
    capacity = memory ? newCapacity : 0;
}

void NativeInputSystem::EventBuffer::Append(const void* event, uint32_t size)
{
    // The gap is put before the new event, not after it, so usedSize ends with the last event's
    // own bytes. After an event of 21 bytes, one of 1024 begins at 24 and ends at 1048.
    const uint32_t begin = AlignEvent(usedSize), end = begin + size;
    if (end > capacity)
    {
        dynamic_array<uint8_t> larger(kMemManager);
        // Doubling keeps copies rare when many small events come; a single event that needs more
        // than that still fits. With 8192 bytes and an end of 8200, the new size is 16384.
        larger.resize_uninitialized(std::max(end, 2 * capacity));
        std::copy_n(data, usedSize, larger.data());
        // The old memory is freed here only if it was our own. Memory that scripts put in place is
        // merely no longer used.
        storage = std::move(larger);
        Adopt(storage.data(), uint32_t(storage.size()));
    }
    memcpy(data + begin, event, size);
    usedSize = end;
    ++eventCount;
}

void NativeInputSystem::AppendEvent(const void* event, uint32_t size)
{
    (m_AreScriptsReading ? m_LateEvents : m_Events).Append(event, size);
}

// Returns false for a size out of range or when the ring has no room. A state that is too large is
// split instead of refused. On success the event has been copied, so the caller may reuse its
// memory.
bool NativeInputSystem::QueueEvent(NativeInputEvent& event)
{
    constexpr uint32_t kMinEventSize = 8;
    const uint32_t size = event.size;
    if (size > kMaxEventSize && event.type == kInputEventState)
    {
        QueueStateInPieces(event);
        return true;
    }
    if (size < kMinEventSize || size > kMaxEventSize)
        return false;
    const uint32_t id = m_NextEventID++;
    // A shorter event has no room for the number, and writing it would run past the event's end.
    if (size >= sizeof(event))
        event.eventID = id;
    if (Thread::IsMainThread())
    {
        AppendEvent(&event, size);
        return true;
    }
    const MessageRingBuffer::Message message = m_BackgroundEvents.Reserve(size);
    if (!message)
        return false;
    // The count goes up only after the commit, so TakeBackgroundEvents never counts a message that
    // is still being written.
    m_BackgroundEvents.Commit(message, &event);
    ++m_BackgroundEventCount;
    return true;
}

// Sends a large state as delta states, each with the offset of its part. An event of 1025 bytes
// has 24 bytes of header and format, so 1001 bytes of state remain: 996 go into a piece of 1024
// bytes, and 5 into one of 33. Each piece passes through QueueEvent and gets a number of its own;
// being neither a state nor too large, it is not split again.
void NativeInputSystem::QueueStateInPieces(const NativeInputEvent& event)
{
    constexpr uint32_t kPieceSize = 996;
    struct : NativeInputEvent
    {
        uint32_t format;
        uint32_t offset;
        uint8_t state[kPieceSize];
    } piece = {};
    constexpr uint32_t kHeaderSize = sizeof(piece) - kPieceSize;
    static_assert(sizeof(piece) == kMaxEventSize);

    // The format follows the event's header directly, and the state follows the format.
    const uint8_t* const format = reinterpret_cast<const uint8_t*>(&event) + sizeof(event);
    const uint8_t* const state = format + sizeof(piece.format);
    const uint32_t stateSize = event.size - uint32_t(sizeof(event) + sizeof(piece.format));
    piece.type = kInputEventDeltaState;
    piece.deviceID = event.deviceID;
    piece.time = event.time;
    memcpy(&piece.format, format, sizeof(piece.format));
    for (piece.offset = 0; piece.offset < stateSize; piece.offset += kPieceSize)
    {
        const uint32_t size = std::min(stateSize - piece.offset, kPieceSize);
        piece.size = uint16_t(kHeaderSize + size);
        memcpy(piece.state, state + piece.offset, size);
        QueueEvent(piece);
    }
}

void NativeInputSystem::QueueTextEvent(uint32_t deviceID, uint32_t character, double time)
{
    struct : NativeInputEvent
    {
        uint32_t character;
    } event = {{kInputEventText, sizeof(event), uint16_t(deviceID), time}, character};
    QueueEvent(event);
}

// Only the part of the text that is used counts towards the event's size: 3 characters make 24 + 6
// = 30 bytes. There is room for 500 characters, and a longer text is dropped whole, not cut.
void NativeInputSystem::QueueCompositionEvent(uint32_t deviceID, const char16_t* text, uint32_t length, double time)
{
    struct : NativeInputEvent
    {
        uint32_t length;
        char16_t text[(kMaxEventSize - sizeof(NativeInputEvent) - sizeof(uint32_t)) / sizeof(char16_t)];
    } event = {{kInputEventComposition, 0, uint16_t(deviceID), time}, length, {}};
    if (length > std::size(event.text))
        return;
    event.size = uint16_t(sizeof(event) - sizeof(event.text) + length * sizeof(char16_t));
    std::copy_n(text, length, event.text);
    QueueEvent(event);
}

// --- Devices ---

uint16_t NativeInputSystem::AllocateDeviceID()
{
    uint16_t last = m_LastDeviceID;
    // A plain increment would wrap round to 0 after 65535 and give out numbers twice. The exchange
    // stops at the end instead; when another thread was faster, it loads the new value into last
    // and the loop tries again.
    while (last < UINT16_MAX)
        if (m_LastDeviceID.compare_exchange_weak(last, uint16_t(last + 1)))
            return uint16_t(last + 1);
    return 0;
}

// Describes the device as JSON, since that is the form in which scripts get it. Capabilities are
// left out when there are none, while the other fields are written even when empty.
uint16_t NativeInputSystem::RegisterDevice(const InputDeviceDescription& description, InputDeviceCallbacks* callbacks)
{
    JSONWrite transfer;
    transfer.Transfer(description.interface, "interface");
    transfer.Transfer(description.type, "type");
    transfer.Transfer(description.product, "product");
    transfer.Transfer(description.manufacturer, "manufacturer");
    transfer.Transfer(description.serial, "serial");
    transfer.Transfer(description.version, "version");
    if (!description.capabilities.empty())
        transfer.Transfer(description.capabilities, "capabilities");
    core::string text;
    transfer.OutputToString(text, false);
    return RegisterDeviceJSON(text, callbacks);
}

uint16_t NativeInputSystem::RegisterDeviceJSON(const core::string& description, InputDeviceCallbacks* callbacks)
{
    const uint16_t id = AllocateDeviceID();
    if (id == 0)
    {
        PrintfConsole("Couldn't register input device (%s), invalid pre-acquired Input Device ID provided: (%d)",
                      description.c_str(), id);
        return 0;
    }
    const ReadWriteLock::AutoWriteLock lock(m_DevicesLock);
    m_DiscoveredDevices.push_back({id, description});
    // A device without callbacks is announced to scripts, but is never polled, and IOCTL answers
    // -1 for it.
    if (callbacks)
    {
        m_Devices.push_back({id, callbacks, callbacks->NeedsPolling()});
        if (m_Devices.back().needsPolling)
            StartPolling();
    }
    return id;
}

// Ignores numbers that were never given out, which includes 0.
void NativeInputSystem::ReportChange(uint32_t type, uint32_t deviceID, double time)
{
    NativeInputEvent event = {type, sizeof(event), uint16_t(deviceID), GetEventTime(time)};
    if (deviceID >= 1 && deviceID <= m_LastDeviceID)
        QueueEvent(event);
}

void NativeInputSystem::ReportDeviceConfigurationChanged(uint32_t deviceID, double time)
{
    ReportChange(kInputEventConfigurationChanged, deviceID, time);
}

// Once this returns, neither Poll nor IOCTL is called on the device, so its owner may destroy the
// callbacks. The caller must not hold m_DevicesLock.
void NativeInputSystem::ReportDeviceRemoved(uint32_t deviceID, double time)
{
    ReportChange(kInputEventDeviceRemoved, deviceID, time);
    const ReadWriteLock::AutoWriteLock lock(m_DevicesLock); // waits until nobody asks the device any more
    const auto found =
        std::find_if(m_Devices.begin(), m_Devices.end(), [&](const Device& device) { return device.id == deviceID; });
    if (found != m_Devices.end())
        m_Devices.erase(found);
}

int64_t NativeInputSystem::IOCTL(int32_t deviceID, uint32_t code, void* buffer, int32_t size)
{
    // Held during the call as well, so that the device can't be removed while it answers.
    const ReadWriteLock::AutoReadLock lock(m_DevicesLock);
    const auto found =
        std::find_if(m_Devices.begin(), m_Devices.end(), [&](const Device& device) { return device.id == deviceID; });
    return found != m_Devices.end() ? found->callbacks->IOCTL(code, buffer, size) : -1;
}

// --- Asking devices ---

void NativeInputSystem::Initialize()
{
    PrintfConsole("New input system (experimental) initialized\n");
}

// Returns only when the polling thread has ended. That can take as long as one sleep and one round
// of polling.
void NativeInputSystem::Shutdown()
{
    m_PollingThread.WaitForExit(Thread::kSignalQuit);
}

void NativeInputSystem::StartPolling()
{
    // Whoever changes the flag from false to true starts the thread; later calls find it running.
    // PollDevices clears the flag when it ends, so polling can start again after Shutdown.
    if (m_IsPolling.exchange(true))
        return;
    m_PollingThread.SetName("InputPolling");
    m_PollingThread.Run(
        [](void* system) -> void*
        {
            static_cast<NativeInputSystem*>(system)->PollDevices();
            return nullptr;
        },
        this);
}

void NativeInputSystem::PollDevices()
{
    constexpr double kLongestSleep = 0.1; // so that the engine can end
    double next = GetTimeSinceStartup();
    while (!m_PollingThread.ShouldQuit())
    {
        const double now = GetTimeSinceStartup();
        const float frequency = m_PollingFrequency;
        if (frequency > 0 && now >= next)
        {
            const ReadWriteLock::AutoReadLock lock(m_DevicesLock);
            for (const Device& device : m_Devices)
                if (device.needsPolling)
                    device.callbacks->Poll();
            next = now + 1 / double(frequency);
        }
        // The time that polling took is subtracted, which keeps the pace: at 60 a second, a round
        // of 5 ms leaves about 11.7 ms to sleep. A frequency of 0 stops polling but not the
        // thread, which wakes after each longest sleep to look for a new frequency or the signal
        // to quit.
        const double wait = frequency > 0 ? std::min(next, now + 1 / double(frequency)) - GetTimeSinceStartup() : 1;
        if (wait > 0)
            Thread::Sleep(std::min(wait, kLongestSleep));
    }
    m_IsPolling = false;
}

// --- Updates ---

namespace
{
struct InputScriptingClasses
{
    /// Games without the package may lack them.
    void Find()
    {
        const ScriptingClassPtr system =
            FindScriptingClass("QuarnEngine.InputModule.dll", "QuarnEngineInternal.Input", "NativeInputSystem");
        // The methods then stay unset, which Update takes as the sign that events have no reader.
        if (!system)
            return;
        shouldRunUpdate = FindScriptingMethodByName(system, "ShouldRunUpdate");
        notifyDeviceDiscovered = FindScriptingMethodByName(system, "NotifyDeviceDiscovered");
        notifyBeforeUpdate = FindScriptingMethodByName(system, "NotifyBeforeUpdate");
        notifyUpdate = FindScriptingMethodByName(system, "NotifyUpdate");
    }

    ScriptingMethodPtr shouldRunUpdate, notifyDeviceDiscovered, notifyBeforeUpdate, notifyUpdate;
};

const InputScriptingClasses& GetClasses()
{
    return ScriptingClassTable<InputScriptingClasses>::Get();
}

#pragma pack(push, 4)
/// The events as scripts get them, and the place where scripts tell what they have left.
struct NativeInputEventBuffer
{
    uint8_t* events;
    int32_t eventCount;
    int32_t usedSize;
    int32_t capacity;
};
#pragma pack(pop)
// A pointer of 8 bytes and three numbers of 4. Without the packing the struct would be padded to
// 24 bytes.
static_assert(sizeof(NativeInputEventBuffer) == 20);
} // namespace

// Asks the scripts whether they want this kind of update. If not, everything stays where it is, in
// the buffer and in the ring, for a later one. Otherwise new devices are announced before any
// events are handed over, and events that notifyBeforeUpdate queues on this thread still belong to
// this update.
void NativeInputSystem::Update(int32_t type)
{
    ScriptingInvocation shouldRun(GetClasses().shouldRunUpdate);
    if (!shouldRun.method)
    {
        TakeBackgroundEvents();
        m_Events.usedSize = m_Events.eventCount = 0; // nobody will ever read them
        return;
    }
    shouldRun.AddInt(type);
    shouldRun.AddBoolean(false);
    if (!shouldRun.InvokeBoolean())
        return;
    // Until scripts set the callback, devices stay in the list, so none is lost by registering
    // early.
    if (m_HasDeviceDiscoveredCallback)
        AnnounceDevices();
    ScriptingInvocation before(GetClasses().notifyBeforeUpdate);
    before.AddInt(type);
    before.Invoke();
    TakeBackgroundEvents();
    HandOver(type);
}

void NativeInputSystem::AnnounceDevices()
{
    dynamic_array<DiscoveredDevice> devices(kMemTempAlloc);
    {
        // The list is copied so that scripts run without the lock. They may call IOCTL for the new
        // device, which takes the same lock.
        const ReadWriteLock::AutoWriteLock lock(m_DevicesLock);
        devices.assign(m_DiscoveredDevices.begin(), m_DiscoveredDevices.end());
        m_DiscoveredDevices.clear();
    }
    for (const DiscoveredDevice& device : devices)
    {
        ScriptingInvocation discovered(GetClasses().notifyDeviceDiscovered);
        discovered.AddInt(device.id);
        discovered.AddString(device.description);
        discovered.Invoke();
    }
}

/// Takes the events of other threads. Those that arrive meanwhile wait for the next update.
void NativeInputSystem::TakeBackgroundEvents()
{
    // Large enough for each message, since QueueEvent lets nothing above kMaxEventSize into the
    // ring.
    alignas(NativeInputEvent) uint8_t event[kMaxEventSize];
    for (uint32_t count = m_BackgroundEventCount; count > 0; --count)
    {
        const uint32_t size = m_BackgroundEvents.PeekLength();
        m_BackgroundEvents.Read(event);
        --m_BackgroundEventCount;
        AppendEvent(event, size);
    }
}

// Lends the buffer to scripts through a struct on the stack, then reads back what they left in it:
// the events they want to see again, and perhaps other memory.
void NativeInputSystem::HandOver(int32_t updateType)
{
    uint8_t* const events = m_Events.eventCount > 0 ? m_Events.data : nullptr;
    NativeInputEventBuffer buffer = {events, int32_t(m_Events.eventCount), int32_t(m_Events.usedSize),
                                     int32_t(m_Events.capacity)};
    ScriptingInvocation update(GetClasses().notifyUpdate);
    update.AddInt(updateType);
    update.AddInt64(int64_t(uintptr_t(&buffer)));
    // The old value is put back afterwards, because a script may call Update from within an
    // update. Only the outermost one may move the late events, when nobody reads the buffer any
    // more.
    const bool isWithinUpdate = std::exchange(m_AreScriptsReading, true);
    update.Invoke();
    m_AreScriptsReading = isWithinUpdate;
    // Scripts have put other memory in place, so ours is freed. If they got null because there
    // were no events and left it so, the two are equal and our memory stays.
    if (buffer.events != events)
    {
        m_Events.storage.clear_dealloc();
        m_Events.Adopt(buffer.events, uint32_t(std::max(buffer.capacity, 0)));
    }
    // The numbers come back from scripts, so they are brought into range before Append relies on
    // them. No bytes means no events, whatever the count says.
    m_Events.usedSize = uint32_t(std::clamp(buffer.usedSize, 0, int32_t(m_Events.capacity)));
    m_Events.eventCount = m_Events.usedSize > 0 ? uint32_t(std::max(buffer.eventCount, 0)) : 0;
    if (!isWithinUpdate)
        KeepLateEvents();
}

void NativeInputSystem::KeepLateEvents()
{
    const uint8_t* event = m_LateEvents.data;
    for (uint32_t count = std::exchange(m_LateEvents.eventCount, 0); count > 0; --count)
    {
        // Copied out instead of read through a cast pointer. The step to the next event must round
        // as Append does, or the walk would lose its place.
        uint16_t size;
        memcpy(&size, event + offsetof(NativeInputEvent, size), sizeof(size));
        m_Events.Append(event, size);
        event += AlignEvent(size);
    }
    m_LateEvents.usedSize = 0;
}
