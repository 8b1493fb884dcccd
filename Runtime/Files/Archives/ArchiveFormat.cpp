/*
 * Reads the directory of an archive into an ArchiveDescription, whichever of the known signatures
 * it bears, and encodes the header and blocks info of a "QuarnFS" archive. ReadArchiveDescription
 * lets ReadAnyKind pick a reader by the signature. The readers share one ArchiveCursor over the
 * file, which holds the position and notes when a read ran past the end, so they check that note
 * after a run of reads and not after each one. IsPlausible then compares the sizes of blocks and
 * nodes, because ArchiveStorage allocates and seeks by them. The encoders must keep the field
 * order and widths of ReadHeader and ReadBlocksInfo.
 */
#include "Runtime/Files/Archives/ArchiveFormat.h"

#include "Runtime/Core/PathName.h"
#include "Runtime/Files/File.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <cstring>

namespace
{
constexpr uint32_t kNewestVersion = 8;
constexpr uint32_t kWebVersionOfQuarnFS = 6;
constexpr uint32_t kFirstPaddedVersion = 7;

/// Reads one value after another, from a file or from memory. After the end it gives zeros, and says so.
class ArchiveCursor
{
public:
    ArchiveCursor(File& file, uint64_t position) : m_File(&file), m_Position(position) {}
    ArchiveCursor(const uint8_t* bytes, size_t size) : m_Bytes(bytes), m_Size(size) {}

    // Once set, the flag stays; only Text takes back what it set itself. Seek and Skip do not
    // touch it, so a jump beyond the end shows at the next read.
    bool IsPastEnd() const { return m_IsPastEnd; }
    uint64_t GetPosition() const { return m_Position; }
    void Seek(uint64_t position) { m_Position = position; }
    void Skip(uint64_t size) { m_Position += size; }

    uint16_t U16() { return uint16_t(Number(2)); }
    uint32_t U32() { return uint32_t(Number(4)); }
    uint64_t U64() { return Number(8); }

    /// Reads up to the text's terminator, or to the end of the file.
    core::string Text(size_t longest = SIZE_MAX)
    {
        core::string text;
        // A text that runs to the end without a terminator still counts as read, so the flag goes
        // back to what it was. An empty text at the end leaves it set.
        const bool wasPastEnd = m_IsPastEnd;
        const uint8_t* byte;
        while ((byte = Fetch(1)) && *byte && text.size() < longest)
            text += char(*byte);
        if (!text.empty())
            m_IsPastEnd = wasPastEnd;
        return text;
    }

private:
    uint64_t Number(size_t size)
    {
        const uint8_t* bytes = Fetch(size);
        uint64_t number = 0;
        // Big-endian: the bytes 01 02 give 0x0102, or 258. Without bytes the result is 0.
        for (size_t i = 0; i < size; ++i)
            number = number << 8 | (bytes ? bytes[i] : 0);
        return number;
    }

    // The pointer holds only until the next call, which may refill the buffer. A failed fetch does
    // not move the position, so a shorter read after it can still succeed; the flag is what tells.
    const uint8_t* Fetch(size_t size)
    {
        if (m_Position < m_Start || m_Position + size > m_Start + m_Size || m_Position + size < m_Position)
            Refill();
        const uint64_t offset = m_Position - m_Start;
        if (offset > m_Size || m_Size - offset < size)
        {
            m_IsPastEnd = true;
            return nullptr;
        }
        m_Position += size;
        return m_Bytes + offset;
    }

    void Refill()
    {
        if (!m_File)
            return;
        uint64_t size = 0;
        m_File->ReadAt(m_Position, sizeof(m_Buffer), m_Buffer, size);
        m_Start = m_Position;
        m_Bytes = m_Buffer;
        m_Size = size;
    }

    File* m_File = nullptr;
    uint64_t m_Position = 0;
    uint64_t m_Start = 0; // of the bytes
    const uint8_t* m_Bytes = nullptr;
    size_t m_Size = 0;
    bool m_IsPastEnd = false;
    uint8_t m_Buffer[4096];
};

ArchiveResult ResultOf(const ArchiveCursor& cursor)
{
    return cursor.IsPastEnd() ? kArchiveReadError : kArchiveOK;
}

/// The count is no promise: what is not there is not made room for.
template <class T, class Read>
void ReadList(ArchiveCursor& cursor, uint32_t count, dynamic_array<T>& list, Read read)
{
    // A damaged count of four billion ends at the first read beyond the data. The last element is
    // then partly empty, and callers have to look at IsPastEnd.
    for (uint32_t i = 0; i < count && !cursor.IsPastEnd(); ++i)
        read(list.emplace_back());
}

void ReadNodes(ArchiveCursor& cursor, dynamic_array<ArchiveNode>& nodes)
{
    ReadList(cursor, cursor.U32(), nodes,
             [&](ArchiveNode& node)
             {
                 node.offset = cursor.U64();
                 node.size = cursor.U64();
                 node.flags = cursor.U32();
                 node.path = cursor.Text();
             });
}

void ReadLegacyNodes(ArchiveCursor& cursor, dynamic_array<ArchiveNode>& nodes)
{
    // Legacy nodes have the path in front, 32-bit numbers and no stored flags. The flag comes from
    // the extension: "level0" and "a.assets" count as serialized files, "a.txt" does not.
    ReadList(cursor, cursor.U32(), nodes,
             [&](ArchiveNode& node)
             {
                 node.path = cursor.Text();
                 node.offset = cursor.U32();
                 node.size = cursor.U32();
                 const core::string_ref extension = GetPathNameExtension(node.path);
                 if (extension.empty() || extension == "assets" || extension == "sharedAssets")
                     node.flags = kArchiveNodeIsSerializedFile;
             });
}

// --- "QuarnFS" ---

/// How many bytes one stored byte can unpack to at most. Sizes that claim more are damaged, and nothing gets room for
/// them.
uint64_t GetHighestRatio(uint32_t compression)
{
    switch (compression)
    {
    case kArchiveStored:
        return 1;
    case kArchiveLZ4:
    case kArchiveLZ4Variant:
        return 255;
    default:
        return 8192;
    }
}

ArchiveResult ReadHeader(ArchiveCursor& cursor, ArchiveHeader& header)
{
    header.version = cursor.U32();
    if (header.version > kNewestVersion)
        return kArchiveUnsupported;
    header.engineVersion = cursor.Text();
    header.revision = cursor.Text();
    header.size = cursor.U64();
    header.compressedBlocksInfoSize = cursor.U32();
    header.uncompressedBlocksInfoSize = cursor.U32();
    header.flags = cursor.U32();
    // This check comes first, because sizes read beyond the end are zeros and would pass the
    // comparison below.
    if (cursor.IsPastEnd())
        return kArchiveReadError;
    return header.compressedBlocksInfoSize > header.uncompressedBlocksInfoSize ? kArchiveUnsupported : kArchiveOK;
}

/// The blocks and, when they are there, the nodes.
ArchiveResult ReadBlocksInfo(const uint8_t* bytes, size_t size, ArchiveDescription& description)
{
    ArchiveCursor cursor(bytes, size);
    cursor.Skip(16); // a hash that nobody checks
    ReadList(cursor, cursor.U32(), description.blocks,
             [&](ArchiveBlock& block)
             {
                 block.uncompressedSize = cursor.U32();
                 block.compressedSize = cursor.U32();
                 block.flags = cursor.U16();
             });
    if (description.header.flags & kArchiveHasDirectory)
        ReadNodes(cursor, description.nodes);
    return ResultOf(cursor);
}

ArchiveResult ReadQuarnFS(File& file, uint64_t base, ArchiveCursor& cursor, ArchiveDescription& description)
{
    ArchiveHeader& header = description.header;
    if (const ArchiveResult result = ReadHeader(cursor, header); result != kArchiveOK)
        return result;

    const uint64_t headerSize = GetArchiveHeaderSize(header);
    const uint32_t infoSize = header.compressedBlocksInfoSize;
    const bool isAtEnd = header.flags & kArchiveInfoAtEnd;
    // The first test keeps header.size - infoSize from wrapping; the second stops a damaged size
    // before memory is taken for it.
    if ((isAtEnd && header.size < infoSize) || infoSize > file.GetSize())
        return kArchiveReadError;
    dynamic_array<uint8_t> info(kMemTempAlloc);
    info.resize_uninitialized(infoSize);
    uint64_t bytesRead;
    file.ReadAt(base + (isAtEnd ? header.size - infoSize : headerSize), infoSize, info.data(), bytesRead);
    if (bytesRead != infoSize)
        return kArchiveReadError;

    if (const uint32_t kind = header.flags & kArchiveCompressionMask)
    {
        const std::unique_ptr<ArchiveDecompressor> decompressor = CreateArchiveDecompressor(kind);
        if (!decompressor)
            return kArchiveUnsupported;
        size_t size = header.uncompressedBlocksInfoSize;
        // The product has 64 bits and cannot overflow. 100 bytes of LZ4 may claim up to 25500
        // bytes; more is refused before the allocation.
        if (size > infoSize * GetHighestRatio(kind))
            return kArchiveUnsupported;
        dynamic_array<uint8_t> decompressed(kMemTempAlloc);
        decompressed.resize_uninitialized(size);
        if (!decompressor->Decompress(info.data(), infoSize, decompressed.data(), size) || size != decompressed.size())
            return kArchiveReadError;
        info.swap(decompressed);
    }

    description.hasDirectory = true;
    // With the info at the end, the data follow the header at once. Otherwise they follow the
    // info: a header of 48 and an info of 100 bytes give 148, or 160 when padded. The rounding
    // leaves out base, so padding counts from the archive's start and not from the file's.
    description.dataOffset = base + (isAtEnd                             ? headerSize
                                     : header.flags & kArchiveInfoPadded ? RoundUp(headerSize + infoSize, 16)
                                                                         : headerSize + infoSize);
    return ReadBlocksInfo(info.data(), info.size(), description);
}

// --- "QuarnWeb" and "QuarnRaw": one block ---

ArchiveResult ReadLegacy(uint64_t base, ArchiveCursor& cursor, bool isWeb, ArchiveDescription& description)
{
    // The version decides which fields are there: 16 + 4 more bytes from version 4, the archive's
    // size from version 2, another 4 bytes from version 3. A wrong choice would shift what is read
    // after it.
    const uint32_t version = cursor.U32();
    description.header.version = version;
    description.header.engineVersion = cursor.Text();
    description.header.revision = cursor.Text();
    if (version >= 4)
        cursor.Skip(16 + 4);
    cursor.Skip(4);
    const uint32_t dataOffset = cursor.U32();
    const uint32_t firstCount = cursor.U32();
    const uint32_t recordCount = cursor.U32();
    if (firstCount > recordCount)
        return kArchiveReadError;
    ArchiveBlock block;
    block.flags = uint16_t(kArchiveBlockStreamed + uint32_t(isWeb ? kArchiveLZMA : kArchiveStored));
    for (uint32_t i = 0; i < recordCount && !cursor.IsPastEnd(); ++i) // the last one speaks for the whole stream
    {
        block.compressedSize = cursor.U32();
        block.uncompressedSize = cursor.U32();
    }
    if (version >= 2)
        description.header.size = cursor.U32();
    if (version >= 3)
        cursor.Skip(4);
    if (cursor.IsPastEnd())
        return kArchiveReadError;

    // The size field lies among the packed bytes but is hidden from the decoder, so it must not
    // count: 1000 bytes in the file become a block of 992.
    if (isWeb && block.compressedSize > kLzmaSizeFieldSize)
    {
        description.skipLzmaSizeField = true;
        block.compressedSize -= kLzmaSizeFieldSize;
    }
    description.blocks.push_back(block);
    description.dataOffset = base + dataOffset;
    // A raw stream is stored as it is, so its nodes can be read from the file now. Those of a web
    // archive appear only after unpacking, through ReadLegacyArchiveDirectory.
    if (!isWeb)
    {
        cursor.Seek(base + dataOffset);
        ReadLegacyNodes(cursor, description.nodes);
        description.hasDirectory = true;
    }
    return ResultOf(cursor);
}

// --- "QuarnArchive" ---

ArchiveResult ReadQuarnArchive(uint64_t base, ArchiveCursor& cursor, ArchiveDescription& description)
{
    const uint64_t headerPosition = base + cursor.U64();
    cursor.Seek(headerPosition);
    description.header.version = cursor.U32();
    if (cursor.IsPastEnd())
        return kArchiveReadError;
    if (description.header.version != 5)
        return kArchiveUnsupported;
    description.header.engineVersion = cursor.Text();
    description.header.revision = cursor.Text();
    cursor.Skip(16 + 4 + 4);
    // The argument is read before the seek, and counts from the header. The number after it, the
    // data's offset, counts from the archive's start.
    cursor.Seek(headerPosition + cursor.U32());
    description.dataOffset = base + cursor.U32();
    ReadNodes(cursor, description.nodes);
    description.hasDirectory = true;

    const uint32_t blockCount = cursor.U32();
    if (blockCount == 0)
        return ResultOf(cursor);
    // The file gives boundaries instead of sizes: a start of 0 and ends of 100 and 250 make blocks
    // of 100 and 150 bytes.
    uint64_t uncompressedStart = cursor.U64();
    ReadList(cursor, blockCount, description.blocks,
             [&](ArchiveBlock& block)
             {
                 const uint64_t end = cursor.U64();
                 block.uncompressedSize = uint32_t(end - uncompressedStart);
                 uncompressedStart = end;
             });
    uint64_t compressedStart = cursor.U64();
    for (ArchiveBlock& block : description.blocks)
    {
        block.flags = uint16_t(cursor.U32() & kArchiveCompressionMask);
        if (cursor.U32() & 1)
            block.flags |= kArchiveBlockStreamed;
        const uint64_t end = cursor.U64();
        block.compressedSize = uint32_t(end - compressedStart);
        compressedStart = end;
    }
    return ResultOf(cursor);
}
} // namespace

// --- Writing ---

uint64_t GetArchiveHeaderSize(const ArchiveHeader& header)
{
    // With the signature "QuarnFS", a version text of 5 letters and a revision of 3, this is 8 + 4
    // + 6 + 4 + 20 = 42 bytes, and 48 from version 7 on.
    const uint64_t signatureSize = header.flags & kArchiveWebSignature ? 10 : header.signature.size() + 1;
    const uint64_t size =
        signatureSize + 4 + header.engineVersion.size() + 1 + header.revision.size() + 1 + 8 + 4 + 4 + 4;
    return header.version >= kFirstPaddedVersion ? RoundUp(size, 16) : size;
}

namespace
{
class ArchiveEncoder
{
public:
    template <class Number>
    void Add(Number number)
    {
        // The argument's type sets the width: a uint16_t takes 2 bytes, a uint32_t 4. Hence the
        // casts where the counts of blocks and nodes are added.
        for (int shift = 8 * int(sizeof(number)) - 8; shift >= 0; shift -= 8)
            bytes.push_back(uint8_t(number >> shift));
    }
    void Add(const core::string& text)
    {
        const auto* begin = reinterpret_cast<const uint8_t*>(text.c_str());
        bytes.insert(bytes.end(), begin, begin + text.size() + 1);
    }

    dynamic_array<uint8_t> bytes{kMemFile};
};
} // namespace

dynamic_array<uint8_t> EncodeArchiveHeader(const ArchiveHeader& header)
{
    ArchiveEncoder encoder;
    encoder.Add(header.signature);
    encoder.Add(header.version);
    encoder.Add(header.engineVersion);
    encoder.Add(header.revision);
    encoder.Add(header.size);
    encoder.Add(header.compressedBlocksInfoSize);
    encoder.Add(header.uncompressedBlocksInfoSize);
    encoder.Add(header.flags);
    encoder.bytes.resize(GetArchiveHeaderSize(header), 0);
    return std::move(encoder.bytes);
}

dynamic_array<uint8_t> EncodeArchiveBlocksInfo(const dynamic_array<ArchiveBlock>& blocks,
                                               const dynamic_array<ArchiveNode>& nodes)
{
    // The nodes are written in any case, so the header needs kArchiveHasDirectory, or
    // ReadBlocksInfo passes them over. One block and one node named "a" take 16 + 4 + 10 + 4 + 22
    // = 56 bytes.
    ArchiveEncoder encoder;
    encoder.bytes.resize(16, 0); // a hash that nobody checks
    encoder.Add(uint32_t(blocks.size()));
    for (const ArchiveBlock& block : blocks)
    {
        encoder.Add(block.uncompressedSize);
        encoder.Add(block.compressedSize);
        encoder.Add(block.flags);
    }
    encoder.Add(uint32_t(nodes.size()));
    for (const ArchiveNode& node : nodes)
    {
        encoder.Add(node.offset);
        encoder.Add(node.size);
        encoder.Add(node.flags);
        encoder.Add(node.path);
    }
    return std::move(encoder.bytes);
}

// --- Reading ---

bool ReadLegacyArchiveDirectory(const uint8_t* stream, size_t size, dynamic_array<ArchiveNode>& nodes)
{
    // Starts over each time, so it can be called again with a longer piece of the stream. Text
    // accepts a path that is cut off at the end, but the numbers behind it are then missing and
    // set the flag. After false the list is incomplete.
    ArchiveCursor cursor(stream, size);
    nodes.clear();
    ReadLegacyNodes(cursor, nodes);
    return !cursor.IsPastEnd();
}

static ArchiveResult ReadAnyKind(File& file, uint64_t base, ArchiveDescription& description)
{
    ArchiveCursor cursor(file, base);
    // "QuarnArchive" has 12 letters. The limit keeps a foreign file from being searched to its end
    // for a terminator.
    constexpr size_t kLongestSignature = 12;
    description.header.signature = cursor.Text(kLongestSignature);
    const core::string signature = description.header.signature;
    if (signature == "QuarnFS")
        return ReadQuarnFS(file, base, cursor, description);
    if (signature == "QuarnArchive")
        return ReadQuarnArchive(base, cursor, description);
    if (signature == "QuarnRaw")
        return ReadLegacy(base, cursor, false, description);
    if (signature != "QuarnWeb")
        return kArchiveUnsupported;

    const uint64_t position = cursor.GetPosition();
    const uint32_t version = cursor.U32();
    // The version was only looked at. Both readers expect to stand in front of it and read it
    // again.
    cursor.Seek(position);
    if (version != kWebVersionOfQuarnFS)
        return ReadLegacy(base, cursor, true, description);
    description.header.signature = "QuarnFS";
    return ReadQuarnFS(file, base, cursor, description);
}

/// Whether the blocks can hold what they are said to, and the files lie in them.
static bool IsPlausible(const ArchiveDescription& description)
{
    uint64_t streamSize = 0;
    for (const ArchiveBlock& block : description.blocks)
    {
        if (block.uncompressedSize > block.compressedSize * GetHighestRatio(block.GetCompression()))
            return false;
        streamSize += block.uncompressedSize;
    }
    // The offset is tested first, so that the subtraction cannot wrap. In a stream of 100 bytes a
    // node at 90 with 20 bytes fails, since only 10 are left.
    return std::ranges::all_of(description.nodes, [&](const ArchiveNode& node)
                               { return node.offset <= streamSize && node.size <= streamSize - node.offset; });
}

ArchiveResult ReadArchiveDescription(File& file, uint64_t base, ArchiveDescription& description)
{
    // The description must be a fresh one, because the lists are appended to. After a failure it
    // may be half filled.
    const ArchiveResult result = ReadAnyKind(file, base, description);
    return result == kArchiveOK && !IsPlausible(description) ? kArchiveUnsupported : result;
}
