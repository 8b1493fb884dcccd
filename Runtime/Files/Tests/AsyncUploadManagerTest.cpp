#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Files/AsyncReadManager.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/TemporaryFileSystem.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>
#include <string>

namespace
{
constexpr uint64_t kFileSize = 3 << 20;

struct AsyncUploadManagerTest : testing::Test, TemporaryFileSystem
{
    AsyncUploadManagerTest()
    {
        m_Bytes.resize(kFileSize);
        for (size_t i = 0; i < m_Bytes.size(); ++i)
            m_Bytes[i] = char(i * 31 >> 3);
        WriteBytesToFile(m_Bytes.data(), m_Bytes.size(), "data");
        InitializeAsyncReadManager();
        InitializeAsyncUploadManager();
    }
    ~AsyncUploadManagerTest()
    {
        CleanupAsyncUploadManager();
        CleanupAsyncReadManager();
    }

    std::string m_Bytes;
};

/// One that checks what it gets.
struct Upload
{
    const char* expected;
    uint32_t size;
    uint32_t extraSize;
    int detours; // answers before the last one
    bool wasRead = false, hasFailed = false, isRight = false;
    AsyncUploadHandle handle;

    AsyncUploadCallbacks GetCallbacks() { return {&ReadComplete, &Finish, this}; }

    static JobFence ReadComplete(bool success, const AsyncUploadInfo& info)
    {
        Upload& upload = *static_cast<Upload*>(info.userData);
        (success ? upload.wasRead : upload.hasFailed) = true;
        if (success && info.extra)
            memset(info.extra, 0, info.extraSize);
        return JobFence();
    }
    static AsyncUploadResult Finish(GfxDevice&, const AsyncUploadInfo& info)
    {
        Upload& upload = *static_cast<Upload*>(info.userData);
        if (upload.detours > 0)
            return upload.detours-- % 2 ? kUploadAgain : kUploadAgainNextUpdate;
        upload.isRight = upload.wasRead && info.size == upload.size &&
                         (info.size == 0 || memcmp(info.buffer, upload.expected, info.size) == 0);
        return kUploadFinished;
    }
};

// The manager only hands it on.
GfxDevice& NoDevice()
{
    static char device;
    return reinterpret_cast<GfxDevice&>(device);
}
} // namespace

TEST_F(AsyncUploadManagerTest, BringsEverythingInAnySizeAndOrder)
{
    AsyncUploadManager& manager = GetAsyncUploadManager();
    std::minstd_rand random;
    std::deque<Upload> uploads;
    for (int i = 0; i < 2000; ++i)
    {
        const uint32_t size = i % 50 == 0 ? (2 << 20) + i : random() % 20000 * (i % 9 != 0); // some pass the buffer
        const uint64_t offset = random() % (kFileSize - size);
        Upload& upload = uploads.emplace_back(
            Upload{m_Bytes.data() + offset, size, uint32_t(random() % 2 * 100), int(random() % 3)});
        upload.handle = manager.QueueUpload(
            {.path = "data", .offset = offset, .size = size, .extraSize = upload.extraSize}, upload.GetCallbacks());
        const AsyncUploadSettings settings = {1, i % 3 == 0};
        if (i % 20 == 0)
            manager.WaitForUpload(NoDevice(), uploads[random() % uploads.size()].handle, settings);
        else if (i % 5 == 0)
            manager.ProcessUploads(NoDevice(), 1, settings);
    }
    for (const Upload& upload : uploads)
    {
        manager.WaitForUpload(NoDevice(), upload.handle, {1, true});
        EXPECT_TRUE(upload.isRight);
    }
}

TEST_F(AsyncUploadManagerTest, EndsWhatCannotBeRead)
{
    AsyncUploadManager& manager = GetAsyncUploadManager();
    const struct
    {
        const char* path;
        uint64_t offset;
        uint32_t size;
        uint32_t extraSize;
    } cases[] = {
        {"missing", 0, 10, 0},
        {"data", kFileSize - 5, 10, 0},
        {"data", 0, 0xFFFFFFF0, 0},
        {"data", 0, 0xFFFFFFF0, 0x20},
    };
    for (const auto& test : cases)
    {
        SCOPED_TRACE(&test - cases);
        Upload upload = {};
        upload.handle = manager.QueueUpload(
            {.path = test.path, .offset = test.offset, .size = test.size, .extraSize = test.extraSize},
            upload.GetCallbacks());
        manager.WaitForUpload(NoDevice(), upload.handle, {1, true});
        EXPECT_TRUE(upload.hasFailed);
        EXPECT_FALSE(upload.wasRead);
    }
}

TEST_F(AsyncUploadManagerTest, DropsWhatWaitsWhenItGoes)
{
    static char buffer[4]; // outlives the manager, which is still reading when the test ends
    static Upload upload;
    upload = {m_Bytes.data(), 4, 0, 0};
    GetAsyncUploadManager().QueueUpload({.path = "data", .size = 4, .buffer = buffer}, upload.GetCallbacks());
    GetAsyncUploadManager().ProcessUploads(NoDevice(), 0, {1, true});
    GetAsyncUploadManager().QueueUpload({.path = "data", .size = 4}, upload.GetCallbacks());
}
