/*
 * Turns shader files of the repository into live Shader objects for tests. The overloads lead into
 * each other: a file name becomes a path, the path a stored object, and the last AddShader makes
 * the engine's object of it and registers its name. Compute shaders are only read and stored, not
 * made into objects.
 */
#include "Tests/Support/EngineShaders.h"

#include "GameData/ComputeShader.h"
#include "GameData/ShaderSource.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "TestFolders.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <map>
#include <string>

GameData::ShaderDescription ReadEngineShader(const std::string& file)
{
    return GameData::ReadShaderFile(TEST_SOURCE_FOLDER "/Resources/Shaders/" + file + ".shader");
}

Shader& AddEngineShader(const char* file)
{
    return AddShaderFile("Resources/Shaders/" + std::string(file) + ".shader");
}

Shader& AddShaderFile(const std::string& path)
{
    // Keeps the stored form and not the Shader: each call still makes a new object from it. A file
    // that changes while the process runs isn't read again.
    static std::map<std::string, GameData::StoredObject> s_Shaders; // many tests take the same ones
    auto place = s_Shaders.find(path);
    if (place == s_Shaders.end())
        place =
            s_Shaders.emplace(path, GameData::Shader(GameData::ReadShaderFile(TEST_SOURCE_FOLDER "/" + path))).first;
    return AddShader(place->second);
}

Shader& AddShader(const GameData::ShaderDescription& description)
{
    return AddShader(GameData::Shader(description));
}

Shader& AddShader(const GameData::StoredObject& stored)
{
    Shader& shader = *MakeObject<Shader>();
    ReadStored(shader, stored);
    shader.AwakeFromLoadThreaded();
    shader.AwakeFromLoad(kAwakeFromFile);
    // Comes last, because the shader has its name only after it has been read.
    GetShaderNameRegistry().AddShader(PPtr<Shader>(&shader), shader.GetName());
    return shader;
}

GameData::StoredObject ReadEngineComputeShader(const std::string& file)
{
    const std::string path = TEST_SOURCE_FOLDER "/Resources/Shaders/" + file + ".compute";
    return GameData::ComputeShader(file, GameData::ReadComputeFile(path));
}
