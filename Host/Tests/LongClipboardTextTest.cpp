/*
 * Tests the clipboard with texts too long for a single transfer. LongTextOwner plays the other
 * program on its own thread and X connection: it answers a request with the announcement of an
 * incremental transfer, then writes one piece each time the receiver deletes the property. The
 * test reads that text twice, then lets Desktop own a long text, one that is too long and an empty
 * one.
 */
#include "Host/Desktop.h"
#include "Tests/Support/DisplayServer.h"

#include <algorithm>
#include <atomic>
#include <gtest/gtest.h>
#include <thread>

// Last, as they define common words.
#include <X11/Xatom.h>
#include <X11/Xlib.h>

namespace
{
/// Another program, which has copied a text and hands it over in pieces.
class LongTextOwner
{
public:
    explicit LongTextOwner(std::string text) : m_Text(std::move(text)), m_Thread([this] { Run(); })
    {
        // Returns only when the selection has an owner; a reader coming earlier would find
        // whatever was there before.
        while (!m_IsReady)
            std::this_thread::yield();
    }
    ~LongTextOwner()
    {
        m_IsAtEnd = true;
        m_Thread.join();
    }

private:
    void Run()
    {
        m_Display = XOpenDisplay(nullptr);
        const Window window = XCreateSimpleWindow(m_Display, DefaultRootWindow(m_Display), 0, 0, 1, 1, 0, 0, 0);
        XSetSelectionOwner(m_Display, XInternAtom(m_Display, "CLIPBOARD", False), window, CurrentTime);
        // Makes sure that the server has handled the change of owner before the constructor is let
        // go.
        XSync(m_Display, False);
        m_IsReady = true;
        // Polls instead of blocking in XNextEvent, so that the request to end is seen even if no
        // event comes any more.
        for (; !m_IsAtEnd; std::this_thread::sleep_for(std::chrono::milliseconds(1)))
            while (XPending(m_Display))
            {
                XEvent event;
                XNextEvent(m_Display, &event);
                if (event.type == SelectionRequest)
                    Begin(event.xselectionrequest);
                else if (event.type == PropertyNotify && event.xproperty.state == PropertyDelete)
                    GiveNextPiece(event.xproperty);
            }
        XCloseDisplay(m_Display);
    }

    // Starts a transfer as the INCR convention wants it: the property first holds only the size,
    // and its deletion by the receiver asks for the first piece. Resetting the counters here lets
    // the same text be requested again.
    void Begin(const XSelectionRequestEvent& request)
    {
        // Xlib takes data of format 32 as an array of long, even where that has 64 bits.
        const long size = long(m_Text.size());
        m_Given = 0;
        m_IsWhole = false;
        // Must come before the notification, or the receiver's first deletion could go unseen and
        // the transfer would stand still.
        XSelectInput(m_Display, request.requestor, PropertyChangeMask);
        XChangeProperty(m_Display, request.requestor, request.property, XInternAtom(m_Display, "INCR", False), 32,
                        PropModeReplace, reinterpret_cast<const unsigned char*>(&size), 1);
        XEvent answer = {};
        answer.xselection = {.type = SelectionNotify,
                             .requestor = request.requestor,
                             .selection = request.selection,
                             .target = request.target,
                             .property = request.property};
        XSendEvent(m_Display, request.requestor, False, 0, &answer);
    }

    void GiveNextPiece(const XPropertyEvent& taken)
    {
        constexpr size_t kLargest = 64 << 10;
        // Stores whether all has been given and tests what was stored the time before. A text of
        // 100000 bytes goes out as 65536, 34464 and 0 bytes; only the deletion after the empty
        // piece, which marks the end, is left unanswered.
        if (std::exchange(m_IsWhole, m_Given == m_Text.size()))
            return; // an empty piece was the last
        const size_t size = std::min(m_Text.size() - m_Given, kLargest);
        XChangeProperty(m_Display, taken.window, taken.atom, XInternAtom(m_Display, "UTF8_STRING", False), 8,
                        PropModeReplace, reinterpret_cast<const unsigned char*>(&m_Text[m_Given]), int(size));
        m_Given += size;
    }

    const std::string m_Text;
    size_t m_Given = 0;
    bool m_IsWhole = false;
    std::atomic<bool> m_IsReady = false, m_IsAtEnd = false;
    Display* m_Display = nullptr;
    // Stays the last member: members are initialised in this order, and Run uses the others as
    // soon as the thread starts.
    std::thread m_Thread;
};
} // namespace

TEST(Clipboard, LongTextsArriveWhole)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    ASSERT_TRUE(Host::Desktop::Connect());
    Host::Desktop& desktop = Host::Desktop::Get();
    std::string text;
    // Each line is its own offset in the text, so a piece that is lost, repeated or out of order
    // can't go unnoticed.
    while (text.size() < 3 << 20)
        text += std::to_string(text.size()) + "\n";
    {
        const LongTextOwner other(text);
        // Compared outside the macro, so that a failure doesn't print megabytes.
        EXPECT_TRUE(desktop.GetClipboardText() == text);
        EXPECT_TRUE(desktop.GetClipboardText() == text) << "once more";
    }
    desktop.SetClipboardText(text);
    EXPECT_TRUE(desktop.GetClipboardText() == text);
    // 20 MiB are refused and leave the former text in place, whereas the empty text below does
    // replace it.
    desktop.SetClipboardText(std::string(20 << 20, 'a'));
    EXPECT_TRUE(desktop.GetClipboardText() == text) << "too long to be copied";
    desktop.SetClipboardText("");
    EXPECT_EQ(desktop.GetClipboardText(), "");
}
