/*
 * Takes texts apart at separators, joins them, and trims, replaces and copies characters. Split
 * works on views first and turns them into strings once their number is known. The functions that
 * fill an array append to it and leave its earlier elements in place. Where a result could overlap
 * its own input, it is built aside and assigned at the end.
 */
#include "Runtime/Core/StringSplit.h"

#include <algorithm>

namespace core
{
void SplitToRefs(string_ref text, char separator, dynamic_array<string_ref>& parts, int maximumParts)
{
    // 0 and -1 come out as no limit.
    const size_t separateParts = static_cast<size_t>(maximumParts) - 1;
    // The limit counts pieces that were stored, not separators seen. "a,,b,c" with two parts gives
    // "a" and then the rest ",b,c", with its leading separator.
    for (size_t count = 0; count != separateParts;)
    {
        const size_t end = text.find(separator);
        if (end == string_ref::npos)
            break;
        if (end != 0)
        {
            parts.push_back(text.substr(0, end));
            ++count;
        }
        text.remove_prefix(end + 1);
    }
    if (!text.empty())
        parts.push_back(text);
}

void Split(string_ref text, char separator, dynamic_array<string>& parts, int maximumParts)
{
    dynamic_array<string_ref> refs(kMemTempAlloc);
    SplitToRefs(text, separator, refs, maximumParts);
    // The number of parts is known here, so the array makes room for them once, before the strings
    // are built.
    parts.reserve(parts.size() + refs.size(), false);
    for (const string_ref part : refs)
        parts.emplace_back(part, parts.get_label());
}

void SplitAny(string_ref text, const char* separators, dynamic_array<string>& parts, int maximumParts)
{
    const size_t separateParts = static_cast<size_t>(maximumParts) - 1;
    for (;;)
    {
        const size_t start = text.find_first_not_of(separators);
        if (start == string_ref::npos)
            return;
        text.remove_prefix(start);
        // For " a b c", an empty array and two parts, "a" is stored first; then the size equals
        // the limit and "b c" goes in whole. Without a further separator `end` is npos, which
        // substr cuts to the length, so the next round finds nothing and returns.
        const size_t end = parts.size() == separateParts ? text.size() : text.find_first_of(separators);
        parts.emplace_back(text.substr(0, end), parts.get_label());
        text = text.substr(end);
    }
}

string JoinStrings(const dynamic_array<string>& parts, string_ref separator)
{
    string result(kMemTempAlloc);
    if (parts.empty())
        return result;
    // There is one separator fewer than parts; an empty array has returned already, or the
    // subtraction would wrap. "a", "bc" and "d" with ", " need 2 * 2 + 4 = 8.
    size_t length = separator.size() * (parts.size() - 1);
    for (const string& part : parts)
        length += part.size();
    result.reserve(length);
    result += parts[0];
    for (size_t i = 1; i < parts.size(); ++i)
        result.append(separator).append(parts[i]);
    return result;
}

void JoinNonEmpty(string_ref first, string_ref separator, string_ref second, string& result)
{
    if (first.empty() || second.empty())
    {
        result = first.empty() ? second : first;
        return;
    }
    // Either text may be a view into `result`, so the old contents must stay until both have been
    // appended.
    string joined(result.get_label());
    joined.reserve(first.size() + separator.size() + second.size());
    joined.append(first).append(separator).append(second);
    result = std::move(joined);
}

string_ref Trim(string_ref text, const char* characters)
{
    if (*characters == '\0')
        return text;
    const size_t first = text.find_first_not_of(characters);
    if (first == string_ref::npos)
        return string_ref();
    // A character outside the set exists, so the backward search succeeds as well. For "  ab " and
    // a blank, 3 + 1 - 2 gives the length 2.
    return text.substr(first, text.find_last_not_of(characters) + 1 - first);
}

void ReplaceString(string& text, string_ref find, string_ref insert, size_t start)
{
    // An empty `find` replaces nothing: it would match at each position and the search would not
    // move on.
    size_t found = find.empty() ? string_ref::npos : text.find(find, start);
    if (found == string_ref::npos)
        return;

    // With equal lengths nothing shifts, so the characters are overwritten in place. The search
    // goes on behind the inserted text, which is therefore not replaced again.
    if (find.size() == insert.size())
    {
        char* characters = text.data();
        for (; found != string_ref::npos; found = text.find(find, found + find.size()))
            memcpy(characters + found, insert.data(), insert.size());
        return;
    }

    string result(kMemTempAlloc);
    // This is the end of the last match in the old text. Replacing "a" by "bb" in "xay" appends
    // "x" and "bb", moves it to 2 and finally appends "y".
    size_t copied = 0;
    for (; found != string_ref::npos; found = text.find(find, copied))
    {
        result.append(string_ref(text).substr(copied, found - copied)).append(insert);
        copied = found + find.size();
    }
    result.append(string_ref(text).substr(copied));
    text = string_ref(result);
}

size_t CopyStringBounded(char* destination, size_t destinationSize, const char* source, size_t sourceLength)
{
    if (destinationSize == 0)
        return 0;
    // One place is kept for the terminator: a destination of 4 takes "abc" from "abcdef" and the
    // result is 3.
    const size_t count = std::min(sourceLength, destinationSize - 1);
    if (count != 0)
        memcpy(destination, source, count);
    destination[count] = '\0';
    return count;
}
} // namespace core
