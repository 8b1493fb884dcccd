/*
 * Asks the device's capabilities for the depth format that new descriptions start with.
 */
#include "Runtime/Graphics/RenderTextures/RenderTextureDesc.h"

#include "Runtime/GfxDevice/GraphicsCaps.h"

GraphicsFormat GetDefaultDepthStencilFormat()
{
    return GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatDepthStencil);
}
