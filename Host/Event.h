#pragma once

#include "Host/Geometry.h"

#include <cstdint>
#include <string>

namespace Host
{
class Window;

enum EventType : int32_t
{
    kLeftMouseDown = 1,
    kLeftMouseUp = 2,
    kRightMouseDown = 3,
    kRightMouseUp = 4,
    kMouseMoved = 5,
    kLeftMouseDragged = 6,
    kRightMouseDragged = 7,
    kMouseEntered = 8, ///< the window's content
    kMouseExited = 9,
    kKeyDown = 10,
    kKeyUp = 11,
    kFlagsChanged = 12, ///< a modifier key went down or up
    kScrollWheel = 22,
    kOtherMouseDown = 25,
    kOtherMouseUp = 26,
    kOtherMouseDragged = 27,
    kTextComposed = 100, ///< `characters` is all that an input method has made so far, and may still become other text
};

enum ModifierFlag : uint32_t
{
    kLeftControlFlag = 1 << 0,
    kLeftShiftFlag = 1 << 1,
    kRightShiftFlag = 1 << 2,
    kLeftCommandFlag = 1 << 3,
    kRightCommandFlag = 1 << 4,
    kLeftOptionFlag = 1 << 5,
    kRightOptionFlag = 1 << 6,
    kRightControlFlag = 1 << 13,
    kSingleKeyFlags = 0x207F, ///< all of the above

    // Whichever of the two keys it is.
    kCapsLockFlag = 1 << 16,
    kShiftFlag = 1 << 17,
    kControlFlag = 1 << 18,
    kOptionFlag = 1 << 19,
    kCommandFlag = 1 << 20,
    kNumericPadFlag = 1 << 21,
    kFunctionFlag = 1 << 23,
};

/// The devices that can move the pointer. A tablet tells when a pen comes near.
enum PointerEventKind : int16_t
{
    kMouseEvent = 0,
    kPenEvent = 1,
    kPenProximityEvent = 2,
};

enum PenButton : uint32_t
{
    kPenTip = 1,
    kPenLowerSide = 2,
    kPenUpperSide = 4,
};

/// The code of text that an input method has made, and of keys that macOS does not know.
constexpr uint16_t kNoKeyCode = 0xFFFF;

/// Something the user did.
struct Event
{
    EventType type = kMouseMoved;
    Window* window = nullptr; ///< null: the location is on the screens
    uint64_t ticks = 0;       ///< when, by GetClockTicks; 0: the machine doesn't tell
    Point location;
    uint32_t modifierFlags = 0; ///< of ModifierFlag

    int32_t buttonNumber = 0; ///< left 0, right 1, middle 2
    int32_t clickCount = 0;
    Point delta; ///< of the mouse; here y grows downwards
    Point scrollingDelta;
    bool hasPreciseScrollingDeltas = false; ///< in points, not in lines

    PointerEventKind pointerKind = kMouseEvent;
    uint32_t penButtons = 0; ///< of PenButton
    bool isEraser = false;
    bool hasLeft = false; ///< the pen is no longer near
    float pressure = 0;
    Point tilt;         ///< between -1 and 1
    float rotation = 0; ///< in degrees

    uint16_t keyCode = 0;      ///< the key's place, as a macOS virtual key code
    std::u16string characters; ///< what the key types
    bool isRepeat = false;
};
} // namespace Host
