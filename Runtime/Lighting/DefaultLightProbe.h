#pragma once

#include "Runtime/Math/Vector4f.h"

/// The light where no light probe says otherwise: seven vectors as shaders read them, then the occlusion.
inline constexpr Vector4f kDefaultLightProbe[8] = {{0, 0, 0, 0}, {0, 0, 0, 0}, {0, 0, 0, 0}, {0, 0, 0, 0},
                                                   {0, 0, 0, 0}, {0, 0, 0, 0}, {0, 0, 0, 1}, {0, 0, 0, 0}};
