#pragma once

#include "Host/Window.h"

namespace Host
{
/// Hears what happens to the application.
class ApplicationDelegate
{
public:
    virtual ~ApplicationDelegate() = default;

    virtual void WillFinishLaunching() {}
    virtual void DidFinishLaunching() {}
    /// Called when the user wants the application to end. It ends unless this returns false.
    virtual bool ShouldTerminate() { return true; }
    virtual void ActiveChanged() {}
    virtual void VisibilityChanged(bool isVisible) {}
};

/// An entry of the application's menu.
struct MenuItem
{
    char16_t key = 0; ///< chooses it together with the command key
    std::string title;
    bool isEnabled = true;
    std::function<void()> action;
};

enum PresentationOption : uint32_t
{
    kHideDock = 2,
    kHideMenuBar = 8,
    kDockAndMenuBarOptions = 15,
};

/// A program with windows. It starts, then lives in the main run loop:
///
///     Host::Application application(delegate);
///     application.Run();
///
/// One at a time, on the main thread.
class Application
{
public:
    static Application* Get() { return s_Application; } ///< null when the process has none

    explicit Application(ApplicationDelegate& delegate);
    virtual ~Application();
    Application(const Application&) = delete;

    /// Starts the application and returns when it ends, unless the delegate ends the whole process before.
    void Run();
    /// Ends the application, unless the delegate objects.
    void Terminate();
    void Hide(); ///< minimizes the main window

    /// Whether the user is working with the application.
    virtual bool IsActive() const { return m_IsActive; }

    /// Called after the delegate has heard that the application is active.
    std::function<void()> onBecameActive;

    /// Chooses a menu item, or hands the event to its window. Everything that the user does passes through here.
    virtual void SendEvent(const Event& event);

    /// The window that the user works with, or did last.
    Window* GetMainWindow() const { return m_MainWindow; }
    double GetMenuBarHeight() const { return 0; } ///< this desktop has none

    /// The parts of the desktop that make way while the application is active. This desktop does that without being
    /// told.
    uint32_t presentationOptions = 0; // of PresentationOption

    /// Whether the desktop's lists of running programs leave the application out.
    bool isAccessory = false;

    MenuItem hideItem;
    MenuItem quitItem;
    MenuItem fullScreenItem;

private:
    friend class Window;
    void WindowChanged(Window& window, WindowChange change);
    void WindowIsGone(Window& window);
    bool ChooseMenuItem(const Event& event);

    static inline Application* s_Application = nullptr;
    ApplicationDelegate& m_Delegate;
    Window* m_MainWindow = nullptr;
    bool m_IsActive = true; // from the start
};
} // namespace Host
