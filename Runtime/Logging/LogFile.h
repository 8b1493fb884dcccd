#pragma once

#include <cstdio>

// The player log: a file, or standard output. It is opened once at start-up and closed at the end, on the main thread.

/// Sends the log and whatever the process prints to the file. "-" and the empty path stand for standard output. The
/// environment variable "QUARN_LOG_FILE" goes before the path. Returns false when the file cannot be opened.
bool OpenLogFile(const char* path, bool append);
void CloseLogFile();
const char* GetLogFilePath(); ///< empty when there is none

/// Adds a second log that gets the messages without their stack traces. The stream stays open.
void AddCleanedLogHandler(FILE* stream);

/// Shows the log in the system's default application.
void OpenConsoleFile();
