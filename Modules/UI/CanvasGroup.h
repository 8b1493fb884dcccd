#pragma once

#include "Runtime/BaseClasses/MessageIdentifier.h"
#include "Runtime/GameCode/Behaviour.h"

class Transform;

/// The message that the canvas groups above have changed.
inline MessageIdentifier kOnCanvasGroupChanged("OnCanvasGroupChanged", kMessageToScripts);

/// Fades all canvas renderers below its game object, and tells scripts whether they take part in clicks. Main thread
/// only.
class CanvasGroup : public Behaviour
{
    DECLARE_NATIVE_CLASS(CanvasGroup, Behaviour, 225)
    DECLARE_OBJECT_TRANSFER()

public:
    CanvasGroup(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Deactivate(DeactivateOperation operation) override;
    void AddToManager() override { NotifyGroupChanged(); }
    void RemoveFromManager() override { NotifyGroupChanged(); }

    float GetAlpha() const { return m_Alpha; }
    void SetAlpha(float alpha); ///< from 0 to 1
    bool GetInteractable() const { return m_Interactable; }
    void SetInteractable(bool isInteractable) { Set(m_Interactable, isInteractable); }
    bool GetBlocksRaycasts() const { return m_BlocksRaycasts; }
    void SetBlocksRaycasts(bool blocks) { Set(m_BlocksRaycasts, blocks); }
    bool GetIgnoreParentGroups() const { return m_IgnoreParentGroups; }
    void SetIgnoreParentGroups(bool ignores) { Set(m_IgnoreParentGroups, ignores); }

    /// The product of the alphas of all enabled groups from the transform up to `last`, or up to the root when that is
    /// null. It ends with a group that ignores those above; `isCut` becomes true then.
    static float GetAlphaAbove(const Transform& transform, const Transform* last, bool& isCut);

private:
    ~CanvasGroup() override = default;

    void Set(bool& stored, bool value);
    void ReportChange();
    void NotifyGroupChanged();

    float m_Alpha = 1;
    bool m_Interactable = true;
    bool m_BlocksRaycasts = true;
    bool m_IgnoreParentGroups = false;
};
