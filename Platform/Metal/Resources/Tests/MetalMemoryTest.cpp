/*
 * Checks which memory buffers, scratch blocks and heaps hand out, and that the CPU and the GPU
 * each see the right bytes in it. Buffers hold short texts, so an expected result can be read
 * letter by letter. CopyLater records a GPU copy without committing it, which shows what a command
 * sees when the buffer is written after it. The tests run for an Apple and for a discrete card, as
 * memory lies elsewhere on each.
 */
#include "Platform/Metal/Resources/GfxBufferMetal.h"
#include "Platform/Metal/Resources/MetalHeapManager.h"
#include "Platform/Metal/Resources/ScratchBufferAllocator.h"
#include "Tests/Support/MetalDevice.h"

#include <cstring>
#include <set>

namespace
{
class MetalMemoryTest : public testing::TestWithParam<bool>
{
protected:
    // Ids count up from 1 in the order of the calls, and the labels that CountersOutlastWrites
    // expects depend on this. The size is that of the contents, which are written at once.
    GfxBufferMetal& MakeBuffer(GfxBufferMode mode, uint32_t target, const std::string& contents)
    {
        m_Buffers.push_back(m_Metal.device.CreateBuffer({.size = contents.size(),
                                                         .stride = 4,
                                                         .target = target,
                                                         .mode = mode,
                                                         .id = GfxBufferID(m_Buffers.size() + 1)}));
        m_Metal.device.UpdateBuffer(m_Buffers.back(), contents.data(), 0);
        return static_cast<GfxBufferMetal&>(*m_Buffers.back());
    }
    // Runs before the members are destroyed, so the device is still there to delete its buffers.
    ~MetalMemoryTest() override
    {
        for (GfxBuffer* buffer : m_Buffers)
            m_Metal.device.DeleteBuffer(buffer);
    }
    static std::string Read(GfxBufferMetal& buffer)
    {
        // Bytes that Read leaves out show up as question marks.
        std::string contents(buffer.GetDesc().size, '?');
        buffer.Read(contents.data(), contents.size(), 0);
        return contents;
    }
    /// By commands that are given now.
    Gpu::Ref<Gpu::Buffer> CopyLater(GfxBufferMetal& buffer)
    {
        const MetalBufferSlice slice = buffer.GetSlice();
        // Its contents mean nothing until the commands are committed and completed.
        const Gpu::Ref<Gpu::Buffer> copy = NewMetalBuffer(nullptr, slice.length, Gpu::kStorageModeManaged);
        m_Metal.device.GetContext().GetBlitEncoder()->Copy(slice.buffer, slice.offset, copy, 0, slice.length);
        // The copy is in managed memory, where the CPU sees what the GPU wrote only after this.
        m_Metal.device.GetContext().GetBlitEncoder()->Synchronize(copy);
        return copy;
    }

    // Has to stay above m_Metal, whose initializer reads it.
    const bool m_IsApple = GetParam();
    MetalDevice m_Metal{m_IsApple ? Host::Gpu::DescribeAppleDevice() : Host::Gpu::DescribeDiscreteDevice()};
    std::vector<GfxBuffer*> m_Buffers;
};

std::string GetString(const Gpu::Ref<Gpu::Buffer>& buffer)
{
    // Takes the length from the buffer, as no zero ends the text.
    return {static_cast<const char*>(buffer->GetContents()), buffer->GetLength()};
}

constexpr struct
{
    GfxBufferMode mode;
    uint32_t target;
} kKinds[] = {
    {kGfxBufferModeImmutable, kGfxBufferVertex},
    {kGfxBufferModeDiscard, kGfxBufferVertex},
    {kGfxBufferModeImmutable, kGfxBufferStructured},
    {kGfxBufferModeDiscard, kGfxBufferStructured},
};

/// Where memory lies depends on the card.
INSTANTIATE_TEST_SUITE_P(Cards, MetalMemoryTest, testing::Bool(),
                         [](const auto& test) { return test.param ? "Apple" : "Discrete"; });
} // namespace

/// Whatever memory a buffer has, commands see it as it was when they were given.
TEST_P(MetalMemoryTest, WritesDontReachEarlierCommands)
{
    // The first copy is recorded before any write, the second after ABCD at 4 and E at 8. The z at
    // 15 comes after both, so neither may show it.
    for (const auto& [mode, target] : kKinds)
    {
        GfxBufferMetal& buffer = MakeBuffer(mode, target, "0123456789abcdef");
        const Gpu::Ref<Gpu::Buffer> first = CopyLater(buffer);
        buffer.Write("ABCD", 4, 4);
        buffer.Write("E", 1, 8);
        const Gpu::Ref<Gpu::Buffer> second = CopyLater(buffer);
        m_Metal.device.IncrementCommandSequence();
        buffer.Write("z", 1, 15);
        // The CPU sees its own writes at once, although nothing has been committed yet.
        EXPECT_EQ(Read(buffer), "0123ABCDE9abcdez");
        // The copies run by now at the latest, after all the writes. They still have to find the
        // bytes from the time when they were recorded.
        m_Metal.device.GetContext().Commit(MetalWait::Completed);
        EXPECT_EQ(GetString(first), "0123456789abcdef");
        EXPECT_EQ(GetString(second), "0123ABCDE9abcdef");
    }
}

/// So that a buffer for geometry that is drawn at once needs no copies.
TEST_P(MetalMemoryTest, AppendedBytesStayInTheSameMemory)
{
    GfxBufferMetal& buffer = MakeBuffer(kGfxBufferModeAppend, kGfxBufferVertex, "........");
    buffer.Write("ab", 2, 0);
    // Taken after the write at 0, which goes over bytes that MakeBuffer has already written and
    // may itself change the memory.
    const Gpu::Ref<Gpu::Buffer> memory = buffer.GetSlice().buffer;
    buffer.Write("cd", 2, 2);
    m_Metal.device.IncrementCommandSequence();
    buffer.Write("ef", 2, 4);
    EXPECT_EQ(Read(buffer), "abcdef..");
    EXPECT_EQ(buffer.GetSlice().buffer, memory);
    // Bytes 0 and 1 were written before, so this is no longer appending, and the buffer has to
    // move.
    buffer.Write("xy", 2, 0);
    EXPECT_NE(buffer.GetSlice().buffer, memory) << "someone may still read there";
}

TEST_P(MetalMemoryTest, FramesUseTheMemoryOfOldOnes)
{
    GfxBufferMetal& buffer = MakeBuffer(kGfxBufferModeDiscard, kGfxBufferVertex, "01234567");
    std::set<const Gpu::Buffer*> memory;
    for (int frame = 0; frame < 20; ++frame)
    {
        buffer.Write("abcdefgh", 8, 0);
        memory.insert(buffer.GetSlice().buffer);
        // Read before the frame is finished. Versions up to this number are then released as if
        // the GPU were done with them, which lets later frames take their memory.
        const CommandSequence step = m_Metal.device.GetCommandSequence();
        m_Metal.device.PollCompletedFrames();
        m_Metal.device.FinishRendering();
        FrameVersionedList::ReleaseCompletedFrames(step.value);
    }
    // Twenty full writes have to get along with four pieces of memory.
    EXPECT_LE(memory.size(), 4U);
}

TEST_P(MetalMemoryTest, WritesKeepWhatTheGpuHasWritten)
{
    for (const auto& [mode, target] : kKinds)
    {
        GfxBufferMetal& source = MakeBuffer(kGfxBufferModeImmutable, kGfxBufferVertex, "GPUGPUGP");
        GfxBufferMetal& buffer = MakeBuffer(mode, target, "01234567");
        // From here on the GPU has the newest bytes. Writes that started from the CPU's older ones
        // would give 01ab456c.
        source.CopyTo(buffer);
        buffer.Write("ab", 2, 2);
        buffer.Write("c", 1, 7);
        EXPECT_EQ(Read(buffer), "GPabPUGc");
    }
}

TEST_P(MetalMemoryTest, NothingLeavesABuffer)
{
    GfxBufferMetal& small = MakeBuffer(kGfxBufferModeDiscard, kGfxBufferVertex, "0123");
    GfxBufferMetal& large = MakeBuffer(kGfxBufferModeDiscard, kGfxBufferAppend, "01234567");
    large.CopyTo(small);
    // A counter is 4 bytes, and from offset 1 it would end at 5, past the 4 bytes of the buffer.
    large.CopyCounterTo(small, 1);
    // 2 + 3 ends one byte too far, and an offset of 5 is outside even for no bytes at all.
    EXPECT_EQ(small.BeginWrite(2, 3), nullptr);
    EXPECT_EQ(small.BeginWrite(5, 0), nullptr);
    small.EndWrite(4);
    EXPECT_EQ(Read(small), "0123");
    std::string contents = "......";
    // Two bytes are left from offset 2. They are read, and the rest of the target stays as it was.
    small.Read(contents.data(), contents.size(), 2);
    EXPECT_EQ(contents, "23....");
}

TEST_P(MetalMemoryTest, CountersOutlastWrites)
{
    GfxBufferMetal& buffer = MakeBuffer(kGfxBufferModeImmutable, kGfxBufferCounter, "01234567");
    GfxBufferMetal& result = MakeBuffer(kGfxBufferModeImmutable, kGfxBufferStructured, "01234567");
    // In memory, lowest byte first, these are the letters abcd.
    buffer.SetCounterValue(0x64636261);
    // The write may give the buffer other memory, and the counter has to keep its value.
    buffer.Write("x", 1, 0);
    buffer.CopyCounterTo(result, 4);
    EXPECT_EQ(Read(result), "0123abcd");
    EXPECT_EQ(result.GetSlice().buffer->label, "Compute_2");
    EXPECT_EQ(buffer.GetCounter()->label, "Compute_1/Counter");
}

TEST_P(MetalMemoryTest, OtherThreadsWriteInPlace)
{
    GfxBufferMetal& buffer = MakeBuffer(kGfxBufferModeInPlace, kGfxBufferStructured, "01234567");
    const Gpu::Buffer* const memory = buffer.GetSlice().buffer;
    void* const target = m_Metal.device.BeginBufferWriteThreadable(&buffer, 2, 4);
    ASSERT_NE(target, nullptr);
    memcpy(target, "abcd", 4);
    EXPECT_TRUE(m_Metal.device.EndBufferWriteThreadable(&buffer, 4));
    // Only the length is compared, as the copy hasn't been committed and has no contents yet.
    EXPECT_EQ(GetString(CopyLater(buffer)).size(), 8U);
    EXPECT_EQ(buffer.GetSlice().buffer, memory);
    EXPECT_EQ(Read(buffer), "01abcd67");
    GfxBufferMetal& other = MakeBuffer(kGfxBufferModeDiscard, kGfxBufferVertex, "0123");
    // Other threads get a pointer just for buffers that are written in place; a discarding one
    // gives null.
    EXPECT_EQ(m_Metal.device.BeginBufferWriteThreadable(&other, 0, 4), nullptr);
}

TEST_P(MetalMemoryTest, ScratchComesFromBlocksOfOneFrame)
{
    constexpr uint64_t kMiB = 1 << 20;
    ScratchBufferAllocator scratch({0, 4 * kMiB, 64, 4, Gpu::kStorageModeManaged});
    // 1000 bytes are rounded up to the next multiple of 256, so the second slice begins at 1024 in
    // the same block.
    const MetalBufferSlice first = scratch.AllocateScratch(1000, 256);
    const MetalBufferSlice second = scratch.AllocateScratch(10, 256);
    EXPECT_EQ(first.buffer, second.buffer);
    EXPECT_EQ(second.offset, 1024U);
    EXPECT_EQ(first.buffer->label, "ScratchBuffer0_0");
    // More than a block holds is rounded up to whole blocks of 4 MiB, here two. The next request
    // shows that very large ones get their exact size: 130 isn't a multiple of 4.
    EXPECT_EQ(scratch.AllocateScratch(5 * kMiB, 0).buffer->GetLength(), 8 * kMiB);
    EXPECT_EQ(scratch.AllocateScratch(130 * kMiB, 0).buffer->GetLength(), 130 * kMiB);
}

TEST_P(MetalMemoryTest, SmallResourcesShareHeaps)
{
    constexpr uint64_t kMiB = 1 << 20;
    MetalHeapManager heaps;
    // Private memory for each call; only the size differs.
    const auto allocate = [&heaps](uint64_t size)
    { return heaps.AllocateHeapBuffer(size, Gpu::kStorageModePrivate, false); };
    Gpu::Ref<Gpu::Buffer> a = allocate(10 << 10);
    Gpu::Ref<Gpu::Buffer> b = allocate(10 << 10);
    EXPECT_EQ(a->GetHeap(), b->GetHeap());
    EXPECT_EQ(a->GetHeap()->GetSize(), kMiB);
    const Gpu::Ref<Gpu::Buffer> larger = allocate(kMiB / 2);
    EXPECT_EQ(allocate(kMiB / 5)->GetHeap(), larger->GetHeap()) << "it has more room";
    // Managed memory gets no place in a heap, so callers have to expect null.
    EXPECT_EQ(heaps.AllocateHeapBuffer(16, Gpu::kStorageModeManaged, false), nullptr);

    // One of its own goes as soon as it is empty, others are kept for a while.
    Gpu::Ref<Gpu::Buffer> huge = allocate(200 * kMiB);
    // Holding the heap keeps its address from being given to a new one, so the comparison at the
    // end can't be fooled.
    const Gpu::Ref<Gpu::Heap> hugeHeap = huge->GetHeap();
    EXPECT_EQ(hugeHeap->GetSize(), 200 * kMiB);
    huge = nullptr;
    const Gpu::Ref<Gpu::Heap> smallHeap = a->GetHeap();
    // Empties the small heap, but smallHeap still names it for the comparison after the
    // collection.
    a = b = nullptr;
    heaps.CollectUnusedHeaps(false);
    EXPECT_EQ(allocate(10 << 10)->GetHeap(), smallHeap);
    EXPECT_NE(allocate(200 * kMiB)->GetHeap(), hugeHeap);
}
