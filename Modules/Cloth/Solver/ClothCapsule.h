#pragma once

#include "Modules/Cloth/Solver/FourParticles.h"

#include <algorithm>

/// Something that cloths don't enter: all that lies between two spheres, or a single one. Spheres are a centre and a
/// radius.
class ClothCapsule
{
public:
    struct Ends
    {
        Float4 first;
        Float4 second;
    };

    /// During one step it moves from one place to the other.
    ClothCapsule(const Ends& from, const Ends& to);

    /// A bit for each of the particles that is inside, or within reach.
    uint32_t FindNear(const FourParticles& particles, Float4 reach) const;
    /// The longest way that any point of the capsule goes in a step.
    float GetWay() const { return m_Way; }
    /// Across it, where it is widest.
    float GetWidth() const { return 2 * std::max(m_To.first[3], m_To.second[3]); }

    /// The way out for a particle that has gone from `previous` to `position`; zero when it is outside. Friction also
    /// holds it back. A continuous search finds particles that have gone right through.
    Float4 PushOut(Float4 previous, Float4 position, float friction, bool isContinuous) const;

    /// How far it is along a direction until nothing of it is ahead any more; 0 when nothing is.
    float FindFarSide(Float4 position, Float4 direction) const;
    const Ends& GetEnds() const { return m_To; }

private:
    struct Nearest
    {
        float place; ///< between the ends
        Float4 away; ///< from there to the particle
        float distance;
        float radius; ///< there
    };
    static Nearest FindNearest(const Ends& ends, Float4 position);
    bool FindEntry(Float4 previous, Float4 position, Nearest& entry) const;

    Ends m_From;
    Ends m_To;
    float m_Way;
};
