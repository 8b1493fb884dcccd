#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Threads/Semaphore.h"

#include <cstring>
#include <type_traits>

/// A stream of bytes from one thread to another, as fast as memory while neither has to wait:
///
///     ThreadedStreamBuffer stream(ThreadedStreamBuffer::kThreaded, 1 << 20, kMemGfxThread);
///     // the writer                                  // the reader
///     stream.WriteValue(kDraw);                      switch (stream.ReadValue<Command>())
///     stream.WriteValue(parameters);                 ... stream.ReadValue<DrawParameters>() ...
///     stream.SubmitWrite();                          stream.ReleaseRead();
///
/// The reader must ask for the same sizes and alignments in the same order as the writer: that alone tells it where the
/// ring starts again. What it has read stays in place until it releases it. No item may take more than half of the
/// ring; larger ones go through WriteStreamingData.
class ThreadedStreamBuffer
{
public:
    enum Mode : uint32_t
    {
        kThreaded = 0,       ///< a ring, for two threads
        kSingleThreaded = 1, ///< nothing yet: grows like the next
        kGrowable = 2,       ///< one block that grows, first written and then read
        kBlocks = 3          ///< see ThreadedBlockAllocatingBuffer
    };

    /// Called with true before the thread sleeps, and with false afterwards.
    using WaitHook = void (*)(bool beginWait);

    explicit ThreadedStreamBuffer(MemLabelId label) : m_Label(label) {}
    ThreadedStreamBuffer(Mode mode, uint32_t size, MemLabelId label) : ThreadedStreamBuffer(label)
    {
        Create(mode, size);
    }
    ThreadedStreamBuffer(const ThreadedStreamBuffer&) = delete;
    virtual ~ThreadedStreamBuffer();

    void Create(Mode mode, uint32_t size);

    // --- The writer's side ---

    /// Gives room for one item. Fill it before you ask for the next.
    void* GetWriteSpace(uint32_t size, uint32_t alignment = kMinimumAlignment)
    {
        Range range = MakeRange(m_Writer, size, alignment);
        if (range.end > m_Writer.limit) [[unlikely]]
            range = HandleWriteOverflow(range);
        m_Writer.position = range.end;
        return m_Writer.buffer + range.begin;
    }

    template <class T>
    void WriteValue(const T& value)
    {
        WriteArray(&value, 1);
    }
    template <class T>
    void WriteArray(const T* values, uint32_t count)
    {
        static_assert(std::is_trivially_copyable_v<T>);
        memcpy(GetWriteSpace(count * sizeof(T), alignof(T)), values, count * sizeof(T));
    }

    /// Sends data of any size, in chunks that the reader can take while the next is written.
    void WriteStreamingData(const void* source, uint32_t size, uint32_t alignment = kMinimumAlignment,
                            uint32_t chunkSize = kDefaultChunkSize);

    /// Shows the reader what has been written, and wakes it if it waits.
    void SubmitWrite()
    {
        PublishWrite();
        SignalReader();
    }
    /// Does the same, and tells the reader that nothing follows for a while: it sleeps as soon as it has read
    /// everything, instead of looking for more.
    void SubmitWriteBeforePause()
    {
        m_PauseTotal.store(m_Writer.position + m_Writer.lapBase, std::memory_order_relaxed);
        SubmitWrite();
    }

    /// Submits one of many items, without waiting until all processors see it. A reader that falls asleep at this very
    /// moment may learn of it only by the next SubmitWrite: that must come before the writer waits for anything.
    void OfferWrite()
    {
        m_WriteTotal.store(m_Writer.position + m_Writer.lapBase, std::memory_order_release);
        SignalReader();
    }

    /// The largest item that may be written in one piece. Also a good amount to submit at the latest.
    uint32_t GetFlushThreshold() const { return m_FlushThreshold; }

    // --- The reader's side ---

    /// The next item, as soon as it is there.
    const void* GetReadData(uint32_t size, uint32_t alignment = kMinimumAlignment)
    {
        Range range = MakeRange(m_Reader, size, alignment);
        if (range.end > m_Reader.limit) [[unlikely]]
            range = HandleReadOverflow(range);
        m_Reader.position = range.end;
        return m_Reader.buffer + range.begin;
    }

    template <class T>
    const T& ReadValue()
    {
        return *ReadArray<T>(1);
    }
    template <class T>
    const T* ReadArray(uint32_t count)
    {
        static_assert(std::is_trivially_copyable_v<T>);
        return static_cast<const T*>(GetReadData(count * sizeof(T), alignof(T)));
    }

    /// The counterpart of WriteStreamingData, with the same arguments. Skips the data when there is no destination.
    void ReadStreamingData(void* destination, uint32_t size, uint32_t alignment = kMinimumAlignment,
                           uint32_t chunkSize = kDefaultChunkSize);

    /// Gives what has been read back to the writer, and wakes it if it waits.
    void ReleaseRead();

    /// Whether the writer has submitted something that has not been read.
    bool HasData() const { return int32_t(m_WriteTotal.load() - (m_Reader.position + m_Reader.lapBase)) > 0; }

    // --- Settings, made before the threads meet ---

    void SetReaderWaitHook(WaitHook hook) { m_ReaderWaitHook = hook; }
    void SetWriterWaitHook(WaitHook hook) { m_WriterWaitHook = hook; }
    /// Called while the reader waits. It returns true when it did something useful, so that the reader does not sleep
    /// yet.
    void SetIdleHook(bool (*hook)()) { m_IdleHook = hook; }
    /// Called while the reader waits, and whenever it is woken.
    void SetPollHook(void (*hook)(ThreadedStreamBuffer& buffer)) { m_PollHook = hook; }
    /// Sets how many processor pauses a side waits before it sleeps.
    void SetSpinCount(uint32_t count) { m_SpinCount = count; }

protected:
    static constexpr uint32_t kMinimumAlignment = 4;
    static constexpr uint32_t kDefaultChunkSize = 4096;

    struct Range
    {
        uint32_t begin;
        uint32_t end;
    };

    /// The positions that one side knows without asking the other.
    struct alignas(64) View
    {
        uint8_t* buffer = nullptr;
        uint32_t position = 0; ///< of the next item
        uint32_t limit = 0;    ///< how far it may go
        uint32_t size = 0;
        uint32_t lapBase = 0; ///< bytes in the laps before this one
    };

    /// Called when the range passes the limit. Waits until it may be used, perhaps elsewhere.
    virtual Range HandleReadOverflow(Range range);
    virtual Range HandleWriteOverflow(Range range);

    void SetFlushThreshold(uint32_t bytes);
    void PublishWrite() { m_WriteTotal.store(m_Writer.position + m_Writer.lapBase); }
    void WaitForData(uint32_t end);

    /// Wakes the reader if it waits, or in any case with `always`.
    friend void ThreadedBufferSignalReader(ThreadedStreamBuffer& buffer, bool always);
    friend void ThreadedBufferSignalWriter(ThreadedStreamBuffer& buffer, bool always);
    void SignalReader()
    {
        if (m_ReaderWaiting.load() && m_ReaderWaiting.exchange(false))
            m_ReaderSemaphore.Signal();
    }
    void SignalWriter()
    {
        if (m_WriterWaiting.load() && m_WriterWaiting.exchange(false))
            m_WriterSemaphore.Signal();
    }

    template <class Condition>
    void WaitAsReader(Condition isReady)
    {
        for (uint32_t spins = 0; !isReady();)
        {
            if (KeepReaderBusy(spins))
                continue;
            // The side that takes the flag back decides: this thread goes on, or the writer has signalled and the sleep
            // is short.
            m_ReaderWaiting.store(true);
            if (isReady() && m_ReaderWaiting.exchange(false))
                return;
            SleepAsReader();
        }
    }

    MemLabelId m_Label;
    Mode m_Mode = kSingleThreaded;
    uint32_t m_FlushThreshold = kUnlimited;
    uint32_t m_SpinCount = 10000;

    // Positions of the two sides in the whole stream. They wrap around; only differences count.
    alignas(64) std::atomic<uint32_t> m_ReadTotal{0};
    std::atomic<bool> m_WriterWaiting{false};
    alignas(64) std::atomic<uint32_t> m_WriteTotal{0};
    std::atomic<bool> m_ReaderWaiting{false};
    std::atomic<uint32_t> m_PauseTotal{1}; ///< the write total when the writer last paused; none is odd

    View m_Reader;
    WaitHook m_ReaderWaitHook = nullptr;
    bool (*m_IdleHook)() = nullptr;
    void (*m_PollHook)(ThreadedStreamBuffer& buffer) = nullptr;
    View m_Writer;
    WaitHook m_WriterWaitHook = nullptr;

    Semaphore m_ReaderSemaphore;
    Semaphore m_WriterSemaphore;

private:
    static constexpr uint32_t kUnlimited = 0x7FFFFFFF;

    static Range MakeRange(const View& view, uint32_t size, uint32_t alignment)
    {
        alignment = alignment > kMinimumAlignment ? alignment : kMinimumAlignment;
        const uint32_t begin = AlignUp(view.position, alignment);
        return {begin, begin + AlignUp(size, kMinimumAlignment)};
    }

    bool KeepReaderBusy(uint32_t& spins);
    void SleepAsReader();
    Range StartNextLap(View& view, Range range);
    Range Grow(Range range);
    void WaitForRoom(uint32_t end);
};

/// For a reader that may wait for something else than data: with `always` it is woken also when the stream does not
/// know that it waits.
void ThreadedBufferSignalReader(ThreadedStreamBuffer& buffer, bool always);
void ThreadedBufferSignalWriter(ThreadedStreamBuffer& buffer, bool always);
