/*
 * Makes the queues, buffers, textures, heaps, states and libraries of a graphics device whose work
 * the processor does itself, and hands them out through the common Device interface. What the card
 * can do comes from the descriptor, which the base class keeps: here it decides whether memory is
 * unified. The methods that compile or combine shaders also take an error, so a caller must look
 * at that as well as at the reference that comes back.
 */
#pragma once

#include "Host/Gpu/Device.h"

namespace Host::Gpu
{
/// A card that the processor plays.
class SoftwareDevice final : public Device
{
public:
    explicit SoftwareDevice(const DeviceDescriptor& descriptor) : Device(descriptor) {}

    /// Managed resources need no second copy then.
    bool HasUnifiedMemory() const { return GetDescriptor().appleFamily; }

    // The count is a limit: once so many command buffers are under way, NewCommandBuffer of this
    // queue waits until one is done.
    Ref<CommandQueue> NewCommandQueue(uint32_t maxCommandBufferCount) override;
    Ref<Buffer> NewBuffer(uint64_t length, ResourceOptions options) override;
    Ref<Buffer> NewBuffer(const void* bytes, uint64_t length, ResourceOptions options) override;
    Ref<Texture> NewTexture(const TextureDescriptor& descriptor) override;
    Ref<Fence> NewFence() override;
    Ref<Heap> NewHeap(const HeapDescriptor& descriptor) override;
    SizeAndAlign GetHeapBufferSizeAndAlign(uint64_t length, ResourceOptions options) const override;
    SizeAndAlign GetHeapTextureSizeAndAlign(const TextureDescriptor& descriptor) const override;
    // For pixels of four bytes this makes tiles of 64 by 64, as 64 * 64 * 4 = 16384.
    uint64_t GetSparseTileSizeInBytes() const override { return 16384; }
    Extent GetSparseTileSize(TextureType type, PixelFormat format, uint32_t sampleCount) const override;
    Ref<Library> NewLibrary(std::string_view source, const CompileOptions& options,
                            std::optional<Error>& error) override;
    Ref<RenderPipelineState> NewRenderPipelineState(const RenderPipelineDescriptor& descriptor,
                                                    std::optional<Error>& error) override;
    Ref<ComputePipelineState> NewComputePipelineState(const ComputePipelineDescriptor& descriptor,
                                                      std::optional<Error>& error) override;
    Ref<DepthStencilState> NewDepthStencilState(const DepthStencilDescriptor& descriptor) override;
    Ref<SamplerState> NewSamplerState(const SamplerDescriptor& descriptor) override;
    Ref<RasterizationRateMap> NewRasterizationRateMap(const RasterizationRateMapDescriptor& descriptor) override;
    std::vector<std::string> GetCounterSets() const override { return {kCounterSetTimestamp}; }
    Ref<CounterSampleBuffer> NewCounterSampleBuffer(const CounterSampleBufferDescriptor& descriptor) override;
    void SampleTimestamps(uint64_t& cpuTimestamp, uint64_t& gpuTimestamp) const override;
};
} // namespace Host::Gpu
