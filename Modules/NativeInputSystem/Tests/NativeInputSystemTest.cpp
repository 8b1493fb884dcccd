/*
 * Drives input systems of its own, not the shared one, and reads in the log what the scripts
 * received. Each entry shows an event's type, size, device and number, so the tests can check
 * splitting, order and numbering by comparing text. The last test follows a device from its
 * registration to its removal, with the polling thread running.
 */
#include "Modules/NativeInputSystem/NativeInputSystem.h"

#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>
#include <thread>

namespace
{
struct NativeInputSystemTest : testing::Test, ScriptingSystem
{
    /// Queues an event with so many bytes of state.
    static bool QueueState(NativeInputSystem& system, uint16_t size, uint32_t type = kInputEventState)
    {
        // Rounded up to whole words, with six more so that the header fits even when the size
        // claims less. A size of 7 gives 2 + 6 words, or 32 bytes.
        std::vector<uint32_t> memory((size + 3) / 4 + 6);
        auto& event = *reinterpret_cast<NativeInputEvent*>(memory.data());
        event.type = type;
        event.size = size;
        event.deviceID = 7;
        return system.QueueEvent(event);
    }

    // New for each test, so event and device numbers begin at 1.
    NativeInputSystem system;
    CapturedLog log;
};

/// Can be asked.
struct Stick : InputDeviceCallbacks
{
    // Gives back the size for the one code it knows, so a test can tell that its arguments
    // arrived.
    int64_t IOCTL(uint32_t code, void*, int32_t size) override { return code == MakeInputCode("SYNC") ? size : -1; }
    bool NeedsPolling() const override { return true; }
    void Poll() override { ++polls; }
    std::atomic<int> polls{0};
};
} // namespace

TEST_F(NativeInputSystemTest, HandsEventsToScripts)
{
    EXPECT_TRUE(QueueState(system, 21));
    EXPECT_TRUE(QueueState(system, 1024));
    EXPECT_TRUE(QueueState(system, 1025)) << "in pieces";
    EXPECT_FALSE(QueueState(system, 1025, kInputEventText));
    EXPECT_FALSE(QueueState(system, 7));
    // Joined before the update, so the event is already in the ring. It comes last and has number
    // 5, because the refused events took no number and the split one took two.
    std::thread([&] { EXPECT_TRUE(QueueState(system, 24)); }).join();
    system.Update(kInputUpdateFixed); // scripts don't want to hear anything now
    system.Update(kInputUpdateBeforeRender);
    // The event of 1025 bytes has become two: 996 bytes of state with a header of 28, and the
    // remaining 5 with the same header.
    const std::string events = "update, STAT 21 of 7 #1, STAT 1024 of 7 #2, DLTA 1024 of 7 #3, DLTA 33 of 7 #4, STAT "
                               "24 of 7 #5";
    EXPECT_EQ(log.TakeText(), events + "\n");
    const char16_t text[501] = {};
    system.QueueTextEvent(7, 'x', 0);
    system.QueueCompositionEvent(7, text, 3, 0);
    system.QueueCompositionEvent(7, text, 501, 0); // too long
    system.Update(kInputUpdateDynamic);
    // The earlier events appear again because the scripts left them in the buffer. This time they
    // take all, so the next update is empty.
    EXPECT_EQ(log.TakeText(), events + ", TEXT 24 of 7 #6, IMEC 30 of 7 #7\n");
    system.Update(kInputUpdateDynamic);
    EXPECT_EQ(log.TakeText(), "update\n");
}

TEST_F(NativeInputSystemTest, KeepsWhatComesWhileScriptsRead)
{
    constexpr auto answer = [](void* system, const LogEntry&, LogType, bool)
    {
        // Runs when the script logs its update, so the system is queuing while scripts read. These
        // events must not show up until the next update, and then in order, numbered 2 to 101.
        for (int i = 0; i < 100; ++i) // more than there is room for
            QueueState(*static_cast<NativeInputSystem*>(system), 1000);
    };
    QueueState(system, 24);
    GlobalCallbacks::Get().logEntrySubmitted.Register(answer, &system);
    system.Update(kInputUpdateDynamic);
    GlobalCallbacks::Get().logEntrySubmitted.Unregister(answer, &system);
    EXPECT_EQ(log.TakeText(), "update, STAT 24 of 7 #1\n");
    system.Update(kInputUpdateDynamic);
    const std::string text = log.TakeText();
    EXPECT_TRUE(text.starts_with("update, STAT 1000 of 7 #2, ") && text.ends_with(", STAT 1000 of 7 #101\n")) << text;
    system.Update(kInputUpdateDynamic);
    EXPECT_EQ(log.TakeText(), "update\n");
}

TEST_F(NativeInputSystemTest, KnowsDevicesUntilTheyAreRemoved)
{
    Stick stick;
    const uint16_t id = system.RegisterDevice({.interface = "HID", .product = "\"Stick\""}, &stick);
    EXPECT_EQ(id, 1);
    system.Update(kInputUpdateDynamic);
    // The device is not announced yet, as no callback is set. It waits for the update after next.
    EXPECT_EQ(log.TakeText(), "update\n");
    system.SetHasDeviceDiscoveredCallback(true);
    system.Update(kInputUpdateDynamic);
    EXPECT_EQ(log.TakeText(), R"(device 1 {"interface":"HID","type":"","product":"\"Stick\"","manufacturer":"",)"
                              R"("serial":"","version":""})"
                              "\nupdate\n");

    EXPECT_EQ(system.IOCTL(id, MakeInputCode("SYNC"), nullptr, 5), 5);
    EXPECT_EQ(system.IOCTL(2, MakeInputCode("SYNC"), nullptr, 5), -1);
    system.SetPollingFrequency(1000);
    const double start = GetTimeSinceStartup();
    // Waits for the polling thread, but gives up after ten seconds so that a failure can't hang
    // the test.
    while (stick.polls < 3 && GetTimeSinceStartup() - start < 10)
        std::this_thread::yield();
    system.ReportDeviceRemoved(id, -1);
    // Read after the removal, from when on the number must not change any more.
    const int polls = stick.polls;
    EXPECT_GE(polls, 3);
    EXPECT_EQ(system.IOCTL(id, MakeInputCode("SYNC"), nullptr, 5), -1);
    system.SetPollingFrequency(0);
    system.Shutdown();
    EXPECT_EQ(stick.polls, polls);
    system.ReportDeviceRemoved(99, -1);
    system.Update(kInputUpdateDynamic);
    // Only the removal of device 1 is reported. Number 99 was never given out, so it leaves no
    // event.
    EXPECT_EQ(log.TakeText(), "update, DREM 20 of 1 #1\n");

    // Device 1 exists already, so these 65534 calls use up the numbers to 65535. After that, both
    // ways to get one must answer 0.
    for (uint32_t last = 1; last < UINT16_MAX; ++last)
        system.AllocateDeviceID();
    EXPECT_EQ(system.AllocateDeviceID(), 0);
    EXPECT_EQ(system.RegisterDevice({}, nullptr), 0);
}
