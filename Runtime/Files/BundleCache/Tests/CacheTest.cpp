/*
 * Exercises a single cache on real folders: locking, clearing, limits on space, expiry, sharing
 * and read-only use. The tests store versions of 100 bytes each, open a cache on them and compare
 * its byte count and its list of versions with what is left on the disk. Versions are told apart
 * by the last digit of their hash, so "34" stands for versions 3 and 4.
 */
#include "Runtime/Files/BundleCache/Tests/StoredVersions.h"

using testing::ElementsAre;

struct CacheTest : testing::Test, StoredVersions
{
    CapturedLog log;
};

TEST_F(CacheTest, KeepsAVersionWhileItIsInUse)
{
    Cache& cache = Open("cache");
    const core::string version = cache.GetVersionFolder(Name("Bundles/level1", 2));
    Store("cache", Name("Bundles/level1", 2));
    EXPECT_TRUE(cache.MarkEntryUsed(version, {"__data"}));
    // Locks are counted, so this version needs two unlocks before it can be deleted.
    EXPECT_TRUE(cache.LockVersion(version));
    EXPECT_TRUE(cache.LockVersion(version));
    cache.AddEntry(version);
    cache.AddEntry(version);
    EXPECT_EQ(cache.GetUsedBytes(), 100) << "counted once";

    Cache::FoundVersion found;
    EXPECT_TRUE(cache.LookupVersion(Name("Bundles/level1", 2), found));
    EXPECT_EQ(found.dataFile, version + "/__data");
    EXPECT_THAT(found.files, ElementsAre("__data"));

    // This call and the next log one warning each; the two ClearCache calls log nothing, which is
    // why exactly two warnings are expected below.
    EXPECT_FALSE(cache.ClearCachedVersion("Bundles/level1", Hash(2)));
    EXPECT_FALSE(cache.ClearCachedVersions("Bundles/level1", Hash(2), false));
    EXPECT_FALSE(cache.ClearCache());
    // With an expiration given, a version in use is passed over and the result is still true,
    // unlike the plain ClearCache above.
    EXPECT_TRUE(cache.ClearCache(-100)) << "deletes what it can";
    const std::string warning = "AssetBundle 'Bundles/level1' with hash '00000000000000000000000000000002' is still in "
                                "use. \n";
    // Taking the text also empties the log, so the check at the end covers only what comes after
    // this.
    EXPECT_EQ(log.TakeText(), warning + warning);
    EXPECT_EQ(cache.GetUsedBytes(), 100);

    EXPECT_TRUE(cache.UnlockVersion(version));
    EXPECT_TRUE(IsFileCreated(version + "/__lock")) << "it was locked twice";
    EXPECT_TRUE(cache.UnlockVersion(version));
    // A third unlock finds nothing locked and says so.
    EXPECT_FALSE(cache.UnlockVersion(version));
    EXPECT_FALSE(IsFileCreated(version + "/__lock"));
    EXPECT_TRUE(cache.ClearCachedVersion("Bundles/level1", Hash(2)));
    EXPECT_EQ(cache.GetUsedBytes(), 0);
    EXPECT_FALSE(IsDirectoryCreated("cache/Bundles")) << "no bundle is left in it";
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(CacheTest, KnowsAllVersionsThoughItWasToBeClearedBefore)
{
    for (int version = 1; version <= 50; ++version)
        Store("cache", Name("level", version));
    // Added without Open, which would wait for the index: the clearing below is meant to come
    // while indexing may still be running.
    Cache& cache = *GetCachingManager().GetCacheByHandle(GetCachingManager().AddCache("cache", false));
    EXPECT_TRUE(cache.LockVersion(cache.GetVersionFolder(Name("level", 1))));
    EXPECT_FALSE(cache.ClearCache());
    WaitUntilReady();
    // 50 versions of 100 bytes: one locked version made ClearCache refuse, and nothing was
    // deleted.
    EXPECT_EQ(cache.GetUsedBytes(), 5000);
}

TEST_F(CacheTest, ClearsTheVersionsOfOneBundle)
{
    for (const int version : {1, 2, 3})
        Store("cache", Name("level", version));
    // Its folder lies inside that of the bundle level, yet it is a bundle of its own and must
    // survive when level is cleared.
    Store("cache", Name("level/inner", 4));
    Store("cache", Name("host", 5));
    Cache& cache = Open("cache");
    EXPECT_EQ(cache.GetUsedBytes(), 500);
    EXPECT_EQ(List(cache, "level"), "123");
    EXPECT_EQ(List(cache, "http://server/dir/host"), "5") << "only the end of a URL counts";

    // The extension is dropped, so this means the bundle level. Versions 1 and 3 go, and 2 is
    // kept.
    EXPECT_TRUE(cache.ClearCachedVersions("level.bundle", Hash(2), true));
    EXPECT_EQ(List(cache, "level"), "2");
    EXPECT_TRUE(cache.ClearCachedVersions("level", Hash(2), false));
    EXPECT_EQ(List(cache, "level"), "");
    EXPECT_EQ(List(cache, "level/inner"), "4") << "another bundle";
    EXPECT_EQ(cache.GetUsedBytes(), 200);
}

TEST_F(CacheTest, StaysInItsFolder)
{
    // A neighbouring folder with the same layout: a name that led out of the cache would find a
    // matching version 1 here and delete it.
    Store("outside", Name("level", 1));
    Store("cache", Name("level", 1));
    Cache& cache = Open("cache");
    for (const char* name : {"../outside/level", "..\\outside\\level", "../outside/..", "level/../../outside/level", "",
                             "/", ".", "..", ".level", "..x", "level/.x", "http://server/../..", "a://.."})
    {
        cache.ClearCachedVersion(name, Hash(1));
        cache.ClearCachedVersions(name, Hash(2), false);
        EXPECT_EQ(List(cache, name), "") << name;
    }
    EXPECT_EQ(cache.GetVersionFolder("../outside/level/x"), "");
    EXPECT_EQ(cache.GetVersionFolder("http://server/../x"), "");
    // GetVersionFolder returns an empty path for a name it refuses, so DeleteVersion has to refuse
    // that path too.
    EXPECT_FALSE(cache.DeleteVersion(""));
    EXPECT_TRUE(IsFileCreated("outside/" + Name("level", 1) + "/__data"));
    EXPECT_EQ(List(cache, "level"), "1");

    EXPECT_TRUE(Open("").ClearCache()) << "a cache without a folder has nothing to clear";
    EXPECT_TRUE(IsDirectoryCreated("outside"));
}

TEST_F(CacheTest, FreesTheSpaceOfTheOldestVersions)
{
    const int64_t now = DateTime::Now().ToUnixSeconds();
    Store("cache", Name("a", 1), now - 30);
    Store("cache", Name("a", 2), now - 50);
    Store("cache", Name("b", 3), now - 40);
    Store("cache", Name("b", 4), now - 20);
    // Last used ten seconds longer ago than the longest delay allows, so it is deleted when the
    // cache opens.
    Store("cache", Name("c", 5), now - Cache::kMaximumExpirationDelay - 10);
    // A stray file must neither count as a version nor keep the folder alive once its versions are
    // gone.
    folder.Write("cache/a/.DS_Store", "not a version");
    Cache& cache = Open("cache");
    EXPECT_EQ(cache.GetUsedBytes(), 400) << "what has expired is gone";
    EXPECT_EQ(List(cache, "c"), "");

    EXPECT_TRUE(cache.FreeSpaceFor(0));
    EXPECT_FALSE(cache.FreeSpaceFor(401, UINT64_MAX)) << "others need the whole disk";
    cache.SetMaximumAvailableDiskSpace(350);
    // 400 bytes are used of 350 allowed; the result stops at zero instead of wrapping around.
    EXPECT_EQ(cache.GetSpaceFree(), 0u);
    ASSERT_TRUE(cache.LockVersion(cache.GetVersionFolder(Name("b", 3))));
    // At most 200 bytes may remain. The oldest, a 2, goes first; b 3 is next but locked, so a 1
    // goes instead. That leaves b 3 and b 4.
    EXPECT_TRUE(cache.FreeSpaceFor(150)) << "at first it holds more than it may";
    // A request above the limit fails at once and deletes nothing.
    EXPECT_FALSE(cache.FreeSpaceFor(351)) << "which it will never have";
    EXPECT_EQ(List(cache, "a") + List(cache, "b"), "34");
    // Only 50 bytes could remain. Version 4 is deleted, but the locked 3 still takes 100, so the
    // call fails although it has freed something.
    EXPECT_FALSE(cache.FreeSpaceFor(300));
    EXPECT_EQ(List(cache, "a") + List(cache, "b"), "3");
    EXPECT_FALSE(IsDirectoryCreated("cache/a"));
}

TEST_F(CacheTest, SeveralGamesShareAFolder)
{
    Store("cache", Name("level", 1));
    Store("cache", Name("level", 2));
    // Two caches on one folder, each with its own index and locks, stand for two games.
    Cache &one = Open("cache"), &other = Open("cache");
    const core::string version = one.GetVersionFolder(Name("level", 1));
    EXPECT_TRUE(one.LockVersion(version));
    EXPECT_TRUE(other.LockVersion(version));
    EXPECT_TRUE(one.UnlockVersion(version));
    EXPECT_FALSE(one.DeleteVersion(version)) << "the other one still uses it";
    EXPECT_TRUE(other.UnlockVersion(version));

    EXPECT_TRUE(one.ClearCachedVersions("level", Hash(0), false));
    // The other cache still counts from its own index, as nobody told it of the deletion.
    EXPECT_EQ(other.GetUsedBytes(), 200);
    other.SetMaximumAvailableDiskSpace(200);
    // The limit of 200 leaves no room beside the request, so it tries to delete both versions, and
    // its count drops to zero.
    EXPECT_TRUE(other.FreeSpaceFor(200)) << "finds out that there is nothing any longer";
    EXPECT_EQ(other.GetUsedBytes(), 0);
}

TEST_F(CacheTest, LimitsTheExpirationDelay)
{
    Store("cache", Name("level", 1));
    // This expiry time has long passed; opening the cache has to move it into the future.
    folder.Write("cache/__info", "1600000000\n1\n0\n");
    Cache& cache = Open("cache");
    int64_t expiryTime, oldestUse;
    ASSERT_TRUE(ReadCacheInfoFile("cache", expiryTime, oldestUse));
    EXPECT_GT(expiryTime, DateTime::Now().ToUnixSeconds()) << "it is in use";

    // One second too many is cut to the maximum of 12960000 seconds, which is 150 days.
    cache.SetExpirationDelay(Cache::kMaximumExpirationDelay + 1);
    EXPECT_EQ(cache.GetExpirationDelay(), Cache::kMaximumExpirationDelay);
    EXPECT_EQ(log.GetText(), "Cache expiration may not be higher then 12960000\n");
    // A negative delay puts the expiry time into the past.
    cache.SetExpirationDelay(-5);
    ASSERT_TRUE(ReadCacheInfoFile("cache", expiryTime, oldestUse));
    EXPECT_LT(expiryTime, DateTime::Now().ToUnixSeconds());
    EXPECT_EQ(oldestUse, kLater);
}

TEST_F(CacheTest, FindsBundlesInAReadOnlyFolder)
{
    folder.Write("shipped/Forest.bundle", "bundle");
    // A plain bundle file is found through the manifest beside it, which supplies the hash.
    folder.Write("shipped/Forest.bundle.manifest",
                 "ManifestFileVersion: 0\nHashes:\n  AssetFileHash:\n    Hash: 00000000000000000000000000000001\n");
    folder.Write("shipped/Broken.bundle.manifest", "ManifestFileVersion: 0\n");
    // Last used in 1970, but versions in a read-only cache do not expire.
    Store("shipped", Name("level", 2), 5);
    Cache& cache = Open("shipped", true);

    Cache::FoundVersion found;
    EXPECT_TRUE(cache.LookupVersion(GetVersionFolderName("http://server/Forest.bundle", "", Hash(1)), found));
    // The bundle is a file of its own, so there is no version folder to report.
    EXPECT_EQ(found.folder, "");
    EXPECT_EQ(GetLastPathNameComponent(found.dataFile), "Forest.bundle");
    EXPECT_TRUE(cache.LookupVersion(Name("level", 2), found));
    EXPECT_FALSE(cache.LookupVersion(Name("level", 1), found));
    EXPECT_EQ(List(cache, "Forest") + List(cache, "level"), "12");

    // Clearing a read-only cache succeeds without deleting anything, as the file check below
    // shows.
    EXPECT_TRUE(cache.ClearCache(0));
    EXPECT_TRUE(cache.ClearCachedVersion("level", Hash(2)));
    EXPECT_TRUE(cache.ClearCache());
    EXPECT_TRUE(IsFileCreated("shipped/" + Name("level", 2) + "/__data"));
    EXPECT_FALSE(IsFileCreated("shipped/__info"));
}
