#pragma once

#include "Runtime/Core/DynamicArray.h"

/// Brings stored objects into the order in which they are loaded best: scripts first, since others cannot be read
/// without them, then as they lie in their files. With `scriptsOnly`, the others are dropped. Any thread may call it.
void SortInstanceIDsForLoading(dynamic_array<int32_t>& instanceIDs, bool scriptsOnly);
