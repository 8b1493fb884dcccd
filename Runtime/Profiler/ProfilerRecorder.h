#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Threads/Mutex.h"
#include "Runtime/Threads/ReadWriteSpinLock.h"

/// The numbers are known to scripts.
enum ProfilerRecorderOptions : uint32_t
{
    kRecorderStartAtOnce = 0x1, ///< when it is new
    kRecorderKeepAlive = 0x2,   ///< goes on when the scripts are unloaded; may be shared
    kRecorderOnlyThisThread = 0x4,
    kRecorderWrapAround = 0x8, ///< a full one keeps the newest samples instead of the oldest
    kRecorderSumFrame = 0x10,  ///< one sample for each frame
    kRecorderStoreTime = 0x20,
    kRecorderGpu = 0x40, ///< of times that the graphics device measured
    kRecorderMayShare = 0x80,
};

/// Keeps the last samples of a marker or a counter: one for each call, or one for each frame.
///
///     ProfilerRecorder* recorder =
///         ProfilerManager::Get()->GetRecorders().Create(marker, 60, kRecorderSumFrame | kRecorderStartAtOnce);
///     ...
///     int64_t nanoseconds = recorder->GetLastValue();
///     recorder->Release();
///
/// Without a marker it measures the time between start and stop. Samples come from any thread; the rest is for the main
/// thread.
class ProfilerRecorder
{
public:
    /// A value as scripts see it.
    struct Value
    {
        int64_t value;
        int64_t count; ///< how many samples are summed
        int64_t reserved;
    };

    void Start();
    void Stop();
    void Reset();
    void Release(); ///< the last reference stops it and gives it up

    /// With false, it records all threads; otherwise only the calling one.
    void SetThreadFilter(bool onlyThisThread);

    bool IsValid() const; ///< false while its marker was looked up, but not created
    bool IsRunning() const { return m_IsRunning; }
    bool HasWrapped() const { return m_HasWrapped; }
    uint64_t GetCapacity() const { return m_Samples.size(); }
    uint64_t GetCount() const;

    int64_t GetLastValue() const { return ToInteger(GetLastRawValue()); }
    double GetLastValueAsDouble() const { return ToDouble(GetLastRawValue()); }
    /// The sum of the frame so far, the value of the counter, or the time since the start.
    int64_t GetCurrentValue() const { return ToInteger(GetCurrentRawValue()); }
    double GetCurrentValueAsDouble() const { return ToDouble(GetCurrentRawValue()); }

    Value GetSample(uint64_t index) const; ///< below the capacity
    /// Returns how many there were, but at most `count`.
    uint64_t CopySamples(Value* samples, uint64_t count, bool reset);

    ProfilerMarker* GetMarker() const { return m_Marker; }
    uint8_t GetDataType() const;
    uint8_t GetUnit() const;

private:
    friend class ProfilerRecorders;

    /// Written by one thread while others read.
    struct alignas(32) Sample
    {
        std::atomic<uint64_t> value{0};
        std::atomic<uint64_t> time{0};
        std::atomic<uint32_t> count{0};
    };

    /// The sum of the present frame.
    struct Sum
    {
        uint64_t value = 0;
        uint32_t count = 0;
        uint32_t depth = 0; // samples that have begun and not ended
    };

    ProfilerRecorder(ProfilerMarker* marker, uint32_t capacity, uint32_t options);

    static void Listen(ProfilerMarker& marker, uint16_t event, uint16_t count, const ProfilerMetadataValue* data,
                       void* recorder);
    void RecordTime(uint16_t event, uint64_t now);
    void RecordTimeOfFrame(uint16_t event, uint64_t now);
    void RecordValue(const ProfilerMetadataValue& data);

    Sample* ClaimSample();
    void Store(uint64_t value, uint64_t time, uint32_t count);
    void CloseSample(uint64_t now);
    void CloseFrame(uint64_t boundary);

    bool HasOption(ProfilerRecorderOptions option) const { return m_Options & option; }
    bool IsOfCounter() const;
    uint64_t GetLastRawValue() const;
    uint64_t GetCurrentRawValue() const;
    int64_t ToInteger(uint64_t value) const;
    double ToDouble(uint64_t value) const;

    ProfilerMarker* const m_Marker;
    uint32_t m_Options;
    std::atomic<uint64_t> m_ThreadFilter{0};
    std::atomic<bool> m_IsRunning{false};
    int32_t m_ReferenceCount = 1; // under the list's mutex

    mutable ReadWriteSpinLock m_SumLock;
    Sum m_Sum; // without kRecorderSumFrame only the depth counts, on one thread

    std::atomic<uint64_t> m_WriteIndex{0};
    std::atomic<bool> m_HasWrapped{false};
    dynamic_array<Sample> m_Samples;
    uint64_t m_Elapsed = 0; // without a marker: the start in ticks while running, then nanoseconds

    ProfilerMarker::Listener m_Listener;
};

/// All recorders; belongs to the profiler manager.
class ProfilerRecorders
{
public:
    static constexpr char kNotSupported[] = "ProfilerRecorder can collect samples from ProfilerMarkers only with "
                                            "SumAllSamplesInFrame or CollectOnlyOnCurrentThread flags";

    ~ProfilerRecorders();

    /// Without a marker, it measures the time between start and stop. Returns null for the reason in kNotSupported. The
    /// caller releases it.
    ProfilerRecorder* Create(ProfilerMarker* marker, int32_t capacity, uint32_t options);

    enum FrameKind
    {
        kCpuFrame,          ///< of the player loop
        kCpuFrameOfGpu,     ///< of the graphics device, for its own markers
        kMeasuredFrameOfGpu ///< when the device delivers its times
    };
    /// Makes a sample of what the recorders of one kind have summed.
    void CloseFrame(FrameKind kind, uint64_t boundary);

    /// Called before the scripts are unloaded: it stops recorders that would not go on. Release those that you hold as
    /// usual.
    void StopForUnloading();

    /// Called at the start of each frame.
    void DeleteReleased();

private:
    friend class ProfilerRecorder;

    Mutex m_Mutex;
    dynamic_array<ProfilerRecorder*> m_Recorders{kMemProfiler};

    // Another thread may still be in a listener: a released recorder outlives the next frame.
    dynamic_array<ProfilerRecorder*> m_Released{kMemProfiler};
    dynamic_array<ProfilerRecorder*> m_ReleasedEarlier{kMemProfiler};
};
