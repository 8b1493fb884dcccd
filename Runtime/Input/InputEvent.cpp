/*
 * Brings the character and the function key bit of a key event in line with its key code and
 * modifiers.
 */
#include "Runtime/Input/InputEvent.h"

#include "Runtime/Input/KeyCodes.h"

void InputEvent::NormalizeKeyEvent()
{
    if (modifiers & kControl)
        character = 0;

    const bool isFunctionKey = (keyCode >= kKeyUpArrow && keyCode <= kKeyLeftArrow) ||
                               (keyCode >= kKeyHome && keyCode <= kKeyF1 + 14) || keyCode == kKeyDelete ||
                               keyCode == kKeyBackspace;
    // Keypad keys are tested first, so they keep their character even if their code lies in the
    // ranges above.
    if (IsKeypadKey(keyCode))
    {
        modifiers &= ~kFunctionKey;
    }
    else if (isFunctionKey)
    {
        modifiers |= kFunctionKey;
        character = 0;
    }
    if (character == '\r')
        character = '\n';
}
