#pragma once

#include "Runtime/Math/Rectf.h"
#include "Runtime/Transform/Transform.h"

inline MessageIdentifier kOnRectTransformDimensionsChange("OnRectTransformDimensionsChange", kMessageToScripts);
inline MessageIdentifier kOnRectTransformRemoved("OnRectTransformRemoved", kMessageToScripts);

/// Places a game object as a rectangle inside the rectangle of its parent.
///
///     (0, 1) ┌───────────────────────┐    The anchors are points of the parent's rectangle, in fractions of its size.
///            │   ┌ ─ ─ ─ ─ ─ ┐ max   │    The rectangle spans them, and `sizeDelta` more. Its pivot, a fraction of
///            │     ┌───────┐         │    the rectangle itself, lies `anchoredPosition` away from the same point
///            │   │ │   o   │ │       │    between the anchors. The transform's position is that of the pivot.
///            │     └───────┘         │
///            │ min └ ─ ─ ─ ─ ─ ┘     │    Anchors that fall together make a rectangle of a fixed size.
///            └───────────────────────┘ (1, 0)
///
/// Moving the transform by other means changes the anchored position, which is computed when somebody asks for it, or
/// at the end of the frame. Game objects whose rectangle has another size get "OnRectTransformDimensionsChange",
/// children first.
class RectTransform final : public Transform
{
    DECLARE_NATIVE_CLASS(RectTransform, Transform, 224)
    DECLARE_OBJECT_TRANSFER()

public:
    using Transform::Transform;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;
    void ResetFromComponents() override;
    void ResetAfterReplacement() override;
    void Deactivate(DeactivateOperation operation) override;

    // These two work out first what has changed. Scripts hear of it. If they destroy the transform, the result is 0.

    /// The rectangle in the transform's own space: the pivot is at (0, 0).
    Rectf GetRect();
    Vector2f GetAnchoredPosition();

    const Vector2f& GetAnchorMin() const { return m_AnchorMin; }
    const Vector2f& GetAnchorMax() const { return m_AnchorMax; }
    const Vector2f& GetSizeDelta() const { return m_SizeDelta; }
    const Vector2f& GetPivot() const { return m_Pivot; }

    // False when the value is almost the same: then nothing happens.
    bool SetAnchorMin(const Vector2f& anchorMin) { return SetLayoutValue(m_AnchorMin, anchorMin); }
    bool SetAnchorMax(const Vector2f& anchorMax) { return SetLayoutValue(m_AnchorMax, anchorMax); }
    bool SetAnchoredPosition(const Vector2f& position) { return SetLayoutValue(m_AnchoredPosition, position); }
    bool SetSizeDelta(const Vector2f& sizeDelta) { return SetLayoutValue(m_SizeDelta, sizeDelta); }
    bool SetPivot(const Vector2f& pivot) { return SetLayoutValue(m_Pivot, pivot); }
    /// Only stores the value, without any consequences.
    void SetAnchoredPositionRaw(const Vector2f& position) { m_AnchoredPosition = position; }

    /// The third coordinate of the local position, for animations.
    float GetLocalPositionZ() const { return GetLocalPosition().z; }
    void SetLocalPositionZ(float z);

    /// Lets scripts that drive some of the values set them again.
    void SendReapplyDrivenProperties();

    // These keep position and size in the world while the parent changes.
    void GetWorldPositionAndRectSize(Vector3f& position, Vector2f& size);
    void RestoreWorldPositionAndSize(const Vector3f& position, const Vector2f& size, bool notify);

    /// Updates anchored positions after transforms were moved: of the highest moved one above this one, and of all
    /// below it. Returns false when scripts that heard of it have destroyed this transform.
    bool SyncAnchoredPositions(bool notify);
    /// Does so for all hierarchies. Called at the end of each frame.
    static void UpdateChangedRectTransforms();
    /// Does so for rectangles that have got another parent.
    static void UpdateReparentedRectTransforms();

    static void InitializeClass();
    static void CleanupClass();
    /// Called when there is an animation module.
    static void RegisterAnimationBinding();
    static void UnregisterAnimationBinding();

private:
    struct Layout
    {
        Vector2f anchorReference; // the point between the anchors, in the parent
        Vector2f size;
    };
    Layout ComputeLayout() const;
    Vector2f ComputeLocalPositionFromAnchors() const;
    /// Gives what GetAnchoredPosition would, but nobody hears of it.
    Vector2f ComputeAnchoredPosition() const;
    bool SetLayoutValue(Vector2f& stored, const Vector2f& value);
    void ResetLayout();

    void UpdateRectTransform(bool notify);
    bool UpdatePositionAndRect();
    void UpdateAnchoredPositionFromLocalPosition(bool notify);
    void SyncOwnAnchoredPosition();

    void OnBeforeParentChanged() { UpdateChangedRectTransforms(); }

    Rectf m_Rect{0, 0, 0, 0};
    Vector2f m_AnchorMin{0.5F, 0.5F};
    Vector2f m_AnchorMax{0.5F, 0.5F};
    Vector2f m_AnchoredPosition{0, 0};
    Vector2f m_SizeDelta{100, 100};
    Vector2f m_Pivot{0.5F, 0.5F};
    bool m_IsAwaking = false; // the anchored position decides, however the transform is moved
    bool m_IsRectDirty = true;
};
