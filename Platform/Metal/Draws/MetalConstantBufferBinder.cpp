/*
 * Keeps the constants of the current programs in three blocks of scratch memory, and remembers
 * which buffer each stage has at each index, so that encoders hear about changes.
 * AddConstantBuffer registers entries, SetConstantBufferData writes their bytes,
 * BindConstantBuffers turns the blocks into bindings, and ApplyBufferBindings passes these to the
 * encoder. The state of a block steers this: it is laid out, written in place, and then bound,
 * after which a write that changes something goes to a copy further on. FlushConstantBlocks must
 * follow the writes before the GPU reads them.
 */
#include "Platform/Metal/Draws/MetalConstantBufferBinder.h"

#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/Resources/ScratchBufferAllocator.h"
#include "Runtime/GfxDevice/FastPropertyName.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace
{
// Slices are much larger than a usual region, so that many copies fit before the next allocation.
constexpr uint32_t kSliceSize = 256 << 10;

FastPropertyName s_DrawCallInfo("QuarnDrawCallInfo");
FastPropertyName s_StereoEyeIndex("QuarnStereoEyeIndex");
FastPropertyName s_StereoGlobals("QuarnStereoGlobals");

} // namespace

uint8_t* MetalConstantBufferBinder::Block::GetRegion() const
{
    uint8_t* const contents = slice.GetContents();
    return contents ? contents + base : nullptr;
}

// --- Life of the blocks ---

void MetalConstantBufferBinder::ResetConstantBlocks()
{
    m_Blocks = {};
    m_Entries.clear();
}

void MetalConstantBufferBinder::BeginBinderFrame()
{
    // The flush must come first, since the next line drops the slices and the record of what was
    // flushed.
    FlushConstantBlocks();
    m_Blocks = {};
    ResetConstantBufferEntries();
    ResetStageBindings(Gpu::Stage::Compute, Gpu::Stage::Fragment);
}

void MetalConstantBufferBinder::ForgetBlockSpace()
{
    for (Block& block : m_Blocks)
    {
        // With no length left, any region fails the test in EnsureBlockSpace, and the next layout
        // or copy takes a new slice. Base and size stay, because they still describe the present
        // values.
        block.slice.length = 0;
        if (block.state == BlockState::Written) // later writes there would not reach the GPU
            block.state = BlockState::NeedsRebind;
    }
}

void MetalConstantBufferBinder::Flush(Block& block)
{
    // The end is clipped because EnsureBlockSpace calls this when base and size already describe a
    // region that doesn't fit. The range also covers earlier regions: with base 512, size 256 and
    // flushed 256, it reports 512 bytes from 256 on.
    const uint32_t end = uint32_t(std::min<uint64_t>(block.base + block.size, block.slice.length));
    if (end <= block.flushed)
        return;
    block.slice.DidModifyRange(block.flushed, end - block.flushed);
    block.flushed = end;
}

void MetalConstantBufferBinder::FlushConstantBlocks()
{
    std::for_each(m_Blocks.begin(), m_Blocks.end(), &Flush);
}

void MetalConstantBufferBinder::EnsureBlockSpace(Block& block)
{
    // Callers move the base to the wanted region first. With regions of 768 bytes, 341 fit into a
    // slice of 256 KB, and the next one starts a new slice at base 0.
    if (block.base + block.size <= block.slice.length)
        return;
    // The old slice must be flushed while the block still refers to it.
    Flush(block);
    block.slice = m_Scratch->AllocateScratch(RoundUp(block.size, kSliceSize));
    block.base = block.flushed = 0;
}

void MetalConstantBufferBinder::LayoutBlock(uint32_t index)
{
    Block& block = m_Blocks[index];
    // Steps past the old region, which earlier draws may still read. The old values are not
    // copied, so the entries must be written again.
    block.base += block.size;
    block.size = 0;
    for (Entry& entry : m_Entries)
    {
        if (entry.block != index)
            continue;
        // Each entry starts at an aligned offset, as Metal demands for bindings. If the alignment
        // were 256, sizes of 100 and 300 would get the offsets 0 and 256, and the region 768
        // bytes.
        entry.offset = block.size;
        block.size += uint32_t(RoundUpToGpuAlignment(entry.GetSize()));
    }
    EnsureBlockSpace(block);
    // No draw has seen this region yet, so writes may go straight into it.
    block.state = BlockState::Written;
}

// --- Constant buffers ---

void MetalConstantBufferBinder::ResetConstantBufferEntries()
{
    m_Entries.clear();
    // Base and size are kept on purpose: the next LayoutBlock needs them to step past the region
    // that earlier draws use.
    for (Block& block : m_Blocks)
        block.state = BlockState::Empty;
    for (StageBindings& stage : m_Stages)
        stage.missing = 0;
    m_DrawCallInfo = m_StereoEyeIndex = m_StereoGlobals = -1;
}

int32_t MetalConstantBufferBinder::FindConstantBuffer(uint64_t key) const
{
    for (size_t i = 0; i < m_Entries.size(); ++i)
        if (m_Entries[i].key == key)
            return int32_t(i);
    return -1;
}

void MetalConstantBufferBinder::AddConstantBuffer(uint64_t key, bool isPerInstance, Gpu::Stage stage, int32_t binding)
{
    int32_t index = FindConstantBuffer(key);
    if (index < 0)
    {
        index = int32_t(m_Entries.size());
        // The cast keeps the low half of the key, which is the name, and drops the size in the
        // high half.
        const FastPropertyName name{uint32_t(key)};
        const bool isPerDraw = name == s_DrawCallInfo || name == s_StereoEyeIndex;
        // The two entries that are filled for each draw go to the per-draw block, even when the
        // program calls them per-instance.
        const uint32_t block = isPerDraw ? kPerDrawBlock : isPerInstance ? kPerInstanceBlock : kOrdinaryBlock;
        if (name == s_DrawCallInfo)
            m_DrawCallInfo = index;
        else if (name == s_StereoEyeIndex)
            m_StereoEyeIndex = index;
        else if (name == s_StereoGlobals)
            m_StereoGlobals = index;
        m_Entries.push_back({key, block, 0, {-1, -1, -1}});
        // The offset of 0 is a placeholder until LayoutBlock runs. As that starts an empty region,
        // add all the buffers before writing to any.
        m_Blocks[block].state = BlockState::NeedsLayout;
    }
    m_Entries[index].bindings[size_t(stage)] = binding;
}

bool MetalConstantBufferBinder::SetConstantBufferData(int32_t index, uint32_t offset, const void* data, uint32_t size)
{
    // The cast turns -1 into a huge number, so one test covers both ends.
    if (size_t(index) >= m_Entries.size())
        return false;
    const Entry& entry = m_Entries[index];
    Block& block = m_Blocks[entry.block];
    if (block.state == BlockState::NeedsLayout)
        LayoutBlock(entry.block);
    const uint8_t* const region = block.GetRegion();
    // The room includes the padding up to the next entry, and a write is cut there. With a room of
    // 256, an offset of 240 and a size of 64, 16 bytes are written.
    const uint32_t room = uint32_t(RoundUpToGpuAlignment(entry.GetSize()));
    if (!region || offset >= room)
        return false;
    size = std::min(size, room - offset);

    const uint32_t begin = entry.offset + offset;
    // Draws may read this region, so it must not change any more.
    if (block.state != BlockState::Written)
    {
        // Equal bytes keep the region and its bindings, which saves a copy and a rebind.
        if (memcmp(region + begin, data, size) == 0)
            return false;
        block.base += block.size;
        EnsureBlockSpace(block);
        uint8_t* const copy = block.GetRegion();
        if (!copy)
            return false;
        const uint32_t end = begin + size;
        // Carries over what surrounds the new bytes. In a region of 768 bytes, a write of 16 at
        // 272 copies the first 272 bytes and the last 480. The offsets of the entries stay valid,
        // as the layout is the same.
        memcpy(copy, region, begin);
        memcpy(copy + end, region + end, block.size - end);
        block.state = BlockState::Written;
    }
    memcpy(block.GetRegion() + begin, data, size);
    return true;
}

void MetalConstantBufferBinder::SetConstantBufferSize(uint64_t key, uint64_t newKey)
{
    const int32_t index = FindConstantBuffer(key);
    if (index < 0 || key == newKey)
        return;
    // From here on the buffer is found under the new key. The new layout copies nothing, so its
    // neighbours in the block need their values again too.
    m_Entries[index].key = newKey;
    m_Blocks[m_Entries[index].block].state = BlockState::NeedsLayout;
}

void MetalConstantBufferBinder::SetConstantBufferBindIndex(int32_t entry, Gpu::Stage stage, int32_t binding)
{
    int32_t& present = m_Entries[entry].bindings[size_t(stage)];
    Block& block = m_Blocks[m_Entries[entry].block];
    // In the other states, BindConstantBuffers will visit the block anyway. The entry must be a
    // valid index here, as it isn't checked.
    if (present != binding && block.state == BlockState::Bound)
        block.state = BlockState::NeedsRebind;
    present = binding;
}

void MetalConstantBufferBinder::UnbindConstantBufferIndex(int32_t binding, Gpu::Stage stage)
{
    // Otherwise the next BindConstantBuffers could put the constants back over the other buffer.
    for (Entry& entry : m_Entries)
        if (entry.bindings[size_t(stage)] == binding)
            entry.bindings[size_t(stage)] = -1;
}

void MetalConstantBufferBinder::BindEntry(const Entry& entry, uint32_t stage)
{
    const Block& block = m_Blocks[entry.block];
    // Three offsets add up: a slice at 4096, a region at 768 and an entry at 256 give 5120. A
    // negative binding means that the stage doesn't read this buffer.
    if (entry.bindings[stage] >= 0)
        SetBoundBuffer(Gpu::Stage(stage), uint32_t(entry.bindings[stage]), block.slice.buffer,
                       block.slice.offset + block.base + entry.offset);
}

void MetalConstantBufferBinder::BindConstantBuffers()
{
    for (uint32_t i = 0; i < kBlockCount; ++i)
    {
        Block& block = m_Blocks[i];
        if (block.state == BlockState::Empty || block.state == BlockState::Bound)
            continue;
        // A block that nobody has written to still needs memory that can be bound.
        if (block.state == BlockState::NeedsLayout)
            LayoutBlock(i);
        for (const Entry& entry : m_Entries)
            for (uint32_t stage = 0; stage < kStageCount; ++stage)
                if (entry.block == i)
                    BindEntry(entry, stage);
        // From now on a write that changes something makes a copy first.
        block.state = BlockState::Bound;
    }
}

void MetalConstantBufferBinder::BindComputeConstantBuffers(uint32_t vertexBufferCount)
{
    // This must come first, so that the vertex slots copied below already hold the current
    // constants.
    BindConstantBuffers();
    constexpr size_t kVertex = size_t(Gpu::Stage::Vertex);
    for (uint32_t i = 0; i < std::min(vertexBufferCount, Gpu::kMaxBufferBindings); ++i)
        SetBoundBuffer(Gpu::Stage::Compute, i, m_Stages[kVertex].buffers[i], m_Stages[kVertex].offsets[i]);
}

// --- Any buffer ---

Gpu::ShaderCommandEncoder* MetalConstantBufferBinder::GetEncoder(uint32_t stage) const
{
    MetalContext& context = m_Device->GetContext();
    if (Gpu::Stage(stage) == Gpu::Stage::Compute)
        return context.GetComputeEncoder();
    // Vertex and fragment stages share one encoder. Callers must expect null when none is open.
    return context.GetRenderEncoder();
}

void MetalConstantBufferBinder::SetBoundBuffer(Gpu::Stage stage, uint32_t index, Gpu::Buffer* buffer, uint64_t offset)
{
    if (index >= Gpu::kMaxBufferBindings)
        return;
    StageBindings& bindings = m_Stages[size_t(stage)];
    if (bindings.buffers[index] != buffer)
    {
        bindings.buffers[index] = buffer;
        bindings.offsets[index] = offset;
        bindings.bound.Include(index);
        bindings.changed.Include(index);
        return;
    }
    if (bindings.offsets[index] == offset || !buffer)
        return;
    bindings.offsets[index] = offset;
    // While changes are pending, the encoder may not know the buffer at this index yet, so the
    // offset has to wait with them. Otherwise just the offset is sent, which is cheaper than
    // binding the buffer again.
    if (!bindings.changed.IsEmpty())
        bindings.changed.Include(index);
    else if (Gpu::ShaderCommandEncoder* encoder = GetEncoder(uint32_t(stage)))
        encoder->SetBufferOffset(stage, offset, index);
}

void MetalConstantBufferBinder::MarkMissingBuffer(Gpu::Stage stage, uint32_t index)
{
    if (index >= Gpu::kMaxBufferBindings)
        return;
    SetBoundBuffer(stage, index, nullptr, 0); // another program's
    // One bit stands for each index, so index 5 sets 0x20. The bit stays set when a buffer is
    // bound later; the search below looks at the slot itself.
    m_Stages[size_t(stage)].missing |= 1U << index;
}

int32_t MetalConstantBufferBinder::FindMissingRequiredBuffer(Gpu::Stage first, Gpu::Stage last) const
{
    // Each round clears the lowest set bit: 10100 in binary gives index 2 and then 4.
    for (size_t stage = size_t(first); stage <= size_t(last); ++stage)
        for (uint32_t missing = m_Stages[stage].missing; missing; missing &= missing - 1)
            if (const int index = std::countr_zero(missing); !m_Stages[stage].buffers[index])
                return index;
    return -1;
}

void MetalConstantBufferBinder::ApplyBufferBindings(bool isAccumulated, Gpu::Stage first, Gpu::Stage last)
{
    for (size_t stage = size_t(first); stage <= size_t(last); ++stage)
    {
        StageBindings& bindings = m_Stages[stage];
        const SlotRange range = isAccumulated ? bindings.bound : bindings.changed;
        Gpu::ShaderCommandEncoder* const encoder = range.IsEmpty() ? nullptr : GetEncoder(uint32_t(stage));
        // Without an encoder the changes stay pending, and a later call sends them.
        if (!encoder)
            continue;
        if (range.GetCount() == 1)
            encoder->SetBuffer(Gpu::Stage(stage), bindings.buffers[range.first], bindings.offsets[range.first],
                               range.first);
        else
            encoder->SetBuffers(Gpu::Stage(stage), {&bindings.buffers[range.first], range.GetCount()},
                                &bindings.offsets[range.first], range.first);
        bindings.changed = {};
    }
}

void MetalConstantBufferBinder::ResetStageBindings(Gpu::Stage first, Gpu::Stage last)
{
    for (size_t stage = size_t(first); stage <= size_t(last); ++stage)
        m_Stages[stage] = {};
    for (Block& block : m_Blocks)
        if (block.state == BlockState::Written || block.state == BlockState::Bound)
            block.state = BlockState::NeedsRebind;
}

// --- Snapshots ---

MetalConstantBufferBinder::Snapshot MetalConstantBufferBinder::SnapshotConstantBlocks() const
{
    Snapshot snapshot;
    for (uint32_t i = 0; i < kBlockCount; ++i)
    {
        const Block& block = m_Blocks[i];
        // These blocks have no region that fits their entries. Their pointers stay null, and
        // RestoreConstantBlocks passes over them.
        if (block.state == BlockState::Empty || block.state == BlockState::NeedsLayout)
            continue;
        // This is a pointer and not a copy. It keeps the old values when other programs are set,
        // because their layout steps past this region.
        snapshot.data[i] = block.GetRegion();
        snapshot.sizes[i] = block.size;
    }
    return snapshot;
}

void MetalConstantBufferBinder::RestoreConstantBlocks(const Snapshot& snapshot)
{
    for (uint32_t i = 0; i < kBlockCount; ++i)
    {
        Block& block = m_Blocks[i];
        if (!snapshot.data[i])
            continue;
        if (block.state == BlockState::NeedsLayout)
            LayoutBlock(i);
        // The bytes make sense just for the same layout, so add the same entries again before
        // restoring. A block of another size is left as it is.
        if (block.size == snapshot.sizes[i] && block.GetRegion())
            memcpy(block.GetRegion(), snapshot.data[i], block.size);
    }
}
