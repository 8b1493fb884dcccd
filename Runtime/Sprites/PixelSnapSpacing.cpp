/*
 * Keeps one spacing for the whole process and rounds positions to its multiples, each axis by
 * itself.
 */
#include "Runtime/Sprites/PixelSnapSpacing.h"

#include "Runtime/Math/Vector3f.h"

#include <cmath>

static float s_Spacing = 0;

float GetPixelSnapSpacing()
{
    return s_Spacing;
}

void SetPixelSnapSpacing(float spacing)
{
    s_Spacing = spacing;
}

Vector3f SnapToPixelSpacing(const Vector3f& position)
{
    if (s_Spacing == 0)
        return position;
    constexpr float kHalf = 0.502F; // rounding must not part two sprites that meet
    // With spacing 1, 2.5 gives ceil(1.998) = 2 and 2.51 gives ceil(2.008) = 3.
    const auto snap = [](float coordinate) { return std::ceil(coordinate / s_Spacing - kHalf) * s_Spacing; };
    return Vector3f(snap(position.x), snap(position.y), snap(position.z));
}
