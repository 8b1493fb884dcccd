/*
 * Builds Metal text from GLSL by joining strings: library helpers, shared structures, a structure
 * for each stage and the entry functions. GLSL globals become members of the stage's structure,
 * which the entry function creates as s, fills, hands to Main(s) and reads the results from.
 * WriteStage collects an entry function's parameters together with the values that initialize the
 * structure. That initialization goes by position, so parameters, members and values have to be
 * extended in the same order. Kernels follow the same plan with their own texture types and buffer
 * numbers.
 */
#include "GameData/MetalTranslation.h"

#include "GameData/Metal/GlslStage.h"
#include "GameData/Metal/MetalFunctions.h"
#include "GameData/Metal/MetalLibrary.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <set>
#include <utility>

namespace GameData
{
namespace
{
using namespace Glsl;

// Types that aren't in the table, such as float or the name of a structure, pass through
// unchanged, so an unknown type isn't reported here.
std::string GetMetalType(const std::string& type)
{
    static const std::map<std::string, std::string> types = {{"vec2", "float2"}, {"vec3", "float3"},
                                                             {"vec4", "float4"}, {"ivec4", "int4"},
                                                             {"uvec4", "uint4"}, {"mat4", "float4x4"}};
    const auto found = types.find(type);
    return found == types.end() ? type : found->second;
}

// The count is pasted as text and an empty one means no array: vec4, "color" and "8" give "float4
// color[8];".
std::string Field(const Variable& variable, const std::string& attribute = "")
{
    return "    " + GetMetalType(variable.type) + " " + variable.name +
           (variable.count.empty() ? "" : "[" + variable.count + "]") + (attribute.empty() ? "" : " " + attribute) +
           ";\n";
}

// The fields get no attributes here. Structures that need them, like VertexIn and Varyings, are
// put together in TranslateToMetal.
std::string WriteStructure(const std::string& name, const std::vector<Variable>& fields)
{
    std::string text = "struct " + name + "\n{\n";
    for (const Variable& field : fields)
        text += Field(field);
    return text + "};\n";
}

/// Splits a matrix into its columns, since only vectors go from stage to stage. Each column comes with its place in the
/// matrix: "[1]".
std::vector<std::pair<Variable, std::string>> SplitIntoColumns(const Variable& variable)
{
    if (!variable.type.starts_with("mat"))
        return {{variable, ""}};
    // The last character of the type serves as the number of columns and as the length of each. A
    // mat4 called m gives vec4 m_0 to m_3, with the places [0] to [3].
    const char width = variable.type.back();
    std::vector<std::pair<Variable, std::string>> columns;
    // Counting in characters lets i be appended to the name as it is, which works for widths of
    // one digit.
    for (char i = '0'; i < width; ++i)
        columns.push_back({{.type = std::string("vec") + width, .name = variable.name + "_" + i, .count = ""},
                           std::string("[") + i + "]"});
    return columns;
}

// Pairs a GLSL type with the Metal type that takes its place. What a table lacks is a plain
// uniform to WriteStage, but an error in a kernel.
struct TextureKind
{
    const char* sampler;
    const char* texture;
};
// Two samplers may share a Metal type, as sampler2D and sampler2DRect do. They stay distinct in
// the stage's structure, whose members keep the GLSL type.
constexpr TextureKind kTextureKinds[] = {
    {"sampler2D", "texture2d<float>"},        {"sampler2DArray", "texture2d_array<float>"},
    {"sampler3D", "texture3d<float>"},        {"samplerCube", "texturecube<float>"},
    {"sampler2DRect", "texture2d<float>"},    {"sampler2DShadow", "depth2d<float>"},
    {"samplerCubeShadow", "depthcube<float>"}};

/// The types of textures in kernels, where images are textures that are written.
constexpr TextureKind kKernelTextureKinds[] = {{"image2D", "texture2d<float, access::write>"},
                                               {"image2DArray", "texture2d_array<float, access::write>"},
                                               {"image3D", "texture3d<float, access::write>"},
                                               {"usampler2D", "texture2d<uint>"},
                                               {"sampler2D", "texture2d<float>"},
                                               {"sampler3D", "texture3d<float>"}};

// Compares whole elements of the function bodies, so a longer name that contains the word doesn't
// count. It sees one stage after preprocessing, unlike a search in the code.
bool Mentions(const Stage& stage, const char* word)
{
    return std::ranges::any_of(stage.functions, [word](const Function& function)
                               { return std::ranges::find(function.body, word) != function.body.end(); });
}

/// The functions of a stage, and their structure.
std::string WriteStage(const Stage& stage, const std::string& prefix, std::string& parameters, std::string& values)
{
    // Plain uniforms are gathered apart from the members, since they share the constant buffer at
    // 0, where textures can't lie.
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
        // A texture and its sampler share a number, and plain uniforms don't use any up: with a
        // vec4 between two samplers, the second still gets texture(1) and sampler(1).
        const std::string place = std::to_string(textureCount++);
        parameters += std::string(", ") + kind->texture + " " + uniform.name + " [[texture(" + place +
                      ")]], sampler sampler" + uniform.name + " [[sampler(" + place + ")]]";
        members += "    " + uniform.type + " " + uniform.name + ";\n";
        // The texture and its sampler become one braced value, because they fill a single member.
        values += ", {" + uniform.name + ", sampler" + uniform.name + "}";
    }
    // Buffer 0 is declared in any case, so its structure gets a placeholder if there are no plain
    // uniforms. This has to come before the hash, which is made of the final fields.
    if (uniforms.empty())
        uniforms = "    float4 nothing;\n";
    // Constant buffers of one name are the same in all shaders.
    const std::string globals = prefix + "Globals" + std::to_string(std::hash<std::string>()(uniforms));
    // The buffer's name carries a hash of its fields' text, so that another layout gets another
    // name. It is put in front of the textures collected above, in parameters and values alike,
    // because the uniforms pointer is the structure's first member.
    parameters = "constant " + prefix + "Globals& " + globals + " [[buffer(0)]]" + parameters;
    values = "&" + globals + values;
    std::string structures;
    for (const Stage::Block& block : stage.blocks)
    {
        const std::string type = prefix + block.name;
        structures += WriteStructure(type, block.fields);
        // The number is the block's position in the vector plus one, as 0 belongs to the globals.
        // The loop has to go by reference, or the difference of addresses would mean nothing.
        parameters += ", constant " + type + "& " + block.name + " [[buffer(" +
                      std::to_string(&block - &stage.blocks[0] + 1) + ")]]";
        // The member is a pointer while the parameter is a reference, hence the "&" in the value.
        members += "    constant " + type + "* " + block.name + ";\n";
        values += ", &" + block.name;
    }
    for (const Stage::Buffer& buffer : stage.buffers)
    {
        const std::string type = "const device " + GetMetalType(buffer.elements.type) + "* ";
        // Buffers are numbered on behind the blocks: with two blocks, the first buffer gets 3.
        parameters += ", " + type + buffer.name + " [[buffer(" +
                      std::to_string(stage.blocks.size() + size_t(&buffer - &stage.buffers[0]) + 1) + ")]]";
        // The member is named after the elements, while the parameter has the name of the buffer
        // itself.
        members += "    " + type + buffer.elements.name + ";\n";
        values += ", " + buffer.name;
    }
    // From here on members have no entry in values, and the initialization leaves them zero. A
    // bound member added behind them would take a wrong value.
    for (const auto* variables : {&stage.inputs, &stage.outputs})
        for (const Variable& variable : *variables)
            members += Field(variable);
    // These are declared whether the shader uses them or not. The entry function sets the inputs
    // among them before Main and copies the outputs after it.
    members += prefix == "Vertex"
                   ? "    float4 gl_Position;\n    int gl_VertexID;\n    int gl_InstanceID;\n    int gl_Layer;\n"
                   : "    float4 gl_FragCoord;\n    bool gl_FrontFacing;\n    float gl_FragDepth;\n";
    // This member and the next are there only if the stage's functions name them. TranslateToMetal
    // decides by the same test whether to use them, so both places have to change together.
    if (Mentions(stage, "gl_PointSize"))
        members += "    float gl_PointSize;\n";
    if (Mentions(stage, "gl_PointCoord"))
        members += "    float2 gl_PointCoord;\n";
    // Metal has no writable variables at program scope, so the shader's own globals live in the
    // structure, and each invocation has its own.
    for (const Variable& variable : stage.variables)
        members += Field(variable);

    std::string text = structures + "struct " + prefix + "Globals\n{\n" + uniforms + "};\nstruct " + prefix +
                       "Stage\n{\n    constant " + prefix + "Globals* uniforms;\n" + members + "};\n";
    return text + TranslateFunctions(stage, prefix);
}
} // namespace

std::string TranslateToMetal(const std::string& code)
{
    // The same code is read twice with different definitions, which gives each stage its own
    // declarations.
    Stage vertex(Preprocess(code, {"VERTEX", "METAL"}));
    Stage fragment(Preprocess(code, {"FRAGMENT", "METAL"}));
    // The whole text is searched, so a mention in the vertex part counts too. Then the uniforms
    // and the flip below are merely superfluous.
    const bool usesPlace = code.find("gl_FragCoord") != code.npos;
    const bool usesPlaceInPoint = Mentions(fragment, "gl_PointCoord");
    // FragmentMain reads these two through s.uniforms, so they have to be in the list before
    // WriteStage makes the globals of it. Uniforms that the shader declares itself aren't added
    // twice.
    if (usesPlace || usesPlaceInPoint)
        for (const char* name : {"_ProjectionParams", "_ScreenParams"})
            if (std::ranges::find(fragment.uniforms, name, &Variable::name) == fragment.uniforms.end())
                fragment.uniforms.push_back({.type = "vec4", .name = name, .count = ""});

    std::string inputs, outputs, setInputs, setOutputs, setVaryings, results, setResults;
    for (const Variable& input : vertex.inputs) // "in_COLOR0" is the COLOR
    {
        // Cuts off everything up to the first underscore. TEXCOORD keeps its digit, as there are
        // several, and other names lose their last character: in_POSITION0 gives POSITION,
        // in_TEXCOORD1 gives TEXCOORD1.
        std::string channel = input.name.substr(input.name.find('_') + 1);
        if (!channel.starts_with("TEXCOORD"))
            channel.pop_back();
        // The attribute is the input's position among the vertex inputs, so their order in the
        // shader decides the numbers.
        inputs += Field({input.type, channel}, "[[attribute(" + std::to_string(&input - &vertex.inputs[0]) + ")]]");
        setInputs += "    s." + input.name + " = in." + channel + ";\n";
    }
    for (const Variable& output : vertex.outputs)
        for (const auto& [column, place] : SplitIntoColumns(output))
        {
            // How a value is interpolated is taken from the vertex stage's output. What the
            // fragment stage says about its input plays no part.
            outputs += Field(column, output.isFlat ? "[[flat]]" : output.isCentroid ? "[[centroid_perspective]]" : "");
            setOutputs += "    out." + column.name + " = s." + output.name + place + ";\n";
        }
    if (Mentions(vertex, "gl_Layer"))
    {
        // Metal takes the layer from what the vertex function returns, as an unsigned number,
        // while GLSL's gl_Layer is signed.
        outputs += "    uint layer [[render_target_array_index]];\n";
        setOutputs += "    out.layer = uint(s.gl_Layer);\n";
    }
    if (Mentions(vertex, "gl_PointSize"))
    {
        outputs += "    float pointSize [[point_size]];\n";
        setOutputs += "    out.pointSize = s.gl_PointSize;\n";
    }
    // Puts matrices together again, as in s.m[1] = in.m_1. Varyings is made from the vertex
    // outputs alone, so an input without an output of the same name gives a text that Metal
    // refuses.
    for (const Variable& input : fragment.inputs)
        for (const auto& [column, place] : SplitIntoColumns(input))
            setVaryings += "    s." + input.name + place + " = in." + column.name + ";\n";
    for (const Variable& output : fragment.outputs)
    {
        // An output with a negative location goes to color(0).
        results += Field(output, "[[color(" + std::to_string(std::max(output.location, 0)) + ")]]");
        setResults += "    out." + output.name + " = s." + output.name + ";\n";
    }
    // Depth is returned only if the text names it, since a fragment function that writes depth
    // keeps the GPU from testing depth early.
    if (code.find("gl_FragDepth") != code.npos)
    {
        results += "    float depth [[depth(any)]];\n";
        setResults += "    out.depth = s.gl_FragDepth;\n";
    }

    std::string vertexParameters, vertexValues, fragmentParameters, fragmentValues;
    std::string text;
    // Both stages may declare the same structure, but Metal allows one definition. The vertex
    // stage's is written, and a later one of that name is skipped.
    std::set<std::string> known;
    for (const Stage* stage : {&vertex, &fragment})
        for (const Stage::Block& structure : stage->structures)
            if (known.insert(structure.name).second)
                text += WriteStructure(structure.name, structure.fields);
    text += "struct VertexIn\n{\n" + inputs + "};\nstruct Varyings\n{\n    float4 position [[position]];\n" + outputs +
            "};\nstruct Result\n{\n" + results + "};\n";
    // This has to run before the entry functions are written, as it fills their parameters and
    // values. The two calls write to separate strings, so their order of evaluation doesn't
    // matter.
    const std::string stages = WriteStage(vertex, "Vertex", vertexParameters, vertexValues) +
                               WriteStage(fragment, "Fragment", fragmentParameters, fragmentValues);
    // GetRareParts is given the GLSL and the translated text alike. Its answer stands behind the
    // library and before everything that may use it.
    text = kMetalLibrary + GetRareParts(code + stages) + text + stages;
    // Without vertex inputs there is no stage_in parameter, and the shader works from the numbers
    // of vertex and instance alone.
    text += std::string("\nvertex Varyings VertexMain(") + (inputs.empty() ? "" : "VertexIn in [[stage_in]], ") +
            "uint number [[vertex_id]], uint instance [[instance_id]], " + vertexParameters +
            ")\n{\n    VertexStage s = {" + vertexValues +
            "};\n    s.gl_VertexID = int(number);\n    s.gl_InstanceID = int(instance);\n" + setInputs +
            "    Main(s);\n    Varyings out;\n    out.position = s.gl_Position;\n" + setOutputs +
            "    return out;\n}\n";
    // The built-in inputs are corrected before Main sees them. With a _ScreenParams.y of 1080, a
    // fragment at 100.5 from above gets the y 979.5. The two flips depend on opposite signs of
    // _ProjectionParams.x.
    text +=
        std::string("\nfragment Result FragmentMain(Varyings in [[stage_in]], bool isFrontFacing [[front_facing]], ") +
        (usesPlaceInPoint ? "float2 placeInPoint [[point_coord]], " : "") + fragmentParameters +
        ")\n{\n    FragmentStage s = {" + fragmentValues +
        "};\n    s.gl_FragCoord = in.position;\n    s.gl_FrontFacing = isFrontFacing;\n" + setVaryings +
        // GLSL counts from below. So do textures, since their images are drawn upside down.
        (usesPlace ? "    if (s.uniforms->_ProjectionParams.x > 0.0)\n"
                     "        s.gl_FragCoord.y = s.uniforms->_ScreenParams.y - s.gl_FragCoord.y;\n"
                   : "") +
        // In points both count from above.
        (usesPlaceInPoint ? "    s.gl_PointCoord = placeInPoint;\n"
                            "    if (s.uniforms->_ProjectionParams.x < 0.0)\n"
                            "        s.gl_PointCoord.y = 1.0 - s.gl_PointCoord.y;\n"
                          : "") +
        "    Main(s);\n    Result out;\n" + setResults + "    return out;\n}\n";
    return text;
}

std::string TranslateKernelToMetal(const std::string& code)
{
    const Stage stage(Preprocess(code, {"COMPUTE", "METAL"}));
    // Buffers hold plain numbers, so atomicAdd casts to the atomic type. Like GLSL's, it returns
    // the value from before the addition.
    const std::string library = std::string(kMetalLibrary) +
                                "static inline uint atomicAdd(device uint& value, uint count)\n{\n    return "
                                "atomic_fetch_add_explicit((device atomic_uint*)&value, count, "
                                "memory_order_relaxed);\n}\n";
    std::string text;
    // Kernels get bare textures without samplers, so texelFetch needs overloads for them. The
    // spaces in the search keep usampler3D from counting as sampler3D.
    if (code.find(" sampler3D ") != code.npos)
        text +=
            "static inline float4 texelFetch(texture3d<float> t, int3 p, int l) { return t.read(uint3(p), uint(l)); "
            "}\n";
    if (code.find(" sampler2D ") != code.npos)
        text +=
            "static inline float4 texelFetch(texture2d<float> t, int2 p, int l) { return t.read(uint2(p), uint(l)); "
            "}\n";
    std::string parameters = "uint3 place [[thread_position_in_grid]], uint lane [[thread_index_in_threadgroup]], "
                             "uint3 group [[threadgroup_position_in_grid]]";
    // These three values match the first three members below, in this order.
    std::string values = "place, lane, group", sharedVariables;
    std::string members =
        "    uint3 gl_GlobalInvocationID;\n    uint gl_LocalInvocationIndex;\n    uint3 gl_WorkGroupID;\n";
    // Blocks and buffers share this counter, blocks first: one block and two buffers get 0, 1 and
    // 2.
    int count = 0;
    // Extends parameters, members and values in one step, which keeps them in the same order.
    // Blocks come as references whose address is taken, buffers are pointers already.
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
    // Unlike in WriteStage, the parameter too is named after the elements, not the buffer.
    for (const auto& [isReadOnly, name, elements] : stage.buffers)
        add((isReadOnly ? "const device " : "device ") + GetMetalType(elements.type), elements.name, "*", "");
    for (const Variable& texture : stage.uniforms)
    {
        const auto* kind = std::ranges::find(kKernelTextureKinds, texture.type, &TextureKind::sampler);
        // Plain values have to come in a block, as a uniform that isn't a known texture is
        // refused. Hence the positions in the list give texture slots without gaps.
        if (kind == std::end(kKernelTextureKinds))
            throw std::runtime_error("kernels have no " + texture.type);
        const std::string type = kind->texture;
        parameters +=
            ", " + type + " " + texture.name + " [[texture(" + std::to_string(&texture - &stage.uniforms[0]) + ")]]";
        members += "    " + type + " " + texture.name + ";\n";
        values += ", " + texture.name;
    }
    // Metal lets threadgroup memory be declared in the kernel function itself, not in a structure.
    // So the arrays stand in computeMain, and the members point to them.
    for (const Variable& variable : stage.shared)
    {
        const std::string type = "threadgroup " + GetMetalType(variable.type);
        sharedVariables += "    " + type + " " + variable.name + "[" + variable.count + "];\n";
        members += "    " + type + "* " + variable.name + ";\n";
        values += ", " + variable.name;
    }
    // These come last since they have no values and start as zero.
    for (const Variable& variable : stage.variables)
        members += Field(variable);
    text += "struct Stage\n{\n" + members + "};\n";
    text += TranslateFunctions(stage, "");
    return library + GetRareParts(code + text) + text + "\nkernel void computeMain(" + parameters + ")\n{\n" +
           sharedVariables + "    Stage s = {" + values + "};\n    Main(s);\n}\n";
}

} // namespace GameData
