#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Mono/ScriptingHeap.h"

#include <array>
#include <benchmark/benchmark.h>
#include <cstdlib>
#include <dlfcn.h>

struct EngineAllocator
{
    static void* Allocate(size_t size) { return AllocateWithLabel(size, 16, kMemDefault); }
    static void Free(void* block) { FreeWithLabel(block, kMemDefault); }
};
/// What the scripting runtime gets for itself.
struct ScriptingAllocator
{
    static inline ScriptingHeap& s_Heap = *new ScriptingHeap;
    static void* Allocate(size_t size) { return s_Heap.Allocate(size, 16); }
    static void Free(void* block) { s_Heap.Free(block); }
};
struct SystemAllocator
{
    static void* Allocate(size_t size) { return malloc(size); }
    static void Free(void* block) { free(block); }
};

/// Opened by hand: linked, it would take the place of malloc.
struct Mimalloc
{
    static inline void* const s_Library = dlopen("libmimalloc.so", RTLD_NOW | RTLD_LOCAL);
    static inline const auto Allocate = reinterpret_cast<void* (*)(size_t)>(dlsym(s_Library, "mi_malloc"));
    static inline const auto Free = reinterpret_cast<void (*)(void*)>(dlsym(s_Library, "mi_free"));
};

/// Blocks of 16 to 512 bytes, of which a thousand live at any time.
template <class Allocator>
static void AllocateAndFree(benchmark::State& state)
{
    std::array<void*, 1000> blocks = {};
    uint32_t random = 1;
    for (auto _ : state)
    {
        random = random * 1664525 + 1013904223;
        void*& block = blocks[random >> 8 & 511];
        Allocator::Free(block);
        block = Allocator::Allocate(16 + (random >> 20 & 31) * 16);
    }
    for (void* block : blocks)
        Allocator::Free(block);
}
BENCHMARK_TEMPLATE(AllocateAndFree, EngineAllocator)->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK_TEMPLATE(AllocateAndFree, ScriptingAllocator)->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK_TEMPLATE(AllocateAndFree, SystemAllocator)->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK_TEMPLATE(AllocateAndFree, Mimalloc)->Threads(1)->Threads(8)->UseRealTime();
