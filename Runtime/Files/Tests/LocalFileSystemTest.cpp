/*
 * Checks how the local disk backend treats real files: open modes, moves, copies, links, locks and
 * the shaping of paths. The fixture turns short names into absolute ones with Path and writes and
 * reads small texts through File. Tests then work on FileSystemEntry objects and the handler
 * behind them, with direct system calls to make pipes and symbolic links.
 */
#include "Runtime/Files/LocalFileSystem.h"
#include "Runtime/Files/File.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Tests/Support/TemporaryFileSystem.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <sys/stat.h>
#include <unistd.h>

namespace
{
struct LocalFileSystemTest : testing::Test, TemporaryFileSystem
{
    core::string Path(const char* name) { return m_FileSystem.ToAbsolutePath(name); }
    void Write(const char* name, core::string_ref text, FileMode mode = kFileModeWrite)
    {
        File file;
        uint64_t written;
        ASSERT_TRUE(file.Open(Path(name), mode));
        ASSERT_TRUE(file.Write(text.size(), text.data(), written));
    }
    core::string Read(const char* name)
    {
        char buffer[64];
        uint64_t count = 0;
        File file;
        file.Open(Path(name), kFileModeRead);
        file.Read(sizeof(buffer), buffer, count);
        return core::string(buffer, count);
    }
};
} // namespace

TEST_F(LocalFileSystemTest, NeitherPipesNorHalfPathsAreTaken)
{
    Write("a", "text");
    // As a C string this path would end at the zero byte and name the existing file a, so it has
    // to be refused as a whole.
    EXPECT_FALSE(FileSystemEntry(Path("a") + core::string("\0.png", 5)).Exists());

    FileSystemEntry pipe(Path("pipe")), destination(Path("a"));
    // Opening a pipe for reading can wait forever for a writer, so Copy has to refuse it, and
    // before the destination is emptied.
    ASSERT_EQ(mkfifo(pipe.Path(), 0600), 0);
    EXPECT_FALSE(pipe.handler->Copy(pipe, destination));
    EXPECT_EQ(Read("a"), "text");
}

TEST_F(LocalFileSystemTest, OpensInEveryMode)
{
    File file;
    EXPECT_FALSE(file.Open(Path("a"), kFileModeRead));
    EXPECT_EQ(file.GetEntry().error, kFileErrorNotFound);

    Write("a", "0123456789");
    Write("a", "ab", kFileModeAppend);
    EXPECT_EQ(Read("a"), "0123456789ab");
    // Opening for reading and writing keeps the contents and starts at 0, so "xy" covers "01".
    // Opening for writing, two steps further down, empties the file first.
    Write("a", "xy", kFileModeReadWrite);
    EXPECT_EQ(Read("a"), "xy23456789ab");
    Write("a", "new");
    EXPECT_EQ(Read("a"), "new");
    Write("b", "made", kFileModeReadWrite);
    EXPECT_EQ(Read("b"), "made");

    char buffer[8];
    uint64_t count;
    ASSERT_TRUE(file.Open("a", kFileModeRead)) << "in the current directory";
    // The file holds "new", so eight bytes from offset 1 come back as the two bytes "ew". The
    // position then stands at the end, where a read that gets nothing counts as a failure.
    EXPECT_TRUE(file.ReadAt(1, 8, buffer, count));
    EXPECT_EQ(count, 2u);
    EXPECT_FALSE(file.Read(8, buffer, count)) << "at the end";
    EXPECT_EQ(count, 0u);
}

TEST_F(LocalFileSystemTest, OpenFilesKeepTheirSizeWhenOthersTakeTheirPlace)
{
    Write("a", "0123456789");
    Write("b", "new");
    File file;
    ASSERT_TRUE(file.Open(Path("a"), kFileModeRead));
    FileSystemEntry next(Path("b")), place(Path("a"));
    // The name now leads to the three-byte file, while the open file keeps the ten bytes it was
    // opened on.
    ASSERT_TRUE(next.Move(place));
    EXPECT_EQ(file.GetSize(), 10u);
    EXPECT_EQ(place.GetSize(), 3u);
}

TEST_F(LocalFileSystemTest, MakesListsAndDeletesFolders)
{
    EXPECT_TRUE(m_FileSystem.CreateDirectoryRecursive(Path("x/y/z")));
    EXPECT_TRUE(m_FileSystem.CreateDirectoryRecursive(Path("x/y/z"))) << "all there already";
    Write("x/y/.hidden", "1234");
    Write("x/file", "12");
    // A recursive delete that followed this link would carry on in the root folder.
    ASSERT_EQ(symlink("/", Path("x/link").c_str()), 0);

    dynamic_array<FileEntryInfo> found;
    EXPECT_TRUE(m_FileSystem.Enumerate(Path("x/y"), found, true, kSkipHiddenFiles));
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].path, Path("x/y/z"));
    EXPECT_TRUE(found[0].isDirectory);

    EXPECT_FALSE(FileSystemEntry(Path("x")).Delete()) << "not empty";
    EXPECT_TRUE(FileSystemEntry(Path("x")).Delete(kRecursive)) << "the link goes, not what it leads to";
    EXPECT_FALSE(FileSystemEntry(Path("x")).Exists());
}

TEST_F(LocalFileSystemTest, CopiesNoFileOntoItself)
{
    Write("a", "text");
    ASSERT_EQ(symlink("a", Path("link").c_str()), 0);
    FileSystemEntry file(Path("a")), link(Path("link")), copy(Path("copy"));
    // Both names lead to one file; opening the destination for writing would empty the source
    // before it is read.
    EXPECT_FALSE(file.handler->Copy(file, link));
    EXPECT_EQ(Read("a"), "text");
    ASSERT_TRUE(file.handler->SetReadOnly(file, true));
    EXPECT_TRUE(file.handler->Copy(link, copy));
    EXPECT_EQ(Read("copy"), "text");
    EXPECT_TRUE(copy.handler->IsReadOnly(copy));
}

TEST_F(LocalFileSystemTest, ListsFoldersThatLinkToEachOther)
{
    m_FileSystem.CreateDirectoryRecursive(Path("a/b"));
    // This link leads back to a, which is being listed already, so it is named but not entered.
    // The next one leads to a/b, which is not above it, so the contents of b appear a second time
    // as same/up.
    ASSERT_EQ(symlink("..", Path("a/b/up").c_str()), 0);
    ASSERT_EQ(symlink("b", Path("a/same").c_str()), 0);

    dynamic_array<FileEntryInfo> found;
    EXPECT_TRUE(m_FileSystem.Enumerate(Path("a"), found, true, 0));
    std::map<core::string, bool> links;
    for (const FileEntryInfo& info : found)
        links[info.path.substr(Path("a/").size())] = info.isSymLink;
    EXPECT_EQ(links, (std::map<core::string, bool>{{"b", false}, {"b/up", true}, {"same", true}, {"same/up", true}}));
}

TEST_F(LocalFileSystemTest, SeesLocksOfItsOwnProcess)
{
    FileSystemEntry entry(Path("lock"));
    EXPECT_FALSE(entry.IsLocked());
    File holder;
    ASSERT_TRUE(entry.Lock(kFileLockExclusive, &holder));
    // POSIX record locks do not conflict within one process, so by them alone a second entry for
    // the path would not notice the first one's lock.
    EXPECT_TRUE(FileSystemEntry(Path("lock")).IsLocked());
    EXPECT_FALSE(FileSystemEntry(Path("lock")).Lock(kFileLockExclusive));
    holder.Close();
    EXPECT_FALSE(FileSystemEntry(Path("lock")).IsLocked());
}

TEST_F(LocalFileSystemTest, TellsPathsApart)
{
    setenv("HOME", "/home/me", 1);
    m_FileSystem.SetCurrentDirectory("/game/Data");
    EXPECT_EQ(m_FileSystem.ToAbsolutePath("data/x"), "/game/Data/data/x");
    EXPECT_EQ(m_FileSystem.ToAbsolutePath("~/x"), "/home/me/x");
    EXPECT_EQ(m_FileSystem.ToAbsolutePath("/x"), "/x");
    EXPECT_STREQ(FileSystemEntry("C:\\x\\y").Path(), "C:/x/y");
    EXPECT_EQ(strlen(FileSystemEntry(core::string(2000, 'a')).Path()), 1039u);

    LocalFileSystem& local = m_FileSystem.GetLocalFileSystem();
    core::string parent;
    EXPECT_TRUE(local.GetParentDirectory("/a/b/", parent));
    EXPECT_EQ(parent, "/a");
    // A name in the root has the empty text as its parent, and the result tells this from having
    // none: "x" has no slash and gives false.
    EXPECT_TRUE(local.GetParentDirectory("/x", parent));
    EXPECT_EQ(parent, "");
    EXPECT_FALSE(local.GetParentDirectory("x", parent));
    EXPECT_STREQ(local.GetFileName("a\\b.txt"), "b.txt");
}
