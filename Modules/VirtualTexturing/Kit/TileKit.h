#pragma once

#include "Runtime/Math/Rounding.h"

#include <cstddef>
#include <cstdint>

// What the engine asks of the kit that streams textures tile by tile, and what the kit asks of the engine.
//
// A tile set is a file, or is made by the game. It holds stacks: textures of up to four layers that shaders read
// together. Which tiles are in sight the kit learns from feedback; it reads them into a CPU cache, and copies them into
// the pages of GPU caches. The tile set's translation table tells shaders on which page each tile lies, or the next
// coarser one that is there:
//
//     context->LoadTileSet("Ground.gts", tileSet);
//     tileSet->BindCpuCache(cpuCache);
//     tileSet->BindGpuCache(0, gpuCache);
//     ...
//     context->ProcessFeedback(feedback); // each frame
//     context->Tick();
//
// Infos of tile sets belong to the main thread; all else to the render thread. Texts are UTF-8.

struct TileTexture; ///< the engine's record of a texture that it made for the kit

namespace TileKit
{
constexpr uint32_t kMaxLayers = 4;
constexpr uint32_t kMaxLevels = 14;

enum Result : uint32_t
{
    kOk,
    kInvalid,      ///< arguments that don't fit each other
    kNotAvailable, ///< not there, or no room for now
    kOutOfMemory,
    kFileError,
    kGpuError,
    kDamagedFile
};
const char* GetResultText(Result result);

// --- Formats. Tiles and textures count them differently. ---

enum TileFormat : uint32_t
{
    kTileR8,
    kTileRG8,
    kTileRGB8,
    kTileRGBA8,
    kTileR16,
    kTileRG16,
    kTileRGB16,
    kTileRGBA16,
    kTileR32,
    kTileRG32,
    kTileRGB32,
    kTileRGBA32,
    kTileBC1 = 13,
    kTileBC3,
    kTileBC4,
    kTileBC5,
    kTileBC6H,
    kTileBC7,
    kTileRGB10A2,
    kTileFormatNone
};
enum DataType : uint32_t
{
    kUInt,
    kSInt,
    kUNorm,
    kSNorm,
    kFloat,
    kUFloat,
    kSRGB,
    kDataTypeNone
};
struct PixelFormat
{
    uint32_t format = 20;
    uint32_t dataType = kDataTypeNone;

    bool operator==(const PixelFormat&) const = default;
};
/// The format of the texture that holds such tiles.
PixelFormat GetPixelFormat(uint32_t tileFormat, uint32_t dataType);
const char* GetFormatName(const PixelFormat& format);
const char* GetDataTypeName(uint32_t dataType);
struct TileBlocks
{
    uint32_t edge; ///< of a block, in texels
    uint32_t size; ///< in bytes; 0 for an unknown format

    uint32_t GetRowBytes(uint32_t width) const { return DivideUp(width, edge) * size; }
    uint32_t GetSize(uint32_t width, uint32_t height) const { return GetRowBytes(width) * DivideUp(height, edge); }
};
TileBlocks GetTileBlocks(uint32_t tileFormat);

/// Names a flag for debugging.
struct FlagId
{
    uint64_t high;
    uint64_t low;

    bool operator==(const FlagId&) const = default;
};
/// The context tells of each tile that it uploads.
constexpr FlagId kDebugFlag = {0x5A1B7C33D0E94F10, 0x9C6E20B1F4A87D03};

// --- What the engine gives the kit ---

class Allocator
{
public:
    virtual void* Allocate(size_t size) = 0;
    virtual void Free(void* memory) = 0;
    virtual void* AllocateAligned(size_t size, uint32_t alignment) = 0;
    virtual void FreeAligned(void* memory) = 0;

protected:
    ~Allocator() = default;
};

struct SourcePosition
{
    const char* file;
    uint32_t line;
    const char* function;
};
class Logger
{
public:
    virtual void Error(uint32_t severity, const char* message, const SourcePosition& position) = 0;
    virtual void Warning(const char* message) = 0;
    virtual void Info(const char* message) = 0;

protected:
    ~Logger() = default;
};

enum ReadState : uint32_t
{
    kReadDone = 0,
    kReadRuns = 1,
    kReadBroken = 3
};
struct ReadRequest
{
    void* file;
    void* buffer;
    uint64_t size;
    uint64_t offset;
    uint32_t state;
    void* commandStorage; ///< as large as GetCommandStorageSize says, for the engine alone
};
class ReadCallbacks
{
public:
    /// The request stays where it is until Poll says that it is done.
    virtual bool ReadAsync(ReadRequest& request) = 0;
    /// Sets the request's state. A finished request may be polled only once.
    virtual bool Poll(ReadRequest& request) = 0;
    virtual bool ReadSync(ReadRequest& request) = 0;
    virtual bool Open(const char* path, void*& file) = 0;
    virtual void Close(void* file) = 0;
    virtual uint32_t GetBlockSize() = 0;
    virtual uint32_t GetCommandStorageSize() = 0;

protected:
    ~ReadCallbacks() = default;
};

enum TextureUsage : uint32_t
{
    kUsageTable = 0,
    kUsagePages = 3,   ///< always an array
    kUsagePrepared = 4 ///< one that the engine has ready: tiles are made in it
};
struct TextureDesc
{
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t slices = 1;
    uint32_t mipCount = 1;
    PixelFormat format;
    uint32_t filter = 0; ///< 1 bilinear, 2 and 3 trilinear
    uint32_t anisotropy = 1;
    uint32_t usage = kUsageTable;
};
/// Replaces a whole mip level.
struct LevelUpload
{
    uint32_t mip;
    uint32_t width;
    uint32_t height;
    uint32_t size;
    const void* data;
};
struct TileUpload
{
    TileTexture* texture;
    uint32_t width;
    uint32_t height;
    const void* data;
    uint32_t rowBytes; ///< of a row of blocks, if it has such
    uint32_t element;
    uint32_t mip;
    uint32_t x;
    uint32_t y;
};
struct TileCopy
{
    TileTexture* destination;
    uint32_t element;
    uint32_t x;
    uint32_t y;
    uint32_t width;
    uint32_t height;
    uint32_t mip;
    TileTexture* source;
    uint32_t sourceElement;
    uint32_t sourceX;
    uint32_t sourceY;
};
struct UploadRequest
{
    struct Tiles
    {
        PixelFormat format;
        uint32_t width;
        uint32_t height;
        uint32_t count;
    };
    Tiles tiles[kMaxLayers];
    uint32_t formatCount;
};
struct GpuCapabilities
{
    uint32_t maxTextureSize;
    uint32_t maxAnisotropy; ///< 0: none
    bool formats[18];
    uint32_t maxTextureSlices;
};
class GpuDevice
{
public:
    virtual bool GetCapabilities(GpuCapabilities& capabilities) = 0;
    virtual bool IsFormatSupported(const PixelFormat& format) = 0;
    // In bytes; 0 for an unknown format.
    virtual uint64_t GetTextureSize(const TextureDesc& desc) = 0;
    virtual uint64_t GetMipSize(const TextureDesc& desc, uint32_t mip) = 0;
    virtual bool CreateTexture(const TextureDesc& desc, TileTexture*& texture) = 0;
    virtual void DestroyTexture(TileTexture* texture) = 0;
    virtual bool UploadDiscardRectangles(TileTexture* texture, const LevelUpload* levels, uint32_t count) = 0;
    virtual bool UploadTiledRectangles(const TileUpload* tiles, uint32_t count) = 0;
    virtual bool UploadGPURectangles(const TileCopy* tiles, uint32_t count) = 0;
    /// Decides how many tiles each may upload at once.
    virtual void GetUploadBudget(uint32_t count, const UploadRequest* requests, uint32_t* allowances) = 0;

protected:
    ~GpuDevice() = default;
};

/// A tile that the game is to make. Scripts get to see most of it.
struct TileRequest
{
    struct Buffer
    {
        void* data; ///< null: there is none
        uint32_t size;
        uint32_t rowBytes;
    };
    struct Layer
    {
        uint32_t format;
        uint32_t reserved;
        Buffer tile;          ///< for the processor
        Buffer nextMip;       ///< the same part of the next coarser level, when the stack is filtered between levels
        TileTexture* texture; ///< for the graphics device
        uint32_t x;
        uint32_t y;
        uint64_t reserved2;
    };

    // In texels of its level, with the border
    int32_t x;
    int32_t y;
    uint32_t width;
    uint32_t height;
    uint32_t level;
    uint32_t layerCount;
    uint64_t reserved;
    Layer layers[kMaxLayers];
};
static_assert(sizeof(TileRequest) == 288 && offsetof(TileRequest, layers) == 32);
static_assert(offsetof(TileRequest::Layer, tile) == 8 && offsetof(TileRequest::Layer, nextMip) == 24 &&
              offsetof(TileRequest::Layer, texture) == 40 && offsetof(TileRequest::Layer, x) == 48);

/// Makes tiles. The kit holds a slot from QueueRequest until ReleaseRequest answers true, and keeps its buffers so
/// long.
class RequestCallbacks
{
public:
    /// kNotAvailable: no slot is free.
    virtual Result QueueRequest(const TileRequest& request, void*& slot) = 0;
    virtual bool AcceptsRequests() = 0;
    /// Returns true when the tile is done. `isValid` becomes false when there won't be one.
    virtual bool ReleaseRequest(void* slot, bool& isValid) = 0;
    /// Whether what is being made is out of date.
    virtual bool CanAbandonRequest(void* slot) = 0;
    virtual void AbandonRequest(void* slot) = 0;

protected:
    ~RequestCallbacks() = default;
};

// --- Translation tables ---

// An entry's address: its plane (which is the layer), level, row and column.
constexpr uint32_t PackEntry(uint32_t plane, uint32_t level, uint32_t x, uint32_t y)
{
    return plane | level << 4 | y << 8 | x << 20;
}
constexpr uint32_t GetEntryPlane(uint32_t entry)
{
    return entry & 0xF;
}
constexpr uint32_t GetEntryLevel(uint32_t entry)
{
    return entry >> 4 & 0xF;
}
constexpr uint32_t GetEntryY(uint32_t entry)
{
    return entry >> 8 & 0xFFF;
}
constexpr uint32_t GetEntryX(uint32_t entry)
{
    return entry >> 20;
}

/// How the levels of a table lie one after the other.
struct TableDesc
{
    uint32_t tileWidth = 0; ///< with both borders
    uint32_t tileHeight = 0;
    uint32_t borderWidth = 0;
    uint32_t levelCount = 0;
    uint32_t entryCount = 0;   ///< of all levels, for one plane
    uint32_t channelCount = 0; ///< planes: one a layer
    uint32_t width[kMaxLevels] = {};
    uint32_t height[kMaxLevels] = {};
    uint32_t usedWidth = 0; ///< in texels: where the last stack ends
    uint32_t usedHeight = 0;
};

constexpr uint32_t kNoPage = 0xFFFFFFFF;

// What an entry holds: a page's slice (7 bits), column and row (10 bits each) in its cache, and log2 of how many tiles
// lie side by side in the level of the tile that is there (4 bits).
constexpr uint32_t kEmptyEntry = 0xFFFFFFFF;
constexpr uint32_t kOwnEntry = 1U << 31; ///< the entry's own tile; without it, a part of a coarser one
/// The entry for shaders, in 23 bits, with 6 for column and row, so that a float is exact. -1 says that there is
/// nothing.
constexpr float GetTableTexel(uint32_t entry)
{
    return entry == kEmptyEntry ? -1.0F
                                : float((entry >> 24 & 0x7F) << 16 | (entry >> 4 & 0x3F) << 10 |
                                        (entry >> 14 & 0x3F) << 4 | (entry & 0xF));
}

class GpuCache;
class TileSet;

/// Writes a tile set's table on the graphics device.
class TranslationTableGeneratorBase
{
public:
    virtual ~TranslationTableGeneratorBase() = default;
    virtual Result Initialize(const TileSet& tileSet) = 0;
    virtual Result Update(GpuCache* const* caches, uint32_t count, uint32_t id) = 0;
    virtual TileTexture* GetTranslationTexture() = 0;
};
class GeneratorFactory
{
public:
    virtual Result CreateGenerator(TranslationTableGeneratorBase*& generator) = 0;
    virtual Result DestroyGenerator(TranslationTableGeneratorBase* generator) = 0;

protected:
    ~GeneratorFactory() = default;
};

// --- The library ---

/// Unpacks tiles.
class Transcoder
{
public:
    /// Returns false when the data don't give exactly so many bytes.
    virtual bool Decode(const void* data, uint32_t size, void* tile, uint32_t tileSize) const = 0;

protected:
    ~Transcoder() = default;
};

Result Initialize(Allocator& allocator, Logger& logger);
/// Call it while the allocator and the logger still exist.
void Shutdown();
/// "quartzfast"
Result FindTranscoder(const char* name, const Transcoder*& transcoder);

// For the kit itself, while it is initialized
Allocator& GetAllocator();
Logger& GetLogger();
#define TILE_KIT_ERROR(message)                                                                                        \
    ::TileKit::GetLogger().Error(0, message, {__FILE__, __LINE__, static_cast<const char*>(__func__)})
} // namespace TileKit
