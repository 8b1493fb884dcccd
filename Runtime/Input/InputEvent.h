#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Math/Vector2f.h"

/// Something the user did, as the immediate-mode GUI and its scripts see it. Types and bits are those of the script
/// API.
struct InputEvent
{
    enum Type : uint64_t
    {
        kMouseDown = 0,
        kMouseUp = 1,
        kMouseMove = 2,
        kMouseDrag = 3,
        kKeyDown = 4,
        kKeyUp = 5,
        kScrollWheel = 6,
        kRepaint = 7,
        kLayout = 8,
        kDragUpdated = 9,
        kDragPerform = 10,
        kIgnore = 11,
        kUsed = 12,
        kDragExited = 15,
        kContextClick = 16,
        kMouseEnterWindow = 20,
        kMouseLeaveWindow = 21,
    };

    enum Modifier : int32_t
    {
        kShift = 1,
        kControl = 2,
        kAlt = 4,
        kCommand = 8,
        kCapsLock = 32,
        kFunctionKey = 64,
    };

    enum PointerType : uint64_t
    {
        kMouse = 0,
        kPen = 2,
    };

    enum PenStatus : int32_t
    {
        kPenContact = 1,
        kPenBarrel = 2,
        kPenInverted = 4,
        kPenEraser = 8,
    };

    /// Call it for key events whose other fields are set. It gives keys that move or edit no character, and Return a
    /// line feed.
    void NormalizeKeyEvent();

    uint64_t type = kIgnore;
    Vector2f mousePosition = {0, 0}; ///< from the upper left corner of the display's image, downwards
    Vector2f delta = {0, 0};         ///< of the mouse or the wheel
    uint64_t pointerType = kMouse;
    int32_t button = 0;
    int32_t modifiers = 0;
    float pressure = 1;
    float twist = 0; ///< in radians, as the tilt
    Vector2f tilt = {0, 0};
    int32_t penStatus = 0;
    int32_t clickCount = 0;
    uint16_t character = 0; ///< a UTF-16 unit
    uint16_t keyCode = 0;   ///< of KeyCode
    int32_t displayIndex = 0;
    core::string commandName;
    bool isRepeat = false;
};
