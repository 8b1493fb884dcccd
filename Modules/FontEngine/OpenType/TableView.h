#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

/// A table of a font file, from some place to its end. Numbers have their high byte first; places are offsets from the
/// beginning. What lies behind the end reads as 0, and as an empty table.
class TableView
{
public:
    TableView() = default;
    TableView(const uint8_t* data, size_t size) : m_Data(data), m_Size(size) {}

    explicit operator bool() const { return m_Size != 0; }
    const uint8_t* GetData() const { return m_Data; }

    uint32_t GetU16(size_t place) const { return Has(place, 2) ? m_Data[place] << 8 | m_Data[place + 1] : 0; }
    float GetS16(size_t place) const { return int16_t(GetU16(place)); }
    uint32_t GetU32(size_t place) const { return GetU16(place) << 16 | GetU16(place + 2); }

    TableView From(size_t offset) const
    {
        return offset < m_Size ? TableView(m_Data + offset, m_Size - offset) : TableView();
    }
    /// Goes to the table whose offset stands at this place. An offset of 0 leads nowhere.
    TableView Follow(size_t place) const { return GetU16(place) != 0 ? From(GetU16(place)) : TableView(); }

    /// Limits a count to the number of elements that are in the table.
    uint32_t LimitCount(uint32_t count, size_t firstElement, size_t elementSize) const
    {
        return Has(firstElement, 0) ? uint32_t(std::min<size_t>(count, (m_Size - firstElement) / elementSize)) : 0;
    }
    /// Returns the count at this place, limited to what is in the table.
    uint32_t GetCount(size_t place, size_t firstElement, size_t elementSize) const
    {
        return LimitCount(GetU16(place), firstElement, elementSize);
    }

private:
    bool Has(size_t place, size_t size) const { return place <= m_Size && m_Size - place >= size; }

    const uint8_t* m_Data = nullptr;
    size_t m_Size = 0;
};
