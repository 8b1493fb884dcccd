#pragma once

#include "Platform/Metal/Draws/AttachmentFormatRegistry.h"

/// What draws and dispatches keep for the whole device. Worker devices use the main one's.
struct MetalDrawCaches
{
    AttachmentFormatRegistry attachmentFormats;
};
