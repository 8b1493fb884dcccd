#pragma once

#include <string>

class Shader;
namespace GameData
{
struct ShaderDescription;
struct StoredObject;
} // namespace GameData

/// Brings one of the engine's own shaders, as "BlitCopy", to the ShaderNameRegistry.
Shader& AddEngineShader(const char* file);
/// Adds one of the test's own shaders, by its path in the repository.
Shader& AddShaderFile(const std::string& path);
Shader& AddShader(const GameData::ShaderDescription& description);
Shader& AddShader(const GameData::StoredObject& stored);
/// Reads one of the engine's own shaders, for those who make another shader of it.
GameData::ShaderDescription ReadEngineShader(const std::string& file);
/// Reads one of the engine's compute shaders, such as "Skinning", for a file of built-in resources.
GameData::StoredObject ReadEngineComputeShader(const std::string& file);
