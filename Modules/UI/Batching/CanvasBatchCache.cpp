/*
 * Cuts a canvas's renderer handles into runs, each with a block of parts, so that a change needn't
 * touch the blocks of runs that stay the same. SetRuns carries over old runs whose handles still
 * follow each other, and UpdateOrder numbers the parts and writes those of blocks that aren't in
 * order yet. New runs start without a block, so each needs one before UpdateOrder.
 */
#include "Modules/UI/Batching/CanvasBatchCache.h"

#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <utility>

// --- Runs ---

void CanvasBatchCache::SetRuns(const dynamic_array<CanvasRendererHandle*>& oldHandles,
                               const dynamic_array<CanvasRendererHandle*>& newHandles)
{
    constexpr uint32_t kMostHandles = 128;
    constexpr uint32_t kLeastHandles = 64; // shorter runs aren't kept, but grow together
    dynamic_array<Run> oldRuns = std::exchange(runs, dynamic_array<Run>(kMemRenderer));
    const auto count = uint32_t(newHandles.size());
    m_HasOtherRuns = true;

    // Finds the old run that began with this handle, if the same handles still follow.
    const auto findOld = [&](uint32_t place) -> Run*
    {
        const CanvasRendererHandle& handle = *newHandles[place];
        if (!handle.IsAttached())
            return nullptr;
        // The handle's run and slot must still describe the old layout here, so they may be
        // renewed only after SetRuns.
        Run& old = oldRuns[size_t(handle.run)];
        const uint32_t length = old.end - old.begin;
        const bool isKept = old.begin == uint32_t(handle.slot) && length >= kLeastHandles && length <= count - place &&
                            std::equal(&oldHandles[old.begin], &oldHandles[old.begin] + length, &newHandles[place]);
        return isKept ? &old : nullptr;
    };
    for (uint32_t place = 0; place < count;)
        if (Run* const old = findOld(place))
        {
            const uint32_t length = old->end - old->begin;
            runs.push_back({std::move(old->block), place, place + length, old->firstPart});
            place += length;
        }
        else
        {
            const uint32_t begin = place;
            // Takes at least one handle, then stops at the limit or before an old run that can be
            // kept. 300 handles with nothing to keep become runs of 128, 128 and 44.
            do
                ++place;
            while (place < count && place - begin < kMostHandles && !findOld(place));
            runs.push_back({{}, begin, place});
        }
}

// --- Parts ---

/// Numbers the parts in the order of the hierarchy. Some numbers between runs stay free, so that parts can come and go
/// without changing the numbers of others.
void CanvasBatchCache::NumberParts()
{
    constexpr uint32_t kStep = 64, kLeastFree = 16;
    // 48 parts from number 0 end at 64, but 50 parts need 66 with the free ones and so end at 128.
    const auto getEnd = [](const Run& run, uint32_t firstPart)
    { return RoundUp(firstPart + uint32_t(run.block->parts.size()) + kLeastFree, kStep); };
    uint32_t needed = 0;
    for (const Run& run : runs)
        needed = getEnd(run, needed);

    // After many removals a run may sit beyond twice the numbers needed. All runs are then
    // numbered afresh, which shrinks the order again.
    const auto isFarOff = [&](const Run& run) { return run.firstPart != Run::kNoPart && run.firstPart / 2 > needed; };
    const bool isSparse = std::ranges::any_of(runs, isFarOff);
    uint32_t next = 0;
    for (Run& run : runs)
    {
        if (run.firstPart < next || run.firstPart == Run::kNoPart || isSparse)
        {
            run.firstPart = next;
            run.block->isInOrder = false;
        }
        next = getEnd(run, run.firstPart);
    }
}

void CanvasBatchCache::UpdateOrder()
{
    NumberParts();
    order.Resize(runs.empty() ? 0 : runs.back().firstPart + runs.back().block->parts.size());
    uint32_t next = 0;
    bool isNextFree = m_HasOtherRuns; // or another block's part may still be there
    for (const Run& run : runs)
    {
        CanvasBlock& block = *run.block;
        const bool isNew = !std::exchange(block.isInOrder, true);
        // Blanks the free numbers before this run, where parts from an earlier numbering may
        // remain.
        for (; next < run.firstPart; ++next)
            if (isNew || isNextFree)
                order.SetPart(next, {});
        for (const SplitInstruction& part : block.parts)
        {
            if (isNew)
                order.SetPart(next, part);
            ++next;
        }
        isNextFree = isNew || m_HasOtherRuns;
    }
    m_HasOtherRuns = false;
}
