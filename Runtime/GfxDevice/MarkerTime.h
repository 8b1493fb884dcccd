#pragma once

#include "Runtime/Profiler/ProfilerMarker.h"

#include <atomic>

/// Adds up how long a profiler marker's samples take, on a thread or on the GPU.
class MarkerTime
{
public:
    /// Time within a sample of `around` counts there, and not here.
    MarkerTime(uint16_t category, const char* markerName, ProfilerMarker::Samples samples,
               const MarkerTime* around = nullptr);
    MarkerTime(const MarkerTime&) = delete;
    ~MarkerTime() { Stop(); }

    /// Measures nothing if there is no marker of that name.
    void Start();
    void Stop();

    /// The nanoseconds since the last call.
    uint64_t Take() { return m_Elapsed.exchange(0); }

private:
    static void OnSample(ProfilerMarker& marker, uint16_t event, uint16_t count, const ProfilerMetadataValue* data,
                         void* self);

    const uint16_t m_Category;
    const ProfilerMarker::Samples m_Samples;
    const char* m_MarkerName;
    const MarkerTime* const m_Around;
    ProfilerMarker* m_Marker = nullptr;
    ProfilerMarker::Listener m_Listener{&OnSample, this};
    std::atomic<uint64_t> m_Begin{0}; // of the open sample; 0 without one
    std::atomic<uint64_t> m_Elapsed{0};
};
