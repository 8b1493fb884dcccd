/*
 * Drives the XR module through its singletons, the player loop table, the global callbacks and the
 * interface tables that plug-ins use, with fakes for the device and the audio. The fixture
 * initializes the modules before a test and cleans them up after it. Callbacks that cannot reach a
 * test's locals report through one shared string, which a test clears or overwrites before it
 * compares it. Within a test the order of calls matters, as later expectations rest on what
 * earlier calls left behind.
 */
#include "Modules/Subsystems/SubsystemRegistry.h"
#include "Modules/XR/LegacySubsystems.h"
#include "Modules/XR/XRModuleEvents.h"
#include "Modules/XR/XRStats.h"
#include "Runtime/Core/BootConfigData.h"
#include "Runtime/Core/GUID.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Modules/XRPreInitInterface.h"
#include "Runtime/Modules/XRProviderMatrixHookInterface.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/FakeModules.h"
#include "Tests/Support/GameObjectSystem.h"

#include <gmock/gmock.h>

#include <bit>
#include <filesystem>
#include <thread>

namespace
{
// Google Test makes a new fixture for each test, so the module callbacks for initialize and
// cleanup run around every single one.
struct XRModuleTest : testing::Test, GameObjectSystem
{
    XRModuleTest()
    {
        // Registration has to come first, since initialize can only reach modules that are
        // registered by then.
        ModuleCallbacks::Get().RegisterAllModulesOnce();
        ModuleCallbacks::Get().initialize.Invoke();
    }
    ~XRModuleTest() { ModuleCallbacks::Get().cleanup.Invoke(); }

    // Finds an interface by the two halves of its GUID, as a plug-in does. The cast from an
    // untyped pointer checks nothing: Table must have the same functions in the same order as the
    // module's own struct, and the halves must belong to a registered interface.
    template <class Table>
    static const Table& GetInterface(uint64_t high, uint64_t low)
    {
        return *static_cast<Table*>(GetPluginInterfaceTable().getInterfaceByHalves(high, low));
    }
};

// A device that a test can switch off. The statistics test needs this to let values pile up in the
// queue.
struct ActiveDevice : FakeVRDevice
{
    bool IsDeviceActive() override { return isActive; }
    bool isActive = true;
};

// Lambdas without captures turn into plain function pointers, but see no locals, so they write
// here.
std::string s_Trace;
} // namespace

TEST_F(XRModuleTest, PartsOfXRHearOfTheFrame)
{
    GfxThreadableDevice* const device = CreateNullGfxDevice();
    SetRealGfxDevice(device);
    SetGfxDevice(device);
    s_Trace.clear();
    XRModuleEvents& events = XRModuleEvents::Get();
    // The pairs are not in the order of a frame: earlyUpdate is registered before
    // earlyUpdateFirst, and frameStarted before beforeFrameStarted. The expected order can
    // therefore come only from the module, not from the registration.
    const std::pair<CallbackArray<>*, void (*)()> parts[] = {
        {&events.earlyUpdate, [] { s_Trace += "early "; }},
        {&events.earlyUpdateFirst, [] { s_Trace += "first "; }},
        {&events.update, [] { s_Trace += "update "; }},
        {&events.fixedUpdate, [] { s_Trace += "fixed "; }},
        {&events.postLateUpdate, [] { s_Trace += "late "; }},
        {&events.preEndFrame, [] { s_Trace += "preEnd "; }},
        {&events.frameStarted, [] { s_Trace += "started "; }},
        {&events.beforeFrameStarted, [] { s_Trace += "before "; }},
        {&events.afterRenderThreadSync, [] { s_Trace += "synced "; }},
        {&events.frameComplete, [] { s_Trace += "complete "; }},
        {&events.framePostPresent, [] { s_Trace += "presented "; }}};
    for (const auto& [list, callback] : parts)
        list->Register(callback);
    // Steps are found in the table by the number of their system. These five and the three global
    // callbacks below must together produce all eleven words.
    for (const PlayerLoopSystem system :
         {PlayerLoopSystem::Initialization_XREarlyUpdate, PlayerLoopSystem::EarlyUpdate_XRUpdate,
          PlayerLoopSystem::FixedUpdate_XRFixedUpdate, PlayerLoopSystem::PostLateUpdate_XRPostLateUpdate,
          PlayerLoopSystem::PostLateUpdate_XRPreEndFrame})
        g_PlayerLoopStepTable[size_t(system)]();
    GlobalCallbacks::Get().frameStarted.Invoke();
    GlobalCallbacks::Get().frameRendered.Invoke();
    GlobalCallbacks::Get().framePresented.Invoke();
    // The callbacks append to s_Trace, which the subsystem test compares too, so they are removed
    // by the same pointers that registered them.
    for (const auto& [list, callback] : parts)
        list->Unregister(callback);
    EXPECT_EQ(s_Trace, "first early update fixed late preEnd before synced started complete presented ");

    // Both pointers hold the same device, so the current one is cleared before the device is
    // destroyed.
    SetGfxDevice(nullptr);
    DestroyRealGfxDevice();
    GlobalCallbacks::Get().frameStarted.Invoke(); // nobody waits for the render thread

    // Assigns instead of appending, so the long trace from above needs no clearing.
    const auto pause = [](bool isPaused) { s_Trace = isPaused ? "paused" : "goes on"; };
    events.pauseChanged.Register(pause);
    GlobalCallbacks::Get().pauseChanged.Invoke(true);
    EXPECT_EQ(s_Trace, "paused");
    events.pauseChanged.Unregister(pause);
}

TEST_F(XRModuleTest, SubsystemsReplaceOldDevices)
{
    // Three of the four ids ask to replace the old devices; plain "Mock" does not.
    folder.Write("QuarnSubsystems/a/QuarnSubsystemsManifest.json",
                 R"({"name": "P", "libraryName": "x.a", "examples": [{"id": "Mock"},
        {"id": "Mock 1", "overrideLegacyVR": true}, {"id": "The Mock", "overrideLegacyVR": true},
        {"id": "Another Mock", "overrideLegacyVR": true}]})");
    SubsystemRegistry& registry = SubsystemRegistry::Get();
    registry.DiscoverSubsystems();
    s_Trace.clear();
    // The same function serves as all four lifecycle callbacks. The trace thus tells which
    // subsystem was called and how often, but not through which callback.
    const auto note = [](void* handle, void*)
    {
        s_Trace += static_cast<SubsystemInstance*>(handle)->GetDescriptor().id.c_str() + std::string(", ");
        return 0;
    };
    const QuarnLifecycleProvider provider = {nullptr, note, note, note, note};
    for (const char* id : {"Mock", "The Mock", "Another Mock"}) // nobody serves "Mock 1"
        SubsystemRegistry::RegisterLifecycleProvider("P", id, &provider);

    EXPECT_EQ(CreateLegacySubsystems("Mock", 0), 0u);
    EXPECT_EQ(CreateLegacySubsystems("Mock", 2), 0u);
    EXPECT_EQ(CreateLegacySubsystems("Headset", 3), 0u);
    // "Mock" itself lacks overrideLegacyVR, and "Mock 1" has no provider. "The Mock" and "Another
    // Mock" are left, and only the one listed first is created.
    EXPECT_EQ(CreateLegacySubsystems("Mock", 3), 1u);
    EXPECT_TRUE(StartLegacySubsystems());
    StopLegacySubsystems();
    // One entry each for creating, starting and stopping.
    EXPECT_EQ(s_Trace, "The Mock, The Mock, The Mock, ");
    registry.DiscoverSubsystems();
    EXPECT_TRUE(StartLegacySubsystems()) << "there are none any more";
    DestroyLegacySubsystems();
}

TEST_F(XRModuleTest, StatisticsBelongToTheirFrame)
{
    ActiveDevice device;
    CapturedLog log;
    XRStats& stats = XRStats::Get();
    // Pending values are taken over when the next frame starts, so this call closes the frame
    // before it.
    const auto endFrame = [] { GlobalCallbacks::Get().frameStarted.Invoke(); };
    // Values are kept as 32 raw bits, hence the cast back. The -1 tells a stat that has no value
    // yet from one that is 0.
    const auto read = [&](const char* name)
    {
        uint32_t bits = 0;
        return stats.TryGetStat(5, name, &bits) ? std::bit_cast<float>(bits) : -1;
    };

    // Nothing is defined yet, so even index 0 is refused, and a definition needs its handle
    // registered first.
    EXPECT_EQ(stats.SetStatFloat(0, 1), XRStats::kInvalid);
    EXPECT_EQ(stats.RegisterStatDefinition(5, "time", 0), XRStats::kInvalidIndex);
    stats.RegisterStatsHandle(5);
    stats.RegisterStatsHandle(6);
    // Indices run on across handles: 5 gets 0 and 1 here, then 6 gets 2 for its own "time".
    // Defining a name again for the same handle returns the old index. A name may have 127
    // characters, but not 128.
    const uint32_t time = stats.RegisterStatDefinition(5, "time", 0);
    const uint32_t dropped = stats.RegisterStatDefinition(5, "dropped", XRStats::kResetEachFrame);
    EXPECT_EQ(stats.RegisterStatDefinition(5, "time", 0), time);
    EXPECT_EQ(stats.RegisterStatDefinition(6, "time", 0), 2u);
    EXPECT_EQ(stats.RegisterStatDefinition(5, std::string(127, 'a').c_str(), 0), 3u);
    EXPECT_EQ(stats.RegisterStatDefinition(5, std::string(128, 'a').c_str(), 0), XRStats::kInvalidIndex);
    EXPECT_EQ(stats.SetStatFloat(4, 1), XRStats::kInvalid);
    EXPECT_EQ(read("time"), -1);

    stats.SetStatFloat(time, 2);
    stats.SetStatFloat(dropped, 3);
    // This thread moves on by a frame before it sets 4. The first endFrame must still show the
    // main thread's 2, and only the second one the 4. Joining at once keeps the order of the calls
    // fixed.
    std::thread(
        [&]
        {
            XRStats::IncrementStatsFrame();
            stats.SetStatFloat(time, 4); // it is a frame ahead
        })
        .join();
    endFrame();
    EXPECT_EQ(read("time"), 2);
    EXPECT_EQ(read("dropped"), 3);
    std::thread([&] { stats.SetStatFloat(time, 9); }).join(); // and this one behind
    endFrame();
    // The late 9 is gone. "time" keeps its value between frames, while kResetEachFrame puts
    // "dropped" back from 3 to 0.
    EXPECT_EQ(read("time"), 4);
    EXPECT_EQ(read("dropped"), 0);

    device.isActive = false;
    log.TakeText();
    int count = 0;
    // The bound of 3000 ends the loop even if the queue never reports that it is full.
    while (count < 3000 && stats.SetStatFloat(time, 5) == XRStats::kSet)
        ++count;
    EXPECT_GE(count, 2046); // beside the reset
    EXPECT_LE(count, 2047);
    EXPECT_EQ(log.GetText(), "XRStats::SetStatFloat failed. Stats queue full! Stats for this frame will be lost.\n");
    // With the device inactive, the end of a frame leaves the queue alone and "time" stays 4.
    // DiscardPendingStats then has to bring the queued 5 into the stats.
    endFrame();
    EXPECT_EQ(read("time"), 4);
    stats.DiscardPendingStats();
    EXPECT_EQ(read("time"), 5);

    // Handle 7 was never registered, which gives 2. Once 6 and 5 are both gone, indices start from
    // 0 again, as "new" shows.
    EXPECT_EQ(stats.UnregisterStatsHandle(7), 2u);
    EXPECT_EQ(stats.UnregisterStatsHandle(6), 0u);
    EXPECT_EQ(stats.UnregisterStatsHandle(5), 0u);
    stats.RegisterStatsHandle(5);
    EXPECT_EQ(stats.RegisterStatDefinition(5, "new", 0), 0u);
    stats.UnregisterStatsHandle(5);
}

TEST_F(XRModuleTest, ARuntimeAnswersBeforeThereIsADevice)
{
    XRPreInitInterface& preInit = *GetXRPreInitInterface();
    // The outputs start with other values than expected, so a call that writes nothing is noticed.
    uint64_t flags = 1;
    uint32_t count = 0;
    char buffer[16] = "text";
    EXPECT_TRUE(preInit.GetPreInitFlags(&flags));
    EXPECT_EQ(flags, 0u);
    // The count includes the terminating zero, so an empty text gives 1. Without any room it is 0.
    EXPECT_TRUE(preInit.QueryPreInitText1(sizeof buffer, &count, buffer));
    EXPECT_EQ(count, 1u);
    EXPECT_STREQ(buffer, "");
    EXPECT_TRUE(preInit.QueryPreInitText2(0, &count, nullptr));
    EXPECT_EQ(count, 0u);
    EXPECT_FALSE(preInit.HasPreInitLibrary());

    // The directories must exist before the link can be made. The boot config names the library
    // without its extension.
    std::filesystem::create_directories(folder / "Contents/PlugIns");
    std::filesystem::create_symlink(RUNTIME_PATH, folder / "Contents/PlugIns/XRRuntime.bundle");
    BootConfig::GetGlobalData()->Set("xrsdk-pre-init-library", "XRRuntime");
    EXPECT_TRUE(preInit.HasPreInitLibrary());
    GlobalCallbacks::Get().gfxDeviceStarting.Invoke();
    BootConfig::GetGlobalData()->Parse(nullptr, 0, "");
    EXPECT_TRUE(preInit.GetPreInitFlags(&flags));
    EXPECT_EQ(flags, 0x60u);
}

TEST_F(XRModuleTest, AHeadsetChoosesItsSoundDevices)
{
    // Records the first element of each GUID: 0 stands for a null device, and -1 means that nobody
    // called. Device 3 is refused.
    struct Audio : FakeAudio
    {
        bool SelectOutputDriver(const GUID* device) override
        {
            output = device ? int(device->data[0]) : 0;
            return output != 3;
        }
        void SetDefaultRecordingDevice(const GUID* device) override { recording = device ? int(device->data[0]) : 0; }
        bool IsAudioDisabled() override { return isDisabled; }
        int output = -1, recording = -1;
        bool isDisabled = false;
    } audio;
    struct Table
    {
        bool (*setOutput)(const GUID* id);
        bool (*setRecording)(const GUID* id);
    };
    const Table& table = GetInterface<Table>(0x62a4ec89e8d54f6b, 0x92ae9e5c46bc6e55);
    const GUID one = {{1}}, two = {{2}}, broken = {{3}};
    EXPECT_TRUE(table.setRecording(&one));
    EXPECT_EQ(audio.output, -1);
    EXPECT_TRUE(table.setOutput(&two));
    // After this reset, the 2 and the 1 can only come from the module, which has to remember both
    // devices and choose them again when the configuration changes.
    audio.output = audio.recording = -1;
    GlobalCallbacks::Get().audioConfigurationChanged.Invoke(true);
    EXPECT_EQ(audio.output, 2);
    EXPECT_EQ(audio.recording, 1);

    audio.isDisabled = true;
    EXPECT_FALSE(table.setOutput(nullptr));
    audio.isDisabled = false;
    EXPECT_TRUE(table.setOutput(nullptr));
    EXPECT_EQ(audio.output, 0);
    CapturedLog log;
    EXPECT_FALSE(table.setOutput(&broken));
    EXPECT_EQ(log.GetText(), "XR: Error setting active audio output driver.  Falling back to default.\n");
}

TEST_F(XRModuleTest, PluginsTraceAndAnswerForMatrices)
{
    struct TraceTable
    {
        void (*trace)(uint32_t level, const char* format, ...);
    };
    testing::internal::CaptureStdout();
    // Of the 2000 characters 1023 arrive; the prefix does not count towards that limit.
    GetInterface<TraceTable>(0xC633A7C9398B4A95, 0xC225399ED5A2328F).trace(2, "%s", std::string(2000, 'x').c_str());
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "[XR] " + std::string(1023, 'x'));

    struct Provider
    {
        void* userData;
        uint32_t (*query)(void* userData, uint32_t selector, uint64_t argument, Matrix4x4f* first, Matrix4x4f* second);
        void (*release)(void* userData);
    };
    struct Table
    {
        uint32_t (*add)(const Provider* provider);
        uint32_t (*remove)();
    };
    const Table& table = GetInterface<Table>(0x948B6FAC244940B8, 0xBD3694B723941588);
    XRProviderMatrixHookInterface& hook = *GetXRProviderMatrixHookInterface();
    Matrix4x4f first = Matrix4x4f::identity, second = Matrix4x4f::identity;
    EXPECT_FALSE(hook.QueryFirstMatrices(7, first, second));
    int releases = 0;
    // The query writes its selector and argument into the matrices, where the test can read them
    // back. The counter travels as userData, since the functions cannot capture it.
    const Provider provider = {&releases,
                               [](void*, uint32_t selector, uint64_t argument, Matrix4x4f* a, Matrix4x4f* b)
                               {
                                   a->Get(0, 3) = float(selector);
                                   b->Get(0, 3) = float(argument);
                                   return 0U;
                               },
                               [](void* userData) { ++*static_cast<int*>(userData); }};
    // Removing without a provider is no error. A null provider gives 2, and a second one while the
    // first is still set gives 1.
    EXPECT_EQ(table.remove(), 0u);
    EXPECT_EQ(table.add(nullptr), 2u);
    EXPECT_EQ(table.add(&provider), 0u);
    EXPECT_EQ(table.add(&provider), 1u);
    // The provider's 0 has to come out as true. The selector 7 is passed on, and this query adds 1
    // as the argument.
    EXPECT_TRUE(hook.QuerySecondMatrices(7, first, second));
    EXPECT_EQ(first.Get(0, 3), 7);
    EXPECT_EQ(second.Get(0, 3), 1);
    // The first cleanup must also forget the provider, or the second would release it again.
    GlobalCallbacks::Get().playerCleanup.Invoke();
    GlobalCallbacks::Get().playerCleanup.Invoke();
    EXPECT_EQ(releases, 1);
}
