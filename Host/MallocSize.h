#pragma once

#include <cstddef>

namespace Host
{
/// The usable size of a block from malloc: at least what was asked for.
size_t GetMallocSize(void* block);
} // namespace Host
