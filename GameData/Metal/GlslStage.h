#pragma once

#include "GameData/Preprocessor.h"

#include <string>
#include <vector>

namespace GameData::Glsl
{

struct Variable
{
    std::string type;
    std::string name;
    std::string count; ///< of an array's elements, or empty
    bool isFlat = false;
    bool isCentroid = false;
    int location = -1;
};

struct Function
{
    std::string result;
    std::string name;
    Tokens parameters;
    Tokens body;           ///< without its braces
    bool isDefined = true; ///< or only announced
};

/// The declarations in the text of one stage of a shader. Throws std::runtime_error for those that it doesn't know.
struct Stage
{
    explicit Stage(const std::string& text);

    std::vector<Variable> uniforms, inputs, outputs;
    struct Block
    {
        std::string name;
        std::vector<Variable> fields;
    };
    std::vector<Block> blocks; ///< of uniforms
    std::vector<Block> structures;
    struct Buffer ///< for all kinds of shaders to read, and for some to write
    {
        bool isReadOnly;
        std::string name;
        Variable elements;
    };
    std::vector<Buffer> buffers;
    std::vector<Variable> shared;    ///< by the threads of a group
    std::vector<Variable> variables; ///< that functions change
    std::vector<Tokens> constants;   ///< "float a = 1, b = 2"
    std::vector<Function> functions;

private:
    void ReadChangingVariables(const std::string& type, const Tokens& declaration);

    Tokens m_FirstValues; ///< statements that main() begins with
};

/// "a, f(b, c)" has two.
std::vector<Tokens> SplitAtCommas(const Tokens& tokens);
Tokens Join(std::initializer_list<Tokens> parts);

} // namespace GameData::Glsl
