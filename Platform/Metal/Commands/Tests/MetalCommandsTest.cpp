/*
 * Runs the Metal device and its context against a GPU whose calls are recorded, and compares the
 * calls as text. A test usually sets up its state, starts a Gpu::Trace, draws or asks for
 * encoders, commits, and then takes the trace; the number in front of a call tells its command
 * buffer. Tests that are about a few calls only erase the others from the list first. The fixture
 * supplies one device, one colour and one depth surface and a setup that joins them, and it
 * destroys the surfaces that were made through it. Other tests look at results directly, such as
 * store actions, remap keys, log text or rates.
 */
#include "Host/Gpu/CaptureManager.h"
#include "Platform/Metal/Commands/MetalSubmissionThread.h"
#include "Platform/Metal/Commands/StoreActions.h"
#include "Platform/Metal/MetalCaps.h"
#include "Runtime/GfxDevice/FoveatedRenderingConfiguration.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/GfxDevice/GpuTimestamps.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/FakeSystemInformation.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/MetalDevice.h"
#include "Tests/Support/TemporaryFolder.h"

#include <fstream>
#include <gmock/gmock.h>

using testing::Each;
using testing::ElementsAre;

namespace
{
// MetalDevice is the last base, so it is destroyed before the job threads that it may still need.
// The members below are set up in the order of their declaration, and that order matters.
struct MetalCommandsTest : testing::Test, JobThreads, MetalDevice
{
    explicit MetalCommandsTest(Gpu::DeviceDescriptor card = Gpu::DescribeDiscreteDevice())
        : MetalDevice(std::move(card)), context(device.GetContext())
    {
    }
    ~MetalCommandsTest() override
    {
        // Runs while the device, a base, still exists. WithoutTargetsThereIsNoPass has destroyed
        // the surfaces itself by then, so this goes over the same handles a second time.
        for (RenderSurfaceHandle& surface : surfaces)
            device.DestroyRenderSurface(surface);
    }

    RenderSurfaceMetal& MakeSurface(const char* name, bool isColor, RenderSurfaceDesc desc = {})
    {
        // Only the width is looked at: whoever gives a width must give a height, too.
        if (desc.width == 0)
            desc.width = 8, desc.height = 4;
        // Replaces whatever format the caller gave. The depth format has stencil as well, which is
        // why passes with depth name a stencil attachment and store it separately.
        desc.format = isColor ? kFormatRGBA8_UNorm : kFormatD32_SFloat_S8_UInt;
        surfaces.push_back(isColor ? device.CreateRenderColorSurfaceFromDesc(desc)
                                   : device.CreateRenderDepthSurfaceFromDesc(desc));
        // The name is what the trace prints for the attachments, so the expected texts depend on
        // it.
        device.SetRenderSurfaceName(surfaces.back(), name);
        return *GetMetal(surfaces.back());
    }

    MetalContext& context;
    // Must stand before `color` and `depth`, whose initialisers already push into it.
    std::vector<RenderSurfaceHandle> surfaces;
    RenderSurfaceMetal& color = MakeSurface("Color", true);
    RenderSurfaceMetal& depth = MakeSurface("Depth", false);
    // Leaves load and store actions at their defaults, which the traces show as Load and Store.
    const RenderTargetSetup targets = {.color = {&color}, .depth = &depth, .colorCount = 1};
};

// The same fixture on an Apple GPU, for subpasses that read their attachments and for
// rasterization rates.
struct MetalCommandsAppleTest : MetalCommandsTest
{
    MetalCommandsAppleTest() : MetalCommandsTest(Gpu::DescribeAppleDevice()) {}
};
} // namespace

TEST_F(MetalCommandsTest, EncodersGiveWayToEachOther)
{
    static ProfilerMarker s_Frame("Frame", kProfilerRender);
    static ProfilerMarker s_Shadows("Shadows", kProfilerRender);
    // Both events are open across the commit, so the next command buffer has to push them again
    // before its first encoder. That is why the trace begins with two groups, and why buffer 4
    // repeats them.
    context.BeginProfileEvent(s_Frame);
    context.BeginProfileEvent(s_Shadows);
    device.SetRenderTargets(targets);
    // Gets rid of what setting up has encoded, so that the trace starts with a fresh command
    // buffer.
    context.Commit(MetalWait::None);

    Gpu::Trace trace;
    device.EnsureRenderEncoder();
    // Goes into command buffer 2 and leaves the pass open. It ends only when the buffers are
    // committed.
    context.GetUploadEncoder();
    context.GetComputeEncoder(); // beside the pass
    // Belongs in the order of the main command buffer, so it can't stand beside the pass: it ends
    // the compute encoder of buffer 3, then the pass with its store actions, and only then opens
    // in buffer 1.
    context.GetBlitEncoder();
    context.BeginComputeEncoder();
    context.GetComputeEncoder(); // the same
    device.EnsureRenderEncoder();
    // Nothing is committed while the pass is open. The next GetBlitEncoder ends it and commits 2,
    // 3 and 1, so that uploads and compute work run before the pass that was opened ahead of them.
    // The blit encoder then starts in buffer 4.
    context.RequestCommit(); // once the pass is over
    context.GetBlitEncoder();
    context.Commit(MetalWait::Completed);
    EXPECT_THAT(
        trace.Take(),
        ElementsAre(
            "1 PushDebugGroup Frame", "1 PushDebugGroup Shadows",
            "1 NewRenderCommandEncoder color0 Color Load Unknown, depth Depth Load Unknown, stencil Depth Load Unknown",
            "1 SetViewport 0 0 8 4", "2 NewBlitCommandEncoder", "3 NewComputeCommandEncoder",
            "3 EndEncoding [C] Shadows", "1 SetColorStoreAction Store 0", "1 SetDepthStoreAction Store",
            "1 SetStencilStoreAction Store", "1 EndEncoding [R] Shadows", "1 NewBlitCommandEncoder",
            "1 EndEncoding [B] Shadows", "1 NewComputeCommandEncoder", "1 EndEncoding [C] Shadows",
            "1 NewRenderCommandEncoder color0 Color Load Unknown, depth Depth Load Unknown, stencil Depth Load Unknown",
            "1 SetViewport 0 0 8 4", "1 SetColorStoreAction Store 0", "1 SetDepthStoreAction Store",
            "1 SetStencilStoreAction Store", "1 EndEncoding [R] Shadows", "2 EndEncoding [B] UploadEncoder", "2 Commit",
            "3 Commit", "1 Commit", "4 PushDebugGroup Frame", "4 PushDebugGroup Shadows", "4 NewBlitCommandEncoder",
            "4 EndEncoding [B] Shadows", "4 Commit"));

    context.EndProfileEvent(s_Shadows);
    context.EndProfileEvent(s_Frame);
}

TEST_F(MetalCommandsTest, ClearsBecomePartOfTheNextPass)
{
    Gpu::Trace trace;
    device.SetRenderTargets(targets);
    // Encodes nothing yet; the values become load actions of the next pass. Depth is reversed on
    // the GPU: 0.75 arrives as 1 - 0.75 = 0.25, while the stencil value 5 stays as it is.
    device.Clear(kGfxClearAll, {1, 0, 0, 1}, 0.75F, 5);
    const int64_t changes = g_GfxDeviceStats.m_Counters.renderTextureChanges;
    device.SetRenderTargets(targets); // the same: it opens the pass
    EXPECT_TRUE(context.GetRenderEncoder());
    // With the pass open and no clear waiting, this does nothing: the trace has no second pass,
    // and the counter stays.
    device.SetRenderTargets(targets);
    EXPECT_EQ(g_GfxDeviceStats.m_Counters.renderTextureChanges, changes);
    // Interrupts the pass after its clear. The continuation must load, or the red and the depth
    // would be cleared a second time.
    context.GetBlitEncoder();
    device.EnsureRenderEncoder(); // goes on with what there is
    RenderTargetSetup readOnly = targets;
    // The surfaces are the same, but another flag makes it another setup, so the counter rises by
    // one.
    readOnly.flags = kRenderTargetReadOnlyDepth;
    readOnly.colorStoreActions[0] = kGfxStoreDontCare;
    device.SetRenderTargets(readOnly);
    EXPECT_EQ(g_GfxDeviceStats.m_Counters.renderTextureChanges, changes + 1);
    // Clears colour alone: in one and the same pass colour gets Clear and depth gets Load.
    device.Clear(kGfxClearColor, {0, 0, 1, 1}, 1, 0);
    // The waiting clear may not get lost with the change of targets, so a pass is opened just for
    // it. It has no SetViewport, since nothing is drawn, and the new targets get no pass at all.
    device.SetRenderTargets({.color = {&color}, .colorCount = 1}); // without a draw
    context.Commit(MetalWait::Completed);
    EXPECT_THAT(
        trace.Take(),
        ElementsAre(
            "1 NewRenderCommandEncoder color0 Color Clear(1 0 0 1) Unknown, depth Depth Clear(0.25) Unknown, stencil "
            "Depth Clear(5) Unknown",
            "1 SetViewport 0 0 8 4", "1 SetColorStoreAction Store 0", "1 SetDepthStoreAction Store",
            "1 SetStencilStoreAction Store", "1 EndEncoding", "1 NewBlitCommandEncoder", "1 EndEncoding",
            "1 NewRenderCommandEncoder color0 Color Load Unknown, depth Depth Load Unknown, stencil Depth Load Unknown",
            "1 SetViewport 0 0 8 4", "1 SetColorStoreAction Store 0", "1 SetDepthStoreAction Store",
            "1 SetStencilStoreAction Store", "1 EndEncoding",
            "1 NewRenderCommandEncoder color0 Color Clear(0 0 1 1) Unknown, depth Depth Load Unknown, stencil Depth "
            "Load Unknown",
            "1 SetColorStoreAction DontCare 0", "1 SetDepthStoreAction Store", "1 SetStencilStoreAction Store",
            "1 EndEncoding", "1 Commit"));
}

/// Commands of another thread ask for what is there, as on other devices.
TEST_F(MetalCommandsTest, BackBuffersHoldNothingOfEarlierFrames)
{
    device.PrepareBackbufferTarget(&color, &depth);
    // The setup names the device's own back buffer surfaces, yet the passes show the names of the
    // surfaces prepared above, which stand behind them.
    const RenderTargetSetup screen = {
        .color = {device.GetBackBufferColorSurface()}, .depth = device.GetBackBufferDepthSurface(), .colorCount = 1};
    const RenderTargetSetup other = {.color = {&MakeSurface("Shadows", true)}, .colorCount = 1};
    Gpu::Trace trace;
    // The screen comes up twice, with another target in between. Its first pass in the frame must
    // clear, with depth 0 as the far end of the reversed range; its second must load what the
    // first has drawn.
    for (const RenderTargetSetup& setup : {other, screen, other, screen})
    {
        device.SetRenderTargets(setup);
        device.EnsureRenderEncoder();
    }
    context.Commit(MetalWait::Completed);
    std::vector<std::string> passes = trace.Take();
    // Leaves only the beginnings of passes that don't draw into \"Shadows\", which are the two for
    // the screen.
    std::erase_if(passes, [](const std::string& call)
                  { return call.find("NewRender") == call.npos || call.find("Shadows") != call.npos; });
    EXPECT_THAT(
        passes,
        ElementsAre(testing::AllOf(testing::HasSubstr("Color Clear"), testing::HasSubstr("depth Depth Clear(0)")),
                    testing::AllOf(testing::HasSubstr("Color Load"), testing::HasSubstr("depth Depth Load"))));
}

/// Whoever draws need not know that something is copied or computed in between.
TEST_F(MetalCommandsTest, InterruptedPassesGoOnWithWhatTheyHaveDrawn)
{
    RenderSurfaceMetal& samples = MakeSurface("Samples", true, {.width = 8, .height = 4, .samples = 4});
    RenderSurfaceMetal& depths = MakeSurface("Depths", false, {.width = 8, .height = 4, .samples = 4});
    RenderTargetSetup setup = {.color = {&samples}, .depth = &depths, .colorCount = 1};
    setup.colorLoadActions[0] = setup.depthLoadAction = kGfxLoadClear;
    // These wishes hold for the end of the whole pass. At the interruption they become
    // StoreAndMultisampleResolve and Store, since the samples and the depth are needed again; only
    // the second part ends with MultisampleResolve and DontCare.
    setup.colorStoreActions[0] = kGfxStoreResolve;
    setup.depthStoreAction = kGfxStoreDontCare;

    Gpu::Trace trace;
    device.SetRenderTargets(setup);
    device.EnsureRenderEncoder();
    // Breaks the pass off. The clear asked for above is done by then, so the second part begins
    // with Load.
    context.GetBlitEncoder();
    device.EnsureRenderEncoder();
    // Other targets end the pass for good, so now the store actions apply as they were set.
    device.SetRenderTargets(targets);
    context.Commit(MetalWait::Completed);
    std::vector<std::string> calls = trace.Take();
    std::erase_if(calls, [](const std::string& call)
                  { return call.find("NewRender") == call.npos && call.find("StoreAction") == call.npos; });
    EXPECT_THAT(calls, ElementsAre(testing::AllOf(testing::HasSubstr("Samples MSAA Clear"),
                                                  testing::HasSubstr("depth Depths MSAA Clear")),
                                   "1 SetColorStoreAction StoreAndMultisampleResolve 0", "1 SetDepthStoreAction Store",
                                   "1 SetStencilStoreAction Store",
                                   testing::AllOf(testing::HasSubstr("Samples MSAA Load"),
                                                  testing::HasSubstr("depth Depths MSAA Load")),
                                   "1 SetColorStoreAction MultisampleResolve 0", "1 SetDepthStoreAction DontCare",
                                   "1 SetStencilStoreAction DontCare"));
}

TEST_F(MetalCommandsTest, WithoutTargetsThereIsNoPass)
{
    device.SetRenderTargets(targets);
    device.Clear(kGfxClearColor, ColorRGBAf::kBlack, 1, 0);
    // The surfaces go while they are still set as targets and a clear waits for them. Neither the
    // next clear nor the encoder may touch them any more.
    for (RenderSurfaceHandle& surface : surfaces)
        device.DestroyRenderSurface(surface);
    device.Clear(kGfxClearColor, ColorRGBAf::kBlack, 1, 0);
    EXPECT_EQ(device.EnsureRenderEncoder(), nullptr);
    // Must do no harm where no encoder was opened.
    device.EndRenderEncoding();
}

TEST_F(MetalCommandsTest, PassesFindTheirPartOfATexture)
{
    const auto make = [&](TextureDimension dimension, int slices)
    {
        return &MakeSurface("Part", true,
                            {.width = 8,
                             .height = 8,
                             .depth = slices,
                             .dimension = dimension,
                             .flags = kSurfaceCreateMipmap | kSurfaceCreateNeverFlip});
    };
    RenderSurfaceMetal* const flat = make(kTexDim2D, 1);
    RenderSurfaceMetal* const cube = make(kTexDimCube, 1);
    // Twelve slices are two cubes with six faces each.
    RenderSurfaceMetal* const cubes = make(kTexDimCubeArray, 12);
    RenderSurfaceMetal* const volume = make(kTexDim3D, 8);
    // First what is asked for, then what the pass must contain. Values out of range are clamped: a
    // texture of 8 pixels has the levels 0 to 3, so level 10 becomes 3, and face 7 becomes 5. One
    // slice gives an array length of 0; all slices give their number, which is 6 for a cube, 12
    // for the cube array, and 8 >> 1 = 4 for the volume at level 1. A volume is addressed by
    // plane, the others by slice.
    const struct
    {
        RenderSurfaceMetal* surface;
        int mipLevel, cubeFace, depthSlice;
        uint32_t level, slice, plane, layers;
    } cases[] = {
        {flat, 10, 0, 0, 3, 0, 0, 0},  {flat, -1, 0, kAllDepthSlices, 0, 0, 0, 1},
        {cube, 0, 7, 0, 0, 5, 0, 0},   {cube, 0, -1, kAllDepthSlices, 0, 0, 0, 6},
        {cubes, 0, 0, 7, 0, 7, 0, 0},  {cubes, 1, 0, kAllDepthSlices, 1, 0, 0, 12},
        {volume, 1, 0, 3, 1, 0, 3, 0}, {volume, 1, 0, kAllDepthSlices, 1, 0, 0, 4},
    };
    // By reference, since `&c - cases` below gives the index of the case that failed.
    for (const auto& c : cases)
    {
        context.ResetViewportToSurface({.color = {c.surface},
                                        .colorCount = 1,
                                        .mipLevel = c.mipLevel,
                                        .cubeFace = c.cubeFace,
                                        .depthSlice = c.depthSlice});
        const Gpu::RenderPassDescriptor pass = context.BuildRenderPassDescriptor();
        const Gpu::ColorAttachment& target = pass.colorAttachments[0];
        EXPECT_THAT(std::tie(target.level, target.slice, target.depthPlane, pass.renderTargetArrayLength),
                    testing::FieldsAre(c.level, c.slice, c.plane, c.layers))
            << &c - cases;
        // The viewport covers the chosen level and not the whole texture: at level 3 it is 8 >> 3
        // = 1 pixel wide.
        const RectInt all = {0, 0, 8 >> c.level, 8 >> c.level};
        EXPECT_EQ(context.state.viewport, all);
        device.SetViewport(all);
        EXPECT_EQ(context.state.viewport, all);
    }
}

TEST_F(MetalCommandsTest, SamplesAreStoredAndResolvedAsTheEngineAndTheCardWant)
{
    using enum Gpu::StoreAction;
    // These two hide the surfaces of the fixture, which have no samples to resolve.
    RenderSurfaceMetal& color = MakeSurface("Samples", true, {.width = 8, .height = 4, .samples = 4});
    RenderSurfaceMetal& depth = MakeSurface("Depths", false, {.width = 8, .height = 4, .samples = 4});
    // A reference to the caps that ChooseStoreAction reads, so the changes further down take
    // effect there.
    MetalCaps& caps = GetMetalCaps();
    const auto choose = [&](RenderSurfaceMetal& surface, bool isResolved)
    {
        Gpu::RenderPassAttachment target = {.texture = surface.texture};
        if (isResolved)
            target.resolveTexture = surface.resolveTexture;
        std::vector<Gpu::StoreAction> actions;
        // The expected lists follow this order of wishes.
        for (const GfxStoreAction action : {kGfxStore, kGfxStoreResolve, kGfxStoreAndResolve, kGfxStoreDontCare})
            actions.push_back(ChooseStoreAction(action, surface, target));
        return actions;
    };
    EXPECT_THAT(choose(color, false), ElementsAre(Store, Store, Store, DontCare));
    // Even DontCare, the last one, stores and resolves, because shaders read the resolved colour.
    // Depth has no such rule, so DontCare stays DontCare for it below.
    EXPECT_THAT(choose(color, true), ElementsAre(StoreAndMultisampleResolve, MultisampleResolve,
                                                 StoreAndMultisampleResolve, StoreAndMultisampleResolve));
    EXPECT_THAT(choose(depth, true),
                ElementsAre(StoreAndMultisampleResolve, MultisampleResolve, StoreAndMultisampleResolve, DontCare));
    // The flag outweighs the resolve texture: the results are those of a target without one.
    color.flags |= kSurfaceCreateNeverResolve;
    EXPECT_THAT(choose(color, true), ElementsAre(Store, Store, Store, DontCare));
    color.flags &= ~kSurfaceCreateNeverResolve;

    // Without the combined action colour always gives up its samples for the resolve, and depth
    // that can't be resolved is merely stored.
    caps.supportsStoreAndMultisampleResolve = caps.supportsDepthResolve = false;
    EXPECT_THAT(choose(color, true), Each(MultisampleResolve));
    EXPECT_THAT(choose(depth, true), ElementsAre(Store, Store, Store, DontCare));
    color.discardFlags = kDiscardKeepsOnlyResolved; // drawn into at once
    context.ResetViewportToSurface({.color = {&color}, .colorCount = 1});
    const Gpu::RenderPassDescriptor pass = context.BuildRenderPassDescriptor();
    // The resolved texture itself is the target, so there are no samples and nothing is left to
    // resolve.
    EXPECT_EQ(pass.colorAttachments[0].texture, color.resolveTexture);
    EXPECT_EQ(pass.colorAttachments[0].resolveTexture, nullptr);
}

TEST_F(MetalCommandsAppleTest, SubpassesKnowTheirAttachmentsByColour)
{
    RenderSurfaceMetal& second = MakeSurface("Second", true);
    RenderPassSetup pass;
    pass.attachments.resize(3);
    // Depth takes number 0 among the attachments, so colours are numbered one lower on the GPU:
    // attachment 1 is color0 and attachment 2 is color1.
    pass.attachments[0].surface = &depth;
    pass.attachments[0].loadAction = kGfxLoadClear;
    pass.attachments[0].clearDepthStencil = {1, 3};
    pass.attachments[1].surface = &color;
    pass.attachments[2].surface = &second;
    pass.depthAttachment = 0;
    pass.subPasses.resize(2);
    pass.subPasses[0].colors.push_back(2);
    pass.subPasses[1].colors.push_back(1);
    pass.subPasses[1].inputs.push_back(2);
    // Differs from the first subpass, so the encoder has to end between them. The second one loads
    // everything and keeps the order of the colours.
    pass.subPasses[1].isDepthReadOnly = true;

    Gpu::Trace trace;
    device.BeginRenderPass(pass);
    // The upper eight digits map outputs and the lower eight map inputs, with number 0 on the
    // right. The first subpass writes attachment 2, which is color1, so the last digit of the
    // upper half is 1.
    EXPECT_EQ(context.state.fragmentRemapKey, 0x7654321176543210U);
    device.NextSubPass(); // shaders may read the depth from here on
    // Now output 0 is attachment 1, hence color0, and input 0 is attachment 2, hence color1: the 1
    // has moved to the lower half.
    EXPECT_EQ(context.state.fragmentRemapKey, 0x7654321076543211U);
    device.EnsureRenderEncoder();
    device.EndRenderPass();
    EXPECT_EQ(context.state.fragmentRemapKey, kIdentityRemapKey);
    context.Commit(MetalWait::Completed);
    EXPECT_THAT(
        trace.Take(),
        ElementsAre(
            "1 NewRenderCommandEncoder color0 Color Load Unknown, color1 Second Load Unknown, depth Depth Clear(0) "
            "Unknown, stencil Depth Clear(3) Unknown",
            "1 SetViewport 0 0 8 4", "1 SetColorStoreAction Store 0", "1 SetColorStoreAction Store 1",
            "1 SetDepthStoreAction Store", "1 SetStencilStoreAction Store", "1 EndEncoding",
            "1 NewRenderCommandEncoder color0 Color Load Unknown, color1 Second Load Unknown, depth Depth Load "
            "Unknown, stencil Depth Load Unknown",
            "1 SetViewport 0 0 8 4", "1 SetColorStoreAction Store 0", "1 SetColorStoreAction Store 1",
            "1 SetDepthStoreAction Store", "1 SetStencilStoreAction Store", "1 EndEncoding", "1 Commit"));

    // The next pass has no depth, and all numbers stay.
    RenderPassSetup flat;
    flat.attachments.resize(2);
    flat.attachments[0].surface = &color;
    flat.attachments[1].surface = &second;
    flat.subPasses.resize(1);
    flat.subPasses[0].colors.push_back(0);
    // Without depth the numbers of attachments and colours are equal, so input 1 is color1 and the
    // key is that of the second subpass above.
    flat.subPasses[0].inputs.push_back(1);
    device.BeginRenderPass(flat);
    EXPECT_EQ(context.state.fragmentRemapKey, 0x7654321076543211U);
    device.EndRenderPass();

    // What lives in the pass alone would be lost with it.
    CapturedLog log;
    color.flags |= kSurfaceCreateMemoryless;
    // Two rounds, but the log may hold the warning only once.
    for (int i = 0; i < 2; ++i)
    {
        device.BeginRenderPass(pass);
        device.NextSubPass();
        // The encoder stays open to save the memoryless contents, so the targets don't become
        // read-only in the second subpass.
        EXPECT_EQ(context.state.targets.flags, 0U);
        device.EndRenderPass();
    }
    EXPECT_EQ(log.TakeText(), "Subpass with read-only depth/stencil detected while using memoryless RTs.\nWe cannot "
                              "end encoder as this will ruin the contents of memoryless RTs, but without it the "
                              "correct sampling of active depth cannot be guaranteed.\n");
    color.flags &= ~kSurfaceCreateMemoryless;
}

TEST_F(MetalCommandsTest, CommandBuffersAreSubmittedInTurn)
{
    MetalSubmissionThread thread(true);
    thread.Start();
    Semaphore semaphore;
    Gpu::Trace trace;
    // Created in this order but submitted the other way round: the order of submission counts.
    const Gpu::Ref<Gpu::CommandBuffer> first = GetGlobalCommandQueue()->NewCommandBuffer();
    const Gpu::Ref<Gpu::CommandBuffer> second = GetGlobalCommandQueue()->NewCommandBuffer();
    thread.SetSubmissionSequence({7});
    // Holds up the thread, so that what follows stays in the queue until the signal. This is what
    // makes the empty trace below certain and not a matter of luck.
    thread.Enqueue([&] { semaphore.WaitForSignal(); });
    thread.SubmitCommandBuffer(second, MetalWait::None);
    // Takes its turn in the queue like the rest: the buffer submitted before belongs to step 7,
    // the one after it to step 8.
    thread.SetSubmissionSequence({8});
    EXPECT_THAT(trace.Take(), ElementsAre());
    semaphore.Signal();
    // Waits for the GPU, so both commits are in the trace and step 8 is complete when the call
    // returns.
    thread.SubmitCommandBuffer(first, MetalWait::Completed);
    EXPECT_THAT(trace.Take(), ElementsAre("2 Commit", "1 Commit"));
    EXPECT_EQ(thread.GetLastCompleted(), CommandSequence{8});

    // Far more than the queue has room for
    int count = 0;
    // An entry holds at least a function pointer and a capture of 16 bytes, so 10000 of them need
    // about 240000 bytes against a queue of 65536, and the writer has to wait for the reader. The
    // count rises only if the calls come in order: after one slip it would lag behind for good.
    for (int i = 0; i < 10000; ++i)
        thread.Enqueue([&count, i] { count += count == i; });
    // No command buffer belongs to this step, and still it must count as completed after Stop().
    thread.SetSubmissionSequence({9});
    thread.Stop();
    // Can be read without a lock, since Stop() has run what was queued and ended the thread.
    EXPECT_EQ(count, 10000);
    EXPECT_EQ(thread.GetLastCompleted(), CommandSequence{9});
}

TEST(MetalFencesTest, OlderSystemsDontSeeThatTexturesInHeapsAreInUse)
{
    FakeSystemInformation system;
    // Set before the device is created, so that the device finds the older system. This is why the
    // test doesn't use the fixture, whose device exists before the body runs.
    system.operatingSystemVersion = {10, 14, 0};
    MetalDevice metal;
    RenderSurfaceHandle surface = metal.device.CreateRenderColorSurfaceFromDesc(
        {.width = 4, .height = 4, .format = kFormatRGBA8_UNorm, .flags = kSurfaceCreateDynamicallyScaled});
    MetalContext& context = metal.device.GetContext();
    context.Commit(MetalWait::None);
    metal.device.SetRenderTargets({.color = {surface}, .colorCount = 1});

    Gpu::Trace trace;
    metal.device.EnsureRenderEncoder();
    context.GetComputeEncoder();
    context.GetBlitEncoder();
    context.Commit(MetalWait::None);
    // The encoders before this one wait for the surface's fence and update it. This one is in a
    // new command buffer that doesn't use the surface, so it does neither.
    context.GetBlitEncoder(); // without the surface
    context.Commit(MetalWait::Completed);
    std::vector<std::string> calls = trace.Take();
    // Keeps new encoders and fences only. The surface has no name here, which the trace shows as a
    // question mark.
    std::erase_if(calls, [](const std::string& call)
                  { return call.find("Fence") == call.npos && call.find("New") == call.npos; });
    EXPECT_THAT(calls, ElementsAre("1 NewRenderCommandEncoder color0 ? Load Unknown", "2 NewComputeCommandEncoder",
                                   "2 WaitForFence ?", "1 WaitForFence ? 3", "2 UpdateFence ?", "1 UpdateFence ? 3",
                                   "1 NewBlitCommandEncoder", "1 WaitForFence ?", "1 UpdateFence ?",
                                   "3 NewBlitCommandEncoder"));
    metal.device.DestroyRenderSurface(surface);
}

TEST_F(MetalCommandsTest, ARecordedFrameIsWholeAndCostsNoCommands)
{
    const TemporaryFolder folder;
    const std::string path = folder / "Frame.gputrace";
    Gpu::Trace trace;
    device.CaptureNextFrame(uint32_t(Gpu::CaptureDestination::GpuTraceDocument), path.c_str());
    // Its commands get command buffer 1 for themselves, so the frame starts in buffer 2 and the
    // recording can leave them out.
    context.GetBlitEncoder(); // belongs to no frame
    device.BeginFrame();
    device.SetRenderTargets(targets);
    device.EnsureRenderEncoder();
    device.EndFrame();
    // Ends the recording even though there is nothing to present to.
    device.PresentFrame(); // without a window
    EXPECT_FALSE(Gpu::CaptureManager::GetShared().IsCapturing());
    // Recording must not swallow commands: the buffer from before the frame and that of the frame
    // itself are both committed.
    EXPECT_THAT(trace.Take(), testing::IsSupersetOf({"1 Commit", "2 Commit"}));

    std::ifstream file(path);
    const std::string recorded(std::istreambuf_iterator<char>(file), {});
    // The recording counts from 1 on its own. It starts with the pass, not with the blit encoder,
    // and reaches to the commit.
    EXPECT_THAT(recorded,
                testing::AllOf(testing::StartsWith("1 NewRenderCommandEncoder"), testing::EndsWith("1 Commit\n")));
}

TEST_F(MetalCommandsTest, EventsMustMatch)
{
    static ProfilerMarker s_A("A", kProfilerRender);
    static ProfilerMarker s_B("B", kProfilerRender);
    CapturedLog log;
    // Nothing is open, which gives the first message.
    context.EndProfileEvent(s_A);
    context.BeginProfileEvent(s_A);
    context.BeginProfileEvent(s_B);
    // B was opened last, which gives the second message. B and A then end in the right order, and
    // the log stays quiet.
    context.EndProfileEvent(s_A);
    context.EndProfileEvent(s_B);
    context.EndProfileEvent(s_A);
    EXPECT_EQ(log.TakeText(),
              "EndProfileEvent(\"A\") was called without a corresponding BeginProfileEvent(\"A\") call. Did you call "
              "`cmd.Clear()` after `BeginProfileEvent(\"A\")` or inside a `using (new ProfilingScope(cmd, \"A\"))` "
              "block?\n\n"
              "`BeginProfileEvent(\"B\")` / `EndProfileEvent(\"A\")` mismatch calls detected. Did you call "
              "`cmd.Clear()` after `BeginProfileEvent(\"A\")` or inside a `using (new ProfilingScope(cmd, \"A\"))` "
              "block?\n\n");
}

TEST_F(MetalCommandsTest, TheGpuMeasuresEvents)
{
    static ProfilerMarker s_Draw("Draw", kProfilerRender);
    std::vector<uint64_t> times;
    ProfilerMarker::Listener listener{
        [](ProfilerMarker&, uint16_t, uint16_t, const ProfilerMetadataValue* data, void* user)
        { static_cast<std::vector<uint64_t>*>(user)->push_back(*static_cast<const uint64_t*>(data->data)); },
        &times};
    // The marker is static and outlives this test, while the listener and `times` are locals: the
    // listener must be removed before they go.
    s_Draw.AddListener(listener, ProfilerMarker::kGpuSamples);
    GpuTimestamps::Create(device);
    device.SetRenderTargets(targets);
    for (int frame = 0; frame < 6; ++frame)
    {
        device.BeginProfileEvent(&s_Draw, 0); // before there is an encoder that could take down the time
        device.EnsureRenderEncoder();
        device.EndProfileEvent(&s_Draw);
        device.EndRenderEncoding();
        device.BeginProfileEvent(&s_Draw, 0); // without any
        device.EndProfileEvent(&s_Draw);
        device.ProcessTimestampFrame();
        device.FinishRendering();
    }
    GpuTimestamps::Destroy(device);
    s_Draw.RemoveListener(listener, ProfilerMarker::kGpuSamples);
    // Stops the test here if the number is wrong, since the loop reads times[i + 1] and would run
    // past the end of an odd list.
    ASSERT_EQ(times.size(), 6U); // frames are told of three frames later, and the first one wakes the device
    // The difference is unsigned: if the second time were earlier, it would wrap to a huge number
    // and fail as well.
    for (size_t i = 0; i < times.size(); i += 2)
        EXPECT_LT(times[i + 1] - times[i], 1000000000U);
}

TEST_F(MetalCommandsAppleTest, FewerPixelsAreDrawnWhereNobodyLooks)
{
    // Configures one level with the same centre for both views and returns the rates as a copy,
    // since the next call may replace the parameters.
    const auto getRates = [&](float level, float x, float y)
    {
        const FoveatedRenderingConfiguration configuration = {level, {{x, y}, {x, y}}, 1000, 100};
        device.SetFoveatedRenderingMode(1);
        device.ConfigureFoveatedRendering(&configuration);
        const auto* const data = static_cast<float*>(context.GetRasterizationRateParameters()->GetContents());
        EXPECT_EQ(data[0], configuration.physicalWidth);
        EXPECT_EQ(data[3], 100);
        // The numbers of zones, then the rates from left to right and from above
        return std::vector<float>(data + 6, data + 6 + int(data[4]) + int(data[5]));
    };
    EXPECT_THAT(getRates(0, 0.5F, 0.5F), ElementsAre(1, 1));
    // Three zones each way. The centre 0.5 * 3 = 1.5 lies in the middle zone, and a centre of 1 at
    // the far edge falls to the last, so that one gets the full rate.
    EXPECT_THAT(getRates(0.2F, 0.5F, 1), ElementsAre(0.5, 1, 0.5, 0.5, 0.5, 1));
    // Five zones each way: 0.3 * 5 = 1.5 puts the full rate in the second zone from the left, and
    // 0.5 * 5 = 2.5 in the third from above.
    EXPECT_THAT(getRates(0.4F, 0.3F, 0.5F), ElementsAre(0.5, 1, 0.5, 0.25, 0.25, 0.25, 0.5, 1, 0.5, 0.25));
    EXPECT_THAT(getRates(1, 0.5F, 0),
                ElementsAre(0.125, 0.25, 0.5, 1, 0.5, 0.25, 0.125, 1, 0.5, 0.5, 0.25, 0.25, 0.125, 0.125));
    // Values that are no numbers or lie outside the range must still give usable counts, here six
    // rates in all. Only the count is checked.
    EXPECT_EQ(getRates(NAN, NAN, -5).size(), 6U);
    // A new frame drops the parameters, so they have to be configured again in each frame that
    // wants them.
    device.BeginFrame();
    EXPECT_EQ(context.GetRasterizationRateParameters(), nullptr);
}
