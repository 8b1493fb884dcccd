/*
 * Keeps one flat list of attachments for a camera or a light, each pairing an event with a mask of
 * passes and a counted reference to a buffer. The owner picks the marker table, and that table's
 * length is also the range of events that AddCommandBuffer takes, so a stored event can serve as
 * index when ExecuteCommandBuffers looks up its marker. Adding, removing and asking all work on
 * this one list by filtering it.
 */
#include "Runtime/CommandBuffers/CommandBufferEvents.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/CommandBuffers/ExecuteCommandBuffer.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/GraphicsFence.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Lighting/SharedLightData.h"

#include <algorithm>
#include <utility>

// These are in the order of CameraEvent.
static ProfilerMarker s_CameraMarkers[] = {
    {"CommandBuffer.BeforeDepthTexture", kProfilerRender},
    {"CommandBuffer.AfterDepthTexture", kProfilerRender},
    {"CommandBuffer.BeforeDepthNormalsTexture", kProfilerRender},
    {"CommandBuffer.AfterDepthNormalsTexture", kProfilerRender},
    {"CommandBuffer.BeforeGBuffer", kProfilerRender},
    {"CommandBuffer.AfterGBuffer", kProfilerRender},
    {"CommandBuffer.BeforeLighting", kProfilerRender},
    {"CommandBuffer.AfterLighting", kProfilerRender},
    {"CommandBuffer.BeforeFinalPass", kProfilerRender},
    {"CommandBuffer.AfterFinalPass", kProfilerRender},
    {"CommandBuffer.BeforeForwardOpaque", kProfilerRender},
    {"CommandBuffer.AfterForwardOpaque", kProfilerRender},
    {"CommandBuffer.BeforeImageEffectsOpaque", kProfilerRender},
    {"CommandBuffer.AfterImageEffectsOpaque", kProfilerRender},
    {"CommandBuffer.BeforeSkybox", kProfilerRender},
    {"CommandBuffer.AfterSkybox", kProfilerRender},
    {"CommandBuffer.BeforeForwardAlpha", kProfilerRender},
    {"CommandBuffer.AfterForwardAlpha", kProfilerRender},
    {"CommandBuffer.BeforeImageEffects", kProfilerRender},
    {"CommandBuffer.AfterImageEffects", kProfilerRender},
    {"CommandBuffer.AfterEverything", kProfilerRender},
    {"CommandBuffer.BeforeReflections", kProfilerRender},
    {"CommandBuffer.AfterReflections", kProfilerRender},
    {"CommandBuffer.BeforeHaloAndLensFlares", kProfilerRender},
    {"CommandBuffer.AfterHaloAndLensFlares", kProfilerRender},
};
// These are in the order of LightEvent.
static ProfilerMarker s_LightMarkers[] = {
    {"CommandBuffer.BeforeShadowMap", kProfilerRender},       {"CommandBuffer.AfterShadowMap", kProfilerRender},
    {"CommandBuffer.BeforeScreenspaceMask", kProfilerRender}, {"CommandBuffer.AfterScreenspaceMask", kProfilerRender},
    {"CommandBuffer.BeforeShadowMapPass", kProfilerRender},   {"CommandBuffer.AfterShadowMapPass", kProfilerRender},
};
// The tables are indexed by the event's number, so an event without a marker stops the build here.
// Only the number of entries is checked, not their order.
static_assert(std::size(s_CameraMarkers) == kCameraEventCount && std::size(s_LightMarkers) == kLightEventCount);
// Indexed by Owner, so the tables must stand in the order of that enum.
static constexpr std::span<ProfilerMarker> kMarkers[] = {s_CameraMarkers, s_LightMarkers};

struct CommandBufferEvents::Attachment
{
    using bitwise_movable = Attachment;

    int32_t event;
    // ANDed with the passes being run: an entry with binary 0101 runs for 0100 and is skipped for
    // 0010.
    uint32_t passes;
    SharedObjectRef<RenderingCommandBuffer> buffer;
};

CommandBufferEvents::CommandBufferEvents(MemLabelId label, Owner owner) : m_Attachments(label), m_Owner(owner) {}

CommandBufferEvents::CommandBufferEvents(const CommandBufferEvents& source)
    : m_Attachments(source.m_Attachments), m_Owner(source.m_Owner)
{
    // The copied list still shares the source's buffers, so each reference is replaced by one to a
    // new buffer. A buffer attached twice becomes two separate copies, and RemoveCommandBuffer
    // finds none of them by the original's address.
    for (Attachment& attachment : m_Attachments)
        attachment.buffer = Adopt(NewWithLabel<RenderingCommandBuffer>(kMemRenderer, *attachment.buffer, kMemRenderer));
}

// Defined here because Attachment is an incomplete type in the header.
CommandBufferEvents::~CommandBufferEvents() = default;

void CommandBufferEvents::Swap(CommandBufferEvents& other)
{
    // The owner is const and stays behind, so both sides must be of the same kind; otherwise
    // camera events would index the shorter table of lights.
    std::swap(m_Attachments, other.m_Attachments);
}

void CommandBufferEvents::AddCommandBuffer(int32_t event, RenderingCommandBuffer& buffer, uint32_t passes)
{
    // Other events are dropped silently. A light's table has 6 markers, so 0 to 5 are taken and 6
    // is not.
    if (event >= 0 && size_t(event) < kMarkers[m_Owner].size())
        m_Attachments.push_back({event, passes, SharedObjectRef<RenderingCommandBuffer>(&buffer)});
}

void CommandBufferEvents::RemoveCommandBuffer(int32_t event, const RenderingCommandBuffer* buffer)
{
    // Buffers are compared by address, and the passes don't matter: entries with different masks
    // go together.
    erase_if(m_Attachments, [=](const Attachment& each) { return each.event == event && each.buffer.Get() == buffer; });
}

void CommandBufferEvents::RemoveCommandBuffers(int32_t event)
{
    erase_if(m_Attachments, [=](const Attachment& each) { return each.event == event; });
}

void CommandBufferEvents::RemoveAllCommandBuffers()
{
    m_Attachments.clear_dealloc();
}

dynamic_array<RenderingCommandBuffer*> CommandBufferEvents::GetCommandBuffers(int32_t event) const
{
    // The pointers carry no reference, so they are good only as long as something else holds the
    // buffers.
    dynamic_array<RenderingCommandBuffer*> buffers;
    for (const Attachment& each : m_Attachments)
        if (each.event == event)
            buffers.push_back(each.buffer.Get());
    return buffers;
}

bool CommandBufferEvents::UsesCameraTarget() const
{
    return std::any_of(m_Attachments.begin(), m_Attachments.end(),
                       [](const Attachment& each) { return each.buffer->UsesCameraTarget(); });
}

void CommandBufferEvents::ExecuteCommandBuffers(int32_t event, uint32_t passes, RenderNodeQueue& nodes,
                                                int32_t ownerID) const
{
    dynamic_array<Attachment> attached(kMemTempAlloc); // scripts may change the list meanwhile
    for (const Attachment& each : m_Attachments)
        if (each.event == event)
            attached.push_back(each);
    // Leaving before the sample begins keeps idle events out of the profiler. It also keeps
    // unknown events from indexing the marker table, since nothing can be attached to them.
    if (attached.empty())
        return;
    GfxDevice& device = *GetGfxDevice();
    const DeviceSample sample(device, kMarkers[m_Owner][event], ownerID);
    for (const Attachment& each : attached)
    {
        if (!(each.passes & passes))
            continue;
        const uint32_t queue = each.buffer->GetQueueType();
        if (GraphicsFence* fence = queue != kGraphicsQueue ? GPUFencePool::CreateFence() : nullptr)
        {
            // The queue begins when everything before is done.
            constexpr uint32_t kFenceType = 0, kAfterPixels = 2, kBeforeAnything = 1;
            // The order matters: the fence is created on the queue in use so far, and the wait is
            // issued after the switch, so that the new queue is the one that waits.
            device.CreateGPUFence(fence, kFenceType, kAfterPixels);
            device.SetExecutionQueue(queue);
            device.WaitOnGPUFence(fence, kBeforeAnything);
        }
        ExecuteCommandBuffer(*each.buffer, nodes, {.queue = queue});
    }
}
