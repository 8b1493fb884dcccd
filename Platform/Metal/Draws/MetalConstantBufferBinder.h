#pragma once

#include "Host/Gpu/CommandEncoder.h"
#include "Platform/Metal/Draws/SlotRange.h"
#include "Platform/Metal/Resources/MetalBufferSlice.h"

#include <array>
#include <vector>

class GfxDeviceMetalBase;
class ScratchBufferAllocator;

/// The buffers that shaders see, and the constants among them.
///
///     binder.ResetConstantBufferEntries();                                    // the programs are new
///     binder.AddConstantBuffer(key, false, Gpu::Stage::Vertex, 0);            // and read these
///     binder.SetConstantBufferData(binder.FindConstantBuffer(key), 16, &color, sizeof(color));
///     binder.SetBoundBuffer(Gpu::Stage::Vertex, 1, vertices.buffer, vertices.offset);
///     binder.BindConstantBuffers();
///     binder.ApplyBufferBindings(false, Gpu::Stage::Vertex, Gpu::Stage::Fragment);
///
/// The constants of a draw lie together, in memory that only the frame needs. What a draw has been given stays as it
/// is: the next write goes into a copy behind it.
///
/// A copy of a binder, for another device, must begin with ForgetBlockSpace().
class MetalConstantBufferBinder
{
public:
    void SetDevice(GfxDeviceMetalBase* device) { m_Device = device; }
    void SetScratch(ScratchBufferAllocator* scratch) { m_Scratch = scratch; }

    // Life of the blocks

    void ResetConstantBlocks();
    /// Begins a frame, and gives up the memory of the frame before.
    void BeginBinderFrame();
    /// Makes the next write take fresh memory.
    void ForgetBlockSpace();
    /// Shows the GPU what was written.
    void FlushConstantBlocks();

    // The constant buffers of the current programs. Buffers with the same name and size are one.

    static constexpr uint64_t MakeKey(uint32_t nameID, uint32_t size) { return uint64_t(size) << 32 | nameID; }
    void ResetConstantBufferEntries();
    /// Adds a constant buffer of a program. Programs that read the same one share it.
    void AddConstantBuffer(uint64_t key, bool isPerInstance, Gpu::Stage stage, int32_t binding);
    /// Returns -1 when no program has it.
    int32_t FindConstantBuffer(uint64_t key) const;
    // The entries that the device itself fills; -1 where no program has them
    int32_t GetDrawCallInfo() const { return m_DrawCallInfo; }
    int32_t GetStereoEyeIndex() const { return m_StereoEyeIndex; }
    int32_t GetStereoGlobals() const { return m_StereoGlobals; }

    /// Returns whether anything has changed. Does nothing for an entry of -1, or beyond the buffer's end.
    bool SetConstantBufferData(int32_t entry, uint32_t offset, const void* data, uint32_t size);
    /// Gives the buffer another size. All its values must then be written again.
    void SetConstantBufferSize(uint64_t key, uint64_t newKey);
    void SetConstantBufferBindIndex(int32_t entry, Gpu::Stage stage, int32_t binding);
    /// Call it when another buffer is bound to this binding.
    void UnbindConstantBufferIndex(int32_t binding, Gpu::Stage stage);
    /// Binds the constant buffers that have changed since the last draw.
    void BindConstantBuffers();
    /// Binds them for a kernel that does a part of the vertex stage's work, together with the first buffers of that
    /// stage.
    void BindComputeConstantBuffers(uint32_t vertexBufferCount);

    // These bind any buffer. They ignore invalid indices, since those come from the data of shaders.

    void SetBoundBuffer(Gpu::Stage stage, uint32_t index, Gpu::Buffer* buffer, uint64_t offset);
    /// Remembers that programs need a buffer at this index, and that nobody has bound one.
    void MarkMissingBuffer(Gpu::Stage stage, uint32_t index);
    /// Returns the first binding that the programs need and that nobody has bound, or -1.
    int32_t FindMissingRequiredBuffer(Gpu::Stage first, Gpu::Stage last) const;
    /// Tells the open encoders what has changed. With `isAccumulated`, it tells new encoders everything.
    void ApplyBufferBindings(bool isAccumulated, Gpu::Stage first, Gpu::Stage last);
    /// Forgets all bindings. The next draw binds the constants again; whoever needs other buffers must bind them again.
    void ResetStageBindings(Gpu::Stage first, Gpu::Stage last);

    /// The constant blocks that DrawClearQuad saves and restores. Their bytes stay until the frame's end.
    struct Snapshot
    {
        std::array<const uint8_t*, 3> data = {};
        std::array<uint32_t, 3> sizes = {};
    };
    Snapshot SnapshotConstantBlocks() const;
    void RestoreConstantBlocks(const Snapshot& snapshot);

private:
    static constexpr uint32_t kStageCount = 3;

    // Constants that change equally often share a block.
    enum BlockIndex : uint32_t
    {
        kOrdinaryBlock,
        kPerInstanceBlock,
        kPerDrawBlock,
        kBlockCount
    };
    enum class BlockState : uint8_t
    {
        Empty,
        NeedsLayout,
        Written, ///< since it was bound
        Bound,   ///< draws may read it
        NeedsRebind
    };
    struct Block
    {
        MetalBufferSlice slice;
        uint32_t base = 0; ///< of the region that is written now
        uint32_t size = 0; ///< of the region
        uint32_t flushed = 0;
        BlockState state = BlockState::Empty;

        uint8_t* GetRegion() const;
    };
    struct Entry
    {
        uint32_t GetSize() const { return uint32_t(key >> 32); }

        uint64_t key;
        uint32_t block;
        uint32_t offset; ///< in the region
        std::array<int32_t, kStageCount> bindings;
    };
    struct StageBindings
    {
        std::array<Gpu::Ref<Gpu::Buffer>, Gpu::kMaxBufferBindings> buffers;
        std::array<uint64_t, Gpu::kMaxBufferBindings> offsets = {};
        SlotRange bound;   // since the last reset
        SlotRange changed; // since the encoder was told
        uint32_t missing = 0;
    };

    void LayoutBlock(uint32_t index);
    void EnsureBlockSpace(Block& block);
    static void Flush(Block& block);
    void BindEntry(const Entry& entry, uint32_t stage);
    Gpu::ShaderCommandEncoder* GetEncoder(uint32_t stage) const;

    GfxDeviceMetalBase* m_Device = nullptr;
    ScratchBufferAllocator* m_Scratch = nullptr;
    std::array<Block, kBlockCount> m_Blocks;
    std::vector<Entry> m_Entries;
    int32_t m_DrawCallInfo = -1;
    int32_t m_StereoEyeIndex = -1;
    int32_t m_StereoGlobals = -1;
    std::array<StageBindings, kStageCount> m_Stages;
};
