#include "Host/SdlKeys.h"

namespace
{
struct Key
{
    SDL_Scancode scancode;
    uint16_t keyCode;
    char16_t functionCharacter = 0; // of the keys that type nothing
};
constexpr Key kKeys[] = {
    {SDL_SCANCODE_A, 0x00},
    {SDL_SCANCODE_S, 0x01},
    {SDL_SCANCODE_D, 0x02},
    {SDL_SCANCODE_F, 0x03},
    {SDL_SCANCODE_H, 0x04},
    {SDL_SCANCODE_G, 0x05},
    {SDL_SCANCODE_Z, 0x06},
    {SDL_SCANCODE_X, 0x07},
    {SDL_SCANCODE_C, 0x08},
    {SDL_SCANCODE_V, 0x09},
    {SDL_SCANCODE_NONUSBACKSLASH, 0x0A},
    {SDL_SCANCODE_B, 0x0B},
    {SDL_SCANCODE_Q, 0x0C},
    {SDL_SCANCODE_W, 0x0D},
    {SDL_SCANCODE_E, 0x0E},
    {SDL_SCANCODE_R, 0x0F},
    {SDL_SCANCODE_Y, 0x10},
    {SDL_SCANCODE_T, 0x11},
    {SDL_SCANCODE_1, 0x12},
    {SDL_SCANCODE_2, 0x13},
    {SDL_SCANCODE_3, 0x14},
    {SDL_SCANCODE_4, 0x15},
    {SDL_SCANCODE_6, 0x16},
    {SDL_SCANCODE_5, 0x17},
    {SDL_SCANCODE_EQUALS, 0x18},
    {SDL_SCANCODE_9, 0x19},
    {SDL_SCANCODE_7, 0x1A},
    {SDL_SCANCODE_MINUS, 0x1B},
    {SDL_SCANCODE_8, 0x1C},
    {SDL_SCANCODE_0, 0x1D},
    {SDL_SCANCODE_RIGHTBRACKET, 0x1E},
    {SDL_SCANCODE_O, 0x1F},
    {SDL_SCANCODE_U, 0x20},
    {SDL_SCANCODE_LEFTBRACKET, 0x21},
    {SDL_SCANCODE_I, 0x22},
    {SDL_SCANCODE_P, 0x23},
    {SDL_SCANCODE_RETURN, 0x24, 13},
    {SDL_SCANCODE_L, 0x25},
    {SDL_SCANCODE_J, 0x26},
    {SDL_SCANCODE_APOSTROPHE, 0x27},
    {SDL_SCANCODE_K, 0x28},
    {SDL_SCANCODE_SEMICOLON, 0x29},
    {SDL_SCANCODE_BACKSLASH, 0x2A},
    {SDL_SCANCODE_COMMA, 0x2B},
    {SDL_SCANCODE_SLASH, 0x2C},
    {SDL_SCANCODE_N, 0x2D},
    {SDL_SCANCODE_M, 0x2E},
    {SDL_SCANCODE_PERIOD, 0x2F},
    {SDL_SCANCODE_TAB, 0x30, 9},
    {SDL_SCANCODE_SPACE, 0x31},
    {SDL_SCANCODE_GRAVE, 0x32},
    {SDL_SCANCODE_BACKSPACE, 0x33, 127},
    {SDL_SCANCODE_ESCAPE, 0x35, 27},
    {SDL_SCANCODE_RGUI, 0x36},
    {SDL_SCANCODE_LGUI, 0x37},
    {SDL_SCANCODE_LSHIFT, 0x38},
    {SDL_SCANCODE_CAPSLOCK, 0x39},
    {SDL_SCANCODE_LALT, 0x3A},
    {SDL_SCANCODE_LCTRL, 0x3B},
    {SDL_SCANCODE_RSHIFT, 0x3C},
    {SDL_SCANCODE_RALT, 0x3D},
    {SDL_SCANCODE_RCTRL, 0x3E},
    {SDL_SCANCODE_KP_PERIOD, 0x41},
    {SDL_SCANCODE_KP_MULTIPLY, 0x43},
    {SDL_SCANCODE_KP_PLUS, 0x45},
    {SDL_SCANCODE_NUMLOCKCLEAR, 0x47, 0xF739},
    {SDL_SCANCODE_KP_DIVIDE, 0x4B},
    {SDL_SCANCODE_KP_ENTER, 0x4C, 3},
    {SDL_SCANCODE_KP_MINUS, 0x4E},
    {SDL_SCANCODE_KP_EQUALS, 0x51},
    {SDL_SCANCODE_KP_0, 0x52},
    {SDL_SCANCODE_KP_1, 0x53},
    {SDL_SCANCODE_KP_2, 0x54},
    {SDL_SCANCODE_KP_3, 0x55},
    {SDL_SCANCODE_KP_4, 0x56},
    {SDL_SCANCODE_KP_5, 0x57},
    {SDL_SCANCODE_KP_6, 0x58},
    {SDL_SCANCODE_KP_7, 0x59},
    {SDL_SCANCODE_KP_8, 0x5B},
    {SDL_SCANCODE_KP_9, 0x5C},
    {SDL_SCANCODE_F5, 0x60, 0xF708},
    {SDL_SCANCODE_F6, 0x61, 0xF709},
    {SDL_SCANCODE_F7, 0x62, 0xF70A},
    {SDL_SCANCODE_F3, 0x63, 0xF706},
    {SDL_SCANCODE_F8, 0x64, 0xF70B},
    {SDL_SCANCODE_F9, 0x65, 0xF70C},
    {SDL_SCANCODE_F11, 0x67, 0xF70E},
    {SDL_SCANCODE_PRINTSCREEN, 0x69, 0xF710},
    {SDL_SCANCODE_F13, 0x69, 0xF710},
    {SDL_SCANCODE_SCROLLLOCK, 0x6B, 0xF711},
    {SDL_SCANCODE_F14, 0x6B, 0xF711},
    {SDL_SCANCODE_F10, 0x6D, 0xF70D},
    {SDL_SCANCODE_F12, 0x6F, 0xF70F},
    {SDL_SCANCODE_PAUSE, 0x71, 0xF712},
    {SDL_SCANCODE_F15, 0x71, 0xF712},
    {SDL_SCANCODE_INSERT, 0x72, 0xF746},
    {SDL_SCANCODE_HOME, 0x73, 0xF729},
    {SDL_SCANCODE_PAGEUP, 0x74, 0xF72C},
    {SDL_SCANCODE_DELETE, 0x75, 0xF728},
    {SDL_SCANCODE_F4, 0x76, 0xF707},
    {SDL_SCANCODE_END, 0x77, 0xF72B},
    {SDL_SCANCODE_F2, 0x78, 0xF705},
    {SDL_SCANCODE_PAGEDOWN, 0x79, 0xF72D},
    {SDL_SCANCODE_F1, 0x7A, 0xF704},
    {SDL_SCANCODE_LEFT, 0x7B, 0xF702},
    {SDL_SCANCODE_RIGHT, 0x7C, 0xF703},
    {SDL_SCANCODE_DOWN, 0x7D, 0xF701},
    {SDL_SCANCODE_UP, 0x7E, 0xF700},
    {SDL_SCANCODE_POWER, 0x7F},
};

const Key* FindKey(SDL_Scancode scancode)
{
    for (const Key& key : kKeys)
        if (key.scancode == scancode)
            return &key;
    return nullptr;
}
} // namespace

uint16_t Host::GetKeyCode(SDL_Scancode scancode)
{
    const Key* key = FindKey(scancode);
    return key ? key->keyCode : kNoKeyCode;
}

SDL_Scancode Host::GetScancode(uint16_t keyCode)
{
    for (const Key& key : kKeys)
        if (key.keyCode == keyCode)
            return key.scancode;
    return SDL_SCANCODE_UNKNOWN;
}

uint32_t Host::GetModifierFlags(uint32_t sdlModifiers)
{
    constexpr struct
    {
        uint32_t sdl;
        uint32_t flags;
    } kModifiers[] = {
        {KMOD_LCTRL, kLeftControlFlag | kControlFlag}, {KMOD_RCTRL, kRightControlFlag | kControlFlag},
        {KMOD_LSHIFT, kLeftShiftFlag | kShiftFlag},    {KMOD_RSHIFT, kRightShiftFlag | kShiftFlag},
        {KMOD_LALT, kLeftOptionFlag | kOptionFlag},    {KMOD_RALT, kRightOptionFlag | kOptionFlag},
        {KMOD_LGUI, kLeftCommandFlag | kCommandFlag},  {KMOD_RGUI, kRightCommandFlag | kCommandFlag},
        {KMOD_MODE, kRightOptionFlag | kOptionFlag},   {KMOD_CAPS, kCapsLockFlag},
    };
    uint32_t flags = 0;
    for (const auto& modifier : kModifiers)
        if (sdlModifiers & modifier.sdl)
            flags |= modifier.flags;
    return flags;
}

bool Host::IsModifierKey(SDL_Scancode scancode)
{
    return (scancode >= SDL_SCANCODE_LCTRL && scancode <= SDL_SCANCODE_RGUI) || scancode == SDL_SCANCODE_CAPSLOCK;
}

std::u16string Host::GetTextlessCharacters(const SDL_Keysym& pressed)
{
    const Key* key = FindKey(pressed.scancode);
    if (key && key->functionCharacter)
        return {key->functionCharacter};
    // With control or command held, a key types no text, but is still known by its letter. Else it has been put
    // together with an accent, and its text comes by itself.
    constexpr SDL_Keycode kFirstPrintable = 32, kLastPrintable = 126;
    const bool isForText = SDL_IsTextInputActive() && !(pressed.mod & (KMOD_CTRL | KMOD_GUI));
    if (isForText || pressed.sym < kFirstPrintable || pressed.sym > kLastPrintable)
        return {};
    const bool isControlLetter = (pressed.mod & KMOD_CTRL) && pressed.sym >= 'a' && pressed.sym <= 'z';
    return {char16_t(isControlLetter ? pressed.sym & 0x1F : pressed.sym)};
}
