#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/MinMaxAABB.h"

/// A place at which a particle was, with the time: seconds on the clock of the TrailModule.
struct ParticleTrailPoint
{
    Vector3f position;
    float time;
};

/// The points that one particle left behind it, in a ring.
struct ParticleTrail
{
    uint32_t start = 0; ///< where the oldest point lies in the ring
    uint32_t count = 0;
    float length = 0;          ///< how far the particle has gone since the trail was last empty
    bool isLeftBehind = false; ///< its particle has died, and is only there until the trail has gone
};

/// The trails of all particles of a system, one for each slot of its ParticleBuffer. All rings have the same size.
///
///     for (uint32_t k = 0; k < trails.Get(slot).count; ++k)
///         Draw(trails.GetPoint(slot, k)); // the oldest one first
class ParticleTrails
{
public:
    static constexpr uint32_t kSmallestRing = 4;

    /// Changes the number or the size of the rings. What fits is kept.
    void Resize(size_t slots, uint32_t ringLength);
    /// Makes room for more slots, and leaves their length as it is.
    void Reserve(size_t slots) { Resize(slots, m_RingLength); }

    size_t GetSlotCount() const { return m_Trails.size(); }
    uint32_t GetRingLength() const { return m_RingLength; }
    const ParticleTrail& Get(size_t slot) const { return m_Trails[slot]; }
    const ParticleTrailPoint& GetPoint(size_t slot, uint32_t index) const
    {
        return m_Points[slot * m_RingLength + (m_Trails[slot].start + index) % m_RingLength];
    }
    const ParticleTrailPoint& GetNewest(size_t slot) const { return GetPoint(slot, m_Trails[slot].count - 1); }
    /// The box around all points of the first `slots` trails. Empty without any.
    MinMaxAABB CalculateBounds(size_t slots) const;

    /// Adds a point to a trail. There must be room for it.
    void AddPoint(size_t slot, const ParticleTrailPoint& point, float distance);
    void RemoveOldest(size_t slot);
    void Clear(size_t slot) { m_Trails[slot] = {}; }
    void LeaveBehind(size_t slot) { m_Trails[slot].isLeftBehind = true; }
    void ClearAll();
    void MoveTimes(float seconds); ///< of all points
    void Copy(size_t to, size_t from);

    // All trails and points, for scripts. Which trails are left behind stays as it is.
    const dynamic_array<ParticleTrail>& GetTrails() const { return m_Trails; }
    const dynamic_array<ParticleTrailPoint>& GetPoints() const { return m_Points; }
    void Assign(dynamic_array<ParticleTrail> trails, dynamic_array<ParticleTrailPoint> points, uint32_t ringLength);

private:
    dynamic_array<ParticleTrail> m_Trails{kMemParticles};
    dynamic_array<ParticleTrailPoint> m_Points{kMemParticles};
    uint32_t m_RingLength = kSmallestRing;
};
