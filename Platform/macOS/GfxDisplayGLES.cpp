#include "Platform/macOS/GfxDisplayGLES.h"

#include "Platform/macOS/DisplayList.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"

bool GfxDisplayGLES::Initialize(const DisplayRecord& record, uint32_t index)
{
    if (m_Window)
        return false;
    const GraphicsContextHandle context =
        CreateWindowGraphicsContext(GetRequestedGLContextLevel(), false, true,
                                    GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatDepthStencil));
    if (!context)
        return false;
    m_DisplayIndex = index;
    CreateWindow(record);
    m_View->SetContext(context);
    return true;
}

void GfxDisplayGLES::CreateWindow(const DisplayRecord& record)
{
    const Host::Size size =
        ConvertPixelsToPoints(record.displayID, nullptr, record.renderingWidth, record.renderingHeight);
    m_Window = std::make_unique<PlayerWindow>(Host::Rect{0, 0, size.width, size.height}, Host::kBorderless);
    m_Window->SetTitle("Quarn Secondary Display");
    m_View = std::make_unique<PlayerWindowView>();
    m_Window->SetContentView(m_View.get());
    if (m_DisplayIndex != 0)
    {
        m_Window->SetFrameOrigin({double(record.x), double(record.y)});
        ScreenManagerOSXStandalone::Get()->SetView(m_DisplayIndex, m_View.get());
    }
    m_Window->Show();
}

bool GfxDisplayGLES::Present()
{
    if (!m_Window || !ActivateGraphicsContext(m_View->GetContext()))
        return false;
    m_View->GetContext()->context->Present();
    return true;
}

void GfxDisplayGLES::Shutdown()
{
    if (!m_Window)
        return;
    m_View->SetContext(nullptr);
    ScreenManagerOSXStandalone* screenManager = ScreenManagerOSXStandalone::Get();
    if (m_DisplayIndex != 0 && screenManager)
        screenManager->SetView(m_DisplayIndex, nullptr);
    m_Window = nullptr;
    m_View = nullptr;
}
