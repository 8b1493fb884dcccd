/*
 * Pins down the stored form of the math types and identifiers. Values holds one of each math type;
 * its Transfer produces a type tree, then bytes, and finally reads those bytes back with their
 * order reversed, guided by the tree from the first step. The second test writes a hash and a GUID
 * and compares single bytes.
 */
#include "Runtime/Core/GUID.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Serialize/MemoryCacheReader.h"
#include "Runtime/Serialize/MemoryCacheWriter.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>
#include <vector>

namespace
{
struct Values
{
    // The numbers are chosen so that fields or components that change places show up in the
    // written data.
    AABB box = AABB(Vector3f(1, 2, 3), Vector3f(4, 5, 6));
    Quaternionf rotation = Quaternionf(7, 8, 9, 10);
    ColorRGBAf color = ColorRGBAf(11, 12, 13, 14);
    ColorRGBA32 bytes = ColorRGBA32(1, 2, 3, 4);
    Rectf rect = Rectf(15, 16, 17, 18);
    Matrix4x4f matrix = Matrix4x4f(1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16);

    static const char* GetTypeString() { return "Values"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(box, "box");
        transfer.Transfer(rotation, "rotation");
        transfer.Transfer(color, "color");
        transfer.Transfer(bytes, "bytes");
        transfer.Transfer(rect, "rect");
        transfer.Transfer(matrix, "matrix");
    }
    bool operator==(const Values&) const = default;
};

// Gives a node as name:type and its children in parentheses, by recursion. The version appears
// only if it isn't 1 and the flags, in hex, only if some are set, as in "bytes:ColorRGBA v2
// (rgba:unsigned int 1)".
std::string Describe(TypeTreeIterator node)
{
    std::ostringstream out;
    out << node.Name() << ":" << node.Type();
    if (node->m_Version != 1)
        out << " v" << node->m_Version;
    if (node->m_MetaFlag)
        out << " " << std::hex << node->m_MetaFlag << std::dec;
    if (TypeTreeIterator child = node.Children())
    {
        for (out << " ("; child; child = child.Next())
            out << Describe(child) << (child.Next() ? ", " : ")");
    }
    return out.str();
}
} // namespace

TEST(StoredValueTypesTest, HaveTheirLayouts)
{
    Values values;
    TypeTree tree;
    TypeTreeGenerator generator(tree, 0);
    generator.Transfer(values, "Base");
    // Both color types are called ColorRGBA: the one with four floats has version 1, the packed
    // one version 2.
    EXPECT_EQ(
        Describe(tree.Root()),
        "Base:Values ("
        "box:AABB (m_Center:Vector3f 200000 (x:float 200000, y:float 200000, z:float 200000), "
        "m_Extent:Vector3f 200000 (x:float 200000, y:float 200000, z:float 200000)), "
        "rotation:Quaternionf 200000 (x:float 200000, y:float 200000, z:float 200000, w:float 200000), "
        "color:ColorRGBA 200000 (r:float 200001, g:float 200001, b:float 200001, a:float 200001), "
        "bytes:ColorRGBA v2 (rgba:unsigned int 1), "
        "rect:Rectf v2 (x:float, y:float, width:float, height:float), "
        "matrix:Matrix4x4f (e00:float, e01:float, e02:float, e03:float, e10:float, e11:float, e12:float, e13:float, "
        "e20:float, e21:float, e22:float, e23:float, e30:float, e31:float, e32:float, e33:float))");

    dynamic_array<uint8_t> data;
    MemoryCacheWriter sink(data);
    StreamedBinaryWrite write(0);
    write.GetWriter().InitWrite(sink);
    write.Transfer(values, "Base");
    write.GetWriter().CompleteWriting();
    // 6 numbers for the box, 4 for the rotation, 4 for the color, 1 for the packed color, 4 for
    // the rectangle and 16 for the matrix. The test has to stop on another size, since memcpy
    // below would overrun numbers.
    ASSERT_EQ(data.size(), 35 * 4);
    std::vector<float> numbers(35), expected;
    memcpy(numbers.data(), data.data(), data.size());
    for (int i = 1; i <= 14; ++i)
        expected.push_back(i);
    // The channels 1, 2, 3, 4 lie in memory in this order, which a little-endian machine sees as
    // 0x04030201.
    expected.push_back(__builtin_bit_cast(float, 0x04030201));
    for (int i = 15; i <= 18; ++i)
        expected.push_back(i);
    for (int i = 1; i <= 16; ++i)
        expected.push_back(i);
    EXPECT_EQ(numbers, expected);

    // Written by a machine of the other byte order, only the channels stay as they are.
    for (uint32_t i = 0; i < data.size(); i += 4)
    {
        // Number 14 is the packed color, right after the first 14 floats.
        if (i != 14 * 4)
            std::reverse(&data[i], &data[i + 4]);
    }
    Values read;
    // A new Values already holds the expected numbers, so it is wiped; otherwise a field that is
    // never read would pass.
    memset(static_cast<void*>(&read), 0, sizeof(read));
    MemoryCacheReader source(data.data(), data.size());
    // The tree describes the data as written; the flag says that its numbers have the other byte
    // order.
    SafeBinaryRead safeRead(kTransferSwapBytes, tree.Root(), 0);
    safeRead.GetReader().InitRead(source, 0, data.size());
    safeRead.Transfer(read, "Base");
    safeRead.GetReader().End();
    EXPECT_EQ(read, values);
}

TEST(StoredValueTypesTest, IdentifiersAreTheirBytes)
{
    std::pair<Hash128, GUID> value = {StringToHash128("000102030405060708090a0b0c0d0e0f"), {{1, 2, 3, 0x04050607}}};
    dynamic_array<uint8_t> stored;
    MemoryCacheWriter sink(stored);
    StreamedBinaryWrite transfer(0);
    transfer.GetWriter().InitWrite(sink);
    transfer.Transfer(value, "Base");
    transfer.GetWriter().CompleteWriting();
    // The hash keeps the order of its hex digits. The GUID is stored as four little-endian
    // numbers, so 0x04050607 ends up as 7, 6, 5, 4.
    EXPECT_EQ(stored, (dynamic_array<uint8_t>{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, //
                                              1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0,  0,  7,  6,  5,  4}));
}
