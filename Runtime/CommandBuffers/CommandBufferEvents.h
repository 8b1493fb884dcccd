#pragma once

#include "Runtime/Core/DynamicArray.h"

class RenderNodeQueue;
class RenderingCommandBuffer;

/// The command buffers that scripts have attached to moments of a camera's or a light's rendering: see CameraEvent and
/// LightEvent.
///
///     events.AddCommandBuffer(kAfterSkybox, *buffer);
///     ...
///     events.ExecuteCommandBuffers(kAfterSkybox, CommandBufferEvents::kAllPasses, nodes, camera.GetInstanceID());
///
/// It holds a reference to each buffer. A buffer may be attached several times, and then runs as often. Unknown events
/// have no buffers, and take none. Main thread only.
class CommandBufferEvents
{
public:
    static constexpr uint32_t kAllPasses = 0xFFFFFFFF;

    enum Owner : uint32_t
    {
        kOfCamera,
        kOfLight
    };
    CommandBufferEvents(MemLabelId label, Owner owner);
    /// Copies the buffers, too. Scripts don't know these copies.
    CommandBufferEvents(const CommandBufferEvents& source);
    CommandBufferEvents& operator=(const CommandBufferEvents&) = delete;
    ~CommandBufferEvents();
    void Swap(CommandBufferEvents& other);

    /// `passes` are the shadow passes of a light in which it runs, with a bit for each.
    void AddCommandBuffer(int32_t event, RenderingCommandBuffer& buffer, uint32_t passes = kAllPasses);
    /// Removes the buffer, however often it is attached.
    void RemoveCommandBuffer(int32_t event, const RenderingCommandBuffer* buffer);
    void RemoveCommandBuffers(int32_t event);
    void RemoveAllCommandBuffers();
    dynamic_array<RenderingCommandBuffer*> GetCommandBuffers(int32_t event) const;
    size_t GetCommandBufferCount() const { return m_Attachments.size(); } ///< of all events together
    /// Whether any of the buffers reads what the camera draws into.
    bool UsesCameraTarget() const;

    /// Runs the buffers that are attached to the event for one of the passes. `ownerID` is the camera's or the light's.
    /// What they draw is added to the nodes.
    void ExecuteCommandBuffers(int32_t event, uint32_t passes, RenderNodeQueue& nodes, int32_t ownerID) const;

private:
    struct Attachment;

    dynamic_array<Attachment> m_Attachments; // of all events, in the order in which they came
    const Owner m_Owner;
};
