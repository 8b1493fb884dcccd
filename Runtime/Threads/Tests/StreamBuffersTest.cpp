/*
 * Sends known data through the stream and message buffers and counts what comes out wrong. For the
 * streams, writer and reader draw the same random numbers, so each side knows the type, value and
 * size of the next item. They run with a thread on each side, and also written in full before they
 * are read. The message tests check the limits of the room, then let three producers compete for a
 * small ring.
 */
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Threads/MessageRingBuffer.h"
#include "Runtime/Threads/ThreadedBlockAllocatingBuffer.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>

#include <atomic>
#include <numeric>
#include <random>
#include <thread>
#include <vector>

namespace
{
/// Sends random items through the stream. Both sides know them by the seed.
class RandomItems
{
public:
    explicit RandomItems(ThreadedStreamBuffer& stream) : m_Stream(stream) {}

    void Write()
    {
        // The reader draws from the same seed in the same order: value, kind, choice to submit.
        // One draw more or less on either side puts all later items out of step.
        std::mt19937 random(1);
        for (int i = 0; i < kCount; ++i)
        {
            const uint32_t value = random();
            switch (random() % 4)
            {
            case 0:
                m_Stream.WriteValue(value);
                break;
            case 1:
                m_Stream.WriteValue(uint64_t(value) << 32);
                break;
            case 2:
                m_Stream.WriteValue(uint8_t(value));
                break;
            case 3:
                // % and * bind before <<, so the third argument is 4 for even values and 16 for
                // odd ones. The length is 0 to 99, which can exceed a whole ring of 64 bytes.
                m_Stream.WriteStreamingData(Fill(value), value % kLargest, 4 << value % 2 * 2, 16);
                break;
            }
            if (const int choice = random() % 6; choice == 0)
                m_Stream.SubmitWrite();
            else if (choice == 1)
                m_Stream.OfferWrite();
        }
        // Gives out what was written since the last submission, or the reader could wait for it
        // for ever.
        m_Stream.SubmitWrite();
    }

    void Read()
    {
        std::mt19937 random(1);
        int wrong = 0;
        std::vector<uint8_t> data(kLargest);
        for (int i = 0; i < kCount; ++i)
        {
            const uint32_t value = random();
            switch (random() % 4)
            {
            case 0:
                wrong += m_Stream.ReadValue<uint32_t>() != value;
                break;
            case 1:
                wrong += m_Stream.ReadValue<uint64_t>() != uint64_t(value) << 32;
                break;
            case 2:
                wrong += m_Stream.ReadValue<uint8_t>() != uint8_t(value);
                break;
            case 3:
                m_Stream.ReadStreamingData(data.data(), value % kLargest, 4 << value % 2 * 2, 16);
                wrong += memcmp(data.data(), Fill(value), value % kLargest) != 0;
                break;
            }
            random(); // the writer's choice to submit
            m_Stream.ReleaseRead();
        }
        EXPECT_EQ(wrong, 0);
        EXPECT_FALSE(m_Stream.HasData());
    }

private:
    static constexpr int kCount = 20000;
    static constexpr uint32_t kLargest = 100;

    // Bytes that count up from the lowest byte of the value and wrap: 254 gives 254, 255, 0, 1.
    // Each thread has its own array, since writer and reader fill it at the same time; the next
    // call overwrites it.
    static const uint8_t* Fill(uint32_t value)
    {
        static thread_local uint8_t t_Data[kLargest];
        std::iota(t_Data, t_Data + kLargest, uint8_t(value));
        return t_Data;
    }

    ThreadedStreamBuffer& m_Stream;
};

void* AllocateBlock(uint32_t size)
{
    return AllocateWithLabel(size, 16, kMemTest);
}
void FreeBlock(void* block, uint32_t)
{
    FreeWithLabel(block, kMemTest);
}
} // namespace

// A tiny ring and no patience: both sides sleep all the time, and must wake each other.
TEST(ThreadedStreamBuffer, CarriesEverythingInOrder)
{
    for (const uint32_t spins : {0, 100})
    {
        ThreadedStreamBuffer ring(ThreadedStreamBuffer::kThreaded, 64, kMemTest);
        ThreadedBlockAllocatingBuffer blocks(kMemTest);
        blocks.Create(64, &AllocateBlock, &FreeBlock);
        blocks.SetReadOnly(false);
        for (ThreadedStreamBuffer* stream : std::initializer_list<ThreadedStreamBuffer*>{&ring, &blocks})
        {
            stream->SetSpinCount(spins);
            RandomItems items(*stream);
            std::thread writer([&] { items.Write(); });
            items.Read();
            writer.join();
        }
    }
}

TEST(ThreadedStreamBuffer, ReadersSleepAtOnceWhileTheWriterPauses)
{
    // Static, because the hooks capture nothing; hence the reset for a repeated run.
    static std::atomic<int> s_Looks;
    static std::atomic<bool> s_Sleeps;
    s_Looks = 0;
    s_Sleeps = false;
    ThreadedStreamBuffer stream(ThreadedStreamBuffer::kThreaded, 64, kMemTest);
    stream.SetPollHook([](ThreadedStreamBuffer&) { ++s_Looks; });
    stream.SetReaderWaitHook([](bool beginWait) { s_Sleeps = beginWait; });
    stream.WriteValue(1);
    stream.SubmitWriteBeforePause();
    std::thread reader(
        [&]
        {
            EXPECT_EQ(stream.ReadValue<int>(), 1);
            EXPECT_EQ(stream.ReadValue<int>(), 2);
        });
    // The reader has taken 1 and waits for the second value. Writing 2 any earlier could spare it
    // the sleep, and the looks must be counted before it wakes.
    while (!s_Sleeps)
        std::this_thread::yield();
    EXPECT_EQ(s_Looks, 1);
    stream.WriteValue(2);
    stream.SubmitWrite();
    reader.join();
}

TEST(ThreadedStreamBuffer, RecordsFirstAndReadsLater)
{
    ThreadedStreamBuffer stream(ThreadedStreamBuffer::kGrowable, 0, kMemTest);
    RandomItems items(stream);
    // All items are written before the first is read, on one thread, so the buffer must grow
    // instead of waiting for a reader.
    items.Write();
    items.Read();

    CapturedLog log;
    ThreadedBlockAllocatingBuffer blocks(kMemTest);
    blocks.Create(4096, &AllocateBlock, &FreeBlock);
    blocks.SetReadOnly(false);
    RandomItems moreItems(blocks);
    moreItems.Write();
    blocks.SetReadOnly(true);
    moreItems.Read();
    EXPECT_EQ(log.GetText(), "");
    blocks.WriteValue(1);
    EXPECT_EQ(log.GetText(), "Not allowed to write to a readonly ThreadedBlockAllocatingBuffer\n");
}

TEST(MessageRingBuffer, RefusesWhatDoesNotFit)
{
    MessageRingBuffer buffer;
    buffer.Initialize(64);
    // 57 to 60 bytes need 64 with the length, which the ring never hands out in full.
    for (const uint32_t length : {57U, 60U, 117U, 0xFFFFFFFFU})
        EXPECT_FALSE(buffer.Reserve(length)) << length;
    const MessageRingBuffer::Message largest = buffer.Reserve(56);
    EXPECT_TRUE(largest);
    // The 60 bytes in use leave 4, while 1 byte would take 8.
    EXPECT_FALSE(buffer.Reserve(1));
    EXPECT_EQ(buffer.PeekLength(), 0u);
}

TEST(MessageRingBuffer, KeepsMessagesWhole)
{
    constexpr int kProducers = 3, kMessages = 5000;
    MessageRingBuffer buffer;
    buffer.Initialize(64);
    std::vector<std::thread> producers;
    for (int producer = 0; producer < kProducers; ++producer)
        producers.emplace_back(
            [&, producer]
            {
                // Counts only committed messages, so a full ring means another try with the same
                // one. Their 1 to 23 bytes take 8 to 28 in the ring.
                for (int i = 0; i < kMessages;)
                {
                    // All bytes say who sent it; the length says which one it is.
                    const std::vector<uint8_t> bytes(1 + i % 23, uint8_t(producer));
                    if (const MessageRingBuffer::Message message = buffer.Reserve(uint32_t(bytes.size())))
                        buffer.Commit(message, bytes.data()), ++i;
                    else
                        std::this_thread::yield();
                }
            });

    int received[kProducers] = {}, wrong = 0;
    for (int i = 0; i < kProducers * kMessages;)
    {
        const uint32_t length = buffer.PeekLength();
        if (length == 0)
        {
            std::this_thread::yield();
            continue;
        }
        std::vector<uint8_t> bytes(length); // exactly: the address sanitizer sees a byte too many
        buffer.Read(bytes.data());
        // Message n of a producer, counted from 0, has 1 + n % 23 bytes. The count goes up in the
        // left half, which is evaluated even for a wrong message.
        wrong += int(length) != 1 + received[bytes[0]]++ % 23 || bytes != std::vector<uint8_t>(length, bytes[0]);
        ++i;
    }
    for (std::thread& producer : producers)
        producer.join();
    EXPECT_EQ(wrong, 0);
    // An empty ring returns before it touches the destination.
    EXPECT_FALSE(buffer.Read(nullptr));
}
