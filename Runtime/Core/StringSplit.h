#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

// These take text apart and put it together. New strings are made under kMemTempAlloc, those in an array under the
// array's label.

namespace core
{
/// Appends the pieces between separators; empty ones are left out. The last of `maximumParts` takes the whole rest.
void Split(string_ref text, char separator, dynamic_array<string>& parts, int maximumParts = -1);
/// Does the same as Split, with views into `text`.
void SplitToRefs(string_ref text, char separator, dynamic_array<string_ref>& parts, int maximumParts = -1);
/// Does the same as Split, at any of the separators. What the array held before counts among `maximumParts`.
void SplitAny(string_ref text, const char* separators, dynamic_array<string>& parts, int maximumParts = -1);

string JoinStrings(const dynamic_array<string>& parts, string_ref separator);
/// The separator stands only between two texts that are not empty.
void JoinNonEmpty(string_ref first, string_ref separator, string_ref second, string& result);

/// Removes the characters of the set at both ends. If nothing is left, this is the empty view that holds null.
string_ref Trim(string_ref text, const char* characters);

/// Replaces every `find` from `start` on.
void ReplaceString(string& text, string_ref find, string_ref insert, size_t start = 0);

/// Copies what fits and terminates it. Returns the number of characters copied.
size_t CopyStringBounded(char* destination, size_t destinationSize, const char* source, size_t sourceLength);
} // namespace core
