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
    virtual ~GpuProgram();

    virtual bool HasStage(ShaderType) const { return false; }
    virtual bool IsSupported() const { return true; }
    const GpuProgramParameters* GetParameters() const { return m_Parameters; }

protected:
    GpuProgramParameters* m_Parameters = nullptr; ///< the program's own; see GpuProgramParameters::Create
};

/// A compute program of a device, which derives its own.
class ComputeProgram
{
public:
    virtual ~ComputeProgram() = default;
};
using ComputeProgramHandle = ComputeProgram*;

/// The device's memory for a program's loose values.
class ConstantBuffer
{
public:
    virtual ~ConstantBuffer() = default;
};

/// Stands for the buffer that a device has for every program with a constant buffer of this name and size. There is no
/// object behind it.
inline ConstantBuffer* GetNamedConstantBuffer(uint32_t nameID, uint32_t size)
{
    return reinterpret_cast<ConstantBuffer*>(uintptr_t(size) << 32 | nameID);
}

/// What a compute program reads and writes beside its constants. Each group has parallel arrays of `count` elements.
struct ComputeResourceBindings
{
    struct
    {
        uint32_t count;
        const uint32_t* textures;
        const uint32_t* kinds;
        const uint32_t* bindings;
        const uint32_t* samplers;
    } textures;
    struct
    {
        uint32_t count;
        const uint32_t* samplers;
        const uint32_t* bindings;
    } samplers;
    struct
    {
        uint32_t count;
        const uint32_t* buffers;
        const uint32_t* bindings;
        const uint64_t* offsets;
    } buffers;
    struct
    {
        uint32_t count;
        const uint32_t* resources;
        const uint32_t* mips;
        const uint32_t* slices;
        const uint8_t* flags;
        const uint32_t* bindings; ///< with the top bit: a texture, else a buffer
        const uint64_t* offsets;
    } randomWrites;
};

/// What a device needs to know to make a program ready before it is drawn with. It gives the words their meaning.
struct GpuProgramWarmupRecord
{
    uint64_t words[33];
};
