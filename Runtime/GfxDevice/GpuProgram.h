#pragma once

#include <cstdint>

class GpuProgramParameters;

enum ShaderType : uint32_t
{
    kShaderNone,
    kShaderVertex,
    kShaderFragment,
    kShaderGeometry,
    kShaderHull,
    kShaderDomain,
    kShaderRayTracing,
    kShaderTypeCount
};

/// A compiled program of one stage. The devices derive theirs; GfxDevice::DestroyGpuProgram ends them.
class GpuProgram
{
public:
    GpuProgram() = default;
    GpuProgram(const GpuProgram&) = delete;
    virtual ~GpuProgram() = default;

    virtual bool HasStage(ShaderType) const { return false; }
    virtual bool IsSupported() const { return true; }
};
