/*
 * Unpacks 16-byte BC7 and BC6H blocks into 16 pixels each. Both decoders take the mode's number
 * from the lowest bits, look up the mode's layout in a table, and read the ends of the colour
 * lines and then a weight for each pixel. Each pixel is mixed from the two ends of its subset. One
 * BlockBits serves as the cursor for a whole block, so the order of the reads is the format
 * itself: a read moved, added or dropped shifts all that follow. Nothing is kept between calls.
 */
#include "Host/Gpu/Memory/BPTCBlocks.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string_view>
#include <utility>

namespace Host::Gpu
{
namespace
{
constexpr int kTexelCount = 16;

/// Takes numbers from a block, from its lowest bit on.
class BlockBits
{
public:
    // Copies 16 bytes, so the block needs no alignment. On a little-endian machine its first byte
    // becomes the lowest, which is where the mode's number is.
    explicit BlockBits(const uint8_t* block) { memcpy(&m_Bits, block, sizeof(m_Bits)); }

    // The count must be below 32. A count of 0 gives 0 and moves nothing, which lets the decoders
    // read fields that a mode doesn't have without asking first.
    uint32_t Take(int count)
    {
        const uint32_t value = uint32_t(m_Bits) & ((1U << count) - 1);
        m_Bits >>= count;
        return value;
    }

private:
    unsigned __int128 m_Bits;
};

// --- Subsets: pixels of a block that share a pair of ends ---

/// Pixels whose bit is set belong to the second of two subsets.
constexpr uint16_t kTwoSubsets[64] = {
    0xCCCC, 0x8888, 0xEEEE, 0xECC8, 0xC880, 0xFEEC, 0xFEC8, 0xEC80, 0xC800, 0xFFEC, 0xFE80, 0xE800, 0xFFE8,
    0xFF00, 0xFFF0, 0xF000, 0xF710, 0x008E, 0x7100, 0x08CE, 0x008C, 0x7310, 0x3100, 0x8CCE, 0x088C, 0x3110,
    0x6666, 0x366C, 0x17E8, 0x0FF0, 0x718E, 0x399C, 0xAAAA, 0xF0F0, 0x5A5A, 0x33CC, 0x3C3C, 0x55AA, 0x9696,
    0xA55A, 0x73CE, 0x13C8, 0x324C, 0x3BDC, 0x6996, 0xC33C, 0x9966, 0x0660, 0x0272, 0x04E4, 0x4E40, 0x2720,
    0xC936, 0x936C, 0x39C6, 0x639C, 0x9336, 0x9CC6, 0x817E, 0xE718, 0xCCF0, 0x0FCC, 0x7744, 0xEE22};

/// Two bits a pixel: its subset.
constexpr uint32_t kThreeSubsets[64] = {
    0xAA685050, 0x6A5A5040, 0x5A5A4200, 0x5450A0A8, 0xA5A50000, 0xA0A05050, 0x5555A0A0, 0x5A5A5050,
    0xAA550000, 0xAA555500, 0xAAAA5500, 0x90909090, 0x94949494, 0xA4A4A4A4, 0xA9A59450, 0x2A0A4250,
    0xA5945040, 0x0A425054, 0xA5A5A500, 0x55A0A0A0, 0xA8A85454, 0x6A6A4040, 0xA4A45000, 0x1A1A0500,
    0x0050A4A4, 0xAAA59090, 0x14696914, 0x69691400, 0xA08585A0, 0xAA821414, 0x50A4A450, 0x6A5A0200,
    0xA9A58000, 0x5090A0A8, 0xA8A09050, 0x24242424, 0x00AA5500, 0x24924924, 0x24499224, 0x50A50A50,
    0x500AA550, 0xAAAA4444, 0x66660000, 0xA5A0A5A0, 0x50A050A0, 0x69286928, 0x44AAAA44, 0x66666600,
    0xAA444444, 0x54A854A8, 0x95809580, 0x96969600, 0xA85454A8, 0x80959580, 0xAA141414, 0x96960000,
    0xAAAA1414, 0xA05050A0, 0xA0A5A5A0, 0x96000000, 0x40804080, 0xA9A8A9A8, 0xAAAAAA44, 0x2A4A5254};

// The pixel of each further subset whose index lacks its highest bit, which is 0. In the first it is pixel 0.
constexpr uint8_t kSecondOfTwoAnchors[64] = {15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15,
                                             15, 2,  8,  2,  2,  8,  8,  15, 2,  8,  2,  2,  8,  8,  2,  2,
                                             15, 15, 6,  8,  2,  8,  15, 15, 2,  8,  2,  2,  2,  15, 15, 6,
                                             6,  2,  6,  8,  15, 15, 2,  2,  15, 15, 15, 15, 15, 2,  2,  15};
// With three subsets, the second and the third each have an anchor of their own, hence two tables.
// They have to stay in step with kThreeSubsets, as all are indexed by the same partition.
constexpr uint8_t kSecondOfThreeAnchors[64] = {
    3, 3,  15, 15, 8, 3,  15, 15, 8,  8, 6,  6, 6,  5,  3,  3,  3, 3,  8, 15, 3, 3, 6, 10, 5, 8,  8, 6,  8,  5,  15, 15,
    8, 15, 3,  5,  6, 10, 8,  15, 15, 3, 15, 5, 15, 15, 15, 15, 3, 15, 5, 5,  5, 8, 5, 10, 5, 10, 8, 13, 15, 12, 3,  3};
constexpr uint8_t kThirdOfThreeAnchors[64] = {15, 8, 8,  3,  15, 15, 3,  8,  15, 15, 15, 15, 15, 15, 15, 8,
                                              15, 8, 15, 3,  15, 8,  15, 8,  3,  15, 6,  10, 15, 15, 10, 8,
                                              15, 3, 15, 10, 10, 8,  9,  10, 6,  15, 8,  15, 3,  6,  6,  8,
                                              15, 3, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 3,  15, 15, 8};

int GetSubset(int subsetCount, int partition, int texel)
{
    // Modes with one subset have no partition to look up, so the argument is ignored.
    if (subsetCount == 1)
        return 0;
    // Pixels count row by row from the lowest bit. Partition 0 of two is 0xCCCC, so pixels 2 and 3
    // of each row are in subset 1. Of three it is 0xAA685050, whose lowest byte 0x50 puts the
    // first row in subsets 0, 0, 1, 1.
    return subsetCount == 2 ? kTwoSubsets[partition] >> texel & 1 : kThreeSubsets[partition] >> 2 * texel & 3;
}

// An anchor's index is stored with one bit less. A wrong answer here would misplace the indices of
// all later pixels, not just this one's.
bool IsAnchor(int subsetCount, int partition, int texel)
{
    return texel == 0 || (subsetCount == 2 && texel == kSecondOfTwoAnchors[partition]) ||
           (subsetCount == 3 &&
            (texel == kSecondOfThreeAnchors[partition] || texel == kThirdOfThreeAnchors[partition]));
}

/// How far each pixel is from the first of its ends to the second: 64 is all the way.
struct BlockWeights
{
    int weights[kTexelCount];

    // Takes 16 * indexBits - subsetCount bits from the cursor, so it must run right after the ends
    // and the partition were read. Three subsets with 3-bit indices take 45 bits.
    BlockWeights(BlockBits& bits, int indexBits, int subsetCount, int partition)
    {
        // The rows are for indices of 2, 3 and 4 bits, in 64ths. Each row is symmetric: the steps
        // from either end add up to 64, as 21 and 43 do.
        static constexpr uint8_t kWeights[3][16] = {{0, 21, 43, 64},
                                                    {0, 9, 18, 27, 37, 46, 55, 64},
                                                    {0, 4, 9, 13, 17, 21, 26, 30, 34, 38, 43, 47, 51, 55, 60, 64}};
        for (int i = 0; i < kTexelCount; ++i)
            weights[i] = kWeights[indexBits - 2][bits.Take(indexBits - IsAnchor(subsetCount, partition, i))];
    }
};

// Adding 32 rounds to the nearest. From 0 to 255 with weight 21 it is (5355 + 32) >> 6 = 84.
// Weights 0 and 64 give the ends exactly, negative ones too.
int Mix(int first, int second, int weight)
{
    return (first * (64 - weight) + second * weight + 32) >> 6;
}

// --- BC7 ---

struct BC7Mode
{
    // Widths in bits, except for the count of subsets. 0 means that the mode lacks the field;
    // without alphaBits its pixels are opaque.
    uint8_t subsetCount, partitionBits, rotationBits, selectorBits, colorBits, alphaBits;
    uint8_t sharedBits; ///< lowest bits that a pair of ends has in common: 1, or 2 when each has its own
    uint8_t indexBits, secondIndexBits;
};
// The index is the mode's number, so the order matters. In each row, the mode's prefix, its fields
// and its indices add up to 128 bits: for mode 6 these are 7 + 56 + 2 + 63.
constexpr BC7Mode kBC7Modes[] = {{3, 4, 0, 0, 4, 0, 2, 3, 0}, {2, 6, 0, 0, 6, 0, 1, 3, 0}, {3, 6, 0, 0, 5, 0, 0, 2, 0},
                                 {2, 6, 0, 0, 7, 0, 2, 2, 0}, {1, 0, 2, 1, 5, 6, 0, 2, 3}, {1, 0, 2, 0, 7, 8, 0, 2, 2},
                                 {1, 0, 0, 0, 7, 7, 2, 4, 0}, {2, 6, 0, 0, 5, 5, 2, 2, 0}};

// Fills the freed low bits with the value's highest ones, so that the largest value becomes 255:
// 31 of 5 bits gives 248 | 7. One copy is enough from 4 bits on, and the modes have at least 5
// here.
uint8_t ExpandTo8Bits(uint32_t value, int bits)
{
    value <<= 8 - bits;
    return uint8_t(value | value >> bits);
}
} // namespace

void DecodeBC7Block(const uint8_t* block, uint8_t* pixels)
{
    // The mode is the number of zeros below the lowest set bit: 0x40 is mode 6. The added 0x100
    // stops the count at 8 when the byte is 0, and 8 is past the table's last entry.
    const int number = std::countr_zero(block[0] | 0x100U);
    if (number == int(std::size(kBC7Modes)))
    {
        memset(pixels, 0, kTexelCount * 4);
        return;
    }
    const BC7Mode& mode = kBC7Modes[number];
    BlockBits bits(block);
    // Skips the zeros and the set bit that ends them.
    bits.Take(number + 1);
    const int partition = int(bits.Take(mode.partitionBits));
    const int rotation = int(bits.Take(mode.rotationBits));
    const bool areIndicesSwapped = bits.Take(mode.selectorBits) != 0;

    uint32_t ends[6][4] = {};
    const int endCount = mode.subsetCount * 2, channelCount = mode.alphaBits ? 4 : 3;
    // The block stores all ends' reds, then all greens, then the blues, then alpha. Swapping the
    // loops would mix up channels and ends.
    for (int channel = 0; channel < channelCount; ++channel)
        for (int end = 0; end < endCount; ++end)
            ends[end][channel] = bits.Take(channel == 3 ? mode.alphaBits : mode.colorBits);
    // Lives outside the loop because with sharedBits 1 only the even end reads a bit, and the odd
    // one after it uses the same.
    uint32_t lowestBit = 0;
    for (int end = 0; end < endCount && mode.sharedBits; ++end)
    {
        if (mode.sharedBits == 2 || end % 2 == 0)
            lowestBit = bits.Take(1);
        for (uint32_t& channel : ends[end])
            channel = channel << 1 | lowestBit;
    }
    // The shared bit has made each channel one bit wider, which the width given to ExpandTo8Bits
    // includes. Mode 1 thus expands 7 bits, not 6.
    for (int end = 0; end < endCount; ++end)
        for (int channel = 0; channel < 4; ++channel)
            ends[end][channel] =
                channel < channelCount
                    ? ExpandTo8Bits(ends[end][channel],
                                    (channel == 3 ? mode.alphaBits : mode.colorBits) + (mode.sharedBits ? 1 : 0))
                    : 255;

    // The first set of indices must be read before the second, as both come from the same cursor.
    const BlockWeights first(bits, mode.indexBits, mode.subsetCount, partition);
    // Only modes 4 and 5 have a second set, and both have one subset. All others use one set of
    // weights for colours and alpha.
    const BlockWeights second = mode.secondIndexBits ? BlockWeights(bits, mode.secondIndexBits, 1, 0) : first;
    // The selector bit, which only mode 4 has, decides whether the colours get the finer 3-bit
    // indices or the alpha does.
    const BlockWeights &colorWeights = areIndicesSwapped ? second : first,
                       &alphaWeights = areIndicesSwapped ? first : second;
    for (int i = 0; i < kTexelCount; ++i, pixels += 4)
    {
        const uint32_t(&pair)[4] = ends[GetSubset(mode.subsetCount, partition, i) * 2];
        // The row after pair, which is the second end of the same subset: subset 2 mixes rows 4
        // and 5.
        const uint32_t(&other)[4] = (&pair)[1];
        for (int channel = 0; channel < 4; ++channel)
            pixels[channel] = uint8_t(
                Mix(int(pair[channel]), int(other[channel]), (channel == 3 ? alphaWeights : colorWeights).weights[i]));
        // Rotation 1, 2 or 3 exchanges alpha with red, green or blue. It comes after the mixing,
        // so that the exchanged colour has been mixed with the alpha's weights.
        if (rotation != 0)
            std::swap(pixels[3], pixels[rotation - 1]);
    }
}

// --- BC6H ---

namespace
{
/// Bits that follow one another in a block, and where they belong: to the red, green or blue of an end.
struct HeaderField
{
    uint8_t end, channel, lowestBit, bitCount;
    bool isReversed;
};

// Ends 0 and 1 belong to the first subset, 2 and 3 to the second. The constructor turns a layout's
// text into fields when the program is compiled, so a layout with too many fields doesn't compile.
struct BC6HMode
{
    int number;
    int endBits;
    int deltaBits[3]; ///< the other ends are told by how far they are from the first; 0: they are not
    int fieldCount = 0;
    // Unused entries have a bitCount of 0. The decoder walks over all 24, and those read nothing
    // and change nothing.
    HeaderField fields[24] = {};

    /// The layout names bits from the highest down, as people write them.
    consteval BC6HMode(int inNumber, int inEndBits, int red, int green, int blue, std::string_view layout)
        : number(inNumber), endBits(inEndBits), deltaBits{red, green, blue}
    {
        // Reads digits up to the first other character. It doesn't check for the end of the text,
        // so a number must be followed by a colon or a bracket.
        const auto takeNumber = [&]
        {
            int value = 0;
            for (; layout[0] >= '0' && layout[0] <= '9'; layout.remove_prefix(1))
                value = value * 10 + layout[0] - '0';
            return value;
        };
        while (!layout.empty())
        {
            const uint8_t channel = layout[0] == 'r' ? 0 : layout[0] == 'g' ? 1 : 2;
            const auto end = uint8_t(layout[1] - '0');
            layout.remove_prefix(3);
            const int from = takeNumber();
            int to = from;
            if (layout[0] == ':')
            {
                layout.remove_prefix(1);
                to = takeNumber();
            }
            layout.remove_prefix(layout.size() > 1 ? 2 : 1); // the bracket and a space
            // Bits named upwards are stored highest first. "r0[9:0]" becomes 10 bits from bit 0;
            // "r0[10:11]" becomes 2 reversed bits from bit 10.
            fields[fieldCount++] = {end, channel, uint8_t(std::min(from, to)),
                                    uint8_t(std::max(from, to) - std::min(from, to) + 1), from < to};
        }
    }

    // Looks at the last field only, so a layout with two subsets must finish with a field of end 2
    // or 3.
    constexpr int GetSubsetCount() const { return fields[fieldCount - 1].end > 1 ? 2 : 1; }
};

constexpr BC6HMode kBC6HModes[] = {
    {0, 10, 5, 5, 5,
     "g2[4] b2[4] b3[4] r0[9:0] g0[9:0] b0[9:0] r1[4:0] g3[4] g2[3:0] g1[4:0] b3[0] g3[3:0] b1[4:0] b3[1] b2[3:0] "
     "r2[4:0] b3[2] r3[4:0] b3[3]"},
    {1, 7, 6, 6, 6,
     "g2[5] g3[4] g3[5] r0[6:0] b3[0] b3[1] b2[4] g0[6:0] b2[5] b3[2] g2[4] b0[6:0] b3[3] b3[5] b3[4] r1[5:0] g2[3:0] "
     "g1[5:0] g3[3:0] b1[5:0] b2[3:0] r2[5:0] r3[5:0]"},
    {2, 11, 5, 4, 4,
     "r0[9:0] g0[9:0] b0[9:0] r1[4:0] r0[10] g2[3:0] g1[3:0] g0[10] b3[0] g3[3:0] b1[3:0] b0[10] b3[1] b2[3:0] r2[4:0] "
     "b3[2] r3[4:0] b3[3]"},
    {6, 11, 4, 5, 4,
     "r0[9:0] g0[9:0] b0[9:0] r1[3:0] r0[10] g3[4] g2[3:0] g1[4:0] g0[10] g3[3:0] b1[3:0] b0[10] b3[1] b2[3:0] r2[3:0] "
     "b3[0] b3[2] r3[3:0] g2[4] b3[3]"},
    {10, 11, 4, 4, 5,
     "r0[9:0] g0[9:0] b0[9:0] r1[3:0] r0[10] b2[4] g2[3:0] g1[3:0] g0[10] b3[0] g3[3:0] b1[4:0] b0[10] b2[3:0] r2[3:0] "
     "b3[1] b3[2] r3[3:0] b3[4] b3[3]"},
    {14, 9, 5, 5, 5,
     "r0[8:0] b2[4] g0[8:0] g2[4] b0[8:0] b3[4] r1[4:0] g3[4] g2[3:0] g1[4:0] b3[0] g3[3:0] b1[4:0] b3[1] b2[3:0] "
     "r2[4:0] b3[2] r3[4:0] b3[3]"},
    {18, 8, 6, 5, 5,
     "r0[7:0] g3[4] b2[4] g0[7:0] b3[2] g2[4] b0[7:0] b3[3] b3[4] r1[5:0] g2[3:0] g1[4:0] b3[0] g3[3:0] b1[4:0] b3[1] "
     "b2[3:0] r2[5:0] r3[5:0]"},
    {22, 8, 5, 6, 5,
     "r0[7:0] b3[0] b2[4] g0[7:0] g2[5] g2[4] b0[7:0] g3[5] b3[4] r1[4:0] g3[4] g2[3:0] g1[5:0] g3[3:0] b1[4:0] b3[1] "
     "b2[3:0] r2[4:0] b3[2] r3[4:0] b3[3]"},
    {26, 8, 5, 5, 6,
     "r0[7:0] b3[1] b2[4] g0[7:0] b2[5] g2[4] b0[7:0] b3[5] b3[4] r1[4:0] g3[4] g2[3:0] g1[4:0] b3[0] g3[3:0] b1[5:0] "
     "b2[3:0] r2[4:0] b3[2] r3[4:0] b3[3]"},
    {30, 6, 0, 0, 0,
     "r0[5:0] g3[4] b3[0] b3[1] b2[4] g0[5:0] g2[5] b2[5] b3[2] g2[4] b0[5:0] g3[5] b3[3] b3[5] b3[4] r1[5:0] g2[3:0] "
     "g1[5:0] g3[3:0] b1[5:0] b2[3:0] r2[5:0] r3[5:0]"},
    {3, 10, 0, 0, 0, "r0[9:0] g0[9:0] b0[9:0] r1[9:0] g1[9:0] b1[9:0]"},
    {7, 11, 9, 9, 9, "r0[9:0] g0[9:0] b0[9:0] r1[8:0] r0[10] g1[8:0] g0[10] b1[8:0] b0[10]"},
    {11, 12, 8, 8, 8, "r0[9:0] g0[9:0] b0[9:0] r1[7:0] r0[10:11] g1[7:0] g0[10:11] b1[7:0] b0[10:11]"},
    {15, 16, 4, 4, 4, "r0[9:0] g0[9:0] b0[9:0] r1[3:0] r0[10:15] g1[3:0] g0[10:15] b1[3:0] b0[10:15]"},
};

// The bit read first becomes the highest. For "r0[10:11]" a value of 1 turns into 2, which lands
// on bit 11.
uint32_t ReverseBits(uint32_t value, int count)
{
    uint32_t result = 0;
    for (int i = 0; i < count; ++i)
        result = result << 1 | (value >> i & 1);
    return result;
}

/// Reads a number of so many bits, the highest of which is its sign.
int ExtendSign(int value, int bits)
{
    // Moves the sign up to the int's highest bit and back down, which copies it into all bits
    // above the number. With 5 bits, 31 becomes -1 and 16 becomes -16.
    return int(uint32_t(value) << (32 - bits)) >> (32 - bits);
}

/// Stretches a number of so many bits to 16 bits.
int ExpandTo16Bits(int value, int bits)
{
    if (bits >= 15 || value == 0)
        return value;
    // The largest value is set apart so that it reaches 0xFFFF. Others go to the middle of their
    // step: 512 of 10 bits becomes 512.5 * 64 = 32800.
    return value == (1 << bits) - 1 ? 0xFFFF : ((value << 15) + 0x4000) >> (bits - 1);
}

/// Stretches a number of so many bits to 16 bits, one of which is its sign.
int ExpandSigned(int value, int bits)
{
    const int size = std::abs(value);
    if (bits >= 16 || value == 0)
        return value;
    // Works on the size, so that both signs stretch alike. Two's complement has one more negative
    // number; with 10 bits, -512 and -511 both become -0x7FFF.
    const int expanded = size >= (1 << (bits - 1)) - 1 ? 0x7FFF : ((size << 15) + 0x4000) >> (bits - 1);
    return value < 0 ? -expanded : expanded;
}

/// Spreads the numbers over all halves that are finite.
uint16_t ToHalf(int value, bool isSigned)
{
    // 0xFFFF * 31 >> 6 is 0x7BFF, the largest finite half. Signed numbers have one bit less for
    // their size, hence the shift by 5 below, and a half keeps its sign in a bit of its own.
    if (!isSigned)
        return uint16_t(value * 31 >> 6);
    return uint16_t((std::abs(value) * 31 >> 5) | (value < 0 ? 0x8000 : 0));
}
} // namespace

void DecodeBC6HBlock(const uint8_t* block, bool isSigned, uint16_t (&pixels)[16][3])
{
    BlockBits bits(block);
    // Modes 0 and 1 are told by two bits. With 2 or 3 there, three more bits follow and go above
    // them: 3 and then 1 make mode 7.
    int number = int(bits.Take(2));
    if (number > 1)
        number |= int(bits.Take(3)) << 2;
    const BC6HMode* mode = std::find_if(std::begin(kBC6HModes), std::end(kBC6HModes),
                                        [=](const BC6HMode& m) { return m.number == number; });
    // Numbers 19, 23, 27 and 31 are not in the table.
    if (mode == std::end(kBC6HModes))
    {
        memset(pixels, 0, sizeof(pixels));
        return;
    }

    int ends[4][3] = {};
    for (const HeaderField& field : mode->fields)
    {
        const uint32_t value = bits.Take(field.bitCount);
        // An end's bits can be scattered over several fields, so the pieces are joined by OR,
        // starting from zero.
        ends[field.end][field.channel] |= int(field.isReversed ? ReverseBits(value, field.bitCount) : value)
                                          << field.lowestBit;
    }
    for (int end = 1; end < 4; ++end)
        for (int channel = 0; channel < 3; ++channel)
            if (const int deltaBits = mode->deltaBits[channel])
            {
                const int delta = ExtendSign(ends[end][channel], deltaBits);
                // The sum wraps within endBits: with 10 bits, 1023 and a delta of 1 give 0. Deltas
                // count in the unstretched unit, so this must come before the expansion.
                ends[end][channel] = (ends[0][channel] + delta) & ((1 << mode->endBits) - 1);
            }
    for (auto& end : ends)
        for (int& channel : end)
            channel = isSigned ? ExpandSigned(ExtendSign(channel, mode->endBits), mode->endBits)
                               : ExpandTo16Bits(channel, mode->endBits);

    const int subsetCount = mode->GetSubsetCount();
    // Five bits reach only the first 32 partitions of the table that BC7 shares.
    const int partition = subsetCount == 2 ? int(bits.Take(5)) : 0;
    const BlockWeights weights(bits, subsetCount == 2 ? 3 : 4, subsetCount, partition);
    for (int i = 0; i < kTexelCount; ++i)
        for (int channel = 0; channel < 3; ++channel)
        {
            const int first = GetSubset(subsetCount, partition, i) * 2;
            // The mixing is done on 16-bit integers, and the result becomes a half only
            // afterwards. Converting the ends first would give other colours.
            pixels[i][channel] =
                ToHalf(Mix(ends[first][channel], ends[first + 1][channel], weights.weights[i]), isSigned);
        }
}
} // namespace Host::Gpu
