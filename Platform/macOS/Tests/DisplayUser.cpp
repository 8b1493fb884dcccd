/*
 * Acts as a person at an X display, over a connection of its own. Keys, buttons and mouse moves go
 * out as XTEST requests through Send, while layout and focus use ordinary X requests. The
 * constructor must first learn the extension's code and map the small window that
 * LeaveForOtherProgram gives the focus to. ComeBack needs an earlier LeaveForOtherProgram, which
 * notes the window to return to.
 */
#include "Platform/macOS/Tests/DisplayUser.h"

#include <cctype>
#include <cstdlib>
#include <iterator>
#include <unistd.h>
#include <xcb/xcb.h>
#include <xcb/xcbext.h>

DisplayUser::DisplayUser() : m_Connection(xcb_connect(nullptr, nullptr))
{
    xcb_query_extension_reply_t* const extension =
        xcb_query_extension_reply(m_Connection, xcb_query_extension(m_Connection, 5, "XTEST"), nullptr);
    // The server assigns this code when it runs, so it has to be asked for.
    m_FakeInput = extension->major_opcode;
    free(extension);

    // A key that is held doesn't come again and again.
    const uint32_t off = XCB_AUTO_REPEAT_MODE_OFF;
    xcb_change_keyboard_control(m_Connection, XCB_KB_AUTO_REPEAT_MODE, &off);

    const xcb_screen_t& screen = *xcb_setup_roots_iterator(xcb_get_setup(m_Connection)).data;
    m_OtherWindow = xcb_generate_id(m_Connection);
    // Override-redirect keeps a window manager from moving or framing the window, so it stays in
    // the corner.
    const uint32_t isLeftAlone = 1;
    xcb_create_window(m_Connection, XCB_COPY_FROM_PARENT, m_OtherWindow, screen.root, 0, 0, 20, 20, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, screen.root_visual, XCB_CW_OVERRIDE_REDIRECT, &isLeftAlone);
    xcb_map_window(m_Connection, m_OtherWindow);
    WaitForServer();
}

DisplayUser::~DisplayUser()
{
    xcb_disconnect(m_Connection);
}

void DisplayUser::PressKey(uint8_t key, bool isDown)
{
    constexpr uint32_t kMicrosecondsBetween = 3000; // what comes quicker counts as a key that is held, and repeats
    usleep(kMicrosecondsBetween);
    Send(isDown ? kKeyPress : kKeyRelease, key);
}

void DisplayUser::ChangeLayout(uint8_t key, char letter)
{
    // The first symbol is typed without Shift and the second with it: 'q' gives q and Q.
    const uint32_t symbols[] = {uint32_t(letter), uint32_t(toupper(letter))};
    xcb_change_keyboard_mapping(m_Connection, 1, key, std::size(symbols), symbols);
    WaitForServer();
}

void DisplayUser::LeaveForOtherProgram()
{
    // Must be asked before the focus moves, or ComeBack would return to the other window.
    m_PlayersWindow = AskForFocus();
    xcb_set_input_focus(m_Connection, XCB_INPUT_FOCUS_PARENT, m_OtherWindow, XCB_CURRENT_TIME);
    WaitForServer();
}

void DisplayUser::ComeBack()
{
    xcb_set_input_focus(m_Connection, XCB_INPUT_FOCUS_PARENT, m_PlayersWindow, XCB_CURRENT_TIME);
    WaitForServer();
}

void DisplayUser::Send(EventType type, uint8_t detail, int16_t x, int16_t y)
{
    struct
    {
        uint8_t opcode;
        uint8_t request;
        uint16_t words;
        uint8_t type;
        uint8_t detail;
        uint16_t reserved0;
        uint32_t delay;
        uint32_t root;
        uint32_t reserved1[2];
        int16_t x;
        int16_t y;
        // The request is laid out by hand as it goes over the wire. Its length counts units of
        // four bytes, so 9 words are the 36 bytes asserted below.
        uint32_t reserved2[2];
    } fakeInput = {.opcode = m_FakeInput, .request = 2, .words = 9, .type = type, .detail = detail, .x = x, .y = y};
    static_assert(sizeof(fakeInput) == 36);

    iovec parts[4] = {{}, {}, {&fakeInput, sizeof(fakeInput)}, {}}; // the library wants two before it for itself
    const xcb_protocol_request_t request = {.count = 1, .ext = nullptr, .opcode = 2, .isvoid = 1};
    // Raw means that the library sends the bytes as they are, without filling in the header. It
    // gets the third part, so that the two before it exist.
    xcb_send_request(m_Connection, XCB_REQUEST_RAW, parts + 2, &request);
    WaitForServer();
}

uint32_t DisplayUser::AskForFocus()
{
    xcb_get_input_focus_reply_t* const reply =
        xcb_get_input_focus_reply(m_Connection, xcb_get_input_focus(m_Connection), nullptr);
    const uint32_t window = reply->focus;
    free(reply);
    return window;
}

void DisplayUser::WaitForServer()
{
    // Waiting for a reply also flushes the connection, and the server handles one client's
    // requests in order, so those sent earlier are done by then.
    AskForFocus(); // the answer may come before the others are told
    AskForFocus();
}
