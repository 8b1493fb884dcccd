#pragma once

#include "Host/Gpu/Buffer.h"

#include <vector>

namespace Host::Gpu
{
/// The rates of one layer: pixels drawn for each pixel of the screen, from column to column and from row to row.
struct RasterizationRateLayer
{
    std::vector<float> horizontal;
    std::vector<float> vertical;
};

struct RasterizationRateMapDescriptor
{
    Extent screenSize;
    std::vector<RasterizationRateLayer> layers;
};

/// Lets a render pass draw fewer pixels where nobody looks.
class RasterizationRateMap : public Object
{
public:
    /// The size that the pass really draws.
    virtual Extent GetPhysicalSize(uint32_t layer) const = 0;

    /// The parameters by which shaders get from places on the screen to those that are drawn.
    virtual uint64_t GetParameterBufferSize() const = 0;
    virtual void CopyParameterData(Buffer& buffer, uint64_t offset) const = 0;
};
} // namespace Host::Gpu
