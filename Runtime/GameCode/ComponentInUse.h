#pragma once

class Component;
class GameObject;

/// Protects a component whose code calls scripts and needs it afterwards: they may not destroy it at once, nor its game
/// object, nor one above that. Main thread only.
///
///     const ComponentInUse inUse(*this);
class ComponentInUse
{
public:
    explicit ComponentInUse(const Component& component) : m_Component(component), m_Outer(s_Innermost)
    {
        s_Innermost = this;
    }
    ComponentInUse(const ComponentInUse&) = delete;
    ~ComponentInUse() { s_Innermost = m_Outer; }

    static bool IsInUse(const Component& component);
    /// Whether any component on the game object or below it is in use.
    static bool IsAnyInUse(const GameObject& gameObject);

private:
    static ComponentInUse* s_Innermost;
    const Component& m_Component;
    ComponentInUse* const m_Outer;
};
