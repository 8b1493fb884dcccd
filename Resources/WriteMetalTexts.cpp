// Writes all Metal texts of a shader into one file, for WriteShaderTwin.

#include "GameData/ComputeShader.h"
#include "GameData/ShaderSource.h"

#include <fstream>
#include <set>

// The set drops texts that several variants share and sorts the rest, so the same shader gives the
// same file whatever the order of its variants.
static std::set<std::string> ReadTexts(const std::filesystem::path& source)
{
    std::set<std::string> texts;
    if (source.extension() == ".compute")
        for (const GameData::ComputeKernel& kernel : GameData::ReadComputeFile(source))
            texts.insert(kernel.metalCode);
    else
    {
        GameData::ShaderDescription shader = GameData::ReadShaderFile(source);
        // The shader's own passes join the alternatives as one more, so that a single loop reaches
        // them all.
        shader.alternatives.push_back({shader.tags, shader.passes});
        for (const GameData::SubShader& alternative : shader.alternatives)
            for (const GameData::ShaderPass& pass : alternative.passes)
                for (const GameData::ShaderVariant& variant : pass.variants)
                    texts.insert(variant.metalCode);
    }
    return texts;
}

int main(int argumentCount, char** arguments)
{
    if (argumentCount != 3)
    {
        fprintf(stderr, "usage: WriteMetalTexts <shader> <file>\n");
        return 2;
    }
    try
    {
        std::string texts;
        for (const std::string& text : ReadTexts(arguments[1]))
            texts += (texts.empty() ? "" : "// --- The next text ---\n") + text;

        std::ifstream old(arguments[2], std::ios::binary);
        // A file that is not there yet is written even if there are no texts.
        if (old && texts == std::string(std::istreambuf_iterator<char>(old), {}))
            return 0; // the same time as before, so that nothing is compiled again
        // Flushing before the stream is tested lets a failed write show in the exit code.
        return std::ofstream(arguments[2], std::ios::binary) << texts << std::flush ? 0 : 1;
    }
    catch (const std::exception& error)
    {
        fprintf(stderr, "%s: error: %s\n", arguments[1], error.what());
        return 1;
    }
}
