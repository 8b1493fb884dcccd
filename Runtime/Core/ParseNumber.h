#pragma once

#include "Runtime/Core/StringRef.h"

#include <cstdint>

// These read numbers from text. White space and a sign may stand in front; the number ends at the first character that
// is no digit. Without digits, the result is 0. Numbers that are too large wrap.

namespace core
{
int32_t StringToInt(string_ref text);
/// Returns 0 for a negative number.
uint32_t StringToUInt32(string_ref text);
int64_t StringToInt64(string_ref text);
/// Returns 0 for a negative number.
uint64_t StringToUInt64(string_ref text);

/// Takes neither white space in front nor an exponent. `length` gets the number of characters used.
float StringToFloat(const char* text, size_t* length = nullptr);

/// Whether the text consists of digits, with at most one '.' or ',' among them, and perhaps a sign.
bool IsNumber(string_ref text);
/// Whether the text consists of digits alone, without a needless 0 in front.
bool IsUnsignedInteger(string_ref text);
bool IsInteger(string_ref text);
} // namespace core
