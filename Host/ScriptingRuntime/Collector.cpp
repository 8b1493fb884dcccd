#include "Host/ScriptingRuntime/Collector.h"

#include "Host/ScriptingRuntime/Exception.h"
#include "Host/ScriptingRuntime/Object.h"
#include "Host/ScriptingRuntime/Thread.h"

#define GC_THREADS
#define GC_NO_THREAD_REDIRECTS
#include <gc/gc.h>
#include <gc/gc_mark.h>
#include <gc/javaxfc.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <link.h>
#include <mutex>
#include <vector>

namespace Scripting::Collector
{

namespace
{

#ifdef __SANITIZE_THREAD__
constexpr bool kCanCollect = false; // the collector's signals and its reads of other stacks do not go with it
#else
constexpr bool kCanCollect = true;
#endif

constexpr size_t kSmallestRestInterval = 32 << 20; // bytes allocated between two collections at rest

std::atomic<int> s_Mode = 1;
std::atomic<bool> s_WorldStopped = false;
size_t s_LiveBytes = 0; // after the last collection

struct Segment
{
    void** start;
    void** end;
};
std::vector<Segment> s_StaticData; // of this library

bool ContainsThisLibrary(const dl_phdr_info& info)
{
    uintptr_t own = reinterpret_cast<uintptr_t>(&s_Mode);
    return std::any_of(info.dlpi_phdr, info.dlpi_phdr + info.dlpi_phnum,
                       [&](const auto& header)
                       {
                           uintptr_t start = info.dlpi_addr + header.p_vaddr;
                           return header.p_type == PT_LOAD && own >= start && own < start + header.p_memsz;
                       });
}

int FindStaticData(dl_phdr_info* info, size_t, void*)
{
    if (!ContainsThisLibrary(*info))
        return 0;
    // Part of the writable memory becomes read-only after loading: no script writes references there.
    uintptr_t readOnlyStart = 0, readOnlyEnd = 0;
    for (int i = 0; i < info->dlpi_phnum; ++i)
    {
        const auto& header = info->dlpi_phdr[i];
        if (header.p_type != PT_GNU_RELRO)
            continue;
        readOnlyStart = info->dlpi_addr + header.p_vaddr;
        readOnlyEnd = readOnlyStart + header.p_memsz;
    }
    for (int i = 0; i < info->dlpi_phnum; ++i)
    {
        const auto& header = info->dlpi_phdr[i];
        if (header.p_type != PT_LOAD || !(header.p_flags & PF_W))
            continue;
        uintptr_t start = info->dlpi_addr + header.p_vaddr;
        uintptr_t end = start + header.p_memsz;
        if (start >= readOnlyStart && start < readOnlyEnd)
            start = readOnlyEnd;
        start = (start + sizeof(void*) - 1) / sizeof(void*) * sizeof(void*);
        end = end / sizeof(void*) * sizeof(void*);
        if (start < end)
            s_StaticData.push_back({reinterpret_cast<void**>(start), reinterpret_cast<void**>(end)});
    }
    return 1;
}

void RunFinalizer(void* memory, void*)
{
    auto* object = static_cast<TrenoxObject*>(memory);
    try
    {
        object->GetClass()->finalize(object);
    }
    catch (...)
    {
        fprintf(stderr, "A finalizer threw: %s\n", CurrentException()->ToString()->Utf8().c_str());
    }
}

/// Handles index a growing table of slots. A block of it never moves, so reading takes no lock.
///
/// A strong slot holds its object and is searched by the collector. A weak one holds it disguised, lies in memory that
/// is not searched, and is cleared by the collector. A free slot holds the number of the next free one.
class HandleTable
{
public:
    explicit constexpr HandleTable(bool strong) : m_Strong(strong) {}

    uint32_t Add(TrenoxObject* object, bool trackResurrection)
    {
        std::lock_guard lock(m_Mutex);
        if (!m_FirstFree)
            Grow();
        uint32_t index = m_FirstFree;
        std::atomic<uintptr_t>& slot = Slot(index);
        m_FirstFree = slot.load(std::memory_order_relaxed) >> 1;
        if (m_Strong)
        {
            slot.store(reinterpret_cast<uintptr_t>(object), std::memory_order_release);
            return index;
        }
        slot.store(GC_HIDE_POINTER(object), std::memory_order_release);
        auto* link = reinterpret_cast<void**>(&slot);
        if (trackResurrection)
            GC_register_long_link(link, object);
        else
            GC_general_register_disappearing_link(link, object);
        return index;
    }

    TrenoxObject* Get(uint32_t index)
    {
        std::atomic<uintptr_t>& slot = Slot(index);
        if (m_Strong)
            return reinterpret_cast<TrenoxObject*>(slot.load(std::memory_order_acquire));
        // The collector's lock keeps the object from going away between the read and the return.
        auto read = [](void* slot) -> void*
        {
            uintptr_t hidden = static_cast<std::atomic<uintptr_t>*>(slot)->load();
            return hidden ? GC_REVEAL_POINTER(hidden) : nullptr;
        };
        return static_cast<TrenoxObject*>(s_WorldStopped ? read(&slot) : GC_call_with_alloc_lock(read, &slot));
    }

    void Remove(uint32_t index)
    {
        std::lock_guard lock(m_Mutex);
        std::atomic<uintptr_t>& slot = Slot(index);
        if (!m_Strong)
        {
            GC_unregister_disappearing_link(reinterpret_cast<void**>(&slot));
            GC_unregister_long_link(reinterpret_cast<void**>(&slot));
        }
        slot.store(uintptr_t(m_FirstFree) << 1 | 1, std::memory_order_relaxed); // odd: no address of an object
        m_FirstFree = index;
    }

private:
    static constexpr uint32_t kFirstBlockSize = 1024;

    // Block b holds kFirstBlockSize << b slots; index 0 is never used.
    static uint32_t BlockOf(uint32_t index) { return 31 - __builtin_clz(index / kFirstBlockSize + 1); }
    static uint32_t StartOf(uint32_t block) { return kFirstBlockSize * ((1u << block) - 1); }

    std::atomic<uintptr_t>& Slot(uint32_t index)
    {
        uint32_t block = BlockOf(index);
        return m_Blocks[block].load(std::memory_order_acquire)[index - StartOf(block)];
    }

    void Grow()
    {
        uint32_t start = StartOf(m_BlockCount);
        uint32_t count = kFirstBlockSize << m_BlockCount;
        size_t size = count * sizeof(uintptr_t);
        void* memory = m_Strong ? GC_MALLOC_UNCOLLECTABLE(size) : GC_MALLOC_ATOMIC_UNCOLLECTABLE(size);
        if (!memory || m_BlockCount == std::size(m_Blocks))
            throw std::bad_alloc();
        auto* slots = static_cast<std::atomic<uintptr_t>*>(memory);
        for (uint32_t i = 0; i < count; ++i)
            slots[i].store(uintptr_t(i + 1 < count ? start + i + 1 : 0) << 1 | 1, std::memory_order_relaxed);
        m_Blocks[m_BlockCount++].store(slots, std::memory_order_release);
        m_FirstFree = start ? start : 1;
    }

    const bool m_Strong;
    std::mutex m_Mutex; // guards the free slots
    uint32_t m_FirstFree = 0;
    uint32_t m_BlockCount = 0;
    std::atomic<std::atomic<uintptr_t>*> m_Blocks[20] = {};
};

HandleTable s_StrongHandles(true);
HandleTable s_WeakHandles(false);

} // namespace

void Start()
{
    GC_set_no_dls(1); // the player's static data is no root
    GC_set_all_interior_pointers(1);
    GC_set_finalize_on_demand(1);
    GC_set_java_finalization(1); // objects in a cycle are finalized too
    GC_set_markers_count(1);
    GC_set_warn_proc(GC_ignore_warn_proc);
    GC_INIT();
    GC_allow_register_threads();
    GC_disable(); // see Collect()
    dl_iterate_phdr(FindStaticData, nullptr);
    for (const Segment& segment : s_StaticData)
        GC_add_roots(segment.start, segment.end);
}

void* Allocate(size_t size, bool hasReferences)
{
    if (hasReferences)
        return GC_MALLOC(size);
    void* memory = GC_MALLOC_ATOMIC(size);
    return memory ? memset(memory, 0, size) : nullptr;
}

void AddFinalizer(TrenoxObject* object)
{
    GC_register_finalizer_no_order(object, RunFinalizer, nullptr, nullptr, nullptr);
}

void DropFinalizer(TrenoxObject* object)
{
    GC_register_finalizer_no_order(object, nullptr, nullptr, nullptr, nullptr);
}

void Collect()
{
    if (!kCanCollect || s_Mode == 0)
        return;
    GC_enable();
    GC_gcollect();
    GC_disable();
    s_LiveBytes = GetUsedSize();
    if (IsMainThread())
        GC_invoke_finalizers();
}

void FinalizeAll()
{
    GC_finalize_all();
}

void Rest()
{
    if (s_Mode == 1 && GC_get_bytes_since_gc() > std::max(kSmallestRestInterval, s_LiveBytes / 2))
        Collect();
    else if (GC_should_invoke_finalizers())
        GC_invoke_finalizers();
}

void SetMode(int mode)
{
    s_Mode = mode;
}

int64_t GetUsedSize()
{
    return GC_get_heap_size() - GC_get_free_bytes();
}

int64_t GetHeapSize()
{
    return GC_get_heap_size();
}

void StopWorld()
{
    if (kCanCollect)
        GC_stop_world_external();
    s_WorldStopped = true;
}

void StartWorld()
{
    s_WorldStopped = false;
    if (kCanCollect)
        GC_start_world_external();
}

// The address sanitizer puts forbidden gaps between variables.
__attribute__((no_sanitize("address"))) void ForEachStaticWord(void (*function)(void* word, void* userData),
                                                               void* userData)
{
    for (const Segment& segment : s_StaticData)
    {
        for (void** word = segment.start; word != segment.end; ++word)
            function(*word, userData);
    }
}

// The lowest bit of a handle tells its table.

uint32_t NewHandle(TrenoxObject* object)
{
    return s_StrongHandles.Add(object, false) << 1;
}

uint32_t NewWeakHandle(TrenoxObject* object, bool trackResurrection)
{
    return s_WeakHandles.Add(object, trackResurrection) << 1 | 1;
}

TrenoxObject* GetTarget(uint32_t handle)
{
    return (handle & 1 ? s_WeakHandles : s_StrongHandles).Get(handle >> 1);
}

void FreeHandle(uint32_t handle)
{
    (handle & 1 ? s_WeakHandles : s_StrongHandles).Remove(handle >> 1);
}

} // namespace Scripting::Collector
