/*
 * Brings up the audio module with a manager loaded from the given settings, then renders sound
 * when asked. The constructor makes the manager first, then the listener, and then starts the
 * renderer. PlayFrames pulls blocks from that renderer, and MeasureStereo takes the interleaved
 * samples it returns.
 */
#include "Tests/Support/AudioOutput.h"

#include "GameData/Managers.h"
#include "Host/Sound/System.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/AudioModule.h"
#include "Modules/Audio/Source/AudioListener.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/Modules/AudioModuleInterface.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/StoredObjects.h"

static AudioManager& MakeManager(const GameData::StoredObject& settings)
{
    // The false keeps a driver that the environment already names.
    setenv("SDL_AUDIODRIVER", "dummy", false);
    InitializeAudioModule();
    AudioManager& manager = *MakeObject<AudioManager>();
    SetManagerPtrInContext(kAudioManager, &manager);
    ReadStored(manager, settings);
    manager.AwakeFromLoad(kAwakeFromFile);
    return manager;
}

AudioOutput::AudioOutput(const GameData::StoredObject& settings)
    : manager(MakeManager(settings))
    , listener(
          *CreateActiveGameObjectWithComponents("ears", {"Transform", "AudioListener"})->GetComponent<AudioListener>())
{
    if (manager.GetFMODSystem())
        manager.GetRenderer().Start();
}

AudioOutput::~AudioOutput()
{
    CleanupAudioModule();
}

GameData::StoredObject AudioOutput::MakeSettings()
{
    GameData::StoredObject settings = GameData::DefaultAudioManager();
    // The rate must equal the one MeasureStereo passes on, and the buffer size the block that
    // PlayFrames renders.
    settings["m_SampleRate"] = kRate;
    settings["m_RequestedDSPBufferSize"] = kBlock;
    return settings;
}

std::vector<float> AudioOutput::PlayFrames(int count)
{
    // For a count of 5 this is 5 * 480 * 2 = 4800 floats, and frame 1 starts at index 960.
    std::vector<float> samples(size_t(count) * kBlock * 2);
    for (int frame = 0; frame < count; ++frame)
    {
        // The update comes before the render, so its changes can reach the same block.
        GetAudioModuleInterface()->Update();
        manager.GetRenderer().Render(samples.data() + size_t(frame) * kBlock * 2, kBlock * 2);
    }
    return samples;
}

std::pair<float, float> AudioOutput::MeasureStereo(const std::vector<float>& samples, float hertz)
{
    return {MeasureTone(samples, 2, 0, hertz, kRate), MeasureTone(samples, 2, 1, hertz, kRate)};
}
