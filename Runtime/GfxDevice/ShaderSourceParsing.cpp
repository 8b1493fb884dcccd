/*
 * Cuts shader source into the blocks of one name and takes uniform names apart, all by plain text
 * search. Block extraction finds a marker, then counts nested directives to reach the matching
 * end; an "#else" has no meaning to it and stays in the text. The functions for uniform names
 * stand on their own, and nothing here keeps state between calls.
 */
#include "Runtime/GfxDevice/ShaderSourceParsing.h"

#include "Runtime/Core/Format.h"

#include <algorithm>
#include <cstdlib>

namespace
{
constexpr core::string_ref kBegin = "#if"; // of every kind
constexpr core::string_ref kEnd = "#endif";
constexpr size_t npos = core::string_ref::npos;

bool IsWhiteSpace(core::string_ref source, size_t position)
{
    return position < source.size() && core::string_ref("\t\n\v\f\r ").find(source[position]) != npos;
}

/// The "#endif" that belongs to a block whose contents begin at the position.
size_t FindBlockEnd(core::string_ref source, size_t position)
{
    // The block itself is depth 1. In "#if A #endif #endif" the depth goes 1, 2, 1, 0, and the
    // second "#endif" is returned. When no "#if" is left, begin is npos, the largest value, so the
    // "#endif" counts as the nearer one.
    for (int depth = 1;;)
    {
        const size_t end = source.find(kEnd, position);
        if (end == npos)
            return npos;
        const size_t begin = source.find(kBegin, position);
        depth += begin < end ? 1 : -1;
        if (depth == 0)
            return end;
        position = std::min(begin, end) + 1;
    }
}
} // namespace

void ExtractIfdefBlocks(core::string& out, core::string_ref name, core::string_ref source, core::string* remainder)
{
    const core::string marker = core::string("#ifdef ") + name;
    out.clear();
    if (remainder)
        remainder->clear();
    size_t rest = 0; // what has not been looked at begins here
    for (size_t position = 0; (position = source.find(marker, position)) != npos;)
    {
        const size_t contents = position + marker.size();
        // Without this, the name VERTEX would also match "#ifdef VERTEX_LIGHT".
        if (!IsWhiteSpace(source, contents))
        {
            position = contents;
            continue;
        }
        const size_t end = FindBlockEnd(source, contents);
        // An unclosed block isn't taken. It stays in the remainder, marker included.
        if (end == npos)
            break;
        out += source.substr(contents, end - contents);
        if (remainder)
            *remainder += source.substr(rest, position - rest);
        position = end + 1;
        rest = std::min(end + kEnd.size() + 1, source.size()); // with the end of the line
    }
    if (remainder)
        *remainder += source.substr(rest);
}

bool IsArrayUniformName(core::string_ref name, int32_t size, bool* endsInIndex)
{
    // An array of one element has size 1, so only the "[0]" gives it away.
    const bool isIndexed = name.size() >= 4 && name.ends_with("[0]");
    if (endsInIndex)
        *endsInIndex = isIndexed;
    return size >= 2 || isIndexed;
}

bool ParseStructMemberName(const char* uniform, core::string& structName, core::string& memberName, int32_t& index,
                           core::string& error)
{
    const core::string_ref name = uniform;
    const size_t indexEnd = name.find("].");
    if (indexEnd == npos)
    {
        constexpr core::string_ref kArray = "Array.";
        const size_t array = name.find(kArray);
        if (array == npos)
            return false;
        // "lightsArray.color" becomes struct "lightsArray", member "color", index 0.
        structName = name.substr(0, array + kArray.size() - 1);
        memberName = name.substr(array + kArray.size());
        index = 0;
        return true;
    }
    if (name.find("].", indexEnd + 1) != npos)
    {
        error = core::Format("struct parameter '%s' has nested arrays", uniform);
        return true;
    }
    const size_t indexBegin = std::min(name.find('['), indexEnd);
    const core::string number(name.substr(indexBegin + 1, indexEnd - indexBegin - 1));
    const int32_t value = atoi(number.c_str());
    // atoi also gives 0 for text that is no number, so 0 counts only when it is written as "0".
    if (value == 0 && number != "0")
    {
        error = core::Format("array index of struct parameter '%s' cannot be recognized", uniform);
        return true;
    }
    index = value;
    structName = name.substr(0, indexBegin);
    memberName = name.substr(indexEnd + 2);
    return true;
}
