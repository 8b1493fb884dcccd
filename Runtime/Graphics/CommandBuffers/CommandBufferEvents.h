#pragma once

#include "Runtime/Allocator/MemLabelId.h"

#include <cstddef>
#include <cstdint>

class RenderNodeQueue;
struct GlobalShaderProperties;

/// The command buffers that scripts have attached to moments of a camera's or a light's rendering.
// Provisional: there are no command buffers to attach.
class CommandBufferEvents
{
public:
    CommandBufferEvents(MemLabelId label, int32_t eventCount) {}

    size_t GetCommandBufferCount() const { return 0; } ///< of all events together
    /// Those of the event that share a bit with the mask, for the camera or light with this instance ID. What they draw
    /// is added to the nodes.
    void ExecuteCommandBuffers(int32_t event, uint32_t mask, GlobalShaderProperties& shaderContext,
                               RenderNodeQueue& nodes, int32_t ownerID)
    {
    }
    void RemoveCommandBuffers(int32_t event) {}
    void RemoveAllCommandBuffers() {}
};
