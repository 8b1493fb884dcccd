/*
 * Listens to a marker and turns its events into samples in a buffer of fixed size, or works as a
 * stopwatch when there is no marker. Values and times take separate paths from Listen. With
 * kRecorderSumFrame they gather in m_Sum until CloseFrame stores one sample for the whole frame;
 * otherwise they go into the buffer one by one. ProfilerRecorders owns the recorders, shares them
 * between callers under its mutex, and deletes them some time after the last Release, because
 * other threads may still be inside Listen.
 */
#include "Runtime/Profiler/ProfilerRecorder.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Profiler/ProfilerCounter.h"
#include "Runtime/Profiler/ProfilerManager.h"
#include "Runtime/Threads/CurrentThread.h"
#include "Stavlex/Timer.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace
{
uint64_t Now()
{
    return Stavlex_Timer_GetHighPrecisionTimerTicks();
}

uint64_t ToNanoseconds(uint64_t ticks)
{
    static const auto ratio = Stavlex_Timer_GetTicksToNanosecondsConversionRatio();
    // Adding half the denominator rounds to the nearest: at a ratio of 125/3, one tick gives (125
    // + 1) / 3 = 42.
    return (ticks * ratio.numerator + ratio.denominator / 2) / ratio.denominator;
}

/// Adds two values as counters write them.
uint64_t Add(uint64_t a, uint64_t b, uint8_t dataType)
{
    if (dataType == kProfilerFloat)
        return std::bit_cast<uint32_t>(std::bit_cast<float>(uint32_t(a)) + std::bit_cast<float>(uint32_t(b)));
    if (dataType == kProfilerDouble)
        return std::bit_cast<uint64_t>(std::bit_cast<double>(a) + std::bit_cast<double>(b));
    // Unsigned addition serves signed types too. As 32-bit integers, -1 plus 1 gives 0x100000000,
    // and ToInteger looks only at the low 32 bits, which are 0.
    return a + b;
}
} // namespace

// The listener points back at the recorder, which therefore must not move in memory.
ProfilerRecorder::ProfilerRecorder(ProfilerMarker* marker, uint32_t capacity, uint32_t options)
    : m_Marker(marker), m_Options(options), m_Samples(capacity, kMemProfiler)
{
    m_Listener.callback = &Listen;
    m_Listener.userData = this;
}

// --- Recording, on any thread ---

void ProfilerRecorder::Listen(ProfilerMarker&, uint16_t event, uint16_t count, const ProfilerMetadataValue* data,
                              void* userData)
{
    ProfilerRecorder& recorder = *static_cast<ProfilerRecorder*>(userData);
    // Zero stands for all threads.
    const uint64_t filter = recorder.m_ThreadFilter.load(std::memory_order_relaxed);
    if (filter != 0 && filter != CurrentThread::GetID())
        return;
    if (event == kProfilerSingle)
    {
        if (count > 0)
            recorder.RecordValue(*data);
        return;
    }
    // The graphics device sends the time along.
    uint64_t now = 0;
    if (!recorder.HasOption(kRecorderGpu))
        now = Now();
    else if (count > 0)
        memcpy(&now, data->data, std::min<size_t>(data->size, sizeof(now)));

    // RecordTime keeps its depth without a lock, so it needs the filter to hold it to one thread.
    // Times that are neither summed nor filtered are ignored.
    if (recorder.HasOption(kRecorderSumFrame))
        recorder.RecordTimeOfFrame(event, now);
    else if (filter != 0)
        recorder.RecordTime(event, now);
}

void ProfilerRecorder::RecordTimeOfFrame(uint16_t event, uint64_t now)
{
    ReadWriteSpinLock::AutoWriteLock lock(m_SumLock);
    if (event == kProfilerBegin)
    {
        ++m_Sum.count;
        ++m_Sum.depth;
        // Begins subtract and ends add, and the unsigned wraparound cancels out. Begins at 100 and
        // 110 with ends at 120 and 130 give 40, so nested or parallel samples each count in full.
        m_Sum.value -= now;
    }
    else if (m_Sum.depth > 0) // else it began in an earlier frame, which has counted it
    {
        --m_Sum.depth;
        m_Sum.value += now;
    }
}

void ProfilerRecorder::RecordTime(uint16_t event, uint64_t now)
{
    if (event == kProfilerBegin)
    {
        // Only the outermost sample is stored. Its slot holds the negated start until CloseSample
        // adds the end: -100 + 130 = 30.
        if (m_Sum.depth++ == 0)
            Store(-now, now, 1);
    }
    else if (m_Sum.depth > 0 && --m_Sum.depth == 0)
    {
        CloseSample(now);
    }
}

void ProfilerRecorder::RecordValue(const ProfilerMetadataValue& data)
{
    uint64_t value = 0;
    memcpy(&value, data.data, std::min<size_t>(data.size, sizeof(value)));
    if (!HasOption(kRecorderSumFrame))
    {
        Store(value, Now(), 1);
        return;
    }
    ReadWriteSpinLock::AutoWriteLock lock(m_SumLock);
    m_Sum.value = Add(m_Sum.value, value, data.type);
    ++m_Sum.count;
}

/// Returns null when the recorder is full.
ProfilerRecorder::Sample* ProfilerRecorder::ClaimSample()
{
    const uint64_t index = m_WriteIndex.fetch_add(1);
    if (index < m_Samples.size())
        return &m_Samples[index];
    // Without wrapping, the write index keeps growing past the size, so readers have to clamp it.
    if (!HasOption(kRecorderWrapAround) || m_Samples.empty())
        return nullptr;

    m_HasWrapped = true;
    const uint64_t slot = index % m_Samples.size();
    // With four slots, index 4 goes to slot 0 and sets the write index back to 1. If another
    // thread has taken index 5 in the meantime, the exchange fails, and that thread sets it to 2
    // after claiming slot 1.
    uint64_t expected = index + 1; // unless another thread has been here since
    m_WriteIndex.compare_exchange_strong(expected, slot + 1);
    return &m_Samples[slot];
}

void ProfilerRecorder::Store(uint64_t value, uint64_t time, uint32_t count)
{
    if (Sample* sample = ClaimSample())
    {
        sample->value = value;
        sample->time = HasOption(kRecorderStoreTime) ? time : 0;
        sample->count = count;
    }
}

/// Ends the sample that was claimed last.
void ProfilerRecorder::CloseSample(uint64_t now)
{
    // A begin that found the buffer full has still raised the write index, so the slot lies past
    // the end and there is nothing to close.
    const uint64_t slot = m_WriteIndex - 1;
    if (slot >= m_Samples.size())
        return;
    const uint64_t duration = m_Samples[slot].value + now;
    m_Samples[slot].value = HasOption(kRecorderGpu) ? duration : ToNanoseconds(duration);
}

// --- Control ---

void ProfilerRecorder::CloseFrame(uint64_t boundary)
{
    Sum sum;
    {
        ReadWriteSpinLock::AutoWriteLock lock(m_SumLock);
        // Taking and clearing the sum under one lock puts each event into one frame only.
        sum = std::exchange(m_Sum, {});
    }
    if (!IsOfCounter())
    {
        // Samples still open count up to the boundary: one that began at 100 adds -100 + 150 = 50
        // when the boundary is 150.
        sum.value += sum.depth * boundary;
        if (!HasOption(kRecorderGpu))
            sum.value = ToNanoseconds(sum.value);
    }
    // A frame without any samples is stored too, with a count of 0.
    Store(sum.value, 0, sum.count);
}

void ProfilerRecorder::Start()
{
    if (m_IsRunning)
        return;
    m_IsRunning = true;
    if (m_Marker)
    {
        // Cleared before the listener is added, since other threads may write to it from then on.
        m_Sum = {};
        m_Marker->AddListener(m_Listener,
                              HasOption(kRecorderGpu) ? ProfilerMarker::kGpuSamples : ProfilerMarker::kCpuSamples);
    }
    else
    {
        // While running, m_Elapsed is the start in ticks; after Stop it is the duration in
        // nanoseconds. Starting again discards the earlier duration.
        m_Elapsed = Now();
    }
}

void ProfilerRecorder::Stop()
{
    if (!m_IsRunning)
        return;
    m_IsRunning = false;
    if (!m_Marker)
    {
        m_Elapsed = ToNanoseconds(Now() - m_Elapsed);
        return;
    }
    m_Marker->RemoveListener(m_Listener,
                             HasOption(kRecorderGpu) ? ProfilerMarker::kGpuSamples : ProfilerMarker::kCpuSamples);
    // What is under way is kept: the sum of the frame so far is stored, or the open sample ends
    // now.
    if (HasOption(kRecorderSumFrame))
        CloseFrame(Now());
    else if (std::exchange(m_Sum.depth, 0) > 0)
        CloseSample(Now());
}

// Open samples are forgotten as well: their ends find a depth of 0 and are ignored. A running
// recorder keeps running.
void ProfilerRecorder::Reset()
{
    {
        ReadWriteSpinLock::AutoWriteLock lock(m_SumLock);
        m_Sum = {};
    }
    m_WriteIndex = 0;
    m_HasWrapped = false;
}

// Takes the ID of the calling thread, so it has to be called on the thread that is to be recorded.
void ProfilerRecorder::SetThreadFilter(bool onlyThisThread)
{
    m_ThreadFilter = onlyThisThread ? CurrentThread::GetID() : 0;
}

// --- Reading ---

bool ProfilerRecorder::IsValid() const
{
    return m_Marker && !(m_Marker->GetFlags() & kMarkerPlaceholder);
}

bool ProfilerRecorder::IsOfCounter() const
{
    return m_Marker && (m_Marker->GetFlags() & kMarkerCounter);
}

uint64_t ProfilerRecorder::GetCount() const
{
    return m_HasWrapped ? m_Samples.size() : std::min<uint64_t>(m_WriteIndex, m_Samples.size());
}

uint64_t ProfilerRecorder::GetLastRawValue() const
{
    if (!m_Marker)
        return GetCurrentRawValue();
    // The newest sample lies just before the write index, which may have run past the end of a
    // full buffer.
    const uint64_t end = std::min<uint64_t>(m_WriteIndex, m_Samples.size());
    if (end > 0)
        return m_Samples[end - 1].value;
    return m_HasWrapped ? m_Samples.back().value.load() : 0;
}

uint64_t ProfilerRecorder::GetCurrentRawValue() const
{
    if (!m_Marker)
        return m_IsRunning ? ToNanoseconds(Now() - m_Elapsed) : m_Elapsed;
    // A counter is asked directly, whether or not the recorder is running.
    if (const ProfilerCounter* counter = m_Marker->GetCounter())
        return counter->GetValue();
    if (!HasOption(kRecorderSumFrame))
        return GetLastRawValue();
    // The value and the depth have to come from the same moment, because open samples are counted
    // up to now.
    ReadWriteSpinLock::AutoReadLock lock(m_SumLock);
    return HasOption(kRecorderGpu) ? m_Sum.value : ToNanoseconds(m_Sum.value + m_Sum.depth * Now());
}

// Samples come in the order of the slots, not by age: after six samples, four slots hold the
// fifth, sixth, third and fourth. The index must be below the capacity.
ProfilerRecorder::Value ProfilerRecorder::GetSample(uint64_t index) const
{
    const Sample& sample = m_Samples[index];
    return {ToInteger(sample.value), sample.count, 0};
}

uint64_t ProfilerRecorder::CopySamples(Value* samples, uint64_t count, bool reset)
{
    count = std::min(count, GetCount());
    for (uint64_t i = 0; i < count; ++i)
        samples[i] = GetSample(i);
    if (reset)
        Reset();
    return count;
}

uint8_t ProfilerRecorder::GetDataType() const
{
    return m_Marker ? m_Marker->GetDataType() : uint8_t(kProfilerInt64);
}

uint8_t ProfilerRecorder::GetUnit() const
{
    return m_Marker ? m_Marker->GetUnit() : uint8_t(kProfilerNanoseconds);
}

// For 32-bit types only the low half counts: 0xFFFFFFFF is -1 when signed and 4294967295 when
// unsigned. Floating-point values lose their fraction, so 2.75 becomes 2, and an unknown type
// gives 0.
int64_t ProfilerRecorder::ToInteger(uint64_t value) const
{
    switch (GetDataType())
    {
    case 1:
    case kProfilerInt32:
        return int32_t(value);
    case kProfilerUInt32:
        return uint32_t(value);
    case kProfilerInt64:
    case kProfilerUInt64:
        return int64_t(value);
    case kProfilerFloat:
    case kProfilerDouble:
        return int64_t(ToDouble(value));
    default:
        return 0;
    }
}

double ProfilerRecorder::ToDouble(uint64_t value) const
{
    switch (GetDataType())
    {
    // Not left to ToInteger, which would make values from 2^63 upwards negative.
    case kProfilerUInt64:
        return double(value);
    case kProfilerFloat:
        return std::bit_cast<float>(uint32_t(value));
    case kProfilerDouble:
        return std::bit_cast<double>(value);
    default:
        return double(ToInteger(value));
    }
}

// --- All of them ---

ProfilerRecorders::~ProfilerRecorders()
{
    for (dynamic_array<ProfilerRecorder*>* recorders : {&m_Recorders, &m_Released, &m_ReleasedEarlier})
        for (ProfilerRecorder* recorder : *recorders)
        {
            // Takes the listener out of the marker's chain before its memory goes. Released
            // recorders have stopped already, so for them this does nothing.
            recorder->Stop();
            DeleteWithLabel(recorder, kMemProfiler);
        }
}

ProfilerRecorder* ProfilerRecorders::Create(ProfilerMarker* marker, int32_t capacity, uint32_t options)
{
    // Refuses a marker of times with neither option, since Listen would ignore its begins and
    // ends. A placeholder passes, as it may yet turn out to be a counter.
    if (marker && !(marker->GetFlags() & (kMarkerCounter | kMarkerPlaceholder)) &&
        !(options & (kRecorderSumFrame | kRecorderOnlyThisThread)))
        return nullptr;

    constexpr uint32_t kSharedOptions =
        kRecorderKeepAlive | kRecorderWrapAround | kRecorderSumFrame | kRecorderGpu | kRecorderMayShare;
    // Keeping a recorder alive implies sharing it. The options for starting and for the thread are
    // acted on below and not kept.
    const uint32_t kept =
        (options & (kRecorderWrapAround | kRecorderSumFrame | kRecorderStoreTime | kRecorderGpu)) |
        (options & kRecorderKeepAlive ? kRecorderKeepAlive | kRecorderMayShare : options & kRecorderMayShare);

    Mutex::AutoLock lock(m_Mutex);
    ProfilerRecorder* recorder = nullptr;
    // Sharing takes the same marker, capacity and shared options; a negative capacity counts as 0.
    if (kept & kRecorderMayShare)
        for (ProfilerRecorder* known : m_Recorders)
            if (known->m_Marker == marker && known->GetCapacity() == uint64_t(std::max(capacity, 0)) &&
                (known->m_Options & kSharedOptions) == (kept & kSharedOptions))
                recorder = known;

    const bool isNew = !recorder;
    if (isNew)
    {
        void* memory = AllocateWithLabel(sizeof(ProfilerRecorder), alignof(ProfilerRecorder), kMemProfiler);
        recorder = new (memory) ProfilerRecorder(marker, uint32_t(std::max(capacity, 0)), kept);
        m_Recorders.push_back(recorder);
    }
    else
    {
        // Each caller that is given the recorder owes a Release of its own.
        ++recorder->m_ReferenceCount;
    }
    if (options & kRecorderOnlyThisThread)
        recorder->SetThreadFilter(true);
    // The thread filter is already set, so a new recorder does not pick up other threads first. A
    // shared one is left running or stopped as it was.
    if (isNew && (options & kRecorderStartAtOnce))
        recorder->Start();
    return recorder;
}

// The manager must still exist. Only the last Release stops the recorder.
void ProfilerRecorder::Release()
{
    ProfilerRecorders& all = ProfilerManager::Get()->GetRecorders();
    Mutex::AutoLock lock(all.m_Mutex);
    if (--m_ReferenceCount != 0)
        return;
    // This can call the counter's lastListenerRemoved while the mutex is held.
    Stop();
    erase(all.m_Recorders, this);
    all.m_Released.push_back(this);
}

void ProfilerRecorders::CloseFrame(FrameKind kind, uint64_t boundary)
{
    Mutex::AutoLock lock(m_Mutex);
    for (ProfilerRecorder* recorder : m_Recorders)
    {
        if (!recorder->m_IsRunning || !recorder->m_Marker || !recorder->HasOption(kRecorderSumFrame))
            continue;
        const bool isGpuMarker = recorder->m_Marker->GetFlags() & kMarkerGpu;
        // Frames of CPU times and of measured GPU times are closed by separate calls, each with
        // its own boundary, so a recorder must react only to the kind that fits its options and
        // marker.
        const FrameKind itsKind = recorder->HasOption(kRecorderGpu) ? kMeasuredFrameOfGpu
                                  : isGpuMarker                     ? kCpuFrameOfGpu
                                                                    : kCpuFrame;
        if (itsKind == kind && (kind != kMeasuredFrameOfGpu || isGpuMarker))
            recorder->CloseFrame(boundary);
    }
}

void ProfilerRecorders::StopForUnloading()
{
    Mutex::AutoLock lock(m_Mutex);
    for (ProfilerRecorder* recorder : m_Recorders)
        if (!recorder->HasOption(kRecorderKeepAlive))
        {
            // Stopped recorders stay in the list until their owners release them.
            recorder->Stop();
            recorder->m_Options &= ~kRecorderMayShare; // new scripts get new ones
        }
}

// A released recorder survives one call and is deleted by the second: the first only moves it to
// m_ReleasedEarlier. This gives threads that were still walking the marker's chain time to leave
// Listen.
void ProfilerRecorders::DeleteReleased()
{
    Mutex::AutoLock lock(m_Mutex);
    for (ProfilerRecorder* recorder : m_ReleasedEarlier)
        DeleteWithLabel(recorder, kMemProfiler);
    m_ReleasedEarlier.clear();
    std::swap(m_Released, m_ReleasedEarlier);
}
