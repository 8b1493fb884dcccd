#pragma once

#include <cstddef>

namespace Host
{
/// Announces that all of this memory will be used. The machine then prefers large pages where it has them: one costs
/// hardly more than a small one, and holds as much as 512 of those.
void PreferLargePages(void* memory, size_t size);

/// Has the machine provide the memory now, which it otherwise does page by page at the first use. The content stays as
/// it is, and other threads may use it meanwhile. Memory that is no longer mapped is left alone.
void HandOutPages(void* memory, size_t size);
} // namespace Host
