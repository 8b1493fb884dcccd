/*
 * Owns the solver and feeds it. Scene updates commit loaded data, create the solver when a scene
 * first needs it, and bring its systems and probe sets in line with the mapping. Update() then
 * hands over materials, sky and lights, lets the solver run, and passes on new lightmaps and
 * probes. A change of setup replaces the solver, while the loaded data stays and fills the new
 * one. Two version counters tell the debug textures when to be made again.
 */
#include "Modules/GlobalIllumination/EnlightenRuntimeManager.h"

#include "Modules/GlobalIllumination/Data/GISceneData.h"
#include "Modules/GlobalIllumination/EnlightenThreadGroup.h"
#include "Modules/GlobalIllumination/HLRTManager.h"
#include "Modules/GlobalIllumination/Systems/AtlasedSystem.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Lighting/LightProbes/LightProbes.h"
#include "Runtime/Lighting/LightProbes/LightProbesManager.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Modules/AssetBundleModuleInterface.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/System/SystemInfo.h"

#include <algorithm>

static bool IsRealtimeGIOn()
{
    const LightingSettings* const settings = GetLightingSettings();
    return settings && settings->GetRealtimeGI() && !IsHeadless();
}

// The solver has to go while the registries and lights still exist, as ReleaseUpdateManager()
// calls them.
EnlightenRuntimeManager::~EnlightenRuntimeManager()
{
    if (m_Solver)
        ReleaseUpdateManager();
}

// --- Loading ---

/// Each scene has a folder of its own in "GI", beside its file.
void EnlightenRuntimeManager::GetGIDataFolder(const RuntimeScene& scene, core::string& folder)
{
    // A scene from the build or from an asset bundle takes its path from there; otherwise its own
    // path stands. "Levels/Town.unity" leads to "Levels/GI/Town".
    core::string path = scene.GetPath();
    const AssetBundleModuleInterface* const bundles = GetAssetBundleModuleInterface();
    SceneFilePaths paths;
    if (scene.GetBuildIndex() >= 0)
        path = GetBuildSettings().GetScenePathName(scene.GetBuildIndex());
    else if (bundles && bundles->FindScene(path, paths))
        path = paths.levelFile;
    folder = AppendPathName(AppendPathName(DeleteLastPathNameComponent(path), "GI"),
                            DeletePathNameExtension(GetLastPathNameComponent(path)));
}

// Runs on a loading thread and therefore touches the data manager but not the solver. The
// decrement pairs with BeginLoading() and comes last, because Update() doesn't solve while the
// count is above 0.
bool EnlightenRuntimeManager::LoadSceneData(int32_t sceneHandle, core::string_ref folder,
                                            const EnlightenSceneMapping& mapping)
{
    const WantedGIData wanted(mapping);
    LoadSystemData(m_Data, sceneHandle, folder, wanted.systems);
    LoadProbeSetData(m_Data, sceneHandle, folder, wanted.probeSets);
    --m_LoadingCount;
    return true;
}

void EnlightenRuntimeManager::UpdateScene(int32_t sceneHandle)
{
    if (const LightmapSettings* settings = GetLightmapSettingsIfExists())
        UpdateSceneData(sceneHandle, settings->GetEnlightenSceneMapping(),
                        GetCurrentLightProbes().GetSharedData().data);
}

void EnlightenRuntimeManager::UpdateSceneData(int32_t sceneHandle, const EnlightenSceneMapping& mapping,
                                              const LightProbeData& probes)
{
    // Comes first, even when no solver is needed, so that the steps below find what the loading
    // threads brought.
    m_Data.CommitPending(sceneHandle);
    // An empty mapping doesn't create a solver. If there is one already, the work goes on, so that
    // systems no longer wanted are taken out.
    if (!m_Solver && mapping.IsEmpty())
        return;
    if (!m_Solver)
        RecreateUpdateManager();
    const WantedGIData wanted(mapping);
    // The systems returned here still need an environment and a first drawing of their materials.
    for (const Hash128& system : m_Systems.SyncSystems(wanted.systems, mapping, *m_Solver, m_Data))
    {
        m_Solver->EnqueueSystemCommand(system, &Enlighten::CpuSystem::SetEnvironment,
                                       ToGeoGuid(SolverEnvironment::kName));
        m_Materials.Schedule(system);
    }
    m_Materials.ForgetRemovedSystems(*m_Solver);
    m_ProbeSets.SyncProbeSets(wanted.probeSets, probes, SolverEnvironment::kName, *m_Solver, m_Data);
    // Purged only after both registries were synchronised, since the solver may use the data of
    // old systems until then.
    m_Data.PurgeSystems(wanted.systems);
    m_Data.PurgeProbeSets(wanted.probeSets);
    m_Systems.PublishOutputTextures(mapping, *m_Solver);
}

// --- The solver ---

static constexpr int32_t kUnset = -1;
static const BootConfigParameter<int32_t> s_WorkerCount("enlighten-job-worker-count", kUnset);

uint32_t CalculateEnlightenWorkerCount(uint32_t processorCount)
{
    constexpr int32_t kMost = 64;
    const int32_t fixedCount = s_WorkerCount.Get();
    // The fixed count is clamped too: 0 gives 1 thread, and 200 gives 64.
    if (fixedCount != kUnset)
        return uint32_t(std::clamp(fixedCount, 1, kMost));
    const GraphicsSettings& graphics = GetGraphicsSettings();
    // The percentage comes from the graphics tier without a custom render pipeline, and from the
    // quality level with one.
    const int32_t percentage = graphics.m_CustomRenderPipeline.IsNull()
                                   ? graphics.GetCurrentTierSettings().realtimeGICPUUsage
                                   : GetQualitySettings().GetCurrent().realtimeGICPUUsage;
    const float part = std::clamp(float(percentage) / 100, 0.0F, 1.0F);
    // The product is cut to a whole number and then raised to at least 1. At 25 percent, 8
    // processors give 2 threads, and 3 processors give 0.75, so 1.
    return uint32_t(std::clamp(int32_t(float(processorCount) * part), 1, kMost));
}

// Update() compares the result with m_Setup every frame, so whatever is added here makes the
// solver start anew when it changes. The processor count is asked for once.
EnlightenRuntimeManager::SolverSetup EnlightenRuntimeManager::GetWantedSetup()
{
    static const auto s_ProcessorCount = uint32_t(GetProcessorCount());
    return {CalculateEnlightenWorkerCount(s_ProcessorCount), ::IsIrradianceFormatRGB9e5(),
            GetLightmapSettings().GetLightmapsMode() == kLightmapsDirectional};
}

// The new solver has no systems. The caller must synchronise them afterwards, as UpdateSceneData()
// does itself and Update() does through UpdateScene().
void EnlightenRuntimeManager::RecreateUpdateManager()
{
    if (m_Solver)
        ReleaseUpdateManager();
    m_Setup = GetWantedSetup();
    m_Solver =
        HLRTManager::Create({.outputFormat = m_Setup.isRGB9e5 ? Enlighten::kOutputRGB9E5 : Enlighten::kOutputRGBM,
                             .hasDirectionality = m_Setup.isDirectional,
                             .threads = NewWithLabel<EnlightenThreadGroup>(kMemGI, m_Setup.workerCount)});
    // Forced, because m_Properties may still hold equal values that only the previous solver was
    // given.
    UpdateSolverProperties(true);
    GetLightManager().AddListener(m_Lights.GetSceneLights());
}

/// Data and atlases stay for the next one.
void EnlightenRuntimeManager::ReleaseUpdateManager()
{
    GetLightManager().RemoveListener(m_Lights.GetSceneLights());
    // Probe sets and systems are removed through the solver, so this has to happen before it is
    // released. The member is null from then on, and lights and environment drop what they keep of
    // it.
    m_ProbeSets.RemoveAll(*m_Solver);
    m_Systems.RemoveAll(*m_Solver);
    std::exchange(m_Solver, nullptr)->Release();
    m_Lights.ForgetManager();
    m_Environment.ForgetManager();
}

void EnlightenRuntimeManager::UpdateSolverProperties(bool force)
{
    const LightingSettings& lighting = *GetLightingSettings();
    const Enlighten::UpdateManagerWorkerProperties wanted = {
        lighting.GetIndirectOutputScale(), lighting.GetBounceScale(), GetLightmapSettingsData()->gi.updateThreshold};
    if (!force && m_Properties == wanted)
        return;
    // Remembered so that the solver is told again only after a change.
    m_Properties = wanted;
    m_Solver->SetProperties(wanted);
}

// --- Every frame ---

void EnlightenRuntimeManager::Update()
{
    if (!m_Solver || !IsRealtimeGIOn())
        return;
    // Tested before the wait for loading below, so a new setup is taken up even while scenes load.
    if (m_Setup != GetWantedSetup())
    {
        RecreateUpdateManager();
        UpdateScene(0);
    }
    if (m_LoadingCount > 0 || !GetGfxDevice()->IsReadyToRender())
        return;
    const int32_t timeSlice = GetLightmapSettingsData()->gi.materialUpdateTimeSlice;
    // While materials are still being drawn, the frame can end here, and the solver then goes
    // without new light.
    if (!UpdateScheduledMaterials(timeSlice, GetLightmapSettings().GetEnlightenSceneMapping()))
        return;
    // All inputs are handed over before Solve(), so the light of this frame is worked out from
    // them.
    m_Environment.UpdateEnvironmentLighting(*m_Solver);
    m_Lights.UpdateLights(*m_Solver);
    UpdateSolverProperties(false);
    if (m_Materials.ApplyMaterials(timeSlice, *m_Solver))
        ++m_MaterialsVersion;
    Solve();
}

/// Returns false when the rest of the update waits, so that one frame doesn't do everything.
bool EnlightenRuntimeManager::UpdateScheduledMaterials(int32_t milliseconds, const EnlightenSceneMapping& mapping)
{
    constexpr uint32_t kMostDeferrals = 4;
    // Takes the request and clears it in one step, so that one made meanwhile on another thread
    // isn't lost.
    if (m_MustUpdateMaterials.exchange(false))
        for (const RegisteredGIObject& system : m_Systems.GetSystems())
            m_Materials.Schedule(system.guid);
    const size_t count = m_Materials.GetScheduledCount();
    // Compares with the count of the previous call and stores the new one. Fewer scheduled systems
    // than before mean progress.
    const bool isGettingOn = count < std::exchange(m_LastScheduledCount, count);
    if (m_Materials.UpdateScheduledMaterials(milliseconds, mapping, *m_Solver))
        return true;
    // Keeps the solver from being held up for good. If the count doesn't fall, calls that start
    // with a counter of 0 to 3 defer, and the fifth sets it back and lets the solver run with what
    // is there. As long as the count falls, deferring goes on beyond that.
    if (m_DeferralCount++ < kMostDeferrals || isGettingOn)
        return false;
    m_DeferralCount = 0;
    return true;
}

void EnlightenRuntimeManager::Solve()
{
    const auto isWaiting = [this](const RegisteredGIObject& system)
    { return m_Solver->FindSystem(system.guid)->GetRequiredUpdates() > 0; };
    // Asks each system for one update, which the loop below then waits for.
    if (m_IsSynchronous)
        for (const RegisteredGIObject& system : m_Systems.GetSystems())
            m_Solver->EnqueueSystemCommand(system.guid, &Enlighten::CpuSystem::SetRequiredUpdates, 1U);
    m_Systems.FindPixels();
    // The commands above are only queued, so the solver runs once before the systems are asked
    // whether they wait. Every registered system must exist in the solver, as isWaiting() doesn't
    // test for null.
    do
        m_Solver->Update();
    while (std::ranges::any_of(m_Systems.GetSystems(), isWaiting));

    // The new version changes the key of debug textures that show lightmaps or input points.
    if (m_Systems.Upload())
        ++m_LightVersion;
    m_Systems.ReleaseUnusedAtlases();
    if (m_ProbeSets.TakeNewLight(*m_Solver))
        NotifyLightProbesChanged();
}

// The order of the conditions matters: isConverged() dereferences the solver, and is reached only
// when there is one. Work that is merely requested counts as not converged, even before Update()
// has scheduled it.
bool EnlightenRuntimeManager::IsConverged() const
{
    const auto isConverged = [this](const RegisteredGIObject& registered)
    {
        const AtlasedSystem& system = *m_Solver->FindSystem(registered.guid);
        // Directionality is passed along so that the atlas is judged by the textures this solver
        // fills.
        return system.IsConverged() && system.atlas->IsUpToDate(m_Setup.isDirectional);
    };
    // Nobody waits for light that never comes.
    return !m_Solver || !IsRealtimeGIOn() ||
           (!m_MustUpdateMaterials && m_Materials.AreDone() && m_Environment.IsUpToDate() &&
            std::ranges::all_of(m_Systems.GetSystems(), isConverged));
}

// --- What scripts ask for ---

bool EnlightenRuntimeManager::SetEmissive(const Renderer* renderer, const ColorRGBAf& color)
{
    LightmapSettings* const settings = GetLightmapSettingsIfExists();
    return settings && m_Materials.SetEmissive(renderer, color, settings->GetEnlightenSceneMapping());
}

bool EnlightenRuntimeManager::UpdateMaterialsForRenderer(int32_t rendererID)
{
    const LightmapSettings* const settings = GetLightmapSettingsIfExists();
    const Hash128 system =
        settings ? settings->GetEnlightenSceneMapping().GetInputSystemHashOfRenderer(rendererID) : Hash128();
    // An empty hash stands for a renderer without a system, and there is nothing to schedule.
    if (system == Hash128())
        return false;
    m_Materials.Schedule(system);
    return true;
}

bool EnlightenRuntimeManager::UpdateMaterialsForTerrain(int32_t terrainID, const Rectf& part)
{
    const LightmapSettings* const settings = GetLightmapSettingsIfExists();
    // A terrain that isn't found by its chunks is tried as a single renderer with the same ID,
    // which redraws its whole system.
    return (settings && m_Materials.ScheduleTerrain(terrainID, part, settings->GetEnlightenSceneMapping())) ||
           UpdateMaterialsForRenderer(terrainID);
}

size_t EnlightenRuntimeManager::GetScheduledMaterialUpdatesCount() const
{
    // A pending request for everything will schedule all systems in the next update that gets so
    // far, so they are counted already.
    return m_MustUpdateMaterials ? m_Systems.GetSystems().size() : m_Materials.GetScheduledCount();
}

bool EnlightenRuntimeManager::SetEnvironmentData(const dynamic_array<float>& texels)
{
    // The solver may be null here.
    return m_Environment.SetTexels(texels, m_Solver);
}

// --- What the solver works with ---

void EnlightenRuntimeManager::ResetMaterials()
{
    // Releasing the data comes first; the flag then has every system scheduled by a later
    // Update().
    m_Data.ReleaseAllAlbedoData();
    UpdateAllMaterials();
}

uint32_t EnlightenRuntimeManager::GetTextureVersion(GITextureType type) const
{
    switch (type)
    {
    case kGITextureAlbedo:
    case kGITextureEmissive:
        return m_MaterialsVersion;
    case kGITextureIrradiance:
    case kGITextureDirectionality:
    // Input points follow the lightmaps' counter, as their picture shows light and not material.
    case kGITextureInputWorkspace:
        return m_LightVersion;
    default:
        return 0;
    }
}
