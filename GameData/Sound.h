#pragma once

#include "GameData/SerializedFile.h"

// Sounds, and the components that make them heard, as the engine makes them. All but the clip are behaviours: see
// SceneComponents.h.

namespace GameData
{

/// Describes the data of a clip: a whole sound file, as "WAV" or "Ogg", that lies in a resource file. Scripts hear of
/// the clip's length and times what is said here, whatever the file has.
struct ClipData
{
    std::string source;
    uint64_t size;
    uint64_t offset = 0;
    int32_t frequency = 48000;
    int32_t channels = 1;
    float length = 1; // in seconds
    int32_t loadType = 0;
};
StoredObject AudioClip(std::string name, const ClipData& data);

/// Writes such a file, byte by byte. The samples of all channels lie side by side; `bits` is 8, 16, 24 or 32, which are
/// floats.
std::string WriteWAV(const std::vector<float>& samples, int32_t channels, int32_t frequency, int32_t bits = 16);

StoredObject AudioSource(ObjectRef clip = {});
StoredObject AudioListener();

StoredObject AudioLowPassFilter();
StoredObject AudioHighPassFilter();
StoredObject AudioChorusFilter();
StoredObject AudioEchoFilter();
StoredObject AudioDistortionFilter();
StoredObject AudioReverbFilter();
StoredObject AudioReverbZone();

} // namespace GameData
