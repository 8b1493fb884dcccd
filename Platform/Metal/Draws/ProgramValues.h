#pragma once

#include <cstdint>

class GfxDeviceMetalBase;
class GpuProgramMetal;
class GpuProgramParameters;

/// Gives a program that the device draws with its values, textures and buffers. The image is one that the parameters
/// have prepared. Values outside of constant buffers are left out: there are none on this device.
void ApplyGpuProgramParameters(GfxDeviceMetalBase& device, const GpuProgramMetal& program,
                               const GpuProgramParameters& parameters, const uint8_t* image);
