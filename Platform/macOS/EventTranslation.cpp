#include "Platform/macOS/EventTranslation.h"

#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/Core/UnicodeConversion.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Input/LegacyInput.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Screens/DisplayList.h"
#include "Runtime/Screens/ScreenManager.h"

#include <cmath>

namespace
{
constexpr double kPointsPerLine = 20; // of scrolling

// The last known state of the pen, since not every event of a tablet tells it.
int32_t s_PenStatus;
bool s_IsEraser;

const Host::Window* s_PressedWindow; // perhaps gone since

uint64_t GetInputEventType(Host::EventType type)
{
    switch (type)
    {
    case Host::kLeftMouseDown:
    case Host::kRightMouseDown:
    case Host::kOtherMouseDown:
        return InputEvent::kMouseDown;
    case Host::kLeftMouseUp:
    case Host::kRightMouseUp:
    case Host::kOtherMouseUp:
        return InputEvent::kMouseUp;
    case Host::kMouseMoved:
        return InputEvent::kMouseMove;
    case Host::kLeftMouseDragged:
    case Host::kRightMouseDragged:
    case Host::kOtherMouseDragged:
        return InputEvent::kMouseDrag;
    case Host::kKeyDown:
        return InputEvent::kKeyDown;
    case Host::kKeyUp:
        return InputEvent::kKeyUp;
    case Host::kScrollWheel:
        return InputEvent::kScrollWheel;
    case Host::kMouseEntered:
        return InputEvent::kMouseEnterWindow;
    case Host::kMouseExited:
        return InputEvent::kMouseLeaveWindow;
    case Host::kFlagsChanged:
    case Host::kTextComposed:
        break;
    }
    return InputEvent::kIgnore;
}

Vector2f GetPosition(const Host::Event& event, const Host::View* view, bool isMouse)
{
    // Rows count from 0, at either end.
    if (view && isMouse)
    {
        const float lastRow = float(view->GetSize().height) - 1;
        const Host::Point onScreen = event.window ? event.window->ConvertToScreen(event.location) : event.location;
        const Host::Point point = ConvertScreenPointToViewPoint(*view, onScreen);
        return Vector2f(std::floor(float(point.x) + 0.5F), lastRow - std::floor(float(point.y) + 0.5F));
    }
    // The input manager learns of a movement in the next frame only, but a click in this frame means the new place.
    Vector2f position(0, 0);
    if (!isMouse || !GetMousePositionInRenderPixels(position, &event))
    {
        const InputManager* input = GetInputManagerPtr();
        position = input ? input->GetMousePosition() : Vector2f(0, 0);
    }
    return Vector2f(position.x, float(GetScreenManager().GetHeight()) - 1 - position.y);
}

/// Returns how far the mouse has moved in pixels, as its position is. Whatever a script drags by it stays under the
/// mouse.
Vector2f GetMovement(const Host::Event& event, int32_t display)
{
    const ScreenManagerOSXStandalone* const screenManager = ScreenManagerOSXStandalone::Get();
    const std::optional<DisplayViewGeometry> geometry =
        screenManager ? screenManager->GetDisplayViewGeometry(uint32_t(display)) : std::nullopt;
    const Vector2f points(float(event.delta.x), float(event.delta.y));
    return geometry && geometry->size.x > 0 && geometry->size.y > 0
               ? Vector2f(points.x * geometry->renderSize.x / geometry->size.x,
                          points.y * geometry->renderSize.y / geometry->size.y)
               : points;
}

int32_t FindDisplay(const Host::Window* window)
{
    const ScreenManagerOSXStandalone* const screenManager = ScreenManagerOSXStandalone::Get();
    for (int32_t display = 1; screenManager && window && display < GetDisplayCount(); ++display)
        if (const Host::View* view = screenManager->GetView(uint32_t(display)); view && view->GetWindow() == window)
            return display;
    return GetMainDisplayIndex();
}

/// The display on which the button was pressed gets the drag and its end, wherever the mouse is by then.
int32_t FindDisplay(const Host::Event& event, uint64_t type)
{
    if (type == InputEvent::kMouseDown)
        s_PressedWindow = event.window;
    const bool isHeld = type == InputEvent::kMouseDrag || type == InputEvent::kMouseUp;
    return FindDisplay(isHeld ? s_PressedWindow : event.window);
}

Vector2f GetPositionOnDisplay(const Host::Event& event, int32_t display)
{
    const ScreenManagerOSXStandalone& screenManager = *ScreenManagerOSXStandalone::Get();
    const Host::Point point =
        ConvertScreenPointToViewPoint(*screenManager.GetView(uint32_t(display)),
                                      event.window ? event.window->ConvertToScreen(event.location) : event.location);
    const DisplayViewGeometry geometry = *screenManager.GetDisplayViewGeometry(uint32_t(display));
    const Vector2f pixel = ConvertViewPointToRenderPixel(geometry, point);
    return Vector2f(pixel.x, geometry.renderSize.y - 1 - pixel.y);
}

int32_t UpdatePenStatus(const InputEvent& result, const Host::Event& event)
{
    if (result.type == InputEvent::kMouseUp)
        return s_PenStatus = 0;
    if (event.pointerKind != Host::kMouseEvent && result.type == InputEvent::kMouseDown)
    {
        s_PenStatus = (event.penButtons & Host::kPenTip ? InputEvent::kPenContact : 0) |
                      (event.penButtons & (Host::kPenLowerSide | Host::kPenUpperSide) ? InputEvent::kPenBarrel : 0) |
                      (s_IsEraser ? InputEvent::kPenInverted | InputEvent::kPenEraser : 0);
    }
    return event.pointerKind != Host::kMouseEvent ? s_PenStatus : 0;
}

void SetPenFields(InputEvent& result, const Host::Event& event)
{
    if (event.pointerKind == Host::kPenProximityEvent)
        s_IsEraser = event.isEraser;
    if (event.pointerKind == Host::kPenEvent)
        result.pointerType = InputEvent::kPen;
    else if (result.type == InputEvent::kMouseMove)
        return;
    result.pressure = event.pressure;
    result.tilt = Vector2f(float(event.tilt.x) * 90 * kDegreesToRadians, float(event.tilt.y) * -90 * kDegreesToRadians);
    result.twist = event.rotation * kDegreesToRadians;
    result.penStatus = UpdatePenStatus(result, event);
}

void SetScrollFields(InputEvent& result, const Host::Event& event)
{
    constexpr float kNothing = 1e-6F;
    const Vector2f scrolled = GetScrollDelta(event, kScrollLines);
    result.delta = Vector2f(-scrolled.x, -scrolled.y);
    if (std::abs(result.delta.x) <= kNothing && std::abs(result.delta.y) <= kNothing)
        result.type = InputEvent::kIgnore;
}
} // namespace

core::string ToUTF8(const std::u16string& text)
{
    dynamic_array<uint16_t> units(kMemTempAlloc);
    for (const char16_t unit : text)
        units.push_back(unit);
    core::string result;
    core::ConvertUTF16ToUTF8String(units.data(), units.size(), result);
    return result;
}

Vector2f GetScrollDelta(const Host::Event& event, ScrollUnit unit)
{
    const double fromPoints = unit == kScrollLines ? 1 / kPointsPerLine : 1;
    const double fromLines = unit == kScrollPoints ? kPointsPerLine : 1;
    const double factor = event.hasPreciseScrollingDeltas ? fromPoints : fromLines;
    return Vector2f(float(event.scrollingDelta.x * factor), float(event.scrollingDelta.y * factor));
}

InputEvent CreateInputEventFromEvent(const Host::Event& event, const Host::View* view, bool ignoreClicksAbove)
{
    InputEvent result;
    result.type = GetInputEventType(event.type);
    result.modifiers = TranslateModifierFlags(event.modifierFlags);
    const bool isMouse = result.type <= InputEvent::kMouseDrag || result.type == InputEvent::kScrollWheel;
    if (isMouse)
        result.displayIndex = FindDisplay(event, result.type);
    result.mousePosition = result.displayIndex == GetMainDisplayIndex()
                               ? GetPosition(event, view, isMouse)
                               : GetPositionOnDisplay(event, result.displayIndex);
    if (result.type == InputEvent::kKeyDown || result.type == InputEvent::kKeyUp)
    {
        SetInputEventKeyFields(result, event, true);
        result.isRepeat = event.isRepeat;
        if (result.type == InputEvent::kKeyUp)
            result.character = 0;
    }
    if (!isMouse)
        return result;

    result.button = event.buttonNumber;
    if (result.type == InputEvent::kScrollWheel)
    {
        SetScrollFields(result, event);
        return result;
    }
    SetPenFields(result, event);
    if (result.type == InputEvent::kMouseMove || result.type == InputEvent::kMouseDrag)
        result.delta = GetMovement(event, result.displayIndex);
    if (result.type == InputEvent::kMouseDown)
        result.clickCount = event.clickCount;
    else if (result.type == InputEvent::kMouseUp)
        result.clickCount = 1;
    if (ignoreClicksAbove && result.type == InputEvent::kMouseDown && result.mousePosition.y < 0)
        result.type = InputEvent::kIgnore;
    return result;
}
