/*
 * Drives a device through command buffers and encoders and compares pixels, events, trace lines
 * and faults with what is expected. Targets come from MakeTarget, work goes through the queue of a
 * GpuMachine, and Read brings the pixels back through a shared buffer. Where a call is expected to
 * block, it runs in a thread of its own, and a short wait that times out shows that it is still
 * blocked. The last two tests leave the queue and look at a layer's drawables, at captures in
 * files and at the ticks of a display link.
 */
#include "Host/Gpu/CaptureManager.h"
#include "Host/Gpu/DisplayLink.h"
#include "Host/Gpu/Layer.h"
#include "Tests/Support/GpuMachine.h"
#include "Tests/Support/TemporaryFolder.h"

#include <cstring>
#include <fstream>
#include <future>
#include <gmock/gmock.h>

using namespace Host::Gpu;
using testing::Each;
using testing::ElementsAre;

// The descriptor is a copy, so the added usage doesn't reach the caller, who may go on changing
// his own for the next texture.
static Ref<Texture> MakeTarget(GpuMachine& machine, TextureDescriptor descriptor)
{
    descriptor.usage |= kTextureUsageRenderTarget;
    return machine.device->NewTexture(descriptor);
}

// Expects four bytes a pixel. The sides are halved without a lower bound of 1, so a level must
// still have at least one pixel each way: of a 4 by 4 texture that is level 2 at most. The shared
// buffer needs no Synchronize before its contents are read, but the blit must be done when
// machine.Blit returns.
static std::vector<uint32_t> Read(GpuMachine& machine, const Ref<Texture>& texture, uint32_t level = 0)
{
    const uint32_t width = texture->GetWidth() >> level;
    const uint32_t height = texture->GetHeight() >> level;
    const Ref<Buffer> buffer = machine.device->NewBuffer(width * height * 4, kStorageModeShared);
    machine.Blit(
        [&](BlitCommandEncoder& blit) {
            blit.Copy(texture, 0, level, {}, {width, height}, buffer, 0, width * 4, 0);
        });
    std::vector<uint32_t> pixels(width * height);
    memcpy(pixels.data(), buffer->GetContents(), pixels.size() * 4);
    return pixels;
}

TEST(GpuCommands, PassesClearStoreAndResolve)
{
    GpuMachine machine;
    // The second level is there for GenerateMipmaps at the end.
    const Ref<Texture> resolved = MakeTarget(machine, {.width = 4, .height = 4, .mipmapLevelCount = 2});
    TextureDescriptor descriptor = {.type = TextureType::Type2DMultisample, .width = 4, .height = 4, .sampleCount = 4};
    descriptor.resourceOptions = kStorageModePrivate;
    const Ref<Texture> samples = MakeTarget(machine, descriptor);
    descriptor.pixelFormat = PixelFormat::Depth32Float_Stencil8;
    const Ref<Texture> depth = MakeTarget(machine, descriptor);

    RenderPassDescriptor pass;
    pass.colorAttachments[0] = {{.texture = samples, .resolveTexture = resolved}, {1, 0, 0, 1}};
    pass.colorAttachments[0].loadAction = LoadAction::Clear;
    // Unknown leaves the choice to the encoder, which must name the action before the pass ends.
    // Both passes do so with SetColorStoreAction.
    pass.colorAttachments[0].storeAction = StoreAction::Unknown;
    pass.depthAttachment.texture = depth;
    pass.stencilAttachment.texture = depth;
    pass.stencilAttachment.loadAction = LoadAction::Clear;
    machine.Render(pass, [](RenderCommandEncoder& encoder)
                   { encoder.SetColorStoreAction(StoreAction::MultisampleResolve, 0); });
    // The lowest byte is red and the highest alpha, so this is opaque red. All four samples were
    // cleared alike, and their mean is the same colour.
    EXPECT_THAT(Read(machine, resolved), Each(0xff0000ff));

    // What wasn't stored is no longer red.
    pass.colorAttachments[0].loadAction = LoadAction::Load;
    // MultisampleResolve keeps only the resolved pixels, not the samples. This pass loads samples
    // that nobody stored, and the device shows that with magenta, 0xffff00ff, in place of the old
    // red.
    machine.Render(pass, [](RenderCommandEncoder& encoder)
                   { encoder.SetColorStoreAction(StoreAction::MultisampleResolve, 0); });
    EXPECT_THAT(Read(machine, resolved), Each(0xffff00ff));

    // Two black and two red pixels replace the lower right quarter, in rows of 8 bytes. On level 1
    // they become one pixel, whose red is 2 * 255 / 4 = 127.5, rounded up to 0x80. The other three
    // pixels of that level are means of magenta alone.
    const uint32_t checkers[] = {0xff000000, 0xff0000ff, 0xff0000ff, 0xff000000};
    resolved->ReplaceRegion({{2, 2, 0}, {2, 2}}, 0, 0, checkers, 8, 0);
    machine.Blit([&](BlitCommandEncoder& blit) { blit.GenerateMipmaps(resolved); });
    EXPECT_THAT(Read(machine, resolved, 1), ElementsAre(0xffff00ff, 0xffff00ff, 0xffff00ff, 0xff000080));
}

TEST(GpuCommands, CommandBuffersRunInTheirOrderAndTellOfIt)
{
    GpuMachine machine;
    std::vector<std::string> events;
    // The handlers keep a reference to the events, which must therefore outlive both command
    // buffers' work.
    const auto add = [&](const char* event) { return [&events, event] { events.push_back(event); }; };
    const Ref<CommandBuffer> first = machine.queue->NewCommandBuffer();
    const Ref<CommandBuffer> second = machine.queue->NewCommandBuffer();
    first->AddScheduledHandler(add("first scheduled"));
    first->AddCompletedHandler(add("first completed"));
    second->AddCompletedHandler(add("second completed"));
    // Enqueue reserves the first place. Though the second is committed earlier, it can't start
    // until the first has been committed and is done.
    first->Enqueue();
    second->Commit();
    first->Commit();
    // As the second runs last, waiting for it covers the first too, and the events can be read
    // without a lock.
    second->WaitUntilCompleted();
    EXPECT_THAT(events, ElementsAre("first scheduled", "first completed", "second completed"));
    EXPECT_LE(first->GetGpuEndTime(), second->GetGpuStartTime());

    // A queue for one command buffer waits until that is done.
    const Ref<CommandQueue> narrow = machine.device->NewCommandQueue(1);
    Ref<CommandBuffer> only = narrow->NewCommandBuffer();
    // The call blocks, so it needs another thread: here it would keep the Commit below from ever
    // being reached.
    std::future<Ref<CommandBuffer>> next = std::async(std::launch::async, [&] { return narrow->NewCommandBuffer(); });
    EXPECT_EQ(next.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    // The place becomes free when the work is done, not when the last reference goes: "only" still
    // holds its command buffer here.
    only->Commit();
    EXPECT_TRUE(next.get());
}

TEST(GpuCommands, ATraceHasALineForEachCall)
{
    GpuMachine machine;
    const Ref<Texture> texture = MakeTarget(machine, {.width = 4, .height = 4});
    // The trace names a texture by its label, so the label must be set before the pass is
    // described.
    texture->label = "Window";
    Trace trace;
    const Ref<CommandBuffer> commands = machine.queue->NewCommandBuffer();
    commands->PushDebugGroup("Frame");
    RenderPassDescriptor pass;
    pass.colorAttachments[0].texture = texture;
    pass.colorAttachments[0].loadAction = LoadAction::Clear;
    pass.colorAttachments[0].storeAction = StoreAction::Store;
    const Ref<ParallelRenderCommandEncoder> parallel = commands->NewParallelRenderCommandEncoder(pass);
    const Ref<RenderCommandEncoder> encoder = parallel->NewRenderCommandEncoder();
    // Set after the encoder was made, so the label is missing in the line for
    // NewRenderCommandEncoder and appears first in that for EndEncoding. The parallel encoder has
    // none, and its EndEncoding stands alone.
    encoder->label = "[R] Frame";
    encoder->SetViewport({0, 0, 4, 2.5});
    encoder->SetBuffer(Stage::Vertex, nullptr, 0, 3);
    encoder->EndEncoding();
    parallel->EndEncoding();
    commands->Commit();
    // The lines are taken before the wait: they are written as the calls are made, not as the card
    // runs them.
    EXPECT_THAT(trace.Take(),
                ElementsAre("1 PushDebugGroup Frame",
                            "1 NewParallelRenderCommandEncoder color0 Window Clear(0 0 0 1) Store",
                            "1 NewRenderCommandEncoder", "1 SetViewport 0 0 4 2.5", "1 SetBuffer Vertex null 0 3",
                            "1 EndEncoding [R] Frame", "1 EndEncoding", "1 Commit"));
    commands->WaitUntilCompleted();
    EXPECT_THAT(Read(machine, texture), Each(0xff000000));
}

TEST(GpuCommands, WrongUseIsRefusedAloud)
{
    GpuMachine machine;
    const Ref<Buffer> buffer = machine.device->NewBuffer("abcdefgh", 8, kStorageModeShared);
    const Ref<Texture> texture = machine.device->NewTexture({.width = 4, .height = 4});
    const Ref<Texture> target = MakeTarget(machine, {.width = 4, .height = 4});
    RenderPassDescriptor pass;
    pass.colorAttachments[0].texture = target;
    pass.colorAttachments[0].storeAction = StoreAction::Store;
    // Each entry must cause exactly one fault. The first copy would end at byte 1 + 8 = 9 of 8. In
    // the second, ~0ull + 1 wraps round to 0, so a check that merely adds offset and length would
    // let it pass. The last three ask for a texture without height, for a format that this card
    // lacks, and for a notice about a shared buffer, which has no second copy.
    const std::function<void()> mistakes[] = {
        [&] { machine.Blit([&](BlitCommandEncoder& blit) { blit.Copy(buffer, 0, buffer, 1, 8); }); },
        [&] { machine.Blit([&](BlitCommandEncoder& blit) { blit.Copy(buffer, ~0ull, buffer, 0, 1); }); },
        [&] {
            machine.Blit(
                [&](BlitCommandEncoder& blit) {
                    // The same trap in 32 bits: ~0u + 2 wraps round to 1, which would seem to lie
                    // within the width of 4.
                    blit.Copy(texture, 0, 0, {~0u, 0, 0}, {2, 1}, target, 0, 0, {});
                });
        },
        [&] { machine.Blit([&](BlitCommandEncoder& blit) { blit.Synchronize(buffer); }); },
        [&]
        {
            // No pipeline state was set before the draw.
            machine.Render(pass, [&](RenderCommandEncoder& encoder)
                           { encoder.DrawPrimitives(PrimitiveType::Triangle, 0, 3); });
        },
        [&] {
            // The rectangle ends at 1 + 4 = 5, beyond the target's width of 4.
            machine.Render(pass, [&](RenderCommandEncoder& encoder) { encoder.SetScissorRect({1, 0, 4, 4}); });
        },
        [&]
        {
            RenderPassDescriptor other = pass;
            other.colorAttachments[0].texture = texture; // nobody may draw into it
            machine.queue->NewCommandBuffer()->NewRenderCommandEncoder(other);
        },
        [&]
        {
            const Ref<CommandBuffer> commands = machine.queue->NewCommandBuffer();
            const Ref<BlitCommandEncoder> encoder = commands->NewBlitCommandEncoder();
            // A command buffer has one open encoder at a time; until that ends, a request for
            // another returns null.
            EXPECT_FALSE(commands->NewComputeCommandEncoder());
            encoder->EndEncoding();
        },
        [&]
        {
            const Ref<CommandBuffer> commands = machine.queue->NewCommandBuffer();
            commands->Commit();
            commands->AddCompletedHandler([] {});
        },
        [&] { machine.device->NewTexture({.width = 4, .height = 0}); },
        [&] { machine.device->NewTexture({.pixelFormat = PixelFormat::ASTC_4x4_LDR}); },
        [&] { buffer->DidModifyRange(0, 8); },
    };
    for (const auto& mistake : mistakes)
    {
        mistake();
        // Taking the faults also empties the list, so each round counts its own. The difference of
        // the pointers is the index of the mistake, for the message.
        EXPECT_EQ(machine.TakeFaults().size(), 1) << &mistake - mistakes;
    }
    // The refused copies must not have written even the part that would have fitted.
    EXPECT_EQ(std::string(static_cast<char*>(buffer->GetContents()), 8), "abcdefgh");
}

TEST(GpuLayer, ShowsDrawablesWhenTheirWorkIsDone)
{
    GpuMachine machine;
    Layer layer;
    // Without a device there is nothing to make textures with, and the result is null instead of a
    // wait.
    EXPECT_FALSE(layer.NextDrawable());
    layer.device = machine.device;
    layer.drawableSize = {3, 2};
    for (const bool isPresentedByHandler : {false, true})
    {
        SCOPED_TRACE(isPresentedByHandler);
        const Ref<Drawable> drawable = layer.NextDrawable();
        RenderPassDescriptor pass;
        pass.colorAttachments[0].texture = drawable->GetTexture();
        // Magenta in the first round and blue in the second, so that a picture left over from the
        // first can't pass for the second. The shown picture has blue in its lowest byte, unlike
        // the RGBA textures: blue is 0xff0000ff there.
        pass.colorAttachments[0].clearColor = {isPresentedByHandler ? 0.0 : 1.0, 0, 1, 1};
        pass.colorAttachments[0].loadAction = LoadAction::Clear;
        pass.colorAttachments[0].storeAction = StoreAction::Store;
        const Ref<CommandBuffer> commands = machine.queue->NewCommandBuffer();
        commands->NewRenderCommandEncoder(pass)->EndEncoding();
        // A scheduled handler runs before the work is done, so Present comes early here. The
        // picture must nevertheless be the finished one. The handler has its own reference to the
        // drawable.
        if (isPresentedByHandler)
            commands->AddScheduledHandler([drawable] { drawable->Present(); });
        else
            commands->PresentDrawable(drawable);
        commands->Commit();
        commands->WaitUntilCompleted();
        const Host::Picture picture = layer.GetShownPicture();
        EXPECT_EQ(picture.width, 3);
        EXPECT_THAT(picture.pixels, Each(isPresentedByHandler ? 0xff0000ff : 0xffff00ff));
    }
    // There are three. Whoever wants a fourth waits for one of them.
    Ref<Drawable> all[] = {layer.NextDrawable(), layer.NextDrawable(), layer.NextDrawable()};
    std::future<Ref<Drawable>> next = std::async(std::launch::async, [&] { return layer.NextDrawable(); });
    EXPECT_EQ(next.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    // Kept only to compare addresses, as the drawable that it came from is given up next.
    const Texture* texture = all[1]->GetTexture();
    // A drawable that goes without being presented gives its texture back, and the waiting thread
    // gets that very one.
    all[1] = {};
    EXPECT_EQ(next.get()->GetTexture(), texture);
}

TEST(GpuDevice, CapturesGoIntoAFileAndLinksTick)
{
    GpuMachine machine;
    const TemporaryFolder folder;
    const std::string path = folder.GetPath() + "/frame.gputrace";
    CaptureManager& manager = CaptureManager::GetShared();
    std::optional<Error> error;
    EXPECT_FALSE(manager.StartCapture({machine.device, CaptureDestination::DeveloperTools, ""}, error));
    EXPECT_TRUE(error);
    // The same error serves the next call, so the earlier failure must be gone from it.
    error.reset();
    EXPECT_TRUE(manager.StartCapture({machine.device, CaptureDestination::GpuTraceDocument, "file://" + path}, error));
    machine.queue->NewCommandBuffer()->Commit();
    // The file is read only after the capture has stopped.
    manager.StopCapture();
    std::string line;
    std::getline(std::ifstream(path), line);
    EXPECT_EQ(line, "1 Commit");

    std::promise<void> ticked;
    std::atomic<int> count = 0;
    // fetch_add returns the count before the tick, so the second tick, which sees 1, keeps the
    // promise. Later ticks must not, since setting a promise twice throws. The link is declared
    // last and so goes first, before the count and the promise that its ticks use.
    const auto link = DisplayLink::Start(0, [&] { count.fetch_add(1) == 1 ? ticked.set_value() : void(); });
    EXPECT_EQ(ticked.get_future().wait_for(std::chrono::seconds(10)), std::future_status::ready);
}
