/*
 * Turns a Crunch texture into DXT, BC4, BC5 or ETC blocks. Blocks aren't stored whole: Huffman
 * symbols pick their ends and selectors from palettes. ReadHeader must succeed first, as it sets
 * the data and size that the rest reads, then ReadPalettes; after that DecodeLevel can take levels
 * in any order, since each starts with its own stream and fresh state. The pointer to the data is
 * kept, so the data must stay alive until the last level is decoded. Open points the shared
 * m_Reader at a stream, and models and palettes read on from where it stands.
 */
#include "Runtime/Graphics/Packing/CrunchDecoder.h"

#include <algorithm>
#include <cstring>

namespace
{
// Where things stand in the header. Palettes have an offset of 3 bytes, a size of 3 and a count of 2.
constexpr size_t kHeaderSize = 74;
// Each description takes 8 bytes: for the colour ends, the offset is at 33, the size at 36 and the
// count at 39.
constexpr size_t kColorEnds = 33, kColorSelectors = 41, kAlphaEnds = 49, kAlphaSelectors = 57;
constexpr size_t kModels = 65, kLevelOffsets = 70;
constexpr int kMaxLevels = 16;

size_t GetBlockSize(CrunchFormat format)
{
    const bool isSmall =
        format == kCrunchDXT1 || format == kCrunchBC4 || format == kCrunchETC1 || format == kCrunchETC2;
    return isSmall ? 8 : 16;
}
} // namespace

// The highest byte comes first: 0x12, 0x34 give 0x1234. There is no check of the range here, so
// callers must stay within the data. The fixed places all lie below kHeaderSize.
uint32_t CrunchDecoder::Get(size_t offset, int byteCount) const
{
    uint32_t value = 0;
    for (int i = 0; i < byteCount; ++i)
        value = value << 8 | m_Data[offset + i];
    return value;
}

bool CrunchDecoder::ReadHeader(const uint8_t* data, size_t size)
{
    constexpr uint32_t kSignature = 0x4878;
    m_Data = data;
    if (!data || size < kHeaderSize || Get(0, 2) != kSignature || Get(2, 2) < kHeaderSize)
        return false;
    // The size in the header is the limit from here on: a shorter buffer is refused, and what lies
    // behind it in a longer one is ignored.
    m_Size = Get(6, 4);
    return m_Size >= kHeaderSize && m_Size <= size;
}

bool CrunchDecoder::Open(uint32_t offset, uint32_t size)
{
    // Subtracts rather than adding offset and size, since their sum could wrap around in 32 bits.
    if (size == 0 || offset > m_Size || size > m_Size - offset)
        return false;
    m_Reader = CrunchBitReader(m_Data + offset, size);
    return true;
}

// --- Palettes ---

bool CrunchDecoder::OpenPalette(size_t descOffset)
{
    return Open(Get(descOffset, 3), Get(descOffset + 3, 3));
}

bool CrunchDecoder::ReadPalettes()
{
    const auto getCount = [this](size_t descOffset) { return Get(descOffset + 6, 2); };
    const bool hasColor = getCount(kColorEnds) != 0, hasAlpha = getCount(kAlphaEnds) != 0;
    // The models follow one another in a single stream, so their order is fixed, and they must be
    // read before OpenPalette points m_Reader elsewhere.
    if ((!hasColor && !hasAlpha) || !Open(Get(kModels + 2, 3), Get(kModels, 2)) || !m_References.Read(m_Reader))
        return false;
    if (hasColor && (!m_ColorEndDeltas.Read(m_Reader) || !m_ColorSelectorSymbols.Read(m_Reader)))
        return false;
    if (hasAlpha && (!m_AlphaEndDeltas.Read(m_Reader) || !m_AlphaSelectorSymbols.Read(m_Reader)))
        return false;
    if (hasColor && (!OpenPalette(kColorEnds) || !ReadColorEnds(getCount(kColorEnds)) ||
                     !OpenPalette(kColorSelectors) || !ReadColorSelectors(getCount(kColorSelectors))))
        return false;
    if (hasAlpha && (!OpenPalette(kAlphaEnds) || !ReadAlphaEnds(getCount(kAlphaEnds)) ||
                     !OpenPalette(kAlphaSelectors) || !ReadAlphaSelectors(getCount(kAlphaSelectors))))
        return false;

    // From here on no symbol can point outside.
    const size_t selectorsPerSymbol = IsETC() ? 2 : 1;
    // Decoding levels does no checks of its own, so it depends on these. An empty selector palette
    // would pass the comparison if its model had no symbols, so it is refused separately.
    return m_ColorEndDeltas.GetSymbolCount() <= m_ColorEnds.size() &&
           m_AlphaEndDeltas.GetSymbolCount() <= m_AlphaEnds.size() &&
           m_ColorSelectorSymbols.GetSymbolCount() * selectorsPerSymbol <= m_ColorSelectors.size() &&
           m_AlphaSelectorSymbols.GetSymbolCount() * selectorsPerSymbol <= m_AlphaSelectors.size() &&
           (!hasColor || !m_ColorSelectors.empty()) && (!hasAlpha || !m_AlphaSelectors.empty());
}

bool CrunchDecoder::ReadColorEnds(uint32_t count)
{
    HuffmanModel first, second;
    if (!first.Read(m_Reader) || (!IsETC() && !second.Read(m_Reader)))
        return false;
    m_ColorEnds.resize_uninitialized(count);
    if (IsETC())
    {
        uint32_t value = 0; // red, green, blue with 5 bits each, and the table of intensities
        for (uint32_t& end : m_ColorEnds)
        {
            for (int shift = 0; shift < 32; shift += 8)
                value += first.Decode(m_Reader) << shift;
            // Stores the wrapped sum in value too, as the next entry adds to it. Each byte wraps
            // at 32: 30 and a delta of 5 make 35, which becomes 3.
            end = value &= 0x1F1F1F1F;
        }
        return true;
    }
    uint32_t channels[6] = {}; // red, green and blue of both colours
    for (uint32_t& end : m_ColorEnds)
    {
        // Green has 6 bits and a model of its own; red and blue have 5 and share the other. The
        // sums carry over from entry to entry and wrap, so the order of decoding matters.
        for (int i = 0; i < 6; ++i)
            channels[i] =
                i % 3 == 1 ? (channels[i] + second.Decode(m_Reader)) & 63 : (channels[i] + first.Decode(m_Reader)) & 31;
        // Two colours of 16 bits with red on top, the first in the lower half: a pure red of 31
        // gives 0xF800.
        end = channels[2] | channels[1] << 5 | channels[0] << 11 | channels[5] << 16 | channels[4] << 21 |
              channels[3] << 27;
    }
    return true;
}

bool CrunchDecoder::ReadColorSelectors(uint32_t count)
{
    HuffmanModel model;
    if (!model.Read(m_Reader))
        return false;
    m_ColorSelectors.resize_uninitialized(IsETC() ? count * 2 : count);
    uint32_t linear = 0; // two bits a pixel: from the first colour to the second, or from the darkest to the brightest
    for (uint32_t i = 0; i < count; ++i)
    {
        // Each symbol changes two pixels against the previous entry. linear therefore has to keep
        // the order of brightness, and is converted into a copy below.
        for (int shift = 0; shift < 32; shift += 4)
            linear ^= model.Decode(m_Reader) << shift;
        if (!IsETC())
        {
            // Turns 0, 1, 2, 3 into the DXT indices 0, 2, 3, 1, for all 16 pixels at once. The
            // upper bit is the XOR of both bits, the lower one is the old upper bit.
            m_ColorSelectors[i] = ((linear << 1 ^ linear) & 0xAAAAAAAA) | (linear >> 1 & 0x55555555);
            continue;
        }
        // The lower and the higher bits of all pixels lie apart, and pixels follow one another downwards.
        constexpr int kPlaces[] = {8, 12, 0, 4};
        // Turns 0, 1, 2, 3 from dark to bright into the ETC indices 3, 2, 0, 1.
        const uint32_t indices = ~((linear >> 1 & 0x55555555) ^ linear);
        uint32_t selector = 0, turned = 0;
        for (int y = 0; y < 4; ++y)
            for (int x = 0; x < 4; ++x)
            {
                const uint32_t index = indices >> 2 * (4 * y + x) & 3;
                const uint32_t bits = index >> 1 | (index & 1) << 16;
                // The pixel at x = 1, y = 2 has its higher bit at 12 + 2 = 14 and its lower one at
                // 30. In turned, x and y are swapped, which gives 1 and 17.
                selector |= bits << (kPlaces[x] + y);
                turned |= bits << (kPlaces[y] + x);
            }
        // DecodeETC relies on this order: the even entry is for halves side by side, the odd one
        // for halves above one another.
        m_ColorSelectors[2 * i] = turned;
        m_ColorSelectors[2 * i + 1] = selector;
    }
    return true;
}

bool CrunchDecoder::ReadAlphaEnds(uint32_t count)
{
    HuffmanModel model;
    if (!model.Read(m_Reader))
        return false;
    m_AlphaEnds.resize_uninitialized(count);
    uint8_t first = 0, second = 0;
    for (uint64_t& end : m_AlphaEnds)
    {
        // Wraps at 256 by the cast: 250 and a delta of 10 give 4.
        first = uint8_t(first + model.Decode(m_Reader));
        second = uint8_t(second + model.Decode(m_Reader));
        end = first | second << 8;
    }
    return true;
}

bool CrunchDecoder::ReadAlphaSelectors(uint32_t count)
{
    HuffmanModel model;
    if (!model.Read(m_Reader))
        return false;
    m_AlphaSelectors.resize_uninitialized(IsETC() ? count * 2 : count);
    if (IsETC())
    {
        ReadEACSelectors(model);
        return true;
    }
    constexpr uint64_t kIndices[] = {0, 2, 3, 4, 5, 6, 7, 1}; // from the first end to the second
    uint64_t linear = 0;                                      // three bits a pixel
    for (uint64_t& selector : m_AlphaSelectors)
    {
        for (int shift = 0; shift < 48; shift += 6)
            linear ^= uint64_t(model.Decode(m_Reader) & 63) << shift;
        selector = 0;
        // Starts at bit 16, since the two ends fill the lowest 16 bits and are joined by OR when a
        // block is made.
        for (int shift = 0; shift < 48; shift += 3)
            selector |= kIndices[linear >> shift & 7] << (16 + shift);
    }
    return true;
}

/// Pixels follow one another downwards, the first in the highest bits of the first byte.
void CrunchDecoder::ReadEACSelectors(const HuffmanModel& model)
{
    constexpr uint64_t kIndices[] = {3, 2, 1, 0, 4, 5, 6, 7}; // from the least to the most
    uint64_t linear = 0;
    for (size_t i = 0; i < m_AlphaSelectors.size(); i += 2)
    {
        for (int shift = 0; shift < 48; shift += 6)
            linear ^= uint64_t(model.Decode(m_Reader) & 63) << shift;
        uint64_t selector = 0, turned = 0;
        for (int y = 0; y < 4; ++y)
            for (int x = 0; x < 4; ++x)
            {
                const uint64_t index = kIndices[linear >> 3 * (4 * y + x) & 7];
                // The first pixel takes bits 45 to 47, and x = 1, y = 0 is the fifth, at 45 - 12 =
                // 33.
                selector |= index << (45 - 3 * (4 * x + y));
                turned |= index << (45 - 3 * (4 * y + x));
            }
        // Byte for byte from the highest, behind the two bytes of the ends.
        m_AlphaSelectors[i] = __builtin_bswap64(turned);
        m_AlphaSelectors[i + 1] = __builtin_bswap64(selector);
    }
}

// --- Levels ---

bool CrunchDecoder::DecodeLevel(int level, uint8_t* const* faces, size_t roomPerFace)
{
    if (level < 0 || level >= std::min(GetLevelCount(), kMaxLevels))
        return false;
    const size_t offsetPlace = kLevelOffsets + 4 * size_t(level);
    const bool isLast = level == GetLevelCount() - 1;
    // A level ends where the next one begins, so all but the last need two offsets inside the
    // data. The last one ends with the data.
    if (offsetPlace + (isLast ? 4 : 8) > m_Size)
        return false;
    const uint32_t begin = Get(offsetPlace, 4), end = isLast ? m_Size : Get(offsetPlace + 4, 4);
    // A width of 100 is 6 at level 4, which takes 2 blocks. Sizes never fall below one pixel, and
    // so never below one block.
    const auto countBlocks = [level](uint32_t size) { return (std::max(size >> level, 1U) + 3) / 4; };
    const LevelSize size = {countBlocks(GetWidth()), countBlocks(GetHeight())};
    // The order matters: end - begin would wrap around if the offsets were the wrong way round.
    // The room counts kept blocks only, without the extra column and row.
    if (end < begin || !Open(begin, end - begin) ||
        size_t(size.blocksAcross) * size.blocksDown * GetBlockSize(GetFormat()) > roomPerFace)
        return false;

    const CrunchFormat format = GetFormat();
    // A format whose palettes are absent falls through to the failure below, as its indices would
    // have nothing to point at.
    const bool hasColor = !m_ColorEnds.empty(), hasAlpha = !m_AlphaEnds.empty();
    if (format == kCrunchDXT1 && hasColor)
        DecodeDXT<true, 0>(faces, size);
    else if (format >= kCrunchDXT5 && format <= kCrunchLastDXT5 && hasColor && hasAlpha)
        DecodeDXT<true, 1>(faces, size);
    else if ((format == kCrunchBC5 || format == kCrunchBC5Swapped) && hasAlpha)
        DecodeDXT<false, 2>(faces, size);
    else if (format == kCrunchBC4 && hasAlpha)
        DecodeDXT<false, 1>(faces, size);
    else if ((format == kCrunchETC1 || format == kCrunchETC2) && hasColor)
        DecodeETC<false>(faces, size);
    else if (format == kCrunchETC2A && hasColor && hasAlpha)
        DecodeETC<true>(faces, size);
    else
        return false;
    return true;
}

/// The next index is told by how far it is from the last.
static uint16_t Advance(uint16_t index, const HuffmanModel& deltas, CrunchBitReader& reader, size_t count)
{
    // Index and delta are both below count, so one subtraction is enough: in a palette of 8, 5 and
    // a delta of 6 give 11, and so 3.
    const size_t next = index + deltas.Decode(reader);
    return uint16_t(next >= count ? next - count : next);
}

/// Blocks are told two by two: those of the extra column and row of an odd level are read, but not kept.
template <bool hasColor, int alphaCount>
void CrunchDecoder::DecodeDXT(uint8_t* const* faces, LevelSize size)
{
    constexpr size_t kBlockSize = (hasColor + alphaCount) * 8;
    enum : uint32_t
    {
        kNewEnds,
        kEndsOfTheLast // others: of the one above
    };
    const uint32_t width = (size.blocksAcross + 1) & ~1U, height = (size.blocksDown + 1) & ~1U;
    CrunchBitReader reader = m_Reader; // in registers
    // Emptied first, so that no ends of an earlier level remain. Between the faces of one level,
    // columns and indices do carry over.
    m_Columns.clear();
    m_Columns.resize(width);
    uint16_t color = 0, alpha = 0, secondAlpha = 0;
    uint32_t references = 0; // two bits for each of four blocks: this one, below, right, and below that
    for (int face = 0; face < GetFaceCount(); ++face)
        for (uint32_t y = 0; y < height; ++y)
        {
            uint8_t* out = faces[face] + size_t(y) * size.blocksAcross * kBlockSize;
            for (uint32_t x = 0; x < width; ++x, out += kBlockSize)
            {
                Column& column = m_Columns[x];
                uint32_t reference = column.reference;
                if (y % 2 == 0)
                {
                    // One symbol serves a tile of 2 x 2 blocks, and is read at its upper left.
                    // With 36, this block has 0 and the one below 1; shifted by 4 for the right
                    // column, it gives 2 and again 0.
                    references = x % 2 == 0 ? m_References.Decode(reader) : references >> 4;
                    reference = references & 3;
                    column.reference = references >> 2 & 3;
                }
                // Has one branch only, since no processor can predict the references.
                const bool isOfTheOneAbove = reference > kEndsOfTheLast;
                color = isOfTheOneAbove ? column.color : color;
                alpha = isOfTheOneAbove ? column.alpha : alpha;
                secondAlpha = isOfTheOneAbove ? column.secondAlpha : secondAlpha;
                if (reference == kNewEnds)
                {
                    if constexpr (hasColor)
                        color = Advance(color, m_ColorEndDeltas, reader, m_ColorEnds.size());
                    if constexpr (alphaCount > 0)
                        alpha = Advance(alpha, m_AlphaEndDeltas, reader, m_AlphaEnds.size());
                    if constexpr (alphaCount > 1)
                        secondAlpha = Advance(secondAlpha, m_AlphaEndDeltas, reader, m_AlphaEnds.size());
                }
                // Stored whatever the reference was, since the block below may ask for these ends.
                column.color = color;
                column.alpha = alpha;
                column.secondAlpha = secondAlpha;

                // Alpha lies before colour in the block, but the symbols of colour come first in
                // the stream, so these statements can't be reordered.
                uint64_t block[hasColor + alphaCount];
                if constexpr (hasColor)
                    block[alphaCount] =
                        m_ColorEnds[color] | uint64_t(m_ColorSelectors[m_ColorSelectorSymbols.Decode(reader)]) << 32;
                if constexpr (alphaCount > 0)
                    block[0] = m_AlphaEnds[alpha] | m_AlphaSelectors[m_AlphaSelectorSymbols.Decode(reader)];
                if constexpr (alphaCount > 1)
                    block[1] = m_AlphaEnds[secondAlpha] | m_AlphaSelectors[m_AlphaSelectorSymbols.Decode(reader)];
                // Skipped blocks have gone through all the decoding above, because the reader and
                // the ends must move on for the blocks that follow.
                if (x < size.blocksAcross && y < size.blocksDown)
                    memcpy(out, block, sizeof(block));
            }
        }
}

/// The colour half of a block, whose own halves have these ends. They lie above one another, or side by side.
static uint64_t MakeETCBlock(uint32_t first, uint32_t second, bool isSideBySide, uint32_t selector)
{
    uint32_t colors = 0;
    bool isDifferential = true;
    for (int shift = 0; shift < 24; shift += 8)
    {
        const int difference = int(second >> shift & 31) - int(first >> shift & 31);
        // The second colour is stored as a difference of 3 bits if it fits for red, green and blue
        // alike: 10 and 13 give 10 << 3 | 3 = 83.
        isDifferential &= difference >= -4 && difference <= 3;
        colors |= ((first >> shift & 31) << 3 | (difference & 7)) << shift;
    }
    // Otherwise both colours keep their upper 4 bits and lose the lowest: 10 and 20 become 5 and
    // 10, or 0x5A.
    if (!isDifferential)
        colors = (first >> 1 & 0x0F0F0F) << 4 | (second >> 1 & 0x0F0F0F);
    const uint32_t tables = (first >> 24 & 7) << 5 | (second >> 24 & 7) << 2;
    return colors | (tables | isDifferential << 1 | !isSideBySide) << 24 | uint64_t(selector) << 32;
}

template <bool hasAlpha>
void CrunchDecoder::DecodeETC(uint8_t* const* faces, LevelSize size)
{
    constexpr size_t kBlockSize = hasAlpha ? 16 : 8;
    enum : uint32_t
    {
        kNewEnds,
        kEndsOfTheLast,
        kEndsOfTheOneAbove,
        kDiagonalEnds // of the one above the last, of its second half
    };
    struct Ends
    {
        uint16_t color, alpha;
    };
    const uint32_t width = (size.blocksAcross + 1) & ~1U, height = (size.blocksDown + 1) & ~1U;
    CrunchBitReader reader = m_Reader; // in registers
    m_Columns.clear();
    m_Columns.resize(width * 2); // for the first and the second half of each block
    Ends ends = {}, diagonal = {};
    for (int face = 0; face < GetFaceCount(); ++face)
        for (uint32_t y = 0; y < height; ++y)
        {
            uint8_t* out = faces[face] + size_t(y) * size.blocksAcross * kBlockSize;
            for (uint32_t x = 0; x < width; ++x, out += kBlockSize)
            {
                Column &column = m_Columns[2 * x], &secondHalf = m_Columns[2 * x + 1];
                uint32_t reference = column.reference, tileKind = column.tileKind;
                if (y % 2 == 0)
                {
                    // Unlike in DecodeDXT, a symbol serves just this block and the one below: two
                    // bits for the reference of each, then two for the tile kind of each.
                    const uint32_t references = m_References.Decode(reader);
                    reference = references & 3;
                    column.reference = references >> 2 & 3;
                    tileKind = references >> 4 & 3;
                    column.tileKind = references >> 6 & 3;
                }
                if (reference == kNewEnds)
                {
                    ends.color = Advance(ends.color, m_ColorEndDeltas, reader, m_ColorEnds.size());
                    if constexpr (hasAlpha)
                        ends.alpha = Advance(ends.alpha, m_AlphaEndDeltas, reader, m_AlphaEnds.size());
                }
                else if (reference == kEndsOfTheOneAbove)
                    ends = {column.color, column.alpha};
                else if (reference == kDiagonalEnds)
                    ends = diagonal;
                column.color = ends.color;
                column.alpha = ends.alpha;

                // Taken before ends.color may advance to the second half. The next block's
                // kEndsOfTheLast then means the ends of that second half.
                const uint32_t first = m_ColorEnds[ends.color];
                const uint32_t selector = m_ColorSelectorSymbols.Decode(reader);
                const uint32_t alphaSelector = hasAlpha ? m_AlphaSelectorSymbols.Decode(reader) : 0;
                // Kind 0 gives both halves the same colour ends, 1 puts two different ones above
                // one another, and 2 and 3 side by side. Alpha has one pair of ends for the whole
                // block.
                if (tileKind != 0)
                    ends.color = Advance(ends.color, m_ColorEndDeltas, reader, m_ColorEnds.size());
                // Must come before the next two lines: secondHalf still holds the block above,
                // which is diagonal to the next block.
                diagonal = {secondHalf.color, secondHalf.alpha};
                secondHalf.color = ends.color;
                secondHalf.alpha = ends.alpha;

                const bool isSideBySide = tileKind > 1;
                uint64_t block[kBlockSize / 8];
                if constexpr (hasAlpha)
                    block[0] = m_AlphaEnds[ends.alpha] | m_AlphaSelectors[2 * alphaSelector + !isSideBySide];
                block[hasAlpha] = MakeETCBlock(first, m_ColorEnds[ends.color], isSideBySide,
                                               m_ColorSelectors[2 * selector + !isSideBySide]);
                if (x < size.blocksAcross && y < size.blocksDown)
                    memcpy(out, block, sizeof(block));
            }
        }
}
