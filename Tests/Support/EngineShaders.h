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
/// One of the engine's own, for those who make another of it.
GameData::ShaderDescription ReadEngineShader(const std::string& file);
/// One of the engine's compute shaders, as "Skinning", for a file of built-in resources.
GameData::StoredObject ReadEngineComputeShader(const std::string& file);
