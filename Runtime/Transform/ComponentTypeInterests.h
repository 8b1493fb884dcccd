#pragma once

#include "Runtime/BaseClasses/NativeTypeRecord.h"

class Component;
class Transform;

/// Knows which systems watch the transforms of all game objects that have a component of some class. `Mask` has a bit
/// for each system.
template <class Mask>
class ComponentTypeInterests
{
public:
    /// Adds the class and those derived from it.
    void Add(const NativeTypeRecord& type, Mask system);
    void Remove(Mask system);

    /// All systems that watch by class.
    Mask GetSystems() const { return m_Systems; }
    Mask GetSystemsFor(const Component& component) const;

    /// The mask that a transform should have. Systems that watch it for another reason go on.
    Mask Update(Mask mask, const Transform& transform) const;

private:
    Mask m_Systems = 0;
    Mask m_SystemsByType[kMaximumRuntimeTypes] = {}; // by runtime type index
};
