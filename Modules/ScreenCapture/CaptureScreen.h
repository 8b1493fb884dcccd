#pragma once

#include "Runtime/Graphics/Image.h"

#include <memory>

/// Returns a picture of the main display in this frame, as RGBA8, or null when that fails. Call it between the frame's
/// drawing and its end. With a factor above 1 the image is so many times as wide and as high: the cameras draw it again
/// at that size. `stereoMode` says which eyes a head-mounted display gives.
std::unique_ptr<Image> CaptureScreen(int32_t superSize, int32_t stereoMode);
