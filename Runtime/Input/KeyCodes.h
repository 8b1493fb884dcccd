#pragma once

#include "Runtime/Core/StringRef.h"

#include <cstdint>

/// Every key of a keyboard, of a mouse and of joysticks. Printable characters below 127 are their own code, except for
/// capital letters: those have none. The numbers are those of the script API.
enum KeyCode : int32_t
{
    kKeyNone = 0,
    kKeyBackspace = 8,
    kKeyTab = 9,
    kKeyClear = 12,
    kKeyReturn = 13,
    kKeyPause = 19,
    kKeyEscape = 27,
    kKeySpace = 32,
    kKeyDelete = 127,
    kKeyWorld0 = 160, ///< to 255
    kKeyKeypad0 = 256,
    kKeyKeypadPeriod = 266,
    kKeyKeypadDivide,
    kKeyKeypadMultiply,
    kKeyKeypadMinus,
    kKeyKeypadPlus,
    kKeyKeypadEnter,
    kKeyKeypadEquals,
    kKeyUpArrow,
    kKeyDownArrow,
    kKeyRightArrow,
    kKeyLeftArrow,
    kKeyInsert,
    kKeyHome,
    kKeyEnd,
    kKeyPageUp,
    kKeyPageDown,
    kKeyF1, ///< to F15
    kKeyNumlock = 300,
    kKeyCapsLock,
    kKeyScrollLock,
    kKeyRightShift,
    kKeyLeftShift,
    kKeyRightControl,
    kKeyLeftControl,
    kKeyRightAlt,
    kKeyLeftAlt,
    kKeyRightCommand,
    kKeyLeftCommand,
    kKeyLeftSuper,
    kKeyRightSuper,
    kKeyAltGr,
    kKeyCompose,
    kKeyHelp,
    kKeyPrintScreen,
    kKeySysReq,
    kKeyBreak,
    kKeyMenu,
    kKeyPower,
    kKeyEuro,
    kKeyUndo,
    kKeyMouse0,                ///< to 6
    kKeyJoystickButton0 = 330, ///< of any joystick; then those of joystick 1 to 16
    kKeyCodeCount = 670
};

constexpr bool IsKeypadKey(int32_t key)
{
    return key >= kKeyKeypad0 && key <= kKeyKeypadEquals;
}

constexpr int32_t kMouseButtonCount = 7;
constexpr int32_t kJoystickButtonCount = 20;
constexpr int32_t kJoystickCount = 16;
constexpr uint32_t kJoystickAxisCount = 28;

/// The code of a key's name, as input axes and scripts write it: "left ctrl", "mouse 0". 0 when there is no such name.
int32_t StringToKey(core::string_ref name);
/// Returns an empty text for a code without a name.
const char* KeyToString(int32_t key);

/// Joystick 0 stands for any. The code is 0 when there is no such button.
int32_t GetJoystickButtonKeyCode(int32_t joystick, int32_t button);
