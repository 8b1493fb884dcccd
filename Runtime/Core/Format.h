#pragma once

#include "Runtime/Core/String.h"

#include <cstdarg>

// These make text of values. The new strings are made under kMemTempAlloc. For "{0}" placeholders see FormatIndexed.h.

namespace core
{
/// printf into a new string, which is cut after 10239 bytes:
///
///     core::string name = core::Format("level%d", index);
string Format(const char* format, ...) __attribute__((format(printf, 1, 2)));

/// Always terminates the text. Returns what vsnprintf answers, but at most `size`.
int VFormatBuffer(char* buffer, size_t size, const char* format, va_list arguments)
    __attribute__((format(printf, 3, 0)));
int FormatBuffer(char* buffer, size_t size, const char* format, ...) __attribute__((format(printf, 3, 4)));

string IntToString(int32_t value);
string UnsignedIntToString(uint32_t value);
string Int64ToString(int64_t value);
string UInt64ToString(uint64_t value);
/// The text has six decimals.
string DoubleToString(double value);

/// Gives texts like "511 B", "1.5 KB", "3.0 MB" and "2.25 GB", or "Unknown" for a negative count.
string FormatBytes(int64_t bytes);

/// Replaces "{0}" to "{9}" by up to ten C strings, with a null pointer behind the last. "{{" and "}}" give one brace.
/// Unlike with printf, a translator may change the order of the places.
string FormatIndexedStrings(const char* format, ...) __attribute__((sentinel));
} // namespace core
