#pragma once

#include "Runtime/Files/Archives/ArchiveFormat.h"
#include "Runtime/Files/File.h"

#include <map>

/// Writes an archive: first the bytes of all its files, one after another, then which files they are.
///
///     ArchiveStorageCreator creator;
///     creator.Init("mem:/lamps", {.compression = kArchiveLZ4});
///     creator.AddData(bytes.data(), bytes.size());
///     creator.AddNode({.offset = 0, .size = bytes.size(), .path = "lamps.assets"});
///     creator.Finish();
///
/// Call BeginBlock before data that needs another compression.
///
/// What goes wrong is logged, and answered with false; the unfinished file stays.
class ArchiveStorageCreator
{
public:
    struct Settings
    {
        ArchiveCompression compression = kArchiveLZ4; ///< or kArchiveStored
        uint32_t blockSize = 128 * 1024;              ///< before compression
        /// A reader of the archive on the network then knows its files before their data. The data waits beside the
        /// archive, in a file with ".tmp" behind its name, until all of it is there.
        bool infoAtStart = false;
        bool hideRevision = false; ///< of the engine
        bool computeCRC = false;
    };

    bool Init(core::string_ref path, const Settings& settings);
    /// From here on the data is stored this way. What has come before ends its block.
    bool BeginBlock(ArchiveCompression compression, uint32_t blockSize);
    bool AddData(const uint8_t* bytes, size_t size);
    /// Refuses a path that is there already, and bytes that belong to another node.
    bool AddNode(const ArchiveNode& node);
    /// Completes the file. `crc` becomes the CRC-32 of all data, or 0 unless the settings ask for it, or for the info
    /// at the start.
    bool Finish(uint32_t* crc = nullptr);

private:
    bool HasCRC() const { return m_Settings.computeCRC || m_Settings.infoAtStart; }
    bool OpenFile(const core::string& path);
    bool ReserveHeader();
    bool EndBlock();
    bool WriteInfo();
    bool AppendTemporaryFile();
    bool WriteHeader();
    bool WriteCompressedBlock(const uint8_t* bytes, size_t size);
    bool WriteStored(const uint8_t* bytes, size_t size);
    bool Write(const uint8_t* bytes, size_t size);

    core::string m_Path;
    File m_File;
    Settings m_Settings;
    ArchiveHeader m_Header;
    dynamic_array<ArchiveBlock> m_Blocks{kMemFile};
    dynamic_array<ArchiveNode> m_Nodes{kMemFile};
    std::map<core::string, size_t> m_NodesByPath;
    std::map<uint64_t, size_t> m_NodesByOffset; // empty ones left out
    uint64_t m_DataSize = 0;
    uint32_t m_CRC = 0;
    dynamic_array<uint8_t> m_Pending{kMemFile}; // less than a block
    dynamic_array<uint8_t> m_Compressed{kMemFile};
};
