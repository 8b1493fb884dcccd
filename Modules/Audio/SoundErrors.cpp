#include "Modules/Audio/SoundErrors.h"

#include "Runtime/Logging/LogEntry.h"

void LogSoundSystemError(SoundKit::Result result, const char* source, const char* call, std::source_location place)
{
    LogError("%s(%d) : Error executing %s (%s)", source, int32_t(place.line()), call, FMODErrorString(result));
}
