/*
 * Draws into small off-screen targets and compares the pixels read back with exact values. One
 * part covers clears with a scissor, inside a pass and with odd colours, and another covers
 * resolves of multisampled surfaces. The last part lets device jobs record draws on several
 * threads, and checks their order and how long a deleted buffer stays usable. MetalPicture
 * supplies the targets and the reading back, while MetalParallelPassesTest supplies the programs
 * and runs its bodies on the render thread.
 */
#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/Resources/GfxBufferMetal.h"
#include "Platform/Metal/Shaders/Clear.metal.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/Image.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/MetalDevice.h"

#include <chrono>
#include <gmock/gmock.h>
#include <thread>

namespace
{
/// A picture of 16 by 16 pixels.
struct MetalPicture
{
    // Leaves its targets set on the device, so a test can clear or draw right after making one.
    explicit MetalPicture(GfxDeviceMetal& device) : device(device)
    {
        const RenderSurfaceDesc desc = {.width = 16, .height = 16, .format = kFormatRGBA8_UNorm};
        targets.color[0] = device.CreateRenderColorSurfaceFromDesc(desc);
        targets.color[1] = device.CreateRenderColorSurfaceFromDesc(desc);
        RenderSurfaceDesc depth = desc;
        depth.format = kFormatD32_SFloat_S8_UInt;
        targets.depth = device.CreateRenderDepthSurfaceFromDesc(depth);
        targets.colorCount = 2;
        device.SetRenderTargets(targets);
    }
    ~MetalPicture()
    {
        for (RenderSurfaceHandle surface : {targets.color[0], targets.color[1], targets.depth})
            device.DestroyRenderSurface(surface);
    }

    // Sets the one asked-for colour target together with the depth, and leaves it so. Whoever
    // wants to draw to both colour targets again has to set them first.
    std::vector<uint32_t> Read(uint32_t target)
    {
        RenderTargetSetup single = targets;
        single.color[0] = targets.color[target];
        single.colorCount = 1;
        device.SetRenderTargets(single);
        Image image(16, 16, kFormatRGBA8_UNorm);
        EXPECT_TRUE(device.ReadPixels(image, 0, 0, 16, 16, 0, 0));
        // Red is in the lowest byte on a little-endian machine, so opaque red reads as 0xff0000ff
        // and opaque blue as 0xffff0000.
        const auto* const pixels = reinterpret_cast<const uint32_t*>(image.GetRowPtr(0));
        return {pixels, pixels + 256};
    }

    // The destructor still uses the device, so the picture has to go before it.
    GfxDeviceMetal& device;
    RenderTargetSetup targets;
};

/// Fills a column of the picture.
struct ColumnJob : SharedObject
{
    explicit ColumnJob(int column) : SharedObject(kMemTempJobAlloc), column(column) {}
    // Job i covers column i and all to its right. Column 5 is thus drawn by jobs 0 to 5 and ends
    // with the colour of job 5; had job 3 come last, it would show 4 in red instead of 6.
    static void Run(SharedObject* job, SharedObject*)
    {
        GfxDevice& device = *GetGfxDevice();
        const int column = static_cast<ColumnJob*>(job)->column;
        device.SetScissorRect({column, 0, 16 - column, 16}); // later jobs draw over what earlier ones have drawn
        device.ImmediateBegin(kPrimitiveQuads, 1 << kChannelPosition | 1 << kChannelColor);
        // Becomes the byte column + 1 in an 8-bit target, so even job 0 differs from the black of
        // the clear.
        device.ImmediateColor(float(column + 1) / 255, 0, 0, 1);
        // The corners of the whole target; the scissor alone cuts out the job's part.
        for (const auto& [x, y] : std::initializer_list<std::pair<int, int>>{{-1, -1}, {-1, 1}, {1, 1}, {1, -1}})
            device.ImmediateVertex(float(x), float(y), 1);
        device.ImmediateEnd();
    }
    const int column;
};

/// Draws with a buffer that may be deleted meanwhile.
struct SlowJob : SharedObject
{
    SlowJob() : SharedObject(kMemTempJobAlloc) {}
    static void Run(SharedObject* self, SharedObject*)
    {
        auto& job = *static_cast<SlowJob*>(self);
        // Holds the job back until the test has called DeleteBuffer, so the lookup below comes
        // after the deletion in any case.
        job.isBufferDeleted.WaitForSignal();
        // Gives the render thread time to get ahead, so that a missing wait there would show as
        // isDone still being false.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        // Looks the buffer up by its ID, as a draw would that knows no pointer.
        job.hasBuffer = FindMetalBuffer(kBuffer) && FindMetalBuffer(kBuffer)->GetSlice().buffer;
        job.isDone = true;
    }
    static constexpr GfxBufferID kBuffer = GfxBufferID(900);
    Semaphore isBufferDeleted;
    bool hasBuffer = false;
    // Written on a job's thread and read by the test, hence atomic.
    std::atomic<bool> isDone = false;
};

/// With a render thread, which the tests run on.
struct MetalParallelPassesTest : testing::Test, JobThreads, MetalDevice
{
    // Bases are constructed in the order listed, so the job threads exist before the device and
    // outlast it.
    MetalParallelPassesTest() : MetalDevice(Gpu::DescribeDiscreteDevice(), kGfxThreadingModeNativeJobs)
    {
        VertexInputs inputs;
        // The same two channels that ColumnJob passes to ImmediateBegin.
        inputs.channels = 1 << kChannelPosition | 1 << kChannelColor;
        inputs.slots[kChannelPosition] = 0;
        inputs.slots[kChannelColor] = 3;
        vertexProgram.SetVertexInputs(inputs);
        for (GpuProgramMetal* program : {&vertexProgram, &fragmentProgram})
            program->SetParameters(NewWithLabel<GpuProgramParameters>(kMemShader));
        EXPECT_TRUE(vertexProgram.CreateFromSourceText(kClearShader, "clear_vprog"));
        EXPECT_TRUE(fragmentProgram.CreateFromSourceText(kClearShader, "clear_fshader"));
    }
    /// What draws begin with.
    void SetState()
    {
        // Indexed by shader type. The stages not named here stay null.
        GpuProgram* const programs[kShaderTypeCount] = {nullptr, &vertexProgram, &fragmentProgram};
        const GpuProgramParameters* const parameters[kShaderTypeCount] = {nullptr, vertexProgram.GetParameters(),
                                                                          fragmentProgram.GetParameters()};
        device.GetContext().SetShaderPrograms(programs, parameters, nullptr);
        device.SetRasterState(device.CreateRasterState({.cullMode = kCullOff}));
        device.SetBlendState(device.CreateBlendState({}));
        // No pixel fails the depth test, so just the scissor and the order of the draws decide
        // what is seen.
        device.SetDepthState(device.CreateDepthState({false, kFuncAlways}));
        device.SetStencilState(device.CreateStencilState({}), 0);
    }

    // Repeats the same picture 20 times, since a wrong order between threads need not show at the
    // first try.
    void Draw()
    {
        MetalPicture picture(device);
        for (int round = 0; round < 20; ++round)
        {
            // Needed in each round, because Read leaves a single colour target set.
            device.SetRenderTargets(picture.targets);
            device.Clear(kGfxClearAll, ColorRGBAf::kBlack, 1, 0);
            SetState();
            // Clears what the setup may have counted, so that the 16 draws expected below are
            // those of the jobs.
            g_GfxDeviceStats.m_Counters = {};
            SharedObject* jobs[16];
            for (int i = 0; i < 16; ++i)
                jobs[i] = NewWithLabel<ColumnJob>(kMemTempJobAlloc, i);
            device.ExecuteDeviceJobs(8, &ColumnJob::Run, jobs, nullptr, nullptr);
            device.ExecuteDeviceJobs(8, &ColumnJob::Run, jobs + 8, nullptr, nullptr); // in the same pass
            EXPECT_TRUE(device.GetParallelRenderCommandEncoder());
            // Gives up the test's references before the wait, so the jobs mustn't be touched from
            // here on.
            for (SharedObject* job : jobs)
                job->Release();
            device.WaitForRenderJobs();
            // One draw for each job; read after the wait, when the counts are complete.
            EXPECT_EQ(std::exchange(g_GfxDeviceStats.m_Counters, {}).drawCalls, 16);
            const std::vector<uint32_t> pixels = picture.Read(0);
            // The first row is enough, as each job fills whole columns: it runs from 0xff000001 to
            // 0xff000010.
            for (uint32_t i = 0; i < 16; ++i)
                EXPECT_EQ(pixels[i], 0xff000001U + i);
        }
    }

    // Deletes a buffer while two jobs are held back, then lets them look for it. The buffer has to
    // be there for the jobs and gone after FinishRendering.
    void Delete()
    {
        GfxBuffer* const buffer = device.CreateBuffer({.size = 64, .target = kGfxBufferVertex, .id = SlowJob::kBuffer});
        device.UpdateBuffer(buffer, nullptr, 0);
        // On the heap, so that the targets can be destroyed at a chosen point below.
        auto picture = std::make_unique<MetalPicture>(device);
        device.Clear(kGfxClearAll, ColorRGBAf::kBlack, 1, 0);
        SlowJob* const jobs[] = {NewWithLabel<SlowJob>(kMemTempJobAlloc), NewWithLabel<SlowJob>(kMemTempJobAlloc)};
        SharedObject* const objects[] = {jobs[0], jobs[1]};
        device.ExecuteDeviceJobs(2, &SlowJob::Run, objects, nullptr, nullptr);
        // If this did wait, the test would hang, since the jobs get their signals afterwards.
        device.DeleteBuffer(buffer); // doesn't wait for them
        for (SlowJob* job : jobs)
            job->isBufferDeleted.Signal();
        picture.reset(); // does
        for (SlowJob* job : jobs)
        {
            // Without a wait in the picture's destruction, the jobs would still be in their sleep
            // here.
            EXPECT_TRUE(job->isDone);
            EXPECT_TRUE(job->hasBuffer);
            job->Release();
        }
        device.FinishRendering();
        EXPECT_FALSE(FindMetalBuffer(SlowJob::kBuffer));
    }

    GpuProgramMetal vertexProgram{kShaderVertex};
    GpuProgramMetal fragmentProgram{kShaderFragment};
};

} // namespace

// Runs once with no pass open and once within one, as a clear may take a different way in each
// case.
TEST(MetalClearTest, AClearKeepsToTheScissorInAnyCase)
{
    MetalDevice metal;
    MetalPicture picture(metal.device);
    for (const bool isInPass : {false, true})
    {
        // The black clear has to cover the whole target, also the red that the round before left.
        metal.device.DisableScissor();
        metal.device.Clear(kGfxClearAll, ColorRGBAf::kBlack, 1, 0);
        // Ends the pass, so that in the first round the clear below finds none open.
        metal.device.FinishRendering();
        if (isInPass)
            metal.device.EnsureRenderEncoder();
        metal.device.SetScissorRect({2, 3, 4, 5});
        metal.device.Clear(kGfxClearColor, {1, 0, 0, 1}, 1, 0);
        const std::vector<uint32_t> pixels = picture.Read(0);
        // The rectangle is 4 wide and 5 high, so 20 pixels turn red. Their number is checked, not
        // their place.
        EXPECT_EQ(std::count(pixels.begin(), pixels.end(), 0xff0000ffU), 4 * 5) << isInPass;
    }
}

// A NaN in the first target's colour mustn't keep the second target from getting its blue.
TEST(MetalClearTest, AColorMayBeNoNumber)
{
    MetalDevice metal;
    MetalPicture picture(metal.device);
    metal.device.EnsureRenderEncoder();
    const ColorRGBAf colors[] = {{NAN, 0, 0, 1}, {0, 0, 1, 1}};
    metal.device.ClearImpl(kGfxClearColor, 2, colors, 3, 1, 0);
    EXPECT_THAT(picture.Read(1), testing::Each(0xffff0000U));
}

TEST(MetalClearTest, AClearWithinAPassLeavesTheStateAsItIs)
{
    MetalDevice metal;
    MetalPicture picture(metal.device);
    GfxDeviceMetal& device = metal.device;
    const DeviceBlendState* blend = device.CreateBlendState({});
    device.SetBlendState(blend);
    device.SetStencilState(device.CreateStencilState({}), 3);
    // Were the clear drawn as lines because of this, the checks of whole targets below would fail.
    device.SetWireframe(true);
    device.Clear(kGfxClearAll, ColorRGBAf::kBlack, 1, 0);
    device.EnsureRenderEncoder();

    Gpu::Trace trace;
    const ColorRGBAf colors[] = {{1, 0, 0, 1}, {0, 0, 1, 1}};
    // The stencil value 5 differs from the reference 3 set above, so a clear that left its own
    // reference behind would be noticed.
    device.ClearImpl(kGfxClearAll, 2, colors, 3, 0.75F, 5);
    const MetalContext::State& state = device.GetContext().state;
    EXPECT_EQ(state.blendState, blend);
    EXPECT_EQ(state.stencilReference, 3U);
    EXPECT_TRUE(state.isWireframe);
    // The test sets no programs, so any found here would be left over from the clear.
    EXPECT_EQ(state.programs[kShaderVertex], nullptr);
    EXPECT_THAT(picture.Read(0), testing::Each(0xff0000ffU));
    EXPECT_THAT(picture.Read(1), testing::Each(0xffff0000U));

    // The depth and the stencil of each pixel
    auto* const depth = GetMetal(picture.targets.depth);
    // Eight bytes for each pixel: the depth as a float, then the stencil at byte 4. A row
    // therefore takes 16 * 8 = 128 bytes.
    const Gpu::Ref<Gpu::Buffer> buffer = GetMetalDevice()->NewBuffer(16 * 16 * 8, Gpu::kStorageModeShared);
    device.GetContext().GetBlitEncoder()->Copy(depth->texture, 0, 0, {}, {16, 16}, buffer, 0, 16 * 8, 0);
    // The copy has to be done on the GPU before the CPU looks at the buffer.
    device.FinishRendering();
    const auto* const pixel = static_cast<const uint8_t*>(buffer->GetContents());
    // Depth is stored reversed: 1 - 0.75 = 0.25.
    EXPECT_EQ(*reinterpret_cast<const float*>(pixel), 0.25F);
    EXPECT_EQ(pixel[4], 5);
}

// Each case uses a colour of its own, so what an earlier case left in the target can't make a
// later one pass.
TEST(MetalResolveTest, SamplesReachWhoReadsThem)
{
    MetalDevice metal;
    GfxDeviceMetal& device = metal.device;
    MetalPicture picture(device);
    const auto resolve = [&](uint32_t flags, int linkedTarget, const ColorRGBAf& color)
    {
        RenderSurfaceHandle samples = device.CreateRenderColorSurfaceFromDesc(
            {.width = 16, .height = 16, .samples = 4, .format = kFormatRGBA8_UNorm, .flags = flags});
        // With a negative number the surface has no resolve target of its own.
        if (linkedTarget >= 0)
            samples->resolveSurface = picture.targets.color[linkedTarget];
        device.SetRenderTargets({.color = {samples}, .colorCount = 1});
        device.Clear(kGfxClearColor, color, 1, 0);
        device.EnsureRenderEncoder();
        // Asked for while the pass is still open, which matters most for memoryless samples: they
        // don't outlive their pass.
        device.ResolveColorSurface(samples, picture.targets.color[0]);
        device.EndRenderEncoding();
        device.DestroyRenderSurface(samples);
        // Pixel 100 is in row 6, column 4, and stands for the whole uniform picture.
        return picture.Read(0)[100];
    };
    EXPECT_EQ(resolve(0, -1, {1, 0, 0, 1}), 0xff0000ffU);
    EXPECT_EQ(resolve(0, 0, {0, 1, 0, 1}), 0xff00ff00U); // by the pass itself
    // The samples are linked to target 1 but have to arrive in target 0 all the same.
    EXPECT_EQ(resolve(0, 1, {1, 1, 0, 1}), 0xff00ffffU); // it has another one for that
    EXPECT_EQ(resolve(kSurfaceCreateMemoryless, -1, {0, 0, 1, 1}), 0xffff0000U);
}

/// Calls it on the render thread.
template <void (MetalParallelPassesTest::*Function)()>
static void RunOnRenderThread(MetalParallelPassesTest& test)
{
    // The function is a template argument, so the lambda captures nothing and can be passed as a
    // plain function pointer.
    const auto run = [](GfxDevice*, uint32_t isRenderThread, void* data)
    {
        // A call that isn't on the render thread does nothing.
        if (isRenderThread)
            (static_cast<MetalParallelPassesTest*>(data)->*Function)();
    };
    GetGfxDevice()->InvokeWithDevice(&test, run);
    // The call above has just the test's address, so its work has to be over before the test
    // object goes.
    GetGfxDevice()->FinishRendering();
}

TEST_F(MetalParallelPassesTest, JobsDrawOverEachOtherInTheirOrder)
{
    RunOnRenderThread<&MetalParallelPassesTest::Draw>(*this);
}

TEST_F(MetalParallelPassesTest, WhatJobsDrawWithStaysUntilTheyAreDone)
{
    RunOnRenderThread<&MetalParallelPassesTest::Delete>(*this);
}
