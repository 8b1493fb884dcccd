/*
 * Asks the C library's allocator, which may round requests up.
 */
#include "Host/MallocSize.h"

#include <malloc.h>

size_t Host::GetMallocSize(void* block)
{
    return malloc_usable_size(block);
}
