/*
 * Reorders interleaved channels in place, one frame at a time, once the whole map has been
 * checked.
 */
#include "Modules/Video/AudioChannelMap.h"

#include "Runtime/Core/DynamicArray.h"

#include <algorithm>

void RemapInterleavedAudioChannels(std::span<float> samples, std::span<const uint16_t> map)
{
    const size_t count = map.size();
    if (count == 0 || samples.size() % count != 0 || std::ranges::any_of(map, [&](uint16_t i) { return i >= count; }))
        return;
    dynamic_array<float> frame(count, kMemTempAlloc);
    for (size_t start = 0; start < samples.size(); start += count)
    {
        // The copy keeps values that the loop overwrites: with map {1, 0}, a frame (0.2, 0.7)
        // becomes (0.7, 0.2).
        std::copy_n(samples.begin() + start, count, frame.begin());
        for (size_t i = 0; i < count; ++i)
            samples[start + i] = frame[map[i]];
    }
}
