#pragma once

#include "Runtime/GameCode/Component.h"

/// Marks a component that is being destroyed by itself, while its game object stays: it doesn't awake again when
/// scripts that hear of it switch the game object off and on. Main thread only.
///
///     const ComponentBeingDestroyed scope(component);
class ComponentBeingDestroyed
{
public:
    explicit ComponentBeingDestroyed(const Component& component)
        : m_InstanceID(component.GetInstanceID()), m_Outer(s_Innermost)
    {
        s_Innermost = this;
    }
    ComponentBeingDestroyed(const ComponentBeingDestroyed&) = delete;
    ~ComponentBeingDestroyed() { s_Innermost = m_Outer; }

    static bool Is(const Component& component)
    {
        for (const ComponentBeingDestroyed* scope = s_Innermost; scope; scope = scope->m_Outer)
            if (scope->m_InstanceID == component.GetInstanceID())
                return true;
        return false;
    }

private:
    static inline ComponentBeingDestroyed* s_Innermost;
    const int32_t m_InstanceID; // another component may get the memory meanwhile
    ComponentBeingDestroyed* const m_Outer;
};
