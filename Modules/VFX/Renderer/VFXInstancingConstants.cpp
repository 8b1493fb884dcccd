/*
 * Hands the instancing constants to shaders, as a vector in a property sheet for draws, or as
 * whole numbers in a command buffer for kernels.
 */
#include "Modules/VFX/Renderer/VFXInstancingConstants.h"

#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"

#include <bit>

static const FastPropertyName s_Constants("instancingConstants");
/// Shaders find the engine's own values of an instance by this index, which they round down.
static const FastPropertyName s_BaseInstance("quarn_BaseInstanceID");

void VFXInstancingConstants::Apply(GfxDevice& device) const
{
    ShaderPropertySheet sheet(kMemTempAlloc);
    sheet.SetVector(s_Constants, std::bit_cast<Vector4f>(*this));
    // The half guards the rounding against small errors: instance 3 is sent as 3.5, which still
    // gives 3.
    sheet.SetFloat(s_BaseInstance, float(firstInstance) + 0.5F);
    device.SetShaderPropertiesCopied(sheet);
}

void VFXInstancingConstants::Apply(RenderingCommandBuffer& commands, int32_t shader) const
{
    commands.AddSetComputeParam(shader, s_Constants, ComputeValue::kInt, this, sizeof(*this));
}
