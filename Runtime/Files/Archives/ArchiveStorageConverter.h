#pragma once

#include "Runtime/Files/Archives/ArchiveDecompressor.h"
#include "Runtime/Files/Archives/ArchiveFormat.h"
#include "Runtime/Files/File.h"

#include <memory>

class ArchiveStorageCreator;

/// Turns an archive that arrives piece by piece into an archive file with the wanted compression. One that has it
/// already is copied.
///
///     ArchiveStorageConverter converter(*this);     // tells what it finds: there, Begin is called
///     while (Receive(bytes))
///         if (!converter.AddInput(bytes.data(), bytes.size()))
///             return false;
///     return converter.Finish(&crc);
///
/// It keeps only the block that is arriving. If the archive lists its blocks at the end, it must keep everything.
class ArchiveStorageConverter
{
public:
    struct Listener
    {
        /// Called when the archive's blocks are known. Calls Begin. Returning false ends the conversion, here and
        /// below.
        virtual bool HeaderReady(ArchiveStorageConverter& converter) = 0;
        /// Called when the archive's files are known.
        virtual bool DirectoryReady(const dynamic_array<ArchiveNode>& nodes) = 0;

    protected:
        ~Listener() = default;
    };

    explicit ArchiveStorageConverter(Listener& listener);
    ArchiveStorageConverter(const ArchiveStorageConverter&) = delete;
    ~ArchiveStorageConverter();

    /// Chooses where the new archive goes. `compression`: LZ4 or none.
    bool Begin(core::string_ref path, ArchiveCompression compression, uint32_t blockSize, bool computeCRC);

    /// Returns false when the conversion has failed, now or earlier.
    bool AddInput(const void* bytes, size_t size);
    /// Call it after the last byte. Returns false when the archive did not arrive whole. The CRC-32 is that of the
    /// uncompressed data, or 0 when it was not asked for, or the archive was copied.
    bool Finish(uint32_t* crc = nullptr);

    // These can be asked once the header is there.
    bool NeedsConversion(ArchiveCompression compression) const;
    uint64_t GetSourceArchiveSize() const { return m_Source.header.size; }
    uint64_t EstimateConvertedSize() const; ///< as if nothing could be compressed
    const dynamic_array<ArchiveNode>& GetSourceDirectory() const { return m_Source.nodes; }

    float GetProgress() const { return m_TotalSize ? float(double(m_Position) / double(m_TotalSize)) : 0; }

private:
    enum Step
    {
        kFailed,
        kNeedsInput,
        kGoesOn
    };
    Step Process();
    Step ReadHeader();
    Step CopyInput();
    Step ConvertBlock();
    Step ConvertStreamedBlock();
    Step ConvertWholeBlock();
    bool SkipToData();
    bool AddOutput(const uint8_t* bytes, size_t size);
    bool NotifyDirectory();
    bool CollectDirectory(const uint8_t* bytes, size_t size);

    const uint8_t* GetInput() const { return m_Input.data() + m_InputUsed; }
    size_t GetInputSize() const { return m_Input.size() - m_InputUsed; }

    Listener& m_Listener;
    ArchiveDescription m_Source;
    bool m_HasHeader = false;
    bool m_HasReachedData = false;
    bool m_HasFailed = false;

    dynamic_array<uint8_t> m_Input{kMemFile}; // has arrived, and is still needed from m_InputUsed on
    size_t m_InputUsed = 0;

    File m_Copy;
    std::unique_ptr<ArchiveStorageCreator> m_Creator; // null while copying
    uint64_t m_Position = 0;                          // of the copy, or in the uncompressed stream
    uint64_t m_TotalSize = 0;

    // The block that is arriving.
    uint32_t m_Block = 0;
    uint32_t m_BlockInput = 0;
    uint32_t m_BlockOutput = 0;
    std::unique_ptr<ArchiveDecompressor::Stream> m_Stream;
    dynamic_array<uint8_t> m_Output{kMemFile};

    dynamic_array<uint8_t> m_DirectoryStream{kMemFile}; // the beginning of a "QuarnWeb" stream
    size_t m_NextDirectoryAttempt = 0;
};
