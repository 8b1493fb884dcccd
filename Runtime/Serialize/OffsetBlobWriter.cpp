/*
 * Builds the blob by appending a block for each target and filling the blocks as a stack, the
 * innermost on top. Positions are kept as offsets, never as addresses, because growing the blob
 * may move it. A pointer's distance is written before its target exists, and Deduplicate may later
 * redirect it and cut the target off again.
 */
#include "Runtime/Serialize/OffsetBlobWriter.h"

#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <cstring>

OffsetBlobWriter::OffsetBlobWriter(dynamic_array<uint8_t>& blob, uint64_t flags, int32_t targetPlatform)
    : TransferBase(flags)
    , m_Blob(blob)
    , m_OffsetSize(targetPlatform == -2 || targetPlatform == 19 || targetPlatform == 24 ? 8 : 4)
{
    m_Blocks.reserve(15);
}

void OffsetBlobWriter::AllocateBlock(uint64_t size, uint64_t alignment)
{
    const uint64_t offset = RoundUp(m_Blob.size(), alignment);
    m_Blocks.push_back({offset, size, 0});
    // The zeros also settle the padding, which Deduplicate compares along with the fields.
    m_Blob.resize(offset + size, 0);
    m_IsAllocationPending = false;
}

void OffsetBlobWriter::AlignBlock(uint64_t alignment)
{
    Block& block = m_Blocks.back();
    // The position in the blob is what gets aligned: offset 8 with 5 used and alignment 4 goes
    // from 13 to 16, so 8 are used.
    block.used = RoundUp(block.offset + block.used, alignment) - block.offset;
}

void OffsetBlobWriter::WriteBytes(const void* data, uint64_t size)
{
    Block& block = m_Blocks.back();
    memcpy(m_Blob.data() + block.offset + block.used, data, size);
    block.used += size;
}

void OffsetBlobWriter::StoreOffset(uint64_t slot, int64_t distance)
{
    memcpy(m_Blob.data() + slot, &distance, m_OffsetSize); // of the narrow form, the lower half
}

OffsetBlobWriter::OffsetInfo OffsetBlobWriter::WriteOffset(bool isNonNull, uint64_t alignment)
{
    m_IsAllocationPending = isNonNull;
    Block& block = m_Blocks.back();
    const uint64_t slot = block.offset + block.used;
    block.used += m_OffsetSize;
    if (!isNonNull)
    {
        StoreOffset(slot, 0);
        return {};
    }
    // Foretells where AllocateBlock will put the target, so that must be the next allocation and
    // have the same alignment. With 20 bytes in the blob, a slot at 8 and alignment 8, the target
    // is 24 and the distance 16.
    const OffsetInfo info = {slot, RoundUp(m_Blob.size(), alignment), m_Blob.size()};
    StoreOffset(slot, int64_t(info.target - slot));
    return info;
}

void OffsetBlobWriter::Deduplicate(const OffsetInfo& info, uint64_t alignment)
{
    if (!m_ReduceCopy || info.target == OffsetInfo::kNull || info.target == 0)
        return;
    // Equal distances mean the same only as long as they stay within the structure.
    const auto leadsOut = [&](const SharedTarget& shared)
    { return shared.slot >= info.target && shared.target < info.target; };
    if (std::any_of(m_SharedTargets.begin(), m_SharedTargets.end(), leadsOut))
        return;

    // Reaches to the blob's end, and so takes in what the target itself points to.
    const uint64_t size = m_Blob.size() - info.target;
    const uint8_t* blob = m_Blob.data();
    for (uint64_t candidate = 0; candidate + size <= info.sizeBefore; candidate += alignment)
    {
        // A block still being filled may match now and change later, so it can't be shared.
        const auto isBeingFilled = [&](const Block& block)
        { return candidate < block.offset + block.size && block.offset < candidate + size; };
        if (memcmp(blob + candidate, blob + info.target, size) != 0 ||
            std::any_of(m_Blocks.begin(), m_Blocks.end(), isBeingFilled))
            continue;
        // Negative when the match lies before the slot: 16 seen from 40 is -24.
        StoreOffset(info.slot, int64_t(candidate - info.slot));
        m_Blob.resize(info.sizeBefore, 0);
        // Slots in the part just cut off are gone, and later structures will reuse their
        // positions.
        erase_if(m_SharedTargets, [&](const SharedTarget& shared) { return shared.slot >= info.sizeBefore; });
        m_SharedTargets.push_back({info.slot, candidate});
        return;
    }
}
