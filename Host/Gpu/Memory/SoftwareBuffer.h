#pragma once

#include "Host/Gpu/Memory/SoftwareHeap.h"

namespace Host::Gpu
{
/// A buffer in the memory of the software GPU, or of a heap there.
class SoftwareBuffer final : public Buffer
{
public:
    /// With two copies, the CPU and the GPU each see only the changes that they have been told of.
    SoftwareBuffer(Memory memory, uint64_t length, ResourceOptions options, Heap* heap, bool hasTwoCopies);

    void MakeAliasable() override { m_Memory.GiveBackToHeap(); }
    void SetPurgeableState(PurgeableState state) override {}
    void DidModifyRange(uint64_t offset, uint64_t length) override;
    Ref<Texture> NewTexture(const TextureDescriptor& descriptor, uint64_t offset, uint64_t bytesPerRow) override;

    bool Contains(uint64_t offset, uint64_t length) const { return offset <= m_Length && length <= m_Length - offset; }

    /// The memory that the GPU works with.
    char* GetGpuData() const { return m_Memory.Get(); }
    void ShowToCpu();

private:
    Memory m_Memory;
    const Memory m_CpuCopy;
};
} // namespace Host::Gpu
