/*
 * Tests reading, writing and converting archives against GameData::Archive, which builds the bytes
 * of an archive from a list of nodes and a chosen layout. The fixture fills that list with the
 * same files for each test, and SetKind applies one row of kKinds to it. Most tests write the
 * archive to a folder, mount it in a local ArchiveFileSystem, add that to the global file system
 * as a handler, and compare what ReadFile returns with the nodes. The handler has to be removed
 * before the local object dies. Random damage comes from fixed seeds, so failures can be repeated.
 */
#include "GameData/Archive.h"
#include "Runtime/Core/HexText.h"
#include "Runtime/Files/Archives/ArchiveFileSystem.h"
#include "Runtime/Files/Archives/ArchiveStorageConverter.h"
#include "Runtime/Files/Archives/ArchiveStorageCreator.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/LoadingSystem.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <random>
#include <thread>

namespace
{
using GameData::BlockKind;

struct Kind
{
    const char* signature;
    uint32_t version;
    std::vector<BlockKind> blocks;
    // How the blocks info is packed, apart from the blocks themselves.
    BlockKind info = BlockKind::LZ4;
    bool isInfoAtEnd = false;
};
const Kind kKinds[] = {
    {"QuarnFS", 8, {BlockKind::LZ4}},
    {"QuarnFS", 6, {BlockKind::Stored}, BlockKind::Stored, true},
    {"QuarnFS", 7, {BlockKind::LZMA, BlockKind::Stored, BlockKind::LZ4}, BlockKind::LZMA},
    {"QuarnFS", 8, {BlockKind::StreamedLZMA}, BlockKind::LZ4, true},
    {"QuarnWeb", 6, {BlockKind::LZ4}},
    {"QuarnRaw", 3, {}},
    {"QuarnArchive", 5, {BlockKind::LZ4, BlockKind::StreamedLZMA}},
    {"QuarnWeb", 3, {}},
};

struct ArchiveTest : testing::Test, LoadingSystem
{
    ArchiveTest()
    {
        // A fixed seed gives the same files in each run.
        std::mt19937 random(7);
        for (const char* name : {"level0", "folder/a.resS", "empty"})
        {
            // The first letter picks out "empty", which gets no bytes; the two others get 100000
            // each.
            std::string bytes(*name == 'e' ? 0 : 100000, ' ');
            // Three different letters need less than two bits each, so the blocks can be
            // compressed.
            for (char& byte : bytes)
                byte = char('a' + random() % 3);
            archive.nodes.push_back({name, bytes, 4});
        }
    }

    void SetKind(const Kind& kind)
    {
        archive.signature = kind.signature;
        archive.version = kind.version;
        archive.blockKinds = kind.blocks;
        archive.infoKind = kind.info;
        archive.isInfoAtEnd = kind.isInfoAtEnd;
        // 100000 is no multiple of this, so the end of a file does not fall on the end of a full
        // block.
        archive.blockSize = 30000;
    }

    // Each call writes to the same path, so a second one takes the place of the first archive.
    std::string WriteArchive()
    {
        folder.Write("archive", archive.Bytes());
        return std::string(folder.GetPath()) + "/archive";
    }
    // Gives "not there" if the file cannot be opened, which tells a missing file from an empty
    // one. Files are cut at 1000000 bytes.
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
    for (const Kind& kind : kKinds)
    {
        if (kind.blocks.empty() && kind.signature == std::string("QuarnWeb"))
            continue; // its files are known only when they have been read
        // Names the row of kKinds in a failure's message.
        SCOPED_TRACE(&kind - kKinds);
        SetKind(kind);
        ArchiveFileSystem archives("ns:/");
        ASSERT_TRUE(archives.MountArchive(WriteArchive())) << log.GetText();
        // ASSERT_TRUE leaves the test at once, so it stands before this line. From here to
        // RemoveHandler only EXPECT is used, which goes on after a failure and so reaches the
        // removal.
        GetFileSystem()->AddHandler(&archives);
        for (const GameData::ArchiveNode& node : archive.nodes)
            EXPECT_EQ(ReadFile("ns:/" + node.path), node.bytes);

        // Any part, from several threads at once.
        std::vector<std::thread> threads;
        // The threads only count, and the check comes after they are joined.
        std::atomic<int> faults = 0;
        for (int i = 0; i < 4; ++i)
            threads.emplace_back(
                [&, i]
                {
                    // Each thread has its own generator, so nothing is shared and its reads do not
                    // depend on timing.
                    std::mt19937 random(i);
                    // Threads 0 and 2 read the first file, 1 and 3 the second. The empty third
                    // must stay out, as its size is a divisor below.
                    const std::string& expected = archive.nodes[i % 2].bytes;
                    File file;
                    file.Open("ns:/" + archive.nodes[i % 2].path, kFileModeRead);
                    for (int read = 0; read < 20; ++read)
                    {
                        const size_t position = random() % expected.size();
                        std::string bytes(random() % 50000, '?');
                        uint64_t size = 0;
                        file.ReadAt(position, bytes.size(), bytes.data(), size);
                        // Checks the count along with the bytes, because substr stops at the end:
                        // 20000 bytes asked for at 90000 must give exactly the last 10000.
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

/// By an update, or by who cleans caches, while the game runs.
TEST_F(ArchiveTest, MountedArchivesOutlastTheirFiles)
{
    const std::string path = WriteArchive(), expected = archive.nodes[0].bytes;
    ArchiveFileSystem archives("ns:/");
    ASSERT_TRUE(archives.MountArchive(path));
    GetFileSystem()->AddHandler(&archives);
    // From here on, reading works only through what the mount has kept open.
    EXPECT_TRUE(std::filesystem::remove(path));
    EXPECT_EQ(ReadFile("ns:/level0"), expected);
    archive.nodes[0].bytes = "of the next version";
    // The old file is gone from this path, so this makes a new one and does not write into the one
    // still mounted.
    WriteArchive();
    EXPECT_EQ(ReadFile("ns:/level0"), expected);
    EXPECT_EQ(log.GetText(), "");
    GetFileSystem()->RemoveHandler(&archives);

    // What is written over can't be read any more.
    ArchiveFileSystem next("ns:/");
    ASSERT_TRUE(next.MountArchive(path));
    GetFileSystem()->AddHandler(&next);
    EXPECT_EQ(ReadFile("ns:/level0"), "of the next version");
    // The contents stay the same; a changed time alone must make the next opening fail.
    std::filesystem::last_write_time(path, std::filesystem::file_time_type());
    EXPECT_EQ(ReadFile("ns:/level0"), "not there");
    EXPECT_NE(log.GetText().find("Archive file was modified while it was opened"), std::string::npos);
    GetFileSystem()->RemoveHandler(&next);
}

TEST_F(ArchiveTest, StreamedBlocksReferFarBack)
{
    // The first words are not stored a second time.
    const std::string expected = "far back" + std::string(100000, ' ') + "far back";
    constexpr core::string_ref kDigits =
        "000000040000331954e8492e27862e1a0f8bb004df90dd1edadadc31d725e639ec48877b43ed46337e7c110abdf53182c313c77ebd1e5e"
        "821c36ad31806a48a2bf75d93566ec671fdd00366a6d2bdb7657be93fffe4c7180";
    // Two digits make one byte.
    uint8_t block[kDigits.size() / 2];
    core::HexToBytes(kDigits.data(), sizeof(block), block);

    const auto stream = CreateArchiveDecompressor(kArchiveLZMA)->CreateStream(uint32_t(expected.size()));
    dynamic_array<uint8_t> decoded(expected.size(), 0);
    size_t inputSize = sizeof(block), outputSize = decoded.size();
    EXPECT_TRUE(stream->Decompress(block, inputSize, decoded.data(), outputSize, true));
    EXPECT_EQ(std::string(decoded.begin(), decoded.end()), expected);
}

// Expects no particular result, since a changed byte within the data may still open and read. The
// test passes if opening, reading and closing come back in every round.
TEST_F(ArchiveTest, DamageIsNoticed)
{
    archive.blockSize = 5000;
    const std::string whole = archive.Bytes();
    std::mt19937 random(3);
    for (int i = 0; i < 100; ++i)
    {
        // Starts from the whole archive, so damage does not add up over the rounds.
        std::string damaged = whole;
        // Odd rounds cut the archive, by at least one byte and perhaps to nothing. Even rounds
        // overwrite four bytes: anywhere if the round is a multiple of 3, else within the first
        // 800, where header and list are hit more often.
        if (i % 2)
            damaged.resize(random() % whole.size());
        else
            for (int byte = 0; byte < 4; ++byte)
                damaged[random() % std::min<size_t>(whole.size(), i % 3 ? 800 : whole.size())] = char(random());
        folder.Write("damaged", damaged);
        ArchiveStorage* storage = new ArchiveStorage;
        if (storage->Open(FileSystemEntry(ResolvePath("damaged")), 0, false) == kArchiveOK)
        {
            // A damaged list can claim any size, so reads are held to this buffer's 1000 bytes.
            std::string bytes(1000, ' ');
            uint64_t size;
            for (const ArchiveNode& node : storage->GetNodes())
                storage->Read(node.offset, std::min<uint64_t>(bytes.size(), node.size), bytes.data(), size);
            storage->Close();
        }
        storage->Release();
    }
}

// Builds archives by hand from a list of blocks, one node and raw data, so that each of the three
// can contradict the others.
TEST_F(ArchiveTest, BlocksMayBeEmptyButNotLie)
{
    // The block in the middle is a compressed one that decodes to nothing.
    const dynamic_array<ArchiveBlock> blocks = {{5, 5, kArchiveStored}, {0, 1, kArchiveLZ4}, {5, 5, kArchiveStored}};
    const auto open = [&](const dynamic_array<ArchiveBlock>& listed, uint64_t nodeSize, const char* data)
    {
        const dynamic_array<uint8_t> info = EncodeArchiveBlocksInfo(listed, {{0, nodeSize, 0, "greeting"}});
        ArchiveHeader header;
        header.signature = "QuarnFS";
        header.version = 6;
        // The info is not compressed, so both sizes are the same.
        header.compressedBlocksInfoSize = header.uncompressedBlocksInfoSize = uint32_t(info.size());
        // Without the flag for info at the end, the info comes right behind the header and the
        // data behind that.
        header.flags = kArchiveHasDirectory;
        const dynamic_array<uint8_t> start = EncodeArchiveHeader(header);
        folder.Write("made", std::string(start.begin(), start.end()) + std::string(info.begin(), info.end()) + data);
        ArchiveFileSystem archives("ns:/");
        if (!archives.MountArchive(folder / "made"))
            return std::string("refused");
        GetFileSystem()->AddHandler(&archives);
        const std::string text = ReadFile("ns:/greeting");
        GetFileSystem()->RemoveHandler(&archives);
        return text;
    };
    // The space is the one byte of the middle block: 5 + 1 + 5 bytes in the file become 5 + 0 + 5
    // of contents.
    EXPECT_EQ(open(blocks, 10, "hello world"), "helloworld");
    // One byte less than the 11 that the blocks add up to. This is refused without a message, as
    // the next line checks.
    EXPECT_EQ(open(blocks, 10, "hello worl"), "refused");
    EXPECT_EQ(log.GetText(), "");
    // The node wants 11 bytes, but the blocks decode to 10.
    EXPECT_EQ(open(blocks, 11, "hello world"), "refused");
    // Five bytes of LZ4 cannot grow to 1000000000, as the format gains at most about 255 to 1.
    EXPECT_EQ(open({{1000000000, 5, kArchiveLZ4}}, 10, "hello"), "refused");
    EXPECT_NE(log.GetText().find("Unable to read header from archive file: "), std::string::npos);
}

namespace
{
// Owns a converter and listens to it. HeaderReady chooses the output once the header is known and
// notes whether the data must be converted or can be copied.
struct Conversion : ArchiveStorageConverter::Listener
{
    Conversion(std::string outputPath, ArchiveCompression kind) : path(std::move(outputPath)), compression(kind) {}

    bool HeaderReady(ArchiveStorageConverter& archive) override
    {
        isConverted = archive.NeedsConversion(compression);
        return archive.Begin(path, compression, 20000, true);
    }
    bool DirectoryReady(const dynamic_array<ArchiveNode>& nodes) override
    {
        fileCount = nodes.size();
        return true;
    }

    std::string path;
    ArchiveCompression compression;
    bool isConverted = false;
    size_t fileCount = 0;
    // Stands last, so it is made after the members that the callbacks use, and destroyed before
    // them.
    ArchiveStorageConverter converter{*this};
};
} // namespace

TEST_F(ArchiveTest, ArchivesAreConvertedWhileTheyArrive)
{
    for (const Kind& kind : kKinds)
        for (const ArchiveCompression compression : {kArchiveLZ4, kArchiveStored})
        {
            SCOPED_TRACE(std::to_string(&kind - kKinds) + " to " + std::to_string(compression));
            SetKind(kind);
            const std::string bytes = archive.Bytes();
            Conversion conversion(folder / "converted", compression);
            // Pieces of 1, 4, 13, 40 and so on, the last cut to what is left. The first ones split
            // the header, so the converter has to wait for more input in the middle of it.
            for (size_t position = 0, size = 1; position < bytes.size(); position += size, size = 3 * size + 1)
            {
                size = std::min(size, bytes.size() - position);
                ASSERT_TRUE(conversion.converter.AddInput(&bytes[position], size));
            }
            uint32_t crc;
            ASSERT_TRUE(conversion.converter.Finish(&crc));
            EXPECT_EQ(conversion.converter.GetProgress(), 1);
            EXPECT_EQ(conversion.fileCount, archive.nodes.size());
            // A CRC is given only for converted data; a plain copy leaves 0.
            EXPECT_EQ(crc != 0, conversion.isConverted);

            ArchiveFileSystem archives("ns:/");
            ASSERT_TRUE(archives.MountArchive(folder / "converted")) << log.GetText();
            GetFileSystem()->AddHandler(&archives);
            for (const GameData::ArchiveNode& node : archive.nodes)
                EXPECT_EQ(ReadFile("ns:/" + node.path), node.bytes);
            GetFileSystem()->RemoveHandler(&archives);
        }
    EXPECT_EQ(log.GetText(), "");

    // It arrives whole, though its header tells no size.
    SetKind({"QuarnFS", 8, {BlockKind::LZ4}});
    std::string unsized = archive.Bytes();
    // The signature with its zero takes 8 bytes and the version 4, so the two version strings
    // start at 12. The size follows the zero that ends the second one.
    const size_t behindVersions = unsized.find('\0', unsized.find('\0', 12) + 1) + 1;
    // Eight zero bytes replace eight, so nothing behind them moves.
    unsized.replace(behindVersions, 8, 8, '\0');
    Conversion copying(folder / "converted", kArchiveLZ4);
    EXPECT_TRUE(copying.converter.AddInput(unsized.data(), unsized.size()) && copying.converter.Finish());
    // LZ4 to LZ4 needs no conversion, so the output equals the input byte for byte.
    EXPECT_EQ(ReadFile(folder / "converted"), unsized);

    // The CRC-32 is that of what the files hold.
    archive.nodes = {{"check", "123456789"}};
    SetKind({"QuarnFS", 8, {BlockKind::Stored}});
    const std::string bytes = archive.Bytes();
    Conversion conversion(folder / "converted", kArchiveLZ4);
    conversion.converter.AddInput(bytes.data(), bytes.size());
    uint32_t crc;
    EXPECT_TRUE(conversion.converter.Finish(&crc));
    // The well-known check value of CRC-32 for these nine digits. The output is LZ4, so this also
    // shows that the sum is taken over the contents and not over the stored bytes.
    EXPECT_EQ(crc, 0xCBF43926);

    ArchiveStorageCreator creator;
    // Init refuses the format before it opens the file, so the archive already at this path is not
    // touched.
    EXPECT_FALSE(creator.Init(folder / "converted", {.compression = kArchiveLZMA}));
    EXPECT_EQ(log.GetText(), "Compressing this format (1) is not supported on this platform.\n");
}

TEST_F(ArchiveTest, BlocksOfSeveralKindsAreWrittenBehindOrBeforeTheirList)
{
    const std::string path = std::string(folder.GetPath()) + "/written";
    // The third file is empty. The two others give one stored block of 100000 bytes and four LZ4
    // blocks, of 30000, 30000, 30000 and 10000; the last of these is written when the third
    // BeginBlock ends it. The empty file adds no block.
    constexpr ArchiveCompression kCompressions[] = {kArchiveStored, kArchiveLZ4, kArchiveStored};
    for (const bool infoAtStart : {false, true})
    {
        ArchiveStorageCreator creator;
        ASSERT_TRUE(creator.Init(path, {.infoAtStart = infoAtStart}));
        ArchiveNode node;
        for (size_t i = 0; i < archive.nodes.size(); ++i)
        {
            const std::string& bytes = archive.nodes[i].bytes;
            EXPECT_TRUE(creator.BeginBlock(kCompressions[i], 30000));
            EXPECT_TRUE(creator.AddData(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()));
            node.path = archive.nodes[i].path;
            node.size = bytes.size();
            EXPECT_TRUE(creator.AddNode(node));
            // Offsets count bytes before compression: 0, 100000 and 200000.
            node.offset += node.size;
        }
        EXPECT_TRUE(creator.Finish()) << log.GetText();

        ArchiveFileSystem archives("ns:/");
        ASSERT_TRUE(archives.MountArchive(path)) << log.GetText();
        GetFileSystem()->AddHandler(&archives);
        for (const GameData::ArchiveNode& node : archive.nodes)
            EXPECT_EQ(ReadFile("ns:/" + node.path), node.bytes);
        GetFileSystem()->RemoveHandler(&archives);
        // Finish must have deleted the temporary file after copying it.
        EXPECT_FALSE(FileSystemEntry(path + ".tmp").Exists());
    }
}

TEST_F(ArchiveTest, DamagedArchivesDoNotConvert)
{
    // The new list is built in full before it replaces the old one, from which it still reads.
    archive.nodes = {{"a", archive.nodes[0].bytes.substr(0, 3000), 4}, {"b", archive.nodes[1].bytes.substr(0, 3000)}};
    std::mt19937 random(4);
    for (const Kind& kind : kKinds)
    {
        SetKind(kind);
        // Has to come after SetKind, which sets the block size too.
        archive.blockSize = 1000;
        const std::string whole = archive.Bytes();
        for (int i = 0; i < 60; ++i)
        {
            std::string damaged = whole;
            // As in DamageIsNoticed, odd rounds cut and even ones overwrite, here three bytes.
            if (i % 2)
                damaged.resize(random() % whole.size());
            else
                for (int byte = 0; byte < 3; ++byte)
                    damaged[random() % std::min<size_t>(whole.size(), i % 3 ? 200 : whole.size())] = char(random());
            // Rounds divisible by 4 write stored data, so the cut archives all go to LZ4.
            Conversion conversion("mem:/converted", i % 4 ? kArchiveLZ4 : kArchiveStored);
            GetFileSystem()->AcquireMemoryFileSystem();
            // The result is left aside, because damage may be noticed here or only in Finish.
            conversion.converter.AddInput(damaged.data(), damaged.size());
            const bool isWhole = conversion.converter.Finish();
            // Only a cut archive has to fail, as some of its bytes are missing; an overwritten one
            // may still convert.
            EXPECT_FALSE(i % 2 && isWhole);
            GetFileSystem()->ReleaseMemoryFileSystem();
        }
    }
}

TEST_F(ArchiveTest, PlayerDataStandsBeforeTheFolder)
{
    const std::string path = WriteArchive();
    // "level0" is now both in the archive and in the folder, "level1" only in the folder.
    folder.Write("level0", "from the disk");
    folder.Write("level1", "from the disk");
    // A missing archive makes the mount fail, and must not keep the next one from working.
    EXPECT_FALSE(GetFileSystem()->MountPlayerData(folder.GetPath(), std::string(folder.GetPath()) + "/none"));
    EXPECT_TRUE(GetFileSystem()->MountPlayerData(folder.GetPath(), path));
    const std::string root = std::string(folder.GetPath()) + "/";
    EXPECT_EQ(ReadFile(root + "level0"), archive.nodes[0].bytes);
    EXPECT_EQ(ReadFile("level0"), archive.nodes[0].bytes);
    // What the archive lacks is still found on the disk.
    EXPECT_EQ(ReadFile(root + "level1"), "from the disk");
    EXPECT_TRUE(FileSystemEntry(root + "new").CreateFile());
    // An empty text means that the file exists, since ReadFile would give "not there" otherwise.
    EXPECT_EQ(ReadFile(root + "new"), "");
}
