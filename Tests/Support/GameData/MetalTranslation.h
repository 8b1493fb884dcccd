#pragma once

#include <string>
#include <vector>

namespace GameData
{

/// Makes a Metal text of a shader's text for OpenGL, as ShaderVariant has it: one with a function for each stage. The
/// text sees METAL defined. What it may use are the parts of GLSL that our shaders need. Throws std::runtime_error for
/// others.
std::string TranslateToMetal(const std::string& code);

/// The same for a compute shader's kernel, whose buffers have one array each. The values it is given lie in buffer 0,
/// the others behind them.
std::string TranslateKernelToMetal(const std::string& code);

/// What such a text says when these names are defined.
std::string Preprocess(const std::string& code, const std::vector<std::string>& defined);

} // namespace GameData
