// Writes two files for a shader's text: its twin in C++, which the GPU layer runs, and a header with the text, for the
// code that hands it to the graphics device.

#include "Host/Gpu/Shaders/Writer/ShaderText.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>

namespace
{
// Stands before the names of the twin's helpers in the written code, which are spelled out in full
// there.
constexpr const char* kTwin = "Host::Gpu::Twin::";

// Ends the whole run with a message that main prints. Since it never returns, functions that give
// a value can end with it.
[[noreturn]] void Refuse(const Declaration& declaration)
{
    throw std::runtime_error("nobody knows what \"" + declaration.name + "\" is for");
}

/// Whether the field goes from vertex to fragment functions.
bool IsVarying(const Declaration& field)
{
    // A field without attributes is a varying, too, as is one that is only marked "flat" or
    // "user".
    for (const char* attribute : {"position", "point_size", "render_target_array_index", "attribute"})
        if (field.Find(attribute))
            return false;
    return true;
}

/// The name of a value that goes from vertices to pixels. It is the same in the texts of both stages.
std::string GetVaryingName(const Declaration& field)
{
    // "[[user(locn0)]]" gives "locn0". Without it, both stages have to use the same field name,
    // since the pipeline matches varyings by name.
    const std::string* name = field.Find("user");
    return name ? *name : field.name;
}

// Leaves the type to the C++ compiler, because Declaration keeps only its last word and no array
// sizes.
std::string WriteTypeOf(const Structure& structure, const Declaration& field)
{
    return "decltype(" + structure.name + "::" + field.name + ")";
}

// "triangle,3" gives "3". No blank can follow the comma, as AddAttributes removed it.
std::string GetControlPointCount(const EntryFunction& function)
{
    return function.patch.substr(function.patch.find(',') + 1);
}

// Writes one statement that converts a raw attribute, such as call.attributes[2], to the field's
// own type.
std::string WriteAttribute(const std::string& from, const std::string& index, const std::string& to)
{
    return "        " + std::string(kTwin) + "FromColor(" + from + "[" + index + "], " + to + ");\n";
}

/// The statements that fill the structure which the function takes as a whole.
std::string WriteStageIn(const ShaderText& shader, const EntryFunction& function, const Structure& structure)
{
    const bool isFragment = function.qualifier == "fragment";
    std::string text = "        " + structure.name + " stageIn = {};\n";
    // Numbers the entries of call.varyings in the order of the fields. WriteVaryings lists the
    // same structure in the same order, so both have to leave out the same fields, or a fragment
    // function would read its neighbour's value.
    int varying = 0;
    for (const Declaration& field : structure.fields)
    {
        const std::string to = "stageIn." + field.name;
        if (field.isControlPoints)
        {
            const Structure* point = shader.FindStructure(field.type);
            // Without the structure its attributes are unknown, and without a patch the number of
            // points is.
            if (!point || function.patch.empty())
                Refuse(field);
            const std::string count = GetControlPointCount(function);
            text += "        " + point->name + " points[" + count + "] = {};\n        " + to + " = {points, " + count +
                    "};\n        for (int i = 0; i < " + count + "; ++i)\n        {\n";
            // The points are filled in a loop of the written code. For "triangle,3" that is an
            // array of three, which the field then refers to together with its count, so the array
            // has to be declared before it and in the same scope.
            for (const Declaration& value : point->fields)
                text += WriteAttribute("call.controlPoints[i]", *value.Find("attribute"), "points[i]." + value.name);
            text += "        }\n";
        }
        else if (const std::string* index = field.Find("attribute"); index && !isFragment)
            text += WriteAttribute("call.attributes", *index, to);
        else if (field.Find("position") && isFragment)
            text += "        " + to + " = " + kTwin + "GetPosition(call);\n";
        else if (isFragment && IsVarying(field))
            text += "        " + std::string(kTwin) + "FromVarying(call.varyings[" + std::to_string(varying++) + "], " +
                    to + ");\n";
        else if (!isFragment || !(field.Find("render_target_array_index") || field.Find("point_size")))
            Refuse(field);
    }
    // What remains for a fragment function without a statement, a point size or a layer, keeps the
    // zero from the initializer. In other functions each field needs an attribute or control
    // points; everything else was refused.
    return text;
}

/// Writes the entries of CompiledFunction::attributes.
std::string WriteAttributes(const ShaderText& shader, const Structure& structure, const char* isControlPoint)
{
    // WriteFunction calls this after WriteBody, which has already refused fields of the input that
    // are neither attributes nor control points of a known structure. That is why the pointers are
    // used without a check here. A control point structure goes through the same function once
    // more, with "true" for its entries.
    std::string text;
    for (const Declaration& field : structure.fields)
        text += field.isControlPoints
                    ? WriteAttributes(shader, *shader.FindStructure(field.type), "true")
                    : "{\"" + field.name + "\", " + *field.Find("attribute") + ", " + kTwin + "GetDataType<" +
                          WriteTypeOf(structure, field) + ">(), " + isControlPoint + "}, ";
    return text;
}

// Gives the C++ expression to pass for one parameter, chosen by its attribute and not by its type.
// "constant Light& light [[buffer(1)]]" becomes a BufferReference around GetBuffer(call, 1), and
// with "*" a BufferPointer, so that the argument suits both kinds of parameter.
std::string WriteArgument(const Declaration& parameter)
{
    // The name of the variable that WriteStageIn declares. Both have to agree.
    if (parameter.Find("stage_in"))
        return "stageIn";
    if (const std::string* index = parameter.Find("buffer"))
        return std::string(kTwin) + (parameter.isPointer ? "BufferPointer" : "BufferReference") + "{" + kTwin +
               "GetBuffer(call, " + *index + ")}";
    if (const std::string* index = parameter.Find("texture"))
        return std::string(kTwin) + "GetTexture(call, " + *index + ")";
    if (const std::string* index = parameter.Find("sampler"))
        return std::string(kTwin) + "GetSampler(call, " + *index + ")";
    // Values that need no index. The helpers' prefix is written out, as a literal can't be joined
    // with kTwin at compile time. The index in a threadgroup counts along the width first, then
    // the height, then the depth: in a group of 8 by 8 by 1, the thread at width 3 and height 2
    // has (0 * 8 + 2) * 8 + 3 = 19.
    constexpr const char* kBuiltIn[][2] = {
        {"vertex_id", "call.vertexID"},
        {"instance_id", "call.instanceID"},
        {"base_vertex", "call.baseVertex"},
        {"base_instance", "call.baseInstance"},
        {"patch_id", "call.patchID"},
        {"position_in_patch", "Host::Gpu::Twin::PatchPosition{call.positionInPatch}"},
        {"position", "Host::Gpu::Twin::GetPosition(call)"},
        {"front_facing", "call.isFrontFacing"},
        {"sample_id", "call.sampleID"},
        {"point_coord", "metal::float2(call.pointCoord[0], call.pointCoord[1])"},
        {"thread_position_in_grid", "Host::Gpu::Twin::GridPlace{call.threadPositionInGrid}"},
        {"thread_position_in_threadgroup", "Host::Gpu::Twin::GridPlace{call.threadPositionInThreadgroup}"},
        {"threadgroup_position_in_grid", "Host::Gpu::Twin::GridPlace{call.threadgroupPositionInGrid}"},
        {"threads_per_threadgroup", "Host::Gpu::Twin::GridPlace{call.threadsPerThreadgroup}"},
        {"threadgroups_per_grid", "Host::Gpu::Twin::GridPlace{call.threadgroupsPerGrid}"},
        {"thread_index_in_threadgroup", "(call.threadPositionInThreadgroup.depth * call.threadsPerThreadgroup.height + "
                                        "call.threadPositionInThreadgroup.height) * call.threadsPerThreadgroup.width + "
                                        "call.threadPositionInThreadgroup.width"},
    };
    for (const auto& [attribute, value] : kBuiltIn)
        if (parameter.Find(attribute))
            return value;
    Refuse(parameter);
}

// Writes the statement that hands one field of the result to the invocation. The counter belongs
// to the caller, so it goes on from field to field and grows only with varyings.
std::string WriteResult(const Declaration& field, bool isVertex, int& varying)
{
    const std::string from = "result." + field.name;
    if (isVertex && field.Find("position"))
        return std::string(kTwin) + "SetPosition(call, " + from + ")";
    if (isVertex && field.Find("point_size"))
        return "call.pointSize = " + from;
    if (isVertex && field.Find("render_target_array_index"))
        return "call.layer = " + from;
    // The outputs with a place of their own were taken above, so the rest goes on to the fragment
    // function. The numbers follow the order in which WriteVaryings lists them.
    if (isVertex)
        return std::string(kTwin) + "ToVarying(" + from + ", call.varyings[" + std::to_string(varying++) + "])";
    if (const std::string* index = field.Find("color"))
        return std::string(kTwin) + "ToColor(" + from + ", call.colors[" + *index + "])";
    // Finds "depth(any)" as well as a plain "depth", since Find ignores what is in parentheses.
    if (field.Find("depth"))
        return "call.depth = " + from;
    if (field.Find("sample_mask"))
        return "call.sampleMask = " + from;
    Refuse(field);
}

/// The parameters and the result of a function that are structures.
struct Signature
{
    const Structure* input = nullptr;
    const Structure* result = nullptr;
};

// Looks up both structures once for all the functions that write parts of an entry. The result is
// null for "void" and for plain types such as "float4", which is fine; an input that isn't a known
// structure is refused. The pointers lead into the ShaderText, which has to outlive them.
Signature FindSignature(const ShaderText& shader, const EntryFunction& function)
{
    Signature signature = {.result = shader.FindStructure(function.result)};
    for (const Declaration& parameter : function.parameters)
        if (parameter.Find("stage_in") && !(signature.input = shader.FindStructure(parameter.type)))
            Refuse(parameter);
    return signature;
}

/// Calls the function with an invocation's values.
std::string WriteBody(const ShaderText& shader, const EntryFunction& function, const Signature& signature)
{
    // The written body has three steps: fill the input, call the function, and spread its result
    // over the invocation.
    const bool isVertex = function.qualifier == "vertex";
    std::string text = signature.input ? WriteStageIn(shader, function, *signature.input) : "";
    // C++ has no variables of type void, so there is no "result" then.
    text += function.result == "void" ? "        " : "        const auto result = ";
    text += function.name + "(";
    // Compares addresses to find the first parameter, which gets no comma before it.
    for (const Declaration& parameter : function.parameters)
        text += (&parameter == &function.parameters.front() ? "" : ", ") + WriteArgument(parameter);
    text += ");\n";
    int varying = 0;
    // A result that is no structure has no attributes to go by: it is the position for a vertex
    // function, and the first color otherwise.
    if (signature.result)
        for (const Declaration& field : signature.result->fields)
            text += "        " + WriteResult(field, isVertex, varying) + ";\n";
    else if (function.result != "void")
        text += std::string("        ") + kTwin +
                (isVertex ? "SetPosition(call, result);\n" : "ToColor(result, call.colors[0]);\n");
    return text;
}

std::string WriteVaryings(const Structure& structure)
{
    std::string text;
    // An entry looks like {"locn0", true || kIsInteger<...>}. The flag is true for fields marked
    // "flat" and for integers, which are known only to the compiler of the twin.
    for (const Declaration& field : structure.fields)
        if (IsVarying(field))
            text += "{\"" + GetVaryingName(field) + "\", " + (field.Find("flat") ? "true || " : "") + kTwin +
                    "kIsInteger<" + WriteTypeOf(structure, field) + ">}, ";
    return text;
}

bool HasField(const Structure* structure, std::string_view attribute)
{
    // A null structure has no fields, so callers may pass the result of a function that returns a
    // plain type or nothing.
    const auto has = [&](const Declaration& field) { return field.Find(attribute) != nullptr; };
    return structure && std::ranges::any_of(structure->fields, has);
}

/// An entry of what CompiledShader::getFunctions returns. What a function does is looked up in the whole text: it may
/// call others.
std::string WriteFunction(const ShaderText& shader, const EntryFunction& function, const std::string& source)
{
    const bool isVertex = function.qualifier == "vertex";
    const bool isFragment = function.qualifier == "fragment";
    const Signature signature = FindSignature(shader, function);
    std::ostringstream text;
    text << "    {.name = \"" << function.name << "\",\n     .kind = Host::Gpu::FunctionKind::"
         << (isVertex     ? "Vertex"
             : isFragment ? "Fragment"
                          : "Kernel")
         << ",\n     .run = [](Host::Gpu::Invocation& call)\n     {\n"
         << WriteBody(shader, function, signature) << "     },\n";
    // Each type but "quad" counts as a triangle. Functions without a patch keep the defaults of
    // both members.
    if (!function.patch.empty())
        text << "     .patchType = Host::Gpu::PatchType::" << (function.patch.starts_with("quad") ? "Quad" : "Triangle")
             << ",\n     .controlPointCount = " << GetControlPointCount(function) << ",\n";
    // Vertex functions and kernels read attributes. The input of a fragment function is made of
    // varyings, written below.
    if (signature.input && !isFragment)
        text << "     .attributes = {" << WriteAttributes(shader, *signature.input, "false") << "},\n";
    text << "     .buffers = {";
    // The size is that of what a pointer or reference leads to, because the type is kept without
    // "*" or "&": "device Light* lights [[buffer(2)]]" gives {2, sizeof(Light)}.
    for (const Declaration& parameter : function.parameters)
        if (const std::string* index = parameter.Find("buffer"))
            text << "{" << *index << ", sizeof(" << parameter.type << ")}, ";
    text << "},\n";
    // The same list is seen from both sides: what a vertex function returns and what a fragment
    // function takes. Kernels have none.
    if (const Structure* passing = isVertex ? signature.result : isFragment ? signature.input : nullptr)
        text << "     .varyings = {" << WriteVaryings(*passing) << "},\n";

    // Plain text search over one of the file's texts. Words in comments and in other functions
    // count, so a flag can be set for a function that doesn't need it.
    const auto uses = [&](const char* word) { return source.find(word) != source.npos; };
    // std::boolalpha writes the flags as true and false. "device " also matches buffers that are
    // only read, so writesMemory is a broad guess. A sample mask may drop samples, and so counts
    // as discarding.
    text << std::boolalpha << "     .writesDepth = " << (isFragment && HasField(signature.result, "depth"))
         << ",\n     .mayDiscard = " << (uses("discard_fragment") || HasField(signature.result, "sample_mask"))
         << ",\n     .usesSlopes = " << (uses("dfdx") || uses("dfdy") || uses("fwidth"))
         << ",\n     .samplesTextures = " << uses(".sample(")
         << ",\n     .hasBarriers = " << uses("threadgroup_barrier")
         << ",\n     .writesMemory = " << (uses("device ") || uses(".write(")) << "},\n";
    return text.str();
}

/// Writes a string literal in pieces, since compilers limit their length.
std::string WriteLiteral(const std::string& source)
{
    std::string text;
    std::istringstream lines(source);
    // Each line becomes a literal, and the compiler joins neighbours to one. The line break that
    // std::getline takes away is put back as an escape, also behind a last line that had none.
    for (std::string line; std::getline(lines, line);)
    {
        text += "\n    \"";
        // Quotes and backslashes would end or change the literal, so they get a backslash: a "b"
        // is written as a \"b\".
        for (const char c : line)
            text += c == '"' || c == '\\' ? std::string("\\") + c : c == '\t' ? "\\t" : std::string(1, c);
        text += "\\n\"";
    }
    return text;
}

void Write(const std::string& path, const std::string& text)
{
    // Binary mode keeps the line breaks as they are on every platform.
    std::ofstream file(path, std::ios::binary);
    file << text;
    // The stream may hold text back until it is flushed, so an error can show up only then. A file
    // that couldn't be opened fails here as well.
    if (!file.flush())
        throw std::runtime_error("cannot write " + path);
}

/// Stands between two texts in one file.
constexpr const char* kNextText = "// --- The next text ---\n";

// Writes the translated text first, since the entries behind it name its functions and types. Then
// come the original text as kText, and a static CompiledShader made from that text and a function
// which returns the entries. Their array is static, so the span stays good after the call.
std::string WriteTwin(const std::string& name, const std::string& source)
{
    const ShaderText shader(source);
    if (source.find("function_constant") != source.npos)
        throw std::runtime_error("functions with constants would have to be compiled at run time");
    std::ostringstream twin;
    // The translated text carries the line numbers of the shader. From here on the code is the
    // writer's own, so messages of the compiler name the twin instead.
    twin << shader.translated << "\n#line 1 \"twin of " << name << "\"\nconst char kText[] =" << WriteLiteral(source)
         << ";\nconst Host::Gpu::CompiledShader s_Shader(kText, "
         << "[]() -> std::span<const Host::Gpu::CompiledFunction>\n{\n"
         << "    static const Host::Gpu::CompiledFunction s_Functions[] = {\n";
    for (const EntryFunction& function : shader.functions)
        twin << WriteFunction(shader, function, source);
    twin << "    };\n    return s_Functions;\n});\n";
    return twin.str();
}
} // namespace

int main(int argumentCount, char** arguments)
{
    // Returns 2 for a wrong call and 1 for a text that can't be translated or files that can't be
    // written, so a build step stops.
    if (argumentCount != 3)
    {
        fprintf(stderr, "usage: WriteShaderTwin <text> <files without their extension>\n");
        return 2;
    }
    try
    {
        std::ifstream file(arguments[1], std::ios::binary);
        const std::string source((std::istreambuf_iterator<char>(file)), {});
        const std::filesystem::path path = arguments[1];
        // Takes off two extensions: "Blur.metal.txt" gives "Blur". The name becomes part of a C++
        // name in the header, kBlurShader.
        const std::string name = path.stem().stem();

        std::ostringstream twin;
        twin << "// Made from " << name
             << " by WriteShaderTwin.\n#include \"Host/Gpu/Shaders/ShaderTwin.h\"\n\n"
             // What the engine defines for its compiler. Here all parts of a text are compiled at once.
             << "#define QUARN_SUPPORT_INDIRECT_BUFFERS 1\n#define QUARN_SUPPORT_LOD_QUERY 1\n"
             << "#define MSL_PRE_HULL_VERTEX_SHADER 1\n#define MSL_HULL_SHADER 1\n\n";
        size_t end = 0;
        // Goes through the texts between the separators. Behind the last one, "end" is the size of
        // the source, and adding the separator's length ends the loop.
        for (size_t begin = 0; begin < source.size(); begin = end + strlen(kNextText))
        {
            end = std::min(source.find(kNextText, begin), source.size());
            // The line on which this text begins in the whole file. After ten lines and a
            // separator there are 11 line breaks, so the second text begins at 12. The number also
            // names a namespace, At12, in which kText, s_Shader and equal names of other texts
            // don't collide. Streaming a path puts it in quotes, as #line wants it.
            const auto line = 1 + std::count(source.begin(), source.begin() + ptrdiff_t(begin), '\n');
            // The name without its folder: all clones get what the compiler cache has.
            twin << "namespace\n{\nnamespace At" << line << "\n{\n#line " << line << ' ' << path.filename() << '\n'
                 << WriteTwin(name, source.substr(begin, end - begin)) << "}\n} // namespace\n";
        }
        // Nothing is written before all texts are translated, so a refused shader leaves existing
        // files as they were. The header gets the whole source, separators included.
        Write(std::string(arguments[2]) + ".cpp", twin.str());
        Write(std::string(arguments[2]) + ".h", "// The text of " + name +
                                                    ".\n#pragma once\n\ninline constexpr char k" + name +
                                                    "Shader[] =" + WriteLiteral(source) + ";\n");
        return 0;
    }
    catch (const std::exception& error)
    {
        fprintf(stderr, "%s: error: %s\n", arguments[1], error.what());
        return 1;
    }
}
