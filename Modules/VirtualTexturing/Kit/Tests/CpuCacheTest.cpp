/*
 * Tests the tile cache together with the file reader, the engine's read callbacks and the worker
 * thread. The fixture starts the read manager and the kit, and writes small tile sets into a
 * temporary folder whose pixels encode their own position, so that a test can work out what a
 * texel must hold. The cache tests drive everything by calling Update in a loop, as a frame loop
 * would.
 */
#include "Modules/VirtualTexturing/Kit/CpuCache.h"
#include "GameData/TileSet.h"
#include "Modules/VirtualTexturing/Kit/VTKitCallbacks.h"
#include "Runtime/Files/AsyncReadManager.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/TemporaryFileSystem.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

using namespace TileKit;

namespace
{
class CpuCacheTest : public testing::Test, protected TemporaryFileSystem
{
protected:
    CpuCacheTest()
    {
        InitializeAsyncReadManager();
        Initialize(GetVTKitAllocator(), GetVTKitLogger());
        FindTranscoder("quartzfast", m_Transcoder);
    }
    ~CpuCacheTest() override
    {
        // The kit goes first, in the reverse order of the constructor.
        Shutdown();
        CleanupAsyncReadManager();
    }

    /// 100 x 70 pixels, whose red and green tell where they lie. The second layer is blue.
    static GameData::TileSetDescription Describe()
    {
        GameData::TileStack stack = {.name = "ground", .width = 100, .height = 70, .layers = {"", ""}};
        for (uint32_t y = 0; y < stack.height; ++y)
            for (uint32_t x = 0; x < stack.width; ++x)
            {
                // Both coordinates stay below 128, so they fit into a char.
                stack.layers[0] += {char(x), char(y), 0, char(255)};
                stack.layers[1] += {0, 0, char(x), char(255)};
            }
        // With 16 pixels per tile, 100 x 70 pixels need 7 x 5 tiles. The borders make each tile 20
        // pixels wide.
        return {.stacks = {stack}, .innerTileSize = 16, .border = 2};
    }

    std::string Write(const std::string& bytes)
    {
        const std::string path = std::string(m_Folder.c_str()) + "/ground.gts";
        FILE* const file = fopen(path.c_str(), "wb");
        fwrite(bytes.data(), 1, bytes.size(), file);
        fclose(file);
        // Each call overwrites the same path, so a cached handle could still belong to the
        // previous file.
        GetAsyncReadManager().CloseAllCachedFiles();
        return path;
    }

    // Returns once the tile is ready or has failed. Update is also what lets the first loop end if
    // the pages were all used in this frame, because it starts a new one.
    uint32_t ReadTile(CpuCache& cache, const TileFile& file, uint32_t tile, uint32_t id = 1)
    {
        uint32_t page = cache.Find(id, tile);
        while (page == kNoPage)
        {
            page = cache.Read(id, tile, file, m_Transcoder);
            cache.Update();
        }
        while (cache.GetState(page) == CpuCache::kBusy)
            cache.Update();
        return page;
    }

    const Transcoder* m_Transcoder = nullptr;
};
} // namespace

TEST_F(CpuCacheTest, TilesComeFromPackedAndFromPlainFiles)
{
    for (const bool isCompressed : {true, false})
    {
        SCOPED_TRACE(isCompressed);
        GameData::TileSetDescription description = Describe();
        description.isCompressed = isCompressed;
        TileFile file;
        ASSERT_EQ(file.Open(Write(TileSetFile(description)).c_str(), GetVTKitReadCallbacks()), kOk);
        EXPECT_EQ(file.GetTable().levelCount, 4U); // 8 x 8 tiles, down to 1
        ASSERT_NE(file.FindStack("ground"), nullptr);
        EXPECT_EQ(file.FindStack("Ground"), nullptr);

        CpuCacheParams params;
        // A tile has 20 x 20 pixels of 4 bytes in two layers, 3200 bytes without padding. That
        // fits a page of 4096, so the cache has 7 pages.
        ASSERT_EQ(FillCpuCacheParams(file, 30000, params), kOk);
        CpuCache cache(params, GetVTKitReadCallbacks());
        const uint32_t page = ReadTile(cache, file, PackEntry(0, 0, 3, 2));
        ASSERT_EQ(cache.GetState(page), CpuCache::kReady);
        // Row 5, column 7 of the tile, counted from its border. The border is 2 wide, so the texel
        // lies at x = 3 * 16 - 2 + 7 = 53 and y = 2 * 16 - 2 + 5 = 35.
        const uint8_t* const texel = cache.GetData(page) + file.GetTileData(0).rowBytes * 5 + 7 * 4;
        EXPECT_EQ(texel[0], 3 * 16 - 2 + 7);
        EXPECT_EQ(texel[1], 2 * 16 - 2 + 5);
        // The third byte of the second layer's first texel is blue, and holds x = 46.
        EXPECT_EQ(cache.GetData(page)[file.GetTileData(1).offset + 2], 3 * 16 - 2);

        // More tiles than the cache holds: each comes when it's asked for, the last ones are still there.
        for (uint32_t x = 0; x < 8; ++x)
        {
            EXPECT_EQ(cache.GetState(ReadTile(cache, file, PackEntry(0, 0, x, 1))), CpuCache::kReady);
            cache.Update();
        }
        // Eight other tiles went through seven pages since this one was used.
        EXPECT_EQ(cache.Find(1, PackEntry(0, 0, 3, 2)), kNoPage);
        EXPECT_NE(cache.Find(1, PackEntry(0, 0, 7, 1)), kNoPage);
        EXPECT_EQ(cache.Find(2, PackEntry(0, 0, 7, 1)), kNoPage); // another tile set's
        // There are none beyond the table, and no such level.
        EXPECT_EQ(cache.GetState(ReadTile(cache, file, PackEntry(0, 0, 8, 0))), CpuCache::kFailed);
        EXPECT_EQ(cache.GetState(ReadTile(cache, file, PackEntry(0, 4, 0, 0))), CpuCache::kFailed);
    }
}

TEST_F(CpuCacheTest, DamagedFilesFailCleanly)
{
    const std::string whole = TileSetFile(Describe());
    // Tells whether the file opens and eight tiles of its finest level can be read. Damage may
    // show up at either point.
    const auto tryFile = [&](const std::string& bytes)
    {
        TileFile file;
        if (file.Open(Write(bytes).c_str(), GetVTKitReadCallbacks()) != kOk)
            return false;
        CpuCacheParams params;
        EXPECT_EQ(FillCpuCacheParams(file, 1 << 20, params), kOk);
        CpuCache cache(params, GetVTKitReadCallbacks());
        bool isSound = true;
        for (uint32_t x = 0; x < 8; ++x)
            isSound &= cache.GetState(ReadTile(cache, file, PackEntry(0, 0, x, x % 4))) == CpuCache::kReady;
        return isSound;
    };
    ASSERT_TRUE(tryFile(whole));
    // Sizes up to 130 are tried one by one, then in steps of 20011 to keep the test short.
    for (size_t size = 0; size < whole.size(); size += size < 130 ? 1 : 20011)
        EXPECT_FALSE(tryFile(whole.substr(0, size))) << size;

    // The fixed seed gives the same damage in every run.
    std::mt19937 random(7);
    for (int i = 0; i < 100; ++i)
    {
        std::string damaged = whole;
        // A third of the bytes lie in the first 100, a third at one of 16 places 80 bytes apart,
        // counted back from the last byte, and the rest anywhere.
        const size_t place = i % 3 == 0   ? random() % 100                        // the header
                             : i % 3 == 1 ? whole.size() - 1 - random() % 16 * 80 // the index
                                          : random() % whole.size();
        damaged[place] = char(random());
        // The result is ignored, because a changed byte may go unnoticed or even equal the old
        // one. What counts is that reading comes to an end.
        tryFile(damaged);
    }
}

TEST_F(CpuCacheTest, BusyPagesStayWithTheirWriters)
{
    // Three pages, so that two abandoned writers and one new one use them up.
    CpuCache cache({.size = 3 * 4096, .pageSize = 4096}, GetVTKitReadCallbacks());
    const uint32_t first = cache.TakePage(1, 10), second = cache.TakePage(1, 11);
    memset(cache.GetData(first), 7, 4096);
    cache.ForgetAll(1); // while somebody still writes
    EXPECT_EQ(cache.Find(1, 10), kNoPage);
    cache.Update();
    // The two forgotten pages are now the oldest in the list, but they are still busy and have to
    // be passed over.
    const uint32_t third = cache.TakePage(1, 10);
    EXPECT_TRUE(third != first && third != second && third != kNoPage);
    EXPECT_EQ(cache.TakePage(1, 12), kNoPage);
    cache.FinishPage(first, true); // nobody waits for it any more
    EXPECT_EQ(cache.GetState(first), CpuCache::kEmpty);
    // The page can be taken in the same frame, since it no longer belongs to a tile.
    EXPECT_EQ(cache.TakePage(1, 12), first);
}

TEST_F(CpuCacheTest, TheEngineReadsOnceForEachRequest)
{
    const std::string path = Write("0123456789");
    VTKitReadCallbacks& callbacks = GetVTKitReadCallbacks();
    void* file = nullptr;
    EXPECT_FALSE(callbacks.Open((path + "x").c_str(), file));
    EXPECT_EQ(file, nullptr);
    ASSERT_TRUE(callbacks.Open(path.c_str(), file));
    char buffer[8] = {};
    std::vector<char> storage(callbacks.GetCommandStorageSize() + 16);
    ReadRequest request = {.file = file, .buffer = buffer, .size = 4, .offset = 3, .commandStorage = storage.data()};
    const auto run = [&]
    {
        callbacks.ReadAsync(request);
        while (request.state == kReadRuns)
            callbacks.Poll(request);
        return request.state;
    };
    EXPECT_EQ(run(), uint32_t(kReadDone));
    // The buffer began as zeros and only four of its eight bytes were read, so the string has an
    // end.
    EXPECT_STREQ(buffer, "3456");
    // The finished request has already been collected, so polling it again must report an error.
    callbacks.Poll(request);
    EXPECT_EQ(request.state, uint32_t(kReadBroken));
    request.offset = 8;
    EXPECT_EQ(run(), uint32_t(kReadBroken)); // too short
    // Only two bytes follow offset 8. The synchronous read accepts that, and fails only when
    // nothing is left, as at offset 10.
    EXPECT_TRUE(callbacks.ReadSync(request));
    request.offset = 10;
    EXPECT_FALSE(callbacks.ReadSync(request));
    callbacks.Close(file);

    CapturedLog log;
    TILE_KIT_ERROR("something broke");
    // GoogleTest puts the body of a test into a method called TestBody, which is the function name
    // in the message.
    EXPECT_EQ(log.GetText(), "Virtual texturing error TestBody: something broke\n");
}

TEST(VTWorkerThreadTest, UrgentItemsGoFirst)
{
    struct Item
    {
        uint32_t priority;
        std::vector<Item*>* done;
        Semaphore* entered = nullptr;
        Semaphore* released = nullptr;
    };
    std::vector<Item*> done;
    Semaphore entered, released;
    // The gate holds the worker until the others are queued. Otherwise it could run them as they
    // come, and their priorities wouldn't matter.
    Item gate = {0, &done, &entered, &released}, one = {1, &done}, five = {5, &done}, otherFive = {5, &done};
    Item last = {0, &done, &entered};
    VTWorkerThread worker;
    EXPECT_FALSE(worker.Stop());
    worker.Start("Tiles", {.run =
                               [](void* data)
                           {
                               auto* const item = static_cast<Item*>(data);
                               item->done->push_back(item);
                               if (item->entered)
                                   item->entered->Signal();
                               if (item->released)
                                   item->released->WaitForSignal();
                           },
                           .getPriority = [](void* item) { return static_cast<Item*>(item)->priority; }});
    worker.Enqueue(&gate);
    // From here on the gate has left the queue and no longer takes up room.
    entered.WaitForSignal();
    for (Item* const item : {&last, &one, &five, &otherFive})
        EXPECT_TRUE(worker.Enqueue(item));
    // Four items are queued already. This fills the queue to its capacity, so that the next one
    // must be refused.
    for (uint32_t i = 4; i < VTWorkerThread::kCapacity; ++i)
        ASSERT_TRUE(worker.Enqueue(&one));
    EXPECT_FALSE(worker.Enqueue(&one));
    released.Signal();
    // The last item was queued first but has the lowest priority, so its signal means that the
    // others have run.
    entered.WaitForSignal();
    // The worker has to be stopped before the list is read, as it writes to it without a lock.
    EXPECT_TRUE(worker.Stop());
    EXPECT_FALSE(worker.Stop());
    ASSERT_GT(done.size(), 4U);
    // The first element is the gate. Items of equal priority keep the order in which they were
    // queued.
    EXPECT_EQ((std::vector<Item*>(done.begin() + 1, done.begin() + 4)), (std::vector<Item*>{&five, &otherFive, &one}));
}
