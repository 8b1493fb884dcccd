#include "Platform/Metal/GfxDeviceMetal.h"

// Provisional: none of these does anything yet.

void MetalContext::SetShaderPrograms(Programs programs, Parameters parameters, const uint8_t* const* data) {}

bool MetalContext::CheckRequiredBuffers(const core::string& programName)
{
    return {};
}
