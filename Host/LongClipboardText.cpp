/*
 * Fetches the clipboard over an X connection of its own, so that its events do not mix with SDL's.
 * An invisible window requests the text, and the owner of the clipboard puts it into a property of
 * that window. Short text arrives at once, while long text follows the INCR protocol: deleting the
 * property asks for the next piece. Each wait has its own time limit.
 */
#include "Host/LongClipboardText.h"

#include <SDL2/SDL.h>
#include <X11/Xatom.h>
#include <X11/Xlib.h>

#include <memory>
#include <optional>

namespace
{
/// Asks for the text through a window of its own.
class ClipboardReader
{
public:
    explicit ClipboardReader(Display* display)
        : m_Display(display)
        , m_Window(XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0))
        , m_UTF8(XInternAtom(display, "UTF8_STRING", False))
        , m_InPieces(XInternAtom(display, "INCR", False))
        , m_Property(XInternAtom(display, "QUARN_CLIPBOARD", False))
    {
        // Needed for the PropertyNotify events that announce the pieces.
        XSelectInput(display, m_Window, PropertyChangeMask);
    }
    ~ClipboardReader() { XDestroyWindow(m_Display, m_Window); }

    std::string Read()
    {
        XConvertSelection(m_Display, XInternAtom(m_Display, "CLIPBOARD", False), m_UTF8, m_Property, m_Window,
                          CurrentTime);
        const auto isAnswer = [](const XEvent& event) { return event.type == SelectionNotify; };
        const std::optional<XEvent> answer = WaitFor(isAnswer);
        // No property means that nobody owns the clipboard, or that the owner cannot give UTF-8.
        if (!answer || answer->xselection.property == None)
            return {};
        std::string text;
        // The type INCR marks a mere announcement. Taking it deletes the property, and that starts
        // the transfer.
        if (TakeProperty(text) != m_InPieces)
            return text;

        // Each piece comes when the one before is taken away. An empty one is the last.
        const auto isPiece = [](const XEvent& event)
        { return event.type == PropertyNotify && event.xproperty.state == PropertyNewValue; };
        // The size is the length before the piece. With pieces of 3, 2 and 0 bytes the text grows
        // to 3 and 5, then stays at 5 and is complete.
        for (size_t size = 0; WaitFor(isPiece); size = text.size())
        {
            TakeProperty(text);
            if (text.size() == size)
                return text;
        }
        // The owner fell silent halfway, and a partial text is not returned.
        return {};
    }

private:
    /// Returns nothing when the other program is silent for a second.
    template <class Condition>
    std::optional<XEvent> WaitFor(Condition condition) const
    {
        constexpr uint32_t kMilliseconds = 1000;
        // The unsigned difference stays right when the tick counter wraps around.
        for (const uint32_t begin = SDL_GetTicks(); SDL_GetTicks() - begin < kMilliseconds; SDL_Delay(1))
        {
            SDL_PumpEvents(); // the text may be the player's own
            while (XPending(m_Display))
            {
                XEvent event;
                XNextEvent(m_Display, &event);
                // Other events are dropped. This also removes the PropertyNotify of the INCR
                // announcement, which comes before the SelectionNotify and would otherwise pass
                // for a piece.
                if (condition(event))
                    return event;
            }
        }
        return std::nullopt;
    }

    /// Appends what it holds. The answer is its type.
    Atom TakeProperty(std::string& text) const
    {
        // Counted in units of 4 bytes, which stays just below 2 GB.
        constexpr long kAll = 0x1FFFFFFF;
        Atom type = None;
        int format;
        unsigned long size = 0, rest;
        unsigned char* bytes = nullptr;
        // True deletes the property once it is read to its end.
        XGetWindowProperty(m_Display, m_Window, m_Property, 0, kAll, True, AnyPropertyType, &type, &format, &size,
                           &rest, &bytes);
        if (type == m_UTF8)
            text.append(reinterpret_cast<char*>(bytes), size);
        if (bytes)
            XFree(bytes);
        return type;
    }

    Display* const m_Display;
    const Window m_Window;
    const Atom m_UTF8;
    const Atom m_InPieces;
    const Atom m_Property;
};
} // namespace

std::string Host::GetLongX11ClipboardText()
{
    // The reader is a temporary and goes first, so its window is destroyed while the connection is
    // still open.
    const std::unique_ptr<Display, int (*)(Display*)> display(XOpenDisplay(nullptr), &XCloseDisplay);
    return display ? ClipboardReader(display.get()).Read() : std::string();
}
