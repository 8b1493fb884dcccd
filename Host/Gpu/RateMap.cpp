/*
 * Works out how many pixels each layer of a rate map covers, and packs its rates into a list of
 * floats for shaders. MakeRateMap checks the descriptor before it builds the object; the list is
 * made once, in the constructor, and afterwards only measured and copied out.
 */
#include "Host/Gpu/RateMap.h"

#include "Host/Gpu/Commands/CallLog.h"
#include "Host/Gpu/Memory/SoftwareBuffer.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>

namespace Host::Gpu
{
namespace
{
/// Each zone of an axis has the same part of the screen, and as many pixels as its rate asks for.
uint32_t GetPhysicalLength(uint32_t screenLength, const std::vector<float>& rates)
{
    // The mean rate times the length, rounded up: 1920 pixels with rates 1 and 0.5 give 1.5 * 1920
    // / 2 = 1440. The start value 0.0 keeps the sum in double; an integer 0 would cut off each
    // fraction. The rates must not be empty, because their count divides.
    return std::ceil(std::accumulate(rates.begin(), rates.end(), 0.0) * screenLength / rates.size());
}

class RateMap final : public RasterizationRateMap
{
public:
    explicit RateMap(const RasterizationRateMapDescriptor& descriptor) : m_Descriptor(descriptor)
    {
        // For shaders of ours: the number of zones of both axes, then their rates, layer by layer.
        for (const RasterizationRateLayer& layer : descriptor.layers)
        {
            // Counts are stored as floats, too, so that the list has one type. A layer with 2
            // columns and 1 row takes 2 + 3 = 5 floats, or 20 bytes.
            m_Parameters.push_back(layer.horizontal.size());
            m_Parameters.push_back(layer.vertical.size());
            m_Parameters.insert(m_Parameters.end(), layer.horizontal.begin(), layer.horizontal.end());
            m_Parameters.insert(m_Parameters.end(), layer.vertical.begin(), layer.vertical.end());
        }
    }

    Extent GetPhysicalSize(uint32_t layer) const override
    {
        if (layer >= m_Descriptor.layers.size())
            return {0, 0, 0};
        const RasterizationRateLayer& rates = m_Descriptor.layers[layer];
        return {GetPhysicalLength(m_Descriptor.screenSize.width, rates.horizontal),
                GetPhysicalLength(m_Descriptor.screenSize.height, rates.vertical), 1};
    }

    uint64_t GetParameterBufferSize() const override { return m_Parameters.size() * sizeof(float); }

    void CopyParameterData(Buffer& buffer, uint64_t offset) const override
    {
        // Contents that the CPU can't reach come as null, and are refused like a range that
        // doesn't fit; nothing is written then.
        if (!buffer.GetContents() || !static_cast<SoftwareBuffer&>(buffer).Contains(offset, GetParameterBufferSize()))
            return Fault("CopyParameterData: the buffer \"%s\" has no room at %lu", buffer.label.c_str(), offset);
        memcpy(static_cast<char*>(buffer.GetContents()) + offset, m_Parameters.data(), GetParameterBufferSize());
    }

private:
    const RasterizationRateMapDescriptor m_Descriptor;
    std::vector<float> m_Parameters;
};
} // namespace

Ref<RasterizationRateMap> MakeRateMap(const RasterizationRateMapDescriptor& descriptor)
{
    const auto isEmpty = [](const RasterizationRateLayer& layer)
    { return layer.horizontal.empty() || layer.vertical.empty(); };
    // A descriptor without layers is refused as well.
    if (descriptor.layers.empty() || std::ranges::any_of(descriptor.layers, isEmpty))
        return {};
    return new RateMap(descriptor);
}
} // namespace Host::Gpu
