#pragma once

#include "Runtime/Core/StringRef.h"

class Shader;

/// Knows the game's shaders by their names, also by those that they had in older projects.
// Provisional: knows only those in memory, and no older names.
class ShaderNameRegistry
{
public:
    Shader* FindShader(core::string_ref name) const;
};

inline ShaderNameRegistry& GetShaderNameRegistry()
{
    static ShaderNameRegistry s_Registry;
    return s_Registry;
}
