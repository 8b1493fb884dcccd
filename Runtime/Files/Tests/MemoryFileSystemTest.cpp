/*
 * Checks the file system behind "mem:/" paths, which the fixture mounts on entry and gives back on
 * exit. One test runs 4000 random writes, copies, deletes and reads and compares them with a plain
 * map from name to contents. The other walks through folders, moves, copies and files opened
 * twice. Files made there hold their first path as text, so a later read tells where the contents
 * came from.
 */
#include "Runtime/Files/MemoryFileSystem.h"
#include "Runtime/Files/File.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Tests/Support/LoadingSystem.h"

#include <gtest/gtest.h>
#include <map>
#include <random>

namespace
{
struct MemoryFileSystemTest : testing::Test, LoadingSystem
{
    MemoryFileSystemTest() { GetFileSystem()->AcquireMemoryFileSystem(); }
    // This body runs before the bases are destroyed, so the file system is still there to be told.
    ~MemoryFileSystemTest() { GetFileSystem()->ReleaseMemoryFileSystem(); }

    static std::string ReadAll(const std::string& path)
    {
        File file;
        std::string bytes(100000, '?');
        uint64_t size = 0;
        if (!file.Open(path, kFileModeRead) || !file.Read(bytes.size(), bytes.data(), size))
            return "none";
        return bytes.substr(0, size);
    }
    static bool WriteAt(const std::string& path, uint64_t position, const std::string& bytes, FileMode mode)
    {
        File file;
        uint64_t size;
        return file.Open(path, mode) && file.WriteAt(position, bytes.size(), bytes.data(), size);
    }
};
} // namespace

TEST_F(MemoryFileSystemTest, RandomOperationsEqualAModel)
{
    std::mt19937 random(11);
    std::map<std::string, std::string> model;
    // "a" is a file and also the start of "a/b", and "a-b" sorts between the two, since '-' comes
    // before '/'.
    const char* const names[] = {"a", "a-b", "a/b", "a/B/c", "ab", "d"};
    const auto path = [](const std::string& name) { return "mem:/" + name; };
    const auto key = [](std::string name)
    {
        for (char& letter : name)
            letter = char(std::tolower(letter));
        return name;
    };
    for (int i = 0; i < 4000; ++i)
    {
        const std::string name = names[random() % std::size(names)], other = names[random() % std::size(names)];
        FileSystemEntry entry(path(name)), otherEntry(path(other));
        switch (random() % 4)
        {
        case 0:
        {
            const uint64_t position = random() % 20000;
            const std::string bytes(random() % 9000, char('a' + random() % 26));
            ASSERT_TRUE(WriteAt(path(name), position, bytes, kFileModeReadWrite));
            std::string& expected = model[key(name)];
            // A write beyond the end fills the gap with zeros: 50 bytes at 300 in a file of 100
            // make 350, with zeros from 100 to 299. Even a write of no bytes lengthens the file to
            // its position.
            expected.resize(std::max<size_t>(expected.size(), position + bytes.size()));
            expected.replace(position, bytes.size(), bytes);
            break;
        }
        case 1:
            ASSERT_EQ(entry.handler->Copy(entry, otherEntry), name != other && model.contains(key(name)));
            if (name != other && model.contains(key(name)))
                model[key(other)] = model[key(name)];
            break;
        case 2:
            ASSERT_EQ(entry.Delete(), model.erase(key(name)) == 1);
            break;
        default:
            const auto expected = model.find(key(name));
            ASSERT_EQ(ReadAll(path(name)), expected != model.end() ? expected->second : "none");
        }
    }
}

TEST_F(MemoryFileSystemTest, DirectoriesAreListedMovedAndDeleted)
{
    FileSystemEntry directory("mem:/Dir");
    EXPECT_TRUE(directory.CreateDirectory());
    // The last two share the letters of the folder's name without lying in it. Nothing creates sub
    // as a folder of its own, so the lists below do not show it.
    for (const char* path : {"mem:/Dir/File.txt", "mem:/dir/sub/x", "mem:/dir-other", "mem:/dirt"})
        EXPECT_TRUE(WriteAt(path, 0, path, kFileModeWrite)) << path;
    const auto list = [](const char* path, bool recursive)
    {
        dynamic_array<FileEntryInfo> found;
        GetFileSystem()->Enumerate(path, found, recursive, 0);
        std::string names;
        for (const FileEntryInfo& info : found)
            names += std::string(info.path) + " ";
        return names;
    };
    EXPECT_EQ(list("mem:/dir", false), "mem:/Dir/File.txt ");
    EXPECT_EQ(list("mem:/dir", true), "mem:/Dir/File.txt mem:/dir/sub/x ");

    FileSystemEntry moved("mem:/Moved");
    EXPECT_TRUE(directory.handler->Move(directory, moved));
    EXPECT_EQ(ReadAll("mem:/moved/SUB/x"), "mem:/dir/sub/x");
    EXPECT_EQ(list("mem:/", true), "mem:/dir-other mem:/dirt mem:/Moved mem:/Moved/File.txt mem:/Moved/sub/x ");
    EXPECT_FALSE(moved.Delete());
    EXPECT_TRUE(moved.Delete(kRecursive));
    EXPECT_EQ(list("mem:/", true), "mem:/dir-other mem:/dirt ");

    FileSystemEntry deep("mem:/up/up"), up("mem:/up");
    for (const char* path : {"mem:/up/up/up/x", "mem:/up/up/x"})
        EXPECT_TRUE(WriteAt(path, 0, path, kFileModeWrite));
    EXPECT_TRUE(deep.CreateDirectory());
    // The children move up by one level: up/up/x becomes up/x, and up/up/up/x takes the name
    // up/up/x that the other one had. Moved in the wrong order, one would overwrite the other.
    EXPECT_TRUE(deep.handler->Move(deep, up)) << "into the place of its parent";
    EXPECT_EQ(ReadAll("mem:/up/up/x") + ReadAll("mem:/up/x"), "mem:/up/up/up/xmem:/up/up/x");
    EXPECT_EQ(ReadAll("mem:/up"), "");

    FileSystemEntry other("mem:/dir-other"), written("mem:/up/x");
    EXPECT_FALSE(other.handler->Copy(other, up)) << "a directory stays one";
    {
        File displaced;
        EXPECT_TRUE(displaced.Open("mem:/up/x", kFileModeWrite));
        // The target is open for writing, yet the copy succeeds, and what it put there is still
        // found after displaced has gone.
        EXPECT_TRUE(other.handler->Copy(other, written));
    }
    EXPECT_EQ(ReadAll("mem:/up/x"), "mem:/dir-other");

    // One writer; whoever reads already sees what he writes.
    File reader, writer, late;
    char text[3] = {};
    uint64_t size;
    // The reader came first and may stay; while the writer is open, a new reader is refused.
    EXPECT_TRUE(reader.Open("mem:/dirt", kFileModeRead));
    EXPECT_TRUE(writer.Open("mem:/dirt", kFileModeWrite));
    EXPECT_FALSE(late.Open("mem:/dirt", kFileModeRead));
    EXPECT_TRUE(writer.Write(2, "hi", size));
    EXPECT_TRUE(reader.ReadAt(0, 2, text, size));
    EXPECT_STREQ(text, "hi");
}
