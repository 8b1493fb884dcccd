#pragma once

#include "Host/Geometry.h"

/// What the system shows of a view.
struct MetalLayer
{
    double contentsScale = 1;  ///< pixels a point
    Host::Size drawableSize{}; ///< in pixels
};

/// What Metal draws into for such a layer.
// Provisional: there is no Metal device yet.
struct MetalSurfaceHelper
{
    MetalLayer* layer = nullptr;
    Host::Size size{}; ///< of the image; empty: the layer's
};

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
/// After its size or the settings have changed.
inline void UpdateMetalSurface(MetalSurfaceHelper& surface) {}

/// Frames wait for the display as often as the quality settings say.
inline void ApplyQualityVSyncCount() {}
/// The window is on another display.
inline void UpdateDisplayLinkDisplay() {}
