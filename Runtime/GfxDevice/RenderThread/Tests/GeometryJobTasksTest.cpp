/*
 * Checks that geometry jobs write vertices to the right place and that putting their fence waits
 * for them and ends the buffer write. The first test, run with and without a render thread,
 * compares the recorded device commands and the written bytes for single jobs, jobs sharing one
 * buffer range, and memory mapped by the caller. The second has several threads schedule and put
 * fences on devices of their own while the main thread keeps putting fences on another. In both, a
 * fence is created, scheduled with its jobs, then put before the jobs' data goes out of scope.
 */
#include "Runtime/GfxDevice/RenderThread/Tests/RecordingDevice.h"
#include "Runtime/Jobs/JobSystem.h"

#include <deque>
#include <thread>
#include <vector>

namespace
{
// The device fills in the base with the destination, and the job gets the same object as userData,
// so it finds its letter beside the pointers.
struct WriteJob : GeometryJobOutput
{
    char letter;
};
} // namespace

TEST(GeometryJobTasksTest, WritesToTheDevicesBuffers)
{
    InitializeJobSystem();
    for (const GfxThreadingMode mode : {kGfxThreadingModeNonThreaded, kGfxThreadingModeThreaded})
    {
        SCOPED_TRACE(mode);
        RenderThreadSystem system(mode);
        GfxDevice& device = *system.client;
        GfxBufferDesc desc;
        desc.size = 256;
        GfxBuffer* buffer = device.CreateBuffer(desc);

        for (int frame = 0; frame < 3; ++frame)
        {
            WriteJob job = {{}, '?'};
            GeometryJobFence fence = CreateGeometryJobFence();
            JobFence letterIsKnown = CreateManualJobFence();
            const GeometryJobEntry entry = {fence, &job, letterIsKnown, {buffer, 8, 5}, {}};
            device.ScheduleGeometryJobs(
                [](void* userData)
                {
                    auto& write = *static_cast<WriteJob*>(userData);
                    EXPECT_EQ(write.indices, nullptr);
                    memset(write.vertices, write.letter, write.vertexSize);
                },
                &entry, 1);
            // Set only after scheduling: the job must wait for letterIsKnown, or the buffer would
            // hold '?' instead of 'w'.
            job.letter = 'w';
            CompleteManualJobFence(letterIsKnown);
            GeometryJobFence copy = fence;
            device.PutGeometryJobFence(fence);
            device.PutGeometryJobFence(copy); // does nothing more
            // Offset 8 and size 5 come from the entry. A second EndBufferWrite from putting the
            // copy would break this exact match.
            EXPECT_EQ(system.Finish(), "BeginBufferWrite 8 5\nEndBufferWrite wwwww\n");

            // Three vertices of 12 bytes, then two of 16 from the next multiple of 16 on
            struct SharedJobs
            {
                GeometryJobShare shares[2] = {{nullptr, nullptr, 3, 0, 12, 2}, {nullptr, nullptr, 2, 0, 16, 2}};
                // Atomic because both jobs may increment it at the same time.
                std::atomic<int> done{0};
            } shared;
            GeometryJobDesc jobs;
            jobs.fence = CreateGeometryJobFence();
            jobs.function = [](void* userData, uint32_t index)
            {
                auto& data = *static_cast<SharedJobs*>(userData);
                const GeometryJobShare& share = data.shares[index];
                memset(share.vertices, 'a' + index, share.vertexCount * share.vertexStride);
                EXPECT_EQ(share.indices, nullptr);
                ++data.done;
            };
            jobs.cleanup = [](void* userData) { EXPECT_EQ(static_cast<SharedJobs*>(userData)->done, 2); };
            jobs.userData = &shared;
            jobs.shares = shared.shares;
            jobs.count = 2;
            device.ScheduleGeometryJobsWithFence(jobs, {buffer}, {});
            device.PutAllGeometryJobFences();
            EXPECT_TRUE(system.Finish().starts_with("BeginBufferWrite 0 80\nEndBufferWrite "));
            EXPECT_FALSE(jobs.fence.IsPending());
            const auto* written = static_cast<const char*>(shared.shares[0].vertices);
            // The first share fills 3 * 12 = 36 bytes, the second starts at 48 and fills 2 * 16 =
            // 32, which makes 80. The 12 bytes between them stay zero.
            EXPECT_EQ(std::string(written, 80), std::string(36, 'a') + std::string(12, '\0') + std::string(32, 'b'));

            // Mapped by somebody else; whoever changes what the jobs read learns their fence
            static JobFence s_Jobs;
            char mapped[80] = {};
            jobs.fence = CreateGeometryJobFence();
            // The counter goes on from 2 to 4 in this second run, so the earlier cleanup's check
            // would fail.
            jobs.cleanup = nullptr;
            // The lambda captures nothing and can reach s_Jobs only because that is static.
            jobs.scheduled = [](const JobFence& fence) { s_Jobs = fence; };
            device.ScheduleGeometryJobsWithFence(jobs, {buffer, true, kGfxBufferVertex, nullptr, mapped}, {});
            EXPECT_EQ(system.Finish(), "");
            // The geometry fence is not put yet, so this wait is what makes reading mapped valid.
            SyncFence(s_Jobs);
            EXPECT_EQ(mapped[0], 'a');
            device.PutGeometryJobFence(jobs.fence);
            EXPECT_TRUE(system.Finish().starts_with("EndBufferWrite "));
        }
        device.DeleteBuffer(buffer);
    }
    ShutdownJobSystem();
    DestroyJobSystem();
}

/// As graphics jobs do that draw with devices of their own, while the render thread ends a frame.
TEST(GeometryJobTasksTest, SeveralDevicesMakeGeometryAtOnce)
{
    constexpr int kDevices = 4, kBatches = 3000;
    static constexpr uint32_t kSize = 64;
    struct Batch
    {
        GeometryJobShare share = {nullptr, nullptr, kSize, 0, 1, 0};
        char letter;
        char memory[kSize];

        void Draw(GfxDevice& device)
        {
            const auto write = [](void* self, uint32_t)
            {
                const auto& batch = *static_cast<Batch*>(self);
                memset(batch.share.vertices, batch.letter, kSize);
            };
            GeometryJobFence fence = CreateGeometryJobFence();
            device.ScheduleGeometryJobsWithFence({fence, write, nullptr, this, &share, 1},
                                                 {nullptr, true, kGfxBufferVertex, nullptr, memory}, {});
            // Must come before returning: the job uses this batch, which lives on the caller's
            // stack, and the caller reads memory right afterwards.
            device.PutGeometryJobFence(fence);
        }
    };

    InitializeJobSystem();
    std::atomic<int> running = kDevices, wrong = 0;
    const auto drawAll = [&](GfxDevice& device)
    {
        for (int i = 0; i < kBatches; ++i)
        {
            Batch batch = {.letter = char('a' + i % 26), .memory = {}};
            batch.Draw(device);
            // Memory starts zeroed, so a job that is late or writes elsewhere counts as wrong.
            wrong += std::string_view(batch.memory, kSize) != std::string(kSize, batch.letter);
        }
        --running;
    };
    NullGfxDevice renderDevice(kMemGfxDevice);
    // A deque leaves its elements in place as it grows, so the references held by running threads
    // stay valid.
    std::deque<NullGfxDevice> devices;
    std::vector<std::thread> threads;
    for (int i = 0; i < kDevices; ++i)
        threads.emplace_back(drawAll, std::ref(devices.emplace_back(kMemGfxDevice)));
    while (running > 0)
        renderDevice.PutAllGeometryJobFences();
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(wrong, 0);
    renderDevice.PutAllGeometryJobFences();
    ShutdownJobSystem();
    DestroyJobSystem();
}
