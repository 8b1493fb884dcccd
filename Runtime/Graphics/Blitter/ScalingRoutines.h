#pragma once

#include "Runtime/Graphics/Blitter/BlitScanline.h"
#include "Runtime/Graphics/Image.h"

/// The routine that makes a row of another width, of pixels of the same format. Between pixels, kBlitScaleBilinear
/// mixes the nearest four. Null for formats that can't be scaled so.
BlitRoutine GetScalingRoutine(GraphicsFormat format, ImageBlitMode mode);
