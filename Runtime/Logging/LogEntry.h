#pragma once

#include <cstdint>

/// The kind of a message, and how the sink treats it. The first group selects the log type.
enum LogEntryMode : uint32_t
{
    kError = 0x1,
    kAssert = 0x2,
    kLog = 0x4,
    kDebugBreak = 0x10, ///< an error; stops in the debugger once written
    kErrorBit6 = 0x40,
    kWarningBit7 = 0x80,
    kScriptError = 0x100,
    kWarning = 0x200,
    kScriptLog = 0x400,
    kErrorBit11 = 0x800,
    kWarningBit12 = 0x1000,
    kScriptException = 0x20000,
    kScriptAssert = 0x200000,

    kScriptLogCall = 0x4000, ///< keeps the native location out of the script stack trace
    kBit15 = 0x8000,
    kNoStackTrace = 0x40000,
    kStackTraceIncluded = 0x400000, ///< the caller filled the stack traces
    kScriptLocation = 0x800000,     ///< file and line name a place in a script
};

/// One message on its way to the log. Built on the caller's stack; the sink keeps no pointer into it.
struct LogEntry
{
    const char* message = "";
    const char* exceptionClassName = "";
    const char* shortStackTrace = ""; ///< for scripts' log listeners
    const char* stackTrace = "";      ///< for the log file
    const char* file = "";
    int32_t line = 0;
    int32_t column = -1;
    uint32_t mode = kError;
    int32_t instanceID = 0; ///< the object the message is about
    int32_t messageKey = 0;
    int64_t extraValue1 = 0;
    bool forwardToLogCallbacks = true;
    int64_t extraValue2 = 0;
    uint32_t extraValue3 = 0;
    const char* extraText1 = "";
    const char* extraText2 = "";
};

/// Hands a message to everyone who listens: scripts, the crash reporter, the player log. Any thread may call it, at any
/// time; it never fails towards its caller.
void SubmitLogEntry(const LogEntry& entry);

/// Formats and submits. Use the macros below.
void SubmitLogFormat(uint32_t mode, int32_t instanceID, const char* file, int32_t line, const char* format, ...)
    __attribute__((format(printf, 5, 6)));

// The everyday calls, printf-style:
//
//     LogError("Failed to open '%s'", path);
//
// The Object forms name the object that the message is about, by its instance ID.
#define LogError(...) SubmitLogFormat(kError, 0, __FILE__, __LINE__, __VA_ARGS__)
#define LogWarning(...) SubmitLogFormat(kWarning, 0, __FILE__, __LINE__, __VA_ARGS__)
#define LogMessage(...) SubmitLogFormat(kLog, 0, __FILE__, __LINE__, __VA_ARGS__)
#define LogErrorObject(instanceID, ...) SubmitLogFormat(kError, instanceID, __FILE__, __LINE__, __VA_ARGS__)
#define LogWarningObject(instanceID, ...) SubmitLogFormat(kWarning, instanceID, __FILE__, __LINE__, __VA_ARGS__)
