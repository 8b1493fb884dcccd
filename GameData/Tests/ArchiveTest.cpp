#include "GameData/Archive.h"
#include "GameData/Compression.h"
#include "GameData/Tests/Hex.h"

#include <gtest/gtest.h>
#include <lz4.h>

using namespace GameData;

TEST(GameDataTest, ArchivesAreRightToTheByte)
{
    Archive archive;
    archive.nodes = {{"a", "abcd", 4}, {"b.x", "ef"}};
    archive.infoKind = BlockKind::Stored;
    archive.blockSize = 5;
    EXPECT_EQ(archive.Bytes(), Hex(R"(
        'QuarnFS' 00  00000008  '5.x.x' 00  '2026.4.0f1' 00
        00000000000000a6 0000005a 0000005a 00000240  000000000000000000000000000000
        00000000000000000000000000000000
        00000002  00000005 00000005 0000  00000001 00000001 0000
        00000002  0000000000000000 0000000000000004 00000004 'a' 00  0000000000000004 0000000000000002 00000000 'b.x' 00
        000000000000
        'abcdef')"));

    archive.signature = "QuarnRaw";
    archive.version = 3;
    EXPECT_EQ(archive.Bytes(), Hex(R"(
        'QuarnRaw' 00  00000003  '5.x.x' 00  '2026.4.0f1' 00
        00000000  0000003e  00000001 00000001 00000020 00000020  0000005e  00000000
        00000002  'a' 00 0000001a 00000004  'b.x' 00 0000001e 00000002
        'abcdef')"));

    archive.signature = "QuarnArchive";
    archive.version = 5;
    EXPECT_EQ(archive.Bytes(), Hex(R"(
        'QuarnArchive' 00  0000000000000015
        00000005  '5.x.x' 00  '2026.4.0f1' 00  00000000000000000000000000000000 00000000 00000000  00000031
        000000c8
        00000002  0000000000000000 0000000000000004 00000004 'a' 00  0000000000000004 0000000000000002 00000000 'b.x' 00
        00000002  0000000000000000 0000000000000005 0000000000000006
        0000000000000000 00000000 00000000  0000000000000005 00000000 00000000  0000000000000006 00000000 00000000
        'abcdef')"));
}

TEST(GameDataTest, LZ4BlocksDecode)
{
    std::string text;
    for (int i = 0; text.size() < 100000; ++i)
        text += std::string(i % 7 * 60, char('a' + i % 5)) + std::to_string(i * 7919);
    for (size_t size : {size_t(0), size_t(1), size_t(12), size_t(13), size_t(300), text.size()})
    {
        const std::string block = CompressLZ4(std::string_view(text).substr(0, size));
        std::string decoded(size, '\0');
        EXPECT_EQ(LZ4_decompress_safe(block.data(), decoded.data(), int(block.size()), int(size)), int(size));
        EXPECT_EQ(decoded, text.substr(0, size));
    }
    EXPECT_LT(CompressLZ4(text).size(), text.size() / 5);
}
