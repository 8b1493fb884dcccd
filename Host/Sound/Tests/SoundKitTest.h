/*
 * Gives a sound test its own mixer, whose output is set to kNoSound and whose blocks come from
 * Render. Output, rate and block size are set before Init, and capture starts before the first
 * block is taken. Tests open a file from memory, play it, render and compare. They must release
 * each sound before the fixture goes, as the destructor expects no object to be left.
 */
#pragma once

#include "Host/Sound/Channel.h"
#include "Host/Sound/ChannelGroup.h"
#include "Host/Sound/Sound.h"
#include "Host/Sound/System.h"
#include "Tests/Support/SoundFiles.h"

#include <gtest/gtest.h>
#include <vector>

/// A system that mixes only what the test asks for: 48,000 stereo frames a second, in blocks of 256.
struct SoundKitTest : testing::Test
{
    static constexpr uint32_t kBlock = 256;
    static constexpr int32_t kRate = 48000;

    SoundKitTest()
    {
        system.SetOutput(SoundKit::kNoSound);
        system.SetSampleRate(kRate);
        system.SetDSPBufferSize(kBlock, 4);
        EXPECT_EQ(system.Init(64), SoundKit::kOk);
        EXPECT_EQ(system.StartCapture(), SoundKit::kOk);
    }
    ~SoundKitTest() { EXPECT_EQ(system.GetNumObjects(), 0) << "somebody forgot to release something"; }

    SoundKit::Sound* Open(const std::string& file, uint32_t mode, SoundKit::SoundType type = SoundKit::kUnknownType)
    {
        SoundKit::Sound* sound = nullptr;
        EXPECT_EQ(system.CreateSound(file.data(), mode | SoundKit::kOpenMemoryPoint,
                                     {.length = uint32_t(file.size()), .suggestedType = type}, &sound),
                  SoundKit::kOk);
        return sound;
    }
    SoundKit::Channel* Play(SoundKit::Sound& sound, bool isPaused = false)
    {
        SoundKit::Channel* channel = nullptr;
        SoundKit::Result result;
        // Asks again as long as the sound is not ready; any other failure ends the loop and is
        // reported below.
        while ((result = system.PlaySound(sound, isPaused, &channel)) == SoundKit::kNotReady)
        {
        }
        EXPECT_EQ(result, SoundKit::kOk);
        return channel;
    }

    /// Left and right in turns.
    std::vector<float> Render(uint32_t blocks)
    {
        // Two floats for each frame: 37 blocks make 37 * 256 * 2 = 18,944 of them.
        std::vector<float> samples(size_t(blocks) * kBlock * 2);
        for (uint32_t block = 0; block < blocks; ++block)
            system.Render(samples.data() + size_t(block) * kBlock * 2);
        return samples;
    }

    SoundKit::System system;
};
