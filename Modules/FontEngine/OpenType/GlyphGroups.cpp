/*
 * Answers which place or class a glyph has in an OpenType coverage or class table, and lists the
 * glyphs of a whole coverage or class. Single questions go to the raw table, by binary search or
 * by index. The lists are unfolded at the first request and kept in mutable members, which const
 * methods fill without a lock, so an object must not be shared between threads. Formats other than
 * 1 and 2 count as empty.
 */
#include "Modules/FontEngine/OpenType/GlyphGroups.h"

static constexpr uint32_t kMaxGlyphs = 0x10000; // ranges of damaged fonts may overlap

/// The first of some elements whose number, at its offset, is no less than the glyph.
static uint32_t FindElement(const TableView& table, uint32_t count, size_t first, size_t size, size_t offset,
                            uint32_t glyph)
{
    // A binary search between begin and count, which needs elements sorted by that number. If all
    // numbers are below the glyph, the result is the full count, so callers must compare it before
    // they use the element.
    uint32_t begin = 0;
    while (begin < count)
    {
        const uint32_t middle = (begin + count) / 2;
        if (table.GetU16(first + middle * size + offset) < glyph)
            begin = middle + 1;
        else
            count = middle;
    }
    return begin;
}

// --- Coverage ---

int32_t Coverage::Find(uint32_t glyph) const
{
    switch (m_Table.GetU16(0))
    {
    case 1:
    {
        const uint32_t count = m_Table.GetCount(2, 4, 2), i = FindElement(m_Table, count, 4, 2, 0, glyph);
        return i < count && m_Table.GetU16(4 + 2 * i) == glyph ? int32_t(i) : -1;
    }
    case 2:
    {
        // Searching by the last glyph of each range finds the one range that may hold the glyph;
        // its first glyph is still to be checked. A range from 10 to 20 whose places start at 5
        // gives glyph 12 the place 5 + 12 - 10 = 7.
        const uint32_t count = m_Table.GetCount(2, 4, 6), i = FindElement(m_Table, count, 4, 6, 2, glyph);
        const uint32_t firstGlyph = m_Table.GetU16(4 + 6 * i);
        return i < count && firstGlyph <= glyph ? int32_t(m_Table.GetU16(8 + 6 * i) + glyph - firstGlyph) : -1;
    }
    default:
        return -1;
    }
}

const dynamic_array<uint32_t>& Coverage::GetGlyphs() const
{
    if (!m_Glyphs.empty())
        return m_Glyphs;
    const uint32_t format = m_Table.GetU16(0);
    if (format == 1)
        for (uint32_t i = 0; i < m_Table.GetCount(2, 4, 2); ++i)
            m_Glyphs.push_back(m_Table.GetU16(4 + 2 * i));
    else if (format == 2)
        for (uint32_t i = 0; i < m_Table.GetCount(2, 4, 6); ++i)
        {
            const uint32_t last = m_Table.GetU16(6 + 6 * i);
            // The counter has 32 bits, so it can pass a last glyph of 0xFFFF and end the loop.
            for (uint32_t glyph = m_Table.GetU16(4 + 6 * i); glyph <= last && m_Glyphs.size() < kMaxGlyphs; ++glyph)
                m_Glyphs.push_back(glyph);
        }
    return m_Glyphs;
}

// --- Classes ---

int32_t GlyphClasses::Find(uint32_t glyph) const
{
    switch (m_Table.GetU16(0))
    {
    case 1:
    {
        // A glyph before the first one wraps to a huge number and fails the comparison with the
        // count: 39 - 40 gives 4294967295.
        const uint32_t i = glyph - m_Table.GetU16(2);
        const uint32_t classIndex = i < m_Table.GetCount(4, 6, 2) ? m_Table.GetU16(6 + 2 * i) : 0;
        return classIndex != 0 ? int32_t(classIndex) : -1;
    }
    case 2:
    {
        const uint32_t count = m_Table.GetCount(2, 4, 6), i = FindElement(m_Table, count, 4, 6, 2, glyph);
        return i < count && m_Table.GetU16(4 + 6 * i) <= glyph ? int32_t(m_Table.GetU16(8 + 6 * i)) : -1;
    }
    default:
        return -1;
    }
}

const dynamic_array<uint32_t>& GlyphClasses::GetGlyphs(uint32_t classIndex) const
{
    static constinit dynamic_array<uint32_t> s_None(kMemTempAlloc);
    const dynamic_array<dynamic_array<uint32_t>>& classes = GetClasses();
    return classIndex < classes.size() ? classes[classIndex] : s_None;
}

const dynamic_array<dynamic_array<uint32_t>>& GlyphClasses::GetClasses() const
{
    if (!m_Classes.empty())
        return m_Classes;
    const uint32_t format = m_Table.GetU16(0);
    if (format == 1)
    {
        const uint32_t firstGlyph = m_Table.GetU16(2);
        for (uint32_t i = 0; i < m_Table.GetCount(4, 6, 2); ++i)
            if (const uint32_t classIndex = m_Table.GetU16(6 + 2 * i))
                Add(firstGlyph + i, firstGlyph + i, classIndex);
    }
    else if (format == 2)
        for (uint32_t i = 0; i < m_Table.GetCount(2, 4, 6); ++i)
            Add(m_Table.GetU16(4 + 6 * i), m_Table.GetU16(6 + 6 * i), m_Table.GetU16(8 + 6 * i));
    return m_Classes;
}

void GlyphClasses::Add(uint32_t firstGlyph, uint32_t lastGlyph, uint32_t classIndex) const
{
    // Class numbers are used as indexes, so gaps become empty lists: if class 3 comes first, four
    // lists are made. The limit below counts the glyphs of all classes together.
    while (m_Classes.size() <= classIndex)
        m_Classes.emplace_back(kMemTempAlloc);
    for (uint32_t glyph = firstGlyph; glyph <= lastGlyph && m_GlyphCount < kMaxGlyphs; ++glyph, ++m_GlyphCount)
        m_Classes[classIndex].push_back(glyph);
}
