#pragma once

/// Writes plain text to where the log goes, past log types, stack traces and callbacks: for banners and reports. Any
/// thread may call it.
void PrintfConsole(const char* format, ...) __attribute__((format(printf, 1, 2)));
