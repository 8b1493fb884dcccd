#include "GameData/Metal/MetalFunctions.h"

#include <algorithm>
#include <cstddef>
#include <map>
#include <set>
#include <string_view>
#include <utility>

namespace GameData
{
namespace
{
using namespace Glsl;

/// The names of a texture coordinate's components, which may be used in place of "xyzw".
constexpr std::string_view kPlaceNames = "stpq";

class BodyTranslator
{
public:
    BodyTranslator(const Stage& stage, std::string prefix) : m_Prefix(std::move(prefix))
    {
        for (const auto* variables : {&stage.uniforms, &stage.inputs, &stage.variables})
            for (const Variable& variable : *variables)
                if (IsMatrix(variable.type))
                    m_Matrices.insert(variable.name);
        for (const Variable& uniform : stage.uniforms)
            m_Globals[uniform.name] = (IsTexture(uniform.type) ? "s." : "s.uniforms->") + uniform.name;
        for (const auto* variables : {&stage.inputs, &stage.outputs})
            for (const Variable& variable : *variables)
                m_Globals[variable.name] = "s." + variable.name;
        for (const Stage::Block& block : stage.blocks)
            for (const Variable& field : block.fields)
                m_Globals[field.name] = "s." + block.name + "->" + field.name;
        for (const Stage::Buffer& buffer : stage.buffers)
            m_Globals[buffer.elements.name] = "s." + buffer.elements.name;
        for (const auto* variables : {&stage.shared, &stage.variables})
            for (const Variable& variable : *variables)
                m_Globals[variable.name] = "s." + variable.name;
        for (const char* name : {"gl_VertexID", "gl_InstanceID", "gl_Position", "gl_PointSize", "gl_Layer",
                                 "gl_FragCoord", "gl_PointCoord", "gl_FrontFacing", "gl_FragDepth",
                                 "gl_GlobalInvocationID", "gl_LocalInvocationIndex", "gl_WorkGroupID"})
            m_Globals[name] = std::string("s.") + name;
        for (const Function& function : stage.functions)
        {
            m_Functions.emplace(function.name, &function);
            if (IsMatrix(function.result))
                m_Matrices.insert(function.name);
            for (const Tokens* tokens : {&function.parameters, &function.body})
                for (size_t i = 0; i < tokens->size(); ++i)
                    if (IsMatrix((*tokens)[i]))
                        m_Matrices.insert(Get(*tokens, Find(*tokens, i)));
        }
        m_Matrices.erase("(");
        for (const Stage::Block& structure : stage.structures)
        {
            m_Types.insert(structure.name);
            for (const Variable& field : structure.fields)
                m_Fields.insert(field.name);
        }
    }

    std::string Translate(const Function& function)
    {
        m_Locals.clear();
        const std::string parameters = TranslateTokens(function.parameters);
        const std::string name = function.name == "main" ? "Main" : function.name;
        return function.result + " " + name + "(thread " + m_Prefix + "Stage& s" +
               (function.parameters.empty() ? "" : ", ") + parameters +
               (function.isDefined ? ")\n{" + TranslateBody(function.body) + "}\n" : ");\n");
    }

    /// Translates the constants of a stage. Those of both stages stand in one text, and may differ.
    std::string TranslateConstants(const std::vector<Tokens>& constants)
    {
        const std::string space = m_Prefix + "Constants";
        std::string text;
        for (const Tokens& declaration : constants)
        {
            m_Locals.clear();
            text += "const constant " + TranslateTokens(declaration) + ";\n";
            for (const std::string& name : m_Locals)
                m_Globals[name] = space + "::" + GetLocalName(name);
        }
        return text.empty() ? "" : "namespace " + space + "\n{\n" + text + "}\n";
    }

private:
    static bool IsTexture(const std::string& type)
    {
        return type.starts_with("sampler") || type == "usampler2D" || type.starts_with("image");
    }

    static bool IsMatrix(const std::string& type) { return type == "mat2" || type == "mat3" || type == "mat4"; }
    bool IsType(const std::string& token) const { return m_Types.contains(token) || token.starts_with("sampler"); }

    /// The place of the next token that is no blank, or, with -1, of the one before.
    static size_t Find(const Tokens& tokens, size_t i, int step = 1)
    {
        do
            i += size_t(step);
        while (i < tokens.size() && IsBlank(tokens[i]));
        return i;
    }
    /// Reads a token. It is empty beyond both ends.
    static std::string Get(const Tokens& tokens, size_t i) { return i < tokens.size() ? tokens[i] : std::string(); }

    /// Whether a call of mix() takes components as a comparison says.
    static bool Chooses(const Tokens& tokens, size_t i)
    {
        int depth = 0;
        do
        {
            ++i;
            depth += tokens[i] == "(" ? 1 : tokens[i] == ")" ? -1 : 0;
            if (tokens[i] == "greaterThan")
                return true;
        } while (depth);
        return false;
    }

    /// Counts the arguments of the call whose parentheses open there.
    static int CountArguments(const Tokens& tokens, size_t open)
    {
        int count = 1;
        int depth = 1;
        for (size_t i = open + 1; i < tokens.size() && depth; ++i)
        {
            depth += tokens[i] == "(" ? 1 : tokens[i] == ")" ? -1 : 0;
            count += depth == 1 && tokens[i] == ",";
        }
        return count;
    }

    /// "s" is the stage itself.
    static std::string GetLocalName(const std::string& name) { return name == "s" ? "s_" : name; }

    /// "st" is "xy".
    static std::string TranslatePlaces(std::string places)
    {
        for (char& place : places)
            place = "xyzw"[kPlaceNames.find(place)];
        return places;
    }

    /// Translates the name of a function or variable that GLSL brings itself. The new name may depend on how it is
    /// called.
    static std::string TranslateLibraryName(const Tokens& tokens, size_t i)
    {
        const std::string& token = tokens[i];
        if (token == "not")
            return "isFalse";
        if (token == "discard")
            return "discard_fragment()";
        if (token == "mix" && Chooses(tokens, i))
            return "choose";
        const size_t open = Find(tokens, i);
        if (Get(tokens, open) != "(")
            return token;
        if (token == "mat3" && IsName(Get(tokens, Find(tokens, open))) && CountArguments(tokens, open) == 1)
            return "ToMat3"; // most often of a larger one
        if (token == "mat2" || token == "mat3" || token == "mat4")
            return "Make" + token;
        if (token == "texture" && CountArguments(tokens, open) == 3)
            return "textureWithBias";
        return token;
    }

    std::string TranslateBody(const Tokens& body)
    {
        m_Copies.clear();
        const Tokens changed = CopyComponents(SpellOutProducts(body));
        return TranslateTokens(Join({m_Copies, changed}));
    }

    /// Finds the end of the value that is assigned there. In the head of a loop, no semicolon follows it.
    static size_t FindEndOfValue(const Tokens& tokens, size_t i)
    {
        for (int depth = 0; i < tokens.size() && tokens[i] != ";"; ++i)
        {
            depth += tokens[i] == "(" ? 1 : tokens[i] == ")" ? -1 : 0;
            if (depth < 0)
                break;
        }
        return i;
    }

    /// "p.xy *= mat2(...)" becomes "p.xy = p.xy * (mat2(...))": Metal has no such product.
    Tokens SpellOutProducts(const Tokens& tokens) const
    {
        Tokens result;
        size_t begin = 0; // of the statement
        for (size_t i = 0; i < tokens.size(); ++i)
        {
            const std::string& token = tokens[i];
            if (token == ";" || token == "{" || token == "}" || token == "else" ||
                (token == ")" && IsName(Get(tokens, Find(tokens, i)))))
                begin = result.size() + 1;
            if (token != "*" || Get(tokens, i + 1) != "=")
            {
                result.push_back(token);
                continue;
            }
            const size_t end = FindEndOfValue(tokens, i);
            const Tokens factor(tokens.begin() + ptrdiff_t(i) + 2, tokens.begin() + ptrdiff_t(end));
            const Tokens product(result.begin() + ptrdiff_t(begin), result.end());
            const bool hasMatrix = std::ranges::any_of(factor, [&](const std::string& name)
                                                       { return IsMatrix(name) || m_Matrices.contains(name); });
            result = hasMatrix ? Join({result, {"="}, product, {"*", "("}, factor, {")"}})
                               : Join({result, {"*", "="}, factor});
            i = end - 1;
        }
        return result;
    }

    /// "p.xz" or "p.x": Metal has no reference to it.
    static bool IsComponent(const Tokens& tokens)
    {
        const size_t last = Find(tokens, tokens.size(), -1);
        return last < tokens.size() && last > 1 && Get(tokens, Find(tokens, last, -1)) == "." &&
               (tokens[last].find_first_not_of("xyzw") == std::string::npos ||
                tokens[last].find_first_not_of("rgba") == std::string::npos);
    }

    /// "turn(p.xz, a)", which changes p, becomes "(copy0 = p.xz, turn(copy0, a), p.xz = copy0)".
    Tokens CopyComponents(const Tokens& tokens)
    {
        Tokens result;
        for (size_t i = 0; i < tokens.size(); ++i)
        {
            const size_t open = Find(tokens, i);
            const Function* const function = Get(tokens, open) == "(" ? FindChangingFunction(tokens, i) : nullptr;
            if (!function)
            {
                result.push_back(tokens[i]);
                continue;
            }
            i = FindEnd(tokens, open);
            const auto begin = tokens.begin();
            const Tokens call = CopyArguments(*function, {begin + ptrdiff_t(open) + 1, begin + ptrdiff_t(i)});
            result.insert(result.end(), call.begin(), call.end());
        }
        return result;
    }

    /// The call, and what it takes around it.
    Tokens CopyArguments(const Function& function, const Tokens& arguments)
    {
        Tokens before, call, after;
        const std::vector<Tokens> declarations = SplitAtCommas(function.parameters);
        size_t index = 0;
        for (const Tokens& argument : SplitAtCommas(arguments))
        {
            const Tokens& declaration = declarations[index++];
            const auto way = std::ranges::find_if(declaration, [](const std::string& token)
                                                  { return token == "inout" || token == "out"; });
            call.push_back(call.empty() ? "(" : ",");
            if (way == declaration.end() || !IsComponent(argument))
            {
                call = Join({call, CopyComponents(argument)});
                continue;
            }
            const std::string copy = DeclareCopy(declaration[Find(declaration, size_t(way - declaration.begin()))]);
            before = Join({before, {copy, " ", "=", " "}, argument, {",", " "}});
            call.push_back(copy);
            after = Join({after, {",", " "}, argument, {" ", "=", " ", copy}});
        }
        call = Join({{function.name}, call, {")"}});
        if (after.empty())
            return call;
        if (function.result != "void")
        {
            const std::string result = DeclareCopy(function.result);
            call = Join({{result, " ", "=", " "}, call});
            after = Join({after, {",", " ", result}});
        }
        return Join({{"("}, before, call, after, {")"}});
    }

    std::string DeclareCopy(const std::string& type)
    {
        const std::string name = "copy" + std::to_string(m_CopyCount++);
        m_Copies = Join({m_Copies, {type, " ", name, ";", " "}});
        return name;
    }

    /// The shader's own that is called there, if it changes what it gets.
    const Function* FindChangingFunction(const Tokens& tokens, size_t i) const
    {
        const size_t count = size_t(CountArguments(tokens, Find(tokens, i)));
        const auto [begin, end] = m_Functions.equal_range(tokens[i]);
        const auto found = std::find_if(begin, end,
                                        [&](const auto& entry)
                                        {
                                            const Tokens& parameters = entry.second->parameters;
                                            return (std::ranges::count(parameters, "inout") ||
                                                    std::ranges::count(parameters, "out")) &&
                                                   SplitAtCommas(parameters).size() == count;
                                        });
        return found == end ? nullptr : found->second;
    }

    /// Finds the end of the parentheses that open there.
    static size_t FindEnd(const Tokens& tokens, size_t open)
    {
        int depth = 0;
        do
        {
            depth += tokens.at(open) == "(" ? 1 : tokens[open] == ")" ? -1 : 0;
            ++open;
        } while (depth);
        return open - 1;
    }

    std::string TranslateTokens(const Tokens& tokens)
    {
        std::string text;
        std::vector<std::string> closing;  // for each open parenthesis
        int declarationDepth = -1;         // of the names that follow a type
        size_t declaredAt = tokens.size(); // the name behind the type
        std::string declared;              // until its value is known, the name means what it did before
        const auto endDeclaration = [&]
        {
            if (!declared.empty())
                m_Locals.insert(std::exchange(declared, {}));
        };
        std::vector<std::set<std::string>> outerLocals; // for each open brace
        for (size_t i = 0; i < tokens.size(); ++i)
        {
            const std::string& token = tokens[i];
            const std::string next = Get(tokens, Find(tokens, i));
            const std::string previous = Get(tokens, Find(tokens, i, -1));
            if (token == "(")
            {
                closing.push_back(")");
                text += "(";
            }
            else if (token == ")" && !closing.empty())
            {
                text += closing.back();
                closing.pop_back();
            }
            else if (previous == "." && token.find_first_not_of(kPlaceNames) == token.npos && !m_Fields.contains(token))
                text += TranslatePlaces(token);
            else if (!IsName(token) || previous == ".")
            {
                if (token == ";" || (token == "," && declarationDepth == int(closing.size())))
                    endDeclaration();
                if (token == ";")
                    declarationDepth = -1;
                else if (token == "{")
                    outerLocals.push_back(m_Locals);
                else if (token == "}" && !outerLocals.empty())
                {
                    m_Locals = std::move(outerLocals.back());
                    outerLocals.pop_back();
                }
                text += token;
            }
            else if (IsType(token) && next == "[") // vec3[](a, b)
            {
                while (tokens.at(i) != "(")
                    ++i;
                closing.push_back("}");
                text += "{";
            }
            else if (IsType(token) && IsName(next))
            {
                declarationDepth = int(closing.size());
                declaredAt = Find(tokens, i);
                text += token + (previous == "inout" || previous == "out" ? "&" : "");
            }
            else if (token == "inout" || token == "out")
                text += "thread";
            else if (token == "in")
                i += 1; // and the blank
            else if (i == declaredAt ||
                     (declarationDepth == int(closing.size()) && previous == "," && !m_Globals.contains(next)))
            {
                declared = token;
                text += GetLocalName(token);
            }
            else if (m_Locals.contains(token))
                text += GetLocalName(token);
            else if (const auto global = m_Globals.find(token); global != m_Globals.end())
                text += global->second;
            else if (m_Functions.contains(token) && next == "(")
            {
                const size_t open = Find(tokens, i);
                text += token + (Get(tokens, Find(tokens, open)) == ")" ? "(s" : "(s, ");
                closing.push_back(")");
                i = open;
            }
            else if (token == "barrier" && next == "(")
            {
                text += "threadgroup_barrier(mem_flags::mem_threadgroup";
                i = Find(tokens, i);
                closing.push_back(")");
            }
            else
                text += TranslateLibraryName(tokens, i);
        }
        endDeclaration(); // of the last parameter
        return text;
    }

    const std::string m_Prefix;
    std::set<std::string> m_Types = {"float", "int",   "bool",  "uint",  "vec2",  "vec3",  "vec4",
                                     "ivec2", "ivec3", "ivec4", "uvec2", "uvec3", "uvec4", "bvec2",
                                     "bvec3", "bvec4", "mat2",  "mat3",  "mat4"};
    std::set<std::string> m_Fields;   ///< of structures
    std::set<std::string> m_Matrices; ///< variables and functions
    std::map<std::string, std::string> m_Globals;
    std::multimap<std::string, const Function*> m_Functions;
    std::set<std::string> m_Locals;
    Tokens m_Copies; ///< declarations of what calls change instead of components
    int m_CopyCount = 0;
};
} // namespace

std::string TranslateFunctions(const Stage& stage, const std::string& prefix)
{
    BodyTranslator translator(stage, prefix);
    std::string text = translator.TranslateConstants(stage.constants);
    for (const Function& function : stage.functions)
        text += "static inline " + translator.Translate(function);
    return text;
}

} // namespace GameData
