#pragma once

#include "Host/Sound/Panning.h"

#include <cstdint>

namespace SoundKit
{
constexpr uint64_t kOneFrame = uint64_t(1) << 32; ///< places between frames have 32 bits

/// Makes frames between frames, each by a cubic curve through the four around it. The first one that is played is the
/// second of the source; the last one needs two more behind it.
void Resample(const float* source, int32_t channels, uint64_t place, uint64_t step, uint32_t frames, float* out);

/// Adds the samples to a mix, while the gains go from one matrix to another.
void MixWithGains(const float* samples, int32_t channels, float* mix, int32_t speakers, uint32_t frames,
                  const GainMatrix& from, const GainMatrix& to);
} // namespace SoundKit
