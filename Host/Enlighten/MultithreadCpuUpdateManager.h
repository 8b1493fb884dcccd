#pragma once

#include "Host/Enlighten/CpuSystem.h"
#include "Host/Enlighten/IThreadGroup.h"
#include "Host/Enlighten/InputLight.h"
#include "Host/Enlighten/ProbeSet.h"

#include <memory>

namespace Enlighten
{
class Scene;

struct UpdateManagerProperties
{
    OutputFormat outputFormat = kOutputRGBM;
    bool hasDirectionality = false;
    IThreadGroup* threads = nullptr; ///< taken over; null: the calling thread works alone
};

struct UpdateManagerWorkerProperties
{
    bool operator==(const UpdateManagerWorkerProperties&) const = default;

    float indirectOutputScale = 1;
    float bounceScale = 0.9F;  ///< how much of the light that comes back from surfaces goes on
    float updateThreshold = 1; ///< changes of fewer percent aren't followed
};

/// Works out how light goes from surface to surface while lights, materials and surroundings change:
///
///     manager.AddLight(sun);
///     manager.Update();       // once a frame; the lightmaps follow within some frames
///
/// It has no thread of its own: every call has taken effect when it returns, and an update ends with its work done,
/// spread over the thread group. So what the solver reads may be changed or freed between two calls.
class MultithreadCpuUpdateManager
{
public:
    explicit MultithreadCpuUpdateManager(const UpdateManagerProperties& properties);
    virtual ~MultithreadCpuUpdateManager();
    MultithreadCpuUpdateManager(const MultithreadCpuUpdateManager&) = delete;
    MultithreadCpuUpdateManager& operator=(const MultithreadCpuUpdateManager&) = delete;

    virtual void Update();
    void SetProperties(const UpdateManagerWorkerProperties& properties);

    // Systems. The data must outlive them.

    /// Makes a system. Returns null when the data are of another make, or don't fit together. Give it to AddSystem(),
    /// which takes it over, or to ReleaseSystem(), which frees it.
    CpuSystem* AllocateSystem(const InputWorkspace* workspace, const PrecomputedVisibilityData* visibility);
    void ReleaseSystem(CpuSystem* system);
    /// Gives a system its lightmap. The textures must outlive the system; the second one may be null without
    /// directionality. Returns false for data of another make or another system's, and for textures of another format.
    bool AllocateSystemSolutionSpace(CpuSystem& system, const RadSystemCore* core,
                                     IGpuTexture* const (&textures)[kOutputCount]);
    /// Adds a system. Returns false when there is one of that name: the caller keeps the new one.
    bool AddSystem(CpuSystem* system);
    void RemoveSystem(const GeoGuid& guid);
    /// Returns null when there is no such system.
    CpuSystem* FindSystem(const GeoGuid& guid) const;
    bool HasSystem(const GeoGuid& guid) const { return FindSystem(guid) != nullptr; }
    /// Has all systems solved again.
    void RefreshAllSystems();

    // Probe sets. What is said about systems holds for them, too.

    /// Makes a probe set, which writes nine floats for red, then as many for green and blue, for each probe. Returns
    /// null, too, when the output is too small.
    ProbeSet* AllocateProbeSet(const RadProbeSetCore* core, float* output, size_t outputSize);
    void ReleaseProbeSet(ProbeSet* probeSet);
    bool AddProbeSet(ProbeSet* probeSet);
    void RemoveProbeSet(const GeoGuid& guid);
    ProbeSet* FindProbeSet(const GeoGuid& guid) const;
    bool HasProbeSet(const GeoGuid& guid) const { return FindProbeSet(guid) != nullptr; }
    void RefreshProbeSets();

    // Lights and surroundings. A new one replaces the last one of the same name.

    void AddLight(const InputLight& light);
    void RemoveLight(const GeoGuid& guid);
    /// Sets what shines from afar: six faces of `resolution` by `resolution` texels, each of which is red, green, blue
    /// and a spare float. They are copied.
    void SetEnvironment(const GeoGuid& guid, uint32_t resolution, const float* texels);
    void RemoveEnvironment(const GeoGuid& guid);

    /// Finds the light that a point of a system's surfaces sends on. It is black for a point that doesn't exist.
    void GetLitPoint(const GeoGuid& system, int32_t point, float (&color)[3]) const;

protected:
    /// Makes the objects that AllocateSystem() returns. Returns null without memory.
    virtual CpuSystem* CreateSystem();

private:
    void Shine(); ///< surfaces send light
    void FillLightmaps();
    void FillProbes();

    const std::unique_ptr<Scene> m_Scene;
};
} // namespace Enlighten
