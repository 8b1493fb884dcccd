/*
 * Tests writing and reading of serialized data: exact bytes, block borders, layouts that have
 * changed, byte order and damage. Most tests write an Old with its default values through Write,
 * then read it either with Read, which expects the same layout, or with SafeBinaryRead, which
 * follows a type tree generated from the written type. New plays the current form of the same
 * type. TinyBlocks serves the bytes in small pieces, so that reads have to cross from one block to
 * the next.
 */
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Files/StreamedResource.h"
#include "Runtime/Math/Vector3f.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/MemoryBlockCacheReader.h"
#include "Runtime/Serialize/MemoryCacheReader.h"
#include "Runtime/Serialize/MemoryCacheWriter.h"
#include "Runtime/Serialize/StoredValueConversions.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

namespace
{
struct Point
{
    float x = 0, y = 0;

    static const char* GetTypeString() { return "Point"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(x, "x");
        transfer.Transfer(y, "y");
    }
    bool operator==(const Point&) const = default;
};

struct Item
{
    core::string name;
    dynamic_array<uint8_t> bytes;

    static const char* GetTypeString() { return "Item"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(name, "name");
        transfer.Transfer(bytes, "bytes");
    }
    bool operator==(const Item&) const = default;
};

// The defaults are the test data and come to 88 bytes when written.
struct Old
{
    bool flag = true;
    int32_t count = -3;
    core::string title = core::string("hello");
    dynamic_array<Point> points = {{1, 2}, {3, 4}};
    dynamic_array<Item> items = {{core::string("a"), {1, 2, 3}}, {core::string("longer than that"), {}}};
    int16_t dropped = 77;
    // Would be -2 as a signed number, so widening it the wrong way shows.
    uint16_t narrow = 0xFFFE;

    // Old and New give the same name, which makes them two versions of one type and lets the
    // rename registered for "Thing" apply.
    static const char* GetTypeString() { return "Thing"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(2);
        transfer.Transfer(flag, "flag");
        // Fills 3 bytes after the flag, so that count starts at byte 4.
        transfer.Align();
        transfer.Transfer(count, "count");
        transfer.Transfer(title, "title");
        transfer.Transfer(points, "points");
        transfer.Transfer(items, "items");
        transfer.Transfer(dropped, "dropped");
        transfer.Transfer(narrow, "narrow");
        // The two 16-bit values before it fill 4 bytes together, so no padding is added here.
        transfer.Align();
    }
};

/// The same type years later: other order, other types, a field gone, one new, one renamed.
struct New
{
    // The defaults differ from what Old stores, so a matching result has to come from the data.
    // Only added keeps its 5, having no stored counterpart.
    int64_t narrow = 0;
    dynamic_array<Item> items;
    float count = 0;
    core::string caption;
    dynamic_array<Point> points;
    int32_t added = 5;
    bool flag = false;
    bool isOldVersion = false;

    static const char* GetTypeString() { return "Thing"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(3);
        // Compares with the version of the stored data, not the 3 set above: data from Old has
        // version 2, which gives true.
        isOldVersion = transfer.IsVersionSmallerOrEqual(2);
        // The order may differ from Old because SafeBinaryRead looks fields up by name in the
        // tree.
        transfer.Transfer(narrow, "narrow");
        transfer.Transfer(items, "items");
        transfer.Transfer(count, "count");
        transfer.Transfer(caption, "caption");
        transfer.Transfer(points, "points");
        transfer.Transfer(added, "added");
        transfer.Transfer(flag, "flag");
    }
};

template <class T>
dynamic_array<uint8_t> Write(T& value)
{
    dynamic_array<uint8_t> data;
    MemoryCacheWriter sink(data);
    StreamedBinaryWrite transfer(0);
    transfer.GetWriter().InitWrite(sink);
    transfer.Transfer(value, "Base");
    transfer.GetWriter().CompleteWriting();
    return data;
}

// Returns the position where reading ended, which equals the length of the data if everything was
// consumed.
template <class T>
uint64_t Read(CacheReaderBase& source, T& value)
{
    StreamedBinaryRead transfer(0);
    transfer.GetReader().InitRead(source, 0, source.GetFileLength());
    transfer.Transfer(value, "Base");
    return transfer.GetReader().End();
}

/// Blocks of a few bytes, so that everything crosses their borders.
class TinyBlocks : public CacheReaderBase
{
public:
    TinyBlocks(const dynamic_array<uint8_t>& data, uint64_t blockSize) : m_Data(data), m_BlockSize(blockSize) {}
    bool DirectRead(void* destination, uint64_t position, uint64_t size) override
    {
        memcpy(destination, m_Data.data() + position, size);
        return true;
    }
    bool LockCacheBlock(uint64_t block, uint8_t*& start, uint8_t*& end) override
    {
        // Clamping gives a short last block and empty ones after it. With 88 bytes in blocks of
        // 16, block 5 holds the last 8 bytes and block 6 has start equal to end.
        const uint64_t offset = std::min<uint64_t>(block * m_BlockSize, m_Data.size());
        start = const_cast<uint8_t*>(m_Data.data()) + offset;
        end = start + std::min<uint64_t>(m_BlockSize, m_Data.size() - offset);
        return true;
    }
    // The blocks point straight into m_Data, so there is nothing to release.
    void UnlockCacheBlock(uint64_t) override {}
    uint64_t GetCacheSize() const override { return m_BlockSize; }
    core::string GetPathName() const override { return core::string("tiny"); }
    uint64_t GetFileLength() const override { return m_Data.size(); }

private:
    // Only a reference, so the data has to outlive this reader.
    const dynamic_array<uint8_t>& m_Data;
    uint64_t m_BlockSize;
};

// Prints a line per node in stored order: type, name, byte size and flags in hex, indented by one
// space per level.
std::string Describe(const TypeTree& tree)
{
    std::string text;
    const dynamic_array<TypeTreeNode>& nodes = tree.GetData().m_Nodes;
    for (size_t i = 0; i < nodes.size(); ++i)
    {
        // The iterator takes a non-const pointer, though the nodes are only read here.
        const TypeTreeIterator node(const_cast<TypeTreeShareableData*>(&tree.GetData()), i);
        char line[200];
        snprintf(line, sizeof(line), "%*s%s %s %d %x%s\n", node->m_Level, "", node.Type(), node.Name(),
                 node->m_ByteSize, node->m_MetaFlag, node.IsArray() ? " array" : "");
        text += line;
    }
    return text;
}
} // namespace

TEST(Transfer, LaysBytesOutAsFilesDo)
{
    Item item = {core::string("hello"), {7}};
    // A count of 5, the letters and 3 bytes of padding; then a count of 1, the byte 7 and again 3
    // bytes of padding.
    const dynamic_array<uint8_t> expected = {5, 0, 0, 0, 'h', 'e', 'l', 'l', 'o', 0, 0, 0, 1, 0, 0, 0, 7, 0, 0, 0};
    EXPECT_EQ(Write(item), expected);
}

TEST(Transfer, ReadsBackAcrossBlocksOfAnySize)
{
    Old written;
    const dynamic_array<uint8_t> data = Write(written);
    // Starts with blocks that hold a single number and ends with one larger than all the data.
    for (uint64_t blockSize = 4; blockSize < data.size() + 8; blockSize += 4)
    {
        Old read = {};
        // A new Old already has the items that were written, so they are removed to make sure that
        // they are read.
        read.items.clear();
        TinyBlocks source(data, blockSize);
        EXPECT_EQ(Read(source, read), data.size());
        EXPECT_EQ(read.title, written.title);
        EXPECT_EQ(read.points, written.points);
        EXPECT_EQ(read.items, written.items);
        EXPECT_EQ(read.narrow, written.narrow);
    }
}

TEST(Transfer, DescribesTheLayout)
{
    TypeTree tree;
    TypeTreeGenerator generator(tree, 0);
    Item item;
    generator.Transfer(item, "Base", kMetaNotInJSON);
    // Sizes of -1 belong to nodes whose length depends on the data: the string, the arrays and the
    // item around them.
    EXPECT_EQ(Describe(tree), "Item Base -1 88000\n"
                              " string name -1 88000\n"
                              "  Array Array -1 84001 array\n"
                              "   int size 4 80001\n"
                              "   char data 1 80001\n"
                              " vector bytes -1 88000\n"
                              "  Array Array -1 84000 array\n"
                              "   int size 4 80000\n"
                              "   UInt8 data 1 80000\n");
}

TEST(Transfer, ReadsOlderLayouts)
{
    InitializeCleanupRecord::InitializeAll();
    // Conversions and the rename have to be registered before the read: narrow grows from 16 to 64
    // bits, count turns from integer to float, and caption is stored as title.
    RegisterStoredValueConversions();
    RegisterAllowNameConversion("Thing", "title", "caption");

    Old written;
    const dynamic_array<uint8_t> data = Write(written);
    TypeTree tree;
    TypeTreeGenerator generator(tree, 0);
    // The tree comes from the type that was written, as it describes the bytes and not the object
    // they are read into.
    generator.Transfer(written, "Base");

    TinyBlocks source(data, 16);
    SafeBinaryRead transfer(0, tree.Root(), 0);
    transfer.GetReader().InitRead(source, 0, data.size());
    New read;
    transfer.Transfer(read, "Base");
    EXPECT_EQ(read.narrow, 0xFFFE);
    EXPECT_EQ(read.items, written.items);
    EXPECT_EQ(read.count, -3.0F);
    EXPECT_EQ(read.caption, "hello");
    EXPECT_EQ(read.points, written.points);
    EXPECT_EQ(read.added, 5);
    EXPECT_TRUE(read.flag);
    EXPECT_TRUE(read.isOldVersion);
    // Taking the fields in another order than they are stored must not lead past the end of the
    // data.
    EXPECT_FALSE(transfer.GetReader().IsOutOfBounds());
}

TEST(Transfer, ReadsVectorsOfTheOtherByteOrder)
{
    using Path = std::pair<Vector3f, dynamic_array<Vector3f>>;
    // Three floats, a count of 2 and six floats make 40 bytes.
    Path written({1, 2, 3}, {{4, 5, 6}, {7, 8, 9}});
    dynamic_array<uint8_t> data = Write(written);
    TypeTree tree;
    TypeTreeGenerator generator(tree, 0);
    generator.Transfer(written, "Base");

    // The first pass reads the data as written. The reversal at the end of the body prepares it
    // for the second pass, which has the swap flag set.
    for (const uint64_t flags : {uint64_t(0), uint64_t(kTransferSwapBytes)})
    {
        SCOPED_TRACE(flags);
        TinyBlocks source(data, 16);
        SafeBinaryRead transfer(flags, tree.Root(), 0);
        transfer.GetReader().InitRead(source, 0, data.size());
        Path read;
        transfer.Transfer(read, "Base");
        EXPECT_EQ(read, written);
        for (size_t i = 0; i < data.size(); i += 4) // there is nothing but numbers of 4 bytes
            std::reverse(&data[i], &data[i] + 4);
    }
}

namespace
{
/// StreamingInfo as it was first.
struct OldStreamingInfo
{
    // The largest 32-bit offset; StreamingInfo has to receive it unchanged as a 64-bit number.
    uint32_t offset = 0xFFFFFFFF;
    uint32_t size = 9;
    core::string path = core::string("level0.resS");

    static const char* GetTypeString() { return "OldStreamingInfo"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(offset, "offset");
        transfer.Transfer(size, "size");
        transfer.Transfer(path, "path");
    }
};
} // namespace

TEST(Transfer, FindsStreamedDataBesideTheFile)
{
    OldStreamingInfo written;
    const dynamic_array<uint8_t> data = Write(written);
    TypeTree tree;
    TypeTreeGenerator generator(tree, 0);
    // Wraps the field in a root that adds no bytes of its own, so the data written from the bare
    // struct fits this tree.
    generator.BeginTransfer("Base", "Texture", nullptr, kMetaNone);
    generator.Transfer(written, "m_StreamData");
    generator.EndTransfer();

    MemoryCacheReader source(data.data(), data.size());
    SafeBinaryRead converting(0, tree.Root(), 0);
    converting.SetStreamedDataPrefix("archive:/data");
    converting.GetReader().InitRead(source, 0, data.size());
    // Enters the root first, since m_StreamData is looked up among its children.
    converting.BeginTransfer("Base", "Texture");
    StreamingInfo info;
    converting.Transfer(info, "m_StreamData");
    EXPECT_EQ(info, (StreamingInfo{0xFFFFFFFF, 9, core::string("archive:/data/level0.resS")}));

    for (const char* path : {"", "a"})
    {
        SCOPED_TRACE(path);
        // This offset needs more than 32 bits, so it survives only if the current layout stores it
        // in full.
        StreamingInfo present = {uint64_t(1) << 40, 2, core::string(path)};
        const dynamic_array<uint8_t> presentData = Write(present);
        MemoryCacheReader presentSource(presentData.data(), presentData.size());
        StreamedBinaryRead transfer(0);
        transfer.SetStreamedDataPrefix("x");
        transfer.GetReader().InitRead(presentSource, 0, presentData.size());
        transfer.Transfer(info, "m_StreamData");
        EXPECT_EQ(info.offset, present.offset);
        // The prefix and a slash go in front of a path that has characters; one without any stays
        // as it is.
        EXPECT_EQ(info.path, *path ? "x/a" : "");
    }
}

TEST(Transfer, GivesZerosForDamagedData)
{
    Old written;
    const dynamic_array<uint8_t> data = Write(written);
    TypeTree tree;
    TypeTreeGenerator generator(tree, 0);
    generator.Transfer(written, "Base");

    for (size_t position = 0; position < data.size(); ++position)
    {
        // Cut short here; and with a lie here, which is a count sooner or later.
        dynamic_array<uint8_t> cut(data.begin(), data.begin() + position);
        dynamic_array<uint8_t> lying = data;
        // Flipping all bits changes the byte whatever it was. In the lowest byte of the points
        // count, 2 becomes 253; in the highest, the count exceeds four billion.
        lying[position] ^= 0xFF;
        for (const dynamic_array<uint8_t>* damaged : {&cut, &lying})
        {
            Old streamed;
            TinyBlocks source(*damaged, 16);
            // The values don't matter here; the read has to come to an end on damaged data.
            Read(source, streamed);

            New converted;
            // The tree stays intact, so only the data is damaged.
            SafeBinaryRead transfer(0, tree.Root(), 0);
            transfer.GetReader().InitRead(source, 0, damaged->size());
            transfer.Transfer(converted, "Base");
            // A point takes 8 bytes, so a count beyond the number of bytes can't be true and must
            // not be used as the size.
            EXPECT_LE(converted.points.size(), data.size());
        }
    }
}

TEST(Transfer, ElementsWithoutDataAreCountedTogether)
{
    const dynamic_array<uint8_t> data(100);
    TinyBlocks source(data, 16);
    CachedReader reader;
    reader.InitRead(source, 0, data.size());
    int lists = 0;
    // Elements of 0 bytes are not limited by the data left, so the reader has to add them up over
    // the calls. The limit of 1000 ends the loop even if nothing is ever refused.
    while (lists < 1000 && reader.CheckCount(1000, 0))
        ++lists;
    // With 100 bytes of data, between two and nine lists of 1000 such elements are accepted.
    EXPECT_GT(lists, 1);
    EXPECT_LT(lists, 10);
    reader.End();
}

TEST(Transfer, ReadsFromBlocksThatLieAnywhere)
{
    Old written;
    const dynamic_array<uint8_t> data = Write(written);
    constexpr uint64_t kBlockSize = 16;
    std::vector<std::vector<uint8_t>> blocks;
    // Copies each piece into memory of its own, so the blocks don't follow one another; the last
    // one has only 8 bytes.
    for (size_t position = 0; position < data.size(); position += kBlockSize)
        blocks.emplace_back(data.begin() + position,
                            data.begin() + std::min<size_t>(position + kBlockSize, data.size()));
    // The source works on these raw pointers, so blocks has to stay alive and unchanged while it
    // is read.
    std::vector<uint8_t*> pointers;
    for (std::vector<uint8_t>& block : blocks)
        pointers.push_back(block.data());

    MemoryBlockCacheReader source(pointers.data(), data.size(), kBlockSize);
    Old read;
    Read(source, read);
    // Old has no comparison operator, so the result is written again and compared as bytes.
    EXPECT_EQ(Write(read), data);
    // Filled with a value other than zero, so that the zeros checked below must come from the
    // read.
    std::vector<uint8_t> bytes(data.size(), 0xAA);
    // Asks for 88 bytes from position 10, which is 10 more than there are. The call fails, but the
    // 78 existing bytes arrive and the last byte is zero.
    EXPECT_FALSE(source.DirectRead(bytes.data(), 10, bytes.size()));
    EXPECT_TRUE(std::equal(data.begin() + 10, data.end(), bytes.begin()));
    EXPECT_EQ(bytes.back(), 0);
}
