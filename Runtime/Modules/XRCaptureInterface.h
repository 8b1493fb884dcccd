#pragma once

#include "Runtime/Graphics/Image.h"
#include "Runtime/Modules/ModuleInterfaces.h"

#include <memory>

/// Pictures of what a head-mounted display shows.
class XRCaptureInterface
{
public:
    virtual bool IsActive() { return false; }
    /// Captures one eye, or both side by side, as scripts number these modes.
    virtual void SetCaptureParameters(int32_t width, int32_t height, int32_t stereoMode) {}
    virtual std::unique_ptr<Image> Capture() { return nullptr; } ///< null when there is none

protected:
    ~XRCaptureInterface() = default;
};
