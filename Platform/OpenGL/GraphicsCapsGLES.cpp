#include "Platform/OpenGL/GraphicsCapsGLES.h"

#include "Runtime/GfxDevice/GraphicsCaps.h"

GraphicsCapsGLES& GetGLCaps()
{
    return GetGraphicsCaps().m_OpenGL;
}
