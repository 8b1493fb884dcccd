// Writes all Metal texts of a shader into one file, for WriteShaderTwin.

#include "Tests/Support/GameData/ShaderSource.h"

#include <fstream>
#include <set>

int main(int argumentCount, char** arguments)
{
    if (argumentCount != 3)
    {
        fprintf(stderr, "usage: WriteMetalTexts <shader> <file>\n");
        return 2;
    }
    std::set<std::string> texts;
    for (const GameData::ShaderPass& pass : GameData::ReadShaderFile(arguments[1]).passes)
        for (const GameData::ShaderVariant& variant : pass.variants)
            texts.insert(variant.metalCode);
    std::ofstream file(arguments[2], std::ios::binary);
    for (const std::string& text : texts)
        file << (text == *texts.begin() ? "" : "// --- The next text ---\n") << text;
    return file.flush() ? 0 : 1;
}
