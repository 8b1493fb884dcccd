#include "Platform/OpenGL/Programs/GlslGpuProgramGLES.h"

#include "Platform/OpenGL/Device/ConstantBuffersGLES.h"
#include "Platform/OpenGL/GfxDeviceGLES.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/ParameterImage.h"
#include "Runtime/GfxDevice/ShaderSourceParsing.h"
#include "Runtime/Graphics/GPUInstancing.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Keywords/ShaderKeywordSet.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>

namespace
{
using Parameters = GpuProgramParameters;

/// Stands in the text for the length of the instances' arrays. Its first two places declare it.
constexpr core::string_ref kArraySizeToken = "QUARN_RUNTIME_INSTANCING_ARRAY_SIZE";
constexpr size_t kDeclarationCount = 2;
constexpr core::string_ref kClipDistancePrefix = "HLSLcc_ClipDistances_";

core::string_ref Trim(core::string_ref text)
{
    constexpr core::string_ref kBlanks = " \n\t";
    const size_t begin = text.find_first_not_of(kBlanks);
    return begin == core::string_ref::npos ? core::string_ref()
                                           : text.substr(begin, text.find_last_not_of(kBlanks) + 1 - begin);
}

/// Whether the lines at the top hold the switch.
bool DeclaresUniformLocations(core::string_ref text)
{
    while (!text.empty())
    {
        if (text.substr(0, kGlslUniformLocationSwitch.size()) == kGlslUniformLocationSwitch)
            return true;
        if (text[0] != '#' && text[0] != ' ' && text[0] != '\n')
            return false;
        const size_t end = text.find('\n');
        text = end == core::string_ref::npos ? core::string_ref() : text.substr(end + 1);
    }
    return false;
}

uint32_t FindClipDistances(const core::string& text)
{
    uint32_t mask = 0;
    for (size_t position = 0; (position = text.find(kClipDistancePrefix, position)) != core::string::npos;)
    {
        position += kClipDistancePrefix.size();
        mask |= uint32_t(atoi(text.c_str() + position));
    }
    return mask;
}

/// Converts as the processor does, without the undefined cases.
uint32_t ToInteger(float value)
{
    return value >= -2147483648.0F && value < 2147483648.0F ? uint32_t(int32_t(value)) : 0x80000000;
}

uint32_t ConvertWord(uint32_t word, bool isInteger, bool wantsInteger)
{
    if (isInteger == wantsInteger)
        return word;
    return wantsInteger ? ToInteger(std::bit_cast<float>(word)) : std::bit_cast<uint32_t>(float(int32_t(word)));
}

/// Hands each value of a list to `set`, as whole elements of the parameter's own kind.
template <class Set>
void ReadValues(ParameterImageReader& image, const Parameters::ValueList& list, const Set& set)
{
    dynamic_array<uint32_t> converted(kMemTempAlloc);
    image.ReadValues(
        list,
        [&](const Parameters::ValueParameter& parameter, const uint32_t* words, uint32_t count, bool areIntegers)
        {
            const bool wantsInteger = parameter.type != Parameters::kShaderParamFloat;
            if (areIntegers != wantsInteger)
            {
                const size_t size = count * GetWordsPerElement(parameter);
                converted.resize_uninitialized(size);
                std::transform(words, words + size, converted.begin(),
                               [=](uint32_t word) { return ConvertWord(word, areIntegers, wantsInteger); });
                words = converted.data();
            }
            set(parameter, words, count);
        });
}

/// Elements of an array, and columns of a matrix, begin 16 bytes apart; the last ends where its numbers end.
void WriteToConstantBuffer(ConstantBuffersGLES& buffers, int32_t buffer, const Parameters::ValueParameter& parameter,
                           const uint32_t* words, uint32_t elementCount)
{
    constexpr uint32_t kStride = 16;
    const bool isMatrix = (parameter.flags & Parameters::kValueIsMatrix) != 0;
    const uint32_t wordsPerElement = GetWordsPerElement(parameter);
    const uint32_t columns = isMatrix ? parameter.cols : 1;
    const uint32_t wordsPerColumn = isMatrix ? parameter.rows : parameter.cols;
    uint32_t offset = uint32_t(parameter.index);
    if (wordsPerColumn == 4) // no gaps
    {
        for (uint32_t i = 0; i < elementCount; ++i, offset += columns * kStride)
            buffers.SetConstantBufferData(buffer, offset, words + i * wordsPerElement, columns * kStride);
        return;
    }
    for (uint32_t i = 0; i < elementCount; ++i)
        for (uint32_t column = 0; column < columns; ++column, offset += kStride)
            buffers.SetConstantBufferData(buffer, offset, words + i * wordsPerElement + column * kVectorWords,
                                          wordsPerColumn * sizeof(uint32_t));
}

/// The cache keeps columns of four words, and scalars. OpenGL wants as many as the shader has, without gaps.
const uint32_t* PackColumns(const uint32_t* words, uint32_t wordsPerElement, uint32_t count, uint32_t columns,
                            uint32_t rows, dynamic_array<uint32_t>& packed)
{
    if (columns * rows == wordsPerElement)
        return words;
    packed.reserve(count * columns * rows);
    for (uint32_t i = 0; i < count; ++i, words += wordsPerElement)
        for (uint32_t column = 0; column < columns; ++column)
            for (uint32_t row = 0; row < rows; ++row)
                packed.push_back(words[column * kVectorWords + row]);
    return packed.data();
}

GfxPrimitiveType GetPrimitive(GLint geometryInput)
{
    switch (geometryInput)
    {
    case GL_POINTS:
        return kPrimitivePoints;
    case GL_LINES:
        return kPrimitiveLines;
    case GL_LINE_STRIP:
        return kPrimitiveLineStrip;
    case GL_TRIANGLES:
        return kPrimitiveTriangles;
    case GL_TRIANGLE_STRIP:
        return kPrimitiveTriangleStrip;
    default:
        return kPrimitiveInvalid;
    }
}
} // namespace

// --- Making it ---

GlslGpuProgramGLES::GlslGpuProgramGLES(GfxDeviceGLES& device, core::string_ref source, GpuProgramCreationRecord& record)
    : GpuProgram(kLinkedGLSL), m_Device(device), m_Api(device.GetApi()), m_Name(record.shaderName, kMemShader)
{
    m_Failed = true;
    if (source.empty())
        return;
    const bool isInstanced = record.keywords && record.instancingKeyword != GpuProgramCreationRecord::kNoKeyword &&
                             record.keywords->IsEnabled(record.instancingKeyword);
    if (!Create(source, isInstanced))
    {
        PrintfConsole("Note: Creation of internal variant of shader '%s' failed.\n", record.shaderName);
        return;
    }
    record.vertexInputs = m_VertexInputs;

    Variant& variant = m_Variants[0];
    m_Parameters = GpuProgramParameters::Create(record);
    BindVariant();
    ReflectGlslProgram(m_Api, variant.program, m_HasOwnLocations, *m_Parameters, &record.usedProperties,
                       isInstanced ? &m_Sources : nullptr);
    m_HasArraySizes = m_HasArraySizes && isInstanced;
    if (m_HasArraySizes && m_FirstArraySize == InstancingCapabilities::kShortestArray)
        DeclareVariableArrays();
    InitUniformCache();
    for (uint32_t i = 0; i < kShaderPerDrawMatrixCount; ++i)
    {
        const Parameters::PerDrawMatrixBinding& matrix = m_Parameters->m_PerDrawMatrices[i];
        variant.locations.perDrawMatrices[i].location = matrix.index;
        if (matrix.constantBufferIndex >= 0)
            variant.locations.perDrawMatrices[i].constantBuffer =
                GetNamedConstantBuffer(matrix.constantBuffer.index, matrix.constantBufferSize);
    }
    for (const Parameters::ConstantBufferParameter& buffer : m_Parameters->m_ConstantBuffers)
        if (buffer.bindIndex >= 0)
            device.GetConstantBuffers().CreateConstantBuffer(
                ConstantBuffersGLES::MakeKey(buffer.name.index, buffer.size), nullptr, buffer.size);

    if (m_Parameters->m_TextureParams.size() > GetGraphicsCaps().m_MaxTextureUnits)
        PrintfConsole("Warning: Shader '%s' exceeds the number of available texture image units, marking as "
                      "unsupported.\n",
                      record.shaderName);
    else
        m_Failed = false;
}

GlslGpuProgramGLES::~GlslGpuProgramGLES()
{
    for (Variant& variant : m_Variants)
        m_Api.DeleteProgram(variant.program);
}

bool GlslGpuProgramGLES::Create(core::string_ref source, bool isInstanced)
{
    SplitStages(source);
    for (const core::string& text : m_Stages.texts)
        m_HasOwnLocations |= GetGraphicsCaps().m_HasExplicitUniformLocations && DeclaresUniformLocations(text);
    if (GetGLCaps().hasClipDistances)
        m_ClipDistances = FindClipDistances(m_Stages[kGLStageVertex]);
    FindArraySizes();

    GlslProgramInfo info;
    if (!LinkFirst(isInstanced, info))
        return false;
    Variant& variant = m_Variants.emplace_back();
    variant.program = info.program;
    m_VertexInputs = info.vertexInputs;
    m_PatchVertices = uint32_t(info.patchVertices);
    m_HasStage[kShaderVertex] = !m_Stages[kGLStageVertex].empty();
    m_HasStage[kShaderFragment] = !m_Stages[kGLStageFragment].empty();
    m_HasStage[kShaderGeometry] = !m_Stages[kGLStageGeometry].empty();
    m_HasStage[kShaderHull] = !m_Stages[kGLStageHull].empty();
    m_HasStage[kShaderDomain] = !m_Stages[kGLStageDomain].empty();
    if (!m_HasStage[kShaderGeometry])
        return true;
    m_GeometryInput = GetPrimitive(info.geometryInput);
    if (m_GeometryInput == kPrimitiveInvalid)
        LogError("GLSL shader program has a geometry shader with unsupported primitive input type");
    return m_GeometryInput != kPrimitiveInvalid;
}

void GlslGpuProgramGLES::SplitStages(core::string_ref source)
{
    constexpr struct
    {
        const char* keyword;
        GLShaderStage stage;
    } kStages[] = {{"VERTEX", kGLStageVertex},
                   {"FRAGMENT", kGLStageFragment},
                   {"GEOMETRY", kGLStageGeometry},
                   {"HULL", kGLStageHull},
                   {"DOMAIN", kGLStageDomain}};
    constexpr size_t kShortestStage = 3; // less is an empty line
    core::string common(source, kMemTempAlloc);
    for (const auto& [keyword, stage] : kStages)
    {
        core::string rest(kMemTempAlloc);
        ExtractIfdefBlocks(m_Stages[stage], keyword, common, &rest);
        common = rest;
    }
    for (core::string& text : m_Stages.texts)
        text = text.size() < kShortestStage ? core::string() : core::string(Trim(common + text));
}

void GlslGpuProgramGLES::FindArraySizes()
{
    for (uint32_t stage = 0; stage < kGLStageCompute; ++stage)
    {
        size_t count = 0;
        for (size_t position = 0;
             (position = m_Stages.texts[stage].find(kArraySizeToken, position)) != core::string::npos;
             position += kArraySizeToken.size())
        {
            m_HasArraySizes = true;
            if (++count > kDeclarationCount)
                m_ArraySizes[stage].push_back(position);
        }
    }
}

GlslStages GlslGpuProgramGLES::GetStagesForArraySize(uint32_t size) const
{
    GlslStages stages = m_Stages;
    const core::string number = core::Format("%-*u", int(kArraySizeToken.size()), size);
    for (uint32_t stage = 0; stage < kGLStageCompute; ++stage)
        for (const size_t position : m_ArraySizes[stage])
            stages.texts[stage].replace(position, number.size(), number);
    return stages;
}

/// Arrays of variable length get the shortest that draws ask for: most need no other program then.
bool GlslGpuProgramGLES::LinkFirst(bool isInstanced, GlslProgramInfo& info)
{
    m_FirstArraySize = GetGLCaps().defaultFlexibleArrayBatchSize;
    if (m_HasArraySizes && isInstanced && m_FirstArraySize == InstancingCapabilities::kVariableArraySize)
    {
        m_FirstArraySize = InstancingCapabilities::kShortestArray;
        const GlslCompileResult result =
            CompileGlslProgram(m_Api, nullptr, GetStagesForArraySize(m_FirstArraySize), false, info);
        if (result != kGlslLinkFailed)
            return result == kGlslCompiled;
        // The arrays may have been too large for the device.
        m_FirstArraySize = InstancingCapabilities::kVariableArraySize;
    }
    return Compile(GetStagesForArraySize(m_FirstArraySize), info);
}

bool GlslGpuProgramGLES::Compile(const GlslStages& stages, GlslProgramInfo& info)
{
    GlslCompileResult result = CompileGlslProgram(m_Api, m_Name.c_str(), stages, false, info);
    if (result == kGlslLinkFailed && !GetGLCaps().hasHighPrecisionFragment)
        result = CompileGlslProgram(m_Api, m_Name.c_str(), stages, true, info);
    return result == kGlslCompiled;
}

/// Marks the arrays whose length may vary: the layout of the instances knows them by that mark.
void GlslGpuProgramGLES::DeclareVariableArrays()
{
    for (Parameters::ConstantBufferParameter& buffer : m_Parameters->m_ConstantBuffers)
        for (Parameters::StructParameter& array : buffer.structs)
            if (array.arraySize == int32_t(m_FirstArraySize))
                array.arraySize = InstancingCapabilities::kVariableArraySize;
}

void GlslGpuProgramGLES::InitUniformCache()
{
    uint32_t size = 0;
    for (const Parameters::ValueParameter& parameter : m_Parameters->m_ValueParams.values)
    {
        m_Cache.push_back({.stamp = 0, .offset = size});
        m_Variants[0].locations.values.push_back(parameter.index);
        size += GetWordsPerElement(parameter) * parameter.GetElementCount();
    }
    m_Values.resize(size, 0);
}

void GlslGpuProgramGLES::SetName(const char* name)
{
    m_Name = name;
    for (const Variant& variant : m_Variants)
        LabelVariant(variant);
}

void GlslGpuProgramGLES::LabelVariant(const Variant& variant)
{
    if (GetGLCaps().hasObjectLabels)
        m_Api.SetObjectLabel(kGLObjectProgram, variant.program, m_Name.c_str());
}

// --- Variants ---

void GlslGpuProgramGLES::BindVariant()
{
    m_Device.UseProgramGLES(m_Variants[m_Current].program, m_HasStage[kShaderHull] || m_HasStage[kShaderDomain],
                            m_PatchVertices, m_ClipDistances);
}

void GlslGpuProgramGLES::SelectInstancedVariant(uint32_t arraySize)
{
    if (m_Variants.empty())
        return;
    FindVariant(arraySize);
    if (m_Api.GetCurrentProgram() != m_Variants[m_Current].program)
        BindVariant();
}

/// Links it when it is new. Should that fail, the one before stays.
void GlslGpuProgramGLES::FindVariant(uint32_t key)
{
    if (key == m_FirstArraySize)
        key = 0;
    if (m_Variants[m_Current].key == key || !m_HasArraySizes)
        return;
    Variant* place = std::lower_bound(m_Variants.begin(), m_Variants.end(), key,
                                      [](const Variant& variant, uint32_t k) { return variant.key < k; });
    if (place == m_Variants.end() || place->key != key)
    {
        GlslProgramInfo info;
        if (!Compile(GetStagesForArraySize(key), info))
            return;
        place = m_Variants.insert(place, Variant());
        place->key = key;
        place->program = info.program;
        m_Current = uint32_t(place - m_Variants.begin());
        BindVariant();
        ResolveVariantUniformLocations(m_Api, place->program, m_HasOwnLocations, m_Variants[0].program, m_Sources,
                                       place->locations);
        LabelVariant(*place);
    }
    m_Current = uint32_t(place - m_Variants.begin());
}

// --- Values ---

void GlslGpuProgramGLES::ApplyGpuProgram(const uint8_t* data, bool bindsBuffers)
{
    ParameterImageReader image{data};
    ReadValues(image, m_Parameters->m_ValueParams,
               [this](const Parameters::ValueParameter& parameter, const uint32_t* words, uint32_t count)
               {
                   SetLooseValue(uint32_t(&parameter - m_Parameters->m_ValueParams.values.data()), words,
                                 count * GetWordsPerElement(parameter));
               });

    ConstantBuffersGLES& buffers = m_Device.GetConstantBuffers();
    for (const Parameters::ConstantBufferParameter& parameter : m_Parameters->m_ConstantBuffers)
    {
        const int32_t buffer =
            buffers.GetConstantBufferIndex(ConstantBuffersGLES::MakeKey(parameter.name.index, parameter.size));
        if (bindsBuffers)
            buffers.SetConstantBufferBinding(buffer, parameter.bindIndex, false);
        ReadValues(image, parameter.values,
                   [&](const Parameters::ValueParameter& value, const uint32_t* words, uint32_t count)
                   { WriteToConstantBuffer(buffers, buffer, value, words, count); });
    }

    if (const uint32_t count = image.Read<uint32_t>())
        m_Device.SetTextures(kShaderVertex, int32_t(count), image.ReadArray<GfxTextureParam>(count));
    for (uint32_t index; (index = image.Read<uint32_t>()) != Parameters::kBufferListEnd;)
    {
        const Parameters::BufferParameter& parameter = m_Parameters->m_BufferParams[index];
        bool isMissing = bindsBuffers;
        for (uint32_t count = image.Read<uint32_t>(); count > 0; --count)
            if (const GfxBufferID buffer = image.Read<GfxBufferID>(); buffer != GfxBufferID())
            {
                m_Device.BindComputeBuffer(buffer, parameter.index, BufferAccessGLES::ReadByDraws,
                                           {parameter.deviceWords[0], parameter.deviceWords[1]});
                isMissing = false;
            }
        if (isMissing)
            m_Device.BindEmptyBuffer(parameter.index);
    }
    const uint32_t samplerCount = image.Read<uint32_t>(); // textures are read as they say themselves
    image.place += samplerCount * sizeof(uint64_t);
    for (uint32_t count = image.Read<uint32_t>(); count > 0; --count)
    {
        const Parameters::ConstantBufferParameter& parameter = m_Parameters->m_ConstantBuffers[image.Read<uint32_t>()];
        const auto binding = image.Read<ConstantBufferBinding>();
        if (binding.buffer == GfxBufferID())
            continue;
        m_Device.SetUniformBufferRangeById(uint32_t(parameter.bindIndex), binding.buffer, binding.offset, binding.size);
        buffers.MarkConstantBufferOverridden(ConstantBuffersGLES::MakeKey(parameter.name.index, parameter.size));
    }
}

void GlslGpuProgramGLES::SetLooseValue(uint32_t index, const void* data, size_t wordCount)
{
    CachedValue& cached = m_Cache[index];
    uint32_t* const value = m_Values.data() + cached.offset;
    const size_t size = wordCount * sizeof(uint32_t);
    if (cached.stamp != 0 && memcmp(value, data, size) == 0)
        return;
    memcpy(value, data, size);
    cached.stamp = m_Stamp;
}

void GlslGpuProgramGLES::SetPerDrawMatrix(BuiltinPerDrawMatrix matrix, const Matrix4x4f& value)
{
    const GlslUniformLocations& locations = m_Variants[m_Current].locations;
    const GlslUniformLocations::Matrix& place = locations.perDrawMatrices[matrix];
    if (place.location < 0)
        return;
    if (place.constantBuffer)
    {
        ConstantBuffersGLES& buffers = m_Device.GetConstantBuffers();
        const int32_t buffer = buffers.GetConstantBufferIndex(uint64_t(uintptr_t(place.constantBuffer)));
        buffers.SetConstantBufferData(buffer, uint32_t(place.location), &value, sizeof(value));
        return;
    }
    if (matrix == kShaderPerDrawObjectToWorld || matrix == kShaderPerDrawWorldToObject) // not worth remembering
    {
        if (m_Parameters->m_PerDrawMatrices[matrix].isVectorArray)
            m_Api.glUniform4fv(place.location, 4, value.m_Data);
        else
            m_Api.glUniformMatrix4fv(place.location, 1, GL_FALSE, value.m_Data);
        return;
    }
    const GLint* const found = std::find(locations.values.begin(), locations.values.end(), place.location);
    if (found == locations.values.end())
        LogError("GlslGpuProgramGLES::UpdateBuiltinMatrixUniform: invalid parameter location.\n");
    else
        SetLooseValue(uint32_t(found - locations.values.begin()), &value, kMatrixWords);
}

void GlslGpuProgramGLES::FlushUniforms()
{
    Variant& variant = m_Variants[m_Current];
    if (variant.flushStamp > m_Stamp)
        return;
    for (uint32_t i = 0; i < variant.locations.values.size(); ++i)
        if (m_Cache[i].stamp >= variant.flushStamp)
            SendValue(variant.locations.values[i], m_Parameters->m_ValueParams.values[i],
                      m_Values.data() + m_Cache[i].offset);
    variant.flushStamp = ++m_Stamp;
}

void GlslGpuProgramGLES::SendValue(GLint location, const Parameters::ValueParameter& parameter, const uint32_t* words)
{
    const bool isMatrix = (parameter.flags & Parameters::kValueIsMatrix) != 0;
    const bool isVectorArray = (parameter.flags & Parameters::kValueIsVectorArray) != 0;
    const uint32_t columns = isMatrix ? parameter.cols : 1;
    const uint32_t rows = isVectorArray ? kVectorWords : isMatrix ? parameter.rows : parameter.cols;
    const GLsizei count = GLsizei(parameter.GetElementCount());
    dynamic_array<uint32_t> packed(kMemTempAlloc);
    words = PackColumns(words, GetWordsPerElement(parameter), uint32_t(count), columns, rows, packed);

    const auto* floats = reinterpret_cast<const GLfloat*>(words);
    if (isVectorArray)
        return m_Api.glUniform4fv(location, count * GLsizei(columns), floats);
    if (isMatrix)
    {
        if (rows == 4 && columns == 4)
            m_Api.glUniformMatrix4fv(location, count, GL_FALSE, floats);
        else if (rows == 3 && columns == 3)
            m_Api.glUniformMatrix3fv(location, count, GL_FALSE, floats);
        return; // the cross-compiler makes no others
    }
    const auto send = [&](auto sendFloats, auto sendIntegers, auto sendNaturals)
    {
        if (parameter.type == Parameters::kShaderParamFloat)
            sendFloats(location, count, floats);
        else if (parameter.type == Parameters::kShaderParamUInt)
            sendNaturals(location, count, words);
        else
            sendIntegers(location, count, reinterpret_cast<const GLint*>(words));
    };
    switch (rows)
    {
    case 1:
        return send(m_Api.glUniform1fv, m_Api.glUniform1iv, m_Api.glUniform1uiv);
    case 2:
        return send(m_Api.glUniform2fv, m_Api.glUniform2iv, m_Api.glUniform2uiv);
    case 3:
        return send(m_Api.glUniform3fv, m_Api.glUniform3iv, m_Api.glUniform3uiv);
    case 4:
        return send(m_Api.glUniform4fv, m_Api.glUniform4iv, m_Api.glUniform4uiv);
    }
}
