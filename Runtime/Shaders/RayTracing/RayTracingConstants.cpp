/*
 * Copies numbers, vectors and matrices word by word into a constant buffer, converting each 32-bit
 * word to the parameter's type. WriteRayTracingParam first limits the count, then asks CountWords
 * how many words to write, and cuts that to the room left in the buffer.
 */
#include "Runtime/Shaders/RayTracing/RayTracingConstants.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace
{
constexpr uint32_t kVectorWords = 4, kMatrixWords = 16;

/// Towards zero. What has no place in the integer becomes the nearest one that has.
template <class T>
T Truncate(double value)
{
    // These powers of two are exact as a double, while the largest int64_t isn't. As an int32_t,
    // 3e9 becomes 2147483647.
    constexpr double kPastMost = std::is_same_v<T, int64_t> ? 0x1p63 : 0x1p31;
    if (std::isnan(value))
        return 0;
    return value >= kPastMost   ? std::numeric_limits<T>::max()
           : value < -kPastMost ? std::numeric_limits<T>::min()
                                : T(value);
}

uint32_t ConvertWord(uint32_t word, bool isInteger, RayTracingShaderParam::DataType to)
{
    const float value = std::bit_cast<float>(word);
    switch (to)
    {
    case RayTracingShaderParam::kFloat:
        return isInteger ? std::bit_cast<uint32_t>(float(int32_t(word))) : word;
    case RayTracingShaderParam::kInt:
    case RayTracingShaderParam::kShort:
        return isInteger ? word : uint32_t(Truncate<int32_t>(value));
    case RayTracingShaderParam::kBool:
        // Truncated first, so 0.5 counts as false and 1.5 as true.
        return isInteger ? word != 0 : Truncate<int32_t>(value) != 0;
    case RayTracingShaderParam::kUInt:
        // Goes through 64 bits so that 3e9 survives; -1 becomes 4294967295.
        return isInteger ? word : uint32_t(Truncate<int64_t>(value));
    default:
        return 0;
    }
}

bool IsKnown(RayTracingShaderParam::DataType type)
{
    return type == RayTracingShaderParam::kFloat || type == RayTracingShaderParam::kInt ||
           type == RayTracingShaderParam::kBool || type == RayTracingShaderParam::kShort ||
           type == RayTracingShaderParam::kUInt;
}

/// Vectors begin every 16 bytes, also when they are shorter.
uint32_t CountWords(const RayTracingShaderParam& param, ComputeValue::Type type, uint32_t count)
{
    switch (type)
    {
    case ComputeValue::kVector:
        // Three vectors with 3 columns take 2 * 4 + 3 = 11 words, so whatever is packed behind the
        // last one is left alone.
        return (count - 1) * kVectorWords + std::min<uint32_t>(param.colCount, kVectorWords);
    case ComputeValue::kMatrix:
        return param.dataType == RayTracingShaderParam::kFloat && param.rowCount == 4 && param.colCount == 4
                   ? count * kMatrixWords
                   : 0;
    default:
        // The size of the parameter counts here, not the elements given, so that the rest can be
        // filled with 0.
        return IsKnown(param.dataType) ? param.dataSize / uint32_t(sizeof(uint32_t)) : 0;
    }
}
} // namespace

void WriteRayTracingParam(const RayTracingShaderParam& param, ComputeValue::Type type, std::span<const uint32_t> words,
                          uint32_t count, std::span<uint8_t> buffer)
{
    if (param.offset > buffer.size())
        return;
    const std::span<uint8_t> out = buffer.subspan(param.offset);
    // An arraySize of 0 still means one element, and CountWords needs at least 1, as it subtracts
    // 1 from the count.
    count = std::max(std::min(param.arraySize, count), 1u);
    const size_t wordCount = std::min<size_t>(CountWords(param, type, count), out.size() / sizeof(uint32_t));
    for (size_t i = 0; i < wordCount; ++i)
    {
        const uint32_t word = ConvertWord(i < words.size() ? words[i] : 0, type == ComputeValue::kInt, param.dataType);
        memcpy(&out[i * sizeof(word)], &word, sizeof(word));
    }
}
