#pragma once

class Shader;

/// Brings one of the engine's own shaders, as "BlitCopy", to the ShaderNameRegistry.
Shader& AddEngineShader(const char* file);
