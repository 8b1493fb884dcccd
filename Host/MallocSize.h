#pragma once

#include <cstddef>

namespace Host
{
/// How much of a block from malloc may be used: at least what was asked for.
size_t GetMallocSize(void* block);
} // namespace Host
