#pragma once

#include "Runtime/GfxDevice/FastPropertyName.h"
#include "Runtime/GfxDevice/VertexFormat.h"

#include <algorithm>
#include <cstdint>
#include <iterator>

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

/// The channels of a vertex that a program reads.
struct VertexInputs
{
    static constexpr uint32_t kUnknownChannels = 0xFFFFFFFF;

    VertexInputs() { std::fill(std::begin(slots), std::end(slots), int8_t(-1)); }
    bool operator==(const VertexInputs&) const = default;

    uint32_t channels = kUnknownChannels; ///< a bit for each ShaderChannel
    int8_t slots[kShaderChannelCount];    ///< the attribute that takes the channel; -1: none
};

/// A compiled program, of one stage or of all that its text has. Devices derive theirs, and
/// GfxDevice::DestroyGpuProgram ends them. The caller gives it its parameters, if the device didn't.
class GpuProgram
{
public:
    /// Kinds besides the ShaderTypes, which stand for programs of a single stage.
    static constexpr int32_t kUnknownKind = -1;
    static constexpr int32_t kLinkedGLSL = 6;

    explicit GpuProgram(int32_t kind = kUnknownKind) : m_Kind(kind) {}
    GpuProgram(const GpuProgram&) = delete;
    virtual ~GpuProgram();

    virtual bool HasStage(ShaderType) const { return false; }
    /// Whether it can be drawn with.
    virtual bool IsSupported() const { return !m_Failed; }
    /// The channels of a colour that it writes, a bit for each.
    virtual uint32_t GetOutputColorMask() const { return 15; }

    /// A ShaderType, or one of the above.
    int32_t GetKind() const { return m_Kind; }
    const VertexInputs& GetVertexInputs() const { return m_VertexInputs; }
    void SetVertexInputs(const VertexInputs& inputs) { m_VertexInputs = inputs; }
    const GpuProgramParameters* GetParameters() const { return m_Parameters; }
    /// Takes over the parameters, and frees the previous ones.
    void SetParameters(GpuProgramParameters* parameters);

protected:
    const int32_t m_Kind;
    bool m_Failed = false;
    VertexInputs m_VertexInputs;
    GpuProgramParameters* m_Parameters = nullptr; ///< its own; see GpuProgramParameters::Create
};

/// A compute program of a device, which derives its own.
class ComputeProgram
{
public:
    virtual ~ComputeProgram() = default;
};
using ComputeProgramHandle = ComputeProgram*;

/// A value that a compute program keeps outside of constant buffers.
struct ComputeUniform
{
    FastPropertyName name;
    int32_t location;
    int32_t arraySize;
    uint32_t type; ///< a GpuProgramParameters::ComponentType
    uint8_t rows;
    uint8_t cols;
};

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

/// The resources that a compute program reads and writes, except its constants. Each group has parallel arrays of
/// `count` elements. Bindings and counters are words of the device, which has put them into the kernel's resources.
struct ComputeResourceBindings
{
    struct
    {
        uint32_t count;
        const uint32_t* textures;
        const uint32_t* dimensions;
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
        const uint64_t* counters;
    } buffers;
    struct
    {
        uint32_t count;
        const uint32_t* buffers;
        const uint32_t* textures;
        const uint32_t* dimensions;
        const uint8_t* mips;
        const uint32_t* bindings; ///< with the top bit the texture counts, else the buffer
        const uint64_t* counters;
    } randomWrites;
};
