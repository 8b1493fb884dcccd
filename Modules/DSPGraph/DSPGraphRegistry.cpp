/*
 * Keeps the process's graphs in a list of slots, created on first use. A graph's handle stores its
 * slot's index, so a lookup is one array access and a comparison. Slots never move; a disposed
 * graph leaves null behind, which the next graph reuses. Changes to the list take the write lock,
 * and ResolveGraph takes the read lock.
 */
#include "Modules/DSPGraph/DSPGraphRegistry.h"

#include "Modules/DSPGraph/AudioOutputHookManager.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Threads/ReadWriteSpinLock.h"

#include <algorithm>

namespace
{
struct DSPGraphRegistry
{
    ~DSPGraphRegistry();

    DSPHandleAllocator handles{kMemAudio}; // of all graphs and what is in them
    ReadWriteSpinLock lock;                // guards the list; the mixer looks graphs up
    dynamic_array<DSPGraph*> graphs{kMemAudio};
};

LazyStaticObject<DSPGraphRegistry> s_Registry(kMemAudio, "Audio", "DSPGraphRegistry");

// The graphs go in the body, while handles, from which they were made, still exists: members are
// destroyed only afterwards.
DSPGraphRegistry::~DSPGraphRegistry()
{
    bool isAnyLeft = false;
    for (DSPGraph* graph : graphs)
    {
        if (!graph)
            continue;
        isAnyLeft = true;
        graph->Dispose();
        DeleteWithLabel(graph, kMemAudio);
    }
    if (isAnyLeft)
        LogError("One or more DSPGraph's still exists on shutdown, destroy all graphs before program shutdown");
}
} // namespace

DSPHandle CreateDSPGraph(const DSPGraph::Settings& settings)
{
    DSPGraphRegistry& registry = *s_Registry;
    const DSPHandle handle = registry.handles.Allocate();
    DSPGraph* graph = NewWithLabel<DSPGraph>(kMemAudio, registry.handles, handle, settings);

    const ReadWriteSpinLock::AutoWriteLock lock(registry.lock);
    // With slots A, null, C, the new graph gets index 1 and the list does not grow.
    DSPGraph** slot = std::find(registry.graphs.begin(), registry.graphs.end(), nullptr);
    if (slot == registry.graphs.end())
        slot = &registry.graphs.emplace_back();
    *slot = graph;
    handle.record->index = uint32_t(slot - registry.graphs.begin());
    return handle;
}

DSPGraph* ResolveGraph(const DSPHandle& handle)
{
    DSPGraphRegistry& registry = *s_Registry;
    const ReadWriteSpinLock::AutoReadLock lock(registry.lock);
    const uint32_t index = handle.IsValid() ? handle.GetIndex() : DSPHandleRecord::kNoIndex;
    DSPGraph* graph = index < registry.graphs.size() ? registry.graphs[index] : nullptr;
    // Nodes' handles come from the same allocator, and their index may happen to match a slot. The
    // comparison refuses these.
    return graph && graph->GetHandle() == handle ? graph : nullptr;
}

void DisposeDSPGraph(const DSPHandle& handle)
{
    DSPGraphRegistry& registry = *s_Registry;
    DSPGraph* graph = ResolveGraph(handle);
    {
        // The pause comes before the lock. The other way round, a hook looking up a graph would
        // wait for the lock while the pause waits for the hook.
        const AudioOutputHookManager::MixerPause pause;
        const ReadWriteSpinLock::AutoWriteLock lock(registry.lock);
        // Clear the slot first, because Release overwrites the index.
        registry.graphs[handle.GetIndex()] = nullptr;
        registry.handles.Release(graph->GetHandle());
    }
    // Nobody can look the graph up any more, so this slower part needs neither lock nor pause.
    graph->Dispose();
    DeleteWithLabel(graph, kMemAudio);
}

// The graphs stay registered and their handles still resolve.
void DisposeNodesOfAllDSPGraphs()
{
    for (size_t i = 0; i < s_Registry->graphs.size(); ++i)
        if (DSPGraph* graph = s_Registry->graphs[i])
            graph->Dispose();
}
