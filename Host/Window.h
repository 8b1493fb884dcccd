#pragma once

#include "Host/Desktop.h"
#include "Host/RunLoop.h"

#include <optional>

namespace Host
{
/// The content of a window.
class View
{
public:
    virtual ~View() = default;

    Window* GetWindow() const { return m_Window; }
    Size GetSize() const;

protected:
    virtual void Draw() {}
    virtual void HandleEvent(const Event& event) {}
    /// Called when the window's size has changed, or the number of pixels a point.
    virtual void SizeChanged() {}
    /// Called when the user begins and ends to drag the window's border.
    virtual void LiveResizeChanged(bool isResizing) {}
    /// Called when another window gets the keyboard.
    virtual void FocusLost() {}

private:
    friend class Window;
    Window* m_Window = nullptr;
};

/// Hears what happens to a window.
class WindowDelegate
{
public:
    virtual ~WindowDelegate() = default;

    /// Called when the user wants to close the window. It stays until its owner destroys it.
    virtual void CloseRequested() {}
    virtual void DidMove() {}
    virtual void DidChangeScreen() {}
    virtual void DidBecomeKey() {} ///< has the keyboard
    virtual void DidMiniaturize() {}
    virtual void DidDeminiaturize() {}

    virtual void WillEnterFullScreen() {}
    virtual void DidEnterFullScreen() {}
    virtual void WillExitFullScreen() {}
    /// Returns the size of the content that the window gets when it leaves full screen.
    virtual Size WillResize(Size proposed) { return proposed; }
    virtual void DidExitFullScreen() {}
};

/// A window on the desktop.
///
///     Host::Window window({0, 0, 640, 480}, Host::kTitled | Host::kClosable);
///     window.SetContentView(&view);
///     window.Show();
///
/// A window owns neither its view nor its delegate: both must outlast it or be taken away before. Entering and leaving
/// full screen takes time, and the delegate hears of its end from the main run loop.
class Window
{
public:
    Window(const Rect& contentRect, uint32_t style);
    virtual ~Window();
    Window(const Window&) = delete;

    void SetDelegate(WindowDelegate* delegate) { m_Delegate = delegate; }
    void SetContentView(View* view);
    void SetTitle(const std::string& title) { m_Native->SetTitle(title); }

    void SetResizable(bool isResizable);
    bool IsFullScreen() const { return m_Style & kFullScreen; }
    void ToggleFullScreen();

    Rect GetContentRect() const { return m_Native->GetContentRect(); } ///< on the screens
    void SetContentRect(const Rect& rect) { m_Native->SetContentRect(rect); }
    Rect GetFrame() const; ///< with title bar and borders
    void SetFrameOrigin(Point origin);

    /// The screen that holds the middle of the window, or else the main one. Nothing when there are no screens.
    std::optional<Screen> GetScreen() const;
    double GetBackingScale() const; ///< pixels a point; 0 without a screen

    /// The surface for a context that draws into the window. Null when OpenGL can't.
    GLSurface* GetGLSurface() { return m_Native->GetGLSurface(); }
    /// The surface for pictures that were drawn without OpenGL. Null when the window can't show them.
    std::shared_ptr<PictureSurface> GetPictureSurface() { return m_Native->GetPictureSurface(); }

    /// Shows the window in front of all others, and gives it the keyboard.
    void Show() { m_Native->Show(); }
    void Miniaturize() { m_Native->Miniaturize(); }
    bool IsMiniaturized() const { return m_IsMiniaturized; }
    bool IsKey() const { return m_IsKey; } ///< has the keyboard

    Point GetMouseLocation() const { return ConvertFromScreen(Desktop::Get().GetMouseLocation()); }
    Point ConvertToScreen(Point point) const;
    Point ConvertFromScreen(Point point) const;

    /// Passes the event to the view. A click may lie outside of the content, on the title bar.
    virtual void SendEvent(const Event& event);

private:
    void OnChange(WindowChange change);
    void UpdateScreen();
    void FinishFullScreen();

    std::unique_ptr<NativeWindow> m_Native;
    WindowDelegate* m_Delegate = nullptr;
    View* m_View = nullptr;
    uint32_t m_Style;
    uint32_t m_ScreenID = 0;
    Rect m_WindowedRect; // the content's, while full screen
    RunLoop::Registration m_Transition;
    bool m_IsMiniaturized = false;
    bool m_IsKey = false;
};
} // namespace Host
