#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Director/PlayableFrameInfo.h"
#include "Runtime/Director/PlayableHandle.h"

#include <cstddef>

/// The methods that a playable calls on its script instance.
enum PlayableCallback : int32_t
{
    kPrepareData, ///< it is delayed, but not for much longer
    kPrepareFrame,
    kProcessFrame,
    kOnPlayableDestroy,
    kOnPlayableCreate,
    kOnBehaviourDelay,
    kOnBehaviourPlay,
    kOnBehaviourPause,
    kOnGraphStart,
    kOnGraphStop,
    kPlayableCallbackCount
};

/// A PlayableFrameInfo as scripts get it, by value.
struct ScriptFrameInfo
{
    enum Flags : uint32_t
    {
        kEvaluate = 1, ///< somebody asked for it
        kSeekOccurred = 2,
        kLooped = 4,
        kHeld = 8, ///< at the end of its duration
        kDelayed = 16,
        kPlaying = 32
    };

    uint64_t frameID;
    double deltaTime;
    float weight;
    float effectiveWeight;
    double effectiveParentDelay;
    float effectiveParentSpeed;
    float effectiveSpeed;
    uint32_t flags;
    PlayableOutputHandle output;
};
static_assert(offsetof(ScriptFrameInfo, flags) == 40 && offsetof(ScriptFrameInfo, output) == 48);

/// Finds out which of these methods a script class has. That takes long, so that playables keep a number instead:
///
///     const int16_t table = cache.GetPlayableCallbackTableIndex(scriptClass);
///     if (ScriptingMethodPtr method = cache.GetMethod(table, kPrepareFrame))
///
/// Main thread only.
class PlayableCallbackCache
{
public:
    /// Returns -1 for a class without any.
    int16_t GetPlayableCallbackTableIndex(ScriptingClassPtr scriptClass);
    /// Returns null when the class has no such method, and for numbers from before a flush.
    ScriptingMethodPtr GetMethod(int16_t index, PlayableCallback callback) const;

    /// Forgets all classes. Called when they change or go.
    void Flush();

private:
    struct ScriptCallbackTable
    {
        ScriptingMethodPtr methods[kPlayableCallbackCount];
    };

    static constexpr int32_t kGenerations = 4; // an index holds the generation, and the table's number from 1 on

    core::hash_map<ScriptingClassPtr, int16_t> m_Indices;
    dynamic_array<ScriptCallbackTable> m_Tables;
    int32_t m_Generation = 0;
};
