#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

// Between UTF-8, in which the engine keeps its text, and UTF-16, which scripts and system interfaces want.
//
// Nothing here fails. Malformed UTF-8 is read by its lead bytes alone; a byte that leads nothing, or more than is left,
// becomes the unit of its value. Malformed UTF-16 becomes U+FFFD. All functions return true.

namespace core
{
/// `units` must have room for one unit a byte. No terminator is written.
bool ConvertUTF8ToUTF16(const char* text, size_t byteCount, uint16_t* units, size_t* unitCount);
/// Replaces the array's units.
bool ConvertUTF8ToUTF16Array(const string& text, dynamic_array<uint16_t>& units);

/// `text` must have room for three bytes a unit. No terminator is written.
bool ConvertUTF16ToUTF8(const uint16_t* units, size_t unitCount, char* text, size_t* byteCount);
/// Replaces the string's text.
bool ConvertUTF16ToUTF8String(const uint16_t* units, size_t unitCount, string& text);

string& AppendUTF8CodePoint(uint32_t codePoint, string& text);
} // namespace core
