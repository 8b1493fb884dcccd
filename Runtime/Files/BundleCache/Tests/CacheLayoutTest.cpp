/*
 * Checks the helpers that turn bundles into folder names, keep paths inside a folder and read or
 * write the small text files of the cache. The first tests work on strings alone; the info file
 * tests write __info into the test's folder and read it back through the path ".".
 */
#include "Runtime/Files/BundleCache/CacheLayout.h"
#include "Runtime/Files/FileOperations.h"
#include "Tests/Support/LoadingSystem.h"

#include <gtest/gtest.h>

struct CacheLayoutTest : testing::Test, LoadingSystem
{
};

TEST_F(CacheLayoutTest, NamesVersions)
{
    const core::string text = "000102030405060708090a0b0c0d0e0f";
    const Hash128 hash = StringToHash128(text);
    EXPECT_EQ(GetVersionFolderName("http://host/a", "Bundles/level1", hash), "Bundles/level1/" + text);
    // Without a name, the last part of the URL serves, minus query and extension. The query has to
    // go first, or its slash would make 3 the name.
    EXPECT_EQ(GetVersionFolderName("http://host/dir/Level1.bundle?v=2/3", "", hash), "Level1/" + text);
    // Backslashes separate too, and only the last extension is dropped.
    EXPECT_EQ(GetVersionFolderName("c:\\dir\\Level.1.bundle", "", hash), "Level.1/" + text);

    EXPECT_EQ(GetLegacyCacheFolderName("http://host/a.bundle?x=1/2", Hash128()),
              "da4b9237bacccdf19c0760cab7aec4a8359010b0");
    EXPECT_EQ(GetLegacyCacheFolderName("http://host/a.bundle?x=1", hash), "2969c06b113b29142cff54a37378e3ac4b018c3c");
}

TEST_F(CacheLayoutTest, KnowsWhatLeadsOutOfAFolder)
{
    // Each path stands beside its expected result, which is empty both for an empty path and for a
    // refused one. Only parts that are exactly "." or ".." are refused; "..a" and "..." are
    // ordinary names. The explicit length 6 keeps the null character and the b behind it in the
    // input.
    constexpr std::pair<core::string_ref, const char*> kCases[] = {
        {"a/b", "a/b"},
        {"/a//b/", "a/b"},
        {"a\\b", "a/b"},
        {"..a/b..c/...", "..a/b..c/..."},
        {"", ""},
        {"//", ""},
        {"..", ""},
        {"a/../..", ""},
        {"a\\..\\..\\b", ""},
        {"./a", ""},
        {{"a/..\0b", 6}, ""},
    };
    for (const auto& [path, inside] : kCases)
        EXPECT_EQ(GetPathInside(path), inside) << path.data();
}

TEST_F(CacheLayoutTest, FindsTheHashInAManifest)
{
    const char* manifest = "ManifestFileVersion: 0\nCRC: 1\nHashes:\n  AssetFileHash:\n    serializedVersion: 2\n"
                           "    Hash: 00ff\n  TypeTreeHash:\n    Hash: 11\n";
    // The hash beneath AssetFileHash counts, not the 11 beneath TypeTreeHash.
    EXPECT_EQ(ParseManifestHash(manifest), "00ff");
    // Skipping ten characters makes the text begin with "leVersion", so the first line no longer
    // marks it as a manifest.
    EXPECT_EQ(ParseManifestHash(manifest + 10), "") << "another file";
    // Here AssetFileHash stands before Hashes and therefore does not count.
    EXPECT_EQ(ParseManifestHash("ManifestFileVersion: 0\n  AssetFileHash:\n    Hash: 1\nHashes:\n"), "");
}

TEST_F(CacheLayoutTest, RefusesDamagedInfoFiles)
{
    const auto isCache = [&](const char* text)
    {
        int64_t expiryTime, oldestUse;
        folder.Write("__info", text);
        return ReadCacheInfoFile(".", expiryTime, oldestUse);
    };
    EXPECT_TRUE(isCache("1700000000\n1\n0\n"));
    // A missing final newline is refused as well: the file may have been cut off in the middle of
    // a number.
    for (const char* text :
         {"", "17", "1700000000\n", "1700000000\n0\n5\n", "1700000000\n1\n5", "x\n1\n5\n", "-1\n5\n1\n"})
        EXPECT_FALSE(isCache(text)) << text;

    VersionInfo info;
    const auto isVersion = [&](const char* text)
    {
        folder.Write("__info", text);
        return ReadVersionInfoFile(".", info);
    };
    // The lines are -1, the time of last use, the number of files and then that many names.
    EXPECT_TRUE(isVersion("-1\n5000000000\n2\n__data\nmore\n"));
    EXPECT_EQ(info.lastUsed, 5000000000);
    EXPECT_EQ(info.files, (dynamic_array<core::string>{"__data", "more"}));
    // The count must match the names that follow: one file without a name fails, and so does a
    // count of 2000000000 with a single name.
    for (const char* text : {"", "-1\n", "-1\n5\n1\n", "0\n5\n1\n__data\n", "-1\n5\n2000000000\n__data\n"})
        EXPECT_FALSE(isVersion(text)) << text;
}

TEST_F(CacheLayoutTest, WritesInfoFiles)
{
    core::string text;
    EXPECT_TRUE(WriteCacheInfoFile(".", 5000000000, 7));
    EXPECT_TRUE(ReadTextFile(text, "__info"));
    EXPECT_EQ(text, "5000000000\n1\n7\n");
    EXPECT_TRUE(WriteVersionInfoFile(".", {5000000000, {"__data"}}));
    EXPECT_TRUE(ReadTextFile(text, "__info"));
    EXPECT_EQ(text, "-1\n5000000000\n1\n__data\n");
    // The folder is not created for the caller; writing into a missing one fails.
    EXPECT_FALSE(WriteVersionInfoFile("missing", {1, {"__data"}}));

    std::set<core::string> contents;
    GetFolderContentsAtPath(".", contents, kNamesFromBase, folder.GetPath().c_str());
    EXPECT_EQ(contents.size(), 1u) << "nothing else stays behind";
}
