#pragma once

#include "Tests/Support/GameData/SerializedFile.h"

namespace GameData
{

/// One number of a human's pose over time, a sample for each frame.
struct HumanCurve
{
    int32_t number = 0; // the mass centre's x, y, z from kHumanBody on, then its rotation; muscles from kHumanMuscles on
    std::vector<float> samples;
};
constexpr int32_t kHumanBody = 7, kHumanMuscles = 42;

/// An animation for figures of any size. Lengths are in heights of their mass centre.
struct HumanClipDescription
{
    std::string name;
    float sampleRate = 30;
    bool loops = true;
    std::vector<HumanCurve> curves; // each as long as the others
};

StoredObject HumanClip(const HumanClipDescription& clip);

} // namespace GameData
