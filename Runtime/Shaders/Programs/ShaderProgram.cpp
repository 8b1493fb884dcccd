#include "Runtime/Shaders/Programs/ShaderProgram.h"

ShaderProgram* ShaderProgram::Create(const SerializedProgram&, ShaderType stage, int32_t, Shader&, UsedPropertyList&)
{
    return NewWithLabel<ShaderProgram>(kMemShader, kMemShader, stage);
}

ShaderSubProgram* ShaderProgram::FindVariant(const Shader*, const ShaderPass*, const ShaderKeywordSet&, int32_t,
                                             int32_t, ShaderKeywordSet*, Result& result)
{
    result = kNoUsableVariant;
    return nullptr;
}
