#pragma once

#include "Modules/Cloth/Solver/FourParticles.h"

/// Something that cloths don't enter: a sphere, or two spheres with everything between them. A sphere is a centre and a
/// radius.
class ClothCapsule
{
public:
    struct Ends
    {
        Float4 first;
        Float4 second;
    };

    /// Makes a capsule that moves from one place to the other during a step.
    ClothCapsule(const Ends& from, const Ends& to);

    /// Returns a bit for each particle that is inside, or within reach.
    uint32_t FindNear(const FourParticles& particles, Float4 reach) const;
    /// Returns the longest way that any point of the capsule goes in a step.
    float GetWay() const { return m_Way; }

    /// The way out for a particle that has gone from `previous` to `position`; zero when it is outside. Friction also
    /// holds it back. A continuous search finds particles that have gone right through.
    Float4 PushOut(Float4 previous, Float4 position, float friction, bool isContinuous) const;

private:
    struct Nearest
    {
        float place; ///< where the nearest point lies between the ends
        Float4 away; ///< the way from there to the particle
        float distance;
        float radius; ///< the capsule's radius there
    };
    static Nearest FindNearest(const Ends& ends, Float4 position);
    bool FindEntry(Float4 previous, Float4 position, Nearest& entry) const;

    Ends m_From;
    Ends m_To;
    float m_Way;
};
