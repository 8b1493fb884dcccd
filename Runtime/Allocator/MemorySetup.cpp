// The allocators, and the labels that they serve.

#include "Runtime/Allocator/BucketAllocator.h"
#include "Runtime/Allocator/DebugAllocator.h"
#include "Runtime/Allocator/DualThreadAllocator.h"
#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/Allocator/PrepareMemory.h"
#include "Runtime/Allocator/SystemAllocator.h"
#include "Runtime/Allocator/TLSAllocator.h"
#include "Runtime/Allocator/ThreadCache.h"
#include "Runtime/Allocator/ThreadsafeLinearAllocator.h"
#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"

#include <cstdlib>

namespace
{
using Bytes = BootConfigParameter<uint64_t>;
using Count = BootConfigParameter<uint32_t>;

constexpr uint64_t kKiB = 1024, kMiB = 1024 * kKiB;

// The block sizes are read once, when LateStaticInitialize builds the allocators, so a value that
// changes later has no effect on them.
Bytes s_MainBlockSize("memorysetup-main-allocator-block-size", 16 * kMiB);
Bytes s_ThreadBlockSize("memorysetup-thread-allocator-block-size", 16 * kMiB);
Bytes s_GfxMainBlockSize("memorysetup-gfx-main-allocator-block-size", 16 * kMiB);
Bytes s_GfxThreadBlockSize("memorysetup-gfx-thread-allocator-block-size", 16 * kMiB);
// Zero is a valid setting here and for the type tree size: no allocator of that name is made then,
// and the labels keep the row of ALLOC_DEFAULT.
Bytes s_CacheBlockSize("memorysetup-cache-allocator-block-size", 4 * kMiB);
Bytes s_TypeTreeBlockSize("memorysetup-typetree-allocator-block-size", 2 * kMiB);
Count s_BucketGranularity("memorysetup-bucket-allocator-granularity", 16);
Count s_BucketCount("memorysetup-bucket-allocator-bucket-count", 8);
Count s_BucketBlockSize("memorysetup-bucket-allocator-block-size", 4 * kMiB);
Count s_BucketBlockCount("memorysetup-bucket-allocator-block-count", 1);
// Sizes the main thread's temporary memory and is also the lower limit for requests in
// SetTempAllocatorRequestedSize.
Bytes s_MainTempSize("memorysetup-temp-allocator-size-main", 4 * kMiB);
Bytes s_JobTempBlockSize("memorysetup-job-temp-allocator-block-size", 2 * kMiB);
Bytes s_BackgroundJobTempBlockSize("memorysetup-job-temp-allocator-block-size-background", 1 * kMiB);

// Files may hold these as well. They belong to threads that this player does not have yet, and to allocators of a
// profiler's own memory, of which it has none.
Bytes s_Unread[] = {
    {"memorysetup-temp-allocator-size-nav-mesh-worker", 64 * kKiB},
    {"memorysetup-temp-allocator-size-audio-worker", 64 * kKiB},
    {"memorysetup-temp-allocator-size-cloud-worker", 32 * kKiB},
    {"memorysetup-profiler-allocator-block-size", 16 * kMiB},
    {"memorysetup-profiler-editor-allocator-block-size", 1 * kMiB},
    {"memorysetup-profiler-bucket-allocator-granularity", 16},
    {"memorysetup-profiler-bucket-allocator-bucket-count", 8},
    {"memorysetup-profiler-bucket-allocator-block-size", 4 * kMiB},
    {"memorysetup-profiler-bucket-allocator-block-count", 1},
    {"memorysetup-job-temp-allocator-reduction-small-platforms", 256 * kKiB},
};

// The first call of CreateDualThreadAllocator sets it. ALLOC_DEFAULT must therefore stay the first
// one made, or PrepareMemoryForMainThread would prepare another heap.
TlsfHeapAllocator* s_MainThreadHeap; // that of most labels; null without allocators of our own

// Picks the parameters by the prefix of their keys, so a new memory setting is printed without a
// change here.
void PrintConfigurationParameters()
{
    PrintfConsole("[QuarnMemory] Configuration Parameters - Can be set up in boot.config\n");
    for (const BootConfigParameterBase* parameter = BootConfigParameterBase::GetFirst(); parameter;
         parameter = parameter->GetNext())
        if (core::string_ref(parameter->GetKey()).starts_with("memorysetup-"))
            PrintfConsole("    \"%s=%zu\"\n", parameter->GetKey(), parameter->GetNumber());
}

// Any text other than "0" and "1" gives kNoAccess.
DebugAllocator::ProtectionMode GetProtectionMode(const core::string& option)
{
    if (option == "0")
        return DebugAllocator::kUnprotected;
    return option == "1" ? DebugAllocator::kReadOnly : DebugAllocator::kNoAccess;
}

/// The allocators lie in static memory, for ever: a block that is freed late may still lead to one.
void* GetStaticMemory(size_t size, size_t alignment)
{
    // AlignUp rounds only the offset, so an object's address is aligned because the array itself
    // is. A type that needs more than 128 bytes of alignment would break this.
    alignas(128) static char s_Memory[65536];
    static size_t s_Used;
    // With 100 bytes used and an alignment of 64, the next object starts at 128. No lock guards
    // s_Used: set-up runs on one thread.
    const size_t start = AlignUp(s_Used, alignment);
    s_Used = start + size;
    if (s_Used > sizeof(s_Memory))
        abort(); // it has room for all that are made here
    return s_Memory + start;
}

template <class T, class... Arguments>
T& CreateAllocator(Arguments&&... arguments)
{
    return *new (GetStaticMemory(sizeof(T), alignof(T))) T(std::forward<Arguments>(arguments)...);
}
} // namespace

template <class T>
T& MemoryManager::List(T& allocator)
{
    // Callers must stay within kLongestList, 16; the full default set-up adds nine from this file.
    // The bucket allocator and the heaps inside a DualThreadAllocator don't go through here.
    m_Allocators[m_AllocatorCount++] = &allocator;
    return allocator;
}

// Replaces whatever row a label had, so the order of calls decides: general rows first, special
// ones after. ThreadCache is told in the same step, to keep its index equal to the one in the row.
void MemoryManager::Serve(std::initializer_list<MemLabelId> labels, const LabelRow& row)
{
    for (const MemLabelId label : labels)
    {
        m_Labels[label.identifier] = row;
        ThreadCache::SetIndexOfLabel(label, row.threadCache);
    }
}

void MemoryManager::ServeAll(const LabelRow& row)
{
    for (int32_t i = 0; i < kMemLabelCount; ++i)
        Serve({{i}}, row);
}

void MemoryManager::InitializeTempAllocator()
{
    // LateStaticInitialize calls this again, and a second pass would make the allocators twice.
    if (m_IsLateInitialized || m_TempAllocator)
        return;
    if (HasCommandLineArgument("debugallocator"))
    {
        const DebugAllocator::ProtectionMode mode = GetProtectionMode(GetCommandLineArgumentValue("debugallocator"));
        // This row covers kMemTempAlloc too, until ServeTempAlloc below gives that label to the
        // TLSAllocator.
        ServeAll({.allocator = &List(CreateAllocator<DebugAllocator>("ALLOC_DEBUG", mode))});
        // Keeps LateStaticInitialize from making the default allocators, which would take the
        // labels away from the DebugAllocator.
        m_HasSingleAllocator = true;
    }
    m_TempAllocator = &List(CreateAllocator<TLSAllocator>("ALLOC_TEMP_TLS", m_BlockAllocator));
    ServeTempAlloc();
}

void MemoryManager::ServeTempAlloc()
{
    // The fallbacks are labels, not allocators, so they lead to whatever serves those labels at
    // the time. By default, a request that fails on the main thread goes on to the four-frame job
    // allocator and from there to kMemTempOverflow.
    Serve({kMemTempAlloc}, {.allocator = m_TempAllocator,
                            .threadLabel = kMemTempJobAlloc,
                            .fallback = kMemTempJob4Frame,
                            .otherThreadFallback = kMemTempJobAsync});
}

void MemoryManager::LateStaticInitialize()
{
    if (m_IsLateInitialized)
        return;
    // Has no effect if start-up has made the temporary allocator already. It must exist before
    // ServeTempAlloc and ThreadInitialize run below.
    InitializeTempAllocator();
    if (!m_HasSingleAllocator)
        InitializeDefaultAllocators();
    m_IsLateInitialized = true;
    ThreadInitialize(s_MainTempSize.Get(), "ALLOC_TEMP_MAIN");
}

void MemoryManager::InitializeDefaultAllocators()
{
    const bool usesSystem = HasCommandLineArgument("systemallocator");
    if (usesSystem)
    {
        ServeAll({.allocator = &List(CreateAllocator<SystemAllocator>("ALLOC_DEFAULT"))});
    }
    else
    {
        // Must come before the first CreateDualThreadAllocator, which dereferences
        // m_BucketAllocator.
        m_BucketAllocator =
            &CreateAllocator<BucketAllocator>("ALLOC_BUCKET", s_BucketGranularity.Get(), s_BucketCount.Get(),
                                              s_BucketBlockSize.Get(), s_BucketBlockCount.Get(), m_BlockAllocator);
        LabelRow row =
            CreateDualThreadAllocator("ALLOC_DEFAULT", s_MainBlockSize.Get(), s_ThreadBlockSize.Get(), kMemThread);
        ServeAll(row);
        // A second cache for the same allocator, used by kMemNewDelete alone, so that
        // m_NewDeleteBytes counts just the memory of that label. The cast holds because
        // CreateDualThreadAllocator made the allocator in this row.
        row.threadCache =
            ThreadCache::AddAllocator(static_cast<DualThreadAllocator&>(*row.allocator), &m_NewDeleteBytes);
        Serve({kMemNewDelete}, row);
        // Has to happen before the next CreateDualThreadAllocator, which overwrites
        // m_NewestThreadHeap. The label goes straight to the heap, without the buckets.
        Serve({kMemThread}, {.allocator = m_NewestThreadHeap});
    }
    // ServeAll has just moved this label to the new allocator; this gives it back to the heap that
    // served it from the beginning.
    Serve({kMemBootstrap},
          {.allocator = m_BootstrapAllocator, .threadLabel = usesSystem ? kMemInvalidLabel : kMemThread});
    // Needed a second time because ServeAll has overwritten the row from InitializeTempAllocator.
    ServeTempAlloc();
    InitializeJobAllocators();
    InitializeSpecialAllocators(usesSystem);
    PrintConfigurationParameters();
}

void MemoryManager::InitializeSpecialAllocators(bool usesSystem)
{
    const auto graphicsLabels = {kMemDynamicGeometry, kMemVertexData,      kMemImmediateGeometry,
                                 kMemGeometry,        kMemBatchedGeometry, kMemTexture};
    if (usesSystem)
    {
        // kMemGfxThread is left out here and stays with the system allocator of ALLOC_DEFAULT, as
        // do the cache and type tree labels.
        Serve(graphicsLabels, {.allocator = &List(CreateAllocator<SystemAllocator>("ALLOC_GFX"))});
        return;
    }
    Serve(graphicsLabels,
          CreateDualThreadAllocator("ALLOC_GFX", s_GfxMainBlockSize.Get(), s_GfxThreadBlockSize.Get(), kMemGfxThread));
    // By now m_NewestThreadHeap is the thread heap of ALLOC_GFX, no longer that of ALLOC_DEFAULT.
    Serve({kMemGfxThread}, {.allocator = m_NewestThreadHeap});
    if (const uint64_t size = s_CacheBlockSize.Get())
        Serve({kMemTextureCache, kMemSerialization, kMemFile},
              CreateDualThreadAllocator("ALLOC_CACHEOBJECTS", size, size, kMemInvalidLabel));
    if (const uint64_t size = s_TypeTreeBlockSize.Get())
        Serve({kMemTypeTree}, CreateDualThreadAllocator("ALLOC_TYPETREE", size, size, kMemInvalidLabel));
}

/// Makes an allocator for two kinds of threads. Returns the row for the labels that it serves.
MemoryManager::LabelRow MemoryManager::CreateDualThreadAllocator(const char* name, uint64_t mainBlockSize,
                                                                 uint64_t threadBlockSize, MemLabelId threadLabel)
{
    // The names "ALLOC_GFX" and "THREAD" give "ALLOC_GFX_THREAD"; snprintf cuts what exceeds
    // kNameLength.
    const auto createHeap = [&](const char* suffix, uint64_t blockSize, TlsfHeapAllocator::Threads threads)
    {
        char heapName[AllocatorBase::kNameLength];
        snprintf(heapName, sizeof(heapName), "%s_%s", name, suffix);
        return &CreateAllocator<TlsfHeapAllocator>(blockSize, threads, m_BlockAllocator, heapName);
    };
    TlsfHeapAllocator* mainHeap = createHeap("MAIN", mainBlockSize, TlsfHeapAllocator::kOneThread);
    if (!s_MainThreadHeap)
        s_MainThreadHeap = mainHeap;
    // Holds only the heap of the latest call, so a caller that wants to serve a label with it must
    // do so at once.
    m_NewestThreadHeap = createHeap("THREAD", threadBlockSize, TlsfHeapAllocator::kAnyThread);
    // Each DualThreadAllocator has two heaps of its own, but they share the one bucket allocator.
    DualThreadAllocator& allocator = List(CreateAllocator<DualThreadAllocator>(name, *m_BucketAllocator, *mainHeap,
                                                                               *m_NewestThreadHeap, m_BlockAllocator));
    return {&allocator, ThreadCache::AddAllocator(allocator), threadLabel};
}

// Does nothing before LateStaticInitialize has made the heaps, nor with "-debugallocator" or
// "-systemallocator", which make none.
void PrepareMemoryForMainThread(uint64_t bytes)
{
    if (s_MainThreadHeap)
        s_MainThreadHeap->Prepare(bytes);
}

void MemoryManager::InitializeJobAllocators()
{
    // Makes one linear allocator that the given labels share. Its 64 blocks of the default 2 MiB
    // come to 128 MiB. When it can't serve a request, main and other threads alike go on to
    // kMemTempOverflow.
    const auto serve = [&](std::initializer_list<MemLabelId> labels, uint64_t blockSize, uint32_t lifespan,
                           bool checksLifetime, const char* name)
    {
        constexpr uint32_t kBlockCount = 64;
        Serve(labels, {.allocator = &List(CreateAllocator<ThreadsafeLinearAllocator>(
                           blockSize, kBlockCount, lifespan, checksLifetime, name, m_BlockAllocator)),
                       .fallback = kMemTempOverflow,
                       .otherThreadFallback = kMemTempOverflow});
    };

    // With size 0 the job labels keep the row that ServeAll gave them, so they still work, through
    // the general allocator.
    if (const uint64_t size = s_JobTempBlockSize.Get())
    {
        serve({kMemTempJob1Frame}, size, 1, true, "ALLOC_TEMP_JOB_1_FRAME");
        serve({kMemTempJob2Frame}, size, 2, true, "ALLOC_TEMP_JOB_2_FRAMES");
        // kMemTempJob4Frame is also where kMemTempAlloc falls back to on the main thread, so such
        // overflow shares these blocks with jobs.
        serve({kMemTempJobAlloc, kMemTempJob4Frame}, size, 4, true, "ALLOC_TEMP_JOB_4_FRAMES (JobTemp)");
    }
    else
    {
        LogWarning("memorysetup-job-temp-allocator-block-size have been set to size 0, disabeling fast job allocators. "
                   "This can have severe performance impact");
    }

    // Background jobs may outlast a few frames, hence the longer lifespan of 15 and no lifetime
    // check.
    if (const uint64_t size = s_BackgroundJobTempBlockSize.Get())
        serve({kMemTempBackgroundJobAlloc, kMemTempJobAsync}, size, 15, false, "ALLOC_TEMP_JOB_ASYNC (Background)");
    else
        LogWarning("memorysetup-job-temp-allocator-block-size-background have been set to size 0, disabeling fast job "
                   "allocators for background jobs. This can have severe performance impact");
}

bool MemoryManager::SetTempAllocatorRequestedSize(uint64_t size)
{
    if (!m_TempAllocator)
        return false;
    // A request for 1 MiB with the default main size of 4 MiB sets 4 MiB. The result is true even
    // when the size was raised.
    m_TempAllocator->SetThreadBlockSize(std::max(size, s_MainTempSize.Get()));
    return true;
}
