/*
 * Passes advice about memory to the kernel, and ignores whether it was taken.
 */
#include "Host/LargePages.h"

#include <sys/mman.h>

void Host::PreferLargePages(void* memory, size_t size)
{
    madvise(memory, size, MADV_HUGEPAGE);
}

void Host::HandOutPages(void* memory, size_t size)
{
    madvise(memory, size, MADV_POPULATE_WRITE);
}
