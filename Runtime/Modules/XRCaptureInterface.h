#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

#include <memory>

class Image;

/// Pictures of what a head-mounted display shows.
class XRCaptureInterface
{
public:
    virtual bool IsActive() = 0;
    /// For one eye, or for both side by side, as scripts number these modes.
    virtual void SetCaptureParameters(int32_t width, int32_t height, int32_t stereoMode) = 0;
    virtual std::unique_ptr<Image> Capture() = 0; ///< null when there is none

protected:
    ~XRCaptureInterface() = default;
};
