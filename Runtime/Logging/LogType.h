#pragma once

#include "Runtime/Core/String.h"

#include <cstdarg>
#include <cstdint>

/// How scripts and players sort messages. The numbers are those of the script API and of the player settings.
enum LogType : int32_t
{
    kLogTypeError = 0,
    kLogTypeAssert = 1,
    kLogTypeWarning = 2,
    kLogTypeLog = 3,
    kLogTypeException = 4,
    kLogTypeDebug = 5, ///< has a stack-trace setting; no message maps to it
    kLogTypeCount
};

enum StackTraceLogType : int32_t
{
    kStackTraceNone = 0,
    kStackTraceScriptOnly = 1,
    kStackTraceFull = 2, ///< the native frames of the calling thread
};

LogType GetLogType(uint32_t mode);

/// The mode bits of a script's log call. Option bit 0 asks for no stack trace.
uint32_t LogTypeAndOptionsToMode(uint32_t logType, int32_t options);

StackTraceLogType GetStackTraceLogType(LogType logType);
/// A setting from the command line wins over this one.
void SetStackTraceLogType(LogType logType, StackTraceLogType stackTrace);

/// The place in scripts where a message comes from, as far as the scripting runtime knows it.
struct ScriptStackTrace
{
    core::string shortTrace;
    core::string fullTrace;
    core::string file; ///< filled only for messages without a script location of their own
    int32_t line = 0;
};

struct LogEntry;

/// Called on the logging thread for messages whose setting is ScriptOnly. Null removes it.
using ScriptStackTraceProvider = void (*)(const LogEntry& entry, ScriptStackTrace& trace);
void SetScriptStackTraceProvider(ScriptStackTraceProvider provider);

/// Handlers see every message without its full stack trace. They may log again; they are called one at a time.
using LogHandler = void (*)(LogType logType, const char* format, va_list arguments);
void AddLogHandler(LogHandler handler);
void ClearLogHandlers();
