#pragma once

#include <cstddef>

namespace Host
{
/// Says that all of this memory will be used. The machine then hands it out in large pages, where it has them: one
/// costs hardly more than a small one, and it takes 512 of those to fill it.
void PreferLargePages(void* memory, size_t size);
} // namespace Host
