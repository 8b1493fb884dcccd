/*
 * Brings words of a GPU buffer back to the CPU: a command buffer carries the request, the callback
 * fills the words, and the owner polls for them.
 */
#include "Modules/VFX/Particles/VFXReadbackRange.h"

#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackManager.h"

#include <cstring>
#include <utility>

void VFXReadbackRange::Request(RenderingCommandBuffer& commands, const GraphicsBuffer& buffer)
{
    VFXReadbackRequest::Request(commands, buffer, uint32_t(m_Words.size() * sizeof(uint32_t)), 0);
}

void VFXReadbackRange::OnReadback(const AsyncGPUReadbackRequest& result)
{
    const AsyncGPUReadbackRecord* const record = result.Find();
    const void* const data =
        record && record->data.GetStatus() == kAsyncReadbackDone ? record->data.GetLayerData(0) : nullptr;
    // A failed readback leaves the old words in place, and TakeNewWords then returns false
    // although the request is completed.
    m_HasNewWords = data != nullptr;
    if (data)
        std::memcpy(m_Words.data(), data, m_Words.size() * sizeof(uint32_t));
}

bool VFXReadbackRange::TakeNewWords()
{
    if (!IsCompleted())
        return false;
    Reset();
    return std::exchange(m_HasNewWords, false);
}
