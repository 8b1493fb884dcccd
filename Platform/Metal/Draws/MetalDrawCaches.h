#pragma once

#include "Platform/Metal/Draws/AttachmentFormatRegistry.h"
#include "Platform/Metal/Draws/StageInputPipelines.h"
#include "Platform/Metal/Draws/TextureBindingTable.h"

/// The caches that all draws and dispatches of a device share. Worker devices use the main one's.
struct MetalDrawCaches
{
    AttachmentFormatRegistry attachmentFormats;
    MetalSamplerCache samplers;
    StageInputPipelineCache stageInputPipelines;
};
