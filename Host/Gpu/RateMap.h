#pragma once

#include "Host/Gpu/RasterizationRateMap.h"

namespace Host::Gpu
{
/// Makes a rate map. Returns null when a layer has no rates. The rasterizer draws all pixels in spite of it.
Ref<RasterizationRateMap> MakeRateMap(const RasterizationRateMapDescriptor& descriptor);
} // namespace Host::Gpu
