#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Shaders/Serialize/ComputeShaderData.h"

#include <span>

struct BuiltinShaderParams;
struct GlobalShaderProperties;

/// A value as scripts set it, for kernels that may declare it otherwise.
struct ComputeValue
{
    enum Type : uint32_t
    {
        kFloat,
        kInt,
        kVector,
        kMatrix
    };

    Type type = kFloat;
    dynamic_array<uint32_t> words{kMemShader}; ///< all elements, one after the other
};

// Both write a parameter of a constant buffer, which has room for all of it: see FitsConstantBuffer. Numbers are
// converted to what the parameter holds.

/// If fewer elements are given than the parameter has, the others stay.
void WriteComputeParam(const ComputeShaderParam& param, const ComputeValue& value, std::span<uint32_t> buffer);
/// Writes the value that all shaders have; 0 where there is none.
void WriteGlobalComputeParam(const ComputeShaderParam& param, const GlobalShaderProperties& globals,
                             const BuiltinShaderParams& builtins, std::span<uint32_t> buffer);

/// Whether the parameter lies within the buffer. In a damaged file it may not.
bool FitsConstantBuffer(const ComputeShaderParam& param, uint32_t byteSize);
