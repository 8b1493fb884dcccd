#include "Platform/macOS/SecondaryDisplayWindow.h"

#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/Screens/DisplayList.h"

void SecondaryDisplayWindow::Open(const DisplayRecord& record, uint32_t index)
{
    m_DisplayIndex = index;
    const Host::Size size =
        ConvertPixelsToPoints(record.displayID, nullptr, record.renderingWidth, record.renderingHeight);
    m_Window = std::make_unique<PlayerWindow>(Host::Rect{0, 0, size.width, size.height}, Host::kBorderless);
    m_Window->SetTitle("Quarn Secondary Display");
    m_View = std::make_unique<PlayerWindowView>();
    m_Window->SetContentView(m_View.get());
    if (index != 0)
    {
        m_Window->SetFrameOrigin({double(record.x), double(record.y)});
        ScreenManagerOSXStandalone::Get()->SetView(index, m_View.get());
    }
    m_Window->Show();
}

void SecondaryDisplayWindow::Close()
{
    if (!m_Window)
        return;
    ScreenManagerOSXStandalone* screenManager = ScreenManagerOSXStandalone::Get();
    if (m_DisplayIndex != 0 && screenManager)
        screenManager->SetView(m_DisplayIndex, nullptr);
    m_Window = nullptr;
    m_View = nullptr;
}
