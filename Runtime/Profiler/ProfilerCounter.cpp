/*
 * Keeps named numbers and sends them to the listeners of their profiler markers. A counter either
 * stores its number, which its owner overwrites from outside, or holds a getter that works it out
 * when asked; both share the same eight bytes. ProfilerCounters creates the built-in memory
 * counters first, then others on request, and its Flush reads them at the end of a frame and emits
 * each value whose marker has listeners. The script memory getters are handed in separately and
 * may be null, in which case the script figures are 0.
 */
#include "Runtime/Profiler/ProfilerCounter.h"

#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/Profiler/ProfilerManager.h"
#include "Runtime/System/SystemInfo.h"

#include <atomic>
#include <iterator>

namespace
{
// Atomic because the getters can be replaced on one thread while a flush on another reads them.
// Both start as null.
std::atomic<ScriptMemoryGetter> s_ScriptMemory, s_ScriptHeap;

uint64_t GetProcessMemory(uint64_t* value)
{
    return *value = GetProcessPhysicalFootprint();
}

uint64_t GetMachineMemory(uint64_t* value)
{
    // Megabytes to bytes: 3 MB becomes 3 << 20, which is 3145728.
    return *value = GetUsedSystemMemoryMB() << 20;
}

uint64_t GetScriptMemory(uint64_t* value)
{
    // Loaded once into a local, so that the pointer tested is the pointer called. Reading the
    // atomic twice could find it null the second time.
    const ScriptMemoryGetter getter = s_ScriptMemory;
    return *value = getter ? getter() : 0;
}

uint64_t GetScriptHeap(uint64_t* value)
{
    const ScriptMemoryGetter getter = s_ScriptHeap;
    return *value = getter ? getter() : 0;
}

uint64_t GetAllMemory(uint64_t* value)
{
    // The inner call uses value as scratch space and writes only the script part to it; the
    // assignment then replaces that with the sum.
    return *value = GetMemoryManager().GetTotalAllocatedMemory() + GetScriptMemory(value);
}
uint64_t GetAllReservedMemory(uint64_t* value)
{
    return *value = GetMemoryManager().GetTotalReservedMemory() + GetScriptHeap(value);
}
/// The profiler has no allocator of its own.
uint64_t GetProfilerMemory(uint64_t* value)
{
    return *value = 0;
}

/// Nobody keeps totals for single labels.
uint64_t GetLabelMemory(uint64_t* value)
{
    return *value = 0;
}

struct BuiltInCounter
{
    const char* name;
    uint16_t markerFlags;
    ProfilerCounter::Getter getter;
};

constexpr uint16_t kDetail = kMarkerInPlayer | kMarkerBit12;
// The order must be that of MemoryCounter, since the constructor puts entry i into slot i. Three
// of the names share the process footprint, so they show equal figures apart from changes between
// the reads.
constexpr BuiltInCounter kMemoryCounters[] = {
    {"System Used Memory", kDetail, &GetProcessMemory},
    {"System Total Used Memory", kDetail, &GetMachineMemory},
    {"App Resident Memory", kMarkerInPlayer, &GetProcessMemory},
    {"App Committed Memory", kDetail, &GetProcessMemory},
    {"Total Used Memory", kMarkerInPlayer, &GetAllMemory},
    {"Total Reserved Memory", kDetail, &GetAllReservedMemory},
    {"GC Used Memory", kMarkerInPlayer, &GetScriptMemory},
    {"GC Reserved Memory", kDetail, &GetScriptHeap},
    {"Profiler Used Memory", kDetail, &GetProfilerMemory},
    {"Profiler Reserved Memory", kDetail, &GetProfilerMemory},
    {"Audio Used Memory", kDetail, &GetLabelMemory},
    {"Audio Reserved Memory", kDetail, &GetLabelMemory},
    {"Video Used Memory", kDetail, &GetLabelMemory},
    {"Video Reserved Memory", kDetail, &GetLabelMemory},
};
// The 14 entries must fill slots 0 to 13, just before the two render texture counters. This checks
// the count, not the order.
static_assert(std::size(kMemoryCounters) == kRenderTexturesCount);
} // namespace

// Pass null for both before the script runtime goes away, or the next flush would call into it.
// The two stores are separate, so a reader may briefly see one new getter and one old.
void SetScriptMemoryGetters(ScriptMemoryGetter used, ScriptMemoryGetter reserved)
{
    s_ScriptMemory = used;
    s_ScriptHeap = reserved;
}

uint64_t ProfilerCounter::GetValue() const
{
    uint64_t current = 0;
    // This test has to come first: with a getter, the shared bytes hold a function address, not a
    // number.
    if (flags & kCounterGetter)
        return getter(&current);
    // Owners may write from other threads, hence the atomic read. The const_cast is there because
    // std::atomic_ref needs a non-const object, and the value is only loaded.
    current = std::atomic_ref(const_cast<uint64_t&>(value)).load(std::memory_order_relaxed);
    // An owner of a 4-byte inline value writes only half of the slot, so the upper half is cut
    // off: 0xFFFFFFFF00000005 is read as 5.
    return (flags & kCounterInlineValue) && valueSize == 4 ? uint32_t(current) : current;
}

void ProfilerCounter::Flush()
{
    if (marker->HasListeners())
    {
        const uint64_t current = GetValue();
        // Points at a local, so a listener that wants to keep the number must copy it during Emit.
        const ProfilerMetadataValue data{dataType, valueSize, &current};
        marker->Emit(kProfilerSingle, 1, &data);
    }
    // The reset happens with or without listeners, so a count per frame doesn't pile up while
    // nobody listens. It must not be combined with kCounterGetter, because the store would
    // overwrite the getter's address.
    if (flags & kCounterResetWhenFlushed)
        std::atomic_ref(value).store(0, std::memory_order_relaxed);
}

ProfilerCounters::ProfilerCounters(ProfilerManager& manager) : m_Manager(manager)
{
    for (size_t i = 0; i < std::size(kMemoryCounters); ++i)
        m_MemoryCounters[i] = Create({.name = kMemoryCounters[i].name,
                                      .category = kProfilerMemory,
                                      .markerFlags = kMemoryCounters[i].markerFlags,
                                      .unit = kProfilerBytes,
                                      .flags = kCounterGetter,
                                      .getter = kMemoryCounters[i].getter});
    // These two have no getter: their owners write value directly. They also lack
    // kCounterFlushEachFrame, because Flush already visits m_MemoryCounters and would otherwise
    // emit them twice.
    m_MemoryCounters[kRenderTexturesCount] = Create({.name = "Render Textures Count",
                                                     .category = kProfilerRender,
                                                     .markerFlags = kDetail,
                                                     .dataType = kProfilerInt32,
                                                     .valueSize = 4});
    m_MemoryCounters[kRenderTexturesBytes] = Create(
        {.name = "Render Textures Bytes", .category = kProfilerRender, .markerFlags = kDetail, .unit = kProfilerBytes});
}

ProfilerCounter* ProfilerCounters::Create(const ProfilerCounterDescription& description)
{
    if (description.valueSize > sizeof(uint64_t))
        return nullptr;
    ProfilerMarker& marker =
        m_Manager.GetOrCreateMarker(description.category, description.name, description.markerFlags | kMarkerCounter);
    ProfilerCounter* counter;
    {
        Mutex::AutoLock lock(m_Mutex);
        // Looked up and set under the same lock, so two threads asking for the same counter get
        // one object. The later description is ignored, including its flags and callbacks.
        if (ProfilerCounter* known = marker.GetCounter())
            return known;
        counter = new (m_Manager.AllocateRecord(sizeof(ProfilerCounter))) ProfilerCounter;
        counter->value = 0;
        // Replaces the zero just written, as both use the same bytes. A description with a getter
        // also needs kCounterGetter in its flags, or GetValue would return the address as the
        // number.
        if (description.getter)
            counter->getter = description.getter;
        counter->firstListenerAdded = description.firstListenerAdded;
        counter->lastListenerRemoved = description.lastListenerRemoved;
        counter->marker = &marker;
        counter->flags = description.flags;
        counter->dataType = description.dataType;
        counter->valueSize = uint8_t(description.valueSize);
        counter->userData = description.userData;
        if (counter->flags & kCounterFlushEachFrame)
            m_FlushedEachFrame.push_back(counter);
        // Comes after the fields are filled, so that whoever finds the counter through the marker
        // doesn't meet a half-built one.
        marker.SetCounter(counter);
    }
    // Done after the lock is released, because this calls the marker callbacks, which are foreign
    // code.
    m_Manager.SetMarkerMetadata(marker, 0, "", description.dataType, description.unit);
    // The marker may have gained listeners before it had a counter, so the callback for the first
    // one is made up for here.
    if (counter->firstListenerAdded && marker.HasListeners())
        counter->firstListenerAdded(counter->userData);
    return counter;
}

void ProfilerCounters::Flush()
{
    Mutex::AutoLock lock(m_Mutex);
    // By index, with the size read again each time: a push_back from within a listener may move
    // the array and would break iterators. That listener also locks m_Mutex a second time on this
    // thread, so the mutex has to allow it.
    for (size_t i = 0; i < m_FlushedEachFrame.size(); ++i) // a listener may create another one
        m_FlushedEachFrame[i]->Flush();
    for (ProfilerCounter* counter : m_MemoryCounters)
        counter->Flush();
}
