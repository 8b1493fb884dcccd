/*
 * Finds texts and characters of a set in a view. The searches for a set first turn it into a
 * table, then walk the text through a shared forward or backward helper, whose flag says whether a
 * member or a stranger ends the walk. Positions count from the beginning of the view, wherever the
 * search starts.
 */
#include "Runtime/Core/StringRef.h"

namespace core
{
namespace
{
/// The characters of a set, for one look at each character of the text.
class CharacterSet
{
public:
    explicit CharacterSet(string_ref characters)
    {
        // A plain char may be negative, so it is cast before it serves as an index: the byte 0xE9
        // must become 233, not -23.
        for (const char character : characters)
            m_Contains[static_cast<unsigned char>(character)] = true;
    }
    bool operator[](char character) const { return m_Contains[static_cast<unsigned char>(character)]; }

private:
    bool m_Contains[256] = {};
};

size_t FindForward(string_ref text, const CharacterSet& set, bool wanted, size_t start)
{
    for (size_t i = start; i < text.size(); ++i)
        if (set[text[i]] == wanted)
            return i;
    return string_ref::npos;
}

size_t FindBackward(string_ref text, const CharacterSet& set, bool wanted, size_t start)
{
    // The bound is checked before 1 is added, as npos + 1 would wrap to 0. For five characters and
    // npos, i runs from 4 down to 0.
    for (size_t i = start < text.size() ? start + 1 : text.size(); i-- > 0;)
        if (set[text[i]] == wanted)
            return i;
    return string_ref::npos;
}
} // namespace

size_t string_ref::find(string_ref text, size_t start) const
{
    if (start > m_Size)
        return npos;
    // An empty text is found right at `start`, even at the end of the view.
    if (text.empty())
        return start;
    const void* found = memmem(m_Data + start, m_Size - start, text.m_Data, text.m_Size);
    return found ? static_cast<const char*>(found) - m_Data : npos;
}

size_t string_ref::rfind(string_ref text, size_t start) const
{
    if (text.m_Size > m_Size)
        return npos;
    // This is the last place where the text still fits: 4 for "bc" in "abcabc".
    const size_t last = m_Size - text.m_Size;
    for (size_t i = (start < last ? start : last) + 1; i-- > 0;)
        if (Equal(m_Data + i, text.m_Data, text.m_Size))
            return i;
    return npos;
}

size_t string_ref::find_first_of(string_ref characters, size_t start) const
{
    return FindForward(*this, CharacterSet(characters), true, start);
}

size_t string_ref::find_first_not_of(string_ref characters, size_t start) const
{
    return FindForward(*this, CharacterSet(characters), false, start);
}

size_t string_ref::find_last_of(string_ref characters, size_t start) const
{
    return FindBackward(*this, CharacterSet(characters), true, start);
}

size_t string_ref::find_last_not_of(string_ref characters, size_t start) const
{
    return FindBackward(*this, CharacterSet(characters), false, start);
}
} // namespace core
