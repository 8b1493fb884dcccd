#pragma once

#include "Runtime/Shaders/Compute/ComputeShader.h"

/// A kernel's program for one combination of its keywords.
struct ComputeShader::Program
{
    ComputeProgramHandle handle = nullptr;              ///< null: the device can't run it
    ComputeShaderKernel kernel;                         ///< with the places that the device gave its resources
    dynamic_array<ComputeShaderCB> layouts{kMemShader}; ///< of the kernel's constant buffers

    // The constant buffers, for when nothing else is bound in their places
    dynamic_array<uint32_t> constants{kMemShader}; ///< of all, one after the other
    dynamic_array<uint32_t> offsets{kMemShader};   ///< in bytes
    dynamic_array<uint32_t> sizes{kMemShader};
    dynamic_array<ConstantBuffer*> buffers{kMemShader};
    uint32_t uploaded = 0; ///< a bit for each whose present contents the device has
};
