#include "GameData/SerializedFile.h"
#include "GameData/Tests/Hex.h"

#include <gtest/gtest.h>

using namespace GameData;

static std::string BigEndian(const Hash128& hash)
{
    ByteWriter writer(ByteOrder::Big);
    for (uint32_t word : hash)
        writer.U32(word);
    return writer.Bytes();
}

static StoredObject Lamp()
{
    return {.classID = 5,
            .className = "Lamp",
            .fields = {Int("m_Watts", 0x11223344), Bool("m_IsOn", true).Align(), String("m_Name", "hey")}};
}

TEST(GameDataTest, FileWithoutTypeTreesIsRightToTheByte)
{
    SerializedFile file;
    file.AddScriptType({file.AddExternal("a"), 7});
    file.Add(Lamp());

    const std::string expected = Hex(R"(
        00000000 00000000 00000016 00000000
        0000000000000078 00000000000000c0 00000000000000b0 00 00000000000000
        '2026.4.0f1' 00  02000000  00
        01000000  05000000 00 ffff 00000000000000000000000000000000
        01000000  00  0100000000000000 0000000000000000 10000000 00000000
        01000000  01000000 0700000000000000
        01000000  00 00000000000000000000000000000000 00000000 'a' 00
        00000000
        00
        0000000000000000
        44332211 01000000 03000000 'hey' 00)");
    EXPECT_EQ(file.Bytes(), expected);
}

TEST(GameDataTest, BigEndianFileWithTypeTreesIsRightToTheByte)
{
    SerializedFile file;
    file.byteOrder = ByteOrder::Big;
    file.typeTrees = true;
    file.Add(Lamp());

    // version, level, type flags; type name, field name; byte size, index, meta flags, reference type
    const TypeTree tree("Lamp", Lamp().fields);
    const std::string expected = Hex(R"(
        00000000 00000000 00000016 00000000
        0000000000000155 00000000000001a0 0000000000000190 01 00000000000000
        '2026.4.0f1' 00  00000002  01
        00000001  00000005 00 ffff)") +
                                 BigEndian(tree.Hash()) + Hex(R"(
        00000007 00000014
        0001 00 00  00000000 80000037  ffffffff 00000000 00008000 0000000000000000
        0001 01 00  800000de 00000005  00000004 00000001 00000000 0000000000000000
        0001 01 00  8000004c 0000000d  00000001 00000002 00004000 0000000000000000
        0001 01 00  80000348 800001ab  ffffffff 00000003 00008000 0000000000000000
        0001 02 01  80000031 80000031  ffffffff 00000004 00004001 0000000000000000
        0001 03 00  800000de 8000031b  00000004 00000005 00000001 0000000000000000
        0001 03 00  80000051 8000006a  00000001 00000006 00000001 0000000000000000
        'Lamp' 00 'm_Watts' 00 'm_IsOn' 00
        00000000
        00000001  00  0000000000000001 0000000000000000 00000010 00000000
        00000000
        00000000
        00000000
        00)");
    EXPECT_EQ(file.Bytes().substr(0, expected.size()), expected);
    EXPECT_EQ(file.Bytes().substr(0x190), Hex("11223344 01000000 00000003 'hey' 00"));
}
