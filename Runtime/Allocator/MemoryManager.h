#pragma once

#include "Runtime/Allocator/AllocatorBase.h"
#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Allocator/VirtualBlockAllocator.h"

#include <initializer_list>
#include <utility>

class BucketAllocator;
class TLSAllocator;
class TlsfHeapAllocator;

/// Owns the allocators and knows which one serves a memory label. AllocateWithLabel and its like are the way to ask for
/// memory; start-up and shutdown are what calls the manager itself:
///
///     GetMemoryManager().InitializeTempAllocator();   // the main thread is known
///     GetMemoryManager().LateStaticInitialize();      // the boot configuration is complete
///     ...
///     GetMemoryManager().PrintStatistics();
///
/// It exists from the first allocation on. Before its set-up a bootstrap heap serves all labels, whose blocks may be
/// freed later. The allocators last as long as the process: static objects free their memory when all else is gone.
class MemoryManager
{
public:
    // --- Set-up, on the main thread, before there are others ---

    /// Makes the allocator for temporary memory. It also obeys "-debugallocator".
    void InitializeTempAllocator();
    /// Makes all other allocators, as the "memorysetup-" settings and "-systemallocator" say. Only the first call
    /// counts.
    void LateStaticInitialize();
    bool IsLateInitialized() const { return m_IsLateInitialized; }

    // --- Threads and frames ---

    /// Gives the calling thread temporary memory. Size 0 gives none.
    void ThreadInitialize(uint64_t tempAllocatorSize, const char* name);
    /// Called by every engine thread when it ends.
    void ThreadCleanup();

    /// Call it once a frame, and once with `isFinal` when the engine stops. Main thread only.
    void FrameMaintenance(bool isFinal);
    /// Tidies the calling thread's temporary memory alone, between two pieces of work.
    void ThreadFrameMaintenance();

    // --- Routing ---

    void* Allocate(uint64_t size, uint64_t alignment, MemLabelId label, uint32_t options, const char* file, int line);
    void* Reallocate(void* pointer, uint64_t newSize, uint64_t alignment, MemLabelId label, uint32_t options,
                     const char* file, int line);
    void Deallocate(void* pointer, MemLabelId label);

    AllocatorBase& GetAllocator(MemLabelId label) const { return *GetRow(label).allocator; }
    /// The label that other threads use for the same purpose; often the label itself.
    MemLabelId GetCorrespondingThreadLabel(MemLabelId label) const;
    /// Returns null for memory that no allocator handed out.
    AllocatorBase* GetAllocatorContainingPtr(const void* pointer) const;

    // --- Reports ---

    /// Makes the size at least 1 and the alignment at least 16. Returns false, with a report, when the size leaves no
    /// room for what allocators add.
    static bool NormalizeRequest(uint64_t& size, uint64_t& alignment, uint32_t options);
    static void ReportOverflow(uint32_t options);
    void ReportOutOfMemory(uint64_t size, uint64_t alignment, MemLabelId label, const char* file, int line) const;

    /// Prints the statistics of all allocators, and how much memory is in use. At the end of a game only static objects
    /// of other libraries still hold some, which they got from operator new.
    void PrintStatistics();

    uint64_t GetTotalAllocatedMemory() const;
    uint64_t GetTotalReservedMemory() const;

    /// The calling thread's temporary memory.
    uint64_t GetTempAllocatorSize() const;
    /// Never goes below what the main thread starts with. Returns false without a temporary allocator.
    bool SetTempAllocatorRequestedSize(uint64_t size);

    // --- For allocators ---

    VirtualBlockAllocator& GetBlockAllocator() { return m_BlockAllocator; }

    /// Returns the number that stands for the allocator in the page registry. It is 0, and reported, when there are too
    /// many.
    static uint32_t RegisterAllocator(AllocatorBase& allocator);
    static void UnregisterAllocator(uint32_t identifier);

private:
    friend MemoryManager& GetMemoryManager();

    /// The allocator and the settings of a label.
    struct LabelRow
    {
        AllocatorBase* allocator;
        uint32_t threadCache = 0; ///< see ThreadCache
        MemLabelId threadLabel = kMemInvalidLabel;
        MemLabelId fallback = kMemInvalidLabel; ///< tried next when the allocator can't serve the main thread
        MemLabelId otherThreadFallback = kMemInvalidLabel; ///< tried next for other threads
    };

    static constexpr int kLongestList = 16;

    MemoryManager();
    static MemoryManager& Create();

    const LabelRow& GetRow(MemLabelId label) const { return m_Labels[label.identifier]; }
    MemLabelId GetFallback(MemLabelId label) const;

    void* AllocateFromFallbacks(uint64_t size, uint64_t alignment, MemLabelId label, uint32_t options, const char* file,
                                int line);
    void DeallocateElsewhere(void* pointer, MemLabelId label);

    template <class T>
    T& List(T& allocator);
    void Serve(std::initializer_list<MemLabelId> labels, const LabelRow& row);
    void ServeAll(const LabelRow& row);
    LabelRow CreateDualThreadAllocator(const char* name, uint64_t mainBlockSize, uint64_t threadBlockSize,
                                       MemLabelId threadLabel);
    void InitializeDefaultAllocators();
    void InitializeSpecialAllocators(bool usesSystem);
    void ServeTempAlloc();
    void InitializeJobAllocators();

    template <class Function>
    void ForEachAllocator(Function function) const;

    bool m_IsLateInitialized = false;
    bool m_HasSingleAllocator = false; ///< for "-debugallocator"

    /// There is room for labels that could be made at run time. Nobody makes any, and they count as kMemDefault.
    LabelRow m_Labels[kMemLabelCount];
    VirtualBlockAllocator m_BlockAllocator;

    TlsfHeapAllocator* m_BootstrapAllocator;
    TLSAllocator* m_TempAllocator = nullptr;
    BucketAllocator* m_BucketAllocator = nullptr;
    std::atomic<uint64_t> m_NewDeleteBytes{0}; ///< in use under kMemNewDelete, with what threads cache of it

    AllocatorBase* m_Allocators[kLongestList] = {}; ///< those that serve labels, the oldest first
    int m_AllocatorCount = 0;
    TlsfHeapAllocator* m_NewestThreadHeap = nullptr;
};

/// The first call creates the manager.
MemoryManager& GetMemoryManager();
