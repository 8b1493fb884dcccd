/*
 * Hands each event of a marker to the listeners chained to it, with one chain for CPU samples and
 * one for GPU samples. The chains run through the listeners themselves, so nothing is allocated.
 * One lock, shared by all markers, orders the changes, while an event walks its chain without
 * locking. The first CPU listener to arrive and the last to go are reported to the marker's
 * counter, if it has one.
 */
#include "Runtime/Profiler/ProfilerMarker.h"

#include "Runtime/Profiler/ProfilerCounter.h"
#include "Runtime/Threads/ReadWriteSpinLock.h"

namespace
{
ReadWriteSpinLock s_ListenersLock; // for changing the chains; walking one needs none

void Call(ProfilerMarker::Listener* listener, ProfilerMarker& marker, uint16_t event, uint16_t count,
          const ProfilerMetadataValue* data)
{
    for (; listener; listener = listener->next.load(std::memory_order_acquire))
        listener->callback(marker, event, count, data, listener->userData);
}
} // namespace

void ProfilerMarker::Emit(uint16_t event, uint16_t count, const ProfilerMetadataValue* data)
{
    Call(m_Listeners.load(std::memory_order_acquire), *this, event, count, data);
}

void ProfilerMarker::EmitGpuSample(uint16_t event, uint64_t value)
{
    // Points at the parameter, so a listener that wants the value later must copy it.
    const ProfilerMetadataValue data{kProfilerUInt64, sizeof(value), &value};
    Call(m_GpuListeners.load(std::memory_order_acquire), *this, event, 1, &data);
}

uint8_t ProfilerMarker::GetDataType() const
{
    if (!(GetFlags() & kMarkerCounter))
        return kProfilerInt64;
    // The first value described gives a counter its type; without a description it counts as a
    // 32-bit integer.
    const ProfilerMetadataDescriptor* descriptor = GetMetadata();
    return descriptor ? descriptor->type : uint8_t(kProfilerInt32);
}

uint8_t ProfilerMarker::GetUnit() const
{
    if (!(GetFlags() & kMarkerCounter))
        return kProfilerNanoseconds;
    const ProfilerMetadataDescriptor* descriptor = GetMetadata();
    return descriptor ? descriptor->unit : 0;
}

void ProfilerMarker::AddListener(Listener& listener, Samples samples)
{
    Listener* previous;
    {
        ReadWriteSpinLock::AutoWriteLock lock(s_ListenersLock);
        previous = GetListeners(samples).load();
        listener.next.store(previous, std::memory_order_relaxed);
        // Stored last and with release order, so a thread that finds the listener here also sees
        // its `next`.
        GetListeners(samples).store(&listener, std::memory_order_release);
    }
    const ProfilerCounter* counter = GetCounter();
    if (!previous && samples == kCpuSamples && counter && counter->firstListenerAdded)
        counter->firstListenerAdded(counter->userData);
}

void ProfilerMarker::RemoveListener(Listener& listener, Samples samples)
{
    {
        ReadWriteSpinLock::AutoWriteLock lock(s_ListenersLock);
        std::atomic<Listener*>* link = &GetListeners(samples);
        while (link->load() != &listener)
        {
            // The end of the chain: it was not listening, so the counter is not told.
            if (!link->load())
                return;
            link = &link->load()->next;
        }
        link->store(listener.next.load(), std::memory_order_release); // `listener.next` stays, for threads on their way
    }
    const ProfilerCounter* counter = GetCounter();
    if (!HasListeners(samples) && samples == kCpuSamples && counter && counter->lastListenerRemoved)
        counter->lastListenerRemoved(counter->userData);
}
