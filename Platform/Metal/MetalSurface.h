#pragma once

#include "Host/Gpu/Layer.h"

struct HDROutputSettings;

/// What Metal draws into for a view's layer.
// Provisional: there is no Metal device yet.
struct MetalSurfaceHelper
{
    Host::Gpu::Layer* layer = nullptr;
    Host::Size size{};                        ///< of the image; empty: the layer's
    HDROutputSettings* hdrSettings = nullptr; ///< null: the screen manager's, for the game's window
};
HDROutputSettings& GetSurfaceHDROutputSettings(const MetalSurfaceHelper& surface);

inline void InitMetalSurface(MetalSurfaceHelper& surface, Host::Gpu::Layer& layer)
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
