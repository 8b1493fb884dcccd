#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Threads/Mutex.h"

class ProfilerManager;

enum ProfilerCounterFlags : uint16_t
{
    kCounterFlushEachFrame = 0x2,
    kCounterResetWhenFlushed = 0x4,
    kCounterInlineValue = 0x8, ///< only as many bytes of the value count as it has
    kCounterGetter = 0x10,     ///< a function knows the value
};

/// Publishes a number, usually once a frame, as samples of its marker. The owner of the number writes it into `value`,
/// from any thread:
///
///     ProfilerCounter* enemies = ProfilerManager::Get()->GetCounters().Create(
///         {.name = "Enemies", .category = kProfilerAi, .dataType = kProfilerInt32, .unit = kProfilerCount,
///          .valueSize = 4, .flags = kCounterFlushEachFrame});
///     enemies->value = count;
///
/// Scripts and plug-ins hold its address and write in the same way.
struct ProfilerCounter
{
    using Getter = uint64_t (*)(uint64_t* value); ///< writes the value and returns it

    union
    {
        uint64_t value;
        Getter getter;
    };
    void (*firstListenerAdded)(void* userData);
    void (*lastListenerRemoved)(void* userData);
    ProfilerMarker* marker;
    uint16_t flags;
    uint8_t dataType;
    uint8_t valueSize;
    void* userData;

    uint64_t GetValue() const;

    /// Tells the marker's listeners.
    void Flush();
};

struct ProfilerCounterDescription
{
    const char* name;
    uint16_t category;
    uint16_t markerFlags = 0;
    uint8_t dataType = kProfilerInt64;
    uint8_t unit = kProfilerCount;
    uint32_t valueSize = 8; ///< at most 8
    uint16_t flags = 0;
    ProfilerCounter::Getter getter = nullptr;

    // Called when the first listener comes and after the last has gone: a value that costs something can wait for one.
    void (*firstListenerAdded)(void* userData) = nullptr;
    void (*lastListenerRemoved)(void* userData) = nullptr;
    void* userData = nullptr;
};

/// Tells the counters how much memory the scripts have, with and without what is free for them. Null while there are no
/// scripts.
using ScriptMemoryGetter = uint64_t (*)();
void SetScriptMemoryGetters(ScriptMemoryGetter used, ScriptMemoryGetter reserved);

/// The engine's own counters, in the order of creation.
enum MemoryCounter
{
    kSystemUsedMemory,
    kSystemTotalUsedMemory,
    kAppResidentMemory,
    kAppCommittedMemory,
    kTotalUsedMemory,
    kTotalReservedMemory,
    kGCUsedMemory,
    kGCReservedMemory,
    kProfilerUsedMemory,
    kProfilerReservedMemory,
    kAudioUsedMemory,
    kAudioReservedMemory,
    kVideoUsedMemory,
    kVideoReservedMemory,
    kRenderTexturesCount, ///< render textures keep these two themselves
    kRenderTexturesBytes,
    kMemoryCounterCount
};

/// All counters. They live as long as the profiler manager, which owns this.
class ProfilerCounters
{
public:
    explicit ProfilerCounters(ProfilerManager& manager);

    /// If there is a counter of that name and category, it is returned as it is. Null for a value of more than 8 bytes.
    ProfilerCounter* Create(const ProfilerCounterDescription& description);
    ProfilerCounter& GetMemoryCounter(MemoryCounter counter) { return *m_MemoryCounters[counter]; }

    /// Called at the end of each frame.
    void Flush();

private:
    ProfilerManager& m_Manager;
    Mutex m_Mutex;
    dynamic_array<ProfilerCounter*> m_FlushedEachFrame{kMemProfiler};
    ProfilerCounter* m_MemoryCounters[kMemoryCounterCount];
};
