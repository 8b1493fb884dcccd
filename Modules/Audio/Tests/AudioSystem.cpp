/*
 * Builds what the audio tests play: silent sources on game objects of their own, and clips that
 * are read from stored data whose tone lies in a resource file.
 */
#include "Modules/Audio/Tests/AudioSystem.h"

#include "Modules/Audio/Clip/AudioClip.h"

AudioSource& AudioSystem::AddSource(ComponentNames components)
{
    AudioSource& source = *CreateActiveGameObjectWithComponents("box", components)->GetComponent<AudioSource>();
    source.Stop();
    return source;
}

AudioClip& AudioSystem::MakeClip(float hertz, uint32_t frames, int32_t loadType, int32_t channels)
{
    const std::string file = WriteWAV(MakeTone(hertz, frames, channels));
    // Only whole hertz count in the name, so 440.2 and 440.7 would both use 440.resource.
    const std::string name = std::to_string(int(hertz)) + ".resource";
    folder.Write(name, file);
    AudioClip& clip = *MakeObject<AudioClip>();
    // The stored size is the whole WAV's, header and all.
    ReadStored(clip, GameData::AudioClip("Tone", {.source = name,
                                                  .size = file.size(),
                                                  .channels = channels,
                                                  .length = float(frames) / kRate,
                                                  .loadType = loadType}));
    clip.AwakeFromLoad(kAwakeDefault);
    return clip;
}
