#pragma once

#include <cstddef>

namespace Host
{
/// Says that all of this memory will be used. The machine then hands it out in large pages, where it has them: one
/// costs hardly more than a small one, and it takes 512 of those to fill it.
void PreferLargePages(void* memory, size_t size);

/// Has the machine hand out now what it otherwise would at the first use, page by page. What is there stays as it is,
/// and others may use it meanwhile. Nothing happens to memory that is gone.
void HandOutPages(void* memory, size_t size);
} // namespace Host
