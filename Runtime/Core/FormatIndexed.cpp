/*
 * Consumes the pattern from the front: literal text is copied up to the next brace, doubled braces
 * are folded into one, and a placeholder is split into index, alignment and spec. The argument's
 * own function pointer then appends its text to the destination, where it is padded in place. Text
 * that can't be resolved is copied through, and no error is reported.
 */
#include "Runtime/Core/FormatIndexed.h"

#include "Runtime/Core/ParseNumber.h"

#include <cstdlib>

namespace core
{
namespace
{
bool IsDoubledBrace(string_ref text, size_t position)
{
    return position + 1 < text.size() && text[position] == text[position + 1];
}

/// Quicker than the search for any of a set, for pieces this short.
size_t FindBrace(string_ref text, size_t start)
{
    while (start < text.size() && text[start] != '{' && text[start] != '}')
        ++start;
    return start < text.size() ? start : string_ref::npos;
}

/// The first single "}" from `start` on.
size_t FindPlaceholderEnd(string_ref pattern, size_t start)
{
    // Pairs are taken from the left: in "{0:}}}" the braces at 3 and 4 are skipped as a pair, and
    // the one at 5 ends the placeholder.
    for (size_t i = start; (i = FindBrace(pattern, i)) != string_ref::npos; ++i)
    {
        if (IsDoubledBrace(pattern, i))
            ++i;
        else if (pattern[i] == '}')
            return i;
    }
    return string_ref::npos;
}

void AppendWithSingleBraces(string& destination, string_ref text)
{
    for (size_t i = 0; i < text.size(); ++i)
    {
        destination.push_back(text[i]);
        if ((text[i] == '{' || text[i] == '}') && IsDoubledBrace(text, i))
            ++i;
    }
}

struct Placeholder
{
    string_ref index;
    int alignment = 0;
    string_ref spec;

    /// A comma before the first colon is not asked for: "0:N,2" has the index "0:N" and the alignment 2.
    explicit Placeholder(string_ref text)
    {
        const size_t comma = text.find(',');
        const size_t colon = text.find(':', comma == string_ref::npos ? 0 : comma);
        index = text.substr(0, comma == string_ref::npos ? colon : comma);
        // Without a colon the count is npos less a little, still far beyond the text, so it
        // reaches to the end.
        if (comma != string_ref::npos)
            alignment = StringToInt(text.substr(comma + 1, colon - comma - 1));
        if (colon != string_ref::npos)
            spec = text.substr(colon + 1);
    }
};

void AppendAligned(string& destination, const Placeholder& placeholder, const FormatArg& argument)
{
    const size_t start = destination.size();
    argument.format(destination, placeholder.spec, &argument.slot);
    const size_t length = destination.size() - start;
    const size_t width = std::llabs(placeholder.alignment);
    if (length >= width)
        return;
    // With the alignment 5, "42" gets three spaces before it; with -5 they follow it.
    const size_t position = placeholder.alignment > 0 ? start : destination.size();
    // The null source gives nothing to copy, so the memset has to fill the gap.
    destination.replace(position, 0, nullptr, width - length);
    memset(destination.data() + position, ' ', width - length);
}
} // namespace

void FormatIndexedInto(string& destination, string_ref pattern, const FormatArgs& arguments)
{
    if (destination.capacity() <= pattern.size())
        destination.reserve(pattern.size());

    while (!pattern.empty())
    {
        const size_t brace = FindBrace(pattern, 0);
        destination += pattern.substr(0, brace);
        if (brace == string_ref::npos)
            return;
        pattern.remove_prefix(brace);

        // A single "}" outside a placeholder is plain text and is kept.
        if (IsDoubledBrace(pattern, 0) || pattern[0] == '}')
        {
            destination.push_back(pattern[0]);
            pattern.remove_prefix(IsDoubledBrace(pattern, 0) ? 2 : 1);
            continue;
        }
        const size_t end = FindPlaceholderEnd(pattern, 1);
        if (end == string_ref::npos)
        {
            // No end was found, so the rest goes out raw, its opening brace included and doubled
            // braces still doubled.
            destination += pattern;
            return;
        }

        string_ref text = pattern.substr(1, end - 1);
        // Must live as long as `text` and `placeholder`, which only view its characters.
        string collapsed(kMemTempAlloc);
        if (FindBrace(text, 0) != string_ref::npos)
        {
            AppendWithSingleBraces(collapsed, text);
            text = collapsed;
        }
        pattern.remove_prefix(end + 1);
        const Placeholder placeholder(text);
        // Looking at the first character keeps "{name}" or "{-1}" from being taken for a number.
        const bool isNumber = !placeholder.index.empty() && placeholder.index[0] >= '0' && placeholder.index[0] <= '9';
        const int index = isNumber ? StringToInt(placeholder.index) : -1;
        // An index out of range gives the placeholder back, with its doubled braces already
        // folded.
        if (index >= 0 && index < arguments.count)
            AppendAligned(destination, placeholder, arguments.arguments[index]);
        else
            destination.append("{").append(text).append("}");
    }
}
} // namespace core
