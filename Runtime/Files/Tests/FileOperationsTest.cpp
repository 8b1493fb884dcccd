/*
 * Checks the path-based file helpers and FileWrapper against real files in a temporary folder.
 * Relative names such as "a/b" resolve inside m_Folder, which the fixture inherits, so what one
 * helper makes the next one finds under the same short name. One test swaps the global file system
 * for a fake disk and must put the old one back. The last test needs no files and works on the
 * process's limit for open files.
 */
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/FileWrapper.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/TemporaryFileSystem.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <sys/resource.h>
#include <unistd.h>

using testing::ElementsAre;

namespace
{
class FileOperationsTest : public testing::Test, protected TemporaryFileSystem
{
protected:
    static bool Write(core::string_ref path, core::string_ref text)
    {
        return WriteBytesToFile(text.data(), text.size(), path);
    }
    static core::string Read(core::string_ref path)
    {
        core::string text;
        // A failed read comes back as the text "failed", so a test must not use that word as a
        // file's contents.
        return ReadTextFile(text, path) ? text : "failed";
    }
};
} // namespace

TEST_F(FileOperationsTest, CreatesFolders)
{
    EXPECT_TRUE(CreateDirectoryRecursive("a/b/c"));
    // A folder that exists already counts as success, as does a file in EnsureFileExists below; a
    // name taken by the other kind fails.
    EXPECT_TRUE(CreateDirectory("a/b"));
    EXPECT_TRUE(IsDirectoryCreated("a/b/c"));
    EXPECT_TRUE(IsParentDirectoryCreated("a/b/new"));
    EXPECT_FALSE(IsParentDirectoryCreated("a/missing/new"));
    EXPECT_FALSE(IsFileCreated("a"));
    EXPECT_TRUE(IsAbsoluteFilePath(m_Folder));
    EXPECT_FALSE(IsAbsoluteFilePath("a"));

    EXPECT_TRUE(EnsureFileExists("a/file"));
    EXPECT_TRUE(EnsureFileExists("a/file"));
    EXPECT_FALSE(EnsureFileExists("a"));
    EXPECT_FALSE(CreateDirectory("a/file"));
    EXPECT_FALSE(EnsureDirectoryExists("a/file", kRecursive));
    EXPECT_TRUE(IsFileCreated("a/file"));

    testing::internal::CaptureStdout();
    EXPECT_FALSE(CreateDirectory("missing/folder"));
    EXPECT_THAT(testing::internal::GetCapturedStdout(), testing::HasSubstr("/missing/folder' failed: "));

    EXPECT_TRUE(DeleteIfExists("a", kRecursive));
    EXPECT_FALSE(DeleteIfExists("a", kRecursive));
    EXPECT_FALSE(IsFileOrDirectoryCreated(""));
}

TEST_F(FileOperationsTest, ReadsAndWritesWholeFiles)
{
    EXPECT_TRUE(Write("empty", ""));
    EXPECT_TRUE(Write("text", "0123456789"));
    EXPECT_EQ(Read("empty"), "");
    EXPECT_EQ(Read("text"), "0123456789");
    EXPECT_EQ(Read("missing"), "failed");
    EXPECT_EQ(GetFileLength("text"), 10u);
    char part[3] = {};
    // Two bytes from offset 4 are "45", and the third byte of part stays zero to end the string.
    // From offset 9 just one byte is left, so the same request fails instead of coming back short.
    EXPECT_TRUE(ReadFileRange("text", part, 4, 2));
    EXPECT_STREQ(part, "45");
    EXPECT_FALSE(ReadFileRange("text", part, 9, 2));
}

TEST_F(FileOperationsTest, Moves)
{
    Write("from", "new");
    Write("to", "old");
    CreateDirectory("folder");
    EXPECT_TRUE(MoveFileOrDirectory("from", "to"));
    EXPECT_EQ(Read("to"), "new");
    EXPECT_FALSE(IsFileCreated("from"));

    // These fail at once.
    CapturedLog log;
    EXPECT_FALSE(MoveFileOrDirectory("to", "folder"));
    EXPECT_FALSE(MoveFileOrDirectory("to", "missing/to"));
    EXPECT_FALSE(MoveFileReplacing("folder", "other"));
    EXPECT_EQ(log.GetText(), "Path folder is a directory\n");
    // On a disk that ignores case, both names mean the same folder, which must not count as an
    // occupied destination.
    EXPECT_TRUE(MoveFileOrDirectory("folder", "Folder"));
}

TEST_F(FileOperationsTest, MovesAreTriedAgainOnlyIfTimeMayHelp)
{
    struct CountingFileSystem : LocalFileSystem
    {
        bool Move(FileSystemEntry& source, FileSystemEntry&) override
        {
            // The first try fails with an unknown error, which is worth another try; the second is
            // denied access, which ends the attempts. A count of 1 would mean no retry, and 3 a
            // retry after the denial.
            source.error = ++moves == 2 ? kFileErrorAccessDenied : kFileErrorUnknown;
            return false;
        }
        int moves = 0;
    };
    auto* disk = NewWithLabel<CountingFileSystem>(kMemFile);
    VirtualFileSystem fileSystem(disk);
    SetFileSystem(&fileSystem);
    EXPECT_FALSE(MoveFileReplacing("/from", "/to"));
    EXPECT_EQ(disk->moves, 2);
    // The global pointer has to leave fileSystem before that local object is destroyed.
    SetFileSystem(&m_FileSystem);
}

TEST_F(FileOperationsTest, ListsFolders)
{
    CreateDirectoryRecursive("data/sub");
    Write("data/b", "");
    Write("data/sub/a", "");
    const auto list = [](FolderContentsNames names, core::string_ref base, bool recursive)
    {
        std::set<core::string> contents;
        GetFolderContentsAtPath("data", contents, names, base, recursive);
        return contents;
    };
    EXPECT_THAT(list(kNamesFromCurrentFolder, "", true), ElementsAre("data/b", "data/sub", "data/sub/a"));
    EXPECT_THAT(list(kNamesFromBase, m_Folder + "/data", false), ElementsAre("b", "sub"));
    EXPECT_THAT(list(kFullNames, "", false), ElementsAre(m_Folder + "/data/b", m_Folder + "/data/sub"));
}

TEST_F(FileOperationsTest, FindsUniqueNames)
{
    const core::string first = CreateUniqueTemporaryDirectory("cache/Temp-", 3);
    const core::string second = CreateUniqueTemporaryDirectory("cache/Temp-", 3);
    EXPECT_TRUE(IsDirectoryCreated(first));
    EXPECT_TRUE(IsDirectoryCreated(second));
    EXPECT_NE(first, second);
    EXPECT_EQ(first.size(), strlen("cache/Temp-") + 32);

    Write("file", "");
    CapturedLog log;
    // No folder can be made below a plain file, so both tries fail, with one line logged for each.
    EXPECT_EQ(CreateUniqueTemporaryDirectory("file/", 2), "");
    const std::string text = log.GetText();
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 2);
}

TEST_F(FileOperationsTest, FollowsLinks)
{
    Write("target", "");
    // symlink resolves names from the process's working directory, not from the file system's
    // current folder, hence the absolute paths.
    ASSERT_EQ(symlink((m_Folder + "/target").c_str(), (m_Folder + "/link").c_str()), 0);
    EXPECT_EQ(GetLastPathNameComponent(ResolveSymbolicLink("link")), "target");
    EXPECT_EQ(ResolveSymbolicLink("target"), "target");
    EXPECT_EQ(MakeAbsolutePath("a\\b"), m_Folder + "/a/b");
    EXPECT_EQ(MakeAbsolutePath(""), "");
}

TEST_F(FileOperationsTest, WrappedFilesKeepTheirPosition)
{
    FileWrapper file;
    EXPECT_FALSE(file.Open("missing/file", kFileModeWrite));
    ASSERT_TRUE(file.Open("file", kFileModeReadWrite));
    EXPECT_TRUE(file.Write("0123456789", 10));
    char text[8] = {};
    // ReadAt moves the position too: it ends at 5, so the next Read gets "56" and ends at 7.
    EXPECT_EQ(file.ReadAt(2, text, 3), 3u);
    EXPECT_EQ(file.Read(text + 3, 2), 2u);
    EXPECT_STREQ(text, "23456");
    EXPECT_EQ(file.ReadAt(8, text, 8), 2u);
    EXPECT_EQ(file.ReadAt(0, text, 2), 2u);
    // The ReadAt from 0 left the position at 2, so x replaces the digit 2 and the next Read starts
    // at 3. It puts "34" over the start of text, whose tail "456" is left from before.
    EXPECT_TRUE(file.Write("x", 1));
    EXPECT_EQ(file.Read(text, 2), 2u);
    EXPECT_STREQ(text, "34456");
    EXPECT_TRUE(file.Seek(-1, kSeekEnd));
    EXPECT_EQ(file.GetPosition(), 9u);
    EXPECT_TRUE(file.Close());
    EXPECT_FALSE(file.IsOpen());
}

TEST(OpenFileLimit, IsRaisedAndNeverLowered)
{
    rlimit before, after;
    getrlimit(RLIMIT_NOFILE, &before);
    RaiseOpenFileLimit();
    getrlimit(RLIMIT_NOFILE, &after);
    // With a hard limit of 4096 the soft one must reach 4096; with a hard limit above 10240, at
    // least 10240.
    EXPECT_GE(after.rlim_cur, std::min<rlim_t>(10240, before.rlim_max));
    EXPECT_EQ(after.rlim_max, before.rlim_max);
}
