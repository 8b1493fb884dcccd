/*
 * Takes an archive in pieces of any size and writes a new archive file, either byte for byte or by
 * decoding the blocks and handing the plain bytes to an ArchiveStorageCreator. AddInput buffers
 * what arrives and runs Process until that asks for more; the header, the blocks and the directory
 * are worked off in this way, with the place reached kept in members between calls. When the
 * header is parsed, the listener has to call Begin from inside HeaderReady, and whether m_Creator
 * is set afterwards decides between converting and copying. Finish comes last and fails if blocks,
 * copied bytes or the directory are still missing.
 */
#include "Runtime/Files/Archives/ArchiveStorageConverter.h"

#include "Runtime/Files/Archives/ArchiveStorageCreator.h"
#include "Runtime/Files/MemoryData.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cstring>

static constexpr size_t kInputStep = 128 * 1024;
static constexpr size_t kOutputStep = 128 * 1024;
static constexpr size_t kLongestSignature = 13; // with the number that tells some kinds apart
static constexpr size_t kLargestDirectory = 64 * 1024 * 1024;

ArchiveStorageConverter::ArchiveStorageConverter(Listener& listener) : m_Listener(listener) {}
// Defined here because the header only declares ArchiveStorageCreator, and unique_ptr needs the
// complete type to delete it.
ArchiveStorageConverter::~ArchiveStorageConverter() = default;

// --- What was found, and what is to be done ---

static bool IsLZ4(uint32_t compression)
{
    return compression == kArchiveLZ4 || compression == kArchiveLZ4Variant;
}

// An old signature or a compressed streamed block always forces conversion. Otherwise, with LZ4
// wanted, a single LZ4 block is enough to copy the archive, even beside stored ones; if all blocks
// are stored, it is converted. With no compression wanted, one LZ4 block forces conversion.
bool ArchiveStorageConverter::NeedsConversion(ArchiveCompression compression) const
{
    const auto isSlow = [](const ArchiveBlock& block)
    { return block.IsStreamed() && block.GetCompression() != kArchiveStored; };
    const auto isLZ4 = [](const ArchiveBlock& block) { return IsLZ4(block.GetCompression()); };
    const auto isOther = [=](const ArchiveBlock& block) { return block.GetCompression() != compression; };
    if (m_Source.header.signature != "QuarnFS" || std::ranges::any_of(m_Source.blocks, isSlow))
        return true;
    // LZ4 leaves blocks alone that it cannot make smaller.
    return !(IsLZ4(compression) && std::ranges::any_of(m_Source.blocks, isLZ4)) &&
           std::ranges::any_of(m_Source.blocks, isOther);
}

// Adds the block list as the source has it, so the block size later given to Begin has no
// influence.
uint64_t ArchiveStorageConverter::EstimateConvertedSize() const
{
    uint64_t size =
        GetArchiveHeaderSize(m_Source.header) + EncodeArchiveBlocksInfo(m_Source.blocks, m_Source.nodes).size();
    for (const ArchiveBlock& block : m_Source.blocks)
        size += block.uncompressedSize;
    return size;
}

bool ArchiveStorageConverter::Begin(core::string_ref path, ArchiveCompression compression, uint32_t blockSize,
                                    bool computeCRC)
{
    const core::string outputPath(path);
    if (!NeedsConversion(compression))
    {
        // Copying counts bytes of the file, header included, while converting counts uncompressed
        // bytes; m_Position follows the same unit, which keeps GetProgress between 0 and 1.
        m_TotalSize = m_Source.dataOffset; // the header may be wrong about its size
        for (const ArchiveBlock& block : m_Source.blocks)
            m_TotalSize += block.compressedSize;
        m_TotalSize = std::max(m_TotalSize, m_Source.header.size);
        if (m_Copy.Open(path, kFileModeWrite))
            return true;
        LogError("Unable to open archive file for writing: '%s'", outputPath.c_str());
        return false;
    }
    m_Creator = std::make_unique<ArchiveStorageCreator>();
    for (const ArchiveBlock& block : m_Source.blocks)
        m_TotalSize += block.uncompressedSize;
    if (m_Creator->Init(path, {.compression = compression,
                               .blockSize = blockSize,
                               .hideRevision = m_Source.header.revision == "0.0.0",
                               .computeCRC = computeCRC}))
        return true;
    LogError("Failed to initialize storage creator for file: '%s'", outputPath.c_str());
    LogError("Failed to write archive for %s file: '%s'",
             compression == kArchiveStored ? "stream based" : "block based", outputPath.c_str());
    // Without a creator and without an open copy, ReadHeader sees that Begin has failed, whatever
    // the listener returns.
    m_Creator = nullptr;
    return false;
}

// --- Input ---

bool ArchiveStorageConverter::AddInput(const void* bytes, size_t size)
{
    const uint8_t* input = static_cast<const uint8_t*>(bytes);
    while (size > 0 && !m_HasFailed)
    {
        // Large input is cut up so that the buffer stays small: 300 KiB are handled as 128, 128
        // and 44 KiB, with the used part dropped after each.
        const size_t taken = std::min(size, kInputStep);
        m_Input.insert(m_Input.end(), input, input + taken);
        input += taken;
        size -= taken;

        Step step;
        while ((step = Process()) == kGoesOn)
            ;
        m_HasFailed = step == kFailed;
        // Only here do bytes leave the buffer, so pointers from GetInput hold throughout Process.
        // An unfinished header or block stays and grows with the next piece.
        m_Input.erase(m_Input.begin(), m_Input.begin() + m_InputUsed);
        m_InputUsed = 0;
    }
    return !m_HasFailed;
}

ArchiveStorageConverter::Step ArchiveStorageConverter::Process()
{
    if (!m_HasHeader)
        return ReadHeader();
    if (!m_Creator)
        return CopyInput();
    if (!m_HasReachedData && !SkipToData())
        return kNeedsInput;
    if (m_Block < m_Source.blocks.size())
        return ConvertBlock();
    // Bytes behind the last block are dropped, or they would pile up in the buffer.
    m_InputUsed = m_Input.size(); // belongs to something else
    return kNeedsInput;
}

ArchiveStorageConverter::Step ArchiveStorageConverter::ReadHeader()
{
    if (m_Input.size() < kLongestSignature)
        return kNeedsInput;
    auto* data = new MemoryBufferData(m_Input.data(), m_Input.size());
    MemoryFileAccessor accessor(*data);
    data->Release();
    FileSystemEntry entry;
    entry.SetAccessor(&accessor);
    File file;
    file.Open(entry, kFileModeRead);
    // Parsing starts from the first byte on each attempt, so the remains of a shorter attempt must
    // go.
    m_Source = {};
    switch (ReadArchiveDescription(file, 0, m_Source))
    {
    case kArchiveOK:
        break;
    case kArchiveReadError:
        // The description reaches beyond what has arrived. If nothing more comes, m_HasHeader
        // stays false and Finish fails.
        return kNeedsInput;
    default:
        return kFailed;
    }
    // m_InputUsed is still 0 here: the copy needs the header bytes too, and SkipToData counts from
    // the start of the archive.
    m_HasHeader = true;
    if (!m_Listener.HeaderReady(*this) || (!m_Creator && !m_Copy.IsOpen()))
        return kFailed;
    return !m_Source.hasDirectory || NotifyDirectory() ? kGoesOn : kFailed;
}

bool ArchiveStorageConverter::NotifyDirectory()
{
    return m_Listener.DirectoryReady(m_Source.nodes);
}

ArchiveStorageConverter::Step ArchiveStorageConverter::CopyInput()
{
    // Stops at the archive's end: with 1000 bytes in total and 900 written, 300 new ones give 100
    // to write and 200 to drop.
    const uint64_t size = std::min<uint64_t>(GetInputSize(), m_TotalSize - m_Position);
    uint64_t written;
    if (size > 0 && (!m_Copy.Write(size, GetInput(), written) || written != size))
        return kFailed;
    m_Position += size;
    m_InputUsed = m_Input.size();
    return kNeedsInput;
}

// --- Blocks ---

/// Returns false when it has not arrived yet.
bool ArchiveStorageConverter::SkipToData()
{
    const size_t skipped = m_Source.skipLzmaSizeField ? kLzmaPropertiesSize + kLzmaSizeFieldSize : 0;
    // The first comparison keeps the subtraction in the second from wrapping around.
    if (m_Input.size() < m_Source.dataOffset || m_Input.size() - m_Source.dataOffset < skipped)
        return false;
    m_InputUsed = m_Source.dataOffset;
    if (skipped)
    {
        m_InputUsed += kLzmaSizeFieldSize;
        // Moves the properties over the end of the size field, so that they directly precede the
        // compressed data. With 5 bytes of properties and a field of 8, they go from offset 0 to
        // 8, and the data follows at 13.
        std::memmove(m_Input.data() + m_InputUsed, m_Input.data() + m_Source.dataOffset, kLzmaPropertiesSize);
    }
    m_HasReachedData = true;
    return true;
}

ArchiveStorageConverter::Step ArchiveStorageConverter::ConvertBlock()
{
    const ArchiveBlock& block = m_Source.blocks[m_Block];
    // A block that isn't streamed and has equal sizes is taken as stored, whatever its compression
    // says.
    const Step step = block.IsStreamed() || block.compressedSize == block.uncompressedSize ? ConvertStreamedBlock()
                                                                                           : ConvertWholeBlock();
    if (step != kGoesOn)
        return step;
    ++m_Block;
    m_BlockInput = m_BlockOutput = 0;
    m_Stream = nullptr;
    return kGoesOn;
}

/// Takes as much of the block as has arrived.
ArchiveStorageConverter::Step ArchiveStorageConverter::ConvertStreamedBlock()
{
    const ArchiveBlock& block = m_Source.blocks[m_Block];
    const bool isStored = block.GetCompression() == kArchiveStored || !block.IsStreamed();
    if (!isStored && !m_Stream)
    {
        const std::unique_ptr<ArchiveDecompressor> decompressor = CreateArchiveDecompressor(block.GetCompression());
        m_Stream = decompressor ? decompressor->CreateStream(block.uncompressedSize) : nullptr;
        if (!m_Stream)
            return kFailed;
    }
    while (true)
    {
        size_t inputSize = std::min<size_t>(GetInputSize(), block.compressedSize - m_BlockInput);
        size_t outputSize = std::min<size_t>(kOutputStep, block.uncompressedSize - m_BlockOutput);
        const bool isInputComplete = m_BlockInput + inputSize == block.compressedSize;
        const uint8_t* output = GetInput();
        if (isStored)
        {
            // Stored bytes go straight from the input buffer to the output, one for one.
            inputSize = outputSize = std::min(inputSize, outputSize);
        }
        else if (m_BlockInput == 0 && inputSize < kLzmaPropertiesSize && !isInputComplete)
        {
            return kNeedsInput; // the decoder wants its properties in one piece
        }
        else
        {
            m_Output.resize_uninitialized(outputSize);
            output = m_Output.data();
            // Both sizes come back as what was really used and produced. Once the output is
            // complete, nothing is decoded, and input left in the block is skipped by counting it
            // as used.
            if (outputSize > 0 && !m_Stream->Decompress(GetInput(), inputSize, m_Output.data(), outputSize, false))
                return kFailed;
        }
        m_InputUsed += inputSize;
        m_BlockInput += uint32_t(inputSize);
        m_BlockOutput += uint32_t(outputSize);
        if (!AddOutput(output, outputSize))
            return kFailed;
        if (m_BlockOutput == block.uncompressedSize && m_BlockInput == block.compressedSize)
            return kGoesOn;
        if (inputSize == 0 && outputSize == 0)
            return isInputComplete ? kFailed : kNeedsInput;
    }
}

ArchiveStorageConverter::Step ArchiveStorageConverter::ConvertWholeBlock()
{
    const ArchiveBlock& block = m_Source.blocks[m_Block];
    // Nothing is consumed until the block is complete, so the buffer may grow to the block's
    // compressed size and one input step.
    if (GetInputSize() < block.compressedSize)
        return kNeedsInput;
    const std::unique_ptr<ArchiveDecompressor> decompressor = CreateArchiveDecompressor(block.GetCompression());
    m_Output.resize_uninitialized(block.uncompressedSize);
    size_t size = m_Output.size();
    if (!decompressor || !decompressor->Decompress(GetInput(), block.compressedSize, m_Output.data(), size) ||
        size != m_Output.size())
        return kFailed;
    m_InputUsed += block.compressedSize;
    return AddOutput(m_Output.data(), size) ? kGoesOn : kFailed;
}

bool ArchiveStorageConverter::AddOutput(const uint8_t* bytes, size_t size)
{
    // Must come first: CollectDirectory compares the position with the total to recognize the last
    // bytes.
    m_Position += size;
    return m_Creator->AddData(bytes, size) && (m_Source.hasDirectory || CollectDirectory(bytes, size));
}

/// Looks again whenever there is twice as much.
bool ArchiveStorageConverter::CollectDirectory(const uint8_t* bytes, size_t size)
{
    m_DirectoryStream.insert(m_DirectoryStream.end(), bytes, bytes + size);
    // Doubling avoids parsing the same beginning for every piece: after a failure at 128 KiB, the
    // next attempt comes at 256 KiB, or at the end of the stream.
    if (m_DirectoryStream.size() < m_NextDirectoryAttempt && m_Position < m_TotalSize)
        return true;
    m_NextDirectoryAttempt = 2 * m_DirectoryStream.size();
    m_Source.hasDirectory =
        ReadLegacyArchiveDirectory(m_DirectoryStream.data(), m_DirectoryStream.size(), m_Source.nodes);
    // The limit is tested only after a failed attempt. A short stream that ends without a
    // directory passes here and is refused by Finish.
    if (!m_Source.hasDirectory)
        return m_DirectoryStream.size() < kLargestDirectory;
    m_DirectoryStream = {};
    return NotifyDirectory();
}

// --- The end ---

bool ArchiveStorageConverter::Finish(uint32_t* crc)
{
    if (crc)
        *crc = 0;
    if (m_HasFailed || !m_HasHeader)
        return false;
    if (!m_Creator)
    {
        if (m_Position < m_TotalSize)
            return false;
        if (m_Copy.Close())
            return true;
        LogError("Failed to close archive file after conversion");
        return false;
    }
    if (m_Block < m_Source.blocks.size() || !m_Source.hasDirectory)
        return false;
    // Nodes are added only now because the directory may become known long after the first data
    // was written.
    for (const ArchiveNode& node : m_Source.nodes)
        m_Creator->AddNode(node); // one that is refused is left out
    return m_Creator->Finish(crc);
}
