#include "GameData/Metal/GlslStage.h"

#include <algorithm>
#include <set>
#include <stdexcept>
#include <string_view>

namespace GameData::Glsl
{
namespace
{
/// Names that a GLSL shader may give to what is its own, but that mean something to Metal.
const std::set<std::string> kReservedNames = {
    "alignas",     "alignof",   "and",        "and_eq",        "auto",        "bitand",    "bitor",
    "char",        "char16_t",  "char32_t",   "char8_t",       "compl",       "concept",   "consteval",
    "constexpr",   "constinit", "const_cast", "constant",      "co_await",    "co_return", "co_yield",
    "decltype",    "delete",    "device",     "dynamic_cast",  "explicit",    "export",    "fragment",
    "friend",      "kernel",    "M_PI",       "mutable",       "new",         "noexcept",  "not_eq",
    "nullptr",     "operator",  "or",         "or_eq",         "private",     "protected", "public",
    "register",    "requires",  "signed",     "static_assert", "static_cast", "thread",    "thread_local",
    "threadgroup", "throw",     "try",        "catch",         "typeid",      "typename",  "vertex",
    "virtual",     "wchar_t",   "xor",        "xor_eq"};

constexpr std::string_view kOwn = "own_";

/// Inputs and outputs such as "grab": of a structure that has one, our compiler for Metal would take four components.
std::set<std::string> FindNamesLikeComponents(const Tokens& tokens)
{
    std::set<std::string> names;
    bool isDeclared = false;
    for (const std::string& token : tokens)
        if (token == "in" || token == "out")
            isDeclared = true;
        else if (token == ";" || token == ")")
            isDeclared = false;
        else if (isDeclared && token.size() > 1 && token.size() < 5 &&
                 (token.find_first_not_of("xyzw") == token.npos || token.find_first_not_of("rgba") == token.npos))
            names.insert(token);
    return names;
}

/// Scripts set uniforms by their names, but other variables and functions may get new ones.
Tokens ReplaceReservedNames(Tokens tokens)
{
    const std::set<std::string> components = FindNamesLikeComponents(tokens);
    for (size_t i = 0; i < tokens.size(); ++i)
        if (kReservedNames.contains(tokens[i]) || (components.contains(tokens[i]) && tokens[i - 1] != "."))
            tokens[i].insert(0, kOwn);
    return tokens;
}

/// Metal computes with whole numbers and floats of one size.
bool IsPrecision(const std::string& token)
{
    return token == "highp" || token == "mediump" || token == "lowp";
}

class Reader
{
public:
    explicit Reader(Tokens tokens) : m_Tokens(std::move(tokens)) { std::erase_if(m_Tokens, IsPrecision); }

    bool SkipBlanks()
    {
        while (m_At < m_Tokens.size() && IsBlank(m_Tokens[m_At]))
            ++m_At;
        return m_At < m_Tokens.size();
    }
    const std::string& Next()
    {
        if (!SkipBlanks())
            throw std::runtime_error("a shader ends too early");
        return m_Tokens[m_At++];
    }
    bool Take(const char* token)
    {
        const bool isNext = IsNext(token);
        m_At += isNext;
        return isNext;
    }
    bool IsNext(const char* token) { return SkipBlanks() && m_Tokens[m_At] == token; }
    Tokens ReadUntil(const std::string& token)
    {
        const auto begin = m_Tokens.begin() + ptrdiff_t(m_At);
        const auto end = std::find(begin, m_Tokens.end(), token);
        if (end == m_Tokens.end())
            throw std::runtime_error("a shader lacks a " + token);
        m_At = size_t(end - m_Tokens.begin()) + 1;
        return {begin, end};
    }
    /// Reads what stands in brackets of that kind, without the brackets.
    Tokens ReadInside(const std::string& open, const std::string& close)
    {
        if (!Take(open.c_str()))
            throw std::runtime_error("a shader lacks a " + open);
        const size_t begin = m_At;
        for (int depth = 1; depth; ++m_At)
        {
            if (m_At == m_Tokens.size())
                throw std::runtime_error("a shader lacks a " + close);
            depth += m_Tokens[m_At] == open ? 1 : m_Tokens[m_At] == close ? -1 : 0;
        }
        return {m_Tokens.begin() + ptrdiff_t(begin), m_Tokens.begin() + ptrdiff_t(m_At) - 1};
    }

private:
    Tokens m_Tokens;
    size_t m_At = 0;
};

/// "vec4 a, b[2];"
void ReadVariables(Reader& reader, std::vector<Variable>& variables, Variable variable)
{
    variable.type = reader.Next();
    do
    {
        variable.name = reader.Next();
        variable.count = reader.Take("[") ? reader.Next() : "";
        if (!variable.count.empty())
            reader.Take("]");
        variables.push_back(variable);
    } while (reader.Take(","));
    if (!reader.Take(";"))
        throw std::runtime_error("a shader's " + variable.name + " is declared in an unknown way");
}

/// "Name { vec4 a; float b; };"
Stage::Block ReadBlock(Reader& reader)
{
    Stage::Block block = {.name = reader.Next(), .fields = {}};
    Reader fields(reader.ReadInside("{", "}"));
    while (fields.SkipBlanks())
        ReadVariables(fields, block.fields, {});
    reader.Take(";");
    return block;
}

/// Reads a function from its parameters on.
Function ReadFunction(Reader& reader, const std::string& result, const std::string& name)
{
    Function function = {.result = result, .name = name};
    function.parameters = reader.ReadInside("(", ")");
    if (std::ranges::count(function.parameters, "void"))
        function.parameters.clear();
    function.isDefined = !reader.Take(";");
    if (function.isDefined)
        function.body = reader.ReadInside("{", "}");
    return function;
}
} // namespace

std::vector<Tokens> SplitAtCommas(const Tokens& tokens)
{
    std::vector<Tokens> parts(1);
    int depth = 0;
    for (const std::string& token : tokens)
    {
        depth += token == "(" || token == "[";
        depth -= token == ")" || token == "]";
        if (token == "," && depth == 0)
            parts.emplace_back();
        else
            parts.back().push_back(token);
    }
    return parts;
}

Tokens Join(std::initializer_list<Tokens> parts)
{
    Tokens all;
    for (const Tokens& part : parts)
        all.insert(all.end(), part.begin(), part.end());
    return all;
}

Stage::Stage(const std::string& text)
{
    Reader reader(ReplaceReservedNames(SplitIntoTokens(text)));
    while (reader.SkipBlanks())
    {
        Variable variable;
        bool isBlock = false;
        if (reader.Take("layout"))
        {
            const Tokens layout = reader.ReadInside("(", ")");
            if (layout.front() == "std430")
            {
                const bool isReadOnly = reader.Take("readonly");
                if (!isReadOnly)
                    reader.Take("writeonly");
                reader.Take("buffer");
                const Block block = ReadBlock(reader);
                buffers.push_back({isReadOnly, block.name, block.fields.at(0)});
                continue;
            }
            isBlock = layout.front() == "std140";
            if (layout.front() == "local_size_x")
            {
                reader.Take("in");
                reader.Take(";");
                continue;
            }
            if (!isBlock)
                variable.location = std::stoi(layout.back());
        }
        variable.isFlat = reader.Take("flat");
        variable.isCentroid = reader.Take("centroid");
        reader.Take("writeonly");
        if (reader.Take("struct"))
            structures.push_back(ReadBlock(reader));
        else if (reader.Take("shared"))
            ReadVariables(reader, shared, {});
        else if (reader.Take("in"))
            ReadVariables(reader, inputs, variable);
        else if (reader.Take("out"))
            ReadVariables(reader, outputs, variable);
        else if (reader.Take("uniform") && !isBlock)
            ReadVariables(reader, uniforms, variable);
        else if (isBlock)
            blocks.push_back(ReadBlock(reader));
        else if (reader.Take("const"))
            constants.push_back(reader.ReadUntil(";"));
        else if (reader.Take("precision"))
            reader.ReadUntil(";");
        else
        {
            const std::string type = reader.Next(), name = reader.Next();
            if (reader.IsNext("("))
                functions.push_back(ReadFunction(reader, type, name));
            else
                ReadChangingVariables(type, Join({{name, " "}, reader.ReadUntil(";")}));
        }
    }
    for (Function& function : functions)
        if (function.name == "main")
            function.body = Join({m_FirstValues, function.body});
    for (const Variable& uniform : uniforms)
        if (uniform.name.starts_with(kOwn) && kReservedNames.contains(uniform.name.substr(kOwn.size())))
            throw std::runtime_error("a shader's uniform is called \"" + uniform.name.substr(kOwn.size()) +
                                     "\", which means something else to Metal");
}

/// "a = 1.0, b[2]"
void Stage::ReadChangingVariables(const std::string& type, const Tokens& declaration)
{
    for (const Tokens& part : SplitAtCommas(declaration))
    {
        Reader reader(part);
        Variable variable = {.type = type, .name = reader.Next(), .count = ""};
        if (reader.IsNext("["))
            variable.count = reader.ReadInside("[", "]").at(0);
        variables.push_back(variable);
        if (!reader.Take("="))
            continue;
        if (!variable.count.empty())
            throw std::runtime_error("a shader's array " + variable.name + " changes, and begins with values");
        m_FirstValues = Join({m_FirstValues, part, {";", " "}});
    }
}

} // namespace GameData::Glsl
