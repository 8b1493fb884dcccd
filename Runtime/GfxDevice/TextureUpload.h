#pragma once

#include "Runtime/GfxDevice/GfxDevice.h"

// These tell which levels of a texture go to the device: project and player may leave out the largest, and the device
// has a limit.

/// Leaves out `mipLimit` levels, or fewer when less than 8 pixels would be left in a direction. What is too large for
/// the device is always left out.
int CalculateFirstUploadMip(int mipLimit, int mipCount, int width, int height);

/// Also asks the device for the sizes. Returns false when it still cannot take the texture.
bool CalculateTextureUploadLevels(TextureDimension dimension, GraphicsFormat format, int mipLimit, int mipCount,
                                  int width, int height, TextureUploadSizes& sizes);

/// Removes from a sampler's settings what the device cannot do. Bits 0 and 1 are the filter mode, bits 9 to 11 the
/// anisotropy as a power of two.
void SanitizeSamplerFlags(uint16_t& flags);
