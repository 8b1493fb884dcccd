#include "Host/Gpu/Raster/Rasterizer.h"

namespace Host::Gpu
{
// Provisional: nothing is drawn, and no kernel runs.
void Draw(GpuState& gpu, const DrawCall& call) {}
void Dispatch(GpuState& gpu, const Extent& threadgroups, const Extent& threadsPerThreadgroup) {}
} // namespace Host::Gpu
