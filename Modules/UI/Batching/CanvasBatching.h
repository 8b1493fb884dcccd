#pragma once

#include <cstdint>

class CanvasBatchData;

struct CanvasBatchingParameters
{
    bool isOnScreen;            ///< things without height or width are not seen there
    bool isAlwaysGamma;         ///< vertex colours are never converted
    uint32_t shaderChannels;    ///< Canvas::ShaderChannels
    uint32_t texCoordDimension; ///< 2 to 4
};

/// Makes batches and vertices of the instructions, on job threads: see CanvasBatchOutput::Sync. The instructions must
/// not change until the output's batchingFence is done. Without `isVisible`, nothing is made.
void ScheduleCanvasBatching(CanvasBatchData& data, const CanvasBatchingParameters& parameters, bool isVisible);
