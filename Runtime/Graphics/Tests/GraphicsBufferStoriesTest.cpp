#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackData.h"
#include "Tests/Support/DeviceConnection.h"
#include "Tests/Support/OffscreenDevice.h"
#include "Tests/Support/ToldStory.h"

#include <cstring>
#include <list>

// Random stories of buffers that scripts fill, copy, read back and destroy, beside the bytes that each should hold.

namespace
{
struct TestedBuffer
{
    SharedObjectRef<GraphicsBuffer> buffer;
    std::string bytes; ///< empty without a buffer

    void Make(uint32_t count, uint32_t target, GfxBufferMode mode)
    {
        constexpr uint32_t kStride = 4;
        Destroy();
        auto* const created = NewWithLabel<GraphicsBuffer>(kMemUtility, count, kStride, target, mode);
        buffer = SharedObjectRef<GraphicsBuffer>(created);
        created->Release();
        bytes.assign(count * kStride, 'x');
        buffer->SetData(bytes.data(), bytes.size(), 0);
    }
    /// Those written in place change at once, also for what the device has yet to do.
    void WaitForDevice() const
    {
        if (buffer->GetMode() == kGfxBufferModeInPlace)
            GetGfxDevice()->FinishRendering();
    }
    /// As scripts do, whoever else still has it.
    void Destroy()
    {
        if (buffer)
            buffer->ReleaseDeviceBuffer();
        bytes.clear();
    }
};

/// A part in whole elements.
struct Part
{
    Part(ToldStory& story, const std::string& bytes)
        : offset(size_t(story.Pick(int(bytes.size() / 4))) * 4)
        , size(size_t(1 + story.Pick(int((bytes.size() - offset) / 4))) * 4)
    {
    }
    const size_t offset, size;
};

/// Asked for now, looked at later.
struct Awaited
{
    Awaited(const TestedBuffer& tested, const Part& part)
        : expected(tested.bytes.substr(part.offset, part.size)), seen(part.size, '?')
    {
        data.Init(part.size, kMemTempJobAlloc, seen.data());
        data.RequestBuffer(tested.buffer->GetBufferID(), tested.bytes.size(), part.size, part.offset);
    }
    const std::string expected;
    std::string seen;
    AsyncGPUReadbackData data;
};

struct BufferWorld
{
    static constexpr int kCount = 3;
    TestedBuffer buffers[kCount];
    std::list<Awaited> awaited;
    std::string fault;

    ~BufferWorld()
    {
        awaited.clear();
        for (TestedBuffer& tested : buffers)
            tested.Destroy();
    }
    void Expect(const char* what, const std::string& seen, const std::string& expected)
    {
        if (seen != expected)
            fault += std::string(what) + ": " + seen.substr(0, 100) + ", not " + expected.substr(0, 100) + "\n";
    }
};

void (*const kChanges[])(BufferWorld& world, TestedBuffer& tested, ToldStory& story) = {
    [](BufferWorld&, TestedBuffer& tested, ToldStory& story)
    {
        constexpr uint32_t kCopied = kGfxBufferSurface | kGfxBufferCopyTarget;
        const uint32_t target = kCopied | story.Pick({kGfxBufferVertex, kGfxBufferIndex, kGfxBufferStructured,
                                                      kGfxBufferRaw, kGfxBufferConstant});
        const int count = story.Pick({4, 16, 16, 5000});
        const bool isInPlace = story.Toss();
        story.Tell("a new one with %d elements, target %u%s", count, target, isInPlace ? ", in place" : "");
        tested.Make(uint32_t(count), target, isInPlace ? kGfxBufferModeInPlace : kGfxBufferModeImmutable);
    },
    [](BufferWorld&, TestedBuffer& tested, ToldStory& story)
    {
        const Part part(story, tested.bytes);
        const std::string letters(part.size, char('a' + story.Pick(26)));
        story.Tell("set %zu bytes from %zu", part.size, part.offset);
        tested.WaitForDevice();
        tested.buffer->SetData(letters.data(), part.size, part.offset);
        tested.bytes.replace(part.offset, part.size, letters);
    },
    [](BufferWorld&, TestedBuffer& tested, ToldStory& story)
    {
        const Part part(story, tested.bytes);
        const std::string letters(part.size, char('A' + story.Pick(26)));
        if (tested.buffer->GetMode() != kGfxBufferModeInPlace)
            return;
        story.Tell("write %zu bytes from %zu", part.size, part.offset);
        tested.WaitForDevice();
        void* const place = tested.buffer->BeginWrite(part.offset, part.size);
        if (!place)
            return;
        memcpy(place, letters.data(), part.size);
        tested.buffer->EndWrite(part.size);
        tested.bytes.replace(part.offset, part.size, letters);
    },
    [](BufferWorld& world, TestedBuffer& tested, ToldStory& story)
    {
        TestedBuffer& other = world.buffers[story.Pick(BufferWorld::kCount)];
        if (&other == &tested || other.bytes.size() != tested.bytes.size())
            return;
        story.Tell("copy it to %d", int(&other - world.buffers));
        GetGfxDevice()->CopyBuffer(tested.buffer->GetBufferID(), other.buffer->GetBufferID());
        other.bytes = tested.bytes;
    },
    [](BufferWorld& world, TestedBuffer& tested, ToldStory& story)
    {
        const Part part(story, tested.bytes);
        story.Tell("get %zu bytes from %zu", part.size, part.offset);
        std::string seen(part.size, '?');
        tested.buffer->GetData(seen.data(), part.size, part.offset);
        world.Expect("got", seen, tested.bytes.substr(part.offset, part.size));
    },
    [](BufferWorld& world, TestedBuffer& tested, ToldStory& story)
    {
        const Part part(story, tested.bytes);
        story.Tell("look later at %zu bytes from %zu", part.size, part.offset);
        world.awaited.emplace_back(tested, part);
    },
    [](BufferWorld&, TestedBuffer& tested, ToldStory& story)
    {
        story.Tell("destroy it");
        tested.Destroy();
    },
    [](BufferWorld&, TestedBuffer&, ToldStory& story)
    {
        story.Tell("next frame");
        GetGfxDevice()->EndFrame();
        GetGfxDevice()->BeginFrame();
    },
};

struct GraphicsBufferStoriesTest : OffscreenCompute, OnAllDevices
{
};
} // namespace

TEST_P(GraphicsBufferStoriesTest, BuffersHoldWhatScriptsPutThere)
{
    GetGfxDevice()->BeginFrame();
    TellStories({.count = 150, .length = 25},
                [](ToldStory& story) -> std::string
                {
                    BufferWorld world;
                    while (story.NextStep())
                    {
                        TestedBuffer& tested = world.buffers[story.Pick(BufferWorld::kCount)];
                        if (tested.bytes.empty())
                            tested.Make(16, kGfxBufferVertex, kGfxBufferModeImmutable);
                        story.Tell("buffer %d:", int(&tested - world.buffers));
                        story.Pick(kChanges)(world, tested, story);
                    }
                    for (TestedBuffer& tested : world.buffers)
                    {
                        std::string seen(tested.bytes.size(), '?');
                        if (!seen.empty())
                            tested.buffer->GetData(seen.data(), seen.size(), 0);
                        world.Expect("in the end", seen, tested.bytes);
                    }
                    for (Awaited& later : world.awaited)
                    {
                        later.data.Update(true);
                        world.Expect("later", later.seen, later.expected);
                    }
                    return world.fault;
                });
    GetGfxDevice()->EndFrame();
}
INSTANTIATE_ON_ALL_DEVICES(GraphicsBufferStoriesTest);
