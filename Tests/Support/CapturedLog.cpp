/*
 * Registers a static callback at the engine's log event, with the object itself as user data, and
 * gathers each message under a mutex until somebody takes the text.
 */
#include "Tests/Support/CapturedLog.h"

#include "Runtime/Core/GlobalCallbacks.h"

#include <utility>

CapturedLog::CapturedLog()
{
    GlobalCallbacks::Get().logEntrySubmitted.Register(&Collect, this);
}

CapturedLog::~CapturedLog()
{
    GlobalCallbacks::Get().logEntrySubmitted.Unregister(&Collect, this);
}

std::string CapturedLog::TakeText()
{
    Mutex::AutoLock lock(m_Mutex);
    return std::exchange(m_Text, std::string());
}

void CapturedLog::Collect(void* userData, const LogEntry& entry, LogType, bool)
{
    auto& log = *static_cast<CapturedLog*>(userData);
    Mutex::AutoLock lock(log.m_Mutex);
    log.m_Text.append(entry.message).append("\n");
}
