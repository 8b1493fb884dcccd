#pragma once

#include "GameData/SerializedFile.h"

namespace GameData
{

/// The movement of a transform, with a sample for each frame.
struct ClipMovement
{
    enum Kind : uint32_t
    {
        kPosition = 1,
        kScale = 3,
        kAngles = 4 ///< in degrees, as Euler() takes them
    };

    std::string path; ///< the names below the animated object, with slashes between them; empty for itself
    Kind kind = kPosition;
    std::vector<std::array<float, 3>> samples;
};

/// The sprites that a SpriteRenderer shows, each from its time in seconds on. The last one is shown for a frame.
struct ClipSprites
{
    std::string path;
    std::vector<std::pair<float, ObjectRef>> sprites;
};

/// A number that a component stores, a sample for each frame:
///
///     {.path = "lamp", .classID = 108, .property = "m_Intensity", .binding = 25, .samples = {0, 1, 0}}
struct ClipValue
{
    std::string path;
    int32_t classID = 1; ///< of the component; 1 is the game object itself
    std::string property;
    uint8_t binding = 0; ///< for classes whose values clips know in a way of their own
    std::vector<float> samples;
    ObjectRef script = {}; ///< of a script component, whose classID is 114
};

/// One number of a human's pose over time, a sample for each frame.
struct HumanCurve
{
    int32_t number =
        0; // the mass centre's x, y, z from kHumanBody on, then its rotation; muscles from kHumanMuscles on
    std::vector<float> samples;
};
constexpr int32_t kHumanBody = 7, kHumanMuscles = 42;

/// An animation for animators. Lists of samples are as long as each other.
///
///     clips.push_back(file.Add(AnimationClip(
///         {.name = "nod", .movements = {{"body/head", ClipMovement::kAngles, {{}, {15, 0, 0}, {}}}}})));
///     AddBehaviour(file, figure, Animator(file.Add(AnimatorController({..., .clips = clips}))));
struct AnimationClipDescription
{
    std::string name;
    float sampleRate = 30;
    bool loops = true;
    std::vector<ClipMovement> movements;
    std::vector<ClipSprites> sprites;
    std::vector<ClipValue> values;
    std::vector<HumanCurve> human; ///< for figures of any size: lengths are in heights of their mass centre
};

StoredObject AnimationClip(const AnimationClipDescription& clip);

} // namespace GameData
