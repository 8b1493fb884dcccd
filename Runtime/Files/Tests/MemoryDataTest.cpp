/*
 * Checks the in-memory byte stores, first as blocks and as one buffer, then as a pipe between a
 * writing and a reading thread. A full pipe that may not grow holds the writer back until the
 * reader releases what it has read, and FinishWriting tells the reader that the end has come.
 * Switching blocking off makes both sides return with what they have.
 */
#include "Runtime/Files/MemoryPipeData.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <thread>

TEST(MemoryDataTest, BytesAreLockedInOnePiece)
{
    // The write at 20000 leaves a gap before it, which must read as zeros.
    std::string text(20001, '\0');
    text.back() = 'x';
    dynamic_array<uint8_t> buffer(5, 'b');
    MemoryData* const all[] = {new MemoryBlockData, new MemoryBufferData(std::move(buffer))};
    for (MemoryData* data : all)
    {
        EXPECT_EQ(data->Write(20000, 1, "x"), 1u); // the bytes were taken over, and may grow
        if (data == all[1])
            text.replace(0, 5, "bbbbb");
        for (int i = 0; i < 2; ++i)
        {
            uint8_t* bytes = data->Lock();
            EXPECT_TRUE(std::equal(text.begin(), text.end(), bytes));
            data->Unlock(bytes);
        }
        data->SetLength(0);
        EXPECT_FALSE(data->Lock());
        data->Unlock(nullptr);
        data->Release();
    }
}

TEST(MemoryPipeDataTest, AReaderGetsWhatAWriterWrites)
{
    std::mt19937 random(5);
    // The 100 spare bytes keep the requested size above zero after the last byte has arrived, so a
    // count of 0 can mean just the end of the pipe.
    std::string sent(1'000'000, '\0'), received(sent.size() + 100, '\0');
    std::generate(sent.begin(), sent.end(), [&] { return char(random()); });

    auto* pipe = new MemoryPipeData;
    pipe->SetAllowGrowth(false);
    std::thread writer(
        [&]
        {
            std::mt19937 random(6);
            for (size_t position = 0; position < sent.size();)
                position += pipe->Write(0, std::min<size_t>(random() % 70000, sent.size() - position), &sent[position]);
            pipe->FinishWriting();
        });
    uint64_t position = 0;
    for (uint64_t count = 1; count > 0; position += count)
    {
        count = pipe->Read(position, std::min<size_t>(1 + random() % 70000, received.size() - position),
                           &received[position]);
        // Without growth the pipe has room for a few blocks, so the writer would wait forever if
        // nothing were released.
        pipe->ReleaseUpTo(position + count);
    }
    writer.join();
    received.resize(position);
    EXPECT_EQ(received, sent);
    EXPECT_EQ(pipe->GetLength(), sent.size());
    char old;
    EXPECT_EQ(pipe->Read(0, 1, &old), 0u);
    pipe->Release();
}

TEST(MemoryPipeDataTest, NobodyWaitsWhenWaitingIsOff)
{
    auto* pipe = new MemoryPipeData;
    pipe->SetAllowGrowth(false);
    const std::string bytes(5 * MemoryPipeData::kBlockSize, 'a');
    uint64_t written = 0;
    std::thread writer([&] { written = pipe->Write(0, bytes.size(), bytes.data()); });
    pipe->SetBlocking(false);
    writer.join();
    // Four of the five blocks fit; the rest is given up whether blocking goes off before or during
    // the write.
    EXPECT_EQ(written, 4 * MemoryPipeData::kBlockSize);
    std::string buffer(bytes.size(), '\0');
    EXPECT_EQ(pipe->Read(1, buffer.size(), buffer.data()), written - 1);
    pipe->Release();
}
