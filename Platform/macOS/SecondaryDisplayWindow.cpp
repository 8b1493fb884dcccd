/*
 * Shows a game's image in borderless windows on further displays and keeps the screen manager's
 * table of views in step with them. Open enters the window in s_OpenWindows and Close takes it out
 * again. UpdateDisplayIndices goes through that list and looks each window up by its display ID,
 * because a display's index can change while the window is open.
 */
#include "Platform/macOS/SecondaryDisplayWindow.h"

#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/GfxDevice/ScopedDeviceOwnership.h"
#include "Runtime/Screens/DisplayList.h"

#include <vector>

static std::vector<SecondaryDisplayWindow*> s_OpenWindows;

void SecondaryDisplayWindow::Open(const DisplayRecord& record, uint32_t index)
{
    m_DisplayID = record.displayID;
    const Host::Size size =
        ConvertPixelsToPoints(record.displayID, nullptr, record.renderingWidth, record.renderingHeight);
    m_Window = std::make_unique<PlayerWindow>(Host::Rect{0, 0, size.width, size.height}, Host::kBorderless);
    m_Window->SetTitle("Quarn Secondary Display");
    m_View = std::make_unique<PlayerWindowView>();
    m_Window->SetContentView(m_View.get());
    if (index != 0)
    {
        m_Window->SetFrameOrigin({double(record.x), double(record.y)});
        SetDisplayIndex(index);
    }
    s_OpenWindows.push_back(this);
    m_Window->Show();
}

void SecondaryDisplayWindow::Close()
{
    if (!m_Window)
        return;
    std::erase(s_OpenWindows, this);
    // The screen manager holds a plain pointer to the view, so it must let go before the view is
    // destroyed below.
    SetDisplayIndex(0);
    m_Window = nullptr;
    m_View = nullptr;
}

/// The screen manager finds the window's view by this index.
void SecondaryDisplayWindow::SetDisplayIndex(uint32_t index)
{
    ScreenManagerOSXStandalone* const screenManager = ScreenManagerOSXStandalone::Get();
    // The slot is cleared only while it still holds this view. When windows at 1 and 2 swap, the
    // first clears 1 and takes 2; the second then finds a foreign view at 2 and leaves it there.
    if (screenManager && m_DisplayIndex != 0 && screenManager->GetView(m_DisplayIndex) == m_View.get())
        screenManager->SetView(m_DisplayIndex, nullptr);
    m_DisplayIndex = index;
    if (screenManager && m_DisplayIndex != 0)
        screenManager->SetView(m_DisplayIndex, m_View.get());
}

void SecondaryDisplayWindow::UpdateDisplayIndices()
{
    if (s_OpenWindows.empty())
        return;
    const ScopedDeviceOwnership ownership; // it finds them by their numbers
    for (SecondaryDisplayWindow* const window : s_OpenWindows)
    {
        // Searches from the last display down. With three displays it compares 2, 1 and 0, and a
        // display that has gone ends at 0, which registers no view.
        uint32_t index = uint32_t(GetDisplayCount());
        while (index > 0 && GetDisplayInfo(int32_t(--index))->displayID != window->m_DisplayID)
            ;
        window->SetDisplayIndex(index);
    }
}
