/*
 * Holds the slow paths of the stream, taken when an item passes the limit that a side has cached.
 * That side computes a new limit from the total the other side has published, and waits until the
 * item lies within it. Waiting means to spin, then to raise a flag, look once more and sleep on a
 * semaphore. SubmitWrite and ReleaseRead publish their total before they look at the flag, so
 * either they see the flag or the waiting side sees the total. In the growable modes the writer
 * enlarges the buffer instead.
 */
#include "Runtime/Threads/ThreadedStreamBuffer.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Threads/ProcessorPause.h"

#include <algorithm>

namespace
{
constexpr uint64_t kBufferAlignment = 64;

/// Called before a waiting side looks again. Each look takes the other side's total out of its cache, and so holds up
/// the very thread that is waited for.
void PauseBetweenLooks(uint32_t& spins)
{
    constexpr uint32_t kPauses = 64;
    for (uint32_t i = 0; i < kPauses; ++i)
        ProcessorPause();
    // Counts pauses, not looks: with m_SpinCount at 10000 a side gives up after 157 rounds, which
    // are 10048 pauses.
    spins += kPauses;
}
} // namespace

ThreadedStreamBuffer::~ThreadedStreamBuffer()
{
    if (m_Mode != kBlocks)
        FreeWithLabel(m_Writer.buffer, m_Label);
}

void ThreadedStreamBuffer::Create(Mode mode, uint32_t size)
{
    m_Mode = mode;
    SetFlushThreshold(size);
    if (size == 0)
        return;
    m_Writer.buffer = static_cast<uint8_t*>(AllocateWithLabel(size, kBufferAlignment, m_Label));
    m_Writer.size = m_Writer.limit = size;
    m_Reader.buffer = m_Writer.buffer;
    m_Reader.size = size;
}

void ThreadedStreamBuffer::SetFlushThreshold(uint32_t bytes)
{
    // Half, because an item moved to the start of the ring can only get the bytes before the old
    // position. In a ring of 1000, an item of 600 at position 500 would wait forever.
    m_FlushThreshold = m_Mode == kThreaded || m_Mode == kBlocks ? bytes / 2 : kUnlimited;
}

/// An item that does not fit into the rest of the ring goes to its start.
ThreadedStreamBuffer::Range ThreadedStreamBuffer::StartNextLap(View& view, Range range)
{
    if (range.end <= view.size)
        return range;
    view.position = 0;
    // In a ring of 1024, an item of 40 at position 1000 goes to 0 to 40; the 24 skipped bytes
    // count as used on both sides.
    view.lapBase += view.size;
    return {0, range.end - range.begin};
}

// --- Reading ---

ThreadedStreamBuffer::Range ThreadedStreamBuffer::HandleReadOverflow(Range range)
{
    range = StartNextLap(m_Reader, range);
    WaitForData(range.end);
    return range;
}

void ThreadedStreamBuffer::WaitForData(uint32_t end)
{
    WaitAsReader(
        [&]
        {
            // Negative when the reader has begun a lap that the writer has not: 1000 - 1024 gives
            // -24, thus a limit of 0. The signed difference also holds when the totals wrap.
            const int32_t data = int32_t(m_WriteTotal.load() - m_Reader.lapBase);
            m_Reader.limit = uint32_t(std::clamp<int32_t>(data, 0, int32_t(m_Reader.size)));
            return end <= m_Reader.limit;
        });
}

/// Returns false when the reader has looked often enough and should sleep.
bool ThreadedStreamBuffer::KeepReaderBusy(uint32_t& spins)
{
    if (m_PollHook)
        m_PollHook(*this);
    if (m_IdleHook && m_IdleHook())
        spins = 0;
    else
        PauseBetweenLooks(spins);
    const bool isWriterPausing = m_WriteTotal.load() == m_PauseTotal.load(std::memory_order_relaxed);
    if (spins <= m_SpinCount && !isWriterPausing)
        return true;
    spins = 0;
    return false;
}

void ThreadedStreamBuffer::SleepAsReader()
{
    SignalWriter(); // or both could sleep
    if (m_ReaderWaitHook)
        m_ReaderWaitHook(true);
    m_ReaderSemaphore.WaitForSignal();
    if (m_PollHook)
        m_PollHook(*this);
    if (m_ReaderWaitHook)
        m_ReaderWaitHook(false);
}

void ThreadedStreamBuffer::ReleaseRead()
{
    m_ReadTotal.store(m_Reader.position + m_Reader.lapBase);
    SignalWriter();
}

// --- Writing ---

ThreadedStreamBuffer::Range ThreadedStreamBuffer::HandleWriteOverflow(Range range)
{
    if (m_Mode != kThreaded)
        return Grow(range);
    SubmitWrite(); // the reader can only make room by reading
    range = StartNextLap(m_Writer, range);
    WaitForRoom(range.end);
    return range;
}

ThreadedStreamBuffer::Range ThreadedStreamBuffer::Grow(Range range)
{
    constexpr uint32_t kSmallest = 4096;
    // For 6000 bytes at position 4000 of 4096, the end at 10000 beats the doubled 8192.
    const uint32_t size = std::max({range.end, kSmallest, 2 * m_Writer.size});
    m_Writer.buffer = static_cast<uint8_t*>(ReallocateWithLabel(m_Writer.buffer, size, kBufferAlignment, m_Label));
    m_Writer.size = m_Writer.limit = size;
    m_Reader.buffer = m_Writer.buffer;
    m_Reader.size = size;
    return range;
}

void ThreadedStreamBuffer::WaitForRoom(uint32_t end)
{
    const auto isThereRoom = [&]
    {
        // In the second lap of a ring of 1024, with 300 bytes released, the writer may go up to
        // 1024 + 300 - 1024 = 300.
        const int32_t room = int32_t(m_Writer.size + m_ReadTotal.load() - m_Writer.lapBase);
        m_Writer.limit = uint32_t(std::clamp<int32_t>(room, 0, int32_t(m_Writer.size)));
        return end <= m_Writer.limit;
    };
    for (uint32_t spins = 0; !isThereRoom();)
    {
        PauseBetweenLooks(spins);
        if (spins <= m_SpinCount)
            continue;
        spins = 0;
        m_WriterWaiting.store(true); // as in WaitAsReader
        // If the flag is gone, the reader has signalled already, and the sleep below must use up
        // that signal.
        if (isThereRoom() && m_WriterWaiting.exchange(false))
            return;
        SignalReader();
        if (m_WriterWaitHook)
            m_WriterWaitHook(true);
        m_WriterSemaphore.WaitForSignal();
        if (m_WriterWaitHook)
            m_WriterWaitHook(false);
    }
}

// --- Data of any size: how much there is, then the chunks, which keep the alignment of what follows ---

void ThreadedStreamBuffer::WriteStreamingData(const void* source, uint32_t size, uint32_t alignment, uint32_t chunkSize)
{
    WriteValue(size);
    for (uint32_t done = 0; done < size;)
    {
        const uint32_t chunk = std::min(size - done, chunkSize);
        memcpy(GetWriteSpace(AlignUp(chunk, alignment), alignment), static_cast<const char*>(source) + done, chunk);
        SubmitWrite();
        done += chunk;
    }
    SubmitWrite();
}

void ThreadedStreamBuffer::ReadStreamingData(void* destination, uint32_t size, uint32_t alignment, uint32_t chunkSize)
{
    // The size comes from the caller; the written one is read only to stay in step.
    ReadValue<uint32_t>();
    for (uint32_t done = 0; done < size;)
    {
        const uint32_t chunk = std::min(size - done, chunkSize);
        const void* data = GetReadData(AlignUp(chunk, alignment), alignment);
        if (destination)
            memcpy(static_cast<char*>(destination) + done, data, chunk);
        ReleaseRead();
        done += chunk;
    }
    ReleaseRead();
}

void ThreadedBufferSignalReader(ThreadedStreamBuffer& buffer, bool always)
{
    // The exchange comes first so that it clears the flag even with `always`; otherwise a second
    // signal could follow for one wait.
    if (buffer.m_ReaderWaiting.exchange(false) || always)
        buffer.m_ReaderSemaphore.Signal();
}

void ThreadedBufferSignalWriter(ThreadedStreamBuffer& buffer, bool always)
{
    if (buffer.m_WriterWaiting.exchange(false) || always)
        buffer.m_WriterSemaphore.Signal();
}
