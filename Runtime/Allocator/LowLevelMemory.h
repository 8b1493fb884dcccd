#pragma once

#include <cstdint>

// Memory from the C library, for what the memory code itself needs: its indexes, its control records, its reports. Any
// thread may call these. The sizes given back must be those taken, so that the count of bytes comes out even.

/// Returns null when the system has no more.
void* LowLevelAllocate(uint64_t size, uint64_t alignment = 16);

/// The memory is zeroed. Logs an error and returns null when the product overflows.
void* LowLevelCallocate(uint64_t count, uint64_t elementSize);

/// The memory is aligned to 16. On failure the old block stays valid and null is returned.
void* LowLevelReallocate(void* pointer, uint64_t newSize, uint64_t oldSize);

void LowLevelFree(void* pointer, uint64_t size);

uint64_t GetSystemPageSize();

/// How many bytes were taken and not given back.
uint64_t GetLowLevelAllocatedBytes();
