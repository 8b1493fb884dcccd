#include "Modules/IMGUI/Calls/IMGUICalls.h"
#include "Modules/IMGUI/GUIState.h"
#include "Runtime/Export/InternalCalls.h"

#define CLIP "QuarnEngine.GUIClip"

/// Binds a conversion of points and rectangles.
template <Vector2f (GUIClipState::*kPoint)(const Vector2f&) const, Rectf (GUIClipState::*kRect)(const Rectf&) const>
static void BindConversion(const char* pointCall, const char* rectCall)
{
    BindInternalCall(pointCall, [](const Vector2f& point) { return (GetGUIState().clip.*kPoint)(point); });
    BindInternalCall(rectCall, [](const Rectf& rect) { return (GetGUIState().clip.*kRect)(rect); });
}

static void Push(const Rectf& rect, const Vector2f& scrollOffset, const Vector2f& renderOffset, bool resetOffset)
{
    GUIState& state = GetGUIState();
    state.clip.Push(*state.event, rect, scrollOffset, renderOffset, resetOffset);
}

static void SetMatrix(const Matrix4x4f& matrix)
{
    GUIState& state = GetGUIState();
    state.clip.SetMatrix(*state.event, matrix);
}

static void PushParentClip(const Matrix4x4f& objectTransform, const Matrix4x4f& renderTransform, const Rectf& clipRect)
{
    GUIState& state = GetGUIState();
    state.clip.PushParentClip(*state.event, objectTransform, renderTransform, clipRect);
}

static void Pop()
{
    GUIState& state = GetGUIState();
    state.clip.Pop(*state.event);
}

static void Reapply()
{
    GUIState& state = GetGUIState();
    state.clip.Apply(*state.event);
}

static void PopParentClip()
{
    GUIState& state = GetGUIState();
    state.clip.PopParentClip(*state.event);
}

void BindGUIClipCalls()
{
    BindProperty<[] { return GetGUIState().clip.IsMouseInside(); }>(CLIP, "enabled");
    BindProperty<[] { return Rectf(GetGUIState().clip.GetVisibleRect()); }>(CLIP, "visibleRect");
    BindProperty<[] { return GetGUIState().clip.GetTopmostPhysicalRect(); }>(CLIP, "topmostRect");
    BindInternalCall(CLIP "::GetTopRect_Injected", [] { return GetGUIState().clip.GetTopRect(); });
    BindInternalCall<&Push>(CLIP "::Internal_Push_Injected");
    BindInternalCall<&Pop>(CLIP "::Internal_Pop");
    BindInternalCall(CLIP "::Internal_GetCount", [] { return GetGUIState().clip.GetCount(); });

    using Clip = GUIClipState;
    BindConversion<&Clip::Unclip, &Clip::Unclip>(CLIP "::Unclip_Vector2_Injected", CLIP "::Unclip_Rect_Injected");
    BindConversion<&Clip::Clip, &Clip::Clip>(CLIP "::Clip_Vector2_Injected", CLIP "::Internal_Clip_Rect_Injected");
    BindConversion<&Clip::UnclipToWindow, &Clip::UnclipToWindow>(CLIP "::UnclipToWindow_Vector2_Injected",
                                                                 CLIP "::UnclipToWindow_Rect_Injected");
    BindConversion<&Clip::ClipToWindow, &Clip::ClipToWindow>(CLIP "::ClipToWindow_Vector2_Injected",
                                                             CLIP "::ClipToWindow_Rect_Injected");

    BindInternalCall(CLIP "::Internal_GetAbsoluteMousePosition_Injected",
                     [] { return Vector2f(GetGUIState().clip.GetAbsoluteMousePosition()); });
    BindInternalCall<&Reapply>(CLIP "::Reapply");
    BindInternalCall(CLIP "::GetMatrix_Injected", [] { return Matrix4x4f(GetGUIState().clip.GetMatrix()); });
    BindInternalCall<&SetMatrix>(CLIP "::SetMatrix_Injected");
    BindInternalCall(CLIP "::GetParentMatrix_Injected",
                     [] { return Matrix4x4f(GetGUIState().clip.GetParentMatrix()); });
    BindInternalCall<&PushParentClip>(CLIP "::Internal_PushParentClip_Injected");
    BindInternalCall<&PopParentClip>(CLIP "::Internal_PopParentClip");
}
