#include "Runtime/Files/AsyncReadManager.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/TemporaryFileSystem.h"

#include <gtest/gtest.h>

#include <vector>

namespace
{
class AsyncReadManagerTest : public testing::Test, protected TemporaryFileSystem
{
protected:
    AsyncReadManagerTest()
    {
        InitializeAsyncReadManager();
        WriteBytesToFile("0123456789", 10, "digits");
    }
    ~AsyncReadManagerTest() override { CleanupAsyncReadManager(); }

    static ReadStatus Wait(AsyncReadCommand& command)
    {
        while (command.status == kReadInProgress)
            Thread::YieldProcessor();
        return command.status;
    }
    static ReadStatus Run(AsyncReadCommand& command)
    {
        GetAsyncReadManager().Request(command);
        return Wait(command);
    }
};

/// Keeps the reading thread busy until it is released.
struct Gate
{
    AsyncReadCommand command;
    Semaphore entered, released;

    Gate()
    {
        command.kind = AsyncReadCommand::kFileInfo;
        command.userData = this;
        command.callback = [](AsyncReadCommand& c, ReadStatus)
        {
            Gate& gate = *static_cast<Gate*>(c.userData);
            gate.entered.Signal();
            gate.released.WaitForSignal();
        };
        GetAsyncReadManager().Request(command);
        entered.WaitForSignal();
    }
};
} // namespace

TEST_F(AsyncReadManagerTest, TellsHowMuchWasRead)
{
    char buffer[16] = {};
    const ReadCommand reads[] = {{buffer, 2, 3}, {buffer + 3, 8, 5}, {buffer + 8, 20, 4}};
    const struct
    {
        const char* path;
        int32_t readCount;
        ReadStatus status;
        uint64_t bytesRead;
        const char* log;
    } cases[] = {
        {"digits", 1, kReadComplete, 3, ""}, {"digits", 2, kReadTruncated, 5, ""},
        {"digits", 3, kReadFailed, 5, ""},   {"digits", 0, kReadComplete, 0, ""},
        {"", 1, kReadFailed, 0, ""},         {"missing", 1, kReadFailed, 0, "Could not open file missing for read\n"},
    };
    for (const auto& c : cases)
    {
        CapturedLog log;
        const ReadCommandArray array = {reads, c.readCount};
        AsyncReadCommand command;
        command.path = c.path;
        command.readCommands = &array;
        EXPECT_EQ(Run(command), c.status) << c.path << c.readCount;
        EXPECT_EQ(command.bytesRead, c.bytesRead);
        EXPECT_EQ(log.GetText(), c.log);
    }
    EXPECT_STREQ(buffer, "23489");

    AsyncReadCommand single;
    single.path = "digits";
    single.buffer = buffer;
    single.size = 4;
    single.offset = 5;
    GetAsyncReadManager().SyncRequest(single);
    EXPECT_EQ(single.status, kReadComplete);
    EXPECT_EQ(core::string_ref(buffer, 4), "5678");

    FileInfoResult info;
    AsyncReadCommand question;
    question.kind = AsyncReadCommand::kFileInfo;
    question.fileInfo = &info;
    question.path = "digits";
    Run(question);
    EXPECT_TRUE(info.fileSize == 10 && info.fileState == 1);
    question.path = m_Folder;
    Run(question);
    EXPECT_TRUE(info.fileSize == 0 && info.fileState == 0);
}

TEST_F(AsyncReadManagerTest, ReadsFilesThatWereOpenedByNumber)
{
    char digit = 0;
    AsyncReadCommand open, read, close;
    open.kind = AsyncReadCommand::kOpenFile;
    open.path = "digits";
    open.fileHandleId = read.fileHandleId = close.fileHandleId = uint64_t(7) << 40;
    close.kind = AsyncReadCommand::kCloseFile;
    read.buffer = &digit;
    read.size = 1;
    read.offset = 4;
    EXPECT_EQ(Run(read), kReadFailed);
    EXPECT_EQ(Run(open), kReadComplete);
    EXPECT_EQ(Run(read), kReadComplete);
    EXPECT_EQ(digit, '4');
    EXPECT_EQ(Run(close), kReadComplete);
    EXPECT_EQ(Run(close), kReadComplete);
    EXPECT_EQ(Run(read), kReadFailed);
}

TEST_F(AsyncReadManagerTest, UrgentCommandsOvertakeAndCancelledOnesAreNotRead)
{
    static std::vector<int> order;
    order.clear();
    AsyncReadCommand commands[4];
    {
        Gate gate;
        for (AsyncReadCommand& command : commands)
        {
            command.kind = AsyncReadCommand::kFileInfo;
            command.priority = &command == &commands[2];
            command.userData = reinterpret_cast<void*>(&command - commands);
            command.callback = [](AsyncReadCommand& c, ReadStatus status)
            {
                order.push_back(int(reinterpret_cast<intptr_t>(c.userData)) + (status == kReadCancelled ? 100 : 0));
                c.callback = nullptr; // a finished command may be used again at once
                GetAsyncReadManager().Request(c);
            };
            GetAsyncReadManager().Request(command);
        }
        commands[1].cancelRequested = true;
        gate.released.Signal();
        EXPECT_EQ(Wait(commands[3]), kReadComplete);
    }
    EXPECT_EQ(order, (std::vector<int>{2, 0, 101, 3}));
}

TEST_F(AsyncReadManagerTest, ReopensAFileThatWasReplaced)
{
    char digit = 0;
    AsyncReadCommand read;
    read.path = "digits";
    read.buffer = &digit;
    read.size = 1;
    for (int i = 0; i < 12; ++i) // more files than stay open
    {
        const char name[] = {'f', 'i', 'l', 'e', char('a' + i)};
        const core::string path(name, sizeof(name));
        WriteBytesToFile(name + 4, 1, path);
        read.path = path;
        Run(read);
        EXPECT_EQ(digit, 'a' + i);
        GetAsyncReadManager().SyncRequest(read);
    }
    DeleteFileOrDirectory("filel");
    WriteBytesToFile("new", 3, "filel");
    Run(read);
    EXPECT_EQ(digit, 'l');
    GetAsyncReadManager().CloseCachedFile("filel");
    Run(read);
    EXPECT_EQ(digit, 'n');
}
