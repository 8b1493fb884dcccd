#include "Modules/Video/Playback/VideoDataProvider.h"
#include "Modules/WebRequest/IWWWStream.h"
#include "Tests/Support/LoadingSystem.h"

#include <gtest/gtest.h>
#include <string>

namespace
{
struct VideoDataProviderTest : testing::Test, LoadingSystem
{
};

std::string ReadAt(VideoDataProvider& data, uint64_t position, uint64_t count)
{
    std::string bytes(count, '\0');
    bytes.resize(data.ReadAt(position, count, bytes.data()));
    return bytes;
}

/// Done when it is asked the third time.
struct FakeStream final : IWWWStream
{
    void AddRef() override {}
    void Release() override {}
    bool HasFailed() override { return hasFailed; }
    bool IsDone() override { return ++questions > 2; }
    void Lock() override {}
    void Unlock() override {}
    const uint8_t* GetData() override { return reinterpret_cast<const uint8_t*>(bytes.data()); }
    uint32_t GetBytesReceived() override { return uint32_t(bytes.size()); }
    float GetProgress() override { return 1; }
    bool IsTotalSizeKnown() override { return false; }
    uint32_t GetTotalSize() override { return 0; }
    bool HasReceivedHeaders() override { return true; }

    const std::string bytes = "0123456789";
    bool hasFailed = false;
    int questions = 0;
};
} // namespace

TEST_F(VideoDataProviderTest, GivesTheStretchThatThereIs)
{
    const core::string path = folder.Write("film", "0123456789").c_str();
    constexpr struct
    {
        uint64_t offset, size;
        const char* expected;
    } kCases[] = {{0, 0, "0123456789"}, {3, 4, "3456"}, {8, 4, "89"}, {8, 0, "89"}, {11, 0, ""}, {~0ULL, ~0ULL, ""}};
    for (const auto& [offset, size, expected] : kCases)
    {
        SCOPED_TRACE(expected);
        const auto file = OpenVideoData(path, offset, size);
        ASSERT_TRUE(file);
        EXPECT_EQ(file->GetSize(), strlen(expected));
        EXPECT_EQ(ReadAt(*file, 0, 100), expected);

        FakeStream stream;
        VideoDataDownloadProvider download;
        EXPECT_EQ(download.Download(stream, offset, size), *expected != 0);
        EXPECT_EQ(ReadAt(download, 0, 100), expected);
    }
    const auto file = OpenVideoData(path, 3, 4);
    EXPECT_EQ(ReadAt(*file, 2, 100), "56");
    EXPECT_EQ(ReadAt(*file, 4, 1), "");
    EXPECT_FALSE(OpenVideoData("nothing", 0, 0));
    FakeStream slow;
    slow.questions = -1'000'000;
    EXPECT_FALSE(VideoDataDownloadProvider().Download(slow, 0, 0, true));
    FakeStream failed;
    failed.hasFailed = true;
    EXPECT_FALSE(VideoDataDownloadProvider().Download(failed, 0, 0));
}

TEST_F(VideoDataProviderTest, FilesAreFoundByTheirAddress)
{
    const core::string spaced = folder.Write("my film", "x").c_str(), escaped = folder.Write("my%20song", "x").c_str();
    core::string address = "file://" + spaced;
    address.replace(address.find(' '), 1, "%20");
    EXPECT_EQ(ResolveMediaPath(address), spaced);
    EXPECT_EQ(ResolveMediaPath("file://" + spaced), spaced);
    EXPECT_EQ(ResolveMediaPath("file://" + escaped), escaped);
}

TEST(VideoMediaKindTest, TheNameTells)
{
    constexpr struct
    {
        const char* location;
        VideoMediaKind kind;
    } kCases[] = {{"FILE:///films/moon.WebM", kVideoMediaWebM},
                  {"sharedassets0.resource", kVideoMediaWebM},
                  {"https://example.com/clip.MP4?sig=x", kVideoMediaPlatform},
                  {"https://example.com/clip.webm?a=1", kVideoMediaWebM},
                  {"https://example.com/live", kVideoMediaPlatform},
                  {"film", kVideoMediaUnknown},
                  {"file:///film", kVideoMediaUnknown},
                  {"4x://film", kVideoMediaUnknown},
                  {"old.ogv", kVideoMediaOgg}};
    for (const auto& [location, kind] : kCases)
        EXPECT_EQ(DetectVideoMediaKind(location), kind) << location;
}
