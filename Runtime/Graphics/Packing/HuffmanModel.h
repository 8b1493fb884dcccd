#pragma once

#include "Runtime/Core/DynamicArray.h"

/// Takes bits from crunched data, the highest of each byte first. What lies behind the end is 0.
class CrunchBitReader
{
public:
    CrunchBitReader() = default;
    CrunchBitReader(const uint8_t* begin, size_t size) : m_Next(begin), m_End(begin + size) {}

    /// The next 16 bits; those above are 0.
    uint32_t Peek16()
    {
        if (m_Count < 16)
            Fill();
        return uint32_t(m_Bits >> 48);
    }
    /// Skips no more bits than were peeked at.
    void Skip(int count)
    {
        m_Bits <<= count;
        m_Count -= count;
    }
    /// Reads up to 16 bits.
    uint32_t Read(int count)
    {
        const uint32_t value = Peek16() >> (16 - count);
        Skip(count);
        return value;
    }

private:
    void Fill()
    {
        if (m_End - m_Next >= 8)
        {
            uint64_t word;
            __builtin_memcpy(&word, m_Next, sizeof(word));
            m_Bits |= __builtin_bswap64(word) >> m_Count;
            m_Next += (63 - m_Count) / 8;
            m_Count |= 56;
            return;
        }
        for (; m_Count <= 56; m_Count += 8)
            m_Bits |= m_Next < m_End ? uint64_t(*m_Next++) << (56 - m_Count) : 0;
    }

    const uint8_t* m_Next = nullptr;
    const uint8_t* m_End = nullptr;
    uint64_t m_Bits = 0; // from the highest down
    int m_Count = 0;
};

/// Tells the symbols of a stream apart: frequent ones have shorter codes, of 1 to 16 bits. Codes that no symbol has
/// stand for symbol 0.
class HuffmanModel
{
public:
    /// Reads the model itself, which comes from a stream, too. Returns false when that makes no sense.
    bool Read(CrunchBitReader& reader);

    /// All symbols are below this. With 0 there is a single one, which takes no bits.
    uint32_t GetSymbolCount() const { return m_SymbolCount; }

    uint32_t Decode(CrunchBitReader& reader) const
    {
        const uint32_t bits = reader.Peek16();
        const ShortCode code = m_ShortCodes[bits >> (16 - kShortCodeBits)];
        if (code.length == 0)
            return DecodeLongCode(reader, bits);
        reader.Skip(code.length);
        return code.symbol;
    }

private:
    static constexpr int kShortCodeBits = 11, kMaxBits = 16;

    struct ShortCode
    {
        uint16_t symbol, length; // 0: the code is longer
    };

    bool Build(const uint8_t* lengths, uint32_t symbolCount);
    uint32_t DecodeLongCode(CrunchBitReader& reader, uint32_t bits) const;

    ShortCode m_ShortCodes[1 << kShortCodeBits] = {}; // by the bits that a code begins with
    uint32_t m_SymbolCount = 0;
    dynamic_array<uint16_t> m_Symbols; // by their codes
    // For each length: where its codes end, as 16 bits, and from which place in m_Symbols the codes are counted.
    uint32_t m_Limits[kMaxBits + 1] = {};
    int32_t m_FirstSymbols[kMaxBits + 1] = {};
};
