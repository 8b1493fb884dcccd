#pragma once

#include "Platform/Metal/Draws/AttachmentFormatRegistry.h"
#include "Platform/Metal/Draws/StageInputPipelines.h"
#include "Platform/Metal/Draws/TextureBindingTable.h"

/// What draws and dispatches keep for the whole device. Worker devices use the main one's.
struct MetalDrawCaches
{
    AttachmentFormatRegistry attachmentFormats;
    MetalSamplerCache samplers;
    StageInputPipelineCache stageInputPipelines;
};
