/*
 * Serves small blocks from 16 KiB TLSF pools and large or widely aligned ones straight from the
 * engine's allocator. Nothing hands back a block's kind: its address, rounded down to the pool
 * size, is looked up in m_Pools, and when it isn't there, a header before the block describes it.
 * m_Mutex guards the TLSF control and the pool set. The runtime gets here through tables of
 * callbacks, which the install and uninstall functions switch.
 */
#include "Runtime/Mono/ScriptingHeap.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Allocator/Tlsf.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/TrenoxFunctions.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace
{
constexpr MemLabelId kLabel = kMemScriptingNativeRuntime;
constexpr size_t kPoolSize = 16 * 1024; // and alignment, so that a block's address tells its pool
constexpr size_t kLargestInPool = 4096;
constexpr size_t kSmallestAlignment = 16;

// Clears the low 14 bits: 0x12345678 becomes 0x12344000. For a large block the result is merely an
// address that isn't in m_Pools.
uintptr_t GetPool(void* block)
{
    return reinterpret_cast<uintptr_t>(block) & ~(kPoolSize - 1);
}

/// Lies before a block that has no place in a pool.
struct LargeBlockHeader
{
    size_t size;
    void* memory;
};
static_assert(sizeof(LargeBlockHeader) == kSmallestAlignment);

LargeBlockHeader& GetHeader(void* block)
{
    return static_cast<LargeBlockHeader*>(block)[-1];
}

// Asks for one alignment step more, at least 16 bytes, which keeps the block aligned and makes
// room for the header: 5000 bytes at alignment 16 take 5016, and the block starts 16 bytes in.
void* AllocateLarge(size_t size, size_t alignment)
{
    // A sum that wraps around counts as exhausted memory.
    char* memory =
        size + alignment > size ? static_cast<char*>(AllocateWithLabel(size + alignment, alignment, kLabel)) : nullptr;
    if (!memory)
        return nullptr;
    GetHeader(memory + alignment) = {size, memory};
    return memory + alignment;
}
} // namespace

ScriptingHeap::ScriptingHeap()
    : m_Control(tlsf_create(AllocateWithLabel(kTlsfControlSize, kSmallestAlignment, kLabel))), m_Pools(kLabel)
{
}

ScriptingHeap::~ScriptingHeap()
{
    for (const uintptr_t pool : m_Pools)
        FreeWithLabel(reinterpret_cast<void*>(pool), kLabel);
    FreeWithLabel(m_Control, kLabel);
}

void* ScriptingHeap::Allocate(size_t size, size_t alignment)
{
    // Size 0 still gets a block, so null can only mean failure.
    size = std::max<size_t>(size, 1);
    alignment = std::max(alignment, kSmallestAlignment);
    if (size > kLargestInPool || alignment > kLargestInPool)
        return AllocateLarge(size, alignment);
    Mutex::AutoLock lock(m_Mutex);
    void* block = tlsf_memalign(m_Control, alignment, size);
    // A pool is added only after a failed try, and the second try follows only if that worked.
    return block || !AddPool() ? block : tlsf_memalign(m_Control, alignment, size);
}

void* ScriptingHeap::Reallocate(void* block, size_t size, size_t alignment)
{
    if (!block)
        return Allocate(size, alignment);
    if (size == 0)
    {
        Free(block);
        return nullptr;
    }
    // Allocate and Free lock m_Mutex again further down, so it has to be recursive.
    Mutex::AutoLock lock(m_Mutex);
    const bool isInPool = m_Pools.contains(GetPool(block));
    // A pool block that can't be resized in place or outgrows the limit is moved. Large blocks
    // always move.
    if (isInPool && size <= kLargestInPool &&
        tlsf_resize(m_Control, block, std::max(alignment, kSmallestAlignment), size))
        return block;
    const size_t oldSize = isInPool ? tlsf_block_size(block) : GetHeader(block).size;
    void* moved = Allocate(size, alignment);
    if (moved)
    {
        memcpy(moved, block, std::min(size, oldSize));
        Free(block);
    }
    return moved;
}

void ScriptingHeap::Free(void* block)
{
    if (!block)
        return;
    Mutex::AutoLock lock(m_Mutex);
    if (!m_Pools.contains(GetPool(block)))
        return FreeWithLabel(GetHeader(block).memory, kLabel);
    tlsf_free(m_Control, block);
    ReleasePoolIfFree(block);
}

size_t ScriptingHeap::GetReservedMemory()
{
    Mutex::AutoLock lock(m_Mutex);
    return m_Pools.size() * kPoolSize;
}

bool ScriptingHeap::AddPool()
{
    void* pool = AllocateWithLabel(kPoolSize, kPoolSize, kLabel);
    if (!pool)
        return false;
    tlsf_add_pool(m_Control, pool, kPoolSize);
    m_Pools.insert(GetPool(pool));
    return true;
}

/// The last pool stays: a single block that comes and goes would take it along each time.
void ScriptingHeap::ReleasePoolIfFree(void* block)
{
    // The block is already freed; only its address is used.
    const uintptr_t pool = GetPool(block);
    void* memory = reinterpret_cast<void*>(pool);
    if (m_Pools.size() == 1 || !tlsf_is_pool_free(memory))
        return;
    // TLSF has to let go of the pool before its memory is returned.
    tlsf_remove_pool(m_Control, memory);
    m_Pools.erase(pool);
    FreeWithLabel(memory, kLabel);
}

namespace
{
ScriptingHeap* s_Heap;

void* AllocateZeroed(size_t count, size_t size)
{
    // An overflowing product gives null rather than a block that is too small.
    size_t total;
    void* block = __builtin_mul_overflow(count, size, &total) ? nullptr : s_Heap->Allocate(total, kSmallestAlignment);
    return block ? memset(block, 0, total) : nullptr;
}

// Plain and aligned frees share one path, as the heap finds out the kind of a block by itself.
TrenoxMemoryCallbacks s_MemoryCallbacks = {
    [](size_t size) { return s_Heap->Allocate(size, kSmallestAlignment); },
    [](size_t size, size_t alignment) { return s_Heap->Allocate(size, alignment); },
    [](void* block) { s_Heap->Free(block); },
    [](void* block) { s_Heap->Free(block); },
    &AllocateZeroed,
    [](void* block, size_t size) { return s_Heap->Reallocate(block, size, kSmallestAlignment); },
    [](void* block, size_t size, size_t alignment) { return s_Heap->Reallocate(block, size, alignment); },
};

void* Refuse(const char* call, size_t size)
{
    LogMessage("TRENOX %s called with %d bytes after allocator was destroyed", call, int(size));
    return nullptr;
}

void RefuseToFree(void*)
{
    LogMessage("TRENOX Free after allocator was destroyed");
}

TrenoxMemoryCallbacks s_LateMemoryCallbacks = {
    [](size_t size) { return Refuse("Alloc", size); },
    [](size_t size, size_t) { return Refuse("AlignedAlloc", size); },
    &RefuseToFree,
    &RefuseToFree,
    [](size_t count, size_t size) { return Refuse("Calloc", count * size); },
    [](void*, size_t size) { return Refuse("Realloc", size); },
    [](void*, size_t size, size_t) { return Refuse("AlignedRealloc", size); },
};
} // namespace

// An existing heap is kept, so that blocks handed out before stay valid.
void InstallScriptingMemoryCallbacks()
{
    if (!s_Heap) // tests start the runtime again
        s_Heap = NewWithLabel<ScriptingHeap>(kLabel);
    trenox_set_memory_callbacks(&s_MemoryCallbacks);
}

void UninstallScriptingMemoryCallbacks()
{
    // Switched before the heap goes, since the first table uses s_Heap without checking it.
    trenox_set_memory_callbacks(&s_LateMemoryCallbacks);
    DeleteWithLabel(std::exchange(s_Heap, nullptr), kLabel);
}
