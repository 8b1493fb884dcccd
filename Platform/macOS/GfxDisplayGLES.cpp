#include "Platform/macOS/GfxDisplayGLES.h"

#include "Runtime/GfxDevice/GraphicsCaps.h"

bool GfxDisplayGLES::Initialize(const DisplayRecord& record, uint32_t index)
{
    if (m_Window.GetView())
        return false;
    const GraphicsContextHandle context =
        CreateWindowGraphicsContext(GetRequestedGLContextLevel(), false, true,
                                    GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatDepthStencil));
    if (!context)
        return false;
    m_Window.Open(record, index);
    m_Window.GetView()->SetContext(context);
    return true;
}

bool GfxDisplayGLES::Present()
{
    const GraphicsContextHandle context = GetContext();
    if (!context || !ActivateGraphicsContext(context))
        return false;
    context->context->Present();
    return true;
}

void GfxDisplayGLES::Shutdown()
{
    if (!m_Window.GetView())
        return;
    m_Window.GetView()->SetContext(nullptr);
    m_Window.Close();
}
