#include "Host/Enlighten/MultithreadCpuUpdateManager.h"

#include "Host/Enlighten/Solver/ProbeSetSolver.h"
#include "Host/Enlighten/Solver/Scene.h"
#include "Host/Enlighten/Solver/SystemSolver.h"

namespace Enlighten
{
MultithreadCpuUpdateManager::MultithreadCpuUpdateManager(const UpdateManagerProperties& properties)
    : m_Scene(std::make_unique<Scene>())
{
    m_Scene->properties = properties;
    if (properties.threads)
        properties.threads->Start();
}

MultithreadCpuUpdateManager::~MultithreadCpuUpdateManager()
{
    for (CpuSystem* system : m_Scene->systems)
        ReleaseSystem(system);
    for (ProbeSet* probeSet : m_Scene->probeSets)
        ReleaseProbeSet(probeSet);
    if (IThreadGroup* threads = m_Scene->properties.threads)
    {
        threads->Stop();
        threads->Release();
    }
}

void MultithreadCpuUpdateManager::SetProperties(const UpdateManagerWorkerProperties& properties)
{
    m_Scene->workerProperties = properties;
    RefreshAllSystems();
    RefreshProbeSets();
}

// --- Updates ---

namespace
{
/// A share of one system's or probe set's work, for one thread.
template <class Solver>
struct Part
{
    Solver* solver;
    uint32_t begin, end;
};

template <class Solver>
void AddParts(std::vector<Part<Solver>>& parts, Solver& solver, size_t count, size_t partSize)
{
    for (size_t begin = 0; begin < count; begin += partSize)
        parts.push_back({&solver, uint32_t(begin), uint32_t(std::min(begin + partSize, count))});
}

template <class Solver, class Function>
void RunAll(Scene& scene, const std::vector<Part<Solver>>& parts, Function&& function)
{
    scene.RunInParts(parts.size(), 1,
                     [&](size_t begin, size_t end)
                     {
                         for (size_t i = begin; i < end; ++i)
                             function(*parts[i].solver, parts[i].begin, parts[i].end);
                     });
}
} // namespace

void MultithreadCpuUpdateManager::Update()
{
    Shine();
    FillLightmaps();
    FillProbes();
    if (std::ranges::all_of(m_Scene->systems, &CpuSystem::IsConverged))
        for (const CpuSystem* system : m_Scene->systems)
            if (uint32_t& required = system->m_Solver->requiredUpdates; required > 0)
                --required;
}

void MultithreadCpuUpdateManager::Shine()
{
    constexpr size_t kPointsPerPart = 512;
    std::vector<SystemSolver*> changed;
    std::vector<Part<SystemSolver>> parts;
    for (const CpuSystem* system : m_Scene->systems)
        if (SystemSolver& solver = *system->m_Solver; solver.BeginShining(*m_Scene))
        {
            changed.push_back(&solver);
            AddParts(parts, solver, solver.GetPointCount(), kPointsPerPart);
        }
    RunAll(*m_Scene, parts,
           [this](SystemSolver& solver, uint32_t begin, uint32_t end) { solver.ShinePoints(*m_Scene, begin, end); });
    for (SystemSolver* solver : changed)
        solver->EndShining(*m_Scene);
}

void MultithreadCpuUpdateManager::FillLightmaps()
{
    constexpr size_t kRowsPerPart = 8;
    std::vector<CpuSystem*> changed;
    std::vector<Part<SystemSolver>> parts;
    for (CpuSystem* system : m_Scene->systems)
        if (SystemSolver& solver = *system->m_Solver; solver.BeginReceiving(*m_Scene))
        {
            changed.push_back(system);
            AddParts(parts, solver, solver.GetRowCount(), kRowsPerPart);
        }
    RunAll(*m_Scene, parts,
           [this](SystemSolver& solver, uint32_t begin, uint32_t end)
           { solver.ReceiveRows(m_Scene->workerProperties, begin, end); });
    for (CpuSystem* system : changed)
    {
        system->m_Solver->EndReceiving();
        system->PublishOutput();
    }
}

void MultithreadCpuUpdateManager::FillProbes()
{
    constexpr size_t kProbesPerPart = 64;
    std::vector<Part<ProbeSetSolver>> parts;
    for (const ProbeSet* probeSet : m_Scene->probeSets)
        if (ProbeSetSolver& solver = *probeSet->m_Solver; solver.GetReceiver().Collect(*m_Scene))
        {
            ++solver.outputVersion;
            AddParts(parts, solver, solver.GetProbeCount(), kProbesPerPart);
        }
    RunAll(*m_Scene, parts,
           [this](ProbeSetSolver& solver, uint32_t begin, uint32_t end)
           { solver.ReceiveProbes(m_Scene->workerProperties.indirectOutputScale, begin, end); });
}

// --- Systems ---

CpuSystem* MultithreadCpuUpdateManager::CreateSystem()
{
    return Geo::New<CpuSystem>("CpuSystem");
}

CpuSystem* MultithreadCpuUpdateManager::AllocateSystem(const InputWorkspace* workspace,
                                                       const PrecomputedVisibilityData* visibility)
{
    CpuSystem* const system = workspace ? CreateSystem() : nullptr;
    if (!system || system->m_Solver->Read(*workspace, visibility))
        return system;
    ReleaseSystem(system);
    return nullptr;
}

void MultithreadCpuUpdateManager::ReleaseSystem(CpuSystem* system)
{
    Geo::Delete(system, "CpuSystem system");
}

bool MultithreadCpuUpdateManager::AllocateSystemSolutionSpace(CpuSystem& system, const RadSystemCore* core,
                                                              IGpuTexture* const (&textures)[kOutputCount])
{
    return core && system.m_Solver->ReadLightmap(*core, textures, m_Scene->properties);
}

bool MultithreadCpuUpdateManager::AddSystem(CpuSystem* system)
{
    if (HasSystem(system->GetGuid()))
        return false;
    m_Scene->systems.Add(system);
    return true;
}

void MultithreadCpuUpdateManager::RemoveSystem(const GeoGuid& guid)
{
    ReleaseSystem(m_Scene->systems.Remove(guid));
}

CpuSystem* MultithreadCpuUpdateManager::FindSystem(const GeoGuid& guid) const
{
    return m_Scene->systems.Find(guid);
}

void MultithreadCpuUpdateManager::RefreshAllSystems()
{
    for (const CpuSystem* system : m_Scene->systems)
        system->m_Solver->Refresh();
}

void MultithreadCpuUpdateManager::GetLitPoint(const GeoGuid& system, int32_t point, float (&color)[3]) const
{
    const std::span<const Color> light = m_Scene->FindSource(system).light;
    for (int channel = 0; channel < 3; ++channel)
        color[channel] = size_t(point) < light.size() ? light[size_t(point)][channel] : 0;
}

// --- Probe sets ---

ProbeSet* MultithreadCpuUpdateManager::AllocateProbeSet(const RadProbeSetCore* core, float* output, size_t outputSize)
{
    auto solver = std::make_unique<ProbeSetSolver>();
    if (!core || !solver->Read(*core, output, outputSize))
        return nullptr;
    return Geo::New<ProbeSet>("ProbeSet", std::move(solver));
}

void MultithreadCpuUpdateManager::ReleaseProbeSet(ProbeSet* probeSet)
{
    Geo::Delete(probeSet, "ProbeSet probeSet");
}

bool MultithreadCpuUpdateManager::AddProbeSet(ProbeSet* probeSet)
{
    if (HasProbeSet(probeSet->GetGuid()))
        return false;
    m_Scene->probeSets.Add(probeSet);
    return true;
}

void MultithreadCpuUpdateManager::RemoveProbeSet(const GeoGuid& guid)
{
    ReleaseProbeSet(m_Scene->probeSets.Remove(guid));
}

ProbeSet* MultithreadCpuUpdateManager::FindProbeSet(const GeoGuid& guid) const
{
    return m_Scene->probeSets.Find(guid);
}

void MultithreadCpuUpdateManager::RefreshProbeSets()
{
    for (const ProbeSet* probeSet : m_Scene->probeSets)
        probeSet->m_Solver->GetReceiver().Refresh();
}

// --- What shines ---

void MultithreadCpuUpdateManager::AddLight(const InputLight& light)
{
    RemoveLight(light.guid);
    m_Scene->lights.emplace_back(light);
    m_Scene->lightsVersion = m_Scene->GetNextVersion();
}

void MultithreadCpuUpdateManager::RemoveLight(const GeoGuid& guid)
{
    if (std::erase_if(m_Scene->lights, [&](const SceneLight& light) { return light.light.guid == guid; }) > 0)
        m_Scene->lightsVersion = m_Scene->GetNextVersion();
}

void MultithreadCpuUpdateManager::SetEnvironment(const GeoGuid& guid, uint32_t resolution, const float* texels)
{
    Scene::VersionedEnvironment& entry = m_Scene->environments[guid];
    entry.environment.Set(resolution, texels);
    entry.version = m_Scene->GetNextVersion();
}

void MultithreadCpuUpdateManager::RemoveEnvironment(const GeoGuid& guid)
{
    m_Scene->environments.erase(guid);
}
} // namespace Enlighten
