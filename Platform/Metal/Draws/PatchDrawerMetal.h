#pragma once

#include "Platform/Metal/Draws/DrawArgumentsMetal.h"
#include "Platform/Metal/GpuProgramMetal.h"
#include "Platform/Metal/Resources/MetalBufferSlice.h"

class GfxDeviceMetalBase;

/// Draws patches that the GPU divides. Kernels do what other devices have vertex and hull stages for: they run before
/// the frame, and write control points, the patches' own data and how finely they are divided into buffers. The
/// program's vertex function reads these, once for each point of the divided patch.
///
///     PatchDrawerMetal drawer(device, setup.key, draw);
///     if (drawer.Prepare())
///         drawer.Draw(range, instances);
class PatchDrawerMetal
{
public:
    PatchDrawerMetal(GfxDeviceMetalBase& device, const MetalPipelineKey& key, const DrawArgumentsMetal& draw);

    /// Returns false when the patches can't be drawn.
    bool Prepare();
    void Draw(const DrawBuffersRange& range, uint32_t instanceCount);

private:
    /// How the work is shared out.
    struct Counts
    {
        uint32_t vertices; ///< without a rest that fills no patch
        uint32_t patches;  ///< of one instance
        uint32_t total;    ///< of all instances
    };

    void PrepareFences();
    Gpu::ComputePipelineState* GetStageInputPipeline(Gpu::Function* function, uint32_t threadCount) const;
    void DrawWithSplitKernels(const Counts& counts, uint32_t instanceCount);
    void DrawWithSingleKernel(const Counts& counts, uint32_t instanceCount);
    /// Memory for what the kernels write. It has no buffer when the size is 0.
    MetalBufferSlice AllocateTransient(uint64_t size) const;
    MetalBufferSlice WriteParameters(uint32_t first, uint32_t second) const;
    void BindVertices(const DrawBuffersRange& range);
    void IssuePatches(const MetalBufferSlice& factors, uint32_t count);

    GfxDeviceMetalBase& m_Device;
    const MetalPipelineKey& m_Key;
    const DrawArgumentsMetal& m_Draw;
    GpuProgramMetal& m_Program;
    const GpuProgramMetal::Tessellation& m_Tessellation;
    const bool m_IsSplit;               // into a kernel for the vertices and one for the patches
    const uint32_t m_KernelBufferCount; // of the vertex stage's, which the kernels need, too
    const uint32_t m_PatchesPerGroup;
    uint32_t m_FirstStream = 0; // binding of the kernels

    Gpu::ComputeCommandEncoder* m_Compute = nullptr;
    Gpu::ComputePipelineState* m_VertexPipeline = nullptr; // reads vertices
    Gpu::ComputePipelineState* m_PatchPipeline = nullptr;  // the second one, if they are split
};
