#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstdint>

class Camera;

/// The functions of the UI toolkit for the rest of the engine. Its panels are drawn by its scripts.
class UIToolkitModuleInterface
{
public:
    /// Panels in the world become renderers of the cameras that draw for this display (-1: any), or into textures.
    virtual void EmitGeometry(bool isOnScreen, int32_t display) = 0;
    virtual void EmitGeometryForCamera(Camera& camera) = 0; ///< whether it is on or not
    virtual void RenderOverlays() = 0;
    virtual void RenderOffscreen() = 0; ///< instead of overlays, in frames without a window

protected:
    ~UIToolkitModuleInterface() = default;
};
