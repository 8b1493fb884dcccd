/*
 * A fence is followed from the pool through the device and back, with a fake device that hands out
 * frame numbers and counts a frame as passed once it is below doneFrames. ProcessPending takes
 * back passed fences and raises their version, which tells an old use from a new one.
 */
#include "Runtime/GfxDevice/GraphicsFence.h"

#include "Tests/Support/TextureRecorder.h"

#include <gtest/gtest.h>

TEST(GraphicsFenceTest, VersionsTellWhoHasPassed)
{
    struct Device : TextureRecorder
    {
        void CreateGPUFence(GraphicsFence* fence, uint32_t, uint32_t) override { fence->SetFrame(nextFrame++); }
        bool HasGPUFencePassed(uint32_t frame) override { return frame < doneFrames; }
        uint32_t nextFrame = 0, doneFrames = 0;
    } device;
    EXPECT_EQ(GPUFencePool::CreateFence(), nullptr);
    GPUFencePool::Create();
    GraphicsFence* first = GPUFencePool::CreateFence();
    GraphicsFence* second = GPUFencePool::CreateFence();
    device.doneFrames = 1;
    GPUFencePool::ProcessPending();
    EXPECT_FALSE(first->HasPassed()) << "the device has not heard of it";
    device.CreateGPUFence(first, 0, 0);
    device.CreateGPUFence(second, 0, 0);
    EXPECT_TRUE(first->HasPassed());
    GPUFencePool::ProcessPending();
    EXPECT_EQ(first->GetVersion(), 2U);
    EXPECT_EQ(second->GetVersion(), 1U);
    EXPECT_EQ(GPUFencePool::CreateFence(), first) << "used again";
    EXPECT_FALSE(first->HasPassed());
    // This extra reference keeps the fence alive past Destroy, until the Release below.
    second->AddRef();
    GPUFencePool::Destroy();
    second->Release();
}
