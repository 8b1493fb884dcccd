/*
 * Maps tile formats to texture formats, names and block sizes, and holds the library's global
 * state. Initialize sets the allocator and the logger, and the getters hand them out without a
 * check, so they may be called only between Initialize and Shutdown. The format tables are indexed
 * by tile format and must keep the order of that enumeration.
 */
#include "Modules/VirtualTexturing/Kit/TileKit.h"

#include <algorithm>
#include <iterator>
#include <lz4.h>

namespace TileKit
{
static Allocator* s_Allocator;
static Logger* s_Logger;

const char* GetResultText(Result result)
{
    switch (result)
    {
    case kOk:
        return "no error";
    case kInvalid:
        return "invalid parameters";
    case kNotAvailable:
        return "not available";
    case kOutOfMemory:
        return "out of memory";
    case kFileError:
        return "the file can't be read";
    case kGpuError:
        return "the graphics device can't make it";
    case kDamagedFile:
        return "the file is damaged";
    }
    return "unknown error";
}

// --- Formats ---

struct FormatName
{
    uint32_t texture;
    const char* name;
};
/// The names of the formats, in the order of a tile's formats.
static constexpr FormatName kFormats[] = {{14, "R8"},    {15, "RG8"},   {16, "RGB8"},  {0, "RGBA8"}, {17, "R16"},
                                          {18, "RG16"},  {19, "RGB16"}, {1, "RGBA16"}, {11, "R32"},  {12, "RG32"},
                                          {13, "RGB32"}, {2, "RGBA32"}, {~0U, "none"}, {2, "BC1"},   {4, "BC3"},
                                          {7, "BC4"},    {5, "BC5"},    {3, "BC6H"},   {6, "BC7"},   {20, "RGB10A2"}};
// This catches a missing row but not a wrong order. The "none" row fills number 12, which the
// enumeration skips, so that BC1 lands on 13.
static_assert(std::size(kFormats) == kTileFormatNone);

PixelFormat GetPixelFormat(uint32_t tileFormat, uint32_t dataType)
{
    // Number 12 is the gap before the BC formats. The empty result has the same format number as
    // RGB10A2, so only its data type, kDataTypeNone, tells the two apart.
    if (tileFormat >= kTileFormatNone || tileFormat == kTileRGBA32 + 1)
        return {};
    return {kFormats[tileFormat].texture, dataType};
}

const char* GetFormatName(const PixelFormat& format)
{
    // One number stands for both large floats and BC1 blocks. The data type tells which.
    if (format.format == kFormats[kTileBC1].texture && format.dataType != kFloat)
        return kFormats[kTileBC1].name;
    // The first match wins: 2 with kFloat finds RGBA32, which stands before BC1.
    const auto* const found = std::ranges::find(kFormats, format.format, &FormatName::texture);
    return found == std::end(kFormats) ? "unknown" : found->name;
}

const char* GetDataTypeName(uint32_t dataType)
{
    constexpr const char* kNames[] = {"UInt", "SInt", "UNorm", "SNorm", "Float", "UFloat", "sRGB"};
    return dataType < std::size(kNames) ? kNames[dataType] : "unknown";
}

TileBlocks GetTileBlocks(uint32_t tileFormat)
{
    // Bytes of one block, or of one texel where blocks have an edge of 1. A BC1 tile of 128x128
    // has 32 blocks of 8 bytes in a row, so 256 bytes a row and 8192 in all.
    constexpr uint8_t kSizes[] = {1, 2, 3, 4, 2, 4, 6, 8, 4, 8, 12, 16, 0, 8, 16, 8, 16, 16, 16, 4};
    // The edge is 1 even here, because TileBlocks divides by it.
    if (tileFormat >= std::size(kSizes))
        return {1, 0};
    return {tileFormat >= kTileBC1 && tileFormat <= kTileBC7 ? 4U : 1U, kSizes[tileFormat]};
}

// --- The library ---

Result Initialize(Allocator& allocator, Logger& logger)
{
    // A second call changes nothing until Shutdown has cleared the pointers.
    if (s_Allocator)
        return kInvalid;
    s_Allocator = &allocator;
    s_Logger = &logger;
    return kOk;
}

void Shutdown()
{
    s_Allocator = nullptr;
    s_Logger = nullptr;
}

Allocator& GetAllocator()
{
    return *s_Allocator;
}
Logger& GetLogger()
{
    return *s_Logger;
}

namespace
{
class QuartzFast final : public Transcoder
{
public:
    bool Decode(const void* data, uint32_t size, void* tile, uint32_t tileSize) const override
    {
        // LZ4 returns the number of bytes written, or a negative number for malformed data, and
        // writes no more than tileSize bytes. The comparison thus also refuses data that unpack to
        // less than a whole tile.
        return LZ4_decompress_safe(static_cast<const char*>(data), static_cast<char*>(tile), int(size),
                                   int(tileSize)) == int(tileSize);
    }
};
} // namespace

Result FindTranscoder(const char* name, const Transcoder*& transcoder)
{
    // It has no state, so all callers share this one object and must not delete it. For an unknown
    // name the caller's pointer stays as it was.
    static const QuartzFast s_QuartzFast;
    if (std::string_view(name) != "quartzfast")
        return kNotAvailable;
    transcoder = &s_QuartzFast;
    return kOk;
}
} // namespace TileKit
