/*
 * Builds crunched textures from random palettes and checks that DecompressCrunch unpacks them to
 * the expected blocks. While CrunchedTexture writes a choice to its streams, it also assembles the
 * block that the choice must give, so the expected bytes do not come from the decoder. BitWriter
 * and SymbolWriter are the counterparts of CrunchBitReader and HuffmanModel, and must agree with
 * them on bit order and codes.
 */
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Graphics/Packing/CrunchDecompression.h"
#include "Tests/Support/CapturedLog.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <random>

namespace
{
/// From the highest bit of each byte down.
class BitWriter
{
public:
    // Takes the lowest count bits, so that the higher bits of negative differences drop out.
    // Writing 5 in 3 bits to an empty writer gives the byte 0xA0.
    void Write(uint64_t value, int count)
    {
        for (; count-- > 0; ++m_Count)
        {
            if (m_Count % 8 == 0)
                bytes += '\0';
            bytes.back() |= char((value >> count & 1) << (7 - m_Count % 8));
        }
    }
    std::string bytes;

private:
    int m_Count = 0;
};

/// Symbols 0 and 1 have codes of 2 and 3 bits, all others longer ones.
class SymbolWriter
{
public:
    // Symbols from 2 on share 5 << (longLength - 3) codes: 40 for a length of 6, 320 for 9.
    // symbolCount must not ask for more.
    SymbolWriter(uint32_t symbolCount, int longLength) : m_SymbolCount(symbolCount), m_LongLength(longLength) {}

    void WriteModel(BitWriter& out) const
    {
        // The lengths themselves, and two kinds of repetition, have codes of 3 bits.
        constexpr int kOrder[] = {17, 18, 19, 20, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15, 16};
        // Codes go by rising symbol, so 2, 3, m_LongLength, 19 and 20 get 000 to 100. kOrder must
        // match the order in HuffmanModel::Read.
        const int used[] = {2, 3, m_LongLength, 19, 20};
        out.Write(m_SymbolCount, 14);
        out.Write(std::size(kOrder), 5);
        for (const int length : kOrder)
            out.Write(std::count(std::begin(used), std::end(used), length) * 3, 3);
        for (const int code : {0, 1, 2})
            out.Write(code, 3);
        // For 300 symbols, 297 lengths remain: four runs of 70 and one of 17, which is written as
        // code 4 and 17 - 7 = 10 in 6 bits.
        for (uint32_t rest = m_SymbolCount - 3, count; rest != 0; rest -= count)
        {
            count = rest >= 7 ? std::min(rest, 70U) : rest >= 3 ? 3 : 1;
            out.Write(rest >= 7 ? 4 : rest >= 3 ? 3 : 2, 3);
            out.Write(count >= 7 ? count - 7 : 0, rest >= 7 ? 6 : rest >= 3 ? 2 : 0);
        }
    }
    void Write(BitWriter& out, uint32_t symbol) const
    {
        // With an m_LongLength of 9, symbol 2 is 3 << 6 = 192, or 011000000: the code after 010,
        // lengthened to 9 bits.
        if (symbol < 2)
            out.Write(symbol * 2, int(symbol) + 2); // 00, 010
        else
            out.Write((3 << (m_LongLength - 3)) + symbol - 2, m_LongLength); // from 011 on
    }

private:
    const uint32_t m_SymbolCount;
    const int m_LongLength;
};

/// A texture whose blocks take random entries of random palettes. What it unpacks to is told by the entries, not by the
/// streams.
class CrunchedTexture
{
public:
    // Palettes come before the levels, because WriteLevel picks entries from them. The header is
    // put together last, since it needs the length of each stream.
    CrunchedTexture(int format, int width, int height, int levelCount, int faceCount)
        : m_Format(format)
        , m_IsETC(format >= 10)
        , m_HasColor(format < 7 || m_IsETC)
        , m_HasAlpha(format != 0 && format != 10)
    {
        std::vector<BitWriter> streams(5 + levelCount); // the models, four palettes, the levels
        if (m_HasColor)
            WriteColors(streams[1], streams[2]);
        if (m_HasAlpha)
            WriteAlphas(streams[3], streams[4]);
        m_References.WriteModel(streams[0]);
        for (const bool isUsed : {m_HasColor, m_HasAlpha})
            if (isUsed)
            {
                m_EndDeltas.WriteModel(streams[0]);
                m_SelectorSymbols.WriteModel(streams[0]);
            }
        faces.resize(faceCount);
        for (int level = 0; level < levelCount; ++level)
        {
            const auto countBlocks = [=](int size) { return (std::max(size >> level, 1) + 3) / 4; };
            WriteLevel(streams[5 + level], countBlocks(width), countBlocks(height));
        }

        const auto append = [&](uint64_t value, int bytes)
        {
            while (bytes-- > 0)
                data += char(value >> 8 * bytes);
        };
        // The fixed part of the header takes 70 bytes; a 4-byte offset for each level follows,
        // then the streams.
        uint32_t offset = 70 + 4 * levelCount;
        std::vector<uint32_t> offsets;
        for (const BitWriter& stream : streams)
        {
            offsets.push_back(offset);
            offset += uint32_t(stream.bytes.size());
        }
        append(0x4878, 2);
        append(74, 2);
        append(0, 2);
        append(offset, 4);
        append(0, 2);
        append(width, 2);
        append(height, 2);
        append(levelCount, 1);
        append(faceCount, 1);
        append(format, 1);
        append(0, 6);
        append(1, 4);
        append(0, 4);
        for (int i = 1; i < 5; ++i)
        {
            append(offsets[i], 3);
            append(streams[i].bytes.size(), 3);
            append((i < 3 ? m_HasColor : m_HasAlpha) ? (i % 2 ? kEndCount : kSelectorCount) : 0, 2);
        }
        append(streams[0].bytes.size(), 2);
        append(offsets[0], 3);
        for (int level = 0; level < levelCount; ++level)
            append(offsets[5 + level], 4);
        for (const BitWriter& stream : streams)
            data += stream.bytes;
    }

    std::string data;
    std::vector<std::string> faces; ///< the blocks of all levels

private:
    static constexpr uint32_t kEndCount = 40, kSelectorCount = 300;
    using Pattern = std::array<uint8_t, 16>; ///< a number for each pixel

    struct Block
    {
        uint32_t color, secondColor, alpha, secondAlpha;
    };

    uint32_t Random(uint32_t end) { return uint32_t(m_Random() % end); }

    // --- Palettes ---

    void WriteColors(BitWriter& ends, BitWriter& selectors)
    {
        const SymbolWriter first(32, 6), second(64, 7), nibbles(16, 5);
        first.WriteModel(ends);
        if (!m_IsETC)
            second.WriteModel(ends);
        std::array<uint8_t, 6> last = {};
        for (uint32_t i = 0; i < kEndCount; ++i)
        {
            std::array<uint8_t, 6> end = {};
            // An ETC entry is one colour with 5 bits a channel and a table number below 8. The
            // others hold two colours of 5, 6 and 5 bits.
            for (int channel = 0; channel < (m_IsETC ? 4 : 6); ++channel)
            {
                const bool isGreen = !m_IsETC && channel % 3 == 1;
                const uint32_t range = isGreen ? 64 : 32;
                // Written is the difference from the entry before, modulo the range: from 30 to 2
                // it is (2 - 30) & 31 = 4.
                end[channel] = uint8_t(Random(m_IsETC && channel == 3 ? 8 : range));
                (isGreen ? second : first).Write(ends, (end[channel] - last[channel]) & (range - 1));
            }
            m_ColorEnds.push_back(last = end);
        }
        nibbles.WriteModel(selectors);
        Pattern lastPattern = {};
        for (uint32_t i = 0; i < kSelectorCount; ++i)
        {
            Pattern pattern;
            for (uint8_t& pixel : pattern)
                pixel = uint8_t(Random(4));
            // A symbol holds two pixels, the first in the lower bits, as changes from the last
            // pattern: 1 and 2 after 3 and 2 give 2 | 0 << 2 = 2.
            for (int pair = 0; pair < 16; pair += 2)
                nibbles.Write(selectors,
                              (pattern[pair] ^ lastPattern[pair]) | (pattern[pair + 1] ^ lastPattern[pair + 1]) << 2);
            m_Colors.push_back(lastPattern = pattern);
        }
    }

    void WriteAlphas(BitWriter& ends, BitWriter& selectors)
    {
        const SymbolWriter bytes(256, 9), pairs(64, 7);
        bytes.WriteModel(ends);
        std::array<uint8_t, 2> last = {};
        for (uint32_t i = 0; i < kEndCount; ++i)
            for (int j = 0; j < 2; ++j)
            {
                // Differences wrap at 256: from 250 to 4 it is 10. The two ends are tracked apart,
                // each against its counterpart in the entry before.
                const auto end = uint8_t(Random(256));
                bytes.Write(ends, uint8_t(end - last[j]));
                last[j] = end;
                if (j == 1)
                    m_AlphaEnds.push_back(last);
            }
        pairs.WriteModel(selectors);
        Pattern lastPattern = {};
        for (uint32_t i = 0; i < kSelectorCount; ++i)
        {
            Pattern pattern;
            for (uint8_t& pixel : pattern)
                pixel = uint8_t(Random(8));
            for (int pair = 0; pair < 16; pair += 2)
                pairs.Write(selectors, (pattern[pair] ^ lastPattern[pair]) | (pattern[pair + 1] ^ lastPattern[pair + 1])
                                                                                 << 3);
            m_Alphas.push_back(lastPattern = pattern);
        }
    }

    // --- Blocks ---

    static std::string ToBytes(uint64_t value, int count)
    {
        std::string bytes;
        for (int i = 0; i < count; ++i)
            bytes += char(value >> 8 * i);
        return bytes;
    }

    std::string GetColorHalf(const Block& block, uint32_t selector, bool isTurned) const
    {
        const auto &first = m_ColorEnds[block.color], &second = m_ColorEnds[block.secondColor];
        if (!m_IsETC)
        {
            // Selectors run from the first colour to the second, while BC1 gives the two ends the
            // indices 0 and 1 and puts the others behind them.
            constexpr uint64_t kIndices[] = {0, 2, 3, 1};
            uint64_t bits =
                first[2] | first[1] << 5 | first[0] << 11 | uint64_t(first[5] | first[4] << 5 | first[3] << 11) << 16;
            for (int i = 0; i < 16; ++i)
                bits |= kIndices[m_Colors[selector][i]] << (32 + 2 * i);
            return ToBytes(bits, 8);
        }
        // The differential mode stores a signed 3-bit difference, so all three channels must lie
        // within -4 to 3. Otherwise both colours are cut to 4 bits: 10 and 14 become 5 and 7.
        bool isDifferential = true;
        for (int i = 0; i < 3; ++i)
            isDifferential &= second[i] - first[i] >= -4 && second[i] - first[i] <= 3;
        BitWriter out;
        for (int i = 0; i < 3; ++i)
        {
            out.Write(isDifferential ? first[i] : first[i] / 2, isDifferential ? 5 : 4);
            out.Write(isDifferential ? second[i] - first[i] : second[i] / 2, isDifferential ? 3 : 4);
        }
        out.Write(first[3], 3);
        out.Write(second[3], 3);
        out.Write(isDifferential, 1);
        // In ETC1 a 1 means that the halves lie one above the other.
        out.Write(!isTurned, 1);
        // From the darkest to the brightest: ETC1 gives the steps down the indices 3 and 2, the
        // steps up 0 and 1. The high bits of all 16 indices precede the low ones.
        constexpr int kIndices[] = {3, 2, 0, 1};
        for (const int bit : {1, 0})
            for (int i = 15; i >= 0; --i) // columns, from the last pixel on
            {
                const int x = i / 4, y = i % 4;
                out.Write(kIndices[m_Colors[selector][isTurned ? 4 * x + y : 4 * y + x]] >> bit, 1);
            }
        return out.bytes;
    }

    std::string GetAlphaHalf(uint32_t end, uint32_t selector, bool isTurned) const
    {
        const std::string ends = {char(m_AlphaEnds[end][0]), char(m_AlphaEnds[end][1])};
        if (m_IsETC)
        {
            // EAC has its steps down in 0 to 3, the largest at 3, and those up from 4 on.
            constexpr int kIndices[] = {3, 2, 1, 0, 4, 5, 6, 7};
            BitWriter out;
            for (int x = 0; x < 4; ++x)
                for (int y = 0; y < 4; ++y)
                    out.Write(kIndices[m_Alphas[selector][isTurned ? 4 * x + y : 4 * y + x]], 3);
            return ends + out.bytes;
        }
        // The ends have the indices 0 and 1, so selector 7 becomes 1 and those between move up by
        // one.
        constexpr uint64_t kIndices[] = {0, 2, 3, 4, 5, 6, 7, 1};
        uint64_t bits = 0;
        for (int i = 0; i < 16; ++i)
            bits |= kIndices[m_Alphas[selector][i]] << 3 * i;
        return ends + ToBytes(bits, 6);
    }

    // --- Levels ---

    void WriteNewEnd(BitWriter& out, uint32_t& end)
    {
        // Written is the way forward around the palette: from 35 to 5 of 40 entries it is 10. The
        // next difference then counts from the new entry.
        const uint32_t next = Random(kEndCount);
        m_EndDeltas.Write(out, (next + kEndCount - end) % kEndCount);
        end = next;
    }

    void WriteLevel(BitWriter& out, int across, int down)
    {
        // References are coded for two rows at once, so odd counts are rounded up: 13 x 6 blocks
        // are coded as 14 x 6.
        const int width = (across + 1) / 2 * 2, height = (down + 1) / 2 * 2;
        std::vector<std::vector<Block>> rows; // of all faces
        std::vector<std::vector<int>> references, kinds;
        // Carries the values of the block before, from the end of one row to the next and from
        // face to face. Each level starts anew.
        Block block = {};
        for (std::string& face : faces)
            for (int y = 0; y < height; ++y)
            {
                // The index of the row above, or -1 at the very start. Rows run on through the
                // faces, so a later face can refer to the end of the one before.
                const int above = int(rows.size()) - 1;
                rows.emplace_back(width);
                if (y % 2 == 0)
                {
                    references.assign(2, std::vector<int>(width));
                    kinds = references;
                    for (int i = 0; i < 2 * width; ++i)
                    {
                        // Blocks of the first rows have nothing above them.
                        const int least = m_IsETC ? 2 : 1;
                        // 2 and 3 refer to rows above, so the first two rows, or three in ETC,
                        // draw only 0 or 1. ETC needs more because reference 3 at the left edge
                        // looks two rows up.
                        references[i / width][i % width] = int(Random(above + i / width < least ? 2 : 4));
                        kinds[i / width][i % width] = int(Random(4));
                    }
                }
                for (int x = 0; x < width; ++x)
                {
                    const int reference = references[y % 2][x], kind = m_IsETC ? kinds[y % 2][x] : 0;
                    // A symbol carries four 2-bit numbers for two rows, so it is written in even
                    // rows. In ETC it serves one column: references 1 and 2 with kinds 3 and 0
                    // give 1 | 2 << 2 | 3 << 4 = 57. Otherwise it serves a square of four blocks,
                    // the left column first.
                    if (y % 2 == 0 && m_IsETC)
                        m_References.Write(out, references[0][x] | references[1][x] << 2 | kinds[0][x] << 4 |
                                                    kinds[1][x] << 6);
                    else if (y % 2 == 0 && x % 2 == 0)
                        m_References.Write(out, references[0][x] | references[1][x] << 2 | references[0][x + 1] << 4 |
                                                    references[1][x + 1] << 6);
                    // In ETC a block goes on from the second colour of the one before; elsewhere
                    // both are equal.
                    block.color = block.secondColor;
                    // 0 brings new entries, 1 keeps those of the block before, 2 takes the block
                    // above. So does 3, except in ETC, where it takes the one up and to the left.
                    if (reference == 0)
                    {
                        if (m_HasColor)
                            WriteNewEnd(out, block.color);
                        if (m_HasAlpha)
                            WriteNewEnd(out, block.alpha);
                        if (IsTwoChannel())
                            WriteNewEnd(out, block.secondAlpha);
                    }
                    else if (reference == 3 && m_IsETC)
                    {
                        const Block& diagonal = x > 0 ? rows[above][x - 1] : rows[above - 1][width - 1];
                        block = {diagonal.secondColor, 0, diagonal.alpha, 0};
                    }
                    else if (reference > 1)
                        block = rows[above][x];

                    uint32_t selectors[3];
                    for (int i = 0; i < 3; ++i)
                        if (i == 0 ? m_HasColor : i == 1 ? m_HasAlpha : IsTwoChannel())
                            m_SelectorSymbols.Write(out, selectors[i] = Random(kSelectorCount));
                    // Kind 0 leaves the block whole, with one colour. Otherwise the second is
                    // written as a difference from the first.
                    block.secondColor = block.color;
                    if (kind != 0)
                        WriteNewEnd(out, block.secondColor);
                    // Stored before the check below, since later blocks may refer to blocks beyond
                    // the edge.
                    rows.back()[x] = block;
                    if (x >= across || y >= down)
                        continue;
                    if (m_HasAlpha)
                        face += GetAlphaHalf(block.alpha, selectors[1], kind > 1);
                    if (IsTwoChannel())
                        face += GetAlphaHalf(block.secondAlpha, selectors[2], false);
                    if (m_HasColor)
                        face += GetColorHalf(block, selectors[0], kind > 1);
                }
            }
    }

    bool IsTwoChannel() const { return m_Format == 7 || m_Format == 8; }

    const int m_Format;
    const bool m_IsETC, m_HasColor, m_HasAlpha;
    // The seed is fixed and Random takes plain remainders, so the same arguments give the same
    // texture in each run.
    std::mt19937 m_Random{1};
    // At 15 bits, selectors from 2 on go through DecodeLongCode; the codes of the other two fit
    // the table of short ones.
    const SymbolWriter m_References{256, 9}, m_EndDeltas{kEndCount, 6}, m_SelectorSymbols{kSelectorCount, 15};
    std::vector<std::array<uint8_t, 6>> m_ColorEnds; ///< two colours, or one and its table
    std::vector<std::array<uint8_t, 2>> m_AlphaEnds;
    std::vector<Pattern> m_Colors, m_Alphas;
};
} // namespace

namespace
{
std::string Unpack(const std::string& data, GraphicsFormat& format, int levelCount, int width, int height,
                   int imageCount, int firstLevel)
{
    uint64_t size = data.size();
    void* unpacked =
        DecompressCrunch(data.data(), size, format, levelCount, width, height, imageCount, kMemTexture, firstLevel);
    if (!unpacked)
        return "";
    std::string result(static_cast<char*>(unpacked), size);
    FreeWithLabel(unpacked, kMemTexture);
    return result;
}
} // namespace

TEST(Crunch, UnpacksEachKindOfBlock)
{
    const struct
    {
        int crunchFormat;
        GraphicsFormat format, unpacked;
    } cases[] = {{0, kFormatNone, kFormatBC1_UNorm},       {2, kFormatNone, kFormatBC3_UNorm},
                 {5, kFormatBC3_UNorm, kFormatBC3_UNorm},  {7, kFormatBC5_UNorm, kFormatBC5_UNorm},
                 {9, kFormatBC4_UNorm, kFormatBC4_UNorm},  {10, kFormatNone, kFormatETC_UNorm},
                 {12, kFormatNone, kFormatRGBA_ETC2_UNorm}};
    for (const auto& c : cases)
    {
        // Levels of 13 x 6, 7 x 3 and 3 x 2 blocks bring odd counts both across and down.
        const CrunchedTexture texture(c.crunchFormat, 50, 23, 3, 2);
        GraphicsFormat format = c.format;
        const std::string unpacked = Unpack(texture.data, format, 3, 50, 23, 2, 0);
        EXPECT_EQ(format, c.unpacked);
        EXPECT_TRUE(unpacked == texture.faces[0] + texture.faces[1]) << "format " << c.crunchFormat;
    }
}

TEST(Crunch, LeavesOutTheLargestLevels)
{
    const CrunchedTexture texture(0, 64, 64, 4, 1);
    GraphicsFormat format = kFormatBC1_UNorm;
    const std::string unpacked = Unpack(texture.data, format, 4, 64, 64, 1, 2);
    // Levels 0 and 1 hold 256 and 64 blocks of 8 bytes. The other two have 16 and 4, which makes
    // 160 bytes.
    EXPECT_EQ(unpacked, texture.faces[0].substr((256 + 64) * 8));
    EXPECT_EQ(unpacked.size(), 160U);
}

// Run it with the address sanitizer.
TEST(Crunch, DamagedDataDoNoHarm)
{
    CapturedLog log;
    GraphicsFormat format = kFormatBC1_UNorm;
    const CrunchedTexture texture(0, 16, 16, 1, 1);
    const auto unpackChanged = [&](size_t place, char value)
    {
        std::string data = texture.data;
        data[place] = value;
        EXPECT_EQ(Unpack(data, format, 1, 16, 16, 1, 0), "");
        return log.TakeText();
    };
    EXPECT_EQ(unpackChanged(0, 'h'), "Failed getting crunch texture info.\n");
    EXPECT_EQ(unpackChanged(6, 1), "Failed getting crunch texture info.\n") << "longer than it is";
    EXPECT_THAT(unpackChanged(28, 0), testing::HasSubstr("an older version of Crunch"));
    // 18 is the format, 17 the face count, 13 the lower byte of the width, 16 the level count and
    // 70 the highest byte of the level's offset.
    for (const auto& [place, value] : {std::pair(18, 1), {17, 6}, {13, 100}, {16, 0}, {70, 1}})
        EXPECT_EQ(unpackChanged(place, char(value)), "Failed unpacking crunch mip level.\n") << place;

    std::mt19937 random(1);
    for (const int crunchFormat : {0, 2, 7, 12})
    {
        const std::string data = CrunchedTexture(crunchFormat, 20, 20, 2, 1).data;
        for (int i = 0; i < 2000; ++i)
        {
            // Even rounds leave the first 29 bytes alone, so that the version check passes; odd
            // ones may change any byte. No result is expected, as damaged data may still unpack.
            std::string damaged = data;
            for (int j = 0; j < 3; ++j)
                damaged[i % 2 ? random() % damaged.size() : 29 + random() % 200] = char(random());
            format = kFormatBC3_UNorm;
            Unpack(damaged, format, 2, 20, 20, 1, 0);
        }
    }
}
