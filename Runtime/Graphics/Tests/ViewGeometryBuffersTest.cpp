/*
 * Checks that two devices which record jobs each get to wait for the same geometry fence. The main
 * device schedules without doing any work, so the fence stays pending, and each job device counts
 * the pending fences that it is handed.
 */
#include "Runtime/Graphics/ViewGeometryBuffers.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"

#include <gtest/gtest.h>

namespace
{
struct MainDevice final : NullGfxDevice
{
    MainDevice() : NullGfxDevice(kMemGfxDevice) { SetGfxDevice(this); }
    // The global pointer must not outlive the device that it points to.
    ~MainDevice() override { SetGfxDevice(nullptr); }
    void ScheduleGeometryJobsWithFence(const GeometryJobDesc&, const GeometryBufferReference&,
                                       const GeometryBufferReference&) override
    {
    }
};

/// What a graphics job records into.
struct JobDevice final : NullGfxDevice
{
    JobDevice() : NullGfxDevice(kMemGfxDevice) {}
    void PutGeometryJobFence(GeometryJobFence& fence) override
    {
        waits += fence.IsPending();
        // The fence is cleared by whoever waits on it. If the buffers handed out their own fence
        // instead of a copy, the second job would count 0.
        fence = {};
    }

    int waits = 0;
};
} // namespace

TEST(ViewGeometryBuffersTest, EachGraphicsJobWaitsForTheVertices)
{
    MainDevice device;
    auto* buffers = NewWithLabel<ViewGeometryBuffers>(kMemGfxDevice, 0, 0, kMemGfxDevice);
    buffers->Schedule({.fence = CreateGeometryJobFence()});
    for (int job = 0; job < 2; ++job)
    {
        JobDevice commands;
        buffers->WaitForJobs(commands);
        EXPECT_EQ(commands.waits, 1);
    }
    buffers->Release();
    device.PutAllGeometryJobFences();
}
