#pragma once

#include "Runtime/Math/Vector4f.h"

/// The light where no light probe says otherwise: seven vectors as shaders read them, then the occlusion.
// Provisional: it is dark.
inline constexpr Vector4f kDefaultLightProbe[8] = {Vector4f(0, 0, 0, 0), Vector4f(0, 0, 0, 0), Vector4f(0, 0, 0, 0),
                                                   Vector4f(0, 0, 0, 0), Vector4f(0, 0, 0, 0), Vector4f(0, 0, 0, 0),
                                                   Vector4f(0, 0, 0, 0), Vector4f(0, 0, 0, 0)};
