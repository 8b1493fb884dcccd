#include "Modules/Video/AudioChannelMap.h"

#include <gtest/gtest.h>
#include <vector>

TEST(AudioChannelMapTest, ChannelsChangePlaces)
{
    const auto remap = [](std::vector<float> samples, std::vector<uint16_t> map)
    {
        RemapInterleavedAudioChannels(samples, map);
        return samples;
    };
    const std::vector<float> samples = {1, 2, 3, 4, 5, 6};
    EXPECT_EQ(remap(samples, {1, 0}), (std::vector<float>{2, 1, 4, 3, 6, 5}));
    EXPECT_EQ(remap(samples, {2, 0, 0}), (std::vector<float>{3, 1, 1, 6, 4, 4}));
    EXPECT_EQ(remap(samples, {3, 0, 1, 2}), samples) << "one and a half frames";
    EXPECT_EQ(remap(samples, {0, 2}), samples);
    EXPECT_EQ(remap(samples, {}), samples);
}
