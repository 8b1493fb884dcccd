#include "Modules/ClusterInput/ClusterInputManager.h"

#include "Host/TrackingKit.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Modules/ClusterRendererInterface.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gmock/gmock.h>

#include <map>

namespace
{
/// Its devices report what the test says.
struct FakeTrackingKit : Host::TrackingKit
{
    struct Device : Host::TrackingDevice
    {
        Device(FakeTrackingKit& inKit, std::string inName) : kit(inKit), name(std::move(inName)) {}
        void Update() override
        {
            if (const auto pending = std::exchange(kit.pending[name], nullptr))
                pending(kit.reports.at(name));
        }
        bool IsConnected() const override { return true; }

        FakeTrackingKit& kit;
        std::string name;
    };

    FakeTrackingKit() { Override(this); }
    ~FakeTrackingKit() { Override(nullptr); }

    std::unique_ptr<Host::TrackingDevice> Open(Host::TrackingDeviceKind kind, const std::string& name,
                                               Host::TrackingReports newReports) override
    {
        const std::string key = std::to_string(int(kind)) + name;
        reports[key] = std::move(newReports);
        return std::make_unique<Device>(*this, key);
    }

    std::map<std::string, Host::TrackingReports> reports;
    std::map<std::string, std::function<void(const Host::TrackingReports&)>> pending;
};

struct ClusterInputTest : testing::Test, ScriptingSystem
{
    ClusterInputTest()
    {
        ModuleCallbacks::Get().RegisterAllModulesOnce();
        ModuleCallbacks::Get().initialize.Invoke();
        SetManagerPtrInContext(kClusterInputManager, &manager);
        SetManagerPtrInContext(kBuildSettings, &settings);
    }
    ~ClusterInputTest()
    {
        ModuleCallbacks::Get().cleanup.Invoke();
        SetManagerPtrInContext(kClusterInputManager, nullptr);
        SetManagerPtrInContext(kBuildSettings, nullptr);
    }

    void StartGame()
    {
        settings.hasClusterRendering = true;
        GlobalCallbacks::Get().engineGraphicsInitialized.Invoke();
    }
    static void StartFrame() { g_PlayerLoopStepTable[size_t(PlayerLoopSystem::Initialization_SynchronizeInputs)](); }
    static ClusterInput MakeInput(const char* name, const char* device, const char* server, int32_t index, int32_t type)
    {
        return {core::string(name), core::string(device), core::string(server), index, type};
    }

    FakeTrackingKit kit;
    ClusterInputManager& manager = *MakeObject<ClusterInputManager>();
    BuildSettings& settings = *MakeObject<BuildSettings>();
};
} // namespace

TEST_F(ClusterInputTest, ScriptsProvideInputs)
{
    RunScript("Game.Cluster", "UseWithoutCluster");
    StartGame();
    testing::internal::CaptureStdout();
    RunScript("Game.Cluster", "Use");
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "Cluster Input : Cannot add input wand. It was added before. Use EditInput if you like to edit added "
              "input.\nCluster Input : Cannot find input rod. Use AddInput if you like to add a new input entry.\n");
}

TEST_F(ClusterInputTest, InputsFollowTheirDevices)
{
    StartGame();
    manager.AddInput(MakeInput("head", "Cap", "there", 1, kClusterTracker));
    manager.AddInput(MakeInput("speed", "Wand", "there", 31, kClusterAxis));
    manager.AddInput(MakeInput("fire", "Wand", "there", 3, kClusterButton));
    manager.AddInput(MakeInput("beyond", "Wand", "there", 32, kClusterAxis));
    manager.AddInput(MakeInput("loose", "Cap", "", 1, kClusterTracker));
    EXPECT_FALSE(manager.CheckConnectionToServer("head"));
    StartFrame();
    EXPECT_TRUE(manager.CheckConnectionToServer("head"));
    EXPECT_EQ(manager.FindInput("head")->rotation, Quaternionf(0, 0, 0, 0)) << "it hasn't reported yet";
    EXPECT_EQ(manager.FindInput("loose")->rotation, Quaternionf::kIdentity);

    kit.pending["2Cap@there"] = [](const Host::TrackingReports& reports)
    {
        reports.onSensor(1, {1, 2, 3}, {0, 0, 1, 0});
        reports.onSensor(32, {9, 9, 9}, {9, 9, 9, 9});
    };
    kit.pending["1Wand@there"] = [](const Host::TrackingReports& reports)
    {
        const std::vector<double> channels(40, 0.5);
        reports.onChannels(channels);
    };
    kit.pending["0Wand@there"] = [](const Host::TrackingReports& reports)
    {
        reports.onButton(3, true);
        reports.onButton(-1, true);
    };
    StartFrame();
    EXPECT_EQ(manager.FindInput("head")->position, Vector3f(1, 2, 3));
    EXPECT_EQ(manager.FindInput("speed")->axis, 0.5F);
    EXPECT_EQ(manager.FindInput("beyond")->axis, 0);
    EXPECT_TRUE(manager.FindInput("fire")->isDown);

    // The same device, whatever the server; then another one.
    manager.AddInput(MakeInput("other", "Cap", "elsewhere", 1, kClusterTracker));
    manager.EditInput(MakeInput("head", "Wand", "there", 3, kClusterButton));
    StartFrame();
    EXPECT_EQ(manager.FindInput("other")->position, Vector3f(1, 2, 3));
    EXPECT_TRUE(manager.FindInput("head")->isDown);

    struct Slave : ClusterRendererInterface
    {
        bool IsMasterOfCluster() const override { return false; }
        bool IsDisconnected() const override { return false; }
    } slave;
    const auto master = GetClusterRendererInterface();
    SetClusterRendererInterface(&slave);
    manager.AddInput(MakeInput("late", "Cap", "there", 1, kClusterTracker));
    StartFrame();
    EXPECT_EQ(manager.FindInput("late")->position, Vector3f::kZero);
    SetClusterRendererInterface(master);
}
