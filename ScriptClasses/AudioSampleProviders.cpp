#include "ScriptClasses/AudioSampleProviders.h"

#include "ScriptClasses/Events.h"

namespace QuarnEngine
{

static const auto s_AudioSampleProvider =
    Class<AudioSampleProvider>("QuarnEngine.Experimental.Audio.AudioSampleProvider", "QuarnEngine.AudioModule.dll")
        .Method("InvokeSampleFramesAvailable", [](AudioSampleProvider* provider, int32_t frames)
                { Tell(provider->sampleFramesAvailable, uint32_t(frames)); })
        .Method("InvokeSampleFramesOverflow", [](AudioSampleProvider* provider, int32_t frames)
                { Tell(provider->sampleFramesOverflow, uint32_t(frames)); });

} // namespace QuarnEngine
