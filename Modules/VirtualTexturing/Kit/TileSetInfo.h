#pragma once

#include "Modules/VirtualTexturing/Kit/TileKit.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

class File;

namespace TileKit
{
struct LayerDesc
{
    uint32_t tileFormat = kTileFormatNone;
    uint32_t dataType = kDataTypeNone;

    PixelFormat GetPixelFormat() const { return TileKit::GetPixelFormat(tileFormat, dataType); }
};

/// One picture of the tile set, or several that lie over each other.
struct Stack
{
    core::string name;
    uint32_t tileX = 0; ///< where it begins, in tiles of the finest level
    uint32_t tileY = 0;
    uint32_t width = 0; ///< in texels
    uint32_t height = 0;
};

/// Describes tiles that the game makes.
struct ProceduralParams
{
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t tileSize = 0; ///< with both borders
    uint32_t borderSize = 0;
    uint32_t layerCount = 0;
    LayerDesc layers[kMaxLayers];
    uint32_t requestSlots = 0;
    bool isMadeOnGpu = false;
    bool isTrilinear = false;
    RequestCallbacks* callbacks = nullptr;
};

/// What a tile set consists of. Its table has a width and a height that are powers of two; each level halves them. All
/// layers of a tile lie one after the other, and behind each, for filtering between levels, the same tile at half the
/// size.
class TileSetInfo
{
public:
    static constexpr uint32_t kMaxTableSize = 2048; ///< feedback can't number more tiles in a row

    Result Load(const char* path);
    Result SetProcedural(const ProceduralParams& params);

    const TableDesc& GetTable() const { return m_Table; }
    uint32_t GetLayerCount() const { return uint32_t(m_Layers.size()); }
    const LayerDesc& GetLayer(uint32_t layer) const { return m_Layers[layer]; }
    const dynamic_array<Stack>& GetStacks() const { return m_Stacks; }
    /// Returns null if there is no stack of this name.
    const Stack* FindStack(core::string_ref name) const;
    bool HasNextMip() const { return m_HasNextMip; }
    bool IsProcedural() const { return m_Procedural.requestSlots > 0; }

    struct LayerData
    {
        uint32_t offset;
        uint32_t size;
        uint32_t rowBytes;
    };
    LayerData GetTileData(uint32_t layer) const { return m_TileData[layer]; }
    LayerData GetNextMipData(uint32_t layer) const { return m_NextMipData[layer]; }
    uint32_t GetTileDataSize() const { return m_TileDataSize; }

    /// Computes the constants of a stack: its place in the table (x, y, width and height, as parts of it); then the
    /// last level, the width of a tile with and without its borders, and a place for the tile set's number.
    void GetShaderConstants(const Stack& stack, float (&constants)[8]) const;
    /// Describes the texture that holds the table.
    TextureDesc GetTableTexture() const;
    /// Describes the texture in which tiles of a layer are made, if the graphics device makes them.
    TextureDesc GetCopyCache(uint32_t layer) const;

protected:
    Result Read(File* file);

    struct FileHeader
    {
        char magic[8];
        uint32_t tableWidth;
        uint32_t tableHeight;
        uint32_t levelCount;
        uint32_t tileSize; ///< with both borders
        uint32_t borderSize;
        uint32_t layerCount;
        uint32_t stackCount;
        uint32_t hasNextMip;
        uint64_t indexOffset;
    };
    static_assert(sizeof(FileHeader) == 48);

    FileHeader m_Header = {};
    ProceduralParams m_Procedural;

private:
    Result Finish();

    TableDesc m_Table;
    dynamic_array<LayerDesc> m_Layers{kMemVirtualTexturing};
    dynamic_array<Stack> m_Stacks{kMemVirtualTexturing};
    bool m_HasNextMip = false;
    LayerData m_TileData[kMaxLayers] = {};
    LayerData m_NextMipData[kMaxLayers] = {};
    uint32_t m_TileDataSize = 0;
};
} // namespace TileKit
