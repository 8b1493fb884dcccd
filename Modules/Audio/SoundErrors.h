#pragma once

#include "Host/Sound/SoundKit.h"

#include <source_location>

// These handle results of the sound kit that nobody can do much about.

/// The text of an error. It is "Unknown error." for numbers that don't exist.
inline const char* FMODErrorString(int32_t code)
{
    return SoundKit::GetResultText(code);
}

/// Logs a call that failed; the engine goes on. `source` and `call` are as the log names them.
void LogSoundSystemError(SoundKit::Result result, const char* source, const char* call,
                         std::source_location place = std::source_location::current());

/// Whether the call was successful. If not, it is logged.
inline bool CheckSoundCall(SoundKit::Result result, const char* source, const char* call,
                           std::source_location place = std::source_location::current())
{
    if (result != SoundKit::kOk)
        LogSoundSystemError(result, source, call, place);
    return result == SoundKit::kOk;
}
