#include "GameData/Archive.h"
#include "GameData/Managers.h"
#include "GameData/Scene.h"
#include "GameData/Text.h"
#include "Host/Paths.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/TagManager.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Mono/MonoScriptManager.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Player/AdvertisingIdentifierRequest.h"
#include "Runtime/Player/Loading/PreloadManager.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/ResourceManager.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/FakeDesktop.h"
#include "Tests/Support/FakeSystemInformation.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

struct InternalCallsTest : testing::Test, ScriptingSystem
{
    InternalCallsTest() { setenv("HOME", folder.GetPath().c_str(), 1); }

    void Check(const char* method, const char* scriptClass = "Game.EngineCalls") { RunScript(scriptClass, method); }
};

TEST_F(InternalCallsTest, TimeAnswersAndRefusesWhatIsOutOfRange)
{
    CapturedLog log;
    Check("CheckTime");
    EXPECT_EQ(log.GetText(), "Time.timeScale is out of range. The value cannot be less than 0.0\n");
    EXPECT_EQ(GetTimeManager().GetMaximumDeltaTime(), 0.5F);
}

TEST_F(InternalCallsTest, ApplicationKnowsTheGame)
{
    SetManagerPtrInContext(kBuildSettings, MakeObject<BuildSettings>());
    SetManagerPtrInContext(kPlayerSettings, MakeObject<PlayerSettings>());
    GetPlayerSettings().productName = "Hügelland";
    folder.Write("Hills.app/Contents/Info.plist",
                 "<plist><dict><key>CFBundleIdentifier</key><string>com.example.hills</string>"
                 "<key>CFBundleShortVersionString</key><string>1.5</string></dict></plist>");
    Host::OverrideExecutablePath(folder.GetPath() + "/Hills.app/Contents/MacOS/Hills");
    Check("CheckApplication");
    Host::OverrideExecutablePath("");
    EXPECT_TRUE(IsDirectoryCreated("Library/Application Support/com.example.hills"));
}

TEST_F(InternalCallsTest, ScriptsChangeTheWindow)
{
    SetManagerPtrInContext(kPlayerSettings, MakeObject<PlayerSettings>());
    FakeDesktop desktop;
    desktop.AddScreen({0, 0, 1280, 800}).modes = {{1024, 768}};
    desktop.AddScreen({1280, 0, 1600, 1200}).name = "Projector";
    {
        ScreenManagerOSXStandalone screen;
        SetScreenManager(&screen);
        Check("CheckScreen");
        screen.ApplyPendingRequests();
        EXPECT_EQ(screen.GetWidth(), 1024);
        EXPECT_EQ(screen.GetMainWindowPosition().x, 30);
    }
    SetScreenManager(nullptr);
}

TEST_F(InternalCallsTest, ScriptsSetTheQuality)
{
    SetManagerPtrInContext(kPlayerSettings, MakeObject<PlayerSettings>());
    SetManagerPtrInContext(kQualitySettings, MakeObject<QualitySettings>());
    GetQualitySettings().Reset();
    Check("CheckQuality");
}

TEST_F(InternalCallsTest, ScriptsKnowTheMachine)
{
    FakeSystemInformation machine;
    machine.processorBrand = "Dynamo 9";
    machine.physicalMemory = 4ULL << 30;
    machine.operatingSystemVersion = {12, 3, 1};
    Check("CheckSystemInfo");
}

TEST_F(InternalCallsTest, ScriptsWriteToTheLog)
{
    CapturedLog log;
    Check("CheckProfilerControls");
    EXPECT_EQ(log.TakeText(), "Profiler is not supported in this build\n");
    Check("CheckLog");
    EXPECT_EQ(log.GetText(), "plain\na warning\nInvalidOperationException: thrown\n");
}

TEST_F(InternalCallsTest, AdvertisingIdentifiersComeWhenTheyAreKnown)
{
    AdvertisingIdentifierRequest request;
    const ScriptingObjectPtr reader = scripting_object_new(FindGameClass("Game.IdentifierReader"));
    const int32_t& answers = GetScriptingObjectData<int32_t>(reader);
    EXPECT_FALSE(request.Request(reader, 0) || request.Request(reader, 5));
    EXPECT_EQ(answers, 0);
    request.SetResult({.identifier = "abc", .isTrackingEnabled = true}, 10);
    EXPECT_EQ(answers, 2);
    EXPECT_TRUE(request.Request(reader, 130));
    EXPECT_FALSE(request.Request(reader, 131)); // too old
    EXPECT_EQ(answers, 3);
}

TEST_F(InternalCallsTest, ScriptsEndThePlayer)
{
    SetManagerPtrInContext(kInputManager, MakeObject<InputManager>());
    Check("Quit");
    EXPECT_TRUE(GetInputManager().ShouldQuit());
    EXPECT_EQ(GetInputManager().GetExitCode(), 3);
}

TEST_F(InternalCallsTest, WhatOtherPlatformsHaveAnswersWithNothing)
{
    RunScript("Game.PlatformCalls", "AskOtherPlatforms");
}

struct ObjectCallsTest : InternalCallsTest
{
    ObjectCallsTest() { SetManagerPtrInContext(kTagManager, MakeObject<TagManager>()); }

    CapturedLog log;
};

TEST_F(ObjectCallsTest, TransformsFollowTheirParents)
{
    Check("CheckTransforms");
    Check("CheckRectTransforms");
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(ObjectCallsTest, GameObjectsAreFoundByNameAndTag)
{
    Check("CheckGameObjects");
    EXPECT_EQ(log.GetText(), "A game object can only be in one layer. The layer needs to be in the range [0...31]\n");
}

TEST_F(ObjectCallsTest, ComponentsAreAddedAndFound)
{
    Check("CheckComponents");
    EXPECT_EQ(log.GetText(), "AddComponent with MonoBehaviour is not allowed. Create a class that derives from "
                             "MonoBehaviour and add it instead.\n"
                             "AddComponent asking for \"Note\" which is not a Quarn engine type.\n"
                             "AddComponent asking for \"WindZone\" which is not a Quarn engine type.\n"
                             "The engine's WindZone has its script class in \"QuarnEngine.WindModule.dll\", which "
                             "'ScriptingAssemblies.json' must list.\n");
}

TEST_F(ObjectCallsTest, MessagesReachScripts)
{
    Check("CheckMessages");
    EXPECT_EQ(log.GetText(),
              "Listener declares no method \"NobodyHasThis\" without parameters: Invoke will call nothing.\n");
}

TEST_F(ObjectCallsTest, ScriptableObjectsAwake)
{
    GetMonoScriptManager().CreateMonoScriptForClass(FindGameClass("Game.Note"));
    GetMonoScriptManager().CreateMonoScriptForClass(FindGameClass("Game.Listener"));
    Check("CheckScriptableObjects");
    EXPECT_EQ(log.GetText(), "Instance of Game.Listener couldn't be created. The the script class needs to derive from "
                             "ScriptableObject.\n");
}

TEST_F(ObjectCallsTest, DestroyedObjectsGoWithTheFrame)
{
    Check("DestroyLater");
    GetTimeManager().Update(0);
    GetDelayedCallManager().Update(kRunDynamicFrameRate);
    EXPECT_TRUE(GetScriptingObjectData<bool>(RunScript("Game.EngineCalls", "IsDoomedGone")));
}

TEST_F(ObjectCallsTest, ClonesComeWithTheirComponents)
{
    Check("CheckClones");
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(ObjectCallsTest, ScenesAreMadeAndUnloaded)
{
    SetManagerPtrInContext(kBuildSettings, MakeObject<BuildSettings>());
    GetSceneManager().CreateStartupScene();
    Check("CheckScenes");
    EXPECT_EQ(log.TakeText(),
              "Scene 'Attic' couldn't be loaded because it has not been added to the build settings or the AssetBundle "
              "has not been loaded.\nTo add a scene to the build settings use the menu File->Build Settings...\n");
    Check("UnloadCellar");
    GetPreloadManager().WaitForAllAsyncOperationsToComplete();
    Check("CheckCellarIsGone");
    scripting_gc_collect(0); // the operation goes with its script object
    DestroyPreloadManager();
}

TEST_F(ObjectCallsTest, RareCallsGiveWhatTheyAreGiven)
{
    for (const char* method :
         {"CheckCurves", "CheckCameras", "CheckBillboards", "CheckGrids", "CheckLines", "CheckCubes"})
        Check(method, "Game.CallTable");
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(InternalCallsTest, PreferencesAreRemembered)
{
    Check("CheckPlayerPrefs");
}

TEST_F(ObjectCallsTest, ResourcesAreFoundByTheirPaths)
{
    GameData::SerializedFile file;
    const auto addText = [&](const char* text) { return file.Add(GameData::TextAsset("", text)); };
    file.Add(GameData::DefaultResourceManager({{"texts/rules", addText("No running.")},
                                               {"texts/old/rules", addText("No shouting.")},
                                               {"lamp", GameData::AddGameObject(file, "Lamp")}}));
    folder.Write("resources", file.Bytes());
    ASSERT_TRUE(GetPersistentManager()->LoadFileCompletely("resources"));
    SetManagerPtrInContext(kResourceManager, FindAllObjects<ResourceManager>()[0]);

    Check("CheckResources");
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(InternalCallsTest, CachesAreListedAndCleared)
{
    SetManagerPtrInContext(kPlayerSettings, MakeObject<PlayerSettings>());
    folder.Write("home/Library/Caches/Quarn/_/level/00000000000000000000000000000001/__data", "");
    setenv("HOME", (folder / "home").c_str(), 1);
    Check("CheckCaches", "Game.FileCalls");
}

TEST_F(InternalCallsTest, FilesAreReadInTheBackground)
{
    folder.Write("letters", "abcd");
    Check("CheckFileReads", "Game.FileCalls");
    GameData::Archive archive;
    archive.nodes = {{"forest", "trees"}};
    folder.Write("levels", archive.Bytes());
    Check("CheckArchives", "Game.FileCalls");
}

TEST_F(InternalCallsTest, ScriptsChooseHowTheGameIsRendered)
{
    SetManagerPtrInContext(kPlayerSettings, MakeObject<PlayerSettings>());
    SetManagerPtrInContext(kGraphicsSettings, MakeObject<GraphicsSettings>());
    SetManagerPtrInContext(kQualitySettings, MakeObject<QualitySettings>());
    GetQualitySettings().Reset();
    GetMonoScriptManager().CreateMonoScriptForClass(FindGameClass("Game.PipelineAsset"));
    Check("CheckGraphicsSettings", "Game.GraphicsCalls");
    Check("CheckGraphicsFormats", "Game.GraphicsCalls");
}

TEST_F(InternalCallsTest, CullingGroupsStayWithinTheirSpheres)
{
    CapturedLog log;
    Check("CheckCullingGroups", "Game.GraphicsCalls");
    EXPECT_EQ(log.GetText(), "Bounding sphere count must be less or equal to the bounding sphere array.\n"
                             "CullingGroup index is out of bounds\n"
                             "CullingGroup bounding distances must be sorted in ascending order.\n");
}

/// Its buffers keep what they are given.
struct DeviceWithMemory final : NullGfxDevice
{
    DeviceWithMemory() : NullGfxDevice(kMemGfxDevice) { SetGfxDevice(this); }
    ~DeviceWithMemory() override { SetGfxDevice(nullptr); }

    void UpdateBufferData(GfxBufferID, const void* source, size_t size, uint32_t offset) override
    {
        memcpy(memory + offset, source, size);
    }
    void ReadBufferData(GfxBufferID, void* destination, size_t size, uint32_t offset) override
    {
        memcpy(destination, memory + offset, size);
    }

    uint8_t memory[32] = {};
};

TEST_F(InternalCallsTest, GraphicsBuffersTakeAndGiveData)
{
    GetGraphicsCaps().m_ShaderCaps = 0;
    DeviceWithMemory device;
    Check("CheckGraphicsBuffers", "Game.GraphicsCalls");
    EXPECT_EQ(device.GetBufferCount(), 0U);
}

TEST_F(InternalCallsTest, ScriptsAskWhatTheDeviceCanDo)
{
    GraphicsCaps& caps = GetGraphicsCaps();
    const GraphicsCaps before = caps;
    GfxDevice* device = CreateNullGfxDevice();
    SetGfxDevice(device);
    caps.m_HasMultiSampledRenderTextures = true;
    caps.m_FormatCaps[kFormatRGBA8_UNorm] |= 1 << kUsageMSAA2x | 1 << kUsageMSAA4x;
    Check("CheckGraphicsDevice", "Game.GraphicsCalls");
    EXPECT_EQ(device->GetOpaqueDeviceValue(), 7ULL << 32 | 1);
    SetGfxDevice(nullptr);
    DeleteWithLabel(device, kMemGfxDevice);
    caps = before;
}
