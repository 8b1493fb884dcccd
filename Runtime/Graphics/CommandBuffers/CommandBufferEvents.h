#pragma once

#include "Runtime/Allocator/MemLabelId.h"

#include <cstddef>
#include <cstdint>

/// The command buffers that scripts have attached to moments of a camera's or a light's rendering.
// Provisional: there are no command buffers to attach.
class CommandBufferEvents
{
public:
    CommandBufferEvents(MemLabelId label, int32_t eventCount) {}

    size_t GetCommandBufferCount() const { return 0; } ///< of all events together
    void RemoveCommandBuffers(int32_t event) {}
    void RemoveAllCommandBuffers() {}
};
