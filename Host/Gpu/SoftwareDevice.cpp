/*
 * Makes the objects of a graphics device that works in software: queues, memory, libraries,
 * pipelines and small states. Requests are checked before anything is made, and what can't be made
 * comes back as an empty Ref. Buffers and heaps report some mistakes with Fault, while pipelines
 * describe theirs in an Error. For pipelines, the descriptor is compared with what the compiled
 * functions say about their attributes and varyings. States that need no work of their own only
 * keep their descriptor.
 */
#include "Host/Gpu/SoftwareDevice.h"

#include "Host/Gpu/Commands/CallLog.h"
#include "Host/Gpu/Commands/SoftwareCounterSampleBuffer.h"
#include "Host/Gpu/Memory/SoftwareTexture.h"
#include "Host/Gpu/RateMap.h"
#include "Host/Gpu/Shaders/CompiledShader.h"

#include <algorithm>
#include <cstring>

namespace Host::Gpu
{
namespace
{
/// Objects that are nothing but what they were made from.
template <class State, class Descriptor>
struct Described final : State
{
    // The base depends on a template parameter, so its members are found only through "this".
    explicit Described(const Descriptor& descriptor)
    {
        this->m_Descriptor = descriptor;
        this->label = descriptor.label;
    }
};
} // namespace

Ref<CommandQueue> SoftwareDevice::NewCommandQueue(uint32_t maxCommandBufferCount)
{
    return new SoftwareCommandQueue(maxCommandBufferCount);
}

Ref<Buffer> SoftwareDevice::NewBuffer(uint64_t length, ResourceOptions options)
{
    // An empty or memoryless buffer is a mistake of the caller and goes to Fault. One that is
    // merely too long gives an empty Ref without it, so callers have to test the result. The last
    // argument of SoftwareBuffer is true only for managed storage on a device without unified
    // memory.
    if (!length || Gpu::GetStorageMode(options) == StorageMode::Memoryless)
        Fault("NewBuffer: buffers have a length, and memory");
    else if (length <= GetDescriptor().maxBufferLength)
        return new SoftwareBuffer(Memory(length), length, options, nullptr,
                                  Gpu::GetStorageMode(options) == StorageMode::Managed && !HasUnifiedMemory());
    return {};
}

Ref<Buffer> SoftwareDevice::NewBuffer(const void* bytes, uint64_t length, ResourceOptions options)
{
    // The other overload checks length and storage, so nothing is copied when it refuses. The
    // caller's bytes are read during this call only, and there have to be "length" of them.
    const Ref<Buffer> buffer = NewBuffer(length, options);
    if (!buffer)
        return {};
    // The bytes go into the data of the GPU's side, and ShowToCpu has to follow the copy, not
    // precede it.
    memcpy(static_cast<SoftwareBuffer&>(*buffer).GetGpuData(), bytes, length);
    static_cast<SoftwareBuffer&>(*buffer).ShowToCpu();
    return buffer;
}

Ref<Texture> SoftwareDevice::NewTexture(const TextureDescriptor& descriptor)
{
    // The descriptor is checked first, so the size is computed from a valid one only. A texture
    // larger than the recommended working set gives an empty Ref, without a Fault from here.
    if (!SoftwareTexture::Check(*this, descriptor))
        return {};
    const uint64_t size = SoftwareTexture::ComputeSize(descriptor);
    if (size > GetDescriptor().recommendedMaxWorkingSetSize)
        return {};
    return new SoftwareTexture(*this, descriptor, Memory(size), nullptr);
}

Ref<Fence> SoftwareDevice::NewFence()
{
    return new Fence;
}

Ref<Heap> SoftwareDevice::NewHeap(const HeapDescriptor& descriptor)
{
    const StorageMode storage = Gpu::GetStorageMode(descriptor.resourceOptions);
    // Managed and memoryless heaps are refused along with empty ones.
    if (!descriptor.size || (storage != StorageMode::Private && storage != StorageMode::Shared))
    {
        Fault("NewHeap: heaps have a size, and are private or shared");
        return {};
    }
    return new SoftwareHeap(*this, descriptor);
}

static SizeAndAlign AlignSize(uint64_t size, uint64_t alignment)
{
    // Rounds up to a multiple: 300 with an alignment of 256 gives (300 + 255) / 256 = 2, so 512. A
    // size that already fits stays as it is.
    return {(size + alignment - 1) / alignment * alignment, alignment};
}

SizeAndAlign SoftwareDevice::GetHeapBufferSizeAndAlign(uint64_t length, ResourceOptions options) const
{
    // The same alignment for all options, which aren't looked at.
    return AlignSize(length, 256);
}

SizeAndAlign SoftwareDevice::GetHeapTextureSizeAndAlign(const TextureDescriptor& descriptor) const
{
    // Textures are placed more coarsely than buffers: 5000 bytes take 8192.
    return AlignSize(SoftwareTexture::ComputeSize(descriptor), 4096);
}

Extent SoftwareDevice::GetSparseTileSize(TextureType type, PixelFormat format, uint32_t sampleCount) const
{
    const PixelCodec& codec = PixelCodec::Get(format);
    // A format without bytes has no tile, and would keep the loop below from ending, as zero
    // doubled stays zero.
    if (!codec.bytes)
        return {0, 0, 0};
    Extent blocks = {1, 1, 1}; // as near to a square as a tile's bytes allow
    // Each step doubles the bytes and the shorter side, the width first when both are equal. If a
    // tile had 16384 bytes, blocks of 4 bytes with one sample would double 12 times, to 64 by 64,
    // and blocks of 8 bytes 11 times, to 64 by 32.
    for (uint64_t size = codec.bytes * sampleCount; size * 2 <= GetSparseTileSizeInBytes(); size *= 2)
        (blocks.width <= blocks.height ? blocks.width : blocks.height) *= 2;
    // From blocks to pixels: 64 by 32 blocks of 4 by 4 pixels cover 256 by 128.
    return {blocks.width * codec.blockWidth, blocks.height * codec.blockHeight, 1};
}

Ref<Library> SoftwareDevice::NewLibrary(std::string_view source, const CompileOptions& options,
                                        std::optional<Error>& error)
{
    // The options have no influence here; the library depends on the text alone.
    return MakeLibrary(source, error);
}

/// Names an attribute that no buffer has, or returns nothing.
static std::string FindMissingAttribute(const CompiledFunction& function, const VertexDescriptor& buffers)
{
    for (const CompiledAttribute& attribute : function.attributes)
    {
        // An attribute counts as given only with a format and with a stride in the layout of its
        // buffer. The function's own index picks the entry.
        const VertexAttribute& given = buffers.attributes[attribute.index];
        if (given.format == VertexFormat::Invalid || !buffers.layouts[given.bufferIndex].stride)
            return std::string("The function \"") + function.name + "\" lacks its attribute \"" + attribute.name +
                   "\".";
    }
    return {};
}

/// Tells what the pipeline's functions miss. Empty when they have everything.
static std::string FindMistake(const RenderPipelineDescriptor& descriptor)
{
    // The order matters: a function has to exist before it is looked into, and be of the right
    // kind before its attributes or varyings mean anything. The first mistake found is the one
    // reported.
    if (!descriptor.vertexFunction)
        return "The pipeline has no vertex function.";
    const auto& vertex = static_cast<const SoftwareFunction&>(*descriptor.vertexFunction).compiled;
    if (vertex.kind != FunctionKind::Vertex)
        return std::string("The function \"") + vertex.name + "\" is no vertex function.";
    if (const std::string missing = FindMissingAttribute(vertex, descriptor.vertexDescriptor); !missing.empty())
        return missing;
    // Pipelines may do without a fragment function, and then there are no varyings to match.
    if (!descriptor.fragmentFunction)
        return {};
    const auto& fragment = static_cast<const SoftwareFunction&>(*descriptor.fragmentFunction).compiled;
    if (fragment.kind != FunctionKind::Fragment)
        return std::string("The function \"") + fragment.name + "\" is no fragment function.";
    // Only what the fragment function reads has to be there. Further results of the vertex
    // function are allowed.
    for (const Varying& varying : fragment.varyings)
    {
        // Compares the characters of the names, since the two functions may come from different
        // texts.
        const auto isSame = [&](const Varying& other) { return std::string_view(other.name) == varying.name; };
        if (std::ranges::none_of(vertex.varyings, isSame))
            return std::string("The vertex function has no result \"") + varying.name + "\" for the fragment function.";
    }
    return {};
}

Ref<RenderPipelineState> SoftwareDevice::NewRenderPipelineState(const RenderPipelineDescriptor& descriptor,
                                                                std::optional<Error>& error)
{
    // The error is set only on failure; on success the caller's value stays untouched.
    if (const std::string mistake = FindMistake(descriptor); !mistake.empty())
    {
        error = Error{mistake, ""};
        return {};
    }
    return new Described<RenderPipelineState, RenderPipelineDescriptor>(descriptor);
}

Ref<ComputePipelineState> SoftwareDevice::NewComputePipelineState(const ComputePipelineDescriptor& descriptor,
                                                                  std::optional<Error>& error)
{
    constexpr uint32_t kMaxThreads = 1024;
    struct State final : ComputePipelineState
    {
        explicit State(const ComputePipelineDescriptor& descriptor)
        {
            m_Descriptor = descriptor;
            label = descriptor.label;
            // Zero means that the caller has no wish, and gives the upper limit of 1024.
            const uint32_t wanted = descriptor.maxTotalThreadsPerThreadgroup;
            m_MaxTotalThreadsPerThreadgroup = wanted ? wanted : kMaxThreads;
        }
    };
    // The first test also guards the casts in the next one, which needs an existing function.
    // Without a stage input descriptor, a default one is checked in its place.
    const Ref<Function>& function = descriptor.computeFunction;
    if (!function || static_cast<const SoftwareFunction&>(*function).compiled.kind != FunctionKind::Kernel)
        error = Error{"The pipeline has no kernel.", ""};
    else if (const std::string missing =
                 FindMissingAttribute(static_cast<const SoftwareFunction&>(*function).compiled,
                                      descriptor.stageInputDescriptor.value_or(StageInputDescriptor()));
             !missing.empty())
        error = Error{missing, ""};
    else if (descriptor.maxTotalThreadsPerThreadgroup > kMaxThreads)
        error = Error{"The pipeline wants too many threads in a group.", ""};
    else
        return new State(descriptor);
    return {};
}

Ref<DepthStencilState> SoftwareDevice::NewDepthStencilState(const DepthStencilDescriptor& descriptor)
{
    return new Described<DepthStencilState, DepthStencilDescriptor>(descriptor);
}

Ref<SamplerState> SoftwareDevice::NewSamplerState(const SamplerDescriptor& descriptor)
{
    return new Described<SamplerState, SamplerDescriptor>(descriptor);
}

Ref<RasterizationRateMap> SoftwareDevice::NewRasterizationRateMap(const RasterizationRateMapDescriptor& descriptor)
{
    // Devices below family 6 get an empty Ref, whatever the descriptor says.
    return GetDescriptor().appleFamily >= 6 ? MakeRateMap(descriptor) : nullptr;
}

Ref<CounterSampleBuffer> SoftwareDevice::NewCounterSampleBuffer(const CounterSampleBufferDescriptor& descriptor)
{
    // Timestamps are the only counters, and a buffer for no samples isn't made.
    if (descriptor.counterSet != kCounterSetTimestamp || !descriptor.sampleCount)
        return {};
    return new SoftwareCounterSampleBuffer(descriptor.sampleCount);
}

void SoftwareDevice::SampleTimestamps(uint64_t& cpuTimestamp, uint64_t& gpuTimestamp) const
{
    // The clock is read once, so that both values tell the same moment and can be used to convert
    // one scale to the other. The time is in seconds: 2.5 gives 2500000000 nanoseconds for the
    // CPU, and 2.5 times kGpuTicksPerSecond for the GPU.
    const double now = GetGpuTime();
    cpuTimestamp = uint64_t(now * 1e9);
    gpuTimestamp = uint64_t(now * kGpuTicksPerSecond);
}
} // namespace Host::Gpu
