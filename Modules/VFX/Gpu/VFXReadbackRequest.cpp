#include "Modules/VFX/Gpu/VFXReadbackRequest.h"

#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/Core/HashMap.h"

namespace
{
// Data that arrive are looked up here, to see whether anybody still waits for them.
core::hash_map<uint64_t, VFXReadbackRequest*> s_Requests(kMemVFX);
uint64_t s_NextID = 0;
} // namespace

VFXReadbackRequest::VFXReadbackRequest() : m_ID(s_NextID++)
{
    s_Requests.insert_or_assign(m_ID, this);
}

VFXReadbackRequest::~VFXReadbackRequest()
{
    s_Requests.erase(m_ID);
    if (s_Requests.empty())
        s_Requests.clear_dealloc();
}

void VFXReadbackRequest::Request(RenderingCommandBuffer& commands, const GraphicsBuffer& buffer, uint32_t size,
                                 uint32_t offset)
{
    commands.AddRequestAsyncReadbackNative(buffer, size, offset, &OnReadbackComplete, m_ID, 0);
}

void VFXReadbackRequest::Cancel()
{
    if (m_State == kRequested)
        m_State = kCancelled;
    else if (m_State == kCompleted)
        m_State = kIdle;
}

void VFXReadbackRequest::OnReadbackComplete(const AsyncGPUReadbackRequest& result, uint64_t id, uint64_t)
{
    const auto found = s_Requests.find(id);
    if (found == s_Requests.end())
        return;
    VFXReadbackRequest& request = *found->second;
    if (request.m_State != kRequested)
    {
        request.m_State = kIdle;
        return;
    }
    request.m_State = kCompleted;
    request.OnReadback(result);
}
