/*
 * Runs the player loop a frame at a time and checks what happened in which order. Steps,
 * behaviours, the graphics device and callbacks each append a word to one shared string, which a
 * test takes after a frame and compares with the expected text. The fixture sets up managers and a
 * device that draws nothing for each test, and empties the global step table afterwards. Tests
 * then either put their own steps into that table or install the engine's with
 * InstallPlayerLoopCallbacks.
 */
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/EndOfFrameCallbacks.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Player/PlayerLoop/FrameRendering.h"
#include "Runtime/Player/PlayerLoop/NativePlayerLoopSystem.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Player/SplashScreen.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

#include <string>

namespace
{
std::string s_Trace;
std::string TakeTrace()
{
    // Taking the trace also empties it, so the next expectation sees only what comes after.
    return std::exchange(s_Trace, "");
}
// The letter is a template argument because a step is a plain function pointer and can't carry
// data.
template <char name>
void Note()
{
    s_Trace += name;
}

/// Notes its turns, and the keys it sees.
class Player final : public Behaviour
{
    DECLARE_NATIVE_CLASS(Player, Behaviour, 5310)
    DECLARE_OBJECT_TRANSFER()

public:
    using Behaviour::Behaviour;

    // A behaviour sits in three lists at once, so it needs a node of its own for each. The test
    // calls this itself, as no scene does it here.
    void AddToManager() override
    {
        GetBehaviourManager().AddBehaviour(m_Update, 0);
        GetFixedBehaviourManager().AddBehaviour(m_FixedUpdate, 0);
        GetLateBehaviourManager().AddBehaviour(m_LateUpdate, 0);
    }
    void RemoveFromManager() override {}
    // GetKeyDown holds only for the frame in which the key went down: the first frame notes
    // "jump", the next "update", though the key is still held.
    void Update() override { s_Trace += GetInputManager().GetKeyDown(kKeySpace) ? "jump " : "update "; }
    void FixedUpdate() override { s_Trace += "fixed "; }
    void LateUpdate() override { s_Trace += "late "; }

private:
    BehaviourListNode m_Update{this};
    BehaviourListNode m_FixedUpdate{this};
    BehaviourListNode m_LateUpdate{this};
};
template <class TransferFunction>
void Player::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(Player)
REGISTER_NATIVE_CLASS(Player, "Test")

class TracingDevice final : public NullGfxDevice
{
public:
    TracingDevice() : NullGfxDevice(kMemGfxDevice) {}
    // Decides whether a frame is shown in the same call that draws it, or when the next one
    // begins.
    bool SkipsPresentBeforeUpdate() override { return skipsPresentBeforeUpdate; }
    void BeginFrame() override
    {
        NullGfxDevice::BeginFrame();
        s_Trace += "begin ";
    }
    void EndFrame() override
    {
        NullGfxDevice::EndFrame();
        s_Trace += "end ";
    }
    void PresentFrame() override { s_Trace += "present "; }
    void InvokeFrameCallbacks() override { s_Trace += "finish "; }
    uint32_t InsertCPUFence() override
    {
        s_Trace += "fence ";
        // Fences count from 1, which leaves 0 to mean that there is none to wait for.
        return ++fence;
    }
    void WaitOnCPUFence(uint32_t awaited) override
    {
        if (awaited)
            s_Trace += "wait ";
    }

    bool skipsPresentBeforeUpdate = false;
    uint32_t fence = 0;
};

// Global state is set up in the constructor and taken back in the destructor, since it outlasts a
// single test.
struct PlayerLoopTest : testing::Test, ScriptingSystem
{
    PlayerLoopTest()
    {
        SetManagerPtrInContext(kInputManager, MakeObject<InputManager>());
        SetManagerPtrInContext(kPlayerSettings, MakeObject<PlayerSettings>());
        QualitySettings* quality = MakeObject<QualitySettings>();
        quality->Reset();
        SetManagerPtrInContext(kQualitySettings, quality);
        SetManagerPtrInContext(kGraphicsSettings, MakeObject<GraphicsSettings>());
        InitializeAsyncUploadManager();
        SetGfxDevice(&device);
        SetGfxDeviceThreadLocal(&device);
        SetRealGfxDevice(&device);
        // Game time moves by 0.02 s a frame however long the frame really takes. The number of
        // fixed steps thus doesn't depend on the machine.
        GetTimeManager().SetCaptureDeltaTime(0.02F);
        CancelSplashScreen();
        // The string outlives the fixture; neither an earlier test nor this setup may leave words
        // in it.
        s_Trace.clear();
    }
    ~PlayerLoopTest()
    {
        ShutdownPlayerLoop();
        // Steps that are null are left out of a frame. A test that doesn't install the engine's
        // callbacks therefore runs just the steps it sets.
        std::fill(std::begin(g_PlayerLoopStepTable), std::end(g_PlayerLoopStepTable), nullptr);
        // The device is a member and dies after this body, so nothing may point to it any more.
        SetGfxDevice(nullptr);
        SetGfxDeviceThreadLocal(nullptr);
        SetRealGfxDevice(nullptr);
        CleanupAsyncUploadManager();
    }

    static std::string RunFrame()
    {
        // This call runs system 0 and puts a newly set loop in place; PlayerLoop runs the rest.
        // Tests that call PlayerLoop alone stay with the old loop.
        BeginPlayerLoopFrame();
        PlayerLoop();
        return TakeTrace();
    }

    TracingDevice device;
};

constexpr size_t kDefaultLoopSize = 1 + 8 + kPlayerLoopSystemCount; // the root, the phases, their systems

// The fold makes one SetPlayerLoopStep call for each index. As the index is a constant, the
// lambdas capture nothing and convert to function pointers: systems 0, 1 and 2 append "0 ", "1 "
// and "2 ".
template <size_t... systems>
void TraceAllSteps(std::index_sequence<systems...>)
{
    (SetPlayerLoopStep(PlayerLoopSystem(systems), [] { s_Trace += std::to_string(systems) + " "; }), ...);
}
} // namespace

TEST_F(PlayerLoopTest, RunsAllSystemsInOrder)
{
    TraceAllSteps(std::make_index_sequence<kPlayerLoopSystemCount>());
    // This step calls the loop from within itself. The inner call must be refused with a log
    // message and run no system, so the expected text has no number for it.
    SetPlayerLoopStep(PlayerLoopSystem::Update_DirectorUpdate, &PlayerLoop);
    std::string expected;
    // Appends the numbers from `first` up to, but without, `end`.
    const auto expectSteps = [&](PlayerLoopSystem first, PlayerLoopSystem end)
    {
        for (int i = int(first); i < int(end); ++i)
            if (i != int(PlayerLoopSystem::Update_DirectorUpdate))
                expected += std::to_string(i) + " ";
    };
    CapturedLog log;
    BeginPlayerLoopFrame();
    EXPECT_EQ(TakeTrace(), "0 ");

    // The steps only leave traces here, so none of them moves the time on. After this update the
    // fixed phase is due twice.
    GetTimeManager().Update(0);
    // Drops what was logged so far; the check at the end is for the message of the nested call
    // alone.
    log.TakeText();
    PlayerLoop();
    expectSteps(PlayerLoopSystem::Initialization_ProfilerStartFrame, PlayerLoopSystem::FixedUpdate_ClearLines);
    for (int fixedStep = 0; fixedStep < 2; ++fixedStep)
        expectSteps(PlayerLoopSystem::FixedUpdate_ClearLines, PlayerLoopSystem::PreUpdate_PhysicsUpdate);
    expectSteps(PlayerLoopSystem::PreUpdate_PhysicsUpdate, PlayerLoopSystem::kCount);
    EXPECT_EQ(TakeTrace(), expected);
    EXPECT_TRUE(log.GetText().starts_with("An abnormal situation has occurred")) << log.GetText();
}

TEST_F(PlayerLoopTest, ScriptsReplaceTheLoop)
{
    SetPlayerLoopStep(PlayerLoopSystem::Update_DirectorUpdate, &Note<'d'>);
    // Puts the default loop in place, so that there is an old loop to go on with below.
    RunFrame();

    // A loop refers to the table's cell, not to the function in it. A step that is set later is
    // therefore also found by loops that were copied before.
    const auto cell = [](PlayerLoopSystem system) { return &g_PlayerLoopStepTable[size_t(system)]; };
    static int s_Passes;
    // The tree is stored flat, parents before children, and numSubSystems counts all descendants.
    // The root has three children, but says 4 because the third entry's own child counts as well.
    const PlayerLoopSystemInternal loop[] = {
        {.numSubSystems = 4},
        {.updateFunction = cell(PlayerLoopSystem::Update_DirectorUpdate)},
        {.loopConditionFunction = [] { return s_Passes-- > 0; }, .numSubSystems = 1},
        {.updateFunction = cell(PlayerLoopSystem::Update_ScriptRunDelayedTasks)},
        {.updateFunction = cell(PlayerLoopSystem::Update_DirectorUpdate)},
    };
    SetPlayerLoop(std::span(loop).first(2)); // the next one takes its place
    SetPlayerLoop(loop);
    // The new loop is reported at once, although it doesn't run yet.
    EXPECT_EQ(GetCurrentPlayerLoop().size(), 5u);
    PlayerLoop();
    EXPECT_EQ(TakeTrace(), "d"); // the old loop, until the next frame begins

    // The condition sees 3, 2 and 1 and lets the child run, then sees 0 and stops, which leaves
    // -1. Hence three times "t" between the two "d".
    s_Passes = 3;
    SetPlayerLoopStep(PlayerLoopSystem::Update_ScriptRunDelayedTasks, &Note<'t'>); // also for copied loops
    EXPECT_EQ(RunFrame(), "dtttd");
    // An empty loop is ignored. The one in place runs again, without "t" this time, as s_Passes is
    // already below zero.
    SetPlayerLoop({});
    EXPECT_EQ(GetCurrentPlayerLoop().size(), 5u);
    EXPECT_EQ(RunFrame(), "dd");

    // Brings back the default loop but keeps the steps in the table, so both still run, now in the
    // default order.
    ShutdownPlayerLoop();
    EXPECT_EQ(GetCurrentPlayerLoop().size(), kDefaultLoopSize);
    EXPECT_EQ(RunFrame(), "td");
    EXPECT_EQ(GetDefaultPlayerLoop().size(), kDefaultLoopSize);
}

TEST_F(PlayerLoopTest, ScriptsAddSystemsOfTheirOwn)
{
    const auto check = [](const char* method) { RunScript("Game.PlayerLoopCalls", method); };
    check("AddBell");
    // Without the beginning of a frame the script's system must not run yet.
    PlayerLoop();
    check("ExpectSilence");
    RunFrame();
    check("ExpectOneRing");
    ShutdownPlayerLoop();
    RunFrame();
    check("ExpectSilence");
}

TEST_F(PlayerLoopTest, RunsTheGame)
{
    InstallPlayerLoopCallbacks();
    SetBatchmode(true);
    // Its trace is dropped, so that nothing peculiar to the first frame gets into the
    // expectations.
    RunFrame();
    Player* player = MakeObject<Player>();
    player->AddToManager();
    // The name travels as the call's data pointer. It must live until the call runs, which string
    // literals do.
    const auto callLater = [&](uint32_t mode, const char* name)
    {
        GetDelayedCallManager().CallDelayed(
            [](Object*, void* data)
            {
                s_Trace += static_cast<const char*>(data);
                return 0;
            },
            player->GetInstanceID(), const_cast<char*>(name), nullptr, mode, 0);
    };
    // The order of these lines doesn't matter: the mode decides on the place in the frame, so
    // "startup" comes first.
    callLater(kRunFixedFrameRate, "delayedFixed ");
    callLater(kRunDynamicFrameRate, "delayed ");
    callLater(kRunStartupFrame, "startup ");
    callLater(kEndOfFrame, "endOfFrame ");
    // Kept in variables because the same function is needed again to unregister it.
    const auto started = [] { s_Trace += "started "; };
    const auto rendered = [] { s_Trace += "rendered "; };
    GlobalCallbacks::Get().frameStarted.Register(started);
    GlobalCallbacks::Get().frameRendered.Register(rendered);
    struct Release : EndOfFrameCallback
    {
        void Run() override { s_Trace += "release "; }
    } release;
    EndOfFrameCallbacks::Get().Enqueue(&release);
    GetInputManager().SetKeyState(kKeySpace, true);

    EXPECT_EQ(RunFrame(), "finish startup fixed delayedFixed jump delayed late started endOfFrame rendered release ");
    // The delayed calls and the end-of-frame callback ran once and are gone.
    EXPECT_EQ(RunFrame(), "finish fixed update late started rendered ");

    // A text field that takes the focus takes the keys.
    SetPlayerLoopStep(PlayerLoopSystem::Update_DirectorUpdate, [] { GetInputManager().SetTextFieldInput(true); });
    // Shows that the key is still held, so that the step in the next frame must be what releases
    // it.
    EXPECT_TRUE(GetInputManager().GetKey(kKeySpace));
    RunFrame();
    EXPECT_FALSE(GetInputManager().GetKey(kKeySpace));
    // Callbacks and batch mode are global and would change the traces of later tests.
    GlobalCallbacks::Get().frameStarted.Unregister(started);
    GlobalCallbacks::Get().frameRendered.Unregister(rendered);
    SetBatchmode(false);
}

TEST_F(PlayerLoopTest, ShowsFrames)
{
    InstallPlayerLoopCallbacks();
    // Makes the next frame count as the first, whatever earlier tests have left.
    SetPresentAfterDrawPending(true);
    SetFrameAwaitingPresent(false);
    // The first frame at once, the others when the next one begins.
    EXPECT_EQ(RunFrame(), "begin end finish present ");
    EXPECT_EQ(RunFrame(), "begin end ");
    // Shows the picture of the frame before, then draws its own, which waits in turn.
    EXPECT_EQ(RunFrame(), "finish present begin end ");
    device.skipsPresentBeforeUpdate = true;
    EXPECT_EQ(RunFrame(), "begin end finish present ");
    EXPECT_EQ(RunFrame(), "begin end finish present ");

    // In batch mode nothing is drawn or presented.
    SetBatchmode(true);
    EXPECT_EQ(RunFrame(), "finish ");
    SetBatchmode(false);
}

TEST_F(PlayerLoopTest, LeavesFramesOutAtTheSamePace)
{
    InstallPlayerLoopCallbacks();
    device.skipsPresentBeforeUpdate = true;
    GetQualitySettings().SetVSyncCount(1);
    // Caps are global, so the old value is kept for the end of the test.
    const int32_t maxVSyncCount = std::exchange(GetGraphicsCaps().m_MaxVSyncCount, 1);
    RunScript("Game.PlayerLoopCalls", "DrawEachThirdFrame");
    double start; // of the frame that the next ones keep their distance to
    // Repeats until a frame is drawn. `start` is then when that frame began, and the next two are
    // the ones left out.
    do
        start = GetTimeSinceStartup();
    while (RunFrame().find("present") == std::string::npos);
    auto& camera = Add<Camera>(MakeGameObject("eye", {0, 0, 0}));
    camera.SetTargetDisplay(1); // which is off
    camera.SetDepthTextureMode(kDepthTextureDepth | kDepthTextureMotionVectors);
    // The camera asks for motion vectors. Their frame count must move once for each drawn frame,
    // not for those left out: by 1 after three frames, by 2 after six.
    const uint32_t firstMotion = GetRendererUpdateManager().GetFrameCount();
    for (uint32_t i = 1; i <= 2; ++i)
    {
        // There is no earlier fence to wait for yet; the second frame waits for this one's.
        EXPECT_EQ(RunFrame(), "fence ");
        EXPECT_EQ(RunFrame(), "fence wait "); // the device keeps up
        EXPECT_EQ(RunFrame(), "begin end finish present ");
        EXPECT_EQ(GetRendererUpdateManager().GetFrameCount() - firstMotion, i); // that of three frames is one
    }
    // Each of the two rounds leaves out two frames, and 2 * 2 frames of 1/60 s make about 0.067 s.
    EXPECT_GT(GetTimeSinceStartup() - start, 4 / 60.0); // nobody waits for this device, but the other frames take time
    RunScript("Game.PlayerLoopCalls", "DrawEachFrame");
    GetGraphicsCaps().m_MaxVSyncCount = maxVSyncCount;
}

#ifndef ENGINE_SANITIZER
static int s_AllocationCount;

/// Takes the place of the engine's own.
void* AllocateWithLabel(uint64_t size, uint64_t alignment, MemLabelId label, uint32_t options, const char* file,
                        int line)
{
    // Counts the request, then passes it on unchanged.
    ++s_AllocationCount;
    return GetMemoryManager().Allocate(size, alignment, label, options, file, line);
}

TEST_F(PlayerLoopTest, AllocatesNothingInAFrame)
{
    InstallPlayerLoopCallbacks();
    RunFrame();
    // The trace gets its room before the count is read, so that it needn't grow in the frames that
    // are measured.
    s_Trace.reserve(1000);
    const int before = s_AllocationCount;
    // Proves that the function above is really in use. Otherwise the comparison below would hold
    // with 0 on both sides.
    EXPECT_GT(before, 0);
    for (int i = 0; i < 100; ++i)
    {
        // RunFrame won't do here: taking the trace would give its reserved room away, while
        // clear() keeps it.
        BeginPlayerLoopFrame();
        PlayerLoop();
        s_Trace.clear();
    }
    EXPECT_EQ(s_AllocationCount, before);
}
#endif
