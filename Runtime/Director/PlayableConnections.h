#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Threads/AtomicStack.h"

#include <atomic>

class Playable;

struct PlayableInput
{
    Playable* source = nullptr;
    float weight = 0;
    int32_t sourcePort = 0; ///< the output port of the source that feeds the input
};

/// The two ends of a playable.
struct PlayableConnections : AtomicNode
{
    explicit PlayableConnections(int32_t sizeClass);

    dynamic_array<PlayableInput> inputs;
    dynamic_array<Playable*> outputs; ///< by port: whom it feeds, or null
    const int32_t sizeClass;
};

/// Connections that are used again, so that graphs can come and go in every frame without an allocation. There are size
/// classes with room for 4, 8, 16, 32 and 64 inputs and as many outputs. Any thread may call Take and Release.
class PlayableConnectionsPool
{
public:
    ~PlayableConnectionsPool();

    PlayableConnections* Take(int32_t sizeClass = 0);
    void Release(PlayableConnections* connections);
    /// Makes twice the room. Returns what takes the place of `connections`, with the same contents.
    PlayableConnections* Grow(PlayableConnections* connections);

    /// Doubles the size classes that have run out. The main thread calls it once a frame.
    void Refill();

private:
    static constexpr int32_t kSizeClassCount = 5;

    struct SizeClass
    {
        AtomicStack free;
        std::atomic<int32_t> createdCount{0};
    };

    SizeClass m_SizeClasses[kSizeClassCount];
    std::atomic<bool> m_NeedsRefill{false};
};
