#pragma once

#include "Modules/VFX/Gpu/VFXGPUBuffer.h"

/// A buffer that is written in each frame, with those of the frames before: a ring.
///
///     buffer.SetKey(cameraKey);
///     buffer.Select(frame, 1);      // as it was in the last frame
///     sheet.SetBuffer(name, buffer.GetBuffer()->GetBufferID());
///
/// Batches keep them, and lend each to one user at a time: a camera, or all together. Main thread only.
class VFXTemporaryGPUBuffer
{
public:
    static constexpr uint64_t kFree = ~uint64_t(0);

    /// Makes a buffer. The index is that of the asset's description.
    explicit VFXTemporaryGPUBuffer(uint32_t descIndex) : m_DescIndex(descIndex) {}

    /// Makes room for so many effects, or for so many views of one.
    void Init(const VFXTemporaryGPUBufferDesc& desc, uint64_t effectCount);

    uint32_t GetDescIndex() const { return m_DescIndex; }
    uint64_t GetKey() const { return m_Key; } ///< of its user, or kFree
    void SetKey(uint64_t key) { m_Key = key; }

    /// Selects the buffer that was written so many frames ago, which GetBuffer returns from now on.
    void Select(uint32_t frame, uint32_t pastFrameIndex);
    /// Whether nobody has asked for the buffer for longer than the ring remembers.
    bool IsExpired(uint32_t frame) const { return m_Key != kFree && m_Ring.size() < frame - m_LastFrame; }

    /// The selected buffer. Null before the first Select, and when the ring is empty.
    GraphicsBuffer* GetBuffer() const { return m_Selected; }
    uint64_t GetSizeInBytes() const { return m_Selected ? m_Selected->GetCount() * m_Selected->GetStride() : 0; }

private:
    dynamic_array<OwnedGraphicsBuffer> m_Ring;
    GraphicsBuffer* m_Selected = nullptr;
    uint64_t m_Key = kFree;
    uint32_t m_DescIndex;
    uint32_t m_LastFrame = 0; // of the last Select
};
