/*
 * Tells whether a text names a key or button, such as "a", "[+]", "page up", "mouse 3" or
 * "joystick 2 button 5". IsKeyName tries the forms without numbers first; for the others, Take and
 * TakeNumber cut pieces off the front, and nothing may be left at the end.
 */
#include "GameData/KeyNames.h"

#include <algorithm>
#include <charconv>

namespace GameData
{

static constexpr std::string_view kNamedKeys[] = {
    "backspace",    "tab",         "clear",      "return",      "pause",     "escape",    "space",
    "delete",       "enter",       "equals",     "up",          "down",      "right",     "left",
    "insert",       "home",        "end",        "page up",     "page down", "numlock",   "caps lock",
    "scroll lock",  "right shift", "left shift", "right ctrl",  "left ctrl", "right alt", "left alt",
    "right cmd",    "left cmd",    "left super", "right super", "alt gr",    "compose",   "help",
    "print screen", "sys req",     "break",      "menu",        "power",     "euro",      "undo"};

/// Takes the text off the front of the name, if it is there.
static bool Take(std::string_view& name, std::string_view text)
{
    const bool isThere = name.starts_with(text);
    name.remove_prefix(isThere ? text.size() : 0);
    return isThere;
}

static bool TakeNumber(std::string_view& name, int first, int last)
{
    // It stays -1 when there are no digits or the number overflows, and so fails the range check,
    // as long as `first` is not negative.
    int number = -1;
    const char* const end = std::from_chars(name.data(), name.data() + name.size(), number).ptr;
    name.remove_prefix(size_t(end - name.data()));
    return number >= first && number <= last;
}

bool IsKeyName(std::string_view name)
{
    constexpr std::string_view kOnKeypad = "0123456789./*-+";
    if (name.size() == 1)
        return name[0] > ' ' && name[0] <= '~' && !(name[0] >= 'A' && name[0] <= 'Z');
    if (name.size() == 3 && name[0] == '[' && name[2] == ']')
        return kOnKeypad.find(name[1]) != kOnKeypad.npos;
    if (std::ranges::count(kNamedKeys, name))
        return true;
    // starts_with looks without taking, so the number of the joystick can be left out: "joystick
    // button 3" and "joystick 2 button 3" both reach the same Take.
    if (Take(name, "joystick "))
        return (name.starts_with("button ") || (TakeNumber(name, 1, 16) && Take(name, " "))) && Take(name, "button ") &&
               TakeNumber(name, 0, 19) && name.empty();
    return ((Take(name, "f") && TakeNumber(name, 1, 15)) || (Take(name, "mouse ") && TakeNumber(name, 0, 6)) ||
            (Take(name, "world ") && TakeNumber(name, 0, 95))) &&
           name.empty();
}

} // namespace GameData
