#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace GameData
{

/// How a block of an archive is stored; the numbers are those of the format.
enum class BlockKind : uint32_t
{
    Stored = 0,
    LZMA = 1,
    LZ4 = 2,
    StreamedStored = 0x40, // decoded in windows
    StreamedLZMA = 0x41
};

struct ArchiveNode
{
    std::string path;
    std::string bytes;
    uint32_t flags = 0; // 4 for serialized files
};

/// A container of files, as asset bundles and packed player data use it.
///
///     Archive archive;
///     archive.nodes = {{"CAB-lamps", file.Bytes(), 4}, {"CAB-lamps.resS", pixels}};
///     archive.blockKinds = {BlockKind::StreamedLZMA};
///     std::string bytes = archive.Bytes();
struct Archive
{
    /// "QuarnFS"; the older "QuarnWeb" (a version below 6, or 6 for a "QuarnFS" archive behind that signature),
    /// "QuarnRaw" and "QuarnArchive" (version 5).
    std::string signature = "QuarnFS";
    uint32_t version = 8;

    std::vector<ArchiveNode> nodes;

    /// The blocks take these in turn. "QuarnWeb" and "QuarnRaw" know one block, of a kind of their own.
    std::vector<BlockKind> blockKinds = {BlockKind::LZ4};
    size_t blockSize = 0x20000;

    /// The compression of the list of blocks and files.
    BlockKind infoKind = BlockKind::LZ4;
    bool isInfoAtEnd = false;

    std::string Bytes() const;
};

} // namespace GameData
