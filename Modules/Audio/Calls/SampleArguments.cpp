#include "Modules/Audio/Calls/SampleArguments.h"

#include "Host/Sound/System.h"
#include "Modules/Audio/AudioManager.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Logging/LogEntry.h"

#include <bit>

bool HasSoundSystem(const char* method)
{
    if (GetAudioManager().GetFMODSystem())
        return true;
    if (IsAudioDisabled())
        LogError("Audio system is disabled, so %s. Please check the audio project settings.", method);
    return false;
}

bool CanReadSpectrum(const char* scriptClass, std::span<const float> levels)
{
    if (levels.size() < 64 || levels.size() > 8192 || !std::has_single_bit(levels.size()))
    {
        LogError("%s.GetSpectrumData failed; Length of sample buffer must be a power of two between 64 and 8192.",
                 scriptClass);
        return false;
    }
    return HasSoundSystem(core::Format("%s.GetSpectrumData cannot be called", scriptClass).c_str());
}

bool CanReadChannel(const char* method, int32_t channel, ScriptingExceptionPtr* exception)
{
    if (channel >= 0 && channel < GetAudioManager().GetFMODSystem()->GetSoftwareFormat().outputChannels)
        return true;
    *exception = CreateArgumentException("%s failed; invalid channel", method);
    return false;
}
