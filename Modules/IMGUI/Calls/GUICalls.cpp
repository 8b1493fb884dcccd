#include "Modules/IMGUI/Calls/IMGUICalls.h"
#include "Modules/IMGUI/GUIWindowState.h"
#include "Modules/IMGUI/Styles/GUIMaterials.h"
#include "Runtime/Core/UnicodeConversion.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Shaders/Material.h"

#define GUI "QuarnEngine.GUI"
#define LAYOUT "QuarnEngine.GUILayoutUtility"

// --- State ---

template <auto kField>
static void BindField(const char* property)
{
    using Value = std::remove_reference_t<decltype(std::declval<GUIState>().*kField)>;
    BindProperty<[] { return Value(GetGUIState().*kField); },
                 [](ScriptArgument<Value> value) { GetGUIState().*kField = value; }>(GUI, property);
}

static ScriptingStringPtr GetText(const std::optional<UTF16String>& text)
{
    if (!text || text->GetLength() == 0)
        return nullptr;
    core::string utf8;
    core::ConvertUTF16ToUTF8String(text->GetText(), text->GetLength(), utf8);
    return scripting_string_new(utf8);
}

static core::string GetNameOfFocusedControl()
{
    const GUIState& state = GetGUIState();
    return state.namedControls.GetName(state.keyboardControl);
}

static ScriptingStringPtr GetTooltip()
{
    const GUIState& state = GetGUIState();
    return GetText(state.mouseTooltip ? state.mouseTooltip : state.tooltip);
}

static void BindStateCalls()
{
    BindField<&GUIState::color>("color");
    BindField<&GUIState::backgroundColor>("backgroundColor");
    BindField<&GUIState::contentColor>("contentColor");
    BindField<&GUIState::enabled>("enabled");
    BindField<&GUIState::depth>("depth");
    BindField<&GUIState::isInsideList>("isInsideList");
    BindProperty<[] { return GetGUIState().changed; }, [](bool changed) { GetGUIState().SetChanged(changed); }>(
        GUI, "changed");
    BindProperty<[] { return true; }>(GUI, "usePageScrollbars"); // a click beside the thumb goes on by a page
    BindProperty<[] { return GetGUIMaterial(kGUIBlendMaterial); }>(GUI, "blendMaterial");
    BindProperty<[] { return GetGUIMaterial(kGUIBlitMaterial); }>(GUI, "blitMaterial");
    BindProperty<[] { return GetGUIMaterial(kGUIRoundedRectMaterial); }>(GUI, "roundedRectMaterial");
    BindProperty<[] { return GetGUIMaterial(kGUIRoundedRectWithColorPerBorderMaterial); }>(
        GUI, "roundedRectWithColorPerBorderMaterial");

    BindInternalCall<&SetGUIHotControl>(GUI "::GrabMouseControl");
    BindInternalCall(GUI "::HasMouseControl", [](int32_t id) { return GUIGlobalState::Get().hotControl == id; });
    BindInternalCall(GUI "::ReleaseMouseControl", [] { SetGUIHotControl(0); });
    BindInternalCall(GUI "::SetNextControlName",
                     [](const core::string& name) { GetGUIState().nextControlName.emplace(name); });
    BindInternalCall<&GetNameOfFocusedControl>(GUI "::GetNameOfFocusedControl");
    BindInternalCall(GUI "::FocusControl", [](const core::string& name) { GetGUIState().FocusControl(name); });

    BindInternalCall<&GetTooltip>(GUI "::Internal_GetTooltip");
    BindInternalCall(GUI "::Internal_GetMouseTooltip", [] { return GetText(GetGUIState().mouseTooltip); });
    BindInternalCall(GUI "::Internal_SetTooltip",
                     [](core::string_ref tooltip) { GetGUIState().tooltip.emplace(tooltip); });

    // Editors have these.
    BindInternalCall(GUI "::InternalRepaintEditorWindow", [] {});
    BindInternalCall(GUI "::Internal_Concatenate",
                     [](ScriptingObjectPtr, ScriptingObjectPtr) { return core::string(); });
}

// --- Windows ---

template <class Change>
static void ChangeWindows(Change change)
{
    if (GUIState& state = GetGUIState(); state.windows)
        change(*state.windows, state);
}

static Rectf DoWindow(int32_t id, int32_t instanceID, const Rectf& rect, ScriptingObjectPtr function,
                      ScriptingObjectPtr title, ScriptingObjectPtr style, ScriptingObjectPtr skin, bool forceRect)
{
    return GUIWindowState::DoWindow(GetGUIState(), {.id = id,
                                                    .instanceID = instanceID,
                                                    .rect = rect,
                                                    .function = function,
                                                    .title = GUIContent::FromScript(title),
                                                    .style = style,
                                                    .skin = skin,
                                                    .forceRect = forceRect,
                                                    .isModal = false});
}

static Rectf DoModalWindow(int32_t id, int32_t instanceID, const Rectf& rect, ScriptingObjectPtr function,
                           ScriptingObjectPtr title, ScriptingObjectPtr style, ScriptingObjectPtr skin)
{
    return GUIWindowState::DoWindow(GetGUIState(), {.id = id,
                                                    .instanceID = instanceID,
                                                    .rect = rect,
                                                    .function = function,
                                                    .title = GUIContent::FromScript(title),
                                                    .style = style,
                                                    .skin = skin,
                                                    .forceRect = true,
                                                    .isModal = true});
}

static void DragWindow(const Rectf& rect)
{
    GUIState& state = GetGUIState();
    if (!state.windows)
        state.windows = std::make_unique<GUIWindowState>();
    state.windows->DragWindow(state, rect);
}

static constexpr Rectf kNone(0.0F, 0.0F, 0.0F, 0.0F);

static Rectf GetWindowRect(int32_t id)
{
    const GUIState& state = GetGUIState();
    return state.windows ? state.windows->GetWindowRect(id) : kNone;
}

static Rectf GetWindowsBounds()
{
    const GUIState& state = GetGUIState();
    return state.windows ? state.windows->GetWindowsBounds() : kNone;
}

static void BindWindowCalls()
{
    BindInternalCall<&DoWindow>(GUI "::Internal_DoWindow_Injected");
    BindInternalCall<&DoModalWindow>(GUI "::Internal_DoModalWindow_Injected");
    BindInternalCall<&DragWindow>(GUI "::DragWindow_Injected");
    BindInternalCall(GUI "::BringWindowToFront", [](int32_t id)
                     { ChangeWindows([=](GUIWindowState& windows, GUIState&) { windows.BringToFront(id); }); });
    BindInternalCall(GUI "::BringWindowToBack", [](int32_t id)
                     { ChangeWindows([=](GUIWindowState& windows, GUIState&) { windows.BringToBack(id); }); });
    BindInternalCall(GUI "::FocusWindow", [](int32_t id)
                     { ChangeWindows([=](GUIWindowState& windows, GUIState&) { windows.FocusWindow(id); }); });
    BindInternalCall(
        GUI "::UnfocusWindow", []
        { ChangeWindows([](GUIWindowState& windows, GUIState&) { windows.FocusWindow(GUIWindowState::kNoWindow); }); });
    BindInternalCall(
        GUI "::Internal_BeginWindows", []
        { ChangeWindows([](GUIWindowState& windows, GUIState& state) { windows.BeginWindows(state, false, true); }); });
    BindInternalCall(
        GUI "::Internal_EndWindows",
        [] { ChangeWindows([](GUIWindowState& windows, GUIState& state) { windows.EndWindows(state, true); }); });
    BindInternalCall<&GetWindowRect>(LAYOUT "::Internal_GetWindowRect_Injected");
    BindInternalCall(LAYOUT "::Internal_MoveWindow_Injected", [](int32_t id, const Rectf& rect)
                     { ChangeWindows([&](GUIWindowState& windows, GUIState&) { windows.MoveWindow(id, rect); }); });
    BindInternalCall<&GetWindowsBounds>(LAYOUT "::GetWindowsBounds_Injected");
}

static float GetCursorFlashSpeed()
{
    return 2; // flashes per second
}

void BindGUICalls()
{
    BindStateCalls();
    BindWindowCalls();
    BindInternalCall<&GetCursorFlashSpeed>("QuarnEngine.GUISettings::Internal_GetCursorFlashSpeed");

    // Editors look at layouts with these.
    BindInternalCall("QuarnEngine.GUIDebugger::LogLayoutEntry_Injected", [] {});
    BindInternalCall("QuarnEngine.GUIDebugger::LogLayoutGroupEntry_Injected", [] {});
    BindInternalCall("QuarnEngine.GUIDebugger::LogLayoutEndGroup", [] {});
    BindInternalCall("QuarnEngine.GUIDebugger::LogBeginProperty_Injected", [] {});
    BindInternalCall("QuarnEngine.GUIDebugger::LogEndProperty", [] {});
    BindProperty<[] { return false; }>("QuarnEngine.GUIDebugger", "active");
}
