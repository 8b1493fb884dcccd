#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/String.h"
#include "Runtime/GfxDevice/FastPropertyName.h"
#include "Runtime/GfxDevice/GfxDeviceType.h"
#include "Runtime/GfxDevice/TextureDimension.h"
#include "Runtime/Shaders/Keywords/ShaderKeywordSet.h"

#include <utility>

// A compute shader as files have it: a variant for each graphics interface that it was compiled for, in it the kernels,
// and of each kernel the programs for the combinations of its keywords. A ComputeShader owns them, and draws the rest
// from them. Fields are called as in the files, and transferred in the order that they have here.

struct ComputeShaderParam
{
    static const char* GetTypeString() { return "ComputeShaderParam"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    FastPropertyName name;
    int32_t type = 0;    ///< a GpuProgramParameters::ComponentType
    uint32_t offset = 0; ///< in the buffer, in bytes
    uint32_t arraySize = 0;
    uint32_t rowCount = 0;
    uint32_t colCount = 0;
};

/// A constant buffer, which the kernels of a variant share.
struct ComputeShaderCB
{
    static const char* GetTypeString() { return "ComputeShaderCB"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    FastPropertyName name;
    int32_t byteSize = 0;
    dynamic_array<ComputeShaderParam> params{kMemShader};
};

/// Something that a kernel reads or writes.
struct ComputeShaderResource
{
    static const char* GetTypeString() { return "ComputeShaderResource"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    FastPropertyName name;
    FastPropertyName generatedName;
    int32_t bindPoint = -1;
    int32_t samplerBindPoint = -1;
    int32_t counter[2] = {-1, -1}; ///< not stored: for the device that knows where the buffer's counter goes
    TextureDimension texDimension = kTexDimUnknown;
};

struct ComputeShaderBuiltinSampler
{
    static const char* GetTypeString() { return "ComputeShaderBuiltinSampler"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    uint32_t sampler = 0;
    int32_t bindPoint = 0;
};

/// The sizes are stored as a sequence of three.
struct ComputeThreadGroupSize
{
    static const char* GetTypeString() { return "staticvector"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    uint32_t x = 0;
    uint32_t y = 0;
    uint32_t z = 0;
};

/// A compiled program.
struct ComputeShaderKernel
{
    static const char* GetTypeString() { return "ComputeShaderKernel"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    dynamic_array<uint32_t> cbVariantIndices{kMemShader}; ///< for each of `cbs`, its place among the variant's buffers
    dynamic_array<ComputeShaderResource> cbs{kMemShader};
    dynamic_array<ComputeShaderResource> textures{kMemShader};
    dynamic_array<ComputeShaderBuiltinSampler> builtinSamplers{kMemShader};
    dynamic_array<ComputeShaderResource> inBuffers{kMemShader};
    dynamic_array<ComputeShaderResource> outBuffers{kMemShader}; ///< and textures
    dynamic_array<uint8_t> code{kMemShader};
    ComputeThreadGroupSize threadGroupSize;
    int64_t requirements = 0; ///< what the device must be able to do, a bit for each

    FastPropertyName legacyName; ///< only in old data: the name that its parent has now
};

/// A kernel with all its variants.
struct ComputeShaderKernelParent
{
    static const char* GetTypeString() { return "ComputeShaderKernelParent"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    FastPropertyName name;
    dynamic_array<ComputeShaderKernel> uniqueVariants{kMemShader};
    /// Keywords, with a space between them, and the place of their variant.
    dynamic_array<std::pair<core::string, uint32_t>> variantIndices{kMemShader};
    dynamic_array<core::string> globalKeywords{kMemShader};
    dynamic_array<core::string> localKeywords{kMemShader};
    dynamic_array<core::string> dynamicKeywords{kMemShader};

    core::hash_map<ShaderKeywordSet, uint32_t> variantLookup; ///< not stored: `variantIndices` by the shader's keywords
};

/// All that was compiled for one graphics interface.
struct ComputeShaderPlatformVariant
{
    static const char* GetTypeString() { return "ComputeShaderPlatformVariant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    GfxDeviceType targetRenderer = kGfxDeviceNull;
    int32_t targetLevel = 0;
    dynamic_array<ComputeShaderKernelParent> kernels{kMemShader};
    dynamic_array<ComputeShaderCB> constantBuffers{kMemShader};
    bool resourcesResolved = false; ///< the kernels know their resources; the device need not ask the linked program
};
