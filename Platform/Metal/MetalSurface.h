#pragma once

#include "Host/Gpu/Layer.h"

#include <atomic>
#include <functional>

class QuarnDisplaySurfaceMTL;
struct HDROutputSettings;

/// The images of a view's layer, into which Metal draws. Each view that Metal draws for has one:
///
///     InitMetalSurface(m_MetalSurface, m_MetalLayer);
///     m_MetalSurface.size = {1280, 720};
///     UpdateMetalSurface(m_MetalSurface);
///     ...
///     ReleaseMetalSurface(m_MetalSurface);
///
/// The main thread changes it, while the render thread and the screen's refreshes use it.
struct MetalSurfaceHelper
{
    MetalSurfaceHelper();
    ~MetalSurfaceHelper();

    Host::Gpu::Layer* layer = nullptr;
    std::unique_ptr<QuarnDisplaySurfaceMTL> surface; ///< there once the device is
    Host::Size size{};                               ///< of the image; empty: the layer's
    HDROutputSettings* hdrSettings = nullptr;        ///< null: the screen manager's, for the game's window
    std::atomic<bool> isInLiveResize{false};         ///< the user is changing the window's size
};

// --- For the views ---

void InitMetalSurface(MetalSurfaceHelper& helper, Host::Gpu::Layer& layer);
void ReleaseMetalSurface(MetalSurfaceHelper& helper);
/// Sets the window's size in pixels.
void SetMetalDrawableSize(MetalSurfaceHelper& helper, Host::Size size);
/// Call it after the surface's size or the settings have changed. It also carries out what was asked of HDR output.
void UpdateMetalSurface(MetalSurfaceHelper& helper);
HDROutputSettings& GetSurfaceHDROutputSettings(const MetalSurfaceHelper& helper);

// --- For the device ---

/// From now on the device draws into this surface.
void SetActiveMetalSurface(MetalSurfaceHelper& helper);
/// Returns null without an active surface, or while it has no textures.
QuarnDisplaySurfaceMTL* GetActiveMetalSurface();
/// Call it before the device goes, and all textures with it.
void DestroyMetalSurfaces();
/// Visits the surfaces one after the other. None comes or goes meanwhile.
void VisitMetalSurfaces(const std::function<void(QuarnDisplaySurfaceMTL&)>& visit);

/// Makes frames wait for the display as long as the quality settings say.
void ApplyQualityVSyncCount();
