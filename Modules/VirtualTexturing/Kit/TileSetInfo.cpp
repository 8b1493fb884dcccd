/*
 * Builds the description of a tile set, either from a file's header or from the parameters of a
 * set that the game makes. Both ways fill the header, layers and stacks, and then Finish checks
 * them and derives the table's levels, the layout of a tile's data and the used area. The getters
 * rely on those results, so call them only after a success. Stacks and data sizes are added to
 * what is there, so an object takes only one description.
 */
#include "Modules/VirtualTexturing/Kit/TileSetInfo.h"

#include "Modules/VirtualTexturing/Kit/VTPlatform.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace TileKit
{
constexpr char kMagic[] = "QTILES1";
constexpr uint32_t kMaxTileSize = 1024;

Result TileSetInfo::Load(const char* path)
{
    File* const file = VTPlatform::OpenFile(path);
    if (!file)
        return kFileError;
    const Result result = Read(file);
    VTPlatform::CloseFile(file);
    return result;
}

/// The header, then the layers' formats, then the stacks with their names.
Result TileSetInfo::Read(File* file)
{
    constexpr uint32_t kMaxStacks = 65536, kMaxNameLength = 255;
    if (!VTPlatform::ReadFile(file, &m_Header, sizeof(m_Header)))
        return kDamagedFile;
    // The size includes the closing zero, so all 8 bytes must match.
    const bool isKnown = memcmp(m_Header.magic, kMagic, sizeof(kMagic)) == 0;
    // With no layers the subtraction wraps to the largest number, so one comparison refuses both 0
    // and more than 4. This has to come before the counts are used for reading.
    if (!isKnown || m_Header.layerCount - 1 >= kMaxLayers || m_Header.stackCount > kMaxStacks)
        return kDamagedFile;
    m_Layers.resize(m_Header.layerCount);
    if (!VTPlatform::ReadFile(file, m_Layers.data(), uint32_t(m_Layers.size() * sizeof(LayerDesc))))
        return kDamagedFile;
    for (uint32_t i = 0; i < m_Header.stackCount; ++i)
    {
        uint32_t words[5]; // as in Stack, and the name's length
        // The name's length is checked before it is used, since the buffer below holds no more
        // than 255 characters and a zero.
        if (!VTPlatform::ReadFile(file, words, sizeof(words)) || words[4] > kMaxNameLength)
            return kDamagedFile;
        // Filled with zeros, so that the name is terminated whatever its length.
        char name[kMaxNameLength + 1] = {};
        if (!VTPlatform::ReadFile(file, name, words[4]))
            return kDamagedFile;
        m_Stacks.push_back({name, words[0], words[1], words[2], words[3]});
    }
    return Finish();
}

Result TileSetInfo::SetProcedural(const ProceduralParams& params)
{
    // This can wrap for bad parameters, but nothing uses it until the check below has passed. From
    // then on it is at least 1 and can be divided by.
    const uint32_t inner = params.tileSize - 2 * params.borderSize;
    if (params.tileSize > kMaxTileSize || params.borderSize * 2 >= params.tileSize || params.layerCount > kMaxLayers ||
        params.width == 0 || params.height == 0 || params.requestSlots == 0)
        return kInvalid;
    // Divides rounding up, without the overflow that adding to the size first could cause. The
    // limit keeps bit_ceil within its range, and a table one too large is still refused by Finish.
    const auto getTableSize = [&](uint32_t size)
    { return std::min((size - 1) / inner + 1, kMaxTableSize + 1); }; // what is too large stays so
    // The table is square, with a power of two as its edge. With 120 inner texels, a texture of
    // 1000x500 needs 9x5 tiles, so the edge becomes 16 and there are 5 levels: 16, 8, 4, 2 and 1.
    const uint32_t edge = std::bit_ceil(std::max(getTableSize(params.width), getTableSize(params.height)));
    m_Procedural = params;
    m_Header = {.magic = {},
                .tableWidth = edge,
                .tableHeight = edge,
                .levelCount = uint32_t(std::bit_width(edge)),
                .tileSize = params.tileSize,
                .borderSize = params.borderSize,
                .layerCount = params.layerCount,
                .stackCount = 1,
                .hasNextMip = params.isTrilinear,
                .indexOffset = 0};
    m_Layers.assign(params.layers, params.layers + params.layerCount);
    m_Stacks.push_back({"", 0, 0, params.width, params.height});
    // Here the caller's parameters are at fault and not a file, so each failure becomes kInvalid.
    return Finish() == kOk ? kOk : kInvalid;
}

/// Works out the rest, unless something doesn't fit.
Result TileSetInfo::Finish()
{
    // The names bind to the header's fields by position, so a change to the order there must be
    // made here too.
    const auto& [magic, width, height, levelCount, tileSize, border, layerCount, stackCount, hasNextMip, index] =
        m_Header;
    // Levels may go on only until the shorter side is one tile: a table of 16x4 can have 3. The
    // border is also compared undoubled, because doubling a huge one wraps to a small number.
    if (!std::has_single_bit(width) || !std::has_single_bit(height) || std::max(width, height) > kMaxTableSize ||
        levelCount == 0 || levelCount > uint32_t(std::bit_width(std::min(width, height))) || tileSize == 0 ||
        tileSize > kMaxTileSize || border >= tileSize || border * 2 >= tileSize || layerCount == 0)
        return kDamagedFile;
    m_Table = {.tileWidth = tileSize,
               .tileHeight = tileSize,
               .borderWidth = border,
               .levelCount = levelCount,
               .channelCount = layerCount};
    for (uint32_t level = 0; level < levelCount; ++level)
    {
        m_Table.width[level] = std::max(width >> level, 1U);
        m_Table.height[level] = std::max(height >> level, 1U);
        m_Table.entryCount += m_Table.width[level] * m_Table.height[level];
    }

    m_HasNextMip = hasNextMip != 0;
    for (uint32_t i = 0; i < layerCount; ++i)
    {
        const TileBlocks blocks = GetTileBlocks(m_Layers[i].tileFormat);
        // A tile must consist of whole blocks, and so must its half-sized version if there is one.
        // For BC formats the tile's edge must then be a multiple of 8 instead of 4.
        if (blocks.size == 0 || m_Layers[i].dataType >= kDataTypeNone || tileSize % (blocks.edge << m_HasNextMip) != 0)
            return kDamagedFile;
        const auto add = [&](uint32_t edge)
        {
            // The running size is where the next piece starts; rounding it up keeps the pieces 16
            // bytes aligned. For BC1 with an edge of 136, the tile takes 9248 bytes and its next
            // mip 2312, rounded up to 2320, so the next layer starts 11568 bytes after this one.
            const LayerData data = {m_TileDataSize, blocks.GetSize(edge, edge), blocks.GetRowBytes(edge)};
            constexpr uint32_t kAlignment = 16;
            m_TileDataSize += RoundUp(data.size, kAlignment);
            return data;
        };
        m_TileData[i] = add(tileSize);
        if (m_HasNextMip)
            m_NextMipData[i] = add(tileSize / 2);
    }

    // In 64 bits, so that a large tile position from a file can't wrap and pass the check below.
    const uint64_t inner = tileSize - 2 * border;
    for (const Stack& stack : m_Stacks)
    {
        // Stacks begin at a tile's corner but may end within a tile. With 120 inner texels, one at
        // column 2 that is 500 wide ends at 740.
        const uint64_t right = stack.tileX * inner + stack.width, bottom = stack.tileY * inner + stack.height;
        if (stack.width == 0 || stack.height == 0 || right > width * inner || bottom > height * inner)
            return kDamagedFile;
        m_Table.usedWidth = std::max(m_Table.usedWidth, uint32_t(right));
        m_Table.usedHeight = std::max(m_Table.usedHeight, uint32_t(bottom));
    }
    return kOk;
}

const Stack* TileSetInfo::FindStack(core::string_ref name) const
{
    // If names repeat, the first stack wins. The pointer leads into m_Stacks and holds only while
    // that array is unchanged.
    const auto* const found =
        std::find_if(m_Stacks.begin(), m_Stacks.end(), [&](const Stack& stack) { return stack.name == name; });
    return found == m_Stacks.end() ? nullptr : found;
}

void TileSetInfo::GetShaderConstants(const Stack& stack, float (&constants)[8]) const
{
    const float inner = float(m_Table.tileWidth - 2 * m_Table.borderWidth);
    const float width = float(m_Table.width[0]), height = float(m_Table.height[0]);
    // The first four place the stack within the whole table, as an offset and a scale. In a table
    // 16 tiles wide with 120 inner texels, a stack at column 2 that is 480 wide gets 0.125 and
    // 0.25.
    const float values[] = {float(stack.tileX) / width,
                            float(stack.tileY) / height,
                            float(stack.width) / (width * inner),
                            float(stack.height) / (height * inner),
                            float(m_Table.levelCount - 1),
                            float(m_Table.tileWidth),
                            inner,
                            0};
    std::copy_n(values, 8, constants);
}

TextureDesc TileSetInfo::GetTableTexture() const
{
    // One float channel for each layer. Three layers take the format with four channels, as four
    // do. Finish refuses a count of 0, which would index before the array.
    constexpr PixelFormat kFormatsByChannels[] = {{11, kFloat}, {12, kFloat}, {2, kFloat}, {2, kFloat}};
    return {.width = m_Table.width[0],
            .height = m_Table.height[0],
            .mipCount = m_Table.levelCount,
            .format = kFormatsByChannels[m_Table.channelCount - 1]};
}

TextureDesc TileSetInfo::GetCopyCache(uint32_t layer) const
{
    // Lays the slots out nearly square: 10 slots give 4 columns and 3 rows, with two places left
    // over. SetProcedural refuses 0 slots, which would make the division below one by zero.
    const auto columns = uint32_t(std::ceil(std::sqrt(float(m_Procedural.requestSlots))));
    const uint32_t rows = DivideUp(m_Procedural.requestSlots, columns);
    return {.width = columns * m_Table.tileWidth,
            .height = rows * m_Table.tileHeight,
            .format = m_Layers[layer].GetPixelFormat(),
            .usage = kUsagePrepared};
}
} // namespace TileKit
