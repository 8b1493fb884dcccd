#pragma once

#include "Host/Enlighten/PrecomputedData.h"

#include <memory>

namespace Enlighten
{
class ProbeSetSolver;

/// Probes whose light the solver keeps up to date, as spherical harmonics in memory of the game's. An update manager
/// makes it, and owns it once it has been added.
///
/// Only the manager's thread may use it.
class ProbeSet
{
public:
    ~ProbeSet();

    const GeoGuid& GetGuid() const;
    /// Chooses the light that comes from afar. The same one again changes nothing.
    void SetEnvironment(const GeoGuid& environment);
    /// A number that changes with the light.
    uint32_t GetOutputVersion() const;

private:
    friend class MultithreadCpuUpdateManager;
    explicit ProbeSet(std::unique_ptr<ProbeSetSolver> solver);
    template <class T, class... Arguments>
    friend T* Geo::New(const char*, Arguments&&...);

    const std::unique_ptr<ProbeSetSolver> m_Solver;
};
} // namespace Enlighten
