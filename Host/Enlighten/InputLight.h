#pragma once

#include "Host/Enlighten/Geo.h"

#include <cstdint>

namespace Enlighten
{
enum LightKind : uint32_t
{
    kSpotLight,
    kPointLight,
    kDirectionalLight,
    kRectangleLight
};

/// A light that shines on the systems. Each kind reads what it needs.
struct InputLight
{
    Geo::GeoGuid guid;
    LightKind kind = kPointLight;
    float color[3] = {};     ///< linear; what a white surface reflects that faces the light
    float position[3] = {};  ///< not of directional lights
    float direction[3] = {}; ///< in which it shines, of length 1; not of point lights
    float range = 0;         ///< of spot and point lights, as is the falloff
    /// 16 samples: number i is what is left where the square of distance / range is (15 - i) / (14 * i).
    const float* falloff = nullptr; ///< copied
    float coneAngle = 0;            ///< of spot lights, from side to side, in radians
    float innerConeAngle = 0;       ///< up to which the light is whole
    float axes[2][3] = {};          ///< of rectangles, of length 1
    float size[2] = {};             ///< along the axes
};
} // namespace Enlighten
