#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Files/Archives/ArchiveDecompressor.h"

class File;

// The container of packed player data and asset bundles. Its files, the nodes, lie one after another in one stream of
// bytes; the stream is cut into blocks, and each block is stored with or without compression. A header lists the blocks
// and the nodes. All numbers are big-endian.

enum ArchiveHeaderFlags : uint32_t
{
    kArchiveHasDirectory = 0x40,      ///< behind the list of blocks
    kArchiveInfoAtEnd = 0x80,         ///< the lists are the archive's last bytes
    kArchiveWebSignature = 0x100,     ///< the header's length counts 10 bytes for the signature
    kArchiveInfoPadded = 0x200,       ///< the data begins at a multiple of 16
    kArchiveBlockStreamed = 0x40,     ///< of a block: decoded piece by piece
    kArchiveNodeIsDirectory = 1,      ///< of a node
    kArchiveNodeIsSerializedFile = 4, ///< of a node
};

// A stream that was packed by LZMA alone begins with the decoder's properties, and the stream's length, which the
// decoder must not see. See ArchiveDescription::skipLzmaSizeField.
constexpr uint32_t kLzmaPropertiesSize = 5;
constexpr uint32_t kLzmaSizeFieldSize = 8;

struct ArchiveHeader
{
    core::string signature; ///< "QuarnFS", or that of an older kind
    uint32_t version = 0;
    core::string engineVersion;
    core::string revision;
    uint64_t size = 0; ///< of the whole archive
    uint32_t compressedBlocksInfoSize = 0;
    uint32_t uncompressedBlocksInfoSize = 0;
    uint32_t flags = 0;
};

struct ArchiveBlock
{
    uint32_t uncompressedSize = 0;
    uint32_t compressedSize = 0;
    uint16_t flags = 0;

    uint32_t GetCompression() const { return flags & kArchiveCompressionMask; }
    bool IsStreamed() const { return flags & kArchiveBlockStreamed; }
};

struct ArchiveNode
{
    uint64_t offset = 0; ///< in the stream
    uint64_t size = 0;
    uint32_t flags = 0;
    core::string path;

    bool IsDirectory() const { return flags & kArchiveNodeIsDirectory; }
};

/// The directory of an archive, and how its data are packed.
struct ArchiveDescription
{
    ArchiveHeader header;
    dynamic_array<ArchiveBlock> blocks;
    dynamic_array<ArchiveNode> nodes;
    uint64_t dataOffset = 0;        ///< in the file
    bool hasDirectory = false;      ///< false for "QuarnWeb": the nodes stand at the beginning of the stream
    bool skipLzmaSizeField = false; ///< the data has 8 bytes behind its 5th that the decoder must not see
};

enum ArchiveResult : int32_t
{
    kArchiveUnsupported = -1,
    kArchiveOK = 0,
    kArchiveReadError = 1, ///< also: cut short, or garbled
};

/// The archive may lie anywhere in the file.
ArchiveResult ReadArchiveDescription(File& file, uint64_t base, ArchiveDescription& description);

/// Returns false when the nodes are not all there yet.
bool ReadLegacyArchiveDirectory(const uint8_t* stream, size_t size, dynamic_array<ArchiveNode>& nodes);

/// The size of all that comes before the blocks info, or before the data when the blocks info stands at the end.
uint64_t GetArchiveHeaderSize(const ArchiveHeader& header);

// The bytes of a "QuarnFS" archive. The blocks info, with the nodes, is not compressed.
dynamic_array<uint8_t> EncodeArchiveHeader(const ArchiveHeader& header);
dynamic_array<uint8_t> EncodeArchiveBlocksInfo(const dynamic_array<ArchiveBlock>& blocks,
                                               const dynamic_array<ArchiveNode>& nodes);
