#include "Runtime/Shaders/RuntimeShader/ShaderState.h"

#include "Runtime/Shaders/Programs/ShaderProgram.h"

#include <algorithm>

// Provisional: states are not made yet.

ShaderState::~ShaderState()
{
    for (ShaderProgram* program : m_Programs)
        if (program)
            program->Release();
}

void ShaderState::Init(const SerializedShaderState&) {}

bool ShaderState::CreateDeviceStates(uint32_t, const PropertyValueSources&)
{
    return false;
}

const ShaderState::DeviceStates& ShaderState::GetDeviceStates(uint32_t) const
{
    return m_FirstEntry.states;
}

ShaderState::DeviceStates ShaderState::ResolveDeviceStates(GfxDevice&, const PropertyValueSources&) const
{
    return {};
}

int32_t ShaderState::GetStencilRef(const PropertyValueSources&) const
{
    return int32_t(m_StencilRef.value);
}

void ShaderState::CollectPropertyIDs(const ShaderPropertySheet&, dynamic_array<FastPropertyName>&) {}

void ShaderState::AppendPropertyValues(const ShaderPropertySheet&, dynamic_array<uint8_t>&) const {}

void ShaderState::CopyValuesFrom(const ShaderState&) {}

void ShaderState::InstallProgram(ShaderType stage, ShaderProgram* program)
{
    if (!program)
        return;
    if (!program->HasVariants())
    {
        m_IsUnsupported = true;
        return;
    }
    program->AddRef();
    m_Programs[stage] = program;
}

bool ShaderState::IsSupported() const
{
    return !m_IsUnsupported;
}

bool ShaderState::UsesShadowKeywords() const
{
    return std::any_of(std::begin(m_Programs), std::end(m_Programs),
                       [](const ShaderProgram* program) { return program && program->UsesShadowKeywords(); });
}

void ShaderState::RebindKeywordSpace(const LocalKeywordSpace&) {}

uint32_t ShaderState::ApplyPass(const ShaderPass&, const ShaderPassArguments&)
{
    return 0xFFFFFFFF;
}
