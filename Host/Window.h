#pragma once

#include "Host/Desktop.h"
#include "Host/RunLoop.h"

#include <optional>

namespace Host
{
/// What fills a window.
class View
{
public:
    virtual ~View() = default;

    Window* GetWindow() const { return m_Window; }
    Size GetSize() const;

protected:
    virtual void Draw() {}
    virtual void HandleEvent(const Event& event) {}
    /// The window's size, or how many pixels a point has.
    virtual void SizeChanged() {}
    /// The user is changing the size with the mouse, until told otherwise.
    virtual void LiveResizeChanged(bool isResizing) {}
    /// The keyboard is no longer the window's.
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

    /// The user wants it to go. It stays unless its owner destroys it.
    virtual void CloseRequested() {}
    virtual void DidMove() {}
    virtual void DidChangeScreen() {}
    virtual void DidBecomeKey() {} ///< the keyboard is the window's
    virtual void DidMiniaturize() {}
    virtual void DidDeminiaturize() {}

    virtual void WillEnterFullScreen() {}
    virtual void DidEnterFullScreen() {}
    virtual void WillExitFullScreen() {}
    /// The size of the content that the window goes back to.
    virtual Size WillResize(Size proposed) { return proposed; }
    virtual void DidExitFullScreen() {}
};

/// A window on the desktop.
///
///     Host::Window window({0, 0, 640, 480}, Host::kTitled | Host::kClosable);
///     window.SetContentView(&view);
///     window.Show();
///
/// It owns neither its view nor its delegate; both must outlast it or be taken away. Full screen is entered and left in
/// the course of time: the delegate hears the end of it from the main run loop.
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

    /// The one that holds the window's middle, or else the main one. Nothing when there is none.
    std::optional<Screen> GetScreen() const;
    double GetBackingScale() const; ///< pixels a point; 0 without a screen

    /// The surface for a context that draws into the window. Null when OpenGL can't.
    GLSurface* GetGLSurface() { return m_Native->GetGLSurface(); }
    /// The surface for pictures that somebody else has drawn. Null when the window can't show them.
    std::shared_ptr<PictureSurface> GetPictureSurface() { return m_Native->GetPictureSurface(); }

    /// Shows the window in front of all others, and gives it the keyboard.
    void Show() { m_Native->Show(); }
    void Miniaturize() { m_Native->Miniaturize(); }
    bool IsMiniaturized() const { return m_IsMiniaturized; }
    bool IsKey() const { return m_IsKey; } ///< has the keyboard

    Point GetMouseLocation() const { return ConvertFromScreen(Desktop::Get().GetMouseLocation()); }
    Point ConvertToScreen(Point point) const;
    Point ConvertFromScreen(Point point) const;

    /// Hands it to the view. A click may lie outside of it, on the title bar.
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
