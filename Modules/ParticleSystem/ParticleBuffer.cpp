#include "Modules/ParticleSystem/ParticleBuffer.h"

#include "Runtime/Math/Rounding.h"

#include <algorithm>

void ParticleBuffer::Reserve(size_t count)
{
    count = RoundUp(count, 32);
    if (count <= GetCapacity())
        return;
    ForEachArray([count](auto& array) { array.reserve(count); });
    if (hasLightFlags)
        lightFlags.Resize(count);
    if (hasTriggerInside)
        triggerInside.Resize(count);
    if (hasTrails)
        trails.Reserve(count);
}

void ParticleBuffer::SetCount(size_t count)
{
    if (const size_t capacity = GetCapacity(); count > capacity)
        Reserve(std::max(count, capacity + capacity / 2)); // grows by half, since particles come a few at a time
    ForEachArray([count](auto& array) { array.resize_uninitialized(count); });
}

void ParticleBuffer::PadToFour()
{
    const size_t count = GetCount();
    if (count % 4 == 0)
        return;
    ForEachArray(
        [count](auto& array)
        {
            auto* const values = array.data();
            for (size_t i = count; i % 4 != 0; ++i)
                values[i] = values[count - 1];
        });
}

void ParticleBuffer::CopyParticle(size_t to, size_t from)
{
    ForEachArray([to, from](auto& array) { array.data()[to] = array.data()[from]; });
    if (hasLightFlags)
        lightFlags.Set(to, lightFlags[from]);
    if (hasTriggerInside)
        triggerInside.Set(to, triggerInside[from]);
    if (hasTrails)
        trails.Copy(to, from);
}

void ParticleBuffer::ResetHistory(size_t index)
{
    if (hasNoiseGroupA)
        noiseGroupA.Set(index, Vector3f::kZero);
    if (hasNoiseGroupB)
        noiseGroupB.Set(index, Vector3f::kZero);
    if (hasSpeedModifier)
        speedModifier[index] = 1;
    for (int i = 0; i < kCustomDataStreams; ++i)
        if (hasCustomData[i])
            for (dynamic_array<float>* array : {&customData[i].x, &customData[i].y, &customData[i].z, &customData[i].w})
                (*array)[index] = 0;
    if (hasLightFlags)
        lightFlags.Set(index, false);
    if (hasTriggerInside)
        triggerInside.Set(index, false);
    if (hasTrails)
        trails.Clear(index);
}

// --- Kinds of values that are not always there ---

template <class Array, class Value>
void ParticleBuffer::AddArray(Array& array, Value value)
{
    array.reserve(GetCapacity());
    array.clear();
    array.resize(GetCount(), value);
}

void ParticleBuffer::AddVectors(ParticleVectors& vectors, const Vector3f& value)
{
    AddArray(vectors.x, value.x);
    AddArray(vectors.y, value.y);
    AddArray(vectors.z, value.z);
}

void ParticleBuffer::EnableAxisOfRotation()
{
    if (!std::exchange(hasAxisOfRotation, true))
        AddVectors(axisOfRotation, {0, 1, 0});
}

void ParticleBuffer::EnableAngularVelocity()
{
    if (!std::exchange(hasAngularVelocity, true))
        AddVectors(angularVelocity, Vector3f::kZero);
}

void ParticleBuffer::EnableCurrentSize()
{
    if (std::exchange(hasCurrentSize, true))
        return;
    AddVectors(currentSize, Vector3f::kZero);
    std::copy(startSize.x.begin(), startSize.x.end(), currentSize.x.begin());
    if (size3D)
    {
        std::copy(startSize.y.begin(), startSize.y.end(), currentSize.y.begin());
        std::copy(startSize.z.begin(), startSize.z.end(), currentSize.z.begin());
    }
}

void ParticleBuffer::EnableRotation3D()
{
    if (std::exchange(rotation3D, true))
        return;
    AddArray(rotation.x, 0.0F);
    AddArray(rotation.y, 0.0F);
    if (hasAngularVelocity)
        AddVectors(angularVelocity, Vector3f::kZero);
}

void ParticleBuffer::EnableSize3D()
{
    if (std::exchange(size3D, true))
        return;
    for (ParticleVectors* sizes : {&startSize, &currentSize})
    {
        if (sizes == &currentSize && !hasCurrentSize)
            continue;
        for (dynamic_array<float>* array : {&sizes->y, &sizes->z})
        {
            AddArray(*array, 0.0F);
            std::copy(sizes->x.begin(), sizes->x.end(), array->begin());
        }
    }
}

void ParticleBuffer::EnableEmitterVelocityAtBirth()
{
    if (!std::exchange(hasEmitterVelocityAtBirth, true))
        AddVectors(emitterVelocityAtBirth, Vector3f::kZero);
}

void ParticleBuffer::EnableNoiseGroupA()
{
    if (!std::exchange(hasNoiseGroupA, true))
        AddVectors(noiseGroupA, Vector3f::kZero);
}

void ParticleBuffer::EnableNoiseGroupB()
{
    if (!std::exchange(hasNoiseGroupB, true))
        AddVectors(noiseGroupB, Vector3f::kZero);
}

void ParticleBuffer::EnableSpeedModifier()
{
    if (!std::exchange(hasSpeedModifier, true))
        AddArray(speedModifier, 1.0F);
}

void ParticleBuffer::EnableLightFlags()
{
    if (std::exchange(hasLightFlags, true))
        return;
    lightFlags.Resize(GetCapacity());
    lightFlags.SetAll(false);
}

void ParticleBuffer::EnableTrails()
{
    if (std::exchange(hasTrails, true))
        return;
    trails.Reserve(GetCapacity());
    trails.ClearAll(); // their particles have gone
}

void ParticleBuffer::EnableTrailSeed()
{
    if (!std::exchange(hasTrailSeed, true))
        AddArray(trailSeed, 0u);
}

void ParticleBuffer::EnableCustomData(int stream)
{
    if (std::exchange(hasCustomData[stream], true))
        return;
    CustomData& data = customData[stream];
    for (dynamic_array<float>* array : {&data.x, &data.y, &data.z, &data.w})
        AddArray(*array, 0.0F);
}

void ParticleBuffer::EnableMeshIndex()
{
    if (!std::exchange(hasMeshIndex, true))
        AddArray(meshIndex, ~0u);
}

void ParticleBuffer::EnsureEmitAccumulators(int count)
{
    for (; emitAccumulatorCount < count; ++emitAccumulatorCount)
        AddArray(emitAccumulator[emitAccumulatorCount], 0.0F);
}

bool ParticleBuffer::HasTriggerEvents() const
{
    return std::any_of(std::begin(triggerEvents), std::end(triggerEvents),
                       [](const dynamic_array<ParticleTriggerEntry>& events) { return !events.empty(); });
}

void ParticleBuffer::FollowTriggerEvents(std::span<const uint32_t> origins)
{
    constexpr uint32_t kDead = UINT32_MAX;
    dynamic_array<uint32_t> slots(GetCapacity(), kDead, kMemTempAlloc);
    for (size_t i = 0; i < origins.size(); ++i)
        slots[origins[i]] = uint32_t(i);
    for (dynamic_array<ParticleTriggerEntry>& events : triggerEvents)
        for (ParticleTriggerEntry& event : events)
            event.particleIndex = event.particleIndex < slots.size() ? slots[event.particleIndex] : kDead;
}

void ParticleBuffer::DropLostTriggerEvents()
{
    for (dynamic_array<ParticleTriggerEntry>& events : triggerEvents)
        erase_if(events, [this](const ParticleTriggerEntry& event) { return !IsCurrent(event); });
}

void ParticleBuffer::SetHasTriggerInside(bool has)
{
    if (std::exchange(hasTriggerInside, has) == has)
        return;
    triggerInside = DynamicBitSet(kMemParticles);
    if (has)
        triggerInside.Resize(GetCapacity());
}
