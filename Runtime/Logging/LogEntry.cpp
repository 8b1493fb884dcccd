#include "Runtime/Logging/LogEntry.h"

#include "Host/Debugger.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogType.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/System/NativeStackTrace.h"
#include "Runtime/Threads/CurrentThread.h"
#include "Runtime/Threads/Mutex.h"

#include <climits>
#include <cstring>

namespace
{
constexpr int32_t kNotConfigured = -1;

constexpr const char* kLogTypeNames[kLogTypeCount] = {"Error", "Assert", "Warning", "Log", "Exception", "Debug"};
constexpr const char* kStackTraceNames[] = {"None", "ScriptOnly", "Full"};

// Read and written without a lock: a change affects at most the messages under way.
int32_t s_Configured[kLogTypeCount] = {kNotConfigured, kNotConfigured, kNotConfigured,
                                       kNotConfigured, kNotConfigured, kNotConfigured};
int32_t s_Current[kLogTypeCount] = {kStackTraceScriptOnly, kStackTraceScriptOnly, kStackTraceScriptOnly,
                                    kStackTraceNone,       kStackTraceScriptOnly, kStackTraceScriptOnly};

ScriptStackTraceProvider s_ScriptStackTraceProvider;

/// How many messages this thread is writing: one logged by a receiver of another counts 2.
thread_local int s_Nesting;
constexpr int kDeepestNesting = 2;

struct LogHandlers
{
    Mutex mutex;
    dynamic_array<LogHandler> list{kMemLog};
};

LogHandlers& GetLogHandlers()
{
    static LogHandlers handlers;
    return handlers;
}

ProfilerMarker s_LogStringToConsole("LogStringToConsole", kProfilerOther);

/// Reads the settings from the command line.
void InitializeStackTraceLogTypes(void*)
{
    const core::string all = GetCommandLineArgumentValue("stackTraceLogType");
    for (int32_t kind = kStackTraceNone; kind <= kStackTraceFull; ++kind)
        if (all == kStackTraceNames[kind])
            for (int32_t type = 0; type < kLogTypeCount; ++type)
                s_Configured[type] = s_Current[type] = kind;

    for (const core::string& name : GetCommandLineArgumentValues("forceFullStacktrace"))
        for (int32_t type = 0; type < kLogTypeCount; ++type)
            if (name == kLogTypeNames[type])
                s_Configured[type] = s_Current[type] = kStackTraceFull;
}

InitializeCleanupRecord s_Record(&InitializeStackTraceLogTypes, nullptr, INT_MIN);

void CallLogHandlers(LogType logType, const char* format, ...)
{
    LogHandlers& handlers = GetLogHandlers();
    Mutex::AutoLock lock(handlers.mutex);
    for (const LogHandler handler : handlers.list)
    {
        va_list arguments;
        va_start(arguments, format);
        handler(logType, format, arguments);
        va_end(arguments);
    }
}

void WriteToLogHandlers(const LogEntry& entry, LogType logType)
{
    if (logType != kLogTypeAssert)
        CallLogHandlers(logType, "%s\n\n", entry.message);
    else if (*entry.shortStackTrace)
        CallLogHandlers(logType, "Assertion failed: %s\n%s\n\n", entry.message, entry.shortStackTrace);
    else
        CallLogHandlers(logType, "Assertion failed: %s\n\n", entry.message);
}

core::string WithLineFeed(core::string_ref text)
{
    core::string line(text);
    if (!line.ends_with("\n"))
        line += '\n';
    return line;
}

void WriteEntryToConsole(const LogEntry& entry)
{
    const core::string message = WithLineFeed(entry.message);
    if (!*entry.stackTrace)
    {
        PrintfConsole("%s", message.c_str());
        return;
    }

    const core::string trace = WithLineFeed(entry.stackTrace + (entry.stackTrace[0] == '\n'));
    const bool hasLocation = entry.line != 0 && *entry.file && (entry.mode & kScriptLocation) &&
                             !strstr(entry.file, "Debug.bindings.h"); // the script log call itself
    if (hasLocation)
        PrintfConsole("%s%s\n(Filename: %s Line: %i)\n\n", message.c_str(), trace.c_str(), entry.file, entry.line);
    else
        PrintfConsole("%s%s\n", message.c_str(), trace.c_str());
}

void WriteEntry(const LogEntry& entry, LogType logType)
{
    struct NestingScope
    {
        NestingScope() { ++s_Nesting; }
        ~NestingScope() { --s_Nesting; }
    } scope;
    if (s_Nesting > kDeepestNesting)
        return;

    ProfilerMarker::AutoSample sample(s_LogStringToConsole);
    if (s_Nesting == 1 && entry.forwardToLogCallbacks)
        GlobalCallbacks::Get().logEntrySubmitted.Invoke(entry, logType, CurrentThread::IsMainThread());
    WriteToLogHandlers(entry, logType);
    WriteEntryToConsole(entry);

    if ((entry.mode & kDebugBreak) && Host::IsDebuggerAttached())
        Host::BreakIntoDebugger();
}
} // namespace

LogType GetLogType(uint32_t mode)
{
    if (mode & kScriptException)
        return kLogTypeException;
    if (mode & (kError | kDebugBreak | kErrorBit6 | kScriptError | kErrorBit11))
        return kLogTypeError;
    if (mode & (kAssert | kScriptAssert))
        return kLogTypeAssert;
    if (mode & (kWarningBit7 | kWarning | kWarningBit12))
        return kLogTypeWarning;
    return kLogTypeLog;
}

uint32_t LogTypeAndOptionsToMode(uint32_t logType, int32_t options)
{
    constexpr uint32_t kModes[] = {kScriptError, kScriptAssert, kWarning, kScriptLog, kScriptException};
    const uint32_t mode = logType < kLogTypeDebug ? kModes[logType] : uint32_t(kScriptAssert);
    return options & 1 ? mode | kNoStackTrace : mode;
}

StackTraceLogType GetStackTraceLogType(LogType logType)
{
    return uint32_t(logType) < kLogTypeCount ? StackTraceLogType(s_Current[logType]) : kStackTraceNone;
}

void SetStackTraceLogType(LogType logType, StackTraceLogType stackTrace)
{
    if (uint32_t(logType) < kLogTypeCount)
        s_Current[logType] = s_Configured[logType] != kNotConfigured ? s_Configured[logType] : stackTrace;
}

void SetScriptStackTraceProvider(ScriptStackTraceProvider provider)
{
    s_ScriptStackTraceProvider = provider;
}

void AddLogHandler(LogHandler handler)
{
    LogHandlers& handlers = GetLogHandlers();
    Mutex::AutoLock lock(handlers.mutex);
    handlers.list.push_back(handler);
}

void ClearLogHandlers()
{
    LogHandlers& handlers = GetLogHandlers();
    Mutex::AutoLock lock(handlers.mutex);
    handlers.list.clear_dealloc();
}

void SubmitLogEntry(const LogEntry& entry)
{
    const LogType logType = GetLogType(entry.mode);
    const StackTraceLogType kind = entry.mode & kNoStackTrace ? kStackTraceNone : GetStackTraceLogType(logType);
    if ((entry.mode & kStackTraceIncluded) && kind != kStackTraceNone)
    {
        WriteEntry(entry, logType);
        return;
    }

    LogEntry copy = entry;
    copy.shortStackTrace = copy.stackTrace = "";
    if (kind == kStackTraceFull)
    {
        if (entry.mode & kScriptLocation)
        {
            copy.file = "";
            copy.line = 0;
        }
        const core::string trace = GetNativeStackTrace(0);
        copy.shortStackTrace = copy.stackTrace = trace.c_str();
        WriteEntry(copy, logType);
    }
    else if (kind == kStackTraceScriptOnly && s_ScriptStackTraceProvider)
    {
        ScriptStackTrace trace;
        s_ScriptStackTraceProvider(entry, trace);
        copy.shortStackTrace = trace.shortTrace.c_str();
        copy.stackTrace = trace.fullTrace.c_str();
        copy.file = trace.file.c_str();
        copy.line = trace.line;
        WriteEntry(copy, logType);
    }
    else
    {
        WriteEntry(copy, logType);
    }
}

void SubmitLogFormat(uint32_t mode, int32_t instanceID, const char* file, int32_t line, const char* format, ...)
{
    char message[10240];
    va_list arguments;
    va_start(arguments, format);
    core::VFormatBuffer(message, sizeof(message), format, arguments);
    va_end(arguments);

    LogEntry entry;
    entry.message = message;
    entry.file = file;
    entry.line = line;
    entry.mode = mode;
    entry.instanceID = instanceID;
    SubmitLogEntry(entry);
}
