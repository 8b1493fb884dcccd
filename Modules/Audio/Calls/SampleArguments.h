#pragma once

#include "Runtime/Mono/ScriptingException.h"

#include <cstdint>
#include <span>

// What scripts that look at the mix have to get right. Each is false when they have not, after it has told them.

/// A spectrum has a power of two of levels, from 64 to 8192, and needs a sound system. `scriptClass` is named in the
/// log.
bool CanReadSpectrum(const char* scriptClass, std::span<const float> levels);
/// Checks a channel of the mix. `method` is named in the exception.
bool CanReadChannel(const char* method, int32_t channel, ScriptingExceptionPtr* exception);
/// Whether there is a sound system. If there is none because the project does not want any, the log names the method.
bool HasSoundSystem(const char* method);
