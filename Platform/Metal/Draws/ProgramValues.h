#pragma once

#include <cstdint>

class GfxDeviceMetalBase;
class GpuProgramMetal;
class GpuProgramParameters;

/// Gives the program its values, textures and buffers for the next draws. The parameters have prepared `image`. Values
/// outside of constant buffers are left out: there are none on this device.
void ApplyGpuProgramParameters(GfxDeviceMetalBase& device, const GpuProgramMetal& program,
                               const GpuProgramParameters& parameters, const uint8_t* image);
