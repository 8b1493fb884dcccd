#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Rectf.h"

struct InputEvent;

/// Where a GUI may draw, and what its coordinates mean. Groups and scroll views push clips, each relative to the one
/// around it:
///
///     state.clip.Push(event, Rectf(10, 10, 200, 100), scroll, Vector2f::kZero, false);
///     ... // (0, 0) is the group's corner, for the mouse, too
///     state.clip.Pop(event);
///
/// Besides, scripts can set a matrix, and a GUI that is shown inside something else has parent clips. Main thread only.
class GUIClipState
{
public:
    /// Begins a pass. There are no clips at first, and the event's mouse position is that on the display.
    void BeginOnGUI(InputEvent& event);
    /// Ends the pass. The event gets back its mouse position. Clips that are left are an error.
    void EndOnGUI(InputEvent& event);
    /// Ends the pass after an exception, when clips may well be left.
    void AbortOnGUI(InputEvent& event);

    void Push(InputEvent& event, const Rectf& rect, const Vector2f& scrollOffset, const Vector2f& renderOffset,
              bool resetOffset);
    void Pop(InputEvent& event);
    void PushParentClip(InputEvent& event, const Matrix4x4f& objectTransform, const Matrix4x4f& renderTransform,
                        const Rectf& clipRect);
    void PopParentClip(InputEvent& event);
    int32_t GetCount() const { return int32_t(m_Clips.size()); }

    const Matrix4x4f& GetMatrix() const { return m_Matrix; }
    /// Sets the matrix of the GUI, unless it can't be inverted.
    void SetMatrix(InputEvent& event, const Matrix4x4f& matrix);
    const Matrix4x4f& GetParentMatrix() const;

    /// Brings the event's mouse position in line with the clips. During a repaint, it does the same for the graphics
    /// device.
    void Apply(InputEvent& event);

    // These turn coordinates of the innermost clip into those of the GUI, and back.
    Vector2f Unclip(const Vector2f& point) const;
    Rectf Unclip(const Rectf& rect) const;
    Vector2f Clip(const Vector2f& point) const;
    Rectf Clip(const Rectf& rect) const;
    // These give the coordinates in which the parent clips were pushed.
    Vector2f UnclipToWindow(const Vector2f& point) const;
    Rectf UnclipToWindow(const Rectf& rect) const;
    Vector2f ClipToWindow(const Vector2f& point) const;
    Rectf ClipToWindow(const Rectf& rect) const;

    Rectf GetTopmostPhysicalRect() const; ///< what is seen of the innermost clip, in the GUI's coordinates
    Rectf GetTopRect() const;             ///< as it was pushed
    const Rectf& GetVisibleRect() const { return m_VisibleRect; }
    const Vector2f& GetAbsoluteMousePosition() const { return m_AbsoluteMousePosition; }
    bool IsMouseInside() const { return m_IsMouseInside; }
    /// Returns how large the GUI is seen. Texts are drawn in that resolution.
    float GetScale() const { return m_Scale; }

private:
    struct GUIClip
    {
        Rectf physicalRect; // in the GUI's coordinates, as far as the clips around it show it
        Rectf rect;         // as it was pushed
        Vector2f scrollOffset;
        Vector2f globalScrollOffset; // the sum of its own and those of all clips around it
        Vector2f renderOffset;       // the same sum for these
    };
    struct ParentClip
    {
        Matrix4x4f objectTransform, inverseObjectTransform;
        Matrix4x4f renderTransform, inverseRenderTransform;
        Rectf clipRect;
    };

    void UpdateVisibleRect();
    void UpdateMouse(InputEvent& event);
    void ApplyToDevice() const;

    static const GUIClip kRootClip;
    static const ParentClip kRootParentClip;
    const GUIClip& GetTop() const { return m_Clips.empty() ? kRootClip : m_Clips.back(); }
    const ParentClip& GetTopParent() const { return m_ParentClips.empty() ? kRootParentClip : m_ParentClips.back(); }

    dynamic_array<GUIClip> m_Clips;
    dynamic_array<ParentClip> m_ParentClips;
    Matrix4x4f m_Matrix = Matrix4x4f::identity;
    Matrix4x4f m_InverseMatrix = Matrix4x4f::identity;
    Matrix4x4f m_WorldTransform = Matrix4x4f::identity; // the parent's, multiplied by ours
    Matrix4x4f m_InverseWorldTransform = Matrix4x4f::identity;
    Vector2f m_AbsoluteMousePosition = Vector2f::kZero;
    Vector2f m_AbsoluteLastMousePosition = Vector2f::kZero;
    Rectf m_VisibleRect = {0.0F, 0.0F, 0.0F, 0.0F};
    float m_Scale = 1.0F;
    bool m_IsMouseInside = false;
};
