#include "Tests/Support/EngineShaders.h"

#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Tests/Support/GameData/ComputeShader.h"
#include "Tests/Support/GameData/ShaderSource.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <string>

GameData::ShaderDescription ReadEngineShader(const std::string& file)
{
    return GameData::ReadShaderFile(TEST_SOURCE_FOLDER "/Resources/Shaders/" + file + ".shader");
}

Shader& AddEngineShader(const char* file)
{
    return AddShader(ReadEngineShader(file));
}

Shader& AddShaderFile(const std::string& path)
{
    return AddShader(GameData::ReadShaderFile(TEST_SOURCE_FOLDER "/" + path));
}

Shader& AddShader(const GameData::ShaderDescription& description)
{
    Shader& shader = *MakeObject<Shader>();
    ReadStored(shader, GameData::Shader(description));
    shader.AwakeFromLoadThreaded();
    shader.AwakeFromLoad(kAwakeFromFile);
    GetShaderNameRegistry().AddShader(PPtr<Shader>(&shader), description.name.c_str());
    return shader;
}

GameData::StoredObject ReadEngineComputeShader(const std::string& file)
{
    const std::string path = TEST_SOURCE_FOLDER "/Resources/Shaders/" + file + ".compute";
    return GameData::ComputeShader(file, GameData::ReadComputeFile(path));
}
