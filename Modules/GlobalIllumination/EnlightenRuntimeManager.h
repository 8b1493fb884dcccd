#pragma once

#include "Host/Enlighten/MultithreadCpuUpdateManager.h"
#include "Modules/GlobalIllumination/Data/GIKit.h"
#include "Modules/GlobalIllumination/Data/RadiosityDataManager.h"
#include "Modules/GlobalIllumination/Debug/GIDebugVisualisation.h"
#include "Modules/GlobalIllumination/Inputs/MaterialUpdates.h"
#include "Modules/GlobalIllumination/Inputs/SolverEnvironment.h"
#include "Modules/GlobalIllumination/Inputs/SolverLights.h"
#include "Modules/GlobalIllumination/Systems/GIProbeSetRegistry.h"
#include "Modules/GlobalIllumination/Systems/GISystemRegistry.h"
#include "Modules/GlobalIllumination/Systems/GITextures.h"
#include "Runtime/Modules/GlobalIlluminationInterface.h"

#include <atomic>

/// Real-time global illumination: light that goes from surface to surface while lights, materials and the sky change.
/// Scenes bring what was precomputed for them; a solver works out the rest, frame by frame, on threads of its own:
///
///     loading threads   BeginLoading(), LoadSceneData()          files -> RadiosityDataManager
///     a scene is there  UpdateScene()                            -> systems and probe sets of the solver
///     once a frame      Update()                                 materials, sky, lights -> solver -> lightmaps, probes
///
/// Without scenes that want it, there is no solver. The module has one manager. Main thread only, but for what loading
/// threads call.
class EnlightenRuntimeManager final : public GlobalIlluminationInterface
{
public:
    EnlightenRuntimeManager() = default;
    ~EnlightenRuntimeManager();

    void Update();

    /// Has all surfaces drawn again.
    void ResetMaterials();
    /// Returns a number that changes whenever a texture of this type shows something new.
    uint32_t GetTextureVersion(GITextureType type) const;
    RadiosityDataManager& GetData() { return m_Data; }
    HLRTManager* GetSolver() const { return m_Solver; } ///< may be null
    GIDebugVisualisation& GetDebugVisualisation() { return m_DebugVisualisation; }

    // GlobalIlluminationInterface
    void BeginLoading() override { ++m_LoadingCount; }
    void GetGIDataFolder(const RuntimeScene& scene, core::string& folder) override;
    bool LoadSceneData(int32_t sceneHandle, core::string_ref folder, const EnlightenSceneMapping& mapping) override;
    void UpdateAllMaterials() override { m_MustUpdateMaterials = true; }
    void UpdateEnvironment() override { m_Environment.Invalidate(); }
    void UpdateScene(int32_t sceneHandle) override;
    void UpdateSceneData(int32_t sceneHandle, const EnlightenSceneMapping& mapping,
                         const LightProbeData& probes) override;
    bool SetEmissive(const Renderer* renderer, const ColorRGBAf& color) override;
    bool UpdateMaterialsForRenderer(int32_t rendererID) override;
    bool UpdateMaterialsForTerrain(int32_t terrainID, const Rectf& part) override;
    size_t GetScheduledMaterialUpdatesCount() const override;
    bool GetAsyncMaterialUpdates() const override { return m_Materials.GetIsAsync(); }
    void SetAsyncMaterialUpdates(bool isAsync) override { m_Materials.SetIsAsync(isAsync); }
    void SetLights(const dynamic_array<ActiveLight>& lights) override { m_Lights.SetCustomLights(lights); }
    int32_t GetEnvironmentResolution() const override { return SolverEnvironment::kResolution; }
    bool SetEnvironmentData(const dynamic_array<float>& texels) override;
    bool IsConverged() const override;
    bool GetSynchronousMode() const override { return m_IsSynchronous; }
    void SetSynchronousMode(bool isSynchronous) override { m_IsSynchronous = isSynchronous; }
    bool IsIrradianceFormatRGB9e5() const override { return ::IsIrradianceFormatRGB9e5(); }
    void OnCameraRender() override { m_DebugVisualisation.OnCameraRender(); }

private:
    /// The settings that a solver is made with.
    struct SolverSetup
    {
        bool operator==(const SolverSetup&) const = default;

        uint32_t workerCount = 0;
        bool isRGB9e5 = false;
        bool isDirectional = false;
    };
    static SolverSetup GetWantedSetup();

    void RecreateUpdateManager();
    void ReleaseUpdateManager();
    void UpdateSolverProperties(bool force);
    bool UpdateScheduledMaterials(int32_t milliseconds, const EnlightenSceneMapping& mapping);
    void Solve();

    const GIKit m_Kit; // has to be first: all others take their memory from it
    RadiosityDataManager m_Data;
    HLRTManager* m_Solver = nullptr;
    SolverSetup m_Setup;
    Enlighten::UpdateManagerWorkerProperties m_Properties;

    GISystemRegistry m_Systems;
    GIProbeSetRegistry m_ProbeSets;
    MaterialUpdates m_Materials{m_Data};
    SolverLights m_Lights;
    SolverEnvironment m_Environment;
    GIDebugVisualisation m_DebugVisualisation{*this};

    std::atomic<int32_t> m_LoadingCount = 0;
    std::atomic<bool> m_MustUpdateMaterials = false;
    bool m_IsSynchronous = false;
    size_t m_LastScheduledCount = 0;
    uint32_t m_DeferralCount = 0;    // how many frames in a row only drew materials
    uint32_t m_MaterialsVersion = 0; // changes when the solver gets new materials
    uint32_t m_LightVersion = 0;     // changes with the lightmaps
};

/// Returns how many threads the solver gets on a machine with so many processors: from 1 to 64. The project says which
/// part of them, and "enlighten-job-worker-count" overrides that.
uint32_t CalculateEnlightenWorkerCount(uint32_t processorCount);

/// Returns null before the engine starts, and after it ends.
EnlightenRuntimeManager* GetEnlightenRuntimeManager();
