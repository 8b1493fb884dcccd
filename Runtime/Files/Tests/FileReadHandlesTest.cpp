/*
 * Checks asynchronous reads, by path and through open file handles, on small files. A request
 * returns a ReadHandle at once; the result lies in the record behind it and may be looked at when
 * its completed fence is done, which is what Wait is for. The buffers are locals of the tests, so
 * they have to outlive the reads. Files that were read by path are closed by name at the end of
 * several tests.
 */
#include "Runtime/Files/FileReadHandles.h"
#include "Runtime/Files/FileOperations.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/LoadingSystem.h"

#include <gtest/gtest.h>

#include <thread>

struct FileReadHandlesTest : testing::Test, JobThreads, LoadingSystem
{
    FileReadHandlesTest() { folder.Write("digits", "0123456789"); }

    static ReadStatus Wait(const ReadHandle& read)
    {
        WaitForFence(read.data->completed);
        return read.data->command.status;
    }

    CapturedLog log;
};

TEST_F(FileReadHandlesTest, ReadsByPath)
{
    char text[8] = {};
    // The first command reads "234". The second asks for five bytes from offset 8 of a ten-byte
    // file and gets "89", so the whole read counts as truncated, with 3 + 2 = 5 bytes.
    const ReadCommand commands[] = {{text, 2, 3}, {text + 3, 8, 5}};
    const ReadHandle read = FileReads::Read("digits", commands);
    EXPECT_EQ(Wait(read), kReadTruncated);
    EXPECT_STREQ(text, "23489");
    EXPECT_EQ(read.data->command.bytesRead, 5u);
    EXPECT_EQ(FileReads::GetBytesReadForCommand(read, 1), 2u);
    EXPECT_EQ(FileReads::GetBytesReadForCommand(read, 2), 0u);
    EXPECT_EQ(log.TakeText(), "Cannot get bytes read for read command at index 2. Only 2 read commands were "
                              "submitted.\n");
    FileReads::Release(read);
    FileReads::Release(read);
    EXPECT_FALSE(read.IsValid());

    // Both fields start at 7, so a result that was not filled in would show.
    FileInfoResult info = {7, 7};
    const ReadHandle question = FileReads::GetFileInfo("digits", &info);
    EXPECT_EQ(question.data, read.data) << "the record is used again";
    EXPECT_EQ(Wait(question), kReadComplete);
    EXPECT_EQ(info.fileSize, 10);
    EXPECT_EQ(info.fileState, 1u);
    FileReads::Release(question);
    WaitForFence(FileReads::CloseCachedFileAsync("digits", JobFence()));
}

TEST_F(FileReadHandlesTest, ReadsWhatWasSavedLast)
{
    for (const char saved : {'1', '2', '3'})
    {
        folder.Write("save.new", std::string(1, saved));
        // Another file takes the place of save in each round. A read that kept using the file
        // opened in the round before would return the previous digit.
        MoveFileReplacing("save.new", "save");
        char digit = 0;
        const ReadHandle read = FileReads::Read("save", {{ReadCommand{&digit, 0, 1}}});
        EXPECT_EQ(Wait(read), kReadComplete);
        EXPECT_EQ(digit, saved);
        FileReads::Release(read);
    }
    WaitForFence(FileReads::CloseCachedFileAsync("save", JobFence()));
}

TEST_F(FileReadHandlesTest, ReadsNothingForNegativeNumbers)
{
    char text[16] = {};
    for (const ReadCommand& command : {ReadCommand{text, 2, -1}, ReadCommand{text, -1, 1}})
    {
        const ReadHandle read = FileReads::Read("digits", {{command}});
        EXPECT_EQ(Wait(read), kReadFailed);
        EXPECT_EQ(read.data->command.bytesRead, 0u);
        EXPECT_STREQ(text, "");
        FileReads::Release(read);
    }
    WaitForFence(FileReads::CloseCachedFileAsync("digits", JobFence()));
}

TEST_F(FileReadHandlesTest, ReadsOpenFiles)
{
    char first[3] = {}, second[3] = {};
    // The command is handed over with size 0 and filled in before isKnown completes, so the read
    // may look at it only after that fence. It must stay alive until then, as array merely points
    // to it.
    ReadCommand later = {second, 0, 0};
    const ReadCommandArray array = {&later, 1};
    JobFence isKnown = CreateManualJobFence();
    const FileHandle file = FileReads::OpenFileAsync("digits");
    const ReadHandle one = FileReads::ReadWithHandles(file, {{ReadCommand{first, 4, 2}}});
    const ReadHandle two = FileReads::ReadWithHandles(file, array, isKnown);
    EXPECT_EQ(Wait(one), kReadComplete);
    EXPECT_EQ(file.data->status, kFileOpen);
    EXPECT_STREQ(first, "45");
    EXPECT_EQ(two.data->command.status, kReadInProgress);
    // The handle turns invalid at once, while the closing itself waits until the second read has
    // completed.
    const JobFence closed = FileReads::CloseFileAsync(file, two.data->completed);
    EXPECT_FALSE(file.IsValid());
    EXPECT_TRUE(FileReads::CloseFileAsync(file, JobFence()).IsEmpty());
    later = {second, 6, 2};
    CompleteManualJobFence(isKnown);
    EXPECT_EQ(Wait(two), kReadComplete);
    EXPECT_STREQ(second, "67");
    WaitForFence(closed);

    // Opening a missing file still gives a handle; the failure shows in its status once the opened
    // fence is done.
    const FileHandle missing = FileReads::OpenFileAsync("missing");
    const ReadHandle failed = FileReads::ReadWithHandles(missing, {{ReadCommand{first, 0, 1}}});
    FileReads::Release(failed); // while it is read
    WaitForFence(missing.data->opened);
    EXPECT_EQ(missing.data->status, kFileOpenFailed);
    WaitForFence(FileReads::CloseFileAsync(missing, JobFence()));
    FileReads::Release(one);
    FileReads::Release(two);
}

TEST_F(FileReadHandlesTest, ServesManyThreads)
{
    std::thread threads[4];
    for (std::thread& thread : threads)
        thread = std::thread(
            []
            {
                for (int i = 0; i < 200; ++i)
                {
                    char digit = 0;
                    // Round 37 reads offset 7 and expects '7'. Each thread has its own digit, so
                    // the threads share the reading system but no buffer.
                    const ReadHandle read = FileReads::Read("digits", {{ReadCommand{&digit, i % 10, 1}}});
                    EXPECT_EQ(Wait(read), kReadComplete);
                    EXPECT_EQ(digit, '0' + i % 10);
                    FileReads::Release(read);
                }
            });
    for (std::thread& thread : threads)
        thread.join();
}
