/*
 * Puts sources with endless tones into a stored scene, loads it, and finds and measures what
 * plays. Sources have to be stored before the scene is loaded, because loading writes out the
 * scene's bytes as they are then.
 */
#include "Modules/Audio/Tests/MixerSystem.h"

#include "GameData/Scene.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Player/TimeManager.h"

#include <cmath>

float MixerSystem::Decibels(float level)
{
    // A level of -20 gives 0.1, 0 gives 1, and -6 about 0.5.
    return std::pow(10.0F, level / 20);
}

void MixerSystem::StoreSource(const std::string& name, float hertz, GameData::ObjectRef group)
{
    const std::string tone = WriteWAV(MakeTone(hertz, kRate));
    folder.Write(name + ".resource", tone);
    GameData::StoredObject source = GameData::AudioSource(
        scene.Add(GameData::AudioClip(name, {.source = name + ".resource", .size = tone.size()})));
    source["OutputAudioMixerGroup"] = group;
    source["Loop"] = true;
    GameData::AddBehaviour(scene, GameData::AddGameObject(scene, name), source);
}

void MixerSystem::Load(const std::string& file)
{
    folder.Write(file, scene.Bytes());
    // A failed assertion leaves only this method; the test that called it goes on.
    ASSERT_TRUE(LoadScene(file.c_str()));
}

AudioMixer& MixerSystem::FindMixer(const std::string& name)
{
    for (AudioMixer* mixer : FindAllObjects<AudioMixer>())
        if (mixer->GetName() == name)
            return *mixer;
    throw std::logic_error("no such mixer");
}

AudioSource& MixerSystem::FindSource(const std::string& name)
{
    return *FindGameObject(name).GetComponent<AudioSource>();
}

void MixerSystem::SetFrameTime(float seconds)
{
    TimeManager& time = GetTimeManager();
    time.SetCaptureDeltaTime(seconds);
    // The update makes the time manager take up the new step now.
    time.Update(time.GetRealtimeSinceStartup());
}

float MixerSystem::Measure(float hertz)
{
    // Five frames pass unmeasured, then ten are measured on the left.
    PlayFrames(5);
    return MeasureStereo(PlayFrames(10), hertz).first;
}
