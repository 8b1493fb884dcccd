#pragma once

#include "Modules/CrashReporting/CrashReport.h"
#include "Runtime/Threads/Mutex.h"

#include <algorithm>
#include <atomic>

/// The last messages of the log, for crash reports. Any thread.
///
/// A process that dies reads them without a lock. So they lie in fixed slots, one more than there can be messages: the
/// next one is written where nobody looks, and becomes visible as a whole.
class CrashLogBuffer
{
public:
    static constexpr uint32_t kMaxSize = 50;

    struct Slot
    {
        uint64_t timeStamp;
        uint32_t frameCount;
        int16_t type;
        char text[CrashReportLogMessage::kMaxTextSize + 1];
    };

    CrashLogBuffer() = default;
    CrashLogBuffer(const CrashLogBuffer&) = delete;

    void Append(const char* text, uint64_t timeStamp, uint32_t frameCount, int16_t type);
    dynamic_array<CrashReportLogMessage> GetMessages() const; ///< the oldest first

    /// How many messages are kept, at most kMaxSize. Of those that are there, the newest stay.
    void Resize(uint32_t size);
    uint32_t GetSize() const { return m_Size; }

    /// Reads without a lock, for a process that dies.
    template <class Visit>
    void VisitMessages(Visit visit) const
    {
        const uint64_t end = m_End;
        for (uint64_t i = std::max(m_Begin.load(), end - std::min<uint64_t>(end, kMaxSize)); i < end; ++i)
            visit(m_Slots[i % std::size(m_Slots)]);
    }

private:
    mutable Mutex m_Mutex;
    Slot m_Slots[kMaxSize + 1];
    // Messages are numbered from the first one on: visible are those from m_Begin to the one before m_End.
    std::atomic<uint64_t> m_Begin{0};
    std::atomic<uint64_t> m_End{0};
    std::atomic<uint32_t> m_Size{10};
};
