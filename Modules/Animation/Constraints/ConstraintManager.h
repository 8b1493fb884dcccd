#pragma once

#include "Modules/Animation/Constraints/ConstraintOrder.h"

/// Lets all constraints do their work, once a frame: after animations, before scripts update late. What depends on
/// others comes after them; the rest runs side by side. Exists while the module runs.
class ConstraintManager
{
public:
    static ConstraintManager& Get() { return *s_Instance; }
    ConstraintManager();
    ~ConstraintManager();
    ConstraintManager(const ConstraintManager&) = delete;

    // Constraints leave by their nodes.
    void AddKnown(ListNode<IConstraint>& node) { m_Known.PushBack(node); }
    void AddEnabled(ListNode<IConstraint>& node) { m_Enabled.PushBack(node); }

    void Update();

private:
    static ConstraintManager* s_Instance;

    IntrusiveList<IConstraint> m_Known;
    IntrusiveList<IConstraint> m_Enabled;
};
