#pragma once

#include <cstdarg>
#include <cstddef>

/// Writes plain text to where the log goes, past log types, stack traces and callbacks: for banners and reports. Any
/// thread may call it. Every write reaches the file at once, so that the log is complete after a crash.
void PrintfConsole(const char* format, ...) __attribute__((format(printf, 1, 2)));
void VPrintfConsole(const char* format, va_list arguments) __attribute__((format(printf, 1, 0)));

/// Prints a long text line by line, without its empty lines, in pieces of at most `longestPiece` characters.
void PrintConsoleLines(const char* text, int longestPiece = 1023);

/// Writes to the standard output that the process started with, which the log file may have replaced since.
void WriteToSavedStdout(const char* text, size_t length);
