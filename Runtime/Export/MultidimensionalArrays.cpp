/*
 * Builds a managed array with one rank for each length: {2, 3} gives rank 2 and room for six
 * elements.
 */
#include "Runtime/Export/MultidimensionalArrays.h"

#include <algorithm>

ScriptingArrayPtr CreateMultidimensionalArray(ScriptingClassPtr elementClass, std::span<const size_t> lengths)
{
    constexpr size_t kMostRanks = 3;
    uintptr_t each[kMostRanks] = {};
    std::ranges::copy(lengths.first(std::min(lengths.size(), kMostRanks)), each);
    return trenox_array_new_full(scripting_array_class_get(elementClass, uint32_t(lengths.size())), each, nullptr);
}
