#pragma once

#include "GameData/Metal/GlslStage.h"

namespace GameData
{

/// The constants and functions of a stage, for Metal. What is global in GLSL is in a structure that each function gets:
/// "VertexStage", if the prefix is "Vertex".
std::string TranslateFunctions(const Glsl::Stage& stage, const std::string& prefix);

} // namespace GameData
