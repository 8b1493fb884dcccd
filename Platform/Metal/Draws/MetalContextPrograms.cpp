#include "Platform/Metal/GfxDeviceMetal.h"

// Provisional: none of these does anything yet.

void MetalContext::SetShaderPrograms(Programs programs, Parameters parameters, const uint8_t* const* data) {}

void MetalContext::SetFoldedClear(const MetalClearRecord& clear) {}

void MetalContext::SetDeferredClear(const MetalClearRecord& clear) {}

void MetalContext::RunDeferredClear() {}

bool MetalContext::CheckRequiredBuffers(const core::string& programName)
{
    return {};
}

Gpu::Texture* MetalContext::GetResolveTexture(const RenderSurfaceBase* color) const
{
    return {};
}
