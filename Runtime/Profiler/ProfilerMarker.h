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
    kMarkerGpu = 0x100, ///< samples from scripts also open an event on the graphics device
    kMarkerBit12 = 0x1000,
    kMarkerPlaceholder = 0x8000, ///< looked up before it was created
};

enum ProfilerEvent : uint16_t
{
    kProfilerBegin = 0,
    kProfilerEnd = 1,
    kProfilerSingle = 2,
};

/// Types of values; the numbers are known to scripts and plug-ins.
enum ProfilerDataType : uint8_t
{
    kProfilerInt32 = 2,
    kProfilerUInt32,
    kProfilerInt64,
    kProfilerUInt64,
    kProfilerFloat,
    kProfilerDouble,
};

enum ProfilerUnit : uint8_t
{
    kProfilerNanoseconds = 1,
    kProfilerBytes,
    kProfilerCount,
};

/// A value that goes with a sample.
struct ProfilerMetadataValue
{
    uint8_t type; // a ProfilerDataType
    uint32_t size;
    const void* data;
};

/// The type and the unit of a value in a marker's samples.
struct ProfilerMetadataDescriptor
{
    std::atomic<ProfilerMetadataDescriptor*> next{nullptr}; // describes the value that follows
    uint8_t type = 0;
    uint8_t unit = 0;
    const char* name = "";
};

struct ProfilerCounter;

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
        std::atomic<Listener*> next{nullptr};
    };
    enum Samples
    {
        kCpuSamples,
        kGpuSamples, ///< with times that the graphics device measured
    };

    /// Declares a static marker. The name must last as long as the process.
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

    /// Called by the graphics device when it has the times.
    void EmitGpuSample(uint16_t event, uint64_t value);

    /// The listener stays its caller's. A thread may still be calling it when RemoveListener returns: keep it until
    /// the frame after the next.
    void AddListener(Listener& listener, Samples samples = kCpuSamples);
    void RemoveListener(Listener& listener, Samples samples = kCpuSamples);
    bool HasListeners(Samples samples = kCpuSamples) { return GetListeners(samples).load() != nullptr; }

    int32_t GetId() const { return m_Id.load(std::memory_order_relaxed); }
    uint16_t GetFlags() const { return m_Flags.load(std::memory_order_relaxed); }
    uint16_t GetCategory() const { return m_Category.load(std::memory_order_relaxed); }
    const char* GetName() const { return m_Name; }
    const ProfilerMetadataDescriptor* GetMetadata() const { return m_Metadata.load(std::memory_order_acquire); }

    // The type of the samples' values: time, unless the marker belongs to a counter.
    uint8_t GetDataType() const;
    uint8_t GetUnit() const;

    /// Returns null unless the marker belongs to a counter.
    ProfilerCounter* GetCounter() const { return m_Counter.load(std::memory_order_acquire); }
    void SetCounter(ProfilerCounter* counter) { m_Counter.store(counter, std::memory_order_release); }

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
    friend class ProfilerManager;

    struct OwnedByManager
    {
    };
    ProfilerMarker(OwnedByManager, const char* name, uint16_t category, uint16_t flags)
        : m_Flags(flags), m_Category(category), m_Name(name)
    {
    }

    std::atomic<Listener*>& GetListeners(Samples samples)
    {
        return samples == kCpuSamples ? m_Listeners : m_GpuListeners;
    }

    // Native plug-ins read a marker, too: the fields up to the metadata stay where they are.
    std::atomic<Listener*> m_Listeners{nullptr};
    static constexpr int32_t kNoId = -1; // until the manager knows the marker
    std::atomic<int32_t> m_Id{kNoId};
    std::atomic<uint16_t> m_Flags;
    std::atomic<uint16_t> m_Category;
    const char* m_Name;
    std::atomic<ProfilerMetadataDescriptor*> m_Metadata{nullptr};

    std::atomic<ProfilerCounter*> m_Counter{nullptr};
    ProfilerMarker* m_NextStatic = nullptr; // the static markers, newest first
    std::atomic<Listener*> m_GpuListeners{nullptr};
};
