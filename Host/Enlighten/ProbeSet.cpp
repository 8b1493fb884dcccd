/*
 * Passes a probe set's calls on to the solver that it owns, whose type the header only declares.
 */
#include "Host/Enlighten/ProbeSet.h"

#include "Host/Enlighten/Solver/ProbeSetSolver.h"

namespace Enlighten
{
ProbeSet::ProbeSet(std::unique_ptr<ProbeSetSolver> solver) : m_Solver(std::move(solver)) {}

// Defined here because deleting the solver needs its complete type.
ProbeSet::~ProbeSet() = default;

const GeoGuid& ProbeSet::GetGuid() const
{
    return m_Solver->GetGuid();
}

void ProbeSet::SetEnvironment(const GeoGuid& environment)
{
    m_Solver->GetReceiver().SetEnvironment(environment);
}

uint32_t ProbeSet::GetOutputVersion() const
{
    return m_Solver->outputVersion;
}
} // namespace Enlighten
