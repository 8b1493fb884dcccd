/*
 * Answers requests for a Metal GPU program with fixed results: creation from source text returns
 * false, functions and pipelines come back as null references, and the factory returns null.
 * Callers have to test for that.
 */
#include "Platform/Metal/GpuProgramMetal.h"

// Provisional: nothing is compiled yet.

GpuProgramMetal::~GpuProgramMetal() = default;

bool GpuProgramMetal::HasStage(ShaderType stage) const
{
    // A program has exactly one stage, since the stage's number must equal m_Kind.
    return int32_t(stage) == m_Kind;
}

bool GpuProgramMetal::CreateFromSourceText(std::string_view source, const char* entryName)
{
    return false;
}

Gpu::Ref<Gpu::Function> GpuProgramMetal::GetFunction(RemapKey key)
{
    return {};
}

Gpu::Ref<Gpu::RenderPipelineState> GpuProgramMetal::GetCachedPipeline(const MetalPipelineKey& key)
{
    return {};
}

void GpuProgramMetal::CreateCachedPipelineAsync(const MetalPipelineKey& key, const JobFence& dependsOn,
                                                PipelineCreationQueue* queue)
{
}

void GpuProgramMetal::SetStageInStrides(uint32_t controlPointStride, uint32_t patchStride) {}

GpuProgram* CreateGpuProgramMetal(uint32_t programType, const dynamic_array<uint8_t>& code,
                                  GpuProgramCreationRecord& output)
{
    return nullptr;
}
