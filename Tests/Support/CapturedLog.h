#pragma once

#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Logging/LogType.h"
#include "Runtime/Threads/Mutex.h"

#include <string>

/// Collects what is logged while it lives, on any thread, a line for each message:
///
///     CapturedLog log;
///     pool.Allocate(tooMuch);
///     EXPECT_EQ(log.GetText(), "requested larger amount ...\n");
class CapturedLog
{
public:
    CapturedLog();
    ~CapturedLog();
    CapturedLog(const CapturedLog&) = delete;

    /// Empties it.
    std::string TakeText();
    /// Call it only while no other thread logs.
    const std::string& GetText() const { return m_Text; }

private:
    static void Collect(void* userData, const LogEntry& entry, LogType type, bool isMainThread);

    Mutex m_Mutex; // guards the text
    std::string m_Text;
};
