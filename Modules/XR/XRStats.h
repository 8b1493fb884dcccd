#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/String.h"
#include "Runtime/Threads/MessageRingBuffer.h"

#include <atomic>

/// Numbers that XR plug-ins tell of each frame, such as the time that the graphics card took. A plug-in defines each of
/// them for its subsystem, and sets it on any thread. Once a frame the main thread takes over what belongs to the frame
/// that ends. All else is for the main thread only.
///
///     uint32_t bits;
///     if (XRStats::Get().TryGetStat(subsystem, "GPUAppLastFrameTime", &bits))
///         time = std::bit_cast<float>(bits);
///
/// When the last subsystem has gone, so have all numbers.
class XRStats
{
public:
    static constexpr uint32_t kInvalidIndex = 0xFFFFFFFF;
    enum DefinitionFlags : uint32_t
    {
        kResetEachFrame = 1 ///< 0 in frames in which nobody sets it
    };
    enum SetResult : uint32_t
    {
        kSet = 0,
        kQueueFull = 1,
        kInvalid = 2
    };

    static XRStats& Get();

    XRStats();
    ~XRStats();

    // The interface for plug-ins. The handle is that of the subsystem.
    uint32_t RegisterStatsHandle(uint64_t handle);
    /// Registers a statistic. The same name always gives the same index.
    uint32_t RegisterStatDefinition(uint64_t handle, const char* name, uint32_t flags);
    SetResult SetStatFloat(uint32_t index, float value); ///< any thread
    /// Called by threads other than the main and the render thread, to tell that they go on with the next frame.
    static void IncrementStatsFrame();
    uint32_t UnregisterStatsHandle(uint64_t handle);

    /// Reads a statistic. Returns false while it has never been taken over. The bits are those of a float.
    bool TryGetStat(uint64_t handle, const core::string& name, uint32_t* bits) const;
    /// Takes over what belongs to this frame, and forgets what is meant for later ones.
    void DiscardPendingStats();

private:
    struct Record
    {
        uint32_t index;
        float value;
        uint32_t frame;
    };

    void Open();
    void Shutdown();
    static void FlushFrame(void* self);
    void Drain(dynamic_array<Record>* later);
    bool Enqueue(const Record& record);

    bool m_IsOpen = false;
    core::hash_map<uint64_t, core::hash_map<core::string, uint32_t>> m_Handles;
    uint32_t m_CurrentFrame = 0;
    MessageRingBuffer m_Queue;
    dynamic_array<float> m_Values{kMemVR};
    dynamic_array<uint32_t> m_ResetList{kMemVR};
    std::atomic<int32_t> m_HighestIndex{-1};
};
