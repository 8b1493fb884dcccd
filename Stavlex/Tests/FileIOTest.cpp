/*
 * Tests the synchronous file calls and the event queue, mostly on real temporary files. Threads
 * that dequeue also do the queue's work: a result is either work that the receiver has to run, or
 * news that an open, read or close has finished. The number passed with a request comes back as
 * userdata, which ties a result to its file.
 */
#include "Stavlex/FileEventQueue.h"
#include "Tests/Support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <thread>
#include <vector>

TEST(StavlexFileIO, WritesAndReadsAtOffsets)
{
    TemporaryFolder folder;
    const std::string path = folder / "file";
    Stavlex_ErrorState error = {};
    const uint64_t file = Stavlex_FileIO_SyncOpen(path.c_str(), 3 | kStavlex_FileIO_OpenOrCreate, &error);
    // Writing at 3 in a new file leaves three zero bytes in front, and the new size cuts off the
    // c: 0, 0, 0, a, b. From offset 1 just 4 of the 8 bytes asked for are left.
    EXPECT_EQ(Stavlex_FileIO_SyncWrite(file, 3, "abc", 3, &error), 3u);
    Stavlex_FileIO_SyncSetFileSize(file, 5, &error);
    Stavlex_FileIO_SyncFlush(file, &error);
    EXPECT_EQ(Stavlex_FileIO_SyncGetFileSize(file, &error), 5u);
    char bytes[8] = {};
    EXPECT_EQ(Stavlex_FileIO_SyncRead(file, 1, bytes, 8, &error), 4u);
    // The length is given because the text starts with zero bytes, at which a plain literal would
    // end.
    EXPECT_EQ(std::string(bytes, 4), std::string("\0\0ab", 4));
    EXPECT_EQ(Stavlex_FileIO_SyncRead(file, 5, bytes, 8, &error), 0u);
    Stavlex_FileIO_SyncClose(file, &error);
    EXPECT_FALSE(error);
}

TEST(StavlexFileIO, SaysWhyAFileCannotBeOpened)
{
    TemporaryFolder folder;
    // The native code is 0 where no errno goes with the refusal. Linux opens a folder for reading
    // without complaint, so that refusal has to come from the file code, while opening it for
    // writing fails with EISDIR.
    struct
    {
        std::string path;
        uint32_t flags;
        Stavlex_ErrorCode code;
        int errnoValue;
    } const cases[] = {
        {folder.GetPath(), kStavlex_FileIO_Read, Stavlex_ErrorCode::InvalidPathname, 0},
        {folder.GetPath(), kStavlex_FileIO_Write, Stavlex_ErrorCode::InvalidPathname, EISDIR},
        {folder / "none", kStavlex_FileIO_Read, Stavlex_ErrorCode::InvalidPathname, ENOENT},
        {folder.Write("file", "") + "/x", kStavlex_FileIO_Read, Stavlex_ErrorCode::IOError, ENOTDIR},
        {folder / "none", 0, Stavlex_ErrorCode::InvalidArgument, 0},
        {folder / "none", 3 | 4 | 8, Stavlex_ErrorCode::InvalidArgument, 0},
    };
    for (const auto& c : cases)
    {
        Stavlex_ErrorState error = {};
        EXPECT_EQ(Stavlex_FileIO_SyncOpen(c.path.c_str(), c.flags, &error), kStavlex_FileIO_Invalid);
        EXPECT_EQ(error.code, c.code) << c.path << ' ' << c.flags;
        EXPECT_EQ(error.nativeCode, c.errnoValue) << c.path << ' ' << c.flags;
    }
}

// Many files and readers at once: each file is reported opened first and closed last, and every byte is right.
TEST(StavlexFileEventQueue, ReadsManyFilesOnManyThreads)
{
    static constexpr uint64_t kFiles = 50, kReads = 20, kSize = 1000;
    TemporaryFolder folder;
    Stavlex_FileIO_EventQueue* queue = Stavlex_FileIO_EventQueue_Create();
    // Counted per file through userdata; atomic because four threads count at once.
    std::atomic<uint32_t> opened[kFiles] = {}, read[kFiles] = {}, closed = 0;

    const auto takePart = [&]
    {
        Stavlex_FileIO_EventQueue_Result results[3];
        while (const uint32_t count = Stavlex_FileIO_EventQueue_Dequeue(queue, results, 3, 10000))
            for (const auto& result : std::vector(results, results + count))
                switch (result.type)
                {
                case kStavlex_FileIO_WorkToPerform:
                    // Whoever receives work must run it, since the finished results come from it.
                    result.GetWork()(result.userdata);
                    break;
                case kStavlex_FileIO_OpenFinished:
                    EXPECT_EQ(result.bytesTransferred, kSize);
                    ++opened[result.userdata];
                    break;
                case kStavlex_FileIO_ReadFinished:
                    EXPECT_EQ(result.bytesTransferred, kSize / kReads);
                    ++read[result.userdata];
                    break;
                case kStavlex_FileIO_CloseFinished:
                    EXPECT_FALSE(result.error);
                    // Each increment gives another value, so just one thread sees the last close
                    // and shuts down. The 4 matches the threads started below.
                    if (++closed == kFiles)
                        Stavlex_FileIO_EventQueue_Shutdown(queue, 4);
                }
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back(takePart);

    std::vector<std::string> buffers(kFiles, std::string(kSize, '?'));
    for (uint64_t i = 0; i < kFiles; ++i)
    {
        const std::string path = folder.Write(std::to_string(i), std::string(kSize, char('A' + i)));
        Stavlex_FileIO_AsyncFile* file = Stavlex_FileIO_AsyncOpen(queue, path.c_str(), i, 0);
        Stavlex_FileIO_ReadRequest requests[kReads];
        // Each of the 20 parts is 50 bytes: part 3 is read from offset 150 to the same place in
        // the buffer.
        for (uint64_t part = 0; part < kReads; ++part)
            requests[part] = {part * kSize / kReads, &buffers[i][part * kSize / kReads], kSize / kReads};
        Stavlex_FileIO_AsyncRead(file, requests, kReads, i, i % 2);
        Stavlex_FileIO_AsyncClose(file);
    }
    for (std::thread& thread : threads)
        thread.join();
    Stavlex_FileIO_EventQueue_Free(queue);

    for (uint64_t i = 0; i < kFiles; ++i)
    {
        EXPECT_EQ(opened[i], 1u);
        EXPECT_EQ(read[i], kReads);
        EXPECT_EQ(buffers[i], std::string(kSize, char('A' + i)));
    }
}

TEST(StavlexFileEventQueue, ReportsInOrderAndDropsTheRest)
{
    Stavlex_FileIO_EventQueue* queue = Stavlex_FileIO_EventQueue_Create();
    Stavlex_FileIO_EventQueue_Result result;
    EXPECT_EQ(Stavlex_FileIO_EventQueue_Dequeue(queue, &result, 1, 1), 0u);

    char byte;
    const Stavlex_FileIO_ReadRequest request = {0, &byte, 1};
    Stavlex_FileIO_AsyncFile* file = Stavlex_FileIO_AsyncOpen(queue, "/nowhere/file", 1, 0);
    Stavlex_FileIO_AsyncRead(file, &request, 1, 2, 0);
    Stavlex_FileIO_AsyncClose(file);
    std::string trace;
    // One thread does everything here: work that it runs makes further results available, until
    // the queue has nothing left to give.
    while (Stavlex_FileIO_EventQueue_Dequeue(queue, &result, 1, 0))
        if (result.type == kStavlex_FileIO_WorkToPerform)
            result.GetWork()(result.userdata);
        else
            trace +=
                std::to_string(result.type) + (result.error.code == Stavlex_ErrorCode::InvalidPathname ? "p " : "a ");
    // The open fails for its path, and the read and close are still reported, in order and with
    // another code or none.
    EXPECT_EQ(trace, "2p 3a 4a ");

    // The address sanitizer tells whether anything of this stays behind.
    file = Stavlex_FileIO_AsyncOpen(queue, "/nowhere/file", 1, 0);
    Stavlex_FileIO_AsyncRead(file, &request, 1, 2, 1);
    Stavlex_FileIO_AsyncClose(file);
    // Nothing was dequeued this time, so all three requests are still unreported when the queue
    // goes away.
    Stavlex_FileIO_EventQueue_Free(queue);
}
