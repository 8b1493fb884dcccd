#pragma once

#include "Runtime/GfxDevice/FastPropertyName.h"

/// The shader property for a ComputePropertyNameHash, which is all that a clip knows. If nobody has used the name yet,
/// the number is kept for it: the shader may be loaded later than the clip.
FastPropertyName GetAnimatedPropertyName(uint32_t hash);
