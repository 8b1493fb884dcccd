#include "Platform/OpenGL/Programs/GlslReflection.h"

#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/ShaderSourceParsing.h"
#include "Runtime/Graphics/GPUInstancing.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <cstring>

namespace
{
using Parameters = GpuProgramParameters;

constexpr GLsizei kLongestName = 1024;
constexpr GLint kNowhere = -1;

// The cross-compiler's marks on the names of uniforms
constexpr core::string_ref kVariablePrefix = "hlslcc_var";
constexpr core::string_ref kSamplerPrefix = "sampler";
constexpr core::string_ref kMatrixPrefix = "hlslcc_mtx"; // "4x4" follows: columns, then rows, of vectors
constexpr core::string_ref kDepthSamplerPrefix = "hlslcc_zcmp";
constexpr core::string_ref kUnusedPrefix = "Xhlslcc_UnusedX";
constexpr core::string_ref kCounterSuffix = "_counter";
constexpr core::string_ref kFirstElement = "[0]";

// The place of a buffer: its number, and what it is read as
constexpr int32_t kTextureBufferBits = 0x40000000;
constexpr int32_t kImageBufferBits = 0x20000000;
constexpr int32_t kSignedBufferBits = 0x08000000;
constexpr int32_t kUnsignedBufferBits = 0x10000000;

/// ES 2 has no atomic counters, and later devices may have them switched off.
bool HasAtomicCounters()
{
    return GetGraphicsCaps().HasShaderCapabilities(kShaderCapsCompute);
}

/// The components of a uniform's value, or of the vectors of a matrix.
struct ValueType
{
    GLenum type;
    uint32_t component;
    uint8_t rows;
    uint8_t columns;
};

constexpr ValueType kValueTypes[] = {
    {GL_FLOAT, Parameters::kShaderParamFloat, 1, 1},
    {GL_FLOAT_VEC2, Parameters::kShaderParamFloat, 1, 2},
    {GL_FLOAT_VEC3, Parameters::kShaderParamFloat, 1, 3},
    {GL_FLOAT_VEC4, Parameters::kShaderParamFloat, 1, 4},
    {GL_INT, Parameters::kShaderParamInt, 1, 1},
    {GL_INT_VEC2, Parameters::kShaderParamInt, 1, 2},
    {GL_INT_VEC3, Parameters::kShaderParamInt, 1, 3},
    {GL_INT_VEC4, Parameters::kShaderParamInt, 1, 4},
    {GL_BOOL, Parameters::kShaderParamBool, 1, 1},
    {GL_BOOL_VEC2, Parameters::kShaderParamBool, 1, 2},
    {GL_BOOL_VEC3, Parameters::kShaderParamBool, 1, 3},
    {GL_BOOL_VEC4, Parameters::kShaderParamBool, 1, 4},
    {GL_UNSIGNED_INT, Parameters::kShaderParamUInt, 1, 1},
    {GL_UNSIGNED_INT_VEC2, Parameters::kShaderParamUInt, 1, 2},
    {GL_UNSIGNED_INT_VEC3, Parameters::kShaderParamUInt, 1, 3},
    {GL_UNSIGNED_INT_VEC4, Parameters::kShaderParamUInt, 1, 4},
    {GL_FLOAT_MAT2, Parameters::kShaderParamFloat, 2, 2},
    {GL_FLOAT_MAT3, Parameters::kShaderParamFloat, 3, 3},
    {GL_FLOAT_MAT4, Parameters::kShaderParamFloat, 4, 4},
    {GL_FLOAT_MAT2x3, Parameters::kShaderParamFloat, 3, 2},
    {GL_FLOAT_MAT2x4, Parameters::kShaderParamFloat, 4, 2},
    {GL_FLOAT_MAT3x2, Parameters::kShaderParamFloat, 2, 3},
    {GL_FLOAT_MAT3x4, Parameters::kShaderParamFloat, 4, 3},
    {GL_FLOAT_MAT4x2, Parameters::kShaderParamFloat, 2, 4},
    {GL_FLOAT_MAT4x3, Parameters::kShaderParamFloat, 3, 4},
};

/// Matrices that the cross-compiler has turned into arrays of vectors, by the digits of their names.
constexpr GLenum kVectorizedMatrixTypes[3][3] = {{GL_FLOAT_MAT2, GL_FLOAT_MAT2x3, GL_FLOAT_MAT2x4},
                                                 {GL_FLOAT_MAT3x2, GL_FLOAT_MAT3, GL_FLOAT_MAT3x4},
                                                 {GL_FLOAT_MAT4x2, GL_FLOAT_MAT4x3, GL_FLOAT_MAT4}};

const ValueType* FindValueType(GLenum type)
{
    const ValueType* found = std::find_if(std::begin(kValueTypes), std::end(kValueTypes),
                                          [type](const ValueType& value) { return value.type == type; });
    return found == std::end(kValueTypes) ? nullptr : found;
}

bool IsMultisampled(GLenum samplerType)
{
    constexpr GLenum kTypes[] = {GL_SAMPLER_2D_MULTISAMPLE,
                                 GL_INT_SAMPLER_2D_MULTISAMPLE,
                                 GL_UNSIGNED_INT_SAMPLER_2D_MULTISAMPLE,
                                 GL_SAMPLER_2D_MULTISAMPLE_ARRAY,
                                 GL_INT_SAMPLER_2D_MULTISAMPLE_ARRAY,
                                 GL_UNSIGNED_INT_SAMPLER_2D_MULTISAMPLE_ARRAY};
    return contains(kTypes, samplerType);
}

/// Returns -1 for what is no image.
int32_t GetImageBits(GLenum type)
{
    switch (type)
    {
    case GL_IMAGE_BUFFER:
        return kImageBufferBits;
    case GL_INT_IMAGE_BUFFER:
        return kImageBufferBits | kSignedBufferBits;
    case GL_UNSIGNED_INT_IMAGE_BUFFER:
        return kImageBufferBits | kUnsignedBufferBits;
    case GL_IMAGE_2D:
    case GL_IMAGE_3D:
    case GL_IMAGE_CUBE:
    case GL_IMAGE_2D_ARRAY:
    case GL_INT_IMAGE_2D:
    case GL_INT_IMAGE_3D:
    case GL_INT_IMAGE_CUBE:
    case GL_INT_IMAGE_2D_ARRAY:
    case GL_UNSIGNED_INT_IMAGE_2D:
    case GL_UNSIGNED_INT_IMAGE_3D:
    case GL_UNSIGNED_INT_IMAGE_CUBE:
    case GL_UNSIGNED_INT_IMAGE_2D_ARRAY:
        return 0;
    default:
        return -1;
    }
}

void StripVariablePrefix(core::string& name)
{
    const size_t position = name.starts_with(kSamplerPrefix) ? kSamplerPrefix.size() : 0;
    if (core::string_ref(name).substr(position).starts_with(kVariablePrefix))
        name.erase(position, kVariablePrefix.size());
}

core::string GetUniformName(GLApi& api, GLuint program, GLuint uniform, GLint* size = nullptr, GLenum* type = nullptr)
{
    char name[kLongestName] = "";
    GLint anySize;
    GLenum anyType;
    api.glGetActiveUniform(program, uniform, kLongestName, nullptr, size ? size : &anySize, type ? type : &anyType,
                           name);
    return core::string(name);
}

GLint GetUniformProperty(GLApi& api, GLuint program, GLuint uniform, GLenum property)
{
    GLint value = kNowhere;
    api.glGetActiveUniformsiv(program, 1, &uniform, property, &value);
    return value;
}

GLint GetProgramResource(GLApi& api, GLuint program, GLenum interface, GLuint resource, GLenum property)
{
    GLint value = kNowhere;
    api.glGetProgramResourceiv(program, interface, resource, 1, &property, 1, nullptr, &value);
    return value;
}

GLint CountProgramResources(GLApi& api, GLuint program, GLenum interface)
{
    GLint count = 0;
    api.glGetProgramInterfaceiv(program, interface, GL_ACTIVE_RESOURCES, &count);
    return count;
}

/// Finds which place each uniform block is bound to.
dynamic_array<GLint> PlaceUniformBlocks(GLApi& api, GLuint program, bool hasOwnLocations)
{
    dynamic_array<GLint> places(kMemTempAlloc);
    if (!GetGLCaps().hasUniformBuffers)
        return places;
    GLint count = 0;
    api.glGetProgramiv(program, GL_ACTIVE_UNIFORM_BLOCKS, &count);
    places.resize(count, 0);
    for (GLint i = 0; i < count; ++i)
        api.glGetActiveUniformBlockiv(program, i, GL_UNIFORM_BLOCK_BINDING, &places[i]);

    dynamic_array<GLint> sorted = places;
    std::sort(sorted.begin(), sorted.end());
    if (hasOwnLocations && std::adjacent_find(sorted.begin(), sorted.end()) == sorted.end())
        return places;
    for (GLint i = 0; i < count; ++i)
        api.glUniformBlockBinding(program, i, places[i] = i);
    return places;
}

// --- Reading a program ---

class Reflection
{
public:
    Reflection(GLApi& api, GLuint program, bool hasOwnLocations, Parameters& parameters, UsedPropertyList* used)
        : m_Api(api)
        , m_Program(program)
        , m_HasOwnLocations(hasOwnLocations)
        , m_Parameters(parameters)
        , m_UsedProperties(used)
    {
    }

    void AddConstantBuffers();
    void AddUniforms();
    void AddStorageBuffers();
    void GetSources(GlslUniformSources& sources) const;

private:
    struct Uniform
    {
        core::string name;
        GLint size;
        GLenum type;
        GLint location; ///< or the offset in its block
        GLint block;    ///< the place of its constant buffer, or kNowhere
        GLint structIndex = kNowhere;
        uint8_t matrixFlags = Parameters::kValueIsMatrix;
    };
    struct Origin
    {
        GLint block;
        GLint location;
        GLuint uniform;
    };
    struct Counter
    {
        core::string buffer;
        GLint binding;
        GLint offset;
    };

    void Locate(GLuint index, Uniform& uniform) const;
    bool EnterStruct(Uniform& uniform);
    static bool RestoreMatrix(Uniform& uniform);
    static bool FinishName(Uniform& uniform);
    void AddValue(const Uniform& uniform, const ValueType& type);
    void AddSampler(GLuint index, const Uniform& uniform, TextureDimension dimension);
    void AddImage(const Uniform& uniform, int32_t bits);
    void AddCounter(const Uniform& uniform);
    GLuint FindOrigin(GLint block, GLint location) const;

    GLApi& m_Api;
    const GLuint m_Program;
    const bool m_HasOwnLocations;
    Parameters& m_Parameters;
    UsedPropertyList* const m_UsedProperties;

    dynamic_array<GLint> m_BlockPlaces{kMemTempAlloc};
    dynamic_array<Origin> m_Origins{kMemTempAlloc};
    dynamic_array<GLuint> m_Samplers{kMemTempAlloc}; // by unit
    dynamic_array<Counter> m_Counters{kMemTempAlloc};
};

void Reflection::AddConstantBuffers()
{
    m_BlockPlaces = PlaceUniformBlocks(m_Api, m_Program, m_HasOwnLocations);
    const GLint last = m_BlockPlaces.empty() ? kNowhere : *std::max_element(m_BlockPlaces.begin(), m_BlockPlaces.end());
    m_Parameters.m_ConstantBuffers.resize(last + 1); // places that no block has stay unnamed
    for (GLuint i = 0; i < m_BlockPlaces.size(); ++i)
    {
        char name[kLongestName] = "";
        GLint size = 0;
        m_Api.glGetActiveUniformBlockName(m_Program, i, kLongestName, nullptr, name);
        m_Api.glGetActiveUniformBlockiv(m_Program, i, GL_UNIFORM_BLOCK_DATA_SIZE, &size);
        Parameters::ConstantBufferParameter& buffer = m_Parameters.m_ConstantBuffers[m_BlockPlaces[i]];
        buffer.name = FastPropertyName(name);
        buffer.size = RoundUp(uint32_t(size), 16);
        buffer.bindIndex = m_BlockPlaces[i];
        if (core::string_ref(name).starts_with("QuarnInstancing"))
            buffer.kind = Parameters::kConstantBufferPerInstance;
    }
}

void Reflection::AddUniforms()
{
    GLint count = 0;
    m_Api.glGetProgramiv(m_Program, GL_ACTIVE_UNIFORMS, &count);
    for (GLuint i = 0; i < GLuint(count); ++i)
    {
        Uniform uniform;
        uniform.name = GetUniformName(m_Api, m_Program, i, &uniform.size, &uniform.type);
        if (uniform.name.starts_with("gl_") || uniform.name.starts_with("webgl_") ||
            uniform.name.starts_with(kUnusedPrefix))
            continue;
        Locate(i, uniform);
        StripVariablePrefix(uniform.name);
        if (uniform.location != kNowhere)
            m_Origins.push_back({uniform.block, uniform.location, i});
        if (!EnterStruct(uniform) || !RestoreMatrix(uniform) || !FinishName(uniform))
            continue;

        const TextureDimension dimension = m_Api.GetTables().GetTextureDimensionForGLSampler(uniform.type);
        if (const ValueType* type = FindValueType(uniform.type))
            AddValue(uniform, *type);
        else if (uniform.type == GL_UNSIGNED_INT_ATOMIC_COUNTER)
            AddCounter(uniform);
        else if (dimension != kTexDimUnknown)
            AddSampler(i, uniform, dimension);
        else if (const int32_t bits = GetImageBits(uniform.type); bits != -1)
            AddImage(uniform, bits);
    }
}

void Reflection::Locate(GLuint index, Uniform& uniform) const
{
    uniform.location = m_Api.glGetUniformLocation(m_Program, uniform.name.c_str());
    uniform.block = kNowhere;
    if (uniform.location != kNowhere || !GetGLCaps().hasUniformBuffers)
        return;
    uniform.location = GetUniformProperty(m_Api, m_Program, index, GL_UNIFORM_OFFSET);
    uniform.block = GetUniformProperty(m_Api, m_Program, index, GL_UNIFORM_BLOCK_INDEX);
    if (uniform.block != kNowhere)
        uniform.block = m_BlockPlaces[uniform.block];
    else if (HasAtomicCounters())
        uniform.block = GetProgramResource(m_Api, m_Program, GL_UNIFORM, index, GL_ATOMIC_COUNTER_BUFFER_INDEX);
}

static Parameters::StructParameter& FindOrAddStruct(dynamic_array<Parameters::StructParameter>& structs,
                                                    FastPropertyName name)
{
    for (Parameters::StructParameter& known : structs)
        if (known.name == name)
            return known;
    Parameters::StructParameter& added = structs.emplace_back();
    added.name = name;
    added.index = added.structSize = kNowhere;
    added.arraySize = 1;
    return added;
}

/// Stores members of structs, which hold the values of instances, with their struct. Returns false if there is nothing
/// to add.
bool Reflection::EnterStruct(Uniform& uniform)
{
    core::string structName, memberName, error;
    int32_t element = 0;
    if (!ParseStructMemberName(uniform.name.c_str(), structName, memberName, element, error))
        return true;
    const char* const name = uniform.name.c_str();
    if (!IsGPUInstancingEnabled())
    {
        LogWarning("GLSL: ignoring struct parameter '%s'.", name);
        return false;
    }
    if (uniform.block == kNowhere)
    {
        LogError("GLSL: struct parameter '%s' resides outside of a uniform block.", name);
        return false;
    }
    if (!error.empty())
    {
        LogError("GLSL: %s. Ignoring.", error.c_str());
        return false;
    }

    auto& structs = m_Parameters.m_ConstantBuffers[uniform.block].structs;
    const FastPropertyName id(structName.c_str());
    if (element > 0)
    {
        Parameters::StructParameter& parameter = FindOrAddStruct(structs, id);
        parameter.arraySize = std::max(parameter.arraySize, element + 1);
        return false;
    }

    // The place of the next element tells how large the structs are.
    const core::string next = structName + "[1]." + memberName;
    const char* const nextName = next.c_str();
    GLuint nextIndex = GL_INVALID_INDEX;
    m_Api.glGetUniformIndices(m_Program, 1, &nextName, &nextIndex);
    if (nextIndex == GL_INVALID_INDEX)
    {
        LogError("GLSL: Cannot determine the struct size for '%s'.", name);
        return false;
    }
    Parameters::StructParameter& parameter = FindOrAddStruct(structs, id);
    if (parameter.structSize == kNowhere)
        parameter.structSize = GetUniformProperty(m_Api, m_Program, nextIndex, GL_UNIFORM_OFFSET) - uniform.location;
    if (parameter.index == kNowhere)
        parameter.index = uniform.location;
    if (uniform.location < parameter.index)
    {
        for (Parameters::StructMember& member : parameter.members)
            member.index += parameter.index - uniform.location;
        parameter.index = uniform.location;
    }
    uniform.location -= parameter.index;
    uniform.structIndex = int32_t(&parameter - structs.data());
    uniform.name = memberName;
    return true;
}

bool Reflection::RestoreMatrix(Uniform& uniform)
{
    if (!uniform.name.starts_with(kMatrixPrefix))
        return true;
    if (uniform.type != GL_FLOAT_VEC4)
    {
        LogError("GLSL: Invalid type in hlslcc vectorized matrix");
        return false;
    }
    constexpr size_t kPrefixSize = kMatrixPrefix.size() + 3; // with the digits
    const uint32_t first = uniform.name.size() < kPrefixSize ? 0 : uniform.name[kPrefixSize - 3] - '2';
    const uint32_t second = uniform.name.size() < kPrefixSize ? 3 : uniform.name[kPrefixSize - 1] - '2';
    if (first > 2 || second > 2)
    {
        LogError("GLSL: Invalid matrix dimensions in shader!");
        return false;
    }
    uniform.type = kVectorizedMatrixTypes[second][first];
    uniform.size /= second + 2;
    uniform.matrixFlags = Parameters::kValueIsMatrix | Parameters::kValueIsVectorArray;
    uniform.name.erase(0, kPrefixSize);
    if (uniform.size == 1 && uniform.name.ends_with(kFirstElement))
        uniform.name.resize(uniform.name.size() - kFirstElement.size());
    return true;
}

bool Reflection::FinishName(Uniform& uniform)
{
    bool endsInIndex = false;
    if (IsArrayUniformName(uniform.name, uniform.size, &endsInIndex))
    {
        if (!endsInIndex)
        {
            LogError("GLSL: unsupported array parameter '%s'", uniform.name.c_str());
            return false;
        }
        uniform.name.resize(uniform.name.size() - kFirstElement.size());
    }
    if (uniform.name.starts_with(kDepthSamplerPrefix))
        uniform.name.erase(0, kDepthSamplerPrefix.size());
    return true;
}

void Reflection::AddValue(const Uniform& uniform, const ValueType& type)
{
    const char* const name = uniform.name.c_str();
    if (type.rows == 1)
        m_Parameters.AddVectorParam(name, uniform.location, uniform.size, type.component, type.columns, uniform.block,
                                    uniform.structIndex, m_UsedProperties);
    else
        m_Parameters.AddMatrixParam(name, uniform.location, uniform.size, type.component, type.rows, type.columns,
                                    uniform.block, uniform.structIndex, uniform.matrixFlags, m_UsedProperties);
}

void Reflection::AddSampler(GLuint index, const Uniform& uniform, TextureDimension dimension)
{
    const GLint unit = m_HasOwnLocations ? uniform.location : GLint(m_Samplers.size());
    m_Api.glUniform1i(uniform.location, unit);
    m_Samplers.push_back(index);
    if (dimension != kTexDimBuffer)
    {
        m_Parameters.AddTextureParam(uniform.name.c_str(), unit, -1, IsMultisampled(uniform.type), dimension,
                                     m_UsedProperties);
        return;
    }
    const int32_t bits = uniform.type == GL_INT_SAMPLER_BUFFER            ? kSignedBufferBits
                         : uniform.type == GL_UNSIGNED_INT_SAMPLER_BUFFER ? kUnsignedBufferBits
                                                                          : 0;
    m_Parameters.AddBufferParam(uniform.name.c_str(), unit | kTextureBufferBits | bits, 1, m_UsedProperties);
}

void Reflection::AddImage(const Uniform& uniform, int32_t bits)
{
    GLint unit = 0;
    m_Api.glGetUniformiv(m_Program, uniform.location, &unit);
    m_Parameters.AddUAVParam(uniform.name.c_str(), unit | bits, unit, m_UsedProperties);
}

/// Adds the atomic counter in which a buffer that grows keeps its length.
void Reflection::AddCounter(const Uniform& uniform)
{
    if (!HasAtomicCounters() || uniform.block == kNowhere || !uniform.name.ends_with(kCounterSuffix))
        return;
    const GLint binding =
        GetProgramResource(m_Api, m_Program, GL_ATOMIC_COUNTER_BUFFER, uniform.block, GL_BUFFER_BINDING);
    m_Counters.push_back(
        {uniform.name.substr(0, uniform.name.size() - kCounterSuffix.size()), binding, uniform.location});
}

void Reflection::AddStorageBuffers()
{
    if (!HasAtomicCounters())
        return;
    struct Buffer
    {
        GLint binding;
        core::string name;
    };
    dynamic_array<Buffer> buffers(kMemTempAlloc);
    for (GLint i = 0; i < CountProgramResources(m_Api, m_Program, GL_SHADER_STORAGE_BLOCK); ++i)
    {
        char name[kLongestName] = "";
        m_Api.glGetProgramResourceName(m_Program, GL_SHADER_STORAGE_BLOCK, i, kLongestName, nullptr, name);
        buffers.push_back(
            {GetProgramResource(m_Api, m_Program, GL_SHADER_STORAGE_BLOCK, i, GL_BUFFER_BINDING), core::string(name)});
        StripVariablePrefix(buffers.back().name);
    }
    std::stable_sort(buffers.begin(), buffers.end(),
                     [](const Buffer& a, const Buffer& b) { return a.binding < b.binding; });
    for (const Buffer& buffer : buffers)
    {
        Counter* const counter = std::find_if(m_Counters.begin(), m_Counters.end(),
                                              [&](const Counter& known) { return known.buffer == buffer.name; });
        const bool hasCounter = counter != m_Counters.end();
        m_Parameters.AddBufferParam(buffer.name.c_str(), buffer.binding, 1, m_UsedProperties,
                                    hasCounter ? counter->binding : kNowhere, hasCounter ? counter->offset : kNowhere);
        if (hasCounter)
            m_Counters.erase(counter);
    }
    for (const Counter& counter : m_Counters)
        m_Parameters.AddBufferParam(counter.buffer.c_str(), kNowhere, 1, m_UsedProperties, counter.binding,
                                    counter.offset);
}

GLuint Reflection::FindOrigin(GLint block, GLint location) const
{
    for (const Origin& origin : m_Origins)
        if (origin.block == block && origin.location == location)
            return origin.uniform;
    return GL_INVALID_INDEX;
}

void Reflection::GetSources(GlslUniformSources& sources) const
{
    sources.values.clear();
    for (const Parameters::ValueParameter& value : m_Parameters.m_ValueParams.values)
        sources.values.push_back(FindOrigin(kNowhere, value.index));
    sources.samplers = m_Samplers;
    for (uint32_t i = 0; i < kShaderPerDrawMatrixCount; ++i)
    {
        const Parameters::PerDrawMatrixBinding& matrix = m_Parameters.m_PerDrawMatrices[i];
        sources.perDrawMatrices[i] =
            matrix.index == kNowhere ? GL_INVALID_INDEX : FindOrigin(matrix.constantBufferIndex, matrix.index);
    }
}

/// The uniform that has the same name in the new program.
GlslUniformLocations::Matrix ResolveUniformByIndex(GLApi& api, GLuint program, GLuint original, GLuint index)
{
    if (index == GL_INVALID_INDEX)
        return {};
    const core::string name = GetUniformName(api, original, index);
    const char* const text = name.c_str();
    if (const GLint location = api.glGetUniformLocation(program, text); location != kNowhere)
        return {location};
    GLuint found = GL_INVALID_INDEX;
    if (GetGLCaps().hasUniformBuffers)
        api.glGetUniformIndices(program, 1, &text, &found);
    if (found == GL_INVALID_INDEX)
        return {};

    GlslUniformLocations::Matrix place{GetUniformProperty(api, program, found, GL_UNIFORM_OFFSET)};
    if (const GLint block = GetUniformProperty(api, program, found, GL_UNIFORM_BLOCK_INDEX); block != kNowhere)
    {
        char blockName[kLongestName] = "";
        GLint size = 0;
        api.glGetActiveUniformBlockName(program, block, kLongestName, nullptr, blockName);
        api.glGetActiveUniformBlockiv(program, block, GL_UNIFORM_BLOCK_DATA_SIZE, &size);
        place.constantBuffer = GetNamedConstantBuffer(PropertyNameToID(blockName), RoundUp(uint32_t(size), 16));
    }
    return place;
}
} // namespace

void ReflectGlslProgram(GLApi& api, GLuint program, bool hasOwnLocations, GpuProgramParameters& parameters,
                        UsedPropertyList* usedProperties, GlslUniformSources* sources)
{
    Reflection reflection(api, program, hasOwnLocations, parameters, usedProperties);
    reflection.AddConstantBuffers();
    reflection.AddUniforms();
    reflection.AddStorageBuffers();
    parameters.MakeReady();
    parameters.UpdateBuiltinMasks();
    if (sources)
        reflection.GetSources(*sources);
}

void ResolveVariantUniformLocations(GLApi& api, GLuint program, bool hasOwnLocations, GLuint original,
                                    const GlslUniformSources& sources, GlslUniformLocations& locations)
{
    PlaceUniformBlocks(api, program, hasOwnLocations);
    locations.values.clear();
    for (const GLuint index : sources.values)
        locations.values.push_back(ResolveUniformByIndex(api, program, original, index).location);
    for (uint32_t i = 0; i < kShaderPerDrawMatrixCount; ++i)
        locations.perDrawMatrices[i] = ResolveUniformByIndex(api, program, original, sources.perDrawMatrices[i]);
    for (uint32_t unit = 0; unit < sources.samplers.size(); ++unit)
    {
        const GLint location = ResolveUniformByIndex(api, program, original, sources.samplers[unit]).location;
        api.glUniform1i(location, hasOwnLocations ? location : GLint(unit));
    }
}
