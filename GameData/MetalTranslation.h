#pragma once

#include <string>

namespace GameData
{

/// Makes a Metal text of a shader's text for OpenGL, as ShaderVariant has it: one with a function for each stage. The
/// text sees METAL defined, and may use what shaders commonly do. Throws std::runtime_error for what it doesn't know.
std::string TranslateToMetal(const std::string& code);

/// Translates a compute shader's kernel, whose buffers have one array each. The values it is given lie in buffer 0, the
/// others behind them.
std::string TranslateKernelToMetal(const std::string& code);

} // namespace GameData
