#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

// Taking text apart and putting it together. New strings are made under kMemTempAlloc, those in an array under the
// array's label.

namespace core
{
/// Appends the pieces between separators; empty ones are left out. The last of `maximumParts` takes the whole rest.
void Split(string_ref text, char separator, dynamic_array<string>& parts, int maximumParts = -1);
/// As Split, with views into `text`.
void SplitToRefs(string_ref text, char separator, dynamic_array<string_ref>& parts, int maximumParts = -1);
/// As Split, at any of the separators. What the array held before counts among `maximumParts`.
void SplitAny(string_ref text, const char* separators, dynamic_array<string>& parts, int maximumParts = -1);

string JoinStrings(const dynamic_array<string>& parts, string_ref separator);
/// The separator stands only between two texts that are not empty.
void JoinNonEmpty(string_ref first, string_ref separator, string_ref second, string& result);

/// The text without the characters of the set at its ends. Nothing left: the empty view that holds null.
string_ref Trim(string_ref text, const char* characters);

/// Replaces every `find` from `start` on.
void ReplaceString(string& text, string_ref find, string_ref insert, size_t start = 0);

/// Copies what fits and terminates it. Returns the number of characters copied.
size_t CopyStringBounded(char* destination, size_t destinationSize, const char* source, size_t sourceLength);
} // namespace core
