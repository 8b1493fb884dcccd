#include "Modules/XR/Input/XRInputSubsystem.h"

#include "Modules/Subsystems/SubsystemRegistry.h"
#include "Modules/XR/Input/DisconnectedDeviceCache.h"
#include "Modules/XR/Input/XRInputDeviceListener.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/FakeModules.h"
#include "Tests/Support/GameObjectSystem.h"

#include <gmock/gmock.h>

#include <cstring>
#include <sstream>

using testing::HasSubstr;

namespace
{
std::ostringstream s_Trace;
std::string TakeTrace()
{
    const std::string trace = s_Trace.str();
    s_Trace.str("");
    return trace;
}

template <class... Values>
XRResult Note(const char* name, const Values&... values)
{
    s_Trace << name << std::hex;
    ((s_Trace << " " << values), ...);
    s_Trace << "\n";
    return kXRSuccess;
}

/// A plug-in's view of the engine: functions by their place alone.
struct PluginInterface
{
    InterfaceGUID guid;
    std::vector<std::string> names;

    template <class... Arguments>
    uint32_t Call(const std::string& name, Arguments... arguments) const
    {
        const auto found = std::ranges::find(names, name);
        if (found == names.end())
            return 9;
        void* const function =
            static_cast<void**>(GetPluginInterfaceTable().getInterface(&guid))[found - names.begin()];
        return reinterpret_cast<uint32_t (*)(Arguments...)>(function)(arguments...);
    }
};

/// Each byte differs from its neighbours, and tells where it belongs.
template <class T>
T FillBytes(uint32_t start)
{
    T value;
    for (uint32_t i = 0; i < sizeof(T); ++i)
        reinterpret_cast<uint8_t*>(&value)[i] = uint8_t((start + i) % 251);
    return value;
}

struct XRInputSubsystemTest : testing::Test, GameObjectSystem
{
    XRInputSubsystemTest()
    {
        TakeTrace();
        ModuleCallbacks::Get().RegisterAllModulesOnce();
        ModuleCallbacks::Get().initialize.Invoke();
        folder.Write("QuarnSubsystems/a/QuarnSubsystemsManifest.json", R"({"name": "P", "libraryName": "x.a",
            "inputs": [{"id": "first"}, {"id": "second", "disablesLegacyInput": true}],
            "meshings": [{"id": "m", "disablesLegacyInput": true}]})");
        SubsystemRegistry::Get().DiscoverSubsystems();
    }
    ~XRInputSubsystemTest() { ModuleCallbacks::Get().cleanup.Invoke(); }

    /// Registers the callbacks from within the lifecycle's, as plug-ins do.
    template <class Callbacks>
    static XRInputSubsystem* Create(const char* id, const PluginInterface& engine, const Callbacks& callbacks)
    {
        s_Register = [&](void* handle) { return engine.Call("RegisterInputProvider", handle, &callbacks); };
        const QuarnLifecycleProvider lifecycle = {
            nullptr, [](void* handle, void*) { return int32_t(s_Register(handle)); },
            [](void*, void*) { return int32_t(Note("start")); }, [](void*, void*) { return int32_t(Note("stop")); },
            [](void*, void*) { return int32_t(Note("shutdown")); }};
        SubsystemRegistry::RegisterLifecycleProvider("P", id, &lifecycle);
        for (SubsystemDescriptor* descriptor : SubsystemRegistry::Get().GetNativeDescriptors())
            if (descriptor->id == id)
                return static_cast<XRInputSubsystem*>(SubsystemRegistry::Get().CreateSubsystemInstance(*descriptor));
        return nullptr;
    }
    static inline std::function<uint32_t(void*)> s_Register;
};

struct Listener : XRInputDeviceListener
{
    Listener() { ReplayConnectedDevices(); }
    void OnDeviceConnected(const XRInputDevice& device) override { Note("+", device.definition.deviceId); }
    void OnDeviceDisconnected(const XRInputDevice& device) override { Note("-", device.definition.deviceId); }
    void OnDeviceConfigurationChanged(const XRInputDevice& device) override
    {
        Note("=", device.definition.deviceId, device.definition.characteristics);
    }
    void OnUpdate(uint32_t updateType) override { Note("updated", updateType); }
};

const std::vector<std::string> kNames = {"RegisterLifecycleProvider",
                                         "RegisterInputProvider",
                                         "ReportDeviceConnected",
                                         "ReportDeviceDisconnected",
                                         "ReportDeviceCharacteristicsChanged",
                                         "ReportTrackingOriginChanged",
                                         "SetTrackingBoundary",
                                         "GetVRDeviceNativePtr",
                                         "SetName",
                                         "SetCharacteristics",
                                         "SetManufacturer",
                                         "SetSerialNumber",
                                         "SetCanQueryForDeviceStateAtTime",
                                         "AddFeature",
                                         "AddCustomFeature",
                                         "AddFeatureWithUsageHint",
                                         "AddUsageHint",
                                         "SetStateCustom",
                                         "SetStateBinary",
                                         "SetStateDiscreteStates",
                                         "SetStateAxis1D",
                                         "SetStateAxis2D",
                                         "SetStateAxis3D",
                                         "SetStateRotation",
                                         "SetStateBone",
                                         "SetStateHand",
                                         "SetStateEyes",
                                         "SetStateTime"};
const PluginInterface kCurrent = {{0x2B53FA871CDA6802, 0x942BCA0C8EF13193}, kNames};

XRInputProviderCallbacks MakeProvider()
{
    return {.userData = nullptr,
            .OnUpdate = [](void*, void*, uint32_t type) { return Note("update", type); },
            .DescribeDevice =
                [](void*, void*, uint32_t id, XRInputDeviceDefinition* definition)
            {
                kCurrent.Call("SetName", definition, "device");
                kCurrent.Call("AddFeature", definition, "f", uint32_t(kXRInputDiscreteStates));
                kCurrent.Call("SetCanQueryForDeviceStateAtTime", definition, id == 1);
                return id == 13 ? kXRFailure : kXRSuccess;
            },
            .RefreshCharacteristics =
                [](void*, void*, uint32_t, uint32_t* characteristics)
            {
                *characteristics = 0x55;
                return kXRSuccess;
            },
            .UpdateDeviceState =
                [](void*, void*, uint32_t id, uint32_t type, XRInputDeviceState* state)
            {
                kCurrent.Call("SetStateDiscreteStates", state, 0U, id * 16 + type);
                return Note("state", id, type);
            },
            .HandleEvent = [](void*, void*, uint32_t code, uint32_t id, void*, uint32_t size)
            { return Note("event", code, id, size); },
            .Recenter = [](void*, void*) { return Note("recenter"); },
            .SendHapticImpulse = [](void*, void*, uint32_t id, uint32_t channel, float amplitude, float duration)
            { return Note("impulse", id, channel, amplitude, duration); },
            .SendHapticBuffer = [](void*, void*, uint32_t id, uint32_t channel, uint32_t size, const uint8_t* bytes)
            { return Note("buffer", id, channel, size, int(bytes[size - 1])); }};
}
} // namespace

TEST_F(XRInputSubsystemTest, DevicesComeAndGoWithTheFrames)
{
    XRInputManager& manager = XRInputManager::Get();
    const XRInputProviderCallbacks provider = MakeProvider();
    XRInputSubsystem* const first = Create("first", kCurrent, provider);
    XRInputSubsystem* const subsystem = Create("second", kCurrent, provider);
    ASSERT_TRUE(subsystem);
    void* const handle = static_cast<SubsystemInstance*>(subsystem);
    CapturedLog log;
    EXPECT_EQ(kCurrent.Call("ReportDeviceConnected", handle, 7U), kXRFailure);
    EXPECT_EQ(log.TakeText(),
              "[XRInputSubsystem] A device connection has been reported but the provider is not currently running.\n");
    EXPECT_EQ(kCurrent.Call("ReportDeviceConnected", handle, 0xFFFFFFFFU), kXRInvalidArguments);
    EXPECT_EQ(kCurrent.Call("ReportDeviceConnected", static_cast<void*>(nullptr), 7U), kXRInvalidArguments);

    EXPECT_EQ(subsystem->Start(), 0);
    EXPECT_FALSE(manager.IsLegacyInputEnabled());
    for (const uint32_t id : {7U, 13U, 1U, 2U})
        kCurrent.Call("ReportDeviceConnected", handle, id);
    kCurrent.Call("ReportDeviceDisconnected", handle, 2U);
    {
        Listener listener;
        manager.UpdateAll(kXRInputUpdateBeforeRender);
        EXPECT_EQ(TakeTrace(), "start\nupdate 1\nupdated 1\n") << "devices come early in the frame";
        manager.UpdateAll(kXRInputUpdateFrame);
        EXPECT_EQ(TakeTrace(), "update 0\n+ 100000007\n+ 100000001\n+ 100000002\n- 100000002\nstate 7 0\nstate 1 0\n"
                               "updated 0\n");
    }
    Listener listener;
    EXPECT_EQ(TakeTrace(), "+ 100000007\n+ 100000001\n") << "it learns what has been there before it";
    uint32_t value = 0;
    EXPECT_TRUE(manager.GetDevice(0x100000007)->TryGetDiscreteStates(0, &value));
    EXPECT_EQ(value, 0x70u);
    EXPECT_EQ(manager.GetDevice(7), nullptr);
    EXPECT_STREQ(DisconnectedDeviceCache::Get().Find(0x100000002)->deviceName.c_str(), "device");
    EXPECT_EQ(DisconnectedDeviceCache::Get().Find(0x100000007), nullptr);

    EXPECT_EQ(subsystem->QueryDeviceStateAtTime(7, 3), kXRInvalidArguments);
    EXPECT_EQ(subsystem->QueryDeviceStateAtTime(0x100000007, 3), kXRNotSupported);
    EXPECT_EQ(subsystem->QueryDeviceStateAtTime(0x100000001, 3), kXRFailure);

    kCurrent.Call("ReportDeviceConnected", handle, 7U);
    kCurrent.Call("ReportDeviceCharacteristicsChanged", handle, 1U);
    manager.SuspendAll(true);
    manager.UpdateAll(kXRInputUpdateFrame);
    EXPECT_EQ(TakeTrace(), "stop\nupdated 0\n");
    manager.SuspendAll(false);
    manager.UpdateAll(kXRInputUpdateFrame);
    EXPECT_EQ(TakeTrace(), "start\nupdate 0\n= 100000001 55\nstate 7 0\nstate 1 0\nupdated 0\n");
    EXPECT_EQ(log.TakeText(), "[XRInputSubsystem] A device connection with the id 7 has been reported twice without "
                              "being disconnected.\n");

    // The first subsystem's slot is free for another, and ours keeps its own.
    SubsystemRegistry::Get().DestroySubsystemInstance(first);
    EXPECT_TRUE(manager.GetDevice(0x100000001));
    EXPECT_EQ(Create("first", kCurrent, provider)->GetIndex(), 0u);
    TakeTrace();

    // What the plug-in connects while it stops is gone when it has shut down.
    kCurrent.Call("ReportDeviceConnected", handle, 3U);
    SubsystemRegistry::Get().DestroySubsystemInstance(subsystem);
    EXPECT_EQ(TakeTrace(), "stop\n+ 100000003\n- 100000007\n- 100000001\n- 100000003\nshutdown\n");
    EXPECT_EQ(log.TakeText(),
              "[XRInputSubsystem] An Input Subsystem has been stopped but still has lingering devices.\n");
    EXPECT_TRUE(manager.IsLegacyInputEnabled());
    EXPECT_TRUE(manager.GetConnectedDeviceIds().empty());
}

TEST_F(XRInputSubsystemTest, EventsReachThePluginWhenTheyAreSound)
{
    XRInputProviderCallbacks provider = MakeProvider();
    XRInputSubsystem& subsystem = *Create("first", kCurrent, provider);
    const auto send = [&](uint32_t code, void* buffer, uint32_t size)
    { return XRInputManager::Get().HandleEvent(code, 5, buffer, size); };
    EXPECT_EQ(XRInputManager::Get().HandleEvent(kXREventRecenter, 0x900000005, nullptr, 0), kXRFailure);

    XRHapticImpulse impulse = {3, 1, 0};
    EXPECT_EQ(send(kXREventHapticImpulse, &impulse, 12), kXRSuccess);
    for (const XRHapticImpulse wrong : {XRHapticImpulse{3, 1.01F, 0}, {3, 1, -1}, {3, NAN, 0}, {3, 0, NAN}})
        EXPECT_EQ(send(kXREventHapticImpulse, const_cast<XRHapticImpulse*>(&wrong), 12), kXRInvalidArguments);
    XRHapticBuffer buffer = {2, 4096, {}};
    buffer.bytes[4095] = 9;
    EXPECT_EQ(send(kXREventHapticBuffer, &buffer, sizeof(buffer)), kXRSuccess);
    buffer.size = 4097;
    EXPECT_EQ(send(kXREventHapticBuffer, &buffer, sizeof(buffer)), kXRInvalidArguments);
    EXPECT_EQ(send(kXREventHapticBuffer, &buffer, 12), kXRInvalidArguments);
    EXPECT_EQ(send(kXREventHapticCapabilities, &buffer, 20), kXRFailure) << "it has no such function";
    EXPECT_EQ(send(kXREventStopHaptics, &buffer, 20), kXRInvalidArguments);
    EXPECT_EQ(send(0xABC, &buffer, 33), kXRSuccess);
    EXPECT_EQ(send(kXREventRecenter, nullptr, 0), kXRSuccess);
    EXPECT_EQ(TakeTrace(), "impulse 5 3 1 0\nbuffer 5 2 1000 9\nevent abc 5 21\nrecenter\n");

    provider.HandleEvent = nullptr;
    EXPECT_EQ(s_Register(static_cast<SubsystemInstance*>(&subsystem)), kXRInvalidArguments);
    EXPECT_FALSE(subsystem.TryRecenter());
}

namespace
{
struct OldPlugin
{
    PluginInterface engine;
    uint32_t version;
};
const OldPlugin* s_OldPlugin;

constexpr uint32_t kBinaryOffset = 44;

XRResult DescribeOldDevice(void*, void* userData, uint32_t id, XRInputDeviceDefinition* definition)
{
    const PluginInterface& engine = s_OldPlugin->engine;
    engine.Call("SetName", definition, "name");
    engine.Call("SetDeviceRole", definition, 2U);
    engine.Call("SetManufacturer", definition, "maker");
    engine.Call("SetSerialNumber", definition, "number");
    engine.Call("SetCanQueryForDeviceStateAtTime", definition, true);
    for (const uint32_t type :
         {kXRInputRotation, kXRInputAxis3D, kXRInputAxis2D, kXRInputAxis1D, kXRInputDiscreteStates})
        engine.Call("AddFeature", definition, "feature", type);
    engine.Call("AddFeatureWithUsageHint", definition, "binary", uint32_t(kXRInputBinary), "Use");
    engine.Call("AddUsageHint", definition, engine.Call("AddCustomFeature", definition, "custom", 3U), "Other");
    if (s_OldPlugin->version > 1)
        for (const uint32_t type : {kXRInputBone, kXRInputHand, kXRInputEyes})
            engine.Call("AddFeature", definition, "feature", type);
    Note("describe", *static_cast<char*>(userData), id);
    return kXRFailure; // nobody heeds that
}

XRResult UpdateOldDevice(void*, void* userData, uint32_t id, uint32_t type, XRInputDeviceState* state)
{
    const PluginInterface& engine = s_OldPlugin->engine;
    engine.Call("SetStateRotation", state, 0U, FillBytes<Quaternionf>(0));
    engine.Call("SetStateAxis3D", state, 1U, FillBytes<Vector3f>(16));
    engine.Call("SetStateAxis2D", state, 2U, FillBytes<Vector2f>(28));
    engine.Call("SetStateAxis1D", state, 3U, FillBytes<float>(36));
    engine.Call("SetStateDiscreteStates", state, 4U, FillBytes<uint32_t>(40));
    engine.Call("SetStateBinary", state, 5U, true);
    engine.Call("SetStateCustom", state, 6U, static_cast<const void*>("-./"), 3U); // 45, 46, 47
    if (s_OldPlugin->version > 1)
    {
        engine.Call("SetStateBone", state, 7U, FillBytes<XRBone>(48));
        engine.Call("SetStateHand", state, 8U, FillBytes<XRHand>(80));
        engine.Call("SetStateEyes", state, 9U, FillBytes<XREyes>(184));
    }
    return Note("state", *static_cast<char*>(userData), id, type);
}

XRResult HandleOldEvent(void*, void* userData, uint32_t code, uint32_t id, void* buffer, uint32_t size)
{
    Note("event", *static_cast<char*>(userData), code, id, size);
    for (uint32_t i = 0; i < std::min(size, 12U); ++i)
        s_Trace << int(static_cast<uint8_t*>(buffer)[i]) << " ";
    return kXRSuccess;
}
} // namespace

TEST_F(XRInputSubsystemTest, PluginsOfOlderVersionsGoOnWorking)
{
    std::vector<std::string> second = kNames;
    for (const char* newer : {"ReportDeviceCharacteristicsChanged", "ReportTrackingOriginChanged",
                              "SetTrackingBoundary", "SetCanQueryForDeviceStateAtTime", "SetStateTime"})
        std::erase(second, newer);
    std::ranges::replace(second, "SetCharacteristics", "SetDeviceRole");
    std::vector<std::string> first = second, third = second;
    first.resize(20);
    third.insert(third.begin() + 9, "SetCanQueryForDeviceStateAtTime");
    third.push_back("SetStateTime");
    const OldPlugin plugins[] = {{{{0x4F420C21716B48C0, 0xA99D839EBBF644AD}, first}, 1},
                                 {{{0x48B62A9135904F53, 0x80502C4C08608226}, second}, 2},
                                 {{{0x48B62A9135904F53, 0x80502C4C08608192}, third}, 3}};

    for (const OldPlugin& plugin : plugins)
    {
        SCOPED_TRACE(plugin.version);
        s_OldPlugin = &plugin;
        char userData = 'u';
        void* const callbacks[] = {
            &userData,
            reinterpret_cast<void*>(+[](void*, void* userData, uint32_t type)
                                    { return Note("update", *static_cast<char*>(userData), type); }),
            reinterpret_cast<void*>(&DescribeOldDevice),
            reinterpret_cast<void*>(&UpdateOldDevice),
            reinterpret_cast<void*>(&HandleOldEvent),
            reinterpret_cast<void*>(+[](void*, void* userData, int64_t time, uint32_t id, XRInputDeviceState* state)
                                    {
                                        s_OldPlugin->engine.Call("SetStateTime", state, time);
                                        return Note("query", *static_cast<char*>(userData), time, id);
                                    })};
        XRInputSubsystem* const subsystem = Create("first", plugin.engine, callbacks);
        ASSERT_TRUE(subsystem);
        void* const handle = static_cast<SubsystemInstance*>(subsystem);
        subsystem->Start();
        EXPECT_EQ(plugin.engine.Call("ReportDeviceConnected", handle, 0x1234U), kXRSuccess);
        XRInputManager::Get().UpdateAll(kXRInputUpdateFrame);
        XRInputManager::Get().UpdateAll(kXRInputUpdateBeforeRender);
        EXPECT_EQ(TakeTrace(), "start\nupdate u 0\ndescribe u 1234\nstate u 1234 0\nstate u 1234 1\n");

        const XRInputDevice& device = *subsystem->FindDevice(0x1234);
        EXPECT_EQ(device.definition.deviceName, "name");
        EXPECT_EQ(device.definition.manufacturer, "maker");
        EXPECT_EQ(device.definition.serialNumber, "number");
        EXPECT_EQ(device.definition.characteristics, 0x164u);
        EXPECT_EQ(device.FindFeatureIndexByUsage(MakeUsageHint("Use")), 5u);
        EXPECT_EQ(device.FindFeatureIndexByUsage(MakeUsageHint("Other")), 6u);
        ASSERT_EQ(device.state.GetSize(), plugin.version > 1 ? 260u : 48u);
        for (uint32_t i = 0; i < device.state.GetSize(); ++i)
            EXPECT_EQ(device.state.GetData()[i], i == kBinaryOffset ? 1 : i % 251) << i;

        EXPECT_EQ(subsystem->QueryDeviceStateAtTime(0x1234, 9), plugin.version > 2 ? kXRSuccess : kXRNotSupported);
        EXPECT_EQ(TakeTrace(), plugin.version > 2 ? "query u 9 1234\n" : "");
        EXPECT_EQ(device.HasStateAtTime(9), plugin.version > 2);

        auto impulse = XRHapticImpulse{0x04030201, 0.5F, 2};
        auto buffer = XRHapticBuffer{0x04030201, 0x102, {5, 6, 7, 8}};
        XRHapticCapabilities capabilities = {};
        EXPECT_TRUE(subsystem->TryRecenter());
        subsystem->HandleEvent(kXREventHapticImpulse, 7, &impulse, sizeof(impulse));
        subsystem->HandleEvent(kXREventHapticBuffer, 7, &buffer, sizeof(buffer));
        subsystem->HandleEvent(kXREventHapticCapabilities, 7, &capabilities, sizeof(capabilities));
        subsystem->HandleEvent(kXREventStopHaptics, 7, nullptr, 0);
        EXPECT_EQ(TakeTrace(), "event u 58524330 ffffffff 0\n"
                               "event u 58484930 7 c\n1 2 3 4 0 0 0 3f 0 0 0 40 "
                               "event u 58485530 7 1008\n1 2 3 4 2 1 0 0 5 6 7 8 "
                               "event u 58484330 7 14\n0 0 0 0 0 0 0 0 0 0 0 0 "
                               "event u 58485354 7 0\n");

        plugin.engine.Call("ReportDeviceDisconnected", handle, 0x1234U);
        XRInputManager::Get().UpdateAll(kXRInputUpdateFrame);
        EXPECT_EQ(subsystem->FindDevice(0x1234), nullptr);
        SubsystemRegistry::Get().DestroySubsystemInstance(subsystem);
        TakeTrace();
    }
}
