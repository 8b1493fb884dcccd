#include "Modules/Subsystems/Example/ExampleSubsystem.h"
#include "Modules/Subsystems/SubsystemRegistry.h"

#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Modules/AnalyticsInterface.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"
#include "Runtime/Serialize/JSONWrite.h"
#include "Tests/Support/ScriptingSystem.h"

#include <filesystem>
#include <gmock/gmock.h>

using testing::HasSubstr;

namespace
{
/// Writes down the events.
struct FakeAnalytics : AnalyticsInterface
{
    FakeAnalytics() { SetAnalyticsInterface(this); }
    ~FakeAnalytics() { SetAnalyticsInterface(nullptr); }

    int32_t SendApiUsage(const core::string&) override { return 0; }
    int32_t SendEvent(const core::string& name, JSONWrite& parameters, uint32_t, const core::string&) override
    {
        core::string json;
        parameters.OutputToString(json, false);
        text += std::string(name.c_str()) + " " + json.c_str() + "\n";
        return 1;
    }
    int32_t SendEventJson(const core::string&, const core::string&, uint32_t, const core::string&) override
    {
        return 0;
    }
    bool RegisterEventWithLimit(const core::string&, uint32_t, uint32_t, const core::string&, uint32_t,
                                const core::string&, const core::string&) override
    {
        return false;
    }
    bool IsExternalAnalyticsEnabled() override { return false; }
    void SetExternalAnalyticsEnabled(bool) override {}

    std::string text;
};

struct SubsystemsTest : testing::Test, ScriptingSystem
{
    SubsystemsTest()
    {
        s_Trace.clear();
        ModuleCallbacks::Get().RegisterAllModulesOnce();
        ModuleCallbacks::Get().initialize.Invoke();
    }
    ~SubsystemsTest() { ModuleCallbacks::Get().cleanup.Invoke(); }

    /// The data folder is the current one.
    void WriteManifest(const std::string& plugin, std::string_view text) const
    {
        folder.Write("QuarnSubsystems/" + plugin + "/QuarnSubsystemsManifest.json", text);
    }

    /// Looks for plug-ins. Returns what the console tells of them.
    static std::string Discover()
    {
        testing::internal::CaptureStdout();
        SubsystemRegistry::Get().DiscoverSubsystems();
        return testing::internal::GetCapturedStdout();
    }

    template <const char* kWord, int32_t kResult = 0>
    static int32_t Note(void*, void* argument)
    {
        s_Trace += kWord;
        return kResult;
    }
    static constexpr char kInitialize[] = "initialize ", kStart[] = "start ", kStop[] = "stop ",
                          kShutdown[] = "shutdown ";
    static constexpr QuarnLifecycleProvider kProvider = {nullptr, &Note<kInitialize>, &Note<kStart>, &Note<kStop>,
                                                         &Note<kShutdown>};
    static inline std::string s_Trace;

    static SubsystemResult Register(const std::string& plugin, const std::string& id,
                                    const QuarnLifecycleProvider& provider = kProvider)
    {
        return SubsystemRegistry::RegisterLifecycleProvider(plugin.c_str(), id.c_str(), &provider);
    }
    static SubsystemDescriptor& GetDescriptor(size_t index)
    {
        return *SubsystemRegistry::Get().GetNativeDescriptors()[index];
    }
};
} // namespace

TEST_F(SubsystemsTest, ScriptsUseWhatPluginsOffer)
{
    WriteManifest("a", R"({"name": "House", "version": "2", "libraryName": "house.CPP", "examples": [
        {"id": "lamp", "supportsEditorMode": true, "usePBufferEGL": "true"}, {"id": "stove"}]})");
    FakeAnalytics analytics;
    EXPECT_EQ(Register("House", "lamp"), kSubsystemFailure) << "it is not known yet";
    GlobalCallbacks::Get().gfxDeviceStarting.Invoke();
    RunScript("Game.Subsystems", "Use");
    EXPECT_EQ(s_Trace, "initialize start stop start stop shutdown initialize start ");
    EXPECT_THAT(analytics.text, testing::StartsWith(R"(SubsystemInfo {"id":"lamp","plugin_name":"House","version":"2",)"
                                                    R"("library_name":"house.CPP"})"));
    EXPECT_THAT(analytics.text, testing::EndsWith("SubsystemStop {\"subsystem\":\"lamp\"}\n"
                                                  "SubsystemStart {\"subsystem\":\"lamp\"}\n"));

    s_Trace.clear();
    Discover(); // the device is made anew
    EXPECT_EQ(s_Trace, "stop shutdown ");
    RunScript("Game.Subsystems", "UseWhatIsGone");
}

TEST_F(SubsystemsTest, ManifestsAreReadInOrder)
{
    EXPECT_THAT(Discover(), testing::MatchesRegex("\\[Subsystems\\] Discovering subsystems at path [^\n]*\n"));

    WriteManifest("d", R"({"name": "Last", "libraryName": "x.a", "examples": [{"id": "4"}]})");
    WriteManifest("a", R"({"name": "First", "libraryName": "x.a", "examples": [{"id": "1"}, {"id": "2"}],
        "properties": {"a": 1, "b": 1.5, "c": "text", "d": true, "e": 3000000000}})");
    WriteManifest("b", "[1");
    WriteManifest("c", R"({"name": "Scripts", "examples": [{"id": "no"},
        {"id": "3", "managedInfo": {"supportName": "s", "supportVersion": "1"}}]})");
    WriteManifest("e", R"({"name": "Empty", "libraryName": "x.a", "examples": 5})");
    WriteManifest("f", "[]");
    folder.Write("QuarnSubsystems/file", "");
    const std::string text = Discover();
    EXPECT_THAT(text, HasSubstr("2 'examples' descriptors matched in "));
    EXPECT_THAT(text, HasSubstr("b/QuarnSubsystemsManifest.json (did you forget to include name field?)"));
    EXPECT_THAT(text, HasSubstr("f/QuarnSubsystemsManifest.json (did you forget to include name field?)"));
    EXPECT_THAT(text, HasSubstr("descriptor for 'no' in plugin 'Scripts' doesn't have valid \"managedInfo\""));
    EXPECT_THAT(text, HasSubstr("No descriptors matched for  examples in "));

    std::string ids;
    for (const SubsystemDescriptor* descriptor : SubsystemRegistry::Get().GetNativeDescriptors())
        ids += descriptor->id.c_str();
    EXPECT_EQ(ids, "1234");
    EXPECT_FALSE(SubsystemRegistry::Get().HasDisplayDescriptors());

    std::string types;
    for (const auto& [name, property] : SubsystemRegistry::Get().GetPlugins()[0]->properties)
        types += std::to_string(property.type);
    EXPECT_EQ(types, "12030");
}

TEST_F(SubsystemsTest, ProvidersAreCheckedAndServeTheirDescriptors)
{
    const std::string longest(127, 'i');
    WriteManifest("a",
                  R"({"name": "P", "libraryName": "x.a", "examples": [{"id": "a"}, {"id": ")" + longest + R"("}]})");
    Discover();
    SubsystemRegistry& registry = SubsystemRegistry::Get();
    EXPECT_EQ(registry.CreateSubsystemInstance(GetDescriptor(0)), nullptr) << "nobody serves it";
    EXPECT_EQ(Register("P", longest), kSubsystemSuccess);
    EXPECT_EQ(Register("P", longest + "i"), kSubsystemInvalidArguments);
    QuarnLifecycleProvider provider = kProvider;
    provider.Stop = nullptr;
    EXPECT_EQ(Register("P", "a", provider), kSubsystemInvalidArguments);
    EXPECT_EQ(SubsystemRegistry::RegisterLifecycleProvider(nullptr, "a", &kProvider), kSubsystemInvalidArguments);

    provider = kProvider;
    provider.Start = &Note<kStart, 5>;
    EXPECT_EQ(Register("P", "a", provider), kSubsystemSuccess);
    SubsystemInstance* const instance = registry.CreateSubsystemInstance(GetDescriptor(0));
    ASSERT_TRUE(instance);
    EXPECT_EQ(instance->Start(), 5);
    EXPECT_FALSE(instance->IsRunning());
    registry.DestroySubsystemInstance(instance);
    registry.DestroySubsystemInstance(instance);
    EXPECT_EQ(s_Trace, "initialize start shutdown ");
}

TEST_F(SubsystemsTest, APluginServesSubsystemsThatAreWrittenInScripts)
{
    WriteManifest("a", R"({"name": "Game", "examples": [
        {"id": "scripted", "managedInfo": {"supportName": "Support", "supportVersion": "1"}},
        {"id": "newer", "managedInfo": {"supportName": "Support", "supportVersion": "2"}}]})");
    WriteManifest("b", R"({"name": "Support", "version": "1", "libraryName": "Support",
        "supportsManagedProviders": true, "examples": [{"id": "any"}]})");
    std::filesystem::create_directories(folder / "Contents/PlugIns");
    std::filesystem::create_symlink(PLUGIN_PATH, folder / "Contents/PlugIns/Support.bundle");
    Discover();
    SubsystemRegistry& registry = SubsystemRegistry::Get();
    EXPECT_EQ(registry.CreateSubsystemInstance(GetDescriptor(1)), nullptr) << "there is no such version";
    SubsystemInstance* const instance = registry.CreateSubsystemInstance(GetDescriptor(0));
    ASSERT_TRUE(instance);
    EXPECT_EQ(instance->Start(), 0);
}

TEST_F(SubsystemsTest, OldPluginsGetTheDataThatTheyKnow)
{
    WriteManifest("a", R"({"name": "P", "libraryName": "x.a", "examples": [{"id": "a"}]})");
    Discover();
    Register("P", "a");
    auto* const subsystem =
        static_cast<ExampleSubsystem*>(SubsystemRegistry::Get().CreateSubsystemInstance(GetDescriptor(0)));
    ASSERT_TRUE(subsystem);
    const auto find = GetPluginInterfaceTable().getInterfaceByHalves;
    const auto call = [&](int32_t expected)
    {
        const ExampleData data = {true, 2.5F, "text", 4};
        EXPECT_EQ(subsystem->provider.fnA(subsystem, subsystem->provider.userData, &data), expected);
        EXPECT_EQ(subsystem->provider.fnB(subsystem, subsystem->provider.userData, subsystem), expected);
    };
    call(0);

    const auto& version1 =
        *static_cast<ExampleInterface<ExampleProviderV1>*>(find(0x6785e34220ab4457, 0x85b31fce2c992882));
    int32_t result = 7;
    const ExampleProviderV1 first = {
        &result,
        [](void*, void* userData, const ExampleDataV1* data)
        { return data->theBool && data->theFloat == 2.5F ? *static_cast<int32_t*>(userData) : -1; },
        [](void* handle, void* userData, void* argument)
        { return handle == argument ? *static_cast<int32_t*>(userData) : -1; }};
    EXPECT_EQ(version1.RegisterExampleProvider(subsystem, &first), 0);
    EXPECT_EQ(subsystem->GetTrackedAllocationCount(), 2u);
    call(7);

    const auto& version2 =
        *static_cast<ExampleInterface<ExampleProviderV2>*>(find(0xd45336c924af4dc4, 0xb8ae8ad29bd13890));
    result = 8;
    const ExampleProviderV2 second = {
        &result,
        [](void*, void* userData, const ExampleDataV2* data)
        { return data->theString == std::string("text") ? *static_cast<int32_t*>(userData) : -1; },
        [](void*, void* userData, void*) { return *static_cast<int32_t*>(userData); }};
    EXPECT_EQ(version2.RegisterExampleProvider(subsystem, &second), 0);
    EXPECT_EQ(subsystem->GetTrackedAllocationCount(), 3u);
    call(8);

    testing::internal::CaptureStdout();
    EXPECT_EQ(version1.PrintExample(subsystem, "tag"), 0);
    EXPECT_EQ(version1.PrintExample(subsystem, nullptr), 2);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "[tag] name: P\ntheBool:0\ntheFloat:0.000000\ntheString:\ntheDouble:0.000000\n\n");
}
