#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstdint>

class Camera;
struct TransformHierarchy;

/// The XR display, for the render loops.
class XRRenderInterface
{
public:
    /// Whether the display's driver moves what is drawn at the last moment, to where the head is by then.
    virtual bool IsLateLatchingEnabled() const = 0;
    virtual bool IsLateLatchingDebugEnabled() const { return false; }
    // Called before and after the draws of a camera, while late latching is enabled
    virtual void BeginLateLatchedCamera(Camera& camera) {}
    virtual void EndLateLatchedCamera(Camera& camera) {}

    // The kind of object behind a renderer's late-latch index
    virtual uint32_t GetLateLatchKind(uint32_t index) const = 0;
    virtual uint32_t GetLateLatchSlot(uint32_t index) const = 0;
    /// Gives a renderer on that node a new index. Returns false, and writes nothing, when the driver doesn't move that
    /// node. Any thread may call it.
    virtual bool AssignLateLatchIndex(const TransformHierarchy& hierarchy, uint32_t node, uint16_t& index,
                                      uint32_t kind)
    {
        return false;
    }

    // These are for graphics devices that draw more finely where the eyes look

    /// Gives the places of both eyes' points in a picture of that size, counted from its middle. Returns false while
    /// they are not known.
    virtual bool TryGetRenderPassParameters(int32_t (&points)[4], int32_t width, int32_t height) { return false; }
    virtual bool HasFoveatedTextures() const { return false; }
    virtual void SetHasFoveatedTextures(bool hasFoveated) {}

protected:
    ~XRRenderInterface() = default;
};
