#pragma once

#include "Host/Gpu/CommandBuffer.h"
#include "Host/Gpu/Heap.h"

namespace Host::Gpu
{
/// The places at which a GPU can note its time.
enum class CounterSamplingPoint : uint8_t
{
    DrawBoundary = 1,
    DispatchBoundary = 2,
    BlitBoundary = 4
};

/// Describes a graphics card and its abilities.
struct DeviceDescriptor
{
    std::string name;
    uint64_t registryID = 0;
    bool isLowPower = false;
    bool isRemovable = false;
    std::vector<uint32_t> displays; ///< numbers of the screens that it drives

    uint32_t appleFamily = 0; ///< the highest of 1 to 7; 0: none
    uint32_t macFamily = 0;   ///< 1 or 2; 0: none
    uint64_t maxBufferLength = 1ull << 30;
    uint64_t recommendedMaxWorkingSetSize = 4ull << 30;
    uint32_t sampleCounts = 1 | 2 | 4;  ///< bits, which are the counts themselves
    uint32_t counterSamplingPoints = 0; ///< of CounterSamplingPoint
    bool areProgrammableSamplePositionsSupported = false;
    bool supports32BitMSAA = true;
    bool supports32BitFloatFiltering = true;
    bool isDebugDevice = false; ///< developer tools watch it
};

/// A graphics card, and the maker of all that it works with. Any thread may ask it.
///
///     for (const Ref<Device>& device : Host::Gpu::CopyAllDevices())
///         printf("%s\n", device->GetDescriptor().name.c_str());
///
/// This machine has none that the engine could use. Instead, the layer imitates on the processor those that SetDevices
/// describes.
class Device : public Object
{
public:
    const DeviceDescriptor& GetDescriptor() const { return m_Descriptor; }
    const std::string& GetName() const { return m_Descriptor.name; }

    /// Families are 1001 and up for Apple's, 2001 and 2002 for the Mac's.
    bool SupportsFamily(uint32_t family) const;
    /// Older systems ask this instead: 10000 for the Mac's first family, 10005 for the second.
    bool SupportsFeatureSet(uint32_t featureSet) const;
    bool SupportsTextureSampleCount(uint32_t count) const;
    bool SupportsCounterSampling(CounterSamplingPoint point) const;

    virtual Ref<CommandQueue> NewCommandQueue(uint32_t maxCommandBufferCount) = 0;

    /// These return null when the buffer would be too long.
    virtual Ref<Buffer> NewBuffer(uint64_t length, ResourceOptions options) = 0;
    virtual Ref<Buffer> NewBuffer(const void* bytes, uint64_t length, ResourceOptions options) = 0;
    /// Returns null when there is no memory for it.
    virtual Ref<Texture> NewTexture(const TextureDescriptor& descriptor) = 0;
    virtual Ref<Fence> NewFence() = 0;

    virtual Ref<Heap> NewHeap(const HeapDescriptor& descriptor) = 0;
    virtual SizeAndAlign GetHeapBufferSizeAndAlign(uint64_t length, ResourceOptions options) const = 0;
    virtual SizeAndAlign GetHeapTextureSizeAndAlign(const TextureDescriptor& descriptor) const = 0;
    virtual uint64_t GetSparseTileSizeInBytes() const = 0;
    virtual Extent GetSparseTileSize(TextureType type, PixelFormat format, uint32_t sampleCount) const = 0;

    /// Compiles a text. An error may also come beside a library: then it is a warning.
    virtual Ref<Library> NewLibrary(std::string_view source, const CompileOptions& options,
                                    std::optional<Error>& error) = 0;
    virtual Ref<RenderPipelineState> NewRenderPipelineState(const RenderPipelineDescriptor& descriptor,
                                                            std::optional<Error>& error) = 0;
    virtual Ref<ComputePipelineState> NewComputePipelineState(const ComputePipelineDescriptor& descriptor,
                                                              std::optional<Error>& error) = 0;
    virtual Ref<DepthStencilState> NewDepthStencilState(const DepthStencilDescriptor& descriptor) = 0;
    virtual Ref<SamplerState> NewSamplerState(const SamplerDescriptor& descriptor) = 0;
    virtual Ref<RasterizationRateMap> NewRasterizationRateMap(const RasterizationRateMapDescriptor& descriptor) = 0;

    /// The names that a CounterSampleBufferDescriptor may have.
    virtual std::vector<std::string> GetCounterSets() const = 0;
    virtual Ref<CounterSampleBuffer> NewCounterSampleBuffer(const CounterSampleBufferDescriptor& descriptor) = 0;
    /// Reads both clocks at the same moment. The CPU's counts nanoseconds.
    virtual void SampleTimestamps(uint64_t& cpuTimestamp, uint64_t& gpuTimestamp) const = 0;

protected:
    explicit Device(DeviceDescriptor descriptor) : m_Descriptor(std::move(descriptor)) {}

private:
    DeviceDescriptor m_Descriptor;
};

std::vector<Ref<Device>> CopyAllDevices();
/// The device that the system would take. Null when there is none.
Ref<Device> CreateSystemDefaultDevice();
/// The device that drives the screen, or null.
Ref<Device> CopyDeviceOfDisplay(uint32_t display);

/// Whether this release of the system has a class or constant that others lack, such as "MTLCaptureDescriptor".
bool HasSymbol(std::string_view name);

/// Chooses the graphics cards that there are from now on. At first there are none, unless the environment has
/// HOST_GPU_DEVICES=1, which stands for the discrete one below. Call it before the engine starts.
void SetDevices(std::vector<DeviceDescriptor> devices);

/// Describes a device whose memory is the processor's, too, of Apple's seventh family.
DeviceDescriptor DescribeAppleDevice();
/// Describes a device with memory of its own.
DeviceDescriptor DescribeDiscreteDevice();
} // namespace Host::Gpu
