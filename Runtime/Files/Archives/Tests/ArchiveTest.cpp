#include "Tests/Support/GameData/Archive.h"
#include "Runtime/Files/Archives/ArchiveFileSystem.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/LoadingSystem.h"

#include <gtest/gtest.h>
#include <random>
#include <thread>

namespace
{
using GameData::BlockKind;

struct ArchiveTest : testing::Test, LoadingSystem
{
    ArchiveTest()
    {
        std::mt19937 random(7);
        for (const char* name : {"level0", "folder/a.resS", "empty"})
        {
            std::string bytes(*name == 'e' ? 0 : 100000, ' ');
            for (char& byte : bytes)
                byte = char('a' + random() % 3);
            archive.nodes.push_back({name, bytes, 4});
        }
    }

    std::string WriteArchive()
    {
        folder.Write("archive", archive.Bytes());
        return std::string(folder.GetPath()) + "/archive";
    }
    static std::string ReadFile(const std::string& path)
    {
        File file;
        std::string bytes(1000000, '?');
        uint64_t size = 0;
        if (!file.Open(path, kFileModeRead))
            return "not there";
        file.Read(bytes.size(), bytes.data(), size);
        return bytes.substr(0, size);
    }

    GameData::Archive archive;
    CapturedLog log;
};
} // namespace

TEST_F(ArchiveTest, FilesOfAllKindsOfArchivesAreRead)
{
    struct Case
    {
        const char* signature;
        uint32_t version;
        std::vector<BlockKind> blocks;
        BlockKind info = BlockKind::LZ4;
        bool isInfoAtEnd = false;
    };
    int number = 0;
    for (const Case& test : {
             Case{"QuarnFS", 8, {BlockKind::LZ4}},
             Case{"QuarnFS", 6, {BlockKind::Stored}, BlockKind::Stored, true},
             Case{"QuarnFS", 7, {BlockKind::LZMA, BlockKind::Stored, BlockKind::LZ4}, BlockKind::LZMA},
             Case{"QuarnFS", 8, {BlockKind::StreamedLZMA}, BlockKind::LZ4, true},
             Case{"QuarnWeb", 6, {BlockKind::LZ4}},
             Case{"QuarnRaw", 3, {}},
             Case{"QuarnArchive", 5, {BlockKind::LZ4, BlockKind::StreamedLZMA}},
         })
    {
        SCOPED_TRACE(++number);
        archive.signature = test.signature;
        archive.version = test.version;
        archive.blockKinds = test.blocks;
        archive.infoKind = test.info;
        archive.isInfoAtEnd = test.isInfoAtEnd;
        archive.blockSize = 30000;

        ArchiveFileSystem archives("ns:/");
        ASSERT_TRUE(archives.MountArchive(WriteArchive(), "")) << log.GetText();
        GetFileSystem()->AddHandler(&archives);
        for (const GameData::ArchiveNode& node : archive.nodes)
            EXPECT_EQ(ReadFile("ns:/" + node.path), node.bytes);

        // Any part, from several threads at once.
        std::vector<std::thread> threads;
        std::atomic<int> faults = 0;
        for (int i = 0; i < 4; ++i)
            threads.emplace_back(
                [&, i]
                {
                    std::mt19937 random(i);
                    const std::string& expected = archive.nodes[i % 2].bytes;
                    File file;
                    file.Open("ns:/" + archive.nodes[i % 2].path, kFileModeRead);
                    for (int read = 0; read < 20; ++read)
                    {
                        const size_t position = random() % expected.size();
                        std::string bytes(random() % 50000, '?');
                        uint64_t size = 0;
                        file.ReadAt(position, bytes.size(), bytes.data(), size);
                        faults += bytes.substr(0, size) != expected.substr(position, bytes.size());
                    }
                });
        for (std::thread& thread : threads)
            thread.join();
        EXPECT_EQ(faults, 0);
        GetFileSystem()->RemoveHandler(&archives);
    }
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(ArchiveTest, DamageIsNoticed)
{
    archive.blockSize = 5000;
    const std::string whole = archive.Bytes();
    std::mt19937 random(3);
    for (int i = 0; i < 100; ++i)
    {
        std::string damaged = whole;
        if (i % 2)
            damaged.resize(random() % whole.size());
        else
            for (int byte = 0; byte < 4; ++byte)
                damaged[random() % std::min<size_t>(whole.size(), i % 3 ? 800 : whole.size())] = char(random());
        folder.Write("damaged", damaged);
        ArchiveStorage* storage = new ArchiveStorage;
        if (storage->Open(FileSystemEntry(ResolvePath("damaged")), 0, true, false) == kArchiveOK)
        {
            std::string bytes(1000, ' ');
            uint64_t size;
            for (const ArchiveNode& node : storage->GetNodes())
                storage->Read(node.offset, std::min<uint64_t>(bytes.size(), node.size), bytes.data(), size);
            storage->Close();
        }
        storage->Release();
    }
}

TEST_F(ArchiveTest, PlayerDataStandsBeforeTheFolder)
{
    const std::string path = WriteArchive();
    folder.Write("level0", "from the disk");
    folder.Write("level1", "from the disk");
    EXPECT_FALSE(GetFileSystem()->MountPlayerData(folder.GetPath(), std::string(folder.GetPath()) + "/none"));
    EXPECT_TRUE(GetFileSystem()->MountPlayerData(folder.GetPath(), path));
    const std::string root = std::string(folder.GetPath()) + "/";
    EXPECT_EQ(ReadFile(root + "level0"), archive.nodes[0].bytes);
    EXPECT_EQ(ReadFile("level0"), archive.nodes[0].bytes);
    EXPECT_EQ(ReadFile(root + "level1"), "from the disk");
    EXPECT_TRUE(FileSystemEntry(root + "new").CreateFile());
    EXPECT_EQ(ReadFile(root + "new"), "");
}
