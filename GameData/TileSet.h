#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace GameData
{

/// Pictures that lie over each other, with 4 bytes a pixel, the lowest row first.
struct TileStack
{
    std::string name;
    uint32_t width = 0;
    uint32_t height = 0;
    std::vector<std::string> layers;
};

struct TileSetDescription
{
    std::vector<TileStack> stacks;
    uint32_t innerTileSize = 128;
    uint32_t border = 4;
    bool isCompressed = true;
    bool hasNextMip = false; ///< each tile also at half its size, for filtering between levels
    std::vector<bool> isSRGB = {};
};

/// The bytes of a ".gts" file. All stacks have as many layers as the first.
std::string TileSetFile(const TileSetDescription& description);

} // namespace GameData
