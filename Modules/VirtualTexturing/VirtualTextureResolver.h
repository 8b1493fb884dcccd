#pragma once

#include "Runtime/Graphics/Readback/AsyncGPUReadbackData.h"
#include "Runtime/Math/RectInt.h"

class RenderTexture;

/// Reads feedback back from the graphics device, so that the tiles that were seen are uploaded. Up to four pictures are
/// under way at once; further ones are left out. Belongs to a script object. Main thread only.
class VirtualTextureResolver
{
public:
    VirtualTextureResolver();
    VirtualTextureResolver(const VirtualTextureResolver&) = delete;
    ~VirtualTextureResolver();

    uint32_t GetId() const { return m_Id; }

    /// Makes room for pictures of up to this size.
    void Init(int32_t width, int32_t height);
    void Flush();
    /// Asks for a part of the picture, and hands on the parts that have arrived.
    void Process(const RenderTexture& texture, int32_t slice, int32_t mip, const RectInt& part);

private:
    enum State : uint8_t
    {
        kIdle, ///< it has no memory
        kReady,
        kInFlight
    };
    struct Slot
    {
        AsyncGPUReadbackData data;
        State state = kIdle;
    };
    static constexpr uint32_t kSlotCount = 4;

    static void HandOver(Slot& slot);

    const uint32_t m_Id;
    Slot m_Slots[kSlotCount];
    uint32_t m_Current = 0;
};
