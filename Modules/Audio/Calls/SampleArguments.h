#pragma once

#include "Runtime/Mono/ScriptingException.h"

#include <cstdint>
#include <span>

// These check the arguments of scripts that look at the mix. They return false after having told scripts of a mistake.

/// Checks a spectrum. It has a power of two of levels, from 64 to 8192, and needs a sound system. `scriptClass` is
/// named in the log.
bool CanReadSpectrum(const char* scriptClass, std::span<const float> levels);
/// Checks a channel of the mix. `method` is named in the exception.
bool CanReadChannel(const char* method, int32_t channel, ScriptingExceptionPtr* exception);
/// Whether there is a sound system. If there is none because the project does not want any, the log names the method.
bool HasSoundSystem(const char* method);
