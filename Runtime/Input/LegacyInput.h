#pragma once

#include "Host/Event.h"

#include <cstdint>

struct InputEvent;

// How keyboard and mouse reach the input manager. Key codes of the machine are places on the keyboard; the engine's are
// what the user's keyboard layout has there. Main thread only. The platform implements these functions.

/// Call it once, if the game uses the input manager. Until then the mouse does not move.
void InitLegacyInput();

/// Does the same as InputManager::ResetInputAxes, and forgets how mouse and joysticks have moved since the last frame.
/// Call it when the player must start over.
void ResetLegacyInputState();

/// The engine's key code for what the keyboard's layout has there; 0 for an unknown key. Where the project tells keys
/// by their places, it is what an American keyboard has there, unless `forceLayout` asks for the layout's all the same.
uint32_t TranslateKeyCode(uint16_t keyCode, bool forceLayout);

/// Gives the flags as InputEvent has them.
int32_t TranslateModifierFlags(uint32_t modifierFlags);

/// Sets the character, the key code, and the modifiers that follow from them.
void SetInputEventKeyFields(InputEvent& inputEvent, const Host::Event& event, bool forceLayout);

void SendEventToInputManager(const Host::Event& event);
/// Only notes what is held, for the time before the first frame.
void UpdateKeyStates(const Host::Event& event);

// Call these once a frame.
void UpdateMouseDelta();
void UpdateMousePosition();
