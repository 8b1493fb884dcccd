#pragma once

#include <atomic>
#include <cstdint>

/// The built-in profiler categories; the numbers are known to scripts.
enum ProfilerCategoryID : uint16_t
{
    kProfilerRender,
    kProfilerScripts,
    kProfilerManagedJobs,
    kProfilerKrallJobs,
    kProfilerGui,
    kProfilerPhysics,
    kProfilerAnimation,
    kProfilerAi,
    kProfilerAudio,
    kProfilerAudioJob,
    kProfilerAudioUpdateJob,
    kProfilerVideo,
    kProfilerParticles,
    kProfilerLighting,
    kProfilerNetwork,
    kProfilerLoading,
    kProfilerOther,
    kProfilerGC,
    kProfilerVSync,
    kProfilerOverhead,
    kProfilerPlayerLoop,
    kProfilerDirector,
    kProfilerVr,
    kProfilerMemory,
    kProfilerInternal,
    kProfilerFileIO,
    kProfilerUILayout,
    kProfilerUIRender,
    kProfilerVFX,
    kProfilerBuildInterface,
    kProfilerInput,
    kProfilerVirtualTexturing,
    kProfilerGPU,
    kProfilerPhysics2D,
    kProfilerNetworkOperations,
    kProfilerUIDetails,
    kProfilerDebug,
    kProfilerJobs,
    kProfilerBuiltInCategoryCount
};

enum ProfilerMarkerFlags : uint16_t
{
    kMarkerFromScript = 0x2,
    kMarkerInPlayer = 0x8,
    kMarkerCounter = 0x80,
    kMarkerGpu = 0x100,          ///< samples from scripts also open an event on the graphics device
    kMarkerPlaceholder = 0x8000, ///< looked up before it was created
};

enum ProfilerEvent : uint16_t
{
    kProfilerBegin = 0,
    kProfilerEnd = 1,
    kProfilerSingle = 2,
};

struct ProfilerMetadataValue
{
    uint8_t type; ///< 5: an unsigned 64-bit number
    uint32_t size;
    const void* data;
};

/// A named stretch of work that can be listened to. Declare one where the work is, and sample it there:
///
///     static ProfilerMarker s_ReadFile("AsyncReadManager.ReadFile", kProfilerLoading);
///     ProfilerMarker::AutoSample sample(s_ReadFile);
///
/// Without a listener a sample costs one test. Any thread may sample.
class ProfilerMarker
{
public:
    struct Listener
    {
        void (*callback)(ProfilerMarker& marker, uint16_t event, uint16_t count, const ProfilerMetadataValue* data,
                         void* userData);
        void* userData;
        std::atomic<Listener*> next;
    };

    /// The name must last as long as the process.
    ProfilerMarker(const char* name, uint16_t category, uint16_t flags = 0);
    ProfilerMarker(const ProfilerMarker&) = delete;

    void BeginSample()
    {
        if (m_Listeners.load(std::memory_order_acquire))
            Emit(kProfilerBegin, 0, nullptr);
    }
    void EndSample()
    {
        if (m_Listeners.load(std::memory_order_acquire))
            Emit(kProfilerEnd, 0, nullptr);
    }
    void Emit(uint16_t event, uint16_t count, const ProfilerMetadataValue* data);

    const char* GetName() const { return m_Name; }
    uint16_t GetCategory() const { return m_Category; }

    class AutoSample
    {
    public:
        explicit AutoSample(ProfilerMarker& marker) : m_Marker(marker) { m_Marker.BeginSample(); }
        AutoSample(const AutoSample&) = delete;
        ~AutoSample() { m_Marker.EndSample(); }

    private:
        ProfilerMarker& m_Marker;
    };

private:
    std::atomic<Listener*> m_Listeners{nullptr};
    int32_t m_Id = -1; // until the profiler manager knows it
    uint16_t m_Flags;
    uint16_t m_Category;
    const char* m_Name;
    ProfilerMarker* m_NextStatic; // the static markers, newest first
};
