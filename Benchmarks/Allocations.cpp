/*
 * Times pairs of allocation and release for several allocators. Small wrapper types give each one
 * the same static Allocate and Free, so the benchmark templates run the same loop over any of
 * them. One benchmark replaces random blocks in a table, the other frees a block as soon as it has
 * it. Both also run on several threads at once; the table and its random numbers are local to a
 * thread, while the scripting heap is one object for all.
 */
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/Mono/ScriptingHeap.h"
#include "Runtime/Threads/Thread.h"

#include <array>
#include <benchmark/benchmark.h>
#include <cstdlib>
#include <dlfcn.h>

// The label is part of the type, so a block is always freed under the label it was allocated with.
template <MemLabelId label>
struct Engine
{
    static void* Allocate(size_t size) { return AllocateWithLabel(size, 16, label); }
    static void Free(void* block) { FreeWithLabel(block, label); }
};
/// What the scripting runtime gets for itself.
struct ScriptingAllocator
{
    static inline ScriptingHeap& s_Heap = *new ScriptingHeap;
    static void* Allocate(size_t size) { return s_Heap.Allocate(size, 16); }
    static void Free(void* block) { s_Heap.Free(block); }
};
struct Glibc
{
    static void* Allocate(size_t size) { return malloc(size); }
    static void Free(void* block) { free(block); }
};

/// Opened by hand: linked, it would take the place of malloc.
struct Mimalloc
{
    // Must stay above the two pointers: static members are initialized in the order of their
    // definition, and both look their symbol up in this handle.
    static inline void* const s_Library = dlopen("libmimalloc.so", RTLD_NOW | RTLD_LOCAL);
    static inline const auto Allocate = reinterpret_cast<void* (*)(size_t)>(dlsym(s_Library, "mi_malloc"));
    static inline const auto Free = reinterpret_cast<void (*)(void*)>(dlsym(s_Library, "mi_free"));
};

/// Blocks of 16 to 512 bytes, of which a thousand live at any time.
template <class Allocator>
static void AllocateAndFree(benchmark::State& state)
{
    // Starts as nulls, so Free has to accept null until a slot has been filled.
    std::array<void*, 1000> blocks = {};
    uint32_t random = 1;
    for (auto _ : state)
    {
        // Wraps at 32 bits. The low bits of such a sequence repeat after few steps, hence the
        // shifts below.
        random = random * 1664525 + 1013904223;
        void*& block = blocks[random >> 8 & 511];
        Allocator::Free(block);
        // Five bits choose the size: 0 gives 16 bytes, 31 gives 512. The first random number,
        // 1015568748, has 8 there, which makes 144.
        block = Allocator::Allocate(16 + (random >> 20 & 31) * 16);
    }
    for (void* block : blocks)
        Allocator::Free(block);
}
BENCHMARK_TEMPLATE(AllocateAndFree, Engine<kMemDefault>)->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK_TEMPLATE(AllocateAndFree, ScriptingAllocator)->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK_TEMPLATE(AllocateAndFree, Glibc)->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK_TEMPLATE(AllocateAndFree, Mimalloc)->Threads(1)->Threads(8)->UseRealTime();

/// What most code does: a block for a moment, and another one of its size soon after.
template <class Allocator>
static void AllocateForAMoment(benchmark::State& state)
{
    // The library runs one of the threads on the main thread; the others need their own temporary
    // memory before the loop and give it back after it, both outside the measured time.
    if (!CurrentThread::IsMainThread())
        GetMemoryManager().ThreadInitialize(Thread::kDefaultTempAllocatorSize, "Benchmark");
    for (auto _ : state)
    {
        void* block = Allocator::Allocate(state.range(0));
        // Without this the compiler may drop a malloc whose block is freed unused.
        benchmark::DoNotOptimize(block);
        Allocator::Free(block);
    }
    if (!CurrentThread::IsMainThread())
        GetMemoryManager().ThreadCleanup();
}
static void AddSizes(benchmark::internal::Benchmark* benchmark)
{
    benchmark->Arg(16)->Arg(64)->Arg(500)->Arg(5000)->Threads(1)->Threads(4)->UseRealTime();
}
BENCHMARK_TEMPLATE(AllocateForAMoment, Engine<kMemDefault>)->Apply(AddSizes);
BENCHMARK_TEMPLATE(AllocateForAMoment, Engine<kMemTempAlloc>)->Apply(AddSizes);
BENCHMARK_TEMPLATE(AllocateForAMoment, Engine<kMemTempJobAlloc>)->Apply(AddSizes);
BENCHMARK_TEMPLATE(AllocateForAMoment, Glibc)->Apply(AddSizes);
BENCHMARK_TEMPLATE(AllocateForAMoment, Mimalloc)->Apply(AddSizes);
