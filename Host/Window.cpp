#include "Host/Window.h"

#include "Host/Application.h"

#include <cmath>

Host::Size Host::View::GetSize() const
{
    return m_Window ? m_Window->GetContentRect().GetSize() : Size();
}

Host::Window::Window(const Rect& contentRect, uint32_t style) : m_Style(style)
{
    m_Native = Desktop::Get().MakeWindow(*this, contentRect, style, [this](WindowChange change) { OnChange(change); });
    UpdateScreen();
}

Host::Window::~Window()
{
    SetContentView(nullptr);
    if (Application* application = Application::Get())
        application->WindowIsGone(*this);
}

void Host::Window::SetContentView(View* view)
{
    if (m_View)
        m_View->m_Window = nullptr;
    m_View = view;
    if (!m_View)
        return;
    m_View->m_Window = this;
    m_View->SizeChanged();
}

void Host::Window::SetResizable(bool isResizable)
{
    m_Style = isResizable ? m_Style | kResizable : m_Style & ~kResizable;
    m_Native->SetResizable(isResizable);
}

// --- Place and size ---

Host::Rect Host::Window::GetFrame() const
{
    const Rect content = GetContentRect();
    const Insets borders = IsFullScreen() ? Insets() : m_Native->GetBorders();
    return {content.x - borders.left, content.y - borders.bottom, content.width + borders.left + borders.right,
            content.height + borders.top + borders.bottom};
}

void Host::Window::SetFrameOrigin(Point origin)
{
    const Rect frame = GetFrame();
    const Rect content = GetContentRect();
    SetContentRect({content.x + origin.x - frame.x, content.y + origin.y - frame.y, content.width, content.height});
}

std::optional<Host::Screen> Host::Window::GetScreen() const
{
    const std::vector<Screen> screens = Desktop::Get().GetScreens();
    const Rect content = GetContentRect();
    const Point middle = {content.x + content.width / 2, content.y + content.height / 2};
    for (const Screen& screen : screens)
        if (screen.frame.Contains(middle))
            return screen;
    return screens.empty() ? std::nullopt : std::optional(screens.front());
}

double Host::Window::GetBackingScale() const
{
    const std::optional<Screen> screen = GetScreen();
    return screen ? screen->backingScale : 0;
}

Host::Point Host::Window::ConvertToScreen(Point point) const
{
    const Rect content = GetContentRect();
    return {point.x + content.x, point.y + content.y};
}

Host::Point Host::Window::ConvertFromScreen(Point point) const
{
    const Rect content = GetContentRect();
    return {point.x - content.x, point.y - content.y};
}

void Host::Window::UpdateScreen()
{
    const std::optional<Screen> screen = GetScreen();
    const uint32_t id = screen ? screen->id : 0;
    const bool hasChanged = m_ScreenID != 0 && id != m_ScreenID;
    m_ScreenID = id;
    if (!hasChanged)
        return;
    if (m_View)
        m_View->SizeChanged();
    if (m_Delegate)
        m_Delegate->DidChangeScreen();
}

// --- Full screen ---

void Host::Window::ToggleFullScreen()
{
    if (m_Transition)
        return;
    const bool isEntering = !IsFullScreen();
    if (m_Delegate)
        isEntering ? m_Delegate->WillEnterFullScreen() : m_Delegate->WillExitFullScreen();
    if (isEntering)
    {
        m_WindowedRect = GetContentRect();
        m_Style |= kFullScreen;
        m_Native->SetFullScreen(true);
    }
    else
    {
        m_Style &= ~kFullScreen;
        m_Native->SetFullScreen(false);
        const Rect& old = m_WindowedRect;
        const Size size = m_Delegate ? m_Delegate->WillResize(old.GetSize()) : old.GetSize();
        SetContentRect({std::floor(old.x + (old.width - size.width) * 0.5),
                        std::floor(old.y + (old.height - size.height) * 0.5), size.width, size.height});
    }
    m_Transition = RunLoop::GetMain().AddTimer(0, [this] { FinishFullScreen(); });
}

void Host::Window::FinishFullScreen()
{
    const RunLoop::Registration ended = std::move(m_Transition);
    if (m_Delegate)
        IsFullScreen() ? m_Delegate->DidEnterFullScreen() : m_Delegate->DidExitFullScreen();
}

// --- What happens ---

void Host::Window::SendEvent(const Event& event)
{
    if (m_View)
        m_View->HandleEvent(event);
}

void Host::Window::OnChange(WindowChange change)
{
    switch (change)
    {
    case WindowChange::Moved:
        UpdateScreen();
        if (m_Delegate)
            m_Delegate->DidMove();
        break;
    case WindowChange::Resized:
        UpdateScreen(); // which is where its middle lies
        if (m_View)
            m_View->SizeChanged();
        break;
    case WindowChange::Exposed:
        if (m_View)
            m_View->Draw();
        break;
    case WindowChange::LiveResizeBegan:
    case WindowChange::LiveResizeEnded:
        if (m_View)
            m_View->LiveResizeChanged(change == WindowChange::LiveResizeBegan);
        break;
    case WindowChange::CloseRequested:
        if (m_Delegate)
            m_Delegate->CloseRequested();
        break;
    case WindowChange::FocusWon:
    case WindowChange::FocusLost:
        m_IsKey = change == WindowChange::FocusWon;
        if (m_IsKey && m_Delegate)
            m_Delegate->DidBecomeKey();
        if (!m_IsKey && m_View)
            m_View->FocusLost();
        break;
    case WindowChange::Miniaturized:
    case WindowChange::Deminiaturized:
        m_IsMiniaturized = change == WindowChange::Miniaturized;
        if (m_Delegate)
            m_IsMiniaturized ? m_Delegate->DidMiniaturize() : m_Delegate->DidDeminiaturize();
        break;
    }
    if (Application* application = Application::Get())
        application->WindowChanged(*this, change);
}
