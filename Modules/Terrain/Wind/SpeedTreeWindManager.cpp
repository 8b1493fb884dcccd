/*
 * Keeps the winds of assets and those of single trees, and moves them on once per update. Trees
 * ask for their wind through GetLocalWind, which marks it as needed; the next Update advances the
 * marked winds and clears the marks. A tree gets a wind of its own, a copy of the shared one, when
 * a spherical zone reaches it, and gives it back once only the global wind is left.
 */
#include "Modules/Terrain/Wind/SpeedTreeWindManager.h"

#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Modules/WindModuleInterface.h"

#include <algorithm>
#include <cmath>
#include <new>

static LazyStaticObject<SpeedTreeWindManager> s_Manager(kMemTerrain, "Managers", "SpeedTreeWindManager");

SpeedTreeWindManager& SpeedTreeWindManager::Get()
{
    return *s_Manager;
}

SpeedTreeWindManager::SpeedTreeWindManager()
    : m_Pool(kMemTerrain, sizeof(SpeedTreeLocalWind), 16 * sizeof(SpeedTreeLocalWind), 16)
{
}

static Vector3f GetWindAt(const AABB& bounds, WindZoneMode mode)
{
    const WindModuleInterface* const wind = GetWindModuleInterface();
    return wind ? wind->ComputeWindVector(bounds, mode) : Vector3f::kZero;
}

void SpeedTreeWindManager::UpdateGlobalWind()
{
    // The directional wind is looked up once for each value of m_Time, whoever asks first.
    if (m_GlobalWindTime == m_Time)
        return;
    m_GlobalWind = GetWindAt(AABB::kZero, kDirectionalWind);
    m_GlobalWindTime = m_Time;
}

/// Without wind, or with one that is infinite or NaN, the last direction stays.
void SpeedTreeWindManager::SetWind(SpeedTreeWind& wind, const Vector3f& force)
{
    constexpr float kCalm = 1e-6F;
    const float strength = Magnitude(force);
    // A force of (3, 0, 4) becomes the direction (0.6, 0, 0.8) with strength 5. NaN fails the
    // first comparison, infinity the second check.
    if (strength > kCalm && std::isfinite(strength))
        wind.SetStrengthAndDirection(force / strength, strength);
    else
        wind.SetStrengthAndDirection(wind.GetTargetDirection(), 0);
}

void SpeedTreeWindManager::Update(double time)
{
    UpdateGlobalWind();
    const auto update = [time](SpeedTreeWind& wind, bool& isNeeded, const auto& getForce)
    {
        // A wind that nobody asked for skips the simulation but keeps its time current, so it
        // won't leap when it is needed again.
        if (!isNeeded)
            return wind.SetLastAdvanceTime(time);
        SetWind(wind, getForce());
        wind.Advance(time);
        isNeeded = false;
    };
    for (SharedWind& shared : m_Winds)
        update(*shared.wind, shared.isNeeded, [this] { return m_GlobalWind; });
    for (SpeedTreeLocalWind& local : m_LocalWinds)
        update(local.wind, local.isNeeded,
               [this, &local] { return GetWindAt(local.bounds, kSphericalWind) + m_GlobalWind; });
    // Set last, so that the global wind found since the previous update still counts above.
    m_Time = time;
}

// --- Winds of assets ---

void SpeedTreeWindManager::RegisterWind(SpeedTreeWind& wind)
{
    for (const SharedWind& shared : m_Winds)
        if (shared.wind == &wind)
            return;
    wind.BeStill();
    m_Winds.push_back({&wind, false});
}

void SpeedTreeWindManager::UnregisterWind(SpeedTreeWind& wind)
{
    SharedWind* const found = std::find_if(m_Winds.begin(), m_Winds.end(),
                                           [&wind](const SharedWind& shared) { return shared.wind == &wind; });
    if (found != m_Winds.end())
        m_Winds.erase(found);
}

// --- Winds of trees ---

const SpeedTreeWind* SpeedTreeWindManager::GetLocalWind(const AABB& bounds, SpeedTreeLocalWind*& slot,
                                                        SpeedTreeWind& shared)
{
    UpdateGlobalWind();
    const SpeedTreeWind* moving = nullptr;
    if (shared.GetForce() != Vector3f::kZero || shared.IsTransitioning() || m_GlobalWind != Vector3f::kZero)
        for (SharedWind& entry : m_Winds)
            if (entry.wind == &shared)
            {
                entry.isNeeded = true;
                moving = &shared;
            }

    const Vector3f localForce = GetWindAt(bounds, kSphericalWind);
    if (!slot)
    {
        if (localForce == Vector3f::kZero)
            return moving;
        slot = new (m_Pool.AllocateBlock()) SpeedTreeLocalWind(shared);
        // SetWind starts its transition at the last advance, so the copy of a resting wind is
        // brought to the present first.
        if (!moving)
            slot->wind.Advance(m_Time);
        SetWind(slot->wind, localForce + m_GlobalWind);
        m_LocalWinds.PushBack(slot->node);
    }
    slot->bounds = bounds;
    constexpr float kTolerance = 1e-5F;
    // The wind has settled and differs from the global one by at most 0.00001: the shared wind
    // will do again.
    if (!slot->wind.IsTransitioning() && SqrMagnitude(slot->wind.GetForce() - m_GlobalWind) <= kTolerance * kTolerance)
    {
        ReleaseLocalWind(slot);
        return moving;
    }
    slot->isNeeded = true;
    return &slot->wind;
}

void SpeedTreeWindManager::ReleaseLocalWind(SpeedTreeLocalWind*& slot)
{
    if (!slot)
        return;
    // The block came from the pool through placement new, so the destructor has to be called by
    // hand.
    slot->~SpeedTreeLocalWind();
    m_Pool.Deallocate(slot);
    slot = nullptr;
}

void SpeedTreeWindManager::AdvanceWindState(SpeedTreeWindTimes& times, const SpeedTreeWind& wind, bool hasHistory) const
{
    if (times.lastTickTime == m_Time)
        return;
    times.lastTickTime = m_Time;
    // Must come before the clocks move, or both frames would show the same times.
    if (hasHistory)
        std::copy(std::begin(times.times), std::end(times.times), times.previousTimes);
    wind.AdvanceTimes(times);
}
