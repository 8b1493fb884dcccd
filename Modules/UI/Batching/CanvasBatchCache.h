#pragma once

#include "Modules/UI/Batching/CanvasBlock.h"
#include "Modules/UI/Batching/CanvasDrawOrder.h"

/// The data that batching a canvas leaves for the next time.
struct CanvasBatchCache
{
    /// A run of neighbouring instructions, whose vertices are written together.
    struct Run
    {
        static constexpr uint32_t kNoPart = ~0U;

        SharedObjectRef<CanvasBlock> block; ///< null: one of the instructions has changed
        uint32_t begin;                     ///< among the handles
        uint32_t end;
        uint32_t firstPart = kNoPart; ///< its number in the order of drawing; none yet
    };

    /// Takes over the new handles, and keeps runs that are unchanged among them. Call it while the handles still have
    /// their places in the old list.
    void SetRuns(const dynamic_array<CanvasRendererHandle*>& oldHandles,
                 const dynamic_array<CanvasRendererHandle*>& newHandles);
    /// Lets the order know all parts, of which most haven't changed. Called when all blocks are there.
    void UpdateOrder();

    CanvasBlockSettings settings = {};
    dynamic_array<Run> runs{kMemRenderer};
    CanvasDrawOrder order;

private:
    void NumberParts();

    bool m_HasOtherRuns = false; // than the order knows
};
