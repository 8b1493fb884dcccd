/*
 * Translates between key codes and their names. kKeyNames, indexed by code, is built at compile
 * time, and KeyToString reads it directly. StringToKey searches the codes sorted by name, a list
 * made from that table on first use. GetJoystickButtonKeyCode works out codes by the same layout
 * that the table follows, so enum, table and formula must change together.
 */
#include "Runtime/Input/KeyCodes.h"

#include <algorithm>
#include <array>

namespace
{
// Holds at most 23 characters, since a zero behind the text marks its end; the longest name here,
// "joystick 16 button 19", has 21.
struct KeyName
{
    char text[24] = {};

    constexpr KeyName() = default;
    constexpr KeyName(const char* start) { Append(start); }
    constexpr KeyName(const char* start, int number, const char* end = "")
    {
        Append(start);
        Append(number);
        Append(end);
    }

    constexpr void Append(const char* more)
    {
        char* end = text;
        while (*end)
            ++end;
        while (*more)
            *end++ = *more++;
    }
    constexpr void Append(int number)
    {
        // Takes 0 to 99. 16 gives "16"; 7 gives "07", of which the first digit is skipped.
        const char digits[] = {char('0' + number / 10), char('0' + number % 10), 0};
        Append(number < 10 ? digits + 1 : digits);
    }
};

constexpr auto kKeyNames = []
{
    std::array<KeyName, kKeyCodeCount> names;
    for (int character = '!'; character < 127; ++character)
        if (character < 'A' || character > 'Z')
            names[character].text[0] = char(character);
    names[kKeyBackspace] = "backspace";
    names[kKeyTab] = "tab";
    names[kKeyClear] = "clear";
    names[kKeyReturn] = "return";
    names[kKeyPause] = "pause";
    names[kKeyEscape] = "escape";
    names[kKeySpace] = "space";
    names[kKeyDelete] = "delete";
    for (int i = 0; i < 96; ++i)
        names[kKeyWorld0 + i] = {"world ", i};
    for (int i = 0; i < 10; ++i)
        names[kKeyKeypad0 + i] = {"[", i, "]"};

    // One name for each code from 266 to 281, in the order of the enum. A missing entry would
    // shift the names after it.
    constexpr const char* kKeypadToPageDown[] = {"[.]",    "[/]", "[*]",     "[-]",      "[+]",  "enter",
                                                 "equals", "up",  "down",    "right",    "left", "insert",
                                                 "home",   "end", "page up", "page down"};
    std::copy(std::begin(kKeypadToPageDown), std::end(kKeypadToPageDown), &names[kKeyKeypadPeriod]);
    for (int i = 0; i < 15; ++i)
        names[kKeyF1 + i] = {"f", i + 1};
    constexpr const char* kNumlockToUndo[] = {"numlock",    "caps lock",    "scroll lock", "right shift", "left shift",
                                              "right ctrl", "left ctrl",    "right alt",   "left alt",    "right cmd",
                                              "left cmd",   "left super",   "right super", "alt gr",      "compose",
                                              "help",       "print screen", "sys req",     "break",       "menu",
                                              "power",      "euro",         "undo"};
    std::copy(std::begin(kNumlockToUndo), std::end(kNumlockToUndo), &names[kKeyNumlock]);

    for (int i = 0; i < kMouseButtonCount; ++i)
        names[kKeyMouse0 + i] = {"mouse ", i};
    // Joystick 0 gets no number: code 330 is "joystick button 0", code 350 is "joystick 1 button
    // 0".
    for (int joystick = 0; joystick <= kJoystickCount; ++joystick)
        for (int button = 0; button < kJoystickButtonCount; ++button)
        {
            KeyName& name = names[kKeyJoystickButton0 + joystick * kJoystickButtonCount + button];
            name = "joystick ";
            if (joystick > 0)
                name.Append(joystick);
            name.Append(joystick > 0 ? " button " : "button ");
            name.Append(button);
        }
    return names;
}();

/// The codes in the order of their names.
const std::array<int16_t, kKeyCodeCount>& GetKeysByName()
{
    static const auto keys = []
    {
        std::array<int16_t, kKeyCodeCount> result;
        for (int16_t key = 0; key < kKeyCodeCount; ++key)
            result[key] = key;
        std::sort(result.begin(), result.end(),
                  [](int16_t a, int16_t b) { return core::string_ref(KeyToString(a)) < KeyToString(b); });
        return result;
    }();
    return keys;
}
} // namespace

int32_t StringToKey(core::string_ref name)
{
    // Codes without a name sort first with an empty text, so the search would return one of those.
    if (name.empty())
        return kKeyNone;
    const auto& keys = GetKeysByName();
    const auto found = std::lower_bound(keys.begin(), keys.end(), name,
                                        [](int16_t key, core::string_ref wanted) { return KeyToString(key) < wanted; });
    // lower_bound stops at the next greater name when there is no match, hence the comparison.
    if (found == keys.end() || KeyToString(*found) != name)
        return kKeyNone;
    return *found;
}

const char* KeyToString(int32_t key)
{
    // A negative code becomes a huge unsigned one and fails the same test.
    return uint32_t(key) < kKeyCodeCount ? kKeyNames[key].text : "";
}

int32_t GetJoystickButtonKeyCode(int32_t joystick, int32_t button)
{
    if (joystick < 0 || joystick > kJoystickCount || button < 0 || button >= kJoystickButtonCount)
        return kKeyNone;
    // Joystick 1, button 0 gives 330 + 20 + 0 = 350; joystick 16, button 19 gives 669, the last
    // code.
    return kKeyJoystickButton0 + joystick * kJoystickButtonCount + button;
}
