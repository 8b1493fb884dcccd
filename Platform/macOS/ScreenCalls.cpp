/*
 * Binds the script names for screens, the main window, displays, the cursor and the clipboard to
 * native functions. The static s_Calls at the end hands over one function that makes all the
 * bindings. Calls from scripts then mostly go straight to the screen manager, which is looked up
 * at each call and not kept. Displays and their names need more: they are converted between
 * DisplayInfo and ManagedDisplayInfo on the way in and out.
 */
#include "Platform/macOS/Clipboard.h"
#include "Platform/macOS/MoveWindowOperation.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/Graphics/ScriptingRenderBuffer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Player/AsyncOperationWrapper.h"
#include "Runtime/Screens/Cursor.h"
#include "Runtime/Screens/DisplayList.h"

namespace
{
/// A display as scripts have it.
struct ManagedDisplayInfo
{
    // Elements of a script array are written in place as this struct, so the order, types and size
    // of the fields must match what scripts declare.
    uint64_t handle;
    int32_t width;
    int32_t height;
    RefreshRate refreshRate;
    RectInt workArea;
    // A reference into the scripting heap, unlike the plain values above it.
    ScriptingStringPtr name;
};

void ToManaged(const DisplayInfo& info, ManagedDisplayInfo& managed)
{
    managed.handle = info.handle;
    managed.width = info.width;
    managed.height = info.height;
    managed.refreshRate = info.refreshRate;
    managed.workArea = info.workArea;
    // The struct may lie inside a script array, so the new string is stored through the runtime's
    // helper and not by plain assignment.
    StoreScriptingReference(&managed.name, scripting_string_new(info.name));
}

DisplayInfo FromManaged(const ManagedDisplayInfo& managed)
{
    // The values follow the order of DisplayInfo's fields, so a change there has to be repeated
    // here. The name becomes a C++ string of its own.
    return {managed.handle,      managed.width,    managed.height,
            managed.refreshRate, managed.workArea, ScriptingStringToCppString(managed.name)};
}

// Fills the list that the script passes in, instead of returning a new one.
void GetDisplayLayout(Required<ScriptingObjectPtr, "displayLayout"> list)
{
    const dynamic_array<DisplayInfo> displays = BuildDisplayInfoList();
    // The list takes on exactly the number of displays, so entries from an earlier call do not
    // linger behind the new ones.
    const ScriptingArrayPtr items = ResizeScriptingList(list, uint32_t(displays.size()));
    // The address of the elements is taken anew in each round and not held across ToManaged, which
    // allocates a string.
    for (size_t i = 0; i < displays.size(); ++i)
        ToManaged(displays[i], GetScriptingArrayElements<ManagedDisplayInfo>(items)[i]);
}

ScriptingArrayPtr GetResolutions()
{
    const dynamic_array<Resolution> list = GetScreenManager().GetResolutions();
    // Copies the native structs into a new script array, so Resolution must have the same layout
    // on both sides.
    return StructArrayToScripting(list.data(), list.size(), GetCoreScriptingClasses().Resolution);
}

// The lambdas ask for the screen manager when a script calls, so making the bindings does not
// itself need one. The names must match the script side letter for letter, as they are all that
// links the two.
void BindScreenCalls()
{
    BindInternalCall("QuarnEngine.Screen::get_width", [] { return GetScreenManager().GetWidth(); });
    BindInternalCall("QuarnEngine.Screen::get_height", [] { return GetScreenManager().GetHeight(); });
    BindInternalCall("QuarnEngine.Screen::get_dpi", [] { return GetScreenManager().GetDPI(); });
    BindInternalCall("QuarnEngine.Screen::get_currentResolution_Injected",
                     [] { return GetScreenManager().GetCurrentResolution(); });
    BindInternalCall<&GetResolutions>("QuarnEngine.Screen::get_resolutions");
    // The mode comes as a plain integer and the rate by reference; this only files a request, so
    // the size may change later than the call returns.
    BindInternalCall("QuarnEngine.Screen::SetResolution_Injected",
                     [](int32_t width, int32_t height, int32_t mode, const RefreshRate& rate)
                     { GetScreenManager().RequestResolution(width, height, mode, rate); });
    BindInternalCall("QuarnEngine.Screen::get_fullScreen", [] { return GetScreenManager().IsFullscreen(); });
    BindInternalCall("QuarnEngine.Screen::set_fullScreen",
                     [](bool isFullscreen) { GetScreenManager().SetIsFullscreen(isFullscreen); });
    BindInternalCall("QuarnEngine.Screen::get_fullScreenMode", [] { return GetScreenManager().GetFullscreenMode(); });
    BindInternalCall("QuarnEngine.Screen::set_fullScreenMode",
                     [](int32_t mode) { GetScreenManager().SetFullscreenMode(mode); });

    BindInternalCall("QuarnEngine.Screen::get_safeArea_Injected", [] { return GetScreenManager().GetSafeArea(); });
    // An empty array and not null, so scripts can loop over the cutouts without a check.
    BindInternalCall("QuarnEngine.Screen::get_cutouts",
                     [] { return scripting_array_new(GetCoreScriptingClasses().Rect, 0); });
    BindInternalCall("QuarnEngine.Screen::get_sleepTimeout", [] { return GetScreenManager().GetSleepTimeout(); });
    BindInternalCall("QuarnEngine.Screen::set_sleepTimeout",
                     [](int32_t timeout) { GetScreenManager().SetSleepTimeout(timeout); });
    // These screens are as bright as the user has made them.
    BindInternalCall("QuarnEngine.Screen::get_brightness", [] { return 1.0F; });
    // Accepts the value and drops it: after a script sets 0.5, get_brightness still gives 1.
    BindInternalCall("QuarnEngine.Screen::set_brightness", [](float) {});

    BindInternalCall("QuarnEngine.Screen::RequestOrientation",
                     [](int32_t orientation) { GetScreenManager().RequestOrientation(orientation); });
    BindInternalCall("QuarnEngine.Screen::GetScreenOrientation",
                     [] { return GetScreenManager().GetScreenOrientation(); });
    // The orientation comes as a bit mask here and in the setter below, but as a plain number in
    // RequestOrientation.
    BindInternalCall("QuarnEngine.Screen::IsOrientationEnabled",
                     [](uint32_t mask) { return GetScreenManager().IsOrientationEnabled(mask); });
    BindInternalCall("QuarnEngine.Screen::SetOrientationEnabled",
                     [](uint32_t mask, bool isEnabled) { GetScreenManager().SetOrientationEnabled(mask, isEnabled); });
}

// The move may outlast the call, so the script gets an operation it can wait for. The display is
// converted to a native copy first.
ScriptingObjectPtr MoveMainWindow(const ManagedDisplayInfo& display, const WindowPosition& position)
{
    return CreateAsyncOperationWrapper(
        ScreenManagerOSXStandalone::Get()->MoveMainWindow(FromManaged(display), position));
}

// These calls go to the macOS screen manager itself, which must exist by the time a script makes
// them. They also use its own types for displays and window places.
void BindWindowCalls()
{
    BindInternalCall<&GetDisplayLayout>("QuarnEngine.Screen::GetDisplayLayoutImpl");
    // Fills the script's struct in place through the reference, where GetDisplayLayout does the
    // same for each element of a list.
    BindInternalCall("QuarnEngine.Screen::GetMainWindowDisplayInfo_Injected", [](ManagedDisplayInfo& info)
                     { ToManaged(ScreenManagerOSXStandalone::Get()->GetMainWindowDisplayInfo(), info); });
    BindInternalCall("QuarnEngine.Screen::GetMainWindowPosition_Injected",
                     [] { return ScreenManagerOSXStandalone::Get()->GetMainWindowPosition(); });
    BindInternalCall<&MoveMainWindow>("QuarnEngine.Screen::MoveMainWindowImpl_Injected");
}

/// Scripts know a display by its index, in the place of a pointer.
void BindDisplayCalls()
{
    // The pointer-sized value is the index itself and is not followed: display 1 arrives as the
    // value 1 and is narrowed to 32 bits. The size goes back through the two references.
    BindInternalCall("QuarnEngine.Display::GetSystemExtImpl", [](intptr_t display, int32_t& width, int32_t& height)
                     { GetDisplaySystemSize(int32_t(display), width, height); });
    BindInternalCall("QuarnEngine.Display::GetRenderingExtImpl", [](intptr_t display, int32_t& width, int32_t& height)
                     { GetDisplayRenderingSize(int32_t(display), width, height); });
    // The width, height and refresh rate that a script asks for are ignored; only the index
    // counts.
    BindInternalCall("QuarnEngine.Display::ActivateDisplayImpl_Injected",
                     [](intptr_t display, int32_t, int32_t, const RefreshRate&)
                     { return ActivateDisplay(int32_t(display)); });
    BindInternalCall("QuarnEngine.Display::GetActiveImpl",
                     [](intptr_t display) { return IsDisplayActive(int32_t(display)); });
    BindInternalCall<&RelativeMouseAt>("QuarnEngine.Display::RelativeMouseAtImpl");

    // Images always have their display's size and place, and go there directly.
    BindInternalCall("QuarnEngine.Display::SetRenderingResolutionImpl", [](intptr_t, int32_t, int32_t) {});
    // Answers false, so the script learns that its size and place were not taken up.
    BindInternalCall("QuarnEngine.Display::SetParamsImpl",
                     [](intptr_t, int32_t, int32_t, int32_t, int32_t) { return false; });
    // Only the surfaces inside the two script structs are filled in; their other fields stay as
    // they came.
    BindInternalCall("QuarnEngine.Display::GetRenderingBuffersImpl",
                     [](intptr_t display, ScriptingRenderBuffer& color, ScriptingRenderBuffer& depth)
                     { GetDisplayRenderingBuffers(int32_t(display), color.surface, depth.surface); });
    // False for every display here, as is the sRGB answer below, so scripts are told that no extra
    // copy to the screen is needed.
    BindInternalCall("QuarnEngine.Display::RequiresBlitToBackbufferImpl", [](intptr_t) { return false; });
    BindInternalCall("QuarnEngine.Display::RequiresSrgbBlitToBackbufferImpl", [](intptr_t) { return false; });
}

void BindCursorCalls()
{
    // Inside the lambda, SetCursor is the native function with the same three arguments.
    // Visibility and lock state below belong to the screen manager instead.
    BindInternalCall("QuarnEngine.Cursor::SetCursor_Injected",
                     [](Texture2D* texture, const Vector2f& hotspot, CursorMode mode)
                     { SetCursor(texture, hotspot, mode); });
    BindInternalCall("QuarnEngine.Cursor::get_visible", [] { return GetScreenManager().GetShowCursor(); });
    BindInternalCall("QuarnEngine.Cursor::set_visible",
                     [](bool isVisible) { GetScreenManager().SetShowCursor(isVisible); });
    BindInternalCall("QuarnEngine.Cursor::get_lockState", [] { return GetScreenManager().GetCursorLockState(); });
    // The state crosses as a plain integer, in the form the getter above returns it.
    BindInternalCall("QuarnEngine.Cursor::set_lockState",
                     [](int32_t state) { GetScreenManager().SetCursorLockState(state); });
}

// Exists for its constructor, which takes the function in as the program's statics are
// initialised. A new group of calls has to be added to this function, or its names stay unbound.
const CoreInternalCalls s_Calls(
    []
    {
        BindScreenCalls();
        BindWindowCalls();
        BindDisplayCalls();
        BindCursorCalls();
        // The clipboard functions already have signatures that scripts can call, so they are bound
        // directly, without a lambda in between.
        BindInternalCall<&GetClipboardText>("QuarnEngine.GUIUtility::get_systemCopyBuffer");
        BindInternalCall<&SetClipboardText>("QuarnEngine.GUIUtility::set_systemCopyBuffer");
    });
} // namespace
