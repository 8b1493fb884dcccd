#include "Platform/Metal/MetalSurface.h"

#include "Platform/macOS/ScreenManager.h"
#include "Runtime/Graphics/GraphicsFormat.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

HDROutputSettings& GetSurfaceHDROutputSettings(const MetalSurfaceHelper& surface)
{
    return surface.hdrSettings ? *surface.hdrSettings : GetScreenManager().GetHDROutputSettings();
}

void UpdateMetalSurface(MetalSurfaceHelper& surface)
{
    struct Output
    {
        Host::Gpu::LayerColorSpace colorSpace;
        uint32_t gamut; // as scripts number them
        GraphicsFormat format;
    };
    constexpr Output kStandard = {Host::Gpu::LayerColorSpace::SRGB, 0, kFormatNone};
    constexpr Output kTenBits = {Host::Gpu::LayerColorSpace::ITUR_2100_PQ, 4, kFormatRGB10A2_UNorm};
    constexpr Output kSixteenBits = {Host::Gpu::LayerColorSpace::ExtendedLinearITUR_2020, 2, kFormatRGBA16_SFloat};

    HDROutputSettings& settings = GetSurfaceHDROutputSettings(surface);
    const bool isWanted = settings.m_HDRModeChangeRequested ? !settings.m_Active : settings.m_RequestedHDRMode;
    settings.m_Active = isWanted && settings.IsAvailable();
    settings.m_HDRModeChangeRequested = false;
    const Output& output = !settings.m_Active                     ? kStandard
                           : GetPlayerSettings().hdrBitDepth == 0 ? kTenBits
                                                                  : kSixteenBits;
    settings.m_DisplayColorGamut = output.gamut;
    settings.m_GraphicsFormat = output.format;
    surface.layer->colorSpace = output.colorSpace;
    surface.layer->wantsExtendedDynamicRangeContent = settings.m_Active;
}
