#include "Platform/Metal/Resources/MetalTextureCopies.h"

// Provisional: mip levels stay as they are.
bool GenerateAutoMipmaps(MetalContext& context, const RenderTargetSetup& setup)
{
    return false;
}
