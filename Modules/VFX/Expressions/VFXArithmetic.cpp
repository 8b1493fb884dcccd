/*
 * Evaluates arithmetic on value slots made of 32-bit words, where the type decides how the bits
 * are read. Tables of functions, one per number type, are indexed by the distance of an operation
 * from the first of its group, and the chosen function runs on each component. Because of that the
 * tables must follow the order of the operations exactly. Integer cases that C++ leaves undefined,
 * such as division by zero or overflow, get defined results here.
 */
#include "Modules/VFX/Expressions/VFXArithmetic.h"

#include "Runtime/Logging/LogEntry.h"

#include <bit>
#include <cmath>
#include <iterator>

namespace
{
template <class T>
using UnaryFunction = T (*)(T);
template <class T>
using BinaryFunction = T (*)(T, T);

// In the order of the operations

constexpr UnaryFunction<float> kFloatFunctions[] = {
    [](float x) { return std::sin(x); },
    [](float x) { return std::cos(x); },
    [](float x) { return std::tan(x); },
    [](float x) { return std::asin(x); },
    [](float x) { return std::acos(x); },
    [](float x) { return std::atan(x); },
    [](float x) { return std::abs(x); },
    [](float x) { return float(x > 0) - float(x < 0); },
    [](float x) { return x < 0   ? 0
                         : x > 1 ? 1
                                 : x; },
    [](float x) { return std::ceil(x); },
    [](float x) { return std::nearbyint(x); },
    [](float x) { return x - std::floor(x); },
    [](float x) { return std::floor(x); },
    [](float x) { return std::log2(x); },
};
// This catches a missing or surplus entry, but not two entries in the wrong order.
static_assert(std::size(kFloatFunctions) == kVFXBinaryLog - kVFXSine + 1);

// With NaN both comparisons are false, so minimum and maximum return the first operand: NaN and 1
// give NaN, but 1 and NaN give 1.
constexpr BinaryFunction<float> kFloatOperators[] = {
    [](float a, float b) { return a * b; },          [](float a, float b) { return a / b; },
    [](float a, float b) { return a + b; },          [](float a, float b) { return a - b; },
    [](float a, float b) { return b < a ? b : a; },  [](float a, float b) { return b > a ? b : a; },
    [](float a, float b) { return std::pow(a, b); }, [](float a, float b) { return std::atan2(a, b); },
};
static_assert(std::size(kFloatOperators) == kVFXArcTangent2 - kVFXProduct + 1);

// Division by zero gives the limit on the side of the dividend's sign; 0 / 0 counts as positive
// and gives INT32_MAX.
int32_t DivideInts(int32_t a, int32_t b)
{
    if (b == 0)
        return a < 0 ? INT32_MIN : INT32_MAX;
    // INT32_MIN / -1 is 2147483648, which doesn't fit into 32 bits. Dividing in 64 bits avoids the
    // overflow, and the cast wraps the result to INT32_MIN.
    return int32_t(int64_t(a) / b);
}

// Integers wrap around.
constexpr BinaryFunction<int32_t> kIntOperators[] = {
    [](int32_t a, int32_t b) { return int32_t(uint32_t(a) * uint32_t(b)); },
    &DivideInts,
    [](int32_t a, int32_t b) { return int32_t(uint32_t(a) + uint32_t(b)); },
    [](int32_t a, int32_t b) { return int32_t(uint32_t(a) - uint32_t(b)); },
    [](int32_t a, int32_t b) { return b < a ? b : a; },
    [](int32_t a, int32_t b) { return b > a ? b : a; },
};
constexpr BinaryFunction<uint32_t> kUintOperators[] = {
    [](uint32_t a, uint32_t b) { return a * b; },
    [](uint32_t a, uint32_t b) { return b == 0 ? UINT32_MAX : a / b; },
    [](uint32_t a, uint32_t b) { return a + b; },
    [](uint32_t a, uint32_t b) { return a - b; },
    [](uint32_t a, uint32_t b) { return b < a ? b : a; },
    [](uint32_t a, uint32_t b) { return b > a ? b : a; },
};

template <class T, size_t kCount>
void Apply(const BinaryFunction<T> (&functions)[kCount], uint32_t function, const uint32_t* first,
           const uint32_t* second, uint32_t* result, uint32_t count)
{
    // The integer tables end after the maximum, so power and two-argument arctangent find no entry
    // and leave the result as it was. An operation below the first one has wrapped to a huge
    // number and is dropped too.
    if (function < kCount)
        for (uint32_t i = 0; i < count; ++i)
            result[i] =
                std::bit_cast<uint32_t>(functions[function](std::bit_cast<T>(first[i]), std::bit_cast<T>(second[i])));
}

// If a float operand is NaN, only != holds. An unknown comparison is logged and counts as false.
template <class T>
bool Compare(int32_t comparison, T a, T b)
{
    switch (comparison)
    {
    case 0:
        return a == b;
    case 1:
        return a != b;
    case 2:
        return a < b;
    case 3:
        return a <= b;
    case 4:
        return a > b;
    case 5:
        return a >= b;
    default:
        LogError("Invalid operation type: %d", comparison);
        return false;
    }
}
} // namespace

void EvaluateUnaryOperation(int32_t op, uint32_t type, const uint32_t* operand, uint32_t* result)
{
    if (type == kVFXValueUint32)
        return;
    if (type == kVFXValueInt32)
    {
        const auto value = int32_t(*operand);
        // The negation is done on the unsigned word, so INT32_MIN stays 0x80000000 instead of
        // overflowing.
        if (op == kVFXAbsolute)
            *result = value < 0 ? 0 - *operand : *operand;
        else if (op == kVFXSignum)
            *result = uint32_t((value > 0) - (value < 0));
        return;
    }
    // Types other than the two integers are read as floats. The index isn't checked here, so the
    // caller must pass an operation within the table's range.
    const UnaryFunction<float> function = kFloatFunctions[op - kVFXSine];
    const uint32_t count = GetVFXValueTypeSize(type);
    for (uint32_t i = 0; i < count; ++i)
        result[i] = std::bit_cast<uint32_t>(function(std::bit_cast<float>(operand[i])));
}

void EvaluateBinaryOperation(int32_t op, uint32_t type, const uint32_t* first, const uint32_t* second, uint32_t* result)
{
    const uint32_t function = uint32_t(op - kVFXProduct), count = GetVFXValueTypeSize(type);
    if (type == kVFXValueInt32)
        Apply(kIntOperators, function, first, second, result, count);
    else if (type == kVFXValueUint32)
        Apply(kUintOperators, function, first, second, result, count);
    else
        Apply(kFloatOperators, function, first, second, result, count);
}

bool CompareVFXValues(int32_t comparison, uint32_t type, uint32_t first, uint32_t second)
{
    // A type of -1 is also compared as a float. Types without a case give false and log nothing.
    constexpr uint32_t kUntypedFloat = uint32_t(-1);
    switch (type)
    {
    case kVFXValueInt32:
        return Compare(comparison, int32_t(first), int32_t(second));
    case kVFXValueUint32:
        return Compare(comparison, first, second);
    case kVFXValueFloat:
    case kUntypedFloat:
        return Compare(comparison, std::bit_cast<float>(first), std::bit_cast<float>(second));
    default:
        return false;
    }
}
