#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Input/InputSystemInterface.h"
#include "Runtime/Threads/MessageRingBuffer.h"
#include "Runtime/Threads/ReadWriteLock.h"
#include "Runtime/Threads/Thread.h"

#include <atomic>

enum InputUpdateType : int32_t
{
    kInputUpdateDynamic = 1,     ///< once a frame
    kInputUpdateFixed = 2,       ///< with each fixed step
    kInputUpdateBeforeRender = 4 ///< just before the frame is drawn
};

/// Collects what devices report, from any thread, and hands it to the scripts of the input-system package, several
/// times a frame.
///
/// Events lie one behind the other in a buffer that scripts read in place. Those of other threads wait in a ring until
/// the next update.
class NativeInputSystem final : public InputSystemInterface
{
public:
    static constexpr uint32_t kBackgroundBufferSize = 32768;
    static constexpr uint32_t kMaxEventSize = 1024;

    static NativeInputSystem& Get();

    NativeInputSystem();
    ~NativeInputSystem() override { Shutdown(); }

    // These are for scripts, on the main thread.

    void Update(int32_t type);
    /// Returns a new number, or 0 when all are used up.
    uint16_t AllocateDeviceID();
    int64_t IOCTL(int32_t deviceID, uint32_t code, void* buffer, int32_t size);
    void SetHasDeviceDiscoveredCallback(bool hasCallback) { m_HasDeviceDiscoveredCallback = hasCallback; }
    void SetPollingFrequency(float frequency) { m_PollingFrequency = frequency; }
    /// The seconds from the clock of the events to that of the game.
    double GetTimeOffset() const { return m_TimeOffset; }
    void ResetTime();

    void Initialize() override;
    void Shutdown() override;
    uint16_t RegisterDevice(const InputDeviceDescription& description, InputDeviceCallbacks* callbacks) override;
    uint16_t RegisterDeviceJSON(const core::string& description, InputDeviceCallbacks* callbacks) override;
    void ReportDeviceRemoved(uint32_t deviceID, double time) override;
    void ReportDeviceConfigurationChanged(uint32_t deviceID, double time) override;
    bool QueueEvent(NativeInputEvent& event) override;
    void QueueTextEvent(uint32_t deviceID, uint32_t character, double time) override;
    void QueueCompositionEvent(uint32_t deviceID, const char16_t* text, uint32_t length, double time) override;
    void UpdateBeforeRender() override { Update(kInputUpdateBeforeRender); }

private:
    struct DiscoveredDevice
    {
        uint16_t id;
        core::string description;
    };
    struct Device
    {
        uint16_t id;
        InputDeviceCallbacks* callbacks;
        bool needsPolling;
    };

    /// The events that scripts have not taken yet. Each begins at a multiple of 4. Scripts may put memory of their own
    /// in its place, which is then used, but never freed.
    struct EventBuffer
    {
        void Append(const void* event, uint32_t size);
        void Adopt(uint8_t* memory, uint32_t newCapacity);

        uint8_t* data = nullptr;
        uint32_t capacity = 0;
        uint32_t usedSize = 0;
        uint32_t eventCount = 0;
        dynamic_array<uint8_t> storage{kMemManager};
    };

    void QueueStateInPieces(const NativeInputEvent& event);
    void ReportChange(uint32_t type, uint32_t deviceID, double time);
    void AnnounceDevices();
    void TakeBackgroundEvents();
    void HandOver(int32_t updateType);
    /// Main thread only.
    void AppendEvent(const void* event, uint32_t size);
    void KeepLateEvents();
    void StartPolling();
    void PollDevices();

    EventBuffer m_Events;
    EventBuffer m_LateEvents; ///< events that come while scripts read the others: they wait for the next update
    bool m_AreScriptsReading = false;
    MessageRingBuffer m_BackgroundEvents;
    std::atomic<uint32_t> m_BackgroundEventCount{0};
    std::atomic<uint32_t> m_NextEventID{1};
    double m_TimeOffset = 0;

    std::atomic<uint16_t> m_LastDeviceID{0};
    ReadWriteLock m_DevicesLock;                                      // guards the two lists
    dynamic_array<DiscoveredDevice> m_DiscoveredDevices{kMemManager}; ///< that scripts don't know of yet
    dynamic_array<Device> m_Devices{kMemManager};
    bool m_HasDeviceDiscoveredCallback = false;

    Thread m_PollingThread;
    std::atomic<bool> m_IsPolling{false};
    std::atomic<float> m_PollingFrequency{60};
};
