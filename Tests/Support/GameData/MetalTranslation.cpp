/*
 * Turns GLSL into Metal source by rewriting tokens, without a syntax tree. A Stage sorts the
 * preprocessed tokens into declarations and functions with the help of Reader; BodyTranslator then
 * rewrites the functions so that globals become members of a structure "s" that is handed from
 * call to call. WriteStage, or TranslateKernelToMetal for compute shaders, writes that structure
 * together with the entry point's parameters and the values that fill it, whose orders must agree.
 * The helpers in kRareParts are chosen last, because some of their names appear only in translated
 * text.
 */
#include "Tests/Support/GameData/MetalTranslation.h"

#include "Tests/Support/GameData/Preprocessor.h"

#include <algorithm>
#include <cctype>
#include <iterator>
#include <map>
#include <set>
#include <sstream>
#include <stdexcept>
#include <string_view>
#include <utility>
#include <vector>

namespace GameData
{
namespace
{
// --- What a stage declares ---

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

// Put in front of a name that has to change: "kernel" becomes "own_kernel". Stage's constructor
// looks for the same prefix to find uniforms that were renamed.
constexpr std::string_view kOwn = "own_";

/// Of components in textures, beside "xyzw".
constexpr std::string_view kPlaceNames = "stpq";

/// Inputs and outputs such as "grab": of a structure that has one, our compiler for Metal would take four components.
std::set<std::string> FindNamesLikeComponents(const Tokens& tokens)
{
    // A declaration lasts from "in" or "out" to the next ";" or ")", so parameters of functions
    // are searched too. Names of two to four letters count if all of them are from "xyzw" or all
    // from "rgba": "bar" does, "uv" does not.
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
    // The names are gathered from the whole text before anything is replaced, so that uses are
    // renamed along with the declaration.
    const std::set<std::string> components = FindNamesLikeComponents(tokens);
    // An input "rgb" becomes "own_rgb", but in "color.rgb" the word follows a "." and still picks
    // components. Words from kReservedNames are replaced after a "." as well, so a structure's
    // field and its uses change together.
    for (size_t i = 0; i < tokens.size(); ++i)
        if (kReservedNames.contains(tokens[i]) || (components.contains(tokens[i]) && tokens[i - 1] != "."))
            tokens[i].insert(0, kOwn);
    return tokens;
}

/// Metal reckons with whole numbers and floats of one size.
bool IsPrecision(const std::string& token)
{
    return token == "highp" || token == "mediump" || token == "lowp";
}

// One declared name. The count is kept as text, since it may be the name of a constant. A location
// of -1 means that no layout gave one, and TranslateToMetal then takes 0 for a fragment's output.
struct Variable
{
    std::string type;
    std::string name;
    std::string count; ///< of an array's elements, or empty
    bool isFlat = false;
    int location = -1;
};

// Parameters and body are still GLSL here, with their blanks; BodyTranslator works on them later.
struct Function
{
    std::string result;
    std::string name;
    Tokens parameters;
    Tokens body;           ///< without its braces
    bool isDefined = true; ///< or only announced
};

/// "a, f(b, c)" has two.
std::vector<Tokens> SplitAtCommas(const Tokens& tokens)
{
    // There is one part from the start, so empty tokens give one empty part and not none. In "a,
    // f(b, c)" the second comma stands at depth 1 and stays inside its part. Braces are not
    // counted.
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

// The result is a new list, so a caller may assign it to one of the parts, as in "result =
// Join({result, ...})".
Tokens Join(std::initializer_list<Tokens> parts)
{
    Tokens all;
    for (const Tokens& part : parts)
        all.insert(all.end(), part.begin(), part.end());
    return all;
}

// The text of one stage, sorted by kind of declaration. Each list keeps the order of the text, and
// that order later gives attributes, textures and buffers their numbers, so sorting a list would
// change what the program has to bind where.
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
    // For "buffer Name { uint values[]; }" the name is "Name" and the elements are the variable
    // "values", which is what functions use.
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

// Walks through the tokens once, from front to back. Words for precision are dropped at the start,
// but blanks stay in the list: Next, Take and IsNext pass over them, while ReadUntil and
// ReadInside hand them on, so that a function's body keeps its spacing.
class Reader
{
public:
    explicit Reader(Tokens tokens) : m_Tokens(std::move(tokens)) { std::erase_if(m_Tokens, IsPrecision); }

    // The result says whether anything is left, so this also serves as the condition of loops that
    // read until the end.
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
    // For words that may be missing: without a match, or at the end of the text, nothing but
    // blanks is passed and nothing is thrown. IsNext has moved m_At to the token itself, so adding
    // 1 is enough.
    bool Take(const char* token)
    {
        const bool isNext = IsNext(token);
        m_At += isNext;
        return isNext;
    }
    bool IsNext(const char* token) { return SkipBlanks() && m_Tokens[m_At] == token; }
    // Stops at the first such token, however deeply it is nested. The token is passed over but is
    // not in the result.
    Tokens ReadUntil(const std::string& token)
    {
        const auto begin = m_Tokens.begin() + ptrdiff_t(m_At);
        const auto end = std::find(begin, m_Tokens.end(), token);
        if (end == m_Tokens.end())
            throw std::runtime_error("a shader lacks a " + token);
        m_At = size_t(end - m_Tokens.begin()) + 1;
        return {begin, end};
    }
    /// What stands in brackets of that kind, without them.
    Tokens ReadInside(const std::string& open, const std::string& close)
    {
        if (!Take(open.c_str()))
            throw std::runtime_error("a shader lacks a " + open);
        // Take has just passed the opening bracket, so the depth begins at 1. For "(a(b)c)" it
        // goes 1, 2, 1, 0. The loop steps on once more after the last bracket, so m_At ends up
        // behind it, and the result has to stop one token earlier.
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
    // `variable` comes by value with what stood before the type, such as "flat" or a location, and
    // is reused for each name. "vec4 a, b[2];" appends a vec4 "a" with an empty count and a vec4
    // "b" with the count "2".
    variable.type = reader.Next();
    do
    {
        variable.name = reader.Next();
        variable.count = reader.Take("[") ? reader.Next() : "";
        // Nothing is demanded here: for "uint a[]" Next() has already returned the closing bracket
        // as the count, and there is none left to take.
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
    // The fields get a Reader of their own, so the loop below ends with the block's contents and
    // cannot run into the text behind it.
    Stage::Block block = {.name = reader.Next(), .fields = {}};
    Reader fields(reader.ReadInside("{", "}"));
    while (fields.SkipBlanks())
        ReadVariables(fields, block.fields, {});
    reader.Take(";");
    return block;
}

/// From its parameters on.
Function ReadFunction(Reader& reader, const std::string& result, const std::string& name)
{
    // "void" among the parameters means that there are none, as in "main(void)". An empty list
    // matters later, because Translate then leaves out the comma behind the stage.
    Function function = {.result = result, .name = name};
    function.parameters = reader.ReadInside("(", ")");
    if (std::ranges::count(function.parameters, "void"))
        function.parameters.clear();
    // A ";" instead of a body makes this a mere announcement. It stays in the list of functions
    // and is written out at its place, so that functions between it and the definition can call
    // it.
    function.isDefined = !reader.Take(";");
    if (function.isDefined)
        function.body = reader.ReadInside("{", "}");
    return function;
}

// Each turn of the loop reads one declaration at the top level. Words before the type are tried
// first; what begins with none of the known words is taken as a type and a name, and the next
// token tells a function from a variable. Names are replaced before all this, so each list holds
// names that Metal accepts.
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
                // Without "readonly" the buffer counts as writable, whether or not "writeonly"
                // stands there. The first field is the one that is kept, and at(0) throws if the
                // block is empty.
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
                // The size of a group is passed over: it is kept nowhere, and the kernel's text
                // does not mention it.
                reader.Take("in");
                reader.Take(";");
                continue;
            }
            // The number is the last token in the parentheses: "layout(location = 2)" gives 2.
            // Other layouts that get here must end in a number too, or std::stoi throws.
            if (!isBlock)
                variable.location = std::stoi(layout.back());
        }
        variable.isFlat = reader.Take("flat");
        reader.Take("writeonly");
        // The order of the branches matters. For a std140 block Take("uniform") removes the word
        // even though its branch is then refused, and so the next branch finds the reader at the
        // block's name.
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
            // What follows the type is handed on as one declaration without its ";". For "float a
            // = 1.0, b;" the type is "float" and the declaration holds both a and b.
            const std::string type = reader.Next(), name = reader.Next();
            if (reader.IsNext("("))
                functions.push_back(ReadFunction(reader, type, name));
            else
                ReadChangingVariables(type, Join({{name, " "}, reader.ReadUntil(";")}));
        }
    }
    // Done once everything is read, so that values of variables declared behind main() are
    // included. As ordinary statements at the top of the body they are translated like the rest,
    // and "a = 1.0;" becomes "s.a = 1.0;".
    for (Function& function : functions)
        if (function.name == "main")
            function.body = Join({m_FirstValues, function.body});
    // A renamed uniform could no longer be set by its name, so the shader is refused. The rest of
    // the name is looked up again, so a uniform that is called "own_color" from the start passes.
    for (const Variable& uniform : uniforms)
        if (uniform.name.starts_with(kOwn) && kReservedNames.contains(uniform.name.substr(kOwn.size())))
            throw std::runtime_error("a shader's uniform is called \"" + uniform.name.substr(kOwn.size()) +
                                     "\", which means something else to Metal");
}

/// "a = 1.0, b[2]"
void Stage::ReadChangingVariables(const std::string& type, const Tokens& declaration)
{
    // For "a = 1.0, b[2]" this adds a with an empty count and b with the count "2", and appends "a
    // = 1.0; " to m_FirstValues. The value cannot stay at the declaration, since the variable
    // turns into a member of the stage's structure.
    for (const Tokens& part : SplitAtCommas(declaration))
    {
        Reader reader(part);
        Variable variable = {.type = type, .name = reader.Next(), .count = ""};
        if (reader.IsNext("["))
            variable.count = reader.ReadInside("[", "]").at(0);
        variables.push_back(variable);
        if (!reader.Take("="))
            continue;
        // The value would have to become an assignment in main(), and Metal, like C++, cannot
        // assign to a whole array.
        if (!variable.count.empty())
            throw std::runtime_error("a shader's array " + variable.name + " changes, and begins with values");
        m_FirstValues = Join({m_FirstValues, part, {";", " "}});
    }
}

// --- Functions: what is global in GLSL is in a structure that each of them gets ---

class BodyTranslator
{
public:
    // Collects what the names of the stage mean, for all its functions at once. m_Functions points
    // into stage.functions, so the stage must outlive the translator and its list of functions
    // must not change meanwhile.
    explicit BodyTranslator(const Stage& stage)
    {
        for (const auto* variables : {&stage.uniforms, &stage.inputs, &stage.variables})
            for (const Variable& variable : *variables)
                if (IsMatrix(variable.type))
                    m_Matrices.insert(variable.name);
        // A texture is a member of the stage's structure itself, while other uniforms lie in a
        // constant buffer to which that structure points. So a sampler2D "_MainTex" becomes
        // "s._MainTex", and a vec4 "_Color" becomes "s.uniforms->_Color".
        for (const Variable& uniform : stage.uniforms)
            m_Globals[uniform.name] = (IsTexture(uniform.type) ? "s." : "s.uniforms->") + uniform.name;
        for (const auto* variables : {&stage.inputs, &stage.outputs})
            for (const Variable& variable : *variables)
                m_Globals[variable.name] = "s." + variable.name;
        // GLSL names the fields of such a block without the block, so the way through it is added
        // here: field "f" of block "B" becomes "s.B->f".
        for (const Stage::Block& block : stage.blocks)
            for (const Variable& field : block.fields)
                m_Globals[field.name] = "s." + block.name + "->" + field.name;
        // The member is called like the elements, not like the buffer. WriteStage and
        // TranslateKernelToMetal have to declare it by the same name.
        for (const Stage::Buffer& buffer : stage.buffers)
            m_Globals[buffer.elements.name] = "s." + buffer.elements.name;
        for (const auto* variables : {&stage.shared, &stage.variables})
            for (const Variable& variable : *variables)
                m_Globals[variable.name] = "s." + variable.name;
        for (const char* name :
             {"gl_VertexID", "gl_InstanceID", "gl_Position", "gl_Layer", "gl_FragCoord", "gl_FrontFacing",
              "gl_FragDepth", "gl_GlobalInvocationID", "gl_LocalInvocationIndex", "gl_WorkGroupID"})
            m_Globals[name] = std::string("s.") + name;
        for (const Function& function : stage.functions)
        {
            // A multimap, because functions may share a name and differ in their parameters; an
            // announcement and its definition are two entries as well.
            m_Functions.emplace(function.name, &function);
            if (IsMatrix(function.result))
                m_Matrices.insert(function.name);
            // The token after a matrix type is taken as the name of a matrix: "mat3 m" adds "m".
            for (const Tokens* tokens : {&function.parameters, &function.body})
                for (size_t i = 0; i < tokens->size(); ++i)
                    if (IsMatrix((*tokens)[i]))
                        m_Matrices.insert(Get(*tokens, Find(*tokens, i)));
        }
        // In "mat3(a, b, c)" the token after the type is the parenthesis, which the loop above has
        // added as if it were a name.
        m_Matrices.erase("(");
        // A structure's name has to count as a type, or "Light a" would not be seen as a
        // declaration. The names of its fields are kept so that a field called "s" or "t" is not
        // mistaken for a component of a vector.
        for (const Stage::Block& structure : stage.structures)
        {
            m_Types.insert(structure.name);
            for (const Variable& field : structure.fields)
                m_Fields.insert(field.name);
        }
    }

    // "float f(float a)" becomes "float f(thread Stage& s, float a)". The parameters are
    // translated before the body and leave their names in m_Locals, so that the body's use of "a"
    // means the parameter even if there is a uniform of that name. The entry points call main() by
    // its new name "Main".
    std::string Translate(const Function& function)
    {
        m_Locals.clear();
        const std::string parameters = TranslateTokens(function.parameters);
        const std::string name = function.name == "main" ? "Main" : function.name;
        return function.result + " " + name + "(thread Stage& s" + (function.parameters.empty() ? "" : ", ") +
               parameters + (function.isDefined ? ")\n{" + TranslateBody(function.body) + "}\n" : ");\n");
    }

    /// Those of both stages stand in one text, and may differ.
    std::string TranslateConstants(const std::vector<Tokens>& constants, const std::string& space)
    {
        // After a declaration is translated, m_Locals holds just the names that it declares. They
        // are moved to m_Globals with the namespace in front, so later constants and functions
        // find "a" as "VertexConstants::a". This must run before the functions are translated.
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
        return type.starts_with("sampler") || type == "usampler2D" || type == "image2D";
    }

    static bool IsMatrix(const std::string& type) { return type == "mat2" || type == "mat3" || type == "mat4"; }
    bool IsType(const std::string& token) const { return m_Types.contains(token) || token.starts_with("sampler"); }

    /// The place of the next token that is no blank, or, with -1, of the one before.
    static size_t Find(const Tokens& tokens, size_t i, int step = 1)
    {
        // A step of -1 becomes the largest size_t, and adding it wraps round to one less. Going
        // below 0 therefore gives a huge index, which ends the loop and for which Get returns an
        // empty token, just as beyond the other end.
        do
            i += size_t(step);
        while (i < tokens.size() && IsBlank(tokens[i]));
        return i;
    }
    /// Empty beyond both ends.
    static std::string Get(const Tokens& tokens, size_t i) { return i < tokens.size() ? tokens[i] : std::string(); }

    /// Whether a call of mix() takes components as a comparison says.
    static bool Chooses(const Tokens& tokens, size_t i)
    {
        // The opening parenthesis must directly follow the name, because a depth of 0 after the
        // first token ends the search. "greaterThan" counts at any depth within the call, but
        // "greaterThanEqual" is another token and does not.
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

    /// Of the call whose parentheses open there.
    static int CountArguments(const Tokens& tokens, size_t open)
    {
        // Commas count at depth 1 alone: "(vec2(a, b), c)" gives 2. Empty parentheses give 1,
        // which agrees with SplitAtCommas for a function without parameters.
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
        // Each letter must be one of "stpq", which the caller checks first. Its position there
        // picks the letter from "xyzw", so "tq" becomes "yw".
        for (char& place : places)
            place = "xyzw"[kPlaceNames.find(place)];
        return places;
    }

    /// What GLSL brings itself, by the name that it has here: that may depend on how it is called.
    static std::string TranslateLibraryName(const Tokens& tokens, size_t i)
    {
        const std::string& token = tokens[i];
        if (token == "not")
            return "isFalse";
        if (token == "discard")
            return "discard_fragment()";
        if (token == "mix" && Chooses(tokens, i))
            return "choose";
        // From here on a name changes only if it is called; otherwise it may be anything that
        // happens to have the same spelling.
        const size_t open = Find(tokens, i);
        if (Get(tokens, open) != "(")
            return token;
        // The argument has to begin with a name: "mat3(m)" becomes "ToMat3(m)", but "mat3(1.0)"
        // becomes "Makemat3(1.0)". "mat3(cross(a, b), c, d)" begins with a name too, but has three
        // arguments and goes to Makemat3.
        if (token == "mat3" && IsName(Get(tokens, Find(tokens, open))) && CountArguments(tokens, open) == 1)
            return "ToMat3"; // most often of a larger one
        if (token == "mat2" || token == "mat3" || token == "mat4")
            return "Make" + token;
        // The third argument is a bias for the level of detail. Metal wants it wrapped in bias(),
        // so such calls go to a helper of another name.
        if (token == "texture" && CountArguments(tokens, open) == 3)
            return "textureWithBias";
        return token;
    }

    std::string TranslateBody(const Tokens& body)
    {
        // The order of the passes matters. Products are spelled out while the statement is still
        // in its first form, and CopyComponents fills m_Copies as it goes, so it has to be done
        // before Join reads that list. The declarations of copies are then translated with the
        // body and become local names like any other.
        m_Copies.clear();
        const Tokens changed = CopyComponents(SpellOutProducts(body));
        return TranslateTokens(Join({m_Copies, changed}));
    }

    /// "p.xy *= mat2(...)" becomes "p.xy = p.xy * (mat2(...))": Metal has no such product.
    Tokens SpellOutProducts(const Tokens& tokens) const
    {
        Tokens result;
        // This index is into the result, not into the tokens, because earlier statements may have
        // grown.
        size_t begin = 0; // of the statement
        for (size_t i = 0; i < tokens.size(); ++i)
        {
            const std::string& token = tokens[i];
            // A statement also begins behind a ")" that is followed by a name, as in "if (a) p *=
            // m;". Without this case "if (a)" would be repeated as part of the product. The 1 is
            // for the token itself, which is appended below.
            if (token == ";" || token == "{" || token == "}" || (token == ")" && IsName(Get(tokens, Find(tokens, i)))))
                begin = result.size() + 1;
            if (token != "*" || Get(tokens, i + 1) != "=")
            {
                result.push_back(token);
                continue;
            }
            // The factor reaches to the next ";". It is put in parentheses, so that "p *= m + n"
            // becomes "p = p * (m + n)" and does not multiply m alone.
            const size_t end = size_t(std::find(tokens.begin() + ptrdiff_t(i), tokens.end(), ";") - tokens.begin());
            const Tokens factor(tokens.begin() + ptrdiff_t(i) + 2, tokens.begin() + ptrdiff_t(end));
            const Tokens product(result.begin() + ptrdiff_t(begin), result.end());
            // Types are looked for as well as names, since the matrix may be made on the spot, as
            // in "p.xy *= mat2(...)". Products without a matrix keep the short form.
            const bool hasMatrix = std::ranges::any_of(factor, [&](const std::string& name)
                                                       { return IsMatrix(name) || m_Matrices.contains(name); });
            result = hasMatrix ? Join({result, {"="}, product, {"*", "("}, factor, {")"}})
                               : Join({result, {"*", "="}, factor});
            // The loop goes on at the ";", which is needed there to mark the beginning of the next
            // statement.
            i = end - 1;
        }
        return result;
    }

    /// "p.xz" or "p.x": Metal has no reference to it.
    static bool IsComponent(const Tokens& tokens)
    {
        // Looks at the last token that is no blank and at the one before it. "p.xz" passes,
        // "p.normal" does not because of its letters, and "xz" alone does not because there is no
        // "." in front.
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
            // Most tokens are copied as they are. A call of a function that changes its arguments
            // is replaced as a whole, after which the loop goes on behind its closing parenthesis.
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
        // Three lists grow side by side: what fills the copies, the call itself, and what writes
        // the copies back. They are joined with commas into one expression, not into statements,
        // so the call may also stand in a condition or within a larger formula.
        Tokens before, call, after;
        const std::vector<Tokens> declarations = SplitAtCommas(function.parameters);
        size_t index = 0;
        for (const Tokens& argument : SplitAtCommas(arguments))
        {
            // Arguments and declarations are matched by position. There are equally many, since
            // FindChangingFunction compares their number.
            const Tokens& declaration = declarations[index++];
            const auto way = std::ranges::find_if(declaration, [](const std::string& token)
                                                  { return token == "inout" || token == "out"; });
            call.push_back(call.empty() ? "(" : ",");
            if (way == declaration.end() || !IsComponent(argument))
            {
                // The argument may itself contain a call that changes components, so it goes
                // through the same pass.
                call = Join({call, CopyComponents(argument)});
                continue;
            }
            // The copy gets the type that stands behind "inout" or "out": "inout vec2 p" gives a
            // vec2. Both words are treated alike, so the old value is copied in even for "out".
            const std::string copy = DeclareCopy(declaration[Find(declaration, size_t(way - declaration.begin()))]);
            before = Join({before, {copy, " ", "=", " "}, argument, {",", " "}});
            call.push_back(copy);
            after = Join({after, {",", " "}, argument, {" ", "=", " ", copy}});
        }
        call = Join({{function.name}, call, {")"}});
        // None of the changed arguments is a component, so the call needs nothing around it.
        if (after.empty())
            return call;
        if (function.result != "void")
        {
            // An expression with commas has the value of its last part, so the function's result
            // is kept and named again at the end. "f(p.x)" becomes "(copy0 = p.x, copy1 =
            // f(copy0), p.x = copy0, copy1)".
            const std::string result = DeclareCopy(function.result);
            call = Join({{result, " ", "=", " "}, call});
            after = Join({after, {",", " ", result}});
        }
        return Join({{"("}, before, call, after, {")"}});
    }

    std::string DeclareCopy(const std::string& type)
    {
        // An expression cannot hold a declaration, so this is collected in m_Copies for the
        // beginning of the body. The number goes on from function to function and is not reset.
        const std::string name = "copy" + std::to_string(m_CopyCount++);
        m_Copies = Join({m_Copies, {type, " ", name, ";", " "}});
        return name;
    }

    /// The shader's own that is called there, if it changes what it gets.
    const Function* FindChangingFunction(const Tokens& tokens, size_t i) const
    {
        // Functions of one name are told apart by how many parameters they have, not by their
        // types. If two have equally many and one of them changes an argument, that one is taken.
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

    /// Of what opens there.
    static size_t FindEnd(const Tokens& tokens, size_t open)
    {
        // `open` must be the index of a "(", or the loop ends at once. at() throws if the
        // parentheses are not closed before the tokens end.
        int depth = 0;
        do
        {
            depth += tokens.at(open) == "(" ? 1 : tokens[open] == ")" ? -1 : 0;
            ++open;
        } while (depth);
        return open - 1;
    }

    // One pass from left to right, in which the first branch that fits a token decides. The order
    // of the branches is the rule for names: what is just being declared comes first, then local
    // names, then globals, then the shader's functions, and last what GLSL brings itself. Putting
    // globals before locals would let a uniform replace a parameter of the same name.
    std::string TranslateTokens(const Tokens& tokens)
    {
        std::string text;
        // Usually this holds ")", but "vec3[](a, b)" becomes "{a, b}", whose end has to be a
        // brace. The number of entries is also the current depth.
        std::vector<std::string> closing;  // for each open parenthesis
        int declarationDepth = -1;         // of the names that follow a type
        size_t declaredAt = tokens.size(); // the name behind the type
        std::string declared;              // until its value is known, the name means what it did before
        // In "float a = a;" the second "a" still means the global one, giving "float a = s.a;".
        // The name joins m_Locals at the ";" or at the comma that ends its value.
        const auto endDeclaration = [&]
        {
            if (!declared.empty())
                m_Locals.insert(std::exchange(declared, {}));
        };
        // A "{" saves the local names and its "}" restores them, so a name declared in a block
        // hides a global one just until the block ends. The variable of a for loop is declared
        // before the brace and therefore stays local until the surrounding block ends.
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
                // In "float a = f(b, c), d" the comma between b and c is one level deeper than the
                // declaration and ends nothing; the one before d does.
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
                // Any size between the brackets is skipped along with them, so "vec3[2](a, b)"
                // gives the same list as "vec3[](a, b)".
                while (tokens.at(i) != "(")
                    ++i;
                closing.push_back("}");
                text += "{";
            }
            else if (IsType(token) && IsName(next))
            {
                // A type followed by a name is a declaration. With the branches below, "inout vec2
                // p" becomes "thread vec2& p", since "inout" turns into "thread" and the type gets
                // the "&", while "in vec2 p" becomes "vec2 p".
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
                // Reached for the name right behind a type and for later ones in the same list,
                // such as b in "float a, b", which have no type in front.
                declared = token;
                text += GetLocalName(token);
            }
            else if (m_Locals.contains(token))
                text += GetLocalName(token);
            else if (const auto global = m_Globals.find(token); global != m_Globals.end())
                text += global->second;
            else if (m_Functions.contains(token) && next == "(")
            {
                // The stage goes along as the first argument: "f(a)" becomes "f(s, a)" and "f()"
                // becomes "f(s)". The parenthesis is already written here, so the loop goes on
                // behind it, and its end is noted in `closing` by hand.
                const size_t open = Find(tokens, i);
                text += token + (Get(tokens, Find(tokens, open)) == ")" ? "(s" : "(s, ");
                closing.push_back(")");
                i = open;
            }
            else if (token == "barrier" && next == "(")
            {
                // GLSL's barrier() has no arguments but Metal's function needs a flag, so the flag
                // is written in before the closing parenthesis.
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

    std::set<std::string> m_Types = {"float", "int",   "bool",  "uint",  "vec2",  "vec3",  "vec4",
                                     "ivec2", "ivec3", "ivec4", "uvec2", "uvec3", "uvec4", "bvec2",
                                     "bvec3", "bvec4", "mat2",  "mat3",  "mat4"};
    std::set<std::string> m_Fields;   ///< of structures
    // These names have no scope: a matrix in one function makes the name count as one in all of
    // them. That merely gives a product its longer form, which means the same for vectors and
    // numbers.
    std::set<std::string> m_Matrices; ///< variables and functions
    std::map<std::string, std::string> m_Globals;
    std::multimap<std::string, const Function*> m_Functions;
    std::set<std::string> m_Locals;
    Tokens m_Copies; ///< declarations of what calls change instead of components
    int m_CopyCount = 0;
};

// --- The text ---

/// GLSL's names, as far as Metal has others.
constexpr const char* kLibrary = R"(#include <metal_stdlib>
using namespace metal;

typedef float2 vec2;
typedef float3 vec3;
typedef float4 vec4;
typedef int2 ivec2;
typedef int4 ivec4;
typedef uint4 uvec4;
typedef bool3 bvec3;
typedef float4x4 mat4;
typedef float3x3 mat3;
struct sampler2D
{
    texture2d<float> image;
    sampler settings;
};
struct sampler2DArray
{
    texture2d_array<float> image;
    sampler settings;
};
struct sampler2DRect
{
    texture2d<float> image;
    sampler settings;
};
struct samplerCube
{
    texturecube<float> image;
    sampler settings;
};
struct sampler2DShadow
{
    depth2d<float> image;
    sampler settings;
};
struct samplerCubeShadow
{
    depthcube<float> image;
    sampler settings;
};
static inline float4 texture(sampler2D s, float2 p) { return s.image.sample(s.settings, p); }
static inline float4 texture(sampler2DArray s, float3 p) { return s.image.sample(s.settings, p.xy, uint(p.z + 0.5)); }
static inline float4 texture(samplerCube s, float3 p) { return s.image.sample(s.settings, p); }
static inline float texture(sampler2DShadow s, float3 p)
{
    return s.image.sample_compare(s.settings, p.xy, saturate(p.z));
}
static inline float texture(samplerCubeShadow s, float4 p)
{
    return s.image.sample_compare(s.settings, p.xyz, saturate(p.w));
}
static inline float4 textureLod(sampler2D s, float2 p, float l) { return s.image.sample(s.settings, p, level(l)); }
static inline float4 textureLod(samplerCube s, float3 p, float l) { return s.image.sample(s.settings, p, level(l)); }
static inline float4 texelFetch(sampler2D s, int2 p, int l) { return s.image.read(uint2(p), uint(l)); }
static inline float2 textureSize(sampler2DRect s) { return float2(s.image.get_width(), s.image.get_height()); }
static inline float4 texture(sampler2DRect s, float2 p) { return s.image.sample(s.settings, p / textureSize(s)); }
static inline bool3 greaterThan(float3 a, float3 b) { return a > b; }
static inline bool4 greaterThanEqual(float4 a, float4 b) { return a >= b; }
static inline bool4 lessThan(float4 a, float4 b) { return a < b; }
static inline float3 choose(float3 a, float3 b, bool3 takesSecond) { return select(a, b, takesSecond); }
static inline float3x3 ToMat3(float4x4 m) { return float3x3(m[0].xyz, m[1].xyz, m[2].xyz); }
static inline float4x4 inverse(float4x4 m)
{
    float4 a = m[0];
    float4 b = m[1];
    float4 c = m[2];
    float4 d = m[3];
    float3 s = cross(a.xyz, b.xyz);
    float3 t = cross(c.xyz, d.xyz);
    float3 u = a.xyz * b.w - b.xyz * a.w;
    float3 v = c.xyz * d.w - d.xyz * c.w;
    float scale = 1.0 / (dot(s, v) + dot(t, u));
    s = s * scale;
    t = t * scale;
    u = u * scale;
    v = v * scale;
    float4 r0 = float4(cross(b.xyz, v) + t * b.w, -dot(b.xyz, t));
    float4 r1 = float4(cross(v, a.xyz) - t * a.w, dot(a.xyz, t));
    float4 r2 = float4(cross(d.xyz, u) + s * d.w, -dot(d.xyz, s));
    float4 r3 = float4(cross(u, c.xyz) - s * c.w, dot(c.xyz, s));
    return transpose(float4x4(r0, r1, r2, r3));
}
)";

/// What Metal has under other names, for the few texts that use it: the words that ask for it, and what is added.
constexpr std::pair<const char*, const char*> kRareParts[] = {
    {"mat2 Makemat2", R"(typedef float2x2 mat2;
static inline mat2 Makemat2(float2 a, float2 b) { return mat2(a, b); }
static inline mat2 Makemat2(float a, float b, float c, float d) { return mat2(float2(a, b), float2(c, d)); }
static inline mat2 Makemat2(float a) { return Makemat2(a, 0, 0, a); }
static inline mat2 Makemat2(float3x3 m) { return mat2(m[0].xy, m[1].xy); }
static inline mat2 Makemat2(float4x4 m) { return mat2(m[0].xy, m[1].xy); }
)"},
    {"Makemat3", R"(static inline mat3 Makemat3(float3 a, float3 b, float3 c) { return mat3(a, b, c); }
static inline mat3 Makemat3(float a, float b, float c, float d, float e, float f, float g, float h, float i)
{
    return mat3(float3(a, b, c), float3(d, e, f), float3(g, h, i));
}
static inline mat3 Makemat3(float a) { return Makemat3(a, 0, 0, 0, a, 0, 0, 0, a); }
static inline mat3 Makemat3(float4x4 m) { return ToMat3(m); }
static inline mat3 ToMat3(float a) { return Makemat3(a); }
)"},
    {"Makemat4", R"(static inline mat4 Makemat4(float4 a, float4 b, float4 c, float4 d) { return mat4(a, b, c, d); }
static inline mat4 Makemat4(float a, float b, float c, float d, float e, float f, float g, float h, float i, float j,
                            float k, float l, float m, float n, float o, float p)
{
    return mat4(float4(a, b, c, d), float4(e, f, g, h), float4(i, j, k, l), float4(m, n, o, p));
}
static inline mat4 Makemat4(float a) { return Makemat4(a, 0, 0, 0, 0, a, 0, 0, 0, 0, a, 0, 0, 0, 0, a); }
static inline mat4 Makemat4(float3x3 m)
{
    return mat4(float4(m[0], 0), float4(m[1], 0), float4(m[2], 0), float4(0, 0, 0, 1));
}
)"},
    {"ivec3", "typedef int3 ivec3;\n"},
    {"uvec2", "typedef uint2 uvec2;\n"},
    {"uvec3", "typedef uint3 uvec3;\n"},
    {"bvec2", "typedef bool2 bvec2;\n"},
    {"bvec4", "typedef bool4 bvec4;\n"},
    {"all( any( bvec2 bvec3 bvec4 lessThanEqual equal( notEqual", R"(template <class T>
static inline auto greaterThan(T a, T b) { return a > b; }
template <class T>
static inline auto greaterThanEqual(T a, T b) { return a >= b; }
template <class T>
static inline auto lessThan(T a, T b) { return a < b; }
template <class T>
static inline auto lessThanEqual(T a, T b) { return a <= b; }
template <class T>
static inline auto equal(T a, T b) { return a == b; }
template <class T>
static inline auto notEqual(T a, T b) { return a != b; }
)"},
    {"floatBitsToUint", "static inline uint floatBitsToUint(float value) { return as_type<uint>(value); }\n"},
    {"floatBitsToInt", "static inline int floatBitsToInt(float value) { return as_type<int>(value); }\n"},
    {"textureSize", R"(static inline int2 textureSize(sampler2D s, int l)
{
    return int2(int(s.image.get_width(uint(l))), int(s.image.get_height(uint(l))));
}
static inline int3 textureSize(sampler2DArray s, int l)
{
    return int3(int(s.image.get_width(uint(l))), int(s.image.get_height(uint(l))), 0);
}
)"},
    {"textureLod", R"(static inline float4 textureLod(sampler2DArray s, float3 p, float l)
{
    return s.image.sample(s.settings, p.xy, uint(p.z + 0.5), level(l));
}
)"},
    {"textureWithBias", R"(static inline float4 textureWithBias(sampler2D s, float2 p, float b)
{
    return s.image.sample(s.settings, p, bias(b));
}
static inline float4 textureWithBias(samplerCube s, float3 p, float b)
{
    return s.image.sample(s.settings, p, bias(b));
}
)"},
    {"textureProj", R"(static inline float4 textureProj(sampler2D s, float3 p) { return texture(s, p.xy / p.z); }
static inline float4 textureProj(sampler2D s, float4 p) { return texture(s, p.xy / p.w); }
)"},
    {"atan", "using metal::atan;\nstatic inline float atan(float y, float x) { return atan2(y, x); }\n"},
    {"mod", "template <class T, class U>\nstatic inline T mod(T x, U y)\n{\n    return x - y * floor(x / y);\n}\n"},
    {"inversesqrt", "template <class T>\nstatic inline T inversesqrt(T x)\n{\n    return rsqrt(x);\n}\n"},
    {"refract", R"(template <class T>
static inline T refract(T v, T n, float ratio)
{
    float d = dot(n, v);
    float k = 1 - ratio * ratio * (1 - d * d);
    return k < 0 ? T(0) : ratio * v - (ratio * d + sqrt(k)) * n;
}
)"},
    {"degrees", "template <class T>\nstatic inline T degrees(T x) { return x * 57.29577951; }\n"},
    {"radians", "template <class T>\nstatic inline T radians(T x) { return x * 0.01745329252; }\n"},
    {"sinh", "template <class T>\nstatic inline T sinh(T x) { return (exp(x) - exp(-x)) / 2; }\n"},
    {"cosh", "template <class T>\nstatic inline T cosh(T x) { return (exp(x) + exp(-x)) / 2; }\n"},
    {"tanh", R"(template <class T>
static inline T tanh(T x)
{
    T e = exp(-2 * abs(x));
    return sign(x) * (1 - e) / (1 + e);
}
)"},
    {"faceforward", R"(template <class T>
static inline T faceforward(T n, T v, T side) { return dot(side, v) < 0 ? n : -n; }
)"},
    {"inverse", R"(static inline float2x2 inverse(float2x2 m)
{
    float scale = 1.0 / (m[0].x * m[1].y - m[1].x * m[0].y);
    return float2x2(float2(m[1].y, -m[0].y) * scale, float2(-m[1].x, m[0].x) * scale);
}
static inline float3x3 inverse(float3x3 m)
{
    float3 a = cross(m[1], m[2]);
    float scale = 1.0 / dot(m[0], a);
    return transpose(float3x3(a * scale, cross(m[2], m[0]) * scale, cross(m[0], m[1]) * scale));
}
)"},
    {"determinant", R"(static inline float determinant(float2x2 m) { return m[0].x * m[1].y - m[1].x * m[0].y; }
static inline float determinant(float3x3 m) { return dot(m[0], cross(m[1], m[2])); }
)"},
    {"outerProduct", R"(static inline float2x2 outerProduct(float2 a, float2 b) { return float2x2(a * b.x, a * b.y); }
static inline float3x3 outerProduct(float3 a, float3 b) { return float3x3(a * b.x, a * b.y, a * b.z); }
)"},
    {"isnan", "template <class T>\nstatic inline auto isnan(T x) { return x != x; }\n"},
    {"isinf", "template <class T>\nstatic inline auto isinf(T x) { return abs(x) > T(3.402823466e38); }\n"},
    {"roundEven", "template <class T>\nstatic inline T roundEven(T x) { return rint(x); }\n"},
    {"modf", R"(template <class T>
static inline T modf(T x, thread T& whole)
{
    whole = trunc(x);
    return x - whole;
}
)"},
    {"uintBitsToFloat", "static inline float uintBitsToFloat(uint bits) { return as_type<float>(bits); }\n"},
    {"intBitsToFloat", "static inline float intBitsToFloat(int bits) { return as_type<float>(bits); }\n"},
    {"unpackUnorm4x8", R"(static inline float4 unpackUnorm4x8(uint c)
{
    return float4(c & 255, c >> 8 & 255, c >> 16 & 255, c >> 24) / 255;
}
)"},
    {"packUnorm4x8", R"(static inline uint packUnorm4x8(float4 c)
{
    uint4 v = uint4(round(saturate(c) * 255));
    return v.x | v.y << 8 | v.z << 16 | v.w << 24;
}
)"},
    {"textureOffset", R"(static inline float4 textureOffset(sampler2D s, float2 p, int2 o)
{
    return texture(s, p + float2(o) / float2(s.image.get_width(), s.image.get_height()));
}
)"},
    {"textureGrad", R"(static inline float4 textureGrad(sampler2D s, float2 p, float2 x, float2 y)
{
    float2 size = float2(s.image.get_width(), s.image.get_height());
    float2 a = x * size;
    float2 b = y * size;
    return textureLod(s, p, 0.5 * log2(max(dot(a, a), dot(b, b))));
}
)"},
    {"isFalse", "template <class T>\nstatic inline T isFalse(T v) { return v == T(false); }\n"},
    {"dFdx dFdy", "template <class T>\nstatic inline T dFdx(T v) { return dfdx(v); }\n"
                  "template <class T>\nstatic inline T dFdy(T v) { return dfdy(v); }\n"},
    {"sampler3D", R"(struct sampler3D
{
    texture3d<float> image;
    sampler settings;
};
static inline float4 texture(sampler3D s, float3 p) { return s.image.sample(s.settings, p); }
)"},
    {"usampler2D", "static inline uint4 texelFetch(texture2d<uint> t, int2 p, int l) { return t.read(uint2(p), "
                   "uint(l)); }\n"},
    {"imageStore", R"(static inline void imageStore(texture2d<float, access::write> t, int2 p, float4 c)
{
    t.write(c, uint2(p));
}
)"},
    {"atomicMin", R"(static inline uint atomicMin(device uint& value, uint other)
{
    return atomic_fetch_min_explicit((device atomic_uint*)&value, other, memory_order_relaxed);
}
)"},
    {"atomicMax", R"(static inline uint atomicMax(device uint& value, uint other)
{
    return atomic_fetch_max_explicit((device atomic_uint*)&value, other, memory_order_relaxed);
}
)"}};

bool HasWord(const std::string& text, const std::string& word)
{
    // For a word at the very beginning, `at - 1` wraps to a huge index and counts as the end of a
    // word. So "mod" is not found in "modf" or "mymod". A word that ends in "(" needs no look
    // behind it: "all(" is found in "all(x)", but not in "small(x)".
    const auto continues = [&](size_t at) { return at < text.size() && (isalnum(text[at]) || text[at] == '_'); };
    for (size_t at = 0; (at = text.find(word, at)) != text.npos; at += word.size())
        if (!continues(at - 1) && (word.back() == '(' || !continues(at + word.size())))
            return true;
    return false;
}

std::string GetRareParts(const std::string& code)
{
    // A part is added once, however many of its words occur, and in the order of kRareParts. The
    // parts themselves are not searched for words, so a part can rely on kLibrary and on itself,
    // but not on another part being there.
    std::string text;
    for (const auto& [words, part] : kRareParts)
    {
        std::istringstream stream(words);
        if (std::any_of(std::istream_iterator<std::string>(stream), {},
                        [&](const std::string& word) { return HasWord(code, word); }))
            text += part;
    }
    return text;
}

std::string GetMetalType(const std::string& type)
{
    // A type that is not listed keeps its name, either because Metal has the same one, like
    // "float", or because the text declares it, like "mat3" in kLibrary.
    static const std::map<std::string, std::string> types = {{"vec2", "float2"}, {"vec3", "float3"},
                                                             {"vec4", "float4"}, {"ivec4", "int4"},
                                                             {"uvec4", "uint4"}, {"mat4", "float4x4"}};
    const auto found = types.find(type);
    return found == types.end() ? type : found->second;
}

std::string Field(const Variable& variable, const std::string& attribute = "")
{
    // A vec4 "weights" with the count "4" becomes "float4 weights[4];". An attribute, if there is
    // one, goes between the name and the ";".
    return "    " + GetMetalType(variable.type) + " " + variable.name +
           (variable.count.empty() ? "" : "[" + variable.count + "]") + (attribute.empty() ? "" : " " + attribute) +
           ";\n";
}

std::string WriteStructure(const std::string& name, const std::vector<Variable>& fields)
{
    std::string text = "struct " + name + "\n{\n";
    for (const Variable& field : fields)
        text += Field(field);
    return text + "};\n";
}

/// What goes from stage to stage are vectors. With each column stands where it lies in the matrix: "[1]".
std::vector<std::pair<Variable, std::string>> SplitIntoColumns(const Variable& variable)
{
    if (!variable.type.starts_with("mat"))
        return {{variable, ""}};
    // The last character of the type is the number of columns, and it is counted in characters:
    // for a mat3 "turn" the loop gives turn_0, turn_1 and turn_2, each a vec3, with the places
    // "[0]", "[1]" and "[2]". Both stages name the columns this way, so the fragment's inputs find
    // the vertex shader's outputs.
    const char width = variable.type.back();
    std::vector<std::pair<Variable, std::string>> columns;
    for (char i = '0'; i < width; ++i)
        columns.push_back({{.type = std::string("vec") + width, .name = variable.name + "_" + i, .count = ""},
                           std::string("[") + i + "]"});
    return columns;
}

struct TextureKind
{
    const char* sampler;
    const char* texture;
};
// This list decides which uniforms WriteStage treats as textures; the others go into the constant
// buffer. A further kind of sampler needs an entry here and a structure of its name in kLibrary or
// kRareParts.
constexpr TextureKind kTextureKinds[] = {
    {"sampler2D", "texture2d<float>"},        {"sampler2DArray", "texture2d_array<float>"},
    {"sampler3D", "texture3d<float>"},        {"samplerCube", "texturecube<float>"},
    {"sampler2DRect", "texture2d<float>"},    {"sampler2DShadow", "depth2d<float>"},
    {"samplerCubeShadow", "depthcube<float>"}};

/// The functions of a stage, and their structure.
std::string WriteStage(const Stage& stage, const std::string& prefix, std::string& parameters, std::string& values)
{
    // `parameters` and `values` are filled for the entry point, and the caller passes them in
    // empty. The values fill the first members of the stage's structure by position: the uniforms,
    // then textures, blocks and buffers. Inputs, outputs, built-in variables and globals come
    // after these and have no value, so they begin as zero. A new member with a value must be
    // added at the same place in both.
    std::string uniforms, members;
    int textureCount = 0;
    for (const Variable& uniform : stage.uniforms)
    {
        const auto* kind = std::ranges::find(kTextureKinds, uniform.type, &TextureKind::sampler);
        if (kind == std::end(kTextureKinds))
        {
            uniforms += Field(uniform);
            continue;
        }
        // Texture and sampler share a number, which counts textures and not uniforms. The first
        // one, a sampler2D "_MainTex", gives the parameters "_MainTex" and "sampler_MainTex", both
        // with 0. The value "{_MainTex, sampler_MainTex}" fills the image and settings of
        // kLibrary's structure.
        const std::string place = std::to_string(textureCount++);
        parameters += std::string(", ") + kind->texture + " " + uniform.name + " [[texture(" + place +
                      ")]], sampler sampler" + uniform.name + " [[sampler(" + place + ")]]";
        members += "    " + uniform.type + " " + uniform.name + ";\n";
        values += ", {" + uniform.name + ", sampler" + uniform.name + "}";
    }
    if (uniforms.empty())
        uniforms = "    float4 nothing;\n";
    // Constant buffers of one name are the same in all shaders.
    const std::string globals = prefix + "Globals" + std::to_string(std::hash<std::string>()(uniforms));
    // The globals have to come first, so they are put in front of the textures' parameters, each
    // of which already begins with a comma. The hash of the fields' text is part of the name, so
    // shaders with different uniforms get buffers of different names.
    parameters = "constant " + prefix + "Globals& " + globals + " [[buffer(0)]]" + parameters;
    values = "&" + globals + values;
    std::string structures;
    for (const Stage::Block& block : stage.blocks)
    {
        // The prefix keeps the types apart if both stages have the same block, since they stand in
        // one text. Buffer 0 is taken by the globals, so the first block gets 1.
        const std::string type = prefix + block.name;
        structures += WriteStructure(type, block.fields);
        parameters += ", constant " + type + "& " + block.name + " [[buffer(" +
                      std::to_string(&block - &stage.blocks[0] + 1) + ")]]";
        members += "    constant " + type + "* " + block.name + ";\n";
        values += ", &" + block.name;
    }
    for (const Stage::Buffer& buffer : stage.buffers)
    {
        // Numbers go on behind the blocks: with two blocks at 1 and 2, the first buffer gets 3.
        // Here they are declared for reading, whatever the GLSL said about writing. The parameter
        // is called like the buffer and the member like its elements.
        const std::string type = "const device " + GetMetalType(buffer.elements.type) + "* ";
        parameters += ", " + type + buffer.name + " [[buffer(" +
                      std::to_string(stage.blocks.size() + size_t(&buffer - &stage.buffers[0]) + 1) + ")]]";
        members += "    " + type + buffer.elements.name + ";\n";
        values += ", " + buffer.name;
    }
    for (const auto* variables : {&stage.inputs, &stage.outputs})
        for (const Variable& variable : *variables)
            members += Field(variable);
    // Any prefix other than "Vertex" gets the built-in variables of a fragment shader.
    members += prefix == "Vertex"
                   ? "    float4 gl_Position;\n    int gl_VertexID;\n    int gl_InstanceID;\n    int gl_Layer;\n"
                   : "    float4 gl_FragCoord;\n    bool gl_FrontFacing;\n    float gl_FragDepth;\n";
    for (const Variable& variable : stage.variables)
        members += Field(variable);

    std::string text = structures + "struct " + prefix + "Globals\n{\n" + uniforms + "};\nstruct " + prefix +
                       "Stage\n{\n    constant " + prefix + "Globals* uniforms;\n" + members + "};\n";
    BodyTranslator translator(stage);
    // This must come before the loop, because it teaches the translator where the constants are.
    text += translator.TranslateConstants(stage.constants, prefix + "Constants");
    for (const Function& function : stage.functions)
    {
        std::string body = translator.Translate(function);
        // The translator writes "thread Stage& s", and the first "Stage&" is the one in that
        // parameter. Replacing its five letters gives "VertexStage& s" or "FragmentStage& s", by
        // which the two functions called "Main" are told apart.
        body.replace(body.find("Stage&"), 5, prefix + "Stage");
        text += "static inline " + body;
    }
    return text;
}
} // namespace

std::string TranslateToMetal(const std::string& code)
{
    // Both stages come from the same code, which is preprocessed twice with a different name
    // defined.
    Stage vertex(Preprocess(code, {"VERTEX", "METAL"}));
    Stage fragment(Preprocess(code, {"FRAGMENT", "METAL"}));
    const bool usesPlace = code.find("gl_FragCoord") != code.npos;
    // FragmentMain needs both of these to turn gl_FragCoord over, so they are added if the shader
    // does not declare them itself. This has to be done before WriteStage lists the uniforms.
    if (usesPlace)
        for (const char* name : {"_ProjectionParams", "_ScreenParams"})
            if (std::ranges::find(fragment.uniforms, name, &Variable::name) == fragment.uniforms.end())
                fragment.uniforms.push_back({.type = "vec4", .name = name, .count = ""});

    std::string inputs, outputs, setInputs, setOutputs, setVaryings, results, setResults;
    for (const Variable& input : vertex.inputs) // "in_COLOR0" is the COLOR
    {
        // "in_POSITION0" loses what stands before the first "_" and then its digit, and becomes
        // "POSITION". "in_TEXCOORD1" keeps its digit, since there may be several of these. The
        // attribute's number is the input's position among the declarations, not the digit.
        std::string channel = input.name.substr(input.name.find('_') + 1);
        if (!channel.starts_with("TEXCOORD"))
            channel.pop_back();
        inputs += Field({input.type, channel}, "[[attribute(" + std::to_string(&input - &vertex.inputs[0]) + ")]]");
        setInputs += "    s." + input.name + " = in." + channel + ";\n";
    }
    for (const Variable& output : vertex.outputs)
        for (const auto& [column, place] : SplitIntoColumns(output))
        {
            // A column does not carry isFlat itself, so the whole variable is asked.
            outputs += Field(column, output.isFlat ? "[[flat]]" : "");
            setOutputs += "    out." + column.name + " = s." + output.name + place + ";\n";
        }
    // The layer is written only if some function of the vertex stage mentions it. The preprocessed
    // tokens are searched, so a mention that is left out for this stage does not count.
    if (std::ranges::any_of(vertex.functions, [](const Function& function)
                            { return std::ranges::find(function.body, "gl_Layer") != function.body.end(); }))
    {
        outputs += "    uint layer [[render_target_array_index]];\n";
        setOutputs += "    out.layer = uint(s.gl_Layer);\n";
    }
    // The fragment shader reads from the structure that the vertex shader's outputs make up, so
    // each of its inputs needs an output of the same name there.
    for (const Variable& input : fragment.inputs)
        for (const auto& [column, place] : SplitIntoColumns(input))
            setVaryings += "    s." + input.name + place + " = in." + column.name + ";\n";
    for (const Variable& output : fragment.outputs)
    {
        // An output without a layout has the location -1, which becomes color 0.
        results += Field(output, "[[color(" + std::to_string(std::max(output.location, 0)) + ")]]");
        setResults += "    out." + output.name + " = s." + output.name + ";\n";
    }
    if (code.find("gl_FragDepth") != code.npos)
    {
        results += "    float depth [[depth(any)]];\n";
        setResults += "    out.depth = s.gl_FragDepth;\n";
    }

    std::string vertexParameters, vertexValues, fragmentParameters, fragmentValues;
    std::string text;
    // Structures are written without a prefix, and both stages may declare the same one. The first
    // of a name is used for both, so their fields have to agree.
    std::set<std::string> known;
    for (const Stage* stage : {&vertex, &fragment})
        for (const Stage::Block& structure : stage->structures)
            if (known.insert(structure.name).second)
                text += WriteStructure(structure.name, structure.fields);
    text += "struct VertexIn\n{\n" + inputs + "};\nstruct Varyings\n{\n    float4 position [[position]];\n" + outputs +
            "};\nstruct Result\n{\n" + results + "};\n";
    // These calls also fill the four strings above, so they must come before the entry points are
    // put together.
    const std::string stages = WriteStage(vertex, "Vertex", vertexParameters, vertexValues) +
                               WriteStage(fragment, "Fragment", fragmentParameters, fragmentValues);
    // The GLSL and the translated functions are both searched. Names such as "Makemat3", "isFalse"
    // and "textureWithBias" exist only after translation.
    text = kLibrary + GetRareParts(code + stages) + text + stages;
    // The stage's structure lives for one call: it gets its values and inputs, Main works on it,
    // and then the outputs are copied into what goes to the rasterizer. Without inputs the
    // parameter "in" is left out altogether.
    text += std::string("\nvertex Varyings VertexMain(") + (inputs.empty() ? "" : "VertexIn in [[stage_in]], ") +
            "uint number [[vertex_id]], uint instance [[instance_id]], " + vertexParameters +
            ")\n{\n    VertexStage s = {" + vertexValues +
            "};\n    s.gl_VertexID = int(number);\n    s.gl_InstanceID = int(instance);\n" + setInputs +
            "    Main(s);\n    Varyings out;\n    out.position = s.gl_Position;\n" + setOutputs +
            "    return out;\n}\n";
    // Where gl_FragCoord is used and _ProjectionParams.x is positive, its y is turned over before
    // Main sees it: with a height of 600 in _ScreenParams.y, 100.5 becomes 499.5.
    text += "\nfragment Result FragmentMain(Varyings in [[stage_in]], bool isFrontFacing [[front_facing]], " +
            fragmentParameters + ")\n{\n    FragmentStage s = {" + fragmentValues +
            "};\n    s.gl_FragCoord = in.position;\n    s.gl_FrontFacing = isFrontFacing;\n" + setVaryings +
            // GLSL counts from below. So do textures, since their images are drawn upside down.
            (usesPlace ? "    if (s.uniforms->_ProjectionParams.x > 0.0)\n"
                         "        s.gl_FragCoord.y = s.uniforms->_ScreenParams.y - s.gl_FragCoord.y;\n"
                       : "") +
            "    Main(s);\n    Result out;\n" + setResults + "    return out;\n}\n";
    return text;
}

std::string TranslateKernelToMetal(const std::string& code)
{
    const Stage stage(Preprocess(code, {"COMPUTE", "METAL"}));
    const std::string library = std::string(kLibrary) +
                                "static inline uint atomicAdd(device uint& value, uint count)\n{\n    return "
                                "atomic_fetch_add_explicit((device atomic_uint*)&value, count, "
                                "memory_order_relaxed);\n}\n";
    std::string text;
    // In a kernel a sampler2D is a bare texture without settings, so the texelFetch from kLibrary,
    // which takes the structure, does not fit it.
    if (code.find(" sampler2D ") != code.npos)
        text +=
            "static inline float4 texelFetch(texture2d<float> t, int2 p, int l) { return t.read(uint2(p), uint(l)); "
            "}\n";
    std::string parameters = "uint3 place [[thread_position_in_grid]], uint lane [[thread_index_in_threadgroup]], "
                             "uint3 group [[threadgroup_position_in_grid]]";
    // The values and the members below begin with the same three entries in the same order: place,
    // lane and group. Whatever adds a value further down has to add its member in the same step.
    std::string values = "place, lane, group", sharedVariables;
    std::string members =
        "    uint3 gl_GlobalInvocationID;\n    uint gl_LocalInvocationIndex;\n    uint3 gl_WorkGroupID;\n";
    int count = 0;
    // Adds a buffer to all three lists under the next number, counting from 0, as a kernel has no
    // globals. The member is a pointer in either case: a block "B" comes as a reference "KernelB&
    // B" and is passed as "&B", while a buffer is a pointer already and is passed by its name.
    const auto add = [&](const std::string& type, const std::string& name, const char* reference, const char* address)
    {
        parameters += ", " + type + reference + " " + name + " [[buffer(" + std::to_string(count++) + ")]]";
        members += "    " + type + "* " + name + ";\n";
        values += ", " + (address + name);
    };
    for (const Stage::Block& structure : stage.structures)
        text += WriteStructure(structure.name, structure.fields);
    for (const Stage::Block& block : stage.blocks)
    {
        text += WriteStructure("Kernel" + block.name, block.fields);
        add("constant Kernel" + block.name, block.name, "&", "&");
    }
    for (const auto& [isReadOnly, name, elements] : stage.buffers)
        add((isReadOnly ? "const device " : "device ") + GetMetalType(elements.type), elements.name, "*", "");
    for (const Variable& texture : stage.uniforms)
    {
        // Each uniform outside a block is taken as a texture here, so a kernel's numbers have to
        // come in a std140 block. A texture's number is its position among these uniforms.
        const std::string type = texture.type == "image2D"      ? "texture2d<float, access::write>"
                                 : texture.type == "usampler2D" ? "texture2d<uint>"
                                                                : "texture2d<float>";
        parameters +=
            ", " + type + " " + texture.name + " [[texture(" + std::to_string(&texture - &stage.uniforms[0]) + ")]]";
        members += "    " + type + " " + texture.name + ";\n";
        values += ", " + texture.name;
    }
    for (const Variable& variable : stage.shared)
    {
        // Metal wants memory for a whole group declared in the kernel function itself. So "shared
        // uint bins[64]" becomes an array in computeMain, and the stage gets a pointer to it under
        // the same name.
        const std::string type = "threadgroup " + GetMetalType(variable.type);
        sharedVariables += "    " + type + " " + variable.name + "[" + variable.count + "];\n";
        members += "    " + type + "* " + variable.name + ";\n";
        values += ", " + variable.name;
    }
    // These come last and have no entry among the values, so they begin as zero.
    for (const Variable& variable : stage.variables)
        members += Field(variable);
    text += "struct Stage\n{\n" + members + "};\n";
    BodyTranslator translator(stage);
    text += translator.TranslateConstants(stage.constants, "Constants");
    for (const Function& function : stage.functions)
        text += "static inline " + translator.Translate(function);
    // The rare parts are chosen here, once the functions are translated, and stand between the
    // library and the text that uses them.
    return library + GetRareParts(code + text) + text + "\nkernel void computeMain(" + parameters + ")\n{\n" +
           sharedVariables + "    Stage s = {" + values + "};\n    Main(s);\n}\n";
}

} // namespace GameData
