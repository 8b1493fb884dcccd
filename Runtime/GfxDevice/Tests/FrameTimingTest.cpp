/*
 * Checks the times of GPU samples and of whole frames without a GPU. In the first half a fake
 * device counts its own timestamps, and a listener on the marker collects what GpuTimestamps
 * reports some frames later, so exact values can be expected. In the second half FrameTimingTest
 * plays the marks of a frame in their order on one thread and reads the results back from the
 * FrameTimingManager. Results in both halves lag behind by a few frames, which is why the tests
 * run more frames than they check.
 */
#include "Runtime/GfxDevice/FrameTimingManager.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/GfxDevice/GpuTimestamps.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Profiler/ProfilerManager.h"
#include "Stavlex/Timer.h"
#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace
{
/// Its clock ticks once for each timestamp, in microseconds unless told otherwise.
class TimestampDevice final : public NullGfxDevice
{
public:
    TimestampDevice() : NullGfxDevice(kMemGfxDevice) {}

    bool CreateTimestampQueries() override { return true; }
    bool RecordTimestamp(uint32_t index, uint32_t) override
    {
        // Counting up first makes the first timestamp 1, so it differs from a slot that was not
        // written.
        m_Recorded[index] = ++clock;
        return true;
    }
    void ResolveTimestamps(uint32_t first, uint32_t count) override
    {
        // Recorded times can be read only after this copy, so a read that comes before its resolve
        // gives old values.
        std::copy_n(m_Recorded + first, count, m_Resolved + first);
    }
    bool ReadTimestamps(uint64_t* out, uint32_t first, uint32_t count) override
    {
        std::copy_n(m_Resolved + first, count, out);
        return true;
    }
    bool GetTimestampFrequency(uint32_t, uint64_t& hz) override
    {
        hz = frequency;
        return true;
    }

    // At 1 MHz a tick is 1000 nanoseconds, the unit in which times are reported.
    uint64_t frequency = 1000000;
    uint64_t clock = 0;

private:
    // The slots are indexed directly, so indices and ranges have to stay below 256.
    uint64_t m_Recorded[256] = {};
    uint64_t m_Resolved[256] = {};
};

ProfilerMarker marker("GpuTimestampsTest", kProfilerRender, kMarkerGpu);

struct GpuTimestampsTest : testing::Test, ObjectSystem
{
    GpuTimestampsTest()
    {
        GetGraphicsCaps().m_HasGPUTimestamps = true;
        GpuTimestamps::Create(device);
        marker.AddListener(listener, ProfilerMarker::kGpuSamples);
    }
    ~GpuTimestampsTest() override
    {
        // The marker outlives the fixture and the listener points into it, so it has to be removed
        // before the fixture goes.
        marker.RemoveListener(listener, ProfilerMarker::kGpuSamples);
        GpuTimestamps::Destroy(device);
        GetGraphicsCaps().m_HasGPUTimestamps = false;
    }

    // A sample takes two timestamps, one at its begin and one at its end. ProcessTimestampFrame
    // then closes the frame and hands out the results that are due.
    void RunFrame(int sampleCount)
    {
        for (int i = 0; i < sampleCount; ++i)
        {
            GpuTimestamps::BeginSample(device, marker);
            GpuTimestamps::EndSample(device, marker);
        }
        device.ProcessTimestampFrame();
    }

    TimestampDevice device;
    std::vector<uint64_t> times;
    // The listener is called once for each timestamp, with the time as a single 64-bit value.
    ProfilerMarker::Listener listener{
        [](ProfilerMarker&, uint16_t, uint16_t, const ProfilerMetadataValue* data, void* user)
        { static_cast<GpuTimestampsTest*>(user)->times.push_back(*static_cast<const uint64_t*>(data->data)); },
        this};
};
} // namespace

TEST_F(GpuTimestampsTest, ReportsSamplesThreeFramesLater)
{
    // The lost sample does not even reach the clock: the first time reported below is that of tick
    // 1.
    RunFrame(1); // wakes the device; the sample itself is lost
    std::vector<uint64_t> expected;
    for (int frame = 0; frame < 100; ++frame)
    {
        // The ring wraps within frames.
        RunFrame(5);
        // The frames 0 and 1 bring nothing, and frame 2 brings the ten timestamps of frame 0. Tick
        // n is reported as n * 1000, so the first frame gives 1000 to 10000.
        if (frame < 2)
            EXPECT_TRUE(times.empty());
        else
            for (int i = 0; i < 10; ++i)
                expected.push_back((expected.size() + 1) * 1000);
        ASSERT_EQ(times, expected) << frame;
    }

    // More than there is room for: all are dropped, and the next ones come as usual.
    times.clear();
    // 300 samples would need 600 timestamps. The samples of earlier frames that were due now do
    // not come either.
    RunFrame(300);
    EXPECT_TRUE(times.empty());
    for (int i = 0; i < 4; ++i)
        RunFrame(1);
    // A frame without samples still moves the earlier ones along.
    RunFrame(0);
    EXPECT_FALSE(times.empty());
    // Begin and end come together or not at all, so the count is even.
    EXPECT_EQ(times.size() % 2, 0u);
}

TEST_F(GpuTimestampsTest, KeepsNanosecondsAsTheyAre)
{
    RunFrame(1);
    device.frequency = 1000000000;
    // At 1 GHz a tick is one nanosecond and passes unchanged. The clock starts just below the
    // overflow, so the times go through the largest 64-bit values to 0 and 1, which a detour
    // through double or a signed check would spoil.
    device.clock = uint64_t(-3);
    for (int frame = 0; frame < 4; ++frame)
        RunFrame(1);
    ASSERT_GE(times.size(), 4U);
    times.resize(4);
    EXPECT_EQ(times, (std::vector<uint64_t>{uint64_t(-2), uint64_t(-1), 0, 1}));
}

TEST_F(GpuTimestampsTest, EndsTheFramesOfRecorders)
{
    ProfilerRecorders& recorders = ProfilerManager::Get()->GetRecorders();
    constexpr uint32_t kEachFrame = kRecorderSumFrame | kRecorderStartAtOnce;
    ProfilerRecorder* measured = recorders.Create(&marker, 20, kEachFrame | kRecorderGpu);
    ProfilerRecorder* called = recorders.Create(&marker, 20, kEachFrame);
    for (int frame = 0; frame < 10; ++frame)
        RunFrame(5);
    // Of ten frames the first one wakes the device and the last two are still under way, which
    // leaves seven. The recorder without kRecorderGpu waits for nothing and has all ten.
    EXPECT_EQ(measured->GetCount(), 7u);
    // Five samples of one tick each, 5 * 1000 nanoseconds.
    EXPECT_EQ(measured->GetLastValue(), 5000);
    EXPECT_EQ(called->GetCount(), 10u);
    measured->Release();
    called->Release();
}

struct FrameTimingTest : testing::Test, ObjectSystem
{
    FrameTimingTest()
    {
        SetManagerPtrInContext(kPlayerSettings, &settings);
        settings.enableFrameTimingStats = true;
    }
    // The settings belong to this test, so the global pointer to them must not outlive it.
    ~FrameTimingTest() override { SetManagerPtrInContext(kPlayerSettings, nullptr); }

    // One thread plays both the render thread and the main thread. The growing sync value numbers
    // the frames, so that a timing can be matched with its frame.
    void RunFrame()
    {
        timing.BeginRenderThreadFrame();
        timing.MarkFirstSubmit();
        timing.MarkPresent();
        timing.OnRenderThreadWait(true);
        timing.EndRenderThreadFrame();
        timing.SetFrameScaleInfo(++syncValue, 0.5F, 1);
        timing.UpdateFrame();
    }

    PlayerSettings& settings = *MakeObject<PlayerSettings>();
    NullGfxDevice device{kMemGfxDevice};
    // Taken from the device, so it has to be declared after it.
    FrameTimingManager& timing = *device.GetFrameTiming();
    uint32_t syncValue = 0;
};

TEST_F(FrameTimingTest, KeepsTheLast32CompleteFrames)
{
    std::vector<FrameTiming> timings(100);
    for (int round = 0; round < 2; ++round)
    {
        syncValue = 0;
        for (int frame = 1; frame <= 40; ++frame)
        {
            RunFrame();
            // The first timing is there after frame 5, and from frame 36 on the count stays at 32,
            // though the array has room for 100.
            EXPECT_EQ(timing.GetLatestTimings(100, timings.data()), uint32_t(std::clamp(frame - 4, 0, 32)));
        }
        for (uint32_t i = 0; i < 32; ++i)
        {
            const FrameTiming& frame = timings[i];
            // The newest comes first: after 40 frames the list runs from 37 down to 6.
            EXPECT_EQ(frame.syncValue, 37 - i);
            EXPECT_EQ(frame.scaleX, 0.5F);
            EXPECT_GT(frame.cpuTotalMs, 0);
            EXPECT_EQ(frame.cpuMainMs, frame.cpuTotalMs); // nobody waited
            EXPECT_GT(frame.cpuRenderMs, 0);
            EXPECT_LT(frame.cpuRenderMs, frame.cpuTotalMs);
            EXPECT_GE(frame.presentTicks, frame.firstSubmitTicks);
            EXPECT_EQ(frame.gpuCompleteTicks, frame.presentTicks); // the GPU was not measured
            EXPECT_GT(frame.firstSubmitTicks, frame.frameStartTicks);
        }

        // Off and on again, everything begins anew, and no frame contains the time between.
        settings.enableFrameTimingStats = false;
        RunFrame();
        // Taken between two frames that are not measured, so a later frame start proves that
        // nothing from before was kept.
        const uint64_t offSince = Stavlex_Timer_GetHighPrecisionTimerTicks();
        RunFrame();
        settings.enableFrameTimingStats = true;
        // Five frames are the fewest that give a timing after a new start.
        for (int frame = 0; frame < 5; ++frame)
            RunFrame();
        EXPECT_EQ(timing.GetLatestTimings(1, timings.data()), 1u);
        EXPECT_GT(timings[0].frameStartTicks, offSince);
        settings.enableFrameTimingStats = false;
        RunFrame();
        // Switching off also discards timings that were already complete.
        EXPECT_EQ(timing.GetLatestTimings(100, timings.data()), 0u);
        settings.enableFrameTimingStats = true;
    }
}

TEST_F(FrameTimingTest, VerticalSyncIsWaitedForOnce)
{
    QualitySettings& quality = *MakeObject<QualitySettings>();
    quality.Reset();
    SetManagerPtrInContext(kQualitySettings, &quality);
    quality.SetVSyncCount(1);
    ProfilerMarker* present = ProfilerManager::Get()->FindMarker(kProfilerRender, "Gfx.WaitForPresentOnGfxThread");
    ProfilerMarker* pace = ProfilerManager::Get()->FindMarker(kProfilerVSync, "WaitForTargetFPS");
    for (int frame = 0; frame < 6; ++frame)
    {
        // The two waits are nested and cover the same 2 milliseconds.
        present->BeginSample();
        pace->BeginSample();
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
        pace->EndSample();
        present->EndSample();
        RunFrame();
    }
    FrameTiming last;
    ASSERT_EQ(timing.GetLatestTimings(1, &last), 1u);
    EXPECT_GE(last.cpuPresentWaitMs, 2);
    // If both waits were subtracted, about 4 milliseconds would go from a frame that lasts little
    // more than 2, and nothing would be left for the main thread.
    EXPECT_GT(last.cpuMainMs, 0);
    EXPECT_NEAR(last.cpuMainMs + last.cpuPresentWaitMs, last.cpuTotalMs, 1e-6);
    SetManagerPtrInContext(kQualitySettings, nullptr);
}

TEST_F(FrameTimingTest, TheProfilerShowsTimesAndCounts)
{
    // The setting stays off, so the measuring below is due to the listener alone.
    settings.enableFrameTimingStats = false;
    std::vector<double> times;
    int32_t drawCalls = 0;
    const auto listen = [](const char* name, ProfilerMarker::Listener& listener)
    {
        ProfilerMarker* marker = ProfilerManager::Get()->FindMarker(kProfilerRender, name);
        EXPECT_NE(marker, nullptr) << name;
        marker->AddListener(listener);
        return marker;
    };
    // A listener gets untyped data and has to read it in the counter's own type: double for times,
    // int32_t for counts.
    ProfilerMarker::Listener timeListener = {
        [](ProfilerMarker&, uint16_t, uint16_t, const ProfilerMetadataValue* value, void* userData)
        { static_cast<std::vector<double>*>(userData)->push_back(*static_cast<const double*>(value->data)); },
        &times};
    ProfilerMarker::Listener drawCallListener = {
        [](ProfilerMarker&, uint16_t, uint16_t, const ProfilerMetadataValue* value, void* userData)
        { *static_cast<int32_t*>(userData) = *static_cast<const int32_t*>(value->data); },
        &drawCalls};
    // Comes before the lookups by name, which can find only markers that exist.
    g_GfxDeviceStats.CreateProfilerCounters();
    ProfilerMarker* timeMarker = listen("CPU Total Frame Time", timeListener);
    ProfilerMarker* drawCallMarker = listen("Draw Calls Count", drawCallListener);

    for (int frame = 1; frame <= 5; ++frame)
    {
        RunFrame();
        // Listeners get the first time in frame 4, one frame before GetLatestTimings has one.
        EXPECT_EQ(times.size(), size_t(std::max(frame - 3, 0)));
    }
    EXPECT_GT(times[0], 0);
    g_GfxDeviceStats.m_Counters.drawCalls = 7;
    // Closes the counters of the frame: the 7 goes to the profiler and into the last frame's
    // statistics.
    device.SynchronizeStats();
    EXPECT_EQ(drawCalls, 7);
    EXPECT_EQ(g_GfxDeviceStats.GetLastFrame().counters.drawCalls, 7);

    // The listeners are local and must be removed before the test ends. It takes one more frame
    // until the manager notices that nobody listens and stops.
    timeMarker->RemoveListener(timeListener);
    drawCallMarker->RemoveListener(drawCallListener);
    RunFrame();
    EXPECT_FALSE(timing.IsEnabled());
}
