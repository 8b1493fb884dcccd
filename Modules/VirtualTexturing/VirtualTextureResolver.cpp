/*
 * Copies feedback pictures from the graphics device into a ring of slots and passes finished ones
 * to the manager. Init gives the slots memory; Process collects what has arrived in the current
 * slot and then starts a new request there; Flush makes the slots idle again. The manager finds a
 * resolver by its id, so constructor and destructor keep its table up to date.
 */
#include "Modules/VirtualTexturing/VirtualTextureResolver.h"

#include "Modules/VirtualTexturing/VirtualTexturingManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <atomic>

constexpr GraphicsFormat kFeedbackFormat = kFormatRGBA8_UNorm;

static std::atomic<uint32_t> s_LastId;

// The counter is raised before it is read, so the first id is 1.
VirtualTextureResolver::VirtualTextureResolver() : m_Id(++s_LastId)
{
    if (VirtualTexturingManager* const manager = GetVirtualTexturingManager())
        manager->AddResolver(*this);
}

VirtualTextureResolver::~VirtualTextureResolver()
{
    if (VirtualTexturingManager* const manager = GetVirtualTexturingManager())
        manager->RemoveResolver(*this);
    Flush();
}

void VirtualTextureResolver::Init(int32_t width, int32_t height)
{
    Flush();
    if (width < 1 || height < 1)
        return;
    for (Slot& slot : m_Slots)
    {
        // Widening comes before multiplying, so large sizes can't overflow 32 bits: 1920 x 1080 at
        // 4 bytes gives 8294400.
        slot.data.Init(uint64_t(width) * uint32_t(height) * uint32_t(GetBlockSize(kFeedbackFormat)),
                       kMemVirtualTexturing);
        slot.state = kReady;
    }
}

void VirtualTextureResolver::Flush()
{
    for (Slot& slot : m_Slots)
        if (slot.state != kIdle)
        {
            slot.data.Release();
            slot.state = kIdle;
        }
}

void VirtualTextureResolver::HandOver(Slot& slot)
{
    if (slot.data.GetStatus() == kAsyncReadbackPending)
        return;
    // A readback that ended without data is dropped, yet its slot becomes ready again.
    if (slot.data.GetStatus() == kAsyncReadbackDone)
        if (VirtualTexturingManager* const manager = GetVirtualTexturingManager())
            manager->ProcessFeedback(static_cast<const uint32_t*>(slot.data.GetLayerData(0)), slot.data.GetWidth(),
                                     slot.data.GetHeight());
    slot.state = kReady;
}

void VirtualTextureResolver::Process(const RenderTexture& texture, int32_t slice, int32_t mip, const RectInt& part)
{
    for (Slot& other : m_Slots)
        if (other.state == kInFlight)
            other.data.Update();
    // This is the oldest request when all slots are busy. If it is still pending, the new picture
    // is left out.
    Slot& slot = m_Slots[m_Current];
    if (slot.state == kInFlight)
        HandOver(slot);
    if (slot.state != kReady)
        return;
    const TextureRegion region = {.mip = uint32_t(std::max(mip, 0)),
                                  .x = uint32_t(part.x),
                                  .width = uint32_t(part.width),
                                  .y = uint32_t(part.y),
                                  .height = uint32_t(part.height),
                                  .z = uint32_t(std::max(slice, 0))};
    if (slot.data.RequestTexture(texture, region, kFeedbackFormat) == kAsyncReadbackFailed)
    {
        LogMessage("Async feedback buffer request failed.");
        // The slot stays ready and m_Current stays put, so the next call tries here again.
        return;
    }
    slot.state = kInFlight;
    m_Current = (m_Current + 1) % kSlotCount;
}
