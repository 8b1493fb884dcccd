#pragma once

#include "Host/Geometry.h"

struct HDROutputSettings;

enum class LayerColorSpace
{
    SRGB,
    ITUR_2100_PQ,
    ExtendedLinearITUR_2020,
};

/// What the system shows of a view.
struct MetalLayer
{
    double contentsScale = 1;  ///< pixels a point
    Host::Size drawableSize{}; ///< in pixels
    bool isMagnifiedSmoothly = true;
    bool isFramebufferOnly = true; ///< nobody reads what it shows
    LayerColorSpace colorSpace = LayerColorSpace::SRGB;
    bool wantsExtendedDynamicRange = false; ///< colours beyond white
};

/// What Metal draws into for such a layer.
// Provisional: there is no Metal device yet.
struct MetalSurfaceHelper
{
    MetalLayer* layer = nullptr;
    Host::Size size{};                        ///< of the image; empty: the layer's
    HDROutputSettings* hdrSettings = nullptr; ///< null: the screen manager's, for the game's window
};
HDROutputSettings& GetSurfaceHDROutputSettings(const MetalSurfaceHelper& surface);

inline void InitMetalSurface(MetalSurfaceHelper& surface, MetalLayer& layer)
{
    surface.layer = &layer;
}
inline void ReleaseMetalSurface(MetalSurfaceHelper& surface)
{
    surface = {};
}
/// The device draws into this one from now on.
inline void SetActiveMetalSurface(MetalSurfaceHelper& surface) {}
/// After its size or the settings have changed. What was asked of HDR output is done here.
void UpdateMetalSurface(MetalSurfaceHelper& surface);

/// Frames wait for the display as often as the quality settings say.
inline void ApplyQualityVSyncCount() {}
/// The window is on another display.
inline void UpdateDisplayLinkDisplay() {}
