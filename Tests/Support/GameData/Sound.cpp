#include "Tests/Support/GameData/Sound.h"

#include "Tests/Support/GameData/EngineValues.h"

namespace GameData
{

StoredObject AudioClip(std::string name, const ClipData& data)
{
    return {.classID = 83,
            .className = "AudioClip",
            .fields = {String("m_Name", std::move(name), 0x80001), Int("m_LoadType", data.loadType),
                       Int("m_Channels", data.channels), Int("m_Frequency", data.frequency), Int("m_BitsPerSample", 16),
                       Float("m_Length", data.length), Bool("m_IsTrackerFormat", false),
                       Bool("m_Ambisonic", false).Align(), Int("m_SubsoundIndex", 0), Bool("m_PreloadAudioData", true),
                       Bool("m_LoadInBackground", false), Bool("m_Legacy3D", false).Align(),
                       Struct("m_Resource", "StreamedResource",
                              {String("m_Source", data.source, 1), Number("FileSize", "m_Offset", data.offset, 8, 1),
                               UInt64("m_Size", data.size, 1)}),
                       Int("m_CompressionFormat", 0).Align()}};
}

StoredObject AudioSource(ObjectRef clip)
{
    return {.classID = 82,
            .className = "AudioSource",
            .fields = {Reference("OutputAudioMixerGroup", "AudioMixerGroup", {}),
                       Reference("m_audioClip", "AudioClip", clip),
                       Bool("m_PlayOnAwake", true).Align(),
                       Float("m_Volume", 1),
                       Float("m_Pitch", 1),
                       Bool("Loop", false),
                       Bool("Mute", false),
                       Bool("Spatialize", false),
                       Bool("SpatializePostEffects", false).Align(),
                       Int("Priority", 128),
                       Float("DopplerLevel", 1),
                       Float("MinDistance", 1),
                       Float("MaxDistance", 500),
                       Float("Pan2D", 0),
                       Int("rolloffMode", 0),
                       Bool("BypassEffects", false),
                       Bool("BypassListenerEffects", false),
                       Bool("BypassReverbZones", false).Align(),
                       AnimationCurve("rolloffCustomCurve", {{0, 1}, {1, 0}}),
                       AnimationCurve("panLevelCustomCurve", {{0, 0}}),
                       AnimationCurve("spreadCustomCurve", {{0, 0}}),
                       AnimationCurve("reverbZoneMixCustomCurve", {{0, 1}})},
            .version = 4};
}

StoredObject AudioListener()
{
    return {.classID = 81, .className = "AudioListener"};
}

StoredObject AudioLowPassFilter()
{
    return {.classID = 169,
            .className = "AudioLowPassFilter",
            .fields = {Float("m_LowpassResonanceQ", 1), AnimationCurve("lowpassLevelCustomCurve", {{0, 0.22727273f}})},
            .version = 3};
}

StoredObject AudioHighPassFilter()
{
    return {.classID = 165,
            .className = "AudioHighPassFilter",
            .fields = {Float("m_CutoffFrequency", 5000), Float("m_HighpassResonanceQ", 1)}};
}

StoredObject AudioChorusFilter()
{
    return {.classID = 166,
            .className = "AudioChorusFilter",
            .fields = {Float("m_DryMix", 0.5f), Float("m_WetMix1", 0.5f), Float("m_WetMix2", 0.5f),
                       Float("m_WetMix3", 0.5f), Float("m_Delay", 40), Float("m_Rate", 0.8f), Float("m_Depth", 0.03f)}};
}

StoredObject AudioEchoFilter()
{
    return {.classID = 168,
            .className = "AudioEchoFilter",
            .fields = {Float("m_Delay", 500), Float("m_DecayRatio", 0.5f), Float("m_WetMix", 1), Float("m_DryMix", 1)},
            .version = 2};
}

StoredObject AudioDistortionFilter()
{
    return {.classID = 170, .className = "AudioDistortionFilter", .fields = {Float("m_DistortionLevel", 0.5f)}};
}

StoredObject AudioReverbFilter()
{
    return {.classID = 164,
            .className = "AudioReverbFilter",
            .fields = {Float("m_DryLevel", 0), Float("m_Room", 0), Float("m_RoomHF", 0), Float("m_DecayTime", 1),
                       Float("m_DecayHFRatio", 0.5f), Float("m_ReflectionsLevel", -10000), Float("m_ReverbLevel", 0),
                       Float("m_ReverbDelay", 0.04f), Float("m_Diffusion", 100), Float("m_Density", 100),
                       Float("m_HFReference", 5000), Float("m_RoomLF", 0), Float("m_LFReference", 250),
                       Float("m_ReflectionsDelay", 0), Int("m_ReverbPreset", 27, 0x800000)}};
}

StoredObject AudioReverbZone()
{
    constexpr uint32_t kFlag = 0x800000;
    return {.classID = 167,
            .className = "AudioReverbZone",
            .fields = {Float("m_MinDistance", 10), Float("m_MaxDistance", 15), Int("m_ReverbPreset", 1, kFlag),
                       Int("m_Room", -1000, kFlag), Int("m_RoomHF", -100, kFlag), Float("m_DecayTime", 1.49f, kFlag),
                       Float("m_DecayHFRatio", 0.83f, kFlag), Int("m_Reflections", -2602, kFlag),
                       Float("m_ReflectionsDelay", 0.007f, kFlag), Int("m_Reverb", 200, kFlag),
                       Float("m_ReverbDelay", 0.011f, kFlag), Float("m_HFReference", 5000, kFlag),
                       Float("m_Diffusion", 100, kFlag), Float("m_Density", 100, kFlag),
                       Float("m_LFReference", 250, kFlag), Int("m_RoomLF", 0, kFlag)}};
}

} // namespace GameData
