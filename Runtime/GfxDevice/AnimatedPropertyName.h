#pragma once

#include "Runtime/GfxDevice/FastPropertyName.h"

/// The shader property that a clip knows by its ComputePropertyNameHash alone. When nobody has set the name yet, it
/// gets this number as soon as somebody does: its shader may come later than the clip.
FastPropertyName GetAnimatedPropertyName(uint32_t hash);
