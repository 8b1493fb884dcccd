/*
 * Builds compute pipelines whose kernels fetch vertices through Metal's stage input.
 * DescribeStageInput turns the key's declaration, strides and index size into attributes and
 * buffer layouts, and CreateStageInputPipeline adds them if the key has a vertex program. The
 * bindings follow from firstBinding, so the caller has to bind its streams and indices by the same
 * rule.
 */
#include "Platform/Metal/Draws/StageInputPipelines.h"

#include "Platform/Metal/GpuProgramMetal.h"
#include "Platform/Metal/Programs/ComputePipelines.h"
#include "Platform/Metal/Resources/MetalFormats.h"
#include "Runtime/GfxDevice/VertexDeclarationTable.h"

static Gpu::StageInputDescriptor DescribeStageInput(const StageInputPipelineKey& key)
{
    constexpr uint32_t kConstantStride = 16;
    Gpu::StageInputDescriptor input;
    const VertexInputs& inputs = key.vertexProgram->GetVertexInputs();
    for (uint32_t channel = 0; channel < kShaderChannelCount; ++channel)
    {
        const int slot = inputs.slots[channel];
        if (!(inputs.channels >> channel & 1) || slot < 0 || slot >= int(Gpu::kMaxBufferBindings))
            continue;
        // Without a vertex declaration, all attributes read zeros from the first stream.
        const ChannelInfo info =
            key.declaration ? key.declaration->GetLayout().channels[channel] : ChannelInfo{.dimension = 4};
        const uint32_t binding = key.firstBinding + info.stream;
        if (info.stream >= std::size(key.strides) || binding >= Gpu::kMaxBufferBindings)
            continue;
        input.attributes[slot] = {GetMetalVertexFormat(info.format, info.dimension), info.offset, binding};
        // A stride of 0 gives every thread the same data, for which Metal wants a step rate of 0.
        // Otherwise thread x reads vertex x, or the vertex that index x names. With kNoStream the
        // binding gets no layout here.
        const uint8_t stride = key.strides[info.stream];
        if (stride == 0 || !key.declaration)
            input.layouts[binding] = {kConstantStride, Gpu::StepFunction::Constant, 0};
        else if (stride != MetalPipelineKey::kNoStream)
            input.layouts[binding] = {stride, key.indexSize != 0 ? Gpu::StepFunction::ThreadPositionInGridXIndexed
                                                                 : Gpu::StepFunction::ThreadPositionInGridX};
    }
    if (key.indexSize != 0)
    {
        input.indexType = key.indexSize == 4 ? Gpu::IndexType::UInt32 : Gpu::IndexType::UInt16;
        input.indexBufferIndex = key.firstBinding - 1U;
    }
    return input;
}

Gpu::Ref<Gpu::ComputePipelineState> CreateStageInputPipeline(const StageInputPipelineKey& key)
{
    Gpu::ComputePipelineDescriptor descriptor = MakeComputePipelineDescriptor(*key.function, key.threadCount);
    // A kernel that reads just buffers has no vertex program in its key.
    if (key.vertexProgram)
        descriptor.stageInputDescriptor = DescribeStageInput(key);
    return CreateComputePipelineState(descriptor);
}
