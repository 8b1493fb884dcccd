#include "GameData/Compression.h"

#include <cstdint>
#include <cstring>
#include <vector>

namespace GameData
{

static void AppendLength(std::string& output, size_t rest)
{
    for (; rest >= 255; rest -= 255)
        output += char(255);
    output += char(rest);
}

/// Literals followed by a match; the last sequence of a block has none.
static void AppendSequence(std::string& output, std::string_view literals, size_t matchLength, size_t distance)
{
    const size_t match = matchLength > 0 ? matchLength - 4 : 0;
    output += char(std::min<size_t>(literals.size(), 15) << 4 | std::min<size_t>(match, 15));
    if (literals.size() >= 15)
        AppendLength(output, literals.size() - 15);
    output += literals;
    if (matchLength == 0)
        return;
    output += char(distance);
    output += char(distance >> 8);
    if (match >= 15)
        AppendLength(output, match - 15);
}

std::string CompressLZ4(std::string_view data)
{
    // The format keeps the last 5 bytes literal and starts no match in the last 12.
    const size_t matchStartEnd = data.size() > 12 ? data.size() - 12 : 0;
    std::string output;
    std::vector<size_t> positions(1 << 14, SIZE_MAX);
    size_t literalStart = 0;
    for (size_t i = 0; i < matchStartEnd;)
    {
        uint32_t word;
        std::memcpy(&word, &data[i], 4);
        size_t& place = positions[word * 2654435761u >> 18];
        const size_t candidate = place;
        place = i;
        if (candidate == SIZE_MAX || i - candidate > 0xFFFF || std::memcmp(&data[candidate], &word, 4) != 0)
        {
            ++i;
            continue;
        }
        size_t length = 4;
        while (i + length < data.size() - 5 && data[candidate + length] == data[i + length])
            ++length;
        AppendSequence(output, data.substr(literalStart, i - literalStart), length, i - candidate);
        i += length;
        literalStart = i;
    }
    AppendSequence(output, data.substr(literalStart), 0, 0);
    return output;
}

namespace
{

/// The range coder of LZMA.
class RangeEncoder
{
public:
    explicit RangeEncoder(std::string& output) : m_Output(output) {}

    void Encode(uint16_t& zeroProbability, bool bit)
    {
        const uint32_t bound = (m_Range >> 11) * zeroProbability;
        if (bit)
        {
            m_Low += bound;
            m_Range -= bound;
            zeroProbability -= zeroProbability >> 5;
        }
        else
        {
            m_Range = bound;
            zeroProbability += (2048 - zeroProbability) >> 5;
        }
        for (; m_Range < 1u << 24; m_Range <<= 8)
            ShiftLow();
    }

    void Finish()
    {
        for (int i = 0; i < 5; ++i)
            ShiftLow();
    }

private:
    /// The top byte can still change by a carry, so it and any 0xFF bytes behind it wait until it is certain.
    void ShiftLow()
    {
        if (uint32_t(m_Low) < 0xFF000000 || m_Low >> 32 != 0)
        {
            const auto carry = uint8_t(m_Low >> 32);
            m_Output += char(m_Waiting + carry);
            for (; m_WaitingFF > 0; --m_WaitingFF)
                m_Output += char(0xFF + carry);
            m_Waiting = uint8_t(m_Low >> 24);
        }
        else
            ++m_WaitingFF;
        m_Low = (m_Low & 0x00FFFFFF) << 8;
    }

    std::string& m_Output;
    uint64_t m_Low = 0;
    uint32_t m_Range = 0xFFFFFFFF;
    uint8_t m_Waiting = 0;
    size_t m_WaitingFF = 0;
};

} // namespace

std::string CompressLZMA(std::string_view data)
{
    // Three bits of the previous byte choose the probabilities; the window holds 64 KiB.
    std::string output("\x03\0\0\x01\0", 5);
    RangeEncoder encoder(output);
    uint16_t isMatch = 1024;
    std::vector<uint16_t> literals(8 * 0x300, 1024);
    uint8_t previous = 0;
    for (char character : data)
    {
        encoder.Encode(isMatch, false);
        uint16_t* probabilities = &literals[(previous >> 5) * 0x300];
        const auto byte = uint8_t(character);
        for (uint32_t symbol = 0x100 | byte; symbol < 0x10000; symbol <<= 1)
            encoder.Encode(probabilities[symbol >> 8], symbol & 0x80);
        previous = byte;
    }
    encoder.Finish();
    return output;
}

} // namespace GameData
