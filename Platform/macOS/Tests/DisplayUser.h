#pragma once

#include <cstdint>

struct xcb_connection_t;

/// Somebody who sits at the display of StartDisplayServer: the display server takes the keys and clicks for real ones.
///
///     DisplayUser user;
///     user.MoveMouse(100, 50);
///     user.PressButton(1, true);
///
/// Keys have the display server's codes. When a call returns, the programs on the display have been told.
class DisplayUser
{
public:
    DisplayUser();
    ~DisplayUser();
    DisplayUser(const DisplayUser&) = delete;

    void PressKey(uint8_t key, bool isDown);
    void PressButton(uint8_t button, bool isDown) { Send(isDown ? kButtonPress : kButtonRelease, button); }
    void MoveMouse(int16_t x, int16_t y) { Send(kMotion, 0, x, y); }
    void ChangeLayout(uint8_t key, char letter); ///< which the key types from now on
    /// Goes on in another program's window. It is small, in the screen's upper left corner.
    void LeaveForOtherProgram();
    void ComeBack(); ///< to the window that had the keyboard before

private:
    enum EventType : uint8_t
    {
        kKeyPress = 2,
        kKeyRelease = 3,
        kButtonPress = 4,
        kButtonRelease = 5,
        kMotion = 6,
    };
    void Send(EventType type, uint8_t detail, int16_t x = 0, int16_t y = 0);
    void WaitForServer();
    uint32_t AskForFocus(); ///< the window that has the keyboard

    xcb_connection_t* const m_Connection;
    uint32_t m_OtherWindow;
    uint32_t m_PlayersWindow = 0;
    uint8_t m_FakeInput; // the code of the extension's requests
};
