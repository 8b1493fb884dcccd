#pragma once

#include "Runtime/Core/String.h"

// Comparison and search beyond what the strings themselves offer. "Ignoring case" means ASCII letters alone, except
// where the C library's lower-case conversion is named.

namespace core
{
enum StringComparison
{
    kCompareExactly,
    kCompareIgnoringCase, ///< by the C library's lower-case conversion
};

/// The difference of the first unequal bytes, 0 when there is none.
int StrCmp(const char* a, const char* b);
int StrICmp(const char* a, const char* b);
int StrNICmp(const char* a, const char* b, size_t count);
/// Returns 0 only when the view's text is the whole C string.
int CompareStringRef(string_ref text, const char* other, StringComparison comparison = kCompareExactly);

bool EqualsIgnoringCase(string_ref a, string_ref b);
bool BeginsWith(string_ref text, string_ref prefix);
bool BeginsWithCaseInsensitive(string_ref text, string_ref prefix);
bool EndsWith(string_ref text, string_ref suffix);
bool EndsWithCaseInsensitive(string_ref text, string_ref suffix);

/// The first `needle` that ends within the first `count` characters, or null.
const char* StrNStr(const char* text, const char* needle, size_t count);
/// Compares by the C library's lower-case conversion. `string_ref::npos` when there is none.
size_t FindCaseInsensitive(string_ref text, string_ref needle, size_t start = 0);

/// A new string under kMemTempAlloc.
string ToLower(string_ref text);

/// Whether the text begins like "file://".
bool HasURLScheme(string_ref text);
} // namespace core
