/*
 * Turns the host's events into what the input manager holds: keys, mouse buttons, wheel, typed
 * text and mouse movement. InitLegacyInput comes first, as it fills the table for the keyboard's
 * layout and lets movement count. SendEventToInputManager then passes key and button states on at
 * once, while movement gathers in s_MouseMove until UpdateMouseDelta hands over the sum.
 * TranslateKeyCode chooses between a table that follows the layout and one that goes by the place
 * of the key. The shared state has no lock.
 */
#include "Runtime/Input/LegacyInput.h"

#include "Host/Application.h"
#include "Platform/macOS/EventTranslation.h"
#include "Platform/macOS/ScreenCoordinates.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Input/HIDInput.h"
#include "Runtime/Input/InputEvent.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Screens/ScreenManager.h"

#include <array>
#include <utility>

namespace
{
// The engine's key codes by the machine's.
using KeyTable = std::array<uint16_t, 128>;

/// A keyboard without a layout of its own. The right-hand modifiers are not in it.
// clang-format off
constexpr KeyTable kDefaultKeyTable = {
    97, 115, 100, 102, 104, 103, 122, 120, 99, 118, 0, 98, 113, 119, 101, 114,
    121, 116, 49, 50, 51, 52, 54, 53, 61, 57, 55, 45, 56, 48, 93, 111,
    117, 91, 105, 112, 13, 108, 106, 39, 107, 59, 92, 44, 47, 110, 109, 46,
    9, 32, 96, 8, 0, 27, 0, 310, 304, 301, 308, 306, 0, 0, 0, 0,
    0, 266, 0, 268, 0, 270, 0, 300, 0, 0, 0, 267, 271, 0, 269, 0,
    0, 272, 256, 257, 258, 259, 260, 261, 262, 263, 0, 264, 265, 0, 0, 0,
    286, 287, 288, 284, 289, 290, 0, 292, 0, 294, 0, 295, 0, 291, 0, 293,
    0, 296, 277, 278, 280, 127, 285, 279, 283, 281, 282, 276, 275, 274, 273, 320,
};
// clang-format on

constexpr KeyTable MakePhysicalKeyTable()
{
    // Adds the right-hand modifiers, which the default table leaves at 0, and renames the three
    // keys that it gives as 294, 295 and 296. The last entry, 320 by default, becomes no key.
    KeyTable table = kDefaultKeyTable;
    table[0x36] = kKeyRightCommand;
    table[0x3C] = kKeyRightShift;
    table[0x3D] = kKeyRightAlt;
    table[0x3E] = kKeyRightControl;
    table[0x69] = kKeyPrintScreen;
    table[0x6B] = kKeyScrollLock;
    table[0x71] = kKeyPause;
    table[0x7F] = kKeyNone;
    return table;
}
constexpr KeyTable kPhysicalKeyTable = MakePhysicalKeyTable();

KeyTable s_LayoutKeyTable = kDefaultKeyTable;
bool s_IsInitialized;
Vector2f s_MouseMove = {0, 0}; // since the last frame; upwards, as the input manager has it

constexpr float kMouseSensitivity = 0.25F;

void RebuildKeyTranslationTables()
{
    const KeyTable before = s_LayoutKeyTable;
    // Characters beyond ASCII have no key codes of their own: those keys are numbered.
    uint16_t world = kKeyWorld0;
    for (uint16_t keyCode = 0; keyCode < s_LayoutKeyTable.size() - 1; ++keyCode)
    {
        const char16_t character = Host::Desktop::Get().GetKeyCharacter(keyCode);
        uint16_t& key = s_LayoutKeyTable[keyCode];
        // Numbers follow the order of the machine's key codes: the first such key gets kKeyWorld0,
        // the second kKeyWorld0 + 1, and once kKeyKeypad0 is reached the rest get kKeyNone. An
        // ASCII character is its own key code, except on the keypad, whose keys stay distinct from
        // the same characters elsewhere. Below 32 the entry stays as it was.
        if (character >= 128)
            key = world < kKeyKeypad0 ? world++ : uint16_t(kKeyNone);
        else if (character >= 32 && !IsKeypadKey(kDefaultKeyTable[keyCode]))
            key = character;
    }

    // A key that is held and now has another name releases the old one.
    InputManager* input = IsUsingPhysicalKeys() ? nullptr : GetInputManagerPtr();
    // If Y and Z change places, entries 16 and 6 swap 121 and 122, and both codes are released.
    // Physical keys do not depend on the layout, so with them nothing is released.
    for (size_t keyCode = 0; input && keyCode < before.size(); ++keyCode)
        if (before[keyCode] != s_LayoutKeyTable[keyCode])
            input->SetKeyState(before[keyCode], false);
}

void OnScreenSizeChanged(int32_t, int32_t, bool)
{
    ResetLegacyInputState();
}
} // namespace

void InitLegacyInput()
{
    // Only the first call goes on, or OnScreenSizeChanged would be registered again.
    if (std::exchange(s_IsInitialized, true))
        return;
    RebuildKeyTranslationTables();
    Host::Desktop::Get().onKeyboardLayoutChanged = &RebuildKeyTranslationTables;
    GlobalCallbacks::Get().screenSizeChanged.Register(&OnScreenSizeChanged);
}

void ResetLegacyInputState()
{
    s_MouseMove = {0, 0};
    FlushJoystickQueues();
    if (InputManager* input = GetInputManagerPtr())
        input->ResetInputAxes();
}

// --- Keyboard ---

namespace
{
struct ModifierKey
{
    uint32_t eitherFlag;
    uint32_t leftFlag;
    uint32_t rightFlag;
    KeyCode leftKey;
    KeyCode rightKey;
    int32_t modifier; // of InputEvent
};
constexpr ModifierKey kModifierKeys[] = {
    {Host::kControlFlag, Host::kLeftControlFlag, Host::kRightControlFlag, kKeyLeftControl, kKeyRightControl,
     InputEvent::kControl},
    {Host::kOptionFlag, Host::kLeftOptionFlag, Host::kRightOptionFlag, kKeyLeftAlt, kKeyRightAlt, InputEvent::kAlt},
    {Host::kCommandFlag, Host::kLeftCommandFlag, Host::kRightCommandFlag, kKeyLeftCommand, kKeyRightCommand,
     InputEvent::kCommand},
    {Host::kShiftFlag, Host::kLeftShiftFlag, Host::kRightShiftFlag, kKeyLeftShift, kKeyRightShift, InputEvent::kShift},
};
} // namespace

uint32_t TranslateKeyCode(uint16_t keyCode, bool forceLayout)
{
    // On a French keyboard the key with code 0 types q, so the layout's table gives 113 where the
    // physical one gives 97. Codes from 128 upwards give kKeyNone.
    const KeyTable& table = forceLayout || !IsUsingPhysicalKeys() ? s_LayoutKeyTable : kPhysicalKeyTable;
    return keyCode < table.size() ? table[keyCode] : uint32_t(kKeyNone);
}

static void UpdateModifierKeys(const Host::Event& event)
{
    using namespace Host;
    uint32_t flags = event.modifierFlags;
    // The event may not say which of two keys it was. What is held by now tells nothing about a key that was released.
    constexpr uint32_t kAnyFlag = kControlFlag | kOptionFlag | kCommandFlag | kShiftFlag;
    if ((flags & kAnyFlag) && !(flags & kSingleKeyFlags))
        flags |= Desktop::Get().GetModifierFlags();
    // The side is still unknown, so a held modifier counts as its left key and is not lost.
    if (!(flags & kSingleKeyFlags))
        for (const ModifierKey& key : kModifierKeys)
            if (flags & key.eitherFlag)
                flags |= key.leftFlag;
    // The event tells of all modifiers that are held. One has changed; the manager may have forgotten the others.
    const uint16_t changed =
        event.keyCode < kPhysicalKeyTable.size() ? kPhysicalKeyTable[event.keyCode] : uint16_t(kKeyNone);
    // The third argument marks a repeat, as event.isRepeat does for ordinary keys. With left shift
    // held and right shift pressed, code 0x3C makes kKeyRightShift the changed key: it goes in as
    // new, the left one as a repeat. With code 0 none is marked.
    InputManager& input = GetInputManager();
    const auto update = [&](KeyCode key, bool isDown)
    { input.SetKeyState(key, isDown, event.keyCode != 0 && key != changed); };
    // Both sides are set each time, so a release that went unseen is made up for by the next
    // event.
    for (const ModifierKey& key : kModifierKeys)
    {
        update(key.leftKey, flags & key.leftFlag);
        update(key.rightKey, flags & key.rightFlag);
    }
}

int32_t TranslateModifierFlags(uint32_t flags)
{
    int32_t modifiers = 0;
    for (const ModifierKey& key : kModifierKeys)
        modifiers |= flags & key.eitherFlag ? key.modifier : 0;
    modifiers |= flags & Host::kCapsLockFlag ? InputEvent::kCapsLock : 0;
    modifiers |= flags & Host::kFunctionFlag ? InputEvent::kFunctionKey : 0;
    return modifiers;
}

void SetInputEventKeyFields(InputEvent& inputEvent, const Host::Event& event, bool forceLayout)
{
    inputEvent.keyCode = uint16_t(TranslateKeyCode(event.keyCode, forceLayout));
    inputEvent.character = event.characters.empty() ? 0 : event.characters[0];
    inputEvent.NormalizeKeyEvent();
}

// --- Mouse ---

static void AccumulateMouseMove(float x, float y)
{
    // The host's y grows downwards and is negated: a delta of (8, 4) adds (2, -1).
    if (s_IsInitialized)
        s_MouseMove += Vector2f(x * kMouseSensitivity, -y * kMouseSensitivity);
}

void UpdateMouseDelta()
{
    // The sum is taken out before the checks, so movement made while the application is inactive
    // is dropped instead of arriving later as one jump.
    const Vector2f moved = std::exchange(s_MouseMove, Vector2f(0, 0)); // perhaps over a window without the focus
    const Host::Application* application = Host::Application::Get();
    if (!s_IsInitialized || !application || !application->IsActive())
        return;
    if (!GetScreenManager().ConsumeSuppressedMouseDelta(moved.x, moved.y))
        GetInputManager().SetMouseDelta(moved);
}

void UpdateMousePosition()
{
    Vector2f position;
    if (GetMousePositionInRenderPixels(position))
        GetInputManager().SetMousePosition(position);
}

// --- Events ---

static void SetMouseButton(InputManager& input, int32_t button, bool isDown)
{
    // Higher buttons are dropped, since kKeyMouse0 + button would run past the mouse's key codes.
    if (button < kMouseButtonCount)
        input.SetKeyState(kKeyMouse0 + button, isDown);
}

static void AddScrollDelta(InputManager& input, const Host::Event& event)
{
    input.SetMouseScrollDelta(input.GetMouseScrollDelta() + GetScrollDelta(event, kScrollLines));
}

static void AppendInputString(InputManager& input, std::u16string characters)
{
    for (char16_t& character : characters)
        character = NormalizeInputCharacter(character);
    input.AppendInputString(ToUTF8(characters));
}

void UpdateKeyStates(const Host::Event& event)
{
    InputManager& input = GetInputManager();
    switch (event.type)
    {
    case Host::kLeftMouseDown:
    case Host::kRightMouseDown:
    case Host::kOtherMouseDown:
        return SetMouseButton(input, event.buttonNumber, true);
    case Host::kLeftMouseUp:
    case Host::kRightMouseUp:
    case Host::kOtherMouseUp:
        return SetMouseButton(input, event.buttonNumber, false);
    case Host::kKeyDown:
    case Host::kKeyUp:
        // A key goes up under the name that the table gives now, which is why a change of layout
        // has to release the old names itself.
        return input.SetKeyState(int32_t(TranslateKeyCode(event.keyCode, false)), event.type == Host::kKeyDown,
                                 event.isRepeat);
    case Host::kFlagsChanged:
        return UpdateModifierKeys(event);
    default:
        return;
    }
}

void SendEventToInputManager(const Host::Event& event)
{
    InputManager& input = GetInputManager();
    const bool isKey = event.type == Host::kKeyDown || event.type == Host::kKeyUp || event.type == Host::kFlagsChanged;
    // When a text field eats key presses, only the key states are held back: the switch below
    // still passes on the typed characters.
    const bool isForTextField = isKey && input.GetTextFieldInput() && input.GetEatKeyPressOnTextFieldFocus();
    if (!isForTextField)
        UpdateKeyStates(event);
    switch (event.type)
    {
    // While a button is held, movement arrives as a drag, so all four types add to the same sum.
    case Host::kMouseMoved:
    case Host::kLeftMouseDragged:
    case Host::kRightMouseDragged:
    case Host::kOtherMouseDragged:
        return AccumulateMouseMove(float(event.delta.x), float(event.delta.y));
    case Host::kScrollWheel:
        return AddScrollDelta(input, event);
    case Host::kKeyDown:
        return AppendInputString(input, event.characters);
    default:
        return;
    }
}
