/*
 * Tests the manager as a whole: the order of its list, lookups and clearing across caches, the
 * takeover of the older layout and the cleaning at startup. The default cache is in the list from
 * the beginning, so caches opened by a test come after it.
 */
#include "Runtime/Files/BundleCache/CacheFolders.h"
#include "Runtime/Files/BundleCache/Tests/StoredVersions.h"
#include "Runtime/Files/File.h"

#include <utime.h>

struct CachingManagerTest : testing::Test, StoredVersions
{
    CapturedLog log;
};

TEST_F(CachingManagerTest, KeepsAListOfCaches)
{
    CachingManager& manager = GetCachingManager();
    Cache* own = manager.GetDefaultCache();
    Cache &a = Open("C:\\Caches\\A"), &b = Open("b");
    // Writes the list as text: a dot for the default cache, the last letter of the path for
    // others.
    const auto list = [&]
    {
        std::string paths;
        for (int32_t i = 0; i < manager.GetCacheCount(); ++i)
            paths += manager.GetCacheAt(i) == own ? '.' : manager.GetCacheAt(i)->GetPath().back();
        return paths;
    };
    EXPECT_EQ(list(), ".Ab");
    manager.MoveCacheAfter(own, &a);
    EXPECT_EQ(list(), "A.b");
    manager.MoveCacheBefore(&b, &a);
    EXPECT_EQ(list(), "bA.");
    manager.MoveCacheBefore(&b, &b);
    EXPECT_EQ(list(), "bA.");
    // Neither the case of letters nor the kind of slash matters, but the whole path has to match,
    // as the next check shows.
    EXPECT_EQ(manager.GetCacheByPath("c:/caches\\a"), &a);
    EXPECT_EQ(manager.GetCacheByPath("c"), nullptr);

    manager.SetCurrentCacheForWriting(&a);
    const uint32_t handle = a.GetHandle();
    EXPECT_EQ(manager.GetCacheIndex(handle), 1);
    EXPECT_TRUE(manager.RemoveCache(1));
    EXPECT_EQ(manager.GetCurrentCacheForWriting(), own);
    EXPECT_EQ(manager.GetCacheByHandle(handle), nullptr);
    // The removal left "b.", so index 1 is now the default cache, which may not go.
    EXPECT_FALSE(manager.RemoveCache(1));
    EXPECT_EQ(log.GetText(), "Cannot remove the default cache.\n");
}

TEST_F(CachingManagerTest, FindsVersionsInAllCaches)
{
    const char* url = "http://server/Level1.bundle";
    Store("a", Name("Level1", 1));
    Store("b", Name("Level1", 1));
    Store("b", Name("Level1", 2));
    Open("a");
    Cache& b = Open("b");
    CachingManager& manager = GetCachingManager();
    // Version 1 is in both folders but is listed once.
    EXPECT_EQ(List(manager.GetCachedVersions("Level1")), "12");

    CachingManager::CachedVersion found;
    EXPECT_TRUE(manager.FindCachedVersion(url, "", Hash(2), found));
    EXPECT_EQ(found.cache, &b);
    const int64_t now = DateTime::Now().ToUnixSeconds();
    EXPECT_TRUE(manager.MarkAsUsed(url, "", Hash(2)));
    VersionInfo info;
    EXPECT_TRUE(ReadVersionInfoFile(found.folder, info));
    EXPECT_GE(info.lastUsed, now);
    // Stored with kLater as its last use, the version now carries the current time, which proves
    // that the file was rewritten.
    EXPECT_LT(info.lastUsed, kLater);

    EXPECT_FALSE(manager.IsVersionCached(url, "", Hash(3)));
    EXPECT_TRUE(b.LockVersion(found.folder));
    // Puts b first, so its locked version stops ClearCache before the other caches are reached.
    manager.MoveCacheBefore(&b, manager.GetCacheAt(0));
    EXPECT_FALSE(manager.ClearCache());
    EXPECT_EQ(List(manager.GetCachedVersions("Level1")), "12") << "nothing is cleared behind the first refusal";
    manager.UnlockVersionInAllCaches(found.folder);
    EXPECT_TRUE(manager.ClearCache());
    EXPECT_EQ(List(manager.GetCachedVersions("Level1")), "");
}

TEST_F(CachingManagerTest, TakesOverWhatOlderPlayersStored)
{
    const char* url = "http://server/Level1.bundle";
    CachingManager& manager = GetCachingManager();
    // Store adds the test's folder in front of the path, so that part is cut off here.
    Store(manager.GetDefaultCache()->GetPath().substr(folder.GetPath().size()), GetLegacyCacheFolderName(url, Hash(1)));
    Cache& target = Open("target");
    manager.SetCurrentCacheForWriting(&target);

    // The legacy name is made from the URL; without one nothing is found or moved.
    EXPECT_FALSE(manager.IsVersionCached("", "Level1", Hash(1)));
    CachingManager::CachedVersion found;
    EXPECT_TRUE(manager.FindCachedVersion(url, "Level1", Hash(1), found));
    EXPECT_EQ(found.cache, &target);
    // The version has left the default cache and lies in the target under its new name.
    EXPECT_EQ(found.folder, "target/" + Name("Level1", 1));
    EXPECT_TRUE(IsFileCreated(found.dataFile));
    EXPECT_EQ(target.GetUsedBytes(), 100);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(CachingManagerTest, CleansUpAtTheStart)
{
    const auto write = [&](const char* name, const char* text)
    { return folder.Write(std::string("home/Library/Caches/") + name, text); };
    const auto isThere = [&](const char* name)
    { return IsFileOrDirectoryCreated(AppendPathName(GetCachesFolder(), name)); };
    // These files have to be there before GetCachingManager is first called, because the
    // constructor does the cleaning.
    write("Expired/__info", "1600000000\n1\n0\n");
    write("Expired/level/data", "");
    write("Fresh/__info", "9000000000\n1\n0\n");
    // Its info file cannot be read as one of a cache, so the folder must stay.
    write("Other/__info", "text of another application\n");
    write("Used/__info", "1600000000\n1\n0\n");
    // Looks like an expired cache, but the purge passes over Temp. Only this file goes, while
    // newer and locked folders beside it stay.
    write("Temp/__info", "1600000000\n1\n0\n");
    // Nobody holds this lock file, so the folder counts as left behind.
    write("Temp/abandoned/__lock", "");
    write("Temp/new/__data", "");
    write("Temp/old/__data", "");
    // Access and modification time, one second after the start of 1970. Age alone separates
    // Temp/old from Temp/new, as neither has a lock file.
    constexpr utimbuf kLongAgo = {1, 1};
    utime(AppendPathName(GetCachesFolder(), "Temp/old").c_str(), &kLongAgo);
    // These hold the locks until the test ends, as a running game would.
    File used, written;
    EXPECT_TRUE(FileSystemEntry(write("Used/level/__lock", "").c_str()).Lock(kFileLockExclusive, &used));
    EXPECT_TRUE(FileSystemEntry(write("Temp/written/__lock", "").c_str()).Lock(kFileLockExclusive, &written));
    GetCachingManager();

    EXPECT_FALSE(isThere("Expired"));
    for (const char* name : {"Fresh", "Other", "Used", "Temp/written", "Temp/new"})
        EXPECT_TRUE(isThere(name)) << name;
    for (const char* name : {"Temp/__info", "Temp/abandoned", "Temp/old"})
        EXPECT_FALSE(isThere(name)) << name;
}
