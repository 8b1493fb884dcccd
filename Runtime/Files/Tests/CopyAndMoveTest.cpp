#include "Runtime/Files/CopyAndMove.h"
#include "GameData/Archive.h"
#include "Runtime/Files/Archives/ArchiveFileSystem.h"
#include "Runtime/Files/FileOperations.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/LoadingSystem.h"

#include <csignal>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

namespace
{
struct CopyAndMoveTest : testing::Test, LoadingSystem
{
    CopyAndMoveTest()
    {
        GetFileSystem()->AcquireMemoryFileSystem();
        folder.Write("a/x", "one");
        folder.Write("a/b/y", "");
        folder.Write("other/z", "two");
    }
    ~CopyAndMoveTest() { GetFileSystem()->ReleaseMemoryFileSystem(); }

    static FileSystemEntry At(const char* path) { return FileSystemEntry(ResolvePath(path)); }
    static bool Copy(const char* from, const char* to, ExistingDestination existing = kKeepFolder)
    {
        FileSystemEntry source = At(from), destination = At(to);
        return CopyFileOrDirectory(source, destination, existing);
    }
    static bool Move(const char* from, const char* to, ExistingDestination existing = kKeepFolder)
    {
        FileSystemEntry source = At(from), destination = At(to);
        return MoveFileOrDirectory(source, destination, existing);
    }

    /// "path=text " for each file.
    static std::string List(const char* path)
    {
        std::set<core::string> found;
        GetFolderContentsAtPath(path, found, kNamesFromBase, ResolvePath(path), kRecursive);
        std::string list;
        for (const core::string& name : found)
        {
            core::string text;
            const core::string file = core::string(path) + "/" + name;
            if (IsFileCreated(file) && ReadTextFile(text, file))
                list += std::string(name.c_str()) + "=" + text.c_str() + " ";
        }
        return list;
    }

    CapturedLog log;
};
} // namespace

TEST_F(CopyAndMoveTest, FullDisksGetNoPieces)
{
    const std::string large(200'000, 'x');
    folder.Write("large", large);
    EXPECT_TRUE(Copy("large", "mem:/large"));
    signal(SIGXFSZ, SIG_IGN);
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    for (const rlim_t size : {0, 1000, 70'000})
    {
        const rlimit full = {size, before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &full);
        EXPECT_FALSE(WriteBytesToFile(large.data(), large.size(), "written"));
        EXPECT_FALSE(Copy("large", "copied"));
        EXPECT_FALSE(Copy("mem:/large", "brought"));
        setrlimit(RLIMIT_FSIZE, &before);
        for (const char* file : {"written", "copied", "brought"})
            EXPECT_FALSE(IsFileCreated(file)) << file << " " << size;
    }
    signal(SIGXFSZ, SIG_DFL);
}

TEST_F(CopyAndMoveTest, CopiesBetweenDiskAndMemory)
{
    EXPECT_TRUE(Copy("a", "mem:/a"));
    EXPECT_EQ(List("mem:/a"), "b/y= x=one ");
    EXPECT_TRUE(Copy("mem:/a", "other"));
    EXPECT_EQ(List("other"), "b/y= x=one z=two ");
    EXPECT_TRUE(Copy("mem:/a", "other", kReplaceAnyway));
    EXPECT_EQ(List("other"), "b/y= x=one ");

    EXPECT_FALSE(Copy("other", "mem:/a/x")) << "a file stands there";
    EXPECT_EQ(List("mem:/a"), "b/y= x=one ");
    EXPECT_FALSE(Copy("a/x", "a/x"));
    EXPECT_FALSE(Copy("a", "a/b/c"));
    EXPECT_FALSE(Copy("a/b", "a", kReplaceAnyway));
    EXPECT_FALSE(Copy("nothing", "a/x"));
    EXPECT_EQ(List("a"), "b/y= x=one ");
}

TEST_F(CopyAndMoveTest, LinksLeadNoCopyIntoItself)
{
    ASSERT_EQ(symlink(At("a").Path(), At("link").Path()), 0);
    EXPECT_FALSE(Copy("a", "link/b/c"));
    EXPECT_FALSE(Copy("link/b", "a", kReplaceAnyway));
    EXPECT_EQ(List("a"), "b/y= x=one ");

    ASSERT_EQ(symlink(At("a").Path(), At("a/b/first").Path()), 0);
    ASSERT_EQ(symlink(At("a").Path(), At("a/b/second").Path()), 0);
    EXPECT_FALSE(Copy("a", "copy"));
    EXPECT_FALSE(At("copy/b/first").Exists());
}

TEST_F(CopyAndMoveTest, MovesAsAWhole)
{
    EXPECT_FALSE(Move("a", "other"));
    EXPECT_TRUE(Move("a", "other", kReplaceAnyway)); // one step, except for what stood there
    EXPECT_EQ(List("."), "other/b/y= other/x=one ");
    EXPECT_TRUE(Move("other", "mem:/a"));
    EXPECT_EQ(List("."), "");
    EXPECT_EQ(List("mem:/"), "a/b/y= a/x=one ");

    folder.Write("c/z", "two");
    EXPECT_FALSE(Move("mem:/a", "c"));
    EXPECT_TRUE(Move("mem:/a/x", "c/z"));
    EXPECT_EQ(List("."), "c/z=one ");
    EXPECT_FALSE(Move("c", "c/d"));
    EXPECT_FALSE(Move("c/z", "c", kReplaceAnyway));
    EXPECT_FALSE(Move("nothing", "c", kReplaceAnyway));
    EXPECT_EQ(List("."), "c/z=one ");
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(CopyAndMoveTest, WhatCannotBeTakenAwayIsNotMoved)
{
    GameData::Archive archive;
    archive.nodes = {{"x", "fixed"}};
    folder.Write("packed/archive", archive.Bytes()); // its folder is the archive now
    ArchiveFileSystem archives("ns:/");
    ASSERT_TRUE(archives.MountArchive(folder / "packed/archive"));
    GetFileSystem()->AddHandler(&archives);
    EXPECT_FALSE(Move("ns:/x", "other", kReplaceAnyway));
    EXPECT_FALSE(Move("ns:/x", "a/x"));
    EXPECT_EQ(List("a") + List("other"), "b/y= x=one z=two ");
    GetFileSystem()->RemoveHandler(&archives);
    EXPECT_EQ(log.GetText(), "");
}
