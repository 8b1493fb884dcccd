#pragma once

#include "Host/Desktop.h"
#include "Host/RestingMouse.h"

#include <optional>

union SDL_Event;
struct SDL_MouseMotionEvent;
struct SDL_MouseButtonEvent;
struct SDL_MouseWheelEvent;
struct SDL_KeyboardEvent;
struct SDL_WindowEvent;

namespace Host
{
/// The desktop of the machine that the player runs on.
class SdlDesktop final : public Desktop
{
public:
    static std::unique_ptr<Desktop> Connect(); ///< null without a display server

    void DispatchEvents() override;
    const std::vector<Screen>& GetScreens() override;
    std::unique_ptr<NativeWindow> MakeWindow(Window& window, const Rect& contentRect, uint32_t style,
                                             std::function<void(WindowChange)> onChange) override;
    bool ShowMessage(const char* header, const char* message) override;
    void SetDisplaySleepAllowed(bool isAllowed) override;

    Point GetMouseLocation() const override;
    void WarpMouse(Point location) override;
    void SetMouseCaptured(bool isCaptured) override;
    void SetCursorVisible(bool isVisible) override;
    void SetCursor(const Cursor* cursor) override;
    std::unique_ptr<Cursor> MakeCursor(const CursorImage& image) override;
    uint32_t GetMouseButtons() const override;
    uint32_t GetModifierFlags() const override;
    bool IsKeyDown(uint16_t keyCode) const override;
    bool HasKeyboard() const override;
    void SetComposedTextLocation(Point location) override;
    void SetInputMethodsEnabled(bool isEnabled) override;
    std::string GetKeyboardLayout() const override;
    char16_t GetKeyCharacter(uint16_t keyCode) const override;

    std::string GetClipboardText() const override;
    void SetClipboardText(const std::string& text) override;

private:
    void Dispatch(const SDL_Event& event);
    void OnMotion(const SDL_MouseMotionEvent& motion);
    void OnButton(const SDL_MouseButtonEvent& button);
    void OnWheel(const SDL_MouseWheelEvent& wheel);
    void OnKey(const SDL_KeyboardEvent& key);
    void OnText(EventType type, uint32_t window, const char* text);
    void OnWindowEvent(const SDL_WindowEvent& change);
    void Send(Event event) const;
    Point GetCursorLocation(const Window& window, Point inSdl) const;
    void ForgetScreens();

    std::vector<Screen> m_Screens; // empty: has to be asked for
    uint64_t m_EventTicks = 0;     // see Event
    uint32_t m_ModifierFlags = 0;  // as they were at the event; SDL only tells those at the latest one
    mutable RestingMouse m_Mouse;
    std::optional<Point> m_CapturedAt; // where the cursor stays while the mouse is captured
};
} // namespace Host
