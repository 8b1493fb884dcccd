// Writes "quarn default resources", the file of built-in assets that every game carries.

#include "Tests/Support/GameData/ComputeShader.h"
#include "Tests/Support/GameData/Mesh.h"
#include "Tests/Support/GameData/ShaderSource.h"

#include <fstream>

using namespace GameData;

/// The engine knows each asset by its number.
static SerializedFile MakeResources(const std::filesystem::path& folder)
{
    SerializedFile file;
    const auto add = [&](int64_t pathID, StoredObject object)
    {
        object.pathID = pathID;
        file.Add(std::move(object));
    };
    const auto shader = [&](const char* name) { return Shader(ReadShaderFile(folder / "Shaders" / name)); };
    const auto compute = [&](const char* name)
    {
        return ComputeShader("Internal-" + std::string(name),
                             ReadComputeFile(folder / "Shaders" / (std::string(name) + ".compute")));
    };
    add(17, shader("ErrorShader.shader"));
    add(68, shader("Clear.shader"));
    add(69, shader("Colored.shader"));
    add(70, shader("Loading.shader"));
    add(300, compute("Skinning"));
    add(301, compute("BlendShape"));
    add(10202, Mesh(CubeMesh()));
    return file;
}

int main(int argumentCount, char** arguments)
{
    if (argumentCount != 3)
    {
        fprintf(stderr, "usage: WriteResources <source folder> <file>\n");
        return 2;
    }
    const std::string bytes = MakeResources(arguments[1]).Bytes();
    std::filesystem::create_directories(std::filesystem::path(arguments[2]).parent_path());
    std::ofstream file(arguments[2], std::ios::binary);
    file << bytes;
    return file.flush() ? 0 : 1;
}
