#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstdint>

class Camera;

/// The functions of the UI canvases for the rest of the engine, in the order in which a frame calls them.
class UIRenderingInterface
{
public:
    /// Canvases take their places, scripts make their last changes, and batches are made. `isStandalone` means that a
    /// script lets a camera render by itself: some canvases don't want to be resized for that.
    virtual void UpdateCanvasesForRendering(bool isStandalone) = 0;

    // Canvases that don't lie above the whole screen become renderers of the cameras that see them: of all, of those
    // that draw for a display (again, for another eye), or of one, whether it is on or not.

    virtual void EmitCanvasGeometry() = 0;
    virtual void EmitGeometryForDisplay(int32_t display) = 0;
    virtual void EmitGeometryForCamera(Camera& camera) = 0;

    virtual bool HasContentForDisplay(int32_t display) = 0;
    /// Called after the cameras of the display.
    virtual void RenderOverlays(int32_t display) = 0;

protected:
    ~UIRenderingInterface() = default;
};
