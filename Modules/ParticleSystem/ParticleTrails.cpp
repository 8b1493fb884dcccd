/*
 * Keeps the points of all trails in one flat array, in which a slot owns the m_RingLength elements
 * from slot * m_RingLength on. A start and a count for each slot tell which of them are in use.
 * Points join after the newest and leave at the oldest by index arithmetic alone, so nothing is
 * shifted. A new ring length moves the place of each ring, so Resize has to rebuild the array, and
 * Assign forces data from outside into the same layout.
 */
#include "Modules/ParticleSystem/ParticleTrails.h"

#include "Runtime/Math/Float4Functions.h"

#include <algorithm>
#include <cmath>

void ParticleTrails::Resize(size_t slots, uint32_t ringLength)
{
    // Never drops slots: a smaller number than there is only lets the ring length change.
    slots = std::max(slots, m_Trails.size());
    if (slots == m_Trails.size() && ringLength == m_RingLength)
        return;
    dynamic_array<ParticleTrailPoint> points(kMemParticles);
    points.resize_uninitialized(slots * ringLength);
    for (size_t slot = 0; slot < m_Trails.size(); ++slot)
    {
        ParticleTrail& trail = m_Trails[slot];
        const uint32_t kept = std::min(trail.count, ringLength);
        // Keeps the newest points and lays them out from the start of the new ring: with 5 points
        // and a new length of 4, points 1 to 4 go to places 0 to 3. GetPoint still needs the old
        // start, array and ring length here, so these change afterwards.
        for (uint32_t i = 0; i < kept; ++i)
            points[slot * ringLength + i] = GetPoint(slot, trail.count - kept + i);
        trail.start = 0;
        trail.count = kept;
    }
    m_Points = std::move(points);
    m_Trails.resize(slots);
    m_RingLength = ringLength;
}

MinMaxAABB ParticleTrails::CalculateBounds(size_t slots) const
{
    static_assert(sizeof(ParticleTrailPoint) == sizeof(Float4));
    Float4 min = Splat(INFINITY), max = -min;
    const auto add = [&](const ParticleTrailPoint* point, const ParticleTrailPoint* end)
    {
        for (; point < end; ++point)
        {
            const Float4 place = LoadFloat4(&point->position.x); // the fourth lane is the time, and isn't read
            min = Min(place, min);
            max = Max(place, max);
        }
    };
    for (size_t slot = 0; slot < std::min(slots, m_Trails.size()); ++slot)
    {
        const ParticleTrailPoint* const ring = m_Points.data() + slot * m_RingLength;
        const uint32_t start = m_Trails[slot].start, end = start + m_Trails[slot].count;
        add(ring + start, ring + std::min(end, m_RingLength));
        // The part that wraps round. With a length of 8, start 6 and count 5, the end is 11: the
        // first call takes places 6 and 7, this one 0 to 2. Without a wrap its range is empty.
        add(ring, ring + std::max(end, m_RingLength) - m_RingLength);
    }
    return {{min[0], min[1], min[2]}, {max[0], max[1], max[2]}};
}

void ParticleTrails::AddPoint(size_t slot, const ParticleTrailPoint& point, float distance)
{
    ParticleTrail& trail = m_Trails[slot];
    m_Points[slot * m_RingLength + (trail.start + trail.count) % m_RingLength] = point;
    ++trail.count;
    trail.length += distance;
    trail.isLeftBehind = false; // a script may have brought its particle back to life
}

void ParticleTrails::RemoveOldest(size_t slot)
{
    ParticleTrail& trail = m_Trails[slot];
    trail.start = (trail.start + 1) % m_RingLength;
    // The trail must not be empty, or the unsigned count would wrap round.
    if (--trail.count == 0)
        trail.length = 0;
}

void ParticleTrails::ClearAll()
{
    std::fill(m_Trails.begin(), m_Trails.end(), ParticleTrail());
}

void ParticleTrails::MoveTimes(float seconds)
{
    for (ParticleTrailPoint& point : m_Points)
        point.time += seconds;
}

void ParticleTrails::Copy(size_t to, size_t from)
{
    const ParticleTrail& trail = m_Trails[to] = m_Trails[from];
    for (uint32_t i = 0; i < trail.count; ++i)
    {
        const uint32_t place = (trail.start + i) % m_RingLength;
        m_Points[to * m_RingLength + place] = m_Points[from * m_RingLength + place];
    }
}

void ParticleTrails::Assign(dynamic_array<ParticleTrail> trails, dynamic_array<ParticleTrailPoint> points,
                            uint32_t ringLength)
{
    // At least 1, as places are taken modulo the ring length.
    m_RingLength = std::max(ringLength, 1u);
    points.resize(trails.size() * m_RingLength); // whatever was given
    for (size_t slot = 0; slot < trails.size(); ++slot)
    {
        ParticleTrail& trail = trails[slot];
        trail.start %= m_RingLength;
        trail.count = std::min(trail.count, m_RingLength);
        trail.isLeftBehind = slot < m_Trails.size() && m_Trails[slot].isLeftBehind;
    }
    m_Trails = std::move(trails);
    m_Points = std::move(points);
}
