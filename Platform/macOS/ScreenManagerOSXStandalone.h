#pragma once

#include "Platform/macOS/OffscreenBackBuffer.h"
#include "Platform/macOS/PlayerWindow.h"
#include "Platform/macOS/PlayerWindowView.h"
#include "Platform/macOS/ScreenCoordinates.h"
#include "Platform/macOS/ScreenManagerOSX.h"

class MoveWindowOperation;

/// The player's screen manager: it owns the game's window. The window opens with the first resolution that is applied.
///
/// Full screen takes its time: what is requested meanwhile waits. In full screen the image has the size that was asked
/// for; otherwise it follows the window. The application calls, before every frame:
///
///     screenManager.ApplyPendingRequests();
///     screenManager.UpdateSurfaces();
class ScreenManagerOSXStandalone final : public ScreenManagerOSX
{
public:
    /// Returns null unless the engine runs.
    static ScreenManagerOSXStandalone* Get() { return s_Instance; }

    ScreenManagerOSXStandalone();
    ~ScreenManagerOSXStandalone() override;

    void RequestResolution(int32_t width, int32_t height, int32_t fullscreenMode, RefreshRate refreshRate) override;
    bool ApplyPendingRequests() override;
    void ReapplyResolution() override;
    Resolution GetCurrentResolution() const override;
    bool HasWideGamut() const override;
    /// Returns false when the image cannot have its new size.
    bool UpdateSurfaces();

    /// Called by the OpenGL device before it shows a frame.
    void BlitOffscreenBackBuffer() const;

    void SetShowCursor(bool show) override;
    void SetCursorInsideWindow(bool isInside) override;

    // --- Displays. The first shows the game's window. ---

    static constexpr uint32_t kDisplayCount = 8;
    PlayerWindowView* GetView(uint32_t display) const { return display < kDisplayCount ? m_Views[display] : nullptr; }
    void SetView(uint32_t display, PlayerWindowView* view) { m_Views[display] = view; } ///< null when it is closed
    PlayerWindowView* GetMainView() const { return m_MainView.get(); }
    /// Returns nothing without a view.
    std::optional<DisplayViewGeometry> GetDisplayViewGeometry(uint32_t display) const;

    /// A game that shows more displays covers the first one, too, from then on.
    bool ActivateDisplayFullscreenOnce();
    bool HasActivatedDisplay() const { return m_HasActivatedDisplay; }

    // --- Moving the window ---

    void MoveMainWindow(int32_t display, int32_t x, int32_t y) override;
    /// The caller gets a reference. A move that is still under way changes its target, and is the same operation.
    MoveWindowOperation* MoveMainWindow(const DisplayInfo& display, WindowPosition position);
    WindowPosition GetMainWindowPosition() const { return GetWindowPositionOnScreen(m_Window.get()); }
    void SaveWindowPlacement();

    // --- For the window and the application ---

    static constexpr int32_t kOnlySizeChanged = -1;
    /// Called when the user has entered or left full screen, or changed the window's size.
    void SetTargetModeFromWindow(int32_t mode);
    void OnWindowDisplayChanged(uint32_t display);
    void UpdateHDRDisplaySupport();
    void ApplyFullscreenPresentationOptions();

protected:
    bool SetResolutionImmediate(int32_t width, int32_t height, int32_t fullscreenMode,
                                RefreshRate refreshRate) override;
    Host::Point GetCursorLockPoint() const override;

private:
    void OpenWindow(Host::Size size, bool isFullscreen);
    void PlaceWindow(bool isFullscreen);
    void SavePreferences(int32_t width, int32_t height);
    bool MakeSurfaces(Host::Size inWindow);
    void UpdateMoveWindowOperation();
    void MoveWindowToTargetDisplay(const Host::Screen& screen);
    void FinishMove();

    static inline ScreenManagerOSXStandalone* s_Instance = nullptr;

    OffscreenBackBuffer m_OffscreenBackBuffer;
    std::unique_ptr<PlayerWindowView> m_MainView;
    std::unique_ptr<PlayerWindow> m_Window;
    std::unique_ptr<PlayerWindowDelegate> m_Delegate;
    PlayerWindowView* m_Views[kDisplayCount] = {};

    // The size that the window was last asked to have.
    int32_t m_TargetWidth = -1;
    int32_t m_TargetHeight = -1;
    int32_t m_TargetMode = kFullscreenNotRequested;

    int32_t m_RenderWidth = 0; // in points, unless the player is ready for more
    int32_t m_RenderHeight = 0;
    bool m_HasActivatedDisplay = false;
    bool m_AreSurfacesDirty = true;
    MoveWindowOperation* m_Move = nullptr;
};
