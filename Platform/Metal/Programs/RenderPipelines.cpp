/*
 * Translates a MetalPipelineKey into a render pipeline. CreateRenderPipelineState fills one
 * descriptor with functions, formats, colors, vertex input and tessellation, and hands it to the
 * device. Vertex input comes from one of three sources: the attributes that tessellation kernels
 * write, the mesh's declaration, or constants if there is neither. Bindings and strides chosen
 * here must match what the draws bind. The small helpers at the end are shared with other code
 * through the header.
 */
#include "Platform/Metal/Programs/RenderPipelines.h"

#include "Platform/Metal/Draws/MetalDrawCaches.h"
#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Platform/Metal/Resources/MetalFormats.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <bit>

namespace
{
// Enough for the largest vertex format, four components of 32 bits.
constexpr uint32_t kConstantStride = 16;

constexpr const char* kChannelNames[kShaderChannelCount] = {
    "vertex",    "normal",    "tangent",   "color",     "texcoord",  "texcoord1",    "texcoord2",
    "texcoord3", "texcoord4", "texcoord5", "texcoord6", "texcoord7", "blendweights", "blendindices"};

// The table follows the order of BlendMode, so a change there needs the same change here. A mode
// past the end counts as Zero.
Gpu::BlendFactor GetBlendFactor(BlendMode mode)
{
    using Factor = Gpu::BlendFactor;
    constexpr Factor kFactors[] = {Factor::Zero,
                                   Factor::One,
                                   Factor::DestinationColor,
                                   Factor::SourceColor,
                                   Factor::OneMinusDestinationColor,
                                   Factor::SourceAlpha,
                                   Factor::OneMinusSourceColor,
                                   Factor::DestinationAlpha,
                                   Factor::OneMinusDestinationAlpha,
                                   Factor::SourceAlphaSaturated,
                                   Factor::OneMinusSourceAlpha};
    return mode < std::size(kFactors) ? kFactors[mode] : Factor::Zero;
}

/// Logical and advanced operations are not there.
Gpu::BlendOperation GetBlendOperation(BlendOp operation)
{
    // The cast relies on both enums numbering the operations alike up to kBlendOpMax; the
    // assertion below checks the last one. Later operations fall back to Add.
    return operation <= kBlendOpMax ? Gpu::BlendOperation(operation) : Gpu::BlendOperation::Add;
}
static_assert(uint8_t(Gpu::BlendOperation::Max) == kBlendOpMax);

/// Programs count from red, the GPU from alpha.
uint8_t ReverseMask(uint32_t mask)
{
    // Bit 0 trades places with bit 3, and bit 1 with bit 2: red and green, 1 | 2 = 3, become 8 | 4
    // = 12.
    return uint8_t((mask & 1) << 3 | (mask & 2) << 1 | (mask & 4) >> 1 | (mask & 8) >> 3);
}

void DescribeColors(const AttachmentFormatKey& formats, const MetalPipelineKey& key,
                    Gpu::RenderPipelineDescriptor& descriptor)
{
    for (uint32_t i = 0; i < formats.colorCount; ++i)
    {
        Gpu::PipelineColorAttachment& color = descriptor.colorAttachments[i];
        color.pixelFormat = Gpu::PixelFormat(formats.colorFormats[i]);
        // The program's mask has four bits for each target. With 0xF3, target 0 gets 3, reversed
        // to 12, and target 1 gets 15. A target that the program doesn't write gets 0 and keeps
        // its contents.
        color.writeMask = ReverseMask(key.fragmentProgram->GetOutputColorMask() >> (4 * i) & 15);
        // Without a blend state, the target takes whatever channels the program writes, unblended.
        if (color.pixelFormat == Gpu::PixelFormat::Invalid || !key.blendState)
            continue;
        const GfxBlendTarget& blend = GetBlendTarget(key.blendState->sourceState, i);
        // The state's mask is used as it is, so it must count from alpha already, unlike the
        // program's.
        color.writeMask &= blend.writeMask;
        if (!IsBlending(blend))
            continue;
        // Metal refuses a pipeline that blends into such a format. Leaving blending off keeps the
        // pipeline usable, and the color replaces what is there.
        if (!IsMetalFormatBlendable(color.pixelFormat))
        {
            PrintfConsole("Metal: Blending not supported for format %d\n", int(color.pixelFormat));
            continue;
        }
        color.isBlendingEnabled = true;
        color.rgbBlendOperation = GetBlendOperation(blend.operation);
        color.alphaBlendOperation = GetBlendOperation(blend.operationAlpha);
        color.sourceRGBBlendFactor = GetBlendFactor(blend.source);
        color.sourceAlphaBlendFactor = GetBlendFactor(blend.sourceAlpha);
        color.destinationRGBBlendFactor = GetBlendFactor(blend.destination);
        color.destinationAlphaBlendFactor = GetBlendFactor(blend.destinationAlpha);
    }
}

// --- Vertices ---

void AddConstantAttribute(Gpu::VertexDescriptor& vertices, const Gpu::Attribute& attribute, uint32_t buffer)
{
    // Constant attributes start at offset 0 of their buffer, so those that share a buffer read the
    // same 16 bytes. Metal demands a step rate of 0 for the constant step function.
    vertices.attributes[attribute.index] = {GetMetalVertexFormatForDataType(attribute.type), 0, buffer};
    vertices.layouts[buffer] = {kConstantStride, Gpu::StepFunction::Constant, 0};
}

void DescribeDeclaration(const MetalPipelineKey& key, const Gpu::Function* function, Gpu::VertexDescriptor& vertices)
{
    const uint32_t base = key.vertexBufferBase;
    const VertexInputs& inputs = key.vertexProgram->GetVertexInputs();
    const VertexChannelLayout& layout = key.declaration->GetLayout();
    // For each stream, the end of the furthest attribute that the program reads. A position of 12
    // bytes at offset 0 and a texture coordinate of 8 bytes at 24 give 32. Zero marks a stream
    // that the program doesn't use.
    uint32_t sizes[MetalPipelineKey::kMostStreams] = {};
    for (uint32_t channel = 0; channel < kShaderChannelCount; ++channel)
    {
        const int slot = inputs.slots[channel];
        // Channels that the program doesn't read are skipped silently, so that a mesh lacking them
        // causes no message.
        if (!(inputs.channels >> channel & 1) || slot < 0 || slot >= int(Gpu::kMaxBufferBindings))
            continue;
        const ChannelInfo& info = layout.channels[channel];
        // A channel in a stream beyond the limits is treated like one that the mesh lacks, since
        // its buffer could not be bound.
        if (info.IsPresent() && info.stream < MetalPipelineKey::kMostStreams &&
            base + info.stream < Gpu::kMaxBufferBindings)
        {
            vertices.attributes[slot] = {GetMetalVertexFormat(info.format, info.dimension), info.offset,
                                         base + info.stream};
            sizes[info.stream] = std::max(sizes[info.stream], info.offset + info.GetSize());
            continue;
        }
        LogError("Missing vertex input: %s, dummy data will be provided", kChannelNames[channel]);
        // The mesh has no format for this channel, so the type comes from the function's own
        // attribute. Without a function, the slot stays undescribed.
        if (function)
            for (const Gpu::Attribute& attribute : function->GetAttributes())
                if (int(attribute.index) == slot)
                    AddConstantAttribute(vertices, attribute, GetMissingStreamBinding(base));
    }
    for (uint32_t stream = 0; stream < MetalPipelineKey::kMostStreams; ++stream)
    {
        const uint8_t stride = key.strides[stream];
        // Both 0 and kNoStream make all vertices read the same element. The stride is then the
        // size in use, and the step rate, which is this flag as a number, is 0 instead of 1.
        const bool isPerVertex = stride != 0 && stride != MetalPipelineKey::kNoStream;
        if (sizes[stream] != 0)
            vertices.layouts[base + stream] = {isPerVertex ? stride : sizes[stream],
                                               isPerVertex ? Gpu::StepFunction::PerVertex : Gpu::StepFunction::Constant,
                                               isPerVertex};
    }
}

// --- Control points and patches, as the tessellation kernels write them ---

/// Places one value after the other.
struct StageInLayout
{
    void Add(Gpu::VertexDescriptor& vertices, const Gpu::Attribute& attribute, uint32_t buffer)
    {
        Gpu::VertexFormat format;
        const uint32_t size = GetMetalDataTypeSize(attribute.type, &format);
        // Each value is aligned to its own size. After a value of 4 bytes at 0, one of 16 goes to
        // offset 16 and ends at 32; another of 4 bytes then ends at 36.
        const uint32_t offset = Align(end, size);
        vertices.attributes[attribute.index] = {format, offset, buffer};
        end = offset + size;
        largest = std::max(largest, size);
    }
    /// Returns the stride.
    uint32_t Finish(Gpu::VertexDescriptor& vertices, uint32_t buffer, Gpu::StepFunction stepFunction) const
    {
        // Rounding up to the largest value keeps it aligned in the next element too: an end of 36
        // with a largest value of 16 gives a stride of 48.
        const uint32_t stride = Align(end, largest);
        if (stride != 0)
            vertices.layouts[buffer] = {stride, stepFunction, 1};
        return stride;
    }
    // An empty layout arrives here with a size of 0, to which nothing can be rounded.
    static uint32_t Align(uint32_t offset, uint32_t size) { return size == 0 ? offset : RoundUp(offset, size); }

    uint32_t end = 0;
    uint32_t largest = 0;
};

void DescribeStageIn(const MetalPipelineKey& key, const Gpu::Function& function, Gpu::VertexDescriptor& vertices)
{
    // Split kernels have fixed bindings. Otherwise control points take the base binding and patch
    // data the next one, which is why CreateRenderPipelineState demands that base + 1 is in range.
    const bool isSplit = key.vertexProgram->HasFlag(kProgramFlagSplitHullKernels);
    const uint32_t controlPointBuffer = isSplit ? kSplitControlPointBinding : key.vertexBufferBase;
    const uint32_t patchBuffer = isSplit ? kSplitPatchBinding : key.vertexBufferBase + 1;
    StageInLayout controlPoints, patches;
    uint32_t factorStride = 0;
    for (const Gpu::Attribute& attribute : function.GetAttributes())
    {
        if (attribute.isPatchControlPointData)
        {
            controlPoints.Add(vertices, attribute, controlPointBuffer);
            continue;
        }
        if (!attribute.isPatchData)
            continue;
        // These names matter for split kernels only. Elsewhere such attributes are ordinary patch
        // data and are packed with the rest.
        const bool isLevel = isSplit && attribute.name == "gl_TessLevel";
        const bool isInner = isSplit && attribute.name == "gl_TessLevelInner";
        const bool isOuter = isSplit && attribute.name == "gl_TessLevelOuter";
        if (!isLevel && !isInner && !isOuter)
        {
            patches.Add(vertices, attribute, patchBuffer);
            continue;
        }
        // The layout is that of Metal's factor buffers, in 16-bit floats. A quad has four edge
        // factors in bytes 0 to 7 and two inner ones in bytes 8 to 11, 12 bytes in all. A
        // triangle's three edges and one inner factor fit into a single Half4 of 8 bytes.
        vertices.attributes[attribute.index] = {isInner ? Gpu::VertexFormat::Half2 : Gpu::VertexFormat::Half4,
                                                isInner ? 8U : 0U, kSplitFactorBinding};
        // Once gl_TessLevel has been seen, the stride stays that of a triangle, whatever order the
        // attributes come in.
        factorStride = isLevel || factorStride == kTriangleFactorBytes ? kTriangleFactorBytes : kQuadFactorBytes;
    }
    if (factorStride != 0)
        vertices.layouts[kSplitFactorBinding] = {factorStride, Gpu::StepFunction::PerPatch, 1};
    // The strides follow from this function's attributes, so the program is told of them. A stride
    // of 0 means that there are no attributes of that sort.
    key.vertexProgram->SetStageInStrides(
        controlPoints.Finish(vertices, controlPointBuffer, Gpu::StepFunction::PerPatchControlPoint),
        patches.Finish(vertices, patchBuffer, Gpu::StepFunction::PerPatch));
}

void DescribeVertices(const MetalPipelineKey& key, const Gpu::Function* function, Gpu::VertexDescriptor& vertices)
{
    // Tessellation comes first, even if there is a declaration: the vertex function then reads
    // what the kernels wrote, not the mesh. In the last case the constants sit at the base
    // binding, as no streams take up the ones before.
    if (key.isTessellated && function)
        DescribeStageIn(key, *function, vertices);
    else if (key.declaration)
        DescribeDeclaration(key, function, vertices);
    else if (function)
        for (const Gpu::Attribute& attribute : function->GetAttributes())
            AddConstantAttribute(vertices, attribute, key.vertexBufferBase);
}
} // namespace

Gpu::PrimitiveType GetMetalPrimitiveType(GfxPrimitiveType topology)
{
    switch (topology)
    {
    case kPrimitiveTriangleStrip:
        return Gpu::PrimitiveType::TriangleStrip;
    case kPrimitiveLines:
        return Gpu::PrimitiveType::Line;
    case kPrimitiveLineStrip:
        return Gpu::PrimitiveType::LineStrip;
    case kPrimitivePoints:
        return Gpu::PrimitiveType::Point;
    default:
        return Gpu::PrimitiveType::Triangle;
    }
}

// Strips and lists fall into the same class, so that draws which differ only in this can share a
// pipeline.
Gpu::PrimitiveTopologyClass GetTopologyClass(GfxPrimitiveType topology)
{
    switch (topology)
    {
    case kPrimitiveLines:
    case kPrimitiveLineStrip:
        return Gpu::PrimitiveTopologyClass::Line;
    case kPrimitivePoints:
        return Gpu::PrimitiveTopologyClass::Point;
    default:
        return Gpu::PrimitiveTopologyClass::Triangle;
    }
}

const GfxBlendTarget& GetBlendTarget(const GfxBlendState& state, uint32_t target)
{
    // Unless targets blend separately, the settings of target 0 count for all of them.
    return state.targets[state.separateMRTBlend ? target : 0];
}

bool IsBlending(const GfxBlendTarget& target)
{
    // One, Zero and Add yield source * 1 + destination * 0, which is the source itself. A
    // difference in alpha alone is enough to count as blending.
    return target.source != kBlendOne || target.destination != kBlendZero || target.sourceAlpha != kBlendOne ||
           target.destinationAlpha != kBlendZero || target.operation != kBlendOpAdd ||
           target.operationAlpha != kBlendOpAdd;
}

Gpu::Ref<Gpu::RenderPipelineState> CreateRenderPipelineState(const MetalPipelineKey& key)
{
    if (!key.vertexProgram || !key.fragmentProgram || key.vertexBufferBase + 1U >= Gpu::kMaxBufferBindings)
        return {};
    GpuProgramMetal& program = *key.vertexProgram;
    const AttachmentFormatKey& formats =
        GetMainMetalDevice()->GetDrawCaches().attachmentFormats.GetRegisteredAttachmentFormat(key.attachmentFormats);
    const auto depthFormat = Gpu::PixelFormat(formats.depthFormat);

    Gpu::RenderPipelineDescriptor descriptor;
    descriptor.label = key.fragmentProgram->GetName().c_str();
    // Remapping concerns the inputs and outputs of fragment programs, so the vertex function has
    // the identity key.
    descriptor.vertexFunction = program.GetFunction(kIdentityRemapKey);
    descriptor.fragmentFunction = key.fragmentProgram->GetFunction(key.fragmentRemapKey);
    // A format with both depth and stencil must be named for both attachments, one with stencil
    // alone only for the second.
    if (!IsMetalStencilOnlyFormat(depthFormat))
        descriptor.depthAttachmentPixelFormat = depthFormat;
    if (MetalFormatHasStencil(depthFormat))
        descriptor.stencilAttachmentPixelFormat = depthFormat;
    descriptor.sampleCount = formats.sampleCount;
    // Coverage taken from alpha needs several samples to spread over.
    descriptor.isAlphaToCoverageEnabled =
        formats.sampleCount > 1 && key.blendState && key.blendState->sourceState.alphaToMask;
    descriptor.isRasterizationEnabled = !key.isRasterizationDisabled;
    DescribeColors(formats, key, descriptor);
    DescribeVertices(key, descriptor.vertexFunction, descriptor.vertexDescriptor);
    const auto topology = Gpu::PrimitiveTopologyClass(key.topologyClass);
    // Programs with this flag state the topology at once. For the others it is left out at first,
    // and added below if the device insists.
    const bool statesTopology = program.HasFlag(kProgramFlagSetInputTopology);
    if (statesTopology)
        descriptor.inputPrimitiveTopology = topology;
    if (key.isTessellated)
    {
        const MetalProgramHeader& header = program.GetHeader();
        // The program may ask for a higher factor than the GPU can do; the lower of the two
        // counts.
        descriptor.tessellation = {.partitionMode = header.tessellationPartitionMode,
                                   .outputWindingOrder = header.tessellationWindingOrder,
                                   .maxFactor =
                                       std::min(header.maxTessellationFactor, GetMetalCaps().maxTessellationFactor),
                                   .factorStepFunction = program.GetTessellation().stepFunction};
    }

    std::optional<Gpu::Error> error;
    Gpu::Ref<Gpu::RenderPipelineState> pipeline = GetMetalDevice()->NewRenderPipelineState(descriptor, error);
    // The property's name in the error text is the sign that the topology was needed, as it is for
    // layered rendering. One more attempt is made with it.
    if (!pipeline && !statesTopology && error && error->description.find("inputPrimitiveTopology") != std::string::npos)
    {
        descriptor.inputPrimitiveTopology = topology;
        // Without the reset, the first attempt's error could be printed even though the second
        // succeeded.
        error.reset();
        pipeline = GetMetalDevice()->NewRenderPipelineState(descriptor, error);
    }
    if (error)
        PrintfConsole("Metal: Error creating pipeline state (%s): %s\n%s", program.GetName().c_str(),
                      error->description.c_str(), error->failureReason.c_str());
    return pipeline;
}
