#pragma once

#include "Runtime/GfxDevice/BuiltinShaderParams.h"
#include "Runtime/GfxDevice/GfxDeviceType.h"
#include "Runtime/GfxDevice/GpuProgram.h"
#include "Runtime/GfxDevice/PropertyValueRef.h"
#include "Runtime/Threads/ReadWriteSpinLock.h"

#include <algorithm>

class ShaderKeywordSet;
struct GpuProgramCreationRecord;
struct GraphicsCaps;

/// The properties that a shader's programs ask for, each once and in order. Built-in ones are left out.
class UsedPropertyList
{
public:
    void Add(FastPropertyName name);
    void Merge(const UsedPropertyList& other);
    const dynamic_array<FastPropertyName>& GetNames() const { return m_Names; }

private:
    ReadWriteSpinLock m_Lock;
    dynamic_array<FastPropertyName> m_Names{kMemShader};
};

/// Everything that a program reads besides its vertices: loose values, constant buffers, textures, buffers, samplers,
/// by the names of the properties that give them. They are added one by one when the program is loaded:
///
///     parameters.AddVectorParam("_Color", 0, 0, kShaderParamFloat, 4, cbIndex, -1, &usedProperties);
///     parameters.MakeReady();
///     parameters.UpdateBuiltinMasks();
///
/// From then on any thread may have it prepare the values for a draw.
///
/// They come as an image, a stream of little-endian words that the devices read:
/// - the values outside of constant buffers, then those of each constant buffer: for each value a word with its place
///   in the list (bits 0 to 14), whether it is an integer (15) and how many elements follow (from 16 on), then the
///   elements, of 4, 16 or 64 bytes; kValueBlockEnd ends each list;
/// - how many textures there are, and a GfxTextureParam for each;
/// - for each buffer its place, how many handles follow, and these; kBufferListEnd ends them;
/// - how many samplers there are, and each as 64 bits;
/// - how many constant buffers are replaced, and for each its place, and the buffer's handle, offset and size.
class GpuProgramParameters
{
public:
    static constexpr uint32_t kValueBlockEnd = 0xFFFF7FFF;
    static constexpr uint32_t kBufferListEnd = 0xFFFFFFFF;
    static constexpr uint32_t kIntegerBit = 1 << 15;
    static constexpr int32_t kMostElements = 0xFFFF; ///< of one value

    /// The types of numbers that a shader has. They are stored by number.
    enum ComponentType : uint32_t
    {
        kShaderParamFloat,
        kShaderParamInt,
        kShaderParamBool,
        kShaderParamHalf,
        kShaderParamShort,
        kShaderParamUInt
    };
    enum ValueFlags : uint8_t
    {
        kValueIsMatrix = 1,
        kValueIsVectorArray = 2 ///< a matrix that the shader declares as vectors
    };

    struct ValueParameter
    {
        FastPropertyName name;
        int32_t index;     ///< where it is in its constant buffer; of a loose one the device's own number
        int32_t arraySize; ///< 0: no array
        uint32_t type;     ///< a ComponentType
        uint8_t rows;
        uint8_t cols;
        uint8_t flags;

        uint32_t GetElementCount() const { return std::clamp(arraySize, 1, kMostElements); }
    };
    struct StructMember
    {
        FastPropertyName name;
        int32_t index;
        uint32_t type;
        uint8_t rows;
        uint8_t cols;
    };
    struct StructParameter
    {
        FastPropertyName name;
        int32_t index;
        int32_t structSize;
        int32_t arraySize;
        dynamic_array<StructMember> members{kMemShader};
    };
    /// Values, which are sorted at the end: scalars, then vectors, then matrices.
    struct ValueList
    {
        void Sort();
        uint32_t GetImageSize() const;

        dynamic_array<ValueParameter> values{kMemShader};
        uint32_t scalarCount = 0;
        uint32_t vectorCount = 0;
    };
    enum ConstantBufferKind : uint32_t
    {
        kConstantBufferOrdinary,
        kConstantBufferPerInstance,
        kConstantBufferStereo ///< filled by the engine itself
    };
    struct ConstantBufferParameter
    {
        FastPropertyName name;
        ValueList values;
        dynamic_array<StructParameter> structs{kMemShader};
        uint32_t size = 0; ///< a multiple of 16
        int32_t bindIndex = -1;
        ConstantBufferKind kind = kConstantBufferOrdinary;
    };
    struct TextureParameter
    {
        FastPropertyName name;
        int32_t index;
        int32_t samplerIndex;
        bool multiSampled;
        TextureDimension dimension;
    };
    struct UAVParameter
    {
        FastPropertyName name;
        int32_t index;
        int32_t originalIndex;
    };
    struct BufferParameter
    {
        FastPropertyName name;
        int32_t index;
        int32_t arraySize;
        int32_t deviceWords[2]; ///< for the device that made the list

        uint32_t GetElementCount() const { return std::clamp(arraySize, 0, kMostElements); }
    };
    /// Where the program wants one of the matrices that the device works out for each draw.
    struct PerDrawMatrixBinding
    {
        int32_t index = -1; ///< -1: nowhere
        uint16_t rows = 0;
        uint16_t cols = 0;
        FastPropertyName constantBuffer; ///< none: loose
        uint32_t constantBufferSize = 0;
        int32_t constantBufferIndex = -1;
        bool isVectorArray = false;
    };

    /// Called by a device that knows better than the shader's data what its program reads. The program keeps them.
    static GpuProgramParameters* Create(GpuProgramCreationRecord& record);

    // A constant buffer index of -1 means a loose value. With the index of a struct the value becomes its member.

    void AddVectorParam(const char* name, int32_t index, int32_t arraySize, uint32_t type, uint8_t dimension,
                        int32_t cbIndex, int32_t structIndex, UsedPropertyList* usedProperties);
    void AddMatrixParam(const char* name, int32_t index, int32_t arraySize, uint32_t type, uint8_t rows, uint8_t cols,
                        int32_t cbIndex, int32_t structIndex, uint8_t flags, UsedPropertyList* usedProperties);
    void AddTextureParam(const char* name, int32_t index, int32_t samplerIndex, bool multiSampled,
                         TextureDimension dimension, UsedPropertyList* usedProperties);
    void AddUAVParam(const char* name, int32_t index, int32_t originalIndex, UsedPropertyList* usedProperties);
    void AddBufferParam(const char* name, int32_t index, int32_t arraySize, UsedPropertyList* usedProperties,
                        int32_t deviceWord1 = -1, int32_t deviceWord2 = -1);

    // Call these once, in this order, after the last one is added. Devices that never draw with built-in values skip
    // the second.
    void MakeReady();
    void UpdateBuiltinMasks();

    /// Writes the image for a draw, and returns its end. There must be room for GetImageSize(). What no source has gets
    /// its default.
    uint8_t* PrepareValues(const PropertyValueSources& sources, uint8_t* image) const;

    /// Appends an image with only what the sheet has.
    ///
    /// `perMaterialImage` may take what belongs to the material alone: the constant buffer "QuarnPerMaterial", and the
    /// textures whose bits are set.
    void PrepareValuesFromSheet(const ShaderPropertySheet& sheet, const GfxThreadableDevice* device,
                                dynamic_array<uint8_t>& outImage, dynamic_array<uint8_t>* perMaterialImage = nullptr,
                                uint64_t perMaterialTextures = 0) const;

    uint32_t GetImageSize() const { return m_ImageSize; } ///< at most

    ValueList m_ValueParams;
    dynamic_array<TextureParameter> m_TextureParams{kMemShader};
    dynamic_array<UAVParameter> m_UAVParams{kMemShader};
    dynamic_array<BufferParameter> m_BufferParams{kMemShader};
    dynamic_array<uint64_t> m_SamplerParams{kMemShader}; ///< the state in the upper half, the binding in the lower
    dynamic_array<ConstantBufferParameter> m_ConstantBuffers{kMemShader};
    PerDrawMatrixBinding m_PerDrawMatrices[kShaderPerDrawMatrixCount];

    // These tell which built-in values are used, with a bit for each
    uint32_t m_BuiltinTexEnvMask = 0;
    uint32_t m_BuiltinVectorMask[4] = {};
    uint32_t m_BuiltinMatrixMask = 0;

private:
    void AddValue(const ValueParameter& value, int32_t cbIndex, int32_t structIndex, UsedPropertyList* usedProperties);

    uint32_t m_ImageSize = 0;
};

/// The record in which the shader system and a device tell each other about a new program.
struct GpuProgramCreationRecord
{
    static constexpr uint16_t kNoKeyword = 0xFFFF;

    // These come from the shader's data
    const char* shaderName = "<unknown>";       ///< for messages
    const ShaderKeywordSet* keywords = nullptr; ///< the variant's; null: none
    uint16_t instancingKeyword = kNoKeyword;    ///< the index of "INSTANCING_ON" among them
    GpuProgramParameters parameters;

    /// These come from the shader's data, as far as they know; the device puts the channels right.
    VertexInputs vertexInputs;

    // These come from the device
    GpuProgramParameters* deviceParameters = nullptr; ///< if it made its own, which the program keeps
    UsedPropertyList usedProperties;                  ///< what these ask for
};

/// Whether programs of a type are not even loaded, since the device cannot run them. Unknown types are loaded, so that
/// their creation fails with a message.
bool ShouldSkipGpuProgramType(uint32_t programType, GfxDeviceType renderer, const GraphicsCaps& caps);
