#pragma once

#include "Host/Sound/SoundKit.h"
#include "Runtime/Math/Vector3f.h"

inline SoundKit::Vector ToSoundKit(const Vector3f& vector)
{
    return {vector.x, vector.y, vector.z};
}
