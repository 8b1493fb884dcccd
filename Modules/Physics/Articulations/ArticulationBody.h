#pragma once

#include "Modules/Physics/PhysX.h"
#include "Runtime/GameCode/Behaviour.h"

// Provisional: there are no articulations. The class is not registered, so that no game object has one; here stands
// what colliders and the simulation step want of it.

/// A link of a robot arm, a crane or another chain of bodies whose joints never give way.
class ArticulationBody : public Behaviour
{
    DECLARE_NATIVE_CLASS(ArticulationBody, Behaviour, 171741748)

public:
    using Behaviour::Behaviour;

    void AddToManager() override {}
    void RemoveFromManager() override {}

    PxArticulationLink* GetLink() const { return nullptr; }
    int32_t GetCollisionDetectionMode() const { return 0; }
    uint32_t GetIncludeLayers() const { return 0; }
    uint32_t GetExcludeLayers() const { return 0; }

    void WakeUp() {}
    void UpdateMassAndInertia() {}                  ///< after its colliders have changed
    void WriteBackPose(uint64_t excludedSystems) {} ///< after a step: brings the transform to where the link is
    void HierarchyChanged() {}
};
