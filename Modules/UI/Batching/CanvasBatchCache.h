#pragma once

#include "Modules/UI/Batching/CanvasBlock.h"
#include "Modules/UI/Batching/CanvasDrawOrder.h"

/// What batching a canvas leaves for the next time.
struct CanvasBatchCache
{
    explicit CanvasBatchCache(const CanvasBlockSettings& settings) : settings(settings) {}

    const CanvasBlockSettings settings;
    dynamic_array<SharedObjectRef<CanvasBlock>> blocks{kMemRenderer}; ///< null: one of its instructions has changed
    CanvasDrawOrder order;
};
