#pragma once

#include "Platform/macOS/PlayerWindow.h"
#include "Platform/macOS/PlayerWindowView.h"

#include <memory>

struct DisplayRecord;

/// The window in which a game shows its image on a further display. It has no borders, and covers the display.
///
///     window.Open(*GetDisplayInfo(1), 1);
///     ...
///     window.Close();
///
/// Main thread only.
class SecondaryDisplayWindow
{
public:
    SecondaryDisplayWindow() = default;
    SecondaryDisplayWindow(const SecondaryDisplayWindow&) = delete;
    ~SecondaryDisplayWindow() { Close(); }

    void Open(const DisplayRecord& record, uint32_t index);
    void Close();
    /// Returns null while it is closed.
    PlayerWindowView* GetView() const { return m_View.get(); }
    /// The number by which scripts know the display now. 0 while the window is closed, and when its display has gone.
    uint32_t GetDisplayIndex() const { return m_DisplayIndex; }

    /// Call it when displays may have got other numbers. All open windows follow theirs.
    static void UpdateDisplayIndices();

private:
    void SetDisplayIndex(uint32_t index);

    uint32_t m_DisplayID = 0;
    uint32_t m_DisplayIndex = 0;
    std::unique_ptr<PlayerWindowView> m_View;
    std::unique_ptr<PlayerWindow> m_Window;
};
