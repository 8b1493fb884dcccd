#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Platform/Metal/Programs/MetalPipelineCache.h"
#include "Runtime/GfxDevice/GpuProgram.h"
#include "Runtime/Threads/Mutex.h"

#include <array>
#include <map>

enum MetalProgramFlags : uint32_t
{
    kProgramFlagNoPointSize = 1,
    kProgramFlagSetInputTopology = 2,
    kProgramFlagUpgraded = 4, ///< counters have buffers of their own: see UpgradeCounterBuffers
    kProgramFlagSplitHullKernels = 8,
    kProgramFlagUsesSamplePosition = 16,
    kProgramFlagConstantRemap = 32, ///< one text serves all remap keys
    kProgramFlagNoRasterization = 64
};

/// The header before a program's source in the shader's data. Older versions end earlier.
struct MetalProgramHeader
{
    static constexpr uint32_t kMagic = 0xF00DCAFE;

    uint32_t magic = kMagic;
    uint32_t nameOffset = 48;
    uint32_t version = 5;
    uint32_t sourceOffset = 0;
    uint32_t tessellationPartitionMode = 0;
    uint32_t tessellationWindingOrder = 0;
    uint32_t maxTessellationFactor = 0;
    uint32_t patchesPerThreadgroup = 0;
    uint32_t kernelBufferCount = 0; ///< of the vertex stage, which the tessellation kernels need, too
    uint32_t flags = kProgramFlagNoPointSize | kProgramFlagUpgraded | kProgramFlagConstantRemap;
    uint32_t outputColorMask = ~0U; ///< four bits for each target, red first
    uint16_t controlPointsPerPatch = 0;
    uint16_t controlPointBytes = 0;
};
static_assert(sizeof(MetalProgramHeader) == 48);

/// For each buffer binding, the binding of the buffer's counter plus 1, or 0 when it has none.
using MetalCounterTable = std::array<uint8_t, Gpu::kMaxBufferBindings>;

/// Shows into which triangles patches are divided.
enum class PatchWireframe : uint8_t
{
    None,
    Lines,  ///< alone
    Overlay ///< over the filled triangles
};

struct GpuProgramCreationRecord;

/// A vertex or a fragment program: the text that comes with the shader, and what the GPU layer has compiled of it. A
/// vertex program also keeps the pipelines that begin with it.
///
///     Gpu::Ref<Gpu::Function> function = program->GetFunction(kIdentityRemapKey);
///
/// Any thread may ask for functions and pipelines.
class GpuProgramMetal final : public GpuProgram
{
public:
    explicit GpuProgramMetal(ShaderType stage);

    /// Makes the program from a shader's data. If there is something wrong with them, the log tells, and IsSupported()
    /// is false.
    void Load(const dynamic_array<uint8_t>& code, GpuProgramCreationRecord& record);
    /// Makes a built-in program from a text in memory. Returns false when it cannot be compiled.
    bool CreateFromSourceText(std::string_view source, const char* entryName);

    bool HasStage(ShaderType stage) const override;
    uint32_t GetOutputColorMask() const override { return m_Header.outputColorMask; }

    /// Returns null when it cannot be compiled.
    Gpu::Ref<Gpu::Function> GetFunction(RemapKey key);

    /// The pipeline for a draw, made on the spot if need be. Null when there can't be one.
    Gpu::RenderPipelineState* GetCachedPipeline(const MetalPipelineKey& key)
    {
        return m_Pipelines.GetOrCreate(key, &CreateForDraw);
    }
    bool HasPipeline(const MetalPipelineKey& key) const { return m_Pipelines.Find(key) != nullptr; }
    /// Makes a pipeline ahead of its first draw. Jobs may call it while others draw, or add pipelines.
    void AddPipeline(const MetalPipelineKey& key);

    const MetalProgramHeader& GetHeader() const { return m_Header; }
    bool HasFlag(MetalProgramFlags flag) const { return (m_Header.flags & flag) != 0; }
    bool HasPointSizeOutput() const { return !HasFlag(kProgramFlagNoPointSize); }
    const MetalCounterTable& GetCounterTable() const { return m_CounterTable; }
    /// A number that no other program has, or ever had.
    uint32_t GetNumber() const { return m_Number; }
    const core::string& GetName() const { return m_Name; }
    void SetName(const char* name) { m_Name = name; }

    /// Settings of a program that runs after the tessellator.
    struct Tessellation
    {
        Gpu::PatchType patchType = Gpu::PatchType::None;
        uint32_t controlPointCount = 0;
        Gpu::TessellationFactorStepFunction stepFunction = Gpu::TessellationFactorStepFunction::Constant;
        Gpu::Ref<Gpu::Function> prePatchVertexKernel; ///< only with kProgramFlagSplitHullKernels
        Gpu::Ref<Gpu::Function> patchKernel;
        // The sizes of what the kernels write, known once there is a pipeline
        uint32_t controlPointStride = 0;
        uint32_t patchStride = 0;
        PatchWireframe wireframe = PatchWireframe::None;
    };
    const Tessellation& GetTessellation() const { return m_Tessellation; }
    bool IsTessellated() const { return m_Tessellation.patchType != Gpu::PatchType::None; }
    void SetStageInStrides(uint32_t controlPointStride, uint32_t patchStride);
    /// Holds for all draws from now on.
    void SetPatchWireframe(PatchWireframe wireframe) { m_Tessellation.wireframe = wireframe; }

private:
    static Gpu::Ref<Gpu::RenderPipelineState> CreateForDraw(const MetalPipelineKey& key);
    bool CreateFromSource(core::string_ref source, GpuProgramCreationRecord& record);
    void UpgradeParameters(GpuProgramCreationRecord& record);
    Gpu::Ref<Gpu::Function> CreateFunctionVariant(RemapKey key);
    bool FindTessellationKernels(Gpu::Library& library, const Gpu::Function& function);

    const uint32_t m_Number;
    core::string m_Name;
    MetalProgramHeader m_Header;
    MetalCounterTable m_CounterTable = {};
    core::string m_Source{kMemShader};
    core::string m_EntryName{kMemShader};
    Mutex m_Mutex; // guards what follows, except for the pipelines
    std::map<RemapKey, Gpu::Ref<Gpu::Function>> m_Functions;
    Tessellation m_Tessellation;
    MetalPipelineCache m_Pipelines;
};

/// The program of one of a draw's stages. Null when the stage is empty, or does nothing.
inline GpuProgramMetal* GetMetalProgram(GpuProgram* program)
{
    return program && program->GetKind() != GpuProgram::kUnknownKind ? static_cast<GpuProgramMetal*>(program) : nullptr;
}
