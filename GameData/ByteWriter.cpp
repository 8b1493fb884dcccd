#include "GameData/ByteWriter.h"

namespace GameData
{

void ByteWriter::Number(uint64_t value, int width)
{
    for (int i = 0; i < width; ++i)
    {
        const int place = m_Order == ByteOrder::Little ? i : width - 1 - i;
        m_Bytes.push_back(char(value >> (8 * place)));
    }
}

void ByteWriter::Text(std::string_view text)
{
    Raw(text);
    U8(0);
}

void ByteWriter::Align(size_t multiple)
{
    m_Bytes.resize((m_Bytes.size() + multiple - 1) / multiple * multiple);
}

} // namespace GameData
