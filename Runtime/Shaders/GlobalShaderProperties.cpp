#include "Runtime/Shaders/GlobalShaderProperties.h"

#include "Runtime/Core/LazyStaticObject.h"

static LazyStaticObject<GlobalShaderProperties> s_Properties(kMemShader, "Rendering", "GlobalShaderProperties");

GlobalShaderProperties& GetGlobalShaderProperties()
{
    return *s_Properties;
}
