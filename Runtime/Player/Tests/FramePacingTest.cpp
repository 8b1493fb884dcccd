/*
 * Checks who holds back the frames, the vertical sync, the engine's own waiting or nobody, and
 * which frame rate follows from it. The first test goes through combinations of settings and then
 * adds a head-mounted display. The second measures real time over some frames, driven by the
 * phases that the time manager announces.
 */
#include "Runtime/Player/FramePacing.h"

#include "Runtime/Core/CommandLine.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Modules/XRDeviceInfoInterface.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>

namespace
{
struct FramePacingTest : testing::Test, ObjectSystem
{
    FramePacingTest()
    {
        quality.Reset();
        SetManagerPtrInContext(kQualitySettings, &quality);
        SetManagerPtrInContext(kTimeManager, MakeObject<TimeManager>());
    }
    // The target is global and would otherwise reach the next test.
    ~FramePacingTest() { SetTargetFrameRate(-1); }

    QualitySettings& quality = *MakeObject<QualitySettings>();
};

struct HeadMountedDisplay : XRDeviceInfoInterface
{
    bool HandlesPresent() override { return true; }
    bool ControlsVSync() override { return controlsVSync; }
    bool controlsVSync = true;
};
} // namespace

TEST_F(FramePacingTest, ChoosesWhoWaits)
{
    using enum FramePacingMode;
    // With at most one sync per frame allowed below, a count of 1 gives 60 / 1 = 60 and leaves the
    // waiting to the sync. A count of 2 is too much for the device, so the engine waits itself, at
    // 60 / 2 = 30 and not at the target of 50. In batch mode the count is ignored, and the target
    // of 50 holds.
    const struct
    {
        int vSyncCount;
        int target;
        bool isBatchmode;
        FramePacingMode mode;
        float rate;
    } cases[] = {
        {0, -1, false, None, -1},
        {0, 0, false, None, -1},
        {0, 30, false, TargetFrameRate, 30},
        {1, 30, false, VSync, 60},
        {1, -1, true, None, -1},
        {2, 50, true, TargetFrameRate, 50},
        {2, 50, false, TargetFrameRate, 30},
    };
    // Makes the cases independent of the real device. The old limit is put back at the end, which
    // failed expectations don't prevent, as they don't leave the test.
    const int32_t maxVSyncCount = std::exchange(GetGraphicsCaps().m_MaxVSyncCount, 1);
    for (const auto& c : cases)
    {
        quality.SetVSyncCount(c.vSyncCount);
        SetTargetFrameRate(c.target);
        SetBatchmode(c.isBatchmode);
        EXPECT_EQ(GetFramePacingMode(), c.mode) << &c - cases;
        EXPECT_EQ(GetActualTargetFrameRate(), c.rate) << &c - cases;
    }

    // The settings of the last case still hold. A display that controls the sync leaves nobody
    // else to wait, and the plain target of 50 is reported. Without that control, the result is 30
    // again.
    HeadMountedDisplay display;
    SetXRDeviceInfoInterface(&display);
    EXPECT_EQ(GetFramePacingMode(), None);
    EXPECT_EQ(GetActualTargetFrameRate(), 50);
    display.controlsVSync = false;
    EXPECT_EQ(GetFramePacingMode(), TargetFrameRate);
    EXPECT_EQ(GetActualTargetFrameRate(), 30);
    // The display is a local variable, so the pointer to it must be gone before the test ends.
    SetXRDeviceInfoInterface(nullptr);
    GetGraphicsCaps().m_MaxVSyncCount = maxVSyncCount;
}

TEST_F(FramePacingTest, HoldsFramesBack)
{
    quality.SetVSyncCount(0);
    SetTargetFrameRate(200);
    const double start = GetTimeSinceStartup(); // the first frame waits for none before it
    // At 200 frames a second, a frame takes 5 ms. At least half of it, 2.5 ms, must be spent at
    // the end of the loop. Five frames lie between the start and the last update, so 25 ms must
    // have passed. Only lower limits are checked, because a busy machine may take longer.
    for (int i = 0; i < 1 + 4; ++i)
    {
        GetTimeManager().NotifyFramePhase(FramePhase::TimeUpdate);
        const double frameStart = GetTimeSinceStartup();
        GetTimeManager().NotifyFramePhase(FramePhase::LoopEnd);
        EXPECT_GE(GetTimeSinceStartup() - frameStart, 0.5 / 200) << "what the user does meanwhile is heard in time";
    }
    GetTimeManager().NotifyFramePhase(FramePhase::TimeUpdate);
    EXPECT_GE(GetTimeSinceStartup() - start, 5 / 200.0);
}
