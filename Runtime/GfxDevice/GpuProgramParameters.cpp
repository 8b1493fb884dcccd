/*
 * Records which values, textures, buffers and samplers a program asks for, and packs what property
 * sheets hold for them into a flat byte image for the device. The Add methods fill the lists;
 * MakeReady then sorts the values and works out the most bytes that an image can take, on which
 * the writers rely, as they don't check for room. An image holds a block of loose values, a block
 * for each constant buffer, then textures, buffers, samplers and overrides. Values are named by
 * their position in the sorted lists, so an addition after MakeReady calls for another MakeReady.
 */
#include "Runtime/GfxDevice/GpuProgramParameters.h"

#include "Runtime/GfxDevice/BuiltinShaderParamNames.h"
#include "Runtime/GfxDevice/GfxDrawTypes.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <tuple>
#include <utility>

namespace
{
FastPropertyName s_PerMaterial("QuarnPerMaterial");
FastPropertyName s_InstanceData("quarn_WELDInstanceData"); // bound by those who draw instances
} // namespace

GpuProgram::~GpuProgram()
{
    DeleteWithLabel(m_Parameters, kMemShader);
}

void GpuProgram::SetParameters(GpuProgramParameters* parameters)
{
    // Handing in the parameters that the program already has must change nothing, or they would be
    // freed while still in use.
    if (parameters != m_Parameters)
        DeleteWithLabel(std::exchange(m_Parameters, parameters), kMemShader);
}

// The record and the caller get the same pointer. The label matters: the program that takes the
// parameters over frees them under kMemShader.
GpuProgramParameters* GpuProgramParameters::Create(GpuProgramCreationRecord& record)
{
    return record.deviceParameters = NewWithLabel<GpuProgramParameters>(kMemShader);
}

// Keeps the names sorted and without duplicates. If B comes to A and C, the search ends at C and B
// goes in before it; a second B is found and dropped. One lock covers search and insertion, as the
// place would be stale if another thread inserted in between.
void UsedPropertyList::Add(FastPropertyName name)
{
    // Names with kind bits are left out, except kNone, which is let through whatever its bits are.
    if (name.index != FastPropertyName::kNone && (name.index & FastPropertyName::kKindMask) != 0)
        return;
    ReadWriteSpinLock::AutoWriteLock lock(m_Lock);
    FastPropertyName* place = std::lower_bound(m_Names.begin(), m_Names.end(), name);
    if (place == m_Names.end() || *place != name)
        m_Names.insert(place, name);
}

void UsedPropertyList::Merge(const UsedPropertyList& other)
{
    // Add locks this list for each name, but `other` is read without its lock, so no thread may
    // add to it meanwhile.
    for (const FastPropertyName name : other.m_Names)
        Add(name);
}

// --- Adding ---

void GpuProgramParameters::AddValue(const ValueParameter& value, int32_t cbIndex, int32_t structIndex,
                                    UsedPropertyList* usedProperties)
{
    // A negative cbIndex means a loose value, and only goes with a structIndex of -1, since the
    // struct case uses cbIndex as it is. Members of a struct are stored without array size and
    // flags.
    if (structIndex != -1)
        m_ConstantBuffers[cbIndex].structs[structIndex].members.push_back(
            {value.name, value.index, value.type, value.rows, value.cols});
    else
        (cbIndex < 0 ? m_ValueParams : m_ConstantBuffers[cbIndex].values).values.push_back(value);
    if (usedProperties)
        usedProperties->Add(value.name);
}

void GpuProgramParameters::AddVectorParam(const char* name, int32_t index, int32_t arraySize, uint32_t type,
                                          uint8_t dimension, int32_t cbIndex, int32_t structIndex,
                                          UsedPropertyList* usedProperties)
{
    // A vector is a value of one row, so its dimension becomes the columns. With a dimension of 1
    // it counts as a scalar in ValueList::Sort.
    AddValue({FastPropertyName(name), index, arraySize, type, 1, dimension, 0}, cbIndex, structIndex, usedProperties);
}

void GpuProgramParameters::AddMatrixParam(const char* name, int32_t index, int32_t arraySize, uint32_t type,
                                          uint8_t rows, uint8_t cols, int32_t cbIndex, int32_t structIndex,
                                          uint8_t flags, UsedPropertyList* usedProperties)
{
    uint32_t perDraw;
    // A per-draw matrix outside of structs also gets a binding under its own number. If the same
    // matrix is added twice, the later place wins.
    if (structIndex == -1 && BuiltinShaderParamNames::FindPerDrawMatrix(name, &perDraw))
    {
        PerDrawMatrixBinding& binding = m_PerDrawMatrices[perDraw];
        binding.index = index;
        binding.rows = rows;
        binding.cols = cols;
        binding.isVectorArray = (flags & kValueIsVectorArray) != 0;
        if (cbIndex >= 0)
        {
            binding.constantBuffer = m_ConstantBuffers[cbIndex].name;
            binding.constantBufferSize = m_ConstantBuffers[cbIndex].size;
            binding.constantBufferIndex = cbIndex;
        }
        // These two don't become values, so PrepareValues sends nothing for them, and neither
        // m_BuiltinMatrixMask nor `usedProperties` learns of them here. The other per-draw
        // matrices have a binding and go on to AddValue as well.
        if (perDraw == kShaderPerDrawObjectToWorld || perDraw == kShaderPerDrawWorldToObject)
            return; // these matrices are new in every draw
    }
    AddValue({FastPropertyName(name), index, arraySize, type, rows, cols, flags}, cbIndex, structIndex, usedProperties);
}

void GpuProgramParameters::AddTextureParam(const char* name, int32_t index, int32_t samplerIndex, bool multiSampled,
                                           TextureDimension dimension, UsedPropertyList* usedProperties)
{
    const FastPropertyName id(name);
    m_TextureParams.push_back({id, index, samplerIndex, multiSampled, dimension});
    if (usedProperties)
        usedProperties->Add(id);
}

void GpuProgramParameters::AddUAVParam(const char* name, int32_t index, int32_t originalIndex,
                                       UsedPropertyList* usedProperties)
{
    const FastPropertyName id(name);
    m_UAVParams.push_back({id, index, originalIndex});
    if (usedProperties)
        usedProperties->Add(id);
}

void GpuProgramParameters::AddBufferParam(const char* name, int32_t index, int32_t arraySize,
                                          UsedPropertyList* usedProperties, int32_t deviceWord1, int32_t deviceWord2)
{
    const FastPropertyName id(name);
    m_BufferParams.push_back({id, index, arraySize, {deviceWord1, deviceWord2}});
    if (usedProperties)
        usedProperties->Add(id);
}

// --- Finishing ---

void GpuProgramParameters::ValueList::Sort()
{
    const auto isMatrix = [](const ValueParameter& value) { return (value.flags & kValueIsMatrix) != 0; };
    // Scalars come first, then vectors, then matrices; the image writers walk these runs by the
    // two counts. Values with equal keys stay in the order in which they were added.
    std::stable_sort(values.begin(), values.end(),
                     [&](const ValueParameter& a, const ValueParameter& b)
                     { return std::tuple(a.rows, a.cols, isMatrix(a)) < std::tuple(b.rows, b.cols, isMatrix(b)); });
    // The first value with more than one column ends the scalars, and the first with the matrix
    // flag ends the vectors. A flagged 4x4 matrix, a float and a float2 end up as float, float2,
    // matrix, and both counts are 1.
    const ValueParameter* const vectors =
        std::find_if(values.begin(), values.end(), [](const ValueParameter& value) { return value.cols != 1; });
    scalarCount = uint32_t(vectors - values.begin());
    vectorCount = uint32_t(std::find_if(vectors, static_cast<const ValueParameter*>(values.end()), isMatrix) - vectors);
}

uint32_t GpuProgramParameters::ValueList::GetImageSize() const
{
    // The most that AppendValues can write for this list. Even an empty list has its end marker.
    uint32_t size = sizeof(kValueBlockEnd);
    for (uint32_t i = 0; i < values.size(); ++i)
    {
        // Each entry begins with a header of 4 bytes. A single scalar reserves 2 * (4 + 4) = 16
        // bytes, an array of three vectors 4 + 16 * 3 = 52, and one matrix 4 + 64 = 68. The
        // declared columns don't matter, because whole Vector4f and Matrix4x4f elements are sent.
        const uint32_t elements = values[i].GetElementCount();
        if (i < scalarCount) // may be there as a number of either kind
            size += 2 * (4 + 4 * elements);
        else
            size += 4 + (i < scalarCount + vectorCount ? 16 : 64) * elements;
    }
    return size;
}

// Call it after the last Add method and before the first image. The sum is the worst case: it has
// room for the values of each ordinary constant buffer and for an override of the same buffer,
// although an image of PrepareValues holds just one of the two.
void GpuProgramParameters::MakeReady()
{
    m_ValueParams.Sort();
    m_ImageSize = m_ValueParams.GetImageSize();
    for (ConstantBufferParameter& buffer : m_ConstantBuffers)
    {
        buffer.values.Sort();
        m_ImageSize += buffer.kind == kConstantBufferOrdinary ? buffer.values.GetImageSize() : sizeof(kValueBlockEnd);
    }
    // The overrides: a count, then 16 bytes for each constant buffer. Textures follow the same
    // pattern, so two of them add 4 + 32 = 36 bytes.
    m_ImageSize += 4 + 16 * uint32_t(m_ConstantBuffers.size());
    m_ImageSize += 4 + 16 * uint32_t(m_TextureParams.size());
    m_ImageSize += sizeof(kBufferListEnd);
    // An entry is the buffer's position, the number of IDs and the IDs, 4 bytes each.
    for (const BufferParameter& buffer : m_BufferParams)
        m_ImageSize += 8 + 4 * buffer.GetElementCount();
    m_ImageSize += 4 + 8 * uint32_t(m_SamplerParams.size());
}

void GpuProgramParameters::UpdateBuiltinMasks()
{
    // The masks are built anew from the lists, so a second call leaves no bits of names that are
    // gone.
    m_BuiltinTexEnvMask = m_BuiltinMatrixMask = 0;
    std::fill(std::begin(m_BuiltinVectorMask), std::end(m_BuiltinVectorMask), 0);
    for (const TextureParameter& texture : m_TextureParams)
        if (texture.name.IsBuiltinTexEnv())
            m_BuiltinTexEnvMask |= 1U << texture.name.GetBuiltinIndex();

    const auto addValues = [this](const ValueList& list)
    {
        for (const ValueParameter& value : list.values)
        {
            // The index is used only once the name has proved to be builtin. Vectors spread over
            // several words: index 37 sets bit 5 of word 1. Matrices and textures have one word
            // each, so their indices must stay below 32.
            const uint32_t index = value.name.GetBuiltinIndex();
            if (value.name.IsBuiltinVector())
                m_BuiltinVectorMask[index / 32] |= 1U << (index % 32);
            else if (value.name.IsBuiltinMatrix())
                m_BuiltinMatrixMask |= 1U << index;
        }
    };
    addValues(m_ValueParams);
    for (const ConstantBufferParameter& buffer : m_ConstantBuffers)
        addValues(buffer.values);
}

// --- Images ---

namespace
{
using Parameters = GpuProgramParameters;

/// Writes where there is room for as much as the parameters ask for: see GetImageSize.
struct ImageWriter
{
    uint8_t* end;
};

template <class T>
void Append(ImageWriter& image, const T& value)
{
    memcpy(image.end, &value, sizeof(T));
    image.end += sizeof(T);
}

/// Fills up with zeros. Inlined, so that a single element is copied without a call.
[[gnu::always_inline]] inline void AppendElements(ImageWriter& image, uint32_t position, uint32_t flags,
                                                  uint32_t elementSize, const PropertyValueRef& value, uint32_t count)
{
    // The count sits in the upper 16 bits: position 3 with 4 elements and no flags gives
    // 0x00040003. Both numbers must therefore fit into their half.
    Append(image, position | flags | count << 16);
    const size_t size = size_t(count) * elementSize;
    if (count == 1)
    {
        // A single element is copied without a look at value.count, so value.data must point to a
        // whole element even when nothing was found.
        memcpy(image.end, value.data, elementSize);
    }
    else
    {
        // If the shader declares 4 vectors and 3 are given, 48 bytes are copied and 16 bytes of
        // zeros follow. Without them the image would carry uninitialized memory.
        const size_t given = size_t(std::min(count, value.count)) * elementSize;
        memcpy(image.end, value.data, given);
        memset(image.end + given, 0, size - given);
    }
    image.end += size;
}

void AppendValues(ImageWriter& image, const Parameters::ValueList& list, const PropertyValueSources& sources)
{
    // A scalar is sent as the sheets have it, as a float or an integer, or both. Without any it is 0, of the shader's
    // own type.
    for (const bool asInteger : {false, true})
    {
        for (uint32_t i = 0; i < list.scalarCount; ++i)
        {
            const Parameters::ValueParameter& scalar = list.values[i];
            // A scalar that is set as both kinds goes out twice, as a float in the first pass and
            // as an integer in the second, which is why GetImageSize doubles its room. One that is
            // set nowhere goes out once, in the pass of its declared type.
            const PropertyValueRef real = sources.Find(scalar.name, kShaderPropFloat);
            const PropertyValueRef integer = sources.Find(scalar.name, kShaderPropInt);
            const bool isNowhere =
                real.source == PropertyValueRef::kNotFound && integer.source == PropertyValueRef::kNotFound;
            const PropertyValueRef& value = asInteger ? integer : real;
            const bool isWanted = isNowhere ? (scalar.type == Parameters::kShaderParamInt) == asInteger
                                            : value.source != PropertyValueRef::kNotFound;
            // Builtin values are left out of the integer pass.
            if (isWanted && !(asInteger && value.source == PropertyValueRef::kBuiltin))
                AppendElements(image, i, asInteger ? Parameters::kIntegerBit : 0, 4, value, scalar.GetElementCount());
        }
    }
    uint32_t i = list.scalarCount;
    for (; i < list.scalarCount + list.vectorCount; ++i)
        AppendElements(image, i, 0, sizeof(Vector4f), sources.Find(list.values[i].name, kShaderPropVector),
                       list.values[i].GetElementCount());
    for (; i < list.values.size(); ++i)
        AppendElements(image, i, 0, sizeof(Matrix4x4f), sources.Find(list.values[i].name, kShaderPropMatrix),
                       list.values[i].GetElementCount());
    Append(image, Parameters::kValueBlockEnd);
}

/// Appends only the values that the sheet has.
void AppendValuesFromSheet(ImageWriter& image, const Parameters::ValueList& list, const ShaderPropertySheet& sheet)
{
    const auto append = [&](uint32_t begin, uint32_t end, ShaderPropertyType type, uint32_t flags, uint32_t elementSize)
    {
        for (uint32_t i = begin; i < end; ++i)
        {
            PropertyValueRef value;
            // Nothing is filled up here: the count is cut to what the sheet has. If it holds 2 of
            // 5 declared vectors, the entry says 2 and ends after 32 bytes of data.
            if ((value.data = sheet.Find(list.values[i].name, type, value.count)))
                AppendElements(image, i, flags, elementSize, value,
                               std::min(list.values[i].GetElementCount(), value.count));
        }
    };
    const uint32_t vectorsEnd = list.scalarCount + list.vectorCount;
    append(0, list.scalarCount, kShaderPropFloat, 0, 4);
    append(0, list.scalarCount, kShaderPropInt, Parameters::kIntegerBit, 4);
    append(list.scalarCount, vectorsEnd, kShaderPropVector, 0, sizeof(Vector4f));
    append(vectorsEnd, uint32_t(list.values.size()), kShaderPropMatrix, 0, sizeof(Matrix4x4f));
    Append(image, Parameters::kValueBlockEnd);
}

struct ConstantBufferOverride
{
    // The index in m_ConstantBuffers, which is also the number of the buffer's block in the image.
    uint32_t position;
    ConstantBufferBinding binding;
};

/// Devices must not read single pixels where a shader reads samples, nor the reverse.
void AppendTexture(ImageWriter& image, const Parameters::TextureParameter& parameter,
                   const TexturePropertyBinding& texture)
{
    const bool isMultiSampled = texture.isMultiSampled != 0;
    // A multisampled array that serves both eyes is let through even if the parameter is not
    // multisampled.
    const bool isEyeTexture =
        isMultiSampled && texture.dimension == kTexDim2DArray && texture.vrUsage == kVRUsageTwoEyes;
    GfxTextureParam param = {parameter.index, parameter.samplerIndex, parameter.multiSampled, texture.textureID};
    if (isMultiSampled != parameter.multiSampled && !isEyeTexture)
    {
        LogError(isMultiSampled ? "A multisampled texture being bound to a non-multisampled sampler. Disabling in "
                                  "order to avoid undefined behavior. Please use Texture2DMS in the shader."
                                : "A non-multisampled texture being bound to a multisampled sampler. Disabling in "
                                  "order to avoid undefined behavior. Please enable the bindMS flag on the texture.");
        param.isMultiSampled = isMultiSampled;
        param.texture = kNoTextureID;
    }
    // This catches a texture that was missing from the start as well as one refused just above.
    // The default goes by the dimension of the texture binding.
    if (param.texture == kNoTextureID)
        param.texture = GetDefaultTextureIDForDimension(texture.dimension);
    Append(image, param);
}

// Buffers may be left out, so each entry names its position, and kBufferListEnd closes the list in
// place of a count at its start.
void AppendBuffers(ImageWriter& image, const dynamic_array<Parameters::BufferParameter>& buffers,
                   const PropertyValueSources& sources, bool withDefaults)
{
    for (uint32_t i = 0; i < buffers.size(); ++i)
    {
        const PropertyValueRef value = sources.Find(buffers[i].name, kShaderPropBuffer);
        if (buffers[i].name == s_InstanceData || (!withDefaults && value.source == PropertyValueRef::kNotFound))
            continue;
        // Missing elements are not filled up. An array of 4 for which 2 buffers are found gets a
        // count of 2 and takes 4 + 4 + 8 = 16 bytes.
        const uint32_t count = std::min(buffers[i].GetElementCount(), value.count);
        Append(image, i);
        Append(image, count);
        memcpy(image.end, value.data, count * sizeof(GfxBufferID));
        image.end += count * sizeof(GfxBufferID);
    }
    Append(image, Parameters::kBufferListEnd);
}

void AppendOverrides(ImageWriter& image, const dynamic_array<ConstantBufferOverride>& overrides)
{
    Append(image, uint32_t(overrides.size()));
    for (const ConstantBufferOverride& replaced : overrides)
        Append(image, replaced);
}

/// Whether somebody has set a buffer in place of the values.
bool FindOverride(const PropertyValueSources& sources, FastPropertyName name, uint32_t position,
                  dynamic_array<ConstantBufferOverride>& overrides)
{
    const PropertyValueRef value = sources.Find(name, kShaderPropConstantBuffer);
    if (value.source == PropertyValueRef::kNotFound)
        return false;
    // The binding is copied, since the overrides are written only at the end of the image.
    overrides.push_back({position, *static_cast<const ConstantBufferBinding*>(value.data)});
    return true;
}
} // namespace

// `place` needs room for GetImageSize() bytes. The result is the end of what was really written,
// where SetShaders begins the next stage's image.
uint8_t* GpuProgramParameters::PrepareValues(const PropertyValueSources& sources, uint8_t* place) const
{
    ImageWriter image = {place};
    dynamic_array<ConstantBufferOverride> overrides(kMemTempAlloc);
    AppendValues(image, m_ValueParams, sources);
    for (uint32_t i = 0; i < m_ConstantBuffers.size(); ++i)
    {
        const ConstantBufferParameter& buffer = m_ConstantBuffers[i];
        // FindOverride stands first because it has to run for buffers of each kind: it also
        // records the override. A buffer without values still gets an end marker, so that the n-th
        // block belongs to the n-th constant buffer.
        if (!FindOverride(sources, buffer.name, i, overrides) && buffer.kind == kConstantBufferOrdinary)
            AppendValues(image, buffer.values, sources);
        else
            Append(image, kValueBlockEnd);
    }
    Append(image, uint32_t(m_TextureParams.size()));
    for (const TextureParameter& texture : m_TextureParams)
        AppendTexture(image, texture, sources.FindTexture(texture.name, texture.dimension, texture.multiSampled));
    AppendBuffers(image, m_BufferParams, sources, true);
    Append(image, uint32_t(m_SamplerParams.size()));
    for (const uint64_t sampler : m_SamplerParams)
        Append(image, sampler);
    AppendOverrides(image, overrides);
    return image.end;
}

// Appends an image of just what one sheet sets. With `perMaterialImage`, the values of the
// s_PerMaterial buffer and the chosen textures go there instead. Both arrays grow to the worst
// case first, are written through raw pointers and are cut to size at the end, so they must be two
// different arrays, and nothing may resize them in between.
void GpuProgramParameters::PrepareValuesFromSheet(const ShaderPropertySheet& sheet, const GfxThreadableDevice* device,
                                                  dynamic_array<uint8_t>& outImage,
                                                  dynamic_array<uint8_t>* perMaterialImage,
                                                  uint64_t perMaterialTextures) const
{
    const auto makeRoom = [this](dynamic_array<uint8_t>& array)
    {
        const size_t size = array.size();
        array.resize_uninitialized(size + m_ImageSize);
        return ImageWriter{array.data() + size};
    };
    ImageWriter image = makeRoom(outImage);
    ImageWriter materialImage = perMaterialImage ? makeRoom(*perMaterialImage) : ImageWriter();
    const PropertyValueSources sources = {&sheet, nullptr, nullptr, device};
    dynamic_array<ConstantBufferOverride> overrides(kMemTempAlloc);
    AppendValuesFromSheet(image, m_ValueParams, sheet);
    for (uint32_t i = 0; i < m_ConstantBuffers.size(); ++i)
    {
        const ConstantBufferParameter& buffer = m_ConstantBuffers[i];
        const bool isPerMaterial = perMaterialImage && buffer.name == s_PerMaterial;
        if (isPerMaterial)
            AppendValuesFromSheet(materialImage, buffer.values, sheet);
        // A buffer that went to the material image leaves an empty block here, which keeps the
        // numbering of the blocks. No override is looked for in that case.
        if (isPerMaterial || FindOverride(sources, buffer.name, i, overrides) || buffer.kind == kConstantBufferStereo)
            Append(image, kValueBlockEnd);
        else
            AppendValuesFromSheet(image, buffer.values, sheet);
    }

    // How many textures the sheet has is known only after the loop, so a zero holds the place
    // until then.
    uint8_t* const countPlace = image.end;
    uint32_t textureCount = 0;
    Append(image, textureCount);
    for (uint32_t i = 0; i < m_TextureParams.size(); ++i)
    {
        uint32_t count;
        const auto* texture =
            static_cast<const TexturePropertyBinding*>(sheet.Find(m_TextureParams[i].name, kShaderPropTexture, count));
        // A texture that is absent, of the wrong dimension or destroyed is skipped, whereas
        // PrepareValues writes an entry for each parameter.
        if (!texture || !texture->Suits(m_TextureParams[i].dimension) || sources.IsDestroyed(texture->textureID))
            continue;
        // Bit i stands for texture i, so only the first 64 can be chosen, and testing i first
        // keeps the shift within the 64 bits. If textures 0, 1 and 2 are set and the mask is 2,
        // texture 1 goes to the material image and the count here becomes 2. The material image
        // gets no count of its own.
        const bool isPerMaterial = perMaterialImage && i < 64 && (perMaterialTextures >> i & 1) != 0;
        AppendTexture(isPerMaterial ? materialImage : image, m_TextureParams[i], *texture);
        textureCount += isPerMaterial ? 0 : 1;
    }
    memcpy(countPlace, &textureCount, sizeof(textureCount));
    AppendBuffers(image, m_BufferParams, sources, false);
    Append(image, uint32_t(0)); // samplers come with the program
    AppendOverrides(image, overrides);
    outImage.resize_uninitialized(image.end - outImage.data());
    if (perMaterialImage)
        perMaterialImage->resize_uninitialized(materialImage.end - perMaterialImage->data());
}

// --- Loading ---

bool ShouldSkipGpuProgramType(uint32_t programType, GfxDeviceType renderer, const GraphicsCaps& caps)
{
    const auto isBetween = [programType](uint32_t first, uint32_t last)
    { return programType >= first && programType <= last; };
    if (renderer == kGfxDeviceNull)
        return true;
    // These need one of the three OpenGL renderers and, besides, their own number among the
    // supported types. Either one missing is enough to skip them.
    if (isBetween(2, 8)) // OpenGL
    {
        const bool isOpenGL =
            renderer == kGfxDeviceOpenGLES2 || renderer == kGfxDeviceOpenGLES3 || renderer == kGfxDeviceOpenGLCore;
        const auto& types = caps.m_SupportedProgramTypes;
        return !isOpenGL || !contains(types, programType);
    }
    if (isBetween(23, 24))
        return renderer != kGfxDeviceMetal;
    // These are skipped whatever the renderer is. Numbers that no test names, such as 0 or 26, are
    // kept on all renderers but the null device.
    return programType == 1 || isBetween(9, 22) || programType == 25 || programType == 31;
}
