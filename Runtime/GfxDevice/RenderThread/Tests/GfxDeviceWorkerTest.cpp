/*
 * Tests the side that replays commands: graphics jobs recorded on several threads, programs
 * created while the device changes hands, and an id that no command has. Jobs run DrawJob at
 * different lengths, yet their commands must reach the device in job order and before what the
 * main thread records afterwards. The job system has to be up before a system with graphics jobs
 * is made, and it goes down after that system is gone. Reference counts show when the jobs have
 * let go of their data.
 */
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/RenderThread/Tests/RecordingDevice.h"
#include "Runtime/Jobs/JobSystem.h"

#include <chrono>
#include <csignal>
#include <semaphore>
#include <thread>

namespace
{
// Serves both as a job, where the number is its place in the order, and as shared data, where it
// is the frame.
struct NumberedJob : SharedObject
{
    explicit NumberedJob(int inNumber) : SharedObject(kMemTempJobAlloc), number(inNumber) {}
    int number;
};

/// The first jobs take longest.
void DrawJob(SharedObject* job, SharedObject* sharedData)
{
    const int number = static_cast<NumberedJob*>(job)->number;
    GfxDevice& device = *GetGfxDevice();
    // A job that records on a client has to start with the main client's state, which the test
    // sets anew each frame.
    if (device.IsClientDevice())
    {
        const int frame = static_cast<NumberedJob*>(sharedData)->number;
        EXPECT_EQ(device.GetScissorRect().width, frame) << "the main client's";
        EXPECT_EQ(device.GetSinglePassStereo(), SinglePassStereo(frame % 3));
    }
    // Job 0 makes 2000 calls and job 5 only 333, so later jobs tend to finish first and a replay
    // in order of completion would show.
    for (int i = 0; i < 2000 / (number + 1); ++i)
        device.SetWorldMatrix(Matrix4x4f::identity);
    GfxRasterState raster;
    // The bias puts the job's number into its "SetRasterState" line, by which the test tells the
    // jobs apart.
    raster.depthBias = number;
    device.SetRasterState(device.CreateRasterState(raster));
    dynamic_array<uint8_t> code(size_t(number + 1));
    alignas(8) char output[8];
    GpuProgram* program =
        device.CreateGpuProgram(uint32_t(number + 1), code, reinterpret_cast<GpuProgramCreationRecord&>(output));
    // The recording device returns the size of the code as the pointer, so a job that got another
    // job's program would notice.
    EXPECT_EQ(uintptr_t(program), uintptr_t(number + 1));
    // Only clients hand out fences; other devices answer 0.
    EXPECT_EQ(device.InsertCPUFence() > 0, device.IsClientDevice());
}
} // namespace

TEST(GfxDeviceWorkerTest, ReplaysGraphicsJobsInTheirOrder)
{
    InitializeJobSystem();
    CapturedLog log;
    // Global like the job system, so it is set back at the end of the test.
    GetGraphicsCaps().m_HasNativeGraphicsJobs = true;
    for (const GfxThreadingMode mode : {kGfxThreadingModeLegacyJobs, kGfxThreadingModeNativeJobs})
    {
        SCOPED_TRACE(mode);
        RenderThreadSystem system(mode);
        GfxDevice& device = *system.client;
        for (int frame = 0; frame < 10; ++frame)
        {
            constexpr int kJobs = 6;
            SharedObject* jobs[kJobs];
            for (int i = 0; i < kJobs; ++i)
                jobs[i] = NewWithLabel<NumberedJob>(kMemTempJobAlloc, i);
            auto* shared = NewWithLabel<NumberedJob>(kMemTempJobAlloc, frame);
            GfxBuffer* const buffer = device.CreateBuffer({.size = 4, .target = kGfxBufferStructured});
            device.SetSRGBWrite(frame % 2 == 0);
            device.SetScissorRect({0, 0, frame, 1});
            device.SetSinglePassStereo(SinglePassStereo(frame % 3));
            device.ExecuteDeviceJobs(kJobs, &DrawJob, jobs, shared, nullptr);
            device.Clear(1, ColorRGBAf::kBlack, 1, 0);
            if (frame % 2 == 0)
                device.DeleteTexture(TextureID(3)); // waits for them
            device.DeleteBuffer(buffer);            // and so does this
            // One reference is left, the one held here, so the jobs have finished and released
            // theirs. In odd frames it is DeleteBuffer alone that has waited.
            EXPECT_EQ(shared->GetRefCount(), 1);
            shared->Release();
            for (SharedObject* job : jobs)
                job->Release();

            std::istringstream calls(system.Finish());
            std::string order;
            // Keeps one line per job and the final Clear; the many matrix calls would only bury
            // the order.
            for (std::string line; std::getline(calls, line);)
                if (line.starts_with("SetRasterState") || line.starts_with("Clear"))
                    order += line + '\n';
            EXPECT_EQ(order, "SetRasterState 0\nSetRasterState 1\nSetRasterState 2\nSetRasterState 3\n"
                             "SetRasterState 4\nSetRasterState 5\nClear 1 0 1 0\n");
        }
        EXPECT_EQ(log.TakeText(), "");

        // A client for recording has no way to wait for the render thread, so a call that needs an
        // answer returns null and logs a message.
        auto* further = static_cast<GfxDeviceClient*>(device.GetPreparedThreadedDeviceClient());
        further->BeginRecording();
        EXPECT_EQ(further->GetNativeGfxDevice(), nullptr);
        further->EndRecording();
        EXPECT_EQ(log.TakeText(), "A graphics job cannot wait for the render thread\n");
    }
    GetGraphicsCaps().m_HasNativeGraphicsJobs = false;
    ShutdownJobSystem();
    DestroyJobSystem();
}

/// Here the render thread waits for the main thread.
TEST(GfxDeviceWorkerTest, RunsBehindWhenJobsHaveRecorded)
{
    InitializeJobSystem();
    {
        // The inner block destroys the system before the job system is shut down.
        RenderThreadSystem system(kGfxThreadingModeLegacyJobs);
        static std::binary_semaphore s_MainThreadGoesOn{0};
        static std::atomic<bool> s_WentOn{false};
        const DeviceCallback wait = [](GfxDevice*, uint32_t isRenderThread, void*)
        {
            // The callback runs on the calling thread first and must not block there. The limit of
            // 20 seconds turns a deadlock into a failed check of s_WentOn.
            if (isRenderThread)
                s_WentOn = s_MainThreadGoesOn.try_acquire_for(std::chrono::seconds(20));
        };
        system.client->InvokeWithDevice(nullptr, wait);
        SharedObject* job = NewWithLabel<NumberedJob>(kMemTempJobAlloc, 0);
        const auto clear = [](SharedObject*, SharedObject*) { GetGfxDevice()->Clear(1, ColorRGBAf::kBlack, 1, 0); };
        system.client->ExecuteDeviceJobs(1, clear, &job, nullptr, nullptr);
        // The render thread is held up by the callback, so this may wait for recording but not for
        // replay. Otherwise the release below would come too late.
        EndGraphicsJobs(kGraphicsJobsSyncAlways);
        EXPECT_EQ(job->GetRefCount(), 1);
        job->Release();
        s_MainThreadGoesOn.release();
        EXPECT_NE(system.Finish().find("Clear 1 0 1 0"), std::string::npos);
        EXPECT_TRUE(s_WentOn);
    }
    ShutdownJobSystem();
    DestroyJobSystem();
}

TEST(GfxDeviceWorkerTest, MakesProgramsWhileItWaits)
{
    CapturedLog log;
    RenderThreadSystem system(kGfxThreadingModeThreaded);
    const auto createPrograms = [&]
    {
        alignas(8) char output[8];
        for (uint32_t i = 1; i < 200; ++i)
        {
            // The size of the code is the expected pointer, so answers mixed up between the four
            // threads would be caught.
            const dynamic_array<uint8_t> code(i);
            GpuProgram* program =
                system.client->CreateGpuProgram(i, code, reinterpret_cast<GpuProgramCreationRecord&>(output));
            EXPECT_EQ(uintptr_t(program), i);
        }
    };
    std::thread loaders[3];
    for (std::thread& loader : loaders)
        loader = std::thread(createPrograms);
    // The device changes hands 100 times while the loaders ask for programs. The render thread has
    // to serve them even while it waits to get the device back.
    for (int i = 0; i < 100; ++i)
    {
        system.client->AcquireThreadOwnership();
        system.client->Clear(1, ColorRGBAf::kBlack, 1, 0);
        system.client->ReleaseThreadOwnership();
        system.client->Clear(1, ColorRGBAf::kBlack, 1, 0);
    }
    createPrograms();
    // The loaders use the system and the lambda by reference, so they must end before both go out
    // of scope.
    for (std::thread& loader : loaders)
        loader.join();
}

TEST(GfxDeviceWorkerDeathTest, StopsAtAnUnknownCommand)
{
    // Runs the statement in a freshly started process instead of a bare fork, which matters once
    // other threads exist.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // A valid command comes first, so the worker gets past it and then has to abort at 10053
    // instead of reading on with the wrong length.
    EXPECT_EXIT(
        {
            NullGfxDevice device(kMemGfxDevice);
            ThreadedStreamBuffer queue(ThreadedStreamBuffer::kGrowable, 64, kMemGfxThread);
            GfxDeviceWorker worker(device, queue);
            queue.WriteValue(kGfxCmd_InvalidateState);
            queue.WriteValue(10053);
            queue.SubmitWrite();
            worker.RunCommands(queue);
        },
        testing::KilledBySignal(SIGABRT), "");
}
