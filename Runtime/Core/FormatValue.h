#pragma once

#include "Runtime/Core/String.h"

#include <cstdint>

namespace core
{
/// Appends the value in `slot` to `destination`, as `spec` asks: a letter, and perhaps a precision.
///
/// | spec   | integers                                     | float                       |
/// |--------|----------------------------------------------|-----------------------------|
/// | none   | decimal                                      | as short as 7 digits allow  |
/// | D4     | decimal, at least 4 digits                   |                             |
/// | E3, e3 | 1.235E+004                                   | 1.235E+004                  |
/// | F2     | 12345.00                                     | 12345.00                    |
/// | P, p   | hexadecimal, 16 digits                       |                             |
/// | X4, x4 | hexadecimal, whole bytes, at least 4 digits  |                             |
/// | others | decimal up to 10^precision, else exponential | the same                    |
///
/// Bools and texts take no spec. A slot holds numbers, bools and C strings themselves, and the address of other texts.
template <class T>
void FormatValue(string& destination, string_ref spec, const void* slot) = delete;

template <>
void FormatValue<int16_t>(string& destination, string_ref spec, const void* slot);
template <>
void FormatValue<uint16_t>(string& destination, string_ref spec, const void* slot);
template <>
void FormatValue<int32_t>(string& destination, string_ref spec, const void* slot);
template <>
void FormatValue<uint32_t>(string& destination, string_ref spec, const void* slot);
template <>
void FormatValue<unsigned long>(string& destination, string_ref spec, const void* slot);
template <>
void FormatValue<unsigned long long>(string& destination, string_ref spec, const void* slot);
template <>
void FormatValue<float>(string& destination, string_ref spec, const void* slot);
template <>
void FormatValue<bool>(string& destination, string_ref spec, const void* slot);
template <>
void FormatValue<const char*>(string& destination, string_ref spec, const void* slot);
template <>
void FormatValue<string>(string& destination, string_ref spec, const void* slot);
template <>
void FormatValue<string_ref>(string& destination, string_ref spec, const void* slot);
} // namespace core
