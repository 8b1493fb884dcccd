#include "Runtime/Lighting/LightProbes/LightProbesManager.h"

#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/StaticObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Lighting/LightProbes/LightProbeEvents.h"
#include "Runtime/Lighting/LightProbes/LightProbeTetrahedralization.h"
#include "Runtime/Lighting/LightProbes/LightProbes.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/GlobalIlluminationInterface.h"

#include <algorithm>
#include <utility>

static StaticObject<LightProbesManager> s_Manager(kMemResource);

LightProbesManager& GetCurrentLightProbes()
{
    return *s_Manager;
}

LightProbesManager::LightProbesManager() : m_Shared(NewWithLabel<SharedLightProbeData>(kMemGI, kMemGI)) {}

LightProbesManager::~LightProbesManager()
{
    m_Shared->Release();
}

// --- What renderers see ---

SharedLightProbeData& LightProbesManager::GetWritableData()
{
    if (!m_Shared->IsOnlyReference())
        std::exchange(m_Shared, NewWithLabel<SharedLightProbeData>(kMemGI, *m_Shared, kMemGI))->Release();
    return *m_Shared;
}

void LightProbesManager::Install(LightProbeState&& state)
{
    if (m_Shared->IsOnlyReference())
        static_cast<LightProbeState&>(*m_Shared) = std::move(state);
    else
        std::exchange(m_Shared, NewWithLabel<SharedLightProbeData>(kMemGI, state, kMemGI))->Release();
    if (m_RealtimeLight && m_RealtimeLight->coefficients.size() != m_Shared->data.GetProbeCount())
        m_RealtimeLight = {};
    GlobalCallbacks::Get().lightProbesChanged.Invoke();
}

/// Whether the places lie within five centimetres.
static bool IsSamePlace(const Vector3f& a, const Vector3f& b)
{
    return SqrMagnitude(a - b) < 0.0025000002F;
}

/// Copies it to those probes that stand in the same places.
static void CopyLight(const LightProbeState& from, const dynamic_array<Vector3f>& positions,
                      dynamic_array<SphericalHarmonicsL2>& coefficients)
{
    const dynamic_array<Vector3f>& places = from.data.m_Positions;
    const Vector3f* next = places.begin(); // mostly they follow each other
    for (size_t i = 0; i < std::min(coefficients.size(), positions.size()); ++i)
    {
        if (next == places.end() || !IsSamePlace(*next, positions[i]))
            next = std::find_if(places.begin(), places.end(),
                                [&](const Vector3f& place) { return IsSamePlace(place, positions[i]); });
        if (next != places.end() && size_t(next - places.begin()) < from.coefficients.size())
            coefficients[i] = from.coefficients[next++ - places.begin()];
    }
}

void LightProbesManager::SetBakedCoefficients(const dynamic_array<SphericalHarmonicsL2>& coefficients)
{
    dynamic_array<SphericalHarmonicsL2>& current = GetWritableData().coefficients;
    if (coefficients.size() != current.size())
        LogWarning("Trying to set %i coefficients, but number of probes is %i.", int(coefficients.size()),
                   int(current.size()));
    std::copy_n(coefficients.begin(), std::min(coefficients.size(), current.size()), current.begin());
    // For the cells that are made next
    for (Asset& asset : m_Assets)
        if (asset.probes)
        {
            auto* const lit = NewWithLabel<SharedLightProbeData>(kMemGI, *asset.probes, kMemGI);
            CopyLight(lit->data.m_Positions, lit->coefficients);
            asset.probes = Adopt<const SharedLightProbeData>(lit);
        }
}

void LightProbesManager::CopyLight(const dynamic_array<Vector3f>& positions,
                                   dynamic_array<SphericalHarmonicsL2>& coefficients) const
{
    ::CopyLight(*m_Shared, positions, coefficients);
}

static void WaitForRenderJobs()
{
    if (GfxDevice* device = GetUncheckedGfxDevice())
        device->SyncRenderJobs();
}

void LightProbesManager::SetRealtimeLight(const RealtimeProbeLight* light, bool skipsWait)
{
    if ((light ? light->coefficients.size() : 0) != m_Shared->data.GetProbeCount())
        return;
    if (!skipsWait)
        WaitForRenderJobs();
    m_RealtimeLight = SharedObjectRef<const RealtimeProbeLight>(light);
    NotifyLightProbesChanged();
}

void LightProbesManager::ForgetRealtimeLight()
{
    if (!m_RealtimeLight)
        return;
    WaitForRenderJobs();
    m_RealtimeLight = {};
}

// --- Assets ---

void LightProbesManager::AddLightProbes(const LightProbes& probes)
{
    const Hash128 hash = ComputeLightProbesHash(probes);
    const auto known = std::ranges::find(m_Assets, hash, &Asset::hash);
    if (known != m_Assets.end())
    {
        ++known->refCount;
        return;
    }
    Asset& asset = m_Assets.emplace_back(Asset{hash, 1, {}});
    if (probes.GetData().m_ProbeSets.empty())
        return;
    asset.probes = Adopt<const SharedLightProbeData>(NewWithLabel<SharedLightProbeData>(
        kMemGI, LightProbeState{probes.GetBakedCoefficients(), probes.GetBakedLightOcclusion(), probes.GetData()},
        kMemGI));

    if (std::ranges::count_if(m_Assets, [](const Asset& each) { return bool(each.probes); }) > 1)
    {
        TellScriptsNeedsRetetrahedralization();
        return;
    }
    m_ShownNumber = ++m_LastNumber;
    Install(LightProbeState(*asset.probes)); // with the cells that were baked
}

void LightProbesManager::RemoveLightProbes(const Hash128& hash)
{
    const auto known = std::ranges::find(m_Assets, hash, &Asset::hash);
    if (known == m_Assets.end() || --known->refCount > 0)
        return;
    m_Assets.erase(known);
    TellScriptsNeedsRetetrahedralization();
}

void LightProbesManager::Clear()
{
    m_ShownNumber = ++m_LastNumber;
    m_Assets.clear_dealloc();
    m_RealtimeLight = {};
    if (m_Shared->data.GetProbeCount() > 0)
        Install({});
}

// --- All probes together ---

LightProbesManager::BuildJob* LightProbesManager::CreateBuildJob()
{
    auto* const job = NewWithLabel<BuildJob>(kMemGI);
    job->number = ++m_LastNumber;
    for (const Asset& asset : m_Assets)
        if (asset.probes)
            job->assets.push_back(asset.probes);
    return job;
}

void LightProbesManager::Apply(BuildJob& job)
{
    if (job.number < m_ShownNumber)
        return; // scenes have changed meanwhile, or a later build was quicker
    m_ShownNumber = job.number;
    // Scripts may have changed the light of some probes since the build began.
    const auto isInJob = [&](const SharedLightProbeData* probes)
    { return std::ranges::any_of(job.assets, [&](const auto& asset) { return asset.Get() == probes; }); };
    for (const Asset& asset : m_Assets)
        if (asset.probes && !isInJob(asset.probes.Get()))
            ::CopyLight(*asset.probes, job.result.data.m_Positions, job.result.coefficients);
    Install(std::move(job.result));
}

/// Adds the probes of an asset. One that lies where another is already gives that one its light, and goes.
void LightProbesManager::BuildJob::Append(const LightProbeState& added)
{
    const size_t first = result.data.m_Positions.size(), count = added.data.m_Positions.size();
    const auto isComplete = [](const LightProbeState& state)
    {
        return state.coefficients.size() == state.data.GetProbeCount() &&
               state.occlusion.size() == state.data.GetProbeCount();
    };
    dynamic_array<bool> isDropped(count, false, kMemTempAlloc);
    if (isComplete(result) && isComplete(added))
        for (size_t i = 0; i < first; ++i)
            for (size_t k = 0; k < count; ++k)
                if (IsSamePlace(result.data.m_Positions[i], added.data.m_Positions[k]))
                {
                    result.coefficients[i] = added.coefficients[k];
                    result.occlusion[i] = added.occlusion[k];
                    isDropped[k] = true;
                    break;
                }

    const auto append = [&](auto& list, const auto& elements)
    {
        for (size_t i = 0; i < elements.size(); ++i)
            if (i >= count || !isDropped[i])
                list.push_back(elements[i]);
    };
    append(result.coefficients, added.coefficients);
    append(result.occlusion, added.occlusion);
    append(result.data.m_Positions, added.data.m_Positions);

    dynamic_array<int32_t> setNumbers(added.data.m_ProbeSets.size(), -1, kMemTempAlloc); // -1: the set is empty now
    for (size_t i = 0; i < added.data.m_ProbeSets.size(); ++i)
    {
        ProbeSetIndex set = added.data.m_ProbeSets[i];
        const bool* const begin = isDropped.begin() + set.m_Offset;
        const auto droppedInside = int32_t(std::count(begin, begin + set.m_Size, true));
        set.m_Offset += int32_t(first) - int32_t(std::count(static_cast<const bool*>(isDropped.begin()), begin, true));
        set.m_Size -= droppedInside;
        if (set.m_Size == 0 && droppedInside > 0)
            continue;
        setNumbers[i] = int32_t(result.data.m_ProbeSets.size());
        result.data.m_ProbeSets.push_back(set);
    }
    for (const auto& [hash, set] : added.data.m_NonTetrahedralizedProbeSetIndexMap.entries)
        if (setNumbers[set] >= 0)
            result.data.m_NonTetrahedralizedProbeSetIndexMap.Insert(hash, setNumbers[set]);
}

void LightProbesManager::BuildJob::Merge()
{
    if (assets.size() == 1 && assets[0]->data.HasCells())
    {
        result = *assets[0];
        return;
    }
    for (const auto& asset : assets)
        Append(*asset);
    TetrahedralizeProbes(result.data);
    result.data.BuildBoundingBox();
}

void LightProbesManager::FinishTetrahedralization(BuildJob& job)
{
    Apply(job);
    if (GlobalIlluminationInterface* illumination = GetGlobalIlluminationInterface())
        illumination->UpdateScene(0);
    DeleteWithLabel(&job, kMemGI);
    TellScriptsTetrahedralizationCompleted();
}

void TetrahedralizeCurrentLightProbes(bool async)
{
    using BuildJob = LightProbesManager::BuildJob;
    LightProbesManager& manager = GetCurrentLightProbes();
    BuildJob* const job = manager.CreateBuildJob();
    if (!async)
    {
        job->Merge();
        manager.FinishTetrahedralization(*job);
        return;
    }
    GetBackgroundJobQueue()->ScheduleJob(
        [](void* userData)
        {
            static_cast<BuildJob*>(userData)->Merge();
            GetBackgroundJobQueue()->ScheduleTask(
                [](void* userData)
                { GetCurrentLightProbes().FinishTetrahedralization(*static_cast<BuildJob*>(userData)); },
                userData);
        },
        job);
}
