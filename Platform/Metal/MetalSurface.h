#pragma once

#include "Host/Gpu/Layer.h"

#include <atomic>
#include <functional>

class QuarnDisplaySurfaceMTL;
struct HDROutputSettings;

/// What Metal draws into for a view's layer. Each view that Metal draws for has one:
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
/// The window's size in pixels.
void SetMetalDrawableSize(MetalSurfaceHelper& helper, Host::Size size);
/// After its size or the settings have changed. What was asked of HDR output is done here.
void UpdateMetalSurface(MetalSurfaceHelper& helper);
HDROutputSettings& GetSurfaceHDROutputSettings(const MetalSurfaceHelper& helper);

// --- For the device ---

/// It draws into this one from now on.
void SetActiveMetalSurface(MetalSurfaceHelper& helper);
/// Null without one, or while it has no textures.
QuarnDisplaySurfaceMTL* GetActiveMetalSurface();
/// Before the device goes: all textures do.
void DestroyMetalSurfaces();
/// One after the other. None comes or goes meanwhile.
void VisitMetalSurfaces(const std::function<void(QuarnDisplaySurfaceMTL&)>& visit);

/// Frames wait for the display as often as the quality settings say.
void ApplyQualityVSyncCount();
