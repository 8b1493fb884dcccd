#pragma once

#include "Host/Event.h"

#include <SDL2/SDL_keyboard.h>
#include <string>

namespace Host
{
/// The macOS virtual key code of a key's place on the keyboard.
uint16_t GetKeyCode(SDL_Scancode scancode);
SDL_Scancode GetScancode(uint16_t keyCode);

uint32_t GetModifierFlags(uint32_t sdlModifiers); ///< of ModifierFlag
bool IsModifierKey(SDL_Scancode scancode);

/// The characters of a key event for a key that types no text: a control character, or a private one for each function
/// key.
std::u16string GetTextlessCharacters(const SDL_Keysym& key);
} // namespace Host
