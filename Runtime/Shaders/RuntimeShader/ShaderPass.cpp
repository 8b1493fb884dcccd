#include "Runtime/Shaders/RuntimeShader/ShaderPass.h"

// Provisional: passes are not made yet, and cannot be drawn.

ShaderPass::ShaderPass(MemLabelId label, ShaderPassType type, Shader* owner)
    : SharedObject(label), m_Type(type), m_Owner(owner)
{
}

ShaderPass* ShaderPass::Create(const SerializedPass&, int32_t, Shader&)
{
    return nullptr;
}

uint32_t ShaderPass::ApplyPass(const ShaderPassArguments&)
{
    return kCannotBeApplied;
}

void ShaderPass::RebindKeywordSpace(const LocalKeywordSpace&) {}

void ShaderPass::UpdateLightModeAndFlags() {}

bool ShaderPass::IsSupported(const char*) const
{
    return m_State.IsSupported();
}
