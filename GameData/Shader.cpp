#include "GameData/Shader.h"

#include "GameData/Compression.h"
#include "GameData/MetalProgram.h"
#include "GameData/Preprocessor.h"

#include <algorithm>
#include <sstream>

namespace GameData
{

enum Platform
{
    kOpenGLCore,
    kMetal,
    kPlatformCount
};
constexpr char kPlatforms[kPlatformCount] = {15, 14};
constexpr uint32_t kOpenGLCoreProgram = 6, kMetalVertexProgram = 23, kMetalFragmentProgram = 24;
constexpr uint32_t kRecordVersion = 202012090;

static Field TagMap(std::string name, const std::map<std::string, std::string>& tags)
{
    return Struct(std::move(name), "SerializedTagMap",
                  {Map(
                      "tags", tags, [](const std::string& tag) { return String("first", tag); },
                      [](const std::string& value) { return String("second", value); })});
}

static Field Value(std::string name, const ShaderState& state = {})
{
    return Struct(std::move(name), "SerializedShaderFloatValue",
                  {Float("val", state.value), String("name", state.property)});
}

static Field PassState(const ShaderPass& pass)
{
    static const std::map<std::string, ShaderState> opaque = {{"zClip", {1}},
                                                              {"zTest", {4}},
                                                              {"zWrite", {1}},
                                                              {"culling", {2}},
                                                              {"srcBlend", {1}},
                                                              {"colMask", {15}},
                                                              {"srcBlendAlpha", {1}},
                                                              {"comp", {8}},
                                                              {"stencilReadMask", {255}},
                                                              {"stencilWriteMask", {255}}};
    std::map<std::string, ShaderState> values = pass.state;
    values.insert(opaque.begin(), opaque.end());
    const auto add = [&](std::vector<Field>& fields, std::initializer_list<const char*> names)
    {
        for (const char* name : names)
            fields.push_back(Value(name, values[name]));
    };

    std::vector<Field> fields = {String("m_Name", pass.name)};
    for (int target = 0; target < 8; ++target)
    {
        std::vector<Field> blend;
        add(blend, {"srcBlend", "destBlend", "srcBlendAlpha", "destBlendAlpha", "blendOp", "blendOpAlpha", "colMask"});
        fields.push_back(Struct("rtBlend" + std::to_string(target), "SerializedShaderRTBlendState", std::move(blend)));
    }
    fields.push_back(Bool("rtSeparateBlend", false).Align());
    add(fields, {"zClip", "zTest", "zWrite", "culling", "conservative", "offsetFactor", "offsetUnits", "alphaToMask"});
    for (const char* name : {"stencilOp", "stencilOpFront", "stencilOpBack"})
    {
        std::vector<Field> operation;
        add(operation, {"pass", "fail", "zFail", "comp"});
        fields.push_back(Struct(name, "SerializedStencilOp", std::move(operation)));
    }
    add(fields, {"stencilReadMask", "stencilWriteMask", "stencilRef", "fogStart", "fogEnd", "fogDensity"});
    fields.push_back(Struct("fogColor", "SerializedShaderVectorValue",
                            {Value("x"), Value("y"), Value("z"), Value("w"), String("name", "<noninit>")}));
    fields.push_back(Int("fogMode", -1));
    fields.push_back(Int("gpuProgramID", -1));
    fields.push_back(TagMap("m_Tags", pass.tags));
    fields.push_back(Int("m_LOD", 0));
    fields.push_back(Bool("lighting", false).Align());
    return Struct("m_State", "SerializedShaderState", std::move(fields)).Version(2);
}

// Parameters: stored in the blob for players, so that these lists stay empty.

static Field Parameters(std::string name)
{
    const auto record = [](std::string type, std::vector<Field> fields)
    { return Struct("data", std::move(type), std::move(fields)); };
    const auto list = [](std::string listName, Field element)
    { return Sequence(std::move(listName), "vector", std::move(element), {}); };
    const auto value = [&](const char* type, const char* last)
    {
        return record(type, {Int("m_NameIndex", 0), Int("m_Index", 0), Int("m_ArraySize", 0), SInt8("m_Type", 0),
                             SInt8(last, 0).Align()});
    };
    const Field vector = value("VectorParameter", "m_Dim");
    const Field matrix = value("MatrixParameter", "m_RowCount");
    const Field buffer = record("BufferBinding", {Int("m_NameIndex", 0), Int("m_Index", 0), Int("m_ArraySize", 0)});
    const Field structure = record("StructParameter", {Int("m_NameIndex", 0), Int("m_Index", 0), Int("m_ArraySize", 0),
                                                       Int("m_StructSize", 0), list("m_VectorMembers", vector),
                                                       list("m_MatrixMembers", matrix)});
    const Field constantBuffer =
        record("ConstantBuffer",
               {Int("m_NameIndex", 0), list("m_MatrixParams", matrix), list("m_VectorParams", vector),
                list("m_StructParams", structure), Int("m_Size", 0), Bool("m_IsPartialCB", false).Align()})
            .Version(2);
    return Struct(std::move(name), "SerializedProgramParameters",
                  {list("m_VectorParams", vector), list("m_MatrixParams", matrix),
                   list("m_TextureParams",
                        record("TextureParameter", {Int("m_NameIndex", 0), Int("m_Index", 0), Int("m_SamplerIndex", 0),
                                                    Bool("m_MultiSampled", false), SInt8("m_Dim", 0).Align()})),
                   list("m_BufferParams", buffer), list("m_ConstantBuffers", constantBuffer),
                   list("m_ConstantBufferBindings", buffer),
                   list("m_UAVParams",
                        record("UAVParameter", {Int("m_NameIndex", 0), Int("m_Index", 0), Int("m_OriginalIndex", 0)})),
                   list("m_Samplers", record("SamplerParameter", {UInt("sampler", 0), Int("bindPoint", 0)}))});
}

static Field KeywordIndices(std::string name, const std::vector<uint16_t>& indices)
{
    return Vector(std::move(name), indices, [](uint16_t index) { return UInt16("data", index); });
}

struct StoredVariant
{
    uint32_t programType;
    uint32_t code; // by their places in the blob
    uint32_t parameters;
    std::vector<uint16_t> keywords;
};

static Field Program(std::string name, const std::vector<StoredVariant>& variants)
{
    const auto player = [](const StoredVariant& variant)
    {
        return Struct("data", "SerializedPlayerSubProgram",
                      {UInt("m_BlobIndex", variant.code), KeywordIndices("m_KeywordIndices", variant.keywords),
                       SInt64("m_ShaderRequirements", 0),
                       SInt8("m_GpuProgramType", int8_t(variant.programType)).Align()});
    };
    const auto parameterIndex = [](const StoredVariant& variant) { return UInt("data", variant.parameters); };
    // Three lists for one graphics tier each, then one for all.
    std::vector<std::vector<StoredVariant>> tiers;
    if (!variants.empty())
        tiers = {{}, {}, {}, variants};
    std::vector<uint16_t> keywords;
    for (const StoredVariant& variant : variants)
        keywords.insert(keywords.end(), variant.keywords.begin(), variant.keywords.end());
    std::sort(keywords.begin(), keywords.end());
    keywords.erase(std::unique(keywords.begin(), keywords.end()), keywords.end());

    Field channels = Struct("m_Channels", "ParserBindChannels",
                            {Sequence("m_Channels", "vector",
                                      Struct("data", "ShaderBindChannel", {SInt8("source", 0), SInt8("target", 0)}), {})
                                 .Align(),
                             Int("m_SourceMap", 0)});
    Field subProgram = Struct("data", "SerializedSubProgram",
                              {UInt("m_BlobIndex", 0), std::move(channels), KeywordIndices("m_KeywordIndices", {}),
                               SInt8("m_ShaderHardwareTier", 0), SInt8("m_GpuProgramType", 0).Align(),
                               Parameters("m_Parameters"), SInt64("m_ShaderRequirements", 0)})
                           .Version(5);
    return Struct(std::move(name), "SerializedProgram",
                  {Sequence("m_SubPrograms", "vector", std::move(subProgram), {}),
                   Vector("m_PlayerSubPrograms", tiers, [&](const auto& tier) { return Vector("data", tier, player); }),
                   Vector("m_ParameterBlobIndices", tiers,
                          [&](const auto& tier) { return Vector("data", tier, parameterIndex); }),
                   Parameters("m_CommonParameters"), KeywordIndices("m_SerializedKeywordStateMask", keywords)});
}

// --- The blob ---

static void Text(ByteWriter& writer, std::string_view text)
{
    writer.U32(text.size());
    writer.Raw(text);
    writer.Align();
}

using VertexInputs = std::vector<std::pair<uint32_t, uint32_t>>;

static std::string CodeRecord(uint32_t programType, const std::vector<std::string>& keywords, const std::string& code,
                              const VertexInputs& inputs = {})
{
    constexpr uint32_t kFirstAttribute = 13;
    ByteWriter writer;
    writer.U32(kRecordVersion);
    writer.U32(programType);
    for (int i = 0; i < 4; ++i)
        writer.U32(0);
    writer.U32(keywords.size());
    for (const std::string& keyword : keywords)
        Text(writer, keyword);
    Text(writer, code);
    uint32_t channels = 0; // OpenGL finds them by the names in the text
    for (const auto& [channel, attribute] : inputs)
        channels |= 1 << channel;
    writer.U32(channels);
    writer.U32(inputs.size());
    for (const auto& [channel, attribute] : inputs)
    {
        writer.U32(channel);
        writer.U32(kFirstAttribute + attribute);
    }
    return writer.Bytes();
}

/// The values of a constant buffer, as OpenGL's "std140" lays them out, or those that lie in none.
struct ValueBlock
{
    std::string name;
    ByteWriter values = ByteWriter();
    uint32_t count = 0;
    uint32_t size = 0;
};

/// Describes the parameters that the text declares: lines that begin with "uniform", and those of a block between
/// "layout(std140) uniform Name" and "};".
static std::string ParameterRecord(const std::string& code)
{
    struct Type
    {
        const char* name;
        uint32_t component, rows, columns, textureDimension;
        bool hasSamples = false;
    };
    static constexpr Type kTypes[] = {{"float", 0, 1, 1, 0},
                                      {"vec2", 0, 1, 2, 0},
                                      {"vec3", 0, 1, 3, 0},
                                      {"vec4", 0, 1, 4, 0},
                                      {"int", 1, 1, 1, 0},
                                      {"mat4", 0, 4, 4, 0},
                                      {"sampler2D", 0, 0, 0, 2},
                                      {"sampler3D", 0, 0, 0, 3},
                                      {"samplerCube", 0, 0, 0, 4},
                                      {"sampler2DArray", 0, 0, 0, 5},
                                      {"sampler2DMS", 0, 0, 0, 2, true},
                                      {"sampler2DMSArray", 0, 0, 0, 5, true}};
    constexpr uint32_t kConstantBufferBinding = 1;
    std::vector<ValueBlock> blocks = {{""}};
    ByteWriter bindings;
    uint32_t textureCount = 0;
    size_t block = 0;          // that the lines belong to
    bool isKnownBlock = false; // of a stage before
    std::istringstream lines(Preprocess(code, {"VERTEX", "GEOMETRY", "FRAGMENT"}));
    for (std::string line; std::getline(lines, line);)
    {
        std::istringstream words(line);
        std::string keyword, type, name;
        words >> keyword;
        if (keyword == "layout(std140)")
        {
            words >> keyword >> name;
            const bool isKnown = std::ranges::find(blocks, name, &ValueBlock::name) != blocks.end();
            if (!isKnown)
                blocks.push_back({name});
            const bool isOneLine = line.find("};") != line.npos; // of structures
            block = isOneLine ? 0 : blocks.size() - 1;
            isKnownBlock = !isOneLine && isKnown;
            continue;
        }
        if (keyword == "};")
            block = isKnownBlock = false;
        if (isKnownBlock || keyword == "{" || (block == 0 && keyword != "uniform"))
            continue;
        if (block == 0)
            words >> type;
        else
            type = keyword;
        const Type* const layout = std::ranges::find(kTypes, type, &Type::name);
        if (layout == std::end(kTypes))
            continue;
        while (std::getline(words >> std::ws, name, ','))
        {
            name = name.substr(0, name.find(';'));
            if (layout->textureDimension)
            {
                Text(bindings, name);
                for (uint32_t word :
                     {0u, textureCount, textureCount, layout->textureDimension << 1 | layout->hasSamples})
                    bindings.U32(word);
                ++textureCount;
                continue;
            }
            const size_t bracket = name.find('[');
            const uint32_t arraySize = bracket == std::string::npos ? 0 : std::stoul(name.substr(bracket + 1));
            ValueBlock& values = blocks[block];
            uint32_t place = values.count++;
            if (block != 0)
            {
                const bool hasVectors = layout->columns > 2 || arraySize > 0;
                const uint32_t alignment = hasVectors ? 16 : layout->columns * 4;
                place = (values.size + alignment - 1) / alignment * alignment;
                values.size = place + std::max(arraySize, 1U) *
                                          (arraySize > 0 || layout->rows > 1 ? layout->rows * 16 : layout->columns * 4);
            }
            Text(values.values, name.substr(0, bracket));
            for (uint32_t word :
                 {layout->component, layout->rows, layout->columns, uint32_t(layout->rows > 1), arraySize, place})
                values.values.U32(word);
        }
    }
    ByteWriter writer;
    writer.U32(kRecordVersion);
    writer.U32(blocks.size()); // the first holds what lies in none
    for (const ValueBlock& values : blocks)
    {
        Text(writer, values.name);
        writer.U32((values.size + 15) / 16 * 16);
        writer.U32(values.count);
        writer.Raw(values.values.Bytes());
        writer.U32(0); // structures
    }
    writer.U32(textureCount + blocks.size() - 1);
    writer.Raw(bindings.Bytes());
    for (size_t i = 1; i < blocks.size(); ++i)
    {
        Text(writer, blocks[i].name);
        for (uint32_t word : {kConstantBufferBinding, uint32_t(i - 1), 0U})
            writer.U32(word);
    }
    return writer.Bytes();
}

static std::string ParameterRecord(const MetalDeclarations& declarations)
{
    ByteWriter writer;
    const auto writeValue = [&writer](const MetalDeclarations::Value& value, const std::string& name)
    {
        Text(writer, name);
        for (uint32_t word : {uint32_t(value.isInteger), value.rows, value.columns, uint32_t(value.rows > 1),
                              value.arraySize, value.offset})
            writer.U32(word);
    };
    writer.U32(kRecordVersion);
    writer.U32(declarations.constantBuffers.size() + 1);
    for (int i = 0; i < 4; ++i)
        writer.U32(0); // none lie outside of constant buffers
    for (const MetalDeclarations::ConstantBuffer& buffer : declarations.constantBuffers)
    {
        Text(writer, buffer.name);
        writer.U32(buffer.size);
        writer.U32(buffer.values.size());
        for (const MetalDeclarations::Value& value : buffer.values)
            writeValue(value, value.name);
        writer.U32(buffer.structures.size());
        for (const MetalDeclarations::Structure& structure : buffer.structures)
        {
            Text(writer, structure.name);
            for (uint32_t word :
                 {structure.offset, structure.arraySize, structure.size, uint32_t(structure.values.size())})
                writer.U32(word);
            for (const MetalDeclarations::Value& value : structure.values)
                writeValue(value, structure.name + "." + value.name);
        }
    }
    writer.U32(declarations.textures.size() + declarations.constantBuffers.size() + declarations.buffers.size());
    for (const MetalDeclarations::Texture& texture : declarations.textures)
    {
        Text(writer, texture.name);
        for (uint32_t word : {0U, texture.slot, uint32_t(texture.sampler), texture.dimension << 1})
            writer.U32(word);
    }
    for (const MetalDeclarations::ConstantBuffer& buffer : declarations.constantBuffers)
    {
        Text(writer, buffer.name);
        for (uint32_t word : {1U, buffer.binding, 0U})
            writer.U32(word);
    }
    for (const auto& [name, binding] : declarations.buffers)
    {
        Text(writer, name);
        for (uint32_t word : {2U, binding, 0U})
            writer.U32(word);
    }
    return writer.Bytes();
}

/// A table of the records, and the records.
static std::string Chunk(const std::vector<std::string>& records)
{
    ByteWriter writer;
    writer.U32(records.size());
    size_t offset = 4 + 12 * records.size();
    for (const std::string& record : records)
    {
        writer.U32(offset);
        writer.U32(record.size());
        writer.U32(0); // the chunk's number
        offset += record.size();
    }
    for (const std::string& record : records)
        writer.Raw(record);
    return writer.Bytes();
}

static Field Property(const ShaderProperty& property)
{
    std::array<float, 4> value = property.value;
    if (property.kind == ShaderProperty::Int)
        value[0] = std::bit_cast<float>(int32_t(value[0]));
    return Struct("data", "SerializedProperty",
                  {String("m_Name", property.name), String("m_Description", ""),
                   Strings("m_Attributes", property.attributes), Int("m_Type", property.kind), UInt("m_Flags", 0),
                   Float("m_DefValue[0]", value[0]), Float("m_DefValue[1]", value[1]), Float("m_DefValue[2]", value[2]),
                   Float("m_DefValue[3]", value[3]),
                   Struct("m_DefTexture", "SerializedTextureProperty",
                          {String("m_DefaultName", property.texture),
                           Int("m_TexDim", property.kind == ShaderProperty::Texture ? property.dimension : 1)})});
}

StoredObject Shader(const ShaderDescription& shader)
{
    std::vector<std::string> keywords;
    std::vector<std::string> records[kPlatformCount];
    const auto keywordIndex = [&](const std::string& name)
    {
        const auto place = std::find(keywords.begin(), keywords.end(), name);
        if (place != keywords.end())
            return uint16_t(place - keywords.begin());
        keywords.push_back(name);
        return uint16_t(keywords.size() - 1);
    };

    const auto describePass = [&](const ShaderPass& pass)
    {
        std::vector<StoredVariant> vertexPrograms, fragmentPrograms;
        const auto add = [&](std::vector<StoredVariant>& programs, uint32_t type, const ShaderVariant& variant,
                             const std::string& code, const std::string& parameters, const VertexInputs& inputs = {})
        {
            std::vector<uint16_t> indices;
            for (const std::string& keyword : variant.keywords)
                indices.push_back(keywordIndex(keyword));
            std::sort(indices.begin(), indices.end());
            std::vector<std::string>& blob = records[type == kOpenGLCoreProgram ? kOpenGLCore : kMetal];
            const auto place = uint32_t(blob.size());
            programs.push_back({type, place, place + 1, std::move(indices)});
            blob.push_back(CodeRecord(type, variant.keywords, code, inputs));
            blob.push_back(parameters);
        };
        for (const ShaderVariant& variant : pass.variants)
        {
            add(vertexPrograms, kOpenGLCoreProgram, variant, variant.code, ParameterRecord(variant.code));
            const std::string& source = variant.metalCode;
            if (source.empty())
                continue;
            const std::string vertex = FindMetalFunction(source, "vertex");
            const std::string fragment = FindMetalFunction(source, "fragment");
            const MetalDeclarations inputs(source, vertex);
            MetalProgram vertexProgram = {vertex, source};
            if (source.find("[[point_size]]") != source.npos)
                vertexProgram.flags &= ~MetalProgram::kNoPointSize;
            add(vertexPrograms, kMetalVertexProgram, variant, vertexProgram.Bytes(), ParameterRecord(inputs),
                inputs.inputs);
            add(fragmentPrograms, kMetalFragmentProgram, variant, MetalProgram{fragment, source}.Bytes(),
                ParameterRecord(MetalDeclarations(source, fragment)));
        }
        const auto hasVariant = [&](const char* keyword)
        {
            return std::any_of(pass.variants.begin(), pass.variants.end(),
                               [keyword](const ShaderVariant& variant)
                               { return std::count(variant.keywords.begin(), variant.keywords.end(), keyword) > 0; });
        };
        return Struct("data", "SerializedPass",
                      {Sequence("m_EditorDataHash", "vector", Hash("data", {}), {}),
                       Bytes("m_Platforms", std::string(kPlatforms, fragmentPrograms.empty() ? 1 : 2)),
                       Map(
                           "m_NameIndices", std::map<std::string, int32_t>(),
                           [](const std::string& name) { return String("first", name); },
                           [](int32_t index) { return Int("second", index); }),
                       Int("m_Type", pass.grabTexture ? 2 : 0), PassState(pass),
                       UInt("m_ProgramMask", fragmentPrograms.empty() ? 1 << 1 : 1 << 1 | 1 << 2),
                       Program("progVertex", vertexPrograms), Program("progFragment", fragmentPrograms),
                       Program("progGeometry", {}), Program("progHull", {}), Program("progDomain", {}),
                       Program("progRayTracing", {}), Bool("m_HasInstancingVariant", hasVariant("INSTANCING_ON")),
                       Bool("m_HasProceduralInstancingVariant", hasVariant("PROCEDURAL_INSTANCING_ON")).Align(),
                       String("m_UseName", ""), String("m_Name", ""),
                       String("m_TextureName", pass.grabTexture.value_or("")), TagMap("m_Tags", {})})
            .Version(2);
    };
    const auto describeSubShader = [&](const SubShader& subShader)
    {
        return Struct(
            "data", "SerializedSubShader",
            {Vector("m_Passes", subShader.passes, describePass), TagMap("m_Tags", subShader.tags), Int("m_LOD", 0)});
    };
    std::vector<SubShader> allSubShaders = shader.alternatives;
    allSubShaders.insert(allSubShaders.begin(), {shader.tags, shader.passes});
    Field subShaders = Vector("m_SubShaders", allSubShaders, describeSubShader);

    Field parsedForm =
        Struct("m_ParsedForm", "SerializedShader",
               {Struct("m_PropInfo", "SerializedProperties", {Vector("m_Props", shader.properties, &Property)}),
                std::move(subShaders), Strings("m_KeywordNames", keywords),
                Bytes("m_KeywordFlags", std::string(keywords.size(), 0)), String("m_Name", shader.name),
                String("m_CustomEditorName", ""), String("m_FallbackName", shader.fallback),
                Vector("m_Dependencies", shader.dependencies,
                       [](const std::array<std::string, 2>& dependency) {
                           return Struct("data", "SerializedShaderDependency",
                                         {String("from", dependency[0]), String("to", dependency[1])});
                       }),
                Sequence("m_CustomEditorForRenderPipelines", "vector",
                         Struct("data", "SerializedCustomEditorForRenderPipeline",
                                {String("customEditorName", ""), String("renderPipelineType", "")}),
                         {}),
                Bool("m_DisableNoSubshadersMessage", false).Align()});

    std::vector<uint32_t> platforms, offsets, compressedLengths, lengths;
    std::string compressed;
    for (int platform = 0; platform < kPlatformCount; ++platform)
    {
        if (platform != kOpenGLCore && records[platform].empty())
            continue;
        const std::string chunk = Chunk(records[platform]);
        platforms.push_back(uint8_t(kPlatforms[platform]));
        offsets.push_back(uint32_t(compressed.size()));
        compressed += CompressLZ4(chunk);
        compressedLengths.push_back(uint32_t(compressed.size()) - offsets.back());
        lengths.push_back(uint32_t(chunk.size()));
    }
    const auto number = [](uint32_t value) { return UInt("data", value); };
    const auto table = [&](std::string name, const std::vector<uint32_t>& values)
    {
        return Vector(std::move(name), values,
                      [&](uint32_t value) { return Vector("data", std::vector<uint32_t>{value}, number); });
    };
    return {.classID = 48,
            .className = "Shader",
            .fields = {String("m_Name", "", 0x80001), std::move(parsedForm), Vector("platforms", platforms, number),
                       table("offsets", offsets), table("compressedLengths", compressedLengths),
                       table("decompressedLengths", lengths), Bytes("compressedBlob", compressed),
                       Vector("stageCounts", std::vector<uint32_t>(platforms.size(), 1), number),
                       References("m_Dependencies", "Shader", {}),
                       Map(
                           "m_NonModifiableTextures", std::map<std::string, ObjectRef>(),
                           [](const std::string& name) { return String("first", name); },
                           [](ObjectRef texture) { return Reference("second", "Texture", texture); }),
                       Bool("m_ShaderIsBaked", false).Align()},
            .version = 3};
}

} // namespace GameData
