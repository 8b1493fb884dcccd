/*
 * Binds native functions to the names under which scripts call QuarnEngine.Input and its
 * relatives. Reads of keys, buttons, axes, joystick names and the mouse first ask IsInputReadable,
 * which sets a script exception if the game has given up the input manager; the caller then
 * returns an empty value. Small templates take a getter of InputManager as their parameter, so one
 * body serves a whole group of calls. Touches, pens, location and motion sensors get fixed answers
 * instead, and camera raycasts are passed on to CameraRaycastHelper. RegisterInputCalls runs all
 * the groups.
 */
#include "Modules/LegacyInput/InputCalls.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraRaycastHelper.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Input/HIDInput.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Input/KeyCodes.h"
#include "Runtime/Input/LegacyInput.h"
#include "Runtime/Input/VirtualJoysticks.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <array>

namespace
{
using Exception = ScriptingExceptionPtr*;

/// A game may have left the input manager for the input-system package.
bool IsInputReadable(Exception exception)
{
    // The exception is only stored through the pointer, and native code runs on after it. Whoever
    // gets false must therefore return at once, with a value that the script will not see as
    // input.
    if (GetPlayerSettings().UsesInputManager())
        return true;
    *exception = CreateInvalidOperationException(
        "You are trying to read Input using the QuarnEngine.Input class, but you have switched active Input handling "
        "to Input System package in Player Settings.");
    return false;
}

/// Reads a value of the input manager that needs no argument.
template <auto Get>
auto Read(Exception exception)
{
    using Result = std::remove_cvref_t<decltype((GetInputManager().*Get)())>;
    // Result is stripped of const and reference, so both branches have one type, and a getter that
    // returns a reference gets its value copied. If input is not readable, the manager isn't asked
    // at all.
    return IsInputReadable(exception) ? Result((GetInputManager().*Get)()) : Result();
}

// --- Keys and buttons ---

using KeyTest = bool (InputManager::*)(int32_t key) const;

// `test` is GetKey, GetKeyDown or GetKeyUp; TestMouseButton and TestKeyByName take the same three.
template <KeyTest test>
bool TestKey(int32_t key, Exception exception)
{
    // The check comes first, so even kKeyNone raises the exception in a game without the input
    // manager. Otherwise kKeyNone is a legal question whose answer is no.
    if (!IsInputReadable(exception) || key == kKeyNone)
        return false;
    // As unsigned, a negative key becomes huge, -1 for instance 4294967295, so a single comparison
    // refuses both ends of the range.
    if (uint32_t(key) < kKeyCodeCount)
        return (GetInputManager().*test)(key);
    *exception = CreateArgumentException("Invalid KeyCode enum.");
    return false;
}

template <KeyTest test>
bool TestMouseButton(uint32_t button, Exception exception)
{
    if (!IsInputReadable(exception))
        return false;
    // Mouse buttons are keys in a row that starts at kKeyMouse0, so button 2 is kKeyMouse0 + 2.
    // Without the limit a larger number would reach whatever key comes after them. A negative
    // number from a script arrives here as a huge one and is refused as well.
    if (button < kMouseButtonCount)
        return (GetInputManager().*test)(kKeyMouse0 + button);
    *exception = CreateArgumentException("Invalid mouse button index.");
    return false;
}

template <KeyTest test>
bool TestKeyByName(core::string_ref name, Exception exception)
{
    if (!IsInputReadable(exception))
        return false;
    // 0 stands for a name that isn't known. The message copies the name, because a string_ref
    // needn't end with the zero that %s relies on.
    if (const int32_t key = StringToKey(name))
        return (GetInputManager().*test)(key);
    *exception = CreateArgumentException("Input Key named: %s is unknown", core::string(name).c_str());
    return false;
}

// Serves axes and buttons alike: the result is whatever the getter returns for a name. Unlike
// TestKeyByName it doesn't judge the name, but leaves that to the manager.
template <auto Get>
auto ReadAxis(core::string_ref name, Exception exception)
{
    using Result = decltype((GetInputManager().*Get)(name));
    return IsInputReadable(exception) ? (GetInputManager().*Get)(name) : Result();
}

/// Compiled scripts pass names in two ways: as a string, or as UTF-8 with its length.
template <auto function>
void BindByName(const char* name)
{
    // "GetAxis" gives two bindings, InputUnsafeUtility::GetAxis and
    // InputUnsafeUtility::GetAxis__Unmanaged, which end in the same function.
    const core::string fullName = core::string("QuarnEngine.Internal.InputUnsafeUtility::") + name;
    // `function` is a template parameter, so the lambdas need no capture and can be used as plain
    // functions.
    BindInternalCall(fullName.c_str(),
                     [](const core::string& argument, Exception exception) { return function(argument, exception); });
    BindInternalCall((fullName + "__Unmanaged").c_str(),
                     [](const uint8_t* text, int32_t size, Exception exception) {
                         // The length comes with the pointer, so the text needs no zero at its
                         // end.
                         return function({reinterpret_cast<const char*>(text), size_t(size)}, exception);
                     });
}

void BindKeys()
{
    // These can be bound directly, since their arguments are plain numbers; those that take names
    // need the two wrappers of BindByName.
    BindInternalCall<&TestKey<&InputManager::GetKey>>("QuarnEngine.Input::GetKeyInt");
    BindInternalCall<&TestKey<&InputManager::GetKeyDown>>("QuarnEngine.Input::GetKeyDownInt");
    BindInternalCall<&TestKey<&InputManager::GetKeyUp>>("QuarnEngine.Input::GetKeyUpInt");
    BindInternalCall<&TestMouseButton<&InputManager::GetKey>>("QuarnEngine.Input::GetMouseButton");
    BindInternalCall<&TestMouseButton<&InputManager::GetKeyDown>>("QuarnEngine.Input::GetMouseButtonDown");
    BindInternalCall<&TestMouseButton<&InputManager::GetKeyUp>>("QuarnEngine.Input::GetMouseButtonUp");
    BindInternalCall<&Read<&InputManager::GetAnyKey>>("QuarnEngine.Input::get_anyKey");
    BindInternalCall<&Read<&InputManager::GetAnyKeyThisFrame>>("QuarnEngine.Input::get_anyKeyDown");

    BindByName<&TestKeyByName<&InputManager::GetKey>>("GetKeyString");
    BindByName<&TestKeyByName<&InputManager::GetKeyDown>>("GetKeyDownString");
    BindByName<&TestKeyByName<&InputManager::GetKeyUp>>("GetKeyUpString");
    BindByName<&ReadAxis<&InputManager::GetAxis>>("GetAxis");
    BindByName<&ReadAxis<&InputManager::GetAxisRaw>>("GetAxisRaw");
    // Buttons of the input manager are looked up by name just as axes are, hence ReadAxis.
    BindByName<&ReadAxis<&InputManager::GetButton>>("GetButton");
    BindByName<&ReadAxis<&InputManager::GetButtonDown>>("GetButtonDown");
    BindByName<&ReadAxis<&InputManager::GetButtonUp>>("GetButtonUp");
}

// --- Joysticks, mouse and text ---

ScriptingArrayPtr ListJoysticks(Exception exception)
{
    // With the exception set, the script gets no array at all, not an empty one.
    if (!IsInputReadable(exception))
        return nullptr;
    dynamic_array<core::string> names, virtualNames;
    GetJoystickNames(names);
    GetVirtualJoystickNames(virtualNames);
    // Virtual joysticks go behind the others, whose positions in the list thus don't depend on
    // them.
    names.insert(names.end(), virtualNames.begin(), virtualNames.end());
    return StringArrayToScripting(names);
}

void BindJoysticksMouseAndText()
{
    // Asks the settings directly, so a script can find out whether input is disabled without
    // causing the exception.
    BindInternalCall("QuarnEngine.Input::CheckDisabled", [] { return !GetPlayerSettings().UsesInputManager(); });
    BindInternalCall("QuarnEngine.Input::get_mousePosition_Injected",
                     [](Exception exception)
                     {
                         // Scripts take the position as three numbers, of which z stays 0.
                         const Vector2f position = Read<&InputManager::GetMousePosition>(exception);
                         return Vector3f(position.x, position.y, 0);
                     });
    BindInternalCall<&Read<&InputManager::GetMouseScrollDelta>>("QuarnEngine.Input::get_mouseScrollDelta_Injected");
    BindInternalCall<&Read<&InputManager::GetInputString>>("QuarnEngine.Input::get_inputString");
    BindInternalCall<&ListJoysticks>("QuarnEngine.Input::GetJoystickNames");
    BindInternalCall<&ResetLegacyInputState>("QuarnEngine.Input::ResetInputAxes");

    // From here to the end of the function no call asks IsInputReadable, so these also work,
    // without an exception, in a game that doesn't use the input manager.
    BindInternalCall("QuarnEngine.Input::get_mousePresent", [] { return true; });
    BindInternalCall("QuarnEngine.Input::get_simulateMouseWithTouches",
                     [] { return GetInputManager().GetSimulateMouseWithTouches(); });
    BindInternalCall("QuarnEngine.Input::set_simulateMouseWithTouches",
                     [](bool simulate) { GetInputManager().SetSimulateMouseWithTouches(simulate); });
    BindInternalCall("QuarnEngine.Input::get_imeCompositionMode",
                     [] { return GetInputManager().GetIMECompositionMode(); });
    BindInternalCall("QuarnEngine.Input::set_imeCompositionMode",
                     [](int32_t mode) { GetInputManager().SetIMECompositionMode(mode); });
    BindInternalCall("QuarnEngine.Input::get_compositionString",
                     [] { return core::string_ref(GetInputManager().GetCompositionString()); });
    BindInternalCall("QuarnEngine.Input::get_imeIsSelected", [] { return GetInputManager().GetIMEIsSelected(); });
    BindInternalCall("QuarnEngine.Input::get_compositionCursorPos_Injected",
                     [] { return GetInputManager().GetCompositionCursorPos(); });
    BindInternalCall("QuarnEngine.Input::set_compositionCursorPos_Injected",
                     [](const Vector2f& position) { GetInputManager().SetCompositionCursorPos(position); });
    BindInternalCall("QuarnEngine.Input::get_eatKeyPressOnTextFieldFocus",
                     [] { return GetInputManager().GetEatKeyPressOnTextFieldFocus(); });
    BindInternalCall("QuarnEngine.Input::set_eatKeyPressOnTextFieldFocus",
                     [](bool eat) { GetInputManager().SetEatKeyPressOnTextFieldFocus(eat); });
}

// --- What a desktop lacks: scripts written for handheld devices run, and read nothing ---

using PenEvent = std::array<uint64_t, 5>;
using Location = std::array<uint64_t, 4>;
using Heading = std::array<uint64_t, 4>;

// The type of the answer becomes the return type of the call: 0 binds an int, false a bool. It has
// to match what the script declares, so the two lists below can't be merged.
template <auto answer>
void BindFixedAnswer(std::initializer_list<const char*> names)
{
    for (const char* name : names)
        BindInternalCall(name, [] { return answer; });
}
// The value is dropped, but its type still matters: it must be the one that the script passes,
// since a float, for example, may travel in another register than a bool.
template <class Value>
void BindNoEffect(std::initializer_list<const char*> names)
{
    for (const char* name : names)
        BindInternalCall(name, [](Value) {});
}

/// Binds a list that has nothing at any index.
template <const char* const& message>
void BindEmptyList(const char* name)
{
    // The struct behind the pointer is left as it was; the script gets the exception instead. The
    // text goes through "%s" so that a percent sign in it would not be taken as a format.
    BindInternalCall(name,
                     [](int32_t, void*, Exception exception) { *exception = CreateArgumentException("%s", message); });
}
// A string literal can't be a template argument, but a reference to a constant at namespace scope
// can. BindEmptyList therefore takes these by reference.
constexpr const char* kNoTouch = "Invalid touch index.";
constexpr const char* kNoPen = "Invalid pen event index.";
constexpr const char* kNoAcceleration = "Index out of bounds.";

void BindMissingDevices()
{
    // As the counts are 0, a script that loops over touches or events never asks for one, and
    // doesn't meet the exceptions of the empty lists below.
    BindFixedAnswer<0>({"QuarnEngine.Input::get_touchCount", "QuarnEngine.Input::get_penEventCount",
                        "QuarnEngine.Input::get_accelerationEventCount", "QuarnEngine.Input::get_deviceOrientation",
                        "QuarnEngine.Input::GetGyroInternal", "QuarnEngine.LocationService::GetLocationStatus"});
    BindFixedAnswer<false>({"QuarnEngine.Input::get_touchPressureSupported",
                            "QuarnEngine.Input::get_stylusTouchSupported", "QuarnEngine.Input::get_touchSupported",
                            "QuarnEngine.Input::get_multiTouchEnabled", "QuarnEngine.Input::get_isGyroAvailable",
                            "QuarnEngine.Input::get_compensateSensors", "QuarnEngine.Input::get_backButtonLeavesApp",
                            "QuarnEngine.LocationService::IsHeadingUpdatesEnabled"});
    BindFixedAnswer<true>({"QuarnEngine.LocationService::IsServiceEnabledByUser"});
    BindNoEffect<bool>({"QuarnEngine.Input::set_multiTouchEnabled", "QuarnEngine.Input::set_compensateSensors",
                        "QuarnEngine.Input::set_backButtonLeavesApp",
                        "QuarnEngine.LocationService::SetHeadingUpdatesEnabled"});
    BindNoEffect<float>(
        {"QuarnEngine.LocationService::SetDesiredAccuracy", "QuarnEngine.LocationService::SetDistanceFilter"});
    // The touch arrives as a pointer, which nobody follows.
    BindNoEffect<const void*>({"QuarnEngine.Input::SimulateTouchInternal_Injected"});
    // These take no argument, so BindNoEffect, which expects exactly one, doesn't fit.
    for (const char* name :
         {"QuarnEngine.Input::ResetPenEvents", "QuarnEngine.Input::ClearLastPenContactEvent",
          "QuarnEngine.LocationService::StartUpdatingLocation", "QuarnEngine.LocationService::StopUpdatingLocation"})
        BindInternalCall(name, [] {});

    BindEmptyList<kNoTouch>("QuarnEngine.Input::GetTouch_Injected");
    BindEmptyList<kNoPen>("QuarnEngine.Input::GetPenEvent_Injected");
    BindEmptyList<kNoAcceleration>("QuarnEngine.Input::GetAccelerationEvent_Injected");
    // The arrays stand for the structs of the scripts: 5 * 8 = 40 bytes here, 32 for a location or
    // heading. The empty parentheses set them to zero, so only the size has to agree, not the
    // fields.
    BindInternalCall("QuarnEngine.Input::GetLastPenContactEvent_Injected", [] { return PenEvent(); });
    BindInternalCall("QuarnEngine.Input::get_acceleration_Injected", [] { return Vector3f(0, 0, 0); });
    BindInternalCall("QuarnEngine.LocationService::GetLastLocation_Injected", [] { return Location(); });
    BindInternalCall("QuarnEngine.LocationService::GetLastHeading_Injected", [] { return Heading(); });

    // The number that each gyroscope call receives is ignored.
    for (const char* name : {"QuarnEngine.Gyroscope::rotationRate_Internal_Injected",
                             "QuarnEngine.Gyroscope::rotationRateUnbiased_Internal_Injected",
                             "QuarnEngine.Gyroscope::gravity_Internal_Injected",
                             "QuarnEngine.Gyroscope::userAcceleration_Internal_Injected"})
        BindInternalCall(name, [](int32_t) { return Vector3f(0, 0, 0); });
    // The rotation that turns nothing; four zeros would be no rotation at all.
    BindInternalCall("QuarnEngine.Gyroscope::attitude_Internal_Injected",
                     [](int32_t) { return Quaternionf(0, 0, 0, 1); });
    BindInternalCall("QuarnEngine.Gyroscope::getEnabled_Internal", [](int32_t) { return false; });
    BindInternalCall("QuarnEngine.Gyroscope::setEnabled_Internal", [](int32_t, bool) {});
    BindInternalCall("QuarnEngine.Gyroscope::getUpdateInterval_Internal", [](int32_t) { return 0.0F; });
    // Settings aren't remembered: the getters keep answering false and 0 whatever a script has
    // set.
    BindInternalCall("QuarnEngine.Gyroscope::setUpdateInterval_Internal", [](int32_t, float) {});
}

template <auto kRaycast>
void BindRaycast(const char* name)
{
    // A camera that is null finds nothing rather than being dereferenced. The last argument has to
    // be in the signature because scripts pass it, but it doesn't take part in the raycast.
    BindInternalCall(name,
                     [](const Camera* camera, const Ray& ray, float distance, int32_t) -> GameObject*
                     { return camera ? kRaycast(*camera, ray, distance) : nullptr; });
}
} // namespace

void RegisterInputCalls()
{
    BindKeys();
    BindJoysticksMouseAndText();
    BindRaycast<&CameraRaycastHelper::RaycastTry>("QuarnEngine.CameraRaycastHelper::RaycastTry_Injected");
    BindRaycast<&CameraRaycastHelper::RaycastTry2D>("QuarnEngine.CameraRaycastHelper::RaycastTry2D_Injected");
    BindMissingDevices();
}
