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

    /// Null when the data are of another make, or don't fit together. Not yet added: AddSystem() takes it over, else
    /// ReleaseSystem() frees it.
    CpuSystem* AllocateSystem(const InputWorkspace* workspace, const PrecomputedVisibilityData* visibility);
    void ReleaseSystem(CpuSystem* system);
    /// Gives it a lightmap, whose textures must outlive it; the second one may be null without directionality. False
    /// for data of another make or another system's, and for textures of another format.
    bool AllocateSystemSolutionSpace(CpuSystem& system, const RadSystemCore* core,
                                     IGpuTexture* const (&textures)[kOutputCount]);
    /// False when there is one of that name: the caller keeps the new one.
    bool AddSystem(CpuSystem* system);
    void RemoveSystem(const GeoGuid& guid);
    /// Null when there is none.
    CpuSystem* FindSystem(const GeoGuid& guid) const;
    bool HasSystem(const GeoGuid& guid) const { return FindSystem(guid) != nullptr; }
    /// All of them are solved again.
    void RefreshAllSystems();

    // Probe sets, likewise.

    /// Red, green and blue of each probe get nine floats, one colour after the other. Null also when the output is too
    /// small.
    ProbeSet* AllocateProbeSet(const RadProbeSetCore* core, float* output, size_t outputSize);
    void ReleaseProbeSet(ProbeSet* probeSet);
    bool AddProbeSet(ProbeSet* probeSet);
    void RemoveProbeSet(const GeoGuid& guid);
    ProbeSet* FindProbeSet(const GeoGuid& guid) const;
    bool HasProbeSet(const GeoGuid& guid) const { return FindProbeSet(guid) != nullptr; }
    void RefreshProbeSets();

    // What shines. One of the same name replaces the last.

    void AddLight(const InputLight& light);
    void RemoveLight(const GeoGuid& guid);
    /// Six faces of `resolution` times `resolution` texels, each red, green, blue and a spare float; copied.
    void SetEnvironment(const GeoGuid& guid, uint32_t resolution, const float* texels);
    void RemoveEnvironment(const GeoGuid& guid);

    /// The light that a point of a system's surfaces sends on; black for a point that there isn't.
    void GetLitPoint(const GeoGuid& system, int32_t point, float (&color)[3]) const;

protected:
    /// Makes the objects that AllocateSystem() returns. Null without memory.
    virtual CpuSystem* CreateSystem();

private:
    void Shine(); ///< surfaces send light
    void FillLightmaps();
    void FillProbes();

    const std::unique_ptr<Scene> m_Scene;
};
} // namespace Enlighten
