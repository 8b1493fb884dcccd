/*
 * Writes an archive of files in one of three families of layouts, chosen by its signature and, for
 * one signature, by its version. Two of them join the files into one stream, cut it into blocks
 * that are compressed separately, and share the code for the blocks and the list of files. The
 * third puts the list at the start of a single stream. Headers hold sizes and offsets of what
 * follows them, so the contents are built in buffers first and the header is written once their
 * sizes are known.
 */
#include "GameData/Archive.h"

#include "GameData/Compression.h"
#include "GameData/SerializedFile.h"

#include <stdexcept>

namespace GameData
{

static constexpr char kFormatGeneration[] = "5.x.x";

namespace
{

struct Block
{
    // Before compression; the stored bytes know their own size.
    size_t size;
    std::string stored;
    BlockKind kind;
};

} // namespace

// Kinds that are not named here, among them the streamed but uncompressed one, leave the bytes as
// they are.
static std::string Compress(std::string_view data, BlockKind kind)
{
    switch (kind)
    {
    case BlockKind::LZMA:
    case BlockKind::StreamedLZMA:
        return CompressLZMA(data);
    case BlockKind::LZ4:
        return CompressLZ4(data);
    default:
        return std::string(data);
    }
}

/// Cuts the files' bytes, one after another, into blocks. What does not shrink is stored.
static std::vector<Block> Blocks(const Archive& archive)
{
    std::string stream;
    for (const ArchiveNode& node : archive.nodes)
        stream += node.bytes;
    std::vector<Block> blocks;
    // Blocks ignore where files begin, so one may hold the end of a file and the start of the
    // next. With a block size of 131072, 300000 bytes become blocks of 131072, 131072 and 37856.
    // The size must not be 0, or the loop would not advance.
    for (size_t start = 0; start < stream.size(); start += archive.blockSize)
    {
        const std::string_view part = std::string_view(stream).substr(start, archive.blockSize);
        // The kinds take turns: with two of them, blocks 0 and 2 get the first and 1 and 3 the
        // second. The list must not be empty.
        BlockKind kind = archive.blockKinds[blocks.size() % archive.blockKinds.size()];
        std::string stored = Compress(part, kind);
        // Streamed bytes without compression never shrink, so without the exception they would
        // lose their mark of being streamed.
        if (kind != BlockKind::StreamedStored && stored.size() >= part.size())
        {
            kind = BlockKind::Stored;
            stored = part;
        }
        blocks.push_back({part.size(), std::move(stored), kind});
    }
    return blocks;
}

// Offsets count in the uncompressed stream, so the nodes have to come in the order in which
// Blocks() joins them. Files of 100 and 50 bytes get the offsets 0 and 100.
static void WriteNodes(ByteWriter& writer, const std::vector<ArchiveNode>& nodes)
{
    writer.U32(nodes.size());
    uint64_t offset = 0;
    for (const ArchiveNode& node : nodes)
    {
        writer.U64(offset);
        writer.U64(node.bytes.size());
        writer.U32(node.flags);
        writer.Text(node.path);
        offset += node.bytes.size();
    }
}

static std::string CurrentFormat(const Archive& archive)
{
    const std::vector<Block> blocks = Blocks(archive);
    ByteWriter info(ByteOrder::Big);
    info.Raw(std::string(16, '\0'));
    info.U32(blocks.size());
    ByteWriter data(ByteOrder::Big);
    for (const Block& block : blocks)
    {
        info.U32(block.size);
        info.U32(block.stored.size());
        info.U16(uint32_t(block.kind));
        data.Raw(block.stored);
    }
    WriteNodes(info, archive.nodes);
    std::string storedInfo = Compress(info.Bytes(), archive.infoKind);
    BlockKind infoKind = archive.infoKind;
    // The header has to name the kind that was really used, so the kind changes along with the
    // bytes.
    if (storedInfo.size() > info.Size())
    {
        storedInfo = info.Bytes();
        infoKind = BlockKind::Stored;
    }

    // From version 7 on everything starts at multiples of 16. Behind the older signature, the header counts a byte more
    // than it has.
    const bool isPadded = archive.version >= 7;
    const bool isBehindWebSignature = archive.signature != "QuarnFS";
    const uint32_t flags = uint32_t(infoKind) | 0x40 | (archive.isInfoAtEnd ? 0x80 : 0) |
                           (isBehindWebSignature ? 0x100 : 0) | (isPadded ? 0x200 : 0);
    // The version, the two texts with their final zeros, which sizeof counts, the file's size, the
    // two sizes of the block list and the flags. This has to match what is written below.
    const size_t fields = 4 + sizeof(kFormatGeneration) + sizeof(kEngineVersion) + 8 + 4 + 4 + 4;
    size_t headerSize = (isBehindWebSignature ? 10 : sizeof("QuarnFS")) + fields;
    size_t dataOffset = headerSize;
    if (isPadded)
        headerSize = dataOffset = (headerSize + 15) / 16 * 16;
    if (!archive.isInfoAtEnd)
        dataOffset += storedInfo.size();
    if (!archive.isInfoAtEnd && isPadded)
        dataOffset = (dataOffset + 15) / 16 * 16;

    ByteWriter file(ByteOrder::Big);
    file.Text(archive.signature);
    file.U32(archive.version);
    file.Text(kFormatGeneration);
    file.Text(kEngineVersion);
    file.U64(dataOffset + data.Size() + (archive.isInfoAtEnd ? storedInfo.size() : 0));
    file.U32(storedInfo.size());
    file.U32(info.Size());
    file.U32(flags);
    // Fills up to the counted size, which is at least the one extra byte behind the older
    // signature.
    file.Raw(std::string(headerSize - file.Size(), '\0'));
    if (!archive.isInfoAtEnd)
        file.Raw(storedInfo);
    file.Raw(std::string(dataOffset - file.Size(), '\0'));
    file.Raw(data.Bytes());
    if (archive.isInfoAtEnd)
        file.Raw(storedInfo);
    return file.Bytes();
}

/// The formats of single-stream bundles, whose list of files lies at the start of the stream.
static std::string StreamFormat(const Archive& archive)
{
    // The list's own length: 4 bytes for the count, then for each file its path, a final zero and
    // two numbers. A single file named "a" starts at 4 + 1 + 1 + 8 = 14.
    size_t offset = 4;
    for (const ArchiveNode& node : archive.nodes)
        offset += node.path.size() + 1 + 8;
    ByteWriter stream(ByteOrder::Big);
    stream.U32(archive.nodes.size());
    for (const ArchiveNode& node : archive.nodes)
    {
        stream.Text(node.path);
        stream.U32(offset);
        stream.U32(node.bytes.size());
        offset += node.bytes.size();
    }
    for (const ArchiveNode& node : archive.nodes)
        stream.Raw(node.bytes);

    std::string data = stream.Bytes();
    if (archive.signature == "QuarnWeb")
    {
        // The stand-alone layout has the uncompressed size behind the five property bytes.
        ByteWriter size;
        size.U64(stream.Size());
        data = CompressLZMA(data);
        data.insert(5, size.Bytes());
    }

    ByteWriter file(ByteOrder::Big);
    file.Text(archive.signature);
    file.U32(archive.version);
    file.Text(kFormatGeneration);
    file.Text(kEngineVersion);
    if (archive.version >= 4)
        file.Raw(std::string(20, '\0'));
    file.U32(0);
    // The size includes the fields that are still to be written, five and up to two more,
    // depending on the version. A new field below has to be counted here.
    const size_t headerSize = file.Size() + 5 * 4 + (archive.version >= 2 ? 4 : 0) + (archive.version >= 3 ? 4 : 0);
    file.U32(headerSize);
    file.U32(1);
    file.U32(1);
    file.U32(data.size());
    file.U32(stream.Size());
    if (archive.version >= 2)
        file.U32(headerSize + data.size());
    if (archive.version >= 3)
        file.U32(0);
    return file.Bytes() + data;
}

static std::string ArchiveFormat(const Archive& archive)
{
    const std::vector<Block> blocks = Blocks(archive);
    ByteWriter file(ByteOrder::Big);
    file.Text(archive.signature);
    // Points right behind itself, to where the header starts.
    file.U64(file.Size() + 8);
    ByteWriter header(ByteOrder::Big);
    header.U32(archive.version);
    header.Text(kFormatGeneration);
    header.Text(kEngineVersion);
    header.Raw(std::string(24, '\0'));
    header.U32(header.Size() + 4);

    ByteWriter directory(ByteOrder::Big);
    WriteNodes(directory, archive.nodes);
    directory.U32(blocks.size());
    if (!blocks.empty())
    {
        uint64_t position = 0;
        directory.U64(position);
        // One position more than there are blocks: sizes of 100 and 50 give 0, 100, 150.
        for (const Block& block : blocks)
            directory.U64(position += block.size);
        position = 0;
        for (const Block& block : blocks)
        {
            directory.U64(position);
            // The lowest six bits of the kind and the bits above them go into separate numbers.
            directory.U32(uint32_t(block.kind) & 0x3F);
            directory.U32(uint32_t(block.kind) >> 6);
            position += block.stored.size();
        }
        // A closing entry, as wide as those of the blocks, tells where the last one ends.
        directory.U64(position);
        directory.U64(0);
    }

    file.Raw(header.Bytes());
    // The blocks' place in the file, counted from its start and including these 4 bytes. The
    // stored positions above count from there.
    file.U32(file.Size() + 4 + directory.Size());
    file.Raw(directory.Bytes());
    for (const Block& block : blocks)
        file.Raw(block.stored);
    return file.Bytes();
}

std::string Archive::Bytes() const
{
    // Has to come first, as version 6 shares its signature with the single-stream format.
    if (signature == "QuarnFS" || (signature == "QuarnWeb" && version == 6))
        return CurrentFormat(*this);
    if (signature == "QuarnWeb" || signature == "QuarnRaw")
        return StreamFormat(*this);
    if (signature == "QuarnArchive")
        return ArchiveFormat(*this);
    throw std::invalid_argument("no archive format has the signature " + signature);
}

} // namespace GameData
