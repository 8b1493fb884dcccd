#include "Modules/Audio/Tests/AudioSystem.h"

#include "Host/Sound/System.h"
#include "Modules/Audio/AudioModule.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Runtime/Modules/AudioModuleInterface.h"

static AudioManager& MakeManager(const GameData::StoredObject& settings)
{
    setenv("SDL_AUDIODRIVER", "dummy", false);
    InitializeAudioModule();
    AudioManager& manager = *MakeObject<AudioManager>();
    SetManagerPtrInContext(kAudioManager, &manager);
    ReadStored(manager, settings);
    manager.AwakeFromLoad(kAwakeFromFile);
    return manager;
}

AudioSystem::AudioSystem(GameData::StoredObject settings)
    : manager(MakeManager(settings))
    , listener(
          *CreateActiveGameObjectWithComponents("ears", {"Transform", "AudioListener"})->GetComponent<AudioListener>())
{
    if (manager.GetFMODSystem())
        manager.GetRenderer().Start();
}

AudioSystem::~AudioSystem()
{
    DestroyAllObjects();
    CleanupAudioModule();
}

GameData::StoredObject AudioSystem::MakeSettings()
{
    GameData::StoredObject settings = GameData::DefaultAudioManager();
    settings["m_SampleRate"] = kRate;
    settings["m_RequestedDSPBufferSize"] = kBlock;
    return settings;
}

AudioSource& AudioSystem::AddSource(ComponentNames components)
{
    AudioSource& source = *CreateActiveGameObjectWithComponents("box", components)->GetComponent<AudioSource>();
    source.Stop();
    return source;
}

std::vector<float> AudioSystem::PlayFrames(int count)
{
    std::vector<float> samples(size_t(count) * kBlock * 2);
    for (int frame = 0; frame < count; ++frame)
    {
        GetAudioModuleInterface()->Update();
        manager.GetRenderer().Render(samples.data() + size_t(frame) * kBlock * 2, kBlock * 2);
    }
    return samples;
}

std::pair<float, float> AudioSystem::MeasureStereo(const std::vector<float>& samples, float hertz)
{
    return {MeasureTone(samples, 2, 0, hertz, kRate), MeasureTone(samples, 2, 1, hertz, kRate)};
}

AudioClip& AudioSystem::MakeClip(float hertz, uint32_t frames, int32_t loadType, int32_t channels)
{
    const std::string file = WriteWAV(MakeTone(hertz, frames, channels));
    const std::string name = std::to_string(int(hertz)) + ".resource";
    folder.Write(name, file);
    AudioClip& clip = *MakeObject<AudioClip>();
    ReadStored(clip, GameData::AudioClip("Tone", {.source = name,
                                                  .size = file.size(),
                                                  .channels = channels,
                                                  .length = float(frames) / kRate,
                                                  .loadType = loadType}));
    clip.AwakeFromLoad(kAwakeDefault);
    return clip;
}
