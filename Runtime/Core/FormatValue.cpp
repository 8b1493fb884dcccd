/*
 * Turns one value into text by the letter and precision of its spec. The integer specialisations
 * reduce their value to a sign, a magnitude and a bit pattern and share one dispatcher, while
 * floats go through the double-conversion library. Results are appended to whatever the
 * destination already holds, so steps that touch up digits afterwards work from a remembered
 * start. An unknown letter takes the general form, which chooses between decimal and exponential
 * by the size of the value.
 */
#include "Runtime/Core/FormatValue.h"

#include "Runtime/Core/ParseNumber.h"

#include <double-conversion/double-conversion.h>

#include <algorithm>
#include <cmath>
#include <iterator>

namespace core
{
namespace
{
int ParseFormatPrecision(string_ref spec, int defaultPrecision)
{
    // A letter alone has no number: "E" gets the default, "E3" gives 3.
    return spec.size() >= 2 ? StringToInt(spec.substr(1)) : defaultPrecision;
}

/// Inserts zeros at `position`, until `minimumDigits` stand from there to the end.
void PadWithZeros(string& text, size_t position, int minimumDigits)
{
    const int digits = static_cast<int>(text.size() - position);
    for (int i = digits; i < minimumDigits; ++i)
        text.insert(position, "0");
}

void AppendDecimal(string& text, int minimumDigits, uint64_t value)
{
    // Enough for the largest 64-bit value, 18446744073709551615, which has 20 digits.
    char digits[20];
    char* first = std::end(digits);
    // Fills the buffer from its end, lowest digit first. The test comes last so that 0 still gives
    // one digit.
    do
    {
        *--first = '0' + value % 10;
        value /= 10;
    } while (value != 0);
    const size_t count = std::end(digits) - first;
    if (minimumDigits > static_cast<int>(count))
        text.append(minimumDigits - count, '0');
    text.append(first, count);
}

void AppendFixed(string& text, int decimals, uint64_t value)
{
    AppendDecimal(text, 0, value);
    if (decimals >= 1)
    {
        // An integer has no fraction, so the decimals can only be zeros.
        text.push_back('.');
        text.append(decimals, '0');
    }
}

// Writes all digits, rounds them as text to precision + 1 digits, then inserts the point. 12345
// with precision 3 keeps four digits; the fifth is '5', so "1234" becomes "1235" and the result
// "1.235E+004".
void AppendExponential(string& text, int precision, int exponentWidth, bool upperCase, uint64_t value)
{
    const size_t start = text.size();
    const size_t kept = std::max(precision, 0) + size_t(1);
    AppendDecimal(text, 0, value);
    const size_t digits = text.size() - start;
    size_t exponent = digits - 1;
    if (digits > kept)
    {
        if (text[start + kept] >= '5')
        {
            size_t i = start + kept;
            // Carries through nines: 99996 with precision 3 turns its first four digits into zeros
            // and reaches the start. The first digit then becomes 1 and the exponent 5, for
            // "1.000E+005".
            while (i > start && text[i - 1] == '9')
                text[--i] = '0';
            if (i > start)
                ++text[i - 1];
            else
            {
                text[start] = '1';
                ++exponent;
            }
        }
        text.resize(start + kept);
    }
    else
    {
        // Too few digits are filled up: 7 with precision 2 becomes "700", then "7.00E+000".
        text.append(kept - digits, '0');
    }
    if (kept > 1)
        text.insert(start + 1, ".");
    text += upperCase ? "E+" : "e+";
    AppendDecimal(text, exponentWidth, exponent);
}

void AppendHex(string& text, int minimumDigits, bool upperCase, uint64_t value)
{
    const char* digits = upperCase ? "0123456789ABCDEF" : "0123456789abcdef";
    int count = 2;
    // Grows by whole bytes, so 0 gives "00" and 0x123 gives "0123". The limit of 16 also keeps the
    // shift below 64 bits, where it would be undefined.
    while (count < 16 && value >> (4 * count) != 0)
        count += 2;
    for (int i = count; i < minimumDigits; ++i)
        text.push_back('0');
    while (count-- > 0)
        text.push_back(digits[value >> (4 * count) & 15]);
}

bool IsAtMostPowerOfTen(uint64_t value, int exponent)
{
    uint64_t power = 1;
    // A power that overflows is larger than any 64-bit value, so the answer is yes. That happens
    // from 10^20 on.
    for (int i = 0; i < exponent; ++i)
        if (__builtin_mul_overflow(power, uint64_t(10), &power))
            return true;
    return value <= power;
}

/// `pattern` holds the value's bytes as they are, `magnitude` the number without its sign.
void FormatInteger(string& text, string_ref spec, bool isNegative, uint64_t magnitude, uint64_t pattern,
                   int generalPrecision)
{
    const char form = spec.empty() ? '\0' : spec[0];
    // Hexadecimal comes before the sign is written, because it shows the bits: an int16_t of -1
    // gives "FFFF" for "X", not "-0001".
    switch (form)
    {
    case 'P':
    case 'p':
        return AppendHex(text, 16, form == 'P', pattern);
    case 'X':
    case 'x':
        return AppendHex(text, ParseFormatPrecision(spec, 0), form == 'X', pattern);
    }

    if (isNegative)
        text.push_back('-');
    switch (form)
    {
    case '\0':
        return AppendDecimal(text, 0, magnitude);
    case 'D':
    case 'd':
        return AppendDecimal(text, ParseFormatPrecision(spec, 0), magnitude);
    case 'E':
    case 'e':
        return AppendExponential(text, ParseFormatPrecision(spec, 6), 3, form == 'E', magnitude);
    case 'F':
    case 'f':
        return AppendFixed(text, ParseFormatPrecision(spec, 2), magnitude);
    }
    // 12345 with "G3" is above 1000 and gives "1.235E+04"; with "G5" it stays "12345".
    const int precision = ParseFormatPrecision(spec, generalPrecision);
    if (IsAtMostPowerOfTen(magnitude, precision))
        AppendDecimal(text, 0, magnitude);
    else
        AppendExponential(text, precision, 2, form == 'G', magnitude);
}

template <class T>
void FormatIntegerSlot(string& text, string_ref spec, const void* slot, int generalPrecision)
{
    const T value = *static_cast<const T*>(slot);
    // Going through the unsigned type of the same width stops the sign from filling the upper
    // bytes of the pattern.
    const uint64_t pattern = static_cast<std::make_unsigned_t<T>>(value);
    const bool isNegative = value < T(0);
    // Negating as unsigned is defined even for the lowest value: -2147483648 gives the magnitude
    // 2147483648.
    FormatInteger(text, spec, isNegative, isNegative ? -static_cast<uint64_t>(value) : pattern, pattern,
                  generalPrecision);
}

using double_conversion::DoubleToStringConverter;
using double_conversion::StringBuilder;

/// Newer versions of the converter would write more.
constexpr int kMaximumDecimals = 60;

template <char ExponentCharacter>
const DoubleToStringConverter& Converter()
{
    // The last four numbers steer only the converter's shortest and precision modes, which aren't
    // used here.
    static const DoubleToStringConverter converter(DoubleToStringConverter::EMIT_POSITIVE_EXPONENT_SIGN, "Infinity",
                                                   "NaN", ExponentCharacter, -9, 9, 0, 0);
    return converter;
}

void AppendFloatExponential(string& text, int precision, int exponentWidth, bool upperCase, double value)
{
    const size_t start = text.size();
    char buffer[1024];
    StringBuilder builder(buffer, sizeof(buffer));
    const DoubleToStringConverter& converter = upperCase ? Converter<'E'>() : Converter<'e'>();
    if (!converter.ToExponential(value, std::max(precision, 0), &builder))
        return;
    text += builder.Finalize();
    // The converter writes "E+4", which becomes "E+004" at width 3. Searching from `start` passes
    // over any plus sign in earlier text; "Infinity" and "NaN" have none and stay as they are.
    const size_t plus = text.find('+', start);
    if (plus != string::npos)
        PadWithZeros(text, plus + 1, exponentWidth);
}

void AppendFloatFixed(string& text, int decimals, double value)
{
    // Beyond the limit nothing is appended; the number isn't cut down to 60.
    if (decimals > kMaximumDecimals)
        return;
    char buffer[1024];
    StringBuilder builder(buffer, sizeof(buffer));
    if (Converter<'e'>().ToFixed(value, std::max(decimals, 0), &builder))
        text += builder.Finalize();
}

// "1.500000" becomes "1.5" and "2.000000" becomes "2", without the point. Text with no point is
// left alone, so the zeros of "100" stay.
void RemoveTrailingZeros(string& text, size_t start)
{
    const size_t point = text.find('.', start);
    if (point == string::npos)
        return;
    const size_t last = text.find_last_not_of("0");
    text.resize(last == point ? point : last + 1);
}
} // namespace

template <>
void FormatValue<int16_t>(string& destination, string_ref spec, const void* slot)
{
    // 5 is the digit count of the widest 16-bit value, so without a precision the general form
    // stays decimal. The 10 and 20 of the wider types do the same.
    FormatIntegerSlot<int16_t>(destination, spec, slot, 5);
}

template <>
void FormatValue<uint16_t>(string& destination, string_ref spec, const void* slot)
{
    FormatIntegerSlot<uint16_t>(destination, spec, slot, 5);
}

template <>
void FormatValue<int32_t>(string& destination, string_ref spec, const void* slot)
{
    FormatIntegerSlot<int32_t>(destination, spec, slot, 10);
}

template <>
void FormatValue<uint32_t>(string& destination, string_ref spec, const void* slot)
{
    FormatIntegerSlot<uint32_t>(destination, spec, slot, 10);
}

template <>
void FormatValue<unsigned long>(string& destination, string_ref spec, const void* slot)
{
    FormatIntegerSlot<unsigned long>(destination, spec, slot, 20);
}

template <>
void FormatValue<unsigned long long>(string& destination, string_ref spec, const void* slot)
{
    FormatIntegerSlot<unsigned long long>(destination, spec, slot, 20);
}

template <>
void FormatValue<float>(string& destination, string_ref spec, const void* slot)
{
    const double value = *static_cast<const float*>(slot);
    const char form = spec.empty() ? '\0' : spec[0];
    if (form == 'E' || form == 'e')
        return AppendFloatExponential(destination, ParseFormatPrecision(spec, 6), 3, form == 'E', value);
    if (form == 'F' || form == 'f')
        return AppendFloatFixed(destination, ParseFormatPrecision(spec, 2), value);

    const int precision = ParseFormatPrecision(spec, 7);
    // NaN fails this comparison and takes the fixed path, where it has no point to trim.
    if (value > std::pow(10.0, precision))
        return AppendFloatExponential(destination, precision, 2, form == 'G', value);
    const size_t start = destination.size();
    // One digit of the precision is counted before the point: the default 7 gives six decimals, so
    // 0.5 is written as "0.500000" and then trimmed.
    AppendFloatFixed(destination, precision - 1, value);
    RemoveTrailingZeros(destination, start);
}

template <>
void FormatValue<bool>(string& destination, string_ref, const void* slot)
{
    // Reads the slot as a byte, so any value but 0 counts as true.
    destination += *static_cast<const uint8_t*>(slot) ? "True" : "False";
}

template <>
void FormatValue<const char*>(string& destination, string_ref, const void* slot)
{
    destination += *static_cast<const char* const*>(slot);
}

template <>
void FormatValue<string>(string& destination, string_ref, const void* slot)
{
    destination += **static_cast<const string* const*>(slot);
}

template <>
void FormatValue<string_ref>(string& destination, string_ref, const void* slot)
{
    destination += **static_cast<const string_ref* const*>(slot);
}
} // namespace core
