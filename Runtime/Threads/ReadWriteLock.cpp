/*
 * Lets go of the writer's hold and picks who goes next.
 */
#include "Runtime/Threads/ReadWriteLock.h"

void ReadWriteLock::WriteUnlock()
{
    uint64_t state = m_State.load();
    Assert(state >= kWriter && (state & kReaderMask) == 0, "only the writer unlocks for writers");
    uint64_t next, waitingReaders;
    do
    {
        waitingReaders = (state / kWaitingReader) & kReaderMask;
        // Waiting readers become active in the same swap, before they wake, so a new writer waits
        // for them.
        next = state - kWriter - waitingReaders * kWaitingReader + waitingReaders * kActiveReader;
    } while (!m_State.compare_exchange_weak(state, next));

    for (uint64_t i = 0; i < waitingReaders; ++i)
        m_ReaderSemaphore.Release();
    // With readers let in, the last one's ReadUnlock wakes the writer instead.
    if (waitingReaders == 0 && next >= kWriter)
        m_WriterSemaphore.Release();
}
