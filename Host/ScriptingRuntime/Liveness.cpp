#include "Host/ScriptingRuntime/Collector.h"
#include "Host/ScriptingRuntime/Exports.h"
#include "Host/ScriptingRuntime/Object.h"

#define GC_THREADS
#define GC_NO_THREAD_REDIRECTS
#include <gc/gc.h>
#include <gc/gc_mark.h>

#include <cstdlib>
#include <cstring>

using namespace Scripting;

namespace
{

constexpr uint32_t kBatchSize = 64;

// The kinds of blocks with objects in them: without references, and others. The table of handles is of another kind.
constexpr int kPointerFree = 0;
constexpr int kNormal = 1;

void* ReallocateFromHeap(void* block, size_t size, void*)
{
    if (size)
        return realloc(block, size);
    free(block);
    return nullptr;
}

/// Finds the objects of a class that can be reached from others.
///
/// Like the collector it takes every word that may be a reference for one, so that members nobody declared and the
/// frames of coroutines count too. It sees a block once, however many roots are given, until it is finalized. The world
/// stands still meanwhile, with who knows which locks held: all memory comes from the player's function.
class LivenessCalculation
{
public:
    LivenessCalculation(TrenoxClass* filter, TrenoxLivenessCallback callback, void* userData,
                        TrenoxLivenessReallocate reallocate)
        : m_Filter(filter), m_Callback(callback), m_UserData(userData), m_Reallocate(reallocate)
    {
    }

    ~LivenessCalculation() { Clear(); }

    void Add(void* word)
    {
        void* block = GC_base(word);
        if (block && GC_get_kind_and_size(block, nullptr) <= kNormal && Insert(block))
            Push(block);
    }

    void Run()
    {
        while (m_StackSize)
            Visit(m_Stack[--m_StackSize]);
        Report();
    }

    void Clear()
    {
        m_Reallocate(m_Pages, 0, m_UserData);
        m_Reallocate(m_Stack, 0, m_UserData);
        m_Pages = nullptr;
        m_Stack = nullptr;
        m_PageCount = m_PageCapacity = m_StackSize = m_StackCapacity = 0;
    }

    TrenoxLivenessReallocate Reallocate() const { return m_Reallocate; }
    void* UserData() const { return m_UserData; }

private:
    void Visit(void* block)
    {
        auto* object = static_cast<TrenoxObject*>(block);
        TrenoxClass* klass = object->GetClass(); // null in a coroutine's frame
        if (klass && (!m_Filter || klass->DerivesFrom(m_Filter)))
        {
            m_Batch[m_BatchSize++] = object;
            if (m_BatchSize == kBatchSize)
                Report();
        }
        size_t size;
        if (GC_get_kind_and_size(block, &size) == kPointerFree)
            return;
        for (void **word = static_cast<void**>(block) + 2, **end = word + size / sizeof(void*) - 2; word != end; ++word)
            Add(*word);
    }

    void Report()
    {
        if (m_BatchSize)
            m_Callback(m_Batch, m_BatchSize, m_UserData);
        m_BatchSize = 0;
    }

    /// The blocks that were seen in one page of memory: a bit for each place where one may begin.
    struct Page
    {
        uintptr_t number; // 0: the entry is free
        uint64_t seen[4];
    };
    static constexpr uintptr_t kPageSize = 4096, kAlignment = 16;
    static_assert(sizeof(Page::seen) * 8 == kPageSize / kAlignment);

    /// Returns false when the block was seen before.
    bool Insert(void* block)
    {
        if (m_PageCount * 2 >= m_PageCapacity)
            GrowPages();
        const auto address = reinterpret_cast<uintptr_t>(block);
        Page& page = *FindPage(address / kPageSize);
        if (!page.number)
        {
            page.number = address / kPageSize;
            ++m_PageCount;
        }
        const uintptr_t place = address % kPageSize / kAlignment;
        uint64_t& word = page.seen[place / 64];
        const uint64_t bit = uint64_t(1) << place % 64;
        if (word & bit)
            return false;
        word |= bit;
        return true;
    }

    /// Returns the page's entry, or the free one that it should have. Open addressing, at most half full.
    Page* FindPage(uintptr_t number)
    {
        size_t index = number * 0x9e3779b97f4a7c15 >> 32;
        while (m_Pages[index &= m_PageCapacity - 1].number && m_Pages[index].number != number)
            ++index;
        return &m_Pages[index];
    }

    void GrowPages()
    {
        Page* old = m_Pages;
        size_t oldCapacity = m_PageCapacity;
        m_PageCapacity = oldCapacity ? oldCapacity * 2 : 1024;
        m_Pages = Allocate<Page>(nullptr, m_PageCapacity);
        memset(m_Pages, 0, m_PageCapacity * sizeof(Page));
        for (size_t i = 0; i < oldCapacity; ++i)
        {
            if (old[i].number)
                *FindPage(old[i].number) = old[i];
        }
        m_Reallocate(old, 0, m_UserData);
    }

    void Push(void* block)
    {
        if (m_StackSize == m_StackCapacity)
        {
            constexpr size_t kFirstCapacity = 1 << 20; // memory that is never touched costs nothing
            m_StackCapacity = m_StackCapacity ? m_StackCapacity * 2 : kFirstCapacity;
            m_Stack = Allocate<void*>(m_Stack, m_StackCapacity);
        }
        m_Stack[m_StackSize++] = block;
    }

    template <class T>
    T* Allocate(T* block, size_t count)
    {
        void* memory = m_Reallocate(block, count * sizeof(T), m_UserData);
        if (!memory)
            abort(); // an object taken for dead would be worse
        return static_cast<T*>(memory);
    }

    TrenoxClass* const m_Filter;
    const TrenoxLivenessCallback m_Callback;
    void* const m_UserData;
    const TrenoxLivenessReallocate m_Reallocate;

    Page* m_Pages = nullptr;
    size_t m_PageCount = 0;
    size_t m_PageCapacity = 0;
    void** m_Stack = nullptr; // seen, not visited
    size_t m_StackSize = 0;
    size_t m_StackCapacity = 0;
    TrenoxObject* m_Batch[kBatchSize];
    uint32_t m_BatchSize = 0;
};

} // namespace

void* trenox_quarn_liveness_allocate_struct(TrenoxClass* filter, uint32_t, TrenoxLivenessCallback callback,
                                            void* userData, TrenoxLivenessReallocate reallocate)
{
    if (!reallocate)
        reallocate = ReallocateFromHeap;
    void* memory = reallocate(nullptr, sizeof(LivenessCalculation), userData);
    return memory ? new (memory) LivenessCalculation(filter, callback, userData, reallocate) : nullptr;
}

void trenox_quarn_liveness_calculation_from_root(TrenoxObject* root, void* state)
{
    auto* calculation = static_cast<LivenessCalculation*>(state);
    calculation->Add(root);
    calculation->Run();
}

void trenox_quarn_liveness_calculation_from_statics(void* state)
{
    auto add = [](void* word, void* calculation) { static_cast<LivenessCalculation*>(calculation)->Add(word); };
    Collector::ForEachStaticWord(add, state);
    static_cast<LivenessCalculation*>(state)->Run();
}

void trenox_quarn_liveness_finalize(void* state)
{
    static_cast<LivenessCalculation*>(state)->Clear();
}

void trenox_quarn_liveness_free_struct(void* state)
{
    auto* calculation = static_cast<LivenessCalculation*>(state);
    TrenoxLivenessReallocate reallocate = calculation->Reallocate();
    void* userData = calculation->UserData();
    calculation->~LivenessCalculation();
    reallocate(calculation, 0, userData);
}
