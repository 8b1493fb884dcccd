/*
 * Compares and searches texts byte by byte, with the treatment of case chosen by a Fold function.
 * Compare orders C strings and stops at their end, while Matches only tests views for equality
 * once the caller has checked their lengths. CompareStringRef and FindCaseInsensitive fold by the
 * C library and so follow its locale; the other functions that ignore case fold ASCII letters
 * alone.
 */
#include "Runtime/Core/StringCompare.h"

#include <cctype>

namespace core
{
namespace
{
struct Exactly
{
    static int Fold(unsigned char c) { return c; }
};
struct IgnoringCase
{
    static int Fold(unsigned char c) { return c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c; }
};
struct IgnoringCaseByLibrary
{
    // tolower accepts no negative values except EOF, so the byte has to arrive unsigned.
    static int Fold(unsigned char c) { return tolower(c); }
};

template <class Case>
int Compare(const char* a, const char* b, size_t count)
{
    for (; count != 0; ++a, ++b, --count)
    {
        const int difference = Case::Fold(*a) - Case::Fold(*b);
        // A zero difference at a NUL means both texts end here. If only one ends, the difference
        // isn't zero: "ab" against "abc" gives 0 - 99 = -99, and neither is read further.
        if (difference != 0 || *a == '\0')
            return difference;
    }
    return 0;
}

/// Both texts have the same length.
template <class Case>
bool Matches(const char* a, const char* b, size_t length)
{
    for (size_t i = 0; i < length; ++i)
        if (Case::Fold(a[i]) != Case::Fold(b[i]))
            return false;
    return true;
}
} // namespace

int StrCmp(const char* a, const char* b)
{
    return Compare<Exactly>(a, b, SIZE_MAX);
}

int StrICmp(const char* a, const char* b)
{
    return Compare<IgnoringCase>(a, b, SIZE_MAX);
}

int StrNICmp(const char* a, const char* b, size_t count)
{
    return Compare<IgnoringCase>(a, b, count);
}

int CompareStringRef(string_ref text, const char* other, StringComparison comparison)
{
    const auto fold = comparison == kCompareIgnoringCase ? IgnoringCaseByLibrary::Fold : Exactly::Fold;
    for (const char c : text)
    {
        // The view is longer, so the result must not be 0, even if its next character is a NUL:
        // that case gives 1.
        if (*other == '\0')
            return c ? fold(c) : 1;
        if (const int difference = fold(c) - fold(*other++))
            return difference;
    }
    // This is 0 if the C string ends here too, and negative if it goes on.
    return -fold(*other);
}

bool EqualsIgnoringCase(string_ref a, string_ref b)
{
    return a.size() == b.size() && Matches<IgnoringCase>(a.data(), b.data(), a.size());
}

bool BeginsWith(string_ref text, string_ref prefix)
{
    return text.starts_with(prefix);
}

bool BeginsWithCaseInsensitive(string_ref text, string_ref prefix)
{
    return text.size() >= prefix.size() && Matches<IgnoringCase>(text.data(), prefix.data(), prefix.size());
}

bool EndsWith(string_ref text, string_ref suffix)
{
    return text.ends_with(suffix);
}

bool EndsWithCaseInsensitive(string_ref text, string_ref suffix)
{
    // The length is checked first, or the start of the comparison could lie before the text.
    return text.size() >= suffix.size() &&
           Matches<IgnoringCase>(text.end() - suffix.size(), suffix.data(), suffix.size());
}

const char* StrNStr(const char* text, const char* needle, size_t count)
{
    // The text needs no terminator within `count` characters. Looking for "ab" in "xxab" with a
    // count of 3 finds nothing, as the match would end at 4.
    const size_t position = string_ref(text, strnlen(text, count)).find(needle);
    return position == string_ref::npos ? nullptr : text + position;
}

size_t FindCaseInsensitive(string_ref text, string_ref needle, size_t start)
{
    // An empty needle is found at `start`, even beyond the end of the text.
    if (needle.empty())
        return start;
    // The first test keeps the subtraction from wrapping. With 5 characters and a needle of 3,
    // positions 0 to 2 are tried.
    for (size_t i = start; i < text.size() && needle.size() <= text.size() - i; ++i)
        if (Matches<IgnoringCaseByLibrary>(text.data() + i, needle.data(), needle.size()))
            return i;
    return string_ref::npos;
}

string ToLower(string_ref text)
{
    string result(text, kMemTempAlloc);
    for (char& c : result)
        c = IgnoringCase::Fold(c);
    return result;
}

bool HasURLScheme(string_ref text)
{
    size_t letters = 0;
    while (letters < text.size() && isalpha(static_cast<unsigned char>(text[letters])))
        ++letters;
    return letters > 0 && text.substr(letters).starts_with("://");
}
} // namespace core
