#include "Platform/Metal/MetalCaps.h"

#include "Runtime/GfxDevice/GraphicsCaps.h"

const MetalCaps& GetMetalCaps()
{
    return GetGraphicsCaps().m_Metal;
}

// Provisional: the device counts as one that can do the least.
void InitializeMetalCaps(GraphicsCaps& caps) {}
