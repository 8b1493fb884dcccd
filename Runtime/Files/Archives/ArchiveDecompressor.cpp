#include "Runtime/Files/Archives/ArchiveDecompressor.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Logging/LogEntry.h"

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
    LZMAStream() { LzmaDec_Construct(&m_State); }
    ~LZMAStream() override { LzmaDec_Free(&m_State, &s_Allocator); }

    bool Decompress(const uint8_t* source, size_t& sourceSize, uint8_t* destination, size_t& destinationSize,
                    bool final) override
    {
        size_t used = 0, produced = 0;
        if (!m_HasStarted)
        {
            if (sourceSize < LZMA_PROPS_SIZE ||
                LzmaDec_Allocate(&m_State, source, LZMA_PROPS_SIZE, &s_Allocator) != SZ_OK)
                return false;
            LzmaDec_Init(&m_State);
            m_HasStarted = true;
            used = LZMA_PROPS_SIZE;
        }
        while (produced < destinationSize)
        {
            SizeT inputSize = sourceSize - used, outputSize = destinationSize - produced;
            ELzmaStatus status;
            const SRes result = LzmaDec_DecodeToBuf(&m_State, destination + produced, &outputSize, source + used,
                                                    &inputSize, final ? LZMA_FINISH_END : LZMA_FINISH_ANY, &status);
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
    CLzmaDec m_State;
    bool m_HasStarted = false;
};

class LZMADecompressor final : public ArchiveDecompressor
{
    ArchiveCompression GetKind() const override { return kArchiveLZMA; }

    bool Decompress(const uint8_t* source, size_t sourceSize, uint8_t* destination,
                    size_t& destinationSize) const override
    {
        return LZMAStream().Decompress(source, sourceSize, destination, destinationSize, false);
    }
    std::unique_ptr<Stream> CreateStream() const override { return std::make_unique<LZMAStream>(); }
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
