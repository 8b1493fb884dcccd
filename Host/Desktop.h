#pragma once

#include "Host/Event.h"
#include "Host/Screen.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace Host
{
class GLSurface;
class PictureSurface;

enum WindowStyle : uint32_t
{
    kBorderless = 0,
    kTitled = 1,
    kClosable = 2,
    kMiniaturizable = 4,
    kResizable = 8,
    kFullScreen = 0x4000, ///< at present
};

enum class WindowChange
{
    Moved,
    Resized,
    LiveResizeBegan, ///< the user drags its border
    LiveResizeEnded,
    Exposed, ///< the content must be drawn again
    CloseRequested,
    FocusWon,
    FocusLost,
    Miniaturized,
    Deminiaturized,
};

/// A window as the desktop knows it. Host::Window is the one to use.
class NativeWindow
{
public:
    virtual ~NativeWindow() = default;

    virtual Rect GetContentRect() const = 0; ///< on the screens
    virtual Insets GetBorders() const = 0;   ///< around the content: title bar and all
    virtual void SetContentRect(const Rect& rect) = 0;
    virtual void SetTitle(const std::string& title) = 0;
    virtual void SetResizable(bool isResizable) = 0;
    virtual void SetFullScreen(bool isFullScreen) = 0;
    virtual void Show() = 0; ///< in front of all others, and gives it the keyboard
    virtual void Miniaturize() = 0;
    /// The surface for OpenGL, which is made on first use, and goes with the window. Null when OpenGL cannot draw into
    /// it.
    virtual GLSurface* GetGLSurface() { return nullptr; }
    /// The surface for pictures that are drawn without OpenGL. Null when the window can't show them.
    virtual std::shared_ptr<PictureSurface> GetPictureSurface() { return nullptr; }
};

/// An image that the pointer can have instead of its arrow.
class Cursor
{
public:
    virtual ~Cursor() = default;
};

/// RGBA, rows from the top. The hot spot is the pixel that points, from the upper left corner.
struct CursorImage
{
    int32_t width;
    int32_t height;
    std::vector<uint8_t> pixels;
    int32_t hotSpotX;
    int32_t hotSpotY;
};

/// What the player shares with the user's other programs: screens, mouse, keyboard, clipboard.
///
///     if (!Host::Desktop::Connect()) ... // nobody can see the player
///     Host::Desktop::Get().GetScreens();
///
/// Unless connected, it has no screens and does nothing. Main thread only. Tests show the engine another one:
///
///     FakeDesktop desktop;
///     desktop.screens = {...};
class Desktop
{
public:
    static Desktop& Get();
    static bool Connect();                ///< false without a display server
    static void Override(Desktop* other); ///< null ends that

    virtual ~Desktop() = default;

    // --- What happens. Set these to hear of it; they are called from DispatchEvents. ---

    std::function<void(const Event&)> onEvent; ///< unless set, it goes to the event's window
    std::function<void()> onKeyboardLayoutChanged;

    /// Asked before the machine goes to sleep because nobody touches it. Not every desktop asks; with this one,
    /// SetDisplaySleepAllowed has the same effect.
    std::function<bool()> onMaySleep;

    /// Passes on all that has happened since the last call.
    virtual void DispatchEvents() {}

    // --- Screens and windows ---

    /// All screens. The main one comes first, and its frame begins at (0, 0).
    virtual const std::vector<Screen>& GetScreens();

    /// Makes a window, which is hidden at first. Returns null without screens. `onChange` is called from
    /// DispatchEvents, and also while a function of the window changes it.
    virtual std::unique_ptr<NativeWindow> MakeWindow(Window& window, const Rect& contentRect, uint32_t style,
                                                     std::function<void(WindowChange)> onChange)
    {
        return nullptr;
    }

    /// Shows a message, and returns when the user has closed it. Returns false when nobody could see it.
    virtual bool ShowMessage(const char* header, const char* message) { return false; }

    virtual void SetDisplaySleepAllowed(bool isAllowed) {}

    // --- Mouse and keyboard ---

    virtual Point GetMouseLocation() const { return {}; }
    virtual void WarpMouse(Point location) {}
    /// Captures the mouse or sets it free. A captured mouse still moves, but its pointer doesn't.
    virtual void SetMouseCaptured(bool isCaptured) {}

    /// These two are for the pointer over the player's windows.
    virtual void SetCursorVisible(bool isVisible) {}
    virtual void SetCursor(const Cursor* cursor) {} ///< null: the arrow. Keep it as long as it is shown
    virtual std::unique_ptr<Cursor> MakeCursor(const CursorImage& image) { return nullptr; }

    virtual uint32_t GetMouseButtons() const { return 0; }  ///< that are held: a bit for left, right and middle
    virtual uint32_t GetModifierFlags() const { return 0; } ///< of ModifierFlag
    virtual bool IsKeyDown(uint16_t keyCode) const { return false; }
    virtual bool HasKeyboard() const { return false; } ///< one of the player's windows has it
    /// Tells where on the screen an input method shows its suggestions for the text that is being composed.
    virtual void SetComposedTextLocation(Point location) {}
    /// Without input methods, all keys arrive as themselves, though not always with the character that shift makes of
    /// them. Text that was being composed is given up.
    virtual void SetInputMethodsEnabled(bool isEnabled) {}

    /// The machine's name for the user's keyboard layout: ASCII, empty when it doesn't tell.
    virtual std::string GetKeyboardLayout() const { return {}; }
    /// The UTF-16 unit that a key types in the user's keyboard layout without modifiers, 0 when it types none.
    virtual char16_t GetKeyCharacter(uint16_t keyCode) const { return 0; }

    // --- Clipboard. UTF-8. ---

    virtual std::string GetClipboardText() const { return {}; }
    virtual void SetClipboardText(const std::string& text) {}
};
} // namespace Host
