#pragma once

#include "Host/Enlighten/MaterialInput.h"
#include "Host/Enlighten/OutputTexture.h"

#include <memory>

namespace Enlighten
{
class Scene;
class SystemSolver;

enum SystemOutput
{
    kIrradiance,
    kDirectionality,
    kOutputCount
};

/// A part of the scene whose surfaces pass light on, and which gets a lightmap. An update manager makes it, and owns it
/// once it has been added. Games may derive their own, and have the manager make that:
///
///     CpuSystem* system = manager.AllocateSystem(workspace, visibility);
///     manager.AllocateSystemSolutionSpace(*system, core, {irradiance, directionality});
///     manager.AddSystem(system);
///     system->SetMaterialInput(albedo, emissive);
///
/// Only the manager's thread may use it.
class CpuSystem
{
public:
    CpuSystem();
    virtual ~CpuSystem();
    CpuSystem(const CpuSystem&) = delete;
    CpuSystem& operator=(const CpuSystem&) = delete;

    const GeoGuid& GetGuid() const;

    /// Chooses the light that comes from afar. The same one again changes nothing.
    void SetEnvironment(const GeoGuid& environment);
    /// Sets the colours of the surfaces, and how they glow. It copies both; null keeps the last ones.
    void SetMaterialInput(const AlbedoBuffer* albedo, const EmissiveBuffer* emissive);

    /// Sets how many more updates must find that all systems have converged. To wait for the light, update until every
    /// system has 0 left.
    void SetRequiredUpdates(uint32_t count);
    uint32_t GetRequiredUpdates() const;

    /// Whether the last update has found nothing to change. A system without a lightmap is always converged.
    bool IsConverged() const;

protected:
    /// Called when an update has written into the textures.
    virtual void PublishOutput() {}
    /// Whether there is light in the texture.
    bool IsOutputValid(SystemOutput output) const;

private:
    friend class MultithreadCpuUpdateManager;
    friend class Scene;
    const std::unique_ptr<SystemSolver> m_Solver;
};
} // namespace Enlighten
