#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstdint>

class Camera;

/// The XR display, for the render loops.
class XRRenderInterface
{
public:
    /// Whether the display's driver moves what is drawn at the last moment, to where the head is by then.
    virtual bool IsLateLatchingEnabled() const = 0;
    // Around the draws of a camera, while it is
    virtual void BeginLateLatchedCamera(Camera& camera) {}
    virtual void EndLateLatchedCamera(Camera& camera) {}

    // Of a renderer's late-latch index
    virtual uint32_t GetLateLatchKind(uint32_t index) const = 0;
    virtual uint32_t GetLateLatchSlot(uint32_t index) const = 0;

protected:
    ~XRRenderInterface() = default;
};
