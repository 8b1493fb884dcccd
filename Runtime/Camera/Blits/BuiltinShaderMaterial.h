#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/String.h"

class Material;
class Shader;

/// Returns null, with an error in the log, when the game lacks it.
Shader* FindBuiltinShaderOrLog(const char* name);

/// Keeps a material for a shader that projects may replace: see GraphicsSettings. Makes it on first use. The material
/// stays as it is when there is no shader, or, with an error in the log, when the shader has fewer passes.
void EnsureBuiltinShaderMaterial(const PPtr<Shader>& shader, PPtr<Material>& inoutMaterial, int32_t minPassCount);
