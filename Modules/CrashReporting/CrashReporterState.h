#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

#include <map>

struct CrashReportLogMessage
{
    core::string text;
    uint64_t timeStamp = 0;
    uint32_t frameCount = 0;
    int16_t type = 0; ///< of LogType
};

/// What the game has to say when it crashes. It is read while the process dies.
// Provisional: nobody fills it, and nobody turns on the crash reporter, or sends what it finds.
struct CrashReporterState
{
    dynamic_array<CrashReportLogMessage> log; ///< a ring: the oldest message makes way for the next
    uint32_t nextMessage = 0;
    bool hasWrapped = false; ///< all of the ring is in use
    std::map<core::string, core::string> metadata;
};

inline CrashReporterState& GetCrashReporterState()
{
    static CrashReporterState& s_State = *new CrashReporterState; // a crash may come at the very end
    return s_State;
}
