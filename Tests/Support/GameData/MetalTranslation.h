#pragma once

#include <string>

namespace GameData
{

/// Makes a Metal text of a shader's text for OpenGL, as ShaderVariant has it: one with a function for each stage. The
/// text sees METAL defined. What it may use are the parts of GLSL that our shaders need. Throws std::runtime_error for
/// others.
std::string TranslateToMetal(const std::string& code);

} // namespace GameData
