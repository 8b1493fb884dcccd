/*
 * Builds the bytes of a tile set file. Each stack of pictures gets a square of tiles in one wide
 * table, and the table is written level by level, with half as many tiles along each side as in
 * the level before. For each place in the table, the tiles of all layers are cut, padded, joined
 * and perhaps compressed, and an index entry records where they went. The header comes first, then
 * the tiles, then the index. As the header holds the offset of the index, it is written twice.
 */
#include "GameData/TileSet.h"

#include "GameData/ByteWriter.h"
#include "GameData/Compression.h"

#include <algorithm>
#include <bit>

namespace GameData
{
namespace
{
// Halve and Cut find pixels by width and height alone, so pixels must hold width * height * 4
// bytes.
struct Picture
{
    uint32_t width, height;
    std::string pixels;
};

/// Each pixel is the mean of four. At an odd edge the last ones count twice.
Picture Halve(const Picture& picture)
{
    // An odd side is rounded down, 5 to 2, but a side of 1 stays 1, so a long thin picture can
    // still be halved.
    Picture half = {std::max(picture.width / 2, 1U), std::max(picture.height / 2, 1U), {}};
    for (uint32_t y = 0; y < half.height; ++y)
        for (uint32_t x = 0; x < half.width; ++x)
            for (uint32_t channel = 0; channel < 4; ++channel)
            {
                uint32_t sum = 0;
                // The low bit of the corner picks the column and the high bit the row: corner 2 is
                // the left pixel of the upper row.
                for (const uint32_t corner : {0, 1, 2, 3})
                {
                    // The limit matters only for a side of 1: there x * 2 + 1 gives column 1,
                    // which becomes 0 again.
                    const uint32_t column = std::min(x * 2 + corner % 2, picture.width - 1);
                    const uint32_t row = std::min(y * 2 + corner / 2, picture.height - 1);
                    // Without the cast, bytes above 127 would count as negative where char is
                    // signed.
                    sum += uint8_t(picture.pixels[(row * picture.width + column) * 4 + channel]);
                }
                // Adding 2 rounds to the nearest value: a sum of 10 gives 3, a sum of 9 gives 2.
                half.pixels += char((sum + 2) / 4);
            }
    return half;
}

/// Cuts a tile out of the picture. Beyond the picture, its edge is repeated.
std::string Cut(const Picture& picture, int x, int y, uint32_t size)
{
    std::string pixels;
    for (int row = y; row < y + int(size); ++row)
        for (int column = x; column < x + int(size); ++column)
        {
            // Columns are signed because a border begins before the picture: with a border of 4,
            // columns -4 to -1 all take column 0.
            const int nearX = std::clamp(column, 0, int(picture.width) - 1);
            const int nearY = std::clamp(row, 0, int(picture.height) - 1);
            pixels += picture.pixels.substr((size_t(nearY) * picture.width + size_t(nearX)) * 4, 4);
        }
    return pixels;
}

// Adds zeros up to a multiple of 16: 17 bytes become 32, while 32 or none stay as they are.
void Pad(std::string& bytes)
{
    bytes.resize((bytes.size() + 15) / 16 * 16);
}
} // namespace

std::string TileSetFile(const TileSetDescription& description)
{
    const uint32_t inner = description.innerTileSize, tileSize = inner + 2 * description.border;
    // Squares of equal size, side by side, so that no tile of any level belongs to two.
    uint32_t square = 1;
    // A side of 300 with inner tiles of 128 needs 3 tiles, which bit_ceil makes 4. Powers of two
    // let the square halve evenly down to one tile: 4, 2, 1, hence 3 levels.
    for (const TileStack& stack : description.stacks)
        square = std::max(square, std::bit_ceil((std::max(stack.width, stack.height) + inner - 1) / inner));
    const auto stackCount = uint32_t(description.stacks.size());
    // Throws std::out_of_range when there are no stacks.
    const auto layerCount = uint32_t(description.stacks.at(0).layers.size());
    const uint32_t tableWidth = square * std::bit_ceil(stackCount);
    const auto levelCount = uint32_t(std::bit_width(square));

    ByteWriter index, tiles, header;
    // The offset takes 8 bytes whatever its value, so both calls give a header of the same size,
    // and tile offsets reckoned after the first stay right.
    const auto writeHeader = [&](uint64_t indexOffset)
    {
        header = ByteWriter();
        // The length of 8 keeps the closing zero.
        header.Raw(std::string("QTILES1\0", 8));
        for (const uint32_t value : {tableWidth, square, levelCount, tileSize, description.border, layerCount,
                                     stackCount, uint32_t(description.hasNextMip)})
            header.U32(value);
        header.U64(indexOffset);
        constexpr uint32_t kRGBA8 = 3, kUNorm = 2, kSRGB = 6;
        for (uint32_t layer = 0; layer < layerCount; ++layer)
        {
            header.U32(kRGBA8);
            header.U32(layer < description.isSRGB.size() && description.isSRGB[layer] ? kSRGB : kUNorm);
        }
        for (uint32_t i = 0; i < stackCount; ++i)
        {
            const TileStack& stack = description.stacks[i];
            for (const uint32_t value : {i * square, 0U, stack.width, stack.height, uint32_t(stack.name.size())})
                header.U32(value);
            header.Raw(stack.name);
        }
    };
    writeHeader(0);

    std::vector<std::vector<Picture>> pictures;
    for (const TileStack& stack : description.stacks)
        for (auto& layers = pictures.emplace_back(); const std::string& pixels : stack.layers)
            layers.push_back({stack.width, stack.height, pixels});
    for (uint32_t level = 0; level < levelCount; ++level)
    {
        const uint32_t squareHere = square >> level;
        for (uint32_t y = 0; y < squareHere; ++y)
            for (uint32_t x = 0; x < (tableWidth >> level); ++x)
            {
                std::string data;
                // Three stacks make a table four squares wide. Places in the fourth have no data
                // but still get an index entry, so that an entry's position follows from its
                // level, row and column.
                if (x / squareHere < stackCount)
                    for (const Picture& picture : pictures[x / squareHere])
                    {
                        // Tiles overlap by their borders: with 128 and 4, tile 1 covers columns
                        // 124 to 259.
                        const int left = int(x % squareHere * inner) - int(description.border);
                        const int below = int(y * inner) - int(description.border);
                        const std::string tile = Cut(picture, left, below, tileSize);
                        data += tile;
                        Pad(data);
                        if (description.hasNextMip)
                            data += Halve({tileSize, tileSize, tile}).pixels;
                        Pad(data);
                    }
                const std::string packed = description.isCompressed && !data.empty() ? CompressLZ4(data) : data;
                // Compressed bytes are kept only when they are fewer, so a stored size equal to
                // the full one means plain bytes.
                const std::string& stored = packed.size() < data.size() ? packed : data;
                index.U64(header.Size() + tiles.Size());
                index.U32(stored.size());
                index.U32(0);
                tiles.Raw(stored);
            }
        // Halved only after the whole level is written, as all its tiles are cut from these
        // pictures.
        for (auto& layers : pictures)
            for (Picture& picture : layers)
                picture = Halve(picture);
    }
    writeHeader(header.Size() + tiles.Size());
    return header.Bytes() + tiles.Bytes() + index.Bytes();
}

} // namespace GameData
