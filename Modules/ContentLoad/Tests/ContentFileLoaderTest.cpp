/*
 * Writes serialized files made of text assets and loads them through ContentFileLoader, with block
 * readers of various sizes. The Load helper waits for the job, checks each text and returns the
 * lengths, so a test compares one list with another. Covered are objects larger than the blocks,
 * files replaced between loads, and damaged files.
 */
#include "Modules/ContentLoad/ContentFileLoader.h"
#include "GameData/SerializedFile.h"
#include "GameData/Text.h"
#include "Modules/ContentLoad/ContentFileRecord.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Mono/TextAsset.h"
#include "Runtime/Threads/Semaphore.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/LoadingSystem.h"

#include <gtest/gtest.h>

namespace
{
struct ContentFileLoaderTest : testing::Test, JobThreads, LoadingSystem
{
    /// The length of each text tells its place. They are what the file consists of, but for some bytes.
    static std::string FileWithTexts(const std::vector<size_t>& lengths)
    {
        GameData::SerializedFile file;
        // The letter follows from the length, so 100 gives 'w' (100 % 26 is 22). Text read from
        // the wrong place then shows even if its length is right.
        for (const size_t length : lengths)
            file.Add(GameData::TextAsset("", std::string(length, char('a' + length % 26))));
        return file.Bytes();
    }

    /// The lengths again, or nothing when the file is refused.
    static std::vector<size_t> Load(ContentBlockReader& blocks)
    {
        // The job uses the record, the request and the semaphore, all of them locals, so the wait
        // below has to come before this function returns.
        ContentFileRecord record;
        record.path = "file";
        ContentLoadRequest request(record);
        Semaphore finished;
        request.loader = std::make_unique<ContentFileLoader>(
            request, blocks, [](void* semaphore) { static_cast<Semaphore*>(semaphore)->Signal(); }, &finished);
        request.loader->Start();
        EXPECT_TRUE(finished.WaitForSignal(20000));
        EXPECT_TRUE(request.isRead);

        std::vector<size_t> lengths;
        for (Object* object : request.objects)
        {
            const core::string_ref text = static_cast<TextAsset*>(object)->GetScriptText();
            const size_t length = text.size();
            // A text with wrong letters becomes 999999, a length that no test asks for.
            if (request.success)
                lengths.push_back(text == core::string(length, char('a' + length % 26)) ? length : 999999);
            // The objects were never registered, so they are deleted here, also after a failed
            // load.
            DeleteUnregisteredObject(object);
        }
        return lengths;
    }
};
} // namespace

TEST_F(ContentFileLoaderTest, ReadsObjectsOfAnySizeInBlocksOfAnySize)
{
    const std::vector<size_t> lengths[] = {
        {},
        {1},
        {0, 100, 200, 3, 500, 70, 999, 1, 2, 64, 60, 52, 56, 48},
        {10, 5000, 20, 30000, 40}, // more than some have room for
    };
    for (const std::vector<size_t>& wanted : lengths)
    {
        folder.Write("file", FileWithTexts(wanted));
        // The smallest setup has a single block of 64 bytes. Even five of those hold just 320
        // bytes, so the text of 5000 characters has to pass through in pieces.
        for (const uint32_t blockSize : {64, 256, 4096, 65536})
            for (const uint32_t blockCount : {1, 2, 5})
            {
                ContentBlockReader blocks(blockCount, blockSize);
                for (int i = 0; i < 3; ++i) // a block that is not given back would be missed now
                    EXPECT_EQ(Load(blocks), wanted) << blockCount << " blocks of " << blockSize;
            }
    }
}

TEST_F(ContentFileLoaderTest, ReadsFilesAnewThatWereReplaced)
{
    // One reader serves both rounds, so anything it kept from the first file would show up in the
    // second.
    ContentBlockReader blocks(2, 256);
    for (const std::vector<size_t>& wanted : {std::vector<size_t>{10, 20}, {500, 7, 8}})
    {
        folder.Write("update", FileWithTexts(wanted));
        MoveFileReplacing("update", "file");
        EXPECT_EQ(Load(blocks), wanted);
    }
}

TEST_F(ContentFileLoaderTest, RefusesDamagedFiles)
{
    CapturedLog log;
    ContentBlockReader blocks(2, 256);
    // Nothing has been written yet, so this is the case of a missing file.
    EXPECT_TRUE(Load(blocks).empty());
    EXPECT_EQ(log.TakeText().substr(0, 30), "Could not find file file (/tmp");

    const std::string bytes = FileWithTexts({400, 10});
    // Cuts the file at every seventh byte up to 301 and then every 101 bytes. Each cut must yield
    // no objects and leave a message in the log.
    for (size_t length = 0; length < bytes.size(); length += length < 300 ? 7 : 101)
    {
        folder.Write("file", bytes.substr(0, length));
        EXPECT_TRUE(Load(blocks).empty()) << length;
        EXPECT_NE(log.TakeText(), "") << length;
    }
    // Flips the highest and lowest bit of one byte at a time. The result is left open, as some
    // changes may still load; Load itself checks that the job comes to an end.
    for (size_t i = 0; i < 48; ++i)
    {
        std::string damaged = bytes;
        damaged[i] ^= 0x81;
        folder.Write("file", damaged);
        Load(blocks);
    }
    // The undamaged file must still load with the same two blocks, which shows that the failed
    // loads gave them back.
    folder.Write("file", bytes);
    EXPECT_EQ(Load(blocks).size(), 2u);
}
