#include "Runtime/Logging/LogEntry.h"

#include <cstdarg>
#include <cstdio>

// Provisional: messages go to standard error alone. Log types, stack traces, callbacks and the log file are missing.
void SubmitLogEntry(const LogEntry& entry)
{
    fprintf(stderr, "%s\n", entry.message);
}

void SubmitLogFormat(uint32_t mode, int32_t instanceID, const char* file, int32_t line, const char* format, ...)
{
    char message[4096];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(message, sizeof(message), format, arguments);
    va_end(arguments);

    LogEntry entry;
    entry.message = message;
    entry.file = file;
    entry.line = line;
    entry.mode = mode;
    entry.instanceID = instanceID;
    SubmitLogEntry(entry);
}
