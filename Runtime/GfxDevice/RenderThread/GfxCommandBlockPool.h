#pragma once

class ThreadedBlockAllocatingBuffer;

// The memory in which graphics jobs record their commands. Job threads take blocks and the render thread gives them
// back, without a lock.

void BindCommandBlockPool(ThreadedBlockAllocatingBuffer& buffer);

/// Frees what no queue uses. No other thread may use the pool meanwhile.
void ReleaseFreeCommandBlocks();
