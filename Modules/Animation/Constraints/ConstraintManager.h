#pragma once

#include "Modules/Animation/Constraints/ConstraintOrder.h"

/// Lets all constraints do their work, once a frame: after animations, before scripts update late. What depends on
/// others comes after them; the rest runs side by side. The order is kept until something changes that it follows from.
/// Exists while the module runs.
class ConstraintManager
{
public:
    static ConstraintManager& Get() { return *s_Instance; }
    ConstraintManager();
    ~ConstraintManager();
    ConstraintManager(const ConstraintManager&) = delete;
    static void InitializeClass();
    static void CleanupClass();

    // Adds a constraint, which leaves by removing its node.
    void AddKnown(ListNode<IConstraint>& node) { m_Known.PushBack(node); }
    void AddEnabled(ListNode<IConstraint>& node) { m_Enabled.PushBack(node); }

    /// Makes the next update find the order again. Call it when a constraint, its sources or the tree of transforms may
    /// have changed.
    void ForgetOrder();
    /// Reads a constraint's other settings again.
    void Refresh(const IConstraint& constraint);

    void Update();

private:
    void FindOrder();
    void WatchTransforms() const;

    static ConstraintManager* s_Instance;

    IntrusiveList<IConstraint> m_Known;
    IntrusiveList<IConstraint> m_Enabled;

    bool m_HasOrder = false;
    dynamic_array<RankedConstraint> m_Sorted;
    ConstraintJobData m_Job; // the constraints in their order
};
