#include "Platform/Metal/GfxDeviceMetal.h"

// Provisional: none of these does anything yet.

void MetalContext::SetRasterizationRateMode(uint32_t mode) {}

void MetalContext::SetRasterizationRateParams(const FoveatedRenderingConfiguration* parameters) {}

bool MetalContext::IsRasterizationRateMapActive() const
{
    return {};
}

Gpu::Extent MetalContext::GetRasterizationRateScreenSize() const
{
    return {};
}

Gpu::Extent MetalContext::GetRasterizationRatePhysicalSize() const
{
    return {};
}
