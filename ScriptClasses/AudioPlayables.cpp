#include "ScriptClasses/AudioPlayables.h"

namespace QuarnEngine
{
static constexpr char kAssembly[] = "QuarnEngine.AudioModule.dll";

static const auto s_AudioClipPlayable = Class<AudioClipPlayable>("QuarnEngine.Audio.AudioClipPlayable", kAssembly);
static const auto s_AudioMixerPlayable = Class<AudioMixerPlayable>("QuarnEngine.Audio.AudioMixerPlayable", kAssembly);
static const auto s_AudioPlayableOutput =
    Class<AudioPlayableOutput>("QuarnEngine.Audio.AudioPlayableOutput", kAssembly);
} // namespace QuarnEngine
