#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemUpdateContext.h"
#include "Modules/ParticleSystem/Trails/TrailModule.h"

#include <algorithm>

float TrailModule::GetPointLifetime(const ParticleBuffer& particles, size_t index) const
{
    constexpr uint32_t kRandomOffset = 0x34BBAB1B;
    const float random = ParticleSeedRandom(particles.randomSeed[index], kRandomOffset);
    float part = lifetime.Evaluate(particles.agePercent[index] * 0.01F, random);
    if (sizeAffectsLifetime)
    {
        const ParticleVectors& sizes = particles.GetSizes();
        part *= particles.size3D ? std::max({sizes.x[index], sizes.y[index], sizes.z[index]}) : sizes.x[index];
    }
    return part / particles.invStartLifetime[index];
}

namespace
{
/// Makes room for twice as much, unless the trails have grown too large: then the oldest points go.
void MakeRoom(ParticleTrails& trails, size_t slot, size_t capacity)
{
    constexpr size_t kMostBytes = 256 << 20;
    const size_t ringLength = size_t(trails.GetRingLength()) * 2;
    if (capacity * ringLength * sizeof(ParticleTrailPoint) <= kMostBytes)
        trails.Resize(capacity, uint32_t(ringLength));
    else
        trails.RemoveOldest(slot);
}
} // namespace

void TrailModule::Update(ParticleSystemUpdateContext& context, size_t first, size_t end, float step)
{
    constexpr uint32_t kRatioOffset = 0x8ABFF360;
    ParticleBuffer& particles = context.particles;
    ParticleTrails& trails = particles.trails;
    const bool isMoved = worldSpace && !context.settings.IsInWorldSpace();
    if (std::exchange(arePointsMoved, isMoved) != isMoved)
        for (size_t slot = 0; slot < trails.GetSlotCount(); ++slot) // their points would lie elsewhere
            while (trails.Get(slot).count)
                trails.RemoveOldest(slot);
    trailClock += step;
    constexpr float kLongest = 4096; // points tell their time in a single number, which is exact enough until then
    if (trailClock >= kLongest)
    {
        trailClock -= kLongest;
        trails.MoveTimes(-kLongest);
    }
    for (size_t i = first; i < end; ++i)
    {
        // The oldest point stays as long as the next one lives: the trail ends between the two.
        if (trails.Get(i).count)
        {
            const double pointLifetime = GetPointLifetime(particles, i);
            const auto hasExpired = [&](uint32_t point)
            { return trailClock - trails.GetPoint(i, point).time > pointLifetime; };
            while (trails.Get(i).count > 1 && hasExpired(1))
                trails.RemoveOldest(i);
            if (trails.Get(i).count == 1 && hasExpired(0))
                trails.RemoveOldest(i);
        }
        if (ratio == 0 || ratio < ParticleSeedRandom(particles.randomSeed[i], kRatioOffset) ||
            particles.agePercent[i] >= 100)
            continue;

        Vector3f position = particles.position.Get(i);
        if (isMoved)
            position = context.state.localToWorld.MultiplyPoint3(position);
        float distance = 0;
        if (trails.Get(i).count)
        {
            distance = Magnitude(position - trails.GetNewest(i).position);
            if (!(distance > minVertexDistance))
                continue;
            if (trails.Get(i).count == trails.GetRingLength())
                MakeRoom(trails, i, particles.GetCapacity());
        }
        trails.AddPoint(i, {position, float(trailClock)}, distance);
    }
}
