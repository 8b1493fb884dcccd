#include "Runtime/Shaders/ShaderNameRegistry.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>

Shader* ShaderNameRegistry::FindShader(core::string_ref name) const
{
    dynamic_array<Object*> shaders(kMemTempAlloc);
    Object::FindObjectsOfType(Shader::GetClassType(), shaders, true);
    const auto found = std::find_if(shaders.begin(), shaders.end(),
                                    [name](const Object* shader) { return name == shader->GetName(); });
    return found == shaders.end() ? nullptr : static_cast<Shader*>(*found);
}
