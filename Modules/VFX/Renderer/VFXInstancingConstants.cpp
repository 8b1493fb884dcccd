#include "Modules/VFX/Renderer/VFXInstancingConstants.h"

#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"

#include <bit>

static FastPropertyName GetConstantsName()
{
    static const FastPropertyName s_Name("instancingConstants");
    return s_Name;
}

void VFXInstancingConstants::Apply(GfxDevice& device) const
{
    // The engine's own values of an instance are found by this. Shaders round it down.
    static const FastPropertyName s_BaseInstance("quarn_BaseInstanceID");
    ShaderPropertySheet sheet(kMemTempAlloc);
    sheet.SetVector(GetConstantsName(), std::bit_cast<Vector4f>(*this));
    sheet.SetFloat(s_BaseInstance, float(firstInstance) + 0.5F);
    device.SetShaderPropertiesCopied(sheet);
}

void VFXInstancingConstants::Apply(RenderingCommandBuffer& commands, int32_t shader) const
{
    commands.AddSetComputeParam(shader, GetConstantsName(), ComputeValue::kInt, this, sizeof(*this));
}
