#pragma once

#include <cstdint>
#include <span>

/// For films whose channels come in another order than the engine's: in each frame, channel i gets what channel map[i]
/// had. Nothing happens when the samples are no whole frames, or the map names a channel that isn't there.
void RemapInterleavedAudioChannels(std::span<float> samples, std::span<const uint16_t> map);
