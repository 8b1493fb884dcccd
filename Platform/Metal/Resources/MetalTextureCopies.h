#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"

class MetalContext;
struct RenderTargetSetup;

/// Of targets that want their mip levels to follow what was drawn into the first. Returns whether there were any.
bool GenerateAutoMipmaps(MetalContext& context, const RenderTargetSetup& setup);
