#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Runtime/GfxDevice/FoveatedRenderingConfiguration.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"

#include <algorithm>
#include <cstring>

static bool HasRateMaps()
{
    return GetGraphicsCaps().m_FoveatedRenderingCaps && GetMetalCaps().appleGPUFamily >= 6;
}

/// Returns the share of pixels for each zone along one axis. The zone in focus has all pixels, and others have fewer
/// the farther away they are. Of two equally distant zones, the one nearer to the focus has more.
static std::vector<float> MakeZoneRates(float focus, float level)
{
    if (level == 0.0F)
        return {1.0F};
    constexpr float kRates[] = {1.0F, 0.5F, 0.5F, 0.25F, 0.25F, 0.125F, 0.125F};
    const int count = level * 3 >= 2 ? 7 : level * 3 >= 1 ? 5 : 3;
    const float place = focus > 0 ? std::min(focus, 1.0F) * count : 0;
    const int center = std::min(int(place), count - 1);
    const int nearerSide = place - int(place) < 0.5F ? -1 : 1;

    std::vector<float> rates(count);
    rates[center] = kRates[0];
    const float* next = kRates + 1;
    for (int distance = 1; distance < count; ++distance)
        for (const int side : {nearerSide, -nearerSide})
            if (const int zone = center + side * distance; zone >= 0 && zone < count)
                rates[zone] = *next++;
    return rates;
}

void MetalContext::SetRasterizationRateMode(uint32_t mode)
{
    if (!GetGraphicsCaps().m_FoveatedRenderingCaps)
        return;
    m_RasterizationRateMode = mode;
    m_IsRateMapRequested |= mode == 1;
}

void MetalContext::BeginRasterizationRateFrame()
{
    m_RasterizationRateMode = 0;
    m_IsRateMapRequested = false;
}

void MetalContext::SetRasterizationRateParams(const FoveatedRenderingConfiguration* parameters)
{
    if (!parameters || !GetGraphicsCaps().m_FoveatedRenderingCaps)
        return;
    m_RateParameters = parameters;
    if (HasRateMaps())
        RebuildRasterizationRateMaps();
}

void MetalContext::RebuildRasterizationRateMaps()
{
    const FoveatedRenderingConfiguration& parameters = *m_RateParameters;
    const auto makeMap = [&](bool isUpsideDown)
    {
        Gpu::RasterizationRateMapDescriptor descriptor;
        descriptor.screenSize = {uint32_t(std::max(parameters.screenWidth, 0)),
                                 uint32_t(std::max(parameters.screenHeight, 0)), 1};
        for (const auto& [x, y] : parameters.focuses)
            descriptor.layers.push_back(
                {MakeZoneRates(x, parameters.level), MakeZoneRates(isUpsideDown ? 1.0F - y : y, parameters.level)});
        return GetMetalDevice()->NewRasterizationRateMap(descriptor);
    };
    m_RateMaps[0] = makeMap(false);
    m_RateMaps[1] = makeMap(true);
    const Gpu::Extent physical = GetRasterizationRatePhysicalSize();
    parameters.physicalWidth = int32_t(physical.width);
    parameters.physicalHeight = int32_t(physical.height);

    // Shaders get the sizes, followed by the parameters of the rate map.
    const float sizes[] = {float(physical.width), float(physical.height), float(parameters.screenWidth),
                           float(parameters.screenHeight)};
    const uint64_t mapSize = m_RateMaps[0] ? m_RateMaps[0]->GetParameterBufferSize() : 0;
    m_RateParameterBuffer = GetMetalDevice()->NewBuffer(sizeof(sizes) + mapSize, Gpu::kStorageModeShared);
    memcpy(m_RateParameterBuffer->GetContents(), sizes, sizeof(sizes));
    if (m_RateMaps[0])
        m_RateMaps[0]->CopyParameterData(*m_RateParameterBuffer, sizeof(sizes));
}

bool MetalContext::IsRasterizationRateMapActive() const
{
    return m_Pass && m_Pass->rasterizationRateMap && m_RateParameters->level > 0.0F;
}

Gpu::Extent MetalContext::GetRasterizationRateScreenSize() const
{
    if (!HasRateMaps() || !m_RateParameters)
        return {0, 0, 0};
    return {uint32_t(m_RateParameters->screenWidth), uint32_t(m_RateParameters->screenHeight), 1};
}

Gpu::Extent MetalContext::GetRasterizationRatePhysicalSize() const
{
    if (!HasRateMaps() || !m_RateMaps[0])
        return {0, 0, 0};
    const Gpu::Extent a = m_RateMaps[0]->GetPhysicalSize(0);
    const Gpu::Extent b = m_RateMaps[0]->GetPhysicalSize(1);
    return {std::max(a.width, b.width), std::max(a.height, b.height), std::max(a.depth, b.depth)};
}
