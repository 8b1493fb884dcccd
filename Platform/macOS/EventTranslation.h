#pragma once

#include "Runtime/Input/InputEvent.h"

#include <string>

namespace Host
{
struct Event;
class View;
} // namespace Host

/// Translates an event of the system into one of the engine. The mouse's position counts from the view's upper left
/// corner. Without a view, and for keys, it is the place in the game's image.
///
/// `ignoreClicksAbove`: a click on the title bar is none. Main thread only.
InputEvent CreateInputEventFromEvent(const Host::Event& event, const Host::View* view, bool ignoreClicksAbove);

core::string ToUTF8(const std::u16string& text);

/// How far the user scrolls with this event, as the input-system package wants it: in lines, or in points.
enum ScrollUnit
{
    kScrollLines,
    kScrollPoints,
};
Vector2f GetScrollDelta(const Host::Event& event, ScrollUnit unit);
