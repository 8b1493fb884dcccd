/*
 * Plain data that mirrors the stored form of a ray tracing shader, with no logic beyond the
 * defaults. A variant holds the reflection data for one graphics interface; these hold the
 * functions, the code as bytes, and two sets of resources, local and global. A constant buffer is
 * described by parameters that say where in its bytes a named value lies. Each struct has a
 * Transfer that must name the same fields in the stored order, and a GetTypeString that gives the
 * type name used in files.
 */
#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/GfxDevice/FastPropertyName.h"
#include "Runtime/GfxDevice/GfxDeviceType.h"
#include "Runtime/GfxDevice/TextureDimension.h"

// A ray tracing shader as files have it: for each graphics interface its compiled functions, and what these read and
// write. Fields are called as in the files.

/// A value in a constant buffer.
struct RayTracingShaderParam
{
    static const char* GetTypeString() { return "RayTracingShaderParam"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    enum DataType : int32_t
    {
        // These numbers are stored in files, so they can't be renumbered to close the gap at 3.
        kFloat = 0,
        kInt = 1,
        kBool = 2,
        kShort = 4, ///< as ints
        kUInt = 5
    };

    FastPropertyName name;
    DataType dataType = kFloat;
    uint32_t dataSize = 0; ///< in bytes, as the next
    // Counted from the start of the constant buffer. With an offset of 80 and a dataSize of 12, a
    // value takes the bytes 80 to 91.
    uint32_t offset = 0;
    // Holds the numbering of version 2; Transfer raises nonzero values of older data by one while
    // reading.
    int32_t propertySheetType = 0;
    uint32_t arraySize = 0;
    uint8_t rowCount = 0;
    uint8_t colCount = 0;
};

// The layout of one constant buffer. The ranges of its params are meant to lie within byteSize,
// but files aren't checked for that when they are read.
struct RayTracingShaderConstantBuffer
{
    static const char* GetTypeString() { return "RayTracingShaderConstantBuffer"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    FastPropertyName name;
    int32_t byteSize = 0;
    uint32_t hash = 0;
    dynamic_array<RayTracingShaderParam> params{kMemShader};
};

/// Where a texture or a buffer goes.
struct RayTracingShaderResource
{
    static const char* GetTypeString() { return "RayTracingShaderResource"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    FastPropertyName name;
    // Both bind points start at -1 and not at 0, because 0 is a number that files use.
    int32_t bindPoint = -1;
    int32_t samplerBindPoint = -1;
    TextureDimension texDimension = kTexDimUnknown;
    uint64_t rayGenMask = 0;
    int32_t arraySize = 1;
    bool multisampled = false;
};

struct RayTracingShaderBuiltinSampler
{
    static const char* GetTypeString() { return "RayTracingShaderBuiltinSampler"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    uint32_t sampler = 0;
    int32_t bindPoint = 0;
};

/// All that functions can reach. The last two lists belong together, one by one.
struct RayTracingShaderResources
{
    static const char* GetTypeString() { return "RayTracingShaderResources"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    dynamic_array<RayTracingShaderResource> textures{kMemShader};
    dynamic_array<RayTracingShaderBuiltinSampler> builtinSamplers{kMemShader};
    dynamic_array<RayTracingShaderResource> inputBuffers{kMemShader};
    dynamic_array<RayTracingShaderResource> outputBuffers{kMemShader}; ///< and textures
    dynamic_array<RayTracingShaderConstantBuffer> constantBuffersDesc{kMemShader};
    dynamic_array<RayTracingShaderResource> constantBuffers{kMemShader};
};

// Names one function by its type and its name together.
struct RayTracingShaderID
{
    static const char* GetTypeString() { return "RayTracingShaderID"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    int32_t type = 0;
    core::string name;
};

struct RayTracingShaderFunctionDesc
{
    static const char* GetTypeString() { return "RayTracingShaderFunctionDesc"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    RayTracingShaderID identifier;
    uint32_t payloadSizeInBytes = 4;
    uint32_t attributeSizeInBytes = 8;
};

// The functions of one variant with what they reach. Local and global resources have the same form
// but separate lists, so the same name can stand in both.
struct RayTracingShaderReflectionData
{
    static const char* GetTypeString() { return "RayTracingShaderReflectionData"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    dynamic_array<RayTracingShaderFunctionDesc> functions{kMemShader};
    RayTracingShaderResources localResources;
    RayTracingShaderResources globalResources;
    bool hasErrors = false;
    // Kept as bytes that nothing here looks into, like the next list.
    dynamic_array<uint8_t> code{kMemShader};
    dynamic_array<uint8_t> precompiled{kMemShader};
};

/// All that was compiled for one graphics interface.
struct RayTracingShaderVariant
{
    static const char* GetTypeString() { return "RayTracingShaderVariant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    // Selects the variant for a device. It is zero until a file is read, which is a number that
    // files can hold too, so it doesn't tell whether the variant was filled.
    GfxDeviceType targetRenderer = {};
    RayTracingShaderReflectionData resourceReflectionData;
};
