#pragma once

#include "Modules/Physics2D/Solver/ContactManager2D.h"

class PhysicsSceneWorld;

/// Decides which colliders of a scene touch: by the pairs that scripts have the scene ignore, by the masks of
/// effectors, by their layers, and by what colliders and bodies say about layers themselves.
class LayerCollisionFilter2D final : public CollisionFilter2D
{
public:
    explicit LayerCollisionFilter2D(const PhysicsSceneWorld& scene) : m_Scene(scene) {}

    bool ShouldCollide(const PhysicsFixture2D& fixtureA, const PhysicsFixture2D& fixtureB) const override;

private:
    const PhysicsSceneWorld& m_Scene;
};
