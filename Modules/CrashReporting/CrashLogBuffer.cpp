/*
 * Keeps a ring of recent log messages: Append fills the slot past the newest and drops the oldest,
 * Resize trims, and both hold the mutex.
 */
#include "Modules/CrashReporting/CrashLogBuffer.h"

#include <cstring>

void CrashLogBuffer::Append(const char* text, uint64_t timeStamp, uint32_t frameCount, int16_t type)
{
    Mutex::AutoLock lock(m_Mutex);
    if (m_Size == 0)
        return;
    const uint64_t end = m_End;
    Slot& slot = m_Slots[end % std::size(m_Slots)];
    const size_t size = strnlen(text, CrashReportLogMessage::kMaxTextSize);
    memcpy(slot.text, text, size);
    slot.text[size] = '\0';
    slot.timeStamp = timeStamp;
    slot.frameCount = frameCount;
    slot.type = type;
    // Stored only after the slot is filled, so that m_End doesn't cover a half-written message.
    m_End = end + 1;
    // With m_Size 10, message number 10 moves m_Begin from 0 to 1.
    if (end + 1 - m_Begin > m_Size)
        m_Begin = end + 1 - m_Size;
}

dynamic_array<CrashReportLogMessage> CrashLogBuffer::GetMessages() const
{
    Mutex::AutoLock lock(m_Mutex);
    dynamic_array<CrashReportLogMessage> messages;
    VisitMessages(
        [&](const Slot& slot) {
            messages.push_back({slot.text, slot.timeStamp, slot.frameCount, slot.type});
        });
    return messages;
}

void CrashLogBuffer::Resize(uint32_t size)
{
    Mutex::AutoLock lock(m_Mutex);
    m_Size = std::min(size, kMaxSize);
    if (m_End - m_Begin > m_Size)
        m_Begin = m_End - m_Size;
}
