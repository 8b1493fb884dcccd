#include "Runtime/Files/Archives/ArchiveDecompressor.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cstring>
#include <lz4.h>
extern "C"
{
#include <lzma/LzmaDec.h>
}

namespace
{
class LZ4Decompressor final : public ArchiveDecompressor
{
    static constexpr size_t kLargestBlock = 0x7FFFFFFE;

    ArchiveCompression GetKind() const override { return kArchiveLZ4; }

    bool Decompress(const uint8_t* source, size_t sourceSize, uint8_t* destination,
                    size_t& destinationSize) const override
    {
        if (sourceSize > kLargestBlock || destinationSize > kLargestBlock)
            return false;
        const int size =
            LZ4_decompress_safe(reinterpret_cast<const char*>(source), reinterpret_cast<char*>(destination),
                                int(sourceSize), int(destinationSize));
        destinationSize = std::max(size, 0);
        return size > 0;
    }
};

void* Allocate(void*, size_t size)
{
    return size ? AllocateWithLabel(size, 16, kMemFile) : nullptr;
}
void Free(void*, void* block)
{
    FreeWithLabel(block, kMemFile);
}
ISzAlloc s_Allocator = {&Allocate, &Free};

/// The properties come first, without the size that stand-alone files have behind them.
class LZMAStream final : public ArchiveDecompressor::Stream
{
public:
    explicit LZMAStream(uint32_t size) : m_Size(size) { LzmaDec_Construct(&m_State); }
    ~LZMAStream() override { LzmaDec_FreeProbs(&m_State, &s_Allocator); }

    bool Decompress(const uint8_t* source, size_t& sourceSize, uint8_t* destination, size_t& destinationSize,
                    bool final) override
    {
        size_t used = 0, produced = 0;
        if (!m_HasStarted)
        {
            if (sourceSize < LZMA_PROPS_SIZE || !Start(source))
                return false;
            used = LZMA_PROPS_SIZE;
        }
        while (produced < destinationSize)
        {
            const size_t wanted = destinationSize - produced;
            SizeT inputSize = sourceSize - used, outputSize = std::min(wanted, GetRoomInDictionary());
            const bool isEnd = final && outputSize == wanted;
            ELzmaStatus status;
            const SRes result = LzmaDec_DecodeToBuf(&m_State, destination + produced, &outputSize, source + used,
                                                    &inputSize, isEnd ? LZMA_FINISH_END : LZMA_FINISH_ANY, &status);
            used += inputSize;
            produced += outputSize;
            if (result != SZ_OK)
                return false;
            if (status == LZMA_STATUS_FINISHED_WITH_MARK || status == LZMA_STATUS_NEEDS_MORE_INPUT)
                break;
        }
        sourceSize = used;
        destinationSize = produced;
        return true;
    }

private:
    bool Start(const uint8_t* source)
    {
        // The dictionary may be said to be huge, but nothing refers to what lies before the block.
        uint8_t properties[LZMA_PROPS_SIZE];
        uint32_t dictionarySize;
        memcpy(properties, source, sizeof(properties));
        memcpy(&dictionarySize, properties + 1, sizeof(dictionarySize));
        dictionarySize = std::min(dictionarySize, m_Size);
        memcpy(properties + 1, &dictionarySize, sizeof(dictionarySize));
        if (LzmaDec_AllocateProbs(&m_State, properties, sizeof(properties), &s_Allocator) != SZ_OK)
            return false;
        LzmaDec_Init(&m_State);
        return m_HasStarted = true;
    }

    /// The dictionary grows with what is decoded, whatever size the block claims. Once it has its own, it is a ring.
    size_t GetRoomInDictionary()
    {
        constexpr size_t kFirstSize = 64 * 1024;
        const size_t size = m_Dictionary.size(), fullSize = m_State.prop.dicSize;
        if (size == fullSize)
            return fullSize;
        if (m_State.dicPos == size)
        {
            m_Dictionary.resize_uninitialized(std::min(std::max(2 * size, kFirstSize), fullSize));
            m_State.dic = m_Dictionary.data();
            m_State.dicBufSize = m_Dictionary.size();
        }
        return m_Dictionary.size() - m_State.dicPos;
    }

    CLzmaDec m_State;
    dynamic_array<uint8_t> m_Dictionary{kMemFile};
    uint32_t m_Size;
    bool m_HasStarted = false;
};

class LZMADecompressor final : public ArchiveDecompressor
{
    ArchiveCompression GetKind() const override { return kArchiveLZMA; }

    bool Decompress(const uint8_t* source, size_t sourceSize, uint8_t* destination,
                    size_t& destinationSize) const override
    {
        if (sourceSize < LZMA_PROPS_SIZE)
            return false;
        SizeT codedSize = sourceSize - LZMA_PROPS_SIZE;
        ELzmaStatus status;
        return LzmaDecode(destination, &destinationSize, source + LZMA_PROPS_SIZE, &codedSize, source, LZMA_PROPS_SIZE,
                          LZMA_FINISH_ANY, &status, &s_Allocator) == SZ_OK;
    }
    std::unique_ptr<Stream> CreateStream(uint32_t uncompressedSize) const override
    {
        return std::make_unique<LZMAStream>(uncompressedSize);
    }
};
} // namespace

std::unique_ptr<ArchiveDecompressor> CreateArchiveDecompressor(uint32_t kind)
{
    switch (kind)
    {
    case kArchiveLZMA:
        return std::make_unique<LZMADecompressor>();
    case kArchiveLZ4:
    case kArchiveLZ4Variant:
        return std::make_unique<LZ4Decompressor>();
    default:
        LogError("Decompressing this format (%d) is not supported on this platform.", int(kind));
        return nullptr;
    }
}
