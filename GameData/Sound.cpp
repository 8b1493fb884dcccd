#include "GameData/Sound.h"

#include "GameData/EngineValues.h"

#include <algorithm>
#include <cmath>

namespace GameData
{

std::string WriteWAV(const std::vector<float>& samples, int32_t channels, int32_t frequency, int32_t bits)
{
    std::string data;
    for (const float sample : samples)
    {
        if (bits == 32)
        {
            data.append(reinterpret_cast<const char*>(&sample), 4);
            continue;
        }
        const double scale = std::ldexp(1.0, bits - 1);
        const auto value = int32_t(std::clamp(std::round(sample * scale), -scale, scale - 1));
        const int32_t stored = bits == 8 ? value + 128 : value; // only bytes are unsigned
        data.append(reinterpret_cast<const char*>(&stored), size_t(bits / 8));
    }

    std::string file;
    const auto add = [&](uint32_t value, size_t size) { file.append(reinterpret_cast<const char*>(&value), size); };
    const auto frameSize = uint32_t(channels * bits / 8);
    file += "RIFF";
    add(uint32_t(36 + data.size()), 4);
    file += "WAVEfmt ";
    add(16, 4);
    add(bits == 32 ? 3 : 1, 2);
    add(uint32_t(channels), 2);
    add(uint32_t(frequency), 4);
    add(uint32_t(frequency) * frameSize, 4);
    add(frameSize, 2);
    add(uint32_t(bits), 2);
    file += "data";
    add(uint32_t(data.size()), 4);
    return file + data;
}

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
            .fields = {Float("m_LowpassResonanceQ", 1), AnimationCurve("lowpassLevelCustomCurve", {{0, 0.22727273F}})},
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
            .fields = {Float("m_DryMix", 0.5F), Float("m_WetMix1", 0.5F), Float("m_WetMix2", 0.5F),
                       Float("m_WetMix3", 0.5F), Float("m_Delay", 40), Float("m_Rate", 0.8F), Float("m_Depth", 0.03F)}};
}

StoredObject AudioEchoFilter()
{
    return {.classID = 168,
            .className = "AudioEchoFilter",
            .fields = {Float("m_Delay", 500), Float("m_DecayRatio", 0.5F), Float("m_WetMix", 1), Float("m_DryMix", 1)},
            .version = 2};
}

StoredObject AudioDistortionFilter()
{
    return {.classID = 170, .className = "AudioDistortionFilter", .fields = {Float("m_DistortionLevel", 0.5F)}};
}

StoredObject AudioReverbFilter()
{
    return {.classID = 164,
            .className = "AudioReverbFilter",
            .fields = {Float("m_DryLevel", 0), Float("m_Room", 0), Float("m_RoomHF", 0), Float("m_DecayTime", 1),
                       Float("m_DecayHFRatio", 0.5F), Float("m_ReflectionsLevel", -10000), Float("m_ReverbLevel", 0),
                       Float("m_ReverbDelay", 0.04F), Float("m_Diffusion", 100), Float("m_Density", 100),
                       Float("m_HFReference", 5000), Float("m_RoomLF", 0), Float("m_LFReference", 250),
                       Float("m_ReflectionsDelay", 0), Int("m_ReverbPreset", 27, 0x800000)}};
}

StoredObject AudioReverbZone()
{
    constexpr uint32_t kFlag = 0x800000;
    return {.classID = 167,
            .className = "AudioReverbZone",
            .fields = {Float("m_MinDistance", 10), Float("m_MaxDistance", 15), Int("m_ReverbPreset", 1, kFlag),
                       Int("m_Room", -1000, kFlag), Int("m_RoomHF", -100, kFlag), Float("m_DecayTime", 1.49F, kFlag),
                       Float("m_DecayHFRatio", 0.83F, kFlag), Int("m_Reflections", -2602, kFlag),
                       Float("m_ReflectionsDelay", 0.007F, kFlag), Int("m_Reverb", 200, kFlag),
                       Float("m_ReverbDelay", 0.011F, kFlag), Float("m_HFReference", 5000, kFlag),
                       Float("m_Diffusion", 100, kFlag), Float("m_Density", 100, kFlag),
                       Float("m_LFReference", 250, kFlag), Int("m_RoomLF", 0, kFlag)}};
}

} // namespace GameData
