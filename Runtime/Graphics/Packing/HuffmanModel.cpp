/*
 * Builds decoding tables from nothing but the lengths of the codes: codes are handed out by
 * length, then by symbol, so the lengths settle them. Read takes the lengths from the stream,
 * where they are coded with a small model of their own, and passes them to Build. Codes of up to
 * 11 bits go to a table that answers in one step; DecodeLongCode finds the longer ones by the
 * limits of each length.
 */
#include "Runtime/Graphics/Packing/HuffmanModel.h"

#include <algorithm>
#include <memory>

bool HuffmanModel::Read(CrunchBitReader& reader)
{
    const uint32_t symbolCount = reader.Read(14);
    // Build then leaves the limits at 0, so that decoding gives symbol 0 and skips nothing.
    if (symbolCount == 0)
        return Build(nullptr, 0);

    // The lengths of the codes are symbols themselves: those above 16 stand for repetitions.
    constexpr uint8_t kOrder[] = {17, 18, 19, 20, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15, 16};
    uint8_t lengthsOfLengths[std::size(kOrder)] = {};
    const uint32_t givenCount = reader.Read(5);
    if (givenCount < 1 || givenCount > std::size(kOrder))
        return false;
    for (uint32_t i = 0; i < givenCount; ++i)
        lengthsOfLengths[kOrder[i]] = uint8_t(reader.Read(3));
    const auto lengthModel = std::make_unique<HuffmanModel>();
    if (!lengthModel->Build(lengthsOfLengths, std::size(lengthsOfLengths)))
        return false;

    dynamic_array<uint8_t> lengths(symbolCount, kMemTempAlloc);
    for (uint32_t i = 0; i < symbolCount;)
    {
        const uint32_t symbol = lengthModel->Decode(reader);
        uint32_t count = 1;
        uint8_t length = uint8_t(symbol);
        if (symbol > kMaxBits)
        {
            // 17 and 18 give 3 to 10 and 11 to 138 zeros, 19 and 20 give 3 to 6 and 7 to 70 copies
            // of the last length.
            constexpr struct
            {
                int bits;
                uint32_t least;
            } kRuns[] = {{3, 3}, {7, 11}, {2, 3}, {6, 7}};
            const auto& run = kRuns[symbol - kMaxBits - 1];
            count = reader.Read(run.bits) + run.least;
            const bool isRepeated = symbol > 18; // else the lengths are 0: there are no such symbols
            length = isRepeated && i > 0 ? lengths[i - 1] : 0;
            if (count > symbolCount - i || (isRepeated && length == 0))
                return false;
        }
        std::fill_n(&lengths[i], count, length);
        i += count;
    }
    return Build(lengths.data(), symbolCount);
}

bool HuffmanModel::Build(const uint8_t* lengths, uint32_t symbolCount)
{
    m_SymbolCount = symbolCount;
    std::fill(std::begin(m_ShortCodes), std::end(m_ShortCodes), ShortCode{});
    uint32_t counts[kMaxBits + 1] = {};
    for (uint32_t i = 0; i < symbolCount; ++i)
        ++counts[lengths[i]];

    uint32_t code = 0, place = 0;
    uint32_t places[kMaxBits + 1] = {};
    // Lengths 1, 2, 2 give the codes 0, 10 and 11. At length 2, code is 2 and place is 1, so
    // m_FirstSymbols is -1 and code 10 leads to place 1.
    for (int length = 1; length <= kMaxBits; ++length)
    {
        code <<= 1;
        places[length] = place;
        m_FirstSymbols[length] = int32_t(place - code);
        code += counts[length];
        place += counts[length];
        m_Limits[length] = code << (kMaxBits - length);
        if (m_Limits[length] > 1 << kMaxBits) // more codes than there are
            return false;
    }

    m_Symbols.resize_uninitialized(place);
    for (uint32_t symbol = 0; symbol < symbolCount; ++symbol)
    {
        const int length = lengths[symbol];
        if (length == 0)
            continue;
        place = places[length]++;
        m_Symbols[place] = uint16_t(symbol);
        if (length <= kShortCodeBits)
        {
            // Code 010 fills the 256 entries from 512 on, one for each value of the 8 bits behind
            // it.
            const uint32_t first = uint32_t(int32_t(place) - m_FirstSymbols[length]) << (kShortCodeBits - length);
            std::fill_n(m_ShortCodes + first, 1 << (kShortCodeBits - length),
                        ShortCode{uint16_t(symbol), uint16_t(length)});
        }
    }
    return true;
}

uint32_t HuffmanModel::DecodeLongCode(CrunchBitReader& reader, uint32_t bits) const
{
    // Limits do not fall from one length to the next, so the first one above the bits tells the
    // length.
    for (int length = kShortCodeBits + 1; length <= kMaxBits; ++length)
        if (bits < m_Limits[length])
        {
            reader.Skip(length);
            return m_Symbols[int32_t(bits >> (kMaxBits - length)) + m_FirstSymbols[length]];
        }
    return 0;
}
