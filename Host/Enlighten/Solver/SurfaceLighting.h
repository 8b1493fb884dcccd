#pragma once

#include "Host/Enlighten/InputLight.h"
#include "Host/Enlighten/Solver/Color.h"
#include "Host/Enlighten/Solver/Tables.h"

namespace Enlighten
{
/// How far the points of a system see. Without data, endlessly.
struct Visibility
{
    std::span<const float> distances;
    uint32_t faceSize = 0;

    bool Reaches(size_t point, const float (&direction)[3], float distance) const;
};

/// A light with a falloff of its own.
struct SceneLight
{
    static constexpr int kFalloffSize = 16;

    explicit SceneLight(const InputLight& light);

    InputLight light; ///< whose `falloff` isn't used
    float falloff[kFalloffSize] = {};
};

/// The light that a white surface would reflect there, straight from the lights.
Color LightPoint(const SurfacePoint& point, size_t index, const Visibility& visibility,
                 std::span<const SceneLight> lights);
} // namespace Enlighten
