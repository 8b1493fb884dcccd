#pragma once

#include "Runtime/Core/DynamicArray.h"

#include <cstdint>

namespace TileKit
{
/// Pages, sorted by their last use.
class PageList
{
public:
    void Resize(uint32_t count)
    {
        m_Links.resize(count + 1); // the last link holds both ends of the list
        for (uint32_t i = 0; i <= count; ++i)
            m_Links[i] = {i == 0 ? count : i - 1, i == count ? 0 : i + 1};
    }
    /// Returns the page that wasn't used for the longest time, or GetEnd() if there is none.
    uint32_t GetOldest() const { return GetNext(GetEnd()); }
    uint32_t GetNext(uint32_t page) const { return m_Links[page].next; }
    uint32_t GetEnd() const { return uint32_t(m_Links.size()) - 1; }

    void MarkUsed(uint32_t page) { Move(page, m_Links.back().previous, GetEnd()); }
    void MarkUnused(uint32_t page) { Move(page, GetEnd(), GetOldest()); }

private:
    struct Link
    {
        uint32_t previous;
        uint32_t next;
    };
    void Move(uint32_t page, uint32_t previous, uint32_t next)
    {
        if (page == previous || page == next)
            return;
        m_Links[m_Links[page].previous].next = m_Links[page].next;
        m_Links[m_Links[page].next].previous = m_Links[page].previous;
        m_Links[page] = {previous, next};
        m_Links[previous].next = m_Links[next].previous = page;
    }

    dynamic_array<Link> m_Links{kMemVirtualTexturing};
};
} // namespace TileKit
