#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace GameData
{

enum class ByteOrder
{
    Little,
    Big
};

/// Appends numbers and texts to a byte string, in either byte order.
class ByteWriter
{
public:
    explicit ByteWriter(ByteOrder order = ByteOrder::Little) : m_Order(order) {}

    /// Writes the low `width` bytes of the value.
    void Number(uint64_t value, int width);

    void U8(uint64_t value) { Number(value, 1); }
    void U16(uint64_t value) { Number(value, 2); }
    void U32(uint64_t value) { Number(value, 4); }
    void U64(uint64_t value) { Number(value, 8); }

    void Raw(std::string_view bytes) { m_Bytes.append(bytes); }

    /// Writes the text and a closing zero.
    void Text(std::string_view text);

    /// Writes zero bytes up to the next multiple.
    void Align(size_t multiple = 4);

    /// A new writer of the same byte order.
    ByteWriter Empty() const { return ByteWriter(m_Order); }

    size_t Size() const { return m_Bytes.size(); }
    const std::string& Bytes() const { return m_Bytes; }

private:
    ByteOrder m_Order;
    std::string m_Bytes;
};

} // namespace GameData
